/*
 * Builds the runs of a paragraph, checks its nesting and dumps it. Each added run first gets a new
 * text style from the document's style manager, seeded from the paragraph's own, and is then
 * created as a child. Validate relies on ContainsTab, which searches nested paragraphs too.
 */
#include "Layout/Model/SimpleParagraph.h"

#include "Filters/Filter.h"
#include "Layout/Base/Dump.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {

SimpleTextRun& SimpleParagraph::AddTextRun(std::string_view text) {
  return AddNew<SimpleTextRun>(NewTextStyle(), text);
}

SimpleDynamicTextRun& SimpleParagraph::AddDynamicTextRun(DynamicContentType content_type) {
  return AddNew<SimpleDynamicTextRun>(NewTextStyle(), content_type);
}

StreamSimpleTextRun& SimpleParagraph::AddStreamTextRun(std::unique_ptr<Filters::Filter> file,
                                                       TextEncoding encoding, std::uint32_t chunk_size) {
  return AddNew<StreamSimpleTextRun>(NewTextStyle(), std::move(file), encoding, chunk_size);
}

// Since the style is created when the run is added, set up the paragraph's text style before
// adding runs.
SimpleTextStyle& SimpleParagraph::NewTextStyle() const {
  return GetDocument().GetStyleManager().CreateTextStyle(m_style.TextStyle());
}

// Stops at the first tab. A tab inside a nested paragraph also counts for those around it.
bool SimpleParagraph::ContainsTab() const {
  for (const iContentElement* child = Children(); child; child = child->GetNext()) {
    if (const auto* run = child->As<SimpleTextRun>();
        run && run->Text().find('\t') != std::string_view::npos) {
      return true;
    }
    if (const auto* paragraph = child->As<SimpleParagraph>(); paragraph && paragraph->ContainsTab())
      return true;
  }
  return false;
}

// A nested paragraph is accepted only if there is a tab somewhere in this one. Otherwise the check
// ends here, without the base class's checks.
bool SimpleParagraph::Validate(std::vector<std::string>& problems) const {
  for (const iContentElement* child = Children(); child; child = child->GetNext()) {
    if (!child->As<SimpleParagraph>()) continue;
    if (ContainsTab()) break;
    const char* problem = "Have a nested paragraphwithout tabs: malformed flow document";
    // Only the last entry is compared, so a series of such paragraphs gives one message.
    if (problems.empty() || problems.back() != problem) problems.emplace_back(problem);
    return false;
  }
  return iContentNode::Validate(problems);
}

void SimpleParagraph::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "Paragraph");
  PutObject(serializer, "Style", m_style);
  if (!m_style.GetTabStops().empty()) PutObjects(serializer, "TabStops", m_style.GetTabStops());
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
