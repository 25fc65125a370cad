/*
 * Builds and runs a chain of filters that turns an image's samples, or a level that its record
 * keeps, into rows of reduced pixels. The constructor starts the chain with SetInput, lets Decode
 * or ReadStoredLevel choose the stages, and puts a row reader on the end; after that, Next pulls
 * rows through all of it. The members m_reduction, m_channels and m_bits describe what the last
 * filter in m_chain delivers. New stages take their input size from them, so they have to change
 * together with the chain, and in the right order.
 */
#include "PDF/Render/PDFAGG/Slices/LevelReader.h"

#include <cstring>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Cancellable.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StridedExtBufFilter.h"
#include "Filters/Raster/IRasterDecoder.h"
#include "PDF/Image/Convert/BitExpansion.h"
#include "PDF/Image/Convert/ImageConverter.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "PDF/Image/Draw/ILevelFile.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/PDFAGG/Pixels/ColorLookupCache.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Slices/ImageSliceMipFilter.h"
#include "SDF/Values.h"

namespace flx::PDF::parallel_pipeline {
namespace {

using Filters::Filter;
using Bytes = std::vector<std::uint8_t>;

// Makes one row of each.
class ImageSliceConvertFilter final : public Filters::BufFilter {
public:
  using Function = std::function<void(const std::uint8_t* in, std::uint8_t* out)>;

  // The function may write up to 8 bytes beyond its row.
  ImageSliceConvertFilter(std::unique_ptr<Filter> rows, std::uint64_t in_size, std::uint64_t out_size,
                          Function function)
      : BufFilter(std::move(rows), out_size + 8, true),
        m_rows(*GetAttachedFilter(), in_size),
        m_out_size(out_size),
        m_function(std::move(function)) {}

  const char* GetName() const override { return "ImageSliceConvertFilter"; }
  void Flush() override {}
  std::uint64_t Process() override {
    const std::uint8_t* const row = m_rows.Next();
    if (!row) return 0;
    m_function(row, mp_buf_begin);
    // Leaves out the 8 spare bytes of the buffer, so that the next stage sees nothing but whole
    // rows.
    return m_out_size;
  }

private:
  WholeRowReader m_rows;
  std::uint64_t m_out_size;
  Function m_function;
};

// A converter pads short data to the end of its buffer. This passes on only the rows that had a source.
class ValidRowsFilter final : public Filters::BufFilter {
public:
  ValidRowsFilter(std::unique_ptr<Filter> converter, std::uint64_t row_size, const Filter& source,
                  std::uint64_t source_row_size)
      : BufFilter(std::move(converter), 0, true),
        m_rows(*GetAttachedFilter(), row_size),
        m_source(source),
        m_source_row_size(source_row_size) {}

  const char* GetName() const override { return "ValidRowsFilter"; }
  void Flush() override {}
  std::uint64_t Process() override {
    const std::uint8_t* const row = m_rows.Next();
    // Row r passes if the source has delivered more than r rows' worth of bytes. With source rows
    // of 100 bytes and a count of 250, rows 0 to 2 pass, the last of them partly padded, and row 3
    // ends the data. The count must be read after Next, which is what makes the converter pull its
    // source.
    if (!row || m_rows_passed++ * m_source_row_size >= m_source.Count()) return 0;
    // The row stays in the reader's memory, which is good until the next Process; that is why this
    // filter asks for a buffer of size 0.
    UseBuffer(const_cast<std::uint8_t*>(row), m_rows.GetRowSize());
    return BufSize();
  }

private:
  WholeRowReader m_rows;
  const Filter& m_source;
  std::uint64_t m_source_row_size, m_rows_passed = 0;
};

// The rows of a level in a record's file. Those above the wanted ones come as anything, without being read.
class LevelFileFilter final : public Filters::BufFilter {
public:
  // The band holds at least one row, even if a row is longer than s_band_size. It starts out empty
  // at the first wanted row, which makes Process read the file when it gets there and not before.
  LevelFileFilter(const CachedImage& image, const CachedImage::LevelView& view, std::uint64_t row_size,
                  const IntBox& wanted)
      : BufFilter(nullptr, 0, true),
        m_file(*image.mp_level_file),
        m_start(image.GetMipLevelsSize(view.level, 0)),
        m_stride(view.stride),
        m_row_size(row_size),
        m_end_row(std::min<std::uint64_t>(wanted.y2, view.row_count)),
        m_band_rows(std::min<std::uint64_t>(ILevelFile::s_band_size / m_stride + 1, wanted.Height())),
        m_band(m_band_rows * m_stride),
        m_band_begin(wanted.y1),
        m_band_end(wanted.y1) {}

