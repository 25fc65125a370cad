// Pages as image files.
#include <leptonica/allheaders.h>

#include <algorithm>
#include <cstring>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/WholeFile.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/PNGCompress.h"
#include "Filters/Raster/TIFFCompress.h"
#include "PDF/Render/BitmapConverter.h"
#include "PDF/Render/PDFDraw.h"
#include "PDF/Render/PalettizedImage.h"
#include "PDF/Render/PixelPacking.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Filters::FilterWriter;

namespace {

enum class FileFormat { e_png8, e_png, e_jpeg, e_tiff8, e_tiff, e_bmp, e_raw };

// A name matches in all small or all capital letters; a mixed one such as "Png" throws.
FileFormat GetFormatCode(std::string_view name) {
  using enum FileFormat;
  static constexpr struct {
    std::string_view lower, upper;
    FileFormat format;
  } names[] = {{"png8", "PNG8", e_png8}, {"png", "PNG", e_png},       {"jpeg", "JPEG", e_jpeg},
               {"jpg", "JPG", e_jpeg},   {"tiff8", "TIFF8", e_tiff8}, {"tif8", "TIF8", e_tiff8},
               {"tiff", "TIFF", e_tiff}, {"tif", "TIF", e_tiff},      {"bmp", "BMP", e_bmp},
               {"raw", "RAW", e_raw}};
  for (const auto& known : names) {
    if (name == known.lower || name == known.upper) return known.format;
  }
  throw Common::Exception(std::string(name).c_str(), __LINE__, "PDFDraw", "Export",
                          "The specified file format is not supported.");
}

// Fractions are cut off after clipping: 72.9 gives 72, 5 gives 10, and 300 gives 100.
int GetJPEGQuality(const SDF::Obj* hints) {
  const std::optional<double> quality = SDF::AsNumber(hints ? hints->FindObj("Quality") : nullptr);
  return static_cast<int>(Common::Clip(quality.value_or(60), 10, 100));
}

// What the name of a format and the hints come to.
struct ExportPlan {
  // Settles the file format first and the pixel format from it, as later choices depend on earlier
  // ones. For example, "png8" with /BPC 1 becomes plain PNG, then bilevel, then opaque gray. With
  // /BPC 1 a JPEG file is merely gray.
  ExportPlan(std::string_view name, const SDF::Obj* hints, bool page_transparent)
      : file(GetFormatCode(name)) {
    using enum FileFormat;
    // Hints of another type count as none, so the lookups below deal with a dictionary or null.
    if (hints && !hints->IsDict()) hints = nullptr;
    const auto find = [hints](const char* key) { return hints ? hints->FindObj(key) : nullptr; };
    const SDF::Obj *const space = find("ColorSpace"), *const dithering = find("Dither");
    const std::string_view space_name = space && space->IsName() ? space->GetName() : "";
    const bool is_one_bit = Common::SaturatedInteger<int>(SDF::AsNumber(find("BPC")).value_or(8)) == 1;
    const bool is_gray = is_one_bit || space_name == "Gray";
    dither = dithering && dithering->IsBool() && dithering->GetBool();
    quality = GetJPEGQuality(hints);

    // CMYK wins over /BPC 1, and returns early so that the file stays opaque and is not reduced to
    // one bit. For other files the name has no effect and they stay RGB.
    if (file == e_tiff && space_name == "CMYK") {
      pixels = PDFDraw::e_cmyk;
      return;
    }
    // Gray samples need no palette, so the 8-bit variants fall back to the plain formats. This has
    // to come before the tests for bilevel and transparent, which look for those.
    if (is_gray && file == e_png8) file = e_png;
    if (is_gray && file == e_tiff8) file = e_tiff;
    bilevel = is_one_bit && (file == e_png || file == e_tiff);
    transparent = page_transparent && !bilevel && (file == e_png || file == e_tiff || file == e_raw);
    if (is_gray) {
      pixels = transparent ? PDFDraw::e_gray_alpha : PDFDraw::e_gray;
    } else if (transparent || file == e_png8 || file == e_tiff8) {
      pixels = PDFDraw::e_rgba;
    }
  }

