/*
 * Turns a WMF file into the bytes of an EMF file, one record after the other. The constructor
 * finds the first record. Convert then writes a header and mapping records with blanks, hands the
 * records to the ConvertRecord family, and lets CompleteHeader patch the blanks at fixed offsets
 * once the extent of the drawing is known. On the way, the window, the current position, the used
 * object slots and the covered bounds are tracked as members. The output is moved out at the end,
 * so a converter serves for one call of Convert.
 */
#include "EMF2PDF/WMF2EMF.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "EMF2PDF/RecordType.h"

namespace flx::PDF::EMF {

using Common::Point;

namespace {

// The records that something is done for, as the format names them.
enum Function : std::uint16_t {
  // In many of these numbers, the high byte is the count of parameter words: 0x0213 has two, a y
  // and an x. ConvertTransfer relies on this to notice a missing bitmap.
  e_meta_eof = 0x0000,
  e_meta_savedc = 0x001E,
  e_meta_createpalette = 0x00F7,
  e_meta_createbrush = 0x00F8,
  e_meta_setbkmode = 0x0102,
  e_meta_setrop2 = 0x0104,
  e_meta_setpolyfillmode = 0x0106,
  e_meta_setstretchbltmode = 0x0107,
  e_meta_restoredc = 0x0127,
  e_meta_selectobject = 0x012D,
  e_meta_settextalign = 0x012E,
  e_meta_dibcreatepatternbrush = 0x0142,
  e_meta_deleteobject = 0x01F0,
  e_meta_createpatternbrush = 0x01F9,
  e_meta_setbkcolor = 0x0201,
  e_meta_settextcolor = 0x0209,
  e_meta_setwindoworg = 0x020B,
  e_meta_setwindowext = 0x020C,
  e_meta_offsetwindoworg = 0x020F,
  e_meta_lineto = 0x0213,
  e_meta_moveto = 0x0214,
  e_meta_offsetcliprgn = 0x0220,
  e_meta_createpenindirect = 0x02FA,
  e_meta_createfontindirect = 0x02FB,
  e_meta_createbrushindirect = 0x02FC,
  e_meta_createbitmapindirect = 0x02FD,
  e_meta_polygon = 0x0324,
  e_meta_polyline = 0x0325,
  e_meta_scalewindowext = 0x0410,
  e_meta_excludecliprect = 0x0415,
  e_meta_intersectcliprect = 0x0416,
  e_meta_ellipse = 0x0418,
  e_meta_rectangle = 0x041B,
  e_meta_setpixel = 0x041F,
  e_meta_textout = 0x0521,
  e_meta_polypolygon = 0x0538,
  e_meta_roundrect = 0x061C,
  e_meta_patblt = 0x061D,
  e_meta_createbitmap = 0x06FE,
  e_meta_createregion = 0x06FF,
  e_meta_arc = 0x0817,
  e_meta_pie = 0x081A,
  e_meta_chord = 0x0830,
  e_meta_dibbitblt = 0x0940,
  e_meta_exttextout = 0x0A32,
  e_meta_dibstretchblt = 0x0B41,
  e_meta_setdibtodev = 0x0D33,
  e_meta_stretchdib = 0x0F43
};

// Four bytes for the size in words and two for the function.
constexpr std::size_t s_record_head = 6;
// Either of the options 2 and 4 means that a text record brings a rectangle.
constexpr std::uint32_t s_opaque_or_clipped = 6;

// Coordinates come last one first: here y, then x.
Point ReadBackwards(RecordReader& reader) {
  // y is read in a statement of its own, because values inside of braces are evaluated from left
  // to right and x would come first.
  const double y = reader.ReadInt16();
  return {static_cast<double>(reader.ReadInt16()), y};
}

Rect ReadBoxBackwards(RecordReader& reader) {
  // The words 40, 30, 20, 10 give the end (30, 40) and the start (10, 20), thus the box 10, 20,
  // 30, 40.
  const Point end = ReadBackwards(reader), start = ReadBackwards(reader);
  return {start.x, start.y, end.x, end.y};
}

// Cuts off fractions. Coordinates come from 16-bit integers, so they pass through double without
// loss.
std::int64_t ToField(double value) { return static_cast<std::int64_t>(value); }

// How many bytes stand in front of the pixels of a bitmap. 0 when that can't be.
std::size_t GetInfoSize(std::span<const std::uint8_t> bitmap) {
  // The sum of header, colour masks and colour table. A header of 40 bytes with 4 bits per pixel
  // and no colour count gives 40 + 4 × 16 = 104.
  constexpr std::uint32_t smallest_header = 40, bit_fields = 3;
  RecordReader reader(bitmap, 0);
  const std::uint32_t header_size = reader.ReadUInt32();
  reader.Skip(10);
  const std::uint16_t bit_count = reader.ReadUInt16();
  const std::uint32_t compression = reader.ReadUInt32();
  reader.Skip(12);
  std::uint64_t color_count = reader.ReadUInt32();
  // Older, shorter headers are laid out differently, so the fields read above would mean nothing.
  if (!reader.IsSound() || header_size < smallest_header) return 0;
  // A count of 0 stands for a full table when the pixels are indices.
  if (color_count == 0 && bit_count > 0 && bit_count <= 8) color_count = std::uint64_t{1} << bit_count;
  // The three masks follow the smallest header. Longer ones have room for them inside and count
  // them in their own size.
  const std::uint64_t masks_size = header_size == smallest_header && compression == bit_fields ? 12 : 0;
  const std::uint64_t size = header_size + masks_size + 4 * color_count;
  // At least one byte must be left for the pixels. The sum has 64 bits, as four times a large
  // colour count would wrap around in 32.
  return size < bitmap.size() ? size : 0;
}

}  // namespace

WMF2EMF::WMF2EMF(std::span<const std::uint8_t> data) : m_data(data) {
  constexpr std::uint32_t placeable_key = 0x9AC6CDD7;
  constexpr std::size_t placeable_size = 22, header_size = 18;
  RecordReader reader(data, 0);
  // An optional head of 22 bytes brings the box of the picture. Without it, m_box keeps its
  // initial value and the view is found out from the records.
  if (reader.ReadUInt32() == placeable_key) {
    reader.Skip(2);
    const Point start = reader.ReadShortPoint(), end = reader.ReadShortPoint();
    m_box = Rect(start.x, start.y, end.x, end.y);
    m_first_record = placeable_size;
  }
  RecordReader header(data, m_first_record);
  const std::uint16_t type = header.ReadUInt16();
  // The header names its own length in words, which has to be 9. With the type, this is what tells
  // a WMF from other data.
  m_is_wmf = (type == 1 || type == 2) && header.ReadUInt16() == header_size / 2;
  m_first_record += header_size;
}

std::vector<std::uint8_t> WMF2EMF::Convert() {
  m_output.reserve(2 * m_data.size() + 200);
  constexpr std::int64_t signature = 0x464D4520, version = 0x00010000;
  // On this device, a pixel is the hundredth of a millimetre that frames are measured in.
  constexpr std::int64_t pixels = 32000, millimeters = 320;
  // 8 bytes of head and 20 fields make 88 bytes. CompleteHeader counts on this length and on the
  // two kinds of records right behind it, so nothing may be put in between.
  Write(e_emr_header, {0, 0, 0, 0, 0, 0, 0,      0,      signature,   version,
                       0, 0, 0, 0, 0, 0, pixels, pixels, millimeters, millimeters});
  Write(e_emr_setmapmode, {8});
  // What they say is known only in the end.
  for (const std::uint32_t type : {e_emr_setwindoworgex, e_emr_setwindowextex, e_emr_setviewportextex})
    Write(type, {0, 0});
  // A box with an area settles the view at once. Otherwise Cover takes the window that is in force
  // at the first drawing, or the bounds of the drawing serve.
  if (m_box.x1 != m_box.x2 && m_box.y1 != m_box.y2) {
    m_view = m_window = {{m_box.x1, m_box.y1}, {m_box.x2 - m_box.x1, m_box.y2 - m_box.y1}};
    WriteArcDirection();
  }

  std::size_t position = m_first_record;
  while (position < m_data.size()) {
    RecordReader reader(m_data, position);
    // The size counts words. It is doubled in 64 bits, since a large one would wrap around in 32
    // and look small.
    const std::uint64_t size = std::uint64_t{2} * reader.ReadUInt32();
    const std::uint16_t function = reader.ReadUInt16();
    // A size below that of the head, such as 0, would keep the loop at the same place for ever.
    if (!reader.IsSound() || size < s_record_head || function == e_meta_eof) break;
    // A last record that claims more than the file has is read as far as it goes.
    const std::size_t end = std::min<std::uint64_t>(position + size, m_data.size());
    RecordReader parameters(m_data.subspan(position, end - position), s_record_head);
    // The answer isn't looked at: a damaged record is left out, and the next one follows at the
    // position its size gives.
    ConvertRecord(function, parameters);
    position = end;
  }
  // No palette entries, their offset, and the record's size of 20 bytes once more. It has to be
  // written before CompleteHeader, which takes the final counts of bytes and records.
  Write(e_emr_eof, {0, 16, 20});
  CompleteHeader();
  return std::move(m_output);
}

void WMF2EMF::CompleteHeader() {
  // The view comes from the box or from the first window that was drawn in. Failing both, it is
  // the bounds of the drawing, at least 1 wide and high, and for an empty drawing 1000 by 1000.
  if (m_view.extent.x == 0 && m_has_bounds) {
    m_view = {{m_bounds.x1, m_bounds.y1},
              {std::max(m_bounds.x2 - m_bounds.x1, 1.0), std::max(m_bounds.y2 - m_bounds.y1, 1.0)}};
  }
  if (m_view.extent.x == 0) m_view.extent = {1000, 1000};
  // The viewport gets the size without signs while the window keeps them. A window of 2000 by
  // −1000 thus maps to 2000 by 1000 with y turned over, at one pixel per unit.
  const Point size{std::fabs(m_view.extent.x), std::fabs(m_view.extent.y)};
  constexpr std::size_t bounds_end = 16, frame_end = 32, byte_count = 48, record_count = 52,
                        handle_count = 56;
  // These are the offsets of the right and lower ends. The left and upper ones stay 0 as they were
  // written.
  for (const std::size_t end : {bounds_end, frame_end}) {
    Patch(end, ToField(size.x));
    Patch(end + 4, ToField(size.y));
  }
  Patch(byte_count, static_cast<std::int64_t>(m_output.size()));
  Patch(record_count, m_record_count);
  // One more than the slots, as index 0 belongs to the metafile itself. The field has 16 bits but
  // Patch writes 32, so the limit also keeps the reserved half behind it at 0.
  Patch(handle_count, static_cast<std::int64_t>(std::min<std::size_t>(m_used_slots.size() + 1, 0xFFFF)));
  // Behind the 88 bytes of the header and 12 of the map mode come three records of 16 bytes. The
  // first values are therefore at 108, 124 and 140.
  constexpr std::size_t origin = 88 + 12 + 8, extent = origin + 16, viewport = extent + 16;
  Patch(origin, ToField(m_view.origin.x));
  Patch(origin + 4, ToField(m_view.origin.y));
  Patch(extent, ToField(m_view.extent.x));
  Patch(extent + 4, ToField(m_view.extent.y));
  Patch(viewport, ToField(size.x));
  Patch(viewport + 4, ToField(size.y));
}

void WMF2EMF::Write(std::uint32_t type, std::initializer_list<std::int64_t> fields,
                    std::span<const std::uint8_t> bytes) {
  // The bytes must not lie in m_output, which may move to new memory while it grows.
  const std::size_t start = m_output.size();
  // Records end on a multiple of 4: one field and 5 bytes are 17, which becomes 20. The last
  // resize fills the gap with zeros.
  const std::size_t size = (8 + 4 * fields.size() + bytes.size() + 3) / 4 * 4;
  m_output.resize(start + 8 + 4 * fields.size());
  Patch(start, type);
  Patch(start + 4, static_cast<std::int64_t>(size));
  std::size_t position = start + 8;
  for (const std::int64_t field : fields) {
    Patch(position, field);
    position += 4;
  }
  m_output.insert(m_output.end(), bytes.begin(), bytes.end());
  m_output.resize(start + size);
  ++m_record_count;
}

void WMF2EMF::Patch(std::size_t position, std::int64_t value) {
  // Writes the low 32 bits, the lowest byte first. A negative value keeps its two's complement, so
  // −1 becomes four bytes of 0xFF. The four bytes must exist already.
  for (int i = 0; i < 4; ++i) m_output[position + i] = static_cast<std::uint8_t>(value >> 8 * i);
}

// Arcs run against the clock as they are seen, so a mirrored window turns them.
void WMF2EMF::WriteArcDirection() {
  constexpr std::int64_t counterclockwise = 1, clockwise = 2;
  // One negative extent mirrors the picture, but two of them just turn it by half, and arcs keep
  // their direction.
  const bool is_mirrored = (m_window.extent.x < 0) != (m_window.extent.y < 0);
  Write(e_emr_setarcdirection, {is_mirrored ? clockwise : counterclockwise});
}

void WMF2EMF::Cover(const Rect& box) {
  // The first window that something is drawn in becomes the view. Windows that were set before
  // without any drawing, or are set later, don't change it.
  if (m_view.extent.x == 0 && m_window.extent.x != 0) m_view = m_window;
  Rect normal = box;
  normal.Normalize();
  // The first box stands for itself. Uniting it with the initial bounds could draw in a place
  // where nothing is.
  if (m_has_bounds) normal.Unite(m_bounds);
  m_bounds = normal;
  m_has_bounds = true;
}

bool WMF2EMF::ConvertRecord(std::uint16_t function, RecordReader& reader) {
  switch (function) {
    case e_meta_createpalette:
    case e_meta_createbrush:
    case e_meta_dibcreatepatternbrush:
    case e_meta_createpatternbrush:
    case e_meta_createpenindirect:
    case e_meta_createfontindirect:
    case e_meta_createbrushindirect:
    case e_meta_createbitmapindirect:
    case e_meta_createbitmap:
    case e_meta_createregion:
      // Answers true even if no record came out, since the slot is taken in either case.
      ConvertObject(function, reader);
      return true;
    case e_meta_savedc:
      // The window is saved here as well, because relative changes after a restore are worked out
      // from m_window.
      m_saved_windows.push_back(m_window);
      Write(e_emr_savedc, {});
      return true;
    case e_meta_restoredc: {
      const std::int16_t level = reader.ReadInt16();
      if (!reader.IsSound()) return false;
      // A negative level counts back from the newest state, so −2 takes two windows off the stack
      // and the second one stays in force. The loop ends early when fewer were saved.
      for (int i = level; i < 0 && !m_saved_windows.empty(); ++i) {
        m_window = m_saved_windows.back();
        m_saved_windows.pop_back();
      }
      Write(e_emr_restoredc, {level});
      return true;
    }
    case e_meta_setbkmode:
    case e_meta_setrop2:
    case e_meta_setpolyfillmode:
    case e_meta_setstretchbltmode:
    case e_meta_settextalign: {
      const std::uint32_t type = function == e_meta_setbkmode           ? e_emr_setbkmode
                                 : function == e_meta_setrop2           ? e_emr_setrop2
                                 : function == e_meta_setpolyfillmode   ? e_emr_setpolyfillmode
                                 : function == e_meta_setstretchbltmode ? e_emr_setstretchbltmode
                                                                        : e_emr_settextalign;
      // These values have 16 bits here and go into fields of 32.
      const std::uint16_t value = reader.ReadUInt16();
      if (reader.IsSound()) Write(type, {value});
      return reader.IsSound();
    }
    case e_meta_setbkcolor:
    case e_meta_settextcolor: {
      const std::uint32_t color = reader.ReadUInt32();
      if (reader.IsSound())
        Write(function == e_meta_setbkcolor ? e_emr_setbkcolor : e_emr_settextcolor, {color});
      return reader.IsSound();
    }
    case e_meta_selectobject: {
      const std::uint16_t slot = reader.ReadUInt16();
      // Slots count from 0 and handles from 1, as in ConvertObject.
      if (reader.IsSound()) Write(e_emr_selectobject, {slot + 1});
      return reader.IsSound();
    }
    case e_meta_deleteobject: {
      const std::uint16_t slot = reader.ReadUInt16();
      if (reader.IsSound()) DeleteObject(slot);
      return reader.IsSound();
    }
    case e_meta_setwindoworg:
    case e_meta_setwindowext:
    case e_meta_offsetwindoworg:
    case e_meta_scalewindowext:
      return ConvertWindow(function, reader);
    case e_meta_textout:
      return ConvertText(reader);
    case e_meta_exttextout:
      return ConvertExtendedText(reader);
    case e_meta_patblt:
    case e_meta_dibbitblt:
    case e_meta_dibstretchblt:
    case e_meta_setdibtodev:
    case e_meta_stretchdib:
      return ConvertTransfer(function, reader);
    default:
      return ConvertShape(function, reader);
  }
}

bool WMF2EMF::ConvertWindow(std::uint16_t function, RecordReader& reader) {
  if (function == e_meta_scalewindowext) {
    // The order in the record is y divisor, y factor, x divisor, x factor. The enhanced record
    // wants x first, and factors in front of divisors.
    const double y_divisor = reader.ReadInt16(), y = reader.ReadInt16();
    const double x_divisor = reader.ReadInt16(), x = reader.ReadInt16();
    if (!reader.IsSound() || x == 0 || y == 0 || x_divisor == 0 || y_divisor == 0) return false;
    // Rounds toward zero as integer division does: 1000 × 1 / 3 becomes 333. In double, the
    // product can't overflow on the way.
    m_window.extent = {std::trunc(m_window.extent.x * x / x_divisor),
                       std::trunc(m_window.extent.y * y / y_divisor)};
    Write(e_emr_scalewindowextex, {ToField(x), ToField(x_divisor), ToField(y), ToField(y_divisor)});
    return true;
  }
  const Point value = ReadBackwards(reader);
  if (!reader.IsSound()) return false;
  if (function == e_meta_setwindowext) {
    // An extent of 0 can't be mapped, so the record is dropped and the former window stays in
    // force.
    if (value.x == 0 || value.y == 0) return false;
    m_window.extent = value;
    Write(e_emr_setwindowextex, {ToField(value.x), ToField(value.y)});
    // A new extent may have another sign, which turns the direction of arcs.
    WriteArcDirection();
    return true;
  }
  const bool is_offset = function == e_meta_offsetwindoworg;
  // An offset is added up here and written as an absolute origin, so both functions end in the
  // same kind of record.
  m_window.origin = is_offset ? Point{m_window.origin.x + value.x, m_window.origin.y + value.y} : value;
  Write(e_emr_setwindoworgex, {ToField(m_window.origin.x), ToField(m_window.origin.y)});
  return true;
}

bool WMF2EMF::ConvertShape(std::uint16_t function, RecordReader& reader) {
  switch (function) {
    case e_meta_moveto:
    case e_meta_lineto:
    case e_meta_offsetcliprgn: {
      const Point point = ReadBackwards(reader);
      if (!reader.IsSound()) return false;
      // The line runs from the former position, so it has to be covered before m_position changes.
      if (function == e_meta_lineto) Cover({m_position.x, m_position.y, point.x, point.y});
      if (function != e_meta_offsetcliprgn) m_position = point;
      Write(function == e_meta_moveto   ? e_emr_movetoex
            : function == e_meta_lineto ? e_emr_lineto
                                        : e_emr_offsetcliprgn,
            {ToField(point.x), ToField(point.y)});
      return true;
    }
    case e_meta_excludecliprect:
    case e_meta_intersectcliprect:
    case e_meta_ellipse:
    case e_meta_rectangle: {
      const Rect box = ReadBoxBackwards(reader);
      if (!reader.IsSound()) return false;
      // Clipping draws nothing and so doesn't widen the bounds.
      const bool clips = function == e_meta_excludecliprect || function == e_meta_intersectcliprect;
      if (!clips) Cover(box);
      Write(function == e_meta_excludecliprect     ? e_emr_excludecliprect
            : function == e_meta_intersectcliprect ? e_emr_intersectcliprect
            : function == e_meta_ellipse           ? e_emr_ellipse
                                                   : e_emr_rectangle,
            {ToField(box.x1), ToField(box.y1), ToField(box.x2), ToField(box.y2)});
      return true;
    }
    case e_meta_roundrect: {
      // Size of the corners first, box last: the parameters are reversed as a whole, not just in
      // pairs.
      const Point corner = ReadBackwards(reader);
      const Rect box = ReadBoxBackwards(reader);
      if (!reader.IsSound()) return false;
      Cover(box);
      Write(e_emr_roundrect, {ToField(box.x1), ToField(box.y1), ToField(box.x2), ToField(box.y2),
                              ToField(corner.x), ToField(corner.y)});
      return true;
    }
    case e_meta_arc:
    case e_meta_pie:
    case e_meta_chord: {
      // The end of the arc comes before its start in this format, and both come before the box.
      // The record that is written has box, start, end.
      const Point end = ReadBackwards(reader), start = ReadBackwards(reader);
      const Rect box = ReadBoxBackwards(reader);
      if (!reader.IsSound()) return false;
      Cover(box);
      Write(function == e_meta_arc   ? e_emr_arc
            : function == e_meta_pie ? e_emr_pie
                                     : e_emr_chord,
            {ToField(box.x1), ToField(box.y1), ToField(box.x2), ToField(box.y2), ToField(start.x),
             ToField(start.y), ToField(end.x), ToField(end.y)});
      return true;
    }
    case e_meta_setpixel: {
      const std::uint32_t color = reader.ReadUInt32();
      const Point point = ReadBackwards(reader);
      if (!reader.IsSound()) return false;
      // A pixel covers one unit to the right and down from its point.
      Cover({point.x, point.y, point.x + 1, point.y + 1});
      Write(e_emr_setpixelv, {ToField(point.x), ToField(point.y), color});
      return true;
    }
    case e_meta_polygon:
      return ConvertPoints(e_emr_polygon16, reader);
    case e_meta_polyline:
      return ConvertPoints(e_emr_polyline16, reader);
    case e_meta_polypolygon:
      return ConvertPolygons(reader);
    default:
      // Functions that nothing is done for are passed over without counting as damage.
      return true;
  }
}

bool WMF2EMF::ConvertPoints(std::uint32_t type, RecordReader& reader) {
  const std::uint16_t count = reader.ReadUInt16();
  // Points have the same four bytes in both formats, x before y, so they are copied as they are.
  // The loop below reads them just for the bounds.
  const std::span<const std::uint8_t> bytes = reader.ReadBytes(std::size_t{4} * count);
  if (!reader.IsSound()) return false;
  for (RecordReader points(bytes, 0); points.GetSizeLeft() > 0;) {
    const Point point = points.ReadShortPoint();
    Cover({point.x, point.y, point.x, point.y});
  }
  Write(type, {0, 0, -1, -1, count}, bytes);
  return true;
}

bool WMF2EMF::ConvertPolygons(RecordReader& reader) {
  const std::uint16_t polygon_count = reader.ReadUInt16();
  RecordReader counts(reader.ReadBytes(std::size_t{2} * polygon_count), 0);
  std::vector<std::uint8_t> bytes;
  std::uint32_t point_count = 0;
  while (counts.GetSizeLeft() > 0) {
    const std::uint16_t count = counts.ReadUInt16();
    // 65535 polygons of 65535 points make 4294836225, which still fits into 32 bits.
    point_count += count;
    // Widens the count to 32 bits, lowest byte first: 5 becomes 05 00 00 00.
    bytes.insert(bytes.end(),
                 {static_cast<std::uint8_t>(count), static_cast<std::uint8_t>(count >> 8), 0, 0});
  }
  const std::span<const std::uint8_t> points = reader.ReadBytes(std::size_t{4} * point_count);
  // This covers the counts as well, as they were taken from the same reader.
  if (!reader.IsSound()) return false;
  for (RecordReader rest(points, 0); rest.GetSizeLeft() > 0;) {
    const Point point = rest.ReadShortPoint();
    Cover({point.x, point.y, point.x, point.y});
  }
  bytes.insert(bytes.end(), points.begin(), points.end());
  Write(e_emr_polypolygon16, {0, 0, -1, -1, polygon_count, point_count}, bytes);
  return true;
}

void WMF2EMF::WriteText(Point reference, std::span<const std::uint8_t> text, std::uint32_t options,
                        const Rect& rect, std::span<const std::uint8_t> advances) {
  // 8 bytes of head and 17 fields: the text starts at 76. When a field is added below, this has to
  // change with it.
  constexpr std::int64_t compatible_mode = 1, text_position = 76;
  std::vector<std::uint8_t> bytes(text.begin(), text.end());
  // Rounds the text up so that the advances start on a multiple of 4. Five letters take 8 bytes,
  // and the advances follow at 84.
  bytes.resize((bytes.size() + 3) / 4 * 4);
  const std::int64_t advances_position = advances.empty() ? 0 : text_position + ToField(bytes.size());
  double width = 0;
  for (RecordReader rest(advances, 0); rest.GetSizeLeft() > 0;) {
    const std::int16_t advance = rest.ReadInt16();
    width += advance;
    // Widens the advance with its sign, so −2 becomes FE FF FF FF.
    for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<std::uint8_t>(advance >> shift));
  }
  // Letters are about half as wide as high.
  const double height = std::abs(m_font_height);
  // Without advances, the width is a guess: 10 letters at a height of 20 give 100. It serves for
  // the bounds alone and isn't written.
  if (advances.empty()) width = height / 2 * static_cast<double>(text.size());
  // The reference may be at the top, the baseline or the bottom of the letters, so a full height
  // is covered on both sides of it.
  Cover({reference.x, reference.y - height, reference.x + width, reference.y + height});
  Write(e_emr_exttextouta,
        {0, 0, -1, -1, compatible_mode, 0, 0, ToField(reference.x), ToField(reference.y),
         ToField(text.size()), text_position, options, ToField(rect.x1), ToField(rect.y1), ToField(rect.x2),
         ToField(rect.y2), advances_position},
        bytes);
}

