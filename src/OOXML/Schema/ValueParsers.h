#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

// How the texts of attributes become values. White space around a value doesn't count.
namespace flx::OOXML {

// Without white space at both ends.
std::string_view Trim(std::string_view text);

// 1 or 0; -1 when the text is neither.
std::int32_t ParseOnOff(std::string_view text);

// A whole number, cut to the range. An empty text is 0.
std::optional<std::int32_t> ParseDecimalNumber(std::string_view text);

// Only finite numbers.
std::optional<double> ParseDouble(std::string_view text);

// A number in the field's own unit, without its fraction; or one with a unit of its own or a percent sign,
// which is converted. A factor of 0 means that the field doesn't take such values.
std::optional<std::int64_t> ParseMeasure(std::string_view text, double units_per_point,
                                         double units_per_percent = 0);

// Only the lowest 32 bits count. "auto" is no number.
std::optional<std::uint32_t> ParseHexNumber(std::string_view text);

// Writes a byte for each two digits, (size + 1) / 2 in all. False when some of them are no digits, or when
// one is left over.
bool ParseHexBinary(std::string_view text, std::uint8_t* bytes);

}  // namespace flx::OOXML
