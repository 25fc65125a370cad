#pragma once
#include <atomic>
#include <functional>
#include <memory>

namespace flx {
class UString;
}
namespace flx::Filters {
class Filter;
}
namespace flx::PDF {
class PDFDoc;
}
namespace flx::xps {
class Package;
}

namespace flx::webpackage {
struct WebOptions;

// Turns a document into a web package: an XPS package that a viewer can show page by page while it arrives.
//
// The conversion changes the document that it is given: images become smaller, pages pictures, and links are
// added. Convert a copy, or don't save afterwards. The caller holds the document's exclusive lock during each
// call, and doesn't save in between. One thread at a time.
class WebConverter {
public:
  WebConverter();
  ~WebConverter();

  // Into a file, which stays as it was unless the new one is complete, or with `has_external_parts` into a
  // folder. Writes nothing if the document stays locked.
  static void Convert(PDF::PDFDoc& doc, const UString& path, const WebOptions& options);
  // The pages of an XPS package, whose markup and images stay as they are where viewers of web packages can
  // show them. The package tells the options' report of what it lacks from now on.
  static void Convert(xps::Package& package, const UString& path, const WebOptions& options);

  // --- The same step by step: StartInitPDF, InitPDFStep until it answers true, ProcessNext until it answers
  // false.

  // The output must be able to seek. False when the document stays locked.
  bool StartInitPDF(PDF::PDFDoc& doc, std::unique_ptr<Filters::Filter> output, const WebOptions& options);
  // The same for an XPS package, which must outlive the converter.
  void StartInitXPS(xps::Package& package, std::unique_ptr<Filters::Filter> output,
                    const WebOptions& options);
  // Prepares a page or an image, and in the end writes the first parts.
  bool InitPDFStep();
  // Writes some parts.
  bool ProcessNext();
  // In percent, on any thread. May outlive the converter.
  std::shared_ptr<const std::atomic<int>> GetProgress() const { return mp_progress; }

private:
  using Start = std::function<bool(WebConverter&, std::unique_ptr<Filters::Filter>, const WebOptions&)>;
  static void ConvertTo(const UString& path, const WebOptions& options, const Start& start);

  struct Impl;
  std::unique_ptr<Impl> mp_impl;
  const std::shared_ptr<std::atomic<int>> mp_progress = std::make_shared<std::atomic<int>>(0);
};

}  // namespace flx::webpackage
