#pragma once
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "SDF/Damage.h"
#include "SDF/Read/MendingParser.h"

namespace flx::SDF {

// Loads indirect objects of a document from its file.
class ObjParser final : public MendingParser {
public:
  ObjParser(DocImpl* doc, Filters::Filter& input) : MendingParser(doc, input) {}

  using Parser::GetObj;
  // Sets the entry's target. Callers hold the document's object mutex, unless the object is compressed: then
  // all objects of its stream are loaded, and others may load theirs meanwhile.
  void GetObj(Indirect& entry);
  // The same, but an object that can't be read is null from then on, as the PDF standard has it.
  void Load(Indirect& entry);
  void NoteDamage(std::uint32_t obj_num, Damage damage);
  std::optional<Damage> FindDamage(const Indirect& entry) const;
  bool HasDamage() const;
  void SetDamageReport(DamageReport report);
  // Loads the members of an object stream that the table assigns to it. While the table is rebuilt they are
  // only entered there, each unless a copy further on in the file is known.
  void LoadCompressedObjects(Indirect& stream, bool rebuild);

protected:
  OwnedValue MakeReference(std::uint32_t obj_num, double generation) override;

private:
  class Unpacking;
  void LoadFromStream(Indirect& entry);
  void LoadMembers(Indirect& stream, Indirect* wanted);
  void EnterMembers(Indirect& stream);
  struct ObjId {
    std::uint32_t obj_num;
    std::uint16_t gen_num;
  };
  class Reading;
  ObjId FindBody(Indirect& entry);
  bool IsInPlace(const Indirect& entry);
  void ReadHeader(const Indirect& entry);
  void ReadPDFAHeader(const Indirect& entry);
  void CheckPDFAEnd(const Indirect& entry, bool is_after_eol);
  void MakeStream(Indirect& entry, ObjId id);
  std::uint64_t FindRoom(Indirect& entry);
  void CheckPDFA(bool is_met, PDF::PDFA::ErrorCode error, const Indirect& entry) const;

  // By object number. The document's object mutex guards it.
  std::map<std::uint32_t, Damage> m_damaged;
  // Where the objects begin, in file order, once FindRoom() needs that.
  std::vector<std::uint64_t> m_begins;
  DamageReport m_damage_report;
  // Guards the set of object streams that some thread is unpacking.
  std::mutex m_unpacking_mutex;
  std::condition_variable m_unpacked;
  std::multiset<const Indirect*> m_unpacking;
};

// Reads the objects of one object stream.
class ObjStmParser final : public MendingParser {
public:
  // Decodes the whole stream, which has at most max_count objects. A damaged /N or /First is found out.
  ObjStmParser(Indirect& stream, DocImpl& doc, std::size_t max_count);
  ~ObjStmParser() override;

  std::size_t GetCount() const { return m_pairs.size(); }
  std::uint32_t GetObjNumAt(std::size_t index) const { return m_pairs[index].first; }
  // The object gets this owner.
  std::unique_ptr<Obj> GetObjAt(std::size_t index, Indirect& owner);
  using MendingParser::HasLostPart;

protected:
  OwnedValue MakeReference(std::uint32_t obj_num, double generation) override;

private:
  // So many at most, and only those that begin before an offset.
  void ReadPairs(std::size_t count, std::uint64_t end);

  std::vector<std::uint8_t> m_data;
  std::unique_ptr<Filters::Filter> mp_input;
  std::uint64_t m_first = 0;
  // Object numbers, and offsets from the first object on.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> m_pairs;
};

// Cross-reference and object streams are decoded while documents are opened and objects loaded. Throws when
// one names a filter for images, whose decoder may need objects and locks itself.
void CheckStructureFilters(const Obj& stream);

}  // namespace flx::SDF
