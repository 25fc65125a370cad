/*
 * Rebuilds a core exception so that its message and cause name the file and, where the file system
 * shows it, say why it couldn't be opened.
 */
#include "LumoraWinRT/Base/NamedFile.h"

#include <filesystem>
#include <string>

namespace folivex::Internal {

namespace fs = std::filesystem;

namespace {

std::string Explain(const std::string& path, const std::string& message) {
  if (path.empty()) return "The path is empty: " + message;
  // With an error code the checks below don't throw, which would replace the failure being
  // explained.
  std::error_code error;
  if (fs::is_directory(path, error)) return path + " is a folder: " + message;
  const std::string text = path + ": " + message;
  const fs::path folder = fs::path(path).parent_path();
  // A bare name such as "a.icc" has no parent folder and counts as having a place. For "x/a.icc"
  // without a folder x, the text ends in "as there is no folder x".
  const bool has_place = folder.empty() || fs::exists(folder, error);
  if (has_place || !message.ends_with("Unable to open the file")) return text;
  return text + ", as there is no folder " + folder.string();
}

}  // namespace

void RethrowNaming(const String& path, const flx::Common::Exception& failure) {
  const std::string utf8_path = path.ToUtf8();
  // Condition, line, source file, function and code are carried over, so only the texts differ for
  // whoever catches it.
  flx::Common::Exception named(failure.GetCondition().c_str(), failure.GetLine(),
                               failure.GetSourceFile().c_str(), failure.GetFunction().c_str(),
                               Explain(utf8_path, failure.GetMessage()).c_str(), failure.GetCode());
  named.SetCause(Explain(utf8_path, failure.GetCause()));
  throw named;
}

}  // namespace folivex::Internal
