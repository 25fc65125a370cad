#include <algorithm>
#include <array>
#include <cstring>

#include "SDF/StdName.h"

namespace flx::SDF {

namespace {

constexpr std::string_view s_names[] = {
#define FLX_STD_NAME(name, text) text,
#include "SDF/StdNames.inc"
#undef FLX_STD_NAME
};
constexpr std::size_t s_name_count = std::size(s_names);
static_assert(std::is_sorted(std::begin(s_names), std::end(s_names)));

// All texts one after the other, each with its NUL.
constexpr char texts[] =
#define FLX_STD_NAME(name, text) text "\0"
#include "SDF/StdNames.inc"
#undef FLX_STD_NAME
    ;

constexpr auto offsets = [] {
  std::array<std::uint16_t, s_name_count> result{};
  for (std::size_t i = 1; i < s_name_count; ++i)
    result[i] = static_cast<std::uint16_t>(result[i - 1] + s_names[i - 1].size() + 1);
  return result;
}();

constexpr std::size_t s_longest_name = 25;
constexpr std::size_t s_slot_count = 1491;

// Found by gperf 3.1 (-m 50 -k 1,3,5,9,'$') for the names. After a change to them run it again; the check of
// the slots below tells when it is due.
constexpr unsigned s_first_value = 32;
constexpr std::uint16_t s_values[] = {
    7,    1491, 1491, 1491, 1491, 1491, 1491, 1491, 1491, 1491, 1491, 1491, 1491, 5,    1491, 1491,
    6,    121,  118,  12,   5,    11,   1491, 1491, 1491, 9,    1491, 1491, 5,    1491, 1491, 1491,
    1491, 592,  267,  279,  332,  524,  353,  321,  69,   357,  5,    54,   77,   240,  44,   242,
    212,  30,   459,  8,    13,   392,  403,  232,  381,  606,  288,  107,  7,    430,  91,   134,
    569,  9,    226,  111,  151,  5,    324,  177,  380,  292,  281,  404,  7,    133,  5,    25,
    73,   35,   15,   31,   5,    172,  408,  151,  406,  249,  13,   8,    28,   6,    162,  27,
};

constexpr std::size_t GetValue(unsigned index) {
  return index >= s_first_value && index - s_first_value < std::size(s_values)
             ? s_values[index - s_first_value]
             : s_slot_count;
}

constexpr std::size_t HashOf(std::string_view text) {
  const auto byte = [&](std::size_t index) { return static_cast<unsigned char>(text[index]); };
  std::size_t hash = text.size() + GetValue(byte(0) + 11u) + GetValue(byte(text.size() - 1));
  if (text.size() >= 3) hash += GetValue(byte(2));
  if (text.size() >= 5) hash += GetValue(byte(4));
  if (text.size() >= 9) hash += GetValue(byte(8));
  return hash;
}

constexpr std::uint16_t s_no_name = 0xFFFF;
constexpr auto s_slots = [] {
  std::array<std::uint16_t, s_slot_count> result{};
  result.fill(s_no_name);
  for (std::size_t i = 0; i < s_name_count; ++i) {
    std::uint16_t& slot = result[HashOf(s_names[i])];
    if (slot != s_no_name) throw "two names share a slot";
    slot = static_cast<std::uint16_t>(i);
  }
  return result;
}();

}  // namespace

const char* const StdNameTable::s_texts = texts;
const std::size_t StdNameTable::s_size = sizeof texts;
const std::uint16_t* const StdNameTable::s_offsets = offsets.data();

std::optional<StdName> StdNameTable::Find(std::string_view text) {
  if (text.empty() || text.size() > s_longest_name) return std::nullopt;
  const std::size_t hash = HashOf(text);
  if (hash >= s_slot_count || s_slots[hash] == s_no_name || s_names[s_slots[hash]] != text)
    return std::nullopt;
  return static_cast<StdName>(s_slots[hash]);
}

}  // namespace flx::SDF
