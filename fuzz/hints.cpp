// Reads hint tables, and asks them all that a download would.
#include <cstdlib>
#include <cstring>

#include "Common/Exception.h"
#include "PDF/Download/HintTables.h"

using namespace flx::PDF::Download;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  // What the dictionaries would say comes first.
  struct {
    // Single bytes leave no padding, so the struct can be copied from the front of the input as it
    // is.
    std::uint8_t page_count, shared_objects, outline, named_dests, thumbnails, hint_offset, hint_length;
  } head;
  if (size < sizeof head) return 0;
  std::memcpy(&head, input, sizeof head);
  constexpr std::uint64_t file_length = 1 << 20;
  try {
    const HintTables tables({input + sizeof head, size - sizeof head},
                            {head.shared_objects, head.outline, head.named_dests, head.thumbnails},
                            {file_length, head.page_count, 1, {{head.hint_offset, head.hint_length}}});
    // Also asks for the numbers just outside the valid ones: with 3 pages the loop runs from 0 to
    // 4.
    for (std::uint32_t page = 0; page <= head.page_count + 1U; ++page) {
      // The test subtracts because offset plus length could wrap round. From offset 1048000, 576
      // bytes are left of the 1048576.
      for (const ByteRange& range : tables.GetPageRanges(page))
        if (range.offset > file_length || range.length > file_length - range.offset) std::abort();
      tables.GetPageObjNum(page);
      tables.GetThumbnailRange(page);
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
