/*
 * Converts a rendered surface into an output surface of the same size but possibly another pixel
 * layout, row by row. RowConverter copies each row into a buffer of its own and takes it through
 * the stages there, so the source stays unchanged. Conversions work in two passes: the first
 * gathers a sample for each visible pixel that differs from its left neighbour, the second spreads
 * the converted colours over the row. The remaining functions change a surface in place.
 */
#include "PDF/Render/PDFAGG/Pixels/OutputConverter.h"

#include <cstring>
#include <vector>

#include "PDF/Color/ColorSpace.h"
#include "PDF/Render/PDFAGG/Pixels/CheckerboardPixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/RowKernels.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"

namespace flx::PDF {
namespace {

using Pixel = std::array<std::uint8_t, s_screen_ink_bytes>;

// PageColor holds red, green, blue and alpha, not premultiplied. Bytes beyond the fourth stay 0.
Pixel ToBGRA(const PageColor& color) {
  return {MulBytes(color[2], color[3]), MulBytes(color[1], color[3]), MulBytes(color[0], color[3]), color[3]};
}

Pixel ToCMYKA(const PageColor& color) {
  Pixel pixel = {};
  // White is paper, whatever a profile makes of it.
  const bool is_white = color[0] == 255 && color[1] == 255 && color[2] == 255;
  // For white the pixel keeps its zeros, which mean no ink and become 255 when complemented at
  // full alpha.
  if (!is_white) ColorSpace::CreateDeviceRGB().Convert2CMYK({color.data(), 3}, pixel.data());
  // The complement comes first, then the alpha: an ink of 55 at alpha 51 gives 200 and then 40.
  for (int i = 0; i < 4; ++i) pixel[i] = MulBytes(255 - pixel[i], color[3]);
  pixel[4] = color[3];
  return pixel;
}

Pixel ToScreenInks(const PageColor& color) {
  Pixel pixel;
  PutScreenColor(MulBytes(color[0], color[3]), MulBytes(color[1], color[3]), MulBytes(color[2], color[3]),
                 color[3], pixel.data());
  return pixel;
}

// The colour spaces take red, green, blue or inks, which aren't premultiplied.
template <int size>
struct Layout {
  static constexpr int colors = size - 1;

  // The alpha must not be 0, so callers skip empty pixels. With inks, a byte of 40 at alpha 51 is
  // 200 before premultiplying, which is an ink of 55.
  static void ToSample(const std::uint8_t* pixel, std::uint8_t* sample) {
    const std::uint8_t alpha = pixel[colors];
    for (int i = 0; i < colors; ++i) {
      const std::uint8_t value = alpha == 255 ? pixel[i] : DivideByAlpha(pixel[i], alpha);
      sample[colors == 3 ? 2 - i : i] = colors == 3 ? value : 255 - value;
    }
  }
  // Reverses ToSample: colours are premultiplied again, red and blue change places, and inks are
  // complemented.
  static void FromSample(const std::uint8_t* sample, std::uint8_t alpha, std::uint8_t* pixel) {
    for (int i = 0; i < colors; ++i)
      pixel[i] = MulBytes(colors == 3 ? sample[2 - i] : 255 - sample[i], alpha);
    pixel[colors] = alpha;
  }
};

// Takes the rows of a box through its stages: spot colours, background, colour model, output.
class RowConverter {
public:
  RowConverter(const Surface& source, const Surface& output, const IntBox& box,
               const OutputConversion& conversion)
      : m_source(source), m_output(output), m_box(box), m_conversion(conversion), m_width(box.Width()) {
    m_has_planes = conversion.planes && !conversion.planes->IsEmpty();
    // Spot colours that are to be seen on a screen mustn't go through process inks.
    m_early_size = m_has_planes && output.pix_bytes != 5 ? 4 : source.pix_bytes;
    // The background needs the layout that the row has when LayOverBackground runs, which is the
    // early one.
    m_background = m_early_size == 4   ? ToBGRA(conversion.background)
                   : m_early_size == 5 ? ToCMYKA(conversion.background)
                                       : ToScreenInks(conversion.background);
    // Six bytes per pixel is the widest layout, so each buffer can hold a row in any of them and
    // the rows can be swapped freely.
    for (auto* const buffer : {&m_row, &m_other_row, &m_samples, &m_converted_samples})
      buffer->resize(m_width * s_screen_ink_bytes);
    if (source.pix_bytes == s_screen_ink_bytes) m_screen_shares.resize(m_width);
  }

