#pragma once
#include <cstdint>
#include <string>

#include "PDF/Pages/Page.h"
#include "WebPackage/DocumentParts.h"

namespace flx::pdf2xps {
class PartSink;
}
namespace flx::xps {
class PackageWriterContext;
}

namespace flx::webpackage {

// Where the pages of a web package come from. Their numbers begin with 1, and they are written in this order.
class PageSource {
public:
  virtual ~PageSource() = default;

  // Lasts as long as the source.
  virtual xps::PackageWriterContext& GetContext() = 0;
  virtual std::uint32_t GetPageCount() const = 0;

  // Prepares a page or an image. False when nothing is left.
  virtual bool PrepareNext() = 0;
  // From 0 to 1.
  virtual double GetPreparedShare() const = 0;

  // From now on the source writes into the sink.
  virtual DocumentParts Begin(pdf2xps::PartSink& sink) = 0;
  virtual void WritePage(std::uint32_t number) = 0;
  // A font or image of the pages so far. False when none waits.
  virtual bool WriteNextResource() = 0;

  // --- What further parts hold. A text may throw.

  virtual std::string MakeText(std::uint32_t page_number) = 0;
  virtual std::string MakeAnnotations() = 0;
  virtual std::string MakeFontInfo() = 0;
  // To draw it. Lasts until the next call, and isn't valid where that would take too long.
  virtual PDF::Page GetPage(std::uint32_t number) = 0;
};

}  // namespace flx::webpackage
