/*
 * Builds containers of packed font data in memory and checks what the reader finds in them and
 * what it refuses. MakeContainer joins three records, the index, the names and the chunks; Record
 * adds length, padding and checksum to each, and Pack makes the chunks. One test reads bytes that
 * are written out in full and so doesn't depend on these helpers. The last one packs a real font
 * and looks it up through two font providers.
 */
#include "Layout/Fonts/ChunkedFileContainer.h"

#include <fstream>
#include <iterator>
#include <map>
#include <string>

#include <gtest/gtest.h>
#include <lzma.h>
#include <zlib.h>

#include "Common/Exception.h"
#include "Common/HexBytes.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeFace.h"
#include "FontSupport/TestFonts.h"
#include "Layout/Fonts/PackedFontLibrary.h"

namespace flx::Layout {
namespace {

using PDF::GetFailure;

// Four bytes, the lowest first: 3 becomes 03 00 00 00. Higher bits are dropped.
std::string Number(std::size_t value) {
  std::string bytes;
  for (int shift = 0; shift < 32; shift += 8) bytes += static_cast<char>(value >> shift);
  return bytes;
}

// Length and checksum cover the data alone, not the padding. The negated unsigned size modulo 4 is
// the number of bytes missing to a multiple of 4: 3 for a size of 1, none for 8. The filler is "?"
// here and zero in the file written by hand, and the reader has to accept both.
std::string Record(const std::string& data) {
  const auto* const bytes = reinterpret_cast<const Bytef*>(data.data());
  return Number(data.size()) + data + std::string(-data.size() % 4, '?') +
         Number(crc32(0, bytes, data.size()));
}

// A chunk of this method: 0 stored, 1 Flate, 2 LZMA.
std::string Pack(int method, const std::string& data) {
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(data.data());
  // Very short data grows when it is packed, hence the room to spare.
  std::string packed(data.size() + 1000, 0);
  auto* const output = reinterpret_cast<std::uint8_t*>(packed.data());
  if (method == 0) return std::string(1, 0) + data;
  if (method == 1) {
    // Holds the room in the buffer before the call and the packed size after it.
    uLongf size = packed.size();
    EXPECT_EQ(compress(output, &size, bytes, data.size()), Z_OK);
    return '\1' + packed.substr(0, size);
  }
  lzma_options_lzma options;
  lzma_lzma_preset(&options, LZMA_PRESET_DEFAULT);
  const lzma_filter filters[] = {{LZMA_FILTER_LZMA1, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
  // The raw encoder appends at this position and moves it on. The first 5 bytes are left for the
  // properties, which a decoder needs because raw LZMA data has no header of its own.
  std::size_t size = 5;
  EXPECT_EQ(lzma_properties_encode(filters, output), LZMA_OK);
  EXPECT_EQ(lzma_raw_buffer_encode(filters, nullptr, bytes, data.size(), output, &size, packed.size()),
            LZMA_OK);
  return '\2' + packed.substr(0, size);
}

// The chunk offset counts bytes in the packed chunks, while offset and length apply to the chunk
// once it is unpacked.
struct Entry {
  std::string name;
  std::size_t chunk_offset, offset, length;
};

std::string MakeContainer(const std::vector<Entry>& entries, const std::string& chunks) {
  std::string index, names;
  for (const Entry& entry : entries) {
    // The size of the names so far is where this name will begin, so it has to be read before the
    // name is appended.
    index += Number(names.size()) + Number(entry.chunk_offset) + Number(entry.offset) + Number(entry.length);
    names += entry.name + '\0';
  }
  return Record(index) + Record(names) + Record(chunks);
}

TEST(ChunkedFileContainer, ReadsAFileWrittenOutByHand) {
  // One item "n" with the data "abc" in a stored chunk.
  const std::vector<std::uint8_t> file = HexBytes(
      "10000000 00000000 00000000 00000000 03000000 BBE40EFE"
      "02000000 6E000000 D654A7BA"
      "04000000 00616263 CC4721EB");
  ChunkedFileContainer container(file);
  const auto item = container.FindItem("n");
  EXPECT_EQ(std::string(item.begin(), item.end()), "abc");
}

TEST(ChunkedFileContainer, FindsItems) {
  const std::string stored = Pack(0, "first"), flate = Pack(1, "secondthird"), lzma = Pack(2, "fourth");
  const std::size_t flate_start = stored.size(), lzma_start = flate_start + flate.size();
  // "second" and "third" share one chunk, at 0 and at 6. Of two entries named "twice" the later
  // one counts: bytes 1 and 2 of "fourth", "ou". "short" asks for bytes 4 to 6 of a chunk that has
  // 6, and gets nothing instead of a part.
  const std::string file = MakeContainer({{"stored", 0, 0, 5},
                                          {"twice", 0, 0, 1},
                                          {"second", flate_start, 0, 6},
                                          {"third", flate_start, 6, 5},
                                          {"fourth", lzma_start, 0, 6},
                                          {"twice", lzma_start, 1, 2},
                                          {"short", lzma_start, 4, 3},
                                          {"empty", 0, 0, 0}},
                                         stored + flate + lzma);
  ChunkedFileContainer container(BytesOf(file));
  const std::map<std::string_view, std::string> items = {
      {"stored", "first"}, {"second", "second"}, {"third", "third"}, {"fourth", "fourth"},
      {"twice", "ou"},     {"short", ""},        {"empty", ""},      {"missing", ""}};
  for (const auto& [name, data] : items) {
    // An item that is missing looks the same as an empty one.
    const auto item = container.FindItem(name);
    EXPECT_EQ(std::string(item.begin(), item.end()), data) << name;
  }
}

TEST(ChunkedFileContainerHostile, IsRefused) {
  const std::string good = MakeContainer({{"n", 0, 0, 3}}, Pack(0, "abc"));
  const std::string crc = "CRC check failed, bad chunked data";
  const std::string format = "unexpected data: compressed chunks not in correct format";
  // Just the changed byte leaves all lengths and offsets intact and so gets the message about the
  // checksum. The others point outside the data, or don't fill it exactly.
  const struct {
    const char* name;
    std::string file, message;
  } cases[] = {
      {"empty", "", format},
      {"changed byte", std::string(good).replace(good.find("abc"), 1, "x"), crc},
      {"bytes behind the end", good + "1234", format},
      {"cut", good.substr(0, good.size() - 1), format},
      {"length", Number(0xFFFFFFFF) + good.substr(4), format},
      {"chunk offset", MakeContainer({{"n", 99, 0, 3}}, Pack(0, "abc")), format},
      {"name without end", Record(std::string(16, 0)) + Record("n") + Record(""), format},
      {"name offset", Record(Number(7) + std::string(12, 0)) + Record("n") + Record(""), format},
  };
  // The intact file has to pass, or the refusals below would prove nothing.
  EXPECT_EQ(GetFailure([&] { ChunkedFileContainer container(BytesOf(good)); }), "");
  for (const auto& c : cases)
    EXPECT_EQ(GetFailure([&] { ChunkedFileContainer container(BytesOf(c.file)); }), c.message) << c.name;
  // The place of an item within its chunk is no reason to refuse the file. It is checked on
  // lookup, where offset and length add up to more than 32 bits can hold.
  const std::string huge = MakeContainer({{"n", 0, 0xFFFFFFFF, 0xFFFFFFFF}}, Pack(1, "abc"));
  EXPECT_TRUE(ChunkedFileContainer(BytesOf(huge)).FindItem("n").empty());
}

TEST(PackedFontLibrary, FindsFontsByStyleAndSubstitute) {
  std::ifstream input(s_liberation_sans, std::ios::binary);
  const std::string font{std::istreambuf_iterator<char>(input), {}};
  const std::string file = MakeContainer({{"Liberation Sans Bold", 0, 0, font.size()}}, Pack(1, font));
  ChunkedFileContainer container(BytesOf(file));
  FT::FreeTypeLibrary library;
  // This one also answers for families that the packed font can stand in for, in upper or lower
  // case, while the other wants the family itself. The start of a name, "Aria", is enough for
  // neither.
  PluginFontProvider plugin(container, library);
  BoxFontLibrary packed(container, library);
  const struct {
    const char* family;
    bool is_in_plugin, is_packed;
  } cases[] = {{"Liberation Sans", true, true},
               {"Arial Narrow", true, false},
               {"ARIAL", true, false},
               {"Aria", false, false}};
  for (const auto& c : cases) {
    FontSupport::FontRequest request;
    request.AssignName(c.family);
    // The style is part of the item's name, so the request has to be bold to match "Liberation
    // Sans Bold".
    request.SetStyle(FontSupport::FontRequest::e_bold);
    EXPECT_EQ(plugin.FindFont(request, 640, 72) != nullptr, c.is_in_plugin) << c.family;
    EXPECT_EQ(packed.FindFont(request, 640, 72) != nullptr, c.is_packed) << c.family;
  }
}

}  // namespace
}  // namespace flx::Layout
