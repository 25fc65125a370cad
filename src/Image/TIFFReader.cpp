/*
 * Feeds a TIFF file held in memory to libtiff through callbacks and decodes a page's samples into
 * one buffer. OpenTIFF comes first and ties the handle to a TiffMemorySource, whose position the
 * callbacks move. What the read and seek callbacks throw is parked in that source and rethrown
 * once libtiff has returned. Strips and tiles keep the samples as stored, other pages go through
 * libtiff's RGBA conversion, and the colour map functions serve pages whose samples are indexes.
 */
#include "Image/TIFFReader.h"

#include <algorithm>
#include <cstring>

#include <tiffio.h>

#include "Common/Exception.h"

namespace flx::Img {

namespace {

// Runs what may throw in a callback of the library.
template <class Result, class Call>
Result Guard(TiffMemorySource& source, Result result_of_failure, Call&& call) {
  // An exception must not unwind through libtiff's C frames, so it ends here and the library sees
  // the callback's failure value.
  try {
    return call();
  } catch (...) {
    // Only the first failure is kept, so a later one can't hide the cause.
    if (!source.failure) source.failure = std::current_exception();
    return result_of_failure;
  }
}

// Copies at most what is left: with 100 bytes, position 90 and size 20, it copies and returns 10.
// A negative size becomes huge in the cast and is refused.
tmsize_t TiffReadProc(thandle_t handle, void* buffer, tmsize_t size) {
  auto* const mgr = static_cast<TiffMemorySource*>(handle);
  return Guard<tmsize_t>(*mgr, 0, [&] {
    // Nothing in the file is as large as the file.
    FLX_CHECK((toff_t)size < mgr->img_size, "Corrupt TIFF image\n");
    // The difference can't wrap, since seeks stay below img_size and reads stop at it.
    const std::uint64_t count = std::min<std::uint64_t>(size, mgr->img_size - mgr->position);
    std::memcpy(buffer, mgr->data + mgr->position, count);
    mgr->position += count;
    return static_cast<tmsize_t>(count);
  });
}

// The library always counts from the start.
toff_t TiffSeekProc(thandle_t handle, toff_t off, int) {
  auto* const mgr = static_cast<TiffMemorySource*>(handle);
  return Guard(*mgr, static_cast<toff_t>(-1), [&] {
    // The very end is refused too: offset 100 in a file of 100 bytes gives -1.
    FLX_CHECK(off < mgr->img_size, "Corrupt TIFF image\n");
    return mgr->position = off;
  });
}

tmsize_t WriteNothing(thandle_t, void*, tmsize_t) { return 0; }
int CloseNothing(thandle_t) { return 0; }
toff_t GetSize(thandle_t handle) { return static_cast<TiffMemorySource*>(handle)->img_size; }
// With 0 libtiff gets no mapping and reads through TiffReadProc instead.
int RefuseMapping(thandle_t, void**, toff_t*) { return 0; }
void UnmapNothing(thandle_t, void*, toff_t) {}
// A result other than 0 keeps libtiff from calling the handlers of the whole process.
int IgnoreMessage(TIFF*, void*, const char*, const char*, va_list) { return 1; }

// Works only for handles from OpenTIFF, which passes the source as client data.
const TiffMemorySource& SourceOf(TIFF* image) {
  return *static_cast<const TiffMemorySource*>(TIFFClientdata(image));
}

void CheckSource(const TiffMemorySource& source) {
  if (source.failure) std::rethrow_exception(source.failure);
}

// Bounds the memory by the size of the file before allocating. For example, 128 MiB of samples
// need a file of at least 134217728 / 65536 = 2048 bytes.
void AllocateSamples(TIFF* image, const TIFFSamples& samples, PixelBuffer& out) {
  const std::uint64_t size = samples.PlaneSize() * samples.PlaneCount();
  // A blank fax takes a bit for each row, and nothing is coded in less. Small images needn't be checked.
  constexpr std::uint64_t small_size = 64 << 20, best_compression = 65536;
  const bool is_possible = size <= small_size || size / best_compression <= SourceOf(image).img_size;
  FLX_CHECK(is_possible && out.Allocate(size), "Corrupt TIFF image\n");
}

// The arrays belong to libtiff, so they aren't freed here.
struct ColorMap {
  explicit ColorMap(TIFF* image) {
    if (!TIFFGetField(image, TIFFTAG_COLORMAP, &red, &green, &blue))
      FLX_CHECK(false, "Failed to get color map\n");
  }
  std::uint16_t *red = nullptr, *green = nullptr, *blue = nullptr;
};

}  // namespace

void TIFFCloser::operator()(TIFF* image) const { TIFFClose(image); }

TIFFHandle OpenTIFF(TiffMemorySource& source) {
  const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                 TIFFOpenOptionsFree);
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), IgnoreMessage, nullptr);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreMessage, nullptr);
  TIFFHandle image(TIFFClientOpenExt("", "r", &source, TiffReadProc, WriteNothing, TiffSeekProc, CloseNothing,
                                     GetSize, RefuseMapping, UnmapNothing, options.get()));
  // Comes before the null check, so that a callback's own exception is reported rather than the
  // general one.
  CheckSource(source);
  FLX_CHECK_WITH_TEXT(Common::Exception, image, "image != 0", "Failed to open the given TIFF image\n");
  return image;
}

