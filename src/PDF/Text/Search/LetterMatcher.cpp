/*
 * Finds a typed text or a regular expression by comparing letters, and returns each hit as the
 * ascending indexes of its characters. The constructor prepares the pattern in several forms, and
 * Find runs several passes over the text, some of them over copies in which disturbing signs are
 * replaced one for one. Each unit carries the index of its source character through joining and
 * collecting, so a range of letters leads back to the text. The passes share one HitList, which
 * merges what overlaps; their order thus decides which hit a character belongs to.
 */
#include "PDF/Text/Search/LetterMatcher.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "FontSupport/Bidi.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/LogicalOrder.h"
#include "PDF/Text/Search/ShownText.h"

namespace flx::PDF {

namespace {

// --- Accents that stand alone

// The mark that joins a letter, for an accent that is a character of its own, as TeX sets it. 0 for others.
char16_t GetMark(char16_t unit) {
  // No accent here lies below "^" or from "a" to "z", which the shortcut below relies on. One
  // added there would never be found.
  constexpr char16_t accents[][2] = {{u'`', 0x0300},   {0x00B4, 0x0301}, {u'^', 0x0302},   {0x02C6, 0x0302},
                                     {u'~', 0x0303},   {0x02DC, 0x0303}, {0x00AF, 0x0304}, {0x02C9, 0x0304},
                                     {0x02D8, 0x0306}, {0x02D9, 0x0307}, {0x00A8, 0x0308}, {0x02DA, 0x030A},
                                     {0x02DD, 0x030B}, {0x02C7, 0x030C}, {0x00B8, 0x0327}, {0x02DB, 0x0328},
                                     {0x02CA, 0x0301}, {0x02CB, 0x0300}, {0x0384, 0x0301}, {0x1FBD, 0x0313}};
  // Nearly all text is made of these.
  if (unit < u'^' || (unit >= u'a' && unit <= u'z')) return 0;
  for (const auto& [accent, mark] : accents)
    if (unit == accent) return mark;
  return 0;
}

// Works on a copy in which each accent becomes a combining mark. If accents stand before their
// letters, the mark changes places with the next letter: "´e" becomes "e" and U+0301. The units
// take their sources along, so hits still point at the right characters.
std::vector<LetterUnit> JoinAccents(std::vector<LetterUnit> units, bool stand_before_letters) {
  for (std::size_t i = 0; i < units.size(); ++i) {
    const char16_t mark = GetMark(units[i].value);
    if (!mark) continue;
    units[i].value = mark;
    if (!stand_before_letters) continue;
    std::size_t letter = i + 1;
    while (letter < units.size() && units[letter].kind != LetterUnit::e_letter &&
           units[letter].gap <= WordGaps::e_perhaps)
      ++letter;
    // Without a letter close enough, the mark stays where it is.
    if (letter == units.size() || units[letter].kind != LetterUnit::e_letter) continue;
    std::swap(units[i], units[letter]);
    // Goes on behind the moved mark, which would otherwise be visited again.
    i = letter;
  }
  return units;
}

// --- Quotes

// Mails begin each line that they quote with ">", and a name may go on behind it. Empty without such lines.
std::u16string RemoveQuoteSigns(std::u16string_view text) {
  std::u16string plain;
  if (text.find(u'>') == text.npos) return plain;
  // Set by a line end and kept over blanks and further signs, so that both signs of "> > text" go.
  // A sign at the very start of the text stays.
  bool starts_line = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (starts_line && text[i] == u'>') {
      if (plain.empty()) plain = text;
      // A blank in place of the sign keeps the length, so the positions still fit the original
      // text.
      plain[i] = u' ';
    } else if (!IsBlank(text[i])) {
      starts_line = IsLineEnd(text[i]);
    }
  }
  return plain;
}

// --- Strokes

bool IsArabicLetter(char16_t unit) {
  // Leaves out the Hebrew letters, both those below U+0600 and the presentation forms from U+FB1D
  // to U+FB4F.
  constexpr char16_t first = 0x0600, last_hebrew = 0xFB4F;
  return IsLetterFromRight(unit) && unit >= first && (unit < 0xFB1D || unit > last_hebrew);
}

// Office programs fill lines with strokes inside of Arabic words and beside the brackets of numbers, and give
// them the text of any other sign: "(02)9 4689". Empty without such signs.
std::u16string RemoveStrokes(std::u16string_view text) {
  constexpr char16_t stroke = 0x0640;
  std::u16string plain, signs;
  // First pass: a run of one repeated sign between two Arabic letters is a stroke, and its sign is
  // remembered. It starts at 1 because the character before the run is looked at.
  for (std::size_t begin = 1, end = 1; begin < text.size(); begin = end) {
    end = std::min(text.find_first_not_of(text[begin], begin), text.size());
    if (end == text.size() || !IsArabicLetter(text[begin - 1]) || !IsArabicLetter(text[end]) ||
        IsLetterFromRight(text[begin]) || IsBlank(text[begin]) || IsLineEnd(text[begin]))
      continue;
    if (plain.empty()) plain = text;
    // IsLetterless counts U+0640 among the characters that change nothing of a word, and the
    // length stays the same.
    std::fill(plain.begin() + begin, plain.begin() + end, stroke);
    signs += text[begin];
  }
  const auto is_apart = [&](std::size_t i) {
    // At the start of the text, `begin - 1` wraps to the largest number, which counts as apart
    // like the end does.
    return i >= plain.size() || IsBlank(plain[i]) || IsLineEnd(plain[i]) || IsPunctuation(plain[i]);
  };
  // Second pass: the remembered signs go elsewhere too, if their run stands alone. If "9" is one,
  // the first 9 of "(02)9 4689" lies between a bracket and a blank and goes, while the last
  // follows an 8 and stays.
  for (std::size_t begin = plain.find_first_of(signs), end = 0; begin != plain.npos;
       begin = plain.find_first_of(signs, end)) {
    end = std::min(plain.find_first_not_of(signs, begin), plain.size());
    if (is_apart(begin - 1) && is_apart(end)) std::fill(plain.begin() + begin, plain.begin() + end, stroke);
  }
  return plain;
}

}  // namespace

