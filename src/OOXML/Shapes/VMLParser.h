#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "Common/Geometry/Geometry.h"

// How the texts of VML's attributes become values. Lengths are in twips, 1/20 point. What can't be read gives
// the caller's default.
namespace flx::OOXML::VMLParser {

// What a number without a unit counts. Members of a group use the coordinates that the group gives them.
enum class BareNumber { e_coordinate, e_pixel };

double ParseLength(std::string_view text, BareNumber bare, double otherwise);
// In points.
double ParseStrokeWeight(std::string_view text, double otherwise);
// In degrees, clockwise.
double ParseAngle(std::string_view text);
// 0xRRGGBB.
std::uint32_t ParseColor(std::string_view text, std::uint32_t otherwise);
// "32768f", "50%" and ".5" are the same.
double ParseFraction(std::string_view text, double otherwise);

// The values between commas. An item that is empty or can't be read isn't set, but keeps its place.
std::vector<std::optional<double>> ParseLengthList(std::string_view text, BareNumber bare);
// Points with commas or blanks between their numbers. One that is missing between commas is 0, and an odd one
// at the end is dropped.
std::vector<Common::Point> ParsePoints(std::string_view text, BareNumber bare);
// "21600,21600". What is missing comes from the default.
Common::Point ParseSizePair(std::string_view text, Common::Point otherwise);

}  // namespace flx::OOXML::VMLParser
