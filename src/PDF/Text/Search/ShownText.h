#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace flx::PDF {

// Extracted text as a search shows it: all on one line, and words that a hyphen broke in one piece.
struct ShownText {
  explicit ShownText(std::u16string_view text);

  std::u16string units;
  // The index of each unit in the text.
  std::vector<std::uint32_t> sources;
  // Marks the hyphens at which a line ended.
  std::vector<bool> line_end_hyphens;
};

}  // namespace flx::PDF
