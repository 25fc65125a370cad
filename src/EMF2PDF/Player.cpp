/*
 * Plays the records of an enhanced metafile in their order, each of which may change the drawing
 * state or paint with it. ReadHeader has to come first: it works out the Device, whose matrix
 * takes the picture's pixels to the target, and the Player keeps a reference to that. Play cuts
 * the data into records, PlayRecord contains their failures, and Dispatch changes m_dc itself or
 * passes the record on to the method for its kind. Saved copies of m_dc wait in m_saved, and lines
 * that follow each other are held back until a record of another kind arrives.
 */
#include "EMF2PDF/Player.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

// Each kept save is a full copy of the state, so this bounds the memory that they take.
constexpr std::size_t s_max_saves = 65536;

// Where the pixels of the picture's device lie that it covers.
Rect ReadFrame(const Rect& bounds, Rect frame, const Device& device) {
  // The frame is given in hundredths of a millimetre. With 1920 pixels on 480 millimetres, one
  // unit is 1920 / 480 / 100 = 0.04 pixels, so a frame 10000 units wide covers 400 pixels.
  if (device.millimeters.x != 0 && device.millimeters.y != 0) {
    const Point scale{device.pixels.x / device.millimeters.x / 100,
                      device.pixels.y / device.millimeters.y / 100};
    frame = Rect(frame.x1 * scale.x, frame.y1 * scale.y, frame.x2 * scale.x, frame.y2 * scale.y);
    frame.Normalize();
    if (frame.x1 < frame.x2 && frame.y1 < frame.y2) return frame;
  }
  // Without a usable frame the bounds serve instead. They are made at least one pixel wide and
  // high, because ReadHeader divides by both.
  frame = bounds;
  frame.Normalize();
  return {frame.x1, frame.y1, std::max(frame.x2, frame.x1 + 1), std::max(frame.y2, frame.y1 + 1)};
}

[[noreturn]] void RefuseHeader(const char* condition, const char* message) {
  throw Common::Exception(condition, __LINE__, __FILE__, "flx::PDF::EMF::EMF_ConvertBase::Process_EMR_HEADER",
                          message);
}

}  // namespace

Device ReadHeader(std::span<const std::uint8_t> data, const EMFConvertParams& params) {
  constexpr std::uint32_t signature = 0x464D4520, version = 0x00010000;
  constexpr std::size_t smallest_header = 88;
  RecordReader reader(data, 0);
  const bool is_header = reader.ReadUInt32() == e_emr_header;
  const std::uint32_t size = reader.ReadUInt32();
  // Declarators are evaluated from left to right, so the bounds are read before the frame, as they
  // lie in the data. As arguments of one function call the two reads would have no fixed order.
  const Rect bounds = reader.ReadRect(), frame = reader.ReadRect();
  if (!is_header || reader.ReadUInt32() != signature)
    RefuseHeader("m_signature == 0x464D4520", "EMR_HEADER Signature field is not 0x464D4520 (' FME')");
  if (reader.ReadUInt32() != version)
    RefuseHeader("m_version == 0x00010000", "EMR_HEADER Version field is not 0x00010000");
  FLX_CHECK(data.size() >= smallest_header && size >= smallest_header, "The header of the metafile is cut off");
  // The 8 bytes of type and size, 32 of rectangles, 8 of signature and version, these 24 and the
  // 16 of the two points below make up the 88 of smallest_header.
  reader.Skip(24);
  Device device;
  device.pixels = reader.ReadPoint();
  device.millimeters = reader.ReadPoint();

  const Rect pixels = ReadFrame(bounds, frame, device);
  // Some programs leave out the record that turns the y axis upwards. All that they draw then lies above the
  // frame, at the height at which it should lie in it.
  const double middle = (bounds.y1 + bounds.y2) / 2;
  // For a frame from 0 to 100 and bounds from -80 to -20, the middle is -50. That lies above the
  // frame, and its mirror image 50 lies within, so the picture counts as upside down.
  device.is_upside_down = middle < pixels.y1 && -middle > pixels.y1 && -middle < pixels.y2;
  // The lower limit keeps the scales above zero when the target has no extent.
  const Point target{std::max(std::fabs(params.m_target.x2 - params.m_target.x1), 0.01),
                     std::max(std::fabs(params.m_target.y2 - params.m_target.y1), 0.01)};
  Point scale{target.x / (pixels.x2 - pixels.x1), target.y / (pixels.y2 - pixels.y1)};
  if (params.m_keep_aspect) {
    // A given resolution fixes the scale whatever the target's size: 96 dpi gives 0.75 points per
    // pixel. Otherwise the smaller scale wins, so that all fits: 400 by 400 pixels on a target of
    // 200 by 100 get min(0.5, 0.25) = 0.25.
    scale.x = scale.y = params.m_dpi != 0 ? 72.0 / params.m_dpi : std::min(scale.x, scale.y);
  }
  // Half of what is left over, which centres the picture: in the example above (200 - 100) / 2 =
  // 50 on either side. It is negative when a fixed resolution makes the picture larger than the
  // target.
  const Point offset{(target.x - (pixels.x2 - pixels.x1) * scale.x) / 2,
                     (target.y - (pixels.y2 - pixels.y1) * scale.y) / 2};
  // Pixels count downwards and the form upwards, hence the negative scale. The top pixels.y1 lands
  // at target.y - offset.y, and the bottom pixels.y2 at offset.y.
  device.to_form = Matrix2D(scale.x, 0, 0, -scale.y, offset.x - scale.x * pixels.x1,
                            target.y - offset.y + scale.y * pixels.y1);
  // Keeps a pixel visible in pictures that are scaled down a lot. At a scale of 0.1 it becomes
  // 0.25, and a cosmetic pen of width 1, which would be 0.1, is raised to 0.25 as well.
  device.visible_pixel = Common::Clip(scale.x, 0.25, 0.75);
  device.thinnest_line = std::max(device.visible_pixel, params.m_cosmetic_pen_width * scale.x);
  return device;
}

