#pragma once
#include <cstdint>
#include <optional>

namespace flx::Filters {
class FilterReader;
}

// Where the data of a stream end in a file. Damaged files have a wrong /Length, or none.
namespace flx::SDF {

// How many bytes of data begin at the reader's position, by a search for "endstream". None when there is no
// such end within the limit.
std::optional<std::uint64_t> FindDataLength(Filters::FilterReader& reader, std::uint64_t limit);
// Whether the data may end there: the stream does, or at least its object.
bool IsEndOfData(Filters::FilterReader& reader, std::uint64_t offset);
// Whether the bytes between the end that /Length gives and the one that was found belong to the stream. They
// may just be space, or the next objects where only the keyword is damaged.
bool AreMoreData(Filters::FilterReader& reader, std::uint64_t begin, std::uint64_t end);

// What follows the data. It should be "endstream" and "endobj", each after a line end.
enum class StreamEnding { sound, no_line_end, no_endstream, no_endobj };
StreamEnding ReadStreamEnding(Filters::FilterReader& reader, std::uint64_t offset);

}  // namespace flx::SDF