// --- The hits

class LetterMatcher::HitList {
public:
  explicit HitList(std::u16string_view text) : m_text(text), m_hit_numbers(text.size()) {}

  bool HasPartOf(std::span<const LetterUnit> units) const {
    return std::any_of(units.begin(), units.end(),
                       [this](const LetterUnit& unit) { return m_hit_numbers[unit.source] > 0; });
  }

  void Add(std::span<const LetterUnit> units) {
    Hit sources;
    for (const LetterUnit& unit : units) sources.push_back(unit.source);
    Add(sources);
  }

  // What overlaps an earlier hit only adds to it.
  void Add(const Hit& sources) {
    // Hits of nothing but blanks are dropped, and so are empty ones.
    const auto is_blank = [this](std::uint32_t source) { return IsUnicodeSpace(m_text[source]); };
    if (std::all_of(sources.begin(), sources.end(), is_blank)) return;
    const auto known = std::find_if(sources.begin(), sources.end(),
                                    [this](std::uint32_t source) { return m_hit_numbers[source] > 0; });
    if (known == sources.end()) m_hits.emplace_back();
    // Numbers start at 1, as 0 means no hit: the first hit has number 1 and lies at m_hits[0].
    const std::size_t number = known == sources.end() ? m_hits.size() : m_hit_numbers[*known];
    for (const std::uint32_t source : sources) {
      // A character stays with its first hit, so no two hits share one.
      if (m_hit_numbers[source] > 0) continue;
      m_hit_numbers[source] = static_cast<std::uint32_t>(number);
      m_hits[number - 1].push_back(source);
    }
  }

  std::vector<Hit> Take() {
    // Later passes append characters that may stand before the earlier ones. The list is given
    // away here, so this has to be the last call.
    for (Hit& hit : m_hits) std::sort(hit.begin(), hit.end());
    return std::move(m_hits);
  }

private:
  std::u16string_view m_text;
  // For each character, its hit; 0 for none.
  std::vector<std::uint32_t> m_hit_numbers;
  std::vector<Hit> m_hits;
};

