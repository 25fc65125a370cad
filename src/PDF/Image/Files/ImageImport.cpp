/*
 * Turns a raster image into an image in a PDF document. JPEG and JPEG 2000 files are stored as
 * they are; other images are stored as packed rows if possible, or else split into a plane of
 * colours and one of alphas, which becomes the soft mask. Planes are filters that make their rows
 * on demand, and those of alphas open the raster's data again, so colours and alphas are read
 * independently. The alpha filters keep references to the raster's palette or colour key, so the
 * raster has to outlive them.
 */
#include "PDF/Image/Files/ImageImport.h"

#include <algorithm>
#include <deque>
#include <set>
#include <utility>

#include "Common/Numbers.h"
#include "Common/Pixels/Samples.h"
#include "Filters/FilterReader.h"
#include "Filters/RowMaker.h"
#include "Image/ImageImportUtils.h"
#include "Image/TIFFImage.h"
#include "PDF/Image/Convert/ImageByteNormalizer.h"
#include "PDF/Image/Files/RasterColorSpace.h"
#include "PDF/Image/ImageEncoding.h"
#include "SDF/Array.h"

namespace flx::PDF {

namespace {

using Row = std::span<std::uint8_t>;

// Some of a raster's samples.
struct Plane {
  std::unique_ptr<Filters::Filter> data;
  // The bits of one sample, which may be fewer than the raster's own after 16-bit data were cut to
  // 8.
  int bits;
};

// The layout of a single row, so its sizes serve as row buffer sizes.
Img::SampleLayout GetRowLayout(const Img::Image& raster) {
  return {raster.m_width, 1, raster.m_bits_per_comp, raster.m_comp_num};
}

// The rows that convert(in, out) makes of the raster's.
template <class Convert>
std::unique_ptr<Filters::Filter> ConvertRows(const Img::Image& raster, std::size_t row_size,
                                             Convert convert) {
  std::unique_ptr<Filters::Filter> source = raster.GetImageData();
  const Filters::FilterReader source_reader(*source);
  // The row maker owns the source. Its copy of the reader stays valid, since moving the pointer
  // leaves the filter itself in place. The row number is ignored: rows have to be asked for once
  // each, from the top down. The input buffer is reused, so convert may change it.
  return Filters::MakeRows(
      "RasterPlane", row_size, raster.m_height,
      [source = std::move(source), reader = source_reader, convert,
       in = std::vector<std::uint8_t>(GetRowLayout(raster).RowSize())](std::uint64_t, Row out) mutable {
        reader.Read(in);
        convert(Row(in), out);
      });
}

// Otherwise the palette or a colour key says what is transparent, if anything is.
bool HasAlphaSamples(const Img::Image& raster) {
  // A pixel's last sample is its alpha unless this returns false. Indexed images can have either:
  // with one sample the alpha is in the palette, with two the second one is it.
  const bool is_in_palette = raster.m_color == Img::Image::e_indexed && raster.m_comp_num == 1;
  return raster.m_has_alpha && raster.m_color_key.empty() && !is_in_palette;
}

// Other depths pass unchanged. The normalizer takes over the old filter before the plane is
// replaced.
void KeepHighBytes(Plane& plane, int width, int components) {
  if (plane.bits != 16) return;
  plane = {std::make_unique<ImageByteNormalizer>(std::move(plane.data), width, components, 16, false), 8};
}

Plane GetColors(const Img::Image& raster) {
  if (!HasAlphaSamples(raster)) return {raster.GetImageData(), raster.m_bits_per_comp};
  const Img::SampleLayout layout = GetRowLayout(raster);
  const auto drop_alpha = [layout](Row in, Row out) {
    // Moves the colour samples together at the front of the input row, from where they are copied.
    // For 100 pixels of 8-bit RGBA, 400 bytes come in and the first 300 go out.
    Img::SeparateES(nullptr, in, layout, 1, false);
    std::copy_n(in.begin(), out.size(), out.begin());
  };
  return {ConvertRows(raster, layout.RowSize(layout.samples_per_pixel - 1), drop_alpha),
          raster.m_bits_per_comp};
}

// A plane of get_alpha(row, x).
template <class GetAlpha>
Plane MakeAlphaPlane(const Img::Image& raster, int bits, GetAlpha get_alpha) {
  // Rows are rounded up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2.
  const std::size_t width = raster.m_width;
  const auto fill = [=](Row in, Row out) {
    for (std::size_t x = 0; x < width; ++x) Common::WriteSample(out.data(), x, bits, get_alpha(in.data(), x));
  };
  return {ConvertRows(raster, (width * bits + 7) / 8, fill), bits};
}

// Call this for rasters with m_has_alpha set. The sources are tried in the order of
// HasAlphaSamples: samples, then palette, then colour key.
Plane GetAlphas(const Img::Image& raster) {
  const int bits = raster.m_bits_per_comp;
  const std::size_t count = raster.m_comp_num;
  if (HasAlphaSamples(raster)) {
    // Alphas of 16 bits lose their low 8; smaller ones keep their depth. In RGBA the alpha of
    // pixel 2 is sample 3 * 4 - 1 = 11.
    const int dropped_bits = std::max(bits - 8, 0);
    return MakeAlphaPlane(raster, bits - dropped_bits, [=](const std::uint8_t* row, std::size_t x) {
      return Common::ReadSample(row, (x + 1) * count - 1, bits) >> dropped_bits;
    });
  }
  if (raster.m_color_key.empty()) {
    // Palette entries take 4 bytes with the alpha last, so index 2 finds its alpha at byte 11. An
    // index beyond the palette counts as opaque.
    return MakeAlphaPlane(raster, 8,
                          [bits, &palette = raster.m_palette](const std::uint8_t* row, std::size_t x) {
                            const std::size_t offset = 4 * std::size_t{Common::ReadSample(row, x, bits)} + 3;
                            return offset < palette.size() ? palette[offset] : 255;
                          });
  }
  // A pixel is transparent when all its samples equal the key, so one differing sample is enough
  // for 1. The key needs a value for each sample.
  return MakeAlphaPlane(raster, 1, [=, &key = raster.m_color_key](const std::uint8_t* row, std::size_t x) {
    for (std::size_t i = 0; i < count; ++i) {
      if (Common::ReadSample(row, x * count + i, bits) != key[i]) return 1;
    }
    return 0;
  });
}

// Gives each pixel that can't be seen the colour of the nearest one that can, as far as viewers that shrink
// the image mix them. Those further away repeat the pixel to their left, which compresses well.
class ColorSpreader {
public:
  // The components leave out an alpha sample, because the colours come without it. The row above
  // starts as zeros and its distances as far, so the first row takes nothing from it as if it were
  // near.
  ColorSpreader(const Img::Image& raster, Plane colors, Plane alphas)
      : m_colors(std::move(colors)),
        m_alphas(std::move(alphas)),
        m_color_reader(*m_colors.data),
        m_alpha_reader(*m_alphas.data),
        m_width(raster.m_width),
        m_components(raster.m_comp_num - (HasAlphaSamples(raster) ? 1 : 0)),
        m_rows_left(raster.m_height),
        m_last((m_width * m_components * m_colors.bits + 7) / 8),
        m_distances(m_width, s_far) {}