bool WMF2EMF::ConvertText(RecordReader& reader) {
  const std::uint16_t count = reader.ReadUInt16();
  const std::span<const std::uint8_t> text = reader.ReadBytes(count);
  // An odd number of letters is filled up to a whole word, and the reference stands behind that.
  reader.Skip(count % 2);
  const Point reference = ReadBackwards(reader);
  if (!reader.IsSound()) return false;
  WriteText(reference, text, 0, {0, 0, -1, -1}, {});
  return true;
}

bool WMF2EMF::ConvertExtendedText(RecordReader& reader) {
  const Point reference = ReadBackwards(reader);
  const std::uint16_t count = reader.ReadUInt16();
  const std::uint16_t options = reader.ReadUInt16();
  Rect rect(0, 0, -1, -1);
  if (options & s_opaque_or_clipped) {
    const Point start = reader.ReadShortPoint(), end = reader.ReadShortPoint();
    rect = Rect(start.x, start.y, end.x, end.y);
  }
  const std::span<const std::uint8_t> text = reader.ReadBytes(count);
  // Tested before the filling byte is skipped, so a record that ends with its last letter still
  // counts.
  if (!reader.IsSound()) return false;
  reader.Skip(count % 2);
  std::span<const std::uint8_t> advances;
  // Advances are optional. If too few bytes are left for all letters, none are passed on and the
  // width is estimated.
  if (reader.GetSizeLeft() >= std::size_t{2} * count) advances = reader.ReadBytes(std::size_t{2} * count);
  WriteText(reference, text, options, rect, advances);
  return true;
}

