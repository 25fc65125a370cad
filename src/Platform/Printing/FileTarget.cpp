#include <cerrno>
#include <system_error>

#include <folivex/Printing/PackageTarget.h>

#include "Common/Exception.h"
#include "Platform/File.h"
#include "Platform/Printing/Papers.h"
#include "Platform/Runtime/Registration.h"

namespace folivex::Printing {

std::vector<Paper> GetUsualPapers(double margin) {
  const auto make = [&](const char* name, double width, double height) {
    return Paper{name, FromMillimetres(width), FromMillimetres(height), margin, margin, margin, margin};
  };
  return {make("Letter", 215.9, 279.4), make("Legal", 215.9, 355.6), make("A3", 297, 420),
          make("A4", 210, 297), make("A5", 148, 210)};
}

namespace {

class FileTargetImpl final : public IPackageTarget, private folivex::Internal::LiveObject {
public:
  FileTargetImpl(const String& path, PackageFormat format) : m_path(path.ToUtf8()), m_format(format) {
    if (m_path.empty()) throw Exception(E_INVALIDARG, "The path is empty");
  }

  PackageFormat GetFormat() override { return m_format; }
  TargetInfo GetInfo() override {
    TargetInfo info;
    info.papers = GetUsualPapers(0);
    info.default_paper = info.papers.front();
    info.takes_any_paper = true;
    return info;
  }
  void Submit(const String& path, const JobTicket& /*ticket*/, const std::atomic<bool>& cancel) override {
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
