#pragma once
#include <cstdint>
#include <span>
#include <unordered_map>
#include <unordered_set>

namespace flx::PDF {
class Font;

// The fonts that the kit makes get their glyphs when the document is saved: those of the codes in their
// "_Subst" array. That holds a key for each, in ascending order: the code's length times 2^32, plus its bytes
// from the top of 32 bits.
class UsedCodeRecorder {
public:
  // Does nothing for a font without such an array.
  void Record(const Font& font, std::span<const std::uint8_t> text);
  void Clear() { m_fonts.clear(); }

private:
  struct FontRecord {
    bool is_subset = false;
    std::unordered_set<std::uint64_t> keys;
  };

  // By serial number.
  std::unordered_map<std::uint64_t, FontRecord> m_fonts;
};

}  // namespace flx::PDF
