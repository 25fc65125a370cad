#pragma once
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "SDF/Obj.h"

// Mends what single wrong bytes would lose.
namespace flx::SDF {

// Whether one byte of the name is wrong, missing or too many.
bool IsSlipOf(std::string_view text, std::string_view name);

// Puts right keys without which a stream, a page or a font loses its contents, and the names of filters,
// where one byte is wrong, missing or doubled. Takes keys and values that alternate, before they have a
// container.
void MendNames(std::span<OwnedValue> keys_and_values, Indirect* owner);

// Takes the digits of a string, in which this stands for a byte that is none. It counts as 0, or not at all:
// whichever leaves the others in pairs. False when most are none.
inline constexpr std::uint8_t s_wrong_digit = 16;
bool MendHexDigits(std::vector<std::uint8_t>& digits);

}  // namespace flx::SDF
