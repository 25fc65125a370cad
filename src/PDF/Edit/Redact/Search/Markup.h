#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::PDF {

// For the units of a plain text, where what stands for them begins and ends in the markup. It is empty
// between paragraphs.
using MarkupPlaces = std::vector<std::pair<std::size_t, std::size_t>>;

// The text of what is written in XML or HTML, and behind it what comments and attributes say, but for those
// that every rich text of a form has. These have no places.
std::u16string RemoveMarkup(std::u16string_view text, MarkupPlaces* places = nullptr);

}  // namespace flx::PDF
