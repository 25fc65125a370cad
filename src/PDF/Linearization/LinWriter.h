#pragma once
#include <cstdint>
#include <string>
#include <unordered_map>
#include <vector>

#include "PDF/Linearization/LinInfo.h"

namespace flx::SDF {
class DocWriter;
}

namespace flx::SDF::lindetail {

// Writes a file whose order is known. It works out all positions before it writes the first object, so the
// output never goes back. Positions count from the header.
class LinWriter {
public:
  // The objects have their new numbers by now.
  LinWriter(DocWriter& writer, LinInfo info);
  void Write(const char* header);

private:
  using Bytes = std::vector<std::uint8_t>;

  void BuildObjStms();
  void MeasureObjs();
  void Arrange();
  void SetAllOffsets(std::uint64_t first_xref_room);
  // Returns where the next object lies.
  std::uint64_t SetOffsets(const ObjRange& objs, std::uint64_t position);
  std::string MakeLinearizationDict() const;
  Bytes MakeFirstXRef() const;
  Bytes MakeMainXRef();

  void WriteObjs(const ObjRange& objs);
  void WritePadding(std::uint64_t end, std::uint8_t byte);

  DocWriter& m_writer;
  const LinInfo m_info;
  // All but the first page and what belongs to the document as a whole.
  const ObjRange m_main_objs;
  // Of each object, by number; 0 for members of object streams.
  std::vector<std::uint64_t> m_lengths;
  // Complete objects that are made for the file, by number.
  std::unordered_map<std::uint32_t, Bytes> m_made;
  Bytes m_first_xref, m_main_xref;

  // The header's own place in the output.
  std::uint64_t m_header_offset = 0;
  std::uint64_t m_first_xref_offset = 0;
  std::uint64_t m_document_offset = 0;
  std::uint64_t m_hint_offset = 0;
  std::uint64_t m_first_page_end = 0;
  std::uint64_t m_main_xref_offset = 0;
  std::uint64_t m_main_entries_offset = 0;
  std::uint64_t m_file_size = 0;
};

}  // namespace flx::SDF::lindetail
