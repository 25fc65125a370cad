/*
 * Passes chosen elements of a content stream on to a writer and keeps the operators around them
 * balanced. Take comes first for each element: it folds the element's transform into a pending one
 * and opens or closes pairs. What is then kept for drawing goes through Write, which puts out the
 * waiting pairs, the pending transform and the element, in this order. Pairs sit in one list whose
 * first m_written_pairs are in the output, so one that closes before it is written leaves no
 * trace.
 */
#include "PDF/Edit/ContentFilter.h"

#include <utility>

#include "Common/Geometry/PointMath.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

// The place of a glyph holds the rise and, in vertical writing, the glyph's own origin. Readers add them
// again.
Point GetPenPosition(const GState& state, const CharData& character) {
  const Font& font = state.GetFont();
  const Point baseline{character.x, character.y - state.GetTextRise()};
  if (font.IsHorizontalMode()) return baseline;
  Point origin;
  font.GetDescendant().GetVerticalAdvance(font.MapToCID(character.char_code), origin.x, origin.y);
  // An origin of (500, 880) at font size 10 adds (5, 8.8) to the baseline; with a horizontal scale
  // of 50 the x part is 2.5.
  origin.x *= state.GetHorizontalScale() / 100;
  return baseline + origin * (state.GetFontSize() / 1000);
}

SDF::OwnedValue CloneOrNull(const SDF::Obj* obj) { return SDF::OwnedValue(obj ? obj->Clone() : nullptr); }

}  // namespace

ContentFilter::ContentFilter(const Page& page) {
  m_writer.IgnorePlaces();
  m_writer.Begin(page, ElementWriter::e_replace, false, true, nullptr);
}

ContentFilter::ContentFilter(SDF::Obj& stream) {
  m_writer.IgnorePlaces();
  m_writer.Begin(*stream.GetDoc(), &stream, true);
}

void ContentFilter::End() {
  while (!m_pairs.empty()) ClosePair(m_pairs.back().begin);
  // The changes hold positions in the output, so they wait until its last operator is there, and
  // come before the writer ends.
  m_writer.GetOutput().Apply(std::exchange(m_changes, {}));
  m_writer.End();
}

void ContentFilter::EndIn(SDF::Obj& stream) {
  m_writer.SetTarget(stream);
  End();
}

void ContentFilter::Take(Element& element) {
  // What the caller set for the previous element must not reach this one.
  mp_element = &element;
  m_patterns = {};
  m_mask = {};
  mp_tag = nullptr;
  const Element::Type type = element.GetType();
  if (type == Element::e_group_end) return ClosePair(Element::e_group_begin);
  // The transform moves into the pending product, so it still counts for the next element that is
  // kept when this one is left out.
  if (const Matrix2D& transform = element.GetGState()->GetTransform(); transform != Matrix2D()) {
    m_transform *= transform;
    element.GetGState()->ResetTransform();
    m_pen.reset();
  }
  switch (type) {
    case Element::e_group_begin:
      // The inside starts with nothing pending. What waited outside stays with the pair, to be
      // written before the "q" or handed back at its end.
      m_pairs.push_back({type, std::exchange(m_transform, {})});
      return m_pen.reset();
    case Element::e_text_begin:
      // Text objects don't nest: one "ET" ends any number of them.
      if (!FindPair(type)) m_pairs.push_back({type});
      return m_pen.reset();
    case Element::e_text_end:
      return ClosePair(Element::e_text_begin);
    case Element::e_marked_content_end:
      return ClosePair(Element::e_marked_content_begin);
    case Element::e_text:
      if (element.HasTextMatrix()) m_pen.reset();
      return;
    default:
      if (type != Element::e_marked_content_begin) m_pen.reset();
  }
}

// --- Elements

void ContentFilter::Keep() {
  if (mp_element->GetType() == Element::e_text) return KeepText();
  Write(*mp_element);
}

void ContentFilter::KeepText() {
  const CharIterator first = mp_element->GetCharIterator();
  if (!first.HasNext()) return;
  Point start, end;
  mp_element->GetStartPoint(start.x, start.y);
  mp_element->GetCurrentPoint(end.x, end.y);
  // If a run from x 0 to 30 is kept, the next one at 30 goes out unchanged. If the run from 30 to
  // 50 is left out, the one at 50 finds the pen at 30 and gets a matrix.
  Write(m_pen && *m_pen == start ? *mp_element : MakeRun(*first));
  // This has to follow Write, which resets the pen.
  m_pen = end;
}

