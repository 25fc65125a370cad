#pragma once
#include <cstdint>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "Common/Memory/ZeroedArray.h"

namespace flx::PDF {

// Finds the elements of a page that interact through transparency, from the pixels that each one paints.
// Elements have ids in the order of painting, and each has a class.
class FlattenTracker {
public:
  static constexpr std::int32_t s_max_elements = 0x500000;
  // A negative class says why the element must be flattened.
  enum Class : std::int8_t {
    e_candidate = 1,  // may stay unflattened
    e_not_candidate = 0,
    e_covered = -1,
    e_clipped = -2,
    e_blended = -3,
    e_soft_masked = -4,
    e_decorated_text = -5,  // stroked, or painted with a pattern
    e_type3_text = -6,
    e_in_flattened_group = -7
  };
  // How much of a candidate later elements may cover: a number of pixels, and a share of its own.
  struct Thresholds {
    double overlap_count = 150, overlap_ratio = 0.1;
  };
  struct PaintedPixel {
    std::uint8_t alpha, cover, soft_mask;
    bool was_empty;
    bool is_overprinted;  // with a spot or DeviceCMYK colour
    bool is_blend_normal;
  };

  // For a surface of the size. All elements start as no candidates.
  FlattenTracker(int width, int height, const Thresholds& thresholds);

  // Of the element that paints from now on. Ids out of range have no class, here and below.
  void SetElementId(std::int32_t id) { m_element_id = id; }
  std::int8_t GetClass(std::int32_t id) const;
  void SetClass(std::int32_t id, std::int8_t element_class);
  // Gives the element the reason as its class, unless it has one already. The candidates that it overlaps
  // must then be flattened too, and those that they overlap.
  void MarkFlattenGroup(std::int32_t id, std::int8_t reason);
  void TrackFlattenPixel(int x, int y, const PaintedPixel& pixel);

  // By id.
  std::span<const std::int8_t> GetClasses() const { return {m_classes.get(), s_max_elements}; }
  // By pixel, rows without padding: the last element that painted it, or -1.
  std::span<const std::int32_t> GetElementIds() const { return m_ids; }
  // -1 outside too.
  std::int32_t GetElementId(int x, int y) const;
  // By pixel: 1 when a candidate painted it, 255 when in a way that must be flattened, else 0.
  std::span<const std::uint8_t> GetMarks() const { return m_marks; }

private:
  void TrackCandidate(std::size_t index, std::int32_t previous, const PaintedPixel& pixel);
  void CountOverlap(std::int32_t candidate);

  std::size_t m_width;
  Thresholds m_thresholds;
  std::int32_t m_element_id = -1;
  std::vector<std::int32_t> m_ids;
  std::vector<std::uint8_t> m_marks;
  ZeroedArray<std::int8_t> m_classes;
  ZeroedArray<std::uint32_t> m_covered, m_overlapped;
  // The earlier candidates that an element overlaps.
  std::unordered_map<std::int32_t, std::set<std::int32_t>> m_groups;
};

}  // namespace flx::PDF
