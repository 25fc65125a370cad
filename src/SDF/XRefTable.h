#pragma once
#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "SDF/Indirect.h"

namespace flx::SDF {

// The place of one object number: empty, an entry as the file lists it, or the indirect object made of that.
// Most objects of a large file are never asked for, so until then 8 bytes have to do.
class XRefSlot {
public:
  struct Listing {
    Indirect::EntryType type;
    std::uint64_t offset;
    std::uint32_t generation;
  };

  XRefSlot() = default;
  XRefSlot(XRefSlot&& other) noexcept : m_value(other.Exchange(0)) {}
  XRefSlot& operator=(XRefSlot&& other) noexcept {
    Reset(other.Exchange(0));
    return *this;
  }
  XRefSlot& operator=(std::unique_ptr<Indirect> entry) noexcept {
    Reset(reinterpret_cast<std::uintptr_t>(entry.release()));
    return *this;
  }
  ~XRefSlot() { Reset(0); }

  // Null when the slot is empty or its object wasn't made yet.
  Indirect* Get() const {
    const std::uint64_t value = m_value.load(std::memory_order_acquire);
    return IsListed(value) ? nullptr : ToIndirect(value);
  }
  explicit operator bool() const { return Get() != nullptr; }
  Indirect* operator->() const { return Get(); }
  Indirect& operator*() const { return *Get(); }
  std::unique_ptr<Indirect> Take() {
    return std::unique_ptr<Indirect>(Get() ? ToIndirect(Exchange(0)) : nullptr);
  }

  // An entry without object, as in the file.
  bool IsListed() const { return IsListed(m_value.load(std::memory_order_relaxed)); }
  std::optional<Listing> GetListing() const {
    const std::uint64_t value = m_value.load(std::memory_order_relaxed);
    return IsListed(value) ? std::optional(ToListing(value)) : std::nullopt;
  }
  // Puts one into an empty slot. False when the numbers are too large for it.
  bool List(Indirect::EntryType type, std::uint64_t offset, std::uint32_t generation);
  // The object, made when needed; null for an empty slot. Safe to call from several threads.
  Indirect* Make(DocImpl& doc, std::uint64_t obj_num) const {
    const std::uint64_t value = m_value.load(std::memory_order_acquire);
    return IsListed(value) ? MakeListed(value, doc, obj_num) : ToIndirect(value);
  }

private:
  static bool IsListed(std::uint64_t value) { return (value & 1) != 0; }
  static Listing ToListing(std::uint64_t value) {
    return {static_cast<Indirect::EntryType>(value >> 1 & 3), value >> 19,
            static_cast<std::uint32_t>(value >> 3 & 0xFFFF)};
  }
  static Indirect* ToIndirect(std::uint64_t value) {
    return reinterpret_cast<Indirect*>(value);  // NOLINT(performance-no-int-to-ptr)
  }
  Indirect* MakeListed(std::uint64_t value, DocImpl& doc, std::uint64_t obj_num) const;
  // Only under the exclusive lock, like all that moves slots.
  std::uint64_t Exchange(std::uint64_t value) {
    const std::uint64_t old_value = m_value.load(std::memory_order_relaxed);
    m_value.store(value, std::memory_order_relaxed);
    return old_value;
  }
  void Reset(std::uint64_t value) {
    const std::uint64_t old_value = Exchange(value);
    if (old_value != 0 && !IsListed(old_value)) delete ToIndirect(old_value);
  }

  // The address of an object, or from the lowest bit: 1, the type (2 bits), the generation (16), the offset.
  mutable std::atomic<std::uint64_t> m_value = 0;
};

// All indirect objects of a document, by object number. It owns them and, through them, all loaded objects.
//
// Readers look entries up without a lock. So the main part may grow, shrink or move only under the document's
// exclusive lock, or before the document is shared. What readers add goes to an overflow part with a mutex of
// its own, which the next writer merges.
class XRefTable {
public:
  // The highest object number that the PDF standard allows.
  static constexpr std::uint64_t s_max_obj_num = 8388607;
  // In a damaged file of this size, object numbers from here on don't count: a small one with a huge number
  // would need much memory for its table.
  static std::uint64_t GetObjNumLimit(std::uint64_t file_size);

  explicit XRefTable(DocImpl& doc) : m_doc(doc) {}
  ~XRefTable() { Clear(); }

  // The main part. Its slots may be empty.
  std::size_t Size() const { return m_entries.size(); }
  std::size_t size() const { return m_entries.size(); }
  bool empty() const { return m_entries.empty(); }
  // The slot of an object number below the size of both parts.
  XRefSlot& GetAt(std::size_t obj_num) {
    XRefSlot& slot = obj_num < m_entries.size() ? m_entries[obj_num] : GetOverflowAt(obj_num);
    slot.Make(m_doc, obj_num);
    return slot;
  }
  // Null when the number is in neither part or its slot is empty.
  Indirect* Find(std::uint64_t obj_num) const {
    return obj_num < m_entries.size() ? m_entries[obj_num].Make(m_doc, obj_num) : FindInOverflow(obj_num);
  }
  // Also null when nobody asked for the object yet: it is neither loaded nor changed then.
  Indirect* FindMade(std::uint64_t obj_num) const {
    return obj_num < m_entries.size() ? m_entries[obj_num].Get() : FindInOverflow(obj_num);
  }
  // For walks over all numbers, of which millions may be free: null for those, and no object is made for
  // them.
  Indirect* FindInUse(std::uint64_t obj_num) const;
  // What the file says of a number whose object nobody asked for yet.
  std::optional<XRefSlot::Listing> FindListing(std::uint64_t obj_num) const {
    return obj_num < m_entries.size() ? m_entries[obj_num].GetListing() : std::nullopt;
  }

  // These change the main part.
  void Merge();
  void Resize(std::size_t size);
  void Reserve(std::size_t size);
  // Makes sure that there is a slot for this number, and room for the next ones.
  XRefSlot& Grow(std::size_t obj_num);
  // What a section of the file lists. Only for numbers whose object wasn't made or has an unset offset.
  void List(std::size_t obj_num, Indirect::EntryType type, std::uint64_t offset, std::uint32_t generation);
  bool IsListed(std::size_t obj_num) const;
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
  XRefSlot& GetOverflowAt(std::size_t obj_num);
  Indirect* FindInOverflow(std::uint64_t obj_num) const;

  DocImpl& m_doc;
  mutable std::mutex m_mutex;
  Indirect* mp_shared[2] = {};
  // A deque, because callers keep references to slots while others append.
  std::deque<XRefSlot> m_overflow;
  std::uint64_t m_last_xref_offset = 0;
  std::vector<XRefSlot> m_entries;
};

}  // namespace flx::SDF
