#pragma once
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <string_view>

#include "FontSupport/Syllable.h"
#include "PDF/Font/Creation/CFFWriter.h"
#include "PDF/Font/Font.h"

struct FT_FaceRec_;

namespace flx::SDF {
class SaveEdits;
}

namespace flx::PDF::Fnt {

// A Type 0 font for text that comes piece by piece. Its codes are the glyph indices of a face, two bytes
// each, and it has only the glyphs that were added.
class GrowingFont {
public:
  // The face outlives this object, and nobody else uses it during a call.
  GrowingFont(SDF::SDFDoc& doc, FT_FaceRec_* face);

  // The width is in thousandths of the font size. Of several texts for a glyph the simplest counts. One that
  // isn't the face's own has parts.
  void AddGlyph(std::uint16_t glyph, double width, std::u16string_view text,
                std::span<const Syllable::Part> parts = {});
  // Brings the document's font up to date, after which its old handles are empty.
  void Update();
  // False once the document was saved, or lost the font in another way. Make a new font then.
  bool CanGrow() const;
  Font GetFont() const { return Font(mp_font_dict); }

private:
  struct Glyph {
    double width = 0;
    std::u16string text;
  };

  void AddOutline(std::uint16_t glyph, double width, std::span<const Syllable::Part> parts);

  SDF::SDFDoc& m_doc;
  FT_FaceRec_* mp_face;
  SDF::Obj* mp_font_dict;
  // With the tag of a subset. The document also knows the font by it until the next save.
  std::string m_name;
  CFFWriter m_program;
  std::map<std::uint16_t, Glyph> m_glyphs;
  bool m_is_up_to_date = true;
};

// Compresses the streams of such a font for a save. False for any other font.
bool CompleteGrowingFont(SDF::Obj& font_dict, SDF::SaveEdits& edits);

}  // namespace flx::PDF::Fnt