// The device and the params are kept by reference and must outlive the player. m_painter takes
// m_budget, and m_text takes m_painter, so the header has to go on declaring them in this order.
Player::Player(SDF::SDFDoc& doc, ElementWriter& writer, MetafileFonts& fonts, const Device& device,
               std::span<const std::uint8_t> data, EMFConvertParams& params)
    : m_doc(doc),
      m_params(params),
      m_data(data),
      m_device(device),
      m_target(0, 0, std::fabs(params.m_target.x2 - params.m_target.x1),
               std::fabs(params.m_target.y2 - params.m_target.y1)),
      m_images(doc, data.size()),
      m_painter(doc, writer, device, m_budget),
      m_text(m_painter, fonts, m_budget),
      m_dc(device) {
  constexpr std::uint32_t white_brush = 0x80000000, black_pen = 0x80000007, system_font = 0x8000000D;
  // The painter dereferences the state's pen and brush without a test, so they have to be there
  // before the first record is played.
  for (const std::uint32_t index : {white_brush, black_pen, system_font}) Select(index);
}

std::optional<Player::Record> Player::ReadRecord(std::size_t position) const {
  RecordReader reader(m_data, position);
  Record record;
  record.type = reader.ReadUInt32();
  const std::uint32_t size = reader.ReadUInt32();
  // IsSound is tested before the subtraction: once both numbers could be read, the position lies
  // within the data and the difference can't wrap around. A record holds at least its own type and
  // size, 8 bytes, so next always moves forward and Play comes to an end.
  if (!reader.IsSound() || size < 8 || size > m_data.size() - position) return std::nullopt;
  record.bytes = m_data.subspan(position, size);
  record.next = position + size;
  return record;
}

void Player::Play() {
  while (const auto record = ReadRecord(m_next)) {
    // Set before the record is played, so that a method which changes m_next decides where the
    // loop goes on.
    m_next = record->next;
    PlayRecord(*record);
    if (record->type == e_emr_eof) break;
  }
  if (!FlushLines()) ++m_skipped_count;
  // A path that was begun but never ended is closed off here and painted with the pen only.
  if (!m_bracket) return;
  EndBracket();
  PaintSavedPath(true, false);
}

void Player::PlayRecord(const Record& record) {
  // Other records may change the pen or paint over the lines, so lines that wait have to be
  // painted before them.
  if (record.type != e_emr_lineto && record.type != e_emr_movetoex && !FlushLines()) ++m_skipped_count;
  RecordReader reader(record.bytes);
  // Running into a limit or out of memory ends the whole conversion; other library exceptions cost
  // only this record. The first two handlers must stay ahead of the general one, as the first that
  // matches is taken.
  try {
    if (!Dispatch(record.type, reader)) ++m_skipped_count;
  } catch (const LimitException&) {
    throw;
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    ++m_skipped_count;
  }
}

