#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <string>

namespace flx::Filters {
class Filter;
}
namespace flx::PDF {
class FontUsage;
class Page;
class PDFDoc;
}  // namespace flx::PDF
namespace flx::xps {
class PackageWriterContext;
}
namespace flx::pdf2xps {
class FontParts;
class PartSink;
class TextListener;
}  // namespace flx::pdf2xps

namespace flx {

// Turns the pages of a document into those of an XPS package, as markup: text stays text.
//
//   PDF2XPS converter;
//   converter.BeginDocument(doc, std::move(file));
//   for (std::uint32_t page = 1; page <= doc.GetPageCount(); ++page)
//   converter.ProcessPage(doc.GetPage(page)); converter.FinishDocument();
//
// What is damaged in the document is left out and reported; a failure of the output throws. The document
// stays as it is, and must outlive the converter. One thread at a time; the caller holds the document's lock.
class PDF2XPS {
public:
  // Is told what had to be left out, in UTF-8.
  using Report = std::function<void(const std::string& message)>;

  PDF2XPS();
  ~PDF2XPS();

  // --- Settings, before the document begins

  // The layout of the package, and the settings that all its writers share.
  xps::PackageWriterContext& GetContext();
  // Shows the annotations that are for printing, in place of those for the screen.
  void SetPrintMode(bool on);
  // Lines get at least three quarters of a pixel.
  void SetThickenLines(bool on);
  void SetReport(Report report);
  // What the pages will draw, for whoever writes fonts before the last page: else later pages get fonts of
  // their own. Must outlive the converter. May be null.
  void SetFontUsage(const PDF::FontUsage* usage);
  // For whoever describes the pages' text in a part of its own. The same holds.
  void SetTextListener(pdf2xps::TextListener* listener);

  // Starts an XPS package in the file, which must be able to seek.
  void BeginDocument(PDF::PDFDoc& doc, std::unique_ptr<Filters::Filter> output);
  // Starts a package that somebody else lays out: the context keeps its layout, FinishDocument isn't called,
  // and the caller writes all parts but pages, their relationships and their resources.
  void BeginDocument(PDF::PDFDoc& doc, pdf2xps::PartSink& sink);

  // Writes the page and its relationships. Fonts and images wait until all pages that use them are known.
  // False for a page whose forms draw each other so often that the rest of it was left out.
  bool ProcessPage(const PDF::Page& page);
  // Writes one of the fonts and images that wait. False when there is none.
  bool WriteNextResource();
  // Those of the pages so far.
  const pdf2xps::FontParts& GetFonts() const;
  // Writes all that is left, and flushes the output.
  void FinishDocument();

private:
  struct Impl;
  std::unique_ptr<Impl> mp_impl;
};

}  // namespace flx
