#pragma once

namespace flx::PDF {

// See `TextExtractor::ProcessingFlags`.
struct ExtractionOptions {
  bool expand_ligatures = true;
  // Otherwise they follow the rest of the text, in lines of their own: both whole, for those who must find
  // every letter.
  bool remove_duplicates = true;
  bool split_punctuation = false;
  bool drop_hidden = false;
  bool drop_invisible = false;
  // Lays the page out as its mirror image, so that lines and columns are read from the right.
  bool right_to_left = false;
  // Hebrew and Arabic as they are read and typed, though lines are laid out from the left.
  bool logical_order = false;
};

}  // namespace flx::PDF
