#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "PDF/Linearization/LinInfo.h"
#include "PDF/Linearization/ObjPlacer.h"

namespace flx::SDF {
class DocWriter;
}

namespace flx::SDF::lindetail {

// Works out the order of a linearized file. Changes nothing in the document but loads all of it.
class ObjOrder {
public:
  // The writer's pages must be prepared, and there must be one.
  explicit ObjOrder(DocWriter& writer);
  LinInfo Make();

private:
  // What stands together in the file: objects, then object streams by their index.
  struct SectionObjs {
    std::vector<Indirect*> objs;
    std::vector<std::size_t> streams;
  };

  void PlaceDocument();
  void PlacePage(std::size_t page_index);
  void PlaceSharedObjects();
  void PlaceThumbnails();
  void PlaceOutlines();
  void PlaceNamedDests();
  void PlaceRest();

  void PackAll();
  void Pack(SectionObjs& section);
  bool StaysPlain(const Indirect& obj) const;
  void CloseGroup(SectionObjs& origin);
  SectionObjs& FindSection(const ObjUsers& users, SectionObjs& origin);

  ObjRange Number(const SectionObjs& section);
  void NumberObjStmMembers(std::size_t first_group);
  void NumberAll();
  void FindPageRefs();

  DocWriter& m_writer;
  Obj& m_trailer;
  Indirect& m_catalog;
  const std::vector<Indirect*> m_pages;
  const ObjGraph m_graph;
  const bool m_outlines_first;
  const SharedObjects m_shared_objects;
  ObjPlacer m_placer;
  ObjLinVisitor m_visitor;
  ResourceLinVisitor m_resource_visitor;

  SectionObjs m_document, m_shared, m_page_tree, m_outlines, m_dests, m_rest;
  std::vector<SectionObjs> m_page_sections, m_thumbnails;
  // Which pages, and what else, may not be in object streams.
  std::vector<bool> m_plain;
  // The members still come to the last object stream.
  bool m_group_open = false;
  LinInfo m_info;
};

}  // namespace flx::SDF::lindetail
