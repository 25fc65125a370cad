/*
 * Plays text records: it reads a string with its reference point, options and advances, lays the
 * letters out along a baseline in units of the em, and then paints them or appends their outlines
 * to a path. The different record layouts all end in the same drawing step, so they differ merely
 * in how they fill the string. Drawing can move the current position of the device context, and it
 * replaces the clip for a while, restoring it before it returns. The order of painting is
 * rectangle, background, letters, then underline and strikeout.
 */
#include "EMF2PDF/TextOutput.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <span>

#include "EMF2PDF/GdiObjects.h"
#include "EMF2PDF/Painter.h"
#include "EMF2PDF/RecordReader.h"
#include "PDF/Font/GlyphOutline.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

// Flags of the text alignment.
constexpr std::uint32_t s_updates_position = 1, s_horizontal = 6, s_right = 2, s_center = 6, s_vertical = 24,
                        s_bottom = 8, s_baseline = 24;
// In this mode letters go through the whole mapping; in any other they keep their shape and take
// just their size from it.
constexpr std::uint32_t s_advanced_mode = 2;
constexpr double s_default_font_pixels = 16;

// Leaves out the translation, as directions and lengths have no place.
Point MapVector(const Matrix2D& matrix, Point vector) {
  return {matrix.m_a * vector.x + matrix.m_c * vector.y, matrix.m_b * vector.x + matrix.m_d * vector.y};
}

}  // namespace

// Letters on a line. Lengths are parts of the em.
struct TextOutput::Layout {
  struct Letter {
    char16_t code = 0;
    Point position;
    // Of the font.
    double width = 0;
  };

  std::vector<Letter> letters;
  // Where a further letter would stand on the x axis, which includes the advance of the last one.
  double width = 0;
  // From the space whose unit is the em, with y growing upwards and the origin at the start of the baseline.
  Matrix2D to_form;
};

// Reads the fixed part of 40 bytes. Characters and advances are fetched by offset, which doesn't
// move the reader; it then stands at the next fixed part, as PlayStrings needs.
bool TextOutput::ReadString(const DeviceContext& dc, RecordReader& record, bool is_wide, TextString& string) {
  string.reference = record.ReadPoint();
  const std::uint32_t count = record.ReadUInt32();
  const std::uint32_t text_offset = record.ReadUInt32();
  string.options = record.ReadUInt32();
  string.rect = record.ReadRect();
  const std::uint32_t advances_offset = record.ReadUInt32();
  const std::uint64_t unit_size = is_wide ? 2 : 1;
  const std::span<const std::uint8_t> text =
      count == 0 ? std::span<const std::uint8_t>() : record.GetBytes(text_offset, count * unit_size);
  // With two advances per character each takes 8 bytes, x before y; otherwise it is 4 bytes of x,
  // and y is 0.
  const bool has_two = (string.options & TextString::e_two_advances) != 0;
  std::span<const std::uint8_t> advances;
  if (advances_offset != 0 && count != 0)
    advances = record.GetBytes(advances_offset, std::uint64_t{count} * (has_two ? 8 : 4));
  if (!record.IsSound()) return false;

  if (is_wide) {
    RecordReader units(text, 0);
    while (units.GetSizeLeft() > 0) string.units.push_back({units.ReadUInt16(), 1});
  } else {
    // A unit can stand for more than one byte. The advances are counted in bytes, so Arrange uses
    // the source count to match them.
    string.units = m_fonts.Decode(*dc.font, text);
  }
  RecordReader lengths(advances, 0);
  while (lengths.GetSizeLeft() > 0) {
    const double x = lengths.ReadInt32();
    string.advances.push_back({x, has_two ? lengths.ReadInt32() : 0.0});
  }
  return true;
}

bool TextOutput::PlayString(DeviceContext& dc, RecordReader& record, bool is_wide, FormPath* path) {
  TextString string;
  record.Skip(16);
  string.follows_transform = record.ReadUInt32() == s_advanced_mode;
  record.Skip(8);
  return ReadString(dc, record, is_wide, string) && Draw(dc, string, path);
}

