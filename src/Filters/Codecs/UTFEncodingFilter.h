#pragma once
#include <cstddef>
#include <vector>

#include "Common/Text/TextEncoding.h"
#include "Filters/FilterReader.h"

namespace flx::Filters {

// Reads a text file of unknown encoding in pieces that can be converted one by one: none ends within a
// character.
class UTFEncodingFilter : public FilterReader {
public:
  // The filter must be seekable and stand at its start.
  explicit UTFEncodingFilter(Filter& filter) : FilterReader(filter) {}

  // One step of the detection: looks at the next part of the file. Call it until it returns 0, then ask for
  // the encoding and seek to where the text starts. Throws where the part is malformed.
  std::size_t DetectEncoding();
  // Unknown when the file isn't Unicode text, or changes between encodings of different unit sizes.
  TextEncoding GetEncoding() const { return m_encoding; }

  // Replaces the chunk with the next part of the text, of about the given size, and returns the chunk's size.
  std::size_t ReadChunk(std::vector<std::uint8_t>& chunk, TextEncoding encoding, std::size_t size_hint);

private:
  void ReadBytes(std::vector<std::uint8_t>& chunk, std::size_t size);
  void CompleteUTF8(std::vector<std::uint8_t>& chunk);
  void CompleteUTF16(std::vector<std::uint8_t>& chunk, bool big_endian);
  // Read on until the character that starts at the index is complete.
  void CorrectBufferUTF8(std::vector<std::uint8_t>& chunk, std::size_t index);
  void CorrectBufferUTF16(std::vector<std::uint8_t>& chunk, std::size_t index, bool big_endian);

  TextEncoding m_encoding = TextEncoding::e_unknown;
  bool m_bom_checked = false;
};

}  // namespace flx::Filters
