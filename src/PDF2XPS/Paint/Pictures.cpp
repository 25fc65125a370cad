/*
 * Renders single elements, soft masks and whole pages to pixels, and stores the results through
 * ImageParts. A PixelGrid fixes the size of a picture and the matrix that leads to its pixels.
 * DrawElement and DrawSoftMask go through Draw, which reuses m_pixels and charges a budget that
 * Restart renews. The methods for whole pages go through Rasterize, which releases that buffer
 * first. Both ways share one rasterizer, so blending that is switched off for one drawing has to
 * be switched on again for the next. An empty Picture means that there is nothing to place.
 */
#include "PDF2XPS/Paint/Pictures.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Image/Draw/RasterRows.h"
#include "PDF/Render/BuiltInRasterizer.h"
#include "PDF2XPS/Package/ImageParts.h"
#include "XPS/Elements/Brush.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using Pixels = std::vector<std::uint8_t>;

// At four bytes each, the most pixels take 256 MiB.
constexpr double s_most_pixels = 1 << 26, s_longest_side = 32768;

// Delivers one element of another reader's level, and what lies below it.
class OneElementReader final : public PDF::IElementReader {
public:
  OneElementReader(PDF::IElementReader& reader, PDF::Element& element)
      : m_reader(reader), m_element(element) {}
  // A drawing that broke off may have left levels open.
  ~OneElementReader() override {
    // Closes just the levels that were opened here, so that the caller's reader is back on the
    // level where it was.
    for (; m_depth > 0; --m_depth) m_reader.End();
  }

  PDF::Element* Next() override {
    if (m_depth > 0) return m_reader.Next();
    // At the outermost level the element comes once, then the end. The reader itself isn't asked,
    // as it would move on to the caller's next element.
    return std::exchange(m_is_done, true) ? nullptr : &m_element;
  }
  PDF::Element* Current() override { return m_depth > 0 ? m_reader.Current() : &m_element; }
  void FormBegin() override {
    Enter([this] { m_reader.FormBegin(); });
  }
  void SoftMaskBegin(bool identity) override {
    Enter([&] { m_reader.SoftMaskBegin(identity); });
  }
  void PatternBegin(const PDF::GState* gs, bool fill, bool reset) override {
    Enter([&] { m_reader.PatternBegin(gs, fill, reset); });
  }
  void Type3FontBegin(const PDF::CharData* glyph, SDF::Obj* resources) override {
    Enter([&] { m_reader.Type3FontBegin(glyph, resources); });
  }
  void GroupFormBegin() override {
    Enter([this] { m_reader.GroupFormBegin(); });
  }
  bool End() override {
    // The outermost level belongs to the caller, so the reader is left alone.
    if (m_depth == 0) return true;
    // Counted down first: if End throws, the destructor doesn't end the same level again.
    --m_depth;
    m_reader.End();
    return false;
  }
  bool IsFormEmpty() override { return m_reader.IsFormEmpty(); }
  Matrix2D GetPatternMatrix(const PDF::GState* gs, bool fill) override {
    return m_reader.GetPatternMatrix(gs, fill);
  }

private:
  template <class Begin>
  void Enter(Begin&& begin) {
    // Counted only once it has succeeded, since a level that failed to open must not be ended.
    begin();
    ++m_depth;
  }

  PDF::IElementReader& m_reader;
  PDF::Element& m_element;
  bool m_is_done = false;
  int m_depth = 0;
};

// Looks at the last byte of each pixel, its alpha.
bool HasVisiblePixel(const Pixels& pixels, std::size_t pixel_size) {
  for (std::size_t i = pixel_size - 1; i < pixels.size(); i += pixel_size) {
    if (pixels[i] != 0) return true;
  }
  return false;
}

// Rounding makes a difference of 1 or 2 where nothing blends.
bool IsDifferent(const std::uint8_t* a, const std::uint8_t* b) {
  return std::abs(a[0] - b[0]) > 2 || std::abs(a[1] - b[1]) > 2 || std::abs(a[2] - b[2]) > 2;
}

