/*
 * Describes JPEG files without decoding their samples, and changes the resolution of a file in
 * place. libjpeg parses the header for the constructor and the two query functions; Exif data and
 * the segments to edit are found by reading the bytes directly. The resolution comes from Exif
 * where it gives both values, otherwise from the JFIF density. Unreadable headers raise an
 * exception, while Exif data that end early only count as absent.
 */
#include "Image/JPEGImage.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Raster/DCTDecode.h"
#include "Filters/Raster/JPEGErrors.h"

namespace flx::Img {

namespace {

using namespace std::string_view_literals;

// Values per centimetre are divided by this to get values per inch: 39 become 100.
constexpr double s_centimeters_per_inch = 0.39;
constexpr int s_profile_marker = JPEG_APP0 + 2;
constexpr unsigned s_longest_segment = 0xFFFF;

struct Resolution {
  double x = 0, y = 0;
  bool has_unit = true;
};

struct ExifData {
  // Of 0 where there is none.
  Resolution resolution;
  int orientation = 1;
};

// Owns a libjpeg decompressor that has read the header. It can't be copied, as the destructor
// frees memory that a copy would free again.
class HeaderReader {
public:
  explicit HeaderReader(std::span<const std::uint8_t> file) {
    m_jpeg.err = m_errors.GetManager();
    const bool is_read = m_errors.Run([&] {
      jpeg_create_decompress(&m_jpeg);
      jpeg_mem_src(&m_jpeg, file.data(), file.size());
      // Must come before the header is read, or the library skips the profile segments and
      // ReadProfile finds nothing.
      jpeg_save_markers(&m_jpeg, s_profile_marker, s_longest_segment);
      jpeg_read_header(&m_jpeg, TRUE);
    });
    if (is_read) return;
    // The destructor doesn't run when a constructor throws, so the library's memory is freed here
    // first.
    jpeg_destroy_decompress(&m_jpeg);
    FLX_CHECK(false, "Failed to process JPEG image header\n");
  }
  HeaderReader(const HeaderReader&) = delete;
  HeaderReader& operator=(const HeaderReader&) = delete;
  ~HeaderReader() { jpeg_destroy_decompress(&m_jpeg); }

  const jpeg_decompress_struct& Get() const { return m_jpeg; }

  // Empty when there is none, or a piece is missing.
  std::vector<std::uint8_t> ReadProfile() {
    JOCTET* data = nullptr;
    unsigned size = 0;
    m_errors.Run([&] { jpeg_read_icc_profile(&m_jpeg, &data, &size); });
    // The library allocates the profile with malloc, so it needs free, even if the copy below
    // throws.
    const std::unique_ptr<JOCTET, decltype(&std::free)> owner(data, std::free);
    return {data, data + size};
  }

private:
  Filters::JPEGErrors m_errors;
  jpeg_decompress_struct m_jpeg = {};
};

// The TIFF structure that Exif data are.
class ExifReader {
public:
  explicit ExifReader(std::string_view data)
      : m_data(data), m_is_little_endian(data.starts_with("II*\0"sv)) {}

