/*
 * Assembles a PDF file in one growing string and remembers where each object began, so that a
 * table can be written from real offsets. Calls append in the order they are made: objects first,
 * then a table, a section of the caller's own or a cross-reference stream, and Finish() adds the
 * startxref that points to the last of these. Finish() returns a new string and leaves the builder
 * as it was, so more can be appended and finished again.
 */
#pragma once
#include <cstdio>
#include <map>
#include <span>
#include <string>
#include <vector>

namespace flx::SDF {

// Puts small PDF files together, object by object.
class FileBuilder {
public:
  explicit FileBuilder(std::string head = "%PDF-1.7\n") : m_text(std::move(head)) {}

  // Whatever stands here is left as it is.
  FileBuilder& Text(const std::string& text) {
    m_text += text;
    return *this;
  }
  FileBuilder& Obj(int obj_num, const std::string& body) {
    // Must be taken before the text grows. A number added twice keeps the later offset, so a table
    // lists only the last copy.
    m_offsets[obj_num] = m_text.size();
    return Text(std::to_string(obj_num) + " 0 obj\n" + body + "\nendobj\n");
  }
  FileBuilder& Stream(int obj_num, const std::string& entries, const std::string& data) {
    return Obj(obj_num, "<< " + entries + " /Length " + std::to_string(data.size()) + " >>\nstream\n" + data +
                            "\nendstream");
  }
  // The members' texts follow the list of numbers and offsets.
  FileBuilder& ObjStream(int obj_num, const std::vector<std::pair<int, std::string>>& members) {
    std::string pairs, objs;
    // Offsets count from the first member's text. Members {4, "1"} and {5, "[2]"} give the pairs
    // "4 0 5 2 ", which makes /First 8, and the texts "1 [2] ". The members get no entry in
    // m_offsets, so Table() doesn't list them as objects in use.
    for (const auto& [number, text] : members) {
      pairs += std::to_string(number) + " " + std::to_string(objs.size()) + " ";
      objs += text + " ";
    }
    return Stream(
        obj_num,
        "/Type /ObjStm /N " + std::to_string(members.size()) + " /First " + std::to_string(pairs.size()),
        pairs + objs);
  }

  std::size_t GetSize() const { return m_text.size(); }
  // Throws std::out_of_range for a number that was never added.
  std::size_t GetOffset(int obj_num) const { return m_offsets.at(obj_num); }
  // A line of a classic table.
  static std::string Line(std::size_t offset, int generation, char type) {
    char line[32];
    // Table lines must be 20 bytes long, so the one-byte line end needs the space before it: 10 +
    // 1 + 5 + 1 + 1 + 2.
    std::snprintf(line, sizeof line, "%010zu %05d %c \n", offset, generation, type);
    return line;
  }
  // A table of all objects up to the highest number, and a trailer.
  FileBuilder& Table(const std::string& trailer_entries = "/Root 1 0 R") {
    // One more than the highest number, since entry 0 counts too. Objects 1 and 3 give a size of
    // 4, and number 2 gets a free line.
    const int size = m_offsets.empty() ? 1 : m_offsets.rbegin()->first + 1;
    m_last_xref = m_text.size();
    Text("xref\n0 " + std::to_string(size) + "\n" + Line(0, 65535, 'f'));
    for (int i = 1; i < size; ++i) Text(m_offsets.contains(i) ? Line(m_offsets[i], 0, 'n') : Line(0, 0, 'f'));
    return Trailer("/Size " + std::to_string(size) + " " + trailer_entries);
  }
  // Starts a cross-reference section of the caller's own.
  FileBuilder& Section(const std::string& text) {
    m_last_xref = m_text.size();
    return Text(text);
  }
  FileBuilder& Trailer(const std::string& entries) { return Text("trailer\n<< " + entries + " >>\n"); }
  // A cross-reference stream with rows of 1, 4 and 2 bytes.
  struct Row {
    int type;
    std::size_t offset;
    int generation;
  };
  FileBuilder& XRefStream(int obj_num, const std::string& entries, const std::vector<Row>& rows) {
    // The rows come from the caller alone, including the one for this stream, whose offset is what
    // GetSize() returns just before the call.
    std::string data;
    for (const Row& row : rows) {
      data += static_cast<char>(row.type);
      // The highest byte goes first, and the cast keeps the low 8 bits: 0x1234 becomes 00 00 12
      // 34.
      for (int shift = 24; shift >= 0; shift -= 8) data += static_cast<char>(row.offset >> shift);
      for (int shift = 8; shift >= 0; shift -= 8) data += static_cast<char>(row.generation >> shift);
    }
    m_last_xref = m_text.size();
    return Stream(obj_num, "/Type /XRef /W [1 4 2] " + entries, data);
  }
  std::size_t GetLastXRef() const { return m_last_xref; }

  std::string Finish() const { return Finish(m_last_xref); }
  std::string Finish(std::size_t xref_offset) const {
    return m_text + "startxref\n" + std::to_string(xref_offset) + "\n%%EOF\n";
  }

private:
  std::string m_text;
  std::map<int, std::size_t> m_offsets;
  std::size_t m_last_xref = 0;
};

// The span points into the string, which has to outlive it and stay unchanged meanwhile.
inline std::span<const std::uint8_t> AsBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace flx::SDF
