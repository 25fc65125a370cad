#pragma once
#include <vector>

#include "PDF/Text/Extract/LineBuilder.h"

namespace flx::PDF {

// Many programs write Chinese and Japanese columns with a font for horizontal text, letter below letter.
// Makes them lines of the text that runs down the page.
void TurnVerticalLines(std::vector<Layout>& layouts, TextPool& pool);

}  // namespace flx::PDF
