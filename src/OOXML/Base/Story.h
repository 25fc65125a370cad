#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "OOXML/Base/FlowProperties.h"
#include "OOXML/Schema/ParserBranch.h"

namespace flx::Layout {
class SimpleGroup;
}

namespace flx::OOXML {
class ParserRoot;

// A field whose end hasn't come yet. Its parts may stand in several paragraphs.
struct OpenField {
  std::string m_instruction;
  // Past the "separate" mark: what comes is the result.
  bool m_is_in_result = false;
  // It leads from a table of contents to a heading.
  bool m_is_contents_link = false;
  // The field shows something else in place of its stored result.
  bool m_hides_result = false;
  // What was ticked or chosen in an old form.
  std::string m_form_answer;
  // Of the run that began the field, then of the first one of its result.
  const CT::RPr* mp_run_properties = nullptr;
  bool m_has_result_run = false;
};

// The frame that consecutive paragraphs with the same frame properties share.
struct OpenFrame {
  FlowFrameProperties m_properties;
  Layout::SimpleGroup* mp_group = nullptr;
};

// A stretch of content with paragraphs and tables of its own. Whoever builds one of these finds here what
// lies around it. A failure leaves the stories around this one as they were.
class Story {
public:
  enum Kind { e_body, e_header_footer, e_cell, e_text_box };

  // Finds the items of the container, whatever else is wrapped around them. The relationships that they name
  // are those of the part.
  Story(Kind kind, const ParserRoot& part, const ParserBranch& container);
  // A cell or text box. A cell shares the fields and the background of the story around it.
  Story(Kind kind, Story& outer, const ParserBranch& container);
  Story(const Story&) = delete;
  Story& operator=(const Story&) = delete;

  Kind GetKind() const { return m_kind; }
  const ParserRoot& GetPart() const { return m_part; }
  // 0 outside of all tables, also in a text box.
  int GetTableDepth() const { return m_table_depth; }

  // Paragraphs and tables.
  const std::vector<const ParserBranch*>& GetItems() const { return m_items; }
  // The one that is built. The others are null at either end.
  const ParserBranch* CurrentItem() const { return Item(m_position); }
  const ParserBranch* PreviousItem() const { return Item(m_position - 1); }
  const ParserBranch* NextItem() const { return Item(m_position + 1); }
  std::size_t GetPosition() const { return m_position; }
  void Advance() { ++m_position; }

  // The innermost one is the last.
  std::vector<OpenField>& Fields() { return mp_outer_fields ? *mp_outer_fields : m_fields; }

  // In points.
  double m_content_width = 0;
  // Between the lines of the section's grid, which text boxes don't keep to. 0 without one.
  double m_line_pitch = 0;
  // What lies behind the text, where it is opaque. Automatic colours follow from it.
  std::optional<Layout::ARGB> m_background;
  // What a table's style says about the text in the cell. It comes before the paragraph's own style.
  FlowParagraphProperties m_table_style_props;
  std::optional<OpenFrame> m_frame;
  // Whether the first paragraph of a cell asks for a new page, which its row then begins.
  bool m_begins_page = false;

private:
  const ParserBranch* Item(std::size_t position) const {
    return position < m_items.size() ? m_items[position] : nullptr;
  }

  Kind m_kind;
  const ParserRoot& m_part;
  int m_table_depth = 0;
  std::vector<const ParserBranch*> m_items;
  std::size_t m_position = 0;
  std::vector<OpenField> m_fields;
  std::vector<OpenField>* mp_outer_fields = nullptr;
};

}  // namespace flx::OOXML
