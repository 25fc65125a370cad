#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "Common/Exception.h"
#include "Common/Geometry/Geometry.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF::EMF {

// The codes of the records.
enum class RegionMode : std::uint32_t { e_and = 1, e_or = 2, e_xor = 3, e_diff = 4, e_copy = 5 };

using Polygon = std::vector<Common::Point>;

// Ends the whole conversion: the picture costs more than any real one.
class LimitException : public Common::Exception {
public:
  using Exception::Exception;
};

// How many points one picture may still clip and write.
class ClipBudget {
public:
  void Take(std::size_t point_count);

private:
  std::size_t m_left = 20'000'000;
};

// A region of the form, or "none", which doesn't limit anything. A value: copies share their polygons.
class ClipRegion {
public:
  // None.
  ClipRegion() = default;
  explicit ClipRegion(const Rect& rect);
  // Closed polygons.
  ClipRegion(std::vector<Polygon> polygons, bool is_winding, ClipBudget& budget);

  bool IsNone() const { return m_kind == Kind::e_none; }
  bool IsEmpty() const { return m_kind == Kind::e_polygons && mp_polygons->empty(); }
  bool operator==(const ClipRegion& other) const;

  // None counts as `everything` where it has to have edges.
  void Combine(const ClipRegion& other, RegionMode mode, const Rect& everything, ClipBudget& budget);
  void Move(Common::Point offset, ClipBudget& budget);

  // Appends what a path element takes. The rule is the even-odd one.
  void AppendPath(std::vector<double>& points, std::vector<std::uint8_t>& types) const;
  std::size_t CountPoints() const;

private:
  enum class Kind : std::uint8_t { e_none, e_rect, e_polygons };

  std::vector<Polygon> GetPolygons() const;
  void SetPolygons(std::vector<Polygon> polygons);

  Kind m_kind = Kind::e_none;
  Rect m_rect;
  std::shared_ptr<const std::vector<Polygon>> mp_polygons;
};

}  // namespace flx::PDF::EMF
