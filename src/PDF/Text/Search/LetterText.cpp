#include "PDF/Text/Search/LetterText.h"

#include <utility>

#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Search/LetterForms.h"

namespace flx::PDF {

namespace {

bool IsLineEnd(char16_t unit) {
  return (unit >= u'\n' && unit <= u'\r') || unit == 0x0085 || unit == 0x2028 || unit == 0x2029;
}

bool IsBlank(char16_t unit) {
  return unit == u' ' || unit == u'\t' || unit == 0x00A0 || unit == 0x1680 ||
         (unit >= 0x2000 && unit <= 0x200A) || unit == 0x202F || unit == 0x205F || unit == 0x3000;
}

// Numbers often have a dash or a minus in place of a hyphen.
bool IsHyphenOrDash(char16_t unit) {
  return IsHyphen(unit) || (unit >= 0x2012 && unit <= 0x2015) || unit == 0x2212 || unit == 0xFE58 ||
         unit == 0xFE63;
}

// Whether the hyphen may go when the line is joined with the next one.
bool IsFreeHyphen(std::u16string_view text, std::size_t index) {
  constexpr char16_t soft_hyphen = 0x00AD;
  if (text[index] == soft_hyphen) return true;
  if (index == 0 || IsBlank(text[index - 1])) return false;
  std::size_t next = index + 1;
  while (next < text.size() && IsBlank(text[next])) ++next;
  return next < text.size() && IsLineEnd(text[next]);
}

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

// Joins each accent with its letter.
class LetterCollector {
public:
  LetterCollector(std::size_t text_size, bool keeps_case) : m_keeps_case(keeps_case) {
    m_text.units.reserve(text_size);
    m_text.to_shown.reserve(text_size);
    m_text.gaps.reserve(text_size + 1);
    m_text.gaps.push_back(0);
  }

  void AddGap(std::uint8_t gap) { m_text.gaps.back() |= gap; }

  void AddCharacter(char32_t character, std::uint32_t index) {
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
      m_start = m_text.units.size();
      m_index = index;
      return Append(letter);
    }
    constexpr char32_t dot_above = 0x0307;
    if (letter == dot_above && m_letter == U"i") return;
    m_letter += letter;
    ComposeLetter(m_letter);
    m_text.units.resize(m_start);
    m_text.to_shown.resize(m_start);
    m_text.gaps.resize(m_start + 1);
    for (const char32_t part : m_letter) Append(part);
  }

  SearchText Finish() && { return std::move(m_text); }

private:
  bool JoinsLetterBefore(char32_t letter) const {
    constexpr char32_t first_mark = 0x0300, first_jamo_vowel = 0x1160, last_jamo = 0x11FF;
    constexpr std::uint8_t parting = SearchText::e_blank | SearchText::e_hyphen;
    return letter >= first_mark && !m_text.units.empty() && !(m_text.gaps.back() & parting) &&
           (IsCombiningMark(letter) || (letter >= first_jamo_vowel && letter <= last_jamo));
  }

  void Append(char32_t character) {
    char16_t units[2];
    const std::size_t count = Uni::CodePoint_to_UTF16Nat(character, units, 2);
    for (std::size_t i = 0; i < count; ++i) {
      m_text.units += units[i];
      m_text.to_shown.push_back(m_index);
      m_text.gaps.push_back(0);
    }
  }