bool TextOutput::PlayStrings(DeviceContext& dc, RecordReader& record, bool is_wide, FormPath* path) {
  record.Skip(16);
  const bool follows_transform = record.ReadUInt32() == s_advanced_mode;
  record.Skip(8);
  const std::uint32_t count = record.ReadUInt32();
  constexpr std::size_t string_size = 40;
  // Ensures that the fixed parts fit before the loop starts: three strings need 120 bytes.
  if (!record.IsSound() || count > record.GetSizeLeft() / string_size) return false;
  for (std::uint32_t i = 0; i < count; ++i) {
    // A new string each time, or units and advances would pile up. Strings drawn before a bad one
    // remain.
    TextString string;
    string.follows_transform = follows_transform;
    if (!ReadString(dc, record, is_wide, string) || !Draw(dc, string, path)) return false;
  }
  return true;
}

bool TextOutput::PlaySmallString(DeviceContext& dc, RecordReader& record, FormPath* path) {
  TextString string;
  string.reference = record.ReadPoint();
  const std::uint32_t count = record.ReadUInt32();
  string.options = record.ReadUInt32();
  string.follows_transform = record.ReadUInt32() == s_advanced_mode;
  record.Skip(8);
  // Without this flag a rectangle stands before the characters. With it there is none to fill or
  // clip to, so those options are dropped.
  if (string.options & TextString::e_no_rect) {
    string.options &= ~(TextString::e_opaque | TextString::e_clipped);
  } else {
    string.rect = record.ReadRect();
  }
  // Bytes are the low halves of UTF-16 units here.
  const bool is_small = (string.options & TextString::e_small_characters) != 0;
  // The characters follow directly instead of at an offset. There are no advances, so the letters
  // are spaced by the widths of the font.
  RecordReader text(record.ReadBytes(std::uint64_t{count} * (is_small ? 1 : 2)), 0);
  if (!record.IsSound()) return false;
  while (text.GetSizeLeft() > 0)
    string.units.push_back({is_small ? char16_t{text.ReadByte()} : char16_t{text.ReadUInt16()}, 1});
  return Draw(dc, string, path);
}

// Places each letter in em units and builds the matrix that takes them to the form, with alignment
// included. The caller must have put the current position into the string if the text starts
// there.
TextOutput::Layout TextOutput::Arrange(const DeviceContext& dc, const TextString& string,
                                       MetafileFont& font) {
  const LogFont& log_font = *dc.font;
  const Matrix2D& to_device = dc.mapping.GetToDevice();
  const double y_scale = std::hypot(to_device.m_c, to_device.m_d);
  // In logical units. A positive height is that of the whole line.
  double em = std::fabs(static_cast<double>(log_font.height));
  // With ascent and descent adding up to 1.2, a height of 24 gives an em of 20, while -24 is the
  // em itself.
  if (log_font.height > 0) em /= font.ascent + font.descent;
  // The default is in device pixels, so the vertical scale is divided out to get logical units.
  if (log_font.height == 0) em = s_default_font_pixels / y_scale;

  // Upright letters stand on a line that is mirrored with the picture.
  const bool is_mirrored = to_device.m_a * to_device.m_d < to_device.m_b * to_device.m_c;
  // The determinant is negative for a mirrored mapping. Letters that follow the transform are
  // mirrored by it anyway, so their angle stays.
  const int direction = is_mirrored && !string.follows_transform ? -1 : 1;
  // The escapement is in tenths of a degree: 900 gives a quarter turn, and the line then runs
  // along (0, -1), which is upwards while y grows downwards.
  const double angle = direction * log_font.escapement * std::numbers::pi / 1800;
  const Point along{std::cos(angle), -std::sin(angle)}, up{-std::sin(angle), -std::cos(angle)};
  Point right_em, up_em;
  double advance_unit = 1 / em;
  if (string.follows_transform) {
    right_em = MapVector(dc.mapping.GetToForm(), along * em);
    up_em = MapVector(dc.mapping.GetToForm(), up * em);
  } else {
    const Matrix2D& device_to_form = m_painter.GetDevice().to_form;
    // Both axes get the vertical scale, so an uneven mapping doesn't stretch the letters.
    const double device_em = em * y_scale;
    right_em = MapVector(device_to_form, along * device_em);
    up_em = MapVector(device_to_form, up * device_em);
    // Advances do follow the mapping along the line. For level text with scales of 2 across and 1
    // down and an em of 10, an advance of 5 becomes 5 * 2 / 10, one em.
    advance_unit = Length(MapVector(to_device, along)) / device_em;
  }

  Layout layout;
  Point position;
  std::size_t source = 0;
  for (const TextUnit& unit : string.units) {
    const char16_t code = font.GetCode(unit.unit);
    const double width = font.GetWidth(code);
    layout.letters.push_back({code, position, width});
    if (string.advances.empty()) {
      position.x += width;
      continue;
    }
    // A unit made from two bytes takes the sum of two advances. If the advances run out, the
    // position stays.
    for (std::uint32_t i = 0; i < unit.source_count && source < string.advances.size(); ++i, ++source)
      position = position + string.advances[source] * advance_unit;
  }
  layout.width = position.x;

  const std::uint32_t horizontal = dc.text_align & s_horizontal, vertical = dc.text_align & s_vertical;
  // The values overlap: centering, 6, contains the bit for right, 2, and baseline, 24, that for
  // bottom, 8. So the masked value is compared whole instead of testing bits.
  const double back = horizontal == s_center ? layout.width / 2 : horizontal == s_right ? layout.width : 0;
  // How far the baseline lies below the reference point. By default that point is at the top, so
  // it is the ascent; for bottom alignment the baseline lies above it, hence the minus.
  const double down = vertical == s_baseline ? 0 : vertical == s_bottom ? -font.descent : font.ascent;
  const Point reference = string.reference;
  const Point origin = dc.mapping.GetToForm() * reference - right_em * back - up_em * down;
  layout.to_form = Matrix2D(right_em.x, right_em.y, up_em.x, up_em.y, origin.x, origin.y);
  return layout;
}

