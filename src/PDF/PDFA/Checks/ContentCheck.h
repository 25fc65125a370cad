#pragma once
#include <memory>

#include "PDF/PDFA/PDFACheckContext.h"

namespace flx::PDF::PDFA {
class ContentCheckImpl;

// The rules for what pages and appearances draw: graphics states, images, forms, patterns, text and fonts.
// A conversion repairs the resources, and writes content again where it must.
//
// When validating, content that can't be read is reported; when converting, it throws. Either way the next
// call starts afresh.
class ContentCheck {
public:
  explicit ContentCheck(PDFACheckContext& context);
  ~ContentCheck();

  ContentUse CheckPage(const Page& page);
  // A stream without /Resources is read with `fallback_resources`, which may be null.
  ContentUse CheckAppearance(SDF::Obj& stream, SDF::Obj* fallback_resources, const Page& page);
  // After the last page of a conversion: embeds the fonts that need it, with the codes that were seen.
  void EmbedFonts();

private:
  std::unique_ptr<ContentCheckImpl> mp_impl;
};

}  // namespace flx::PDF::PDFA