namespace {

// The units of a hit, with what stands between its letters, and the accent of the last one.
std::span<const LetterUnit> GetUnits(std::span<const LetterUnit> units, const LetterText& text,
                                     const TextRange& range, const LetterText& pattern) {
  std::size_t begin = text.to_units[range.begin];
  // A pattern that begins with a hyphen takes in the one before the first letter. Letters have no
  // unit for it, so the units are walked back to it.
  if (pattern.gaps.front().has_hyphen && text.gaps[range.begin].has_hyphen) {
    do --begin;
    while (begin > 0 && units[begin].kind != LetterUnit::e_hyphen);
  }
  const std::size_t least_end = text.to_units[range.end - 1] + 1;
  // Reaches up to the next letter, to include marks behind the last one, and is then cut back over
  // blanks and line ends.
  std::size_t end = range.end < text.letters.size() ? text.to_units[range.end] : units.size();
  const bool keeps_hyphen = pattern.gaps.back().has_hyphen;
  const auto is_outside = [&](const LetterUnit& unit) {
    return unit.value == u'\n' ||
           (unit.kind >= LetterUnit::e_blank && !(keeps_hyphen && unit.kind == LetterUnit::e_hyphen));
  };
  while (end > least_end && is_outside(units[end - 1])) --end;
  // Of "(404) 815-6095", whatever was typed, no bracket stays.
  const auto is_in = [](std::u16string_view brackets) {
    return [=](const LetterUnit& unit) { return brackets.find(unit.value) != brackets.npos; };
  };
  // The opening bracket is added only if its closing one is in the hit: the "(" before "404)
  // 815-6095" is, while the one of "(8156095" isn't.
  if (pattern.is_number && begin > 0 && is_in(u"([\uFF08\u3014")(units[begin - 1]) &&
      std::any_of(units.begin() + begin, units.begin() + end, is_in(u")]\uFF09\u3015")))
    --begin;
  // If two letters come from one unit, a hit may end between them. The next letter then has the
  // same unit, and `end` would leave it out.
  return units.subspan(begin, std::max(end, least_end) - begin);
}

LetterText ToPattern(std::u16string_view text, bool is_expression) {
  const std::vector<LetterUnit> units = ToLetterUnits(text);
  if (is_expression) return CollectCharacters(units, LineEnds::as_they_are);
  LetterText pattern = CollectLetters(units, /*keeps_hyphens=*/false);
  // A pattern such as "--" has no letters without its hyphens, so they are kept then.
  if (pattern.letters.empty()) pattern = CollectLetters(units, /*keeps_hyphens=*/true);
  // "555-0123" has 7 digits and is collected anew as a number, while a shorter one, or one with a
  // comma, stays plain text.
  constexpr std::ptrdiff_t least_digits = 7;
  // Amounts do meet by chance: of "2  1,500.00", nobody wants "21,500.00" to go.
  if (text.find(u',') != text.npos ||
      std::count_if(pattern.letters.begin(), pattern.letters.end(), IsDigit) < least_digits)
    return pattern;
  pattern = CollectLetters(ToLetterUnits(text, {}, /*is_number=*/true), /*keeps_hyphens=*/false);
  pattern.is_number = true;
  return pattern;
}

}  // namespace

// The length is that of the pattern as given, before soft hyphens are removed. A pattern that
// leaves no letters, or an expression that can't be compiled, is refused.
LetterMatcher::LetterMatcher(const UString& pattern, bool is_expression) : m_length(pattern.Units().size()) {
  // One that was copied may have soft hyphens.
  std::u16string text = pattern.Units();
  std::erase(text, u'\u00AD');
  m_letters = ToPattern(text, is_expression);
  bool is_valid = !m_letters.letters.empty();
  if (is_expression && is_valid) {
    mp_expression = Regex::Compile(m_letters.letters, /*case_sensitive=*/false, /*by_line=*/true);
    // What a search would find, whether it regards case or not.
    const SearchText shown(text, {}, {.keeps_hyphens = true});
    for (const bool is_case_sensitive : {true, false})
      m_shown_matchers.emplace_back(shown, TextMatcher::Rules{true, is_case_sensitive});
    is_valid = mp_expression && m_shown_matchers.front().IsValid();
  }
  if (!is_expression && is_valid) {
    // The letter in front gives the text a context from right to left. In visual order it comes
    // last, where it is removed again.
    const auto mirror_behind = [&](char16_t letter) {
      std::u16string mirrored = FontSupport::ToVisualOrder(letter + text, /*is_right_to_left=*/true);
      mirrored.pop_back();
      return ToPattern(mirrored, /*is_expression=*/false);
    };
    m_mirrored = mirror_behind(u'\u05D0');
    // Needed beside the Hebrew one, because the Unicode bidirectional algorithm treats digits
    // behind an Arabic letter differently: the groups of "12-34" change places there, but not
    // behind a Hebrew letter.
    m_behind_arabic = mirror_behind(u'\u0627');
    m_is_from_right = std::any_of(text.begin(), text.end(), IsLetterFromRight);
  }
  FLX_CHECK(is_valid, "Can't search for \"" + pattern.ConvertToUtf8() + '"');
}

