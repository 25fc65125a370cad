#pragma once
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "OOXML/Schema/SchemaIds.h"

// The values of attributes, as the schema elements hold them. What a file doesn't give, or what can't be
// read, isn't given. The kinds that are measures come in one unit, whatever the file used.
namespace flx::OOXML::Value {

template <class T>
struct Number {
  T value;
  bool given;

  T Or(T otherwise) const { return given ? value : otherwise; }
};

using OnOff = Number<bool>;

// Empty when it isn't given. It ends with a zero byte and lives as long as its tree.
class Text {
public:
  Text() = default;
  // The characters follow their number, which takes four bytes.
  explicit Text(const char* characters) : mp_characters(characters) {}

  bool empty() const { return !mp_characters; }
  // NOLINTNEXTLINE(readability-identifier-naming): the standard library's texts call it so.
  std::string_view view() const {
    if (!mp_characters) return {};
    std::uint32_t length;
    std::memcpy(&length, mp_characters - sizeof(length), sizeof(length));
    return {mp_characters, length};
  }
  // NOLINTNEXTLINE(google-explicit-constructor): a text is used like any other.
  operator std::string_view() const { return view(); }
  friend bool operator==(Text text, std::string_view other) { return text.view() == other; }

private:
  const char* mp_characters;
};

// With the attribute as it was written.
template <class T>
struct Measure : Number<T> {
  Text text;
};

// Either a token, "auto" above all, or a number.
struct Color {
  std::uint32_t value;
  Token token;
  bool given;  // Only for the number.
};

struct Bytes {
  const std::uint8_t* mp_bytes;
  std::uint32_t size;
  bool given;

  operator std::span<const std::uint8_t>() const { return {mp_bytes, size}; }
};

}  // namespace flx::OOXML::Value