  int GetBits() const { return m_colors.bits; }
  std::size_t GetRowSize() const { return m_last.size(); }

  // Call this once for each row, in order. Up to 9 rows are held, the current one and 8 below;
  // near the bottom there are fewer. When the distances are updated, they still hold those of the
  // row above.
  void FillRow(Row out) {
    for (; m_lines.size() <= s_reach && m_rows_left > 0; --m_rows_left) m_lines.push_back(ReadLine());
    const Line line = std::move(m_lines.front());
    m_lines.pop_front();
    std::copy(line.colors.begin(), line.colors.end(), out.begin());
    for (std::size_t x = 0; x < m_width; ++x) {
      m_distances[x] = line.is_seen[x] ? 0 : TakeFromAboveOrBelow(x, out);
    }
    // One pass to the right and one to the left carry colours sideways. Distances 0 9 9 9 0 become
    // 0 1 2 3 0 and then 0 1 2 1 0, so each gap is filled from its nearer side.
    for (std::size_t x = 1; x < m_width; ++x) TakeFromBeside(x, x - 1, out);
    for (std::size_t x = m_width; x-- > 1;) TakeFromBeside(x - 1, x, out);
    std::copy(out.begin(), out.end(), m_last.begin());
  }

private:
  // A distance of 9 means that nothing visible was found within 8 pixels.
  static constexpr std::size_t s_reach = 8, s_far = s_reach + 1;

