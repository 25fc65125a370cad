#include "PDF/Font/Creation/PairCodes.h"

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Font/Font.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

using SDF::Obj;

namespace {

constexpr const char* s_pairs_key = "__flxPairs";
constexpr std::uint32_t s_first_code = 0xD800, s_end_code = 0xE000;

// Null for a font that can't have any: its codes mean something else, or it is written already.
Obj* FindDescendantForPairs(const Font& font) {
  if (font.GetType() != Font::e_Type0 || !SDF::FindArray(font.GetSDFObj(), SDF::e_private_Subst))
    return nullptr;
  Obj* const descendant = font.GetDescendant().GetSDFObj();
  const bool has_unit_codes =
      descendant->FindObj(SDF::e_private_CharSet) || SDF::FindStream(descendant, SDF::e_CIDToGIDMap);
  return has_unit_codes ? descendant : nullptr;
}

Obj& GetPairs(Obj& descendant) {
  Obj* const pairs = SDF::FindArray(&descendant, s_pairs_key);
  return pairs ? *pairs : *descendant.PutArray(s_pairs_key);
}

std::uint32_t FindOrAddPair(Obj& descendant, char32_t character) {
  Obj& pairs = GetPairs(descendant);
  std::size_t index = 0;
  while (index < pairs.Size() &&
         !(pairs.GetAt(index)->IsNumber() && pairs.GetAt(index)->GetNumber() == character))
    ++index;
  FLX_CHECK(s_first_code + index < s_end_code, "The text has too many different characters above U+FFFF");
  if (index == pairs.Size()) pairs.PushBackNumber(character);
  return static_cast<std::uint32_t>(s_first_code + index);
}

std::string_view GetBytes(const Obj& text) {
  return {reinterpret_cast<const char*>(text.GetBuffer()), text.Size()};
}

// 0 when no code is left, or the font can't join glyphs.
std::uint32_t FindOrAddSyllable(Obj& descendant, std::u16string_view syllable) {
  if (!descendant.FindObj(SDF::e_private_CharSet)) return 0;
  const std::string text = UString(std::u16string(syllable)).ConvertToUtf8();
  Obj& pairs = GetPairs(descendant);
  std::size_t index = 0;
  while (index < pairs.Size() && !(pairs.GetAt(index)->IsString() && GetBytes(*pairs.GetAt(index)) == text))
    ++index;
  if (s_first_code + index >= s_end_code) return 0;
  if (index == pairs.Size()) pairs.PushBackString(text);
  return static_cast<std::uint32_t>(s_first_code + index);
}

}  // namespace

std::vector<std::uint8_t> EncodeUtf16(const Font& font, std::u16string_view text) {
  std::vector<std::uint8_t> codes;
  codes.reserve(2 * text.size());
  Obj* descendant = nullptr;
  for (std::size_t i = 0; i < text.size(); ++i) {
    const std::u16string_view rest = text.substr(i);
    const char32_t character = Uni::GetFirstCharacter(rest);
    const std::size_t character_length = character > 0xFFFF ? 2 : 1, length = GetSyllableLength(rest);
    std::uint32_t code = text[i];
    if (length > 1) {
      if (!descendant) descendant = FindDescendantForPairs(font);
      const std::uint32_t syllable = descendant && length > character_length
                                         ? FindOrAddSyllable(*descendant, rest.substr(0, length))
                                         : 0;
      if (syllable != 0) {
        code = syllable;
        i += length - 1;
      } else if (descendant && character_length > 1) {
        code = FindOrAddPair(*descendant, character);
        ++i;
      }
    }
    codes.push_back(static_cast<std::uint8_t>(code >> 8));
    codes.push_back(static_cast<std::uint8_t>(code));
  }
  return codes;
}

std::u32string FindPairText(const Obj* descendant, std::uint32_t code) {
  if (code < s_first_code || code >= s_end_code) return {};
  const Obj* const pairs = SDF::FindArray(descendant, s_pairs_key);
  const std::size_t index = code - s_first_code;
  if (!pairs || index >= pairs->Size()) return {};
  const Obj& entry = *pairs->GetAt(index);
  if (entry.IsNumber()) return {static_cast<char32_t>(entry.GetNumber())};
  std::u32string text;
  for (std::string_view rest = GetBytes(entry); const auto character = Uni::TakeUTF8(rest);)
    text += *character;
  return text;
}

}  // namespace flx::PDF::Fnt
