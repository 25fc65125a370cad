/*
 * Writes rows of pixels as a PNG file with libpng, and makes the tables for images of one colour.
 * PNGCompress writes the header chunks, learns the row size from libpng, then sends the picture
 * either packed in one piece or row by row. Encoder turns the library's jumps into exceptions, and
 * Output carries what the writer threw from the callbacks to Encoder, past the C code in between.
 */
#include "Filters/Raster/PNGCompress.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <memory>

#include <png.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/Raster/PNGRows.h"
#include "Filters/RowReader.h"

namespace flx::Filters::PNG {
namespace {

// libpng keeps the address of this object, so it must outlive the Encoder.
struct Output {
  FilterWriter& writer;
  std::exception_ptr failure;
};

// Runs a call that writes. What the writer throws can't pass through libpng: it is kept, and thrown later.
template <class Call>
void CallWriter(png_structp png, Call&& call) {
  auto& output = *static_cast<Output*>(png_get_io_ptr(png));
  try {
    call(output.writer);
    return;
  } catch (...) {
    output.failure = std::current_exception();
  }
  // Stands behind the handler because png_error doesn't return: a jump out of the catch block
  // would skip the end of the exception's handling.
  png_error(png, "");
}

void PNGWriteData(png_structp png, png_bytep data, png_size_t size) {
  CallWriter(png, [=](FilterWriter& writer) { writer.WriteBuffer({data, size}); });
}

void PNGFlushData(png_structp png) {
  CallWriter(png, [](FilterWriter& writer) { writer.FlushAll(); });
}

// libpng expects its error function not to return. This one jumps to the setjmp in Encoder::Try,
// so a call that can fail belongs in Run.
void LeaveLibrary(png_structp png, png_const_charp) { png_longjmp(png, 1); }
void IgnoreWarning(png_structp, png_const_charp) {}

class Encoder {
public:
  explicit Encoder(Output& output) : m_output(output) {
    mp_png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, LeaveLibrary, IgnoreWarning);
    png_structp const png_ptr = mp_png;
    FLX_CHECK(png_ptr, "Failed to initialize PNG module");
    // A null result isn't reported here; Run sees it and throws.
    mp_info = png_create_info_struct(mp_png);
    png_set_write_fn(mp_png, &output, PNGWriteData, PNGFlushData);
  }
  Encoder(const Encoder&) = delete;
  Encoder& operator=(const Encoder&) = delete;
  ~Encoder() { png_destroy_write_struct(&mp_png, &mp_info); }

  // Calls the library, which leaves by a jump when it fails: nothing in the call may need a destructor.
  template <class Call>
  void Run(Call&& call) {
    if (mp_info && Try(call)) return;
    // The writer's own exception goes first, as the library's failure is only its consequence.
    if (m_output.failure) std::rethrow_exception(m_output.failure);
    FLX_CHECK(false, "Error in PNG module");
  }

private:
  template <class Call>
  bool Try(Call& call) {
    // The jump needs this frame to be alive, so setjmp is armed anew for each call, and the call
    // is made from here.
    if (setjmp(png_jmpbuf(mp_png))) return false;
    call(mp_png, mp_info);
    return true;
  }

