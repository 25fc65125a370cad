#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class Font;
}

// The codes of a font that the kit makes for any text are UTF-16 units. Characters above U+FFFF, and letters
// that must be shaped together, take codes that no unit has on its own, as they come: the descendant lists
// them until the save writes the font.
//
// "कि", whose second letter stands before the first, thus becomes the code D800. Text that is laid out has a
// face already, and needs no codes yet. There the same syllable becomes a glyph behind those of the face:
// 900, if it has 0 to 899 (FreeTypeFace::AddSyllable).
namespace flx::PDF::Fnt {

// Two bytes for each character or syllable, the high one first. Throws when the font has no code left for a
// character.
std::vector<std::uint8_t> EncodeUtf16(const Font& font, std::u16string_view text);
// What the code stands for. Empty for all ordinary ones.
std::u32string FindPairText(const SDF::Obj* descendant, std::uint32_t code);

}  // namespace flx::PDF::Fnt
