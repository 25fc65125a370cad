#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "Layout/Floats/FloatManager.h"
#include "Layout/Text/MutableTextRun.h"
#include "Layout/Text/TextLine.h"

namespace flx::Layout {
class LayoutFont;
class PaginationCtx;
class SimpleParagraphStyle;
class iMutableElement;
struct Tab;
struct TextSignal;

// Breaks the content of a paragraph into lines. The paragraph measures each one, and keeps it or gives it
// back for its next page, so where lines break doesn't depend on the room below them.
class LineBuilder {
public:
  // What became of a line.
  enum class Outcome {
    // There is none, since nothing is left.
    e_none,
    // It is there, and the next line may follow. A filler is empty, where floats leave no room.
    e_line,
    e_filler,
    // It is there, and what follows belongs to the next column or page.
    e_last_in_column,
    e_last_on_page,
    // There is none, since the text goes on there.
    e_column_break,
    e_page_break,
    // A box in it has no room on this page. The line goes elsewhere, or the whole paragraph does.
    e_too_tall,
    e_takes_paragraph
  };

  // The style and the content, which may be null, are the document's.
  LineBuilder(const SimpleParagraphStyle& style, const iConstElement* content);
  // Between two lines only.
  LineBuilder Clone(const PaginationCtx& context) const;
  void KeepAlive() const;

  // Lays out the next line in the width of the paragraph, whose result gets the content. The line begins so
  // far below the context's position.
  Outcome MakeNextLine(const PaginationCtx& context, std::int32_t distance, ResultBox& paragraph);
  // From the paragraph's left edge and the baseline.
  const Shape& GetShape() const { return m_shape; }
  // Draws the line with its baseline so far below the pen.
  void FinalizeLine(std::int32_t baseline);
  // Takes the line back, with all that it changed.
  void OnLineAddFailed();

  // How many lines and breaks the paragraph has had on all pages.
  std::uint32_t GetLineCount() const { return m_line_count; }
  bool IsFinished() { return !m_place.needs_line && m_place.IsEnd(); }
  bool HasRest() { return !m_place.IsEnd(); }
  // Whether floats have left no room for any line yet.
  bool IsAtFirstLine() const { return m_is_first_line; }

private:
  // A box that is taller than its page, and where it stood.
  struct Overstack {
    iMutableElement* element = nullptr;
    std::int32_t x = 0;
  };
  // Where the paragraph goes on.
  struct Place {
    bool IsEnd() { return overstack.empty() && !next && text.GetText().empty(); }

    std::vector<Overstack> overstack;
    // Where the line ended that they began in. What follows goes on there.
    std::int32_t overstack_end = 0;
    MutableTextRun text;
    // The element behind the text.
    const iConstElement* next = nullptr;
    // Of the text since the last line end.
    TextDirection direction = TextDirection::e_unknown;
    // Whether there is a line even if nothing follows, as in an empty paragraph and behind a line break.
    bool needs_line = true;
  };
  // What is in a line.
  enum class Content { e_nothing, e_invisible, e_visible };
  struct WordWidth {
    std::int32_t total = 0;
    // Without the runs behind the one that it begins in.
    std::int32_t in_run = 0;
  };
  // A right or centred stop, which the text is moved to when it is complete.
  struct PendingTab {
    bool is_set = false, is_centred = false, is_behind_text = false;
    // The gap.
    std::size_t item = 0;
    std::int32_t start = 0, distance = 0;
  };

  bool IsComplete() const { return m_outcome != Outcome::e_none; }
  bool TakesRoom() const { return m_content == Content::e_visible; }
  void ResetLine(const PaginationCtx& context, std::int32_t distance, ResultBox& paragraph);
  void PlaceLeadingFloats();
  void FindFreeSegments();
  void EnterSegment(std::int32_t start, std::int32_t end);
  // Completes the line when there is none.
  void NextSegment();
  void AlignSegment();

  void PlaceNext();
  void PlaceText(std::string_view text);
  void BeginRun(const SimpleTextStyle& style);
  void PlaceSpaces(std::string_view spaces);
  void PlaceWord(std::string_view span, std::string_view text_behind, bool is_end);
  void PlaceCutWord(const ShapedText& shaped, std::size_t size, std::int32_t room);
  // Adds the rest of a word, from its present span on, until no line could hold it.
  void MeasureWord(WordRest& rest, WordWidth& width);
  void AddText(const ShapedText& shaped, std::size_t glyph_count, std::int32_t width);
  void TakeText(std::size_t size);
  void HandleSignal(TextSignal signal);
  void PlaceTab();
  Tab GetNextTabStop();
  void ResolveTab();
  void PlaceOverstack();
  // False if the element goes to another line or page.
  bool PlaceElement(iMutableElement& element);
  void KeepElement(ResultBox box);

  LayoutFont& GetFont(const SimpleTextStyle& style);
  void RaiseLine(const SimpleTextStyle& style);
  // Gives the line its height when all is placed, and tells what became of it.
  Outcome FinishLine();
  void SnapToGrid();

  const SimpleParagraphStyle* mp_style;
  Place m_place;
  std::uint32_t m_line_count = 0;
  // Whether the next line is the first that floats leave room for, and so is indented.
  bool m_is_first_line = true;

  // The rest is about the present line.
  const PaginationCtx* mp_context = nullptr;
  std::int32_t m_top = 0;
  ResultBox* mp_paragraph = nullptr;
  Place m_line_start;
  TextLine m_line;
  Shape m_shape;
  // What it takes from the document.
  std::uint64_t m_taken = 0;
  // None as long as more can come into it.
  Outcome m_outcome = Outcome::e_none;
  Content m_content = Content::e_nothing;
  // Whether a word that is too long may be cut, since it has the line to itself.
  bool m_can_cut = false;
  // How much of the text comes next in the present word and is known to fit. A word of accents never fills a
  // line, and would be measured to its end again from each of its parts.
  std::size_t m_measured_size = 0;

  // Where the line begins and ends, and the parts that floats leave of it.
  std::int32_t m_start = 0, m_end = 0;
  bool m_is_narrowed = false;
  // With no room at all, how far below the line's top there is some again.
  std::int32_t m_blocked_height = 0;
  // Whether they leave no room even for an empty line.
  bool m_is_blocked = false;
  std::vector<FloatManager::Span> m_segments;
  std::size_t m_next_segment = 0;
  // Of the present segment.
  std::int32_t m_segment_end = 0;
  std::size_t m_segment_item = 0;
  std::int32_t m_pen = 0;
  // Without spaces at its end.
  std::int32_t m_text_end = 0;
  PendingTab m_tab;
  // What goes on at the top of the next page.
  std::vector<Overstack> m_overstack;

  // Of the last text in the line.
  const SimpleTextStyle* mp_run_style = nullptr;
  const SimpleTextStyle* mp_font_style = nullptr;
  LayoutFont* mp_font = nullptr;
};

}  // namespace flx::Layout
