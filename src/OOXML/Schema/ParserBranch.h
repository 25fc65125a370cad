#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::OOXML {

// An element of a part's tree, and the base of all schema classes. Trees are made by the TreeBuilder alone,
// are never changed, and belong to their root.
class ParserBranch {
public:
  ParserBranch(const ParserBranch&) = delete;
  ParserBranch& operator=(const ParserBranch&) = delete;

  TypeId GetTypeId() const { return m_type; }
  // "Tabs" for CT::Tabs.
  std::string_view GetTypeName() const;
  // The name that the element has in the file: several may have one class.
  ElementId GetElementId() const { return m_element; }

  std::span<const ParserBranch* const> Children() const { return {mp_children, m_child_count}; }
  // The first child of that name, or null. It looks at all children, so keep the result in a loop.
  const ParserBranch* FindChild(ElementId element) const {
    for (const ParserBranch* child : Children())
      if (child->m_element == element) return child;
    return nullptr;
  }

  // The next child after the cursor, which is -1 at first and then the child's index. Null at the end.
  // TypeId::Any and ElementId::e_any accept all.
  const ParserBranch* NextChild(std::uint32_t& cursor, TypeId type, ElementId element) const;
  // The same for any name, which it tells; e_none at the end.
  const ParserBranch* NextChildOfType(std::uint32_t& cursor, TypeId type, ElementId& element) const;

protected:
  ParserBranch() = default;
  ~ParserBranch() = default;

private:
  friend class TreeBuilder;

  TypeId m_type;
  ElementId m_element;
  std::uint32_t m_child_count;
  const ParserBranch* const* mp_children;
};

// The element as one of the class, or of one that extends it; otherwise null, also for null.
template <class T>
const T* As(const ParserBranch* branch) {
  return branch && T::Includes(branch->GetTypeId()) ? static_cast<const T*>(branch) : nullptr;
}

// Whether a flag is set. One that is written without a value is; one that isn't there isn't.
bool IsOn(const CT::OnOff* flag);
// The same for the many words of VML. Any other word counts as not given.
bool IsOn(Token token, bool otherwise);

}  // namespace flx::OOXML
