/*
 * Turns the bytes of a view back into operators and operands, one window at a time. ReadOperator
 * takes a code byte, looks up its record type and pulls the operands behind it, and NextWindow
 * fetches more bytes once the window is used up. No step joins two windows, so a record has to lie
 * whole within one.
 */
#include "PDF/DispCache/DispListFrame.h"

#include <cstring>
#include <exception>

#include "Common/Exception.h"
#include "PDF/Content/Syntax/Operands.h"
#include "PDF/DispCache/Disp.h"

namespace flx::PDF {

using namespace DispList;

void DispListFrame::Open(const DispView& view, const std::atomic<bool>* interrupt) {
  mp_view = &view;
  mp_interrupt = interrupt;
  m_cursor.Rewind();
  m_window = {};
  m_rest.reset();
}

inline std::span<const std::uint8_t> DispListFrame::TakeBytes(std::size_t size) {
  if (size > m_window.bytes.size()) [[unlikely]]
    Fail();
  const std::span<const std::uint8_t> bytes = m_window.bytes.first(size);
  m_window.bytes = m_window.bytes.subspan(size);
  return bytes;
}

template <class Value>
Value DispListFrame::Take() {
  Value value;
  // Records have no padding, so a value may start at an address that doesn't suit its type.
  std::memcpy(&value, TakeBytes(sizeof value).data(), sizeof value);
  return value;
}

inline void DispListFrame::ReadOperand(Kind kind, Operands& operands) {
  if (kind == Kind::number) return operands.Push(Take<Number>());
  const SDF::Obj* const obj = m_disp.GetKept(Take<Ref>());
  if (!obj) Fail();
  operands.PushBorrowed(*obj);
}

OperatorInfo DispListFrame::ReadOperator(Operands& operands) {
  while (!m_window.bytes.empty() || NextWindow()) {
    const auto code = Take<std::uint8_t>();
    const RecordType* const type = FindRecordType(code);
    if (!type) [[unlikely]] {
      // After 191, 7, 16 the 7 is dropped with the escape, and reading resumes at 16, which is Q.
      if (code == s_escape) TakeBytes(1);
      continue;
    }
    const OperatorInfo info = FindOperator(type->keyword);
    if (type->has_count) {
      ReadCountedOperands(info, operands);
    } else {
      for (std::size_t i = 0; i < info.operand_count; ++i) ReadOperand(type->GetKind(i), operands);
    }
    return info;
  }
  return {};
}

void DispListFrame::ReadCountedOperands(const OperatorInfo& info, Operands& operands) {
  // Two numbers and an object take 4 bytes for the count, 9 for each number and 5 for the object,
  // kinds included.
  for (auto count = Take<Count>(); count > 0; --count) ReadOperand(Take<Kind>(), operands);
  if (info.op == Operator::image_data) m_samples = TakeBytes(Take<Count>());
}

bool DispListFrame::NextWindow() {
  if (!mp_view) return false;
  try {
    m_window = mp_view->Next(m_cursor, mp_interrupt);
    if (!m_window.bytes.empty()) return true;
  } catch (const std::exception&) {
    // Whatever has stopped the view, the stream has the rest; an error of the content is met there again.
    m_rest = m_window.end;
  }
  mp_view = nullptr;
  return false;
}

// The list may lie in a file, which others can change.
void DispListFrame::Fail() {
  // With both cleared, the next ReadOperator finds nothing and returns an empty operator.
  mp_view = nullptr;
  m_window = {};
  FLX_CHECK(false, "The display list is damaged");
}

}  // namespace flx::PDF
