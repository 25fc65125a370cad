#pragma once
#include <atomic>
#include <cstdint>
#include <optional>
#include <span>

#include "PDF/Content/Syntax/IRecordedContent.h"
#include "PDF/DispCache/DispList.h"
#include "PDF/DispCache/DispView.h"

namespace flx::PDF {
class Disp;

// Decodes the records of a view for one level of a reader, waiting for them where the worker is behind.
class DispListFrame final : public IRecordedContent {
public:
  explicit DispListFrame(const Disp& disp) : m_disp(disp) {}

  // To the start of a view of the build. The content ends where the flag, which may be null, ends a wait.
  void Open(const DispView& view, const std::atomic<bool>* interrupt);

  // A damaged list throws once, and ends there.
  OperatorInfo ReadOperator(Operands& operands) override;
  std::span<const std::uint8_t> GetImageSamples() const override { return m_samples; }
  std::optional<ContentPosition> GetRest() const override { return m_rest; }

private:
  bool NextWindow();
  void ReadCountedOperands(const OperatorInfo& info, Operands& operands);
  void ReadOperand(DispList::Kind kind, Operands& operands);
  std::span<const std::uint8_t> TakeBytes(std::size_t size);
  template <class Value>
  Value Take();
  [[noreturn]] void Fail();

  const Disp& m_disp;
  // Null once it has given all that it has.
  const DispView* mp_view = nullptr;
  const std::atomic<bool>* mp_interrupt = nullptr;
  DispView::Cursor m_cursor;
  // What is left of the last one.
  DispView::Window m_window;
  std::span<const std::uint8_t> m_samples;
  std::optional<ContentPosition> m_rest;
};

}  // namespace flx::PDF
