/*
 * Blends rows of premultiplied pixels, whose alpha follows 1, 3, 4 or 5 colour channels. A blend
 * code and a channel count select an instance of BlendRow, which deals with transparent and
 * repeated pixels itself and hands the others to the Blend of its mode. That one writes the
 * colours while the old alpha is still in place; BlendRow updates the alpha afterwards. Pixels
 * with five channels also record how much of their ink stands for screen colours, so most modes
 * wrap them in a step that separates black first and restores that record at the end.
 */
#include "PDF/Render/PDFAGG/Pixels/BlendModes.h"

#include <array>
#include <cmath>
#include <cstring>

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"

namespace flx::PDF {
namespace {

// The separable modes: a channel of the result, from those of source and destination and their alphas.
using Formula = int (*)(int s, int sa, int d, int da);

// What shows of each where the other is transparent.
int Uncovered(int s, int sa, int d, int da) { return s * (255 - da) + d * (255 - sa); }

int Normal(int s, int sa, int d, int) { return SourceOver(s, sa, d); }
int Destination(int, int, int d, int) { return d; }
// Normal with the roles exchanged: the destination lies on top of the source.
int Backdrop(int s, int, int d, int da) { return SourceOver(d, da, s); }
int Multiply(int s, int sa, int d, int da) { return Div255(s * d + Uncovered(s, sa, d, da)); }
int Screen(int s, int, int d, int) { return s + d - Div255(s * d); }
// Multiplying each channel by the other's alpha brings both to the scale sa * da. For s = 100, sa
// = 200, d = 100, da = 255, the smaller is 20000; with 5500 uncovered that gives 100, as the
// destination is the darker one.
int Darken(int s, int sa, int d, int da) {
  return Div255(std::min(s * da, d * sa) + Uncovered(s, sa, d, da));
}
int Lighten(int s, int sa, int d, int da) {
  return Div255(std::max(s * da, d * sa) + Uncovered(s, sa, d, da));
}
// Needs no Uncovered: the larger product minus the smaller, plus the uncovered parts, shortens to
// this.
int Difference(int s, int sa, int d, int da) { return s + d - 2 * Div255(std::min(s * da, d * sa)); }

// Opaque white inverts an opaque destination: 200 becomes 55.
int Exclusion(int s, int sa, int d, int da) {
  return Div255(sa * d + s * da - 2 * s * d + Uncovered(s, sa, d, da));
}

// Dark sources multiply, light ones screen, and both branches give sa * d where 2 * s equals sa.
// On an opaque 100, an opaque 64 gives 50 and 192 gives 178.
int HardLight(int s, int sa, int d, int da) {
  const int mixed = 2 * s < sa ? 2 * s * d : sa * da - 2 * (da - d) * (sa - s);
  return Div255(mixed + Uncovered(s, sa, d, da));
}

int Overlay(int s, int sa, int d, int da) { return HardLight(d, da, s, sa); }

// Black stays black even under a white source. Whenever s reaches sa the test for white holds, so
// the division never meets a zero. An opaque 128 over 60 gives 120.
int ColorDodge(int s, int sa, int d, int da) {
  if (d == 0) return Div255(s * (255 - da));
  const bool is_white = s * da + d * sa >= sa * da || s >= sa;
  return Div255((is_white ? sa * da : d * sa * sa / (sa - s)) + Uncovered(s, sa, d, da));
}

// The excess is what remains of the destination once its darkness, divided by the source, is taken
// off. An opaque 128 over 192 has an excess of 16575 and gives 129. A black source must not reach
// the division.
int ColorBurn(int s, int sa, int d, int da) {
  if (d == 255) return d;
  const int excess = s * da + d * sa - sa * da;
  return Div255((s == 0 || excess <= 0 ? 0 : excess * sa / s) + Uncovered(s, sa, d, da));
}

// Divides by the destination's alpha, which BlendRow guarantees isn't 0. A source at half its
// alpha has no light, and leaves an opaque destination as it is.
int SoftLight(int s, int sa, int d, int da) {
  const double cs = s / 255.0, as = sa / 255.0, cd = d / 255.0, ad = da / 255.0;
  const double ratio = cd / ad, light = 2 * cs - as;
  double mixed;
  if (2 * cs < as) {
    mixed = cd * (as + light * (1 - ratio));
  } else if (8 * cd <= ad) {
    mixed = cd * (as + light * (1 - ratio) * (3 - 8 * ratio));
  } else {
    mixed = (std::sqrt(ratio) * ad - cd) * light + cd * as;
  }
  return Common::ToRoundedByte(mixed + cs * (1 - ad) + cd * (1 - as));
}

// The non-separable modes mix whole colours, which aren't premultiplied: blue, green, red.
using Triple = std::array<int, 3>;
using Mixer = Triple (*)(const Triple& source, const Triple& backdrop);

int Min(const Triple& c) { return std::min({c[0], c[1], c[2]}); }
int Max(const Triple& c) { return std::max({c[0], c[1], c[2]}); }
// The weights add up to 256, so a gray keeps its exact value.
int Lum(const Triple& c) { return (28 * c[0] + 151 * c[1] + 77 * c[2] + 128) >> 8; }

// In 16.16 fixed point.
int Ratio(int numerator, int denominator) { return denominator > 0 ? (numerator << 16) / denominator : 0; }

// The product needs 64 bits, since a factor can be as large as 255 << 16.
Triple ScaleAround(Triple color, int lum, int factor) {
  for (int& c : color) c = lum + static_cast<int>((std::int64_t{c - lum} * factor + 32768) >> 16);
  return color;
}

// Draws the colour towards the gray of its luminosity until all channels are in range.
Triple ClipColor(const Triple& color, int lum) {
  // Each factor brings one end just into range; the smaller one serves both.
  const int low = Min(color), high = Max(color);
  if (low >= 0 && high <= 255) return color;
  const int low_factor = low < 0 ? Ratio(lum, lum - low) : 65536;
  const int high_factor = high > 255 ? Ratio(255 - lum, high - lum) : 65536;
  return ScaleAround(color, lum, std::min(low_factor, high_factor));
}

// Pure red {0, 0, 255} with the luminosity of a gray 200 is shifted by 123 to {123, 123, 378},
// then drawn in to {176, 176, 255}, whose luminosity is 200 again.
Triple SetLum(const Triple& color, const Triple& model) {
  const int shift = Lum({model[0] - color[0], model[1] - color[1], model[2] - color[2]});
  return ClipColor({color[0] + shift, color[1] + shift, color[2] + shift}, Lum(model));
}

// Stretches the distances from the luminosity by the ratio of the two ranges. A gray has no range
// to stretch.
Triple SetSatKeepLum(const Triple& color, const Triple& model) {
  if (Max(color) == Min(color)) return color;
  const int lum = Lum(color);
  return ClipColor(ScaleAround(color, lum, Ratio(Max(model) - Min(model), Max(color) - Min(color))), lum);
}

Triple Hue(const Triple& s, const Triple& b) { return SetSatKeepLum(SetLum(s, b), b); }
Triple Saturation(const Triple& s, const Triple& b) { return SetSatKeepLum(b, s); }
Triple Luminosity(const Triple& s, const Triple& b) { return SetLum(b, s); }

// Each of these blends the colour channels of two pixels that aren't transparent.
template <Formula formula>
struct Separable {
  template <int colors>
  static void Blend(std::uint8_t* pixel, const std::uint8_t* source) {
    for (int i = 0; i < colors; ++i) {
      pixel[i] = ClampToByte(formula(source[i], source[colors], pixel[i], pixel[colors]));
    }
  }
};

// Gray, and the black of CMYK, have only luminosity.
template <Mixer mix, bool takes_source_luminosity>
struct NonSeparable {
  // Cyan stands where red does, and comes first.
  template <int colors>
  static constexpr int Channel(int i) {
    // The mapping is its own inverse, so it serves for reading and for writing.
    return colors >= 4 ? 2 - i : i;
  }

