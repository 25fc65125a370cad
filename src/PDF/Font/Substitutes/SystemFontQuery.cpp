/*
 * Gathers what a PDF font says of itself into a query for an installed font that can replace it:
 * name, candidate families, weight, slant and language. The evidence comes from the descriptor,
 * the font's flags and words in its name, and these are combined because any of them may be absent
 * or misleading. The candidates run from the full family name through shorter forms to a generic
 * family.
 */
#include "PDF/Font/Substitutes/SystemFontQuery.h"

#include <algorithm>

#include "Common/Numbers.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/FontName.h"
#include "SDF/Values.h"

namespace flx::PDF::Fnt {

namespace {

constexpr int s_regular = 400, s_bold = 700, s_black = 900;

std::string FindText(const SDF::Obj* dict, const SDF::Name& key) {
  return SDF::GetNameOrText(dict ? dict->FindObj(key) : nullptr);
}

int GetWeight(const FontImpl& font, bool name_says_bold) {
  const SDF::Obj* const descriptor = font.GetDescriptor();
  const auto stated = SDF::AsNumber(descriptor ? descriptor->FindObj(SDF::e_FontWeight) : nullptr);
  int weight = font.IsForceBold() ? s_black : s_regular;
  // A stated weight overrides the flag and is brought to a full hundred from 100 to 900: 430
  // becomes 400, and 1000 becomes 900.
  if (stated) weight = 100 * Common::Round(Common::Clip(*stated, 100, s_black) / 100);
  // A bold name only ever raises the weight: 400 becomes 700, but 900 stays.
  return name_says_bold ? std::max(weight, s_bold) : weight;
}

// The family, then its relatives: "CalibriLight" gives "Calibri", and "CourierNewPS" "CourierNew" and
// "Courier".
std::vector<std::string> ListRelatedFamilies(const std::string& family) {
  constexpr std::size_t min_length = 4;
  std::vector<std::string> families = {family};
  // Walks back from the end, so longer names come first. It cuts before a capital that follows a
  // small letter, which is why "PS" isn't split, and leaves at least four characters.
  for (std::size_t length = family.size(); length-- > min_length;) {
    const bool starts_word = family[length] >= 'A' && family[length] <= 'Z' && family[length - 1] >= 'a' &&
                             family[length - 1] <= 'z';
    if (starts_word) families.push_back(family.substr(0, length));
  }
  return families;
}

// Many programs set these two flags for all fonts or for none, so well-known names count first.
bool IsFixedWidth(const FontImpl& font, std::string_view name) {
  return font.IsFixedWidth() || ContainsNoCase(name, {"Courier", "Consol", "Typewriter"});
}

bool IsSerif(const FontImpl& font, std::string_view name) {
  // Checked before the flag and the serif names, so that "Sans Serif" doesn't count as serif.
  if (ContainsNoCase(name,
                     {"Sans", "Gothic", "Arial", "Helvetica", "SimHei", "YaHei", "Heiti", "Dotum", "Gulim"}))
    return false;
  return font.IsSerif() ||
         ContainsNoCase(name, {"Serif", "Times", "Garamond", "Georgia", "Palatino", "Antiqua", "Bookman",
                               "Century", "Minion", "Mincho", "KozMin", "HeiseiMin", "Ryumin", "Myeong",
                               "Ming", "Song", "SimSun", "Batang"});
}

// An empty result also tells `MakeSystemFontQuery` to end the list with a named family instead of
// a generic one.
const char* GetLanguage(FontOrdering ordering) {
  switch (ordering) {
    case e_Japan1:
    case e_Japan2:
      return "ja";
    case e_GB1:
      return "zh-cn";
    case e_CNS1:
      return "zh-tw";
    case e_Korea1:
      return "ko";
    default:
      return "";
  }
}

const char* GetGenericFamily(const FontImpl& font, std::string_view name, bool has_language) {
  // A family that is installed would count for more than the language.
  if (has_language) return IsSerif(font, name) ? "serif" : "sans-serif";
  if (IsFixedWidth(font, name)) return "Courier New";
  return IsSerif(font, name) ? "Times New Roman" : "Arial";
}

}  // namespace

FontOrdering GetFontOrdering(const FontImpl& font) {
  // Only CID fonts have a character collection.
  if (font.IsSimple()) return e_other_ordering;
  return FindFontOrdering(FindText(SDF::FindDict(font.GetSDFObj(), SDF::e_CIDSystemInfo), SDF::e_Ordering));
}

FontSupport::SystemFontQuery MakeSystemFontQuery(const FontImpl& font) {
  constexpr std::size_t max_name_length = 127;
  // The subset tag goes first, so it doesn't use up any of the permitted length.
  const std::string_view name = RemoveSubsetTag(font.GetName()).substr(0, max_name_length);
  const std::string stated_family = FindText(font.GetDescriptor(), SDF::e_FontFamily);
  // The descriptor's family is preferred, but often lacks the style. With the family "Arial" and
  // the name "Arial-Bold", it is `SaysBold` below that finds the weight.
  const FontName family =
      NormalizeFontName(stated_family.empty() ? name : stated_family, font.IsForceBold(), font.IsItalic());

  FontSupport::SystemFontQuery query = {.name = std::string(name),
                                        .families = ListRelatedFamilies(family.family),
                                        .weight = GetWeight(font, family.bold || SaysBold(name)),
                                        .italic = family.italic || SaysItalic(name),
                                        .language = GetLanguage(GetFontOrdering(font))};
  // Added last, since the choice depends on the language that the query has just been given.
  query.families.emplace_back(GetGenericFamily(font, name, !query.language.empty()));
  return query;
}

}  // namespace flx::PDF::Fnt
