#pragma once
#include <algorithm>
#include <memory>
#include <vector>

#include "Common/Numbers.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "Platform/Xaml/Element.h"

namespace folivex::Internal {

using ViewEngine = flx::PDF::PDFViewImplTiled;

// What every part of a viewer control works with. The tree counts in DIPs, the engine in device pixels.
struct ViewContext {
  flx::PDF::PagePresentationMode GetMode() const { return engine->GetPagePresentationMode(); }
  // Else the flip view shows a page or a pair at a time.
  bool IsContinuous() const { return flx::PDF::IsContinuous(GetMode()); }
  int ToPixels(double dips) const { return flx::Common::SaturatedInteger<int>(dips * scale); }

  // Null once it has been released. Whoever runs on an event, a timer or posted work asks first.
  std::unique_ptr<ViewEngine> engine;
  double scale = 1;
  // Of the control, in DIPs.
  double width = 0, height = 0;
};

// Where a page lies on the canvas of its document, in DIPs.
struct PageRect {
  int page = 0;
  Xaml::Rect rect;
};

// Of the engine's numbers, five for each page. A hair smaller: where an edge lies in the middle of a pixel,
// rounding must not show more of the paper than the tiles do of the page.
inline std::vector<PageRect> ToPageRects(const std::vector<double>& numbers, double scale) {
  constexpr double hair = 0.001;
  std::vector<PageRect> pages;
  for (std::size_t i = 0; i + 5 <= numbers.size(); i += 5) {
    const double x = (numbers[i + 1] + hair) / scale, y = (numbers[i + 2] + hair) / scale;
    const double width = (numbers[i + 3] - hair) / scale - x, height = (numbers[i + 4] - hair) / scale - y;
    pages.push_back({static_cast<int>(numbers[i]), {x, y, std::max(width, 0.0), std::max(height, 0.0)}});
  }
  return pages;
}

}  // namespace folivex::Internal
