#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {

// The way from a node of a tree up through its /Parent entries. Damaged files may lead in a circle; such a
// way ends after a few rounds, so a node can come up more than once.
class ParentChain {
public:
  explicit ParentChain(SDF::Obj* node) : mp_node(node), mp_checkpoint(node) {}

  // Null past the top.
  SDF::Obj* GetNode() const { return mp_node; }
  void MoveUp();

private:
  SDF::Obj* mp_node;
  SDF::Obj* mp_checkpoint;
  unsigned m_steps = 0;
  unsigned m_next_checkpoint = 1;
};

}  // namespace flx::PDF
