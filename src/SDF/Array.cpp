/*
 * Holds the elements of an array in a vector that owns them. Insert and Replace share one order:
 * check the object, associate it with this array, take it over, flag the change. As the checks
 * come first, a rejected object leaves the array untouched. PushBack and PushFront go through
 * Insert, while MoveTo hands elements over without cloning them.
 */
#include "SDF/Array.h"

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "SDF/Indirect.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

Array::Array(std::size_t capacity) { m_elements.reserve(capacity); }

Array::Array(std::span<OwnedValue> elements, Indirect* owner)
    : m_elements(std::make_move_iterator(elements.begin()), std::make_move_iterator(elements.end())) {
  SetOwner(owner);
}

Array::Array(const Array& other) : Container() {
  m_elements.reserve(other.m_elements.size());
  for (const OwnedValue& element : other.m_elements) m_elements.emplace_back(element->Clone());
}

Array::~Array() = default;

void Array::Accept(ObjVisitor& visitor) { visitor.VisitArray(this); }

Obj* Array::Clone() const { return new Array(*this); }

void Array::Write(Filters::FilterWriter& writer) const {
  writer.WriteUChar('[');
  for (std::size_t i = 0; i < m_elements.size(); ++i) {
    if (i > 0) {
      // Breaks the line before elements 51, 101, 151 and so on, counted from 0. Element 1 has the
      // same remainder, but i > 50 keeps it on the first line, which thus holds 51 elements.
      const bool ends_line = i > 50 && i % 50 == 1;
      writer.WriteUChar(ends_line ? '\n' : ' ');
    }
    m_elements[i]->Write(writer);
  }
  writer.WriteUChar(']');
}

Obj* Array::GetAt(std::size_t index) const {
  const auto size = [this] { return m_elements.size(); };
  FLX_CHECK(index<size(), "Array::GetAt - Index is out of range");
  return m_elements[index].get();
}

Obj* Array::Insert(std::size_t index, Obj* obj) {
  FLX_CHECK(obj, "Obj can't be NULL (0)");
  if (const SDFDoc* const this_doc = obj->IsIndirect() ? GetDoc() : nullptr)
    FLX_CHECK(this_doc == obj->GetDoc(), "Objects cannot belong to different documents");
  CheckHasNoOwner(*obj);
  Associate(obj);
  // An index past the end appends: 9 in an array of 3 becomes position 3.
  const std::size_t position = std::min(index, m_elements.size());
  // The object stays the caller's until there is room for it.
  const auto element = m_elements.emplace(m_elements.begin() + static_cast<std::ptrdiff_t>(position));
  element->reset(obj);
  SetModified(true);
  return obj;
}

Obj* Array::PushBack(Obj* obj) { return Insert(m_elements.size(), obj); }
Obj* Array::PushFront(Obj* obj) { return Insert(0, obj); }

void Array::Replace(std::size_t pos, Obj* obj) {
  const auto size = [this] { return m_elements.size(); };
  FLX_CHECK(obj, "Obj can't be NULL (0)");
  if (const SDFDoc* const this_doc = obj->IsIndirect() ? GetDoc() : nullptr)
    FLX_CHECK(this_doc == obj->GetDoc(), "Objects cannot belong to different documents");
  FLX_CHECK(pos < size(), "Array::Replace: Index is out of range");
  // An object that already lies here has its owner and must not be reset onto itself. The array is
  // flagged as modified all the same.
  if (m_elements[pos].get() != obj) {
    CheckHasNoOwner(*obj);
    Associate(obj);
    m_elements[pos].reset(obj);
  }
  SetModified(true);
}

void Array::EraseAt(std::size_t index) {
  if (index >= m_elements.size()) return;
  m_elements.erase(m_elements.begin() + static_cast<std::ptrdiff_t>(index));
  SetModified(true);
}

void Array::MoveTo(Array& other, std::size_t first) {
  // Requires first <= Size(), for the subtraction is unsigned. With 5 elements and first = 3,
  // elements 3 and 4 move, and the resize drops their emptied slots.
  other.m_elements.reserve(other.m_elements.size() + m_elements.size() - first);
  for (std::size_t i = first; i < m_elements.size(); ++i) {
    other.Associate(m_elements[i].get());
    other.m_elements.push_back(std::move(m_elements[i]));
  }
  m_elements.resize(first);
  SetModified(true);
  other.SetModified(true);
}

Obj* Array::MakeIndirect(std::size_t index) {
  // Called only for its range check.
  GetAt(index);
  return Indirect::Replace(m_elements[index]);
}

void Array::Clear() { m_elements.clear(); }

}  // namespace flx::SDF
