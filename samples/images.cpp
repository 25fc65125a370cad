// The command that reads image files: image.
#include <stdexcept>

#include "Commands.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/Raster/PNGCompress.h"
#include "Image/Image.h"
#include "Image/ImageImportUtils.h"
#include "PDF/Color/ColorSpace.h"

using flx::Img::Image;

namespace {

// Samples as Image delivers them, turned into those that PNG files can hold.
struct Picture {
  explicit Picture(const Image& image)
      : layout{image.m_width, image.m_height, image.m_bits_per_comp, image.m_comp_num} {
    // Decoded for the screen, whatever the file has.
    if (image.GetImageType() == Image::e_jpeg2000)
      layout = {image.m_width, image.m_height, 8, image.m_color == Image::e_gray ? 1U : 3U};
    flx::Filters::FilterReader(*image.GetImageData()).ReadAll(samples);
    // What a damaged file lacks is black.
    samples.resize(layout.RowSize() * layout.height);
  }

  void KeepSamples(unsigned count) {
    if (layout.samples_per_pixel <= count) return;
    const unsigned extra_count = layout.samples_per_pixel - count;
    samples.resize(flx::Img::SeparateES(nullptr, samples, layout, extra_count, false));
    layout.samples_per_pixel = count;
  }
  void ExpandTo8Bits() {
    if (layout.bits_per_sample == 8) return;
    std::vector<std::uint8_t> bytes(layout.width * layout.samples_per_pixel * layout.height);
    flx::Img::ExpandSamplesTo8Bits(samples, layout, bytes.data());
    samples = std::move(bytes);
    layout.bits_per_sample = 8;
  }
  void ConvertCMYKToRGB() {
    std::vector<std::uint8_t> rgb(samples.size() / 4 * 3);
    flx::PDF::ColorSpace::CreateDeviceCMYK().Convert2RGB(samples, rgb.data());
    samples = std::move(rgb);
    layout.samples_per_pixel = 3;
  }

  flx::Img::SampleLayout layout;
  std::vector<std::uint8_t> samples;
};

// Takes red, green, blue and perhaps an alpha of each entry apart.
void SplitPalette(const Image& image, std::vector<std::uint8_t>& colors, std::vector<std::uint8_t>& alphas) {
  const std::size_t entry_size = image.m_has_alpha ? 4 : 3;
  for (std::size_t i = 0; i < image.m_palette.size(); ++i)
    (i % entry_size == 3 ? alphas : colors).push_back(image.m_palette[i]);
}

}  // namespace

void ConvertImage(const Arguments& arguments) {
  const auto image = Image::Create(std::make_unique<flx::Filters::StdFile>(
      ToPath(arguments.operands[0]), flx::Filters::StdFile::e_read_mode));
  if (!image || !image->IsValid()) throw std::runtime_error("This is no image that can be read");

  Picture picture(*image);
  std::vector<std::uint8_t> palette, transparency;
  if (image->m_color == Image::e_indexed) {
    picture.KeepSamples(1);
    SplitPalette(*image, palette, transparency);
  } else if (picture.layout.samples_per_pixel > 1 && picture.layout.bits_per_sample < 8) {
    picture.ExpandTo8Bits();
  }
  // CMYK, with or without a profile.
  if (image->m_comp_num - (image->m_has_alpha ? 1 : 0) == 4) {
    picture.KeepSamples(4);
    picture.ExpandTo8Bits();
    // The programs that write such JPEG files agree on this.
    if (image->GetImageType() == Image::e_jpeg)
      flx::Img::InvertSamples(picture.samples, picture.layout, false);
    picture.ConvertCMYKToRGB();
  }

  flx::Filters::MemoryFilter file(picture.samples.size() / 2 + 1024, false);
  flx::Filters::FilterWriter writer(file);
  // Gray, gray with alpha, RGB, RGB with alpha.
  const int color_mode = palette.empty() ? static_cast<int>(picture.layout.samples_per_pixel) - 1 : 4;
  flx::Filters::ExtBufInputFilter rows(picture.samples);
  flx::Filters::FilterReader reader(rows);
  flx::Filters::PNG::PNGCompress(
      writer, reader, static_cast<int>(picture.layout.height), static_cast<int>(picture.layout.width),
      static_cast<int>(picture.layout.RowSize()), color_mode,
      static_cast<int>(picture.layout.bits_per_sample), palette, image->m_xres, transparency);
  writer.FlushAll();
  WriteFile(arguments.operands[1], file.GetData());
}
