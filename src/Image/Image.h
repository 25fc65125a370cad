#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "Image/PixelBuffer.h"

namespace flx::Filters {
class FilterReader;
}
namespace flx::Platform {
class IsolatedWorker;
}

namespace flx::Img {

// The bytes of an image file, shared by the image and the filters over them.
using FileBytes = std::shared_ptr<const std::vector<std::uint8_t>>;

// All that the reader still delivers, after the bytes that somebody has read already.
FileBytes ReadFilterToBuffer(Filters::FilterReader& reader, std::span<const std::uint8_t> start = {});

// An image file, read for a PDF image. What PDF can hold as it is stays encoded; the rest is decoded.
class Image {
public:
  enum Type : int { e_jpeg = 0, e_jpeg2000 = 1, e_png = 2, e_tiff = 3, e_hd_photo = 4, e_gif = 6, e_bmp = 7 };
  enum Color : int {
    e_gray = 0,
    e_rgb = 1,
    e_cmyk = 2,
    e_indexed = 3,
    e_colorants = 4,
    e_icc = 5,
    e_unknown = 6
  };

  // What a file is that begins with these bytes, of which 8 count. None for an unknown format.
  static std::optional<Type> FindType(std::string_view start);
  // Null when the first bytes are those of no known format. Throws when the file can't be used. The profile
  // is for HD Photo files, in place of their own. The worker is for those too: who reads many files gives it,
  // since each is decoded in a process of its own otherwise.
  static std::unique_ptr<Image> Create(std::unique_ptr<Filters::Filter> input,
                                       Filters::Filter* icc_profile = nullptr,
                                       Platform::IsolatedWorker* worker = nullptr);

  Image(const Image&) = delete;
  Image& operator=(const Image&) = delete;
  virtual ~Image() = default;

  // The file; empty for PNG.
  virtual std::unique_ptr<Filters::Filter> GetRawData() const;
  // The samples as in PDF: rows from top to bottom that start with a new byte, high bits and bytes first.
  virtual std::unique_ptr<Filters::Filter> GetImageData() const { return m_pixels.CreateFilter(); }
  // The same as the file packs them, for FlateDecode with the predictors of PNG. Null when it does so
  // differently, or hardly at all.
  virtual std::unique_ptr<Filters::Filter> GetPackedRows() const { return nullptr; }
  // Throws when there is none.
  virtual std::unique_ptr<Filters::Filter> GetICCProfile() const;
  virtual Type GetImageType() const = 0;
  bool IsValid() const { return m_width != 0; }

  // Whether the samples have an alpha, or the palette or a colour key says what is transparent.
  bool m_has_alpha = false;
  // Dots per inch.
  double m_xres = 96, m_yres = 96;
  // Otherwise they say only what shape the pixels have.
  bool m_has_unit = true;
  // How a camera or scanner was held, as in Exif and TIFF: 1 is upright. The samples are as they were taken.
  int m_orientation = 1;
  std::uint32_t m_width = 0, m_height = 0;
  std::uint16_t m_bits_per_comp = 0;
  // With the alpha. 0 for JPEG 2000.
  std::uint16_t m_comp_num = 0;
  Color m_color = e_unknown;
  // Red, green and blue of each entry, and its alpha when there is one and it is no sample.
  std::vector<std::uint8_t> m_palette;
  // The samples of the transparent colour.
  std::vector<std::uint16_t> m_color_key;
  // What a JPEG, PNG or TIFF file holds as the ICC profile of its colours. May be empty, or nonsense.
  std::vector<std::uint8_t> m_profile;

protected:
  Image() = default;
  // Files give all kinds of nonsense, and callers divide by it.
  void SetResolution(double xres, double yres);

  FileBytes m_file;
  PixelBuffer m_pixels;
};

}  // namespace flx::Img
