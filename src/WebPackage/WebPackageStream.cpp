/*
 * Lets the converter write into a memory buffer instead of a file and passes that buffer on to the
 * reader, one fill at a time. Start() hands the buffer to the converter and keeps a plain pointer
 * to it. Step() then runs the preparation, and Process() runs the conversion until the buffer
 * holds something. The bytes of one refill last until the next call of Process() drops them.
 */
#include "WebPackage/WebPackageStream.h"

#include <utility>

#include "Common/Exception.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/PDFDoc.h"

namespace flx::webpackage {

// Holds the bytes of one step, at their places in the package.
class WebPackageStream::StepBuffer final : public Filters::MemoryFilter {
public:
  StepBuffer() : MemoryFilter(1 << 20, false) {}

  void Seek(std::int64_t offset, SeekOrigin origin) override {
    // Only an offset from the beginning counts from the start of the package: with 1000 bytes
    // dropped, 1040 becomes place 40 in the buffer.
    MemoryFilter::Seek(origin == e_begin ? offset - static_cast<std::int64_t>(m_start) : offset, origin);
  }
  std::uint64_t Tell() const override { return m_start + MemoryFilter::Tell(); }
  // A part that was taken back may have reached further.
  std::uint64_t GetSize() const { return MemoryFilter::Tell(); }
  std::uint8_t* GetBytes() { return mp_buf_begin; }
  void Drop() {
    // GetSize() is the buffer's own position, so it must be added before the reset.
    m_start += GetSize();
    ResetBuffer();
  }

private:
  std::uint64_t m_start = 0;
};

WebPackageStream::WebPackageStream(PDF::PDFDoc& doc, const WebOptions& options, Unprepared)
    : BufFilter(nullptr, 1, true), m_options(options) {
  options.Check(true);
  Start(doc);
}

WebPackageStream::WebPackageStream(PDF::PDFDoc& doc, const WebOptions& options)
    : WebPackageStream(doc, options, Unprepared()) {
  while (Step()) {
  }
}

WebPackageStream::WebPackageStream(std::unique_ptr<PDF::PDFDoc> doc, const WebOptions& options)
    : BufFilter(nullptr, 1, true), mp_own_doc(std::move(doc)), m_options(options) {
  options.Check(true);
  Start(*mp_own_doc);
  while (Step()) {
  }
}

WebPackageStream::~WebPackageStream() = default;

void WebPackageStream::Start(PDF::PDFDoc& doc) {
  auto buffer = std::make_unique<StepBuffer>();
  StepBuffer* const step = buffer.get();
  if (m_converter.StartInitPDF(doc, std::move(buffer), m_options)) {
    mp_step = step;
  } else {
    // With both flags set Step() answers false at once, and the null mp_step makes Process()
    // return 0.
    m_is_prepared = m_is_finished = true;
  }
}

bool WebPackageStream::Step() {
  if (!m_is_prepared) m_is_prepared = m_converter.InitPDFStep();
  return !m_is_prepared;
}

std::uint64_t WebPackageStream::Process() {
  if (m_failure) std::rethrow_exception(m_failure);
  FLX_CHECK(m_is_prepared, "The package can't be read yet");
  if (!mp_step) return 0;
  // The first bytes are those of the preparation.
  if (std::exchange(m_is_being_read, true)) mp_step->Drop();
  try {
    while (!m_is_finished && mp_step->GetSize() == 0) m_is_finished = !m_converter.ProcessNext();
  } catch (...) {
    // The output may have stopped halfway, so each later call throws the same exception again.
    m_failure = std::current_exception();
    throw;
  }
  // The last step may still have written something. Those bytes go out now, and the next call
  // drops them and returns 0.
  UseBuffer(mp_step->GetBytes(), mp_step->GetSize());
  return mp_step->GetSize();
}

}  // namespace flx::webpackage
