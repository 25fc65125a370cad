#pragma once
#include <string>
#include <vector>

#include "PDF/Text/Select/SelectableText.h"

namespace flx::PDF {

// What is selected on a page.
struct SelectedText {
  // In the page's space; mostly one for each line.
  std::vector<QuadPoint> quads;
  std::u16string text;
  // A fragment with the styles, in ASCII.
  std::string html;
};

// The words whose boxes meet the rectangle, which is in the store's space; or all of the first line that
// does.
SelectedText WriteWordsInRect(const SelectableText& page, const Rect& rect, bool html, bool single_line);
// The characters from the first position up to the second. Lines of one paragraph are joined.
SelectedText WriteRange(const SelectableText& page, TextPosition begin, TextPosition end, bool html);

}  // namespace flx::PDF
