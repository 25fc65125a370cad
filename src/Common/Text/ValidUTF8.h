#pragma once
#include <cstddef>
#include <string>
#include <string_view>

namespace flx {

// How many bytes come before the first that belongs to no character. Overlong forms and surrogates don't
// count as characters.
std::size_t CountValidUTF8(std::string_view text);
inline bool IsValidUTF8(std::string_view text) { return CountValidUTF8(text) == text.size(); }

// Each byte that belongs to no character becomes U+FFFD.
std::string ToValidUTF8(std::string_view text);

}  // namespace flx
