#pragma once
#include <string>
#include <string_view>

#include "OOXML/Base/FlowProperties.h"
#include "OOXML/Schema/ParserBranch.h"

namespace flx::Layout {
class SimpleParagraph;
class SimpleTextRun;
class iTextRun;
}  // namespace flx::Layout

namespace flx::OOXML {
class ConversionContext;
class DocumentFonts;
class DocumentStyles;
struct OpenField;

// Fills a paragraph with what its runs hold: text, breaks, page numbers and pictures. Equal neighbours become
// one run.
class FlowRunBuilder {
public:
  // The paragraph has its style already. All outlive the builder.
  FlowRunBuilder(ConversionContext& context, Layout::SimpleParagraph& into,
                 const FlowParagraphProperties& paragraph_properties);

  // All runs, fields and links in the element. What was deleted is left out.
  void BuildContent(const ParserBranch& container);
  // Text that isn't in a run of the document, such as a list's numbers.
  void AddText(std::string_view text, const FlowRunProperties& properties);
  // Ends the paragraph.
  void Finish();
  // Whether the paragraph's mark has a line without text or page number.
  bool HasMarkAlone() const { return m_has_mark_alone; }

private:
  void BuildNestedContent(const ParserBranch& container);
  void BuildRun(const CT::R& run);
  void BuildRunChild(const ParserBranch& child, const CT::RPr* run_properties);
  void BuildShape(const ParserBranch& element, const CT::RPr* run_properties);
  void BuildText(const CT::Text& text);
  void BuildAlignmentTab(const CT::PTab& tab);
  void BuildBreak(Token kind);
  void BuildSymbol(const CT::Sym& symbol);
  void BuildSimpleField(const CT::SimpleField& field);

  void HandleFieldMark(const CT::FldChar& mark, const CT::RPr* run_properties);
  void CloseField(const OpenField& field);
  void WarnOfMissingResult(std::string_view instruction);
  // Where the field does more than to show its stored result.
  void WarnOfStillResult(std::string_view instruction);
  // What the field shows in place of its stored result.
  void ShowField(std::string_view instruction, const CT::RPr* run_properties);
  bool IsInHiddenPart() const;

  void Flush();
  FlowRunProperties ReadProperties(const CT::RPr* run_properties);
  bool IsHidden(const FlowRunProperties& properties) const;
  void SetStyle(Layout::iTextRun& run, const FlowRunProperties& properties);
  // Gives its small letters runs of their own, where they are small capitals.
  void SplitSmallCapitals(Layout::SimpleTextRun& run);

  ConversionContext& m_context;
  DocumentStyles& m_styles;
  DocumentFonts& m_fonts;
  Layout::SimpleParagraph& m_paragraph;
  const FlowParagraphProperties& m_paragraph_properties;
  // Links in a table of contents are black.
  bool m_is_contents_link = false;
  bool m_has_mark_alone = true;
  // Of the last alignment tab, in layout units.
  std::int32_t m_last_aligned_stop = 0;

  // What the text that isn't in the paragraph yet looks like, and that of the present run.
  FlowRunProperties m_pending_properties, m_run_properties;
  std::string m_pending_text;
};

}  // namespace flx::OOXML
