#pragma once
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {

// Paragraphs are made of lines as they follow each other in the content, and lack what was drawn at another
// time. Gives it back to them, and returns whether there was any.
bool MendTornLines(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget);

}  // namespace flx::PDF
