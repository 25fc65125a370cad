/*
 * Chooses between an ordinary and a linearized save. Without the SaveLinearized flag, the call
 * goes to SDFDoc unchanged, and so do its exceptions. With it, the document's implementation does
 * the work inside ReportFailures, which turns whatever is thrown into one kind of exception.
 */
#include "PDF/Linearization/SDFLinarDoc.h"

#include <string>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "SDF/DocImpl.h"

namespace flx::SDF {

namespace {

[[noreturn]] void Fail(const std::string& message, const std::string& cause = "") {
  Common::Exception failure("!exception_during_lin", __LINE__, __FILE__, "flx::SDF::SDFLinarDoc::Save",
                            message.c_str());
  failure.SetCause(cause);
  throw failure;
}

// Callers need to catch Common::Exception only. A message "Bad object" arrives as "An error
// occurred during linearization: Bad object", and the cause is kept where there is one. The result
// is passed through, and it may be void.
template <class Function>
auto ReportFailures(Function save) {
  const std::string message = "An error occurred during linearization: ";
  try {
    return save();
  } catch (const Common::Exception& e) {
    Fail(message + e.GetMessage(), e.GetCause());
  } catch (const std::exception& e) {
    Fail(message + e.what());
  } catch (...) {
    Fail("An unknown error occurred during linearization.");
  }
}

}  // namespace

std::span<const std::uint8_t> SDFLinarDoc::Save(std::uint32_t flags, ProgressMonitor* progress,
                                                const char* header) {
  if (!(flags & SaveLinearized)) return SDFDoc::Save(flags, progress, header);
  return ReportFailures([&] { return GetImpl().SaveToMemory(flags, progress, header); });
}

void SDFLinarDoc::Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress,
                       const char* header) {
  if (!(flags & SaveLinearized)) return SDFDoc::Save(path, flags, progress, header);
  ReportFailures([&] { GetImpl().SaveToFile(path, flags, progress, header); });
}

}  // namespace flx::SDF
