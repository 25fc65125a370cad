/*
 * Folds each run of spaces and line ends into one blank, drops it at both ends of the text and
 * right after a line-end hyphen, and keeps the source index of each remaining unit.
 */
#include "PDF/Text/Search/ShownText.h"

#include "PDF/Text/CharClasses.h"

namespace flx::PDF {

namespace {

bool IsSpace(char16_t unit) { return unit == u' ' || unit == u'\n'; }

}  // namespace

ShownText::ShownText(std::u16string_view text) {
  units.reserve(text.size());
  sources.reserve(text.size());
  for (std::uint32_t i = 0; i < text.size(); ++i) {
    const bool is_space = IsSpace(text[i]);
    if (is_space) {
      const bool is_last_of_run = i + 1 < text.size() && !IsSpace(text[i + 1]);
      // At index 0 `units` is still empty, so `i - 1` is never taken there.
      if (!is_last_of_run || units.empty() || IsLineEndHyphen(text, i - 1)) continue;
    }
    units += is_space ? u' ' : text[i];
    sources.push_back(i);
    line_end_hyphens.push_back(IsLineEndHyphen(text, i));
  }
}

}  // namespace flx::PDF
