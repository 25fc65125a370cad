// The records that bring pixels, or fill a rectangle by a raster operation.
#include <algorithm>
#include <bit>
#include <cmath>

#include "Common/Exception.h"
#include "EMF2PDF/Player.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

// Ternary raster operations.
enum Operation : std::uint32_t {
  e_copy = 0x00CC0020,
  e_paint = 0x00EE0086,
  e_and = 0x008800C6,
  e_invert = 0x00660046,
  e_pattern_copy = 0x00F00021,
  e_pattern_invert = 0x005A0049,
  e_pattern_and = 0x00A000C9,
  e_target_invert = 0x00550009,
  e_blackness = 0x00000042,
  e_whiteness = 0x00FF0062,
  e_nothing = 0x00AA0029
};

// Both searches for sequences below stop after this many records, so a file full of candidates
// doesn't make each one scan the rest of it.
constexpr std::size_t s_max_looked_at = 32;

// For channels that are fully off or on, the blend gives what the bitwise operation would:
// multiply is AND (1 × 0 = 0), screen is OR, and difference is XOR (|1 − 1| = 0). e_pattern_and
// falls to the plain mode, which suits the replay in PaintThroughInversion, where the brush is
// already translucent.
GState::BlendMode GetBlendMode(std::uint32_t operation) {
  switch (operation) {
    case e_and:
      return GState::e_bl_multiply;
    case e_paint:
      return GState::e_bl_screen;
    case e_invert:
    case e_pattern_invert:
    case e_target_invert:
      return GState::e_bl_difference;
    default:
      return GState::e_bl_normal;
  }
}

// Unknown operations count as needing a bitmap. Paint then draws their bitmap if there is one, and
// else fills with the brush.
bool NeedsBitmap(std::uint32_t operation) {
  switch (operation) {
    case e_pattern_copy:
    case e_pattern_invert:
    case e_pattern_and:
    case e_target_invert:
    case e_blackness:
    case e_whiteness:
      return false;
    default:
      return true;
  }
}

// The order is top left, top right, bottom left, and users derive the fourth corner from these.
// Origin (10, 20) with size (30, 40) gives (10, 20), (40, 20), (10, 60). A negative size is kept
// and mirrors the picture.
std::array<Point, 3> ToCorners(Point origin, Point size) {
  return {origin, {origin.x + size.x, origin.y}, {origin.x, origin.y + size.y}};
}

Point ReadSize(RecordReader& reader) { return reader.ReadPoint(); }

// Places the bitmap's offsets, of which a record has four numbers.
std::optional<DIB> ReadBitmap(RecordReader& reader, bool& is_sound,
                              std::uint32_t max_row_count = UINT32_MAX) {
  // An empty result has two meanings that is_sound tells apart: true for a record that brings no
  // bitmap, false for one whose bitmap is damaged. Callers have to look at both.
  const std::uint32_t info_offset = reader.ReadUInt32(), info_size = reader.ReadUInt32();
  const std::uint32_t bits_offset = reader.ReadUInt32(), bits_size = reader.ReadUInt32();
  if (info_size == 0 || bits_size == 0) {
    is_sound = reader.IsSound();
    return std::nullopt;
  }
  const std::span<const std::uint8_t> info = reader.GetBytes(info_offset, info_size);
  const std::span<const std::uint8_t> bits = reader.GetBytes(bits_offset, bits_size);
  std::optional<DIB> dib;
  // The spans count only if both lay inside of the record, so the reader is asked before they are
  // parsed.
  if (reader.IsSound()) dib = DIB::Read(info, bits, max_row_count);
  is_sound = dib.has_value();
  return dib;
}

// The share of its area that a bitmap of two colours covers with its first.
double GetCoverage(const DIB& dib) {
  // The index of a pixel is 0 or 1 here, so the sum counts the pixels of the second colour. The
  // caller makes sure that the bitmap has one bit per pixel.
  std::uint64_t set_count = 0;
  for (int y = 0; y < dib.GetHeight(); ++y) {
    const std::span<const std::uint8_t> row = dib.GetRow(y);
    for (int x = 0; x < dib.GetWidth(); ++x) set_count += dib.GetIndex(row, x);
  }
  // With 16 of 64 pixels set, this gives 1 − 16 / 64 = 0.75. The size is multiplied as double
  // since the product of two int values could overflow.
  return 1 - static_cast<double>(set_count) / (static_cast<double>(dib.GetWidth()) * dib.GetHeight());
}

}  // namespace

