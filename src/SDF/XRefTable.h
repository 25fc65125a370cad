#pragma once
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <vector>

#include "SDF/Indirect.h"

namespace flx::SDF {

// All indirect objects of a document, by object number. It owns them and, through them, all loaded objects.
//
// Readers look entries up without a lock. So the main part may grow, shrink or move only under the document's
// exclusive lock, or before the document is shared. What readers add goes to an overflow part with a mutex of
// its own, which the next writer merges.
class XRefTable {
public:
  // The highest object number that the PDF standard allows.
  static constexpr std::uint64_t s_max_obj_num = 8388607;

  XRefTable() = default;
  ~XRefTable() { Clear(); }

  // The main part. Its slots may be empty.
  std::size_t Size() const { return m_entries.size(); }
  std::size_t size() const { return m_entries.size(); }
  bool empty() const { return m_entries.empty(); }
  // The slot of an object number below the size of both parts.
  std::unique_ptr<Indirect>& GetAt(std::size_t obj_num) {
    return obj_num < m_entries.size() ? m_entries[obj_num] : GetOverflowAt(obj_num);
  }
  // Null when the number is in neither part or its slot is empty.
  Indirect* Find(std::uint64_t obj_num) const {
    return obj_num < m_entries.size() ? m_entries[obj_num].get() : FindInOverflow(obj_num);
  }

  // These change the main part.
  void Merge();
  void Resize(std::size_t size);
  void Reserve(std::size_t size);
  // Makes sure that there is a slot for this number, and room for the next ones.
  std::unique_ptr<Indirect>& Grow(std::size_t obj_num);
  Indirect* PushBack(std::unique_ptr<Indirect> entry);
  // Deletes all targets, then all entries.
  void Clear();
  bool IsModified() const;

  // Objects that readers may need although the file lacks them. `make` builds the object on first use.
  enum SharedObj { e_default_font, e_placeholder_page };
  Indirect* GetShared(SharedObj which, DocImpl& doc, Indirect::EntryType type,
                      std::unique_ptr<Obj> (*make)());
  bool IsShared(const Indirect* entry) const;
  // The entry loses its object. Should it be a shared one, the next who needs it gets another.
  void ForgetShared(const Indirect* entry);

  // Where the newest cross-reference section lies in the file; 0 after a repair.
  std::uint64_t GetLastXRefOffset() const { return m_last_xref_offset; }
  void SetLastXRefOffset(std::uint64_t offset) { m_last_xref_offset = offset; }

private:
  std::unique_ptr<Indirect>& GetOverflowAt(std::size_t obj_num);
  Indirect* FindInOverflow(std::uint64_t obj_num) const;

  mutable std::mutex m_mutex;
  Indirect* mp_shared[2] = {};
  // A deque, because callers keep references to slots while others append.
  std::deque<std::unique_ptr<Indirect>> m_overflow;
  std::uint64_t m_last_xref_offset = 0;
  std::vector<std::unique_ptr<Indirect>> m_entries;
};

}  // namespace flx::SDF
