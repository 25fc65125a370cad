#pragma once
#include <cstdint>
#include <string_view>

namespace flx::PDF::Fnt {

// The fonts that word processors take for bullets and check marks, and often don't embed. Their codes don't
// stand for letters, whatever the encoding says.
enum class SymbolFamily { e_none, e_symbol, e_wingdings };

SymbolFamily FindSymbolFamily(std::string_view font_name);
// A character that looks like the glyph; a bullet for pictures that common fonts have nothing for.
char16_t WingdingsToUnicode(std::uint8_t code);

}  // namespace flx::PDF::Fnt