bool Player::PlayBlt(std::uint32_t type, RecordReader& reader) {
  // Takes the whole record, with the 8 bytes of type and size that the reader has already passed.
  // This has to come before other reads, which would shrink the size left. PaintThroughInversion
  // compares these bytes with those of a later record.
  const std::span<const std::uint8_t> record = reader.GetBytes(0, reader.GetSizeLeft() + 8);
  reader.Skip(16);
  const Point origin = reader.ReadPoint(), size = ReadSize(reader);
  Transfer transfer;
  transfer.target = ToCorners(origin, size);
  transfer.operation = reader.ReadUInt32();
  const Point source = reader.ReadPoint();
  // Passes the six numbers of the source's matrix, the background colour and the colour usage.
  reader.Skip(24 + 4 + 4);
  bool is_sound = false;
  transfer.dib = ReadBitmap(reader, is_sound);
  if (!is_sound) return false;
  const bool has_source_size =
      type == e_emr_stretchblt || type == e_emr_alphablend || type == e_emr_transparentblt;
  // The size of the source stands behind the bitmap's offsets, so it can be read only now. A plain
  // transfer has none and takes the target's, without the sign, which would mirror the source as
  // well.
  Point source_size = has_source_size ? ReadSize(reader) : Point{std::fabs(size.x), std::fabs(size.y)};
  if (!reader.IsSound()) return false;
  if (transfer.dib && !has_source_size) {
    // The source is measured in the units of the target, so a picture that was scaled names too large a part.
    const bool fits = source.x + source_size.x <= transfer.dib->GetWidth() &&
                      source.y + source_size.y <= transfer.dib->GetHeight();
    // With a target 200 wide and a bitmap of 100 pixels, keeping 0 to 200 would let PaintImage
    // fill only the left half. The whole bitmap is stretched over the target instead.
    transfer.source = fits ? Rect(source.x, source.y, source.x + source_size.x, source.y + source_size.y)
                           : Rect(0, 0, transfer.dib->GetWidth(), transfer.dib->GetHeight());
  } else {
    transfer.source = Rect(source.x, source.y, source.x + source_size.x, source.y + source_size.y);
  }
  if (type == e_emr_alphablend) {
    // The field holds a blend function here: bits 16 to 23 are the opacity, and the top byte tells
    // of alpha in the pixels. 0x01800000 means alpha and 128 / 255, about one half. The operation
    // is then replaced, or Paint would take this number for a raster operation.
    transfer.opacity = (transfer.operation >> 16 & 0xFF) / 255.0;
    transfer.options.has_alpha = (transfer.operation >> 24) != 0;
    transfer.operation = e_copy;
  } else if (type == e_emr_transparentblt) {
    // The same field is the transparent colour here, with red in the lowest byte: 0x0000FF00 is
    // pure green.
    const std::uint32_t color = transfer.operation;
    transfer.options.color_key = {static_cast<std::uint8_t>(color), static_cast<std::uint8_t>(color >> 8),
                                  static_cast<std::uint8_t>(color >> 16)};
    transfer.operation = e_copy;
  }
  // When the sequence isn't recognised, nothing has been drawn and m_next is unmoved, so the
  // record is painted by itself below. While records of a sequence are replayed, m_is_interpreting
  // keeps them from starting another.
  if (type == e_emr_bitblt && transfer.operation == e_pattern_invert && !transfer.dib && !m_is_interpreting &&
      PaintThroughInversion(record))
    return true;
  return Paint(transfer);
}

bool Player::PlayPlgBlt(RecordReader& reader) {
  reader.Skip(16);
  Transfer transfer;
  transfer.operation = e_copy;
  // The record gives the corners in the order that Transfer keeps them, so a turned or slanted
  // target needs no further work.
  for (Point& corner : transfer.target) corner = reader.ReadPoint();
  const Point source = reader.ReadPoint(), size = ReadSize(reader);
  transfer.source = Rect(source.x, source.y, source.x + size.x, source.y + size.y);
  reader.Skip(24 + 4 + 4);
  bool is_sound = false;
  transfer.dib = ReadBitmap(reader, is_sound);
  return is_sound && Paint(transfer);
}

