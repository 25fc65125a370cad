/*
 * Works out, without changing the page, which characters and images are to be replaced and how far
 * the rest of each line moves. Markers are found in the extracted text and turned into text
 * positions. A scan of the content then measures their replacements, picks images and marks the
 * text in regions. Finally each line with a change is cut into pieces that close up or grow by
 * themselves. Text positions count bytes in drawing order, nested forms included, and tie the
 * extracted text, the scan and the later rewriting together.
 */
#include "PDF/Edit/Replace/ReplacementPlan.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "FontSupport/Bidi.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Edit/ContentFilter.h"
#include "PDF/Edit/PlaceIndex.h"
#include "PDF/Edit/RedactRegions.h"
#include "PDF/Edit/Replace/ContentReplacer.h"
#include "PDF/Font/FontName.h"
#include "PDF/Pages/Page.h"
#include "PDF/Text/Extract/TextByteCounter.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/Text/Extract/TextFontState.h"
#include "PDF/Text/Search/ContentIndex.h"
#include "PDF/Text/Search/Highlights.h"
#include "PDF/Text/Search/LetterForms.h"
#include "PDF/Text/Search/SearchedPage.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using Common::Point;

namespace {

// The corners may come in any order, as in the regions of callers.
double GetArea(const Rect& box) { return std::fabs((box.x2 - box.x1) * (box.y2 - box.y1)); }

// Indian scripts, and those of Southeast and East Asia.
bool HasUnsureBlanks(char16_t unit) { return (unit >= 0x0900 && unit < 0x0E00) || IsUnspacedLetter(unit); }

// The same for keys that look the same in scripts without capitals. Files may store the shapes of letters,
// the marks over a letter are read by their places, and some programs draw the blanks of another font first.
std::u16string FoldKey(std::u16string_view key) {
  constexpr char16_t first_without_capitals = 0x0590;
  // One such character is enough to drop the blanks from the whole key, so that it matches with or
  // without them.
  const bool keeps_blanks = std::none_of(key.begin(), key.end(), HasUnsureBlanks);
  std::u16string folded;
  for (const char16_t unit : key) {
    const std::u16string_view letters = FindPlainLetters(unit);
    // Plain letters from scripts with capitals aren't put in, and the unit stays as it was.
    if (!letters.empty() && letters.front() >= first_without_capitals) {
      folded += letters;
    } else if (keeps_blanks || unit != u' ') {
      folded += unit;
    }
  }
  const auto is_mark = [](char16_t unit) { return IsCombiningMark(unit); };
  for (auto start = folded.begin(); start != folded.end();) {
    start = std::find_if(start, folded.end(), is_mark);
    const auto end = std::find_if_not(start, folded.end(), is_mark);
    // A letter with two marks gives the same key whichever mark comes first. The sort stays within
    // one run of marks, so none moves to another letter.
    std::sort(start, end);
    start = end;
  }
  return folded;
}

}  // namespace

// Used for one page and one run. Its steps depend on each other: markers must be known before the
// scan can measure them, and line shifts need both those measures and the pens that the scan
// leaves.
class ReplacementPlanner {
public:
  ReplacementPlanner(ContentReplacer& replacer, const Page& page) : m_replacer(replacer), m_page(page) {
    for (const ContentReplacer::TextRegion& region : replacer.m_text_regions)
      m_text_areas.emplace_back(std::vector{TransformRectBBox({}, region.rect)}, std::vector<Rect>());
  }

  ReplacementPlan Run() {
    if (!m_replacer.m_markers.empty()) FindMarkers();
    // Without anything to look for, the content isn't read and the plan stays empty.
    if (m_markers.empty() && m_replacer.m_image_regions.empty() && m_text_areas.empty()) return {};
    m_allowance.Restart(m_page.GetSDFObj());
    m_reader.Begin(m_page);
    ScanContent();
    for (const auto& [image, match] : m_image_matches) m_plan.images[match.element] = image;
    if (!m_markers.empty()) ComputeLineShifts();
    return std::move(m_plan);
  }

private:
  struct MarkerHit {
    // Points into the replacer's own map, as the plan does too, so markers mustn't be added or
    // changed before the page is rewritten.
    const UString* replacement;
    // On the page: the marker's width, less that of its replacement once that is measured.
    double gain;
    // Of its part on the first line.
    std::int64_t end;
  };
  struct Pen {
    // How far all characters before it moved along the text, blanks included. Both are on the page.
    double advance, font_size;
  };
  struct ImageMatch {
    // From 0 for no overlap to 1 for an image that fills its region exactly.
    double score;
    std::size_t element;
  };

