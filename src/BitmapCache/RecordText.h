#pragma once
#include <charconv>
#include <optional>
#include <string_view>

// For the text records of the caches, which mustn't depend on the app's locale.
namespace flx::Common {

// Cuts off and returns what stands before the first separator. None, and the text stays, without one.
inline std::optional<std::string_view> TakeUntil(std::string_view& text, char separator) {
  const std::size_t end = text.find(separator);
  if (end == text.npos) return std::nullopt;
  const std::string_view field = text.substr(0, end);
  text.remove_prefix(end + 1);
  return field;
}

// True when there is a field, and all of it is a decimal number of that type.
template <class Integer>
bool ParseDecimal(std::optional<std::string_view> field, Integer& number) {
  if (!field) return false;
  const char* const end = field->data() + field->size();
  const auto [stop, error] = std::from_chars(field->data(), end, number);
  return error == std::errc() && stop == end;
}

// To 0..1, with 0 for what isn't a number.
inline double ClampFraction(double fraction) { return fraction > 1 ? 1 : fraction > 0 ? fraction : 0; }

}  // namespace flx::Common
