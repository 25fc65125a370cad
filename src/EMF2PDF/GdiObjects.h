#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "PDF/Base/ColorPt.h"
#include "PDF/Content/State/GState.h"

namespace flx::PDF::EMF {
class RecordReader;

enum class PenStyle : std::uint8_t {
  e_solid = 0,
  e_dash = 1,
  e_dot = 2,
  e_dash_dot = 3,
  e_dash_dot_dot = 4,
  e_null = 5,
  e_inside_frame = 6,
  e_user = 7,
  e_alternate = 8
};

struct Pen {
  PenStyle style = PenStyle::e_solid;
  // Whether its lengths are logical units; otherwise they are pixels.
  bool is_geometric = false;
  double width = 0;
  ColorPt color;
  GState::LineCap cap = GState::e_round_cap;
  GState::LineJoin join = GState::e_round_join;
  std::vector<double> dashes;
};

struct Brush {
  enum class Kind : std::uint8_t { e_solid, e_null, e_hatched, e_monochrome, e_bitmap };

  Kind kind = Kind::e_solid;
  ColorPt color;
  double opacity = 1;
  std::uint32_t hatch = 0;
  // The header with what follows it, and the pixels.
  std::vector<std::uint8_t> bitmap_info, bitmap_bits;
};

struct LogFont {
  std::int32_t height = 0;
  // Tenths of a degree, counterclockwise.
  std::int32_t escapement = 0;
  std::int32_t weight = 400;
  bool is_italic = false, has_underline = false, has_strikeout = false;
  std::uint8_t char_set = 0, pitch_and_family = 0;
  std::u16string face_name;
};

using GdiObject = std::variant<std::monostate, std::shared_ptr<const Pen>, std::shared_ptr<const Brush>,
                               std::shared_ptr<const LogFont>>;

// The numbered slots that records create objects in. Who selects an object keeps it, whatever becomes of its
// slot.
class GdiObjects {
public:
  // False for an index that no picture may use.
  bool Put(std::uint32_t index, GdiObject object);
  // An empty slot for any unknown index; the highest bit says that the object is one of the system's own.
  GdiObject Find(std::uint32_t index) const;

private:
  std::vector<GdiObject> m_slots;
};

// The records that create an object, from behind its index.
std::shared_ptr<const Pen> ReadPen(RecordReader& record);
std::shared_ptr<const Pen> ReadExtendedPen(RecordReader& record);
std::shared_ptr<const Brush> ReadBrush(RecordReader& record);
std::shared_ptr<const LogFont> ReadFont(RecordReader& record);

}  // namespace flx::PDF::EMF
