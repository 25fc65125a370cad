/*
 * Loads PNG files through libpng and, where it can, keeps the compressed rows instead of the
 * pixels. The constructor reads the header, then tries to join and check the sample chunks;
 * interlaced images, those with transparency and those that fail the check are decoded into the
 * pixel buffer. Library errors jump back into PNGDecoder::Run, and the constructor then returns
 * before the size is set. GetImageData builds its filter from whichever form was kept.
 */
#include "Image/PNGImage.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string_view>
#include <utility>

#include <png.h>

#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/FlatePacking.h"
#include "Filters/Codecs/Predictors.h"

namespace flx::Img {

namespace {

void ReadBytes(png_structp png, png_bytep bytes, png_size_t size) {
  auto& rest = *static_cast<std::span<const std::uint8_t>*>(png_get_io_ptr(png));
  // png_error ends in LeaveLibrary and doesn't return, so the copy below is reached only with
  // enough bytes.
  if (size > rest.size()) png_error(png, "");
  std::memcpy(bytes, rest.data(), size);
  rest = rest.subspan(size);
}

void LeaveLibrary(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void IgnoreWarning(png_structp, png_const_charp) {}

// The library holds the address of m_rest, so an object must stay where it is and can't be copied.
class PNGDecoder {
public:
  explicit PNGDecoder(std::span<const std::uint8_t> file) : m_rest(file) {
    mp_png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveLibrary, IgnoreWarning);
    FLX_CHECK(mp_png, "Failed to initialize PNG module");
    mp_info = png_create_info_struct(mp_png);
    png_set_read_fn(mp_png, &m_rest, ReadBytes);
    // Critical chunks with a wrong checksum are used all the same, while other ones are dropped
    // with a warning.
    png_set_crc_action(mp_png, PNG_CRC_QUIET_USE, PNG_CRC_DEFAULT);
  }
  PNGDecoder(const PNGDecoder&) = delete;
  PNGDecoder& operator=(const PNGDecoder&) = delete;
  ~PNGDecoder() { png_destroy_read_struct(&mp_png, &mp_info, nullptr); }

  // Calls the library, which leaves by a jump when it fails: nothing in the call may need a destructor.
  template <class Call>
  bool Run(Call&& call) {
    // Each call sets the jump target anew, since a target is void once the function that set it
    // has returned. A missing info structure counts as failure.
    if (!mp_info || setjmp(png_jmpbuf(mp_png))) return false;
    call(mp_png, mp_info);
    return true;
  }

private:
  std::span<const std::uint8_t> m_rest;
  png_structp mp_png = nullptr;
  png_infop mp_info = nullptr;
};

// The pointers lead into memory of the library and are good only while the decoder lives. Fields
// whose chunk is absent keep the values given here.
struct Header {
  png_uint_32 width = 0, height = 0;
  int bit_depth = 0, color_type = 0;
  int pass_count = 1;
  std::size_t row_size = 0;
  png_uint_32 xres = 0, yres = 0;
  int resolution_unit = PNG_RESOLUTION_UNKNOWN;
  png_colorp palette = nullptr;
  int palette_size = 0;
  bool has_transparency = false;
  png_bytep alphas = nullptr;
  int alpha_count = 0;
  png_color_16p color_key = nullptr;
  png_bytep profile = nullptr;
  png_uint_32 profile_size = 0;
};

void ReadHeader(png_structp png, png_infop info, Header& header) {
  png_read_info(png, info);
  png_get_IHDR(png, info, &header.width, &header.height, &header.bit_depth, &header.color_type, nullptr,
               nullptr, nullptr);
  png_get_pHYs(png, info, &header.xres, &header.yres, &header.resolution_unit);
  png_get_PLTE(png, info, &header.palette, &header.palette_size);
  header.has_transparency =
      png_get_tRNS(png, info, &header.alphas, &header.alpha_count, &header.color_key) != 0;
  png_charp profile_name = nullptr;
  int profile_compression = 0;
  png_get_iCCP(png, info, &profile_name, &profile_compression, &header.profile, &header.profile_size);
  // Must precede the update below, after which the row size is final. Gives 7 for an interlaced
  // image, else 1.
  header.pass_count = png_set_interlace_handling(png);
  png_read_update_info(png, info);
  header.row_size = png_get_rowbytes(png, info);
}

void ReadRows(png_structp png, const Header& header, std::uint8_t* pixels) {
  // An interlaced image fills the same rows pass after pass, so the rows must keep what earlier
  // passes wrote.
  for (int pass = 0; pass < header.pass_count; ++pass) {
    for (png_uint_32 y = 0; y < header.height; ++y) png_read_row(png, pixels + y * header.row_size, nullptr);
  }
}

std::vector<std::uint8_t> MakePalette(const Header& header) {
  std::vector<std::uint8_t> palette;
  for (int i = 0; i < header.palette_size; ++i) {
    const png_color& color = header.palette[i];
    palette.insert(palette.end(), {color.red, color.green, color.blue});
    // The transparency chunk may be shorter than the palette; the colours after its end are
    // opaque.
    if (header.has_transparency) palette.push_back(i < header.alpha_count ? header.alphas[i] : 255);
  }
  return palette;
}

std::uint32_t ReadNumber(const std::uint8_t* bytes) {
  // The unsigned type keeps a first byte over 127 from being shifted into a sign.
  return std::uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

// The data of all chunks with samples, which continue each other.
std::vector<std::uint8_t> JoinSampleChunks(std::span<const std::uint8_t> file) {
  constexpr std::size_t signature_size = 8, head_size = 8, checksum_size = 4;
  std::vector<std::uint8_t> joined;
  // Needs a file of at least 8 bytes, which holds once libpng has read the header.
  std::span<const std::uint8_t> rest = file.subspan(signature_size);
  while (rest.size() >= head_size) {
    const std::size_t size = ReadNumber(rest.data());
    const std::string_view type(reinterpret_cast<const char*>(rest.data()) + 4, 4);
    rest = rest.subspan(head_size);
    if (size > rest.size()) break;
    if (type == "IDAT") {
      joined.insert(joined.end(), rest.begin(), rest.begin() + static_cast<std::ptrdiff_t>(size));
    } else if (!joined.empty()) {
      // Sample chunks must follow each other, so another chunk after them ends the search.
      break;
    }
    rest = rest.subspan(std::min(size + checksum_size, rest.size()));
  }
  return joined;
}

// Whether the data hold just these rows, each after the number of its predictor. Cuts off what follows.
bool HoldRows(std::vector<std::uint8_t>& packed, std::size_t row_size, std::size_t row_count) {
  constexpr std::uint8_t last_predictor = 4;
  PixelBuffer rows;
  // One byte more per row for the predictor: 10 rows of 300 bytes make 3010.
  if (!rows.Allocate((std::uint64_t{row_size} + 1) * row_count)) return false;
  const std::span<const std::uint8_t> bytes = rows.Bytes();
  const std::size_t packed_size = Filters::UnpackFlate(packed, rows.Bytes());
  if (packed_size == 0) return false;
  packed.resize(packed_size);
  // Some programs announce a smaller window than they use, which not all readers forgive.
  packed[0] = 0x78;
  // Read as one number, 0x789C is 30876, or 31 * 996; zlib headers must be multiples of 31.
  packed[1] = 0x9C;
  for (std::size_t start = 0; start < bytes.size(); start += row_size + 1) {
    if (bytes[start] > last_predictor) return false;
  }
  return true;
}

}  // namespace

PNGImage::PNGImage(const FileBytes& file) {
  PNGDecoder decoder(*file);
  Header header;
  if (!decoder.Run([&](png_structp png, png_infop info) { ReadHeader(png, info, header); })) return;

  // Deflate can't do better than 1032 to 1, so a larger picture isn't in the file.
  const std::uint64_t size = std::uint64_t{header.row_size} * header.height;
  if (size / 1032 > file->size()) return;
  const bool has_alpha = header.has_transparency || (header.color_type & PNG_COLOR_MASK_ALPHA) != 0;
  if (header.pass_count == 1 && !has_alpha) {
    std::vector<std::uint8_t> packed = JoinSampleChunks(*file);
    // Nothing is lost when this fails: the check works on the file bytes, so the decoder still
    // stands before the first row.
    if (HoldRows(packed, header.row_size, header.height))
      m_packed_rows = std::make_shared<const std::vector<std::uint8_t>>(std::move(packed));
  }
  if (!m_packed_rows) {
    if (!m_pixels.Allocate(size)) return;
    std::uint8_t* const pixels = m_pixels.Bytes().data();
    if (!decoder.Run([&](png_structp png, png_infop) { ReadRows(png, header, pixels); })) return;
  }

  // Turns dots per metre into dots per inch: 11811 * 0.0254 is 299.9994, rounded to 300.
  const double unit = header.resolution_unit == PNG_RESOLUTION_METER ? 0.0254 : 1;
  SetResolution(std::round(header.xres * unit), std::round(header.yres * unit));
  m_has_unit = header.xres == 0 || header.resolution_unit == PNG_RESOLUTION_METER;
  m_has_alpha = has_alpha;
  // Comes first because the palette type has the colour bit set too.
  if (header.color_type == PNG_COLOR_TYPE_PALETTE) {
    m_color = e_indexed;
    m_palette = MakePalette(header);
  } else {
    m_color = header.color_type & PNG_COLOR_MASK_COLOR ? e_rgb : e_gray;
    if (header.has_transparency && m_color == e_gray) m_color_key = {header.color_key->gray};
    if (header.has_transparency && m_color == e_rgb)
      m_color_key = {header.color_key->red, header.color_key->green, header.color_key->blue};
  }
  m_profile.assign(header.profile, header.profile + header.profile_size);
  // A colour key or a palette with alphas adds no component; only a stored alpha channel does.
  m_comp_num = static_cast<std::uint16_t>((m_color == e_rgb ? 3 : 1) +
                                          (header.color_type & PNG_COLOR_MASK_ALPHA ? 1 : 0));
  m_bits_per_comp = static_cast<std::uint16_t>(header.bit_depth);
  m_height = header.height;
  m_width = header.width;
}

std::unique_ptr<Filters::Filter> PNGImage::GetImageData() const {
  if (!m_packed_rows) return Image::GetImageData();
  // The filter shares the rows and so may outlive the image.
  auto rows = std::make_unique<Filters::FlateDecode>(
      std::make_unique<SharedBytesFilter>(m_packed_rows, *m_packed_rows));
  return std::make_unique<Filters::PNGPredictorDecode>(std::move(rows), static_cast<int>(m_width), m_comp_num,
                                                       m_bits_per_comp);
}

std::unique_ptr<Filters::Filter> PNGImage::GetPackedRows() const {
  // Some programs store them as they are.
  const std::uint64_t size = std::uint64_t{m_width} * m_comp_num * m_bits_per_comp / 8 * m_height;
  // With 100 pixels of three 8-bit components in 50 rows, packed rows above 15000 bytes give null.
  if (!m_packed_rows || m_packed_rows->size() > size) return nullptr;
  return std::make_unique<SharedBytesFilter>(m_packed_rows, *m_packed_rows);
}

}  // namespace flx::Img
