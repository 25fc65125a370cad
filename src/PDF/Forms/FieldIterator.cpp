/*
 * Collects the leaves of the field tree up front, then steps through that list by index. Beyond
 * the last leaf, or without a form, the current field has no dictionary, which marks the end.
 */
#include "PDF/Forms/FieldIterator.h"

#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF {

FieldIterator::FieldIterator(const SDF::SDFDoc& doc) {
  const SDF::Obj* const form = acroforms::GetAcroForm(doc);
  if (!form) return;
  std::vector<SDF::Obj*> leaves;
  acroforms::FieldTreeWalk walk(form->FindObj(SDF::e_Fields));
  while (SDF::Obj* const node = walk.Next()) {
    if (!walk.Enter()) leaves.push_back(node);
  }
  mp_leaves = std::make_shared<const std::vector<SDF::Obj*>>(std::move(leaves));
  MoveTo(0);
}

FieldIterator::FieldIterator(const SDF::SDFDoc& doc, const UString& name) : FieldIterator(doc) {
  while (m_field.GetSDFObj() && m_field.GetName() != name) ++*this;
}

FieldIterator& FieldIterator::operator++() {
  // At the end this does nothing, so MoveTo never touches the list that a default iterator lacks.
  if (m_field.GetSDFObj()) MoveTo(m_index + 1);
  return *this;
}

void FieldIterator::MoveTo(std::size_t index) {
  m_index = index;
  m_field = Field(index < mp_leaves->size() ? (*mp_leaves)[index] : nullptr);
}

}  // namespace flx::PDF