std::vector<LetterMatcher::Hit> LetterMatcher::Find(std::u16string_view text,
                                                    std::span<const LetterDistance> distances) const {
  // The hits come in the order of the passes, not in that of the text.
  HitList hits(text);
  FindAsShown(text, hits);
  FindWithAccents(ToLetterUnits(text, distances, m_letters.is_number), hits);
  // The copies are as long as the text, so the distances and the sources fit them too.
  for (const std::u16string& plain : {RemoveQuoteSigns(text), RemoveStrokes(text)})
    if (!plain.empty()) FindWithAccents(ToLetterUnits(plain, distances, m_letters.is_number), hits);
  FindInAddresses(text, hits);
  return hits.Take();
}

// In pieces, since a search needs far more memory than the text.
bool LetterMatcher::IsIn(std::u16string_view text) const {
  // Neighbouring pieces share the overlap, so a hit across a border lies whole in one of them if
  // it isn't longer. For a pattern of 10 units that is 1040.
  const std::size_t piece = 1 << 18, overlap = 4 * m_length + 1000;
  for (; text.size() > piece + overlap; text.remove_prefix(piece))
    if (!Find(text.substr(0, piece + overlap)).empty()) return true;
  return !Find(text).empty();
}

bool IsAnyIn(std::u16string_view text, LetterMatchers matchers, std::size_t least_length) {
  return std::any_of(matchers.begin(), matchers.end(), [&](const LetterMatcher& matcher) {
    return matcher.GetLength() >= least_length && matcher.IsIn(text);
  });
}

// Tells for each cut of the pattern whether the text may hold the part on its side of a break.
// With the letters "abcd", a text that ends in "ab" sets cuts[2] if `at_end`, and one that begins
// with "cd" sets it otherwise. The first value, for no cut at all, stays false.
std::vector<bool> LetterMatcher::FindCuts(std::u16string_view text, bool at_end) const {
  const std::u16string_view letters = m_letters.letters;
  // Expressions have no fixed parts, and accents or strokes let Find read the text in several
  // ways, so all cuts are held possible.
  if (IsExpression() ||
      (!IsNumber() && (std::any_of(text.begin(), text.end(), GetMark) || !RemoveStrokes(text).empty())))
    return std::vector<bool>(letters.size(), true);
  const auto collect = [&](std::u16string_view part) {
    return CollectLetters(ToLetterUnits(part, {}, m_letters.is_number), m_letters.keeps_hyphens).letters;
  };
  const auto may_stand = [&](std::u16string_view found, std::u16string_view sought) {
    return at_end ? found.ends_with(sought) : found.starts_with(sought);
  };
  // Of nearly all texts, the word at the break tells enough.
  const std::u16string word = collect(at_end ? text.substr(text.find_last_of(u" \n") + 1)
                                             : text.substr(0, text.find_first_of(u" \n")));
  std::u16string found;
  std::vector<bool> cuts(letters.size());
  for (std::size_t cut = 1; cut < letters.size(); ++cut) {
    const std::u16string_view sought = at_end ? letters.substr(0, cut) : letters.substr(cut);
    // The sought part may be shorter than the word or reach beyond it. If neither fits the other,
    // the whole text can't fit either, and collecting its letters is spared.
    if (!may_stand(word, sought) && !may_stand(sought, word)) continue;
    if (found.empty()) found = collect(text);
    cuts[cut] = may_stand(found, sought);
  }
  return cuts;
}

// As it would be found in what is left.
void LetterMatcher::FindAsShown(std::u16string_view text, HitList& hits) const {
  if (m_shown_matchers.empty()) return;
  const ShownText shown(text);
  const SearchText searched(shown.units, shown.line_end_hyphens, {.keeps_hyphens = true});
  for (const TextMatcher& matcher : m_shown_matchers) {
    for (const auto& [begin, end] : matcher.FindAll(searched)) {
      Hit hit;
      // Two steps lead back: from the searched text to the shown one, and from there to the
      // source.
      for (std::size_t i = begin; i < end; ++i) hit.push_back(shown.sources[searched.to_shown[i]]);
      hits.Add(hit);
    }
  }
}

