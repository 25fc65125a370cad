#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace flx::PDF::Fnt {

// A Type 1 font as a /FontFile stream holds it.
struct Type1Program {
  std::vector<std::uint8_t> bytes;
  // Of the clear text, the encrypted part and the trailer.
  std::size_t length1 = 0, length2 = 0, length3 = 0;
};

// From a PFA file, or a PFB file, which loses the headers of its segments. Throws for anything else.
Type1Program ReadType1Program(std::span<const std::uint8_t> file);

}  // namespace flx::PDF::Fnt
