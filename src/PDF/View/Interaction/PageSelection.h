#pragma once
#include <string>
#include <vector>

#include "PDF/Base/QuadPoint.h"

namespace flx::PDF {

// What is selected, or was found, on one page.
struct PageSelection {
  // Below 1 when it is empty.
  int page = -1;
  // In the page's space.
  std::vector<QuadPoint> quads = {};
  std::u16string text = {};
  // Only of a selection that was made with the view's selection flag set.
  std::string html = {};
};

}  // namespace flx::PDF
