#include "PDF/Text/Search/WordGaps.h"

#include <algorithm>
#include <utility>

#include "Common/Text/Uni.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Search/LetterForms.h"

namespace flx::PDF {

namespace {

constexpr float s_usual_blank = 0.25F;
// Kerning reaches no further.
constexpr float s_least_gap = 0.05F;
// Of two gaps, how much narrower the one may be that still means the same.
constexpr float s_likeness = 0.55F;
// Between columns. The boxes of a form that take a letter each are closer.
constexpr float s_column_gap = 2.5F;
// Between the groups of a code, which stand closer than the numbers of a table.
constexpr float s_widest_group_gap = 1.25F;

constexpr char16_t s_soft_hyphen = 0x00AD;

bool IsKorean(char16_t unit) { return unit >= 0xAC00 && unit <= 0xD7A3; }

// Whether lines may end anywhere beside such a letter.
bool IsBreakable(char16_t unit) { return IsUnspacedLetter(unit) || IsKorean(unit); }

// The sign that ties a letter to the next one, in Hindi and its like.
bool IsVirama(char16_t unit) { return unit >= 0x0900 && unit < 0x0D80 && (unit & 0x7F) == 0x4D; }

bool IsCodeLetter(char16_t unit) { return IsDigit(unit) || IsEnglishLetter(unit); }

// Also of a number with letters, such as that of an account.
bool IsInCode(char16_t before, char16_t after) {
  return (IsDigit(before) && IsCodeLetter(after)) || (IsCodeLetter(before) && IsDigit(after));
}

bool IsCapital(char16_t unit) {
  return unit < 0x80 ? unit >= u'A' && unit <= u'Z' : Uni::UpperToLowerOffset(unit) != 0;
}

}  // namespace

bool IsBlank(char16_t unit) {
  return unit == u' ' || unit == u'\t' || unit == 0x00A0 || unit == 0x1680 ||
         (unit >= 0x2000 && unit <= 0x200A) || unit == 0x202F || unit == 0x205F || unit == 0x3000;
}

bool IsLineEnd(char16_t unit) {
  return (unit >= u'\n' && unit <= u'\r') || unit == 0x0085 || unit == 0x2028 || unit == 0x2029;
}

bool IsHyphenOrDash(char16_t unit) {
  return IsHyphen(unit) || (unit >= 0x2012 && unit <= 0x2015) || unit == 0x2212 || unit == 0xFE58 ||
         unit == 0xFE63;
}

bool IsAddress(std::u16string_view word) {
  if (word.find_first_of(u"@_") != word.npos || word.find(u"//") != word.npos) return true;
  // Not so "e.g.", a full stop, a date or an amount.
  for (std::size_t dot = word.find(u'.'); dot != word.npos; dot = word.find(u'.', dot + 1)) {
    const auto is_letter = [&](std::size_t index) {
      return index < word.size() && IsCodeLetter(word[index]);
    };
    if (dot > 1 && is_letter(dot - 2) && is_letter(dot - 1) && is_letter(dot + 1) && is_letter(dot + 2) &&
        !(IsDigit(word[dot - 1]) && IsDigit(word[dot + 1])))
      return true;
  }
  return false;
}

bool IsAddressSign(char16_t unit) {
  return std::u16string_view(u"/.@_?&=#%+~:").find(unit) != std::u16string_view::npos;
}

struct WordGaps::Letter {
  std::uint32_t index;
  // From the letter before.
  LetterDistance distance;
};

// Gives the answers for one line after the other.
class WordGaps::Reader {
public:
  Reader(std::u16string_view text, std::vector<Answer>& answers) : m_text(text), m_answers(answers) {}

  void Add(std::uint32_t index, LetterDistance distance) { m_line.push_back({index, distance}); }