  void FindMarkers();
  void ReadLines();
  Highlights JoinPieces(const Highlights& pieces) const;
  void AddMarker(const Highlights& lines, const UString& replacement);
  void ScanContent();
  void ScanImage(const Element& image, std::size_t index);
  void ScanText(Element& text);
  bool IsInTextRegion(const Element& text, const CharData& character);
  void ComputeLineShifts();
  bool ContinuesMarker(std::uint32_t position) const;
  void ShiftLine(std::span<const std::uint32_t> line);
  bool IsFromRight(std::span<const std::uint32_t> line) const;
  bool IsApart(std::uint32_t left, std::uint32_t right) const;
  void ShiftPiece(std::span<const std::uint32_t> piece, bool is_from_right);
  double FitPiece(std::span<const std::uint32_t> piece, double growth, bool is_from_right);
  bool IsFree(const Rect& room, std::span<const std::uint32_t> piece) const;
  QuadPoint GetQuad(std::int64_t position) const {
    // The position must be that of an extracted character, or there is no first one to take.
    return m_text->GetText().GetCharQuad(m_text->FindChars(position, position + 1).front());
  }
  // Half way up: of the start of each character, and of its end.
  Point GetEnd(std::size_t index) const {
    // Ends are numbered in pairs: 6 is the start of character 3, and 7 is its end.
    const QuadPoint quad = m_text->GetText().GetCharQuad(index / 2);
    return index % 2 == 0 ? (quad[0] + quad[3]) * 0.5 : (quad[1] + quad[2]) * 0.5;
  }

  ContentReplacer& m_replacer;
  const Page& m_page;
  // One for each text region.
  std::vector<RedactRegions> m_text_areas;
  ReplacementPlan m_plan;
  // Empty until the first marker is found, which also tells ScanText whether pens need font sizes.
  std::optional<ContentIndex> m_text;
  // Two for each extracted character, numbered as GetEnd takes them.
  std::optional<PlaceIndex> m_ends;
  // By their first positions.
  std::map<std::uint32_t, MarkerHit> m_markers;
  // By image, not by region: two regions with the same image share one best place.
  std::map<SDF::Obj*, ImageMatch> m_image_matches;
  ElementReader m_reader;
  TextByteCounter m_position;
  // By position.
  std::vector<Pen> m_pens;
  // Runs on over the whole page. Only differences between two pens have a meaning.
  double m_advance = 0;
  TextFontState m_font_state;
  ContentAllowance m_allowance;
};

// --- Markers