bool WMF2EMF::ConvertTransfer(std::uint16_t function, RecordReader& reader) {
  // Without a bitmap, some records have one more word, and are as long as their number says.
  const bool has_bitmap =
      function != e_meta_patblt && reader.GetSizeLeft() != std::size_t{2} * (function >> 8);
  const bool is_to_device = function == e_meta_setdibtodev;
  // These reads follow the order of the record, and what a function doesn't have is not read.
  // Moving one of them would shift the ones behind it.
  const std::uint32_t operation = is_to_device ? 0 : reader.ReadUInt32();
  const std::uint16_t usage = is_to_device || function == e_meta_stretchdib ? reader.ReadUInt16() : 0;
  const std::uint16_t row_count = is_to_device ? reader.ReadUInt16() : 0;
  const std::uint16_t first_row = is_to_device ? reader.ReadUInt16() : 0;
  Point source_size, source;
  const bool has_source_size = function == e_meta_dibstretchblt || function == e_meta_stretchdib;
  if (has_source_size) source_size = ReadBackwards(reader);
  if (function != e_meta_patblt) source = ReadBackwards(reader);
  // This is the additional word of the records without a bitmap.
  if (!has_bitmap && function != e_meta_patblt) reader.Skip(2);
  const Point size = ReadBackwards(reader), target = ReadBackwards(reader);
  if (!reader.IsSound()) return false;
  // Without a size of its own, the source is as large as the target.
  if (!has_source_size) source_size = size;
  const std::span<const std::uint8_t> bitmap = reader.ReadBytes(reader.GetSizeLeft());
  const auto info_size = static_cast<std::int64_t>(has_bitmap ? GetInfoSize(bitmap) : 0);
  // A bitmap whose header makes no sense is given up before the bounds are widened or a record is
  // written.
  if (has_bitmap && info_size == 0) return false;
  const std::int64_t bits_size = has_bitmap ? ToField(bitmap.size()) - info_size : 0;
  Cover({target.x, target.y, target.x + size.x, target.y + size.y});

  if (is_to_device) {
    // The offset of the bitmap counts the head of 8 bytes and 17 fields. The records below have 18
    // and 25, thus 80 and 108. The pixels follow their header directly, at start + info_size.
    constexpr std::int64_t start = 76;
    Write(e_emr_setdibitstodevice,
          {0, 0, -1, -1, ToField(target.x), ToField(target.y), ToField(source.x), ToField(source.y),
           ToField(size.x), ToField(size.y), start, info_size, start + info_size, bits_size, usage, first_row,
           row_count},
          bitmap);
  } else if (function == e_meta_stretchdib) {
    constexpr std::int64_t start = 80;
    Write(e_emr_stretchdibits,
          {0, 0, -1, -1, ToField(target.x), ToField(target.y), ToField(source.x), ToField(source.y),
           ToField(source_size.x), ToField(source_size.y), start, info_size, start + info_size, bits_size,
           usage, operation, ToField(size.x), ToField(size.y)},
          bitmap);
  } else {
    // The second number is 1.0 as the bits of a float, for the identity matrix of the source. The
    // source size is written for a plain transfer too, so that the bitmap starts at 108 in both
    // cases.
    constexpr std::int64_t start = 108, one = 0x3F800000;
    Write(has_source_size ? e_emr_stretchblt : e_emr_bitblt,
          {0,
           0,
           -1,
           -1,
           ToField(target.x),
           ToField(target.y),
           ToField(size.x),
           ToField(size.y),
           operation,
           ToField(source.x),
           ToField(source.y),
           one,
           0,
           0,
           one,
           0,
           0,
           0,
           usage,
           has_bitmap ? start : 0,
           info_size,
           has_bitmap ? start + info_size : 0,
           bits_size,
           ToField(source_size.x),
           ToField(source_size.y)},
          has_bitmap ? bitmap : std::span<const std::uint8_t>());
  }
  return true;
}

