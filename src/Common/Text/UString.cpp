/*
 * Converts between UTF-16 strings and the byte encodings of PDF files. Three tables built at
 * compile time map each byte to a unit; reading indexes them directly, while writing goes back
 * through a search of the same tables, so the two directions agree. Both constructor input and its
 * encoding go through one function that chooses the decoder. ConvertToPDFText prefers one byte per
 * unit and falls back to marked UTF-16 when the text couldn't be read back from PDFDocEncoding.
 */
#include "Common/Text/UString.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <ostream>
#include <stdexcept>

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "Common/Text/ValidUTF8.h"

namespace flx {
namespace {

using ByteTable = std::array<char16_t, 256>;

// Puts the units into consecutive entries from the first one on and leaves the others of the given
// table as they were.
constexpr ByteTable MakeTable(char16_t first, std::initializer_list<char16_t> units, ByteTable table) {
  for (const char16_t unit : units) table[first++] = unit;
  return table;
}

constexpr ByteTable MakeLatin1() {
  ByteTable table{};
  // The counter has 16 bits because it must reach 256 for the loop to end.
  for (char16_t byte = 0; byte < 256; ++byte) table[byte] = byte;
  return table;
}

constexpr ByteTable MakePDFDoc() {
  ByteTable table = MakeLatin1();
  // U+FFFD marks bytes without a character. Byte 0 keeps its zero, and tab, line feed and carriage
  // return stand for themselves.
  for (char16_t byte = 1; byte < 0x18; ++byte) {
    if (byte != '\t' && byte != '\n' && byte != '\r') table[byte] = 0xFFFD;
  }
  table[0x7F] = table[0xAD] = 0xFFFD;
  table = MakeTable(0x18, {0x02D8, 0x02C7, 0x02C6, 0x02D9, 0x02DD, 0x02DB, 0x02DA, 0x02DC}, table);
  // These 33 units run from 0x80 to 0xA0, one beyond the WinAnsi list, so byte 0xA0 is the euro
  // sign here and not a no-break space.
  return MakeTable(0x80,
                   {0x2022, 0x2020, 0x2021, 0x2026, 0x2014, 0x2013, 0x0192, 0x2044, 0x2039, 0x203A, 0x2212,
                    0x2030, 0x201E, 0x201C, 0x201D, 0x2018, 0x2019, 0x201A, 0x2122, 0xFB01, 0xFB02, 0x0141,
                    0x0152, 0x0160, 0x0178, 0x017D, 0x0131, 0x0142, 0x0153, 0x0161, 0x017E, 0xFFFD, 0x20AC},
                   table);
}

constexpr ByteTable MakeWinAnsi() {
  return MakeTable(0x80,
                   {0x20AC, 0xFFFD, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
                    0x2039, 0x0152, 0xFFFD, 0x017D, 0xFFFD, 0xFFFD, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
                    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0xFFFD, 0x017E, 0x0178},
                   MakeLatin1());
}

constexpr ByteTable s_latin1 = MakeLatin1();
constexpr ByteTable s_pdfdoc = MakePDFDoc();
constexpr ByteTable s_winansi = MakeWinAnsi();

struct Mapping {
  char16_t unit;
  std::uint8_t byte;
};

// The PDFDocEncoding bytes whose characters lie beyond U+00FF, by character.
constexpr auto s_pdfdoc_specials = [] {
  // The size must match the table: 8 characters from 0x18 to 0x1F, 31 from 0x80 to 0x9E and the
  // one at 0xA0. With fewer, zero entries would remain and sort to the front; with more, this
  // wouldn't compile.
  std::array<Mapping, 40> mappings{};
  std::size_t count = 0;
  for (int byte = 0; byte < 256; ++byte) {
    if (s_pdfdoc[byte] > 0xFF && s_pdfdoc[byte] != 0xFFFD) {
      mappings[count++] = {s_pdfdoc[byte], static_cast<std::uint8_t>(byte)};
    }
  }
  // ToPDFDocEncodingByte does a binary search and depends on this order.
  std::sort(mappings.begin(), mappings.end(), [](Mapping a, Mapping b) { return a.unit < b.unit; });
  return mappings;
}();

std::size_t CheckedLength(std::size_t length) {
  if (length > std::u16string().max_size()) throw std::length_error("string too long");
  return length;
}

// Text ends at a NUL byte, but the string keeps its length.
void AssignThroughTable(std::u16string& target, const std::uint8_t* bytes, std::size_t length,
                        const ByteTable& table) {
  // The target must come in empty, because resize fills only new units with zero. The bytes "ab",
  // NUL, "c" then give four units, the last two zero.
  target.resize(CheckedLength(length));
  for (std::size_t i = 0; i < length && bytes[i] != 0; ++i) target[i] = table[bytes[i]];
}

// Here a zero unit ends the text.
void AssignUTF16(std::u16string& target, const std::uint8_t* bytes, std::size_t length, bool big_endian) {
  // An odd last byte is dropped: five bytes make two units.
  target.resize(length / 2);
  for (std::size_t i = 0; i < target.size(); ++i, bytes += 2) {
    const int unit = big_endian ? bytes[0] << 8 | bytes[1] : bytes[1] << 8 | bytes[0];
    if (unit == 0) break;
    target[i] = static_cast<char16_t>(unit);
  }
}

// PDF texts may name the language of what follows, as in "ESC enUS ESC", also within a word.
void RemoveLanguages(std::u16string& text) {
  constexpr char16_t escape = 0x1B;
  constexpr std::size_t longest = 8;
  std::u16string_view rest = text;
  std::u16string plain;
  for (std::size_t start = rest.find(escape); start != rest.npos; start = rest.find(escape)) {
    // The size counts the units between two escapes, so a closing one is found after up to 8
    // units. For "ESC enUS ESC" it is 4, and 4 + 2 units are removed.
    const std::size_t size = rest.substr(start + 1, longest + 1).find(escape);
    // One alone stays.
    plain += rest.substr(0, size == rest.npos ? start + 1 : start);
    rest.remove_prefix(size == rest.npos ? start + 1 : start + size + 2);
  }
  // The rest is a view of the text, which may therefore change only after the plain copy is
  // complete.
  if (rest.size() < text.size()) text = plain.append(rest);
}

bool StartsWith(const std::uint8_t* bytes, std::size_t length, int first, int second) {
  return length >= 2 && bytes[0] == first && bytes[1] == second;
}

// Texts of PDF files are read whole, whatever their writers did.
void AssignMarkedUTF8(std::u16string& target, const char* bytes, std::size_t length) {
  const std::string text = ToValidUTF8({bytes, length});
  Uni::ToUTF16Native(text.data(), text.size(), target);
}

// The top six bits tell the halves apart: 0xD800 to 0xDBFF come first in a pair, 0xDC00 to 0xDFFF
// second.
bool IsHighSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xD800; }
bool IsLowSurrogate(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }

// Whether the text can be read back from PDFDocEncoding.
bool FitsPDFDocEncoding(const std::u16string& text) {
  // The bytes of these would be taken for the marks of UTF-16 and UTF-8.
  for (const std::u16string_view mark : {u"\u00FE\u00FF", u"\u00FF\u00FE", u"\u00EF\u00BB\u00BF"}) {
    if (text.starts_with(mark)) return false;
  }
  // A zero unit has no byte by this test, so a text that contains one is written as UTF-16.
  return std::all_of(text.begin(), text.end(),
                     [](char16_t unit) { return Uni::ToPDFDocEncodingByte(unit) > 0; });
}

}  // namespace