// Counts pixels in any box at once, however many boxes there are.
class PixelCounter {
public:
  // Keeps a reference to the grid, which has to outlive the counter. The extra row and column stay
  // zero, so pixels at the left and top edges need no special case.
  explicit PixelCounter(const PixelGrid& grid)
      : m_grid(grid), m_sums(std::size_t(grid.width + 1) * (grid.height + 1)) {}

  // For each pixel, row by row.
  void Add(int x, int y, bool counts) {
    // The sums to the left and above both hold the part before the two, so that is taken off once.
    // It needs the sums of the row above and of the pixel before, hence the order of the calls.
    Sum(x + 1, y + 1) = Sum(x, y + 1) + Sum(x + 1, y) - Sum(x, y) + (counts ? 1 : 0);
  }
  // Pixels that the box only touches count: from 1.2 to 3.5 it takes columns 1 to 3, so left is 1
  // and right is 4. A box beside the grid is clipped to nothing and gives 0.
  std::size_t CountIn(const PDF::Rect& box) {
    const auto clip = [](double value, int limit) { return static_cast<int>(Common::Clip(value, 0, limit)); };
    const int left = clip(std::floor(box.x1), m_grid.width), right = clip(std::ceil(box.x2), m_grid.width);
    const int first = clip(std::floor(box.y1), m_grid.height), end = clip(std::ceil(box.y2), m_grid.height);
    return Sum(right, end) - Sum(left, end) - Sum(right, first) + Sum(left, first);
  }

private:
  // Of the pixels before this column and row.
  std::uint32_t& Sum(int x, int y) { return m_sums[std::size_t(y) * (m_grid.width + 1) + x]; }

  const PixelGrid& m_grid;
  std::vector<std::uint32_t> m_sums;
};

// The data is the address that the constructor of Pictures hands over. An empty report drops the
// message.
void ReportProc(const char* message, void* data) {
  const auto& report = *static_cast<const Pictures::Report*>(data);
  if (report) report(message);
}

}  // namespace

PixelGrid::PixelGrid(const PDF::Rect& area, double pixels_per_unit, double share) : box(area) {
  const double w = box.x2 - box.x1, h = box.y2 - box.y1;
  // The longest side limits the scale first, then the area. A square of 20000 units at one pixel
  // each would take 4e8 pixels; the area limit brings it down to 8192 by 8192.
  double scale = std::min(pixels_per_unit, s_longest_side / std::max(w, h));
  // The share is one of pixels, so each side shrinks by its root: a quarter of the pixels halves
  // width and height.
  scale = std::min(scale, std::sqrt(s_most_pixels / (w * h))) * std::sqrt(share);
  // Without the small deduction, 1224.0000000002 would become 1225 pixels. Even the thinnest box
  // gets one.
  width = Common::SaturatedInteger<int>(Common::Clip(std::ceil(w * scale - 1e-6), 1, s_longest_side));
  height = Common::SaturatedInteger<int>(Common::Clip(std::ceil(h * scale - 1e-6), 1, s_longest_side));
}

// Rounding up stretches each side a little differently, so each has its own scale and the box
// fills the grid exactly. A box from 10 to 20 on 15 pixels has the scale 1.5 and the offset -15:
// 10 goes to 0, and 20 to 15.
Matrix2D PixelGrid::GetMatrix() const {
  const double x_scale = width / (box.x2 - box.x1), y_scale = height / (box.y2 - box.y1);
  return {x_scale, 0, 0, y_scale, -box.x1 * x_scale, -box.y1 * y_scale};
}

std::shared_ptr<xps::ImageBrush> MakeBrush(const Picture& picture) {
  auto brush = std::make_shared<xps::ImageBrush>();
  brush->SetImageSource(picture.part_name);
  // The view box counts pixels of the image, the view port is where they go in the space of the
  // grid's box.
  brush->SetViewBox(PDF::Rect(0, 0, picture.width, picture.height));
  brush->SetViewPort(picture.box);
  return brush;
}

Pictures::Pictures(ImageParts& images, const Report& report)
    : m_images(images), mp_rasterizer(std::make_unique<PDF::BuiltInRasterizer>()), m_report(report) {
  mp_rasterizer->SetErrorCallback(ReportProc, const_cast<Report*>(&m_report));
}

Pictures::~Pictures() = default;

