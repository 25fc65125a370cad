#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {

enum class PageLabelStyle {
  e_decimal,
  e_roman_uppercase,
  e_roman_lowercase,
  e_alphabetic_uppercase,
  e_alphabetic_lowercase,
  e_none
};

// How a range of pages is numbered for readers, as in "iii" or "A-7".
class PageLabel : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PageLabel";
    virtual Ref<PageLabel> New(const Ref<SDF::Obj>& label_dict) = 0;
    virtual Ref<PageLabel> Create(const Ref<SDF::SDFDoc>& doc, PageLabelStyle style, const String& prefix,
                                  std::int32_t start_at) = 0;
  };
  // Over a label's dictionary. It doesn't tell which pages have that label, as PDFDoc::GetPageLabel does.
  static Ref<PageLabel> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // For PDFDoc::SetPageLabel.
  static Ref<PageLabel> Create(const Ref<SDF::SDFDoc>& doc, PageLabelStyle style, const String& prefix = {},
                               std::int32_t start_at = 1) {
    return Factory<Statics>().Create(doc, style, prefix, start_at);
  }

  // False for pages without a label, whose setters do nothing.
  virtual bool IsValid() = 0;
  // The label of a page in the range, as readers see it.
  virtual String GetLabelTitle(std::int32_t page_number) = 0;
  virtual PageLabelStyle GetStyle() = 0;
  virtual void SetStyle(PageLabelStyle style) = 0;
  virtual String GetPrefix() = 0;
  virtual void SetPrefix(const String& prefix) = 0;
  // The number of the range's first page.
  virtual std::int32_t GetStart() = 0;
  virtual void SetStart(std::int32_t start_at) = 0;
  // The pages that have the label, counted from 1. -1 for a label that came from no document's page.
  virtual std::int32_t GetFirstPageNum() = 0;
  virtual std::int32_t GetLastPageNum() = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

}  // namespace folivex::PDF