  template <int colors>
  static Triple Straight(const std::uint8_t* pixel) {
    Triple color;
    for (int i = 0; i < 3; ++i) {
      const std::uint8_t value = pixel[Channel<colors>(i)];
      color[i] = pixel[colors] == 255 ? value : DivideByAlpha(value, pixel[colors]);
    }
    return color;
  }

  template <int colors>
  static void Blend(std::uint8_t* pixel, const std::uint8_t* source) {
    if constexpr (colors == 1) {
      const Formula formula = takes_source_luminosity ? Normal : Backdrop;
      pixel[0] = ClampToByte(formula(source[0], source[1], pixel[0], pixel[1]));
    } else {
      const Triple triple = mix(Straight<colors>(source), Straight<colors>(pixel));
      // The fifth channel gets no mixed value here; InInks computes it afterwards.
      int mixed[colors] = {};
      for (int i = 0; i < 3; ++i) mixed[Channel<colors>(i)] = ClampToByte(triple[i]);
      if constexpr (colors >= 4) {
        const std::uint8_t* const owner = takes_source_luminosity ? source : pixel;
        mixed[3] = DivideByAlpha(owner[3], owner[colors]);
      }
      const int sa = source[colors], da = pixel[colors];
      for (int i = 0; i < colors; ++i) {
        // The mixed colour counts where both pixels cover. Rounding twice could push a channel
        // above the new alpha, hence the limit.
        const int value =
            MulBytes(mixed[i], MulBytes(sa, da)) + Div255(Uncovered(source[i], sa, pixel[i], da));
        pixel[i] = static_cast<std::uint8_t>(std::min<int>(value, UnionAlpha(sa, da)));
      }
    }
  }
};

// Whether two pixels are the same. Their first bytes nearly always tell.
template <int size>
bool AreEqual(const std::uint8_t* a, const std::uint8_t* b) {
  constexpr int head_size = std::min(size, 4);
  // Zeroed because gray pixels fill only two of the four bytes.
  std::uint32_t a_head = 0, b_head = 0;
  std::memcpy(&a_head, a, head_size);
  std::memcpy(&b_head, b, head_size);
  return a_head == b_head && (size <= 4 || a[4] == b[4]) && (size <= 5 || a[5] == b[5]);
}

template <class Mode, int colors>
void BlendRow(std::uint8_t* __restrict pixel, const std::uint8_t* __restrict source, int n) {
  constexpr int size = colors + 1;
  // Most pages are flat for the most part, so the same two colours meet again and again.
  std::uint8_t last_pixel[size] = {};
  // The result can stay a pointer into the row, as finished pixels aren't touched again.
  const std::uint8_t *last_source = source, *result = nullptr;
  for (; n > 0; --n, pixel += size, source += size) {
    if (source[colors] == 0) continue;
    if (pixel[colors] == 0) {
      std::memcpy(pixel, source, size);
    } else if (result && AreEqual<size>(pixel, last_pixel) && AreEqual<size>(source, last_source)) {
      std::memcpy(pixel, result, size);
    } else {
      // Has to be a copy, for Blend overwrites the pixel in place.
      std::memcpy(last_pixel, pixel, size);
      last_source = source;
      Mode::template Blend<colors>(pixel, source);
      pixel[colors] = UnionAlpha(source[colors], pixel[colors]);
      result = pixel;
    }
  }
}

// Of a pixel with screen colours, and how much of it stands for those. See ScreenInks.h.
struct InkCount {
  // The channels hold light, so ink is what they lack of alpha. The fifth lacks a third of the
  // screen's ink, rounded up, hence the cap. For {155, 155, 155, 255, 155} with alpha 255 both
  // counts are 300.
  explicit InkCount(const std::uint8_t* pixel)
      : all(4 * pixel[5] - pixel[0] - pixel[1] - pixel[2] - pixel[3]),
        for_screen(std::min(3 * (pixel[5] - pixel[4]), all)) {}
  InkCount(const InkCount& a, const InkCount& b)
      : all(a.all + b.all), for_screen(a.for_screen + b.for_screen) {}
  // The screen's part of an amount. Most pixels are of one kind, and dividing takes long.
  int Share(int amount) const {
    if (for_screen == all) return amount;
    return for_screen == 0 ? 0 : amount * for_screen / all;
  }

