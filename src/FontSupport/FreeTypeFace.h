#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "FontSupport/FreeTypeLibrary.h"
#include "FontSupport/Syllable.h"
#include "FontSupport/TextShaper.h"

namespace flx::FT {

using FontData = std::shared_ptr<const std::vector<std::uint8_t>>;

// A face at one size, with its Unicode or symbol character map selected: what text is laid out with. For one
// thread at a time.
class FreeTypeFace {
public:
  // The character size is in 64ths of a point, and 0 sets none. Throws for a font that FreeType can't read or
  // that has no such map.
  FreeTypeFace(FreeTypeLibrary& library, const FontData& font, std::uint32_t char_size,
               std::uint32_t resolution);
  // The bytes aren't copied and outlive the face. The index is for collections.
  FreeTypeFace(FreeTypeLibrary& library, std::span<const std::uint8_t> font, std::uint32_t char_size,
               std::uint32_t resolution, std::uint32_t face_index = 0);
  FreeTypeFace(const FreeTypeFace&) = delete;
  FreeTypeFace& operator=(const FreeTypeFace&) = delete;

  FT_FaceRec_* Get() const { return mp_face.get(); }
  // The whole file, and the face's number in it.
  std::span<const std::uint8_t> GetBytes() const { return m_bytes; }
  std::uint32_t GetFaceIndex() const { return m_face_index; }
  // Into the face's glyph slot, without hinting.
  void LoadGlyph(std::uint32_t glyph_index);
  void SetCharSize(std::uint32_t width, std::uint32_t height);
  void SetResolution(std::uint32_t resolution);
  // Valid until the size or the resolution changes.
  ShaperFont* GetShaperFont();

  // Empty when the font has none.
  std::string GetPostScriptName() const;
  // Whether this is the font that shows boxes for characters which no other font has.
  bool IsBoxFont() const { return m_is_box_font; }
  // One glyph of a symbol font for each byte, measured in 64ths of a pixel.
  std::vector<ShapedGlyph> GetSymbolGlyphRun(std::string_view text);
  // Answers an index behind those of the face's own glyphs, and the same one for an equal syllable. 0 when no
  // index is left.
  std::uint32_t AddSyllable(const Syllable& syllable);
  // Null for the face's own glyphs.
  const Syllable* FindSyllable(std::uint32_t glyph_index) const;
  // The factors for x and y; 1 where the font doesn't say.
  std::pair<double, double> GetSubscriptScale() const;
  std::pair<double, double> GetSuperscriptScale() const;

private:
  void SelectCharMap();
  void ApplyCharSize();

  FontData mp_data;
  std::span<const std::uint8_t> m_bytes;
  std::uint32_t m_face_index;
  FaceHandle mp_face;
  std::unique_ptr<ShaperFont> mp_shaper_font;
  std::map<Syllable, std::uint32_t> m_syllables;
  // In the order of their indexes.
  std::vector<const Syllable*> m_syllables_by_index;
  std::uint32_t m_char_width = 0;
  std::uint32_t m_char_height = 0;
  std::uint32_t m_resolution;
  bool m_is_box_font;
};

}  // namespace flx::FT