  struct Line {
    std::vector<std::uint8_t> colors, is_seen;
  };

  // Both readers move on by one row, which keeps colours and alphas in step. Any alpha but 0
  // counts as seen.
  Line ReadLine() {
    Line line{std::vector<std::uint8_t>(m_last.size()), std::vector<std::uint8_t>(m_width)};
    std::vector<std::uint8_t> alphas((m_width * m_alphas.bits + 7) / 8);
    m_color_reader.Read(line.colors);
    m_alpha_reader.Read(alphas);
    for (std::size_t x = 0; x < m_width; ++x)
      line.is_seen[x] = Common::ReadSample(alphas.data(), x, m_alphas.bits) != 0;
    return line;
  }

  // Returns how far away that is.
  std::size_t TakeFromAboveOrBelow(std::size_t x, Row out) const {
    // Rows below are tried as long as they are nearer than the colour above. If that came from 2
    // rows further up, it is 3 away from here, so the rows 1 and 2 below are tried. At equal
    // distance the one above wins.
    const std::size_t end = std::min(m_lines.size(), m_distances[x]);
    for (std::size_t below = 0; below < end; ++below) {
      if (!m_lines[below].is_seen[x]) continue;
      CopyPixel(m_lines[below].colors, x, out, x);
      return below + 1;
    }
    // A far pixel at the left edge has no left neighbour and repeats the one above.
    const bool is_far = m_distances[x] + 1 >= s_far;
    if (is_far && x > 0) {
      CopyPixel(out, x - 1, out, x);
    } else {
      CopyPixel(m_last, x, out, x);
    }
    return is_far ? s_far : m_distances[x] + 1;
  }

  void TakeFromBeside(std::size_t x, std::size_t beside, Row out) {
    // Only a strictly shorter way replaces a colour. As distances stop at 9, colours don't travel
    // more than 8 pixels.
    if (m_distances[beside] + 1 >= m_distances[x]) return;
    CopyPixel(out, beside, out, x);
    m_distances[x] = m_distances[beside] + 1;
  }

  void CopyPixel(std::span<const std::uint8_t> from, std::size_t from_x, Row to, std::size_t to_x) const {
    const std::size_t bits = m_components * m_colors.bits;
    // Pixels of whole bytes are copied at once. What remains has samples smaller than a byte, none
    // of which crosses a byte's end.
    if (bits % 8 == 0) {
      std::copy_n(&from[from_x * bits / 8], bits / 8, &to[to_x * bits / 8]);
      return;
    }
    for (std::size_t i = 0; i < m_components; ++i) {
      const std::uint32_t old = Common::ReadSample(to.data(), to_x * m_components + i, m_colors.bits);
      const std::uint32_t sample = Common::ReadSample(from.data(), from_x * m_components + i, m_colors.bits);
      // The bits that differ: samples are written into zeros.
      const std::uint64_t offset = (to_x * m_components + i) * m_colors.bits;
      // For a 2-bit sample at bit 4 the shift is 8 - 2 - 4 = 2. Changing 01 to 11 flips 10,
      // shifted to 00001000, and the neighbours keep their bits.
      to[offset / 8] ^= static_cast<std::uint8_t>((old ^ sample) << (8 - m_colors.bits - offset % 8));
    }
  }