void TiffReadStrips(TIFF* image, const TIFFSamples& samples, PixelBuffer& out) {
  AllocateSamples(image, samples, out);
  const std::uint64_t row_size = samples.RowSize();
  // The places below are computed from RowSize, so libtiff has to agree on the length of a row.
  FLX_CHECK(TIFFScanlineSize64(image) == row_size, "Corrupt TIFF image\n");
  std::uint32_t rows_per_strip = 0;
  TIFFGetFieldDefaulted(image, TIFFTAG_ROWSPERSTRIP, &rows_per_strip);
  // Without the tag libtiff gives the largest 32-bit number, which becomes the height: one strip
  // for all rows. The lower bound keeps the loop moving when the tag is 0.
  rows_per_strip = std::clamp<std::uint32_t>(rows_per_strip, 1, samples.height);

  bool is_decoded = false;
  std::uint32_t strip = 0;
  for (unsigned plane = 0; plane < samples.PlaneCount(); ++plane) {
    // The strip number runs on across planes, as libtiff counts them. With 10 rows and 4 per
    // strip, strips begin at rows 0, 4 and 8, and the last has 2 rows.
    for (std::uint64_t row = 0; row < samples.height; row += rows_per_strip, ++strip) {
      const std::uint64_t size = std::min<std::uint64_t>(rows_per_strip, samples.height - row) * row_size;
      std::uint8_t* const place = &out.Bytes()[plane * samples.PlaneSize() + row * row_size];
      if (TIFFReadEncodedStrip(image, strip, place, static_cast<tmsize_t>(size)) >= 0) {
        is_decoded = true;
      } else {
        // A failed callback ends the reading, while a strip that merely can't be decoded is
        // zeroed, over anything the decoder left there.
        CheckSource(SourceOf(image));
        std::memset(place, 0, size);
      }
    }
  }
  FLX_CHECK(is_decoded, "Corrupt TIFF image\n");
}

