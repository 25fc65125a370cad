/*
 * Draws the visible content of a page and stores it as a stack of images in the page's document.
 * DrawSlices finds the area; SliceMaker divides its pixels into slices and draws neighbouring
 * slices together, as a band in one reused buffer. Each band is turned into RGB in place and then
 * cut into images. As these belong to the document once they are made, a failure on the way frees
 * the earlier ones.
 */
#include "WebPackage/Flatten/RasterLayer.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Content/Read/VisibleContentBox.h"
#include "PDF/Image/Draw/ImageSlices.h"
#include "PDF/Image/Draw/RasterRows.h"
#include "PDF/Pages/Page.h"
#include "PDF/Render/RasterizerBase.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// In one buffer.
constexpr std::uint64_t s_max_band_pixels = 16 << 20;

// JPEG with a quality of 80 gives the names JPEG and Quality and the number 80. For Flate a
// quality is left out, even if set.
SDF::Array MakeEncodingHints(const PictureSettings& settings) {
  SDF::Array hints;
  hints.PushBackName(settings.prefers_jpeg ? "JPEG" : "Flate");
  if (settings.prefers_jpeg && settings.jpeg_quality) {
    hints.PushBackName("Quality");
    hints.PushBackNumber(*settings.jpeg_quality);
  }
  return hints;
}

class SliceMaker {
public:
  SliceMaker(const Page& page, const Rect& area, IPDFElementReader& reader, RasterizerBase& rasterizer,
             const PictureSettings& settings)
      : m_page(page),
        m_area(area),
        m_reader(reader),
        m_rasterizer(rasterizer),
        m_hints(MakeEncodingHints(settings)) {
    xps::GetImageDimensions(area.x2 - area.x1, area.y2 - area.y1, settings.dpi, m_width, m_height);
    // The limit of a slice can't exceed that of the buffer, because MakeBand takes the first slice
    // of a band without checking its size.
    xps::GetImageSliceDimensions(m_width, m_height, m_rows,
                                 std::min(settings.max_image_pixels, s_max_band_pixels));
  }

  std::vector<PictureSlice> Run() {
    try {
      for (std::size_t first = 0; first < m_rows.size();) first = MakeBand(first);
    } catch (...) {
      FreeSlices(m_slices);
      throw;
    }
    return std::move(m_slices);
  }

private:
  // Draws as many slices as fit into the buffer. Returns the index of the next.
  std::size_t MakeBand(std::size_t first) {
    const double top = m_rows[first].y1;
    // With a width of 1000 and slices of 2000 rows, eight slices make 16,000,000 pixels and fit; a
    // ninth would pass the limit of 16,777,216.
    std::size_t end = first + 1;
    while (end < m_rows.size() && (m_rows[end].y2 - top) * m_width <= s_max_band_pixels) ++end;
    DrawRows(static_cast<int>(top), static_cast<int>(m_rows[end - 1].y2 - top),
             first > 0 || end < m_rows.size());
    for (std::size_t i = first; i < end; ++i) AddSlice(m_rows[i], top);
    return end;
  }

  void DrawRows(int top, int height, bool is_part) {
    m_pixels.resize(std::size_t{4} * m_width * height);
    const double scale_x = m_width / (m_area.x2 - m_area.x1), scale_y = m_height / (m_area.y2 - m_area.y1);
    m_rasterizer.SetDrawsParts(is_part);
    // The matrix turns y around and moves the band's first row to 0. With the area's top at 800, a
    // scale of 2 and a band from row 1000, y = 300 gives 1600 - 600 - 1000 = 0.
    m_rasterizer.Rasterize(
        m_reader, m_page,
        {.buffer = m_pixels.data(),
         .width = static_cast<int>(m_width),
         .height = height,
         .device_matrix = {scale_x, 0, 0, -scale_y, -m_area.x1 * scale_x, m_area.y2 * scale_y - top},
         .skips_annotations = true,
         .is_blank = true});
    // A failure has to surface before unfinished rows become images.
    m_rasterizer.RethrowFailure();
    BGRAToRGBRows(m_pixels.data(), m_width, height);
  }

  void AddSlice(const Rect& rows, double band_top) {
    // RGB rows are padded to a multiple of 4 bytes: 5 pixels take 15 bytes and a stride of 16.
    const std::size_t stride = (std::size_t{m_width} * 3 + 3) / 4 * 4;
    const auto start = static_cast<std::size_t>(rows.y1 - band_top) * stride;
    const auto height = static_cast<int>(rows.y2 - rows.y1);
    const std::span<const std::uint8_t> samples(m_pixels.data() + start, stride * height);
    const Image image =
        Image::Create(*m_page.GetSDFObj()->GetDoc(), samples, static_cast<int>(m_width), height,
                      static_cast<int>(stride), 8, ColorSpace::CreateDeviceRGB(), &m_hints);
    // The height of a pixel row on the page. Rows count downwards and y upwards, so y2 gives the
    // lower edge.
    const double row = (m_area.y2 - m_area.y1) / m_height;
    m_slices.push_back(
        {image, Rect(m_area.x1, m_area.y2 - rows.y2 * row, m_area.x2, m_area.y2 - rows.y1 * row)});
  }

  const Page& m_page;
  const Rect m_area;
  IPDFElementReader& m_reader;
  RasterizerBase& m_rasterizer;
  const SDF::Array m_hints;
  std::uint32_t m_width = 0, m_height = 0;
  // In pixels from the top.
  std::vector<Rect> m_rows;
  std::vector<std::uint8_t> m_pixels;
  std::vector<PictureSlice> m_slices;
};

}  // namespace

void FreeSlices(std::vector<PictureSlice>& slices) {
  // The list is emptied first, so a second call frees nothing twice.
  for (const PictureSlice& slice : std::exchange(slices, {})) {
    SDF::Obj* const image = slice.image.GetSDFObj();
    image->GetDoc()->GetImpl().FreeObj(image->GetOwner());
  }
}

std::vector<PictureSlice> DrawSlices(const Page& page, const Rect& page_box, IPDFElementReader& reader,
                                     RasterizerBase& rasterizer, const PictureSettings& settings) {
  // The reader goes through the page here and again for each band, so it must deliver the same
  // content every time.
  Rect content = GetVisibleContentBox(page, reader);
  content.Normalize();
  Rect area;
  // An area without width or height would make DrawRows divide by zero.
  if (!area.IntersectRect(content, page_box) || area.x1 == area.x2 || area.y1 == area.y2) return {};
  return SliceMaker(page, area, reader, rasterizer, settings).Run();
}

}  // namespace flx::PDF
