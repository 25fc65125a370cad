#include "PDF/PDFDoc.h"

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class PDFDocImpl final : public Holder<PDF::PDFDoc, core::PDFDoc*> {
public:
  using Holder::Holder;
  void Close() override { Dispose(); }

  std::uint32_t GetPageCount() override { return Call(&core::PDFDoc::GetPageCount); }
  Ref<PDF::Page> GetPage(std::uint32_t page_number) override {
    return Call([&](core::PDFDoc& doc) {
      const core::PageIterator page = doc.GetPageIterator(page_number);
      return page == doc.PageEnd() ? core::Page() : *page;
    });
  }
};

struct PDFDocStatics final : PDF::PDFDoc::Statics {
  Ref<PDF::PDFDoc> New() override {
    return Guard([&] { return Make<PDFDocImpl>(std::make_unique<core::PDFDoc>()); });
  }
  Ref<PDF::PDFDoc> New(const String& path) override {
    return Guard([&] { return Make<PDFDocImpl>(std::make_unique<core::PDFDoc>(Use(path))); });
  }
  Ref<PDF::PDFDoc> New(std::span<const std::uint8_t> file) override {
    return Guard([&] { return Make<PDFDocImpl>(std::make_unique<core::PDFDoc>(file)); });
  }
};
Registration<PDFDocStatics> pdf_doc_registration;

}  // namespace

core::PDFDoc& Use(const Ref<PDF::PDFDoc>& doc) { return *PDFDocImpl::Of(*doc); }

}  // namespace folivex::Internal
