#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "PDF/Edit/Optimize/Optimizer.h"
#include "PDF2XPS/PDF2XPS.h"
#include "SDF/ObjWatch.h"
#include "WebPackage/PageSource.h"
#include "WebPackage/TextData.h"

namespace flx::PDF {
class PageFlattener;
}

namespace flx::webpackage {
struct WebOptions;

// The pages of a document that is unlocked. Makes its images smaller, and pictures of pages that are hard to
// show.
class DocumentPages final : public PageSource {
public:
  // Both must outlive the pages.
  DocumentPages(PDF::PDFDoc& doc, const WebOptions& options);
  ~DocumentPages() override;

  xps::PackageWriterContext& GetContext() override { return m_converter.GetContext(); }
  std::uint32_t GetPageCount() const override { return static_cast<std::uint32_t>(m_pages.size()); }
  bool PrepareNext() override;
  double GetPreparedShare() const override;
  DocumentParts Begin(pdf2xps::PartSink& sink) override;
  void WritePage(std::uint32_t number) override;
  bool WriteNextResource() override { return m_converter.WriteNextResource(); }
  std::string MakeText(std::uint32_t page_number) override;
  std::string MakeAnnotations() override;
  std::string MakeFontInfo() override;
  PDF::Page GetPage(std::uint32_t number) override { return FindPage(number); }

private:
  bool TryOptimizer(const std::function<bool()>& step);
  // Fails when the app has deleted the page since: it may read the package bit by bit.
  PDF::Page& FindPage(std::uint32_t number);

  PDF::PDFDoc& m_doc;
  const WebOptions& m_options;
  // Those that are there. A damaged page tree may count others.
  std::vector<PDF::Page> m_pages;
  std::vector<SDF::ObjWatch> m_watches;
  std::uint32_t m_prepared_count = 0;
  PDF::Optimizer m_optimizer;
  bool m_has_optimizer = false;
  // Null when all pages stay as they are.
  std::unique_ptr<PDF::PageFlattener> mp_flattener;
  PDF2XPS m_converter;
  TextData m_text;
  // With the text that they had before they were flattened. Only for the older format.
  std::vector<PDF::Page> m_old_pages;
};

}  // namespace flx::webpackage
