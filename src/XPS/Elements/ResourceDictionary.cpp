/*
 * Keeps resources in a list for writing and in a map for finding them by key, and reads both from
 * markup. A dictionary can instead point to a shared one by its source; finding and writing
 * resources then follow that pointer and pass over its own entries. Parsing goes from the property
 * element to the dictionary, then to its source and its inline children, and a resource that fails
 * is reported without stopping the others. XPS output names the source, while other output has the
 * resources in place.
 */
#include "XPS/Elements/ResourceDictionary.h"

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/Elements/VisualData.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Null for an element that is no resource. Only here do keys count: one with a key that stands in an element
// couldn't be found when it was written as a reference.
std::shared_ptr<const ResourceElement> ReadResource(XPSXMLParser& reader, MarkupContext& context,
                                                    const std::string& key) {
  const std::string_view name = reader.GetLocalName();
  if (name == "MatrixTransform") return std::make_shared<Matrix2D>(reader);
  if (name == "PathGeometry") {
    auto geometry = std::make_shared<PathGeometry>();
    geometry->parse(reader, context);
    // This has to follow parse, which starts by clearing the geometry together with its key.
    geometry->SetKey(key);
    return geometry;
  }
  if (name == "Path" || name == "Glyphs" || name == "Canvas") {
    auto visual = std::make_shared<VisualData>();
    visual->parse(reader, context);
    visual->SetKey(key);
    return visual;
  }
  auto brush = ReadBrush(reader, context);
  if (brush) brush->SetKey(key);
  return brush;
}

}  // namespace

void ResourceDictionary::Add(std::shared_ptr<const ResourceElement> resource) {
  // The key is taken out first, because the resource is moved away in the next call. The resource
  // must not be null.
  std::string key = resource->GetKey();
  Insert(std::move(key), std::move(resource));
}

void ResourceDictionary::Insert(std::string key, std::shared_ptr<const ResourceElement> resource) {
  // An entry that is already there stays, so the first resource of a key is the one found. The
  // list below takes each resource in the order of insertion. The pointer is copied here and moved
  // only afterwards.
  m_by_key.try_emplace(std::move(key), resource);
  m_resources.push_back(std::move(resource));
}

std::shared_ptr<const ResourceElement> ResourceDictionary::Find(std::string_view key) const {
  if (mp_shared) return mp_shared->Find(key);
  const auto found = m_by_key.find(key);
  return found == m_by_key.end() ? nullptr : found->second;
}

void ResourceDictionary::SetSource(std::string part_name,
                                   std::shared_ptr<const ResourceDictionary> dictionary) {
  m_source = std::move(part_name);
  mp_shared = std::move(dictionary);
}

void ResourceDictionary::parse(XPSXMLParser& reader, MarkupContext& context) {
  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "ResourceDictionary")) ParseDictionary(reader, context);
  }
}

void ResourceDictionary::ParseDictionary(XPSXMLParser& reader, MarkupContext& context) {
  if (const char* const source = reader.GetAttribute("Source")) {
    try {
      // The source is relative to the part being read, so it is resolved against that part's name.
      std::string part_name = ResolvePartName(reader.GetPartName(), source);
      auto dictionary = context.GetPackage().GetResourceDictionary(part_name);
      // Reached only when the dictionary could be had. After an error m_source and mp_shared stay
      // as they were, and the inline resources are still read.
      SetSource(std::move(part_name), std::move(dictionary));
    } catch (const Common::BadAllocException&) {
      // Lack of memory isn't a fault of this one dictionary, so it goes up to the caller instead
      // of being reported.
      throw;
    } catch (const Common::Exception& error) {
      context.ReportError(error);
    }
  }
  ParseInlineResources(reader, context);
}

void ResourceDictionary::ParseInlineResources(XPSXMLParser& reader, MarkupContext& context) {
  for (ChildElements children(reader); children.Next();) {
    if (reader.GetNamespace() != XPSXMLParser::e_markup) continue;
    try {
      const char* const key_attribute = reader.GetKeyAttribute();
      if (!key_attribute) FLX_CHECK(false, "Resources: resource dictionary elements must have x:Key value");
      // Copied before ReadResource moves the reader on into the element's children.
      std::string key = key_attribute;
      if (auto resource = ReadResource(reader, context, key)) Insert(std::move(key), std::move(resource));
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& error) {
      // One bad resource, or one without a key, costs only itself, and the loop goes on with its
      // next sibling. With a broken reader there is no going on, so the error is passed up.
      if (reader.IsBroken()) throw;
      context.ReportError(error);
    }
  }
}

void ResourceDictionary::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  if (!m_source.empty() && context.IsXpsLayout()) {
    output.WriteString("<ResourceDictionary");
    WriteAttribute(output, "Source",
                   context.GetResourcePartName(m_source, PackageWriterContext::e_dictionary));
    output.WriteString("/>\n");
    return;
  }
  output.WriteString("<ResourceDictionary>\n");
  // This also writes the end tag.
  WriteResources(context, output);
}

void ResourceDictionary::WritePart(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const Vocabulary& vocabulary = GetVocabulary(context.IsOpenXPS());
  output.WriteString("<ResourceDictionary");
  // As the root of its part, the element has nothing around it that could declare the namespaces,
  // so it does so itself.
  WriteAttribute(output, "xmlns", vocabulary.markup);
  WriteAttribute(output, "xmlns:x", vocabulary.resource_key);
  output.WriteString(">\n");
  WriteResources(context, output);
}

void ResourceDictionary::WriteResources(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // Goes to the end of the chain of shared dictionaries, where Find looks too, so that what is
  // written is what keys lead to.
  const ResourceDictionary* dictionary = this;
  while (dictionary->mp_shared) dictionary = dictionary->mp_shared.get();
  for (const auto& resource : dictionary->m_resources) resource->WriteAsResource(context, output);
  output.WriteString("</ResourceDictionary>\n");
}

}  // namespace flx::xps
