#pragma once
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {

// Puts the large letters that paragraphs begin with, over the height of several lines, into the first of
// these lines.
void JoinInitials(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget);

}  // namespace flx::PDF