  // None when the data end early. What isn't there is 0.
  std::optional<ExifData> Read() const {
    if (!m_is_little_endian && !m_data.starts_with("MM\0*"sv)) return {};
    // Reads the lower two bytes of the four-byte offset, which come first in little-endian data
    // and last in big-endian data.
    const std::size_t directory = Number(m_is_little_endian ? 4 : 6, 2);
    if (!Has(directory, 2)) return {};
    ExifData result;
    Resolution& resolution = result.resolution;
    unsigned unit = 0;
    const std::size_t entry_count = Number(directory, 2);
    for (std::size_t i = 0; i < entry_count; ++i) {
      // An entry has 12 bytes: tag, type, count, and at 8 the value or, when it takes more than 4
      // bytes, its offset. A resolution is a fraction of 8 bytes, so Number gives its place.
      const std::size_t entry = directory + 2 + i * 12;
      if (!Has(entry, 12)) return {};
      const unsigned tag = Number(entry, 2);
      if (tag == 282 || tag == 283) {
        const std::size_t value = Number(entry + 8, 4);
        if (!Has(value, 8)) return {};
        (tag == 282 ? resolution.x : resolution.y) = Rational(value);
      } else if (tag == 296) {
        unit = Number(entry + 8, 2) & 255;
      } else if (tag == 274) {
        result.orientation = static_cast<int>(Number(entry + 8, 2));
      }
    }
    // A missing unit stays 0 and counts as inches, the default of TIFF.
    resolution.has_unit = unit != 1;
    if (unit == 3) {
      resolution.x /= s_centimeters_per_inch;
      resolution.y /= s_centimeters_per_inch;
    }
    return result;
  }

private:
  bool Has(std::size_t offset, std::size_t size) const {
    // Subtracting instead of adding keeps a huge offset from overflowing the sum.
    return offset <= m_data.size() && size <= m_data.size() - offset;
  }
  unsigned Number(std::size_t offset, std::size_t size) const {
    if (!Has(offset, size)) return 0;
    unsigned number = 0;
    for (std::size_t i = 0; i < size; ++i) {
      // Takes the highest byte first in either order: little-endian 2C 01 gives 0x012C, which is
      // 300.
      const std::size_t byte = m_is_little_endian ? size - 1 - i : i;
      number = number << 8 | static_cast<std::uint8_t>(m_data[offset + byte]);
    }
    return number;
  }
  double Rational(std::size_t offset) const {
    const double denominator = Number(offset + 4, 4);
    return denominator == 0 ? 0 : Number(offset, 4) / denominator;
  }

