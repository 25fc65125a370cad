/*
 * Writes one picture per page, either the thumbnail embedded in the page or a fresh rendering. The
 * embedded one is tried only when the options say that the document is prepared and JPEG isn't
 * preferred. Both ways go through a memory buffer, so an error halfway leaves the output untouched
 * and the next way can still be tried, down to a blank picture.
 */
#include "WebPackage/Thumbnails.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "WebPackage/WebOptions.h"

namespace flx::webpackage {
namespace {

// In square points. Posters get the large size.
constexpr double s_large_page_area = 1'000'000;

// False for a thumbnail that is missing or damaged, after which nothing has been written.
bool WriteOwnThumbnail(const PDF::Page& page, Filters::FilterWriter& output) {
  SDF::Obj* const thumbnail = PDF::IMPL_FLX_PageGetThumb(page.GetSDFObj());
  if (!thumbnail) return false;
  Filters::MemoryFilter file(65536, false);
  try {
    Filters::FilterWriter writer(file);
    PDF::PNGExportOptions options;
    options.dpi = 96;
    PDF::ExportImageAsPNG(PDF::Image(thumbnail), writer, options);
  } catch (const Common::Exception&) {
    return false;
  }
  output.WriteBuffer(file.GetData());
  return true;
}

}  // namespace

Thumbnails::Thumbnails(const WebOptions& options) : m_options(options) {
  // These settings hold for every page that this object draws, while the image size is set anew
  // for each.
  m_draw.GetRasterizer().SetOverprint(
      static_cast<PDF::RasterizerBase::OverprintMode>(options.overprint_mode));
  m_draw.SetDrawAnnotations(options.annotation_output == WebOptions::e_annotations_flattened);
}

void Thumbnails::Write(const PDF::Page& page, Filters::FilterWriter& output) {
  // Its pixels are PNG data, whatever the part is called.
  if (m_options.is_prepared && !m_options.prefers_jpeg && WriteOwnThumbnail(page, output)) return;
  const double width = PDF::IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), PDF::Page::e_crop),
               height = PDF::IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), PDF::Page::e_crop),
               longer = std::max(width, height);
  // The limit applies to the longer side. A page of 612 by 792 points has an area of 484,704, so
  // it gets thumb_size; with 400, the picture is 309 by 400 pixels.
  const int limit = width * height > s_large_page_area ? m_options.large_thumb_size : m_options.thumb_size;
  const auto get_side = [&](double side) {
    // Very narrow pages keep at least one pixel, and a page without extent becomes a square, which
    // avoids dividing by zero.
    return longer > 0 ? std::max(Common::SaturatedInteger<int>(side / longer * limit + 0.5), 1) : limit;
  };
  m_draw.SetImageSize(get_side(width), get_side(height), false);
  const char* const format = m_options.prefers_jpeg ? "jpg" : "png8";
  Filters::MemoryFilter file(65536, false);
  try {
    Filters::FilterWriter writer(file);
    m_draw.Export(page, writer, format);
  } catch (const Common::BadAllocException&) {
    // Running out of memory says nothing about the page, so it isn't hidden behind a blank
    // picture.
    throw;
  } catch (const Common::Exception&) {
    // The page is damaged, but its part has to be a picture.
    PDF::PDFDoc blank;
    m_draw.SetImageSize(1, 1, false);
    m_draw.Export(blank.PageCreate(), output, format);
    return;
  }
  output.WriteBuffer(file.GetData());
}

}  // namespace flx::webpackage
