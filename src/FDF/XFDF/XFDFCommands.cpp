/*
 * Applies the changes of an XFDF file to an FDF document: new field values, and commands that add,
 * modify or delete annotations. ApplyXFDF first matches the values by full field name and runs the
 * commands on an AnnotList, which only keeps books. Then it stores the annotations and, after
 * them, the values. Values and new annotations are pointers into `changes` until they are stored,
 * so that document must outlive the call.
 */
#include "FDF/XFDF/XFDFCommands.h"

#include <list>
#include <map>
#include <unordered_map>

#include "FDF/FDFDoc.h"
#include "PDF/Annots/Entries.h"
#include "SDF/Array.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

// Follows the commands on a list of its own, so that the document changes only when all is known, and once.
class AnnotList {
public:
  // Keeps references to both arguments, which must outlive the list.
  AnnotList(const FDFDoc& doc, const UString& author) : m_doc(doc), m_author(author) {
    const Obj* const annots = SDF::FindArray(doc.GetFDF(), SDF::e_Annots);
    m_old_count = annots ? annots->Size() : 0;
    for (std::size_t i = 0; i < m_old_count; ++i) Append(annots->GetAt(i));
  }

  void Run(const XFDFCommand& command) {
    if (command.kind == XFDFCommand::e_delete) {
      Delete(command.id);
      return;
    }
    if (!IsPermitted(*command.annot)) return;
    const Obj* const name = command.annot->FindObj(SDF::e_NM);
    // A modification is a deletion followed by an addition. If the old annotation belongs to
    // another author, the new one is dropped too. If no annotation has the name, or the new one
    // has no /NM, it is simply added.
    if (command.kind == XFDFCommand::e_modify && name && !Delete(SDF::GetText(name))) return;
    // The pop-up gets an entry of its own, so that it is imported and listed next to its parent.
    if (Obj* const popup = command.annot->FindObj(SDF::e_Popup)) Append(popup);
    Append(command.annot);
  }

  // Writes the surviving old entries first, then the new ones. If nothing was added or deleted,
  // the existing array is left as it is.
  void Store() const {
    std::list<Obj*> added(m_entries.begin() + static_cast<std::ptrdiff_t>(m_old_count), m_entries.end());
    // An annotation can be added and deleted again by a later command, which leaves a null here.
    added.remove(nullptr);
    if (added.empty() && !m_has_deleted) return;
    auto annots = std::make_unique<SDF::Array>(m_entries.size());
    for (std::size_t i = 0; i < m_old_count; ++i) {
      if (m_entries[i]) annots->PushBack(m_entries[i]->Clone());
    }
    // Imported in a single call, pop-ups together with the annotations that refer to them.
    for (Obj* const copy : m_doc.GetSDFDoc().ImportObjs(added)) annots->PushBack(copy);
    m_doc.GetFDF()->Put(SDF::e_Annots, annots.release());
  }

private:
  bool IsPermitted(const Obj& annot) const {
    const Obj* const title = annot.FindObj(SDF::e_T);
    // An empty author may change everything, and an annotation without /T may be changed by
    // anybody.
    return m_author.IsEmpty() || !title || SDF::GetText(title) == m_author;
  }

  void Append(Obj* annot) {
    // Even an entry that is no dictionary takes a place, so that positions below m_old_count match
    // the old array. Entries are nulled but never removed, which keeps the stored indices valid.
    const std::size_t index = m_entries.size();
    m_entries.push_back(annot);
    if (!annot->IsDict()) return;
    m_indices.emplace(annot->GetDirect(), index);
    if (const Obj* const name = annot->FindObj(SDF::e_NM)) m_by_name.emplace(SDF::GetText(name), index);
  }

  // False when the annotation is somebody else's.
  bool Delete(const UString& name) {
    // Names needn't be unique. Equal keys keep the order of insertion, so the first annotation
    // still present is taken, and a second deletion of the same name takes the next. Names whose
    // entry is already null, such as those of pop-ups deleted with their parent, are dropped on
    // the way.
    auto named = m_by_name.lower_bound(name);
    const auto has_name = [&] { return named != m_by_name.end() && named->first == name; };
    while (has_name() && !m_entries[named->second]) named = m_by_name.erase(named);
    if (!has_name()) return true;

    const Obj& annot = *m_entries[named->second];
    if (!IsPermitted(annot)) return false;
    m_entries[named->second] = nullptr;
    m_has_deleted = true;
    const Obj* const popup = annot.FindObj(SDF::e_Popup);
    // A pop-up goes with its parent. Null is never a key, so an annotation without one finds
    // nothing here.
    if (const auto listed = m_indices.find(popup ? popup->GetDirect() : nullptr); listed != m_indices.end())
      m_entries[listed->second] = nullptr;
    return true;
  }

  const FDFDoc& m_doc;
  const UString& m_author;
  // Null for those that were deleted. The new ones are still in the other document.
  std::vector<Obj*> m_entries;
  std::size_t m_old_count = 0;
  bool m_has_deleted = false;
  std::unordered_map<const Obj*, std::size_t> m_indices;
  std::multimap<UString, std::size_t> m_by_name;
};

struct NewValue {
  Obj* field;
  const Obj* value = nullptr;
};
// By the full names of the fields.
using NewValues = std::unordered_map<std::u16string, NewValue>;

// Fields that `doc` lacks are ignored, and fields for which `changes` has no value drop out, so
// their old value stays. If a name occurs twice in `doc`, its first field is used.
NewValues MatchValues(const FDFDoc& doc, const FDFDoc& changes) {
  NewValues values;
  for (FDFFieldIterator field = doc.GetFieldIterator(); field->GetSDFObj(); ++field)
    values.try_emplace(field.GetCurrentName().Units(), NewValue{field->GetSDFObj()});
  for (FDFFieldIterator field = changes.GetFieldIterator(); field->GetSDFObj(); ++field) {
    if (const auto known = values.find(field.GetCurrentName().Units()); known != values.end())
      known->second.value = field->GetValue();
  }
  std::erase_if(values, [](const auto& named) { return !named.second.value; });
  return values;
}

// An exported widget repeats the value of its field.
void StoreValues(const FDFDoc& doc, NewValues values) {
  for (const auto& [name, change] : values) change.field->PutClone(SDF::e_V, change.value);
  const Obj* const annots = SDF::FindArray(doc.GetFDF(), SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
    Obj* const annot = annots->GetAt(i);
    const Obj* const name = annot->IsDict() ? annot->FindObj(SDF::e_T) : nullptr;
    if (!name) continue;
    if (const auto change = values.extract(SDF::GetText(name).Units()))
      annot->PutClone(SDF::e_V, change.mapped().value);
  }
}

}  // namespace

void ApplyXFDF(FDFDoc& doc, const FDFDoc& changes, std::span<const XFDFCommand> commands,
               const UString& author) {
  NewValues values = MatchValues(doc, changes);
  AnnotList annots(doc, author);
  for (const XFDFCommand& command : commands) annots.Run(command);
  // Must precede StoreValues, which looks for widgets in the new array.
  annots.Store();
  StoreValues(doc, std::move(values));
}

}  // namespace flx::FDF
