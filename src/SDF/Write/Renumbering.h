#pragma once
#include <cstdint>
#include <utility>
#include <vector>

#include "SDF/XRefTable.h"

namespace flx::SDF {

// Gives objects the numbers that they have in the file being written, so that references come out right. The
// document has its old numbers back in the end, unless the save succeeds. Meanwhile no object can be loaded.
class Renumbering {
public:
  // By new number; null for streams that are made for the file. Objects left out aren't in the file.
  Renumbering(XRefTable& table, std::vector<Indirect*> objs);
  Renumbering(const Renumbering&) = delete;
  Renumbering& operator=(const Renumbering&) = delete;
  ~Renumbering();

  // The document adopts the new numbers.
  void Apply();
  // Comes when nothing in the file's objects refers to others any more. Frees the objects left out, but for
  // those that the document got since it was last saved: perhaps they are put to use later.
  void FreeRest(DocImpl& doc);

private:
  void Restore();

  XRefTable& m_table;
  std::vector<Indirect*> m_objs;
  // Those that had another one than 0.
  std::vector<std::pair<Indirect*, std::uint32_t>> m_generations;
  std::vector<XRefSlot> m_rest;
};

}  // namespace flx::SDF
