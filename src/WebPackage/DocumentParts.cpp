/*
 * Gathers page sizes, outline, core properties and restricted fonts from either a PDF document or
 * an XPS package, then writes the parts that tie the pages together. Both constructors fill the
 * same members, so the writing methods don't depend on where the data came from. The position of a
 * page in m_pages decides the name of its part. WriteFixedDocument writes the outline and property
 * parts to which WritePackageParts later links. The latter also asks the shared writer context for
 * font names, so the fonts have to be known there by then.
 */
#include "WebPackage/DocumentParts.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <string>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/PDFDoc.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "PDF2XPS/Package/PartSink.h"
#include "WebPackage/PartText.h"
#include "WebPackage/WebOptions.h"
#include "XPS/FixedPage.h"
#include "XPS/Namespaces.h"
#include "XPS/Package.h"
#include "XPS/PackageWriterContext.h"

namespace flx::webpackage {
namespace {

using Filters::FilterWriter;

constexpr std::string_view s_sequence = "/FixedDocumentSequence.fdseq";
constexpr double s_units_per_point = 96.0 / 72;

// A page of 612 by 792 points comes out as 816 by 1056 units.
double ToWholeUnits(double points) {
  return Common::SaturatedInteger<std::uint32_t>(points * s_units_per_point);
}

// Viewers take the sizes as a first guess.
std::string FormatSize(double units) {
  // The general format keeps four significant digits and drops trailing zeros: 793.76 becomes
  // "793.8", 1056 stays "1056", and 12000 becomes "1.2e+04". Such text fits the buffer for every
  // double, so the error code needn't be looked at.
  char text[32];
  const auto end = std::to_chars(text, std::end(text), units, std::chars_format::general, 4).ptr;
  return {text, end};
}

// Without it, the whole outline would be lost.
void ReadOutline(const PDF::PDFDoc& doc, xps::DocumentStructure& structure) {
  if (!pdf2xps::HasOutline(doc)) return;
  pdf2xps::LinkTargets(doc).AddOutline(structure);
  for (xps::OutlineEntry& entry : structure.m_entries) {
    // What leads nowhere is given the start of an XPS package's document.
    if (!entry.target_part.starts_with("..")) continue;
    // The name is a page number counted from 1, the same form that the constructor for packages
    // gives its entries.
    entry.target_part = s_sequence;
    entry.target_name = "1";
  }
}

template <class Read>
void TryToRead(Read&& read) {
  // Running out of memory must not pass for unreadable input, so it goes on to the caller. Its
  // handler stands first because the first one that matches is taken. Whatever read had stored
  // before it failed stays.
  try {
    read();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // The pages are worth having without it.
  }
}

}  // namespace

DocumentParts::DocumentParts(const PDF::PDFDoc& doc, xps::PackageWriterContext& context)
    : m_context(context) {
  // Properties and outline are tried separately, so that losing one doesn't cost the other. The
  // page loop below has no such guard: an exception there ends the construction.
  TryToRead([&] { pdf2xps::ReadCoreProperties(doc, m_properties); });
  TryToRead([&] { ReadOutline(doc, m_structure); });
  for (PDF::PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    const SDF::Obj* const dict = page->GetSDFObj();
    // The reference points into m_pages and holds only until the next AddPage, which may move the
    // vector's elements.
    xps::PageContent& entry = AddPage({});
    entry.width = ToWholeUnits(PDF::IMPL_FLX_PageGetPageWidth(dict, PDF::Page::e_crop));
    entry.height = ToWholeUnits(PDF::IMPL_FLX_PageGetPageHeight(dict, PDF::Page::e_crop));
  }
}

DocumentParts::DocumentParts(xps::Package& package, xps::PackageWriterContext& context) : m_context(context) {
  // A package without core properties leaves the defaults, which are written all the same.
  if (const xps::CoreProperties* const properties = package.GetCoreProperties()) m_properties = *properties;
  TryToRead([&] {
    if (const xps::DocumentStructure* const outline = package.GetOutline()) m_structure = *outline;
  });
  for (xps::OutlineEntry& entry : m_structure.m_entries) {
    entry.target_part = s_sequence;
    // An entry without a usable page number, such as 0, leads to page 1.
    entry.target_name = std::to_string(std::max(entry.page_number, 1));
  }
  for (const xps::PageContent& page : package.GetPageContents()) {
    xps::PageContent& entry = AddPage(page);
    // A page is opened only if its entry lacks a positive width or height, since reading it costs
    // far more than copying the entry. If that fails, the entry keeps the sizes it came with.
    if (entry.width > 0 && entry.height > 0) continue;
    TryToRead([&] {
      // The reader needs the entry of the source package: in the copy, AddPage has already
      // replaced the source by the new part name.
      const xps::FixedPageReader reader(package, page);
      entry.width = reader.GetPage().m_width;
      entry.height = reader.GetPage().m_height;
    });
  }
  for (const xps::FixedDocument& document : package.GetSequence().GetDocuments()) {
    // Each document has its own guard, so one that can't be read doesn't cost the fonts of the
    // others. The set merges fonts that several documents name.
    TryToRead([&] {
      for (const xps::PackageRelationship& font : document.GetRestrictedFonts(package))
        m_restricted_fonts.insert(font.target);
    });
  }
}

xps::PageContent& DocumentParts::AddPage(xps::PageContent page) {
  // The number is taken before the page is appended, so the first page gets 1. The source that
  // came with the page is overwritten, which makes the order of the calls the order of the parts.
  page.source = "/" + m_context.m_pages_folder + std::to_string(m_pages.size() + 1) + ".xaml";
  return m_pages.emplace_back(std::move(page));
}

void DocumentParts::WriteFixedDocument(pdf2xps::PartSink& sink, const WebOptions& options) {
  FilterWriter& output = sink.PartBegin("Document/FixedDocument.fdoc");
  output.WriteString(s_declaration);
  // The Ignorable attribute lets a reader that doesn't know the flx namespace skip its elements
  // instead of rejecting the part. Namespace and version both depend on is_compatible and have to
  // change together.
  WriteStartTag(
      output, "FixedDocument",
      {{"xmlns", xps::xps_1_0.markup},
       {"xmlns:flx", options.is_compatible ? xps::s_compatible_web_namespace : xps::s_web_namespace},
       {"xmlns:mc", xps::s_compatibility_namespace},
       {"mc:Ignorable", "flx"}});
  // An attribute without a value is left out.
  WriteEmptyElement(output, "flx:Silver",
                    {{"Version", options.is_compatible ? "1.3" : "1.4"},
                     {"IncludesThumbs", options.has_thumbnails ? "" : "false"},
                     {"JPGThumbs", options.has_thumbnails && options.prefers_jpeg ? "true" : ""}});
  for (const xps::PageContent& page : m_pages) {
    const std::string width = FormatSize(page.width), height = FormatSize(page.height);
    // The array behind the list lives as long as this variable, so both branches below can use it.
    const std::initializer_list<XMLAttribute> attributes = {
        {"Source", page.source}, {"Width", width}, {"Height", height}};
    if (page.link_targets.empty()) {
      WriteEmptyElement(output, "PageContent", attributes);
      continue;
    }
    WriteStartTag(output, "PageContent", attributes);
    output.WriteString("<PageContent.LinkTargets>\n");
    for (const std::string& name : page.link_targets)
      WriteEmptyElement(output, "LinkTarget", {{"Name", name}});
    output.WriteString("</PageContent.LinkTargets>\n</PageContent>\n");
  }
  output.WriteString("</FixedDocument>\n");
  sink.PartEnd();

  // WriteDocumentRelationships tests the same condition, so the relationship exists exactly when
  // this part does.
  if (!m_structure.m_entries.empty()) {
    FilterWriter& structure = sink.PartBegin("Document/Structure/DocStruct.struct");
    structure.WriteString(s_declaration);
    m_structure.Write(m_context, structure);
    sink.PartEnd();
  }
  // This part is written even if no properties were found, because the package relationships and
  // the content types name it unconditionally.
  FilterWriter& properties = sink.PartBegin("Document/DocProps/core.xml");
  properties.WriteString(s_declaration);
  m_properties.Write(properties);
  sink.PartEnd();
}

void DocumentParts::WritePackageParts(pdf2xps::PartSink& sink) const {
  FilterWriter& sequence = sink.PartBegin("FixedDocumentSequence.fdseq");
  sequence.WriteString(s_declaration);
  WriteStartTag(sequence, "FixedDocumentSequence", {{"xmlns", xps::xps_1_0.markup}});
  WriteEmptyElement(sequence, "DocumentReference", {{"Source", "/Document/FixedDocument.fdoc"}});
  sequence.WriteString("</FixedDocumentSequence>\n");
  sink.PartEnd();

  WriteContentTypes(sink);

  WriteDocumentRelationships(sink);

  FilterWriter& output = sink.PartBegin("_rels/.rels");
  BeginRelationships(output);
  WriteEmptyElement(output, "Relationship",
                    {{"Id", "R3"},
                     {"Type", xps::s_core_properties_relationship},
                     {"Target", "/Document/DocProps/core.xml"}});
  // Cutting off the slash leaves a target relative to the package root.
  WriteEmptyElement(
      output, "Relationship",
      {{"Id", "R1"}, {"Type", xps::xps_1_0.fixed_representation}, {"Target", s_sequence.substr(1)}});
  output.WriteString("</Relationships>\n");
  sink.PartEnd();
}

void DocumentParts::WriteDocumentRelationships(pdf2xps::PartSink& sink) const {
  std::vector<std::string> fonts;
  for (const std::string& source_name : m_restricted_fonts) {
    // A font for which the context knows no part name gets no relationship, as there would be
    // nothing to point to.
    if (const std::string* const name = m_context.FindPartName(source_name)) fonts.push_back("/" + *name);
  }
  // With neither fonts nor outline the part isn't begun at all, rather than left empty.
  if (fonts.empty() && m_structure.m_entries.empty()) return;
  FilterWriter& output = sink.PartBegin("Document/_rels/FixedDocument.fdoc.rels");
  BeginRelationships(output);
  for (std::size_t i = 0; i < fonts.size(); ++i) {
    // Ids need to be unique within this part only: fonts get R0, R1 and so on, and the outline's
    // D0 can't clash with them.
    WriteEmptyElement(
        output, "Relationship",
        {{"Target", fonts[i]}, {"Id", "R" + std::to_string(i)}, {"Type", xps::xps_1_0.restricted_font}});
  }
  if (!m_structure.m_entries.empty()) {
    WriteEmptyElement(output, "Relationship",
                      {{"Id", "D0"},
                       {"Type", xps::xps_1_0.document_structure},
                       {"Target", "/Document/Structure/DocStruct.struct"}});
  }
  output.WriteString("</Relationships>");
  sink.PartEnd();
}

void DocumentParts::WriteContentTypes(pdf2xps::PartSink& sink) const {
  constexpr std::string_view types[][2] = {
      {"rels", "application/vnd.openxmlformats-package.relationships+xml"},
      {"fdseq", "application/vnd.ms-package.xps-fixeddocumentsequence+xml"},
      {"fdoc", "application/vnd.ms-package.xps-fixeddocument+xml"},
      {"xaml", "application/vnd.ms-package.xps-fixedpage+xml"},
      {"tif", "image/tiff"},
      {"jpg", "image/jpeg"},
      {"png", "image/png"},
      {"xml", "application/xml"},
      {"xfdf", "application/vnd.adobe.xfdf"},
      {"icc", "application/vnd.ms-color.iccprofile"},
      {"dict", "application/vnd.ms-package.xps-resourcedictionary+xml"},
      {"struct", "application/vnd.ms-package.xps-documentstructure+xml"},
  };
  FilterWriter& output = sink.PartBegin("[Content_Types].xml");
  output.WriteString(s_declaration);
  WriteStartTag(output, "Types", {{"xmlns", xps::s_content_types_namespace}});
  const auto write_default = [&](std::string_view extension, std::string_view type) {
    WriteEmptyElement(output, "Default", {{"Extension", extension}, {"ContentType", type}});
  };
  for (const auto& [extension, type] : types) write_default(extension, type);
  // Fonts have one of two extensions, depending on whether parts are kept outside the package, and
  // only that one is declared.
  if (m_context.m_settings.m_has_external_parts) {
    write_default("otf", "application/vnd.ms-opentype");
  } else {
    write_default("odttf", "application/vnd.ms-package.obfuscated-opentype");
  }
  // The default for "xml" would otherwise apply to this part. An override for a part name takes
  // precedence over the default for its extension.
  WriteEmptyElement(output, "Override",
                    {{"PartName", "/Document/DocProps/core.xml"},
                     {"ContentType", "application/vnd.openxmlformats-package.core-properties+xml"}});
  output.WriteString("</Types>\n");
  sink.PartEnd();
}

}  // namespace flx::webpackage
