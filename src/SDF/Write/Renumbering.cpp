#include "SDF/Write/Renumbering.h"

#include <set>

#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

// Whether the object matters although no file has it: it is new, or only this process needs it.
bool IsOnlyInMemory(const XRefTable& table, const Indirect& obj) {
  return obj.IsLoaded() && (obj.IsNew() || table.IsShared(&obj));
}

}  // namespace

Renumbering::Renumbering(XRefTable& table, std::vector<Indirect*> objs)
    : m_table(table), m_objs(std::move(objs)) {
  // Compressed objects have their index there.
  for (Indirect* const obj : m_objs)
    if (obj && obj->GetField1() != Indirect::e_compressed && obj->GetField3() != 0)
      m_generations.emplace_back(obj, obj->GetField3());
  for (const auto& [obj, generation] : m_generations) obj->SetField3(0);
  for (std::size_t i = 1; i < m_objs.size(); ++i)
    if (m_objs[i]) m_objs[i]->SetObjNum(static_cast<std::uint32_t>(i));
}

Renumbering::~Renumbering() { Restore(); }

void Renumbering::Restore() {
  for (const auto& [obj, generation] : m_generations) obj->SetField3(generation);
  for (std::size_t i = 0; i < m_table.Size(); ++i)
    if (Indirect* const obj = m_table.FindMade(i)) obj->SetObjNum(static_cast<std::uint32_t>(i));
}

void Renumbering::Apply() {
  Restore();
  m_generations.clear();
  m_rest.resize(m_table.Size());
  for (std::size_t i = 0; i < m_rest.size(); ++i) m_rest[i] = std::move(m_table.GetAt(i));
  m_table.Resize(m_objs.size());
  m_table.GetAt(0) = std::move(m_rest[0]);
  for (std::size_t i = 1; i < m_objs.size(); ++i) {
    if (!m_objs[i]) continue;
    m_table.GetAt(i) = std::move(m_rest[m_objs[i]->GetObjNum()]);
    m_objs[i]->SetObjNum(static_cast<std::uint32_t>(i));
  }
}

void Renumbering::FreeRest(DocImpl& doc) {
  std::set<const Obj*> in_use;
  ExcludeVisitor visitor(in_use);
  for (const auto& obj : m_rest)
    if (obj && IsOnlyInMemory(m_table, *obj)) obj->GetTarget()->Accept(visitor);
  for (XRefSlot& obj : m_rest) {
    // Callers may hold on to whatever they got loaded.
    if (!obj || (!obj->IsLoaded() && !in_use.contains(obj.Get()))) continue;
    const bool stays = IsOnlyInMemory(m_table, *obj);
    obj->SetObjNum(static_cast<std::uint32_t>(m_table.Size()));
    Indirect* const kept = m_table.PushBack(obj.Take());
    if (!stays) doc.FreeObj(kept);
    kept->SetModified(false);
    // The next update must list the number, or its /Size would count one that no section has.
    if (kept->IsFree()) kept->SetNew(true);
  }
  m_table.GetAt(0)->SetModified(false);
  m_rest.clear();
}

}  // namespace flx::SDF