bool Player::Dispatch(std::uint32_t type, RecordReader& reader) {
  // Of most records. Those that have more see to it themselves.
  const RecordReader start = reader;
  // Only a look ahead: the reader is set back below, so each case reads its record from the start,
  // and a colour comes from the same four bytes as value.
  const std::uint32_t value = reader.ReadUInt32();
  const bool has_value = reader.IsSound();
  reader = start;
  Mapping& mapping = m_dc.mapping;
  switch (type) {
    // Case ranges are an extension of GCC and Clang. They rest on the numbers of the record types,
    // so a type added to the enumeration within a range is caught by it.
    case e_emr_polybezier ... e_emr_polypolygon:
    case e_emr_anglearc ... e_emr_pie:
    case e_emr_lineto ... e_emr_polydraw:
    case e_emr_beginpath ... e_emr_strokepath:
    case e_emr_selectclippath:
    case e_emr_abortpath:
    case e_emr_polybezier16 ... e_emr_polydraw16:
      return PlayPathRecord(type, reader);
    case e_emr_selectobject ... e_emr_deleteobject:
    case e_emr_extcreatefontindirectw:
    case e_emr_createmonobrush ... e_emr_extcreatepen:
      return PlayObjectRecord(type, reader);
    case e_emr_setwindowextex ... e_emr_setviewportorgex:
    case e_emr_setbrushorgex: {
      const Point point = reader.ReadPoint();
      if (!reader.IsSound()) return false;
      if (type == e_emr_setwindowextex) mapping.SetWindowExtent(point);
      if (type == e_emr_setwindoworgex) mapping.SetWindowOrigin(point);
      if (type == e_emr_setviewportextex) mapping.SetViewportExtent(point);
      if (type == e_emr_setviewportorgex) mapping.SetViewportOrigin(point);
      if (type == e_emr_setbrushorgex) m_dc.brush_origin = point;
      return true;
    }
    case e_emr_header:
    case e_emr_eof:
      return true;
    case e_emr_setpixelv:
      return SetPixel(reader);
    case e_emr_setmapmode:
      return has_value && mapping.SetMapMode(value);
    case e_emr_setbkmode:
      m_dc.is_opaque = value == 2;
      return has_value;
    case e_emr_setpolyfillmode:
      m_dc.is_winding = value == 2;
      return has_value;
    case e_emr_setrop2:
      m_dc.rop2 = value;
      return has_value;
    // Accepted, but nothing is kept of it.
    case e_emr_setstretchbltmode:
      return has_value;
    case e_emr_settextalign:
      m_dc.text_align = value;
      return has_value;
    case e_emr_settextcolor:
      if (has_value) m_dc.text_color = reader.ReadColor();
      return has_value;
    case e_emr_setbkcolor:
      if (has_value) m_dc.background_color = reader.ReadColor();
      return has_value;
    case e_emr_offsetcliprgn: {
      const Point offset = reader.ReadPoint();
      if (!reader.IsSound()) return false;
      const Matrix2D& to_form = mapping.GetToForm();
      // The offset is a distance, so the shift of the matrix must not count. With a scale of 0.5
      // and a shift of 100, an offset of 10 gives 105 - 100 = 5.
      m_dc.clip.Move(to_form * offset - to_form * Point{}, m_budget);
      return true;
    }
    case e_emr_movetoex: {
      const Point point = reader.ReadPoint();
      if (!reader.IsSound()) return false;
      m_dc.position = point;
      if (m_bracket) {
        // The mapping may have changed since the path was begun, and each point goes by the
        // mapping in force when it is added.
        m_bracket->SetTransform(mapping.GetToForm());
        m_bracket->MoveTo(point);
      }
      return true;
    }
    case e_emr_setmetargn:
      // The clip moves into the meta region and is then lifted. Combining has to come first, while
      // m_dc.clip still holds it.
      m_dc.meta_region.Combine(m_dc.clip, RegionMode::e_and, m_target, m_budget);
      m_dc.clip = ClipRegion();
      return true;
    case e_emr_excludecliprect:
      return ClipToRect(reader, RegionMode::e_diff);
    case e_emr_intersectcliprect:
      return ClipToRect(reader, RegionMode::e_and);
    case e_emr_scaleviewportextex:
    case e_emr_scalewindowextex: {
      const double x = reader.ReadInt32(), x_divisor = reader.ReadInt32();
      const double y = reader.ReadInt32(), y_divisor = reader.ReadInt32();
      if (!reader.IsSound()) return false;
      if (type == e_emr_scaleviewportextex) {
        mapping.ScaleViewportExtent({x, y}, {x_divisor, y_divisor});
      } else {
        mapping.ScaleWindowExtent({x, y}, {x_divisor, y_divisor});
      }
      return true;
    }
    case e_emr_savedc:
      Save();
      return true;
    case e_emr_restoredc:
      Restore(static_cast<std::int32_t>(value));
      return has_value;
    case e_emr_setworldtransform: {
      const Matrix2D matrix = reader.ReadMatrix();
      // Tested before SetWorld, so a matrix that was cut off never reaches the mapping.
      return reader.IsSound() && mapping.SetWorld(matrix);
    }
    case e_emr_modifyworldtransform:
      return ModifyWorld(reader);
    case e_emr_setarcdirection:
      m_dc.is_clockwise = value == 2;
      return has_value;
    case e_emr_setmiterlimit:
      m_dc.miter_limit = value;
      return has_value;
    case e_emr_fillrgn: {
      reader.Skip(16);
      const std::uint32_t size = reader.ReadUInt32();
      const GdiObject brush = m_objects.Find(reader.ReadUInt32());
      // Null when the index holds something other than a brush; the record is then skipped.
      const auto* const found = std::get_if<std::shared_ptr<const Brush>>(&brush);
      return found && PaintRegion(reader, size, *found);
    }
    case e_emr_framergn:
      return FrameRegion(reader);
    case e_emr_paintrgn: {
      reader.Skip(16);
      const std::uint32_t size = reader.ReadUInt32();
      return PaintRegion(reader, size, m_dc.brush);
    }
    case e_emr_extselectcliprgn:
      return ClipToRegion(reader);
    case e_emr_bitblt:
    case e_emr_stretchblt:
    case e_emr_maskblt:
    case e_emr_alphablend:
    case e_emr_transparentblt:
      return PlayBlt(type, reader);
    case e_emr_plgblt:
      return PlayPlgBlt(reader);
    case e_emr_setdibitstodevice:
    case e_emr_stretchdibits:
      return PlayDIBits(type, reader);
    case e_emr_exttextouta:
    case e_emr_exttextoutw:
      return m_text.PlayString(m_dc, reader, type == e_emr_exttextoutw, GetBracket());
    case e_emr_polytextouta:
    case e_emr_polytextoutw:
      return m_text.PlayStrings(m_dc, reader, type == e_emr_polytextoutw, GetBracket());
    case e_emr_smalltextout:
      return m_text.PlaySmallString(m_dc, reader, GetBracket());
    case e_emr_gdicomment:
      ReadComment(reader);
      return true;
    case e_emr_extescape:
      // Orders to a printer.
      return true;
    default:
      // The table starts with type 1 at index 0, and the test keeps other numbers from reaching
      // outside it. Unknown records don't count as skipped.
      if (m_params.m_count_unhandled && type >= 1 && type <= e_emr_last)
        ++m_params.m_unhandled_counts[type - 1];
      return true;
  }
}

