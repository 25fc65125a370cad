#pragma once
#include <unordered_set>
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {

using LineSet = std::unordered_set<const TLine*>;
void RemoveLines(std::vector<Block>& blocks, const LineSet& gone_lines);

// Joins letters that are spaced out and were drawn one by one, in whatever order.
void JoinSpacedLetters(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget);

// Paragraphs are made of lines as they follow each other in the content, and lack what was drawn at another
// time. Gives it back to them, and returns whether there was any.
bool MendTornLines(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget);

}  // namespace flx::PDF
