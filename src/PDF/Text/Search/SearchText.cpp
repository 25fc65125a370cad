/*
 * Reduces a text or a pattern to the units worth comparing, and keeps the hyphens and blanks it
 * drops as flags in `gaps`. So equal units can be found first, and hyphens and word ends checked
 * afterwards. `to_shown` leads from each unit back to the shown text. Both sides of a comparison
 * need the same form, or their units don't correspond.
 */
#include "PDF/Text/Search/SearchText.h"

#include <algorithm>

#include "Common/Text/Uni.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Search/LetterForms.h"

namespace flx::PDF {

bool IsDelimiter(char16_t unit) { return IsUnicodeSpace(unit) || IsPunctuation(unit); }

char16_t WithPlainQuotes(char16_t unit) {
  if (unit == u'\u2019') return u'\'';
  return unit == u'\u201C' || unit == u'\u201D' ? u'"' : unit;
}

namespace {

// Scripts without blanks have them only where a line ended or a form stretches its text.
bool IsWithinWord(std::u16string_view text, std::size_t blank) {
  return blank > 0 && blank + 1 < text.size() && IsUnspacedLetter(text[blank - 1]) &&
         IsUnspacedLetter(text[blank + 1]);
}

}  // namespace

SearchText::SearchText(std::u16string_view shown, const std::vector<bool>& line_ends, const Form& text_form)
    : form(text_form), gaps(shown.size() + 1) {
  units.reserve(shown.size());
  to_shown.reserve(shown.size());
  for (std::uint32_t i = 0; i < shown.size(); ++i) {
    const char16_t unit = WithPlainQuotes(shown[i]);
    if (!form.keeps_hyphens && IsHyphen(unit)) {
      // This is the gap before the next unit, or after the last if none follows. With empty
      // `line_ends`, a hyphen counts as inline.
      gaps[units.size()] |= !line_ends.empty() && line_ends[i] ? e_line_end_hyphen : e_inline_hyphen;
    } else if (!form.keeps_hyphens && unit == u' ' && IsWithinWord(shown, i)) {
      gaps[units.size()] |= e_free_blank;
    } else if (unit != u' ' || i == 0 || shown[i - 1] != u' ') {
      units += form.is_lower_case ? static_cast<char16_t>(unit - Uni::UpperToLowerOffset(unit)) : unit;
      to_shown.push_back(i);
    }
  }
  gaps.resize(units.size() + 1);
}

bool SearchText::HasHyphensOf(const SearchText& pattern, std::size_t index) const {
  for (std::size_t i = 0; i < pattern.gaps.size(); ++i) {
    const bool is_inside = i > 0 && i < pattern.units.size();
    // A hyphen in the pattern needs one of either kind here. One that the pattern lacks inside is
    // accepted only at a line end: "wellknown" fits "well-known" broken after the hyphen, but not
    // on one line.
    if (pattern.gaps[i] & e_hyphen ? !(gaps[index + i] & e_hyphen)
                                   : is_inside && gaps[index + i] & e_inline_hyphen)
      return false;
  }
  return true;
}

bool SearchText::IsWholeWord(const TextRange& range) const {
  const auto is_boundary = [this](std::size_t at) {
    return at == 0 || at == units.size() || gaps[at] || IsDelimiter(units[at - 1]) || IsDelimiter(units[at]);
  };
  return is_boundary(range.begin) && is_boundary(range.end);
}

std::size_t SearchText::FromShown(std::size_t shown_index) const {
  // `to_shown` ascends, so a binary search will do. With {0, 1, 3}, index 2 gives unit 2.
  return std::lower_bound(to_shown.begin(), to_shown.end(), shown_index) - to_shown.begin();
}

}  // namespace flx::PDF
