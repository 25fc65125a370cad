/*
 * Turns FreeType glyphs into path data and measures faces for PDF font descriptors. Glyphs are
 * loaded unscaled, so outlines stay in font units while measures are converted to thousandths. An
 * outline goes from the face's glyph slot through FT_Outline_Decompose into OutlineSink, which
 * flips y and appends to the caller's GlyphOutline. Each load overwrites the slot, so results are
 * copied out before the next glyph is loaded.
 */
#include "PDF/Font/FontUtil.h"

#include <cmath>
#include <string>

#include <freetype/freetype.h>
#include <freetype/ftoutln.h>
#include <freetype/t1tables.h>
#include <freetype/tttables.h>

#include "Common/Numbers.h"
#include "FontSupport/FontCommon.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "PDF/Base/PathData.h"
#include "PDF/Font/FontImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF::Fnt {

namespace {

constexpr FT_Int32 s_design_units =
    FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP | FT_LOAD_LINEAR_DESIGN;

// Takes the segments from FreeType. It must not throw through FreeType, so the outline has room for them all.
struct OutlineSink {
  // FreeType hands back the pointer given to FT_Outline_Decompose as void, and this restores its
  // type.
  static OutlineSink& From(void* sink) { return *static_cast<OutlineSink*>(sink); }

  template <class... Points>
  int Add(PathSegmentType type, const Points*... points) {
    // Operators and points are separate lists, so only the order within each one matters.
    outline.operators.push_back(type);
    (AddPoint(static_cast<double>(points->x), static_cast<double>(-points->y)), ...);
    // Zero tells FreeType to go on; any other value would end the decomposition.
    return 0;
  }
  int MoveTo(const FT_Vector* point) {
    // A new contour closes the one before it. The last has no successor, so AppendOutline closes
    // that one.
    if (!outline.operators.empty()) Add(e_closepath);
    return Add(e_moveto, point);
  }
  int ConicTo(const FT_Vector* control, const FT_Vector* end) {
    if (!conics_to_cubics) return Add(e_conicto, control, end);
    // The current point is the last pair in the list, which is already flipped, while control and
    // end still have y pointing up. FreeType starts each contour with a move, so there is such a
    // pair.
    const double start_x = outline.points.end()[-2], start_y = outline.points.back();
    const auto control_x = static_cast<double>(control->x), control_y = static_cast<double>(-control->y);
    // Each cubic control point lies two thirds of the way from an end of the curve to the conic
    // control point. From (0, 0) over (3, 3) to (6, 0) this gives (2, -2) and (4, -2), with y
    // flipped.
    AddPoint((start_x + 2 * control_x) / 3, (start_y + 2 * control_y) / 3);
    AddPoint((2 * control_x + end->x) / 3, (2 * control_y - end->y) / 3);
    return Add(e_cubicto, end);
  }
  void AddPoint(double x, double y) {
    outline.points.push_back(x);
    outline.points.push_back(y);
  }

  GlyphOutline& outline;
  const bool conics_to_cubics;
};

using Point = const FT_Vector*;
// Lambdas without captures convert to the plain function pointers that FreeType takes. Zero shift
// and delta leave the coordinates as they are.
constexpr FT_Outline_Funcs s_outline_functions = {
    .move_to = [](Point point, void* sink) { return OutlineSink::From(sink).MoveTo(point); },
    .line_to = [](Point point, void* sink) { return OutlineSink::From(sink).Add(e_lineto, point); },
    .conic_to = [](Point control, Point end,
                   void* sink) { return OutlineSink::From(sink).ConicTo(control, end); },
    .cubic_to = [](Point first, Point second, Point end,
                   void* sink) { return OutlineSink::From(sink).Add(e_cubicto, first, second, end); },
    .shift = 0,
    .delta = 0};

// The face must have a units_per_EM above 0. At 2048 units to the em, 1024 units give 500.
double ToThousandths(FT_Face face, FT_Pos units) {
  return static_cast<double>(units) * 1000 / face->units_per_EM;
}

double GetItalicAngle(FT_Face face) {
  // The table holds the angle as a 16.16 fixed-point number: -786432 stands for -12 degrees. The
  // PostScript number below is used unchanged, and a face with neither counts as upright.
  if (const auto* const post = static_cast<const TT_Postscript*>(FT_Get_Sfnt_Table(face, FT_SFNT_POST)))
    return static_cast<double>(post->italicAngle) / 65536;
  PS_FontInfoRec info;
  return FT_Get_PS_Font_Info(face, &info) == 0 ? static_cast<double>(info.italic_angle) : 0;
}

}  // namespace

bool AppendOutline(FT_Outline& source, GlyphOutline& outline, bool conics_to_cubics) {
  // A point gives at most one segment of three points, and a contour three segments more.
  const std::size_t max_segments = source.n_points + 3 * source.n_contours + 1;
  // Reserve takes totals, hence the current sizes. Four points in one contour make room for 8
  // segments and 48 numbers, six for each segment.
  outline.operators.reserve(outline.operators.size() + max_segments);
  outline.points.reserve(outline.points.size() + 6 * max_segments);
  OutlineSink sink{outline, conics_to_cubics};
  // After a failure, the segments added so far stay in the outline.
  if (FT_Outline_Decompose(&source, &s_outline_functions, &sink) != 0) return false;
  sink.Add(e_closepath);
  return true;
}

