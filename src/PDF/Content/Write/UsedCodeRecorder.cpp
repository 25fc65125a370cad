/*
 * Splits text into character codes and adds a key for each new one to the sorted array in the
 * font's dictionary. A set for each font, kept until Clear, holds the keys seen so far, so the
 * array is searched only once for each of them. Whether a font has a usable array is decided when
 * its first text comes and not looked at again.
 */
#include "PDF/Content/Write/UsedCodeRecorder.h"

#include <algorithm>

#include "PDF/Font/Font.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

constexpr std::size_t s_max_code_length = 4;

SDF::Obj* FindKeys(const Font& font) { return SDF::FindArray(font.GetSDFObj(), SDF::e_private_Subst); }

bool IsArrayOfNumbers(const SDF::Obj* array) {
  for (std::size_t i = 0; array && i < array->Size(); ++i) {
    if (!array->GetAt(i)->IsNumber()) return false;
  }
  return array != nullptr;
}

std::size_t GetCodeLength(const Font& font, std::span<const std::uint8_t> text) {
  if (font.IsSimple()) return 1;
  const int rest = static_cast<int>(std::min(text.size(), s_max_code_length));
  std::uint32_t code = 0, cid = 0;
  // The clamp makes the caller advance by at least one byte and never past the text, whatever the
  // font returns. It needs a text that isn't empty, which the loop in Record ensures.
  return std::clamp(font.MapToCID(text.data(), rest, code, cid), 1, rest);
}

std::uint64_t MakeKey(std::span<const std::uint8_t> code) {
  std::uint64_t key = code.size();
  // The single byte 41 (hex) gives 141000000, and the two bytes 00 41 give 200410000. Having the
  // length on top keeps 41 and 41 00 apart.
  for (std::size_t i = 0; i < s_max_code_length; ++i) key = key << 8 | (i < code.size() ? code[i] : 0);
  return key;
}

void InsertSorted(SDF::Obj& keys, double key) {
  std::size_t low = 0, high = keys.Size();
  while (low < high) {
    const std::size_t middle = low + (high - low) / 2;
    const double found = keys.GetAt(middle)->GetNumber();
    if (found == key) return;
    if (found < key) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  keys.InsertNumber(low, key);
}

}  // namespace

void UsedCodeRecorder::Record(const Font& font, std::span<const std::uint8_t> text) {
  const auto [entry, is_new] = m_fonts.try_emplace(font.GetSerial());
  FontRecord& record = entry->second;
  if (is_new) record.is_subset = IsArrayOfNumbers(FindKeys(font));
  while (record.is_subset && !text.empty()) {
    const std::size_t length = GetCodeLength(font, text);
    const std::uint64_t key = MakeKey(text.first(length));
    text = text.subspan(length);
    SDF::Obj* const keys = record.keys.insert(key).second ? FindKeys(font) : nullptr;
    // The conversion is exact, as keys stay below 5 times 2^32 and a double holds integers up to
    // 2^53.
    if (keys) InsertSorted(*keys, static_cast<double>(key));
  }
}

}  // namespace flx::PDF