void Pictures::Restart(const PixelGrid& page) {
  // Where one page asks for too much, others may do the same.
  constexpr double least_pages = 5;
  // Has to come before the limit and the sum are set anew, as it asks about the page before. A
  // value of 40 would fall to 20, 10 and 5, and stay there.
  if (IsUsedUp()) m_most_pages = std::max(m_most_pages / 2, least_pages);
  // On very large pages, each takes seconds.
  constexpr double most_pixels = 2.5e8;
  m_limit = std::min(m_most_pages * page.width * page.height, most_pixels);
  m_spent = 0;
  // The first drawing after this doesn't continue a page.
  m_has_drawn = false;
}

double Pictures::GetAffordableShare() const {
  constexpr double most_pixels = 1.2e9, least_share = 1.0 / 16;
  // Everything is affordable up to 1.2e9 spent pixels; 2.4e9 leave half, and from 1.92e10 on it
  // stays at a sixteenth.
  return Common::Clip(most_pixels / std::max(m_spent, 1.0), least_share, 1);
}

// False when there is nothing to see.
bool Pictures::Draw(PDF::IElementReader& reader, PDF::Element& element, const PixelGrid& grid) {
  // The smallest takes a part of the package, and as long as so many pixels.
  constexpr double least_cost = 16384;
  // Paid before the check, and also when nothing visible comes out. A picture of 100 by 100 pixels
  // costs 16384, not 10000.
  Spend(std::max(least_cost, double(grid.width) * grid.height));
  if (IsUsedUp()) return false;
  const std::size_t size = std::size_t{4} * grid.width * grid.height;
  if (m_pixels.capacity() < size) {
    // Frees the old buffer before the larger one is reserved, so that both never take memory
    // together and no old pixels are copied.
    Pixels().swap(m_pixels);
    m_pixels.reserve(size + size / 16);  // The next one may be a little larger.
  }
  // The rasterizer paints onto what is there, so pixels of the last picture have to go.
  m_pixels.assign(size, 0);
  OneElementReader one(reader, element);
  PDF::RenderRequest request;
  request.output = {m_pixels.data(), std::ptrdiff_t{4} * grid.width, grid.width, grid.height, 4};
  request.device_matrix = grid.GetMatrix();
  request.area = grid.box;
  // False for the first drawing after Restart, true for those that follow.
  request.continues_page = std::exchange(m_has_drawn, true);
  mp_rasterizer->Render(one, request);
  return HasVisiblePixel(m_pixels, 4);
}

Picture Pictures::DrawElement(PDF::IElementReader& reader, PDF::Element& element, const PixelGrid& grid) {
  if (!Draw(reader, element, grid)) return {};
  // The rasterizer leaves BGRA with colours multiplied by alpha; the image gets plain RGBA.
  PDF::UnpremultiplyBGRAToRGBA(m_pixels.data(), grid.height, std::size_t{4} * grid.width);
  return {m_images.AddPixels(m_pixels, grid.width, grid.height, 4), grid.box, grid.width, grid.height};
}

// A black area that is painted through the mask gets its opacity from that.
Picture Pictures::DrawSoftMask(PDF::IElementReader& reader, const PDF::Element& element,
                               const PixelGrid& grid) {
  PDF::ElementBuilder builder;
  // Takes over the element's graphics state, and with it the soft mask. What else would change the
  // black area is reset below.
  builder.Reset(element.GetGState());
  PDF::Element& area =
      *builder.CreateRect(grid.box.x1, grid.box.y1, grid.box.x2 - grid.box.x1, grid.box.y2 - grid.box.y1);
  area.SetPathFill(true);
  area.SetPathStroke(false);
  area.SetPathClip(false);
  PDF::GState& state = *area.GetGState();
  // The rectangle is already given in the space of the grid's box, so a matrix of the element
  // would move it away.
  state.SetCTM({});
  state.SetFillColorSpace(PDF::ColorSpace::CreateDeviceGray());
  state.SetFillColor(PDF::ColorPt(0));
  state.SetFillOpacity(1);
  state.SetBlendMode(PDF::GState::e_bl_normal);
  if (!Draw(reader, area, grid)) return {};
  // Packs four bytes into two, grey and alpha, in the same buffer. Going forwards, no alpha is
  // overwritten before it is read: pixel 1 reads byte 7 and writes bytes 2 and 3. Black needs no
  // division by alpha.
  for (std::size_t i = 0; i < m_pixels.size() / 4; ++i) {
    m_pixels[2 * i + 1] = m_pixels[4 * i + 3];
    m_pixels[2 * i] = 0;
  }
  m_pixels.resize(m_pixels.size() / 2);
  return {m_images.AddPixels(m_pixels, grid.width, grid.height, 2), grid.box, grid.width, grid.height};
}