  FileFormat file;
  PDFDraw::PixelFormat pixels = PDFDraw::e_rgb;
  bool transparent = false, bilevel = false, dither = false;
  int quality = 0;
};

// Rows of samples as the encoders take them.
struct Samples {
  // The cast comes before the multiplication, which could overflow an int for a large picture.
  // Padding at the ends of rows is included.
  std::span<const std::uint8_t> Bytes() const { return {rows, static_cast<std::size_t>(stride) * height}; }

  // Not owned. It points into the PDFDraw's bitmap or a reduced image, which must outlive the
  // writing.
  const std::uint8_t* rows;
  int width, height, stride;
  double dpi;
  PDFDraw::PixelFormat format;
  int bits = 8;
  // Triples of red, green and blue, when the samples are indices.
  std::vector<std::uint8_t> palette = {};
};

// Kinds follow from the pixel size: gray 0, gray with alpha 1, RGB 2, RGBA 3. CMYK is set apart as
// 4. The caller names the palette kind because the encoders differ: PNG uses 4, which CMYK can't
// reach there, and TIFF uses 5.
int GetColorKind(const Samples& samples, int palette_kind) {
  if (!samples.palette.empty()) return palette_kind;
  return samples.format == PDFDraw::e_cmyk ? 4 : GetPixelSize(samples.format) - 1;
}

void WritePNG(FilterWriter& out, Filters::FilterReader& in, const Samples& s) {
  Filters::PNG::PNGCompress(out, in, s.height, s.width, s.stride, GetColorKind(s, 4), s.bits, s.palette,
                            s.dpi);
}

// TIFF files point backwards, and not every output can seek.
void WriteTIFF(FilterWriter& out, Filters::FilterReader& in, const Samples& s) {
  Filters::MemoryFilter file(1 << 16, false);
  FilterWriter writer(file);
  Filters::TIF::TIFFCompress(writer, in, s.height, s.width, s.stride, GetColorKind(s, 5), s.bits, s.palette,
                             s.dpi);
  // Bytes still held by the writer would be missing from GetData otherwise.
  writer.FlushAll();
  out.WriteBuffer(file.GetData());
}

void WriteJPEG(FilterWriter& out, Filters::FilterReader& in, const Samples& s, int quality) {
  // The encoder writes to the filter beneath the writer, so anything the writer still holds must
  // go out first to keep the order.
  out.Flush();
  Filters::JPEG::JPEGCompress(*out.GetFilter(), in, s.height, s.width, s.stride,
                              s.format == PDFDraw::e_gray ? 0 : 1, quality, s.dpi);
}

void WriteBMP(FilterWriter& out, const Samples& s) {
  // The row starts as zeros and the loop fills just the first 3 * width bytes, so the padding
  // stays zero.
  std::vector<std::uint8_t> row(SurfaceBuffer::StrideOf(s.width, 3));
  // Planes and bits per pixel are two 16-bit fields, written as one little-endian word. With "BM",
  // the 13 words make up the 54 bytes of the header.
  constexpr std::uint32_t header_size = 54, planes_and_bits = 1 | 24 << 16;
  const std::uint32_t width = s.width, height = s.height, file_size = header_size + row.size() * height;
  out.WriteString("BM");
  for (const std::uint32_t field :
       {file_size, 0u, header_size, 40u, width, height, planes_and_bits, 0u, 0u, 0u, 0u, 0u, 0u})
    out.WriteUInt32LE(field);
  const bool is_gray = s.format == PDFDraw::e_gray;
  // A positive height in a BMP header means that the bottom row comes first. The index is signed
  // so that the loop can end below 0.
  for (std::ptrdiff_t y = s.height - 1; y >= 0; --y) {
    const std::uint8_t* const source = s.rows + y * s.stride;
    for (std::size_t x = 0; x < width; ++x) {
      // Gray is repeated three times; RGB is reversed to BGR. For x = 1, bytes 3, 4 and 5 come
      // from 5, 4 and 3.
      for (int c = 0; c < 3; ++c) row[3 * x + c] = is_gray ? source[x] : source[3 * x + 2 - c];
    }
    out.WriteBuffer(row);
  }
}

// Leaves out the padding between rows: a row of 5 RGB pixels gives 15 bytes. There is no header,
// so the reader must know size and format.
void WriteRaw(FilterWriter& out, const Samples& s) {
  const std::size_t row_bytes = static_cast<std::size_t>(s.width) * GetPixelSize(s.format);
  for (std::ptrdiff_t y = 0; y < s.height; ++y) out.WriteBuffer({s.rows + y * s.stride, row_bytes});
}

void WriteSamples(FilterWriter& out, const Samples& samples, const ExportPlan& plan) {
  Filters::ExtBufInputFilter source(samples.Bytes());
  Filters::FilterReader in(source);
  switch (plan.file) {
    case FileFormat::e_png8:
    case FileFormat::e_png:
      return WritePNG(out, in, samples);
    case FileFormat::e_tiff8:
    case FileFormat::e_tiff:
      return WriteTIFF(out, in, samples);
    case FileFormat::e_jpeg:
      return WriteJPEG(out, in, samples, plan.quality);
    case FileFormat::e_bmp:
      return WriteBMP(out, samples);
    case FileFormat::e_raw:
      return WriteRaw(out, samples);
  }
}

void TakeSamples(const Common::PixPtr& pix, Samples& samples) {
  // A reduction that failed has given null, which must not reach the calls below.
  FLX_CHECK(pix, "Bad image dimensions");
  samples.rows = reinterpret_cast<const std::uint8_t*>(pixGetData(pix.get()));
  // Leptonica counts the words of a row, each of 4 bytes.
  samples.stride = pixGetWpl(pix.get()) * 4;
  samples.bits = pixGetDepth(pix.get());
  samples.palette = Img::GetPalette(*pix);
}

// The depth stays at 8 bits, one byte for each index.
void TakeSamples(const PalettizedImage& image, Samples& samples) {
  samples.rows = image.GetIndices().data();
  samples.stride = image.GetStride();
  for (const auto& [red, green, blue] : image.GetPalette())
    samples.palette.insert(samples.palette.end(), {red, green, blue});
}

void WriteImageFile(FilterWriter& out, const PDFDraw::Bitmap& b, const ExportPlan& plan) {
  Samples samples = {b.pixels, b.width, b.height, b.stride, b.dpi, plan.pixels};
  // These own the reduced pixels that samples points to, so they must live until WriteSamples is
  // done.
  Common::PixPtr reduced;
  PalettizedImage palettized;
  if (plan.bilevel) {
    reduced = Img::GrayToBinaryPix(b.pixels, b.width, b.height, b.stride, plan.dither);
    TakeSamples(reduced, samples);
  } else if (plan.file == FileFormat::e_tiff8) {
    reduced = Img::ColorToPalettePix(b.pixels, b.width, b.height, b.stride, plan.dither);
    TakeSamples(reduced, samples);
  } else if (plan.file == FileFormat::e_png8) {
    // No stride is passed. The pixels are RGBA here, and such rows need no padding to reach a
    // multiple of 4 bytes.
    palettized.Quantize(b.pixels, b.width, b.height);
    TakeSamples(palettized, samples);
  }
  WriteSamples(out, samples, plan);
  out.FlushAll();
}

// Of the formats with alpha, only PNG wants colours that aren't premultiplied.
PDFDraw::Bitmap DrawFor(const ExportPlan& plan, PDFDraw& draw, const Page& page) {
  // The last argument makes the page opaque where the plan has no alpha, even if the PDFDraw is
  // set to transparent.
  return draw.DrawToBuffer(page, plan.pixels, plan.transparent && plan.file == FileFormat::e_png,
                           !plan.transparent);
}

}  // namespace

bool PDFDraw::Export(const Page& page, FilterWriter& out, std::string_view format, const SDF::Obj* hints) {
  // Made before drawing, so that an unknown format throws before any work is done.
  const ExportPlan plan(format, hints, m_page_transparent);
  const Bitmap bitmap = DrawFor(plan, *this, page);
  if (IsCancelled()) return false;
  WriteImageFile(out, bitmap, plan);
  return true;
}

bool PDFDraw::Export(const Page& page, const UString& path, std::string_view format, const SDF::Obj* hints) {
  const ExportPlan plan(format, hints, m_page_transparent);
  const Bitmap bitmap = DrawFor(plan, *this, page);
  if (IsCancelled()) return false;
  // The file is touched only once the drawing is complete, so a cancel or a failed drawing leaves
  // an existing one alone.
  Filters::WriteWholeFile(path, [&](FilterWriter& out) { WriteImageFile(out, bitmap, plan); });
  return true;
}

}  // namespace flx::PDF
