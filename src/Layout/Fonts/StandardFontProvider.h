#pragma once
#include <cstdint>
#include <string_view>

#include "FontSupport/FontFinders.h"
#include "FontSupport/FreeTypeFace.h"
#include "PDF/Font/Font.h"

namespace flx::Layout {

// The program of a built-in standard font, which has no TrueType tables. Safe to call from any thread.
FT::FontData GetStandardFontProgram(PDF::Font::StandardType1Font type);

// The standard font that is like the requested one: a serif one, one of fixed width, or Helvetica.
PDF::Font::StandardType1Font FindSimilarStandardFont(const FontSupport::FontRequest& request);

// Answers each request, so that text can be laid out on a machine without fonts.
class StandardFontProvider final : public FontSupport::iFontProvider {
public:
  explicit StandardFontProvider(FT::FreeTypeLibrary& library) : m_library(library) {}
  FT::FreeTypeFace* FindFont(const FontSupport::FontRequest& request, std::uint32_t char_size,
                             std::uint32_t resolution) override;
  std::string_view GetProviderName() const override { return "StandardFontProvider"; }

private:
  FT::FreeTypeLibrary& m_library;
};

}  // namespace flx::Layout
