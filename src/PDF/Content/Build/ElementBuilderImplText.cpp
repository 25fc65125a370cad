/*
 * Moves the pen and the line start as text operators ask, and turns shown strings into text
 * elements. Strings go into m_text_array, from which each call of NextArrayRun takes one;
 * m_text.next_string holds the index of the next, or nothing when the array is done. A number with
 * no string after it waits in m_text.pending for the next run, unless a new line or text object
 * drops it.
 */
#include <utility>

#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {

void ElementBuilderImpl::TextBegin() {
  m_text = {};
  SetReady(e_text_begin);
}

void ElementBuilderImpl::SetTextMatrix(const Common::Matrix2D& matrix) {
  m_text.matrix = matrix;
  m_text.has_matrix = true;
}

// The points are measured in the space of the matrix, so a new matrix puts both the pen and the
// line start back at the origin.
void ElementBuilderImpl::SetTextAndLineMatrix(const Common::Matrix2D& matrix) {
  SetTextMatrix(matrix);
  StartLine({});
}

void ElementBuilderImpl::StartLine(Common::Point start) {
  m_text.position = m_text.line_start = start;
  m_text.pending = {};
}

void ElementBuilderImpl::MoveTextLine(double tx, double ty) {
  m_text.line_offset = {tx, ty};
  // Kept before StartLine overwrites it, since GetTextPlace gives it as the start of a new line.
  // From a line start of (10, 700), an offset of (0, -12) leads to (10, 688), however far the pen
  // has gone.
  m_text.old_line_start = m_text.line_start;
  StartLine({m_text.line_start.x + tx, m_text.line_start.y + ty});
  SetReady(e_text_new_line);
}

void ElementBuilderImpl::MoveTextLineSetLeading(double tx, double ty) {
  // The leading counts downwards: a ty of -14 stores 14, which TextNewLine turns back into a move
  // by -14.
  GetState().SetLeading(-ty);
  MoveTextLine(tx, ty);
}

void ElementBuilderImpl::TextNewLine() { MoveTextLine(0, -GetState().GetLeading()); }

TextPlace ElementBuilderImpl::GetTextPlace() const {
  const Common::Point start = m_element_type == e_text ? m_text.run_start : m_text.old_line_start;
  return {m_text.matrix, start, m_text.line_start, m_text.position};
}

void ElementBuilderImpl::GetNewTextLineOffset(double& dx, double& dy) const {
  dx = m_text.line_offset.x;
  dy = m_text.line_offset.y;
}

void ElementBuilderImpl::SetTextString(std::span<const std::uint8_t> text) {
  TakeTextString(text);
  NextArrayRun();
}

void ElementBuilderImpl::ShowTextArray(TextArray& array) {
  TakeTextArray(array);
  NextArrayRun();
}

void ElementBuilderImpl::ShowTextArray(const SDF::Obj& array) {
  m_spare_text_array.Clear();
  for (std::size_t i = 0; i < array.Size(); ++i) {
    const SDF::Obj& item = *array.GetAt(i);
    if (item.IsString()) m_spare_text_array.AddString({item.GetBuffer(), item.Size()});
    if (item.IsNumber()) m_spare_text_array.AddNumber(item.GetNumber());
  }
  ShowTextArray(m_spare_text_array);
}

// The string waits until the new line's element is finished.
void ElementBuilderImpl::NextLineShowText(std::span<const std::uint8_t> text) {
  TakeTextString(text);
  TextNewLine();
}

void ElementBuilderImpl::NextLineShowTextSpaced(std::span<const std::uint8_t> text, double word_spacing,
                                                double char_spacing) {
  GetState().SetWordSpacing(word_spacing);
  GetState().SetCharSpacing(char_spacing);
  NextLineShowText(text);
}

void ElementBuilderImpl::TakeTextString(std::span<const std::uint8_t> text) {
  m_spare_text_array.Clear();
  m_spare_text_array.AddString(text);
  TakeTextArray(m_spare_text_array);
}

void ElementBuilderImpl::TakeTextArray(TextArray& array) {
  // Swapping avoids a copy and leaves the caller with an empty array. The current string may point
  // into the old codes, so it is reset too.
  std::swap(m_text_array, array);
  array.Clear();
  m_text.string = {};
  m_text.next_string = 0;
}

// Needs a value in next_string, and takes it out, so that each early return ends the array. For
// [(A) -50 (B) 30], index 0 shows A, index 1 shows B after -50, and index 2 finds only the 30,
// which becomes pending.
void ElementBuilderImpl::NextArrayRun() {
  const std::size_t index = *std::exchange(m_text.next_string, std::nullopt);
  if (!GetState().GetFont()) return;
  const TextArray::Adjustment number = m_text_array.GetAdjustment(index);
  if (number) GetState().RecordChange(GState::e_text_pos_offset);
  const double adjustment = TakePendingAdjustment() + number.value_or(0);
  if (index == m_text_array.GetStringCount()) {
    // The scale is stored along with the number, because the state may change before the next
    // string.
    if (adjustment != 0) m_text.pending = {adjustment, GetAdjustmentScale(GetState())};
    return;
  }

  m_text.string = m_text_array.GetString(index);
  m_text.adjustment = adjustment;
  m_text.run_start = m_text.position;
  // A font that fails here costs the whole array, and one exception.
  UpdateTextLength();
  m_text.next_string = index + 1;
  SetReady(e_text);
}

// Answers the number that has the same effect in the present state. Where none has, it moves the position.
double ElementBuilderImpl::TakePendingAdjustment() {
  const auto [amount, scale] = std::exchange(m_text.pending, {});
  if (amount == 0) return 0;
  const Common::Point now = GetAdjustmentScale(GetState());
  if (now.x == scale.x && now.y == scale.y) return amount;
  // An amount of 100 left at a scale of 12 becomes 200 at a scale of 6, which is the same
  // distance.
  if (now.x != 0 && scale.x != 0) return amount * scale.x / now.x;
  if (now.y != 0 && scale.y != 0) return amount * scale.y / now.y;
  ApplyPosAdjustment(m_text.position, amount, scale);
  return 0;
}

void ElementBuilderImpl::UpdateTextLength() {
  // Starts from run_start and not from the position, so a second call after a change replaces the
  // old end instead of adding to it.
  LayoutTextRun(*this, m_text.run_start, m_layout);
  m_text.position = m_layout.end;
}

void ElementBuilderImpl::SetTextData(std::span<const std::uint8_t> codes) {
  // A new vector, since the codes may be a part of the old one.
  m_replaced_text = std::vector(codes.begin(), codes.end());
  m_text.string = m_replaced_text;
}

}  // namespace flx::PDF