void WMF2EMF::ConvertObject(std::uint16_t function, RecordReader& reader) {
  // The lowest free slot is taken, as later records name objects by the slot they got. Kinds that
  // aren't converted and damaged objects take one too, or the numbers behind them would shift. The
  // handle is worked out before the list grows, which makes the iterator invalid.
  const auto free_slot = std::find(m_used_slots.begin(), m_used_slots.end(), false);
  // Handles of enhanced metafiles count from 1.
  const std::int64_t handle = free_slot - m_used_slots.begin() + 1;
  if (free_slot == m_used_slots.end()) {
    m_used_slots.push_back(true);
  } else {
    *free_slot = true;
  }
  if (function == e_meta_createpenindirect) {
    const std::uint16_t style = reader.ReadUInt16();
    const std::int16_t width = reader.ReadInt16();
    // The width has an x and a y, of which the second isn't used.
    reader.Skip(2);
    const std::uint32_t color = reader.ReadUInt32();
    if (reader.IsSound()) Write(e_emr_createpen, {handle, style, width, 0, color});
  } else if (function == e_meta_createbrushindirect) {
    const std::uint16_t style = reader.ReadUInt16();
    const std::uint32_t color = reader.ReadUInt32();
    const std::uint16_t hatch = reader.ReadUInt16();
    if (reader.IsSound()) Write(e_emr_createbrushindirect, {handle, style, color, hatch});
  } else if (function == e_meta_createfontindirect) {
    std::int16_t numbers[5];
    for (std::int16_t& number : numbers) number = reader.ReadInt16();
    // Eight single bytes of the font, which have the same order in both formats and are moved as
    // two numbers.
    const std::uint32_t flags = reader.ReadUInt32(), kind = reader.ReadUInt32();
    if (!reader.IsSound()) return;
    constexpr std::size_t max_name_length = 32;
    std::vector<std::uint8_t> name;
    // Makes a field of 32 units with 16 bits by putting a zero behind each byte: 0x41 becomes 41
    // 00. It ends with the terminating zero, and the resize below fills the rest.
    while (reader.GetSizeLeft() > 0 && name.size() < 2 * max_name_length) {
      name.push_back(reader.ReadByte());
      name.push_back(0);
      if (name.end()[-2] == 0) break;
    }
    name.resize(2 * max_name_length);
    // Keeps the largest height so far and not that of the selected font, so the bounds of text are
    // rather too wide than too narrow.
    m_font_height = std::max(m_font_height, std::abs(int{numbers[0]}));
    Write(e_emr_extcreatefontindirectw,
          {handle, numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], flags, kind}, name);
  } else if (function == e_meta_dibcreatepatternbrush) {
    constexpr std::uint16_t monochrome_style = 3;
    // 8 bytes of head and 6 fields stand in front of the bitmap.
    constexpr std::int64_t start = 32;
    const std::uint16_t style = reader.ReadUInt16(), usage = reader.ReadUInt16();
    const std::span<const std::uint8_t> bitmap = reader.ReadBytes(reader.GetSizeLeft());
    const auto info_size = static_cast<std::int64_t>(GetInfoSize(bitmap));
    // Nothing is written for an unusable bitmap, but its slot stays taken.
    if (info_size == 0) return;
    Write(style == monochrome_style ? e_emr_createmonobrush : e_emr_createdibpatternbrushpt,
          {handle, usage, start, info_size, start + info_size, ToField(bitmap.size()) - info_size}, bitmap);
  }
}

void WMF2EMF::DeleteObject(std::uint32_t slot) {
  // Frees the slot for the next object. A slot that was never given out changes nothing here,
  // though the record is still written.
  if (slot < m_used_slots.size()) m_used_slots[slot] = false;
  Write(e_emr_deleteobject, {std::int64_t{slot} + 1});
}

}  // namespace flx::PDF::EMF
