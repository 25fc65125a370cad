#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/String.h>

namespace folivex::PDF {
class Page;

// A PDF document. What an app gets from it keeps it open, until somebody closes it.
class PDFDoc : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFDoc";
    virtual Ref<PDFDoc> New() = 0;
    virtual Ref<PDFDoc> New(const String& path) = 0;
    virtual Ref<PDFDoc> New(std::span<const std::uint8_t> file) = 0;
  };
  // An empty document, or one from a file or the bytes of one, which are copied.
  static Ref<PDFDoc> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // From now on all calls fail with RO_E_CLOSED, here and on everything that came from the document. Calls
  // that are running finish, also saves. Never fails.
  virtual void Close() = 0;

  virtual std::uint32_t GetPageCount() = 0;
  // Counts from 1. Null when there is no such page.
  virtual Ref<Page> GetPage(std::uint32_t page_number) = 0;
};

}  // namespace folivex::PDF
