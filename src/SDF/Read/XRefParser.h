#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "SDF/Read/Parser.h"
#include "SDF/StdName.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {

// Reads the cross-reference sections of a file into its document's table. Used once, while the document is
// opened. Throws when the file must be repaired.
class XRefParser final : public Parser {
public:
  XRefParser(DocImpl* doc, Filters::Filter& input);
  ~XRefParser() override;

  void Parse();
  // Notes the header in the document. The number of bytes before it: every offset in the file counts from
  // there. 0 without a header.
  std::uint64_t FindHeader();
  // What the last "startxref" says.
  std::uint64_t FindXRefOffset();

protected:
  bool ContainerOperator(std::string_view keyword) override;
  void PushWrongNumber(double beginning) override;

private:
  // An entry of a classic table.
  struct Line {
    std::uint64_t offset;
    std::uint32_t generation;
    bool in_use;
  };
  struct ObjHeader {
    std::uint64_t obj_num, generation;
  };
  class ClassicTable;

  // Reads a section and returns its trailer; null when the offset lies outside the file. The first trailer
  // becomes the document's.
  Obj* ParseXRef(std::uint64_t offset, bool first);
  Obj* ParseClassicSection(bool first);
  Obj* ParseStreamSection(bool first);
  void ParseHiddenSection(std::uint64_t offset);
  std::string ReadSubsections();
  std::optional<Line> ReadPlainLine();
  Line ReadLine();
  std::optional<std::uint64_t> ToInteger() const;
  std::optional<std::uint64_t> ReadInteger();
  std::optional<ObjHeader> ReadHeaderAt(std::uint64_t offset);
  void ReadXRefStream(Filters::FilterReader& reader, const std::array<std::size_t, 3>& widths,
                      std::uint64_t start, std::uint64_t count);
  void MakeRoom(std::uint64_t size);
  // Keeps what a newer section said about the number; false then.
  bool AddEntry(std::uint64_t obj_num, Indirect::EntryType type, std::uint64_t offset,
                std::uint32_t generation);
  void UnlistDoubtfulNumbers();
  bool MissesObjs() const;
  void FreeUnlistedNumbers();
  Obj* TakeTrailer(bool first);
  std::optional<std::uint64_t> GetSectionOffset(const Obj& trailer, StdName key) const;
  void CheckPDFAFileIDs(const Obj& first_trailer, const Obj& last_trailer) const;

  XRefTable& m_table;
  std::uint64_t m_file_size;
  std::uint64_t m_header_offset = 0;
  bool m_has_wrong_number = false;
  // The chain of sections is still followed after later ones are read, so their trailers are kept here.
  std::vector<OwnedValue> m_trailers;
  // Those of cross-reference streams, which needn't list themselves.
  std::set<std::uint32_t> m_stream_numbers;
  // Those that the last classic table added as free.
  std::vector<std::uint32_t> m_new_free_numbers;
  // Listed as in use, but at the start of the file.
  std::vector<std::uint32_t> m_numbers_without_place;
  // Listed as free, with the place of their object, which no older section lists there. Some programs leave
  // it when they delete an object.
  std::map<std::uint32_t, std::uint64_t> m_free_places;
};

}  // namespace flx::SDF