  const bool m_keeps_case;
  SearchText m_text;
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

bool IsInUnspacedText(std::span<const LetterUnit> text, std::size_t index) {
  return index > 0 && index + 1 < text.size() && IsUnspacedLetter(text[index - 1].value) &&
         IsUnspacedLetter(text[index + 1].value);
}

// Also of one with letters, such as that of an account.
bool IsInNumber(char16_t before, char16_t after) {
  const auto is_part = [](char16_t unit) { return IsDigit(unit) || (unit >= u'a' && unit <= u'z'); };
  return (IsDigit(before) && is_part(after)) || (is_part(before) && IsDigit(after));
}

// Marks what doesn't part words: blanks in scripts that have none, or beside them, and between letters that
// are spaced out; blanks and hyphens in long numbers, which come in groups of any kind.
void FreeGaps(SearchText& text) {
  constexpr std::uint8_t blanks = SearchText::e_blank | SearchText::e_wide_gap;
  const std::size_t last = text.units.size();
  for (std::size_t i = 1; i < last; ++i) {
    std::uint8_t& gap = text.gaps[i];
    const char16_t before = text.units[i - 1], after = text.units[i];
    // A line whose letters stand apart still has blanks between its words.
    const int spacing = gap & SearchText::e_blank ? ~SearchText::e_narrow_gap : ~0;
    const bool is_spaced_out =
        (i == 1 || text.gaps[i - 1] & spacing) && (i + 1 == last || text.gaps[i + 1] & spacing);
    if (gap & blanks && (is_spaced_out || IsUnspacedLetter(before) || IsUnspacedLetter(after))) {
      gap = static_cast<std::uint8_t>((gap & ~blanks) | SearchText::e_free_blank);
    } else if (gap & (blanks | SearchText::e_inline_hyphen) && IsInNumber(before, after)) {
      // A minus before the number must be found by itself, too.
      gap = gap & SearchText::e_hyphen ? SearchText::e_wide_gap | SearchText::e_free_hyphen
                                       : SearchText::e_wide_gap;
    }
  }
}

}  // namespace

std::vector<LetterUnit> ToLetterUnits(std::u16string_view text, std::span<const std::uint8_t> gaps) {
  std::vector<LetterUnit> units;
  units.reserve(text.size());
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    LetterUnit unit{text[i], gaps.empty() ? std::uint8_t{0} : gaps[i], false, i};
    if (IsLineEnd(unit.value)) {
      const bool is_second_half = unit.value == u'\n' && i > 0 && text[i - 1] == u'\r';
      unit.value = is_second_half ? u'\0' : u'\n';
      if (gaps.empty()) unit.gap = SearchText::e_free_blank;
    } else if (IsBlank(unit.value)) {
      unit.value = u' ';
      if (gaps.empty()) unit.gap = SearchText::e_blank;
    } else if (IsHyphenOrDash(unit.value)) {
      unit.value = u'-';
      unit.gap = IsFreeHyphen(text, i) ? SearchText::e_line_end_hyphen : SearchText::e_inline_hyphen;
    } else {
      unit.is_letter = !IsLetterless(unit.value);
    }
    units.push_back(unit);
  }
  return units;
}

SearchText CollectLetters(std::span<const LetterUnit> text, bool keeps_hyphens) {
  LetterCollector letters(text.size(), /*keeps_case=*/false);
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const std::uint32_t start = i;
    if (keeps_hyphens && text[i].gap & SearchText::e_hyphen) {
      letters.AddLetter(u'-', i);
      continue;
    }
    letters.AddGap(text[i].gap);
    if (text[i].is_letter) letters.AddCharacter(ReadCharacter(text, i), start);
  }
  SearchText result = std::move(letters).Finish();
  result.form.keeps_hyphens = keeps_hyphens;
  FreeGaps(result);
  return result;
}

SearchText CollectCharacters(std::span<const LetterUnit> text, LineEnds line_ends) {
  LetterCollector characters(text.size(), /*keeps_case=*/true);
  const bool joins_words = line_ends == LineEnds::joined_words || line_ends == LineEnds::joined;
  bool is_after_line_end_hyphen = false, is_after_blank = false;
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const LetterUnit& unit = text[i];
    const bool is_line_end = unit.value == u'\n' && !unit.is_letter;
    if (unit.is_letter) {
      const std::uint32_t start = i;
      characters.AddCharacter(ReadCharacter(text, i), start);
    } else if (is_line_end && line_ends == LineEnds::as_they_are) {
      characters.AddLetter(u'\n', i);
    } else if (unit.value == u'-') {
      is_after_line_end_hyphen = unit.gap & SearchText::e_line_end_hyphen;
      if (!is_after_line_end_hyphen || !joins_words) characters.AddLetter(u'-', i);
      is_after_blank = false;
      continue;
    } else if (unit.value == u' ' || is_line_end) {
      const bool joins = is_after_line_end_hyphen || (is_line_end && line_ends == LineEnds::joined) ||
                         (joins_words && (IsInUnspacedText(text, i) ||
                                          (unit.gap == SearchText::e_free_blank && !is_line_end)));
      if (!joins && !is_after_blank) characters.AddLetter(u' ', i);
      is_after_blank = is_after_blank || !joins;
      continue;
    }
    is_after_line_end_hyphen = is_after_blank = false;
  }
  return std::move(characters).Finish();
}

}  // namespace flx::PDF
