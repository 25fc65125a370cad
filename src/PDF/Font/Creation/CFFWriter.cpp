/*
 * Encodes glyph outlines as a CFF font program, a byte vector ready to embed or to save. AddGlyph
 * turns one outline at a time into a charstring, files it by CID and widens the bounding box that
 * all glyphs share. Write and WriteNameKeyed then put header, indexes, dictionaries and tables
 * around the collected charstrings, so every glyph, number 0 among them, has to be added first.
 * The dictionaries name the places of tables that come after them, which is why both methods
 * assemble the program twice.
 */
#include "PDF/Font/Creation/CFFWriter.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <iterator>
#include <span>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Base/PathData.h"
#include "PDF/Font/GlyphOutline.h"

// The format is that of Adobe's Technical Notes 5176 and 5177.
namespace flx::PDF::Fnt {

namespace {

using Bytes = std::vector<std::uint8_t>;

// Those above 0xFF take two bytes.
enum Operator : std::uint16_t {
  // In charstrings.
  e_rlineto = 5,
  e_rrcurveto = 8,
  e_endchar = 14,
  e_rmoveto = 21,
  e_add = 0x0C0A,
  e_mul = 0x0C18,
  // In the top and font dictionaries.
  e_font_bbox = 5,
  e_charset = 15,
  e_char_strings = 17,
  e_private = 18,
  e_font_matrix = 0x0C07,
  e_ros = 0x0C1E,
  e_cid_font_version = 0x0C1F,
  e_cid_count = 0x0C22,
  e_fd_array = 0x0C24,
  e_fd_select = 0x0C25,
  e_font_name = 0x0C26,
  // In the private dictionary.
  e_blue_values = 6,
  e_other_blues = 7,
  e_family_blues = 8,
  e_family_other_blues = 9,
  e_std_hw = 10,
  e_std_vw = 11,
};

// Our own strings follow the 391 that the format knows.
enum StringId { e_font_name_id = 391, e_family_name_id, e_registry_id, e_ordering_id };

void Append(Bytes& output, std::span<const std::uint8_t> bytes) {
  output.insert(output.end(), bytes.begin(), bytes.end());
}

// Shifts out the lowest bytes of the value, the highest of them first. Negative numbers arrive
// sign-extended to 64 bits and so keep their two's complement: -2 in two bytes gives FF FE.
void AppendBigEndian(Bytes& output, std::uint64_t value, int size) {
  while (size-- > 0) output.push_back(static_cast<std::uint8_t>(value >> 8 * size));
}

// The high byte of a long operator is the escape 0C: e_mul goes out as 0C 18.
void AppendOperator(Bytes& output, Operator op) { AppendBigEndian(output, op, op > 0xFF ? 2 : 1); }

// The same in charstrings and dictionaries.
void AppendShort(Bytes& output, std::int16_t value) {
  // Computed as an int, so that -32768 has a magnitude too.
  const int magnitude = std::abs(value);
  if (magnitude <= 107) {
    output.push_back(value + 139);
  } else if (magnitude <= 1131) {
    // Adding to 247 * 256 lets the high part of the number spill into the first byte. 1000 leaves
    // 892, which is 3 * 256 + 124, and gives the bytes 250 and 124; -1000 gives 254 and 124.
    AppendBigEndian(output, (value > 0 ? 247 : 251) * 256 + magnitude - 108, 2);
  } else {
    output.push_back(28);
    AppendBigEndian(output, value, 2);
  }
}

// Picks the shortest form that holds the value: a whole number, a fixed-point number with 16 bits
// of fraction, or a small calculation that the reader of the charstring carries out.
void AppendCharstringNumber(Bytes& output, double value) {
  if (value >= -32768 && value < 32768) {
    const auto whole = static_cast<std::int16_t>(value);
    if (whole == value) return AppendShort(output, whole);
    output.push_back(255);
    // The range check above keeps the product within 32 bits. 0.5 becomes 32768, that is 00 00 80
    // 00.
    return AppendBigEndian(output, static_cast<std::int32_t>(value * 65536), 4);
  }
  // Larger numbers must be computed.
  constexpr std::int16_t factor = 1024;
  // 40000 becomes "39 1024 mul 64 add". Rounding down keeps the rest from being negative: -40000
  // gives -40 and a rest of 960. A quotient that doesn't fit is saturated, and the clipped rest
  // always fits the range above, so the recursion goes one level deep.
  const auto quotient = Common::SaturatedInteger<std::int16_t>(std::floor(value / factor));
  AppendShort(output, quotient);
  AppendShort(output, factor);
  AppendOperator(output, e_mul);
  AppendCharstringNumber(output, Common::Clip(value - quotient * factor, 0, factor));
  AppendOperator(output, e_add);
}

// Writes the decimal text of the number with up to six significant digits, two characters to a
// byte. 0.001 gives the nibbles 0 A 0 0 1 F behind the leading 30.
void AppendDictReal(Bytes& output, double value) {
  char buffer[32];
  const std::string_view text(
      buffer, std::to_chars(buffer, std::end(buffer), value, std::chars_format::general, 6).ptr);
  Bytes nibbles;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // The sign behind the e is part of the same nibble, hence the extra step forward: 1e-05
    // becomes 1 C 0 5.
    if (text[i] == 'e')
      nibbles.push_back(text[++i] == '-' ? 0xC : 0xB);
    else
      nibbles.push_back(text[i] == '.' ? 0xA : text[i] == '-' ? 0xE : text[i] - '0');
  }
  // F ends the number and must occur at least once, so the size is rounded up to the next even
  // number above it: five nibbles get one F, four get two.
  nibbles.resize(nibbles.size() / 2 * 2 + 2, 0xF);
  output.push_back(30);
  for (std::size_t i = 0; i < nibbles.size(); i += 2) output.push_back(nibbles[i] << 4 | nibbles[i + 1]);
}

// Takes five bytes whatever the value is, which AppendOffsetEntry relies on.
void AppendDictLong(Bytes& output, std::int64_t value) {
  output.push_back(29);
  AppendBigEndian(output, value, 4);
}

void AppendDictNumber(Bytes& output, double value) {
  if (const auto small = Common::CheckedInteger<std::int16_t>(value)) return AppendShort(output, *small);
  if (const auto large = Common::CheckedInteger<std::int32_t>(value)) return AppendDictLong(output, *large);
  AppendDictReal(output, value);
}

// Operands stand before their operator in a dictionary, the reverse of a usual key and value.
void AppendEntry(Bytes& dict, std::initializer_list<double> operands, Operator key) {
  for (const double operand : operands) AppendDictNumber(dict, operand);
  AppendOperator(dict, key);
}

// Always in the long form, so that the size of a dictionary doesn't depend on where things lie.
void AppendOffsetEntry(Bytes& dict, std::size_t offset, Operator key) {
  AppendDictLong(dict, static_cast<std::int64_t>(offset));
  AppendOperator(dict, key);
}

// Each value is written as its difference from the one before: -16, 0, 424 goes out as -16, 16,
// 424.
void AppendDeltaEntry(Bytes& dict, std::initializer_list<int> values, Operator key) {
  int previous = 0;
  for (const int value : values) AppendDictNumber(dict, value - std::exchange(previous, value));
  AppendOperator(dict, key);
}

using Charstrings = std::map<std::uint16_t, Bytes>;

// These two let MakeIndex take a plain list as well as the map of charstrings.
const Bytes& GetBytes(const Bytes& item) { return item; }
const Bytes& GetBytes(const Charstrings::value_type& item) { return item.second; }

// An index is a count, the size of an offset, one offset more than there are items, and then the
// data. The count has two bytes, so callers must not pass more than 65535 items. An empty index is
// the count alone.
template <class Items>
Bytes MakeIndex(const Items& items) {
  constexpr int offset_size = 4;
  Bytes index;
  AppendBigEndian(index, items.size(), 2);
  if (items.empty()) return index;
  index.push_back(offset_size);
  // Offsets count from the byte before the data, so the first is 1. Items of 3 and 5 bytes give 1,
  // 4 and 9, the last marking the end.
  std::size_t offset = 1;
  AppendBigEndian(index, offset, offset_size);
  for (const auto& item : items) AppendBigEndian(index, offset += GetBytes(item).size(), offset_size);
  index.reserve(index.size() + offset);
  for (const auto& item : items) Append(index, GetBytes(item));
  return index;
}

Bytes ToBytes(std::string_view text) { return {text.begin(), text.end()}; }

// The first glyph always has CID 0.
Bytes MakeCharset(const Charstrings& charstrings) {
  Bytes charset = {0};
  // MakeIndex walks the same map in the same order, so the CIDs listed here line up with the
  // charstrings. CIDs 0, 5 and 9 become glyphs 0, 1 and 2, and the table lists 5 and 9. The map
  // must not be empty, or there is nothing to step over.
  for (auto entry = std::next(charstrings.begin()); entry != charstrings.end(); ++entry)
    AppendBigEndian(charset, entry->first, 2);
  return charset;
}

// One range: all glyphs have font dictionary 0.
Bytes MakeFDSelect(std::size_t glyph_count) {
  // Format 3, a count of one range, its first glyph 0 and its dictionary 0. The glyph count that
  // follows closes the range.
  Bytes select = {3, 0, 1, 0, 0, 0};
  AppendBigEndian(select, glyph_count, 2);
  return select;
}

// The alignment zones and stem widths are the same for every font; none is taken from the
// outlines.
Bytes MakePrivateDict() {
  Bytes dict;
  AppendDeltaEntry(dict, {-16, 0, 424, 438, 656, 670, 676, 692, 738, 746}, e_blue_values);
  AppendDeltaEntry(dict, {-244, -244, 260, 266, 400, 400}, e_other_blues);
  AppendDeltaEntry(dict, {-16, 0, 416, 428, 646, 658, 676, 692, 732, 742}, e_family_blues);
  AppendDeltaEntry(dict, {-242, -242, 256, 263, 394, 394}, e_family_other_blues);
  AppendEntry(dict, {36}, e_std_hw);
  AppendEntry(dict, {136}, e_std_vw);
  return dict;
}

// Where the tables lie that dictionaries refer to.
struct Layout {
  // Offsets from the start of the program. They are 0 until the first pass has placed the tables.
  // A name-keyed program leaves fd_select and fd_array unused.
  std::size_t charset = 0, fd_select = 0, char_strings = 0, fd_array = 0, private_dict = 0;
};

Bytes MakeTopDict(std::size_t cid_count, std::initializer_list<double> box, const Layout& layout) {
  Bytes dict;
  // This entry has to come first, as it marks the program as CID-keyed.
  AppendEntry(dict, {e_registry_id, e_ordering_id, 0}, e_ros);
  AppendEntry(dict, {static_cast<double>(cid_count)}, e_cid_count);
  AppendEntry(dict, box, e_font_bbox);
  AppendEntry(dict, {0.001, 0, 0, 0.001, 0, 0}, e_font_matrix);
  AppendOffsetEntry(dict, layout.charset, e_charset);
  AppendOffsetEntry(dict, layout.char_strings, e_char_strings);
  AppendEntry(dict, {5}, e_cid_font_version);
  AppendOffsetEntry(dict, layout.fd_select, e_fd_select);
  AppendOffsetEntry(dict, layout.fd_array, e_fd_array);
  return dict;
}

Bytes MakeNameKeyedTopDict(std::initializer_list<double> box, int units_per_em, std::size_t private_size,
                           const Layout& layout) {
  Bytes dict;
  const double scale = 1.0 / units_per_em;
  AppendEntry(dict, box, e_font_bbox);
  AppendEntry(dict, {scale, 0, 0, scale, 0, 0}, e_font_matrix);
  AppendOffsetEntry(dict, layout.charset, e_charset);
  AppendOffsetEntry(dict, layout.char_strings, e_char_strings);
  // Size and offset are two operands of the one operator, in this order.
  AppendDictNumber(dict, static_cast<double>(private_size));
  AppendOffsetEntry(dict, layout.private_dict, e_private);
  return dict;
}

// Each glyph goes by the string of its number, of which the format knows only the first.
std::vector<Bytes> MakeGlyphNames(const std::string& font_name, const std::string& family_name,
                                  std::size_t glyph_count) {
  // A glyph's index is also the number of its string, so the two names at the front take the
  // numbers 391 and 392 and the loop goes on with "g393". A font of up to 393 glyphs adds nothing
  // here.
  std::vector<Bytes> names = {ToBytes(font_name), ToBytes(family_name)};
  for (std::size_t id = e_font_name_id + names.size(); id < glyph_count; ++id)
    names.push_back(ToBytes("g" + std::to_string(id)));
  return names;
}

Bytes MakeFontDict(std::size_t private_size, const Layout& layout) {
  Bytes dict;
  // Readers multiply this matrix with that of the top dictionary, which already scales by 0.001,
  // so it has to be the identity.
  AppendEntry(dict, {1, 0, 0, 1, 0, 0}, e_font_matrix);
  AppendEntry(dict, {e_font_name_id}, e_font_name);
  AppendDictNumber(dict, static_cast<double>(private_size));
  AppendOffsetEntry(dict, layout.private_dict, e_private);
  return dict;
}

}  // namespace

