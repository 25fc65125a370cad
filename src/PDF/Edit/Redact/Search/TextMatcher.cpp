/*
 * Finds a text or an expression in a given text although the two may be spelled, broken or ordered
 * differently. Both pass through Composer, which joins accents, splits ligatures and Arabic forms,
 * and folds quotes, hyphens and spaces. Find repeats the search with line-end hyphens taken out,
 * with lines mirrored, and with free-standing accents joined to either neighbour. Units carry
 * their index in the given text through all these steps, so hits are lists of such indexes, and no
 * index is in more than one hit.
 */
#include "PDF/Edit/Redact/Search/TextMatcher.h"

#include <algorithm>
#include <span>

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Text/CharClasses.h"

namespace flx::PDF {

namespace {

using Common::IsRightToLeftChar;

// A text on its way to the form that is matched. Each unit knows where it comes from.
struct Unit {
  char16_t value;
  std::uint32_t source;
};
using Units = std::vector<Unit>;

// --- The order of Hebrew and Arabic

bool HasDirection(char16_t unit) { return IsRightToLeftChar(unit) || (unit > u' ' && !IsPunctuation(unit)); }

// Numbers and foreign words within it keep their own order.
void MirrorLine(std::span<Unit> line) {
  const auto is_mirrored = [](const Unit& unit) { return IsRightToLeftChar(unit.value); };
  if (std::none_of(line.begin(), line.end(), is_mirrored)) return;
  // With capitals for Hebrew, "AB 12 cd" becomes "dc 21 BA" here, and the loop turns the foreign
  // run back, which gives "12 cd BA".
  std::reverse(line.begin(), line.end());
  for (auto unit = line.begin(); unit != line.end();) {
    const auto is_foreign = [&](const Unit& one) { return HasDirection(one.value) && !is_mirrored(one); };
    const auto start = std::find_if(unit, line.end(), is_foreign);
    unit = std::find_if(start, line.end(), is_mirrored);
    // Spaces and punctuation between foreign words turn with them; those behind the last one stay
    // outside the run.
    auto end = unit;
    while (end != start && !is_foreign(end[-1])) --end;
    std::reverse(start, end);
  }
}

// Needs the line breaks, so it must run before Composer makes spaces of them. The breaks keep
// their places.
void MirrorLines(Units& units) {
  for (auto start = units.begin(); start != units.end();) {
    const auto end = std::find_if(start, units.end(), [](const Unit& unit) { return unit.value == u'\n'; });
    MirrorLine({start, end});
    start = end == units.end() ? end : end + 1;
  }
}

// --- Letters that have several forms

struct ArabicForms {
  char16_t first_letter, last_letter;
  // How many forms each of these letters has.
  char16_t count;
};
// In the order of the forms from 0xFE80 on. The counts must add up to the 117 forms before 0xFEF5,
// or the letters behind a wrong one shift.
constexpr ArabicForms s_arabic_forms[] = {{0x0621, 0x0621, 1}, {0x0622, 0x0625, 2}, {0x0626, 0x0626, 4},
                                          {0x0627, 0x0627, 2}, {0x0628, 0x0628, 4}, {0x0629, 0x0629, 2},
                                          {0x062A, 0x062E, 4}, {0x062F, 0x0632, 2}, {0x0633, 0x063A, 4},
                                          {0x0641, 0x0647, 4}, {0x0648, 0x0649, 2}, {0x064A, 0x064A, 4}};
constexpr char16_t s_first_arabic_form = 0xFE80, s_first_lam_alef = 0xFEF5, s_last_lam_alef = 0xFEFC;

// The letters that one character stands for; empty for one that stands for itself.
std::u16string GetLetters(const char16_t& unit) {
  // Two neighbouring forms share an alef: 0xFEF7 has the offset 2, so index 1, and gives 0x0644
  // and 0x0623.
  if (unit >= s_first_lam_alef && unit <= s_last_lam_alef)
    return {0x0644, u"\u0622\u0623\u0625\u0627"[(unit - s_first_lam_alef) / 2]};
  if (unit >= s_first_arabic_form && unit < s_first_lam_alef) {
    // For 0xFE91 this is 17. The first four rows take away 1, 8, 4 and 2, and the 2 that is left
    // falls within the four forms of 0x0628.
    int index = unit - s_first_arabic_form;
    for (const ArabicForms& forms : s_arabic_forms) {
      const int count = (forms.last_letter - forms.first_letter + 1) * forms.count;
      if (index < count) return {static_cast<char16_t>(forms.first_letter + index / forms.count)};
      index -= count;
    }
  }
  const std::u16string_view letters = Uni::DecomposeLigature(&unit);
  return letters.size() > 1 ? std::u16string(letters) : std::u16string();
}

char16_t GetPlainForm(char16_t unit) {
  switch (unit) {
    case u'\u2018':
    case u'\u2019':
      return u'\'';
    case u'\u201C':
    case u'\u201D':
      return u'"';
    case u'\u2010':
    case u'\u2011':
      return u'-';
    default:
      return IsUnicodeSpace(unit) || unit == u'\r' || unit == u'\n' || unit == u'\t' ? u' ' : unit;
  }
}

// An accent that is a character of its own, as TeX sets it, as the mark that joins a letter. 0 for others.
char16_t GetMark(char16_t unit) {
  constexpr char16_t accents[][2] = {{u'`', 0x0300},   {0x00B4, 0x0301}, {u'^', 0x0302},   {0x02C6, 0x0302},
                                     {u'~', 0x0303},   {0x02DC, 0x0303}, {0x00AF, 0x0304}, {0x02C9, 0x0304},
                                     {0x02D8, 0x0306}, {0x02D9, 0x0307}, {0x00A8, 0x0308}, {0x02DA, 0x030A},
                                     {0x02DD, 0x030B}, {0x02C7, 0x030C}, {0x00B8, 0x0327}, {0x02DB, 0x0328},
                                     {0x02CA, 0x0301}, {0x02CB, 0x0300}, {0x0384, 0x0301}, {0x1FBD, 0x0313}};
  for (const auto& [accent, mark] : accents)
    if (unit == accent) return mark;
  return 0;
}

char16_t Compose(char16_t letter, char16_t mark) {
  if (mark < 0x0300 || IsHighSurrogate(letter) || IsLowSurrogate(letter)) return 0;
  const char32_t composed = ComposeCharacter(letter, mark);
  // A result beyond 0xFFFF doesn't fit in one unit, so the two stay apart.
  return composed <= 0xFFFF ? static_cast<char16_t>(composed) : 0;
}

// Whether a free-standing accent stays a character, joins the letter that follows it, or joins the
// one it follows.
enum class Accents { as_they_are, before_letters, behind_letters };

// --- The form that is matched

class Composer {
public:
  explicit Composer(Accents accents) : m_accents(accents) {}

