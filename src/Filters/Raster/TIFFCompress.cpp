/*
 * Writes rows of pixels as a TIFF file with libtiff, whose file access is redirected to a
 * FilterWriter. TIFFCompress opens the handle, sets the tags, then adapts the bytes of each row
 * and passes it on, top to bottom. The callbacks and the error handler record failures in a shared
 * Output, and CheckErrors throws them once control is back from the library. Closing the handle
 * writes too, so the errors are examined once more after it.
 */
#include "Filters/Raster/TIFFCompress.h"

#include <algorithm>
#include <exception>
#include <memory>

#include <tiffio.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/RowReader.h"

namespace flx::Filters::TIF {
namespace {

// Serves as the client data of the handle and as the target of its error handler, so it must live
// until the handle is closed.
struct Output {
  FilterWriter& writer;
  bool has_error = false;
  std::exception_ptr failure;
};

// Runs a call that writes. What it throws can't pass through libtiff: it is kept, and thrown later.
template <class Result, class Call>
Result CallWriter(thandle_t handle, Result result_of_failure, Call&& call) {
  auto& output = *static_cast<Output*>(handle);
  try {
    return static_cast<Result>(call(output.writer));
  } catch (...) {
    // The first exception is the cause. libtiff may call again after a failure, if only while
    // closing, and what follows must not replace it.
    if (!output.failure) output.failure = std::current_exception();
    return result_of_failure;
  }
}

// The handle is open for writing only, so there is nothing to hand back.
tmsize_t ReadNothing(thandle_t, void*, tmsize_t) { return 0; }

tmsize_t WriteProc(thandle_t handle, void* data, tmsize_t size) {
  // After an exception the result is 0, less than libtiff asked to write, so it takes the write as
  // failed.
  return CallWriter<tmsize_t>(handle, 0, [=](FilterWriter& writer) {
    return writer.WriteBuffer({static_cast<const std::uint8_t*>(data), static_cast<std::size_t>(size)});
  });
}

toff_t SeekProc(thandle_t handle, toff_t offset, int whence) {
  return CallWriter(handle, static_cast<toff_t>(-1), [=](FilterWriter& writer) {
    // Bytes still buffered belong to the old position, so they go out before it moves.
    writer.FlushAll();
    const auto origin = whence == SEEK_SET   ? Filter::e_begin
                        : whence == SEEK_CUR ? Filter::e_cur
                                             : Filter::e_end;
    // The offset is unsigned in libtiff's interface. The cast brings back negative ones, which
    // make sense from the current position or the end.
    writer.Seek(static_cast<std::int64_t>(offset), origin);
    return writer.Tell();
  });
}

int CloseProc(thandle_t handle) {
  // Only flushes, since the writer belongs to the caller. TIFFClose returns nothing, so a failure
  // here shows only in Output.
  return CallWriter(handle, -1, [](FilterWriter& writer) {
    writer.FlushAll();
    return 0;
  });
}

toff_t SizeProc(thandle_t handle) {
  return CallWriter(handle, toff_t{0}, [](FilterWriter& writer) {
    writer.Flush();
    // The size is found by going to the end, so the position is kept and restored; libtiff doesn't
    // expect a query to move it.
    const std::uint64_t position = writer.Tell();
    writer.Seek(0, Filter::e_end);
    const std::uint64_t size = writer.Tell();
    writer.Seek(static_cast<std::int64_t>(position), Filter::e_begin);
    return size;
  });
}

// A result of 0 means that the file can't be mapped, and libtiff then uses the other procedures.
int RefuseMapping(thandle_t, void**, toff_t*) { return 0; }
void UnmapNothing(thandle_t, void*, toff_t) {}

// A result other than 0 keeps libtiff from calling the handlers of the whole process.
int _tiffErrorProc(TIFF*, void* output, const char*, const char*, va_list) {
  // Just a flag is set, and the message is dropped. Throwing from here would unwind through
  // libtiff.
  static_cast<Output*>(output)->has_error = true;
  return 1;
}
int IgnoreWarning(TIFF*, void*, const char*, const char*, va_list) { return 1; }

TIFF* Open(Output& output) {
  const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                 TIFFOpenOptionsFree);
  TIFFOpenOptionsSetErrorHandlerExtR(options.get(), _tiffErrorProc, &output);
  TIFFOpenOptionsSetWarningHandlerExtR(options.get(), IgnoreWarning, nullptr);
  // The name is a label for messages; no file of that name is opened. The options may go
  // afterwards, as libtiff has taken the handlers from them.
  return TIFFClientOpenExt("inmemory.tif", "w", &output, ReadNothing, WriteProc, SeekProc, CloseProc,
                           SizeProc, RefuseMapping, UnmapNothing, options.get());
}

// Throws what went wrong in a callback, or an error of our own that stands for the library's.
void CheckErrors(const Output& output) {
  // The writer's exception comes before the flag, because an error of the library may be just its
  // result.
  if (output.failure) std::rethrow_exception(output.failure);
  if (output.has_error) FLX_CHECK(false, "");
}

struct ColorLayout {
  int samples_per_pixel;
  int photometric;
  bool has_alpha = false;
};

ColorLayout LayoutOf(std::uint32_t color_kind, bool is_bitonal) {
  switch (color_kind) {
    case 0:
      // Bitonal gray counts 0 as white, and TIFFCompress inverts the rows to match. The two must
      // change together.
      return {1, is_bitonal ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK};
    case 1:
      return {2, PHOTOMETRIC_MINISBLACK, true};
    case 2:
      return {3, PHOTOMETRIC_RGB};
    case 3:
      return {4, PHOTOMETRIC_RGB, true};
    case 4:
      return {4, PHOTOMETRIC_SEPARATED};
    case 5:
      return {1, PHOTOMETRIC_PALETTE};
    default:
      return {0, PHOTOMETRIC_MINISBLACK};  // The library refuses it.
  }
}

void SetColorMap(TIFF* tif, std::span<const std::uint8_t> palette) {
  std::uint16_t colors[3][256] = {};
  for (std::size_t i = 0; i < std::min<std::size_t>(palette.size(), 768); ++i) {
    // The triples are split into a table for each colour: byte 7 is the green of entry 2. Entries
    // that the palette doesn't reach stay black.
    colors[i % 3][i / 3] = static_cast<std::uint16_t>(palette[i] * 257);  // 255 becomes 65535
  }
  TIFFSetField(tif, TIFFTAG_COLORMAP, colors[0], colors[1], colors[2]);
}

void SetTags(TIFF* tif, std::uint32_t height, std::uint32_t width, std::uint32_t color_kind,
             std::uint32_t bits_per_component, std::span<const std::uint8_t> palette, double dpi) {
  const bool has_resolution = dpi > 0;
  TIFFSetField(tif, TIFFTAG_RESOLUTIONUNIT, has_resolution ? RESUNIT_INCH : RESUNIT_NONE);
  TIFFSetField(tif, TIFFTAG_XRESOLUTION, has_resolution ? dpi : 0.0);
  TIFFSetField(tif, TIFFTAG_YRESOLUTION, has_resolution ? dpi : 0.0);
  TIFFSetField(tif, TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(tif, TIFFTAG_IMAGELENGTH, height);
  // Set before the colour map, as libtiff takes 2 to the power of this many entries from each
  // table.
  TIFFSetField(tif, TIFFTAG_BITSPERSAMPLE, bits_per_component);
  TIFFSetField(tif, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT);

  const bool is_bitonal = bits_per_component == 1;
  const ColorLayout layout = LayoutOf(color_kind, is_bitonal);
  // Must come before the extra samples, which libtiff checks against this count.
  TIFFSetField(tif, TIFFTAG_SAMPLESPERPIXEL, layout.samples_per_pixel);
  if (layout.has_alpha) {
    // Declares colours that are already multiplied by the opacity. The rows are not multiplied
    // here, so they have to arrive that way.
    const std::uint16_t alpha = EXTRASAMPLE_ASSOCALPHA;
    TIFFSetField(tif, TIFFTAG_EXTRASAMPLES, 1, &alpha);
  }
  if (layout.photometric == PHOTOMETRIC_SEPARATED) TIFFSetField(tif, TIFFTAG_INKSET, INKSET_CMYK);
  TIFFSetField(tif, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG);
  // The default follows from the size of a scanline, so width, depth, samples and planar layout
  // have to be set by now.
  TIFFSetField(tif, TIFFTAG_ROWSPERSTRIP, TIFFDefaultStripSize(tif, 0));
  TIFFSetField(tif, TIFFTAG_PHOTOMETRIC, layout.photometric);
  // Chosen by depth alone, so a 1-bit palette image gets Group 4 as well.
  TIFFSetField(tif, TIFFTAG_COMPRESSION, is_bitonal ? COMPRESSION_CCITTFAX4 : COMPRESSION_LZW);
  if (layout.photometric == PHOTOMETRIC_PALETTE) SetColorMap(tif, palette);
}

}  // namespace

void TIFFCompress(FilterWriter& out, FilterReader& in, std::uint32_t height, std::uint32_t width,
                  int row_stride, std::uint32_t color_kind, std::uint32_t bits_per_component,
                  std::span<const std::uint8_t> palette, double dpi) {
  Output output{out, false, nullptr};
  TIFF* tif = Open(output);
  if (!tif) {
    throw Common::Exception("tif", __LINE__, "TIFFCompress", "flx::Filters::TIF::TIFFCompress",
                            "TIFFCompress: Failed to open the image.");
  }
  try {
    {
      // Closes the handle at the end of the block, also when something throws. Closing writes what
      // is still pending, such as the directory, which is why the errors are checked again behind
      // the block.
      const std::unique_ptr<TIFF, decltype(&TIFFClose)> closer(tif, TIFFClose);
      // The colour map has as many entries as there are samples.
      FLX_CHECK(color_kind != 5 || bits_per_component <= 8, "");
      SetTags(tif, height, width, color_kind, bits_per_component, palette, dpi);
      CheckErrors(output);
      // The scanline size depends on the tags, so it is asked for after they are set.
      RowReader rows(in, row_stride, static_cast<std::size_t>(TIFFScanlineSize(tif)));
      for (std::uint32_t y = 0; y < height; ++y) {
        const std::span<std::uint8_t> row = rows.Next();
        if (color_kind == 0 && bits_per_component == 1) {
          // Turns 0 for black into 0 for white: 0xF0 becomes 0x0F.
          for (std::uint8_t& byte : row) byte = static_cast<std::uint8_t>(~byte);
        }
        // Our samples start with their high byte, the library's are the machine's.
        if (bits_per_component == 16) {
          for (std::size_t i = 0; i + 1 < row.size(); i += 2) std::swap(row[i], row[i + 1]);
        }
        // The flag is set here too, so that a failed row counts even if no error was reported to
        // the handler.
        if (TIFFWriteScanline(tif, row.data(), y, 0) < 0) output.has_error = true;
        CheckErrors(output);
      }
    }
    CheckErrors(output);
    out.FlushAll();
  } catch (const Common::Exception&) {
    // Replaces the message of such an exception, including one kept from the writer. Exceptions of
    // other types pass unchanged, as does the failure to open, which is thrown before the try
    // block.
    throw Common::Exception("", 0, "", "", "TIFFCompress: An error occurred while compressing the image");
  }
}

}  // namespace flx::Filters::TIF
