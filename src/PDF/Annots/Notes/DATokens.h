#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

// A default appearance as text, for changing a part of it and leaving every other byte.
namespace flx::PDF::Annots {

// The names, numbers and operators, as views into the text.
std::vector<std::string_view> SplitDATokens(std::string_view da);

// Wherever the operator stands, in either case, with as many numbers before it as are given, these take their
// place.
std::string ReplaceOperands(std::string_view da, std::string_view op, std::span<const double> numbers);

}  // namespace flx::PDF::Annots
