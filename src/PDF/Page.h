#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// A page of a document: a handle on its dictionary, which owns nothing. The document must outlive it.
class Page {
public:
  explicit Page(SDF::Obj* leaf_node = nullptr) : mp_leaf_node(leaf_node) {}

  SDF::Obj* GetSDFObj() const { return mp_leaf_node; }

  SDF::Obj* mp_leaf_node;
};

}  // namespace flx::PDF
