#include "FDF/FDFFieldIterator.h"

#include "Common/Exception.h"

namespace flx::FDF {

FDFFieldIterator::FDFFieldIterator(SDF::Obj* fields) : m_walk(fields), m_field(nullptr, fields) {
  MoveToNextLeaf();
}

void FDFFieldIterator::increment() {
  // NOLINTNEXTLINE(modernize-use-nullptr): apps see the text
  FLX_CHECK(m_field.mp_leaf_node != 0, "Invalid increment operation");
  MoveToNextLeaf();
}

void FDFFieldIterator::MoveToNextLeaf() {
  SDF::Obj* node = m_walk.Next();
  while (node && !m_walk.IsLeaf()) node = m_walk.Next();
  m_field.mp_leaf_node = node;
  m_walk.GetPlace(m_field.m_place);
}

}  // namespace flx::FDF
