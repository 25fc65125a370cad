#pragma once
#include <vector>

#include "SDF/PoolAllocator.h"

namespace flx::SDF {

class Array final : public Container {
public:
  explicit Array(std::size_t capacity = 0);
  // Takes the elements. All must have this owner already, or none like the new array.
  Array(std::span<OwnedValue> elements, Indirect* owner);
  // A deep copy without owner.
  Array(const Array& other);
  ~Array() override;

  Type GetType() const override { return e_array; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  std::size_t Size() const override { return m_elements.size(); }

  bool IsArray() const override { return true; }
  Obj* GetAt(std::size_t index) const override;
  Obj* Insert(std::size_t index, Obj* obj) override;
  Obj* PushBack(Obj* obj) override;
  virtual Obj* PushFront(Obj* obj);
  using Container::Replace;
  void Replace(std::size_t index, Obj* obj) override;
  void EraseAt(std::size_t index) override;
  // Moves the elements from an index on to the end of another array of the same document.
  void MoveTo(Array& other, std::size_t first);
  // Turns a direct element into an indirect object, at the same address. Returns the reference to it. The
  // array must belong to a document.
  Obj* MakeIndirect(std::size_t index);
  // Without flagging anything as modified.
  void Clear();

private:
  std::vector<OwnedValue, PoolAllocator<OwnedValue>> m_elements;
};

}  // namespace flx::SDF
