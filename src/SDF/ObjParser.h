#pragma once
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "SDF/Parser.h"

namespace flx::SDF {

// Loads indirect objects of a document from its file. Callers hold the document's object mutex.
class ObjParser final : public Parser {
public:
  using Parser::Parser;

  using Parser::GetObj;
  // Sets the entry's target. For a compressed object all others of its object stream are loaded too.
  void GetObj(Indirect& entry);
  // Loads the members of an object stream that the table assigns to it. While the table is rebuilt the
  // stream's own list decides, and entries are made as needed.
  void LoadCompressedObjects(Indirect& stream, bool rebuild);

protected:
  bool ContainerOperator(std::string_view keyword) override;
  void ProcessString(std::vector<std::uint8_t>& bytes) override;

private:
  // From the header of the object being read: its strings were enciphered with these.
  std::uint32_t m_obj_num = 0;
  std::uint16_t m_gen_num = 0;
};

// Reads the objects of one object stream.
class ObjStmParser final : public Parser {
public:
  // Decodes the whole stream.
  ObjStmParser(Indirect& stream, DocImpl& doc, bool rebuild);
  ~ObjStmParser() override;

  std::size_t GetCount() const { return m_pairs.size(); }
  // 0 when the index is past the end.
  std::uint32_t GetObjNumAt(std::size_t index) const;
  // The object that the next GetNextObj reads.
  void SetNext(std::size_t index) { m_next = index; }
  // The object gets the given owner, if any.
  std::unique_ptr<Obj> GetNextObj(Indirect* owner);

protected:
  bool ContainerOperator(std::string_view keyword) override;

private:
  void XRefResize(std::uint64_t obj_num);

  const bool m_rebuild;
  std::uint64_t m_first = 0;
  // Object numbers, and offsets from the first object on.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> m_pairs;
  std::size_t m_next = 0;
  std::vector<std::uint8_t> m_data;
  std::unique_ptr<Filters::Filter> mp_input;
};

}  // namespace flx::SDF