  void Convert(int y) {
    const std::uint8_t* const source = m_source.Pixel(m_box.x1, y);
    std::uint8_t* const output = m_output.Pixel(m_box.x1, y);
    std::memcpy(m_row.data(), source, m_width * m_source.pix_bytes);
    m_size = m_source.pix_bytes;
    ChangeLayout(m_early_size);
    // The planes come before the background, so that the background also lies behind the spot
    // colours.
    if (m_has_planes) m_conversion.planes->Composite(m_row.data(), m_size, m_box.x1, y, m_box.Width());
    if (m_conversion.composite) {
      m_size == 4   ? LayOverBackground<4>(output, y)
      : m_size == 5 ? LayOverBackground<5>(output, y)
                    : LayOverBackground<6>(output, y);
    }
    // Gray output has 2 bytes per pixel but passes through BGRA, from which Store computes the
    // gray.
    ChangeLayout(std::max(m_output.pix_bytes, 4));
    if (m_output.pix_bytes == 4) return Store<4, 4>(output);
    if (m_output.pix_bytes == 6) return Store<6, 6>(output);
    m_output.pix_bytes == 5 ? Store<5, 5>(output) : Store<4, 2>(output);
  }

private:
  template <int size>
  Pixel GetGridPixel(std::size_t i, int y) const {
    const std::uint8_t gray = CheckerboardGray(m_box.x1 + static_cast<std::int64_t>(i) - m_conversion.grid_x,
                                               std::int64_t{y} - m_conversion.grid_y);
    if (size == 6) return ToScreenInks({gray, gray, gray, 255});
    // The alpha of a grid pixel isn't read. With inks the gray goes into black alone: 204 stands
    // for 51 of black and none of the others.
    return size == 4 ? Pixel{gray, gray, gray} : Pixel{255, 255, 255, gray};
  }

  // Only the alpha of the output is read. Its colour is taken to be that of the background or
  // grid, so the output's layout may differ from the row's.
  template <int size>
  void LayOverBackground(const std::uint8_t* output, int y) {
    const int output_size = m_output.pix_bytes;
    std::uint8_t* pixel = m_row.data();
    for (std::size_t i = 0; i < m_width; ++i, pixel += size, output += output_size) {
      const std::uint8_t alpha = pixel[size - 1], output_alpha = output[output_size - 1];
      // An empty pixel adds nothing, an opaque one hides what is behind it, and an empty output
      // pixel has no background to show.
      if (alpha == 0 || alpha == 255 || output_alpha == 0) continue;
      const Pixel background = m_conversion.transparency_grid ? GetGridPixel<size>(i, y) : m_background;
      for (int c = 0; c < size - 1; ++c) pixel[c] = SourceOver(pixel[c], alpha, background[c]);
      pixel[size - 1] = UnionAlpha(alpha, output_alpha);
    }
  }

  void ChangeLayout(int size) {
    if (size == m_size) return;
    if (m_size == 6) {
      ConvertFromScreenInks();
    } else if (size == 6) {
      ConvertToScreenInks();
    } else {
      size == 4 ? ConvertColors<5, 4>() : ConvertColors<4, 5>();
    }
    // The converters read m_row and write m_other_row. The swap makes the result the current row
    // without a copy.
    m_row.swap(m_other_row);
    m_size = size;
  }

  // Compares whole pixels, alpha included, and the size must be that of the row's layout. Both
  // passes of a conversion ask this of the unchanged m_row, so they agree on which pixels have a
  // sample.
  template <int size>
  bool Repeats(std::size_t i) const {
    return i > 0 && std::memcmp(&m_row[i * size], &m_row[(i - 1) * size], size) == 0;
  }

  void ConvertToScreenInks() {
    for (std::size_t i = 0; i < m_width; ++i) {
      const std::uint8_t* const bgra = &m_row[4 * i];
      PutScreenColor(bgra[2], bgra[1], bgra[0], bgra[3], &m_other_row[s_screen_ink_bytes * i]);
    }
  }

