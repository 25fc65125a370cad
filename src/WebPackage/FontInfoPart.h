#pragma once
#include <string>

namespace flx::pdf2xps {
class FontParts;
}

namespace flx::webpackage {

// How wide and high the characters of each font part are, in the units of its font. Viewers mark text by
// that, before they have the font.
std::string MakeFontInfoPart(const pdf2xps::FontParts& fonts);

}  // namespace flx::webpackage