void ReplacementPlanner::FindMarkers() {
  TextExtractor extractor;
  // A key is compared in the order in which it is read, while lines close up in the order in which
  // they are seen. Hence the second extraction in ReadLines.
  extractor.Begin(m_page, nullptr, TextExtractor::e_logical_order);
  SearchedPage page(extractor.GetData(), 1);
  const SearchText& text = page.GetSearchText({.keeps_hyphens = true});
  const std::unique_ptr<Regex> pattern = Regex::Compile(uR"(\[[\w\p{M}\x{200C}\x{200D},\s]+\])", false);
  const std::size_t start_length = m_replacer.m_start_delimiter.Length();
  std::map<std::u16string, const UString*> folded_markers;
  // If several keys fold to the same one, the first in the order of the map stays.
  for (const auto& [key, replacement] : m_replacer.m_markers)
    folded_markers.try_emplace(FoldKey(key.Units()), &replacement);
  // The search goes on behind each hit, so no two overlap.
  for (auto hit = pattern->Find(text.units, 0); hit; hit = pattern->Find(text.units, hit->end)) {
    if (!text.IsWholeWord(*hit)) continue;
    // The search text may differ in length from the shown one. The end is taken from the last
    // character, since the one behind the hit may be mapped further on.
    const TextRange shown{text.to_shown[hit->begin], text.to_shown[hit->end - 1] + std::size_t{1}};
    if (shown.end - shown.begin < start_length) throw std::out_of_range("invalid string position");
    std::u16string key(
        page.GetText().substr(shown.begin + start_length, shown.end - shown.begin - start_length));
    // With the default delimiters, "[NAME]" has lost its first bracket above and loses its last
    // one here. An end delimiter longer than what is left cuts off nothing.
    if (key.size() >= m_replacer.m_end_delimiter.Length())
      key.resize(key.size() - m_replacer.m_end_delimiter.Length());
    const auto folded_marker = folded_markers.find(FoldKey(key));
    // Every key is in the folded map too, so a miss here rules out an exact match as well.
    if (folded_marker == folded_markers.end()) continue;
    const auto marker = m_replacer.m_markers.find(UString(std::move(key)));
    Highlights lines;
    page.AddHighlights(shown, false, lines);
    // Done once, and only for a page that has a marker to fill.
    if (!m_text) ReadLines();
    // An exact key goes before one that is merely folded to the same.
    const bool is_exact = marker != m_replacer.m_markers.end();
    AddMarker(JoinPieces(lines), is_exact ? marker->second : *folded_marker->second);
  }
}

// From left to right, whatever their direction: that is how they close up.
void ReplacementPlanner::ReadLines() {
  TextExtractor extractor;
  extractor.Begin(m_page);
  m_text.emplace(extractor.GetData(), 1);
  m_ends.emplace(2 * m_text->GetText().GetText().size(), [&](std::size_t end) { return GetEnd(end); });
}

// Brackets come apart from letters that run the other way.
Highlights ReplacementPlanner::JoinPieces(const Highlights& pieces) const {
  Highlights lines;
  std::optional<Highlights::Entry> line;
  for (const Highlights::Entry& piece : pieces.GetEntries()) {
    const std::int64_t end = line ? std::int64_t{line->position} + line->length : 0;
    // A piece goes on if no extracted character lies between the two in the content and its centre
    // is at the height of the first. The test uses the line's own x, so only the height decides.
    const bool goes_on =
        line && m_text->FindChars(end, piece.position).empty() &&
        GetQuadBBox(GetQuad(line->position))
            .Contains(GetQuadCenter(GetQuad(line->position)).x, GetQuadCenter(GetQuad(piece.position)).y);
    if (goes_on) {
      // The new length spans the gap as well, so blanks that weren't extracted are erased with the
      // marker.
      line->length = piece.position + piece.length - line->position;
    } else {
      if (line) lines.Add(*line);
      line = piece;
    }
  }
  if (line) lines.Add(*line);
  return lines;
}

// The replacement stands on the first of the marker's lines.
void ReplacementPlanner::AddMarker(const Highlights& lines, const UString& replacement) {
  // There must be at least one line, with at least one extracted character on it.
  const Highlights::Entry& first = *lines.GetEntries().begin();
  const std::span<const std::uint32_t> characters =
      m_text->FindChars(first.position, first.position + first.length);
  const TextExtractorData& text = m_text->GetText();
  // From the start of the first character to the end of the last, so gaps inside the marker count.
  // ScanText later takes off the width of the replacement.
  const double width =
      Length(text.GetCharQuad(characters.back())[1] - text.GetCharQuad(characters.front())[0]);
  m_markers[first.position] = {&replacement, width, std::int64_t{first.position} + first.length};
  for (const Highlights::Entry& line : lines.GetEntries()) {
    // Every byte is marked, whether a character starts there or not. Parts on further lines are
    // erased as well but get no replacement.
    for (std::int32_t i = 0; i < line.length; ++i) m_plan.characters[line.position + i].is_erased = true;
  }
  m_plan.characters[first.position].replacement = &replacement;
}

