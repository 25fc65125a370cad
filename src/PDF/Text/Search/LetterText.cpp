#include "PDF/Text/Search/LetterText.h"

#include <algorithm>
#include <utility>

#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Search/LetterForms.h"
#include "PDF/Text/Search/SearchText.h"

namespace flx::PDF {

namespace {

char16_t WithPlainMarks(char16_t unit) {
  switch (unit) {
    case u'`':
    case u'\u00B4':
    case u'\u02BC':
    case u'\u2018':
    case u'\u2032':
      return u'\'';
    case u'\u2044':
      return u'/';
    default:
      return WithPlainQuotes(unit);
  }
}

// Where lines run from the right, fonts and programs differ in which bracket is which.
char32_t ToOpeningBracket(char32_t character) {
  switch (character) {
    case U')':
      return U'(';
    case U']':
      return U'[';
    default:
      return character;
  }
}

// The groups of a number are told by them.
std::u16string WithPlainDigits(std::u16string_view text) {
  std::u16string plain(text);
  for (char16_t& unit : plain)
    if (IsArabicDigit(unit)) unit = (unit & 0xF) + u'0';
  return plain;
}

// Joins each accent with its letter.
class LetterCollector {
public:
  LetterCollector(std::size_t text_size, bool keeps_case) : m_keeps_case(keeps_case) {
    m_text.letters.reserve(text_size);
    m_text.accented.reserve(text_size);
    m_text.capitals.reserve(text_size);
    m_text.to_units.reserve(text_size);
    m_text.gaps.reserve(text_size + 1);
    m_text.gaps.emplace_back();
  }

  void AddGap(const LetterUnit& unit) {
    LetterText::Gap& gap = m_text.gaps.back();
    gap.answer = std::max(gap.answer, unit.gap);
    gap.has_hyphen |= unit.kind == LetterUnit::e_hyphen;
    gap.has_blank |= unit.kind == LetterUnit::e_blank;
    gap.has_line_end |= unit.kind == LetterUnit::e_line_end;
  }

  void AddCharacter(char32_t character, std::uint32_t index) {
    if (!m_keeps_case) character = ToOpeningBracket(character);
    if (!IsCombiningMark(character)) m_is_capital = Uni::UpperToLowerOffset(character) != 0;
    std::u16string_view letters = FindPlainLetters(character);
    if (letters.empty())
      return AddLetter(m_keeps_case ? character : character - Uni::UpperToLowerOffset(character), index);
    while (!letters.empty()) {
      const char32_t letter = Uni::GetFirstCharacter(letters);
      letters.remove_prefix(letter > 0xFFFF ? 2 : 1);
      if (letter > 0xFFFF || !IsLetterless(static_cast<char16_t>(letter))) AddLetter(letter, index);
    }
  }

  void AddLetter(char32_t letter, std::uint32_t index) {
    if (!JoinsLetterBefore(letter)) {
      m_letter.assign(1, letter);
      m_start = m_text.letters.size();
      m_index = index;
      return Append(letter);
    }
    if (IsSilent(letter)) return;
    m_letter += letter;
    ComposeLetter(m_letter);
    m_text.letters.resize(m_start);
    m_text.accented.resize(m_start);
    m_text.capitals.resize(m_start);
    m_text.to_units.resize(m_start);
    m_text.gaps.resize(m_start + 1);
    for (const char32_t part : m_letter) Append(part);
  }

  LetterText Finish() && { return std::move(m_text); }

private:
  // The dot of an i, the accents that Greek capitals don't have, and marks that many people leave out.
  bool IsSilent(char32_t mark) const {
    constexpr char32_t dot_above = 0x0307, diaeresis = 0x0308, madda = 0x0653, hamza_below = 0x0655;
    if (m_letter == U"е") return mark == diaeresis;
    if (m_letter == U"ا") return mark >= madda && mark <= hamza_below;
    const bool is_greek = m_letter.front() >= U'α' && m_letter.front() <= U'ώ';
    return is_greek ? mark != diaeresis && IsCombiningMark(mark) : mark == dot_above && m_letter == U"i";
  }
  bool JoinsLetterBefore(char32_t letter) const {
    constexpr char32_t first_mark = 0x0300, first_jamo_vowel = 0x1160, last_jamo = 0x11FF;
    return letter >= first_mark && !m_text.letters.empty() &&
           m_text.gaps.back().answer <= WordGaps::e_perhaps && !m_text.gaps.back().has_hyphen &&
           (IsCombiningMark(letter) || (letter >= first_jamo_vowel && letter <= last_jamo));
  }

