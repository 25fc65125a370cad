#pragma once
#include <cstdint>
#include <string>
#include <string_view>

// The texts of page and list numbers.
namespace flx::Common {

// Counts as a signed number.
std::string ToDecimal(std::uint32_t n);

// These four give decimal digits above 32767, where the texts grow without end, and nothing for 0.
std::string ToRomanUpper(std::uint32_t n);
std::string ToRomanLower(std::uint32_t n);
// After "Z" come "AA", "BB" and so on.
std::string ToUpperLetters(std::uint32_t n);
std::string ToLowerLetters(std::uint32_t n);

// In English: "21st"; "Twenty-one" and "Twenty-first", which from 20000 on, and for 0, are digits too.
std::string ToOrdinal(std::uint32_t n);
std::string ToCardinalText(std::uint32_t n);
std::string ToOrdinalText(std::uint32_t n);

// In UTF-8. From 100 on the first writes one character for each digit, the other names the places. Both give
// decimal digits for 0 and from 10000 on.
std::string ToIdeographicCounting(std::uint32_t n);
std::string ToIdeographicCountingThousand(std::uint32_t n);

// Only ASCII letters change.
std::string CapitalizeFirst(std::string_view text);

}  // namespace flx::Common
