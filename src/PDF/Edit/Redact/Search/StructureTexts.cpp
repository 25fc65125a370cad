/*
 * Walks a document's structure tree once and notes, for marked content below an element that has a
 * text of its own, which element speaks for it and what it says. Page and telling element are
 * handed down from parent to kid on an explicit stack, so a deep tree doesn't deepen the calls.
 * Find then only looks up the finished map.
 */
#include "PDF/Edit/Redact/Search/StructureTexts.h"

#include <unordered_set>
#include <vector>

#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// What holds for an element, and for those below it that don't have their own.
struct Node {
  const Obj *dict, *page, *told;
};

}  // namespace

StructureTexts::StructureTexts(const PDFDoc& doc) {
  const Obj* const root = SDF::FindDict(doc.GetSDFDoc().GetRoot(), SDF::e_StructTreeRoot);
  std::vector<Node> waiting;
  if (root) waiting.push_back({root, nullptr, nullptr});
  std::unordered_set<const Obj*> visited;
  const auto visit = [&](const Obj& kid, const Node& parent) {
    if (!SDF::Exists(&kid)) return;
    const Obj* const own_page = SDF::FindDict(&kid, SDF::e_Pg);
    const Obj* const page = own_page ? own_page->GetDirect() : parent.page;
    const Obj* const mcid = kid.IsDict() ? kid.FindObj(SDF::e_MCID) : &kid;
    if (!SDF::AsNumber(mcid)) {
      // Each dictionary is entered only once, so a tree that loops back on itself still ends.
      if (kid.IsDict() && visited.insert(kid.GetDirect()).second)
        waiting.push_back({&kid, page, FindText(kid) ? kid.GetDirect() : parent.told});
      return;
    }
    if (!parent.told) return;
    const Obj* const form = SDF::FindStream(&kid, SDF::e_Stm);
    // Content in a form is counted by that form, not by the page. The first entry for a key stays.
    m_entries.try_emplace({form ? form->GetDirect() : page, SDF::GetInteger(mcid)},
                          Entry{parent.told, SDF::GetText(FindText(*parent.told))});
  };
  while (!waiting.empty()) {
    // A copy, since visit may grow the vector and move its nodes.
    const Node node = waiting.back();
    waiting.pop_back();
    const Obj* const kids = node.dict->FindObj(SDF::e_K);
    if (kids && !kids->IsArray()) visit(*kids, node);
    for (std::size_t i = 0; kids && kids->IsArray() && i < kids->Size(); ++i) visit(*kids->GetAt(i), node);
  }
}

const Obj* StructureTexts::FindText(const Obj& dict) {
  const Obj* const text = dict.FindObj(SDF::e_ActualText);
  return text ? text : dict.FindObj(SDF::e_E);
}

const StructureTexts::Entry* StructureTexts::Find(const Obj& container, int mcid) const {
  const auto entry = m_entries.find({container.GetDirect(), mcid});
  return entry == m_entries.end() ? nullptr : &entry->second;
}

}  // namespace flx::PDF
