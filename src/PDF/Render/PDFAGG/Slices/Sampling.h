#pragma once
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <cstring>

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Slices/SlicePlan.h"

// What the renderers of upright and of turned images share.
namespace flx::PDF::ImageSliceRenderers {

// The samples of one axis that make a pixel. Their weights add up to 256.
struct Taps {
  static constexpr int s_max_count = parallel_pipeline::SlicePlan::s_max_footprint + 1;

  // Each sample weighs as much as it has of the footprint. The samples `low` and `high` - 1 reach on for
  // ever.
  Taps(double centre, double footprint, int low, int high) {
    const double begin = centre - footprint / 2;
    // On the edge between two samples it is the second, whatever rounding errors say.
    first = static_cast<int>(Common::Clip(begin + 1e-7, low, high - 1));
    for (int sum = 0; sum < 256;) {
      const int end = first + count + 1;
      const bool is_last = end == high || footprint == 0 || count + 1 == s_max_count;
      const int next_sum =
          is_last ? 256 : static_cast<int>(Common::Clip((end - begin) / footprint, 0, 1) * 256 + 0.5);
      if (next_sum == 0) {
        ++first;
      } else {
        weights[count++] = static_cast<std::uint16_t>(next_sum - sum);
      }
      sum = next_sum;
    }
  }
  bool operator==(const Taps&) const = default;

  int first, count = 0;
  std::array<std::uint16_t, s_max_count> weights = {};
};

// A sampled pixel of three channels gets a fourth, 255, which makes it the surface's.
inline int GetSampleSize(int channels) { return channels == 3 ? 4 : channels; }

// Up to four channels in one number, 16 bits each, so that one multiplication weighs them all.
template <int channels>
struct Lanes {
  static constexpr std::uint64_t s_low_bytes = 0x00FF'00FF'00FF'00FF;
  // Added to a weighted sum, these round it.
  static constexpr std::uint64_t s_halves = channels == 1 ? 0x80 : 0x0080'0080'0080'0080;

  static std::uint64_t Load(const std::uint8_t* pixel) {
    if constexpr (channels == 1) return *pixel;
    std::uint32_t word = 0;
    std::memcpy(&word, pixel, channels == 3 ? 2 : 4);
    if constexpr (channels == 3) word |= pixel[2] << 16;
    return (word | std::uint64_t{word} << 24) & s_low_bytes;
  }
  // Faster, where a byte beyond the pixel may be read.
  static std::uint64_t LoadPadded(const std::uint8_t* pixel) {
    return Lanes < channels == 3 ? 4 : channels > ::Load(pixel);
  }
  // After weights that add up to 256.
  static std::uint64_t Normalize(std::uint64_t sum) {
    return channels == 1 ? sum >> 8 : sum >> 8 & s_low_bytes;
  }
  static void Store(std::uint64_t lanes, std::uint8_t* pixel) {
    const auto word = static_cast<std::uint32_t>(lanes | lanes >> 24) | (channels == 3 ? 0xFF000000 : 0);
    std::memcpy(pixel, &word, channels == 1 ? 1 : 4);
  }
};

// Calls the function with the Lanes for each group of a pixel's channels, and the index of the group's first.
template <class Function>
void ForEachChannelGroup(int channels, Function function) {
  if (channels == 3) return function(Lanes<3>(), 0);
  int first = 0;
  for (; first + 4 <= channels; first += 4) function(Lanes<4>(), first);
  for (; first < channels; ++first) function(Lanes<1>(), first);
}

// The kernel that mixes rows works on blocks of 16 bytes.
inline std::uint32_t CountBlocks(std::size_t bytes) { return static_cast<std::uint32_t>((bytes + 15) / 16); }

}  // namespace flx::PDF::ImageSliceRenderers