// A second call for the same CID replaces the charstring. The advance goes in front of the first
// operator, where it counts as the width; the private dictionary sets no nominal width to add to
// it. An empty outline leaves just the width and the end.
void CFFWriter::AddGlyph(std::uint16_t cid, double advance, const GlyphOutline& outline) {
  Bytes& charstring = m_charstrings[cid];
  charstring.clear();
  // Readers cut the fraction off.
  AppendCharstringNumber(charstring, advance * m_scale + 0.5);

  std::span<const double> points = outline.points;
  double x = 0, y = 0;
  for (const std::uint8_t type : outline.operators) {
    // Charstrings have no operator for closing a contour, since the next move or the end does it.
    // What is skipped here takes no points from the list.
    if (type != e_moveto && type != e_lineto && type != e_cubicto) continue;
    const std::size_t count = type == e_cubicto ? 6 : 2;
    // With too few points left the glyph ends early, but it still gets its end operator.
    if (points.size() < count) break;
    for (std::size_t i = 0; i < count; i += 2) {
      // The y axis is turned over, and each point is written relative to the last. At a scale of
      // 0.5 a move to (100, -200) and a line to (300, -200) give "50 100 rmoveto 100 0 rlineto".
      const double next_x = m_scale * points[i], next_y = -m_scale * points[i + 1];
      AppendCharstringNumber(charstring, next_x - std::exchange(x, next_x));
      AppendCharstringNumber(charstring, next_y - std::exchange(y, next_y));
      m_min_x = std::min(m_min_x, x);
      m_min_y = std::min(m_min_y, y);
      m_max_x = std::max(m_max_x, x);
      m_max_y = std::max(m_max_y, y);
    }
    points = points.subspan(count);
    AppendOperator(charstring, type == e_moveto ? e_rmoveto : type == e_lineto ? e_rlineto : e_rrcurveto);
  }
  AppendOperator(charstring, e_endchar);
}

