#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Text/TextEncoding.h"

namespace flx::Filters {
class Filter;
class UTFEncodingFilter;
}  // namespace flx::Filters

namespace flx::Layout {

// A piece of a text that is read while it is laid out. Copies share it, and tell where the text goes on, so a
// line that has to start again finds its words.
struct TextChunk {
  // The text up to where it can be cut without parting a word or a line end.
  std::string_view GetText() const { return mp_text ? std::string_view(*mp_text).substr(0, m_size) : ""; }

  std::shared_ptr<const std::string> mp_text;
  std::size_t m_size = 0;
  // In the file, where the next piece begins that hasn't been read. 0 before the first.
  std::uint64_t m_next_position = 0;
};

// Reads the text of a run from its file. Serves every line of the run, from whichever chunk it starts.
class MutableStreamTextRun {
public:
  // The filter must outlive the run.
  MutableStreamTextRun(Filters::Filter& file_filter, TextEncoding encoding, std::size_t chunk_size);
  ~MutableStreamTextRun();

  // What follows the chunk, in UTF-8. No text means the end of the file.
  TextChunk TextFromFilter(const TextChunk& previous);

private:
  // Appends the next part of the file to the text. False at its end.
  bool ReadMore(std::string& text);
  std::string MakeItUTF8String(std::span<const std::uint8_t> bytes) const;

  std::unique_ptr<Filters::Filter> mp_iterator;
  std::unique_ptr<Filters::UTFEncodingFilter> mp_reader;
  const TextEncoding m_encoding;
  const std::size_t m_chunk_size;
  std::vector<std::uint8_t> m_bytes;
};

}  // namespace flx::Layout
