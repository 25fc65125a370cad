#pragma once
#include <functional>
#include <memory>
#include <vector>

namespace flx {
class UString;
namespace Common {
class Exception;
}
namespace PDF {
class Page;
}
namespace SDF {
class SDFDoc;
}
namespace xps {
class Package;
struct PageContent;
}  // namespace xps

// Turns the pages of an XPS package into pages of a document, which may have others. What can't be converted
// is left out and told to the callback. Convert one package with each converter, on one thread, which holds
// the document's exclusive lock.
class XPS2PDFConverter {
public:
  using ErrorCallback = std::function<void(const Common::Exception& error)>;

  // The document must outlive the converter.
  explicit XPS2PDFConverter(SDF::SDFDoc& doc, ErrorCallback callback = {});
  ~XPS2PDFConverter();

  // These append the pages, with their links and the outline. They throw when no page can be read.
  void ConvertFile(const UString& path);
  void ConvertPackage(xps::Package& package);
  // Only the pages of these numbers, which count from 1, in the order of the package.
  void ConvertPages(xps::Package& package, const std::vector<int>& page_numbers);

  // --- For packages that are still arriving: page after page, in any order.

  // It must outlive the converter. Its errors go to the callback from now on.
  void SetPackage(xps::Package& package);
  // The page isn't in the document's page tree yet.
  PDF::Page ConvertPage(const xps::PageContent& content, int page_number);
  // Where links and bookmarks to a page of the package lead. The first page for a number stays.
  void AddPageTarget(int page_number, const PDF::Page& page);
  // Makes the links of the pages that were converted since the last call.
  void ResolveLinks();
  void ConvertOutline();
  // Tells the fonts which text their glyphs stand for, as far as the pages said so. Until then they have that
  // of their own character map.
  void WriteTexts();

private:
  struct Impl;
  std::unique_ptr<Impl> mp_impl;
};

}  // namespace flx