Bytes CFFWriter::Write(const std::string& font_name, const std::string& family_name) const {
  FLX_CHECK(m_charstrings.contains(0), "The font has no glyph 0");
  // All 16-bit CIDs together would be 65536 glyphs, one more than the count of an index can hold.
  FLX_CHECK(m_charstrings.size() <= 0xFFFF, "The font has too many glyphs");
  // One above the highest CID, not the number of glyphs: CIDs 0, 5 and 9 give 10.
  const std::size_t cid_count = m_charstrings.rbegin()->first + 1;
  const Bytes char_strings = MakeIndex(m_charstrings), private_dict = MakePrivateDict();

  Bytes program;
  // Answers the place where the table begins.
  const auto add = [&](const Bytes& table) {
    Append(program, table);
    return program.size() - table.size();
  };
  // The first pass finds the places that the second one writes into the dictionaries.
  Layout layout;
  // Dictionary sizes don't depend on the offsets in them, so the second pass puts every table
  // where the first one did. An entry whose length varied with its offset would break this.
  for (int pass = 0; pass < 2; ++pass) {
    program = {1, 0, 4, 4};
    add(MakeIndex(std::vector<Bytes>{ToBytes(font_name)}));
    add(MakeIndex(std::vector<Bytes>{MakeTopDict(cid_count, {m_min_x, m_min_y, m_max_x, m_max_y}, layout)}));
    // The order must be that of StringId, since the dictionaries refer to these strings by number.
    add(MakeIndex(
        std::vector{ToBytes(font_name), ToBytes(family_name), ToBytes("Folivex"), ToBytes("Identity")}));
    // The index of global subroutines has to be there even though there are none.
    add(MakeIndex(std::vector<Bytes>()));
    layout.charset = add(MakeCharset(m_charstrings));
    layout.fd_select = add(MakeFDSelect(m_charstrings.size()));
    layout.char_strings = add(char_strings);
    layout.fd_array = add(MakeIndex(std::vector<Bytes>{MakeFontDict(private_dict.size(), layout)}));
    layout.private_dict = add(private_dict);
    add({0, 0});
  }
  return program;
}

