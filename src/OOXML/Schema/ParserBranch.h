#pragma once
#include <algorithm>
#include <cstddef>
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
  // For elements that have some dozens at most, and that much refers to: a file that has a million of them
  // can't make each reference look at them all.
  std::span<const ParserBranch* const> FirstChildren() const {
    return Children().first(std::min<std::size_t>(m_child_count, s_most_properties));
  }
  // The first child of that name, or null. What has a name of its own stands before or behind all content,
  // and is only looked for there.
  const ParserBranch* FindChild(ElementId element) const {
    for (const ParserBranch* child : FirstChildren())
      if (child->m_element == element) return child;
    if (m_child_count <= s_most_properties) return nullptr;
    for (const ParserBranch* child : Children().last(s_most_properties))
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

  static constexpr std::size_t s_most_properties = 512;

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