  void Add(Unit unit) {
    // What is dropped here has no source, so hits leave it out.
    if (unit.value >= 0x00AD && IsIgnorable(unit.value)) return;
    const std::u16string letters = GetLetters(unit.value);
    if (letters.empty()) return AddLetter({GetPlainForm(unit.value), unit.source});
    // All letters of a ligature share its index, so a hit on one of them takes the whole
    // character.
    for (const char16_t letter : letters) AddLetter({letter, unit.source});
  }

  // A letter's accent goes with it.
  std::u16string units;
  std::vector<std::uint32_t> sources, accent_sources;

private:
  void AddLetter(Unit unit) {
    const char16_t mark = m_accents == Accents::as_they_are ? 0 : GetMark(unit.value);
    if (!units.empty()) {
      const char16_t last = units.back();
      const char16_t before = m_accents == Accents::before_letters ? GetMark(last) : 0;
      // Real combining marks join the letter before them in every mode; free-standing accents do
      // so only in behind_letters.
      char16_t composed = Compose(last, m_accents == Accents::behind_letters && mark ? mark : unit.value);
      // The accent came first and was stored as a letter. The composed letter takes its place, and
      // the index of the letter goes to accent_sources.
      if (!composed && before) composed = Compose(unit.value, before);
      if (composed) {
        units.back() = composed;
        accent_sources.back() = unit.source;
        return;
      }
      // A run of spaces and line breaks counts as one space, with the index of the first.
      if (unit.value == u' ' && last == u' ') return;
    }
    units += unit.value;
    sources.push_back(unit.source);
    accent_sources.push_back(unit.source);
  }