bool TextOutput::Draw(DeviceContext& dc, const TextString& string, FormPath* path) {
  FormPath rect(dc.mapping.GetToForm());
  const bool has_rect = string.rect.x1 != string.rect.x2 && string.rect.y1 != string.rect.y2 &&
                        !string.rect.IsEqual({0, 0, -1, -1});
  if (has_rect) rect.AddRect(string.rect);
  const Mix background{dc.background_color};
  if (has_rect && !path && (string.options & TextString::e_opaque) && !m_painter.Fill(dc, rect, background))
    return false;
  // Comes after the fill, so that a string without characters can still paint its rectangle.
  if (string.units.empty()) return true;

  MetafileFont& font = m_fonts.Find(*dc.font, (string.options & TextString::e_glyph_indices) != 0);
  m_fonts.NoteMissing(*dc.font, font, string.units);
  const bool updates_position = (dc.text_align & s_updates_position) != 0;
  TextString placed;
  const TextString* used = &string;
  // The string is copied just when the current position has to replace its reference point.
  if (updates_position) {
    placed = string;
    placed.reference = dc.position;
    used = &placed;
  }
  const Layout layout = Arrange(dc, *used, font);
  // Something that the drawing of paths refuses can't be placed either.
  FormPath box(layout.to_form);
  box.AddRect({0, -font.descent, layout.width, font.ascent});
  if (!box.IsSound()) return false;
  // Centered text leaves the position alone, and right-aligned text moves it back by its width.
  // The step is in form units, so it is added there and the sum is taken back to logical units.
  if (updates_position && (dc.text_align & s_horizontal) != s_center) {
    const double moved = (dc.text_align & s_horizontal) == s_right ? -layout.width : layout.width;
    const Point step{layout.to_form.m_a * moved, layout.to_form.m_b * moved};
    dc.position = dc.mapping.GetToForm().Inverse() * (dc.mapping.GetToForm() * used->reference + step);
  }

  FormPath lines(layout.to_form);
  if (dc.font->has_underline) {
    // The underline lies around its position, while the strikeout below hangs down from its own.
    const double half = font.underline_thickness / 2;
    lines.AddRect({0, font.underline_position - half, layout.width, font.underline_position + half});
  }
  if (dc.font->has_strikeout) {
    lines.AddRect(
        {0, font.strikeout_position - font.strikeout_thickness, layout.width, font.strikeout_position});
  }
  // For a path no background, color or clip matters. An unusable font adds nothing and isn't a
  // failure, and the position has already moved.
  if (path) {
    if (!font.IsUsable()) return true;
    AddOutlines(layout, font, *path);
    path->Append(lines);
    return true;
  }

  const bool is_clipped = has_rect && (string.options & TextString::e_clipped) != 0;
  const ClipRegion old_clip = is_clipped ? dc.clip : ClipRegion();
  if (is_clipped) {
    const PathView corners = rect.View();
    Polygon polygon;
    // Eight numbers are the four mapped corners, so the clip also fits a rotated rectangle.
    for (std::size_t i = 0; i < 8; i += 2) polygon.push_back({corners.points[i], corners.points[i + 1]});
    dc.clip.Combine(ClipRegion({polygon}, true, m_budget), RegionMode::e_and, {}, m_budget);
  }
  if (dc.is_opaque) m_painter.Fill(dc, box, background);
  if (font.IsUsable()) {
    WriteLetters(dc, layout, font);
    m_painter.Fill(dc, lines, Mix{dc.text_color});
  }
  // The context belongs to the caller, and later records must not be clipped by this rectangle.
  if (is_clipped) dc.clip = old_clip;
  return true;
}

