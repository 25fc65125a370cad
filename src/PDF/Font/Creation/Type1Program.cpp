#include "PDF/Font/Creation/Type1Program.h"

#include <algorithm>
#include <string_view>

#include "Common/Exception.h"

namespace flx::PDF::Fnt {

namespace {

void Require(bool holds, const char* condition, const char* message) {
  if (!holds)
    throw Common::Exception(condition, __LINE__, __FILE__, "flx::PDF::Fnt::DetermineType1Lengths", message);
}

// --- PFB: segments, each with a marker, its type and its length in front

constexpr std::uint8_t s_segment_marker = 0x80;
enum SegmentType { e_text = 1, e_binary = 2 };

// Moves the next segments of this type, at least one, from the file into the program. Answers their length.
std::size_t TakeSegments(std::span<const std::uint8_t>& file, SegmentType type,
                         std::vector<std::uint8_t>& program) {
  constexpr std::size_t header_size = 6;
  const std::size_t start = program.size();
  Require(file.size() >= 2 && file[0] == s_segment_marker, "r.Get() == 0x80", "Could not parse PFB font");
  Require(file[1] == type && file.size() >= header_size,
          type == e_text ? "r.Get() == 0x01" : "r.Get() == 0x02", "Could not parse PFB font");
  while (file.size() >= header_size && file[0] == s_segment_marker && file[1] == type) {
    const std::size_t length = file[2] | file[3] << 8 | file[4] << 16 | std::uint32_t{file[5]} << 24;
    const auto segment = file.subspan(header_size, std::min(length, file.size() - header_size));
    program.insert(program.end(), segment.begin(), segment.end());
    file = file.subspan(header_size + segment.size());
  }
  return program.size() - start;
}

Type1Program ReadPFB(std::span<const std::uint8_t> file) {
  Type1Program program;
  program.length1 = TakeSegments(file, e_text, program.bytes);
  program.length2 = TakeSegments(file, e_binary, program.bytes);
  program.length3 = TakeSegments(file, e_text, program.bytes);
  return program;
}

// --- PFA: text

bool IsBlank(char c) { return c == ' ' || c == '\r' || c == '\n'; }

std::size_t FindEncryptedStart(std::string_view text) {
  constexpr std::string_view keyword = "currentfile eexec";
  std::size_t position = text.find(keyword);
  Require(position != text.npos, "ch != EOF", "Could not parse PFA font - section 1");
  position += keyword.size();
  for (int i = 0; i < 2 && position < text.size() && IsBlank(text[position]); ++i) ++position;
  return position;
}

// The trailer is 512 zeros in lines, and "cleartomark".
std::size_t FindEncryptedEnd(std::string_view text) {
  constexpr std::string_view keyword = "cleartomark";
  constexpr std::size_t max_keyword_distance = 1027, max_trailer_size = 39999;
  const char* const message = "Could not parse PFA font - section 3";
  std::size_t end = text.rfind(keyword);
  while (end != text.npos && end > 0 && !IsBlank(text[end - 1])) end = text.rfind(keyword, end - 1);
  Require(end != text.npos && end > 0 && text.size() - (end - 1) <= max_keyword_distance, "pos > -1028",
          message);

  int zeros = 512;
  for (--end;
       zeros > 0 && end > 0 && (text[end - 1] == '0' || text[end - 1] == '\r' || text[end - 1] == '\n');
       --end)
    zeros -= text[end - 1] == '0';
  while (zeros == 0 && end > 0 && IsBlank(text[end - 1])) --end;
  Require(text.size() - end < max_trailer_size, "pos > -40000", message);
  Require(zeros == 0, "zeros==0", message);
  return end;
}

Type1Program ReadPFA(std::span<const std::uint8_t> file) {
  const std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
  Require(text.starts_with("%!"), "r.Get() == '!'", "Could not parse PFA font");
  const std::size_t start = FindEncryptedStart(text), end = std::max(start, FindEncryptedEnd(text));
  return {{file.begin(), file.end()}, start, end - start, 0};
}

}  // namespace

Type1Program ReadType1Program(std::span<const std::uint8_t> file) {
  Require(!file.empty() && (file[0] == s_segment_marker || file[0] == '%'), "false",
          "Could not parse Type1 font");
  return file[0] == s_segment_marker ? ReadPFB(file) : ReadPFA(file);
}

}  // namespace flx::PDF::Fnt
