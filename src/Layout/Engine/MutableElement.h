#pragma once
#include <cstdint>
#include <utility>

#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Model/ContentElement.h"

namespace flx::Layout {
class ResultBox;

// The working copy of a content element, which keeps what layout has done with it. Copies stand at the head
// of a chain whose tail is the untouched rest of the document, and know their neighbours on both sides.
// Nobody frees one: after each page, all go that the rest of the document doesn't need. Until then all stay.
class iMutableElement : public iConstElement {
public:
  // Only ObjectPoolSet::Make has slots. Subclasses take one first and hand it on.
  explicit iMutableElement(PoolSlot& slot);
  iMutableElement(const iMutableElement&) = delete;
  iMutableElement& operator=(const iMutableElement&) = delete;
  // Takes the element out of its chain.
  ~iMutableElement() override;

  const iConstElement* ConstNext() const override { return m_next; }
  iMutableElement* ConstPrev() const { return m_prev; }
  ElementType GetType() const override { return eMutableElement; }
  bool IsMutable() const override { return true; }
  // The element itself, which can't change its place this way.
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  iMutableElement* TryMutable() const override { return const_cast<iMutableElement*>(this); }
  void Serialize(KeyValueSerializerBase&) const override {}
  // The element if it is a T, or else null.
  template <class T>
  T* As() {
    return dynamic_cast<T*>(this);
  }

  // Lays out as much of the element as fits the request, and answers in the result, which is open and empty.
  virtual void PlaceContent(const PaginationCtx& request, ResultBox& result) = 0;
  // A copy with its own state, for a second attempt. Chains inside are copied with CloneList. Link nothing:
  // that is CloneMutablePart's.
  virtual iMutableElement& Clone(const PaginationCtx& context) const = 0;
  // Marks every working copy that this element points to, but for its neighbours.
  virtual void KeepAlive() {}

  // Puts another element, or nothing, behind this one. Returns it.
  const iConstElement* SetSibling(const iConstElement* sibling);
  // Leaves the chain; the neighbours aren't joined.
  void BreakBonds();
  // Makes the element, if it is a working copy, the head of its chain.
  static void DetachFromPrev(const iConstElement* element);
  // Whether the element is this one or a working copy behind it.
  bool FindInChain(const iConstElement* element) const;

  // Copies the working copies of a chain. The rest of the document is shared.
  static const iConstElement* CloneList(const iConstElement* element, const PaginationCtx& context);
  iMutableElement& CloneMutablePart(const PaginationCtx& context) const;

  // For KeepAlive: they mark elements with all that these point to. Null and const elements are fine.
  static void KeepChainAlive(const iConstElement* head);
  static void KeepSingleAlive(const iConstElement* element);
  bool IsValid() const { return mp_slot->m_ref_count != -1; }

private:
  PoolSlot* mp_slot;
  const iConstElement* m_next = nullptr;
  iMutableElement* m_prev = nullptr;
};

// Makes the working copy of a content element, which takes its place in the chain: behind `prev`, if there is
// one, and before the element's successor. T's constructor gets a slot and the arguments.
template <class T, class... Args>
T& MakeWorkingCopy(const iConstElement& original, iMutableElement* prev, const PaginationCtx& context,
                   Args&&... args) {
  T& copy = context.Make<T>(std::forward<Args>(args)...);
  copy.SetSibling(original.ConstNext());
  if (prev) prev->SetSibling(&copy);
  return copy;
}

}  // namespace flx::Layout