void TextOutput::WriteLetters(const DeviceContext& dc, const Layout& layout, const MetafileFont& font) {
  const Matrix2D& em = layout.to_form;
  const double size = std::hypot(em.m_c, em.m_d);
  constexpr double smallest_size = 0.001;
  // The size is a divisor below, so one near 0 has to stop here.
  if (size < smallest_size || !m_painter.Start(dc)) return;
  ElementBuilder& builder = m_painter.GetBuilder();
  Element* const start = builder.CreateTextBegin(font.font, size);
  GState& state = *start->GetGState();
  state.SetFillColorSpace(ColorSpace::CreateDeviceRGB());
  state.SetFillColor(dc.text_color);
  state.SetFillOpacity(1);
  state.SetBlendMode(GState::e_bl_normal);
  m_painter.Write(start);

  // Letters stay in one run until they would stray by a thousandth of the size.
  constexpr double tolerance = 0.001;
  const std::vector<Layout::Letter>& letters = layout.letters;
  Point pen;
  const bool is_simple = font.font.IsSimple();
  for (std::size_t first = 0, end = 0; first < letters.size(); first = end) {
    const Point target = letters[first].position;
    // In thousandths of the em, where a positive value moves back: with the pen at 0.5 and the
    // letter at 0.6 it is -100, a step forward.
    const double adjustment = (pen.x - target.x) * 1000;
    // An adjustment works along the line alone, so the first run and any shift across the line
    // need a matrix.
    const bool needs_matrix = first == 0 || std::fabs(target.y - pen.y) > tolerance;
    pen = target;
    std::u16string codes;
    // The pen moves by the widths of the font, as a viewer would move it, and the run ends at the
    // first letter that stands elsewhere. The first letter is always taken, so the outer loop gets
    // ahead.
    for (end = first; end < letters.size(); ++end) {
      const Point position = letters[end].position;
      if (end > first &&
          (std::fabs(position.x - pen.x) > tolerance || std::fabs(position.y - pen.y) > tolerance))
        break;
      codes += letters[end].code;
      pen.x += letters[end].width;
    }
    Element* const run = is_simple
                             ? builder.CreateTextRun(std::vector<std::uint8_t>(codes.begin(), codes.end()))
                             : builder.CreateUnicodeTextRun(codes);
    if (needs_matrix) {
      const Point origin = em * target;
      // The font size already carries the length of the vertical axis, so the matrix is divided by
      // it: 12 at size 12 becomes 1.
      run->SetTextMatrix(em.m_a / size, em.m_b / size, em.m_c / size, em.m_d / size, origin.x, origin.y);
    } else {
      run->SetPosAdjustment(adjustment);
    }
    m_painter.Write(run);
  }
  m_painter.Write(builder.CreateTextEnd());
}

void TextOutput::AddOutlines(const Layout& layout, const MetafileFont& font, FormPath& path) {
  // The maximum avoids a division by 0. With 2048 units per em, a coordinate of 1024 becomes 0.5.
  const double unit = 1.0 / std::max<int>(font.font.GetUnitsPerEm(), 1);
  GlyphOutline outline;
  for (const Layout::Letter& letter : layout.letters) {
    outline.Clear();
    // Letters without an outline are passed over; the others keep their places, as the layout has
    // fixed them.
    if (!font.font.GetGlyphPath(letter.code, outline, true) || outline.points.empty()) continue;
    // The negative factor turns the outline over to fit the em space, where y grows upwards.
    const Matrix2D placement(unit, 0, 0, -unit, letter.position.x, letter.position.y);
    path.Append({outline.operators, outline.points}, layout.to_form * placement);
  }
}

}  // namespace flx::PDF::EMF
