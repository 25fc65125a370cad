#include "PDF/Annots/Notes/DATokens.h"

#include <strings.h>

#include <algorithm>

#include "Filters/NumberText.h"

namespace flx::PDF::Annots {

namespace {

using namespace std::string_view_literals;

bool IsNumber(std::string_view token) {
  double value = 0;
  return Filters::TextToNumber(std::string(token).c_str(), value);
}

}  // namespace

std::vector<std::string_view> SplitDATokens(std::string_view da) {
  constexpr std::string_view breaks = " \t\r\n\f\0/[]()<>"sv, spaces = breaks.substr(0, 6);
  std::vector<std::string_view> tokens;
  for (std::size_t start = 0; (start = da.find_first_not_of(spaces, start)) != da.npos;) {
    const bool is_bracket = da[start] != '/' && breaks.find(da[start]) != breaks.npos;
    const std::size_t end = is_bracket ? start + 1 : std::min(da.find_first_of(breaks, start + 1), da.size());
    tokens.push_back(da.substr(start, end - start));
    start = end;
  }
  return tokens;
}

std::string ReplaceOperands(std::string_view da, std::string_view op, std::span<const double> numbers) {
  const std::vector<std::string_view> tokens = SplitDATokens(da);
  std::string result;
  const char* copied_to = da.data();
  for (std::size_t i = numbers.size(); i < tokens.size(); ++i) {
    const auto operands = std::span(tokens).subspan(i - numbers.size(), numbers.size());
    const bool is_op =
        tokens[i].size() == op.size() && strncasecmp(tokens[i].data(), op.data(), op.size()) == 0;
    if (!is_op || !std::all_of(operands.begin(), operands.end(), IsNumber)) continue;
    for (std::size_t k = 0; k < numbers.size(); ++k) {
      result.append(copied_to, operands[k].data()).append(Filters::NumberToText(numbers[k]));
      copied_to = operands[k].data() + operands[k].size();
    }
  }
  return result.append(copied_to, da.data() + da.size());
}

}  // namespace flx::PDF::Annots
