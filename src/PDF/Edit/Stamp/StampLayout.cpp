#include "PDF/Edit/Stamp/StampLayout.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Exception.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF::stamper {

using Common::Matrix2D;
using Layout = Stamper::Layout;

namespace {

constexpr double s_unlimited_font_size = 32;
constexpr double s_fit_tolerance = 0.1;
constexpr int s_max_rounds = 100;

Size GetSize(const Rect& box) { return {std::fabs(box.x2 - box.x1), std::fabs(box.y2 - box.y1)}; }
Matrix2D Scaling(double scale) { return {scale, 0, 0, scale, 0, 0}; }

Size GetTarget(const Layout& layout, const Page& page) {
  if (layout.size_type != Stamper::e_relative_scale) return {layout.width, layout.height};
  const Size visible = GetVisibleSize(page);
  return {visible.width * layout.width, visible.height * layout.height};
}

// The largest scale within both sides of the target. fit(length, limit) gives the scale for one.
double Fit(Size size, Size target, double unlimited, double (*fit)(double, double)) {
  if (target.width <= 0) return target.height <= 0 ? unlimited : fit(size.height, target.height);
  if (target.height <= 0) return fit(size.width, target.width);
  return std::min(fit(size.height, target.height), fit(size.width, target.width));
}

double FitExactly(double length, double limit) { return limit / length; }

// Halving gives font sizes with few digits.
double FitByHalving(double unit_length, double limit) {
  double low = 0, high = 1;
  for (int round = 0; round < s_max_rounds && high * unit_length < limit; ++round) high *= 2;
  double middle = high;
  for (int round = 0; round < s_max_rounds; ++round) {
    middle = (low + high) / 2;
    const double length = middle * unit_length;
    if (length <= limit && length >= limit - s_fit_tolerance) break;
    (length > limit ? high : low) = middle;
  }
  return middle;
}

double FitFontSize(const Layout& layout, const Rect& unit_box, Size target) {
  if (layout.size_type == Stamper::e_font_size) return layout.width;
  FLX_CHECK(std::isfinite(target.width + target.height), "The stamp's size or position is not finite");
  return Fit(GetSize(unit_box), target, s_unlimited_font_size, FitByHalving);
}

// Where the stamp starts along one axis. The alignment is -1, 0 or 1.
double Align(int alignment, double page_length, double stamp_length, double offset) {
  if (alignment < 0) return offset;
  return alignment == 0 ? (page_length - stamp_length) / 2 + offset : page_length - stamp_length - offset;
}

// The shift that brings the box to its place.
Matrix2D Anchor(const Layout& layout, const Page& page, const Rect& box) {
  const Size visible = GetVisibleSize(page), stamp = GetSize(box);
  const Size unit = layout.has_relative_offsets ? GetSize(page.GetBox(Page::e_crop)) : Size{1, 1};
  const double x =
      Align(layout.horizontal_alignment, visible.width, stamp.width, layout.offset_x * unit.width);
  const double y =
      Align(layout.vertical_alignment, visible.height, stamp.height, layout.offset_y * unit.height);
  FLX_CHECK(std::isfinite(x + y + stamp.width + stamp.height), "The stamp's size or position is not finite");
  return {1, 0, 0, 1, x - box.x1, y - box.y1};
}

}  // namespace

Size GetVisibleSize(const Page& page) {
  const Size size = GetSize(page.GetBox(Page::e_crop));
  const bool is_on_side = page.GetRotation() == Page::e_90 || page.GetRotation() == Page::e_270;
  return is_on_side ? Size{size.height, size.width} : size;
}

Matrix2D GetRotation(const Layout& layout) {
  FLX_CHECK(std::isfinite(layout.rotation), "The stamp's size or position is not finite");
  const double angle = layout.rotation * std::numbers::pi / 180;
  return {std::cos(angle), -std::sin(angle), std::sin(angle), std::cos(angle), 0, 0};
}

Matrix2D PlaceRectangle(const Layout& layout, const Page& page, double width, double height) {
  const Matrix2D rotation = GetRotation(layout);
  const Rect turned = Rect(0, 0, width, height).Transform(rotation);
  const Matrix2D scaling = Scaling(Fit(GetSize(turned), GetTarget(layout, page), 1, FitExactly));
  return Anchor(layout, page, turned.Transform(scaling)) * scaling * rotation;
}

double GetInitialFontSize(const Layout& layout, const PDFDoc& doc, const Rect& unit_box) {
  if (layout.size_type != Stamper::e_relative_scale)
    return FitFontSize(layout, unit_box, {layout.width, layout.height});
  double size = 0;
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page) {
    const Size crop = GetSize(page->GetBox(Page::e_crop));
    size = std::max({size, crop.width * layout.width, crop.height * layout.height});
  }
  return size > 0 ? size : s_unlimited_font_size;
}

Matrix2D PlaceText(const Layout& layout, const Page& page, const Rect& unit_box, double form_font_size) {
  const double size = FitFontSize(layout, unit_box, GetTarget(layout, page));
  return Anchor(layout, page, unit_box.Transform(Scaling(size))) * Scaling(size / form_font_size);
}

}  // namespace flx::PDF::stamper