void ContentFilter::KeepWithin(PathView area, SDF::Obj* image) {
  // Waiting pairs must open outside the "q" below. This may use up the pending transform for a
  // "BT", so the copy is taken afterwards.
  WriteWaitingPairs();
  const Matrix2D transform = m_transform;
  m_writer.SaveState();
  ShadowElement& clip = MakePiece();
  clip.SetType(Element::e_path);
  clip.SetPathTypes(area.types);
  clip.SetPathPoints(area.points);
  clip.SetPathFill(false);
  clip.SetPathStroke(false);
  clip.SetPathClip(true);
  Write(clip);
  // This is the same object as the clip, attached anew, so the clip must have been written by now.
  ShadowElement& piece = MakePiece();
  if (image) piece.SetXObject(image);
  Write(piece);
  m_writer.RestoreState();
  // The "Q" has undone the transform that went out with the clip, so it waits again for the next
  // element.
  m_transform = transform;
}

void ContentFilter::KeepMarkedContent(SDF::Obj* properties) {
  if (mp_element->GetType() == Element::e_marked_content_point)
    return m_writer.WriteMarkedContent(GetTag(), properties, true);
  Pair& pair = m_pairs.emplace_back(Pair{Element::e_marked_content_begin});
  // The pair may be written after later elements have come, so it owns a copy of the tag.
  // Properties without a document are copied too, while those of a document are only pointed to.
  pair.tag = CloneOrNull(GetTag());
  if (properties && !properties->GetDoc()) pair.own_properties = CloneOrNull(properties);
  pair.properties = pair.own_properties ? pair.own_properties.get() : properties;
}

void ContentFilter::KeepMarkedContent(const SDF::Obj& properties, const SDF::Obj* reduced) {
  Pair& pair = m_pairs.emplace_back(Pair{Element::e_marked_content_begin});
  pair.tag = CloneOrNull(GetTag());
  pair.own_properties = CloneOrNull(&properties);
  pair.properties = pair.own_properties.get();
  pair.can_be_reduced = true;
  pair.reduced = CloneOrNull(reduced);
}

void ContentFilter::NoteLoss() {
  for (Pair& pair : m_pairs) {
    if (std::exchange(pair.can_be_reduced, false)) Reduce(pair);
  }
}

void ContentFilter::Reduce(Pair& pair) {
  pair.own_properties = std::move(pair.reduced);
  pair.properties = pair.own_properties.get();
  // The start isn't written yet and will go out with the reduced properties by itself.
  if (pair.end == 0) return;
  ContentOutput text;
  text.WriteOperand(*pair.tag);
  if (pair.properties) text.WriteOperand(*pair.properties);
  // "BDC" takes a tag and properties, "BMC" the tag alone.
  text.WriteOperator(pair.properties ? "BDC" : "BMC");
  m_changes.push_back({pair.start, pair.end, {text.GetData().begin(), text.GetData().end()}});
}

void ContentFilter::KeepCharacters(std::span<const CharData> characters, double offset) {
  if (characters.empty()) return;
  ShadowElement& run = MakeRun(characters.front(), offset);
  // With two-byte codes at offsets 4, 6 and 8 the data runs from 4 up to 10, so the characters
  // must lie in one buffer without gaps.
  run.SetTextData({characters.front().char_data, characters.back().char_data + characters.back().bytes});
  Write(run);
}

ShadowElement& ContentFilter::MakePiece() {
  m_piece.Attach(*mp_element);
  for (const GState::Side side : {GState::e_stroke, GState::e_fill})
    if (m_patterns[side].IsValid()) m_piece.GetGState()->SetPattern(side, m_patterns[side]);
  if (m_mask.IsValid()) m_piece.GetGState()->SetSoftMask(&m_mask);
  return m_piece;
}

