#pragma once
#include <cstdint>

namespace flx::SDF {
class DocImpl;

// Whether the file has an object that is needed and that no table lists: others refer to it, or it came with
// an object stream in use. What the table lists ends before the offset. Only where something follows that it
// doesn't list, or if it has gaps, the whole file is looked at.
bool HasLostObjs(DocImpl& doc, std::uint64_t end_of_listed, bool has_gaps);

}  // namespace flx::SDF