bool LoadGlyphOutline(FT_Face face, std::uint32_t code, bool is_glyph_index, double width,
                      GlyphOutline& outline, bool conics_to_cubics) {
  if (!face) return false;
  const std::uint32_t glyph_index = is_glyph_index ? code : FontSupport::FindGlyphOrSymbol(face, code);
  // An index out of range is answered with false here, before the load below could throw for it.
  if (glyph_index >= face->num_glyphs) return false;
  FLX_CHECK_FREETYPE(FT_Load_Glyph(face, glyph_index, s_design_units), "Failed to load glyph");
  if (!AppendOutline(face->glyph->outline, outline, conics_to_cubics) || face->units_per_EM == 0)
    return false;
  const double ink_width = ToThousandths(face, face->glyph->metrics.width);
  // Only x shrinks, towards the origin: ink of 800 in a width of 600 is scaled by 0.75.
  if (width > 0 && ink_width > width) outline.Transform({width / ink_width, 0, 0, 1, 0, 0});
  return true;
}

bool LoadSyllableOutline(FT_Face face, std::span<const Syllable::Part> parts, GlyphOutline& outline) {
  for (const Syllable::Part& part : parts) {
    // Each part needs an outline of its own, because Transform moves every point it holds and
    // would shift the earlier parts again.
    GlyphOutline glyph;
    if (!LoadGlyphOutline(face, part.glyph_index, true, 0, glyph, true)) return false;
    // A blank part has a lone close and no points, so it adds nothing to the syllable.
    if (glyph.points.empty()) continue;
    // The offset of a part has y pointing up, but the points are already flipped.
    glyph.Transform({1, 0, 0, 1, static_cast<double>(part.x), static_cast<double>(-part.y)});
    outline.operators.insert(outline.operators.end(), glyph.operators.begin(), glyph.operators.end());
    outline.points.insert(outline.points.end(), glyph.points.begin(), glyph.points.end());
  }
  return true;
}

std::optional<GlyphMeasures> MeasureGlyph(FT_Face face, std::uint32_t glyph_index) {
  // The test for 0 comes first because the measures below are divided by units_per_EM.
  if (face->units_per_EM == 0 || FT_Load_Glyph(face, glyph_index, s_design_units) != 0) return std::nullopt;
  const FT_Glyph_Metrics& metrics = face->glyph->metrics;
  return GlyphMeasures{ToThousandths(face, metrics.horiAdvance), ToThousandths(face, metrics.width),
                       ToThousandths(face, metrics.height)};
}

std::optional<GlyphMeasures> MeasureCharacter(FT_Face face, char32_t character) {
  // With no character map selected, the character itself is taken as the glyph index.
  const FT_UInt glyph_index = face->charmap ? FT_Get_Char_Index(face, character) : character;
  return glyph_index == 0 ? std::nullopt : MeasureGlyph(face, glyph_index);
}

bool GetGlyphAdvanceWidth(FT_Face face, std::uint32_t code, int& width) {
  const auto glyph = MeasureGlyph(face, FontSupport::FindGlyphOrSymbol(face, code));
  // On failure the caller's width keeps its old value.
  if (glyph) width = Common::SaturatedInteger<int>(glyph->advance);
  return glyph.has_value();
}

void PutFaceMetrics(FT_Face face, SDF::Obj& descriptor) {
  // Cuts towards zero, so -212.9 becomes -212.
  const auto scaled = [&](FT_Pos units) { return std::trunc(ToThousandths(face, units)); };
  const FT_BBox& box = face->bbox;
  descriptor.PutName(SDF::e_Type, SDF::e_FontDescriptor);
  descriptor.PutNumber(SDF::e_Ascent, scaled(face->ascender));
  descriptor.PutNumber(SDF::e_Descent, scaled(face->descender));
  descriptor.PutRect(SDF::e_FontBBox, scaled(box.xMin), scaled(box.yMin), scaled(box.xMax), scaled(box.yMax));
  descriptor.PutNumber(SDF::e_ItalicAngle, GetItalicAngle(face));
  descriptor.PutNumber(SDF::e_Flags,
                       FontImpl::e_symbolic | (FT_IS_FIXED_WIDTH(face) ? FontImpl::e_fixed_pitch : 0U) |
                           (face->style_flags & FT_STYLE_FLAG_ITALIC ? FontImpl::e_italic : 0U));
  const auto capital = MeasureCharacter(face, 'X');
  // The height of "X" stands in for the capital height, and the ascender for a font without that
  // letter.
  descriptor.PutNumber(SDF::e_CapHeight, capital ? std::round(capital->height) : scaled(face->ascender));
  // The ink of an "l" is about one stem wide. Without that letter the entry is 0.
  descriptor.PutNumber(SDF::e_StemV, std::round(MeasureCharacter(face, 'l').value_or(GlyphMeasures()).width));
}

void FreeTypeInitFontDescriptor(FT_Face face, SDF::Obj& descriptor) {
  // The null test must stay in front, as HasOutlines gets the face.
  const bool error = !face || !FontSupport::HasOutlines(face);
  FLX_CHECK(!error, "There was an error reading the font");
  PutFaceMetrics(face, descriptor);
  std::string name = face->family_name ? face->family_name : "";
  std::erase(name, ' ');
  if (!name.empty()) descriptor.PutName(SDF::e_FontName, name);
  // This must follow PutFaceMetrics, which writes the font's own angle under the same key.
  descriptor.PutNumber(SDF::e_ItalicAngle, 0);
  const double max_width = std::trunc(ToThousandths(face, face->max_advance_width));
  const auto typical = MeasureCharacter(face, 'x');
  descriptor.PutNumber(SDF::e_AvgWidth, typical ? std::round(typical->advance) : max_width);
  descriptor.PutNumber(SDF::e_MaxWidth, max_width);
}

}  // namespace flx::PDF::Fnt