bool Player::ReadDIBits(std::uint32_t type, RecordReader& reader, Transfer& transfer) {
  reader.Skip(16);
  const Point origin = reader.ReadPoint(), source = reader.ReadPoint(), source_size = ReadSize(reader);
  // Only some rows of the bitmap may be there.
  std::uint32_t first_row = 0, row_count = UINT32_MAX;
  if (type == e_emr_setdibitstodevice) {
    // The number of rows is needed to read the bitmap but stands behind its offsets. A copy of the
    // reader looks ahead, past 16 bytes of offsets and 4 of usage, and leaves the position of the
    // original alone.
    RecordReader rows = reader;
    rows.Skip(20);
    first_row = rows.ReadUInt32();
    row_count = rows.ReadUInt32();
  }
  bool is_sound = false;
  transfer.dib = ReadBitmap(reader, is_sound, row_count);
  reader.Skip(4);
  // The rows that are there start at first_row, so the source moves by that: with a first row of
  // 10, row 10 of the picture is row 0 of the data.
  transfer.source =
      Rect(source.x, source.y - first_row, source.x + source_size.x, source.y - first_row + source_size.y);
  if (type == e_emr_stretchdibits) {
    transfer.operation = reader.ReadUInt32();
    transfer.target = ToCorners(origin, ReadSize(reader));
  } else {
    transfer.operation = e_copy;
    transfer.target = ToCorners(origin, source_size);
  }
  // The source of such a bitmap is measured from its lower edge, while PaintImage counts from the
  // top. In a height of 100, rows 10 to 30 become 70 to 90. The two ends swap, so that y1 stays
  // the smaller one.
  if (transfer.dib && transfer.dib->IsBottomUp()) {
    const double height = transfer.dib->GetHeight();
    transfer.source = Rect(transfer.source.x1, height - transfer.source.y2, transfer.source.x2,
                           height - transfer.source.y1);
  }
  return is_sound && reader.IsSound();
}

bool Player::PlayDIBits(std::uint32_t type, RecordReader& reader) {
  Transfer transfer;
  if (!ReadDIBits(type, reader, transfer)) return false;
  // An OR with a mask may be the first half of a pair. If no fitting picture follows, the mask is
  // painted like other bitmaps.
  if (type == e_emr_stretchdibits && transfer.operation == e_paint && transfer.dib &&
      (transfer.dib->GetBitCount() == 1 || transfer.dib->IsGray()) && !m_is_interpreting &&
      PaintMaskedPair(transfer))
    return true;
  return Paint(transfer);
}

bool Player::CreatePatternBrush(std::uint32_t type, RecordReader& reader) {
  const std::uint32_t index = reader.ReadUInt32();
  reader.Skip(4);
  bool is_sound = false;
  const std::optional<DIB> dib = ReadBitmap(reader, is_sound);
  // A missing bitmap and a damaged one both leave dib empty, so is_sound needs no look here.
  FLX_CHECK(dib, "EMR_CREATEDIBPATTERNBRUSHPT contains out of bounds bitmap records.");
  Brush brush;
  brush.kind = type == e_emr_createmonobrush ? Brush::Kind::e_monochrome : Brush::Kind::e_bitmap;
  // The brush gets its own copy of the bytes and so doesn't depend on how long the record's stay
  // in memory.
  brush.bitmap_info.assign(dib->GetInfo().begin(), dib->GetInfo().end());
  brush.bitmap_bits.assign(dib->GetBits().begin(), dib->GetBits().end());
  return m_objects.Put(index, std::make_shared<const Brush>(std::move(brush)));
}

bool Player::Paint(const Transfer& transfer) {
  if (transfer.operation == e_nothing) return true;
  return transfer.dib && NeedsBitmap(transfer.operation) ? PaintImage(transfer) : FillTarget(transfer);
}

bool Player::FillTarget(const Transfer& transfer) {
  const auto& [top_left, top_right, bottom_left] = transfer.target;
  FormPath path = StartPath();
  // The fourth corner completes the parallelogram: (40, 20) + (10, 60) − (10, 20) = (40, 60). The
  // order runs around the shape, or its edges would cross.
  const Point corners[] = {top_left, top_right, top_right + bottom_left - top_left, bottom_left};
  path.AddPolygon(corners);
  const GState::BlendMode blend_mode = GetBlendMode(transfer.operation);
  if (transfer.operation == e_blackness) return m_painter.Fill(m_dc, path, Mix{ColorPt(0, 0, 0)});
  if (transfer.operation == e_whiteness) return m_painter.Fill(m_dc, path, Mix{ColorPt(1, 1, 1)});
  // The difference to white is 1 minus what is there, which inverts the target without regard to
  // the brush.
  if (transfer.operation == e_target_invert)
    return m_painter.Fill(m_dc, path, Mix{ColorPt(1, 1, 1), blend_mode});
  return m_painter.FillWithBrush(m_dc, path, blend_mode);
}