  Output& m_output;
  png_structp mp_png = nullptr;
  png_infop mp_info = nullptr;
};

int PNGColorType(int color_mode) {
  switch (color_mode) {
    case 1:
      return PNG_COLOR_TYPE_GRAY_ALPHA;
    case 2:
      return PNG_COLOR_TYPE_RGB;
    case 3:
      return PNG_COLOR_TYPE_RGB_ALPHA;
    case 4:
      return PNG_COLOR_TYPE_PALETTE;
    default:
      return PNG_COLOR_TYPE_GRAY;
  }
}

void SetResolution(png_structp png, png_infop info, double dpi) {
  const bool is_known = dpi > 0;
  // From dots per inch to dots per metre, rounded: 72 gives 2834.64 and so 2835.
  const auto per_meter = is_known ? Common::SaturatedInteger<std::uint32_t>(dpi * 39.37 + 0.5) : 0;
  png_set_pHYs(png, info, per_meter, per_meter, is_known ? PNG_RESOLUTION_METER : PNG_RESOLUTION_UNKNOWN);
}

void SetPalette(png_structp png, png_infop info, std::span<const std::uint8_t> palette,
                std::span<const std::uint8_t> transparency) {
  png_color colors[PNG_MAX_PALETTE_LENGTH];
  // Bytes that make no full triple are dropped, as are entries past 256: 8 bytes give 2 colours.
  // The alpha table is cut to the same count.
  const std::size_t count = std::min(palette.size() / 3, std::size(colors));
  for (std::size_t i = 0; i < count; ++i) {
    colors[i] = {palette[3 * i], palette[3 * i + 1], palette[3 * i + 2]};
  }
  png_set_PLTE(png, info, colors, static_cast<int>(count));
  if (!transparency.empty()) {
    png_set_tRNS(png, info, transparency.data(), static_cast<int>(std::min(count, transparency.size())),
                 nullptr);
  }
}

// Packing a picture as a whole is several times as fast as row by row, but keeps it in memory.
constexpr std::size_t s_most_at_once = std::size_t{64} << 20;

void WriteAtOnce(Encoder& encoder, RowReader& rows, std::size_t height, std::size_t row_size) {
  // One byte in front of each row is left for the filter type, which PackRows fills in.
  const std::size_t size = height * (row_size + 1);
  const auto pixels = std::make_unique_for_overwrite<std::uint8_t[]>(size);
  for (std::size_t start = 0; start < size; start += row_size + 1)
    std::copy_n(rows.Next().data(), row_size, &pixels[start + 1]);
  std::size_t bytes_per_pixel = 0;
  encoder.Run([&](png_structp png, png_infop info) {
    // The filters look back by whole bytes, at least one: 1-bit gray gives 1, 16-bit RGB gives 6.
    const std::size_t bits = std::size_t{png_get_channels(png, info)} * png_get_bit_depth(png, info);
    bytes_per_pixel = std::max<std::size_t>(bits / 8, 1);
  });
  const PackedBytes packed = PackRows({pixels.get(), size}, row_size, bytes_per_pixel);
  encoder.Run([&packed](png_structp png, png_infop) {
    // The data are packed already, so the chunk is written directly. libpng has seen no rows and
    // png_write_end would fail, hence IEND is written by hand too.
    png_write_chunk(png, reinterpret_cast<png_const_bytep>("IDAT"), packed.data.get(), packed.size);
    png_write_chunk(png, reinterpret_cast<png_const_bytep>("IEND"), nullptr, 0);
  });
}

}  // namespace

void PNGCompress(FilterWriter& out, FilterReader& in, int height, int width, int row_stride, int color_mode,
                 int bit_depth, std::span<const std::uint8_t> palette, double dpi,
                 std::span<const std::uint8_t> transparency) {
  Output output{out, nullptr};
  Encoder encoder(output);
  std::size_t row_size = 0;
  encoder.Run([&](png_structp png, png_infop info) {
    const int color_type = PNGColorType(color_mode);
    png_set_IHDR(png, info, static_cast<png_uint_32>(width), static_cast<png_uint_32>(height), bit_depth,
                 color_type, PNG_INTERLACE_NONE, PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    SetResolution(png, info, dpi);
    if (color_type == PNG_COLOR_TYPE_PALETTE) SetPalette(png, info, palette, transparency);
    // Matters for the row by row path only; PackRows chooses its own level.
    png_set_compression_level(png, DefaultCompressionLevel());
    png_write_info(png, info);
    row_size = png_get_rowbytes(png, info);
  });

  RowReader rows(in, row_stride, row_size);
  // With 1000 rows, the limit of 67108864 bytes admits rows of up to 67107 bytes, which leaves
  // room for the filter byte of each. libpng has refused a height of 0 by now, so the division has
  // a divisor.
  if (row_size < s_most_at_once / static_cast<std::size_t>(height)) {
    WriteAtOnce(encoder, rows, static_cast<std::size_t>(height), row_size);
  } else {
    for (int y = 0; y < height; ++y) {
      const std::uint8_t* const row = rows.Next().data();
      encoder.Run([row](png_structp png, png_infop) { png_write_row(png, row); });
    }
    encoder.Run([](png_structp png, png_infop info) { png_write_end(png, info); });
  }
  out.FlushAll();
}

void MakeTwoColorPalette(std::span<std::uint8_t, 2> transparency, std::span<std::uint8_t, 6> palette,
                         const std::uint8_t* color, bool use_entry_1, bool as_gray) {
  constexpr std::uint8_t black[3] = {};
  if (!color) color = black;
  const std::size_t chosen = use_entry_1 ? 1 : 0;
  std::fill(palette.begin(), palette.end(), std::uint8_t{255});
  transparency[1 - chosen] = 0;
  if (as_gray) {
    // Pure green gives 150.45 and so an alpha of 150. The entry itself keeps the white from the
    // fill above.
    const double luminance = 0.3 * color[0] + 0.59 * color[1] + 0.11 * color[2];
    transparency[chosen] = static_cast<std::uint8_t>(std::lround(luminance));
  } else {
    transparency[chosen] = 255;
    std::copy_n(color, 3, palette.begin() + static_cast<std::ptrdiff_t>(3 * chosen));
  }
}

}  // namespace flx::Filters::PNG
