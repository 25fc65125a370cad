/*
 * Checks that a document is tagged and that its structure tree is sound, and mends both where a
 * report asks for it. CheckStructure makes sure that there is a tree root, then StructureWalk goes
 * through the elements with a stack of its own instead of recursion, so a deep tree can't exhaust
 * the call stack. Each element needs a Type and a structure type that is standard or leads to a
 * standard one through the RoleMap.
 */
#include <algorithm>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "PDF/Annots/Entries.h"
#include "PDF/Content/SElement.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;
using Struct::SElement;

namespace {

bool IsStandardStructType(std::string_view type) {
  static constexpr std::string_view types[] = {
      "Document", "Part",      "Art",     "Sect",  "Div",  "BlockQuote", "Caption", "TOC",       "TOCI",
      "Index",    "NonStruct", "Private", "P",     "H",    "H1",         "H2",      "H3",        "H4",
      "H5",       "H6",        "L",       "LI",    "Lbl",  "LBody",      "Table",   "TR",        "TH",
      "TD",       "THead",     "TBody",   "TFoot", "Span", "Quote",      "Note",    "Reference", "BibEntry",
      "Code",     "Link",      "Annot",   "Ruby",  "RB",   "RT",         "RP",      "Warichu",   "WT",
      "WP",       "Figure",    "Formula", "Form"};
  return std::find(std::begin(types), std::end(types), type) != std::end(types);
}

class StructureWalk {
public:
  StructureWalk(PDFACheckContext& context, Obj& root) : m_context(context), m_root(root) {}

  void Run() {
    const Struct::StructTreeRoot root(&m_root);
    for (std::size_t i = 0; i < root.KidCount(); ++i) m_pending.push_back(root.ElementAt(i));
    while (!m_pending.empty()) {
      // A copy, because the check pushes kids onto the same vector and may move its contents.
      const SElement element = m_pending.back();
      m_pending.pop_back();
      m_context.Guard(element.GetSDFObj(), [&] { CheckStructElement(element); });
    }
  }

private:
  void CheckStructElement(const SElement& element) {
    // An element reached twice is skipped, which also ends the walk when a kid leads back to its
    // ancestor.
    if (!element.IsStructElem() || !m_visited.insert(element.GetSDFObj()->GetDirect()).second) return;
    Obj& dict = *element.GetSDFObj();
    if (!dict.FindObj(SDF::e_Type) && m_context.Report(e_struct_elem_without_type))
      dict.PutName(SDF::e_Type, "StructElem");

    // A type that isn't a name counts as corruption, a missing one as nonstandard; either is
    // replaced by Private.
    if (const Obj* const type = dict.FindObj(SDF::e_S); type && type->IsName()) {
      CheckType(element.GetStructType());
    } else if (type ? m_context.Report(e_corrupt_document, &dict)
                    : m_context.Report(e_nonstandard_struct_type)) {
      dict.PutName(SDF::e_S, "Private");
    }
    // Many elements may share one long array of kids.
    const Obj* const kids = SDF::FindArray(&dict, SDF::e_K);
    // The set holds kid arrays as well as elements. Without this, 1000 elements sharing an array
    // of 1000 kids would queue a million entries. A single kid outside an array still reaches the
    // loop.
    if (kids && !m_visited.insert(kids->GetDirect()).second) return;
    for (std::size_t i = 0; i < element.KidCount(); ++i) {
      if (!element.KidIsContentItem(i)) m_pending.emplace_back(element.KidAt(i));
    }
  }

  void CheckType(const char* type) {
    if (IsStandardStructType(type)) return;
    Obj& role_map = Annots::FindOrPutDict(m_root, "RoleMap");
    if (MapsToStandardType(type) || !m_context.Report(e_nonstandard_struct_type)) return;
    role_map.PutName(type, "Private");
    // The false verdict from the failed lookup must be replaced, or the next element of this type
    // would be reported again.
    m_verdicts[type] = true;
  }

  bool MapsToStandardType(const char* type) {
    // A type counts as failed while it is on the way, so a circle ends there.
    std::vector<bool*> way;
    bool is_mapped = false;
    for (; type; type = Struct::StructTreeRoot(&m_root).MapRole(type)) {
      // With Foo mapped to Bar and Bar to P, both start as false, P gives true, and both are then
      // set to true. With A and B mapped to each other, the second A is found as false and ends
      // the loop.
      const auto [entry, is_new] = m_verdicts.try_emplace(type, IsStandardStructType(type));
      is_mapped = entry->second;
      if (!is_new || is_mapped) break;
      // Pointers to the values of an unordered_map stay valid when later insertions rehash it.
      way.push_back(&entry->second);
    }
    for (bool* const verdict : way) *verdict = is_mapped;
    return is_mapped;
  }

  PDFACheckContext& m_context;
  Obj& m_root;
  std::vector<SElement> m_pending;
  std::unordered_set<const Obj*> m_visited;
  // Whether each type leads to a standard one.
  std::unordered_map<std::string, bool> m_verdicts;
};

}  // namespace

void CheckStructure(PDFACheckContext& context) {
  Obj& catalog = *context.GetDoc().GetRoot();
  if (!IMPL_FLX_PDFDocIsTagged(context.GetDoc()) && context.Report(e_not_tagged))
    Annots::FindOrPutDict(catalog, SDF::e_MarkInfo).PutBool(SDF::e_Marked, true);

  Obj* root = SDF::FindDict(&catalog, SDF::e_StructTreeRoot);
  if (!root) {
    // Unless the report asks for a repair, there is no tree to walk. Otherwise an empty root is
    // added and the walk finds no kids.
    if (!context.Report(e_bad_struct_tree_root)) return;
    root = context.GetDoc().CreateIndirectDict();
    catalog.Put(SDF::e_StructTreeRoot, root);
  }
  // Written in each conversion without a report, whether the root was found or just created.
  if (context.IsConverting()) root->PutName(SDF::e_Type, SDF::e_StructTreeRoot);
  StructureWalk(context, *root).Run();
}

}  // namespace flx::PDF::PDFA