void ReplacementPlanner::ComputeLineShifts() {
  std::vector<std::uint32_t> line;
  bool is_after_line_end = false;
  for (const std::uint32_t position : m_text->GetText().GetContentOffsets()) {
    is_after_line_end |= position == TextExtractorData::s_inserted_line_end;
    // Several letters in a row may come from one code, as with ligatures. They share a position,
    // which must be shifted only once.
    if (IsSeparatorOffset(position) || (!line.empty() && position == line.back())) continue;
    // Letters and marks that cross each other are read as two lines.
    if (std::exchange(is_after_line_end, false) && !ContinuesMarker(position)) {
      ShiftLine(line);
      line.clear();
    }
    line.push_back(position);
  }
  // No line end needs to follow the last line.
  ShiftLine(line);
}

bool ReplacementPlanner::ContinuesMarker(std::uint32_t position) const {
  // The marker before the first that starts at or behind the position is the only candidate. For
  // one from 40 to 46, positions 41 to 45 continue it, while 40 starts it and 46 is past it.
  const auto next = m_markers.lower_bound(position);
  return next != m_markers.begin() && position < std::prev(next)->second.end;
}

void ReplacementPlanner::ShiftLine(std::span<const std::uint32_t> line) {
  const auto is_marked = [&](std::uint32_t position) { return m_plan.characters.contains(position); };
  // Characters erased for a text region count here too, but cause no shift, as they have no gain.
  if (std::none_of(line.begin(), line.end(), is_marked)) return;
  const bool is_from_right = IsFromRight(line);
  std::vector<std::size_t> starts = {0};
  for (std::size_t i = 1; i < line.size(); ++i) {
    // A marker is never cut, however wide the gaps between its characters are.
    if (!ContinuesMarker(line[i]) && IsApart(line[i - 1], line[i])) starts.push_back(i);
  }
  // Closes the last piece: with starts of 0, 5 and 9, the pieces are 0 to 4 and 5 to 8.
  starts.push_back(line.size());
  for (std::size_t i = 1; i < starts.size(); ++i)
    ShiftPiece(line.subspan(starts[i - 1], starts[i] - starts[i - 1]), is_from_right);
}

bool ReplacementPlanner::IsFromRight(std::span<const std::uint32_t> line) const {
  std::u16string letters;
  for (const std::uint32_t position : line) {
    // What comes in place of a marker tells nothing of the line.
    if (m_plan.characters.contains(position)) continue;
    letters += m_text->GetText().GetText()[m_text->FindChars(position, position + std::int64_t{1}).front()];
  }
  // A line of nothing but changed characters counts as running from left to right.
  return !letters.empty() && FontSupport::IsMostlyRightToLeft(letters);
}

// Whether the right one was placed, as in another cell or behind a tab. Otherwise it was set on: it stands
// where the text drawn before it ended, or behind a blank that wasn't drawn.
bool ReplacementPlanner::IsApart(std::uint32_t left, std::uint32_t right) const {
  // Of the font size. Behind a full stop, justified lines leave nearly as much, and Word's cells little more.
  constexpr double widest_blank = 0.85;
  const QuadPoint quad = GetQuad(left);
  // The neighbour on the right may have been drawn first, so the pens are compared in drawing
  // order.
  const auto [first, last] = std::minmax(left, right);
  const Pen &pen = m_pens.at(first), &next_pen = m_pens.at(last);
  // If nothing else was drawn between them, the pens tell how far the text itself moved, including
  // blanks and adjustments. Otherwise they say nothing of these two, and the width of the left
  // character has to do.
  const double advance = m_text->FindChars(first + std::int64_t{1}, last).empty()
                             ? next_pen.advance - pen.advance
                             : Length(quad[1] - quad[0]);
  // At a font size of 10, more than 8.5 must be left over. Starts 30 apart with an advance of 6
  // leave 24, so the right one was placed; with an advance of 28, it was set on.
  return Length(GetQuad(right)[0] - quad[0]) - advance >
         widest_blank * std::max(pen.font_size, next_pen.font_size);
}

