/*
 * Decides what happens to boxes, glyphs and areas of a page by comparing them with regions to
 * remove (positives), regions to spare (negatives) and single letters. The constructor sorts the
 * positives into rows of equal height, and FindNear uses these to visit only the few that can
 * reach a box. If there are negatives, whatever lies outside them goes too, and a positive wins
 * where both hold a box. Nothing changes after construction, so the questions can come in any
 * order.
 */
#include "PDF/Edit/RedactRegions.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Common/Geometry/PointMath.h"
#include "PDF/Edit/Redact/RedactionGeometry.h"

namespace flx::PDF {

namespace {

constexpr double s_margin = 0.01;
// Of a glyph's width and height, less what rounding may take.
constexpr double s_covered_part = 0.3 - 1e-9;

// Without an area, a box would overlap nothing.
Rect Widen(Rect box) {
  // Only the flat direction grows: a horizontal line gains height and keeps its width.
  box.Inflate(box.x1 == box.x2 ? s_margin : 0, box.y1 == box.y2 ? s_margin : 0);
  return box;
}

// Boxes that merely share an edge don't overlap, such as 0 to 10 and 10 to 20.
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

RedactRegions::RedactRegions(std::vector<Rect> positives, std::vector<Rect> negatives,
                             std::vector<QuadPoint> letters)
    : m_negatives(std::move(negatives)),
      m_letters(std::move(letters)),
      m_letter_places(m_letters.size(), [&](std::size_t i) { return GetQuadCenter(m_letters[i]); }) {
  for (const Rect& region : positives) {
    // A region without an area can remove nothing.
    if (region.x1 == region.x2 || region.y1 == region.y2) continue;
    Row& row = m_positives[{region.y1, region.y2}];
    row.regions.push_back(region);
    // The widest and tallest sizes tell FindNear how far before a box a region may start and still
    // reach it.
    row.widest = std::max(row.widest, region.x2 - region.x1);
    m_tallest_positive = std::max(m_tallest_positive, region.y2 - region.y1);
  }
  for (auto& [heights, row] : m_positives)
    std::sort(row.regions.begin(), row.regions.end(),
              [](const Rect& a, const Rect& b) { return a.x1 < b.x1; });
}

template <class Visit>
bool RedactRegions::FindNear(const Rect& box, Visit visit) const {
  constexpr double lowest = -std::numeric_limits<double>::infinity();
  // With a tallest region of 12 and a box from height 100, rows that start below 88 can't reach
  // it. The infinite second key keeps a row that starts at exactly 88.
  for (auto row = m_positives.lower_bound({box.y1 - m_tallest_positive, lowest});
       row != m_positives.end() && row->first.first < box.y2; ++row) {
    if (row->first.second < box.y1) continue;
    const std::vector<Rect>& regions = row->second.regions;
    // Some regions visited from here may end before the box begins, so visit has to test for
    // itself.
    const double start = box.x1 - row->second.widest;
    auto region =
        std::partition_point(regions.begin(), regions.end(), [&](const Rect& one) { return one.x1 < start; });
    for (; region != regions.end() && region->x1 < box.x2; ++region)
      if (visit(*region)) return true;
  }
  return false;
}

Coverage RedactRegions::ClassifyRect(const Rect& thin_box) const {
  if (!IsFinite(thin_box)) return Coverage::removed;
  const Rect box = Widen(thin_box);
  bool is_touched = false;
  const bool is_held = FindNear(box, [&](const Rect& region) {
    if (!Overlap(region, box)) return false;
    is_touched = true;
    return Holds(region, box);
  });
  if (is_held) return Coverage::removed;
  // Either there are no negatives or one holds the whole box, so just a positive can take a part
  // of it.
  if (Spares(box)) return is_touched ? Coverage::partial : Coverage::kept;
  const auto overlaps = [&](const Rect& region) { return Overlap(region, box); };
  // A box partly in a negative loses the rest; one outside all of them goes whole.
  return std::any_of(m_negatives.begin(), m_negatives.end(), overlaps) ? Coverage::partial
                                                                       : Coverage::removed;
}

bool RedactRegions::CoversGlyph(const Rect& box) const { return CoversGlyph(box, false); }
bool RedactRegions::CoversGlyphOfHit(const Rect& box) const { return CoversGlyph(box, true); }

bool RedactRegions::CoversGlyph(const Rect& thin_box, bool must_hold_center) const {
  if (!IsFinite(thin_box)) return true;
  const Rect box = Widen(thin_box);
  // One region must take enough by itself, as parts from several aren't added up. For a glyph of
  // 10 by 12, that is 3 in width and 3.6 in height.
  return FindNear(box, [&](const Rect& region) {
    Rect common;
    return common.IntersectRect(region, box) && common.x2 - common.x1 >= s_covered_part * (box.x2 - box.x1) &&
           common.y2 - common.y1 >= s_covered_part * (box.y2 - box.y1) &&
           (!must_hold_center || region.Contains((box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2));
  });
}

bool RedactRegions::Spares(const Rect& box) const {
  const auto holds = [&](const Rect& region) { return Holds(region, Widen(box)); };
  return m_negatives.empty() || std::any_of(m_negatives.begin(), m_negatives.end(), holds);
}

bool RedactRegions::IsLetter(const Rect& box, const Common::Matrix2D& to_page) const {
  // Of the glyph's height: that of a letter is the same for all of its font on the page.
  constexpr double least_height = 0.4, largest_slant = 0.1;
  bool is_letter = false;
  m_letter_places.ForEachNear(GetQuadBBox(ToQuad(box, to_page)), [&](std::size_t i) {
    // The comparison is made in the space of the text, where the glyph stands upright however the
    // page turns it.
    const Common::Matrix2D to_text = to_page.Inverse();
    const Common::Point center = to_text * GetQuadCenter(m_letters[i]),
                        up = to_text * m_letters[i][3] - to_text * m_letters[i][0];
    // The letter's centre must be in the box and its height between 0.4 and 2.5 times that of the
    // box, which passes over text of another size or direction in the same place.
    is_letter |= box.Contains(center.x, center.y) && up.y >= least_height * (box.y2 - box.y1) &&
                 least_height * up.y <= box.y2 - box.y1 && std::fabs(up.x) < largest_slant * up.y;
  });
  return is_letter;
}

std::vector<Rect> RedactRegions::GetRemovedAreas(Rect box) const {
  box.Inflate(s_margin);
  std::vector<Rect> areas;
  // All that the negatives leave of the box goes. Positives are added after that, so they count
  // within negatives too, and the areas may overlap.
  if (!m_negatives.empty()) areas = SubtractRects({box}, m_negatives);
  FindNear(box, [&](const Rect& region) {
    if (Rect common; common.IntersectRect(region, box)) areas.push_back(common);
    return false;
  });
  return areas;
}

}  // namespace flx::PDF
