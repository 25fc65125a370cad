#pragma once
#include <cstdint>

namespace flx::Filters {
class FilterWriter;
}

namespace flx::SDF {
class Dict;
class Obj;
class SaveRecord;

// What a section of cross-reference data covers.
struct XRefSection {
  // Where the file's header stands. All offsets count from there.
  std::uint64_t header_offset = 0;
  // Only what the save changed, for an update of the file; otherwise everything.
  bool only_changed = false;
  // Where the section before it lies; 0 for none.
  std::uint64_t previous = 0;

  // The rest concerns cross-reference streams only: the number of the stream, its position, the objects it
  // covers, and the largest offset in it when that isn't known yet.
  std::uint32_t obj_num = 0;
  std::uint64_t offset = 0;
  std::uint32_t first = 0;
  std::uint32_t last = 0;
  std::uint64_t max_offset = 0;
};

// The 20 bytes of a line in a classic table.
void WriteXRefEntry(Filters::FilterWriter& writer, std::uint64_t offset, std::uint32_t generation,
                    bool is_free);
// From "xref" to the last entry.
void WriteXRefTable(Filters::FilterWriter& writer, const SaveRecord& record, const XRefSection& section);
// The whole indirect object, with what it needs of the trailer.
void WriteXRefStream(Filters::FilterWriter& writer, const SaveRecord& record, const Obj& trailer,
                     const XRefSection& section);
// "trailer" and the dictionary. Leaves out what only belongs to cross-reference streams.
void WriteTrailer(Filters::FilterWriter& writer, const SaveRecord& record, const Obj& trailer,
                  const XRefSection& section);

}  // namespace flx::SDF