// Replaces the target's content, decoding as the encoding says. A null address is accepted only
// with length 0. The target is cleared before the checks, so it is left empty when one of them
// fails.
static void IMPL_FLX_UStringAssignAscii(std::u16string& target, const char* buf, std::ptrdiff_t buf_sz,
                                        UString::SourceEncoding encoding) {
  target.clear();
  // Empty strings of PDF files have no address.
  if (!buf && buf_sz == 0) return;
  FLX_CHECK(buf, "");
  // Only these two encodings may leave the length to the NUL byte; for the others -1 fails the
  // check below.
  if (buf_sz == -1 && (encoding == UString::e_bytes || encoding == UString::e_utf8)) {
    buf_sz = static_cast<std::ptrdiff_t>(std::strlen(buf));
  }
  FLX_CHECK(buf_sz>-1, "Buffer size is negative");

  const auto* bytes = reinterpret_cast<const std::uint8_t*>(buf);
  const auto length = static_cast<std::size_t>(buf_sz);
  switch (encoding) {
    case UString::e_bytes:
    case UString::e_bytes_counted:
      return AssignThroughTable(target, bytes, length, s_latin1);
    case UString::e_pdfdoc:
      return AssignThroughTable(target, bytes, length, s_pdfdoc);
    case UString::e_winansi:
      return AssignThroughTable(target, bytes, length, s_winansi);
    case UString::e_pdftext:
      // The marks decide, and only text without one is taken as PDFDocEncoding.
      if (const bool is_big_endian = StartsWith(bytes, length, 0xFE, 0xFF);
          is_big_endian || StartsWith(bytes, length, 0xFF, 0xFE)) {
        AssignUTF16(target, bytes + 2, length - 2, is_big_endian);
      } else if (std::string_view(buf, length).starts_with("\xEF\xBB\xBF")) {
        AssignMarkedUTF8(target, buf + 3, length - 3);
      } else {
        // No languages are removed here, since byte 0x1B is a character of its own in this
        // encoding, U+02D9.
        return AssignThroughTable(target, bytes, length, s_pdfdoc);
      }
      return RemoveLanguages(target);
    case UString::e_utf16be: {
      // The mark may be missing, and the order is big-endian either way. Language escapes stay in
      // the text.
      const std::size_t mark = StartsWith(bytes, length, 0xFE, 0xFF) ? 2 : 0;
      return AssignUTF16(target, bytes + mark, length - mark, true);
    }
    case UString::e_utf8:
      return Uni::ToUTF16Native(buf, length, target);
  }
}