bool Player::PaintImage(const Transfer& transfer) {
  const DIB& dib = *transfer.dib;
  const Rect& source = transfer.source;
  const Point size{source.x2 - source.x1, source.y2 - source.y1};
  // An empty source shows nothing, and place() below would divide by zero. The size may be
  // negative for a mirrored source, hence the min and max that follow.
  if (size.x == 0 || size.y == 0) return true;
  // The part of the bitmap that is asked for, in whole pixels.
  const auto clip = [](double value, int limit) {
    return static_cast<int>(std::clamp<double>(value, 0, limit));
  };
  PixelRect part;
  // Of a source from 90 to 120 in a bitmap 100 wide, this leaves x = 90 and a width of 100 − 90 =
  // 10.
  part.x = clip(std::min(source.x1, source.x2), dib.GetWidth());
  part.y = clip(std::min(source.y1, source.y2), dib.GetHeight());
  part.width = clip(std::max(source.x1, source.x2), dib.GetWidth()) - part.x;
  part.height = clip(std::max(source.y1, source.y2), dib.GetHeight()) - part.y;
  if (part.width <= 0 || part.height <= 0) return true;
  const bool is_cut = part.width < dib.GetWidth() || part.height < dib.GetHeight();
  // A bitmap that is an image file isn't cut by pixels. It is placed as a whole, and the clip
  // below hides what lies outside of the target.
  const bool needs_clip = is_cut && dib.IsImageFile();
  if (needs_clip) part = {0, 0, dib.GetWidth(), dib.GetHeight()};

  const Matrix2D& to_form = m_dc.mapping.GetToForm();
  const Point top_left = to_form * transfer.target[0];
  const Point right = to_form * transfer.target[1] - top_left, down = to_form * transfer.target[2] - top_left;
  // Carries a pixel position to the form, by its share of the source. Since it uses the full
  // source and not the clipped part, a part that was cut down still lands where it belongs.
  const auto place = [&](double x, double y) {
    return top_left + right * ((x - source.x1) / size.x) + down * ((y - source.y1) / size.y);
  };
  // An image in PDF fills the unit square with its lower left corner at the origin. So the matrix
  // starts at the bottom left and leads from there to the bottom right and the top left.
  const Point start = place(part.x, part.y + part.height),
              end = place(part.x + part.width, part.y + part.height);
  const Point top = place(part.x, part.y);
  const Matrix2D matrix(end.x - start.x, end.y - start.y, top.x - start.x, top.y - start.y, start.x, start.y);
  constexpr double largest = 1e9;
  for (const double value : {matrix.m_a, matrix.m_b, matrix.m_c, matrix.m_d, matrix.m_h, matrix.m_v}) {
    // The negated comparison also catches NaN. This is the one failure of the method, and it comes
    // before anything is drawn, so callers may fall back to another way.
    if (!(std::fabs(value) < largest)) return false;
  }

  const ClipRegion old_clip = needs_clip ? m_dc.clip : ClipRegion();
  if (needs_clip) {
    const Polygon corners = {top_left, top_left + right, top_left + right + down, top_left + down};
    m_dc.clip.Combine(ClipRegion({corners}, true, m_budget), RegionMode::e_and, m_target, m_budget);
  }
  if (m_painter.Start(m_dc)) {
    const Image image = m_images.Create(dib, part, transfer.options);
    // A stencil stands for a whole inversion sequence, so the operation of its own record doesn't
    // choose the blend mode.
    const auto blend_mode =
        transfer.options.is_stencil ? GState::e_bl_normal : GetBlendMode(transfer.operation);
    m_painter.WriteImage(m_dc, image, matrix, blend_mode, transfer.opacity);
  }
  if (needs_clip) m_dc.clip = old_clip;
  return true;
}

// --- Sequences

// A mask that makes room, and then the picture that is put there.
bool Player::PaintMaskedPair(const Transfer& mask) {
  // Where the mask is white, OR gives white and the AND that follows leaves the picture. Where it
  // is black, OR keeps the target, and a white part of the picture keeps it again. One masked copy
  // has the same result.
  std::size_t position = m_next;
  for (std::size_t i = 0; i < s_max_looked_at; ++i) {
    const auto record = ReadRecord(position);
    // A change of the viewport would put equal coordinates at another place, so the targets could
    // no longer be compared.
    if (!record || record->type == e_emr_eof || record->type == e_emr_setviewportextex ||
        record->type == e_emr_setviewportorgex)
      return false;
    if (record->type != e_emr_stretchdibits) {
      position = record->next;
      continue;
    }
    Transfer picture;
    RecordReader reader(record->bytes);
    // The first bitmap of this record type decides. It must cover the same source and target as
    // the mask at the same pixel size, or the pair is given up.
    if (!ReadDIBits(record->type, reader, picture) || !picture.dib || picture.operation != e_and ||
        !picture.source.IsEqual(mask.source) || picture.target != mask.target ||
        picture.dib->GetWidth() != mask.dib->GetWidth() ||
        picture.dib->GetHeight() != mask.dib->GetHeight() || picture.dib->GetBitCount() == 1)
      return false;
    picture.operation = e_copy;
    picture.options.mask = mask.dib;
    if (!PaintImage(picture)) return false;
    // The records in between still have to take effect. The flag keeps them from starting a
    // sequence, which could move m_next beyond position, where this loop would miss its end. Their
    // reading succeeded in the search above, so the result holds a value.
    m_is_interpreting = true;
    while (m_next != position) {
      const auto between = ReadRecord(m_next);
      m_next = between->next;
      PlayRecord(*between);
    }
    m_is_interpreting = false;
    // Goes past the picture, which has been drawn already.
    m_next = record->next;
    return true;
  }
  return false;
}

