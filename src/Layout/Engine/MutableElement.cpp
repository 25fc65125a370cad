/*
 * Keeps the chain of working copies consistent and marks those that must survive. SetSibling is
 * where links are made: m_next and the m_prev of a mutable successor change together, while a
 * const successor has no link back. Cloning copies the mutable head of a chain and shares the
 * tail. The count in the slot is -1 for an element that is no longer valid, 0 for an unmarked one
 * and above 0 for a marked one.
 */
#include "Layout/Engine/MutableElement.h"

#include "Layout/Base/LayoutException.h"

namespace flx::Layout {

iMutableElement::iMutableElement(PoolSlot& slot) : mp_slot(&slot) {
  slot.mp_element = this;
  slot.m_ref_count = 0;
}

iMutableElement::~iMutableElement() {
  // Both neighbours forget this element, or they would keep pointers to a destroyed one.
  if (m_prev) m_prev->m_next = nullptr;
  if (iMutableElement* const next = m_next ? m_next->TryMutable() : nullptr) next->m_prev = nullptr;
}

iMutableElement* iMutableElement::AsMutable(iMutableElement* prev, const PaginationCtx&) const {
  FLX_LAYOUT_CHECK(m_prev == prev || prev == this || prev == 0);
  return TryMutable();
}

const iConstElement* iMutableElement::SetSibling(const iConstElement* sibling) {
  const std::int32_t m_ref_count = mp_slot->m_ref_count;
  FLX_LAYOUT_CHECK(m_ref_count != -1);
  FLX_LAYOUT_CHECK(sibling != this);
  if (m_next == sibling) return sibling;
  if (iMutableElement* const next = m_next ? m_next->TryMutable() : nullptr) {
    FLX_LAYOUT_CHECK(next->m_prev == this);
    // The old successor becomes the head of its own chain. It isn't joined to the new one.
    next->m_prev = nullptr;
  }
  m_next = nullptr;
  if (!sibling) return nullptr;
  iMutableElement* const next = sibling->TryMutable();
#ifndef NDEBUG
  // Hanging an element in front of its own predecessors would close a ring, and walks along the
  // chain would never end.
  FLX_CHECK_WITH_TEXT(LayoutAssertException, !next || !next->FindInChain(this),
                      "(!sibling->FindInChain(this))", "!sibling->FindInChain(this)");
#endif
  if (next) {
    // A successor must have been detached from its former place first, by BreakBonds or
    // DetachFromPrev.
    FLX_LAYOUT_CHECK(!next->m_prev);
    next->m_prev = this;
  }
  return m_next = sibling;
}

void iMutableElement::BreakBonds() {
  SetSibling(nullptr);
  DetachFromPrev(this);
}

void iMutableElement::DetachFromPrev(const iConstElement* element) {
  iMutableElement* const mut = element ? element->TryMutable() : nullptr;
  if (!mut || !mut->m_prev) return;
  mut->m_prev->m_next = nullptr;
  mut->m_prev = nullptr;
}

bool iMutableElement::FindInChain(const iConstElement* element) const {
  for (const iMutableElement* current = this; current;
       current = current->m_next ? current->m_next->TryMutable() : nullptr) {
    if (current == element) return true;
  }
  return false;
}

const iConstElement* iMutableElement::CloneList(const iConstElement* element, const PaginationCtx& context) {
  const iMutableElement* const mut_el = element ? element->TryMutable() : nullptr;
  if (!mut_el) return element;
  // Only the head of a chain may be copied, or the copies would lack the elements before it.
  FLX_LAYOUT_CHECK(mut_el->ConstPrev() == 0);
  return &mut_el->CloneMutablePart(context);
}

iMutableElement& iMutableElement::CloneMutablePart(const PaginationCtx& context) const {
  const std::int32_t m_ref_count = mp_slot->m_ref_count;
  FLX_LAYOUT_CHECK(m_ref_count != -1);
  iMutableElement& first = Clone(context);
  iMutableElement* last = &first;
  const iConstElement* rest = m_next;
  // Two working copies A and B before a const C give new copies of A and B, and the second is
  // linked to the same C.
  for (; rest && rest->TryMutable(); rest = rest->ConstNext()) {
    iMutableElement& copy = rest->TryMutable()->Clone(context);
    last->SetSibling(&copy);
    last = &copy;
  }
  last->SetSibling(rest);
  return first;
}

void iMutableElement::KeepChainAlive(const iConstElement* head) {
  for (; head && head->TryMutable(); head = head->ConstNext()) KeepSingleAlive(head);
}

void iMutableElement::KeepSingleAlive(const iConstElement* element) {
  iMutableElement* const head = element ? element->TryMutable() : nullptr;
  if (!head) return;
  FLX_LAYOUT_CHECK(head->IsValid());
  if (head->mp_slot->m_ref_count > 0) return;  // with all that it points to
  // Marked before KeepAlive goes on to what it points to, so a pointer that leads back here stops
  // at the test above.
  head->mp_slot->m_ref_count = 1;
  head->KeepAlive();
}

}  // namespace flx::Layout
