#pragma once
#include <array>
#include <cstdint>

#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Render/PDFAGG/Pixels/PaintState.h"

namespace flx::PDF {
struct RowKernels;

inline constexpr int s_max_colorants = 32;

// A device colour, premultiplied, alpha last: gray; blue, green, red; or 255 less each ink of CMYK. A spot
// colour has a byte 255 - (255 - tint) * alpha / 255 for each colorant, in the order of its colour space.
struct SpanColor {
  std::uint8_t bytes[s_max_colorants + 1] = {};
};

enum class ColorKind { e_spot = 0, e_rgb = 1, e_gray = 2, e_direct_cmyk = 3, e_converted_cmyk = 4 };
// Overprint mode 1 holds only for solid colours, not for shadings and images.
enum class ColorUsage { e_varying = 1, e_solid = 3 };

// As the graphics state has them for the fill or the stroke.
struct Overprint {
  bool is_on = false;
  int mode = 0;
};

// The compositor: blends spans of colour into a surface, under everything that its PaintState holds.
// A paint takes three steps: set the state and prepare the colour, BeginPaint, then the spans.
class PixFmt {
public:
  PaintState& State() { return m_state; }
  const PaintState& State() const { return m_state; }
  const Surface& GetSurface() const { return m_state.surface; }
  int GetColors() const { return m_state.surface.pix_bytes - 1; }
  // Everything to its default, but for the surface and `overprint_sim`.
  void ResetPaintState();
  void SetBlendMode(BlendCode code) { m_state.blend_mode = code; }
  void SetConstantAlpha(bool alpha_is_shape, double opacity, bool opacity_in_color);

  // Makes the next paint one of process colours that doesn't overprint.
  void ResetColorData();
  // Makes the next paint one of colours of the space: decides on overprint and the colour kind, and finds a
  // plane for each spot colorant. Where overprint isn't simulated, this is ResetColorData.
  void PrepareColorants(const ColorSpace& space, const Overprint& overprint, ColorUsage usage);
  // A colour of the space that was prepared, or of any space after ResetColorData.
  SpanColor ToDeviceColor(const ColorSpace& space, const ColorPt& color, double alpha) const;
  // The two above for a solid colour; without `overprint` there are no spots either. Cheap when the colour is
  // the last one again. The result is valid until the next call.
  const SpanColor& PrepareSolidColor(const ColorSpace& space, const ColorPt& color, double alpha,
                                     const Overprint* overprint);
  // How many colorants a paint in the space would keep; 0 when it would be converted.
  int GetSpotColorantCount(const ColorSpace& space) const;
  ColorKind GetColorKind(const ColorSpace& space, ColorUsage usage) const;
  // The size of a source pixel of the prepared paint: the surface's, or the spot colorants and alpha.
  int GetSourcePixBytes() const { return m_spot_count > 0 ? m_spot_count + 1 : m_state.surface.pix_bytes; }

  // Must follow every change of state or colour kind. The spans that follow lie inside the box and the
  // surface.
  void BeginPaint(const IntBox& box);
  void blend_hline(int x, int y, int n, const SpanColor& color, std::uint8_t cover);
  void blend_solid_hspan(int x, int y, int n, const SpanColor& color, const std::uint8_t* covers);
  // Without covers, all pixels have `cover`.
  void blend_color_hspan(int x, int y, int n, const std::uint8_t* pixels, const std::uint8_t* covers,
                         std::uint8_t cover);
  // What the three above do to each pixel.
  void BlendPixel(int x, int y, const std::uint8_t* source, std::uint8_t cover);
  // After BeginPaint: an opaque source pixel with full cover just replaces the surface's, so whoever has such
  // pixels may write them there.
  bool IsSolid() const { return m_route == Route::e_direct; }
  // Roughly, in pixels of a plain colour.
  int GetPriceOfPixel() const;

private:
  enum class Route { e_direct, e_rows, e_pixels };
  // Where a colorant of a spot colour goes: to a plane, to a channel of CMYK pixels, or nowhere.
  struct ColorantTarget {
    int plane = -1, channel = -1;
  };
  struct SolidColor {
    ColorSpace space;
    ColorPt color;
    double alpha = 0;
    int colors = 0;  // of the device colour; negative for spot colorants
    SpanColor device_color;
  };
  // The pixels of a span lie `step` bytes apart: 0 for one colour.
  struct SpanSource {
    SpanSource From(int index) const { return {pixels + std::ptrdiff_t{index} * step, step}; }

    const std::uint8_t* pixels;
    int step;
  };
  class OverprintBlender;

  bool SimulatesOverprint() const;
  Route ChooseRoute() const;
  void BlendSpan(int x, int y, int n, SpanSource source, const std::uint8_t* covers, std::uint8_t cover);
  void BlendRow(int x, int y, int n, SpanSource source, const std::uint8_t* covers);
  void RecordShapes(int x, int y, int n, SpanSource source, const std::uint8_t* shapes);
  void RecordAlphas(int x, int y, int n, SpanSource source, const std::uint8_t* weights);
  void RecordShape(int x, int y, std::uint8_t shape);
  void BlendOverBackdrop(int x, int y, SpanColor& source, std::uint8_t cover, std::uint8_t mask);
  void BlendKnockout(int x, int y, SpanColor& source, std::uint8_t cover, std::uint8_t mask);
  bool HasShape(std::uint8_t source_alpha) const;
  std::uint8_t ShapeOf(std::uint8_t cover, std::uint8_t mask) const;
  std::size_t PixelIndex(int x, int y) const;
  bool HasPlanes() const;
  // For a paint that overprints or has spot colorants, which arrive here with paper as 255.
  void OverprintBlend(int x, int y, const std::uint8_t* source);
  // For any other paint, before it changes the pixel.
  void KnockOutPlanes(int x, int y, std::uint8_t source_alpha);

  PaintState m_state;

  Overprint m_overprint;
  ColorKind m_color_kind = ColorKind::e_rgb;
  int m_spot_count = 0;
  bool m_all_none = false;
  std::array<ColorantTarget, s_max_colorants> m_targets;
  SolidColor m_last_color;

  Route m_route = Route::e_pixels;
  const RowKernels* mp_kernels = nullptr;
  BlendRoutine m_blend = nullptr;
};

// Puts the paint state back when it goes out of scope.
class PaintStateGuard {
public:
  explicit PaintStateGuard(PixFmt& pixfmt) : m_pixfmt(pixfmt), m_saved(pixfmt.State()) {}
  PaintStateGuard(const PaintStateGuard&) = delete;
  PaintStateGuard& operator=(const PaintStateGuard&) = delete;
  ~PaintStateGuard() { m_pixfmt.State() = m_saved; }

  const PaintState& Saved() const { return m_saved; }

private:
  PixFmt& m_pixfmt;
  PaintState m_saved;
};

}  // namespace flx::PDF