// Inverts an area with the brush, changes a part of it, and inverts it again: only the part has changed then.
bool Player::PaintThroughInversion(std::span<const std::uint8_t> first) {
  // 8 bytes of head, 16 of bounds, and 16 of origin and size stand in front of the operation.
  constexpr std::size_t operation_offset = 40;
  std::vector<Record> between;
  std::optional<Record> last;
  bool has_fill = false;
  std::size_t position = m_next;
  while (!last && between.size() < s_max_looked_at) {
    const auto record = ReadRecord(position);
    if (!record || record->type == e_emr_eof || record->type == e_emr_setviewportextex ||
        record->type == e_emr_setviewportorgex)
      return false;
    position = record->next;
    if (record->type == e_emr_bitblt) {
      const std::uint32_t operation = RecordReader(record->bytes, operation_offset).ReadUInt32();
      // One AND with the brush may be the change in the middle. Another transfer is taken for the
      // closing inversion and is checked below.
      if (operation != e_pattern_and || has_fill) {
        last = record;
        break;
      }
      has_fill = true;
    }
    between.push_back(*record);
  }
  // Where it happens, and how; the bounds in front may differ.
  constexpr std::size_t start = 24, end = 52;
  // Bytes 24 to 52 hold the target's origin and size, the operation and the source's origin. They
  // must agree, or the second inversion wouldn't undo the first.
  if (!last || between.empty() || last->bytes.size() != first.size() || first.size() < end ||
      !std::equal(first.begin() + start, first.begin() + end, last->bytes.begin() + start))
    return false;

  if (between.size() == 1) {
    Transfer mask;
    RecordReader reader(between[0].bytes);
    if (between[0].type != e_emr_stretchdibits || !ReadDIBits(between[0].type, reader, mask) || !mask.dib ||
        mask.operation != e_and || mask.dib->GetBitCount() != 1)
      return false;
    // With target D and brush P, a mask bit of 1 gives D ^ P ^ P = D, and a bit of 0 gives 0 ^ P =
    // P. So the brush shows where the mask is 0, which a stencil does in one step.
    mask.options.is_stencil = true;
    if (!PaintImage(mask)) return false;
    m_next = position;
    return true;
  }
  const auto is_pattern = [](const Record& record) { return record.type == e_emr_createdibpatternbrushpt; };
  const auto pattern = std::find_if(between.begin(), between.end(), is_pattern);
  if (pattern == between.end()) return false;
  // The pattern lets a part of the pixels through, which stands for a translucent colour.
  RecordReader reader(pattern->bytes);
  const std::uint32_t index = reader.ReadUInt32();
  reader.Skip(4);
  bool is_sound = false;
  const std::optional<DIB> dib = ReadBitmap(reader, is_sound);
  if (!dib || dib->GetBitCount() != 1 || !dib->IsIndexed()) return false;
  Brush brush;
  brush.color = m_dc.brush->color;
  // Zero bits of the pattern end up as the brush's colour and the others keep the target. The
  // share of zeros is thus the opacity: 4 set pixels of 16 give 0.75.
  brush.opacity = GetCoverage(*dib);
  const GdiObject translucent = std::make_shared<const Brush>(std::move(brush));
  // Continues behind the closing inversion, since the replay below stands for the whole sequence.
  m_next = position;
  m_is_interpreting = true;
  for (const Record& record : between) {
    if (&record != &*pattern) {
      PlayRecord(record);
      continue;
    }
    constexpr std::uint32_t copy_pen = 13;
    // The translucent brush takes the index of the pattern, so records that select it later get
    // this one. The drawing mode becomes a plain copy, because the opacity now does the work of
    // the AND.
    m_objects.Put(index, translucent);
    m_dc.rop2 = copy_pen;
  }
  m_is_interpreting = false;
  return true;
}

}  // namespace flx::PDF::EMF