  void Append(char32_t character) {
    char16_t units[2];
    const char32_t plain = m_keeps_case ? character : WithoutLatinAccents(character);
    const std::size_t count = Uni::CodePoint_to_UTF16Nat(plain, units, 2);
    for (std::size_t i = 0; i < count; ++i) {
      m_text.letters += units[i];
      m_text.accented += plain == character ? units[i] : static_cast<char16_t>(character);
      m_text.capitals.push_back(m_is_capital);
      m_text.to_units.push_back(m_index);
      m_text.gaps.emplace_back();
    }
  }

  const bool m_keeps_case;
  LetterText m_text;
  // The last character.
  bool m_is_capital = false;
  // The last letter, and where it starts in the form and in the text.
  std::u32string m_letter;
  std::size_t m_start = 0;
  std::uint32_t m_index = 0;
};

// Takes a surrogate pair as one.
char32_t ReadCharacter(std::span<const LetterUnit> text, std::uint32_t& index) {
  const char16_t unit = text[index].value;
  if (!IsHighSurrogate(unit) || index + 1 == text.size() || !IsLowSurrogate(text[index + 1].value))
    return WithPlainMarks(unit);
  const char16_t pair[] = {unit, text[++index].value};
  return Uni::GetFirstCharacter({pair, 2});
}

// The first letter of Hebrew. Scripts behind it have no capitals.
constexpr char16_t s_first_caseless = 0x0590;

// Programs and people differ in them: "(404) 815-6095" is "404.815.6095".
bool IsNumberSign(char16_t unit) {
  return std::u16string_view(u"./()[]\uFF08\uFF09\uFF0E\uFF0F\u3014\u3015").find(unit) !=
         std::u16string_view::npos;
}

// Whether what lies between two letters of a text is what the pattern has there.
bool Fits(const LetterText::Gap& gap, const LetterText::Gap& wanted, bool is_long, bool is_caseless) {
  using enum WordGaps::Answer;
  if (is_long && wanted.answer == e_same_code) return true;
  const bool may_join = gap.answer <= e_perhaps || (is_long && gap.answer == e_same_code);
  if (wanted.answer == e_same_word) return may_join;
  // A hyphen makes one word of two, but not a dash between blanks.
  const bool may_part = !gap.has_hyphen || gap.has_blank;
  if (wanted.answer == e_perhaps) return may_join || may_part;
  if (wanted.has_hyphen) return gap.has_hyphen;
  // Where letters have no case, names are often written in one.
  return may_join ? (is_long && is_caseless) || gap.answer != e_same_word : may_part;
}

}  // namespace

bool LetterText::IsCaseless() const { return letters.front() >= s_first_caseless; }

// Whether its script writes a syllable as one letter.
bool LetterText::IsSyllabic() const { return letters.front() >= 0x1100; }

// Few letters stand side by side by chance. A syllable of Korean and the like is worth more.
bool LetterText::IsLong() const {
  constexpr std::size_t long_pattern = 6, long_syllables = 3;
  return letters.size() >= (IsSyllabic() ? long_syllables : long_pattern);
}

// Who types all in capitals leaves out the accents.
bool LetterText::MayLackAccent(std::size_t index) const {
  const bool is_in_word = index > 0 && gaps[index].answer <= WordGaps::e_perhaps;
  return capitals[index] && accented[index] == letters[index] &&
         ((is_in_word && capitals[index - 1]) || (index + 1 < letters.size() && capitals[index + 1]));
}

bool LetterText::HasLetterOf(const LetterText& pattern, std::size_t letter, std::size_t index) const {
  if (letters[index] != pattern.letters[letter]) return false;
  if (accented[index] == pattern.accented[letter]) return true;
  // "Uber" isn't "über", but may be "Über".
  const bool is_plain_capital = capitals[index] && accented[index] == letters[index];
  return (is_plain_capital && pattern.capitals[letter]) || MayLackAccent(index) ||
         pattern.MayLackAccent(letter);
}

bool LetterText::IsInWord(std::size_t index) const {
  if (index == 0 || index == letters.size()) return false;
  const Gap& gap = gaps[index];
  if (gap.answer != WordGaps::e_same_word || gap.has_hyphen || gap.has_blank || gap.has_line_end)
    return false;
  const char16_t before = letters[index - 1], after = letters[index];
  if (IsDigit(before) || IsDigit(after)) return IsDigit(before) && IsDigit(after);
  const auto is_letter = [](char16_t letter) { return letter < s_first_caseless && !IsPunctuation(letter); };
  return is_letter(before) && is_letter(after);
}

bool LetterText::StartsWord(std::size_t index) const {
  return index == 0 || index == letters.size() || gaps[index].answer > WordGaps::e_perhaps ||
         gaps[index].has_blank || gaps[index].has_line_end || IsPunctuation(letters[index]) ||
         IsPunctuation(letters[index - 1]);
}

// Arabic writes "and", "to" and the like in one with the word behind them.
bool LetterText::StartsName(std::size_t index) const {
  constexpr std::u16string_view prefixes = u"وفبلك";
  return StartsWord(index) || (prefixes.find(letters[index - 1]) != prefixes.npos && StartsWord(index - 1));
}

std::optional<TextRange> LetterText::Find(const LetterText& pattern, std::size_t start) const {
  // A made-up text could have it try without end.
  constexpr int most_tries = 16;
  for (std::size_t begin = start; begin < letters.size(); ++begin) {
    if (!has_unexplained) begin = letters.find(pattern.letters, begin);
    if (begin == letters.npos) break;
    int tries = most_tries;
    const bool is_name = pattern.IsCaseless() && pattern.IsLong() && StartsName(begin);
    const std::size_t end = Match(pattern, {.is_name = is_name, .begin = begin}, begin, tries);
    if (end > 0 && (pattern.is_number || ((!pattern.gaps.front().has_hyphen || gaps[begin].has_hyphen) &&
                                          (!pattern.gaps.back().has_hyphen || gaps[end].has_hyphen))))
      return TextRange{begin, end};
  }
  return std::nullopt;
}

// Where the rest of the pattern ends, if it stands at the index. Else 0.
std::size_t LetterText::Match(const LetterText& pattern, Part part, std::size_t index, int& tries) const {
  const std::size_t size = pattern.letters.size();
  const bool is_long = pattern.IsLong(), is_caseless = pattern.IsCaseless();
  // Shorter ones may be the end of a line and the start of the next.
  constexpr std::size_t least_broken = 8;
  for (; part.size < size; ++index) {
    if (index == letters.size()) return 0;
    const bool goes_on = pattern.is_number || (size >= least_broken && gaps[index].has_line_end);
    const bool fits = part.size == 0 || Fits(gaps[index], pattern.gaps[part.size], is_long, is_caseless);
    part.has_jumped |= !fits && goes_on;
    if (!fits && !goes_on) {
      const bool is_blank = gaps[index].answer == WordGaps::e_other_word && !gaps[index].has_hyphen;
      if (!part.is_name || !is_blank || pattern.gaps[part.size].answer != WordGaps::e_same_word) return 0;
      part.word_end = part.size;
    }
    if (HasLetterOf(pattern, part.size, index)) {
      ++part.size;
      continue;
    }
    if (letters[index] != s_unexplained_letter) return 0;
    constexpr std::size_t most_letters = 3;
    for (std::size_t end = std::min(part.size + most_letters, size); end > part.size; --end) {
      const std::size_t unexplained = part.unexplained + end - part.size;
      if (2 * unexplained > size || !MayStandFor(pattern, {part.size, end}, index)) continue;
      if (--tries < 0) return 0;
      Part next = part;
      next.size = end;
      next.unexplained = unexplained;
      if (const std::size_t match_end = Match(pattern, next, index + 1, tries)) return match_end;
    }
    // It may be a stroke that stretches the word.
    if (part.size == 0) return 0;
  }
  // The last digit or letter alone may well begin another word.
  if (part.has_jumped && (IsInWord(part.begin) || IsInWord(index))) return 0;
  // A name in two words ends with the second one, but for what Korean adds to it.
  constexpr std::size_t least_syllables = 2;
  const bool may_go_on = pattern.IsSyllabic() && size - part.word_end >= least_syllables;
  return part.word_end == 0 || may_go_on || StartsWord(index) ? index : 0;
}

// Whether the letter at the index, which nothing explains, may be these of the pattern.
bool LetterText::MayStandFor(const LetterText& pattern, const TextRange& range, std::size_t index) const {
  const std::u16string_view sought =
      std::u16string_view(pattern.letters).substr(range.begin, range.end - range.begin);
  for (std::size_t i = range.begin + 1; i < range.end; ++i)
    if (pattern.gaps[i].answer != WordGaps::e_same_word || pattern.gaps[i].has_hyphen) return false;
  // Several in a row tell nothing, nor does one at the edge of the pattern where the word goes on.
  const auto is_letter = [&](std::size_t neighbour) {
    return neighbour < letters.size() && letters[neighbour] != s_unexplained_letter;
  };
  const bool starts_word = index == 0 || gaps[index].answer >= WordGaps::e_other_word;
  const bool ends_word = index + 1 == letters.size() || gaps[index + 1].answer >= WordGaps::e_other_word;
  if (range.begin == 0 ? !starts_word : !is_letter(index - 1)) return false;
  if (range.end == pattern.letters.size() ? !ends_word : !is_letter(index + 1)) return false;
  // Those of a ligature, in a short name.
  return pattern.IsLong() || (sought.size() > 1 && sought.find_first_not_of(u"fijlt") == sought.npos);
}

std::vector<LetterUnit> ToLetterUnits(std::u16string_view text, std::span<const LetterDistance> distances,
                                      bool is_number) {
  const WordGaps gaps(WithPlainDigits(text), distances);
  std::vector<LetterUnit> units;
  units.reserve(text.size());
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    LetterUnit unit{text[i], LetterUnit::e_letter, gaps[i], i};
    if (IsLineEnd(unit.value)) {
      const bool is_second_half = unit.value == u'\n' && i > 0 && text[i - 1] == u'\r';
      unit.value = u'\n';
      unit.kind = is_second_half ? LetterUnit::e_letterless : LetterUnit::e_line_end;
    } else if (IsBlank(unit.value)) {
      unit.value = u' ';
      unit.kind = LetterUnit::e_blank;
    } else if (IsHyphenOrDash(unit.value)) {
      unit.value = u'-';
      unit.kind = LetterUnit::e_hyphen;
    } else if (is_number && IsNumberSign(unit.value)) {
      unit.kind = LetterUnit::e_hyphen;
    } else if (IsLetterless(unit.value)) {
      unit.kind = LetterUnit::e_letterless;
    }
    units.push_back(unit);
  }
  return units;
}

