#pragma once
#include <span>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {
class TextExtractorData;

struct EmissionContext {
  TextPool& pool;
  // In page space. Each hides the runs within it that were drawn before.
  std::span<const Rect> opaque_images;
  PairBudget& budget;
  bool right_to_left;
  // Whether some lines have letters that are read from the right, and are to be put in order.
  bool has_logical_order;
  // From page space.
  Common::Matrix2D to_store;
};

// Writes the blocks, which are in reading order, into the store, and decides where their words end.
void FillFromBlocks(std::span<const Block> blocks, const EmissionContext& context, TextExtractorData& store);

}  // namespace flx::PDF
