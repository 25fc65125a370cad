#pragma once
#include <atomic>
#include <vector>

#include <folivex/Printing/JobTicket.h>
#include <folivex/Runtime/Activation.h>

namespace folivex::Printing {

enum class PackageFormat { e_xps, e_pdf };

struct TargetInfo {
  std::vector<Paper> papers;
  Paper default_paper;
  // Of its own sizes otherwise.
  bool takes_any_paper = false;
  int dpi_x = 300, dpi_y = 300;
  // Landscape sheets come turned onto upright paper.
  bool wants_upright_sheets = false;
};

// Where a job goes. Apps may write their own.
class IPackageTarget : public virtual Object {
public:
  virtual PackageFormat GetFormat() = 0;
  virtual TargetInfo GetInfo() = 0;
  // The file is complete, and only lent. Fails unless the target has taken it all, also when the flag is set
  // on the way.
  virtual void Submit(const String& path, const JobTicket& ticket, const std::atomic<bool>& cancel) = 0;
};

// Keeps jobs as a file, which replaces what was there only once the new one is complete. It holds the sheets
// alone, not the number of copies, gray and the like.
class FileTarget {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Printing.FileTarget";
    virtual Ref<IPackageTarget> New(const String& path, PackageFormat format) = 0;
  };
  static Ref<IPackageTarget> New(const String& path, PackageFormat format) {
    return Factory<Statics>().New(path, format);
  }
};

// A printer that takes PDF: a queue of the system, or one at an ipp:// address. An empty name is the default
// printer. Those with a login or an ipps:// address need a queue. It is asked for its papers here, and fails
// when it doesn't answer.
//
// The printing library makes the process ignore SIGPIPE.
class PrinterTarget {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Printing.PrinterTarget";
    virtual Ref<IPackageTarget> New(const String& name_or_uri) = 0;
  };
  static Ref<IPackageTarget> New(const String& name_or_uri = {}) {
    return Factory<Statics>().New(name_or_uri);
  }
};

}  // namespace folivex::Printing
