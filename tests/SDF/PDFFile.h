/*
 * Writes PDF files for tests one section after another and keeps the records that cross-reference
 * data need. Adding an object appends it and notes its offset; AddXRef() or the shorter
 * AddXRefStream() then lists the objects noted since the last section and points back to that one
 * with /Prev. End() closes the section and clears these records, so objects added later form an
 * incremental update. AddTable() and the longer AddXRefStream() write the caller's own data
 * without a look at the records.
 */
#pragma once
#include <algorithm>
#include <cstdint>
#include <cstdio>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::SDF {

inline std::span<const std::uint8_t> AsBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Builds a small PDF file, section by section: objects, then the cross-reference data that list them.
//
//   PDFFile().Add(1, "<< /Type /Catalog >>").AddXRef("/Root 1 0 R").Text()
class PDFFile {
public:
  // The fields of a cross-reference stream.
  struct Row {
    int type;
    std::size_t offset;
    int generation;
  };

  explicit PDFFile(std::string start = "%PDF-1.7\n") : m_text(std::move(start)) {}

  const std::string& Text() const { return m_text; }
  // Points into the text of this object, so anything appended later can leave the span dangling.
  std::span<const std::uint8_t> Bytes() const { return AsBytes(m_text); }
  std::size_t Size() const { return m_text.size(); }
  // Knows objects of earlier sections too and gives the latest copy. Throws std::out_of_range for
  // a number that was never begun.
  std::size_t OffsetOf(int obj_num) const { return m_offsets.at(obj_num); }

