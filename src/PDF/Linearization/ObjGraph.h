#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "SDF/Visitor.h"

namespace flx::SDF {
class ObjLoader;
class XRefTable;
}  // namespace flx::SDF

namespace flx::SDF::lindetail {

// Which objects of a document refer to which, by number. Lengths of streams don't count: they are written as
// plain numbers. Nor do entries of dictionaries that lead to null, which readers take no notice of.
class ObjGraph {
public:
  // Loads all that the trailer leads to. What is free or can't be read becomes a null object until the loader
  // goes.
  ObjGraph(const ObjLoader& loader, const XRefTable& table, Obj& trailer);

  std::size_t GetTableSize() const { return m_objs.size(); }
  Indirect& GetObj(std::uint32_t obj_num) const;
  // In the order in which they were met.
  const std::vector<std::uint32_t>& GetAll() const { return m_all; }
  std::span<const std::uint32_t> GetRefs(std::uint32_t obj_num) const {
    return std::span(m_refs).subspan(m_objs[obj_num].first_ref, m_objs[obj_num].ref_count);
  }
  // Those behind one key of a dictionary, at any depth.
  std::vector<std::uint32_t> FindRefs(const Obj& dict, const Name& key) const;

  bool IsPage(std::uint32_t obj_num) const { return m_objs[obj_num].is_page; }
  // Images and embedded fonts.
  bool IsHeavy(std::uint32_t obj_num) const { return m_objs[obj_num].is_heavy; }

private:
  class RefCollector;
  struct Node {
    std::size_t first_ref = 0;
    std::uint32_t ref_count = 0;
    bool is_known = false;
    bool is_page = false;
    bool is_heavy = false;
  };

  const ObjLoader& m_loader;
  const XRefTable& m_table;
  std::vector<Node> m_objs;
  std::vector<std::uint32_t> m_refs;
  std::vector<std::uint32_t> m_all;
};

// Goes from object to object along the references, and meets each once in a walk.
class GraphVisitor {
public:
  explicit GraphVisitor(const ObjGraph& graph) : m_graph(graph), m_walks(graph.GetTableSize()) {}
  virtual ~GraphVisitor() = default;

  // From now on all objects can be met again.
  void StartWalk() { ++m_walk; }
  void Visit(std::span<const std::uint32_t> refs);

protected:
  // False when the walk should go no further from there.
  virtual bool OnFound(std::uint32_t obj_num) = 0;

  const ObjGraph& m_graph;

private:
  void Meet(std::span<const std::uint32_t> refs);

  // The last walk that met the object.
  std::vector<std::uint32_t> m_walks;
  std::uint32_t m_walk = 1;
  std::vector<std::uint32_t> m_waiting;
};

// The value behind the key, through references. Null for none; damaged ones and null objects count as none.
const Obj* FindValue(const ObjLoader& loader, const Obj& dict, const Name& key);
bool HasName(const ObjLoader& loader, const Obj& dict, const Name& key, const char* name);

}  // namespace flx::SDF::lindetail