  // Produces BGRA. Each colour is a mix of two readings of its inks: a simple product for the
  // screen's share, and the CMYK colour space for the rest.
  void ConvertFromScreenInks() {
    constexpr int size = s_screen_ink_bytes, colors = size - 1;
    std::size_t count = 0;
    bool has_inks = false;
    for (std::size_t i = 0; i < m_width; ++i) {
      const std::uint8_t* const pixel = &m_row[i * size];
      const std::uint8_t alpha = pixel[colors];
      if (alpha == 0 || Repeats<size>(i)) continue;
      std::uint8_t color[colors];
      for (int c = 0; c < colors; ++c) color[c] = alpha == 255 ? pixel[c] : DivideByAlpha(pixel[c], alpha);
      for (int c = 0; c < 4; ++c) m_samples[4 * count + c] = 255 - color[c];
      m_screen_shares[count] = static_cast<std::uint8_t>(GetScreenShare(color));
      has_inks |= m_screen_shares[count++] != 255;
    }
    // When each share is 255 the conversion is skipped. The converted samples are then stale, but
    // the second pass doesn't use them for such a share.
    if (has_inks)
      ColorSpace::CreateDeviceCMYK().Convert2RGB({m_samples.data(), 4 * count}, m_converted_samples.data());
    // Holds the previous pixel's result, which a repeated pixel takes over unchanged.
    std::uint8_t bgra[4] = {};
    for (std::size_t i = 0, next = 0; i < m_width; ++i) {
      if (const std::uint8_t alpha = m_row[i * size + colors]; alpha == 0) {
        std::memset(bgra, 0, 4);
      } else if (!Repeats<size>(i)) {
        const std::uint8_t *const inks = &m_samples[4 * next], *const ink_color =
                                                                   &m_converted_samples[3 * next];
        // The index advances for the same pixels as count did in the first pass, or the shares and
        // inks would belong to other pixels.
        const int share = m_screen_shares[next++];
        std::uint8_t color[3];
        for (int c = 0; c < 3; ++c) {
          // Cyan lowers red, magenta green and yellow blue, and black lowers all three: cyan 55
          // with black 51 gives a red of 200 * 204 / 255 = 160.
          const int screen_color = MulBytes(255 - inks[c], 255 - inks[3]);
          // With a share of 51, a screen colour of 160 and an ink colour of 60 give (160 * 51 + 60
          // * 204) / 255 = 80.
          color[c] = static_cast<std::uint8_t>(
              share == 255 ? screen_color : Div255(screen_color * share + ink_color[c] * (255 - share)));
        }
        Layout<4>::FromSample(color, alpha, bgra);
      }
      std::memcpy(&m_other_row[4 * i], bgra, 4);
    }
  }

  // Most pixels of a page are empty or like their neighbour, and the others go to the colour space together.
  template <int from, int to>
  void ConvertColors() {
    // Counts bytes, not pixels. A row of A, A, empty, B yields two samples, A and B.
    std::size_t sample_bytes = 0;
    for (std::size_t i = 0; i < m_width; ++i) {
      if (m_row[i * from + from - 1] == 0 || Repeats<from>(i)) continue;
      Layout<from>::ToSample(&m_row[i * from], &m_samples[sample_bytes]);
      sample_bytes += from - 1;
    }
    if (from == 5) {
      ColorSpace::CreateDeviceCMYK().Convert2RGB({m_samples.data(), sample_bytes},
                                                 m_converted_samples.data());
    } else {
      ColorSpace::CreateDeviceRGB().Convert2CMYK({m_samples.data(), sample_bytes},
                                                 m_converted_samples.data());
    }
    // Advances by the channels of the new layout, and only where the first pass took a sample.
    // Were the two tests to differ, the colours after that point would shift to other pixels.
    const std::uint8_t* sample = m_converted_samples.data();
    std::uint8_t pixel[to] = {};
    for (std::size_t i = 0; i < m_width; ++i) {
      if (const std::uint8_t alpha = m_row[i * from + from - 1]; alpha == 0) {
        std::memset(pixel, 0, to);
      } else if (!Repeats<from>(i)) {
        Layout<to>::FromSample(sample, alpha, pixel);
        sample += to - 1;
      }
      std::memcpy(&m_other_row[i * to], pixel, to);
    }
  }