// Each character moves by what the markers before it have gained. Where text runs to the left, it ends there.
void ReplacementPlanner::ShiftPiece(std::span<const std::uint32_t> piece, bool is_from_right) {
  // A positive gain means that the piece gets shorter, a negative one that it grows. Shifts to the
  // left are positive.
  double gain = 0;
  for (const std::uint32_t position : piece) {
    if (const auto marker = m_markers.find(position); marker != m_markers.end()) gain += marker->second.gain;
  }
  // With a gain of 20, text from the left starts at 0 and what follows the marker moves 20 to the
  // left. Text from the right starts at -20, so what precedes the marker moves 20 to the right and
  // the rest stays.
  double shift = gain < 0 ? FitPiece(piece, -gain, is_from_right) : is_from_right ? -gain : 0;
  for (std::size_t i = 0; i < piece.size(); ++i) {
    const std::uint32_t position = piece[i];
    // Characters that don't move get no entry, so that their elements can be kept unchanged.
    if (shift != 0) {
      // The spaces in between, which the extracted text lacks, move along.
      const bool follows =
          i > 0 && piece[i - 1] < position && m_text->FindChars(piece[i - 1] + 1, position).empty();
      for (std::uint32_t j = follows ? piece[i - 1] + 1 : position; j <= position; ++j)
        m_plan.characters[j].shift = shift;
    }
    // Added after the marker's first position is set, so the replacement itself moves only by what
    // came before it.
    if (const auto marker = m_markers.find(position); marker != m_markers.end()) shift += marker->second.gain;
  }
}

// Returns how far to the left a piece begins that grows. If it would run over the edge of the page, it grows
// to the other side, as what stands at the edge is mostly meant to. Where there is no room, the plan counts
// it.
double ReplacementPlanner::FitPiece(std::span<const std::uint32_t> piece, double growth, bool is_from_right) {
  const QuadPoint first = GetQuad(piece.front()), last = GetQuad(piece.back());
  const Point along = first[1] - first[0];
  // Growth from the right pushes the beginning to the left by all of it; growth from the left
  // leaves the beginning where it is.
  const double shift = is_from_right ? growth : 0;
  // A first character without width gives no direction in which to look for room.
  if (Length(along) == 0) return shift;
  // The direction of the text with the length of the growth: a width of 5 and a growth of 20 give
  // a step of 20 along the line.
  const Point step = along * (growth / Length(along));
  Rect room = GetQuadBBox({first[0] - step, first[0], first[3], first[3] - step});
  Rect other_room = GetQuadBBox({last[1], last[1] + step, last[2] + step, last[2]});
  // From here on, room is on the side to which the piece grows by itself, and other_room is
  // opposite.
  if (!is_from_right) std::swap(room, other_room);

  const Rect page = IMPL_FLX_PageGetCropBox(m_page.GetSDFObj());
  // A piece that already leaves the page on that side grows as usual and isn't counted.
  if (!page.ContainsRect(GetQuadBBox(is_from_right ? first : last))) return shift;
  const bool is_on_page = page.ContainsRect(room);
  if (is_on_page && IsFree(room, piece)) return shift;
  // The other side is tried only when the edge of the page is in the way, not when other text is.
  // The result turns round: a shift of 0 becomes the whole growth, and the whole growth becomes 0.
  if (!is_on_page && page.ContainsRect(other_room) && IsFree(other_room, piece)) return growth - shift;
  ++m_plan.overfull_line_count;
  return shift;
}

// Whether no other text begins or ends there.
bool ReplacementPlanner::IsFree(const Rect& room, std::span<const std::uint32_t> piece) const {
  const std::span<const std::uint32_t> positions = m_text->GetText().GetContentOffsets();
  bool is_free = true;
  m_ends->ForEachNear(room, [&](std::size_t end) {
    const Point point = GetEnd(end);
    const std::uint32_t position = positions[end / 2];
    // Being near isn't enough, so the point is tested again. Separators aren't drawn, and the
    // piece's own characters move along with it.
    is_free &= !room.Contains(point.x, point.y) || IsSeparatorOffset(position) ||
               std::find(piece.begin(), piece.end(), position) != piece.end();
  });
  return is_free;
}