  void EndLine() {
    if (m_line.empty()) return;
    if (m_last_count > 0) m_answers[m_last + 1] = AnswerLineEnd();
    const float usual_gap = FindUsualGap();
    std::size_t word = 0;
    for (std::size_t i = 1; i < m_line.size(); ++i) {
      if (!HasGap(i)) continue;
      m_answers[m_line[i - 1].index + 1] = AnswerInLine(i, usual_gap);
      if (!HasBlank(i)) continue;
      ReadWord(word, i);
      word = i;
    }
    const bool goes_on = word == 0 && m_last_address != s_none && m_answers[m_last + 1] == e_perhaps;
    if (!goes_on) m_last_address = m_line[word].index;
    if (!ReadWord(word, m_line.size()) && !goes_on) m_last_address = s_none;
    m_last_breaks_anywhere = BreaksAnywhere();
    m_last = m_line.back().index;
    m_last_count = m_line.size();
    m_line.clear();
  }

private:
  bool HasGap(std::size_t i) const { return m_line[i].index > m_line[i - 1].index + 1; }
  std::u16string_view GetGap(std::size_t before, std::size_t after) const {
    return m_text.substr(before + 1, after - before - 1);
  }
  bool HasBlank(std::size_t i) const {
    const std::u16string_view gap = GetGap(m_line[i - 1].index, m_line[i].index);
    return std::any_of(gap.begin(), gap.end(), IsBlank);
  }

  // Returns whether it is an address. Those may have several words in one, as "TomMiller" has, and a line
  // whose blanks are too narrow to be seen.
  bool ReadWord(std::size_t begin, std::size_t end) {
    const std::uint32_t first = m_line[begin].index;
    const bool is_address = IsAddress(m_text.substr(first, m_line[end - 1].index + 1 - first));
    for (std::size_t i = begin + 1; i < end; ++i) {
      const std::uint32_t letter = m_line[i].index;
      const bool is_new_word = is_address || m_line[i].distance > s_least_gap ||
                               (!IsCapital(m_text[letter - 1]) && IsCapital(m_text[letter]));
      if (is_new_word && !HasGap(i)) m_answers[letter] = e_perhaps;
    }
    return is_address;
  }

  // Of the gaps between words. Those of a table say little.
  float FindUsualGap() const {
    constexpr std::size_t most = 15;
    constexpr float widest = 0.38F;
    float gaps[most];
    std::size_t count = 0;
    for (std::size_t i = 1; i < m_line.size() && count < most; ++i)
      if (HasGap(i) && m_line[i].distance > s_least_gap) gaps[count++] = m_line[i].distance;
    if (count == 0) return 0;
    std::nth_element(gaps, gaps + count / 2, gaps + count);
    return std::min(gaps[count / 2], widest);
  }

  // What looks like a gap, but may be a flaw of the setting: that is no blank, which may well be narrower.
  static bool IsFlaw(float distance, float usual_gap) {
    constexpr float least_flaw = 0.135F;
    return distance > least_flaw && distance < s_likeness * usual_gap;
  }

  // Whether the letters on both sides of a gap stand alone, with such gaps around them.
  bool IsSpacedOut(std::size_t i) const {
    const auto has_like_gap = [&](std::size_t letter) {
      return letter == 0 || letter >= m_line.size() ||
             m_line[letter].distance > s_likeness * m_line[i].distance;
    };
    if (m_line[i].distance >= s_column_gap || !has_like_gap(i - 1) || !has_like_gap(i + 1)) return false;
    // Two digits are two numbers, but more of them a code.
    return !IsDigit(m_text[m_line[i - 1].index]) || !IsDigit(m_text[m_line[i].index]) ||
           (i > 1 && has_like_gap(i - 2)) || (i + 1 < m_line.size() && has_like_gap(i + 2));
  }

