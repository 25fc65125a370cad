#pragma once
#include <atomic>

#include "SDF/Obj.h"

namespace flx::SDF {
class DocImpl;

// An indirect object: both its entry in the cross-reference table and the reference "12 0 R" that other
// objects hold. There is one for each object number of a document, and the table owns it.
//
// The target is read from the file when it is first asked for. Every operation not listed here is one of the
// target. A free entry without target answers questions about its kind as null does; the rest throws.
class Indirect final : public Obj {
public:
  enum EntryType : std::uint8_t { e_free, e_in_use, e_compressed };
  // The offset of an entry that a reference has mentioned but no table listed yet.
  static constexpr std::uint64_t s_unset_offset = ~std::uint64_t{0};

  // Takes the target over; it may be null.
  Indirect(DocImpl& doc, Obj* target, std::uint64_t offset, std::uint32_t obj_num, std::uint32_t generation,
           EntryType type, bool modified);
  // Turns a direct value of a container into a new indirect object and puts the reference in its place. The
  // container must belong to a document.
  static Indirect* Replace(OwnedValue& value);
  // Leaves the target alone: XRefTable::Clear deletes all targets first.
  ~Indirect() override;

  // The target, loaded when needed. Never null.
  Obj* Resolve() const {
    Obj* const target = mp_target.load(std::memory_order_acquire);
    return target ? target : Load();
  }
  Obj* GetDirect(bool load = true) override { return load ? Resolve() : GetTarget(); }
  const Obj* GetDirect(bool load = true) const override { return load ? Resolve() : GetTarget(); }
  // Null while not loaded.
  Obj* GetTarget() const { return mp_target.load(std::memory_order_acquire); }
  // With `replace` the old target is deleted and this entry becomes the owner of the new one, which must not
  // be null. Without it the pointer is only stored, to detach a target that goes elsewhere.
  void SetTarget(Obj* obj, bool replace);
  // Deletes the target. The next use loads it again.
  void Unload();

  // The fields of the entry, numbered as in cross-reference streams. Setting them flags nothing.
  EntryType GetField1() const { return m_type; }
  void SetField1(EntryType type) { m_type = type; }
  // In use: where the object lies in the file, 0 when it is new. Free: the next free number. Compressed: the
  // number of the object stream.
  std::uint64_t GetOffset() const override { return m_offset; }
  void SetOffset(std::uint64_t offset) { m_offset = offset; }
  // The generation; for a compressed object its index in the object stream.
  std::uint32_t GetField3() const { return m_generation; }
  void SetField3(std::uint32_t generation) { m_generation = generation; }

  DocImpl& GetDocImpl() const { return m_doc; }
  // For the operations that renumber objects.
  void SetObjNum(std::uint32_t obj_num) { m_obj_num = obj_num; }
  // The 20 bytes of a line in a cross-reference table.
  void WriteXRefEntry(Filters::FilterWriter& writer) const;

  bool IsIndirect() const override { return true; }
  SDFDoc* GetDoc() const override;
  std::uint32_t GetObjNum() const override { return m_obj_num; }
  std::uint16_t GetGenNum() const override {
    return m_type == e_compressed ? 0 : static_cast<std::uint16_t>(m_generation);
  }
  bool IsFree() const override { return m_type == e_free; }
  bool IsLoaded() const override { return GetTarget() != nullptr; }
  void SetMark(bool mark) override { m_mark = mark; }
  bool IsMarked() const override { return m_mark; }
  // Also tells the caches, with `changed` as the object that changed.
  void SetModified(bool modified, Obj* changed = nullptr) override;
  bool IsModified() const override { return m_modified; }
  // Whether no file has the object yet.
  bool IsNew() const { return m_new; }
  void SetNew(bool is_new) { m_new = is_new; }
  // The lowest number beyond the file's table that the object refers to there; 0 for none. Such a reference
  // is read as null.
  std::uint32_t GetDanglingRef() const { return m_dangling_ref; }
  void SetDanglingRef(std::uint32_t obj_num) { m_dangling_ref = obj_num; }
  // Writes the reference, as in "12 0 R".
  void Write(Filters::FilterWriter& writer) const override;
  // This very object.
  Obj* Clone() const override;
  void Accept(ObjVisitor& visitor) override;
  bool IsEqual(const Obj* other) const override;
  bool IsValueEqual(const Obj* other) const override;

  Type GetType() const override;
  bool IsBool() const override;
  bool GetBool() const override;
  void SetBool(bool value) override;
  bool IsNumber() const override;
  double GetNumber() const override;
  void SetNumber(double value) override;
  bool IsNull() const override;
  bool IsString() const override;
  const std::uint8_t* GetBuffer() const override;
  void GetAsPDFText(UString& text) const override;
  void SetString(const UString& text) override;
  void SetString(std::span<const std::uint8_t> bytes) override;
  bool IsName() const override;
  const char* GetName() const override;
  void SetName(const char* text) override;

  bool IsContainer() const override;
  std::size_t Size() const override;
  DictIterator DictBegin() const override;
  DictIterator DictEnd() const override;
  bool IsDict() const override;
  DictIterator Find(const Name& key) const override;
  Obj* FindObj(const Name& key) const override;
  DictIterator Get(const Name& key) const override;
  DictIterator Put(const Name& key, Obj* value) override;
  void Erase(DictIterator position) override;
  void Erase(const Name& key) override;
  void Replace(std::size_t index, Obj* value) override;
  void Replace(DictIterator position, Obj* value) override;
  DictIterator Rename(const Name& old_key, const Name& new_key) override;
  DictIterator Rename(DictIterator position, const Name& new_key) override;
  bool IsArray() const override;
  Obj* GetAt(std::size_t index) const override;
  Obj* Insert(std::size_t index, Obj* obj) override;
  Obj* PushBack(Obj* obj) override;
  void EraseAt(std::size_t index) override;

  bool IsStream() const override;
  bool IsNewStream() const override;
  std::uint64_t GetRawStreamLength() const override;
  std::unique_ptr<Filters::Filter> GetRawStream(bool decrypt) const override;
  using Obj::GetDecodedStream;
  std::unique_ptr<Filters::Filter> GetDecodedStream(bool leave_last) const override;
  void SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filters::Filter> encoder) override;

private:
  Obj* Load() const;
  // Null for a free entry without target.
  Obj* Kind() const;

  // Targets change only under the document's exclusive lock, but for loading, which the object mutex guards.
  // So readers look here before they lock.
  std::atomic<Obj*> mp_target;
  DocImpl& m_doc;
  std::uint64_t m_offset;
  std::uint32_t m_obj_num;
  std::uint32_t m_generation;
  std::atomic<std::uint32_t> m_dangling_ref = 0;
  EntryType m_type;
  bool m_modified;
  bool m_new = false;
  std::atomic<bool> m_mark = false;
};

static_assert(sizeof(Indirect) < 64, "Files hold millions of these");

}  // namespace flx::SDF
