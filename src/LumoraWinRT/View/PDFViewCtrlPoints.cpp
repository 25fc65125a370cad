// What lies where.
#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Annot.h>

#include "Common/Geometry/Matrix2D.h"
#include "LumoraWinRT/View/Companions.h"
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "PDF/Annots/Annot.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

using flx::Common::Point;

namespace {

// The references carry the input in and the result out. Both are read before convert runs and
// written after it has returned, so an exception from convert leaves the caller's values as they
// were. One reference given for both x and y ends up with result.y.
template <class F>
void ConvertPoint(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y, F convert) {
  const Point result = convert(Point{x->GetValue(), y->GetValue()});
  x->SetValue(result.x);
  y->SetValue(result.y);
}

// Used with the scale to get engine pixels and with its inverse to get back: at a scale of 1.5,
// 100 units become 150 pixels, and 150 pixels become 100 units again.
Point Scaled(const Point& point, double factor) { return {point.x * factor, point.y * factor}; }

}  // namespace

// --- Points

std::int32_t PDFViewCtrlImpl::GetPageAtScreenPoint(double x, double y) {
  // The engine counts in pixels, callers in units that are m_context.scale pixels wide: at a scale
  // of 2 the point (50, 80) is looked up at (100, 160).
  return CallEngine([&](ViewEngine& engine) {
    return engine.GetPageNumberFromScreenPt(x * m_context.scale, y * m_context.scale);
  });
}

void PDFViewCtrlImpl::ConvertScreenToCanvas(const Ref<Common::DoubleRef>& x,
                                            const Ref<Common::DoubleRef>& y) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      // Scaling on one side only would mix units. If the viewport adds 100 pixels of scrolling at
      // a scale of 2, a 10 goes in as 20, becomes 120 and comes out as 60.
      return Scaled(engine.GetViewport().ScreenToCanvas(Scaled(point, m_context.scale)), 1 / m_context.scale);
    });
  });
}

void PDFViewCtrlImpl::ConvertCanvasToScreen(const Ref<Common::DoubleRef>& x,
                                            const Ref<Common::DoubleRef>& y) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      return Scaled(engine.GetViewport().CanvasToScreen(Scaled(point, m_context.scale)), 1 / m_context.scale);
    });
  });
}

void PDFViewCtrlImpl::ConvertCanvasToPage(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                                          std::int32_t page) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      // Page coordinates don't depend on the display, so the canvas point is scaled on its way in
      // and the result goes out as the engine gives it.
      return engine.ConvCanvasPtToPagePt(Scaled(point, m_context.scale), page);
    });
  });
}

void PDFViewCtrlImpl::ConvertPageToCanvas(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                                          std::int32_t page) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      // The other way round: the page point goes in as it is, and just the canvas point is brought
      // back from pixels.
      return Scaled(engine.ConvPagePtToCanvasPt(point, page), 1 / m_context.scale);
    });
  });
}

void PDFViewCtrlImpl::ConvertPageToScreen(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                                          std::int32_t page) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      return Scaled(engine.ConvPagePtToScreenPt(point, page), 1 / m_context.scale);
    });
  });
}

void PDFViewCtrlImpl::ConvertScreenToPage(const Ref<Common::DoubleRef>& x, const Ref<Common::DoubleRef>& y,
                                          std::int32_t page) {
  CallEngine([&](ViewEngine& engine) {
    ConvertPoint(x, y, [&](const Point& point) {
      return engine.ConvScreenPtToPagePt(Scaled(point, m_context.scale), page);
    });
  });
}

Ref<Common::Matrix2D> PDFViewCtrlImpl::GetDeviceTransform(std::int32_t page) {
  return CallEngine([&](ViewEngine& engine) {
    // Apps count on single precision.
    const auto round = [](double value) { return static_cast<double>(static_cast<float>(value)); };
    const flx::Common::Matrix2D m = engine.GetPageToScreenMatrix(page);
    // Each entry passes through float and keeps about seven significant digits. The matrix leads
    // to the engine's pixels; unlike the points of ConvertPageToScreen, it isn't divided by
    // m_context.scale.
    return flx::Common::Matrix2D(round(m.m_a), round(m.m_b), round(m.m_c), round(m.m_d), round(m.m_h),
                                 round(m.m_v));
  });
}

