#pragma once
#include <algorithm>
#include <cstdint>

namespace flx::SDF {

// How far the data of streams may unfold. Two bytes behind a few filters can stand for more than anybody
// waits for, but honest content, fonts and the like become twenty times larger at most.
inline constexpr std::uint64_t s_always_decoded = 24 << 20, s_usually_decoded_for_byte = 30;
// A single filter makes no more of a byte, but may do so for white scans and for attachments.
inline constexpr std::uint64_t s_most_decoded_for_byte = 2800;

constexpr std::uint64_t GetDecodedSizeLimit(std::uint64_t length,
                                            std::uint64_t for_byte = s_usually_decoded_for_byte) {
  return s_always_decoded + std::min(length, UINT64_MAX / 2 / for_byte) * for_byte;
}

}  // namespace flx::SDF
