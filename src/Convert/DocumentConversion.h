#pragma once
#include <cstdint>

namespace flx {
class UString;
}

namespace flx::PDF {

// Converts a file into pages of a document, step by step. The caller runs it to the end, or step by step
// while it watches. The document must outlive it, and is locked by the caller during each call.
class iDocumentConversion {
public:
  enum State : std::uint32_t { e_finished, e_in_progress, e_failed };
  // For GetMessage: the report of the whole run, as JSON.
  static constexpr std::uint32_t s_report = 0xFFFFFFFF;

  virtual ~iDocumentConversion() = default;

  // Runs until the end, a failure or Cancel(). A cancelled conversion stays in progress.
  virtual State TryConvert() = 0;
  // The same, but throws on a failure.
  virtual State Convert() = 0;
  // Adds at most one page. Failures show only in the state.
  virtual void Step() = 0;
  virtual State GetState() const = 0;
  // May be called from any thread.
  virtual void Cancel() = 0;

  virtual bool IsProgressTracked() const = 0;
  // From 0 to 1.
  virtual double GetProgress() const = 0;
  virtual UString GetProgressText() const = 0;
  // Empty unless it failed.
  virtual UString GetErrorText() const = 0;
  // What the converter had to leave out, and why.
  virtual std::uint32_t GetMessageCount() const = 0;
  // Empty when there is no such message. The report is given out once, after the run, and ends the list.
  virtual UString GetMessage(std::uint32_t index) = 0;
};

}  // namespace flx::PDF