UString::UString(const char16_t* units, std::size_t count) : m_units(units, CheckedLength(count)) {}

UString::UString(const char* bytes, std::ptrdiff_t length, SourceEncoding encoding) {
  IMPL_FLX_UStringAssignAscii(m_units, bytes, length, encoding);
}

UString UString::SubStr(std::int32_t start, std::int32_t count) const {
  // A start equal to the length is allowed and gives an empty string. A count that reaches past
  // the end is cut, and a negative one takes all the rest.
  if (start < 0 || static_cast<std::size_t>(start) > Length()) {
    throw std::out_of_range("invalid string position");
  }
  return UString(m_units.substr(start, count < 0 ? std::u16string::npos : count));
}

void UString::AssignUnits(const char16_t* units, std::ptrdiff_t count) {
  // A negative count means that the units end at a zero unit.
  if (count < 0) {
    m_units.assign(units);
  } else {
    m_units.assign(units, CheckedLength(count));
  }
}

void UString::ToLower() {
  // Each unit is replaced on its own, so the length never changes.
  for (char16_t& unit : m_units) unit = static_cast<char16_t>(unit - Uni::UpperToLowerOffset(unit));
}

// Writes units from 0x80 on as \U and four hexadecimal digits, so U+00E9 becomes "\U00E9". Returns
// the number of bytes written and adds no NUL byte.
std::size_t UString::ConvertToAscii(char* output, std::size_t capacity) const {
  static constexpr char digits[] = "0123456789ABCDEF";
  std::size_t written = 0;
  for (const char16_t unit : m_units) {
    const std::size_t needed = unit < 0x80 ? 1 : 6;
    // Stops before a piece that doesn't fit whole, so no escape is ever cut. What is written never
    // exceeds the capacity, which keeps the subtraction from wrapping.
    if (capacity - written < needed) break;
    if (unit < 0x80) {
      output[written] = static_cast<char>(unit);
    } else {
      const char piece[] = {
          '\\', 'U', digits[unit >> 12], digits[unit >> 8 & 15], digits[unit >> 4 & 15], digits[unit & 15]};
      std::memcpy(output + written, piece, sizeof piece);
    }
    written += needed;
  }
  return written;
}

std::string UString::ConvertToAscii() const {
  const auto escaped =
      std::count_if(m_units.begin(), m_units.end(), [](char16_t unit) { return unit >= 0x80; });
  // An escaped unit takes 6 bytes in place of 1, hence 5 more for each. The size is exact, so the
  // call below never stops early.
  std::string ascii(m_units.size() + 5 * escaped, '\0');
  ConvertToAscii(ascii.data(), ascii.size());
  return ascii;
}

std::string UString::ConvertToUtf8() const {
  std::string bytes;
  Uni::FromUTF16Native(m_units.data(), m_units.size(), bytes);
  return bytes;
}