// --- The content

// Ends the reader's level.
void ReplacementPlanner::ScanContent() {
  // Both ends are exclusive. They are set once everything inside the element has been read, so the
  // extent of a form covers its whole content.
  const auto end_extent = [&](std::size_t index) {
    m_plan.extents[index].end_position = m_position.Get();
    m_plan.extents[index].end_element = m_plan.extents.size();
  };
  // Each level has its own list, so a sequence left open in a form can't be closed by its
  // surroundings.
  std::vector<std::size_t> open_sequences;
  while (Element* const element = m_reader.Next()) {
    const std::size_t index = m_plan.extents.size();
    // Every element gets an entry before its content is scanned, so a form's number comes before
    // those inside it. The rewriter counts in the same way.
    m_plan.extents.push_back({m_position.Get(), 0, 0});
    const Element::Type type = element->GetType();
    if (type == Element::e_text) ScanText(*element);
    if (type == Element::e_image) ScanImage(*element, index);
    if (type == Element::e_form) {
      m_allowance.Enter(element->GetXObject());
      // Nested forms can multiply what is drawn without end. Throwing here leaves the page
      // unchanged.
      FLX_CHECK(!m_allowance.IsUsedUp(), "The page draws too many forms");
      m_reader.FormBegin();
      // Reads the form to its end and leaves its level, so that the next element is the one behind
      // the form.
      ScanContent();
    }
    if (type == Element::e_marked_content_begin) open_sequences.push_back(index);
    if (type == Element::e_marked_content_end && !open_sequences.empty()) {
      // Replaces the extent that the beginning element got for itself alone. The ending element is
      // included.
      end_extent(open_sequences.back());
      open_sequences.pop_back();
    }
    end_extent(index);
  }
  // Sequences that are never closed last to the end of their level.
  for (const std::size_t index : open_sequences) end_extent(index);
  m_reader.End();
}

void ReplacementPlanner::ScanImage(const Element& image, std::size_t index) {
  Rect box, common;
  image.GetBBox(box);
  for (const ContentReplacer::ImageRegion& region : m_replacer.m_image_regions) {
    if (!common.IntersectRect(box, region.rect)) continue;
    // The part of the image that is covered, times the part of the region. If an image of 100 by
    // 100 has a region of 50 by 100 inside it, that gives 0.5 * 1 = 0.5, so neither a huge
    // background nor a tiny picture wins easily.
    const ImageMatch match{GetArea(common) / GetArea(box) * GetArea(common) / GetArea(region.rect), index};
    ImageMatch& best = m_image_matches.try_emplace(region.image, match).first->second;
    // Of equal scores, the one drawn first stays.
    if (match.score > best.score) best = match;
  }
}

void ReplacementPlanner::ScanText(Element& text) {
  std::uint32_t position = m_position.Advance(text);
  // The counter is already past this text, so there is room for each of its bytes. Only the first
  // byte of a code gets a pen.
  m_pens.resize(m_position.Get());
  const double scale = GetTextScale(text);
  const CharIterator first = text.GetCharIterator();
  // A positive adjustment moves text back, hence the minus. The pen thus includes blanks that are
  // made by adjustments alone.
  m_advance -= text.GetPosAdjustment() * Length(GetAdjustmentScale(*text.GetGState())) * scale;
  // The font state is needed only for markers and text regions, and isn't updated without them.
  const bool is_shown = (m_text || !m_text_areas.empty()) && m_font_state.Update(text);
  const double font_size =
      is_shown ? m_font_state.GetEffectiveSize() * m_font_state.GetFont().size_factor : 0;
  for (CharIterator character = first; character.HasNext(); position += character->bytes, ++character) {
    const double advance = std::hypot(character->x - first->x, character->y - first->y);
    m_pens[position] = {m_advance + advance * scale, font_size};
    const auto marker = m_markers.find(position);
    if (is_shown && IsInTextRegion(text, *character)) {
      // The region wins over a marker: the new entry drops its replacement, and without a gain the
      // line doesn't close up.
      m_plan.characters[position] = {.is_erased = true};
      if (marker != m_markers.end()) marker->second.gain = 0;
    } else if (marker != m_markers.end()) {
      // The replacement is measured in a run like this text, with the font it will be written in.
      // A marker 60 wide with a replacement of 45 keeps a gain of 15, while one of 80 gives -20.
      ShadowElement run;
      run.Attach(text);
      SetReplacementText(run, *marker->second.replacement);
      // The length has to be computed anew, as the text of the run has changed.
      run.UpdateTextLength();
      marker->second.gain -= std::fabs(run.GetTextLength()) * scale;
    }
  }
  m_advance += std::fabs(text.GetTextLength()) * scale;
}