  std::string_view m_data;
  bool m_is_little_endian;
};

std::optional<ExifData> ReadExif(std::span<const std::uint8_t> file) {
  const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  const std::size_t marker = text.find("\xFF\xE1");
  if (marker == 0 || marker == std::string_view::npos || text.size() - marker < 10) return {};
  if (text.substr(marker + 4, 6) != "Exif\0\0"sv) return {};
  const std::size_t length = std::size_t{file[marker + 2]} << 8 | file[marker + 3];
  // The length counts its own 2 bytes and the 6 of the Exif name, so length - 8 bytes remain for
  // the TIFF structure, and 12 leaves just its first 4.
  if (length < 12) return {};
  // The substring ends with the file if the segment doesn't.
  return ExifReader(text.substr(marker + 10, length - 8)).Read();
}

Resolution ReadDensity(const jpeg_decompress_struct& jpeg) {
  // Unit 0 gives only the shape of the pixels.
  if (jpeg.density_unit == 0 || jpeg.X_density == 0 || jpeg.Y_density == 0) return {96, 96};
  const double unit = jpeg.density_unit == 2 ? s_centimeters_per_inch : 1;
  return {jpeg.X_density / unit, jpeg.Y_density / unit};
}

struct Segment {
  std::uint8_t marker = 0;
  // From its marker on. The end is 0 when there are no more segments before the picture.
  std::size_t begin = 0, end = 0;
};

// With FF E0 at 2 and a length of 16, the segment begins at 2 and ends at 2 + 2 + 16 = 20. The
// start of the scan, the end of the image, a bad length and the end of the file give an end of 0.
Segment FindSegment(std::span<const std::uint8_t> file, std::size_t position) {
  while (position < file.size() && file[position] != 0xFF) ++position;
  while (position < file.size() && file[position] == 0xFF) ++position;
  if (position + 3 > file.size()) return {};
  const std::uint8_t marker = file[position];
  const std::size_t length = std::size_t{file[position + 1]} << 8 | file[position + 2];
  const bool is_last = marker == 0xD9 || marker == 0xDA;
  if (is_last || length < 2 || length > file.size() - position - 1) return {};
  return {marker, position - 1, position + 1 + length};
}

// Other kinds of the APP0 segment have something else in that place.
void SetDensity(std::span<std::uint8_t> segment, double dpi) {
  // Unit, x and y stand at 11 to 15, counted from the marker, so 16 bytes are needed. The five
  // compared bytes include the zero after the name.
  if (segment.size() < 16 || std::memcmp(&segment[4], "JFIF", 5) != 0) return;
  const auto density = Common::SaturatedInteger<std::uint16_t>(dpi + 0.5);
  const auto high = static_cast<std::uint8_t>(density >> 8), low = static_cast<std::uint8_t>(density);
  const std::uint8_t dots_per_inch[] = {1, high, low, high, low};
  std::copy(std::begin(dots_per_inch), std::end(dots_per_inch), &segment[11]);
}

}  // namespace

JPEGImage::JPEGImage(FileBytes file) {
  m_file = std::move(file);
  HeaderReader reader(*m_file);
  const jpeg_decompress_struct& jpeg = reader.Get();
  switch (jpeg.jpeg_color_space) {
    case JCS_GRAYSCALE:
      m_color = e_gray;
      m_comp_num = 1;
      break;
    case JCS_RGB:
    case JCS_YCbCr:
      m_color = e_rgb;
      m_comp_num = 3;
      break;
    case JCS_CMYK:
    case JCS_YCCK:
      m_color = e_cmyk;
      m_comp_num = 4;
      break;
    default:
      // Other colour spaces end here, before the size, profile and resolution are set.
      return;
  }
  m_profile = reader.ReadProfile();
  m_width = jpeg.image_width;
  m_height = jpeg.image_height;
  m_bits_per_comp = static_cast<std::uint16_t>(jpeg.data_precision);
  // Without Exif data the orientation is 1 and the resolution 0, so the density of the header is
  // used.
  const ExifData exif = ReadExif(*m_file).value_or(ExifData());
  m_orientation = exif.orientation;
  const bool has_resolution = exif.resolution.x > 0 && exif.resolution.y > 0;
  const Resolution resolution = has_resolution ? exif.resolution : ReadDensity(jpeg);
  SetResolution(resolution.x, resolution.y);
  m_has_unit = resolution.has_unit;
}

std::unique_ptr<Filters::Filter> JPEGImage::GetImageData() const {
  return std::make_unique<Filters::DCTDecode>(GetRawData());
}

bool IsProgressiveJPEG(std::span<const std::uint8_t> file) {
  return HeaderReader(file).Get().progressive_mode != 0;
}

JPEGFrame ReadJPEGFrame(std::span<const std::uint8_t> file) {
  const HeaderReader reader(file);
  const jpeg_decompress_struct& jpeg = reader.Get();
  return {static_cast<int>(jpeg.image_width), static_cast<int>(jpeg.image_height), jpeg.num_components};
}

void SetJPEGResolution(std::span<std::uint8_t>& file, double dpi) {
  if (file.size() <= 4 || file[0] != 0xFF || file[1] != 0xD8) return;
  std::vector<Segment> to_remove;
  for (Segment segment = FindSegment(file, 2); segment.end != 0; segment = FindSegment(file, segment.end)) {
    if (segment.marker == 0xE0) SetDensity(file.subspan(segment.begin, segment.end - segment.begin), dpi);
    if (segment.marker == 0xE1 || segment.marker == 0xED) to_remove.push_back(segment);
  }
  // What stands before the removed segments moves up to what follows them, the last part first.
  if (to_remove.empty()) return;
  // The list is in file order. With segments at 20 to 50 and 60 to 70, bytes 50 to 60 move to 60,
  // then 0 to 20 move to 40, and the span starts at 40.
  std::uint8_t* target = file.data() + to_remove.back().end;
  while (!to_remove.empty()) {
    std::uint8_t* const end = file.data() + to_remove.back().begin;
    to_remove.pop_back();
    std::uint8_t* const begin = file.data() + (to_remove.empty() ? 0 : to_remove.back().end);
    // Source and target may overlap with the target higher up, so copying must start at the end.
    target = std::copy_backward(begin, end, target);
  }
  file = file.subspan(static_cast<std::size_t>(target - file.data()));
}

}  // namespace flx::Img
