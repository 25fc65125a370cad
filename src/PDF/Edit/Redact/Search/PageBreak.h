#pragma once
#include <cstddef>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Text/Search/LetterMatcher.h"

namespace flx::PDF {
struct SearchedText;

// What begins on one page and ends on the next.
struct DividedHits {
  std::size_t count = 0;
  std::vector<Rect> first_parts, second_parts;
};

// Headers, footers and notes may stand between the two parts, so each line near the foot of the one page is
// tried with each near the head of the other.
DividedHits FindOverPageBreak(const SearchedText& page, const SearchedText& next_page,
                              const LetterMatcher& matcher);

}  // namespace flx::PDF