Pixels Pictures::Rasterize(const PDF::Page& page, const PixelGrid& grid, const PageOptions& options,
                           bool blends, std::uint8_t paper) {
  // Gives back the memory of Draw before a buffer for the whole page is added.
  Pixels().swap(m_pixels);
  // The paper fills all four bytes: 255 is opaque white, 0 is transparent.
  Pixels pixels(std::size_t{4} * grid.width * grid.height, paper);
  PDF::RasterizerBase& rasterizer = *mp_rasterizer;
  rasterizer.SetBlendModeSupport(blends);
  rasterizer.SetGroupSupport(blends);
  rasterizer.SetOverprint(blends && options.simulates_overprint ? PDF::RasterizerBase::e_op_on
                                                                : PDF::RasterizerBase::e_op_off);
  rasterizer.SetPrintMode(options.is_print_mode);
  rasterizer.SetOCGContext(options.context);
  PDF::RasterRequest request;
  request.buffer = pixels.data();
  request.width = grid.width;
  request.height = grid.height;
  request.device_matrix = grid.GetMatrix();
  request.clip = grid.box;
  request.skips_annotations = !options.draws_annotations;
  // Overprint simulation takes precedence: with it, the group's space counts even where the
  // picture is to match markup.
  request.ignores_group_space = options.matches_markup && !options.simulates_overprint;
  PDF::ElementReader reader;
  rasterizer.Rasterize(reader, page, request);
  rasterizer.SetBlendModeSupport(true);
  rasterizer.SetGroupSupport(true);
  rasterizer.SetOCGContext(nullptr);
  // May throw, so it comes after blending, groups and the layer context are put back for the next
  // drawing.
  rasterizer.RethrowFailure();
  return pixels;
}

// Draws the page with and without blending, and keeps the blended pixels only where the two
// differ, with a margin around them. The rest stays transparent, so the markup below shows there.
Picture Pictures::DrawBlending(const PDF::Page& page, const PixelGrid& grid, const PageOptions& options) {
  Pixels wanted = Rasterize(page, grid, options, true);
  // Small screens have larger pixels. Those at the edge of the picture would let through what is to lie
  // below.
  constexpr double screen_pixel = 1.2;
  // In pixels of the grid: at 1 for each unit the margin is 2, at 2 it is 3, at 4 it is 5.
  const int margin =
      std::max(2, static_cast<int>(std::ceil(screen_pixel * grid.width / (grid.box.x2 - grid.box.x1))));
  std::vector<bool> is_shown(wanted.size() / 4);
  bool has_difference = false;
  {
    // Lives in a block of its own, so that this second page of pixels is freed before the image is
    // stored.
    const Pixels plain = Rasterize(page, grid, options, false);
    for (int y = 0; y < grid.height; ++y) {
      for (int x = 0; x < grid.width; ++x) {
        const std::size_t i = (std::size_t(y) * grid.width + x) * 4;
        if (!IsDifferent(&wanted[i], &plain[i])) continue;
        has_difference = true;
        for (int v = std::max(0, y - margin); v <= std::min(grid.height - 1, y + margin); ++v) {
          const auto row = is_shown.begin() + std::ptrdiff_t(v) * grid.width;
          std::fill(row + std::max(0, x - margin), row + std::min(grid.width, x + margin + 1), true);
        }
      }
    }
  }
  if (!has_difference) return {};
  for (std::size_t i = 0; i < is_shown.size(); ++i) {
    std::uint8_t* const pixel = &wanted[4 * i];
    if (is_shown[i]) {
      // From BGRA to RGBA. Full opacity hides the unblended markup below.
      std::swap(pixel[0], pixel[2]);
      pixel[3] = 255;
    } else {
      std::fill_n(pixel, 4, 0);
    }
  }
  return {m_images.AddPixels(wanted, grid.width, grid.height, 4), grid.box, grid.width, grid.height};
}

