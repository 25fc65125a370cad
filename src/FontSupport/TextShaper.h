#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "FontSupport/Syllable.h"

struct FT_FaceRec_;
struct hb_buffer_t;
struct hb_font_t;

namespace flx {
namespace FT {
class FreeTypeFace;
}

// Accents and the like, which are shown with the character before them.
bool IsCombiningMark(char32_t character);
// The one character for both, or 0.
char32_t ComposeCharacter(char32_t letter, char32_t mark);
// Puts a letter and the marks behind it into their shortest form, which is the same for all orders of the
// marks that look the same. The text isn't empty.
void ComposeLetter(std::u32string& letter);
// Does so for each letter of a UTF-8 text that has marks behind it. All else stays as it is.
std::string ComposeMarkedLetters(std::string_view text);
// In UTF-16 units: letters that must be shaped together, or else the first character. The text isn't empty.
std::size_t GetSyllableLength(std::u16string_view text);
// For fonts that are addressed by character. Without parts when the face can't be shaped.
Syllable ShapeSyllable(FT_FaceRec_* face, std::u32string_view text);
// Those that are never seen themselves, such as soft hyphens and control codes.
bool IsIgnorable(char32_t character);

// A glyph at its place, with the first character that it shows. Each further character of a ligature follows
// as a copy with glyph index and byte count 0. A character's second glyph has the code point and byte count
// 0.
struct ShapedGlyph {
  std::int32_t x = 0;
  std::int32_t y = 0;
  std::uint32_t glyph_index = 0;
  std::int32_t advance = 0;
  char32_t code_point = 0;
  // Of all the characters that the glyph shows.
  std::uint32_t byte_count = 0;

  bool operator==(const ShapedGlyph&) const = default;
};

// What HarfBuzz keeps of a face at its present size.
class ShaperFont {
public:
  struct Deleter {
    void operator()(hb_buffer_t* buffer) const;
    void operator()(hb_font_t* font) const;
  };

  explicit ShaperFont(FT::FreeTypeFace& face);

private:
  friend class TextShaper;
  void CreateImpl();

  FT::FreeTypeFace& m_face;
  std::unique_ptr<hb_buffer_t, Deleter> m_buffer;
  std::unique_ptr<hb_font_t, Deleter> m_font;
};

// Turns runs of UTF-8 text into glyphs from left to right. Scripts such as Devanagari get a glyph for each
// syllable where need be, which only the face knows; all others are shaped as Latin.
class TextShaper {
public:
  // OpenType features. Their bits switch them on; 32 bits higher they switch them off, which goes first.
  enum Feature : std::uint64_t {
    e_liga = 1 << 0,
    e_rlig = 1 << 1,
    e_dlig = 1 << 2,
    e_smcp = 1 << 3,
    e_sups = 1 << 4,
    e_subs = 1 << 5,
    e_falt = 1 << 6,
    e_hist = 1 << 7,
    e_init = 1 << 8,
    e_hlig = 1 << 9,
    e_ccmp = 1 << 10,
    e_locl = 1 << 11,
    e_mark = 1 << 12,
    e_mkmk = 1 << 13,
    e_rclt = 1 << 14,
    e_curs = 1 << 15,
    e_kern = 1 << 16,
    e_calt = 1 << 17,
    e_clig = 1 << 18
  };
  struct Offset {
    std::int32_t x = 0;
    std::int32_t y = 0;
  };

  // The whole text that the following runs are views of, so that shaping sees what stands around them. An
  // empty view means none.
  void SetContext(std::string_view text) { m_context = text; }

  // Replaces the glyphs. `scale` turns 64ths of a pixel into the caller's units, and `spacing` is added after
  // each glyph. A run that reaches beyond the context is cut at its end.
  void Shape(std::string_view& text, std::vector<ShapedGlyph>& glyphs, ShaperFont& font, double scale,
             Offset origin, Offset spacing, std::uint64_t features) const;

private:
  std::string_view m_context;
};

}  // namespace flx
