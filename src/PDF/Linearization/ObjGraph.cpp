/*
 * Walks the document once from the trailer and records which objects refer to which, so that
 * visitors can follow the references later without looking into the objects. The constructor keeps
 * the references in one long list, of which each node marks its own stretch. RefCollector gathers
 * the references of one object without following them; the loop in the constructor does that.
 * GraphVisitor then works on the finished graph.
 */
#include "PDF/Linearization/ObjGraph.h"

#include <algorithm>
#include <cstring>

#include "SDF/Array.h"
#include "SDF/Indirect.h"
#include "SDF/Stream.h"
#include "SDF/Values.h"
#include "SDF/Write/ObjLoader.h"
#include "SDF/XRefTable.h"

namespace flx::SDF::lindetail {

namespace {

// Callers get an object in either case: where loading yields nothing, the reference gets a null
// object as its target.
Obj& Load(const ObjLoader& loader, Indirect& obj) {
  if (Obj* const target = loader.Load(obj)) return *target;
  obj.SetTarget(new Null, true);
  return *obj.GetTarget();
}

bool IsHeavyStream(const ObjLoader& loader, const Obj& stream) {
  for (const char* const subtype : {"Image", "Type1C", "CIDFontType0C", "OpenType"})
    if (HasName(loader, stream, e_Subtype, subtype)) return true;
  // Type 1 and TrueType font programs have this length and no subtype. The presence of the key is
  // enough, so its value isn't loaded.
  return FindUnloaded(stream, e_Length1) && !FindValue(loader, stream, e_Subtype);
}

}  // namespace

const Obj* FindValue(const ObjLoader& loader, const Obj& dict, const Name& key) {
  const Obj* value = FindUnloaded(dict, key);
  if (value && value->IsIndirect())
    value = &Load(loader, *const_cast<Indirect*>(static_cast<const Indirect*>(value)));
  return value && !value->IsNull() ? value : nullptr;
}

bool HasName(const ObjLoader& loader, const Obj& dict, const Name& key, const char* name) {
  const Obj* const value = FindValue(loader, dict, key);
  return value && value->IsName() && std::strcmp(value->GetName(), name) == 0;
}

// Collects the references in an object, in their order.
class ObjGraph::RefCollector final : public ObjVisitor {
public:
  RefCollector(const ObjLoader& loader, std::size_t table_size, std::vector<std::uint32_t>& refs)
      : m_loader(loader), m_table_size(table_size), m_refs(refs) {}

  // Objects that nobody takes notice of still belong to the document.
  const std::vector<Indirect*>& GetNulls() const { return m_nulls; }

  // A null element still holds a place in its array, so references are collected here even if they
  // lead to null, unlike those in dictionaries.
  void VisitArray(Array* array) override {
    for (std::size_t i = 0; i < array->Size(); ++i) array->GetAt(i)->Accept(*this);
  }
  void VisitDict(Dict* dict) override {
    for (DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry)
      VisitValue(*entry.Value());
  }
  void VisitStream(Stream* stream) override {
    for (DictIterator entry = stream->DictBegin(); entry != stream->DictEnd(); ++entry)
      if (entry.Key().Compare(e_Length) != 0) VisitValue(*entry.Value());
  }
  void VisitIndirect(Indirect* ref) override {
    // The numbers serve as indexes into the nodes: in a table of 10, a reference to object 10 is
    // dropped.
    if (ref->GetObjNum() != 0 && ref->GetObjNum() < m_table_size) m_refs.push_back(ref->GetObjNum());
  }
  void VisitValue(Obj& value) {
    if (value.IsIndirect() && Load(m_loader, static_cast<Indirect&>(value)).IsNull())
      m_nulls.push_back(static_cast<Indirect*>(&value));
    else
      value.Accept(*this);
  }

private:
  const ObjLoader& m_loader;
  const std::size_t m_table_size;
  std::vector<std::uint32_t>& m_refs;
  std::vector<Indirect*> m_nulls;
};

ObjGraph::ObjGraph(const ObjLoader& loader, const XRefTable& table, Obj& trailer)
    : m_loader(loader), m_table(table), m_objs(table.Size()) {
  RefCollector collector(loader, m_objs.size(), m_refs);
  trailer.Accept(collector);
  const std::vector<std::uint32_t> start = m_refs;
  std::vector<std::uint32_t> waiting(start.rbegin(), start.rend());
  while (!waiting.empty()) {
    const std::uint32_t obj_num = waiting.back();
    waiting.pop_back();
    Node& node = m_objs[obj_num];
    // Several objects can put the same number on the waiting list before its turn comes.
    if (node.is_known) continue;
    node.is_known = true;
    m_all.push_back(obj_num);
    Obj& target = Load(loader, GetObj(obj_num));
    node.is_page = target.IsDict() && HasName(loader, target, e_Type, "Page");
    node.is_heavy = target.IsStream() && IsHeavyStream(loader, target);
    // Its length may be asked for when objects can't be loaded any more.
    if (target.IsStream()) FindValue(loader, target, e_Length);
    node.first_ref = m_refs.size();
    target.Accept(collector);
    node.ref_count = static_cast<std::uint32_t>(m_refs.size() - node.first_ref);
    // Pushed backwards so that the first reference is popped first: with references 5, 8 and 3,
    // object 5 and what it leads to come before 8.
    for (std::size_t i = m_refs.size(); i-- > node.first_ref;)
      if (!m_objs[m_refs[i]].is_known) waiting.push_back(m_refs[i]);
  }
  // These come last in the list of all objects, and the mark keeps one with several references
  // from being added twice.
  for (const Indirect* const null : collector.GetNulls())
    if (const std::uint32_t obj_num = null->GetObjNum(); obj_num != 0 && obj_num < m_objs.size()) {
      if (!m_objs[obj_num].is_known) m_all.push_back(obj_num);
      m_objs[obj_num].is_known = true;
    }
}

Indirect& ObjGraph::GetObj(std::uint32_t obj_num) const { return *m_table.Find(obj_num); }

// A value that is itself a reference gives just that number, not what the object behind it refers
// to. One that leads to null gives nothing.
std::vector<std::uint32_t> ObjGraph::FindRefs(const Obj& dict, const Name& key) const {
  std::vector<std::uint32_t> refs;
  if (const Obj* const value = FindUnloaded(dict, key))
    RefCollector(m_loader, m_objs.size(), refs).VisitValue(*const_cast<Obj*>(value));
  return refs;
}

void GraphVisitor::Meet(std::span<const std::uint32_t> refs) {
  for (const std::uint32_t obj_num : refs) {
    // The mark is set before OnFound is asked, so an object is offered once in a walk whatever the
    // answer, and cycles come to an end. Marks start at 0 and walks at 1, so at first nothing
    // counts as met.
    if (m_walks[obj_num] == m_walk) continue;
    m_walks[obj_num] = m_walk;
    if (OnFound(obj_num)) m_waiting.push_back(obj_num);
  }
}

// Calls without StartWalk between them belong to one walk and pass over what the earlier ones met.
void GraphVisitor::Visit(std::span<const std::uint32_t> refs) {
  Meet(refs);
  while (!m_waiting.empty()) {
    const std::uint32_t next = m_waiting.back();
    m_waiting.pop_back();
    Meet(m_graph.GetRefs(next));
  }
}

}  // namespace flx::SDF::lindetail
