#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace flx::Common {

// A complete BMP file around the bitmap of a metafile record, for the ordinary decoder.
// `info` starts with the bitmap's header and may go on to the end of the record. Throws when it is too short
// for what it announces.
std::vector<std::uint8_t> CreateBMPBuffer(std::span<const std::uint8_t> info,
                                          std::span<const std::uint8_t> bits);

}  // namespace flx::Common
