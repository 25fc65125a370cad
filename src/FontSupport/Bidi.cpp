/*
 * Joins and reorders Hebrew and Arabic text with FriBidi, which is used as a shared library. The
 * UTF-16 functions turn text into code points, let FriBidi work on them and turn the result back.
 * The UTF-32 ones keep a link from each result to its place in the line. Joining has to come
 * before reordering, because letters are joined by their neighbours in reading order; ToShownLine
 * keeps to this.
 */
#include "FontSupport/Bidi.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <fribidi.h>

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "Platform/SharedLibrary.h"

namespace flx::FontSupport {

namespace {

struct FriBidi {
  Platform::SharedLibrary library{"libfribidi.so.0"};
  FLX_LIBRARY_FUNCTION(library, fribidi_get_bidi_type);
  FLX_LIBRARY_FUNCTION(library, fribidi_get_bidi_types);
  FLX_LIBRARY_FUNCTION(library, fribidi_get_joining_types);
  FLX_LIBRARY_FUNCTION(library, fribidi_get_mirror_char);
  FLX_LIBRARY_FUNCTION(library, fribidi_join_arabic);
  FLX_LIBRARY_FUNCTION(library, fribidi_log2vis);
  FLX_LIBRARY_FUNCTION(library, fribidi_remove_bidi_marks);
  FLX_LIBRARY_FUNCTION(library, fribidi_shape_arabic);
};

// Constructed once, at the first call. The UTF-16 functions return text without right-to-left
// characters before they get here, so such text doesn't need the library.
const FriBidi& GetFriBidi() {
  static const FriBidi fribidi;
  return fribidi;
}

using Characters = std::vector<FriBidiChar>;

bool HasRightToLeftChar(std::u16string_view text) {
  return std::any_of(text.begin(), text.end(), Common::IsRightToLeftChar);
}

Characters ToCharacters(std::u16string_view text) {
  Characters characters;
  while (!text.empty()) {
    characters.push_back(Uni::GetFirstCharacter(text));
    // A character above 0xFFFF took a surrogate pair, so two units go.
    text.remove_prefix(characters.back() > 0xFFFF ? 2 : 1);
  }
  return characters;
}

// Where two letters become one, FRIBIDI_CHAR_FILL takes the place of the first.
void Join(Characters& characters) {
  const FriBidi& fribidi = GetFriBidi();
  const auto count = static_cast<FriBidiStrIndex>(characters.size());
  std::vector<FriBidiCharType> types(count);
  std::vector<FriBidiArabicProp> joining(count);
  // Letters that join run from right to left, whatever stands around them.
  const std::vector<FriBidiLevel> levels(count, 1);
  fribidi.fribidi_get_bidi_types(characters.data(), count, types.data());
  fribidi.fribidi_get_joining_types(characters.data(), count, joining.data());
  // This call turns the joining types, in place, into the forms that the letters take. The shaping
  // below reads them, so the order matters.
  fribidi.fribidi_join_arabic(types.data(), count, levels.data(), joining.data());
  fribidi.fribidi_shape_arabic(FRIBIDI_FLAGS_ARABIC, levels.data(), count, joining.data(), characters.data());
}

std::u16string ToUnits(const Characters& characters) {
  std::u16string text;
  for (const FriBidiChar character : characters) {
    // The first unit is already right for a character up to 0xFFFF. For a larger one the surrogate
    // pair overwrites it.
    char16_t units[2] = {static_cast<char16_t>(character)};
    text.append(units, character > 0xFFFF ? Uni::CodePoint_to_UTF16Nat(character, units, 2) : 1);
  }
  return text;
}

}  // namespace

bool IsRightToLeftLetter(char32_t character) {
  return FRIBIDI_IS_RTL(GetFriBidi().fribidi_get_bidi_type(character));
}

bool IsMostlyRightToLeft(std::u16string_view text) {
  // Doubling the count avoids a fraction: 2 of 4 units are enough. Empty text counts as
  // right-to-left.
  return 2 * std::count_if(text.begin(), text.end(), Common::IsRightToLeftChar) >= std::ssize(text);
}

std::u16string JoinArabicLetters(std::u16string_view text) {
  if (!HasRightToLeftChar(text)) return std::u16string(text);
  Characters characters = ToCharacters(text);
  Join(characters);
  // Without the fillers the text can be shorter than it was.
  std::erase(characters, FRIBIDI_CHAR_FILL);
  return ToUnits(characters);
}

void JoinArabicLetters(std::u32string& text) {
  Characters characters(text.begin(), text.end());
  Join(characters);
  // FriBidi leaves the filler first and the joined letter second. Lam and alef come out as U+FEFF,
  // U+FEFB and are swapped, so that the letter stands at the index of the lam and the filler at
  // that of the alef.
  for (std::size_t i = 1; i < characters.size(); ++i) {
    const bool is_lam_alef = characters[i] >= 0xFEF5 && characters[i] <= 0xFEFC;
    if (is_lam_alef && characters[i - 1] == FRIBIDI_CHAR_FILL) std::swap(characters[i - 1], characters[i]);
  }
  text.assign(characters.begin(), characters.end());
}

std::u16string ToVisualOrder(std::u16string_view line, bool is_right_to_left) {
  if (!HasRightToLeftChar(line)) return std::u16string(line);
  const FriBidi& fribidi = GetFriBidi();
  const Characters logical = ToCharacters(line);
  const auto count = static_cast<FriBidiStrIndex>(logical.size());
  Characters visual(count);
  FriBidiParType direction = is_right_to_left ? FRIBIDI_PAR_RTL : FRIBIDI_PAR_LTR;
  // The result is the highest embedding level plus one, so 0 means failure.
  const FriBidiLevel levels =
      fribidi.fribidi_log2vis(logical.data(), count, &direction, visual.data(), nullptr, nullptr, nullptr);
  FLX_CHECK(levels > 0, "Text can't be put in order");
  // Direction marks steer the ordering, so they can go only after it. A negative count reports a
  // failure and is taken as 0, since resize would read it as a huge size.
  visual.resize(
      std::max(fribidi.fribidi_remove_bidi_marks(visual.data(), count, nullptr, nullptr, nullptr), 0));
  return ToUnits(visual);
}

std::u16string ToShownLine(std::u16string_view line) {
  const std::u16string joined = JoinArabicLetters(line);
  return ToVisualOrder(joined, IsMostlyRightToLeft(joined));
}

std::vector<VisualCharacter> GetVisualOrder(std::u32string_view line, bool is_right_to_left) {
  if (line.empty()) return {};
  const FriBidi& fribidi = GetFriBidi();
  const Characters characters(line.begin(), line.end());
  const auto count = static_cast<FriBidiStrIndex>(characters.size());
  std::vector<FriBidiStrIndex> indexes(count);
  std::vector<FriBidiLevel> levels(count);
  FriBidiParType direction = is_right_to_left ? FRIBIDI_PAR_RTL : FRIBIDI_PAR_LTR;
  // No visual string is asked for, only places: indexes[i] is the place in the line of the
  // character shown at i. Two Latin letters and then two Hebrew ones, in a left-to-right line,
  // give 0, 1, 3, 2. Direction marks stay in the result, unlike in ToVisualOrder.
  FLX_CHECK(fribidi.fribidi_log2vis(characters.data(), count, &direction, nullptr, nullptr, indexes.data(),
                                    levels.data()) > 0,
            "Text can't be put in order");
  std::vector<VisualCharacter> order;
  for (const FriBidiStrIndex index : indexes) {
    FriBidiChar character = characters[index];
    // The levels are in the order of the line, so they are looked up by index and not by the shown
    // place. Mirroring is done here because FriBidi was given no visual string to do it in.
    if (FRIBIDI_LEVEL_IS_RTL(levels[index])) fribidi.fribidi_get_mirror_char(character, &character);
    order.push_back({static_cast<std::size_t>(index), character});
  }
  return order;
}

}  // namespace flx::FontSupport
