#pragma once
#include <exception>
#include <memory>
#include <string>
#include <vector>

#include "WebPackage/PageSource.h"
#include "WebPackage/WebColorWriter.h"
#include "XPS/PackageWriterContext.h"

namespace flx::PDF {
class PDFDoc;
}
namespace flx::xps {
class Element;
}

namespace flx::webpackage {
struct WebOptions;

// The pages of an XPS package, copied element by element, with the fonts and images that they refer to.
class SourcePages final : public PageSource {
public:
  // Both must outlive the pages. Throws when the package has none.
  SourcePages(xps::Package& package, const WebOptions& options);
  ~SourcePages() override;

  xps::PackageWriterContext& GetContext() override { return m_context; }
  std::uint32_t GetPageCount() const override { return static_cast<std::uint32_t>(m_entries.size()); }
  bool PrepareNext() override { return false; }
  double GetPreparedShare() const override { return 1; }
  DocumentParts Begin(pdf2xps::PartSink& sink) override;
  void WritePage(std::uint32_t number) override;
  bool WriteNextResource() override;
  // In the newer format, a text is told by glyph numbers that only the pages of documents have.
  std::string MakeText(std::uint32_t page_number) override;
  // Links are part of the markup.
  std::string MakeAnnotations() override;
  std::string MakeFontInfo() override;
  PDF::Page GetPage(std::uint32_t number) override;

private:
  struct Entry {
    xps::PageContent content;
    std::string document_name;
  };

  // How many elements the page has.
  std::uint64_t WriteMarkup(const Entry& entry, Filters::FilterWriter& output);
  void WriteElement(xps::Element& element, Filters::FilterWriter& output);
  void AdaptLink(xps::Element& element, const Entry& entry) const;
  void WriteRenderedPage(std::uint32_t number, const std::string& part_name);
  std::vector<std::uint8_t> ReadResource(const std::string& source_name, const std::string& part_name);
  std::vector<std::uint8_t> ReadFont(const std::string& source_name, const std::string& part_name);
  std::vector<std::uint8_t> ReadImage(const std::string& source_name, Filters::Filter& input,
                                      Filters::Filter* profile);

  xps::Package& m_package;
  const WebOptions& m_options;
  xps::PackageWriterContext m_context;
  WebColorWriter m_colors{m_context};
  std::vector<Entry> m_entries;
  pdf2xps::PartSink* mp_sink = nullptr;
  // Of the first page that couldn't be read, until one could.
  std::exception_ptr m_first_failure;
  bool m_has_readable_page = false;
  // The page that was asked for last.
  std::unique_ptr<PDF::PDFDoc> mp_drawn;
  std::uint32_t m_drawn_number = 0;
};

}  // namespace flx::webpackage
