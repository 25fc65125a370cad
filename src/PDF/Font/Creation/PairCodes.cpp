#include "PDF/Font/Creation/PairCodes.h"

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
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

std::uint32_t FindOrAddPair(Obj& descendant, char32_t character) {
  Obj* pairs = SDF::FindArray(&descendant, s_pairs_key);
  if (!pairs) pairs = descendant.PutArray(s_pairs_key);
  std::size_t index = 0;
  while (index < pairs->Size() && pairs->GetAt(index)->GetNumber() != character) ++index;
  FLX_CHECK(s_first_code + index < s_end_code, "The text has too many different characters above U+FFFF");
  if (index == pairs->Size()) pairs->PushBackNumber(character);
  return static_cast<std::uint32_t>(s_first_code + index);
}

}  // namespace

std::vector<std::uint8_t> EncodeUtf16(const Font& font, std::u16string_view text) {
  std::vector<std::uint8_t> codes;
  codes.reserve(2 * text.size());
  Obj* descendant = nullptr;
  for (std::size_t i = 0; i < text.size(); ++i) {
    std::uint32_t code = text[i];
    if (const char32_t character = Uni::GetFirstCharacter(text.substr(i)); character > 0xFFFF) {
      if (!descendant) descendant = FindDescendantForPairs(font);
      if (descendant) code = FindOrAddPair(*descendant, character), ++i;
    }
    codes.push_back(static_cast<std::uint8_t>(code >> 8));
    codes.push_back(static_cast<std::uint8_t>(code));
  }
  return codes;
}

std::optional<char32_t> FindPairCharacter(const Obj* descendant, std::uint32_t code) {
  if (code < s_first_code || code >= s_end_code) return std::nullopt;
  const Obj* const pairs = SDF::FindArray(descendant, s_pairs_key);
  const std::size_t index = code - s_first_code;
  if (!pairs || index >= pairs->Size()) return std::nullopt;
  return static_cast<char32_t>(pairs->GetAt(index)->GetNumber());
}

}  // namespace flx::PDF::Fnt
