#pragma once
#include <cstdio>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::SDF {

// Builds a small PDF file, section by section: objects, then the cross-reference data that list them.
//
//   PDFFile().Add(1, "<< /Type /Catalog >>").AddXRef("/Root 1 0 R").Text()
class PDFFile {
public:
  explicit PDFFile(std::string start = "%PDF-1.7\n") : m_text(std::move(start)) {}

  const std::string& Text() const { return m_text; }
  std::span<const std::uint8_t> Bytes() const {
    return {reinterpret_cast<const std::uint8_t*>(m_text.data()), m_text.size()};
  }
  std::size_t Size() const { return m_text.size(); }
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
      pairs += std::to_string(members[i].first) + " " + std::to_string(bodies.size()) + " ";
      bodies += members[i].second + " ";
      m_section[members[i].first] = {2, static_cast<std::size_t>(obj_num), static_cast<int>(i)};
    }
    return AddStream(
        obj_num,
        "/Type /ObjStm /N " + std::to_string(members.size()) + " /First " + std::to_string(pairs.size()),
        pairs + bodies);
  }

  // A classic table of the objects since the last table. The trailer gets these entries, /Size and /Prev.
  PDFFile& AddXRef(std::string_view entries) {
    const std::size_t start = m_text.size();
    m_text += "xref\n";
    if (m_last_xref == 0) m_text += "0 1\n0000000000 65535 f\r\n";
    for (const auto& [obj_num, entry] : m_section) {
      char line[32];
      std::snprintf(line, sizeof line, "%010zu %05d n\r\n", entry.offset, entry.generation);
      m_text += std::to_string(obj_num) + " 1\n" + line;
    }
    m_text += "trailer\n<< " + TrailerEntries(entries) + " >>\n";
    return EndSection(start);
  }
  PDFFile& AddXRefStream(int obj_num, std::string_view entries) {
    const std::size_t start = m_text.size();
    m_section[obj_num] = {1, start, 0};
    std::string index, data;
    for (const auto& [number, entry] : m_section) {
      index += std::to_string(number) + " 1 ";
      data += static_cast<char>(entry.type);
      for (int shift = 24; shift >= 0; shift -= 8) data += static_cast<char>(entry.offset >> shift);
      data += static_cast<char>(entry.generation);
    }
    AddStream(obj_num, "/Type /XRef /W [1 4 1] /Index [" + index + "] " + TrailerEntries(entries), data);
    return EndSection(start);
  }

private:
  // The fields of a cross-reference stream.
  struct Entry {
    int type;
    std::size_t offset;
    int generation;
  };

  void Begin(int obj_num, int gen_num) {
    m_offsets[obj_num] = m_text.size();
    m_section[obj_num] = {1, m_text.size(), gen_num};
    m_text += std::to_string(obj_num) + " " + std::to_string(gen_num) + " obj\n";
  }
  std::string TrailerEntries(std::string_view entries) {
    if (!m_section.empty()) m_size = std::max(m_size, m_section.rbegin()->first + 1);
    std::string text = "/Size " + std::to_string(m_size) + " ";
    if (m_last_xref != 0) text += "/Prev " + std::to_string(m_last_xref) + " ";
    return text.append(entries);
  }
  PDFFile& EndSection(std::size_t start) {
    m_section.clear();
    m_last_xref = start;
    return AddText("startxref\n" + std::to_string(start) + "\n%%EOF\n");
  }

  std::string m_text;
  std::map<int, std::size_t> m_offsets;
  std::map<int, Entry> m_section;
  std::size_t m_last_xref = 0;
  int m_size = 1;
};

}  // namespace flx::SDF
