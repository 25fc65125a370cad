/*
 * Reads pens, brushes and fonts from the records that create them, and keeps such objects in
 * numbered slots. The readers go through a record field by field, so their order and skips must
 * follow its layout; some odd values are replaced by usable ones. Objects are shared and constant,
 * so a slot can be filled anew while others still hold the old object.
 */
#include "EMF2PDF/GdiObjects.h"

#include <algorithm>

#include "EMF2PDF/RecordReader.h"

namespace flx::PDF::EMF {

namespace {

constexpr std::uint32_t s_stock_bit = 0x80000000, s_max_slot = 65535;
// Of a pen's style.
constexpr std::uint32_t s_geometric_bit = 0x10000;

GdiObject MakeStockBrush(double gray) {
  Brush brush;
  brush.color = ColorPt(gray, gray, gray);
  return std::make_shared<const Brush>(std::move(brush));
}

GdiObject MakeStockPen(double gray) {
  Pen pen;
  pen.color = ColorPt(gray, gray, gray);
  return std::make_shared<const Pen>(std::move(pen));
}

GdiObject MakeStockFont(bool is_fixed) {
  constexpr std::uint8_t fixed_pitch = 1, variable_pitch = 2;
  LogFont font;
  font.height = 14;
  font.weight = 700;
  font.pitch_and_family = is_fixed ? fixed_pitch : variable_pitch;
  return std::make_shared<const LogFont>(std::move(font));
}

// By the index less the highest bit. There is no object 9, and 15 is a palette.
std::array<GdiObject, 20> MakeStockObjects() {
  Brush no_brush;
  no_brush.kind = Brush::Kind::e_null;
  Pen no_pen;
  no_pen.style = PenStyle::e_null;
  const GdiObject fixed = MakeStockFont(true), variable = MakeStockFont(false);
  // Index 0x80000007 leads to entry 7, the black pen. Empty entries look to a caller like unknown
  // indices.
  return {MakeStockBrush(1),
          MakeStockBrush(0.75),
          MakeStockBrush(0.5),
          MakeStockBrush(0.25),
          MakeStockBrush(0),
          std::make_shared<const Brush>(std::move(no_brush)),
          MakeStockPen(1),
          MakeStockPen(0),
          std::make_shared<const Pen>(std::move(no_pen)),
          {},
          fixed,
          fixed,
          variable,
          variable,
          variable,
          {},
          fixed,
          variable,
          {},
          {}};
}

PenStyle GetPenStyle(std::uint32_t style) {
  // Keeps the low four bits: 0x10007 gives 7, e_user. The values 9 to 15 have no style here and
  // become solid.
  return (style & 0xF) <= 8 ? static_cast<PenStyle>(style & 0xF) : PenStyle::e_solid;
}

}  // namespace

bool GdiObjects::Put(std::uint32_t index, GdiObject object) {
  // Slot 0 stands for the picture itself. The upper bound is tested before the list grows, so a
  // damaged index can't ask for more than 65536 entries.
  if (index == 0 || index > s_max_slot) return false;
  if (index >= m_slots.size()) m_slots.resize(index + 1);
  m_slots[index] = std::move(object);
  return true;
}

GdiObject GdiObjects::Find(std::uint32_t index) const {
  if (index & s_stock_bit) {
    // Made at the first use and then shared, which is possible because the objects are constant.
    static const std::array<GdiObject, 20> stock_objects = MakeStockObjects();
    index &= ~s_stock_bit;
    return index < stock_objects.size() ? stock_objects[index] : GdiObject();
  }
  return index < m_slots.size() ? m_slots[index] : GdiObject();
}

std::shared_ptr<const Pen> ReadPen(RecordReader& record) {
  Pen pen;
  pen.style = GetPenStyle(record.ReadUInt32());
  // The width is a point of which only x counts; the skip passes y. A negative width becomes 0.
  pen.width = std::max(record.ReadInt32(), 0);
  pen.is_geometric = true;
  record.Skip(4);
  pen.color = record.ReadColor();
  return std::make_shared<const Pen>(std::move(pen));
}

std::shared_ptr<const Pen> ReadExtendedPen(RecordReader& record) {
  Pen pen;
  record.Skip(16);  // a bitmap
  const std::uint32_t style = record.ReadUInt32();
  pen.style = GetPenStyle(style);
  pen.is_geometric = (style & s_geometric_bit) != 0;
  pen.width = std::max(record.ReadInt32(), 0);
  // The brush's style is passed over here and its hatch behind the colour, as a pen keeps just the
  // colour.
  record.Skip(4);
  pen.color = record.ReadColor();
  record.Skip(4);
  const std::uint32_t count = record.ReadUInt32();
  if (pen.style == PenStyle::e_user) {
    // The product is made in 64 bits, since 0x40000000 lengths would come to 0 bytes in 32.
    RecordReader lengths(record.ReadBytes(std::uint64_t{count} * 4), 0);
    while (lengths.GetSizeLeft() > 0) pen.dashes.push_back(lengths.ReadInt32());
    const auto is_bad = [](double length) { return length < 0; };
    // A negative length or nothing but zeros makes no pattern, so {0, 0} is dropped while {0, 3}
    // stays.
    if (std::any_of(pen.dashes.begin(), pen.dashes.end(), is_bad) ||
        std::all_of(pen.dashes.begin(), pen.dashes.end(), [](double length) { return length == 0; }))
      pen.dashes.clear();
  }
  constexpr GState::LineCap caps[] = {GState::e_round_cap, GState::e_square_cap, GState::e_butt_cap};
  constexpr GState::LineJoin joins[] = {GState::e_round_join, GState::e_bevel_join, GState::e_miter_join};
  // Bits 8 to 11 hold the cap and 12 to 15 the join. Style 0x11200 gives a butt cap and a bevel
  // join; values above 2 count as 2.
  pen.cap = caps[std::min<std::uint32_t>(style >> 8 & 0xF, 2)];
  pen.join = joins[std::min<std::uint32_t>(style >> 12 & 0xF, 2)];
  return std::make_shared<const Pen>(std::move(pen));
}

std::shared_ptr<const Brush> ReadBrush(RecordReader& record) {
  constexpr std::uint32_t null_brush = 1, hatched_brush = 2, hatch_count = 6;
  Brush brush;
  const std::uint32_t style = record.ReadUInt32();
  brush.color = record.ReadColor();
  brush.hatch = record.ReadUInt32();
  if (style == null_brush) brush.kind = Brush::Kind::e_null;
  // A hatched brush with an unknown hatch stays solid in its colour, as do styles other than these
  // two.
  if (style == hatched_brush && brush.hatch < hatch_count) brush.kind = Brush::Kind::e_hatched;
  return std::make_shared<const Brush>(std::move(brush));
}

std::shared_ptr<const LogFont> ReadFont(RecordReader& record) {
  LogFont font;
  font.height = record.ReadInt32();
  record.Skip(4);
  font.escapement = record.ReadInt32();
  record.Skip(4);
  font.weight = record.ReadInt32();
  font.is_italic = record.ReadByte() != 0;
  font.has_underline = record.ReadByte() != 0;
  font.has_strikeout = record.ReadByte() != 0;
  font.char_set = record.ReadByte();
  record.Skip(3);
  font.pitch_and_family = record.ReadByte();
  // The name ends at a zero, after 32 units, or where the record has less than a whole unit left.
  constexpr std::size_t max_name_length = 32;
  // Some programs cut the record behind the name.
  while (font.face_name.size() < max_name_length && record.GetSizeLeft() >= 2) {
    const char16_t unit = record.ReadUInt16();
    if (unit == 0) break;
    font.face_name += unit;
  }
  return std::make_shared<const LogFont>(std::move(font));
}

}  // namespace flx::PDF::EMF
