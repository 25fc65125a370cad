#pragma once
#include <sstream>
#include <string>
#include <vector>

#include "Filters/FilterReader.h"
#include "SDF/Obj.h"

namespace flx::PDF {

// The content of a stream, with single blanks between its words. Empty for null.
inline std::string GetOperators(const SDF::Obj* stream) {
  std::vector<std::uint8_t> bytes;
  if (stream) Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(bytes);
  std::istringstream words(std::string(bytes.begin(), bytes.end()));
  std::string text;
  for (std::string word; words >> word;) text += (text.empty() ? "" : " ") + word;
  return text;
}

}  // namespace flx::PDF
