#pragma once
#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include <ft2build.h>
#include FT_FREETYPE_H

#include "FontSupport/FreeTypeLibrary.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::Fnt {

// An embedded font program, decoded and open in FreeType, for all fonts that name its stream.
//
// A FreeType face serves one thread at a time. So when threads meet here, more faces are opened over the same
// bytes; a single thread only ever has one.
class FontProgram {
public:
  // A face, for its holder alone. Whoever needs a character map selects it.
  class Face {
  public:
    Face(FT_Face face, bool is_true_type, std::unique_lock<std::mutex> lock)
        : mp_face(face), m_is_true_type(is_true_type), m_lock(std::move(lock)) {}
    FT_Face Get() const { return mp_face; }
    FT_Face operator->() const { return mp_face; }
    // False when there is no such map.
    bool SelectCharMap(int index) const;
    // These put the glyph into the face's slot: in the units of the font, or hinted, in 64ths of those.
    bool LoadGlyph(std::uint32_t glyph_index) const;
    bool LoadHintedGlyph(std::uint32_t glyph_index) const;

  private:
    FT_Face mp_face;
    bool m_is_true_type;
    std::unique_lock<std::mutex> m_lock;
  };

  // Null when FreeType can't read the stream's data, or they are beyond reason in size.
  static std::shared_ptr<const FontProgram> Load(const SDF::Obj& stream, std::size_t size_hint);
  explicit FontProgram(std::vector<std::uint8_t> bytes);

  // A thread holds no more than one face of a program.
  Face Borrow() const;
  // For what never changes in a face: names, flags, counts, measures and the list of character maps.
  const FT_FaceRec& GetInfo() const { return *m_slots[0].face; }
  // 1000 when the program doesn't say.
  std::uint16_t GetUnitsPerEm() const { return GetInfo().units_per_EM ? GetInfo().units_per_EM : 1000; }
  double ToThousandths(double font_units) const { return font_units * 1000 / GetUnitsPerEm(); }
  bool HasGlyph(std::uint32_t glyph_index) const { return glyph_index < GetInfo().num_glyphs; }
  // The index of the character map that FreeType takes for Unicode; -1 for none.
  int GetUnicodeCharMap() const { return m_unicode_char_map; }
  // Without the one that FreeType makes up from the glyph names of a TrueType program that has none for
  // Unicode.
  std::vector<FT_CharMap> GetOwnCharMaps() const;
  std::size_t GetByteSize() const;

private:
  static constexpr std::size_t s_max_faces = 16;
  // Each has a cache line to itself.
  struct alignas(64) Slot {
    std::mutex mutex;
    FT::FaceHandle face;
  };

  // False when no other can be had.
  bool OpenAnotherFace(std::size_t index) const;

  const std::vector<std::uint8_t> m_bytes;
  bool m_is_true_type = false;
  int m_unicode_char_map = -1;
  // The slots below this number have a face.
  mutable std::atomic<std::size_t> m_face_count = 0;
  mutable std::array<Slot, s_max_faces> m_slots;
};

}  // namespace flx::PDF::Fnt