// Newer programs write records of another kind, EMF+, into comments. Most write all twice, for those who
// don't read them.
void Player::ReadComment(RecordReader& reader) {
  constexpr std::uint32_t signature = 0x2B464D45, smallest_record = 12;
  constexpr std::uint32_t header = 0x4001, clear = 0x4009, draw_string = 0x401C;
  constexpr std::uint32_t draw_driver_string = 0x4036, stroke_fill_path = 0x4037;
  reader.Skip(4);
  // Comments of other kinds end here without counting as a failure.
  if (reader.ReadUInt32() != signature) return;
  for (;;) {
    const std::uint32_t type = reader.ReadUInt16(), flags = reader.ReadUInt16(), size = reader.ReadUInt32();
    if (!reader.IsSound() || size < smallest_record) return;
    // Bit 0 of the flags tells whether the ordinary records draw the same picture.
    // HasUnreadDrawings weighs that against m_has_new_drawings, which stays set once any comment
    // held a drawing.
    if (type == header) m_repeats_drawings = flags & 1;
    m_has_new_drawings |=
        (type >= clear && type <= draw_string) || type == draw_driver_string || type == stroke_fill_path;
    // Type, flags and size, 8 bytes, have been read already. The size is at least 12 here, so this
    // can't wrap around.
    reader.Skip(size - 8);
  }
}

