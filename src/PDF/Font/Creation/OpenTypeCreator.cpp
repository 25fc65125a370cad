/*
 * Builds an OpenType font file with CFF outlines in memory from glyphs given one by one. AddGlyph
 * rounds each glyph to whole units and records its width, its character, its outline and the
 * bounds of all glyphs so far. WriteFont then derives the tables from these records, writes the
 * directory and at last sets the checksum in head. The constructor adds glyph 0, so the tables can
 * count on at least one width. WriteFont leaves the records as they are.
 */
#include "PDF/Font/Creation/OpenTypeCreator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <iterator>
#include <string_view>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/Rect.h"
#include "PDF/Font/GlyphOutline.h"

// The tables are those of the OpenType specification.
namespace flx::CFF {
namespace {

using Bytes = std::vector<std::uint8_t>;

// Appends numbers in big-endian order, as the tables need them. Calls can be chained, and Take
// ends the chain since it moves the bytes out.
class TableWriter {
public:
  TableWriter& Short(int value) {
    m_bytes.push_back(static_cast<std::uint8_t>(value >> 8));
    m_bytes.push_back(static_cast<std::uint8_t>(value));
    return *this;
  }
  TableWriter& Shorts(std::initializer_list<int> values) {
    for (const int value : values) Short(value);
    return *this;
  }
  TableWriter& Long(std::uint32_t value) {
    return Short(static_cast<int>(value >> 16)).Short(static_cast<int>(value & 0xFFFF));
  }
  TableWriter& Text(std::string_view text) {
    m_bytes.insert(m_bytes.end(), text.begin(), text.end());
    return *this;
  }
  TableWriter& Data(const Bytes& bytes) {
    m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
    return *this;
  }
  void Pad() { m_bytes.resize((m_bytes.size() + 3) / 4 * 4); }
  std::size_t Size() const { return m_bytes.size(); }
  Bytes Take() { return std::move(m_bytes); }

private:
  Bytes m_bytes;
};

// Adds the bytes as big-endian words of 32 bits, modulo 2^32. Missing bytes at the end count as 0,
// so the sum is the same before and after Pad.
std::uint32_t GetChecksum(const Bytes& bytes) {
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) sum += std::uint32_t{bytes[i]} << (24 - 8 * (i % 4));
  return sum;
}

Bytes MakeName(const std::string& full_name, const std::string& family_name) {
  const struct {
    int id;
    const std::string text;
  } names[] = {{0, "Copyright - Unknown"},
               {1, family_name},
               {2, "Regular"},
               {3, full_name},
               {4, full_name},
               {6, full_name}};
  constexpr int record_size = 12, header_size = 6;
  TableWriter table, texts;
  table.Shorts({0, 2 * 6, header_size + 2 * 6 * record_size});
  for (const bool is_windows : {false, true}) {
    for (const auto& name : names) {
      const int length = static_cast<int>(name.text.size()) * (is_windows ? 2 : 1);
      // Platform 1 has one byte per character, platform 3 has UTF-16. Readers expect the records
      // sorted by platform and then by id, which the nesting of the loops gives. The offset is
      // taken before the text is added.
      table.Shorts({is_windows ? 3 : 1, is_windows ? 1 : 0, is_windows ? 0x409 : 0, name.id, length,
                    static_cast<int>(texts.Size())});
      for (const char c : name.text) is_windows ? texts.Short(c) : texts.Text({&c, 1});
    }
  }
  return table.Data(texts.Take()).Take();
}

// Leaves out the smallest contours until the limit holds, or until what is next isn't small.
PDF::GlyphOutline DropSmallContours(const PDF::GlyphOutline& outline, std::size_t limit) {
  struct Contour {
    PDF::GlyphOutline path;
    PDF::Rect box;
    double area = 0;
  };
  std::vector<Contour> contours;
  std::size_t next = 0;
  for (const std::uint8_t type : outline.operators) {
    const std::size_t count = type == PDF::e_cubicto ? 6 : type == PDF::e_closepath ? 0 : 2;
    if (next + count > outline.points.size()) break;
    const double* const points = outline.points.data() + next;
    if (contours.empty() || type == PDF::e_moveto) {
      contours.emplace_back();
      // The box starts at the contour's first point, or it would also span whatever a fresh Rect
      // covers.
      if (count > 0) contours.back().box = PDF::Rect(points[0], points[1], points[0], points[1]);
    }
    Contour& contour = contours.back();
    contour.path.operators.push_back(type);
    contour.path.points.insert(contour.path.points.end(), points, points + count);
    for (std::size_t i = 0; i < count; i += 2) contour.box.ExpandToPoint(points[i], points[i + 1]);
    contour.area = (contour.box.x2 - contour.box.x1) * (contour.box.y2 - contour.box.y1);
    next += count;
  }
  // Pointers are taken only now that the vector has stopped growing. Sorting them leaves the
  // contours themselves in drawing order.
  std::vector<Contour*> by_area;
  by_area.reserve(contours.size());
  for (Contour& contour : contours) by_area.push_back(&contour);
  std::stable_sort(by_area.begin(), by_area.end(),
                   [](const Contour* a, const Contour* b) { return a->area < b->area; });
  std::size_t left = outline.operators.size();
  for (Contour* const contour : by_area) {
    // With areas 1, 40, 60 and 100 and a low limit, 1 and 40 go and 60 stays, because 100 isn't
    // more than twice 60. The largest never goes, so the result may still exceed the limit.
    if (left <= limit || by_area.back()->area <= 2 * contour->area) break;
    left -= contour->path.operators.size();
    contour->path.Clear();
  }
  PDF::GlyphOutline result;
  for (const Contour& contour : contours) {
    result.operators.insert(result.operators.end(), contour.path.operators.begin(),
                            contour.path.operators.end());
    result.points.insert(result.points.end(), contour.path.points.begin(), contour.path.points.end());
  }
  return result;
}

}  // namespace