std::size_t UString::ConvertToUtf8(char* output, std::size_t capacity) const {
  const std::string bytes = ConvertToUtf8();
  // Without an output this is the size needed. Otherwise the bytes are cut at the capacity,
  // possibly within a character, and no NUL byte follows.
  return output ? bytes.copy(output, capacity) : bytes.size();
}

std::u32string UString::ConvertToUtf32() const {
  static constexpr char32_t unreadable = 0x81;
  std::u32string text;
  // A unit yields at most one character, so this is enough.
  text.reserve(m_units.size());
  for (std::size_t i = 0; i < m_units.size(); ++i) {
    const char16_t unit = m_units[i];
    // A low surrogate without a high one before it also goes this way and is copied unchanged.
    if (!IsHighSurrogate(unit)) {
      text += unit;
      continue;
    }
    // What follows goes with the surrogate, also when it can't be its other half.
    const char16_t low = ++i < m_units.size() ? m_units[i] : u'\0';
    // The constant removes both surrogate bases and adds 0x10000 in one step: 0xD83D and 0xDE00
    // give 0x360F400 + 0xDE00 - 0x35FDC00 = 0x1F600.
    text += IsLowSurrogate(low) ? (char32_t{unit} << 10) + low - 0x35FDC00 : unreadable;
  }
  return text;
}

// Returns the number of bytes written or, without an output, the number needed. A short capacity
// cuts the text at a whole unit.
std::size_t UString::ConvertToPDFText(std::uint8_t* output, std::size_t capacity) const {
  if (FitsPDFDocEncoding(m_units)) {
    if (!output) return m_units.size();
    const std::size_t count = std::min(m_units.size(), capacity);
    for (std::size_t i = 0; i < count; ++i) {
      output[i] = static_cast<std::uint8_t>(Uni::ToPDFDocEncodingByte(m_units[i]));
    }
    return count;
  }

  // Two bytes for each unit and two for the mark, so three units take 8.
  const std::size_t full_size = 2 * m_units.size() + 2;
  if (!output) return full_size;
  // Without room for the mark nothing is written; this also keeps the loop bound below from
  // wrapping.
  if (capacity < 2) return 0;
  *output++ = 0xFE;
  *output++ = 0xFF;
  // An odd capacity is rounded down so that no unit is halved: 7 gives 6 bytes, the mark and two
  // units.
  const std::size_t written = std::min(full_size, capacity & ~std::size_t{1});
  for (std::size_t i = 0; i < written / 2 - 1; ++i) {
    *output++ = static_cast<std::uint8_t>(m_units[i] >> 8);
    *output++ = static_cast<std::uint8_t>(m_units[i]);
  }
  return written;
}

std::ostream& operator<<(std::ostream& stream, const UString& text) {
  return stream << text.ConvertToAscii();
}

int Uni::ToWinAnsiByte(char16_t unit) {
  // Up to U+00FF a unit has a byte only if the table maps that byte to itself, which rules out
  // 0x80 to 0x9F.
  if (unit <= 0xFF) return s_winansi[unit] == unit ? unit : -1;
  const auto first = s_winansi.begin() + 0x80, last = first + 0x20;
  // U+FFFD fills the unused entries, so a search for it would wrongly return 0x81.
  const auto found = unit == 0xFFFD ? last : std::find(first, last, unit);
  return found == last ? -1 : static_cast<int>(found - s_winansi.begin());
}

int Uni::ToPDFDocEncodingByte(char16_t unit) {
  if (unit >= 0x20 && unit < 0x7F) return unit;
  // Zero is refused although the table maps it to itself, because reading ends at a NUL byte.
  if (unit <= 0xFF) return unit != 0 && unit != 0x80 && s_pdfdoc[unit] == unit ? unit : -1;
  const auto* found =
      std::lower_bound(s_pdfdoc_specials.begin(), s_pdfdoc_specials.end(), unit,
                       [](Mapping mapping, char16_t sought) { return mapping.unit < sought; });
  // The search stops at the first unit that isn't smaller, which may be a different one. U+20AC is
  // found and gives 0xA0, while U+FFFD was left out of the list and gives -1.
  return found != s_pdfdoc_specials.end() && found->unit == unit ? found->byte : -1;
}

}  // namespace flx
