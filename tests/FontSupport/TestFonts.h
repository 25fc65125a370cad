/*
 * Gives the font tests the paths of installed fonts, a view of a string as bytes, and a way to
 * join small fonts into a collection.
 */
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "PDF/Font/SmallFonts.h"

namespace flx {

// Fonts that scripts/setup installs. The first has 2,048 units to the em and the widths of Helvetica.
constexpr const char* s_liberation_sans = "/usr/share/fonts/truetype/liberation2/LiberationSans-Regular.ttf";
constexpr const char* s_liberation_mono_italic =
    "/usr/share/fonts/truetype/liberation2/LiberationMono-Italic.ttf";
constexpr const char* s_dejavu_sans = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";
constexpr const char* s_dejavu_serif = "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf";
constexpr const char* s_dejavu_serif_bold = "/usr/share/fonts/truetype/dejavu/DejaVuSerif-Bold.ttf";

// The result only points into the text, so a temporary string must not be gone before the bytes
// are used.
inline std::span<const std::uint8_t> BytesOf(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Of small fonts: all offsets stay below 65,536.
inline std::string MakeCollection(const std::vector<std::string>& fonts) {
  std::string header = "ttcf" + PDF::Words({1, 0, 0, fonts.size()}), data;
  for (std::string font : fonts) {
    // Where this font will start: behind the header, the list of 4-byte offsets and the fonts
    // added so far. For a single font that is 12 + 4 + 0 = 16.
    const std::size_t start = 12 + 4 * fonts.size() + data.size();
    header += PDF::Words({0, start});
    for (int table = 0; table < font[5]; ++table) {
      // The lower half of the offset in a table record. Offsets in a collection count from the
      // start of the whole file, so each grows by the font's start.
      const std::size_t field = 12 + 16 * table + 10;
      font.replace(field, 2, PDF::Words({start + 256 * BytesOf(font)[field] + BytesOf(font)[field + 1]}));
    }
    data += font;
  }
  return header + data;
}

}  // namespace flx
