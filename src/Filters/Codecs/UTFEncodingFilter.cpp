/*
 * Finds the encoding of a Unicode text and reads it in chunks of whole characters. DetectEncoding
 * and ReadChunk both read a block, then let CompleteUTF8 or CompleteUTF16 look for a character cut
 * by its end and append the bytes that it lacks. Both advance the same stream, so the caller must
 * seek back between detecting and reading.
 */
#include "Filters/Codecs/UTFEncodingFilter.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "Common/Exception.h"
#include "Common/Text/Uni.h"

namespace flx::Filters {
namespace {

enum Family { e_utf8_family, e_utf16_family, e_utf32_family, e_no_family };

// The comparisons depend on the order of the enumerators in TextEncoding: a new one must be placed
// within the range of its family.
Family FamilyOf(TextEncoding encoding) {
  if (encoding <= TextEncoding::e_utf8) return e_utf8_family;
  if (encoding <= TextEncoding::e_utf16be) return e_utf16_family;
  if (encoding <= TextEncoding::e_utf32be) return e_utf32_family;
  return e_no_family;
}

bool IsBigEndianUTF16(TextEncoding encoding) {
  return encoding == TextEncoding::e_utf16be || encoding == TextEncoding::e_utf16be_bom;
}

std::size_t DecodeUTF16(const char16_t* units, std::size_t count, bool big_endian) {
  char32_t cp;
  return big_endian ? Uni::CodePoint_from_UTF16Swp(units, count, cp)
                    : Uni::CodePoint_from_UTF16Nat(units, count, cp);
}

// Where the character starts that the end of the chunk cuts; none when the chunk ends between two.
std::optional<std::size_t> FindCutUTF8(const std::vector<std::uint8_t>& chunk) {
  // The callers ask for 1024 bytes or more, so so small a chunk isn't a full one. It is left as it
  // is.
  if (chunk.size() < 4) return std::nullopt;
  // Walks from the front, so that each position is the start of a character. If the chunk ends
  // with the first 2 bytes of a 3-byte character, the result is its size less 2.
  for (std::size_t position = 0; position < chunk.size();) {
    char32_t cp;
    const std::size_t length =
        chunk[position] < 0x80
            ? 1
            : Uni::CodePoint_from_UTF8_Multi(chunk.data() + position, chunk.size() - position, cp);
    if (length == 0) return position;
    position += length;
  }
  return std::nullopt;
}

std::optional<std::size_t> FindCutUTF16(const std::vector<std::uint8_t>& chunk, bool big_endian) {
  const std::size_t count = chunk.size() / 2;
  if (count < 5) return std::nullopt;
  const auto* units = reinterpret_cast<const char16_t*>(chunk.data());
  for (std::size_t position = 0; position < count;) {
    const std::size_t length = DecodeUTF16(units + position, count - position, big_endian);
    // Positions count units, but the caller needs an offset in bytes.
    if (length == 0) return 2 * position;
    position += length;
  }
  return std::nullopt;
}

}  // namespace

std::size_t UTFEncodingFilter::DetectEncoding() {
  constexpr std::size_t chunk_size = 8192;

  std::vector<std::uint8_t> chunk;
  if (!m_bom_checked) {
    ReadBytes(chunk, 4);
    m_encoding = DetectBOM(chunk);
    // A byte order mark settles the matter, and 0 ends the caller's loop at once.
    if (m_encoding != TextEncoding::e_unknown) return 0;
    // Without a mark these bytes are text and must be read again as part of the first chunk.
    Seek(0, Filter::e_begin);
    m_bom_checked = true;
  }

  ReadBytes(chunk, chunk_size);
  if (chunk.empty()) return 0;
  // The chunk is completed before DetectTextEncoding sees it, so that a character cut by its end
  // doesn't count against the encoding. UTF-32 needs no such step, as 8192 is a multiple of 4.
  if (std::find(chunk.begin(), chunk.end(), 0) == chunk.end() ||
      IsValidUTF8(chunk) != TextEncoding::e_unknown) {
    CompleteUTF8(chunk);
  } else if (const TextEncoding guess = GuessUTF16(chunk);
             guess != TextEncoding::e_unknown && chunk.size() % 2 == 0) {
    CompleteUTF16(chunk, IsBigEndianUTF16(guess));
  }

  // Taken before m_encoding is replaced, to compare this chunk with the one before.
  const Family previous_family = FamilyOf(m_encoding);
  m_encoding = DetectTextEncoding(chunk);
  const Family family = FamilyOf(m_encoding);
  const bool agrees = previous_family == e_no_family || previous_family == family;
  // A file that contradicts itself isn't worth reading further.
  if (family == e_no_family || !agrees) Seek(0, Filter::e_end);
  return chunk.size();
}

std::size_t UTFEncodingFilter::ReadChunk(std::vector<std::uint8_t>& chunk, TextEncoding encoding,
                                         std::size_t size_hint) {
  // Rounding up to whole units below turns 1025 into 1026, or 1028 for UTF-32. Completing a
  // character can add a few bytes more, so the chunk may exceed the hint.
  const std::size_t size = std::max<std::size_t>(size_hint, 1024);
  chunk.clear();
  switch (FamilyOf(encoding)) {
    case e_utf8_family:
      ReadBytes(chunk, (size + 1) / 2 * 2);
      CompleteUTF8(chunk);
      break;
    case e_utf16_family:
      ReadBytes(chunk, (size + 1) / 2 * 2);
      CompleteUTF16(chunk, IsBigEndianUTF16(encoding));
      break;
    case e_utf32_family:
      ReadBytes(chunk, (size + 3) / 4 * 4);
      break;
    case e_no_family:
      break;
  }
  return chunk.size();
}

void UTFEncodingFilter::ReadBytes(std::vector<std::uint8_t>& chunk, std::size_t size) {
  chunk.resize(size);
  chunk.resize(Read(chunk));
}

void UTFEncodingFilter::CompleteUTF8(std::vector<std::uint8_t>& chunk) {
  if (const auto cut = FindCutUTF8(chunk)) CorrectBufferUTF8(chunk, *cut);
}

void UTFEncodingFilter::CompleteUTF16(std::vector<std::uint8_t>& chunk, bool big_endian) {
  if (const auto cut = FindCutUTF16(chunk, big_endian)) CorrectBufferUTF16(chunk, *cut, big_endian);
}

void UTFEncodingFilter::CorrectBufferUTF8(std::vector<std::uint8_t>& chunk, std::size_t index) {
  char32_t cp;
  do {
    // Reads one byte at a time, so that nothing of the next character is taken. Data that end
    // inside the character fail the check.
    const int next = Get();
    FLX_CHECK(next != -1, "I don't think it is possible");
    chunk.push_back(static_cast<std::uint8_t>(next));
  } while (Uni::CodePoint_from_UTF8_Multi(chunk.data() + index, chunk.size() - index, cp) == 0);
}

void UTFEncodingFilter::CorrectBufferUTF16(std::vector<std::uint8_t>& chunk, std::size_t index,
                                           bool big_endian) {
  char16_t units[2];
  do {
    const int next = Get();
    FLX_CHECK(next != -1, "I don't think it is possible");
    chunk.push_back(static_cast<std::uint8_t>(next));
    // After a lone high surrogate, the first byte read makes 3 bytes, which count as one unit; the
    // second makes two units and completes the pair.
    std::memcpy(units, chunk.data() + index, std::min(sizeof units, chunk.size() - index));
  } while (DecodeUTF16(units, (chunk.size() - index) / 2, big_endian) == 0);
}

}  // namespace flx::Filters
