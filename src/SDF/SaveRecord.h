#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "SDF/Indirect.h"

namespace flx::SDF {
class DocImpl;
class XRefTable;

// What a save will change in the document, and the cross-reference table of the new file. The writers add to
// it and change nothing themselves; Apply comes after everything is flushed and in its place. A failed save
// drops the record, and the document stays as it was.
class SaveRecord {
public:
  // A line of the new table, with the fields of Indirect.
  struct Entry {
    std::uint64_t offset = 0;
    std::uint32_t generation = 0;
    Indirect::EntryType type = Indirect::e_free;
    // Written or freed by this save, which must list it.
    bool is_changed = false;
    // What the document holds under this number isn't what the new file has there.
    bool is_replaced = false;
  };

  // Starts from the present table, without the empty slots at its end.
  explicit SaveRecord(const XRefTable& table);
  // For a new table whose numbers are all in use, but for 0.
  explicit SaveRecord(std::size_t size);

  std::size_t Size() const { return m_entries.size(); }
  const Entry& GetAt(std::size_t obj_num) const { return m_entries[obj_num]; }

  // A written object. The fields are those of its entry: type, offset or object stream, and generation or
  // index.
  void AddObj(const Indirect& obj, Indirect::EntryType type, std::uint64_t offset, std::uint32_t generation);
  // The data of a written stream, and the numbers that they were enciphered with, which are those of its
  // object.
  void AddStream(std::uint64_t data_offset, std::uint64_t length, std::uint32_t obj_num,
                 std::uint16_t gen_num);
  // A number for a stream that is made for the file and not for the document: an object stream or
  // cross-reference data. Takes those of such streams in the old file first.
  std::uint32_t AddFileStream();
  void SetFileStreamOffset(std::uint32_t obj_num, std::uint64_t offset);
  // The file has another object under this number than the document.
  void SetReplaced(std::uint32_t obj_num) { m_entries[obj_num].is_replaced = true; }
  // A free object that others refer to: it is written as null from now on.
  void Revive(std::uint32_t obj_num);
  // Puts the object in front of the free list.
  void Free(std::uint32_t obj_num);
  // Numbers that AddFileStream may take.
  void SetReusable(std::vector<std::uint32_t> obj_nums) { m_reusable = std::move(obj_nums); }
  // For a table that stands alone: links the free entries in order, and lists every entry.
  void LinkFreeEntries();

  // Sets the new values and clears the modified flags of the written objects. Needs the exclusive lock.
  void Apply(DocImpl& doc) const;

private:
  struct WrittenStream {
    std::uint32_t obj_num;
    std::uint16_t gen_num;
    std::uint64_t data_offset;
    std::uint64_t length;
  };

  std::vector<Entry> m_entries;
  std::vector<WrittenStream> m_streams;
  // From the largest on.
  std::vector<std::uint32_t> m_reusable;
};

}  // namespace flx::SDF
