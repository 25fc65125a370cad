#pragma once
#include <cstddef>
#include <vector>

#include "OOXML/Schema/ParserBranch.h"

namespace flx::OOXML {

// Stands on one child of an element after the other.
class ChildIterator {
public:
  // Stands on nothing.
  ChildIterator() = default;
  // On the first child. Only those of the type and the name count; by default all do.
  explicit ChildIterator(const ParserBranch& parent, TypeId type = TypeId::Any,
                         ElementId element = ElementId::e_any)
      : mp_parent(&parent), m_type(type), m_element(element) {
    Next();
  }

  // Null behind the last child.
  const ParserBranch* Get() const { return mp_current; }
  explicit operator bool() const { return mp_current != nullptr; }
  const ParserBranch* operator->() const { return mp_current; }
  const ParserBranch& operator*() const { return *mp_current; }
  // The child if it is a T, or else null.
  template <class T>
  const T* As() const {
    return OOXML::As<T>(mp_current);
  }

  // False when there is no further child.
  bool Next() {
    mp_current = mp_parent ? mp_parent->NextChild(m_cursor, m_type, m_element) : nullptr;
    if (!mp_current) mp_parent = nullptr;
    return mp_current != nullptr;
  }

private:
  const ParserBranch* mp_current = nullptr;
  const ParserBranch* mp_parent = nullptr;
  TypeId m_type = TypeId::Any;
  ElementId m_element = ElementId::e_any;
  std::uint32_t m_cursor = static_cast<std::uint32_t>(-1);
};

// A walk through a tree. The last iterator is the innermost one.
using ChildIteratorStack = std::vector<ChildIterator>;

// What a walk does with an element.
enum class Visit { e_take, e_enter, e_skip };

// The next element that is taken, in the document's order, or null. Such an element isn't entered.
template <class Decide>
const ParserBranch* FindNextItem(ChildIteratorStack& walk, Decide&& decide) {
  while (!walk.empty()) {
    const ParserBranch* const element = walk.back().Get();
    if (!element) {
      walk.pop_back();
      continue;
    }
    walk.back().Next();
    const Visit visit = decide(*element);
    if (visit == Visit::e_take) return element;
    if (visit == Visit::e_enter) walk.emplace_back(*element);
  }
  return nullptr;
}

// All of them.
template <class Decide>
std::vector<const ParserBranch*> FindItems(const ParserBranch& container, Decide&& decide) {
  std::vector<const ParserBranch*> items;
  ChildIteratorStack walk{ChildIterator(container)};
  while (const ParserBranch* const item = FindNextItem(walk, decide)) items.push_back(item);
  return items;
}

}  // namespace flx::OOXML