int OpenTypeCreator::GetUnitsPerEm(int source_units_per_em) {
  // Coordinates get rounded to whole units, which are coarse when an em has few of them. A font
  // with 256 units is scaled to 1000, and m_scale becomes 3.90625; one with 2048 stays as it is.
  return source_units_per_em >= 500 && source_units_per_em <= 16384 ? source_units_per_em : 1000;
}

OpenTypeCreator::OpenTypeCreator(int units_per_em, std::size_t segment_limit)
    : m_units_per_em(GetUnitsPerEm(units_per_em)),
      m_scale(units_per_em > 0 ? double(m_units_per_em) / units_per_em : 1),
      m_segment_limit(segment_limit) {
  // Dividing by m_scale undoes the factor in AddGlyph, so the width is 0.8 em. This has to be the
  // first glyph, as number 0 stands for missing characters.
  AddGlyph(0, 0.8 * m_units_per_em / m_scale, {});
}

void OpenTypeCreator::AddGlyph(char16_t unit, double advance, const PDF::GlyphOutline& outline) {
  FLX_CHECK(m_widths.size() < 0xFFFF, "The font has too many glyphs");
  const auto glyph = static_cast<std::uint16_t>(m_widths.size());
  // The first glyph of a character stays its glyph; a later one gets a number but no character.
  // 0xFFFF is kept for the end of the cmap.
  if (unit != 0 && unit != 0xFFFF) m_characters.try_emplace(unit, glyph);
  const auto width = static_cast<std::uint16_t>(Common::Clip(std::round(advance * m_scale), 0, 0xFFFF));
  m_widths.push_back(width);

  // Whole numbers take a fifth of the room, and nobody sees the difference.
  PDF::GlyphOutline scaled =
      outline.operators.size() > m_segment_limit ? DropSmallContours(outline, m_segment_limit) : outline;
  for (double& number : scaled.points) number = Common::Clip(std::round(number * m_scale), -32000, 32000);
  for (std::size_t i = 0; i + 1 < scaled.points.size(); i += 2) {
    m_min_x = std::min(m_min_x, scaled.points[i]);
    m_max_x = std::max(m_max_x, scaled.points[i]);
    // y grows downward in the outline and upward in the tables.
    m_min_y = std::min(m_min_y, -scaled.points[i + 1]);
    m_max_y = std::max(m_max_y, -scaled.points[i + 1]);
  }
  // The program rounds once more.
  m_program.AddGlyph(glyph, width - 0.5, scaled);
}

