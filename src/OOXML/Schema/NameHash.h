#pragma once
#include <cstdint>
#include <string_view>

// FNV-1a. The build fills the tables of names with it, and the parser looks names up while it reads them.
namespace flx::OOXML::NameHash {

constexpr std::uint32_t s_start = 2166136261u;
constexpr std::uint32_t Add(std::uint32_t hash, char byte) {
  return (hash ^ static_cast<std::uint8_t>(byte)) * 16777619u;
}
constexpr std::uint32_t Of(std::string_view name) {
  std::uint32_t hash = s_start;
  for (const char byte : name) hash = Add(hash, byte);
  return hash;
}

// A table of names holds their numbers plus one, each in the first free slot from here on; 0 ends the search.
constexpr std::uint32_t s_slot_count = 4096;
constexpr std::uint32_t FirstSlot(std::uint32_t hash) { return (hash ^ hash >> 16) % s_slot_count; }
constexpr std::uint32_t NextSlot(std::uint32_t slot) { return (slot + 1) % s_slot_count; }

}  // namespace flx::OOXML::NameHash