// Saves beyond the limit are counted, so that the restores that belong to them can be matched and
// don't use up kept ones.
void Player::Save() {
  if (m_saved.size() < s_max_saves) {
    m_saved.push_back(m_dc);
  } else {
    ++m_lost_saves;
  }
}

void Player::Restore(std::int32_t level) {
  // Only levels relative to the current one are in use.
  if (level >= 0) return;
  // Widened before the sign is changed, because the smallest 32-bit number has no positive
  // counterpart.
  std::uint64_t count = -std::int64_t{level};
  // Lost saves are the newest and go first. With 2 of them, a level of -3 uses up both and then
  // restores the newest kept state. What the lost ones held can't be brought back, so a level of
  // -1 would leave m_dc as it is.
  const std::uint64_t lost = std::min(count, m_lost_saves);
  m_lost_saves -= lost;
  // A level deeper than all saves ends at the oldest one.
  count = std::min<std::uint64_t>(count - lost, m_saved.size());
  if (count == 0) return;
  const std::size_t rest = m_saved.size() - count;
  m_dc = m_saved[rest];
  m_saved.erase(m_saved.begin() + static_cast<std::ptrdiff_t>(rest), m_saved.end());
}

bool Player::ModifyWorld(RecordReader& reader) {
  const Matrix2D matrix = reader.ReadMatrix();
  const std::uint32_t mode = reader.ReadUInt32();
  if (!reader.IsSound()) return false;
  Mapping& mapping = m_dc.mapping;
  // The cases borrow the numbers of record types. In their order they reset the world matrix,
  // apply the new one before it, apply it after, or put it in its place. Points stand to the right
  // of a matrix, so the right factor acts first.
  switch (mode) {
    case e_emr_header:
      return mapping.SetWorld({});
    case e_emr_polybezier:
      return mapping.SetWorld(mapping.GetWorld() * matrix);
    case e_emr_polygon:
      return mapping.SetWorld(matrix * mapping.GetWorld());
    case e_emr_polyline:
      return mapping.SetWorld(matrix);
    default:
      return false;
  }
}

// An index that holds none of the three leaves the state as it is and still counts as played. The
// state shares ownership, so a selected object outlives its removal from m_objects.
bool Player::Select(std::uint32_t index) {
  const GdiObject object = m_objects.Find(index);
  if (const auto* const pen = std::get_if<std::shared_ptr<const Pen>>(&object)) m_dc.pen = *pen;
  if (const auto* const brush = std::get_if<std::shared_ptr<const Brush>>(&object)) m_dc.brush = *brush;
  if (const auto* const font = std::get_if<std::shared_ptr<const LogFont>>(&object)) m_dc.font = *font;
  return true;
}

bool Player::PlayObjectRecord(std::uint32_t type, RecordReader& reader) {
  // These get the reader untouched, since they read their index themselves.
  if (type == e_emr_createmonobrush || type == e_emr_createdibpatternbrushpt)
    return CreatePatternBrush(type, reader);
  const std::uint32_t index = reader.ReadUInt32();
  GdiObject object;
  switch (type) {
    case e_emr_selectobject:
      return reader.IsSound() && Select(index);
    case e_emr_createpen:
      object = ReadPen(reader);
      break;
    case e_emr_createbrushindirect:
      object = ReadBrush(reader);
      break;
    case e_emr_extcreatefontindirectw:
      object = ReadFont(reader);
      break;
    case e_emr_extcreatepen:
      object = ReadExtendedPen(reader);
      break;
    // What arrives here is the deletion: the object stays empty and replaces the one at the index.
    default:
      break;
  }
  // An object whose record was cut off isn't stored, and whatever the index held before remains.
  return reader.IsSound() && m_objects.Put(index, std::move(object));
}

}  // namespace flx::PDF::EMF
