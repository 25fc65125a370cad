#pragma once
#include <cstddef>
#include <unordered_set>
#include <utility>
#include <vector>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::acroforms {

// Goes over the dictionaries of an array of fields or widgets, and over those below each that is entered. No
// array comes up twice, so damaged trees that lead in circles end.
class FieldTreeWalk {
public:
  // Null has no dictionaries.
  explicit FieldTreeWalk(SDF::Obj* kids) { Push(kids); }

  // Null at the end.
  SDF::Obj* Next();
  // Goes on with what is below the last node. False for a leaf.
  bool Enter();
  // Of the last node, until it is entered: 1 in the array that the walk began with, and 0 at the end.
  std::size_t GetLevel() const { return m_open.size(); }
  // The place of the last node, or of what lies over it, in the array of that level.
  std::size_t GetIndex(std::size_t level) const { return m_open[level - 1].second - 1; }
  // The last node as an indirect object, which it becomes if it isn't one.
  SDF::Obj* MakeIndirect() const;

private:
  bool Push(SDF::Obj* kids);

  // The arrays on the way down, and the next element of each.
  std::vector<std::pair<SDF::Obj*, std::size_t>> m_open;
  std::unordered_set<const SDF::Obj*> m_entered;
  SDF::Obj* mp_node = nullptr;
};

}  // namespace flx::PDF::acroforms
