/*
 * Composites spans of colour into a surface by one of three routes, which BeginPaint picks from
 * the paint state. The direct route hands spans straight to the row kernels. The row route first
 * works mask and opacity into the covers, records group shape and alpha, and then blends a row at
 * a time. The pixel route serves knockout groups, flattening, overprint, spot colours and planes,
 * where pixels are handled one by one. Route, kernels and blend routine stay cached until the next
 * BeginPaint, so a state changed after it would be painted with the wrong ones.
 */
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"

#include <cstring>

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/RowKernels.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"

namespace flx::PDF {
namespace {

// Longer spans are blended in pieces, which keeps the rows in between on the stack.
constexpr int s_row_length = 512;

void ScaleBytes(SpanColor& color, int size, int factor) {
  for (int i = 0; i < size; ++i) color.bytes[i] = MulBytes(color.bytes[i], factor);
}

// Takes a factor out of a premultiplied colour again; callers must rule out a divisor of 0.
void DivideBytes(SpanColor& color, int size, int divisor) {
  for (int i = 0; i < size; ++i) color.bytes[i] = DivideByAlpha(color.bytes[i], divisor);
}

// A share of 255 gives `to`, and 0 gives `from`. The two products are rounded separately, hence
// the clamp.
std::uint8_t Interpolate(int from, int to, int share) {
  return ClampToByte(MulBytes(to, share) + MulBytes(from, 255 - share));
}

}  // namespace

// The remembered solid colour goes too, because it was prepared along with the colour data that is
// reset here.
void PixFmt::ResetPaintState() {
  PaintState state;
  state.surface = m_state.surface;
  state.overprint_sim = m_state.overprint_sim;
  m_state = state;
  m_last_color = {};
  ResetColorData();
}

void PixFmt::SetConstantAlpha(bool alpha_is_shape, double opacity, bool opacity_in_color) {
  m_state.opacity = Common::ToByte(opacity);
  m_state.opacity_in_color = opacity_in_color;
  // The group shape has to be set before this call, since without one the flag is dropped.
  m_state.alpha_is_shape = alpha_is_shape && m_state.group_shape;
}

bool PixFmt::HasPlanes() const { return m_state.planes && !m_state.planes->IsEmpty(); }

// For the group's alpha and shape buffers, whose rows are as long as the surface is wide; the
// surface's stride doesn't apply. Widening y first keeps the product from overflowing an int.
std::size_t PixFmt::PixelIndex(int x, int y) const {
  return static_cast<std::size_t>(y) * m_state.surface.width + x;
}

// Anything that needs more than the surface and one row of weights goes pixel by pixel. The direct
// route also demands that no opacity is left to apply: it is either in the colour already or 255.
PixFmt::Route PixFmt::ChooseRoute() const {
  if (m_state.knockout || m_state.flatten_tracker || m_overprint.is_on || m_spot_count > 0 || HasPlanes()) {
    return Route::e_pixels;
  }
  const bool is_direct = m_state.blend_mode == BlendCode::e_normal && !m_state.soft_mask.is_present &&
                         !m_state.group_alpha && !m_state.group_shape &&
                         (m_state.opacity_in_color || m_state.opacity == 255);
  return is_direct ? Route::e_direct : Route::e_rows;
}

// The listener hears of the box before the spans arrive, so that it can get its buffers ready, and
// isn't called when the box misses the surface.
void PixFmt::BeginPaint(const IntBox& box) {
  m_route = ChooseRoute();
  mp_kernels = &GetRowKernels(m_state.surface.pix_bytes);
  m_blend = m_state.flatten_tracker ? FindAlphaOnlyRoutine(GetColors())
                                    : FindBlendRoutine(m_state.blend_mode, GetColors());
  if (!m_state.listener) return;
  const IntBox painted = Intersection(box, m_state.surface.Box());
  if (!painted.IsEmpty()) m_state.listener->WillPaint(painted);
}

// Depends on the route, so it follows BeginPaint. The pixel route has one price whatever the blend
// mode.
int PixFmt::GetPriceOfPixel() const {
  if (m_route == Route::e_pixels) return Prices::s_inks;
  if (m_route == Route::e_direct) return Prices::s_plain;
  if (m_state.blend_mode == BlendCode::e_normal) return Prices::s_masked;
  const bool is_slow =
      m_state.blend_mode == BlendCode::e_soft_light || m_state.blend_mode >= BlendCode::e_luminosity;
  return is_slow ? Prices::s_slow_blend_mode : Prices::s_blend_mode;
}

void PixFmt::blend_hline(int x, int y, int n, const SpanColor& color, std::uint8_t cover) {
  // A step of 0 makes From return the same pixel for any index, so one colour passes for a whole
  // span.
  if (!IsSolid()) return BlendSpan(x, y, n, {color.bytes, 0}, nullptr, cover);
  mp_kernels->solid_line(m_state.surface.Pixel(x, y), n, color.bytes, cover);
}

void PixFmt::blend_solid_hspan(int x, int y, int n, const SpanColor& color, const std::uint8_t* covers) {
  if (!IsSolid()) return BlendSpan(x, y, n, {color.bytes, 0}, covers, 255);
  mp_kernels->solid_span(m_state.surface.Pixel(x, y), n, color.bytes, covers);
}

void PixFmt::blend_color_hspan(int x, int y, int n, const std::uint8_t* pixels, const std::uint8_t* covers,
                               std::uint8_t cover) {
  if (!IsSolid()) return BlendSpan(x, y, n, {pixels, GetSourcePixBytes()}, covers, cover);
  if (covers) return mp_kernels->color_span(m_state.surface.Pixel(x, y), n, pixels, covers);
  mp_kernels->color_line(m_state.surface.Pixel(x, y), n, pixels, cover);
}

// Outside the pixel route, a span of 1200 pixels is blended as 512, 512 and 176. Without covers,
// one row of equal covers is filled once and serves all pieces.
void PixFmt::BlendSpan(int x, int y, int n, SpanSource source, const std::uint8_t* covers,
                       std::uint8_t cover) {
  if (m_route == Route::e_pixels) {
    for (int i = 0; i < n; ++i) BlendPixel(x + i, y, source.From(i).pixels, covers ? covers[i] : cover);
    return;
  }
  std::uint8_t even_covers[s_row_length];
  if (!covers) std::memset(even_covers, cover, std::min(n, s_row_length));
  for (int i = 0; i < n; i += s_row_length) {
    BlendRow(x + i, y, std::min(n - i, s_row_length), source.From(i), covers ? covers + i : even_covers);
  }
}

// The order matters: the mask goes into the weights first, the shape is taken next, and the
// opacity follows, because it belongs to the shape only if alpha_is_shape is set. An opacity that
// is already in the colour still has to be put into the shape, but must not enter the weights a
// second time.
void PixFmt::BlendRow(int x, int y, int n, SpanSource source, const std::uint8_t* covers) {
  std::uint8_t weighted[s_row_length], room[s_row_length];
  const std::uint8_t* weights = covers;
  if (m_state.soft_mask.is_present) {
    MultiplyRows(weighted, covers, m_state.soft_mask.Values(x, y, n, room), n);
    weights = weighted;
  }
  if (m_state.group_shape) {
    const std::uint8_t* shapes = covers;
    if (m_state.alpha_is_shape) {
      // The mask values in `room` are used up by now, so it can hold the shapes.
      ScaleRow(room, weights, m_state.opacity, n);
      shapes = room;
    }
    RecordShapes(x, y, n, source, shapes);
  }
  if (!m_state.opacity_in_color && m_state.opacity != 255) {
    ScaleRow(weighted, weights, m_state.opacity, n);
    weights = weighted;
  }
  if (m_state.group_alpha) RecordAlphas(x, y, n, source, weights);

  const auto lay = source.step == 0 ? mp_kernels->solid_span : mp_kernels->color_span;
  std::uint8_t* const pixels = m_state.surface.Pixel(x, y);
  // The kernels take weights but know only Normal; m_blend knows the mode but takes no weights.
  // Other modes therefore need the scaled copy below.
  if (m_state.blend_mode == BlendCode::e_normal) return lay(pixels, n, source.pixels, weights);
  // Laid over nothing, the source is just scaled by its weights.
  std::uint8_t scaled[s_row_length * s_screen_ink_bytes];
  std::memset(scaled, 0, static_cast<std::size_t>(n) * m_state.surface.pix_bytes);
  lay(scaled, n, source.pixels, weights);
  m_blend(pixels, scaled, n);
}

// Shapes add up as a union, so overlapping elements approach 255 without passing it. Pixels that
// are no part of the element leave the record alone.
void PixFmt::RecordShapes(int x, int y, int n, SpanSource source, const std::uint8_t* shapes) {
  std::uint8_t* const row = m_state.group_shape + PixelIndex(x, y);
  const int alpha_index = GetColors();
  for (int i = 0; i < n; ++i) {
    if (HasShape(source.From(i).pixels[alpha_index])) row[i] = UnionAlpha(row[i], shapes[i]);
  }
}

void PixFmt::RecordAlphas(int x, int y, int n, SpanSource source, const std::uint8_t* weights) {
  std::uint8_t alphas[s_row_length];
  const int alpha_index = GetColors();
  // With one colour the alpha is the same for the whole row, and a single scaling does.
  if (source.step == 0) {
    ScaleRow(alphas, weights, source.pixels[alpha_index], n);
  } else {
    for (int i = 0; i < n; ++i) alphas[i] = MulBytes(source.From(i).pixels[alpha_index], weights[i]);
  }
  UniteRows(m_state.group_alpha + PixelIndex(x, y), alphas, n);
}

void PixFmt::BlendPixel(int x, int y, const std::uint8_t* source, std::uint8_t cover) {
  const int size = GetSourcePixBytes();
  const std::uint8_t alpha = source[size - 1];
  if (cover == 0 || !HasShape(alpha) || m_all_none) return;
  const std::uint8_t mask = m_state.soft_mask.is_present ? m_state.soft_mask.Value(x, y) : 255;
  // Read before blending, which may change the pixel's alpha.
  const bool was_empty = m_state.surface.Pixel(x, y)[GetColors()] == 0;

  SpanColor color;
  std::memcpy(color.bytes, source, size);
  // Spot bytes arrive with 255 as no ink on transparency, and from here on paper is highest. At
  // alpha 128, a tint of 0 comes as 127 and becomes 128, equal to the alpha and thus paper.
  for (int i = 0; i < m_spot_count; ++i) color.bytes[i] = 255 - color.bytes[i];
  if (m_state.knockout) {
    BlendKnockout(x, y, color, cover, mask);
  } else {
    BlendOverBackdrop(x, y, color, cover, mask);
  }

  if (!m_state.flatten_tracker || alpha == 0) return;
  const bool is_overprinted =
      m_spot_count > 0 || (m_overprint.is_on && m_color_kind == ColorKind::e_direct_cmyk);
  m_state.flatten_tracker->TrackFlattenPixel(
      x, y, {alpha, cover, mask, was_empty, is_overprinted, m_state.blend_mode == BlendCode::e_normal});
}

// A transparent pixel is mostly no part of the element. But one that only its opacity hides still knocks out.
bool PixFmt::HasShape(std::uint8_t source_alpha) const {
  // A solid colour with opacity 0 has alpha 0 through premultiplication, so its alpha can't tell
  // whether it belongs to the element. In a knockout group the source's own shape decides that
  // instead.
  return source_alpha != 0 || (m_state.opacity_in_color && m_state.opacity == 0) ||
         (m_state.knockout && m_state.source_shape.data);
}

// With cover 255, mask 128 and opacity 128 the shape is 64 if alpha counts as shape, and otherwise
// 255.
std::uint8_t PixFmt::ShapeOf(std::uint8_t cover, std::uint8_t mask) const {
  return m_state.alpha_is_shape ? MulBytes(MulBytes(cover, mask), m_state.opacity) : cover;
}

void PixFmt::RecordShape(int x, int y, std::uint8_t shape) {
  if (!m_state.group_shape) return;
  std::uint8_t& recorded = m_state.group_shape[PixelIndex(x, y)];
  recorded = UnionAlpha(recorded, shape);
}

void PixFmt::BlendOverBackdrop(int x, int y, SpanColor& source, std::uint8_t cover, std::uint8_t mask) {
  // Recorded before the return below, because an element can have shape where its alpha is 0.
  RecordShape(x, y, ShapeOf(cover, mask));
  const int size = GetSourcePixBytes();
  // The opacity is left out if the colour already contains it, or it would count twice.
  ScaleBytes(source, size, MulBytes(MulBytes(cover, mask), m_state.opacity_in_color ? 255 : m_state.opacity));
  const std::uint8_t alpha = source.bytes[size - 1];
  if (alpha == 0) return;
  // Gathers the alpha of the group's elements without that of the backdrop, which the surface's
  // alpha may include.
  if (m_state.group_alpha) {
    std::uint8_t& group_alpha = m_state.group_alpha[PixelIndex(x, y)];
    group_alpha = UnionAlpha(group_alpha, alpha);
  }
  if (m_overprint.is_on || m_spot_count > 0) return OverprintBlend(x, y, source.bytes);
  // Has to precede the blend, as it may need the alpha that the pixel had before.
  if (HasPlanes()) KnockOutPlanes(x, y, alpha);
  m_blend(m_state.surface.Pixel(x, y), source.bytes, 1);
}

// The source meets the group's initial backdrop, and the result replaces what earlier elements left, as far
// as the source's shape reaches. Whatever counts as shape must therefore not be in the source's alpha too.
void PixFmt::BlendKnockout(int x, int y, SpanColor& source, std::uint8_t cover, std::uint8_t mask) {
  const int size = m_state.surface.pix_bytes, colors = size - 1;
  const std::uint8_t own_shape = m_state.source_shape.data ? m_state.source_shape.Value(x, y) : 255;
  const std::uint8_t shape = ShapeOf(MulBytes(cover, own_shape), mask);
  // Also keeps the divisions below from a divisor of 0: an own shape of 0, or an opacity of 0 that
  // counts as shape, makes the product 0.
  if (shape == 0) return;
  // The finished group's colours contain its shape. With an own shape of 51, an alpha of 51
  // becomes 255, and the shape is applied again by the interpolation below.
  if (own_shape != 255) DivideBytes(source, size, own_shape);
  // If alpha counts as shape and the opacity isn't in the colour, neither branch is needed: mask
  // and opacity are in `shape` and not in the source.
  if (!m_state.alpha_is_shape) {
    ScaleBytes(source, size, MulBytes(mask, m_state.opacity_in_color ? 255 : m_state.opacity));
  } else if (m_state.opacity_in_color) {
    DivideBytes(source, size, m_state.opacity);
  }
  const std::uint8_t alpha = source.bytes[colors];

  const std::uint8_t* const backdrop = m_state.surface.Pixel(x, y);
  std::uint8_t result[s_screen_ink_bytes];
  // Blends in a copy, since later elements must meet the same initial backdrop.
  std::memcpy(result, backdrop, size);
  m_blend(result, source.bytes, 1);

  std::uint8_t& group_alpha = m_state.group_alpha[PixelIndex(x, y)];
  // Replaces instead of uniting. A recorded alpha of 200 and a new one of 100 at shape 51 give 160
  // + 20 = 180; at shape 255 nothing of the old one is left.
  group_alpha = Interpolate(group_alpha, alpha, shape);
  // The knockout buffer shares the surface's layout and stride, so the same byte offset finds the
  // pixel.
  std::uint8_t* const pixel = m_state.knockout + (backdrop - m_state.surface.row0);
  pixel[colors] = UnionAlpha(backdrop[colors], group_alpha);
  // The new alpha is written first because it limits the colours here: rounding must not lift a
  // premultiplied colour above it.
  for (int i = 0; i < colors; ++i)
    pixel[i] = std::min(Interpolate(pixel[i], result[i], shape), pixel[colors]);
  RecordShape(x, y, shape);
}

}  // namespace flx::PDF
