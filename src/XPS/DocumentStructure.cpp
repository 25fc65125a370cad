/*
 * Reads the outline of a document into a flat list, in which only the level of each entry tells of
 * the tree, and writes it out again. The constructor goes down through the nested elements, and
 * ReadEntry() looks up the page of each target at once, so the package must be able to answer
 * FindLinkTarget() by then. Write() adds the positions on the page only for web packages.
 */
#include "XPS/DocumentStructure.h"

#include "Common/Numbers.h"
#include "Filters/FilterWriter.h"
#include "XPS/Namespaces.h"
#include "XPS/Package.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/Values.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// Of all descriptions.
constexpr std::size_t s_longest_text = 10'000'000;

// Splits a target into part and name and looks up its page, where 0 means that none was found.
// "1.fpage#A" gives the name "A" and a part resolved against part_name; "#A" leaves the part
// empty.
void ReadTarget(OutlineEntry& entry, std::string_view target, Package& package,
                const std::string& part_name) {
  const std::size_t hash = target.find('#');
  if (hash != std::string_view::npos) {
    entry.target_name = target.substr(hash + 1);
    if (hash > 0) entry.target_part = ResolvePartName(part_name, target.substr(0, hash));
    entry.page_number = package.FindLinkTarget(entry.target_part, entry.target_name);
    return;
  }
  // Without a "#" the whole target is tried as a name first, and only then as a page. If neither
  // is found, it stays in target_name, and Write() puts it out unchanged.
  entry.target_name = target;
  entry.page_number = package.FindLinkTarget({}, entry.target_name);
  if (entry.page_number != 0) return;
  // Some name only the page.
  const std::string page_name = ResolvePartName(part_name, target);
  entry.page_number = package.FindLinkTarget(page_name, {});
  if (entry.page_number == 0) return;
  // The target turned out to be a page, so it moves from the name to the part.
  entry.target_part = page_name;
  entry.target_name.clear();
}

OutlineEntry ReadEntry(const XPSXMLParser& reader, Package& package) {
  // Attributes that are missing give a null pointer, from which no string may be made.
  const auto text = [](const char* value) { return std::string(value ? value : ""); };
  OutlineEntry entry;
  entry.description = text(reader.GetAttribute("Description"));
  entry.language = text(reader.GetLanguageAttribute());
  entry.level = Common::SaturatedInteger<int>(ParseNumber(reader.GetAttribute("OutlineLevel"), 1));
  if (const char* const target = reader.GetAttribute("OutlineTarget"))
    ReadTarget(entry, target, package, reader.GetPartName());
  const auto position = [&](std::string_view name) {
    // The attribute in the first namespace wins; the other one counts only where that is missing.
    const char* const value = reader.GetAttribute(s_web_namespace, name);
    return ParseNumber(value ? value : reader.GetAttribute(s_compatible_web_namespace, name));
  };
  // Only a point is known, so both edges of the rectangle get the same value.
  entry.target_rect.x1 = entry.target_rect.x2 = position("Hpos");
  entry.target_rect.y1 = entry.target_rect.y2 = position("Vpos");
  return entry;
}

}  // namespace

DocumentStructure::DocumentStructure(Package& package, Filters::Filter& stream,
                                     const std::string& part_name) {
  constexpr auto space = XPSXMLParser::e_document_structure;
  XPSXMLParser reader(stream, part_name, &package.GetAllowance());
  // Another root element isn't an error; the outline just stays empty.
  if (!reader.Advance() || !reader.IsElement(space, "DocumentStructure")) return;
  for (ChildElements children(reader); children.Next();) {
    if (!reader.IsElement(space, "DocumentStructure.Outline")) continue;
    for (ChildElements outlines(reader); outlines.Next();) {
      if (!reader.IsElement(space, "DocumentOutline")) continue;
      const char* const language = reader.GetLanguageAttribute();
      m_language = language ? language : "";
      std::size_t text_size = 0;
      for (ChildElements entries(reader); entries.Next();) {
        if (!reader.IsElement(space, "OutlineEntry")) continue;
        // The test comes before the next entry is read, so a list that ends exactly at the limit
        // isn't marked as cut off. A description is never cut: after 9,999,999 bytes the next one
        // is still taken whole.
        m_is_cut_off = m_entries.size() >= s_most_entries || text_size > s_longest_text;
        if (m_is_cut_off) return;
        m_entries.push_back(ReadEntry(reader, package));
        text_size += m_entries.back().description.size();
      }
    }
  }
}

void DocumentStructure::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  if (m_entries.empty()) return;
  const bool is_web_package = !context.IsXpsLayout();
  output.WriteString("<DocumentStructure");
  WriteAttribute(output, "xmlns", GetVocabulary(context.IsOpenXPS()).document_structure);
  if (is_web_package) {
    WriteAttribute(output, "xmlns:flx", s_web_namespace);
    WriteAttribute(output, "xmlns:mc", s_compatibility_namespace);
    // Readers that follow markup compatibility but don't know this prefix then ignore its
    // attributes instead of rejecting the file.
    WriteAttribute(output, "mc:Ignorable", "flx");
  }
  output.WriteString(">\n<DocumentStructure.Outline>\n<DocumentOutline");
  WriteAttribute(output, "xml:lang", m_language);
  output.WriteString(">\n");
  for (const OutlineEntry& entry : m_entries) {
    output.WriteString("<OutlineEntry");
    WriteNumberAttribute(output, "OutlineLevel", entry.level);
    // A position of 0 is left out.
    if (is_web_package && entry.target_rect.y1 != 0)
      WriteNumberAttribute(output, "flx:Vpos", entry.target_rect.y1);
    if (is_web_package && entry.target_rect.x1 != 0)
      WriteNumberAttribute(output, "flx:Hpos", entry.target_rect.x1);
    // A target that is only a page ends in a bare "#". ReadTarget() splits that into the same part
    // and an empty name again.
    WriteAttribute(
        output, "OutlineTarget",
        entry.target_part.empty() ? entry.target_name : entry.target_part + "#" + entry.target_name, true);
    WriteAttribute(output, "Description", entry.description, true);
    WriteAttribute(output, "xml:lang", entry.language);
    output.WriteString("/>\n");
  }
  output.WriteString("</DocumentOutline>\n</DocumentStructure.Outline>\n</DocumentStructure>\n");
}

}  // namespace flx::xps
