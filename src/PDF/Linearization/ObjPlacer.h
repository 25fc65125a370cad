#pragma once
#include <cstddef>
#include <vector>

#include "PDF/Linearization/SharedObjects.h"

namespace flx::SDF::lindetail {

// Puts objects into the order in which a reader needs them.
class ObjPlacer {
public:
  explicit ObjPlacer(const ObjGraph& graph) : m_graph(graph), m_placed(graph.GetTableSize()) {}

  // Objects go to the end of this list from now on.
  void SetList(std::vector<Indirect*>& list) { mp_list = &list; }
  // False when the object has its place already.
  bool PlaceObject(std::uint32_t obj_num);

private:
  const ObjGraph& m_graph;
  std::vector<bool> m_placed;
  std::vector<Indirect*>* mp_list = nullptr;
};

// Places what it finds, as long as it belongs to the same section.
class ObjLinVisitor : public GraphVisitor {
public:
  ObjLinVisitor(const ObjGraph& graph, const SharedObjects& shared_objects, ObjPlacer& placer)
      : GraphVisitor(graph), m_shared_objects(shared_objects), m_placer(placer) {}

  // The page matters for sections of pages only.
  void SetSection(Section section, std::uint32_t page = ObjUsers::s_none);
  // What the dictionary has under the key. Each call is a walk of its own.
  void PlaceTree(const Obj& dict, const Name& key);

protected:
  bool OnFound(std::uint32_t obj_num) override;

private:
  const SharedObjects& m_shared_objects;
  ObjPlacer& m_placer;
  Section m_section = Section::e_rest;
  std::uint32_t m_page = ObjUsers::s_none;
};

// Leaves images and embedded fonts for later: a page can be laid out without them.
class ResourceLinVisitor final : public ObjLinVisitor {
public:
  using ObjLinVisitor::ObjLinVisitor;

protected:
  bool OnFound(std::uint32_t obj_num) override {
    return !m_graph.IsHeavy(obj_num) && ObjLinVisitor::OnFound(obj_num);
  }
};

}  // namespace flx::SDF::lindetail