  const Accents m_accents;
};

Units ToUnits(std::u16string_view text) {
  Units units;
  units.reserve(text.size());
  for (std::uint32_t i = 0; i < text.size(); ++i) units.push_back({text[i], i});
  return units;
}

// Joins the words that a hyphen breaks at the end of a line.
Units JoinWords(std::u16string_view text) {
  Units units;
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    if (IsLineEndHyphen(text, i)) {
      // Skips the unit behind the hyphen too: "exam-\nple" becomes "example" with the sources 0 to
      // 3 and 6 to 8.
      ++i;
    } else {
      units.push_back({text[i], i});
    }
  }
  return units;
}

void ToLower(std::u16string& units) {
  // One unit stays one unit, so the sources still fit.
  for (char16_t& unit : units) unit = static_cast<char16_t>(unit - Uni::UpperToLowerOffset(unit));
}

}  // namespace

TextMatcher::TextMatcher(const UString& pattern, bool is_expression) {
  Composer composer(Accents::as_they_are);
  for (const Unit& unit : ToUnits(pattern.Units())) composer.Add(unit);
  m_pattern = composer.units;
  // An expression keeps its case, since lower case would turn \D into \d. Regex is told to ignore
  // case instead.
  if (is_expression) {
    mp_regex = Regex::Compile(m_pattern, /*case_sensitive=*/false);
  } else {
    ToLower(m_pattern);
  }
  // An empty plain pattern would match at every place without moving on, and the loop in Find
  // would not end.
  const bool is_valid = m_pattern.find_first_not_of(u' ') != m_pattern.npos && (!is_expression || mp_regex);
  FLX_CHECK(is_valid, "Can't search for \"" + pattern.ConvertToUtf8() + '"');
}

std::vector<TextMatcher::Hit> TextMatcher::Find(std::u16string_view text) const {
  std::vector<Hit> hits;
  // Shared by all passes. What an earlier pass found is not reported again, and a later one adds
  // only characters that are still free.
  std::vector<bool> is_taken(text.size());
  const auto find_in = [&](const Units& units, Accents accents) {
    Composer composer(accents);
    for (const Unit& unit : units) composer.Add(unit);
    if (!mp_regex) ToLower(composer.units);
    const std::u16string_view searched = composer.units;
    for (std::size_t start = 0; start < searched.size();) {
      TextRange range;
      if (mp_regex) {
        const auto found = mp_regex->Find(searched, start);
        if (!found) break;
        range = *found;
      } else {
        const std::size_t begin = searched.find(m_pattern, start);
        if (begin == searched.npos) break;
        range = {begin, begin + m_pattern.size()};
      }
      // Hits of one pass don't overlap: "aa" is found once in "aaa".
      start = range.end;
      Hit hit;
      for (std::size_t i = range.begin; i < range.end; ++i) {
        for (const std::uint32_t source : {composer.sources[i], composer.accent_sources[i]})
          if (!is_taken[source]) hit.push_back(source);
      }
      // Mirrored lines give falling indexes, and letters without an accent give theirs twice.
      // Removing the repeats needs them sorted.
      std::sort(hit.begin(), hit.end());
      hit.erase(std::unique(hit.begin(), hit.end()), hit.end());
      for (const std::uint32_t source : hit) is_taken[source] = true;
      const auto is_blank = [&](std::uint32_t source) { return GetPlainForm(text[source]) == u' '; };
      // This also drops a hit whose characters were all taken before, as all_of is true for an
      // empty list.
      if (!std::all_of(hit.begin(), hit.end(), is_blank)) hits.push_back(std::move(hit));
    }
  };

  // Spares most texts two passes for each order. Plain ` ^ and ~ count as accents too.
  const bool has_accents = std::any_of(text.begin(), text.end(), GetMark);
  const auto find_in_order = [&](const Units& units) {
    find_in(units, Accents::as_they_are);
    if (!has_accents) return;
    find_in(units, Accents::before_letters);
    find_in(units, Accents::behind_letters);
  };
  std::vector<Units> orders = {ToUnits(text)};
  if (Units joined = JoinWords(text); joined.size() < text.size()) orders.push_back(std::move(joined));
  const bool is_mirrored = std::any_of(text.begin(), text.end(), IsRightToLeftChar);
  for (Units& units : orders) {
    find_in_order(units);
    if (!is_mirrored) continue;
    // Changes the units in place, so the search in the given order has to come first.
    MirrorLines(units);
    find_in_order(units);
  }
  return hits;
}

}  // namespace flx::PDF