  int all, for_screen;
};

// 65536 / i, rounded up.
constexpr auto s_inverses = [] {
  // Rounding up lets a channel that equals the light in SeparateBlack come out as exactly alpha,
  // and 255 * 255 * 65536 still fits 32 bits.
  std::array<std::uint32_t, 256> inverses{};
  for (std::uint32_t i = 1; i < 256; ++i) inverses[i] = (65536 + i - 1) / i;
  return inverses;
}();

// Prints what the three inks of a screen colour have in common as black, which looks the same. Otherwise the
// black of a screen and black ink would meet as different inks, and lighten each other to white.
void SeparateBlack(std::uint8_t* pixel, const InkCount& inks) {
  // An opaque {155, 155, 155, 255} made of screen ink only has a gray of 100 and a light of 155.
  // It becomes {255, 255, 255, 155}: black ink alone.
  const int alpha = pixel[5], gray = alpha - std::max({pixel[0], pixel[1], pixel[2]});
  if (gray == 0 || inks.for_screen <= 0) return;
  const int light = alpha - inks.Share(gray);
  for (int i = 0; i < 3; ++i)
    pixel[i] = light == 0 ? alpha : static_cast<std::uint8_t>(pixel[i] * alpha * s_inverses[light] >> 16);
  pixel[3] = static_cast<std::uint8_t>(pixel[3] == alpha ? light : pixel[3] * light / alpha);
}

template <class Mode>
struct InInks {
  template <int colors>
  static void Blend(std::uint8_t* pixel, const std::uint8_t* source) {
    // Counted before the separation, which moves ink between channels but leaves the fifth as it
    // was.
    const InkCount source_inks(source), pixel_inks(pixel);
    const int alpha = UnionAlpha(source[colors], pixel[colors]);
    std::uint8_t separated[colors + 1];
    std::memcpy(separated, source, colors + 1);
    SeparateBlack(separated, source_inks);
    SeparateBlack(pixel, pixel_inks);
    Mode::template Blend<colors>(pixel, separated);
    const int inks = 4 * alpha - pixel[0] - pixel[1] - pixel[2] - pixel[3];
    // The blended ink is divided between screen and print in the proportion both pixels had
    // together. The third is rounded up so that no screen ink is lost: 100 is stored as 34, and
    // read as 102 capped to 100.
    pixel[4] = ClampToByte(alpha - (InkCount(source_inks, pixel_inks).Share(inks) + 2) / 3);
  }
};

// The second mode is for five channels only. Counts other than 3, 4 and 5 are taken for gray.
template <class Mode, class ScreenInkMode = InInks<Mode>>
BlendRoutine RoutineOf(int colors) {
  if (colors == 3) return BlendRow<Mode, 3>;
  if (colors == 5) return BlendRow<ScreenInkMode, 5>;
  return colors == 4 ? BlendRow<Mode, 4> : BlendRow<Mode, 1>;
}

}  // namespace

BlendRoutine FindBlendRoutine(BlendCode code, int colors) {
  using enum BlendCode;
  switch (code) {
    case e_normal:
      break;
    case e_multiply:
      // Black that is separated and black that isn't darken alike.
      return RoutineOf<Separable<Multiply>, Separable<Multiply>>(colors);
    case e_screen:
      return RoutineOf<Separable<Screen>>(colors);
    case e_overlay:
      return RoutineOf<Separable<Overlay>>(colors);
    case e_darken:
      return RoutineOf<Separable<Darken>>(colors);
    case e_lighten:
      return RoutineOf<Separable<Lighten>>(colors);
    case e_color_dodge:
      return RoutineOf<Separable<ColorDodge>>(colors);
    case e_color_burn:
      return RoutineOf<Separable<ColorBurn>>(colors);
    case e_hard_light:
      return RoutineOf<Separable<HardLight>>(colors);
    case e_soft_light:
      return RoutineOf<Separable<SoftLight>>(colors);
    case e_difference:
      return RoutineOf<Separable<Difference>>(colors);
    case e_exclusion:
      return RoutineOf<Separable<Exclusion>>(colors);
    case e_luminosity:
      return RoutineOf<NonSeparable<Luminosity, true>>(colors);
    case e_hue:
      return RoutineOf<NonSeparable<Hue, false>>(colors);
    case e_saturation:
      return RoutineOf<NonSeparable<Saturation, false>>(colors);
    case e_color:
      return RoutineOf<NonSeparable<SetLum, false>>(colors);
  }
  // Normal needs no separated black: the fifth channel is composited like the other four, so the
  // record of screen ink stays in step.
  return RoutineOf<Separable<Normal>, Separable<Normal>>(colors);
}

// Colours stay and alpha grows, but BlendRow still copies the whole source onto a transparent
// pixel.
BlendRoutine FindAlphaOnlyRoutine(int colors) {
  return RoutineOf<Separable<Destination>, Separable<Destination>>(colors);
}

}  // namespace flx::PDF