// A region takes its style from the first text that touches it.
bool ReplacementPlanner::IsInTextRegion(const Element& text, const CharData& character) {
  const Common::Matrix2D& to_page = m_font_state.GetTextToPage();
  const Rect box = TransformRectBBox(to_page, m_font_state.ComputeGlyphMetrics(character));
  bool is_covered = false;
  for (std::size_t i = 0; i < m_text_areas.size(); ++i) {
    if (m_text_areas[i].ClassifyRect(box) == Coverage::kept) continue;
    // Touching a region is enough to give it a style, but only a glyph that is covered far enough
    // is erased.
    is_covered |= m_text_areas[i].CoversGlyph(box);
    // Written to the replacer itself, so that the style lasts for later pages.
    auto& style = m_replacer.m_text_regions[i].style;
    if (style) continue;
    const GState& state = *text.GetGState();
    const Font& font = state.GetFont();
    // The size is multiplied by the mean stretch of the text on the page, since the new text is
    // written outside the old text's transformations.
    style = {AppendStyleSuffix(NormalizeFontName(font.GetName(), font.IsForceBold(), font.IsItalic())),
             std::fabs(state.GetFontSize()) * MeanStretch(to_page), state.GetFillColorSpace(),
             state.GetFillColor()};
  }
  return is_covered;
}

ReplacementPlan PlanReplacements(ContentReplacer& replacer, const Page& page) {
  // The page is only read, but the replacer may get styles for its text regions.
  return ReplacementPlanner(replacer, page).Run();
}

bool ReplacementPlan::Changes(std::size_t element) const {
  const Extent& extent = extents[element];
  // Equal bounds mean that no edit lies between them. The end isn't included, so an edit at
  // position 20 doesn't change a text from 10 to 20. For a form, the ranges take in all it
  // contains.
  return characters.lower_bound(extent.first_position) != characters.lower_bound(extent.end_position) ||
         images.lower_bound(element) != images.lower_bound(extent.end_element);
}

bool ReplacementPlan::ErasesText(std::size_t element) const {
  const Extent& extent = extents[element];
  // Characters that merely move don't count, as their text stays the same.
  return std::any_of(characters.lower_bound(extent.first_position),
                     characters.lower_bound(extent.end_position),
                     [](const auto& character) { return character.second.is_erased; });
}

void SetReplacementText(ShadowElement& run, const UString& text) {
  GState& state = *run.GetGState();
  // The font is made for the new text, which may need characters the old one lacks, and is in
  // place before the text is set.
  state.SetFont(Font::CreateFromFont(*run.GetContainerObj()->GetDoc(), state.GetFont(), &text),
                state.GetFontSize());
  run.SetTextData(text);
}

double GetTextScale(const Element& text) {
  const Common::Matrix2D to_page = text.GetCTM() * text.GetTextMatrix();
  // The length on the page of one unit along the text. It is the same for turned text: (2, 0) and
  // (0, 2) both give 2. The font size isn't part of it.
  return std::hypot(to_page.m_a, to_page.m_b);
}

}  // namespace flx::PDF
