#pragma once

#include <string>
#include <string_view>

namespace flx::PDF {

// The text of what is written in XML or HTML, and behind it what comments and attributes say, but for those
// that every rich text of a form has.
std::u16string RemoveMarkup(std::u16string_view text);

}  // namespace flx::PDF
