/*
 * Looks up a requested font among those of one flow document and has the FreeType library make a
 * face of its bytes. Both are held by reference, so they have to outlive the provider.
 */
#pragma once
#include "FontSupport/FontFinders.h"

namespace flx::Layout {
class SimpleFlowDocument;

// Gives out the fonts that a flow document brings along.
class EmbeddedFontProvider final : public FontSupport::iFontProvider {
public:
  EmbeddedFontProvider(const SimpleFlowDocument& document, FT::FreeTypeLibrary& library)
      : m_document(document), m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontSupport::FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "EmbeddedFontProvider"; }

private:
  const SimpleFlowDocument& m_document;
  FT::FreeTypeLibrary& m_library;
};

}  // namespace flx::Layout