// Paints all appearances into one buffer, in their order, so later ones cover earlier ones. Blend
// modes are off, and come back even when a drawing throws.
Pixels Pictures::DrawOnPaper(const std::vector<Appearance>& appearances, const PixelGrid& grid,
                             const PageOptions& options) {
  Pixels pixels(std::size_t{4} * grid.width * grid.height, 0xFF);
  mp_rasterizer->SetBlendModeSupport(false);
  const Common::ScopeExit restore([this] { mp_rasterizer->SetBlendModeSupport(true); });
  for (const Appearance& appearance : appearances) {
    PDF::ElementReader reader;
    reader.Begin(appearance.form, nullptr, options.context, /*ignore_matrix=*/true);
    const Common::ScopeExit end([&] { reader.End(); });
    PDF::RenderRequest request;
    request.output = {pixels.data(), std::ptrdiff_t{4} * grid.width, grid.width, grid.height, 4};
    // The form's own matrix is ignored above: to_page alone leads to the page, and the grid's
    // matrix follows. The area below stays in the space of the form.
    request.device_matrix = grid.GetMatrix() * appearance.to_page;
    request.area = appearance.box;
    mp_rasterizer->Render(reader, request);
  }
  return pixels;
}

// Tells for each appearance, in the same order, whether the page looks the same when it is painted
// below the content instead of where it belongs. For this the content, drawn on transparent paper,
// is laid over the appearances by hand and compared with the real page.
std::vector<bool> Pictures::CanLieBelow(const std::vector<Appearance>& appearances, const PDF::Page& page,
                                        const PixelGrid& grid, const PageOptions& options) {
  PageOptions content_options = options;
  content_options.draws_annotations = false;
  const Pixels wanted = Rasterize(page, grid, options, true);
  const Pixels content = Rasterize(page, grid, content_options, true, 0);
  const Pixels below = DrawOnPaper(appearances, grid, options);
  const auto is_painted = [&](std::size_t i) {
    return below[i] != 255 || below[i + 1] != 255 || below[i + 2] != 255;
  };
  const auto is_odd = [&](std::size_t i) {
    for (std::size_t k = i; k < i + 3; ++k) {
      // The content is already multiplied by its alpha. Black of alpha 128 over 200 gives 0 + 127
      // * 200 / 255 = 99; a wanted 105 is close enough, 120 is odd.
      const int result = content[k] + (255 - content[i + 3]) * below[k] / 255;
      if (std::abs(result - wanted[k]) > 8) return true;
    }
    return false;
  };
  PixelCounter painted(grid), odd(grid);
  for (int y = 0; y < grid.height; ++y) {
    for (int x = 0; x < grid.width; ++x) {
      const std::size_t i = (std::size_t(y) * grid.width + x) * 4;
      const bool counts = is_painted(i);
      painted.Add(x, y, counts);
      // Only where an appearance leaves a mark on the white paper. Elsewhere a difference has
      // other reasons.
      odd.Add(x, y, counts && is_odd(i));
    }
  }
  // Nobody sees a few odd pixels, as where two highlights meet.
  constexpr std::size_t painted_for_each_odd = 100;
  std::vector<bool> results;
  for (const Appearance& appearance : appearances) {
    const PDF::Rect box = appearance.box.Transform(grid.GetMatrix() * appearance.to_page);
    // With 5000 painted pixels, 50 odd ones pass and 51 don't. An appearance that paints nothing
    // passes with 0 on both sides. Where boxes overlap, pixels of the neighbours count too.
    results.push_back(odd.CountIn(box) * painted_for_each_odd <= painted.CountIn(box));
  }
  return results;
}

Picture Pictures::DrawPage(const PDF::Page& page, const PixelGrid& grid, const PageOptions& options) {
  PageOptions page_options = options;
  // The picture replaces the whole page, so there is no markup to match, and the group's space
  // counts.
  page_options.matches_markup = false;
  Pixels pixels = Rasterize(page, grid, page_options, true);
  return {m_images.AddPage(pixels, grid.width, grid.height), grid.box, grid.width, grid.height};
}

}  // namespace flx::pdf2xps
