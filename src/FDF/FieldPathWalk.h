#pragma once
#include <cstddef>
#include <span>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Forms/FieldTreeWalk.h"

namespace flx::FDF {

inline constexpr std::size_t s_max_field_levels = 256;

// The full, dotted name at the end of that way down from a /Fields array.
UString JoinFieldNames(std::span<const SDF::Obj* const> path);

// Goes over all dictionaries below a /Fields array, each before its kids. FDF fields don't know their
// parents, so the walk keeps the way down.
class FieldPathWalk {
public:
  // Null has no dictionaries.
  explicit FieldPathWalk(SDF::Obj* fields) : m_walk(fields) {}

  // Null at the end. Throws when the tree has too many levels.
  SDF::Obj* Next();

  // These are about the last dictionary. Those in the array itself are on level 1.
  std::size_t GetLevel() const { return m_path.size(); }
  bool IsLeaf() const { return m_is_leaf; }
  UString GetName() const { return JoinFieldNames(m_path); }
  // For each level the index of the dictionary there.
  void GetPlace(std::vector<std::size_t>& place) const;

private:
  PDF::acroforms::FieldTreeWalk m_walk;
  std::vector<const SDF::Obj*> m_path;
  bool m_is_leaf = false;
};

}  // namespace flx::FDF
