#pragma once
#include <cstddef>
#include <vector>

#include "SDF/Obj.h"

namespace flx::SDF {
class SaveEdits;
}

namespace flx::SDF::lindetail {

// Gives a thumbnail copies of the colour space and whatever else it shares with others, so that a viewer
// finds all of it in one place. Large data stay shared, for they would multiply.
class ThumbVisitor {
public:
  ThumbVisitor(Obj& thumbnail, SaveEdits& edits) : m_thumbnail(thumbnail), m_edits(edits) {}
  void Visit();

private:
  bool IsCopied(const Obj& target) const;
  OwnedValue Copy(Obj& value);

  Obj& m_thumbnail;
  SaveEdits& m_edits;
  // The objects that hold the value being copied.
  std::vector<const Obj*> m_path;
  std::size_t m_copy_count = 0;
};

}  // namespace flx::SDF::lindetail
