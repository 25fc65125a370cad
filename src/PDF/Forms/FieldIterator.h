#pragma once
#include <cstddef>
#include <memory>
#include <vector>

#include "PDF/Forms/Field.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {

// Goes over the leaves of a form's field tree: mostly widgets, so that a field with three of them comes three
// times. Fields created on the way don't come up.
class FieldIterator {
public:
  // The end.
  FieldIterator() = default;
  explicit FieldIterator(const SDF::SDFDoc& doc);
  // On the first field of exactly this full name, or at the end.
  FieldIterator(const SDF::SDFDoc& doc, const UString& name);

  // A field without dictionary at the end.
  const Field& operator*() const { return m_field; }
  Field* operator->() { return &m_field; }
  FieldIterator& operator++();
  bool operator==(const FieldIterator& other) const {
    return m_field.GetSDFObj() == other.m_field.GetSDFObj() &&
           (!m_field.GetSDFObj() || m_index == other.m_index);
  }

private:
  void MoveTo(std::size_t index);

  // Found at the start: damaged trees may lead in circles. Shared by copies.
  std::shared_ptr<const std::vector<SDF::Obj*>> mp_leaves;
  std::size_t m_index = 0;
  Field m_field;
};

}  // namespace flx::PDF