void TiffReadTiles(TIFF* image, const TIFFSamples& samples, PixelBuffer& out) {
  AllocateSamples(image, samples, out);
  std::uint32_t tile_width = 0, tile_height = 0;
  TIFFGetField(image, TIFFTAG_TILEWIDTH, &tile_width);
  TIFFGetField(image, TIFFTAG_TILELENGTH, &tile_height);
  const TIFFSamples tile = {tile_width, tile_height, samples.bits_per_sample, samples.samples_per_pixel,
                            samples.has_planes};
  const std::uint64_t row_size = samples.RowSize(), tile_row_size = tile.RowSize();
  PixelBuffer tile_buffer;
  // Tiles are 16 pixels wide or a multiple of that, so their rows end with a byte.
  FLX_CHECK(tile_width > 0 && tile_width % 16 == 0 && tile_height > 0 &&
                TIFFTileRowSize64(image) == tile_row_size && tile_buffer.Allocate(tile.PlaneSize()),
            "Corrupt TIFF image\n");

  bool is_decoded = false;
  std::uint32_t index = 0;
  for (unsigned plane = 0; plane < samples.PlaneCount(); ++plane) {
    for (std::uint64_t y = 0; y < samples.height; y += tile_height) {
      // Here x counts bytes, not pixels. A row of 100 bytes with tile rows of 64 takes two tiles,
      // of which 64 and 36 bytes are copied. The rest of the second is padding.
      for (std::uint64_t x = 0; x < row_size; x += tile_row_size, ++index) {
        const auto size = static_cast<tmsize_t>(tile.PlaneSize());
        if (TIFFReadEncodedTile(image, index, tile_buffer.Bytes().data(), size) < 0) {
          CheckSource(SourceOf(image));
          continue;
        }
        is_decoded = true;
        const std::uint64_t row_count = std::min<std::uint64_t>(tile_height, samples.height - y);
        std::uint8_t* const place = &out.Bytes()[plane * samples.PlaneSize() + y * row_size + x];
        for (std::uint64_t row = 0; row < row_count; ++row) {
          std::memcpy(place + row * row_size, &tile_buffer.Bytes()[row * tile_row_size],
                      std::min(tile_row_size, row_size - x));
        }
      }
    }
  }
  FLX_CHECK(is_decoded, "Corrupt TIFF image\n");
}

// The conversion needs four bytes for each pixel, so the buffer is allocated for that and then
// packed to three in place.
void TiffReadAsRGB(TIFF* image, const TIFFSamples& samples, PixelBuffer& out) {
  const TIFFSamples packed = {samples.width, samples.height, 32, 1};
  AllocateSamples(image, packed, out);
  std::uint16_t orientation = ORIENTATION_TOPLEFT;
  TIFFGetFieldDefaulted(image, TIFFTAG_ORIENTATION, &orientation);
  auto* const pixels = reinterpret_cast<std::uint32_t*>(out.Bytes().data());
  // In the order of the file, since the page is turned later.
  const int is_read =
      TIFFReadRGBAImageOriented(image, samples.width, samples.height, pixels, orientation, true);
  CheckSource(SourceOf(image));
  FLX_CHECK(is_read, "Corrupt TIFF image\n");
  std::uint8_t* rgb = out.Bytes().data();
  const std::uint64_t count = std::uint64_t{samples.width} * samples.height;
  // Pixel i is read at byte 4i before bytes 3i to 3i + 2 are written, so going forwards never
  // overwrites an unread pixel. Pixel 2 moves from byte 8 to byte 6.
  for (std::uint64_t i = 0; i < count; ++i) {
    const std::uint32_t pixel = pixels[i];
    *rgb++ = static_cast<std::uint8_t>(TIFFGetR(pixel));
    *rgb++ = static_cast<std::uint8_t>(TIFFGetG(pixel));
    *rgb++ = static_cast<std::uint8_t>(TIFFGetB(pixel));
  }
  out.Truncate(3 * count);
}

// The depth has to be the page's own, because each of libtiff's arrays has 2^bits entries. At 4
// bits the palette gets 16 * 3 = 48 bytes. At 16 bits it is left untouched.
int CreatePalette(TIFF* image, unsigned bits_per_sample, std::vector<std::uint8_t>& palette) {
  if (bits_per_sample == 16) return 1;
  const ColorMap colors(image);
  palette.clear();
  for (std::size_t i = 0; i < std::size_t{1} << bits_per_sample; ++i) {
    for (const std::uint16_t* const channel : {colors.red, colors.green, colors.blue})
      palette.push_back(static_cast<std::uint8_t>(channel[i] >> 8));
  }
  return 0;
}

// Needs room for three values per index in out, and indexes within the colour map. At 16 bits the
// map has 65536 entries, so any index fits.
void ConvertPalette2RGB(TIFF* image, std::span<const std::uint16_t> indexes, std::uint16_t* out) {
  const ColorMap colors(image);
  for (const std::uint16_t index : indexes) {
    *out++ = colors.red[index];
    *out++ = colors.green[index];
    *out++ = colors.blue[index];
  }
}

}  // namespace flx::Img