  template <int from, int to>
  void Store(std::uint8_t* output) const {
    const bool composite = m_conversion.composite;
    // The row holds complemented inks. The XOR with 255 turns them into amounts of ink after
    // premultiplying: 40 at alpha 51 becomes 215, the form that Unpremultiply expects.
    const std::uint8_t complement = to == 5 && !m_conversion.keep_complemented ? 255 : 0;
    const std::uint8_t* const end = m_row.data() + m_width * from;
    for (const std::uint8_t* pixel = m_row.data(); pixel != end; pixel += from, output += to) {
      // When compositing, an empty pixel leaves the output as it was. Otherwise the output is
      // cleared, so that nothing of its earlier content remains.
      if (pixel[from - 1] == 0) {
        if (!composite) std::memset(output, 0, to);
      } else if constexpr (to == 4 || to == 6) {
        std::memcpy(output, pixel, to);
      } else {
        for (int c = 0; c < to - 1; ++c) output[c] = to == 2 ? GrayOfBGR(pixel) : pixel[c] ^ complement;
        output[to - 1] = pixel[from - 1];
      }
    }
  }

  // The surfaces and the conversion are held by reference and must outlive the converter.
  const Surface& m_source;
  const Surface& m_output;
  const IntBox m_box;
  const OutputConversion& m_conversion;
  const std::size_t m_width;
  bool m_has_planes;
  // Of a pixel: when planes and background are applied, and in the row now.
  int m_early_size, m_size = 0;
  Pixel m_background;
  std::vector<std::uint8_t> m_row, m_other_row, m_samples, m_converted_samples, m_screen_shares;
};

// Null flags are skipped. Relaxed loads are enough, as the flags aren't used to hand over other
// data.
bool IsStopped(const OutputConversion& conversion) {
  return std::any_of(
      conversion.stop_flags.begin(), conversion.stop_flags.end(),
      [](const std::atomic<bool>* flag) { return flag && flag->load(std::memory_order_relaxed); });
}

// Calls change with the pixel and its number of colours, which is also the index of its alpha.
// Each row ends at x2, so padding between rows isn't touched.
template <class Change>
void ForEachPixel(const Surface& surface, const IntBox& area, Change change) {
  const IntBox box = Intersection(area, surface.Box());
  const int size = surface.pix_bytes;
  for (int y = box.y1; y < box.y2; ++y) {
    std::uint8_t* const end = surface.Pixel(box.x2, y);
    for (std::uint8_t* pixel = surface.Pixel(box.x1, y); pixel != end; pixel += size) change(pixel, size - 1);
  }
}

}  // namespace

// Surfaces that are null, empty, of different size or share their first row are refused before
// anything is written. An area outside them succeeds without work. After a stop, the rows above
// are already converted.
bool ConvertPixelBuffer(const Surface& source, const Surface& output, const IntBox& area,
                        const OutputConversion& conversion) {
  if (!source.row0 || !output.row0 || source.row0 == output.row0) return false;
  if (source.Box().IsEmpty() || source.Box() != output.Box()) return false;
  const IntBox box = Intersection(area, source.Box());
  RowConverter converter(source, output, box, conversion);
  for (int y = box.y1; y < box.y2; ++y) {
    if (IsStopped(conversion)) return false;
    converter.Convert(y);
  }
  return true;
}

void FillBehind(const Surface& bgra, const IntBox& area, const PageColor& color) {
  const IntBox box = Intersection(area, bgra.Box());
  const Pixel background = ToBGRA(color);
  for (int y = box.y1; y < box.y2; ++y) FillRowBehind(bgra.Pixel(box.x1, y), box.Width(), background.data());
}

// The alpha stays as it is, and a second call restores the colours.
void ComplementColors(const Surface& surface, const IntBox& box) {
  ForEachPixel(surface, box, [](std::uint8_t* pixel, int colors) {
    for (int c = 0; c < colors; ++c) pixel[c] = 255 - pixel[c];
  });
}

void Unpremultiply(const Surface& output) {
  ForEachPixel(output, output.Box(), [](std::uint8_t* pixel, int colors) {
    const std::uint8_t alpha = pixel[colors];
    if (alpha == 0 || alpha == 255) return;
    // For 5-byte pixels the complement is what was premultiplied: 215 at alpha 51 becomes 40, then
    // 200, then an ink of 55. They must therefore have been stored without keep_complemented.
    const std::uint8_t complement = colors == 4 ? 255 : 0;
    for (int c = 0; c < colors; ++c) pixel[c] = DivideByAlpha(pixel[c] ^ complement, alpha) ^ complement;
  });
}

}  // namespace flx::PDF
