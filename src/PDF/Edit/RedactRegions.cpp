#include "PDF/Edit/RedactRegions.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PDF/Render/PDFAGG/RedactionGeometry.h"

namespace flx::PDF {

namespace {

constexpr double s_margin = 0.01;
// Of a glyph's width and height, less what rounding may take.
constexpr double s_covered_part = 0.3 - 1e-9;

// Without an area, a box would overlap nothing.
Rect Widen(Rect box) {
  box.Inflate(box.x1 == box.x2 ? s_margin : 0, box.y1 == box.y2 ? s_margin : 0);
  return box;
}

bool Overlap(const Rect& one, const Rect& other) {
  return one.x1 < other.x2 && other.x1 < one.x2 && one.y1 < other.y2 && other.y1 < one.y2;
}

bool Holds(const Rect& region, const Rect& box) {
  Rect common;
  return common.IntersectRect(region, box) && common.IsEqual(box);
}

}  // namespace

bool IsFinite(const Rect& box) {
  return std::isfinite(box.x1) && std::isfinite(box.y1) && std::isfinite(box.x2) && std::isfinite(box.y2);
}

RedactRegions::RedactRegions(std::vector<Rect> positives, std::vector<Rect> negatives)
    : m_positives(std::move(positives)), m_negatives(std::move(negatives)) {
  std::erase_if(m_positives,
                [](const Rect& region) { return region.x1 == region.x2 || region.y1 == region.y2; });
  std::sort(m_positives.begin(), m_positives.end(), [](const Rect& a, const Rect& b) { return a.y1 < b.y1; });
  for (const Rect& region : m_positives)
    m_tallest_positive = std::max(m_tallest_positive, region.y2 - region.y1);
}

std::span<const Rect> RedactRegions::GetPositivesNear(const Rect& box) const {
  const auto first_from = [&](double y) {
    return std::partition_point(m_positives.begin(), m_positives.end(),
                                [&](const Rect& region) { return region.y1 < y; });
  };
  return {first_from(box.y1 - m_tallest_positive), first_from(box.y2)};
}

Coverage RedactRegions::ClassifyRect(const Rect& thin_box) const {
  if (!IsFinite(thin_box)) return Coverage::removed;
  const Rect box = Widen(thin_box);
  bool is_touched = false;
  for (const Rect& region : GetPositivesNear(box)) {
    if (!Overlap(region, box)) continue;
    if (Holds(region, box)) return Coverage::removed;
    is_touched = true;
  }
  if (Spares(box)) return is_touched ? Coverage::partial : Coverage::kept;
  const auto overlaps = [&](const Rect& region) { return Overlap(region, box); };
  return std::any_of(m_negatives.begin(), m_negatives.end(), overlaps) ? Coverage::partial
                                                                       : Coverage::removed;
}

bool RedactRegions::CoversGlyph(const Rect& thin_box) const {
  if (!IsFinite(thin_box)) return true;
  const Rect box = Widen(thin_box);
  const std::span<const Rect> regions = GetPositivesNear(box);
  return std::any_of(regions.begin(), regions.end(), [&](const Rect& region) {
    Rect common;
    return common.IntersectRect(region, box) && common.x2 - common.x1 >= s_covered_part * (box.x2 - box.x1) &&
           common.y2 - common.y1 >= s_covered_part * (box.y2 - box.y1);
  });
}

bool RedactRegions::Spares(const Rect& box) const {
  const auto holds = [&](const Rect& region) { return Holds(region, Widen(box)); };
  return m_negatives.empty() || std::any_of(m_negatives.begin(), m_negatives.end(), holds);
}

std::vector<Rect> RedactRegions::GetRemovedAreas(Rect box) const {
  box.Inflate(s_margin);
  std::vector<Rect> areas;
  if (!m_negatives.empty()) areas = SubtractRects({box}, m_negatives);
  for (const Rect& region : GetPositivesNear(box)) {
    if (Rect common; common.IntersectRect(region, box)) areas.push_back(common);
  }
  return areas;
}

}  // namespace flx::PDF
