#pragma once
#include <cstdint>
#include <optional>
#include <span>

#include "FontSupport/Syllable.h"
#include "PDF/Font/GlyphOutline.h"

struct FT_FaceRec_;
struct FT_Outline_;

namespace flx::SDF {
class Obj;
}

// What PDF fonts need to know of a FreeType face. No other thread may be using the face meanwhile. Measures
// are in thousandths of the font size.
namespace flx::PDF::Fnt {

// Appends the contours with y pointing down, and closes each; no contours give a lone `e_closepath`. False
// for a damaged outline.
bool AppendOutline(FT_Outline_& source, GlyphOutline& outline, bool conics_to_cubics);

// Appends the glyph in the face's own units, and answers false when there is no such glyph. One whose ink is
// wider than a width above 0 is squeezed into it. Throws when the glyph is damaged.
bool LoadGlyphOutline(FT_FaceRec_* face, std::uint32_t code, bool is_glyph_index, double width,
                      GlyphOutline& outline, bool conics_to_cubics);

// All glyphs of a syllable, in the same way but with cubic curves.
bool LoadSyllableOutline(FT_FaceRec_* face, std::span<const Syllable::Part> parts, GlyphOutline& outline);

struct GlyphMeasures {
  double advance = 0;
  // Of the ink.
  double width = 0, height = 0;
};
// Leaves the glyph in the slot of the face, in its own units. None when it does not load.
std::optional<GlyphMeasures> MeasureGlyph(FT_FaceRec_* face, std::uint32_t glyph_index);
// The same for a character of the selected map, and none when the map lacks it.
std::optional<GlyphMeasures> MeasureCharacter(FT_FaceRec_* face, char32_t character);
// That of glyph 0 for a code that the face lacks. False when the glyph doesn't load.
bool GetGlyphAdvanceWidth(FT_FaceRec_* face, std::uint32_t code, int& width);

// Writes the entries that every font descriptor needs, but for the name.
void PutFaceMetrics(FT_FaceRec_* face, SDF::Obj& descriptor);
// Describes a substitute. Throws for a null face and for one without outlines.
void FreeTypeInitFontDescriptor(FT_FaceRec_* face, SDF::Obj& descriptor);

}  // namespace flx::PDF::Fnt
