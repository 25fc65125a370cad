#pragma once
#include <algorithm>
#include <memory>
#include <span>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/Parser.h"
#include "SDF/SDFDoc.h"

namespace flx {

// Makes a stream of an input that has a dictionary in its first line and the data behind it. Null when the
// first line holds something else.
inline SDF::Obj* MakeStream(SDF::SDFDoc& doc, std::span<const std::uint8_t> input) {
  const auto line_end = std::find(input.begin(), input.end(), '\n');
  const auto data = line_end == input.end() ? line_end : line_end + 1;
  Filters::ExtBufInputFilter line({input.begin(), line_end});
  SDF::Parser parser(&doc.GetImpl(), line);
  if (!parser.GetObj() || !parser.GetStackAt(0)->IsDict()) return nullptr;
  const SDF::OwnedValue dict = parser.TakeStack();
  doc.GetImpl().EnableDiskCaching(false);
  SDF::Obj* const stream = doc.CreateIndirectStream({data, input.end()});
  for (auto entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
    if (std::string_view(entry.Key().GetName()) != "Length") stream->PutClone(entry.Key(), entry.Value());
  }
  return stream;
}

// Reads all that the filter delivers, up to a size that a small input can reach only by being a bomb.
inline void ReadAll(Filters::Filter& filter) {
  constexpr std::uint64_t enough = 64 << 20;
  for (std::uint64_t total = 0, size; total < enough && (size = filter.Size()) > 0; total += size)
    filter.Consume(size);
}

}  // namespace flx