bool OpenTypeCreator::IsFixedPitch() const {
  // Glyph 0 is left out: widths 800, 600, 600 are fixed pitch, and so is a font with at most one
  // other glyph.
  return m_widths.size() < 3 || std::all_of(m_widths.begin() + 2, m_widths.end(),
                                            [this](std::uint16_t width) { return width == m_widths[1]; });
}

Bytes OpenTypeCreator::MakeHead() const {
  TableWriter table;
  // The third number is the checksum adjustment at offset 8, left at 0 until WriteFont knows the
  // whole file.
  table.Long(0x10000).Long(0x10000).Long(0).Long(0x5F0F3CF5).Shorts({3, m_units_per_em});
  table.Long(0).Long(0).Long(0).Long(0);
  table.Shorts({int(m_min_x), int(m_min_y), int(m_max_x), int(m_max_y), 0, 3, 2, 0, 0});
  return table.Take();
}

Bytes OpenTypeCreator::MakeHhea() const {
  TableWriter table;
  // An ascender of at least 1 gives even a font of blank glyphs a height.
  table.Long(0x10000).Shorts({std::max(1, int(m_max_y)), int(m_min_y), 0});
  table.Shorts({*std::max_element(m_widths.begin(), m_widths.end()), 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0});
  return table.Short(static_cast<int>(m_widths.size())).Take();
}

Bytes OpenTypeCreator::MakeOS2() const {
  const int first = m_characters.empty() ? 0xFFFF : m_characters.begin()->first;
  const int last = m_characters.empty() ? 0xFFFF : m_characters.rbegin()->first;
  const int ascender = std::max(1, int(m_max_y)), descender = int(m_min_y);
  TableWriter table;
  table.Shorts({2, m_widths.size() > 1 ? m_widths[1] : m_widths[0], 400, 5, 0});
  table.Shorts({650, 600, 0, 75, 650, 600, 0, 350, 50, 249, 0});
  table.Data({2, 0, 5, static_cast<std::uint8_t>(IsFixedPitch() ? 9 : 0), 8, 0, 0, 9, 0, 3});
  table.Long(3).Long(0).Long(0).Long(0).Text("3579").Shorts({0, first, last});
  table.Shorts({ascender, descender, 200, ascender, -descender}).Long(1).Long(0);
  return table.Shorts({416, 676, 0, first, 0}).Take();
}

