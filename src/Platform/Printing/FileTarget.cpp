/*
 * Provides a print target that copies the finished package to a given path instead of sending it
 * to a printer. The registered statics make the target with its path and format; it then reports
 * the usual papers, and Submit does the copy.
 */
#include <cerrno>
#include <system_error>

#include <folivex/Printing/PackageTarget.h>

#include "Common/Exception.h"
#include "Platform/File.h"
#include "Platform/Printing/Papers.h"
#include "Platform/Runtime/Registration.h"

namespace folivex::Printing {

namespace {

class FileTargetImpl final : public IPackageTarget, private folivex::Internal::LiveObject {
public:
  // The format is only reported by GetFormat: nothing here converts the package or compares it
  // with the path's ending.
  FileTargetImpl(const String& path, PackageFormat format) : m_path(path.ToUtf8()), m_format(format) {
    if (m_path.empty()) throw Exception(E_INVALIDARG, "The path is empty");
  }

  PackageFormat GetFormat() override { return m_format; }
  TargetInfo GetInfo() override {
    TargetInfo info;
    // A file has no unprintable edges, so the margins are 0. The default paper is Letter, the
    // first of the list.
    info.papers = GetUsualPapers(0);
    info.default_paper = info.papers.front();
    info.takes_any_paper = true;
    return info;
  }
  void Submit(const String& path, const JobTicket& /*ticket*/, const std::atomic<bool>& cancel) override {
    // The only look at the flag: once the copy has started, it runs to its end.
    if (cancel) throw Exception(E_FAIL, "The job was cancelled");
    try {
      flx::Platform::CopyFile(path.ToUtf8(), m_path);
    } catch (const flx::Common::Exception&) {
      throw Exception(E_FAIL, m_path + ": " + std::generic_category().message(errno));
    }
  }

private:
  const std::string m_path;
  const PackageFormat m_format;
};

struct FileTargetStatics final : FileTarget::Statics {
  Ref<IPackageTarget> New(const String& path, PackageFormat format) override {
    return Make<FileTargetImpl>(path, format);
  }
};
folivex::Internal::Registration<FileTargetStatics> file_target_registration;

}  // namespace

}  // namespace folivex::Printing