Bytes CFFWriter::WriteNameKeyed(const std::string& font_name, const std::string& family_name,
                                int units_per_em) const {
  FLX_CHECK(m_charstrings.contains(0), "The font has no glyph 0");
  const std::size_t glyph_count = m_charstrings.size();
  // CIDs are distinct and 0 is among them, so the two numbers agree just when there is no gap: 0,
  // 1 and 3 give 4 against 3.
  FLX_CHECK(m_charstrings.rbegin()->first + std::size_t{1} == glyph_count, "The font lacks a glyph");
  const Bytes char_strings = MakeIndex(m_charstrings), private_dict = MakePrivateDict();
  // Holds no offsets, so one copy serves both passes.
  const Bytes names = MakeIndex(MakeGlyphNames(font_name, family_name, glyph_count));
  // One range, of the glyphs behind the first.
  Bytes charset = {2};
  // The range names its first string and how many follow: five glyphs give 1 and 3, for strings 1
  // to 4. Without the check a lone glyph 0 would make the second number wrap around.
  if (glyph_count > 1) {
    AppendBigEndian(charset, 1, 2);
    AppendBigEndian(charset, glyph_count - 2, 2);
  }

  Bytes program;
  const auto add = [&](const Bytes& table) {
    Append(program, table);
    return program.size() - table.size();
  };
  Layout layout;
  for (int pass = 0; pass < 2; ++pass) {
    program = {1, 0, 4, 4};
    add(MakeIndex(std::vector<Bytes>{ToBytes(font_name)}));
    add(MakeIndex(std::vector<Bytes>{MakeNameKeyedTopDict({m_min_x, m_min_y, m_max_x, m_max_y}, units_per_em,
                                                          private_dict.size(), layout)}));
    add(names);
    add(MakeIndex(std::vector<Bytes>()));
    layout.charset = add(charset);
    layout.char_strings = add(char_strings);
    layout.private_dict = add(private_dict);
    add({0, 0});
  }
  return program;
}

}  // namespace flx::PDF::Fnt
