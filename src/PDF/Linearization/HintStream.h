#pragma once
#include <cstdint>
#include <vector>

namespace flx::SDF {
class DocWriter;
}

namespace flx::SDF::lindetail {
struct LinInfo;

// Writes the hint stream, which tells a viewer where the objects of each page lie. The lengths are those of
// the objects in the file, by number. The position is that of the stream itself, counted from the header.
void WriteHintStream(DocWriter& writer, const LinInfo& info, const std::vector<std::uint64_t>& lengths,
                     std::uint64_t position);

}  // namespace flx::SDF::lindetail
