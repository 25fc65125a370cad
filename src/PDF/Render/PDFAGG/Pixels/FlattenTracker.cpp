/*
 * Follows which element painted each pixel last, and from that finds the candidates that must be
 * flattened. SetElementId and SetClass have to come before the element's pixels. TrackFlattenPixel
 * then sends a candidate's pixel to TrackCandidate, which records overlaps with earlier
 * candidates, and counts other paint against the candidate it hides. Both may end in
 * MarkFlattenGroup, which spreads the decision through the recorded overlaps.
 */
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"

namespace flx::PDF {
namespace {

// Below these, a paint hides too little to count, and a soft mask shows.
constexpr int s_min_covering_alpha = 51;
constexpr int s_min_opaque_mask = 200;

bool IsInRange(std::int32_t id) { return id >= 0 && id < FlattenTracker::s_max_elements; }

}  // namespace

// m_width is a std::size_t and is initialised first, so the pixel count is computed in that type
// and not in int.
FlattenTracker::FlattenTracker(int width, int height, const Thresholds& thresholds)
    : m_width(width),
      m_thresholds(thresholds),
      m_ids(m_width * height, -1),
      m_marks(m_ids.size()),
      m_classes(MakeZeroedArray<std::int8_t>(s_max_elements)),
      m_covered(MakeZeroedArray<std::uint32_t>(s_max_elements)),
      m_overlapped(MakeZeroedArray<std::uint32_t>(s_max_elements)) {
  FLX_CHECK_AS(Common::BadAllocException, m_classes && m_covered && m_overlapped, "Bad Allocation");
}

std::int8_t FlattenTracker::GetClass(std::int32_t id) const {
  return IsInRange(id) ? m_classes[id] : std::int8_t{e_not_candidate};
}

std::int32_t FlattenTracker::GetElementId(int x, int y) const {
  // A column past the right edge must be refused here, as its index would fall into the next row.
  // Rows below the surface fail the index test.
  if (x < 0 || y < 0 || static_cast<std::size_t>(x) >= m_width) return -1;
  const std::size_t index = y * m_width + x;
  return index < m_ids.size() ? m_ids[index] : -1;
}

void FlattenTracker::SetClass(std::int32_t id, std::int8_t element_class) {
  if (IsInRange(id)) m_classes[id] = element_class;
}

void FlattenTracker::MarkFlattenGroup(std::int32_t id, std::int8_t reason) {
  if (GetClass(id) < 0) return;
  SetClass(id, reason);
  // A chain of overlapping elements may be millions long.
  std::vector<std::int32_t> pending = {id};
  while (!pending.empty()) {
    // Taking the group out of the map means that it is walked once, and frees it. If 5 overlaps 3
    // and 3 overlaps 2, marking 5 marks 3 and then 2.
    const auto group = m_groups.extract(pending.back());
    pending.pop_back();
    if (!group) continue;
    for (const std::int32_t member : group.mapped()) {
      if (GetClass(member) < 0) continue;
      SetClass(member, e_in_flattened_group);
      pending.push_back(member);
    }
  }
}

// The position must lie inside the surface, since the index isn't checked. An element already
// marked for flattening still counts as a candidate here, because its class isn't 0.
void FlattenTracker::TrackFlattenPixel(int x, int y, const PaintedPixel& pixel) {
  const std::size_t index = y * m_width + x;
  const bool is_candidate = GetClass(m_element_id) != e_not_candidate;
  // What hides too little must not take over the pixel either: what comes next may hide the rest.
  if (!is_candidate && std::min({pixel.alpha, pixel.cover, pixel.soft_mask}) < s_min_covering_alpha) return;
  const std::int32_t previous = std::exchange(m_ids[index], m_element_id);
  if (is_candidate) return TrackCandidate(index, previous, pixel);
  if (GetClass(previous) == e_candidate) CountOverlap(previous);
}

void FlattenTracker::TrackCandidate(std::size_t index, std::int32_t previous, const PaintedPixel& pixel) {
  const bool is_flattened = GetClass(m_element_id) < 0;
  std::int8_t reason = 0;
  if (!pixel.was_empty && (pixel.is_overprinted || (!is_flattened && !pixel.is_blend_normal)))
    reason = e_blended;
  // A soft mask replaces the blending reason when both apply.
  if (pixel.soft_mask < s_min_opaque_mask) reason = e_soft_masked;

  // Painting a pixel again right after itself adds neither to the element's area nor to its
  // overlaps.
  if (previous != m_element_id) {
    ++m_covered[m_element_id];
    if (GetClass(previous) == e_candidate && is_flattened) {
      MarkFlattenGroup(previous, e_in_flattened_group);
    } else if (GetClass(previous) == e_candidate) {
      m_groups[m_element_id].insert(previous);
    }
  }
  // The mark describes the latest candidate paint, so a plain one turns an earlier 255 back into
  // 1.
  m_marks[index] = reason < 0 ? 255 : 1;
  if (reason < 0) MarkFlattenGroup(m_element_id, reason);
}

// Either limit is enough. With the default thresholds, a candidate of 400 pixels is flattened at
// the 41st overlap, as 41 exceeds 40, and one of 5000 pixels at the 151st.
void FlattenTracker::CountOverlap(std::int32_t candidate) {
  const double overlapped = ++m_overlapped[candidate];
  if (overlapped > m_thresholds.overlap_count ||
      overlapped > m_thresholds.overlap_ratio * m_covered[candidate]) {
    MarkFlattenGroup(candidate, e_covered);
  }
}

}  // namespace flx::PDF