// Format 4: runs of characters, and the glyph of each.
Bytes OpenTypeCreator::MakeCmap() const {
  std::map<char16_t, std::uint16_t> characters = m_characters;
  // Format 4 must end with a segment for 0xFFFF. AddGlyph lets no such character in, so no glyph
  // is lost here.
  characters[0xFFFF] = 0;
  TableWriter starts, ends, deltas, offsets, glyphs;
  int segment_count = 0, previous = -2;
  for (const auto& [unit, glyph] : characters) {
    if (unit != previous + 1) ++segment_count;
    previous = unit;
  }
  previous = -2;
  int segment = 0, index = 0;
  for (const auto& [unit, glyph] : characters) {
    if (unit != previous + 1) {
      if (segment > 0) ends.Short(previous);
      starts.Short(unit);
      deltas.Short(0);
      // The offset counts in bytes from its own slot to the segment's first glyph. With A, B, a
      // and 0xFFFF there are 3 segments: the first has 2 * (3 - 0 + 0) = 6, the second 2 * (3 - 1
      // + 2) = 8.
      offsets.Short(2 * (segment_count - segment + index));
      ++segment;
    }
    glyphs.Short(glyph);
    ++index;
    previous = unit;
  }
  ends.Short(previous);

  const auto segments = static_cast<unsigned>(segment_count);
  // The tables want these for a binary search: 3 segments give exponent 1 and range 4.
  const int exponent = std::bit_width(segments) - 1,
            search_range = static_cast<int>(2 * std::bit_floor(segments));
  const std::size_t length = 16 + 8 * std::size_t(segment_count) + 2 * characters.size();
  FLX_CHECK(length <= 0xFFFF, "The font has too many characters");
  TableWriter table;
  table.Shorts({0, 1, 3, 1}).Long(12).Shorts({4, static_cast<int>(length), 0, 2 * segment_count});
  table.Shorts({search_range, exponent, 2 * segment_count - search_range}).Data(ends.Take()).Short(0);
  return table.Data(starts.Take()).Data(deltas.Take()).Data(offsets.Take()).Data(glyphs.Take()).Take();
}

Bytes OpenTypeCreator::MakePost() const {
  TableWriter table;
  table.Long(0x30000).Long(0).Long(0).Long(IsFixedPitch());
  return table.Long(0).Long(0).Long(0).Long(0).Take();
}

Bytes OpenTypeCreator::MakeHmtx() const {
  TableWriter table;
  // MakeHhea counts every glyph as having full metrics, so each needs its pair of width and
  // bearing here.
  for (const std::uint16_t width : m_widths) table.Short(width).Short(0);
  return table.Take();
}

Bytes OpenTypeCreator::WriteFont(const std::string& full_name, const std::string& family_name) const {
  // In the order of the directory.
  const struct {
    const char* tag;
    Bytes data;
  } tables[] = {
      {"CFF ", m_program.WriteNameKeyed(full_name, family_name, m_units_per_em)},
      {"OS/2", MakeOS2()},
      {"cmap", MakeCmap()},
      {"head", MakeHead()},
      {"hhea", MakeHhea()},
      {"hmtx", MakeHmtx()},
      {"maxp", TableWriter().Long(0x5000).Short(static_cast<int>(m_widths.size())).Take()},
      {"name", MakeName(full_name, family_name)},
      {"post", MakePost()},
  };
  constexpr std::size_t table_count = std::size(tables), directory_size = 12 + 16 * table_count;
  TableWriter font, data;
  // These depend on the number of tables: the largest power of 2 in 9 is 8, hence 8 * 16 = 128,
  // the exponent 3, and 9 * 16 - 128 = 16. Another table may change them.
  font.Text("OTTO").Shorts({table_count, 128, 3, 16});
  std::size_t head_offset = 0;
  for (const auto& [tag, bytes] : tables) {
    // The directory takes 12 + 9 * 16 = 156 bytes and Pad rounds each table up, so every offset is
    // a multiple of 4. The length written below leaves the padding out.
    const std::size_t offset = directory_size + data.Size();
    if (tag == std::string_view("head")) head_offset = offset;
    font.Text(tag).Long(GetChecksum(bytes)).Long(static_cast<std::uint32_t>(offset));
    font.Long(static_cast<std::uint32_t>(bytes.size()));
    data.Data(bytes).Pad();
  }
  Bytes file = font.Data(data.Take()).Take();
  // The field is still 0 here, so once it is set the whole file sums to 0xB1B0AFBA. The
  // directory's checksum of head stays the one taken with 0.
  const std::uint32_t adjustment = 0xB1B0AFBA - GetChecksum(file);
  for (int i = 0; i < 4; ++i)
    file[head_offset + 8 + i] = static_cast<std::uint8_t>(adjustment >> (24 - 8 * i));
  return file;
}

}  // namespace flx::CFF
