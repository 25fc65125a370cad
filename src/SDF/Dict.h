#pragma once
#include <vector>

#include "SDF/PoolAllocator.h"

namespace flx::SDF {

// Entries are always in the byte order of their keys.
class Dict final : public Container {
public:
  Dict();
  // Takes keys and values that alternate; the keys must be names. Of equal keys the last one stays. All
  // objects must have this owner already, or none like the new dictionary. Flags nothing as modified.
  Dict(std::span<OwnedValue> keys_and_values, Indirect* owner);
  // A deep copy without owner.
  Dict(const Dict& other);
  ~Dict() override;

  Type GetType() const override { return e_dict; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  // The same as if the key had this value.
  void WriteWith(Filters::FilterWriter& writer, const Name& key, const Obj& value) const;
  std::size_t Size() const override { return m_entries.size(); }

  DictIterator DictBegin() const override;
  DictIterator DictEnd() const override;
  bool IsDict() const override { return true; }
  DictIterator Find(const Name& key) const override;
  Obj* FindObj(const Name& key) const override;
  DictIterator Get(const Name& key) const override;
  DictIterator Put(const Name& key, Obj* value) override;
  void Erase(DictIterator position) override;
  void Erase(const Name& key) override;
  using Container::Replace;
  void Replace(DictIterator position, Obj* value) override;
  DictIterator Rename(const Name& old_key, const Name& new_key) override;
  DictIterator Rename(DictIterator position, const Name& new_key) override;
  // Turns a direct value into an indirect object, at the same address. Returns the reference to it. Throws
  // when the key is missing. The dictionary must belong to a document.
  Obj* MakeIndirect(const Name& key);

private:
  friend class DictIterator;
  // Where the key is or belongs.
  std::size_t LowerBound(const Name& key) const;
  DictIterator FindEntry(const Name& key) const;
  DictIterator At(std::size_t index) const;
  // The entry's present index; Size() when it isn't in this dictionary.
  std::size_t IndexOf(const DictIterator& position) const;
  DictIterator InsertAt(std::size_t index, const Name& key);
  void EraseAndFlag(std::size_t index);

  std::vector<std::unique_ptr<DictEntry>, PoolAllocator<std::unique_ptr<DictEntry>>> m_entries;
};

}  // namespace flx::SDF