// --- Elements, annotations and links

Ref<Xaml::Canvas> PDFViewCtrlImpl::GetOverlayCanvas() {
  return CallEngine([&](ViewEngine& engine) {
    // Continuous mode has one set of layers for its pages. Otherwise the layers are looked up by
    // the item of the engine's current page, and if there are none the result is null.
    const Layers* const layers =
        m_context.IsContinuous() ? &m_tree.GetCurrent()
                                 : m_items.FindLayers(m_items.GetClampedItemIndex(engine.GetCurrentPage()));
    return Ref<Xaml::Canvas>(layers ? layers->overlay : nullptr);
  });
}

Ref<PDF::IAnnot> PDFViewCtrlImpl::GetAnnotationAt(std::int32_t x, std::int32_t y) {
  constexpr double distance_threshold = 15, minimum_line_weight = 7;
  // Both values are in the caller's units and get scaled further on: at a scale of 2 the engine
  // receives 30 and 14 pixels, so the reach looks the same on a denser display.
  return GetAnnotationAtWithTolerance(x, y, distance_threshold, minimum_line_weight);
}

Ref<PDF::IAnnot> PDFViewCtrlImpl::GetAnnotationAtWithTolerance(std::int32_t x, std::int32_t y,
                                                               double distance_threshold,
                                                               double minimum_line_weight) {
  return CallEngine([&](ViewEngine& engine) -> Ref<PDF::IAnnot> {
    // Must come before GetDoc, as there is no binding without a document.
    if (!mp_binding) return nullptr;
    const Ref<PDF::PDFDoc>& doc = mp_binding->GetDoc();
    return Guard(doc, [&] {
      // Until the result watches its object.
      const flx::PDF::DocLock lock(&Use(doc).GetSDFDoc(), false);
      // Finding and wrapping happen in one expression, so the lock above is still held while the
      // result is made and is released after that.
      return Wrap(flx::PDF::Annot(engine.FindAnnotationAt(m_context.ToPixels(x), m_context.ToPixels(y),
                                                          distance_threshold * m_context.scale,
                                                          minimum_line_weight * m_context.scale)));
    });
  });
}

Ref<PDF::PDFViewCtrlLinkInfo> PDFViewCtrlImpl::GetLinkAt(std::int32_t x, std::int32_t y) {
  return CallEngine([&](ViewEngine& engine) -> Ref<PDF::PDFViewCtrlLinkInfo> {
    const flx::PDF::LinkDetector::LinkInfo link =
        engine.GetLinkAt(m_context.ToPixels(x), m_context.ToPixels(y));
    if (!link.found) return nullptr;
    // The link's rectangle is in page coordinates, so the page under the same point is needed to
    // choose the matrix that brings it to the screen.
    const int page = engine.GetPageNumberFromScreenPt(m_context.ToPixels(x), m_context.ToPixels(y));
    flx::PDF::Rect rect = link.rect.Transform(engine.GetPageToScreenMatrix(page));
    // A matrix that flips or turns the page can swap the corners: on a page 800 high, y values of
    // 100 and 120 counted from the bottom become 700 and 680 from the top. Normalize puts the
    // smaller one first again.
    rect.Normalize();
    const double scale = m_context.scale;
    return MakeLinkInfo(Wrap(link.uri), {rect.x1 / scale, rect.y1 / scale, rect.x2 / scale, rect.y2 / scale});
  });
}

void PDFViewCtrlImpl::SetLinkifyEnabled(bool enable) {
  CallEngine([&](ViewEngine& engine) {
    engine.SetUrlExtraction(enable);
    // The engine looks at the pages of the passes to come.
    if (enable) engine.Update();
  });
}

}  // namespace folivex::Internal
