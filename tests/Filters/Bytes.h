/*
 * Turns text into bytes and drains a filter back into text, so that tests can state input and
 * expected output as string literals.
 */
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Filters/FilterReader.h"

namespace flx::Filters {

inline std::vector<std::uint8_t> Bytes(std::string_view text) { return {text.begin(), text.end()}; }

// All that the filter still delivers.
inline std::string ReadText(Filter& filter) {
  std::vector<std::uint8_t> bytes;
  FilterReader reader(filter);
  reader.ReadAll(bytes);
  reader.ConsumeWindow();
  return {bytes.begin(), bytes.end()};
}

}  // namespace flx::Filters