  const char* GetName() const override { return "LevelFileFilter"; }
  void Flush() override {}
  std::uint64_t Process() override {
    // This test has to come before the next one, as the last band ends at m_end_row too and there
    // would be no rows left to read.
    if (m_row == m_end_row) return 0;
    if (m_row == m_band_end) ReadBand();
    // Rows above the band all get its first place. If the wanted rows start at 100 and a band has
    // 10, rows 0 to 99 get offset 0 unread, row 100 loads rows 100 to 109, and row 103 is found 3
    // strides into the band.
    UseBuffer(&m_band[(std::max(m_row++, m_band_begin) - m_band_begin) * m_stride], m_row_size);
    return BufSize();
  }

private:
  void ReadBand() {
    m_band_begin = m_row;
    // The last band may be shorter, so that nothing is read beyond the rows that are there.
    m_band_end = std::min(m_row + m_band_rows, m_end_row);
    const bool is_read =
        m_file.Read(m_start + m_row * m_stride, {m_band.data(), (m_band_end - m_row) * m_stride});
    FLX_CHECK(is_read, "The cached image cannot be read");
  }

  ILevelFile& m_file;
  // The initialisers use one another, m_band the row count and the stride before it, so the order
  // of these declarations matters.
  const std::uint64_t m_start, m_stride, m_row_size, m_end_row, m_band_rows;
  Bytes m_band;
  std::uint64_t m_band_begin, m_band_end, m_row = 0;
};

bool IsMask(const CachedImage& image) {
  return image.HasFlag(CachedImage::e_image_mask | CachedImage::e_soft_mask);
}

// Premultiplies pixels that a colour key has made opaque or transparent.
void ClearTransparent(std::uint8_t* pixel, int n, std::size_t size) {
  for (; n > 0; --n, pixel += size) {
    // Alpha is the last byte of a pixel. As it is either 0 or 255 here, clearing the pixels with 0
    // does all that a multiplication would.
    if (pixel[size - 1] == 0) std::memset(pixel, 0, size);
  }
}

// The colour that the image was blended with by its soft mask, as a pixel of the record; empty when there is
// none.
Bytes FindMatte(const CachedImage& image) {
  if (!image.HasFlag(CachedImage::e_has_soft_mask)) return {};
  SDF::Obj* const mask = SDF::FindStream(image.m_image_obj, SDF::e_SMask);
  const SDF::Obj* const matte = SDF::FindArray(mask, "Matte");
  if (!matte) return {};
  const ColorSpace space =
      image.HasFlag(CachedImage::e_indexed) ? image.m_cs.GetBaseColorSpace() : image.m_cs;
  const int components = space.GetComponentNum();
  // RemoveMatte pairs the pixels of the image and the mask one to one, so a mask of another size
  // counts as having no matte, as does a colour with the wrong number of components.
  const bool fits = static_cast<int>(matte->Size()) == components &&
                    SDF::AsNumber(mask->FindObj(SDF::e_Width)) == image.m_width &&
                    SDF::AsNumber(mask->FindObj(SDF::e_Height)) == image.m_height;
  if (!fits) return {};
  ColorPt color;
  color.SetColorantNum(components);
  // Has room for the components that the loop writes as well as for a converted pixel; the resize
  // at the end leaves the channels of the record.
  Bytes pixel(std::max<std::size_t>(components, image.m_channels));
  for (int i = 0; i < components; ++i) {
    color[i] = SDF::AsNumber(matte->GetAt(i)).value_or(0);
    pixel[i] = Common::ToRoundedByte(color[i]);
  }
  const CachedImage::PixelFormat format = image.GetPixelFormat();
  if (format == CachedImage::e_bgr) ConvertColor(space.Impl(), color, PixelColor::bgr, pixel.data());
  if (format == CachedImage::e_cmyk) ConvertColor(space.Impl(), color, PixelColor::cmyk, pixel.data());
  pixel.resize(image.m_channels);
  return pixel;
}

}  // namespace

LevelReader::LevelReader(CachedImage& image, const Request& request, const std::atomic<bool>* cancel)
    : m_image(image), m_box(request.box), mp_cancel(cancel), m_max_rows(static_cast<int>(image.m_height)) {
  if (request.stored_level) {
    ReadStoredLevel(*request.stored_level);
    if (m_bits == 1) ExpandBits(request.reduction.Level());
  } else {
    Decode(request.reduction.Level(), request.keeps_bits);
  }
  // Whatever is still lacking in either axis is halved here. The reader must come last, as it
  // keeps a reference to the final filter and the size of its rows.
  Reduce(request.reduction);
  m_rows.emplace(*m_chain, CountRowBytes());
}

// Rows are counted at the level of the input: 26 rows of level 2 stand for 104 of the image, which
// an image of 101 rows limits to 101. The shift is done in 64 bits so that it can't overflow.
int LevelReader::GetValidRows() const {
  return static_cast<int>(
      std::min<std::int64_t>(std::int64_t{mp_input->GetRowsRead()} << m_input_level, m_max_rows));
}

// Rounds up to whole bytes: 10 pixels of one bit take 2.
std::uint64_t LevelReader::CountRowBytes() const {
  return (std::uint64_t(GetWidth()) * m_channels * m_bits + 7) / 8;
}

void LevelReader::SetInput(std::shared_ptr<Filter> source, int level, int components, int bits) {
  m_reduction = {level, level};
  m_input_level = level;
  m_channels = components;
  m_bits = bits;
  // The source delivers rows of the whole image, so the layout has the full width at this level;
  // the input filter cuts the box out of them.
  const int width = m_reduction.Apply({0, 0, static_cast<int>(m_image.m_width), 1}).Width();
  auto input = std::make_unique<ImageSliceInputFilter>(std::move(source),
                                                       ImageSliceInputFilter::Layout{width, components, bits},
                                                       m_reduction.Apply(m_box), mp_cancel);
  // Stays valid while later stages are added, since they take over the filter without moving the
  // object.
  mp_input = input.get();
  m_chain = std::move(input);
}

void LevelReader::ReadStoredLevel(int level) {
  // A record may have fewer valid rows than the image is high, and GetValidRows must not report
  // more than those.
  m_max_rows = static_cast<int>(m_image.m_valid_rows);
  const CachedImage::LevelView view = m_image.GetLevel(level, 0, m_max_rows, {});
  const std::uint64_t row_size = (std::uint64_t{view.width} * view.channels * view.depth + 7) / 8;
  std::shared_ptr<Filter> rows;
  if (m_image.mp_level_file) {
    rows = std::make_shared<LevelFileFilter>(m_image, view, row_size, Reduction{level, level}.Apply(m_box));
  } else {
    rows = std::make_shared<Filters::StridedExtBufFilter>(view.data, view.stride, row_size, view.row_count);
  }
  SetInput(std::move(rows), level, static_cast<int>(view.channels), view.depth);
}

void LevelReader::Decode(int level, bool keeps_bits) {
  const Bytes matte = FindMatte(m_image);
  // The matte is removed from single samples.
  if (!matte.empty()) level = 0;
  const auto bits = static_cast<int>(m_image.m_raw_bits_per_comp);
  // Averaging makes no sense for palette indices, and it could move samples into or out of the
  // range of a colour key. Such images are reduced after conversion.
  const bool can_reduce_samples =
      bits == 8 && !m_image.HasFlag(CachedImage::e_indexed | CachedImage::e_color_key);

  std::shared_ptr<Filter> data = m_image.TakeImageData();
  if (auto* const slow = dynamic_cast<Filters::Cancellable*>(data.get())) slow->SetCancelFlag(mp_cancel);
  auto* const decoder = can_reduce_samples ? dynamic_cast<Filters::IRasterDecoder*>(data.get()) : nullptr;
  // The decoder returns the level that it delivers, and the chain starts from there. Convert
  // halves further if that is not yet the level asked for.
  const int decoded_level = decoder ? decoder->Reduce(level) : 0;
  SetInput(std::move(data), decoded_level, static_cast<int>(m_image.m_comp_num), bits);
  // Goes with a request without reduction: the constructor still calls Reduce, which can average
  // bytes but not bits.
  if (keeps_bits) return;
  if (IsMask(m_image) && m_channels > 1) KeepFirstChannel();
  if (m_channels == 1 && bits == 1) {
    ExpandBits(level);
  } else {
    Convert(level, can_reduce_samples);
  }
  // Has to follow the conversion, as the matte is a pixel in the format of the record, and precede
  // the constructor's Reduce, as it needs unreduced pixels.
  if (!matte.empty()) RemoveMatte(matte);
}

// Two colours of any space are reduced as gray, and mixed afterwards.
void LevelReader::ExpandBits(int level) {
  Bytes pixels = GetBitPixels();
  // Black and white need no mixing, as the table can produce them in either order. For other
  // colours bit 0 becomes gray 0 and bit 1 gray 255. A single 1 among four samples is reduced to
  // gray 64, which MixPixels turns into about a quarter of the second colour.
  const bool is_inverted = pixels == Bytes{255, 0};
  const std::uint8_t* const table = GetBitExpansionTable(!is_inverted);
  AddStage(1, [table, width = std::size_t(GetWidth())](const std::uint8_t* in, std::uint8_t* out) {
    ExpandBitRows({1, width, in, 0, out, 0}, table);
  });
  Reduce({level, level});
  if (!is_inverted && pixels != Bytes{0, 255}) MixPixels(pixels);
}

// Those of the bits 0 and 1.
Bytes LevelReader::GetBitPixels() const {
  if (m_image.HasFlag(CachedImage::e_one_bit | CachedImage::e_image_mask)) {
    const auto [gray_of_0, gray_of_1] = m_image.GetBitGrays();
    return {gray_of_0, gray_of_1};
  }
  // Two samples of one bit, first 0 and then 1. The image's own converter makes them a picture of
  // 2 by 1 pixels, so they get the same colours as the real data.
  const std::uint8_t both_bits[] = {0b0100'0000};
  const auto converter =
      m_image.CreateConverter(std::make_unique<Filters::ExtBufInputFilter>(both_bits), 2, 1);
  Bytes pixels(std::size_t{2} * m_image.m_channels);
  Filters::FilterReader(*converter).Read(pixels);
  if (m_image.HasFlag(CachedImage::e_color_key)) ClearTransparent(pixels.data(), 2, m_image.m_channels);
  return pixels;
}

// Turns gray into pixels between the two.
void LevelReader::MixPixels(const Bytes& pixels) {
  // The table has a pixel for each gray, with weights that add up to 255. Between 10 and 200, gray
  // 128 gives (10 * 127 + 200 * 128) / 255 = 105.
  const int size = static_cast<int>(pixels.size() / 2);
  Bytes table;
  for (int gray = 0; gray < 256; ++gray) {
    for (int c = 0; c < size; ++c)
      table.push_back(ClampToByte(Div255(pixels[c] * (255 - gray) + pixels[size + c] * gray)));
  }
  AddStage(size,
           [table = std::move(table), size, width = GetWidth()](const std::uint8_t* in, std::uint8_t* out) {
             LookUpPixels(table.data(), size, in, width, out);
           });
}

void LevelReader::Convert(int level, bool can_reduce_samples) {
  if (can_reduce_samples) Reduce({level, level});
  if (m_image.HasFlag(CachedImage::e_image_mask)) return MixPixels(GetBitPixels());
  // These samples are already the gray pixels of the record.
  if (can_reduce_samples && m_image.m_channels == 1 && !m_image.m_decode) return;
  const IntBox box = m_reduction.Apply(m_box);
  const Filter& source = *m_chain;
  // Must be taken before m_channels and m_bits change: it is the size of the rows that the
  // converter reads, while the later call gives that of the rows it makes.
  const std::uint64_t source_row_size = CountRowBytes();
  m_chain = m_image.CreateConverter(std::move(m_chain), box.Width(), box.Height());
  m_channels = static_cast<int>(m_image.m_channels);
  m_bits = 8;
  m_chain = std::make_unique<ValidRowsFilter>(std::move(m_chain), CountRowBytes(), source, source_row_size);
  if (m_image.HasFlag(CachedImage::e_color_key)) ClearTransparentPixels();
}

void LevelReader::KeepFirstChannel() {
  AddStage(1,
           [step = std::size_t(m_channels), width = GetWidth()](const std::uint8_t* in, std::uint8_t* out) {
             for (int x = 0; x < width; ++x) out[x] = in[x * step];
           });
}

void LevelReader::ClearTransparentPixels() {
  AddStage(m_channels,
           [size = std::size_t(m_channels), width = GetWidth()](const std::uint8_t* in, std::uint8_t* out) {
             std::memcpy(out, in, width * size);
             ClearTransparent(out, width, size);
           });
}

// ISO 32000-1, 11.6.5.3.
void LevelReader::RemoveMatte(const Bytes& matte) {
  // The reader refers to the mask, so the stage has to keep both alive. They are shared because a
  // std::function must be copyable.
  const auto mask = std::make_shared<CachedImage>(Image(m_image.m_image_obj), 1, true);
  const auto alphas = std::make_shared<LevelReader>(*mask, Request{.box = m_box}, mp_cancel);
  AddStage(m_channels, [mask, alphas, matte, width = GetWidth()](const std::uint8_t* in, std::uint8_t* out) {
    // Fetched once for each row of the image, which keeps the two in step. If the mask ends early,
    // alpha counts as 0 and the pixels stay as they are.
    const std::uint8_t* const row = alphas->Next();
    for (int x = 0; x < width; ++x) {
      const int alpha = row ? row[x] : 0;
      for (const int m : matte) {
        // Alpha 0 would divide by zero, and 255 changes nothing. Otherwise matte 100, value 150
        // and alpha 128 give 100 + 50 * 255 / 128 = 199; results outside a byte are clamped.
        const int value = *in++;
        *out++ = ClampToByte(alpha == 0 || alpha == 255 ? value : m + (value - m) * 255 / alpha);
      }
    }
  });
}

void LevelReader::Reduce(const Reduction& reduction) {
  // Adds a filter for each level. From {0, 0} to {2, 1} the first halves both axes and the second
  // the width alone. GetWidth is the width of the filter's input, so m_reduction may change only
  // afterwards.
  while (m_reduction.x < reduction.x || m_reduction.y < reduction.y) {
    const bool halves_width = m_reduction.x < reduction.x, halves_height = m_reduction.y < reduction.y;
    m_chain = std::make_unique<ImageSliceMipFilter>(std::move(m_chain), GetWidth(), m_channels, halves_width,
                                                    halves_height);
    m_reduction.x += halves_width;
    m_reduction.y += halves_height;
  }
}

// The function makes rows of a byte for each channel.
void LevelReader::AddStage(int channels, RowFunction function) {
  // The size of the old rows, so it has to be taken before the members describe the new ones.
  const std::uint64_t in_size = CountRowBytes();
  m_channels = channels;
  m_bits = 8;
  m_chain = std::make_unique<ImageSliceConvertFilter>(std::move(m_chain), in_size, CountRowBytes(),
                                                      std::move(function));
}

}  // namespace flx::PDF::parallel_pipeline
