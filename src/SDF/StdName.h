#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>

namespace flx::SDF {

// A well-known name: e_Type is /Type. Dictionary keys made from it allocate nothing and compare fast.
// Where the text is no identifier, StdNames.inc shows which enumerator stands for it.
enum StdName : std::uint32_t {
#define FLX_STD_NAME(name, text) name,
#include "SDF/StdNames.inc"
#undef FLX_STD_NAME
};

class StdNameTable {
public:
  static std::optional<StdName> Find(std::string_view text);
  static const char* GetText(StdName name) { return s_texts + s_offsets[name]; }
  // Whether this very pointer came from GetText. Such texts lie in byte order, so their addresses compare
  // like the texts.
  static bool Holds(const char* text) {
    return reinterpret_cast<std::uintptr_t>(text) - reinterpret_cast<std::uintptr_t>(s_texts) < s_size;
  }

private:
  static const char* const s_texts;
  static const std::size_t s_size;
  static const std::uint16_t* const s_offsets;
};

}  // namespace flx::SDF
