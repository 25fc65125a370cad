#pragma once
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

// The steps that look at all blocks of one rotation class. When the budget is spent they leave the rest as it
// is, from top to bottom.
namespace flx::PDF {

// Joins what lies side by side into lines, and lines into paragraphs.
void MergeBlocks(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget);

// Appends the blocks in reading order: flow after flow from the top left, each down to its end.
void BuildFlows(std::vector<Block>& blocks, PairBudget& budget, std::vector<Block>& ordered);

}  // namespace flx::PDF
