#pragma once
#include <cstdio>
#include <random>
#include <string>

namespace flx::PDF {

// Content of at least this size, like that of a map. Always the same.
inline std::string MakeRandomPaths(std::size_t size) {
  std::mt19937 random;
  std::string content;
  const auto add = [&](int number_count, const char* keyword) {
    for (char number[16]; number_count-- > 0; content += number)
      std::snprintf(number, sizeof number, "%.2f ", static_cast<double>(random() % 60000) / 100);
    content += keyword;
  };
  while (content.size() < size) {
    add(2, "m\n");
    for (auto segments = 1 + random() % 8; segments > 0; --segments)
      random() % 2 ? add(2, "l\n") : add(6, "c\n");
    add(0, random() % 2 ? "S\n" : "h\nf\n");
  }
  return content;
}

}  // namespace flx::PDF