// Addresses have no blanks, but other signs in their place.
void LetterMatcher::FindInAddresses(std::u16string_view text, HitList& hits) const {
  const auto is_sign = [](char16_t unit) { return IsAddressSign(unit) || IsHyphen(unit); };
  std::size_t begin = 0;
  // Runs one past the end, so that the last stretch is closed as well.
  for (std::size_t end = 0; end <= text.size(); ++end) {
    // Lines break them behind such a sign.
    if (end < text.size() && !IsBlank(text[end]) &&
        (!IsLineEnd(text[end]) || (end > begin && is_sign(text[end - 1]))))
      continue;
    // Takes the start of this stretch and moves `begin` behind the blank or line end that closes
    // it.
    const std::size_t start = std::exchange(begin, end + 1);
    std::u16string address(text.substr(start, end - start));
    if (!IsAddress(address)) continue;
    // With blanks for its signs, "first.last" can be found as two words. Each sign is replaced by
    // one blank, which keeps the positions.
    std::replace_if(address.begin(), address.end(), is_sign, u' ');
    // They lack accents as words in capitals do.
    for (char16_t& unit : address)
      if (unit >= u'a' && unit <= u'z') unit -= u'a' - u'A';
    std::vector<LetterUnit> units = ToLetterUnits(address);
    // The sources count from the start of the address and are moved to their places in the whole
    // text.
    for (LetterUnit& unit : units) unit.source += static_cast<std::uint32_t>(start);
    FindWithAccents(units, hits);
  }
}

void LetterMatcher::FindWithAccents(const std::vector<LetterUnit>& units, HitList& hits) const {
  FindLetters(units, hits);
  if (std::none_of(units.begin(), units.end(), [](const LetterUnit& unit) { return GetMark(unit.value); }))
    return;
  // The text doesn't tell whether its accents stand before or behind their letters, so both ways
  // are tried. Hits found twice are merged by the list.
  for (const bool stand_before_letters : {true, false})
    FindLetters(JoinAccents(units, stand_before_letters), hits);
}

void LetterMatcher::FindLetters(std::span<const LetterUnit> units, HitList& hits) const {
  const auto find_in = [&](const LetterText& text) {
    std::optional<TextRange> range;
    // A number that repeats itself, as "(999) 999-999" does, may begin again within a hit.
    for (std::size_t start = 0;; start = m_letters.is_number ? range->begin + 1 : range->end) {
      // For a number, the search goes on one letter after the start of the last hit, and what
      // overlaps is added to that hit.
      range = mp_expression ? mp_expression->Find(text.letters, start) : text.Find(m_letters, start);
      if (!range) return;
      hits.Add(GetUnits(units, text, *range, m_letters));
    }
  };
  if (!mp_expression) {
    const LetterText text = CollectLetters(units, m_letters.keeps_hyphens);
    find_in(text);
    return FindMirrored(units, hits);
  }
  find_in(CollectCharacters(units, LineEnds::as_blanks));
  const auto is_line_end = [](const LetterUnit& unit) { return unit.kind == LetterUnit::e_line_end; };
  // Without line ends, the other two ways to read them would bring nothing new.
  if (std::none_of(units.begin(), units.end(), is_line_end)) return;
  find_in(CollectCharacters(units, LineEnds::as_they_are));
  find_in(CollectCharacters(units, LineEnds::joined_words));
}

// Letters may be stored as they stand from left to right. And where no letter stands before a number, or a
// foreign word behind it, nothing tells from where its groups run.
void LetterMatcher::FindMirrored(std::span<const LetterUnit> units, HitList& hits) const {
  const auto is_from_right = [](const LetterUnit& unit) { return IsLetterFromRight(unit.value); };
  if (std::none_of(units.begin(), units.end(), is_from_right)) return;
  // A pattern without letters from the right is sought only between such letters, as they part the
  // stretches. One that has them is sought in whole lines.
  const auto is_end = [&](const LetterUnit& unit) {
    return unit.kind == LetterUnit::e_line_end || (!m_is_from_right && is_from_right(unit));
  };
  for (std::size_t start = 0, end = 0; start < units.size(); start = end + 1) {
    end = std::find_if(units.begin() + start, units.end(), is_end) - units.begin();
    // The unit before the stretch is the one that ended the last. Behind a line end or a Hebrew
    // letter, the form for Hebrew is used.
    const LetterText& pattern =
        start > 0 && IsArabicLetter(units[start - 1].value) ? m_behind_arabic : m_mirrored;
    if (end - start < pattern.letters.size()) continue;
    const std::span<const LetterUnit> searched = units.subspan(start, end - start);
    const LetterText text = CollectLetters(searched, pattern.keeps_hyphens);
    for (auto range = text.Find(pattern, 0); range; range = text.Find(pattern, range->end)) {
      const std::span<const LetterUnit> found = GetUnits(searched, text, *range, pattern);
      // Else the mirrored number is another one.
      const bool has_whole_groups = !text.IsInWord(range->begin) && !text.IsInWord(range->end);
      // Mirrored hits come after the direct ones and must not widen them, so one that touches a
      // known hit is left out.
      if (has_whole_groups && !hits.HasPartOf(found)) hits.Add(found);
    }
  }
}

}  // namespace flx::PDF