  Answer AnswerInLine(std::size_t i, float usual_gap) const {
    const float distance = m_line[i].distance;
    const char16_t before = m_text[m_line[i - 1].index], after = m_text[m_line[i].index];
    const std::u16string_view gap = GetGap(m_line[i - 1].index, m_line[i].index);
    if (gap == std::u16string_view(&s_soft_hyphen, 1)) return e_perhaps;
    const bool has_hyphen = std::any_of(gap.begin(), gap.end(), IsHyphenOrDash);
    if (!has_hyphen) {
      // Office programs set Korean letters apart from others.
      if (IsSpacedOut(i) || distance < s_least_gap || IsFlaw(distance, usual_gap) ||
          IsUnspacedLetter(before) || IsUnspacedLetter(after) || IsKorean(before) != IsKorean(after) ||
          IsVirama(before))
        return e_perhaps;
    }
    return IsInCode(before, after) && distance < s_widest_group_gap ? e_same_code : e_other_word;
  }

  // Then even numbers are broken.
  bool BreaksAnywhere() const {
    return std::any_of(m_line.begin(), m_line.end(),
                       [this](const Letter& letter) { return IsBreakable(m_text[letter.index]); });
  }

  // Whether it does in the next line. A full stop ends a sentence, but people like to break addresses at
  // their signs. Elsewhere only long ones are broken, or what goes on looks like one too.
  bool GoesOnInAddress(std::uint32_t next) const {
    const char16_t before = m_text[m_last], after = m_text[next];
    const bool is_small = IsEnglishLetter(after) && !IsCapital(after);
    if (before == u'.') return is_small;
    if (IsAddressSign(before) || IsAddressSign(after)) return true;
    if (!IsCodeLetter(before) || !(is_small || IsDigit(after))) return false;
    const std::u16string_view rest = m_text.substr(next);
    const auto end = std::find_if(rest.begin(), rest.end(),
                                  [](char16_t unit) { return IsBlank(unit) || IsLineEnd(unit); });
    const std::u16string_view address = m_text.substr(m_last_address, m_last - m_last_address);
    return address.find(u'/') != address.npos || IsAddress({rest.begin(), end});
  }

  Answer AnswerLineEnd() const {
    const std::uint32_t next = m_line.front().index;
    const char16_t before = m_text[m_last], after = m_text[next];
    const std::u16string_view gap = GetGap(m_last, next);
    const bool ends_with_hyphen =
        IsHyphenOrDash(gap.front()) && std::none_of(gap.begin() + 1, gap.end(), IsHyphenOrDash);
    // Some lines are written from the top, letter by letter.
    const bool is_vertical = m_last_count == 1 && m_line.size() == 1 && !IsDigit(before);
    const bool goes_on = ends_with_hyphen || is_vertical || IsBreakable(before) || IsBreakable(after) ||
                         (m_last_breaks_anywhere && BreaksAnywhere()) ||
                         (m_last_address != s_none && GoesOnInAddress(next));
    return goes_on ? e_perhaps : e_other_word;
  }

  static constexpr std::size_t s_none = std::u16string_view::npos;

  std::u16string_view m_text;
  std::vector<Answer>& m_answers;
  std::vector<Letter> m_line;
  // Of the line before: its last letter, how many it has, and where the address begins that it ends in.
  std::uint32_t m_last = 0;
  std::size_t m_last_count = 0;
  std::size_t m_last_address = s_none;
  // Whether it has letters beside which lines may end anywhere.
  bool m_last_breaks_anywhere = false;
};

WordGaps::WordGaps(std::u16string_view text, std::span<const LetterDistance> distances)
    : m_answers(text.size()) {
  Reader reader(text, m_answers);
  // Since the last letter.
  LetterDistance distance = 0;
  float blanks = 0;
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const char16_t unit = text[i];
    if (IsLineEnd(unit)) {
      reader.EndLine();
    } else if (IsBlank(unit)) {
      blanks += s_usual_blank;
    } else if (!IsHyphenOrDash(unit)) {
      distance += distances.empty() || distances[i] == s_unknown_distance ? blanks : distances[i];
      blanks = 0;
      if (IsLetterless(unit)) continue;
      reader.Add(i, std::exchange(distance, 0));
    }
  }
  reader.EndLine();
}

}  // namespace flx::PDF
