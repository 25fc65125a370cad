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

// Whether lines may end anywhere in a word.
bool BreaksAnywhere(char16_t unit) { return IsUnspacedLetter(unit) || (unit >= 0xAC00 && unit <= 0xD7A3); }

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
    const bool goes_on = word == 0 && m_last_is_address && m_answers[m_last + 1] == e_perhaps;
    m_last_is_address = ReadWord(word, m_line.size()) || goes_on;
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
      const bool is_new_word = is_address || m_line[i].distance.heights > s_least_gap ||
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
      if (HasGap(i) && m_line[i].distance.heights > s_least_gap) gaps[count++] = m_line[i].distance.heights;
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
             m_line[letter].distance.heights > s_likeness * m_line[i].distance.heights;
    };
    if (m_line[i].distance.heights >= s_column_gap || !has_like_gap(i - 1) || !has_like_gap(i + 1))
      return false;
    // Two digits are two numbers, but more of them a code.
    return !IsDigit(m_text[m_line[i - 1].index]) || !IsDigit(m_text[m_line[i].index]) ||
           (i > 1 && has_like_gap(i - 2)) || (i + 1 < m_line.size() && has_like_gap(i + 2));
  }

  // Of a code. Where letters stand alone, as in the boxes of a form, one may be empty.
  float FindWidestGroupGap(std::size_t i) const {
    constexpr float letter_width = 0.6F, most_steps = 1.5F;
    const bool stand_alone = (i == 1 || HasGap(i - 1)) && (i + 1 == m_line.size() || HasGap(i + 1));
    float gap = 0;
    if (stand_alone && i > 1) gap = m_line[i - 1].distance.heights;
    if (stand_alone && i + 1 < m_line.size()) gap = std::max(gap, m_line[i + 1].distance.heights);
    if (gap < s_least_gap || gap >= s_column_gap) return s_widest_group_gap;
    return std::max(gap + most_steps * (gap + letter_width), s_widest_group_gap);
  }

  Answer AnswerInLine(std::size_t i, float usual_gap) const {
    if (m_line[i].distance.kind == LetterDistance::e_far_away) return e_other_text;
    const float distance = m_line[i].distance.heights;
    const char16_t before = m_text[m_line[i - 1].index], after = m_text[m_line[i].index];
    const std::u16string_view gap = GetGap(m_line[i - 1].index, m_line[i].index);
    if (gap == std::u16string_view(&s_soft_hyphen, 1)) return e_perhaps;
    const bool has_hyphen = std::any_of(gap.begin(), gap.end(), IsHyphenOrDash);
    if (!has_hyphen) {
      if (IsSpacedOut(i) || distance < s_least_gap || IsFlaw(distance, usual_gap) ||
          IsUnspacedLetter(before) || IsUnspacedLetter(after))
        return e_perhaps;
    }
    return IsInCode(before, after) && distance < FindWidestGroupGap(i) ? e_same_code : e_other_word;
  }

  static bool GoesOnInAddress(char16_t before, char16_t after, LetterDistance::Kind distance) {
    // A full stop ends a sentence, and a capital begins another word.
    const bool is_small = IsEnglishLetter(after) && !IsCapital(after);
    if (before == u'.') return is_small;
    // People like to break them at their signs.
    if (IsAddressSign(before) || IsAddressSign(after)) return true;
    return distance < LetterDistance::e_next_word && IsCodeLetter(before) && (is_small || IsDigit(after));
  }

  // Whether both words have a digit, as those of a broken "NL91ABNA0417164300" have.
  bool IsBrokenCode(std::size_t last, std::size_t next) const {
    const auto is_in_word = [](char16_t unit) { return IsCodeLetter(unit); };
    const std::u16string_view before = m_text.substr(0, last + 1), after = m_text.substr(next);
    const auto start = std::find_if_not(before.rbegin(), before.rend(), is_in_word);
    const auto end = std::find_if_not(after.begin(), after.end(), is_in_word);
    return std::any_of(before.rbegin(), start, IsDigit) && std::any_of(after.begin(), end, IsDigit);
  }

  Answer AnswerLineEnd() const {
    const std::uint32_t next = m_line.front().index;
    const LetterDistance::Kind distance = m_line.front().distance.kind;
    if (distance == LetterDistance::e_far_away) return e_other_text;
    const char16_t before = m_text[m_last], after = m_text[next];
    const std::u16string_view gap = GetGap(m_last, next);
    const bool ends_with_hyphen =
        IsHyphenOrDash(gap.front()) && std::none_of(gap.begin() + 1, gap.end(), IsHyphenOrDash);
    // Numbers aren't broken within a group.
    if (ends_with_hyphen && IsDigit(before) && IsDigit(after)) return e_same_code;
    // Some lines are written from the top, letter by letter.
    const bool is_vertical = m_last_count == 1 && m_line.size() == 1 && !IsDigit(before);
    if (ends_with_hyphen || is_vertical || (BreaksAnywhere(before) && BreaksAnywhere(after)))
      return e_perhaps;
    if (distance == LetterDistance::e_next_column) return e_other_word;
    if (m_last_is_address && GoesOnInAddress(before, after, distance)) return e_perhaps;
    if (IsInCode(before, after) || IsBrokenCode(m_last, next)) return e_same_code;
    const bool goes_on = distance == LetterDistance::e_full_word && (IsCapital(before) || !IsCapital(after));
    return goes_on ? e_perhaps : e_other_word;
  }

  std::u16string_view m_text;
  std::vector<Answer>& m_answers;
  std::vector<Letter> m_line;
  // Of the line before: its last letter, how many it has, and whether it ends in an address.
  std::uint32_t m_last = 0;
  std::size_t m_last_count = 0;
  bool m_last_is_address = false;
};

WordGaps::WordGaps(std::u16string_view text, std::span<const LetterDistance> distances)
    : m_answers(text.size()) {
  Reader reader(text, m_answers);
  // Since the last letter.
  LetterDistance distance;
  float blanks = 0;
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const char16_t unit = text[i];
    if (IsLineEnd(unit)) {
      reader.EndLine();
    } else if (IsBlank(unit)) {
      blanks += s_usual_blank;
    } else if (!IsHyphenOrDash(unit)) {
      if (distances.empty() || distances[i].kind == LetterDistance::e_unknown) {
        distance.heights += blanks;
      } else {
        distance.heights += distances[i].heights;
        distance.kind = std::max(distance.kind, distances[i].kind);
      }
      blanks = 0;
      if (IsLetterless(unit)) continue;
      reader.Add(i, std::exchange(distance, {}));
    }
  }
  reader.EndLine();
}

}  // namespace flx::PDF