  // The planes have to be declared before the readers, which are built on their filters.
  Plane m_colors, m_alphas;
  Filters::FilterReader m_color_reader, m_alpha_reader;
  std::size_t m_width, m_components;
  // Rows not yet read from the planes, which runs ahead of the rows given out.
  std::uint64_t m_rows_left;
  // The next row and those below it.
  std::deque<Line> m_lines;
  // The row above, and how far away the pixels are that its colours come from.
  std::vector<std::uint8_t> m_last;
  std::vector<std::size_t> m_distances;
};

Plane SpreadColors(const Img::Image& raster, Plane colors) {
  auto spreader = std::make_unique<ColorSpreader>(raster, std::move(colors), GetAlphas(raster));
  // The depth and row size are fetched now, because the lambda below takes the spreader away.
  const int bits = spreader->GetBits();
  const std::size_t row_size = spreader->GetRowSize();
  return {
      Filters::MakeRows("SpreadColors", row_size, raster.m_height,
                        [spreader = std::move(spreader)](std::uint64_t, Row out) { spreader->FillRow(out); }),
      bits};
}

// Codes and drawings made of squares repeat a few colours, and smoothing would blur their edges. Photos and
// gradients have more, or show each once.
bool HasHardEdges(const Img::Image& raster) {
  constexpr std::uint64_t most_pixels = 1 << 20;  // larger ones are hardly ever drawn enlarged
  constexpr std::uint32_t most_colors = 16;
  if (std::uint64_t{raster.m_width} * raster.m_height > most_pixels) return false;
  // Small images are allowed fewer colours: one of 20 by 12 pixels may have 10, and from 32 pixels
  // on the longer side it is 16.
  const std::size_t limit = std::min(most_colors, std::max(raster.m_width, raster.m_height) / 2);
  const std::unique_ptr<Filters::Filter> source = raster.GetImageData();
  Filters::FilterReader reader(*source);
  std::vector<std::uint8_t> row(GetRowLayout(raster).RowSize());
  std::vector<std::uint32_t> pixel(raster.m_comp_num), last;
  std::set<std::vector<std::uint32_t>> colors;
  for (std::uint32_t y = 0; y < raster.m_height; ++y) {
    reader.Read(row);
    for (std::uint32_t x = 0; x < raster.m_width; ++x) {
      for (std::size_t i = 0; i < pixel.size(); ++i)
        pixel[i] = Common::ReadSample(row.data(), x * pixel.size() + i, raster.m_bits_per_comp);
      // Runs of one colour skip the search in the set. An alpha sample counts as part of the
      // colour here.
      if (pixel == last) continue;
      if (colors.insert(pixel).second && colors.size() > limit) return false;
      last = pixel;
    }
  }
  return true;
}

// Null unless the file holds the samples as a PDF can, and the hints ask for no more than that.
SDF::Obj* StorePackedRows(SDF::SDFDoc& doc, const Img::Image& raster, const ColorSpace& space,
                          const SDF::Obj* hints) {
  // Colorants are left out because their 16-bit samples still have to be cut to 8, which packed
  // rows don't allow.
  if (!AreQuickFlateHints(hints) || space.GetType() == ColorSpace::e_device_n) return nullptr;
  const std::unique_ptr<Filters::Filter> rows = raster.GetPackedRows();
  if (!rows) return nullptr;
  Filters::FilterReader reader(*rows);
  const Image image = Image::Create(doc, reader, Common::SaturatedInteger<int>(raster.m_width),
                                    Common::SaturatedInteger<int>(raster.m_height), raster.m_bits_per_comp,
                                    space, ImageInputFilter::e_flate);
  // The rows are still in PNG's predicted form, and 15 says that each names its own predictor.
  // Colors and Columns have to match the raster, since both count as 1 when missing and the rows
  // would be undone wrongly.
  SDF::Obj* const parameters = image.GetSDFObj()->PutDict(SDF::e_DecodeParms);
  parameters->PutNumber(SDF::e_Predictor, 15);
  parameters->PutNumber("Colors", raster.m_comp_num);
  parameters->PutNumber(SDF::e_BitsPerComponent, raster.m_bits_per_comp);
  parameters->PutNumber("Columns", raster.m_width);
  return image.GetSDFObj();
}

Image CreateFromSamples(SDF::SDFDoc& doc, const Img::Image& raster, const ColorSpace& space,
                        const SDF::Obj* hints, bool is_smoothed) {
  if (SDF::Obj* const stored = StorePackedRows(doc, raster, space, hints)) return Image(stored);
  SDF::Array lossless;
  lossless.PushBackName("Flate");
  const int width = Common::SaturatedInteger<int>(raster.m_width);
  const auto create = [&](const Plane& plane, const ColorSpace& plane_space) {
    Filters::FilterReader reader(*plane.data);
    return Image::Create(doc, reader, width, Common::SaturatedInteger<int>(raster.m_height), plane.bits,
                         plane_space, hints ? hints : &lossless);
  };
  Plane colors = GetColors(raster);
  // Without smoothing the hidden colours don't mix with their neighbours, so they can stay.
  if (raster.m_has_alpha && is_smoothed) colors = SpreadColors(raster, std::move(colors));
  if (space.GetType() == ColorSpace::e_device_n) KeepHighBytes(colors, width, space.GetComponentNum());
  Image image = create(colors, space);
  // GetAlphas is called again here, as a plane used by the spreader is already read to its end.
  if (raster.m_has_alpha) image.SetSoftMask(create(GetAlphas(raster), ColorSpace::CreateDeviceGray()));
  return image;
}

Image CreateFromFileData(SDF::SDFDoc& doc, const Img::Image& raster, const ColorSpace& space) {
  const bool is_jpeg = raster.GetImageType() == Img::Image::e_jpeg;
  const std::unique_ptr<Filters::Filter> file = raster.GetRawData();
  Filters::FilterReader reader(*file);
  Image image = Image::Create(doc, reader, Common::SaturatedInteger<int>(raster.m_width),
                              Common::SaturatedInteger<int>(raster.m_height), raster.m_bits_per_comp, space,
                              is_jpeg ? ImageInputFilter::e_dct : ImageInputFilter::e_jpx);
  // Tells viewers to take the soft mask from the alpha inside the JPEG 2000 data.
  if (raster.m_has_alpha) image.GetSDFObj()->PutNumber(SDF::e_SMaskInData, 1);
  // The programs that write CMYK into JPEG files take 255 for no ink.
  if (is_jpeg && raster.m_color == Img::Image::e_cmyk) {
    // Each pair runs from 1 to 0, so a sample of 255 decodes to 0, no ink, and 0 to full ink.
    SDF::Obj* const decode = image.GetSDFObj()->PutArray(SDF::e_Decode);
    for (const int number : {1, 0, 1, 0, 1, 0, 1, 0}) decode->PushBackNumber(number);
  }
  return image;
}

}  // namespace

// Hints have no effect on JPEG and JPEG 2000 files, whose bytes aren't coded again.
Image CreateFromRasterImage(SDF::SDFDoc& doc, const Img::Image& raster, const SDF::Obj* hints,
                            bool is_smoothed) {
  const ColorSpace space = CreateRasterColorSpace(doc, raster);
  const Img::Image::Type type = raster.GetImageType();
  const bool stays_encoded = type == Img::Image::e_jpeg || type == Img::Image::e_jpeg2000;
  Image image = stays_encoded ? CreateFromFileData(doc, raster, space)
                              : CreateFromSamples(doc, raster, space, hints, is_smoothed);
  // The search for hard edges reads the samples once more, so it is left for last and skipped for
  // encoded files.
  if (is_smoothed && (stays_encoded || !HasHardEdges(raster))) {
    image.GetSDFObj()->PutBool(SDF::e_Interpolate, true);
    // The mask has to be smoothed like the colours, or its edges would stay jagged.
    if (SDF::Obj* const mask = image.GetSoftMask()) mask->PutBool(SDF::e_Interpolate, true);
  }
  image.GetSDFObj()->PutNumber(SDF::e_HRes, raster.m_xres);
  image.GetSDFObj()->PutNumber(SDF::e_VRes, raster.m_yres);
  if (raster.m_orientation != 1) image.GetSDFObj()->PutNumber("Orientation", raster.m_orientation);
  return image;
}

// The whole file is read into memory first. Pages are imported without smoothing, so their hidden
// colours stay as they are.
std::vector<Image> ImportMultipageTIFF(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                                       const SDF::Obj* hints) {
  Filters::FilterReader reader(*file);
  std::vector<Image> images;
  Img::TIFFImage::ForEachPage(Img::ReadFilterToBuffer(reader), [&](const Img::Image& page) {
    images.push_back(CreateFromRasterImage(doc, page, hints));
  });
  return images;
}

}  // namespace flx::PDF
