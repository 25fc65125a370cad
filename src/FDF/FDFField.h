#pragma once
#include <cstddef>
#include <vector>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
}

namespace flx::FDF {

// A field of an FDF document: a handle that owns nothing. Unlike the fields of a form it has no type, and
// inherits nothing.
class FDFField {
public:
  // The root is the /Fields array that leads to the dictionary.
  explicit FDFField(SDF::Obj* leaf_node = nullptr, SDF::Obj* root = nullptr)
      : mp_leaf_node(leaf_node), mp_root(root) {}

  SDF::Obj* GetSDFObj() const { return mp_leaf_node; }
  // The full, dotted name. This searches all fields, but for one that came from an iterator and hasn't moved.
  UString GetName() const;
  UString GetPartialName() const;
  // Both are null when the dictionary has no such entry.
  SDF::Obj* FindAttribute(const char* key) const;
  SDF::Obj* GetValue() const { return FindAttribute("V"); }
  // Takes over an object that nobody owns.
  void SetValue(SDF::Obj* value);

private:
  friend class FDFFieldIterator;

  SDF::Obj* mp_leaf_node;
  SDF::Obj* mp_root;
  // Where an iterator found it: the index on each level. Empty when it came from elsewhere.
  std::vector<std::size_t> m_place;
};

}  // namespace flx::FDF
