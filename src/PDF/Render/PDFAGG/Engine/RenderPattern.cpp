// Fills with patterns. A tiling pattern is drawn once into a tile of one period, which repeats; where a
// period is larger than the surface, its cells are drawn in place.
#include <cmath>
#include <optional>

#include "Common/Exception.h"
#include "PDF/Render/PDFAGG/Caches/TileCache.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Spans/BitmapSpans.h"

namespace flx::PDF {

using Common::Matrix2D;

// The lattice of a tiling pattern's cells.
struct RenderPage::Tiling {
  const GState& gs;
  GState::Side side;
  Rect cell;
  double x_step, y_step;
  Matrix2D to_device;
};

namespace {

constexpr double kMaxPatternCells = 65536;

struct TileSize {
  int width, height;
};

// A tile is a little softer than cells that are drawn in place, so all parts of a picture must choose alike.
constexpr TileSize s_tile_limit_for_parts = {512, 512};

double CountPixels(double period) {
  // Hardly longer than a pixel, it would show as stripes many times as broad, so only its mean remains.
  constexpr double least_to_show = 1.25;
  // A period of whole pixels mustn't gain one from rounding.
  return period < least_to_show ? 1 : std::ceil(period - 1e-6);
}

// At least as many pixels as a period has on the device, if it shows there. None when the matrix can't be
// split, or when the tile would be larger than the limit.
std::optional<TileSize> FindTileSize(const Matrix2D& to_device, double x_step, double y_step,
                                     const TileSize& limit) {
  Matrix2D scale, shear, rotation, translation;
  if (!to_device.Decompose(scale, shear, rotation, translation)) return std::nullopt;
  double x_scale = std::abs(scale.m_a), y_scale = std::abs(scale.m_d);
  if (std::abs(shear.m_b) > 0.001 || std::abs(shear.m_c) > 0.001)
    x_scale = y_scale = std::max(x_scale, y_scale);
  const double width = CountPixels(x_step * x_scale), height = CountPixels(y_step * y_scale);
  if (!(width <= limit.width && height <= limit.height)) return std::nullopt;
  return TileSize{static_cast<int>(width), static_cast<int>(height)};
}

// A damaged background shouldn't cost the shading.
std::optional<ColorPt> FindBackground(const Shading& shading) {
  if (!shading.HasBackground()) return std::nullopt;
  try {
    return shading.GetBackground();
  } catch (const Common::Exception&) {
    return std::nullopt;
  }
}

}  // namespace

void RenderPage::FillWithPattern(const GState& gs, GState::Side side, const Matrix2D& device,
                                 ICoverage& shape) {
  const PatternColor& pattern = gs.GetPattern(side);
  if (pattern.GetType() == PatternColor::e_null) return;
  const bool fill = side == GState::e_fill;
  const Matrix2D to_device = device * mp_reader->GetPatternMatrix(&gs, fill) * pattern.GetMatrix();
  if (pattern.GetType() == PatternColor::e_shading) {
    const Shading shading = pattern.GetShading();
    const std::optional<ColorPt> background = FindBackground(shading);
    const Overprint overprint = {fill ? gs.GetFillOverprint() : gs.GetStrokeOverprint(),
                                 gs.GetOverprintMode()};
    return RenderShading(shading, to_device, background ? &*background : nullptr, overprint, &shape);
  }

  Tiling tiling = {
      gs, side, pattern.GetBBox(), std::abs(pattern.GetXStep()), std::abs(pattern.GetYStep()), to_device};
  tiling.cell.Normalize();
  if (tiling.cell.x1 == tiling.cell.x2 || tiling.cell.y1 == tiling.cell.y2) return;
  if (tiling.x_step == 0 || tiling.y_step == 0) return;
  const IntBox box = Intersection(shape.Rewind(), m_clip_stack.pixel_box());
  if (box.IsEmpty()) return;

  m_pixfmt.ResetColorData();
  const Surface& surface = m_pixfmt.GetSurface();
  const TileSize limit =
      m_options.draws_parts ? s_tile_limit_for_parts : TileSize{surface.width, surface.height};
  if (const auto size = FindTileSize(to_device, tiling.x_step, tiling.y_step, limit)) {
    const Matrix2D to_tile(size->width / tiling.x_step, 0, 0, size->height / tiling.y_step, 0, 0);
    PatternSpanGenerator source(GetTile(tiling, size->width, size->height, to_tile),
                                to_tile * to_device.Inverse());
    return m_painter.Fill(shape, source);
  }
  const Surface cells = MakeOffscreen(m_pattern_memory, box, m_pixfmt.GetSurface().pix_bytes);
  ClearUnlessCancelled(cells, cells.Box());
  GenerateTilingPattern(tiling, to_device, cells, box);
  BufferCopySpanGenerator source(cells, box.x1, box.y1);
  m_painter.Fill(shape, source);
}

Surface RenderPage::GetTile(const Tiling& tiling, int width, int height, const Matrix2D& to_tile) {
  const PatternColor& pattern = tiling.gs.GetPattern(tiling.side);
  TileCache::Key key = {pattern.GetSDFObj(), width, height, m_pixfmt.GetSurface().pix_bytes, {}, {}, {}};
  if (pattern.GetType() == PatternColor::e_uncolored_tiling_pattern) {
    key.space = tiling.gs.GetColorSpace(tiling.side);
    key.color = tiling.gs.GetColor(tiling.side);
  }
  if (pattern.GetContainerLevel() > 0)
    key.form_space = mp_reader->GetPatternMatrix(&tiling.gs, tiling.side == GState::e_fill);
  if (!mp_tiles) mp_tiles = std::make_unique<TileCache>();
  if (TileCache::Tile* const known = mp_tiles->Find(key)) return known->GetSurface();

  TileCache::Tile tile(key);
  GenerateTilingPattern(tiling, to_tile, tile.GetSurface(), {0, 0, width, height});
  return mp_tiles->Add(std::move(tile)).GetSurface();
}

// Draws all cells that reach into the box, which is where the bitmap lies in the space that `to_pixels` maps
// to.
void RenderPage::GenerateTilingPattern(const Tiling& tiling, const Matrix2D& to_pixels, const Surface& bitmap,
                                       const IntBox& box) {
  const Rect area = ToRect(box).Transform(to_pixels.Inverse());
  // Cells that only touch the area are left out, whatever rounding says.
  constexpr double touch = 1e-9;
  const double i1 = std::floor((area.x1 - tiling.cell.x2) / tiling.x_step + touch) + 1;
  const double j1 = std::floor((area.y1 - tiling.cell.y2) / tiling.y_step + touch) + 1;
  const double columns = std::ceil((area.x2 - tiling.cell.x1) / tiling.x_step - touch) - i1;
  const double rows = std::ceil((area.y2 - tiling.cell.y1) / tiling.y_step - touch) - j1;
  if (columns <= 0 || rows <= 0) return;
  const double total_pattern_cells = columns * rows;
  FLX_CHECK(total_pattern_cells < kMaxPatternCells, "too many cells in pattern");

  const Offscreen target = {{.surface = bitmap}, box.x1, box.y1};
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < columns && !IsCancelled(); ++i) {
      const Matrix2D place(1, 0, 0, 1, (i1 + i) * tiling.x_step, (j1 + j) * tiling.y_step);
      mp_reader->PatternBegin(&tiling.gs, tiling.side == GState::e_fill, true);
      DrawOffscreen(target, to_pixels * place, &tiling.cell);
    }
  }
}

}  // namespace flx::PDF
