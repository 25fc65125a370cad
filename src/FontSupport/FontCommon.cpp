/*
 * Works on fonts in two ways: through FreeType faces, to choose a character map and look up
 * glyphs, and on the raw big-endian bytes, to cut one font out of a collection. FindUnicodeCharMap
 * goes through the kinds by preference and has FindCharMap look for each. FindGlyphOrSymbol reads
 * whichever map is selected, so a map has to be selected first. ExtractTtfFromTtc checks the
 * collection's header and leaves the rebuilding of the tables to CopyFont.
 */
#include "FontSupport/FontCommon.h"

#include <algorithm>
#include <cstring>

#include <freetype/freetype.h>
#include <freetype/ttnameid.h>
#include <freetype/tttags.h>

#include "Common/Exception.h"

namespace flx::FontSupport {

namespace {

CharMapKind GetKind(const FT_CharMapRec& map) {
  if (map.platform_id == TT_PLATFORM_APPLE_UNICODE) {
    // Variation selectors map no characters of their own, and FreeType refuses to select them.
    return map.encoding_id == TT_APPLE_ID_VARIANT_SELECTOR ? e_no_char_map : e_unicode_platform;
  }
  if (map.platform_id == TT_PLATFORM_MACINTOSH && map.encoding_id == TT_MAC_ID_ROMAN) return e_mac_roman;
  if (map.platform_id != TT_PLATFORM_MICROSOFT) return e_no_char_map;
  switch (map.encoding_id) {
    case TT_MS_ID_SYMBOL_CS:
      return e_windows_symbol;
    case TT_MS_ID_UNICODE_CS:
      return e_windows_unicode;
    case TT_MS_ID_SJIS:
      return e_windows_shift_jis;
    case TT_MS_ID_PRC:
      return e_windows_prc;
    case TT_MS_ID_BIG_5:
      return e_windows_big5;
    case TT_MS_ID_WANSUNG:
      return e_windows_wansung;
    case TT_MS_ID_UCS_4:
      return e_windows_ucs4;
    default:
      return e_no_char_map;
  }
}

// Bytes beyond the end count as zeros.
std::uint32_t ReadNumber(std::span<const std::uint8_t> bytes, std::uint64_t offset, int size = 4) {
  std::uint32_t number = 0;
  // The offset has 64 bits, so adding to a 32-bit number from a file can't wrap round and pass the
  // bounds check.
  for (int i = 0; i < size; ++i) number = number << 8 | (offset + i < bytes.size() ? bytes[offset + i] : 0);
  return number;
}

void WriteNumber(std::uint8_t* bytes, std::uint32_t number) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<std::uint8_t>(number >> (24 - 8 * i));
}

// The offset table of a font, and the fields of a table record.
constexpr std::size_t s_header_size = 12, s_record_size = 16;
constexpr std::size_t s_checksum_field = 4, s_offset_field = 8, s_length_field = 12;

// False when the tables aren't all there, or overlap so much that a small file would fill the memory.
bool CopyFont(std::span<const std::uint8_t> collection, std::uint64_t start,
              std::vector<std::uint8_t>& output) {
  // The number of tables has 16 bits, so this can't overflow. Ten tables end at 12 + 16 * 10 =
  // 172.
  const std::size_t records_end = s_header_size + s_record_size * ReadNumber(collection, start + 4, 2);
  // Must come before the copy of the records below, which reads this whole range.
  if (start + records_end > collection.size()) return false;
  std::vector<std::uint8_t> font;
  std::uint64_t size = records_end;
  // Adds up the table lengths, each rounded up to a multiple of 4: 5 bytes take 8.
  for (std::size_t record = s_header_size; record < records_end; record += s_record_size)
    size += (std::uint64_t{ReadNumber(collection, start + record + s_length_field)} + 3) / 4 * 4;
  // The lengths come from the file and may be far too large, so the reservation is capped at the
  // limit that the loop below enforces.
  font.reserve(std::min<std::uint64_t>(size, 2 * collection.size()));
  font.assign(collection.data() + start, collection.data() + start + records_end);
  for (std::size_t record = s_header_size; record < records_end; record += s_record_size) {
    // Offsets in a collection count from the start of the whole file, not of the font; that is why
    // the table is taken from the collection. They are read here before the new ones overwrite
    // them.
    const std::uint64_t offset = ReadNumber(font, record + s_offset_field);
    const std::uint64_t length = ReadNumber(font, record + s_length_field);
    // Tables may share bytes in a collection but are copied separately here, so the result can
    // outgrow its source; twice the size is the limit.
    if (offset + length > collection.size() || font.size() + length > 2 * collection.size()) return false;
    const auto table = collection.subspan(offset, length);
    WriteNumber(&font[record + s_checksum_field], CalcTableChecksum(table));
    // The end of the font is a multiple of 4 here, since 12 + 16n is one and each table is padded
    // below.
    WriteNumber(&font[record + s_offset_field], static_cast<std::uint32_t>(font.size()));
    font.insert(font.end(), table.begin(), table.end());
    font.resize((font.size() + 3) / 4 * 4);
  }
  // Set only on success, so a failure leaves the caller's output as it was.
  output = std::move(font);
  return true;
}

}  // namespace