  // Whatever stands between objects.
  PDFFile& AddText(std::string_view text) {
    m_text += text;
    return *this;
  }
  PDFFile& Add(int obj_num, std::string_view body, int gen_num = 0) {
    Begin(obj_num, gen_num);
    return AddText(body).AddText("\nendobj\n");
  }
  // The entries lack /Length.
  PDFFile& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    Begin(obj_num, 0);
    return AddText("<< /Length " + std::to_string(data.size()) + " ")
        .AddText(entries)
        .AddText(" >>\nstream\n")
        .AddText(data)
        .AddText("\nendstream\nendobj\n");
  }
  // An object stream, which only AddXRefStream can refer to.
  PDFFile& AddObjStream(int obj_num, const std::vector<std::pair<int, std::string>>& members) {
    std::string pairs, bodies;
    for (std::size_t i = 0; i < members.size(); ++i) {
      // The second number is the member's offset behind /First: {7, "null"} and {8, "3"} give "7 0
      // 8 5 ", since "null " takes 5 bytes.
      pairs += std::to_string(members[i].first) + " " + std::to_string(bodies.size()) + " ";
      bodies += members[i].second + " ";
      // Rows of type 2 hold the object stream's number where others hold an offset, and the index
      // within that stream in place of the generation.
      m_packed[members[i].first] = {2, static_cast<std::size_t>(obj_num), static_cast<int>(i)};
    }
    return AddStream(
        obj_num,
        "/Type /ObjStm /N " + std::to_string(members.size()) + " /First " + std::to_string(pairs.size()),
        pairs + bodies);
  }

  // A classic table of the objects since the last table. The trailer gets these entries, /Size and /Prev.
  PDFFile& AddXRef(std::string_view entries = "/Root 1 0 R") {
    std::string table;
    const auto add_line = [&](int obj_num) {
      const auto row = m_section.find(obj_num);
      table +=
          row == m_section.end() ? Line(0, 0, 'f') : Line(row->second.offset, row->second.generation, 'n');
    };
    // The first table has to list the numbers without gaps: objects 1 and 3 give a size of 4 and a
    // free line for 2. Later tables list only what was added since, each object in a subsection of
    // its own.
    if (m_last_xref == 0) {
      const int size = m_section.empty() ? 1 : m_section.rbegin()->first + 1;
      table = "0 " + std::to_string(size) + "\n" + Line(0, 65535, 'f');
      for (int obj_num = 1; obj_num < size; ++obj_num) add_line(obj_num);
    } else {
      for (const auto& [obj_num, row] : m_section) {
        table += std::to_string(obj_num) + " 1\n";
        add_line(obj_num);
      }
    }
    return AddTable(table, TrailerEntries(m_section, entries));
  }
  PDFFile& AddXRefStream(int obj_num, std::string_view entries) {
    std::map<int, Row> rows = m_packed;
    // insert() doesn't replace, so a number that was first added plainly and then packed keeps its
    // row for the object stream. In the opposite order Begin() has already removed that row.
    rows.insert(m_section.begin(), m_section.end());
    // The stream lists itself. Its object will begin at the present end of the text, so nothing
    // may be appended before the call below.
    rows[obj_num] = {1, m_text.size(), 0};
    std::string index;
    std::vector<Row> list;
    for (const auto& [number, row] : rows) {
      // Each number is a subsection of its own, so gaps need no rows: 1 and 5 give /Index [1 1 5 1
      // ].
      index += std::to_string(number) + " 1 ";
      list.push_back(row);
    }
    return AddXRefStream(obj_num, "/Index [" + index + "] " + TrailerEntries(rows, entries), list);
  }

  // Cross-reference data that say what the caller wants, with nothing added.
  static std::string Line(std::size_t offset, int generation, char type) {
    char line[32];
    // With a line end of two bytes, each line has the 20 bytes that the format asks for.
    std::snprintf(line, sizeof line, "%010zu %05d %c\r\n", offset, generation, type);
    return line;
  }
  PDFFile& AddTable(std::string_view subsections, std::string_view entries) {
    const std::size_t start = m_text.size();
    return AddText("xref\n")
        .AddText(subsections)
        .AddText("trailer\n<< ")
        .AddText(entries)
        .AddText(" >>\n")
        .End(start);
  }
  PDFFile& AddXRefStream(int obj_num, std::string_view entries, const std::vector<Row>& rows) {
    // Taken before the object is written, since startxref has to give its beginning.
    const std::size_t start = m_text.size();
    std::string data;
    for (const Row& row : rows) {
      data += static_cast<char>(row.type);
      // The highest byte goes first: 300 becomes 0, 0, 1 and 44.
      for (int shift = 24; shift >= 0; shift -= 8) data += static_cast<char>(row.offset >> shift);
      for (int shift = 8; shift >= 0; shift -= 8) data += static_cast<char>(row.generation >> shift);
    }
    return AddStream(obj_num, "/Type /XRef /W [1 4 2] " + std::string(entries), data).End(start);
  }
  // What every section ends with.
  PDFFile& End(std::size_t xref_offset) {
    // Only the records of this section go. m_offsets and m_size stay, because an update still has
    // to count the objects before it.
    m_section.clear();
    m_packed.clear();
    m_last_xref = xref_offset;
    return AddText("startxref\n" + std::to_string(xref_offset) + "\n%%EOF\n");
  }
  std::size_t LastXRef() const { return m_last_xref; }

private:
  void Begin(int obj_num, int gen_num) {
    m_offsets[obj_num] = m_text.size();
    m_section[obj_num] = {1, m_text.size(), gen_num};
    // A plain copy of the object takes the place of one packed earlier in the same section.
    m_packed.erase(obj_num);
    m_text += std::to_string(obj_num) + " " + std::to_string(gen_num) + " obj\n";
  }
  std::string TrailerEntries(const std::map<int, Row>& rows, std::string_view entries) {
    // The size never shrinks: an update of object 2 alone in a file of size 6 still writes 6.
    if (!rows.empty()) m_size = std::max(m_size, rows.rbegin()->first + 1);
    std::string text = "/Size " + std::to_string(m_size) + " ";
    if (m_last_xref != 0) text += "/Prev " + std::to_string(m_last_xref) + " ";
    return text.append(entries);
  }

  std::string m_text;
  std::map<int, std::size_t> m_offsets;
  // Since the last section; members of object streams stand apart, for tables can't refer to them.
  std::map<int, Row> m_section, m_packed;
  // 0 means that no section has been written yet; it makes AddXRef() list all numbers and leaves
  // /Prev out.
  std::size_t m_last_xref = 0;
  int m_size = 1;
};

}  // namespace flx::SDF
