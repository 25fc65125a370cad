#pragma once
#include "FontSupport/SystemFonts.h"
#include "PDF/Font/Substitutes/RegisteredFonts.h"

namespace flx::PDF {
class FontImpl;
}

namespace flx::PDF::Fnt {

// The character collection of a CID font; `e_other_ordering` for all other fonts.
FontOrdering GetFontOrdering(const FontImpl& font);
// What an installed font should be like to stand in for this one.
FontSupport::SystemFontQuery MakeSystemFontQuery(const FontImpl& font);

}  // namespace flx::PDF::Fnt