int FindUnicodeCharMap(const FT_FaceRec* face, CharMapKind& kind) {
  // The order of preference, which differs from the order of the enum's values.
  for (const CharMapKind wanted :
       {e_windows_ucs4, e_windows_unicode, e_windows_wansung, e_windows_big5, e_windows_prc,
        e_windows_shift_jis, e_windows_symbol, e_unicode_platform, e_mac_roman}) {
    const int index = FindCharMap(face, wanted);
    if (index < 0) continue;
    kind = wanted;
    return index;
  }
  // Index 0 is no match here. Callers can tell by the kind alone.
  kind = e_no_char_map;
  return 0;
}

int FindCharMap(const FT_FaceRec* face, CharMapKind kind) {
  int index = -1;
  for (int i = 0; i < face->num_charmaps; ++i) {
    if (GetKind(*face->charmaps[i]) != kind) continue;
    if (kind == e_windows_ucs4) return i;
    index = i;
  }
  return index;
}

CharMapKind SelectUnicodeCharMap(FT_Face face) {
  CharMapKind kind = e_no_char_map;
  const int index = FindUnicodeCharMap(face, kind);
  // A face without maps gets index 0 as well, which would read past its empty list.
  if (face->num_charmaps > 0) FT_Set_Charmap(face, face->charmaps[index]);
  return kind;
}

bool HasOutlines(const FT_FaceRec* face) { return FT_IS_SCALABLE(face) && face->units_per_EM > 0; }

std::uint32_t FindGlyphOrSymbol(FT_Face face, std::uint32_t code) {
  // The plain code goes first. 0x41 is looked up as 0x41, 0xF041, 0xF141 and 0xF241 until one
  // gives a glyph other than 0.
  for (const FT_ULong offset : {0, 0xF000, 0xF100, 0xF200}) {
    if (const FT_UInt glyph = FT_Get_Char_Index(face, code + offset)) return glyph;
  }
  return 0;
}

// Fewer than four bytes are filled up with zeros and never match the tag.
bool IsFontCollection(std::span<const std::uint8_t> font) { return ReadNumber(font, 0) == TTAG_ttcf; }

void ExtractTtfFromTtc(std::span<const std::uint8_t> collection, std::vector<std::uint8_t>& output,
                       std::uint32_t font_index) {
  FLX_CHECK_WITH_TEXT(Common::Exception, IsFontCollection(collection), "tag == 'ttcf'",
                      "Font data does not have the TTCF tag.");
  const std::uint32_t majorVersion = ReadNumber(collection, 4, 2),
                      minorVersion = ReadNumber(collection, 6, 2);
  FLX_CHECK((majorVersion == 1 || majorVersion == 2) && minorVersion == 0,
            "TTC font data is in an unsupported version.");

  // A 4-byte offset for each font follows the 12-byte header, so that of font 2 is at 20. With 64
  // bits a huge index doesn't wrap.
  const std::uint64_t entry = s_header_size + 4 * std::uint64_t{font_index};
  const std::uint64_t start = ReadNumber(collection, entry);
  // The check of entry is needed although reading past the end is harmless: the zero read there
  // would pass for an offset to the start of the file. CopyFont comes last, once the header is
  // known to lie within the data.
  const bool foundTargetFont = font_index < ReadNumber(collection, 8) && entry + 4 <= collection.size() &&
                               start + s_header_size <= collection.size() &&
                               CopyFont(collection, start, output);
  FLX_CHECK(foundTargetFont, "Error: Did not find desired font in TTC data");
}

std::uint32_t CalcTableChecksum(std::span<const std::uint8_t> table) {
  std::uint32_t sum = 0;
  // A last group of fewer than four bytes counts as if padded with zeros, which agrees with the
  // padding in CopyFont. The sum wraps at 32 bits, as TrueType checksums do.
  for (std::size_t offset = 0; offset < table.size(); offset += 4) sum += ReadNumber(table, offset);
  return sum;
}

bool IsTrickyFontName(const char* name) {
  constexpr const char* tricky_names[] = {"DFKaiSho-SB",    "DFKaiShu", "DFKai-SB", "HuaTianKaiTi?",
                                          "HuaTianSongTi?", "MingLiU",  "PMingLiU", "MingLi43",
                                          "+ATC",           "HSMincho"};
  // Finds the name anywhere and minds case, so a subset's name such as "ABCDEF+MingLiU" matches
  // too.
  return name && std::any_of(std::begin(tricky_names), std::end(tricky_names),
                             [&](const char* tricky) { return std::strstr(name, tricky); });
}

}  // namespace flx::FontSupport
