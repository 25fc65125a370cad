#pragma once
#include "FDF/FDFField.h"
#include "FDF/FieldPathWalk.h"

namespace flx::FDF {

// Goes over the fields of an FDF document that have no kids.
class FDFFieldIterator {
public:
  // On the first field below a /Fields array. Null gives the end.
  explicit FDFFieldIterator(SDF::Obj* fields = nullptr);

  // A field without dictionary at the end.
  const FDFField& operator*() const { return m_field; }
  FDFField* operator->() { return &m_field; }
  UString GetCurrentName() const { return m_walk.GetName(); }
  // Throws at the end.
  FDFFieldIterator& operator++() {
    increment();
    return *this;
  }
  bool operator==(const FDFFieldIterator& other) const {
    return m_field.mp_leaf_node == other.m_field.mp_leaf_node;
  }

private:
  // Apps see this name when a step fails.
  void increment();  // NOLINT(readability-identifier-naming)
  void MoveToNextLeaf();

  FieldPathWalk m_walk;
  FDFField m_field;
};

}  // namespace flx::FDF
