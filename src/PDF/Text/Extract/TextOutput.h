#pragma once
#include <string>

#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {

// The value of a "style" attribute, escaped for XML: font, size and colour. With `ascii` the font's name has
// references for other characters; otherwise it is in UTF-8.
std::string DescribeStyle(const TextExtractor::Style& style, bool ascii);

}  // namespace flx::PDF
