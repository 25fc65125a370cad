#pragma once
#include <cstdint>
#include <string>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {

// How a range of pages is numbered for readers, as in "iii" or "A-7". The document owns the dictionary.
class PageLabel {
public:
  enum Style : std::uint32_t {
    e_decimal,
    e_roman_uppercase,
    e_roman_lowercase,
    e_alphabetic_uppercase,
    e_alphabetic_lowercase,
    e_none
  };

  PageLabel() = default;
  PageLabel(SDF::Obj* label, std::int32_t first_page, std::int32_t last_page)
      : mp_label(label), m_first_page(first_page), m_last_page(last_page) {}
  // For IMPL_FLX_PDFDocSetPageLabel.
  static PageLabel Create(SDF::SDFDoc& doc, Style style, const UString& prefix, std::int32_t start);

  bool IsValid() const;
  // Null when the page has no label.
  SDF::Obj* GetSDFObj() const { return mp_label; }
  // Counts from 1. -1 for a new label, 0 before the first range.
  std::int32_t GetFirstPage() const { return m_first_page; }
  // -1 when the range ends with the document.
  std::int32_t GetLastPage() const { return m_last_page; }

  Style GetStyle() const;
  void SetStyle(Style style);
  UString GetPrefix() const;
  void SetPrefix(const UString& prefix);
  // The number of the range's first page.
  std::int32_t GetStart() const;
  void SetStart(std::int32_t start);

  // The label of a page in the range, as readers see it.
  UString GetLabelTitle(std::int32_t page_number) const;

private:
  SDF::Obj* mp_label = nullptr;
  std::int32_t m_first_page = -1;
  std::int32_t m_last_page = -1;
};

// Pages count from 1, and numbers of pages that don't exist do nothing.

PageLabel IMPL_FLX_PDFDocGetPageLabel(const SDF::SDFDoc& doc, std::int32_t page_number);
// Labels the pages from this one up to the next that has a label of its own.
void IMPL_FLX_PDFDocSetPageLabel(SDF::SDFDoc& doc, std::int32_t page_number, SDF::Obj* label);
// Removes the label of the whole range that the page is in.
void IMPL_FLX_PDFDocRemovePageLabel(SDF::SDFDoc& doc, std::int32_t page_number);

}  // namespace flx::PDF
