#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {
class ElementNumbers;
class Page;
class WalkBudget;
namespace OCG {
class Context;
}

// Which kinds of text always become part of the picture.
struct DrawnTextKinds {
  bool pattern = false, type3 = false, stroked = false;
};

// What can be told of a page from the boxes of its elements alone.
struct PreScanResult {
  // By element number. They hold as they are unless `needs_analysis`.
  std::vector<std::int8_t> flags;
  // Some text may be hidden, in whole or in part, or mixed with what lies under it.
  bool needs_analysis = false;
  // Where that may be. None if only the clip is in doubt.
  std::optional<Rect> analysis_box;
};

// Reads the whole page, and gives its elements their numbers. The page box is normalised; the context may be
// null. Throws for a page that can't be read whole.
PreScanResult PreScan(const Page& page, const Rect& page_box, OCG::Context* context, ElementNumbers& numbers,
                      WalkBudget& budget, const DrawnTextKinds& kinds, bool simulates_overprint);

}  // namespace flx::PDF