ShadowElement& ContentFilter::MakeRun(const CharData& first, double offset) {
  const Point pen = GetPenPosition(*mp_element->GetGState(), first);
  ShadowElement& run = MakePiece();
  run.SetTextMatrix(mp_element->GetTextMatrix() * Matrix2D(1, 0, 0, 1, pen.x + offset, pen.y));
  // The matrix already names the place where the run starts, so no adjustment may move it further.
  run.SetPosAdjustment(0);
  return run;
}

void ContentFilter::Write(Element& piece) {
  if (&piece == mp_element && HasPaints()) return Write(MakePiece());
  // This comes before the pending transform is looked at, since a waiting "BT" may write it as a
  // "cm".
  WriteWaitingPairs();
  m_pen.reset();
  // The writer gets the transform with the element, since a soft mask may have to be set halfway.
  GState& state = *mp_element->GetGState();
  if (m_transform != Matrix2D()) {
    // The CTM is put back once the transform is set, so the element still has the one it was read
    // with.
    const Matrix2D ctm = mp_element->GetCTM();
    state.SetTransform(std::exchange(m_transform, {}));
    state.SetCTM(ctm);
  }
  m_writer.WriteElement(&piece);
  // Several pieces of one element may follow, and the transform must go out just once.
  state.ResetTransform();
}

void ContentFilter::WriteImage(SDF::Obj& image) {
  ShadowElement& piece = MakePiece();
  piece.SetType(Element::e_image);
  piece.SetXObject(&image);
  Write(piece);
}

// --- Pairs. Files let them overlap, so each ends the last of its own kind.

std::optional<std::size_t> ContentFilter::FindPair(Element::Type begin) const {
  for (std::size_t i = m_pairs.size(); i-- > 0;) {
    if (m_pairs[i].begin == begin) return i;
  }
  return std::nullopt;
}

void ContentFilter::ClosePair(Element::Type begin) {
  if (begin != Element::e_marked_content_begin) m_pen.reset();
  const std::optional<std::size_t> index = FindPair(begin);
  if (!index) return;
  // After a pending scale by 2, "q" and a scale by 3, an unwritten pair leaves 2 again, not 6. If
  // the "q" was written, its outer transform went out before it, and this is the identity.
  if (begin == Element::e_group_begin) m_transform = m_pairs[*index].transform;
  m_pairs.erase(m_pairs.begin() + static_cast<std::ptrdiff_t>(*index));
  // With three pairs of which two are written, closing index 2 writes nothing, while closing index
  // 0 leaves one written and puts out its end.
  if (*index >= m_written_pairs) return;
  --m_written_pairs;
  if (begin == Element::e_group_begin) return m_writer.RestoreState();
  m_writer.GetOutput().WriteOperator(begin == Element::e_text_begin ? "ET" : "EMC");
}

void ContentFilter::WriteWaitingPairs() {
  for (; m_written_pairs < m_pairs.size(); ++m_written_pairs) {
    Pair& pair = m_pairs[m_written_pairs];
    if (pair.begin == Element::e_group_begin) {
      WriteTransform(std::exchange(pair.transform, {}));
      m_writer.SaveState();
    } else if (pair.begin == Element::e_text_begin) {
      // No "cm" belongs in a text object.
      if (FindPair(Element::e_group_begin).value_or(0) <= m_written_pairs)
        WriteTransform(std::exchange(m_transform, {}));
      m_writer.GetOutput().WriteOperator("BT");
    } else {
      // Reduce needs to know which bytes hold this start in order to replace them.
      if (pair.can_be_reduced) pair.start = m_writer.GetOutput().GetData().size();
      m_writer.WriteMarkedContent(pair.tag.get(), pair.properties, false);
      if (pair.can_be_reduced) pair.end = m_writer.GetOutput().GetData().size();
    }
  }
}

void ContentFilter::WriteTransform(const Matrix2D& transform) {
  if (transform != Matrix2D()) m_writer.GetOutput().WriteOperator(transform, "cm");
}

void GetCharacters(const Element& text, std::vector<CharData>& characters) {
  // The vector keeps its capacity, so one can serve run after run.
  characters.clear();
  for (CharIterator character = text.GetCharIterator(); character.HasNext(); ++character)
    characters.push_back(*character);
}

}  // namespace flx::PDF
