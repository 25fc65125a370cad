#include "SDF/Read/StreamEnd.h"

#include <algorithm>
#include <cstdio>
#include <span>
#include <string_view>

#include "Filters/FilterReader.h"
#include "SDF/Read/Slips.h"
#include "SDF/Read/Syntax.h"

namespace flx::SDF {

using Filters::Filter;

namespace {

constexpr std::string_view s_end_keyword = "endstream";

std::string_view ReadText(Filters::FilterReader& reader, std::span<std::uint8_t> buffer) {
  const std::size_t size = reader.Read(buffer);
  return {reinterpret_cast<const char*>(buffer.data()), size};
}

// Cuts a line end off the text.
bool SkipLineEnd(std::string_view& text) {
  const std::size_t size = text.size();
  if (text.starts_with('\r')) text.remove_prefix(1);
  if (text.starts_with('\n')) text.remove_prefix(1);
  return text.size() < size;
}

// Moves behind the next keyword that starts with "end". False when there is none before that offset.
bool SkipPast(Filters::FilterReader& reader, std::string_view keyword, std::uint64_t last) {
  std::size_t matched = 0;
  for (std::uint64_t position = reader.Tell(); matched < keyword.size(); ++position) {
    const int byte = position < last ? reader.Get() : EOF;
    if (byte == EOF) return false;
    if (byte == keyword[matched])
      ++matched;
    else if (matched > 0 && keyword[matched - 1] == 'e' && byte == 'n')
      matched = 2;  // "endstrendstream"
    else
      matched = byte == 'e' ? 1 : 0;
  }
  return true;
}

// Moves behind the next "endstream" or "endobj", and tells which. Empty when there is none before that
// offset.
std::string_view SkipPastEnd(Filters::FilterReader& reader, std::uint64_t last) {
  constexpr std::string_view start = "end";
  while (SkipPast(reader, start, last)) {
    const auto behind_start = static_cast<std::int64_t>(reader.Tell());
    const std::string_view keyword = reader.Peek() == 's' ? s_end_keyword : "endobj";
    std::string_view rest = keyword.substr(start.size());
    while (!rest.empty() && reader.Peek() == rest.front()) {
      reader.Get();
      rest.remove_prefix(1);
    }
    if (rest.empty() && reader.Tell() <= last) return keyword;
    reader.Seek(behind_start, Filter::e_begin);
  }
  return {};
}

// Whether an object begins between the offsets, as in "5 0 obj".
bool HasHeader(Filters::FilterReader& reader, std::uint64_t begin, std::uint64_t end) {
  constexpr std::uint32_t keyword = ' ' << 24 | 'o' << 16 | 'b' << 8 | 'j';
  reader.Seek(static_cast<std::int64_t>(begin), Filter::e_begin);
  std::uint64_t last_bytes = 0;
  for (std::uint64_t offset = begin; offset < end; ++offset) {
    last_bytes = last_bytes << 8 | static_cast<std::uint8_t>(reader.Get());
    const auto before = static_cast<std::uint8_t>(last_bytes >> 32);
    if (static_cast<std::uint32_t>(last_bytes) == keyword && before >= '0' && before <= '9') return true;
  }
  return false;
}

// Cuts a number and the space behind it off the text.
bool SkipNumber(std::string_view& text) {
  const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
  const std::size_t space = std::min(text.find_first_not_of(" \r\n\t\f", digits), text.size()) - digits;
  text.remove_prefix(digits + space);
  return digits > 0 && space > 0;
}

// Whether what follows "endstream" or "endobj" shows that it ended the data: "endobj", or what comes after an
// object, as one of the two may be missing.
bool IsAtEndOfObject(Filters::FilterReader& reader) {
  std::uint8_t buffer[40];
  std::string_view text = ReadText(reader, buffer);
  if (text.empty()) return true;
  for (const char* const keyword : {"endobj", "xref", "startxref", "trailer"})
    if (text.starts_with(keyword)) return true;
  if (IsSlipOf(text.substr(0, text.find_first_of(" \r\n")), "endobj")) return true;
  return SkipNumber(text) && SkipNumber(text) && text.starts_with("obj");
}

// How many bytes before the end are a line end that only sets "endstream" apart.
std::uint64_t GetLineEndBefore(Filters::FilterReader& reader, std::uint64_t start, std::uint64_t end) {
  std::uint8_t buffer[2];
  const std::size_t size = std::min<std::uint64_t>(end - start, sizeof buffer);
  reader.Seek(static_cast<std::int64_t>(end - size), Filter::e_begin);
  const std::string_view text = ReadText(reader, std::span(buffer, size));
  if (text == "\r\n") return 2;
  return text.ends_with('\n') || text.ends_with('\r') ? 1 : 0;
}

}  // namespace

std::optional<std::uint64_t> FindDataLength(Filters::FilterReader& reader, std::uint64_t limit) {
  const std::uint64_t start = reader.Tell();
  const std::uint64_t last = start + std::min(limit, UINT64_MAX - start);
  // An attached PDF file has objects of its own.
  std::uint8_t buffer[5];
  bool may_lack_keyword = ReadText(reader, buffer) != "%PDF-";
  reader.Seek(static_cast<std::int64_t>(start), Filter::e_begin);
  for (;;) {
    const std::string_view keyword = SkipPastEnd(reader, last);
    if (keyword.empty()) return std::nullopt;
    if (keyword != s_end_keyword && !may_lack_keyword) continue;
    const std::uint64_t end = reader.Tell() - keyword.size();
    Syntax::SkipSpaceAndComments(reader);
    const std::uint64_t next = reader.Tell();
    if (IsAtEndOfObject(reader)) {
      if (keyword != s_end_keyword) may_lack_keyword = !HasHeader(reader, start, end);
      if (keyword == s_end_keyword || may_lack_keyword)
        return end - start - GetLineEndBefore(reader, start, end);
    }
    reader.Seek(static_cast<std::int64_t>(next), Filter::e_begin);
  }
}

bool IsEndOfData(Filters::FilterReader& reader, std::uint64_t offset) {
  std::uint8_t buffer[11];
  reader.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
  std::string_view text = ReadText(reader, buffer);
  SkipLineEnd(text);
  return text.starts_with("endstream") || text.starts_with("endobj");
}

bool AreMoreData(Filters::FilterReader& reader, std::uint64_t begin, std::uint64_t end) {
  reader.Seek(static_cast<std::int64_t>(begin), Filter::e_begin);
  while (reader.Peek() != 0 && Syntax::IsSpace(reader.Peek())) reader.Get();
  const std::uint64_t rest = reader.Tell();
  std::uint8_t buffer[3];
  // What is left of the keyword, whose other letters are damaged.
  const bool is_keyword =
      end - std::min(rest, end) <= s_end_keyword.size() && ReadText(reader, buffer) == "end";
  reader.Seek(static_cast<std::int64_t>(rest), Filter::e_begin);
  return rest < end && !is_keyword && !SkipPast(reader, "endobj", end);
}

StreamEnding ReadStreamEnding(Filters::FilterReader& reader, std::uint64_t offset) {
  std::uint8_t buffer[21];
  reader.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
  std::string_view text = ReadText(reader, buffer);
  if (!SkipLineEnd(text)) return StreamEnding::no_line_end;
  if (!text.starts_with(s_end_keyword)) return StreamEnding::no_endstream;
  text.remove_prefix(s_end_keyword.size());
  return SkipLineEnd(text) && text.starts_with("endobj") ? StreamEnding::sound : StreamEnding::no_endobj;
}

}  // namespace flx::SDF