LetterText CollectLetters(std::span<const LetterUnit> text, bool keeps_hyphens) {
  LetterCollector letters(text.size(), /*keeps_case=*/false);
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const std::uint32_t start = i;
    if (keeps_hyphens && text[i].kind == LetterUnit::e_hyphen) {
      letters.AddLetter(u'-', i);
      continue;
    }
    letters.AddGap(text[i]);
    if (text[i].kind == LetterUnit::e_letter) letters.AddCharacter(ReadCharacter(text, i), start);
  }
  LetterText result = std::move(letters).Finish();
  result.keeps_hyphens = keeps_hyphens;
  result.has_unexplained = result.letters.find(s_unexplained_letter) != result.letters.npos;
  return result;
}

LetterText CollectCharacters(std::span<const LetterUnit> text, LineEnds line_ends) {
  LetterCollector characters(text.size(), /*keeps_case=*/true);
  // Since the last letter.
  WordGaps::Answer gap = WordGaps::e_same_word;
  bool is_done = false;
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const LetterUnit& unit = text[i];
    gap = std::max(gap, unit.gap);
    const bool is_joined = gap == WordGaps::e_perhaps && line_ends == LineEnds::joined_words;
    if (unit.kind == LetterUnit::e_letter) {
      const std::uint32_t start = i;
      characters.AddCharacter(ReadCharacter(text, i), start);
      gap = WordGaps::e_same_word;
      is_done = false;
    } else if (unit.kind == LetterUnit::e_line_end && line_ends == LineEnds::as_they_are) {
      characters.AddLetter(u'\n', i);
    } else if (unit.kind == LetterUnit::e_hyphen) {
      if (!is_joined) characters.AddLetter(u'-', i);
      // Nothing parts a broken word or code behind its hyphen.
      is_done = gap == WordGaps::e_perhaps || gap == WordGaps::e_same_code;
    } else if (unit.kind != LetterUnit::e_letterless && !is_joined && !std::exchange(is_done, true)) {
      characters.AddLetter(u' ', i);
    }
  }
  return std::move(characters).Finish();
}

}  // namespace flx::PDF
