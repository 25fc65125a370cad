/*
 * Rids a document of what would still tell of redacted content outside the page itself:
 * annotations, form fields, texts in the structure tree, old content streams, and fonts or other
 * resources that nothing draws any more. Until Finish, the methods detach annotations and
 * container entries but destroy no objects; they note them in sets that compare objects by
 * identity. Finish then prunes fields, permissions and structure with the help of these sets, and
 * puts null in the place of the noted objects. It has to come last, after all pages and forms are
 * rewritten.
 */
#include "PDF/Edit/Redact/RedactTraces.h"

#include <algorithm>
#include <optional>

#include "Common/Exception.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Redact/Search/StructureTexts.h"
#include "PDF/Edit/RedactRegions.h"
#include "PDF/Font/Creation/FontObjects.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// Bounds both ways through the field tree, as a file may link fields in a circle. The way up just
// stops here, while the way down fails its check.
constexpr int s_max_field_depth = 256;

// Calls visit for each item of an array, or for the one object that stands in its place. Takes null.
template <class Visitor>
void ForEachItem(Obj* items, Visitor visit) {
  if (items && !items->IsArray()) return visit(*items);
  for (std::size_t i = 0; items && i < items->Size(); ++i) visit(*items->GetAt(i));
}

std::optional<Rect> FindAnnotationRect(const Obj& annot) {
  Obj* const array = SDF::FindArray(&annot, SDF::e_Rect);
  for (std::size_t i = 0; i < 4; ++i) {
    if (!array || i >= array->Size() || !array->GetAt(i)->IsNumber()) return std::nullopt;
  }
  Rect rect(array);
  rect.Normalize();
  return rect;
}

bool IsKept(const Obj& annot, const RedactRegions& regions) {
  const std::optional<Rect> rect = FindAnnotationRect(annot);
  // Only a rectangle wholly classified as kept saves an annotation. One without four numbers for a
  // rectangle cannot be placed, so it stays only if there are no negative regions.
  return rect ? regions.ClassifyRect(*rect) == Coverage::kept : !regions.HasNegatives();
}

// Whatever still refers to the object finds null. A freed number would soon stand for something else.
void Destroy(Obj& reference) {
  // The object has to be indirect, since its number is what passes to the null. One that is null
  // already is left as it is.
  if (SDF::Exists(&reference)) ReplaceObject(reference, *reference.GetDoc()->CreateIndirectNull());
}

// Of the letters with these codes.
void KeepTexts(Obj& font, Obj& texts, const Fnt::CodeSet& codes) {
  constexpr int max_length = 256;
  const auto cmap = Fnt::CMap::Create(&texts);
  if (!cmap) return;
  // Built up code by code instead of copying ranges: a range over 26 letters of which one is still
  // drawn shrinks to a single entry.
  Fnt::TextsByCode kept;
  char16_t units[max_length];
  int length = 0;
  for (const Fnt::CharCode code : codes) {
    if (!cmap->GetUnicode(code.value, units, max_length, length)) continue;
    // Lists that go through all characters have several for a blank. Other readers take the last.
    if (length == 1 && units[0] < u' ') units[0] = u' ';
    kept[code].assign(units, length);
  }
  font.Put(SDF::e_ToUnicode, Fnt::CreateToUnicodeCMap(*font.GetDoc(), kept));
}

// Of the letters with these codes. Other fonts may share the encoding.
void RemoveNames(Obj& font, const Obj& encoding, const Fnt::CodeSet& codes) {
  Obj& own = *font.GetDoc()->CreateIndirectDict();
  for (auto entry = encoding.DictBegin(); entry != encoding.DictEnd(); ++entry)
    SDF::PutValue(own, entry.Key().GetName(), entry.Value());
  const Obj& names = *SDF::FindArray(&encoding, SDF::e_Differences);
  Obj& kept = *own.PutArray(SDF::e_Differences);
  std::uint32_t code = 0;
  for (std::size_t i = 0; i < names.Size(); ++i) {
    Obj* const entry = names.GetAt(i);
    if (entry->IsNumber()) code = static_cast<std::uint32_t>(SDF::GetInteger(entry));
    // A number sets the code of the next name, and each name takes one code. If 66 is gone, [65 /A
    // /B 70 /C] becomes [65 /A /.notdef 70 /C]. Just dropping /B would move any name that follows
    // it in the same run to a wrong code.
    if (entry->IsName() && codes.contains({code++, 1})) {
      kept.PushBackName(".notdef");
    } else {
      SDF::InsertValue(kept, i, entry);
    }
  }
  font.Put(SDF::e_Encoding, &own);
}

// For direct objects, which have no number of their own under which null could take their place.
void Empty(Obj& dict) {
  while (dict.Size() > 0) dict.Erase(dict.DictBegin());
}

}  // namespace

void ReplaceObject(Obj& reference, Obj& replacement) {
  SDF::DocImpl& doc = reference.GetDoc()->GetImpl();
  // Both objects have to be indirect. If the reference is 12 and the replacement 90, then after
  // the swap 12 leads to the replacement, and the old object, now under 90, is freed.
  const std::uint32_t spare_number = replacement.GetObjNum();
  doc.Swap(reference.GetObjNum(), spare_number);
  doc.FreeObj(doc.GetObj(spare_number));
}

void RemovePermissionsOf(const std::unordered_set<const Obj*>& signatures, const SDF::SDFDoc& doc) {
  Obj* const permissions = SDF::FindDict(doc.GetRoot(), SDF::e_Perms);
  if (!permissions) return;
  for (const char* const key : {"DocMDP", "UR", "UR3"}) {
    const Obj* const signature = permissions->FindObj(key);
    if (signature && signatures.contains(signature->GetDirect())) permissions->Erase(key);
  }
  if (permissions->Size() == 0) doc.GetRoot()->Erase(SDF::e_Perms);
}

void RedactTraces::NoteLoss(const Page& page, int mcid) {
  // Noted twice, with its page and without. A structure element may name no page, and then the
  // number alone has to match, even if the loss was on another page.
  m_damaged_mcids.insert({{GetIdentity(page.GetSDFObj()), mcid}, {nullptr, mcid}});
}

void RedactTraces::PrepareRewrite(Obj& container) {
  // Drawing programs keep their whole original in /PieceInfo.
  for (const SDF::StdName key : {SDF::e_Thumb, SDF::e_PieceInfo, SDF::e_Metadata, SDF::e_OPI, SDF::e_Ref})
    container.Erase(key);
  // Direct objects among the old resources have to outlive them until Finish.
  if (SDF::FindDict(&container, SDF::e_Resources)) SDF::MakeValueIndirect(container, SDF::e_Resources);
  // A form is its own content stream, so only a page goes on from here. Its streams have to be
  // noted before the rewrite gives /Contents new ones; FindUndrawn later spares those that a page
  // still uses.
  if (container.IsStream()) return;
  ForEachItem(container.FindObj(SDF::e_Contents), [&](Obj& stream) {
    if (stream.IsStream()) m_old_contents.insert(GetIdentity(&stream));
  });
}

// --- Annotations and fields

void RedactTraces::RemoveAnnotations(const Page& page, const RedactRegions* regions) {
  RemoveFromPage(*page.GetSDFObj(), [&](const Obj& annot) { return !(regions && IsKept(annot, *regions)); });
}

template <class IsRemoved>
void RedactTraces::RemoveFromPage(Obj& page_dict, IsRemoved is_removed) {
  if (!SDF::FindArray(&page_dict, SDF::e_Annots)) return;
  // Other pages may share the array.
  Obj& annots = *SDF::MakeValueIndirect(page_dict, SDF::e_Annots);
  // This pass marks what goes, the next builds a new array of what stays. A popup may come before
  // the annotation it belongs to, so one pass could not tell whether it is an orphan.
  for (std::size_t i = 0; i < annots.Size(); ++i) {
    Obj& annot = *annots.GetAt(i);
    // Made indirect, so that the object has an identity to note and a number under which Finish
    // can destroy it.
    if (SDF::Exists(&annot) && annot.IsDict() && is_removed(annot))
      RemoveAnnotation(*SDF::MakeElementIndirect(annots, i), &page_dict);
  }
  Obj& kept = *page_dict.PutArray(SDF::e_Annots);
  ForEachItem(&annots, [&](Obj& annot) {
    if (!SDF::Exists(&annot) || !annot.IsDict() || m_removed.contains(&annot)) return;
    const bool is_orphan = SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "Popup") &&
                           m_removed.contains(annot.FindObj(SDF::e_Parent));
    if (is_orphan && annot.IsIndirect()) m_removed.insert(&annot);
    if (!is_orphan) SDF::InsertValue(kept, kept.Size(), &annot);
  });
}

void RedactTraces::RemoveAnnotations(std::span<Obj* const> annotations) {
  if (annotations.empty()) return;
  std::unordered_set<const Obj*> marked;
  for (const Obj* const annot : annotations) marked.insert(annot->GetDirect());
  const auto is_marked = [&](Obj& annot) {
    if (marked.contains(annot.GetDirect())) return true;
    // A widget also goes if a field above it is marked, so naming one field clears its widgets
    // from all pages.
    if (!SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "Widget")) return false;
    for (ParentChain chain(&annot); chain.GetNode(); chain.MoveUp())
      if (marked.contains(chain.GetNode()->GetDirect())) return true;
    return false;
  };
  for (auto page = m_doc.GetPageIterator(); page != m_doc.PageEnd(); ++page) {
    Obj* const annots = page->IsValid() ? SDF::FindArray(page->GetSDFObj(), SDF::e_Annots) : nullptr;
    // Looked up first, since RemoveFromPage gives a page a new array even if nothing goes.
    bool has_marked = false;
    ForEachItem(annots,
                [&](Obj& annot) { has_marked |= SDF::Exists(&annot) && annot.IsDict() && is_marked(annot); });
    if (has_marked) RemoveFromPage(*page->GetSDFObj(), is_marked);
  }
  // Some are on no page, and a field needs no widget.
  for (Obj* const annot : annotations) RemoveField(*annot);
}

void RedactTraces::RemoveField(Obj& field) {
  // A list instead of recursion, so deep trees do not use up the stack. Noted fields are skipped,
  // which also ends circles in /Kids.
  std::vector<Obj*> waiting = {&field};
  while (!waiting.empty()) {
    Obj* const reference = GetIdentity(waiting.back());
    waiting.pop_back();
    if (!reference->IsIndirect() || !reference->IsDict() || m_removed.contains(reference)) continue;
    RemoveAnnotation(*reference, nullptr);
    ForEachItem(SDF::FindArray(reference, SDF::e_Kids), [&](Obj& kid) { waiting.push_back(&kid); });
  }
}

void RedactTraces::RemoveAnnotation(Obj& annot, const Obj* page) {
  m_removed.insert(&annot);
  if (Obj* const popup = SDF::FindDict(&annot, SDF::e_Popup); popup && popup->IsIndirect()) {
    if (SDF::IsNamed(popup->FindObj(SDF::e_Subtype), "Popup")) m_removed.insert(popup);
  }
  ForEachAnnotAppearance(annot,
                         [&](Obj& stream) { m_left_out.AddAppearance(stream, page ? *page : stream); });
  const bool is_field = SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "Widget") || annot.FindObj(SDF::e_FT) ||
                        annot.FindObj(SDF::e_Kids);
  if (!is_field) return;
  const bool has_parent = SDF::FindDict(&annot, SDF::e_Parent);
  // Null is pushed on purpose for a field without a parent: RemoveFields does nothing while this
  // list is empty, and the field still has to leave /Fields of the form.
  m_widget_parents.push_back(has_parent ? SDF::MakeValueIndirect(annot, SDF::e_Parent) : nullptr);
}

// Has to run after RemoveFields, which adds emptied parents to m_removed, and before the fields
// are destroyed, while their /V can still be read.
void RedactTraces::RemovePermissions() {
  std::unordered_set<const Obj*> signatures;
  for (Obj* const field : m_removed) {
    if (const Obj* const value = SDF::FindDict(field, SDF::e_V)) signatures.insert(value->GetDirect());
  }
  RemovePermissionsOf(signatures, m_doc.GetSDFDoc());
}

// Files are wrong about /Kids or about /Parent, so both are followed.
void RedactTraces::RemoveFields() {
  if (m_widget_parents.empty()) return;
  for (Obj* field : m_widget_parents) {
    // Goes from the bottom up. A parent that loses its last kid joins m_removed, so the next one
    // up finds it there and drops it from its own kids.
    for (int depth = 0; field && acroforms::IsFieldNode(*field) && depth < s_max_field_depth; ++depth) {
      PruneField(*field, 0);
      field = SDF::FindDict(field, SDF::e_Parent);
    }
  }
  Obj* const form = SDF::FindDict(m_doc.GetSDFDoc().GetRoot(), SDF::e_AcroForm);
  if (!form) return;
  PruneFields(*form, SDF::e_Fields, 0);
  PruneFields(*form, SDF::e_CO, 0);
  // It repeats all values.
  form->Erase(SDF::e_XFA);
}

void RedactTraces::PruneFields(Obj& holder, const SDF::Name& key, int depth) {
  FLX_CHECK(depth < s_max_field_depth, "Exceeds maximum nesting level");
  Obj* const fields = SDF::FindArray(&holder, key);
  for (std::size_t i = 0; fields && i < fields->Size(); ++i) {
    if (fields->GetAt(i)->IsDict()) PruneField(*SDF::MakeElementIndirect(*fields, i), depth + 1);
  }
  // A second loop, because the first may add fields to m_removed. It runs backwards so that
  // erasing does not move the entries still to come.
  for (std::size_t i = fields ? fields->Size() : 0; i-- > 0;) {
    if (m_removed.contains(fields->GetAt(i))) fields->EraseAt(i);
  }
}

void RedactTraces::PruneField(Obj& field, int depth) {
  if (!field.IsIndirect() || !acroforms::IsFieldNode(field) || !m_visited_fields.insert(&field).second)
    return;
  const Obj* const kids = SDF::FindArray(&field, SDF::e_Kids);
  // A field that never had kids has to stay, so only one that has lost them is removed. Being the
  // parent of a removed widget counts too, even if its /Kids never listed that widget.
  const bool had_kids =
      (kids && kids->Size() > 0) ||
      std::find(m_widget_parents.begin(), m_widget_parents.end(), &field) != m_widget_parents.end();
  PruneFields(field, SDF::e_Kids, depth);
  bool has_kids = false;
  ForEachItem(SDF::FindArray(&field, SDF::e_Kids), [&](const Obj& kid) { has_kids |= kid.IsDict(); });
  if (had_kids && !has_kids) m_removed.insert(&field);
}

// --- The structure tree

// It is walked from its root, since the way back from content, through the parent tree, is often broken.
void RedactTraces::CleanStructure() {
  // The parent is an index, since the vector moves its nodes as it grows. The root is its own
  // parent.
  struct Node {
    Obj *dict, *page;
    std::size_t parent;
    bool has_lost = false;
  };
  Obj* const root = SDF::FindDict(m_doc.GetSDFDoc().GetRoot(), SDF::e_StructTreeRoot);
  if (!root) return;
  std::vector<Node> nodes = {{root, nullptr, 0}};
  std::unordered_set<const Obj*> visited = {root->GetDirect()};
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    ForEachItem(nodes[i].dict->FindObj(SDF::e_K), [&](Obj& kid) {
      Obj* const own_page = SDF::FindDict(&kid, SDF::e_Pg);
      // An element without /Pg takes the page of the nearest one above that has it.
      Obj* const page = own_page ? GetIdentity(own_page) : nodes[i].page;
      nodes[i].has_lost |= HasLostContent(kid, page);
      if (SDF::Exists(&kid) && kid.IsDict() && visited.insert(kid.GetDirect()).second)
        nodes.push_back({&kid, page, i});
    });
  }
  // Kids were added after their parents, so going backwards carries a loss up to the root in one
  // pass. Every element on that way loses its texts, as they may spell out what lay beneath it.
  for (auto node = nodes.rbegin(); node != nodes.rend(); ++node) {
    if (!node->has_lost) continue;
    for (const SDF::StdName key : s_told_texts) node->dict->Erase(key);
    nodes[node->parent].has_lost = true;
  }
}

bool RedactTraces::HasLostContent(Obj& kid, Obj* page) const {
  // A kid is either a plain number of marked content or a dictionary, which may refer to an object
  // or a stream or hold the number in /MCID. Other elements have no number and give false.
  const Obj* mcid = &kid;
  if (SDF::Exists(&kid) && kid.IsDict()) {
    for (const SDF::StdName key : {SDF::e_Obj, SDF::e_Stm}) {
      Obj* const object = GetIdentity(kid.FindObj(key));
      if (m_damaged.contains(object) || m_removed.contains(object) || m_left_out.Get().contains(object))
        return true;
    }
    mcid = kid.FindObj(SDF::e_MCID);
  }
  return SDF::AsNumber(mcid) &&
         (m_damaged.contains(page) || m_damaged_mcids.contains({page, SDF::GetInteger(mcid)}));
}

// --- What nothing draws any more. Shared and inherited resources would keep it in the file.

std::unordered_set<Obj*> RedactTraces::FindUndrawn() {
  // Starts with what the redaction took out and strikes off whatever is still in use. Objects that
  // were unused for other reasons are not touched.
  std::unordered_set<Obj*> undrawn = m_old_contents;
  undrawn.insert(m_left_out.Get().begin(), m_left_out.Get().end());
  for (auto page = m_doc.GetPageIterator(); page != m_doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    ForEachItem(page->GetSDFObj()->FindObj(SDF::e_Contents),
                [&](Obj& stream) { undrawn.erase(GetIdentity(&stream)); });
  }
  DrawnObjects drawn;
  // The costly walk through the document is left out if only old content streams are in question;
  // the loop above has settled those.
  if (!m_left_out.Get().empty() || !m_left_out.GetFonts().GetFonts().empty()) drawn.AddDocument(m_doc);
  for (Obj* const object : drawn.Get()) undrawn.erase(object);
  // Fields are drawn anew with these.
  const Obj* const form = SDF::FindDict(m_doc.GetSDFDoc().GetRoot(), SDF::e_AcroForm);
  const Obj* const fonts = SDF::FindDict(SDF::FindDict(form, SDF::e_DR), SDF::e_Font);
  if (fonts)
    for (auto font = fonts->DictBegin(); font != fonts->DictEnd(); ++font)
      undrawn.erase(GetIdentity(font.Value()));
  CleanFonts(drawn.GetFonts(), fonts);
  return undrawn;
}

// Many programs number the letters in the order in which a document uses them, so that the lists of a font
// spell what its first lines said.
void RedactTraces::CleanFonts(const FontUsage& drawn, const Obj* form_fonts) {
  std::unordered_set<const Obj*> kept;
  if (form_fonts)
    for (auto font = form_fonts->DictBegin(); font != form_fonts->DictEnd(); ++font)
      kept.insert(font.Value()->GetDirect());
  for (const auto& [number, lost] : m_left_out.GetFonts().GetFonts()) {
    Obj* const font = m_doc.GetSDFDoc().GetObj(number);
    const auto usage = drawn.GetFonts().find(number);
    if (!SDF::Exists(font) || kept.contains(font->GetDirect()) || usage == drawn.GetFonts().end()) continue;
    // If codes 1, 2 and 3 were lost but 2 is still drawn elsewhere, 1 and 3 are gone. /ToUnicode
    // is then cut down to all codes still drawn, while /Differences loses just those that are
    // gone.
    const Fnt::CodeSet& codes = usage->second.GetAll();
    Fnt::CodeSet gone = lost.GetAll();
    std::erase_if(gone, [&](Fnt::CharCode code) { return codes.contains(code); });
    if (gone.empty()) continue;
    if (Obj* const texts = SDF::FindStream(font, SDF::e_ToUnicode)) KeepTexts(*font, *texts, codes);
    const Obj* const encoding = SDF::FindDict(font, SDF::e_Encoding);
    if (SDF::FindArray(encoding, SDF::e_Differences)) RemoveNames(*font, *encoding, gone);
  }
}

// Readers complain about a font that is null.
void RedactTraces::EraseFonts(const std::unordered_set<Obj*>& undrawn) {
  std::unordered_set<const Obj*> searched;
  for (auto page = m_doc.GetPageIterator(); page != m_doc.PageEnd(); ++page) {
    Obj* const fonts =
        page->IsValid() ? SDF::FindDict(FindResources(*page->GetSDFObj()), SDF::e_Font) : nullptr;
    if (!fonts || !searched.insert(fonts->GetDirect()).second) continue;
    for (auto font = fonts->DictBegin(); font != fonts->DictEnd();) {
      // Erasing ends the iterator, so it moves on first.
      const auto entry = font;
      ++font;
      if (undrawn.contains(GetIdentity(entry.Value()))) fonts->Erase(entry);
    }
  }
}

void RedactTraces::Finish() {
  m_doc.GetSDFDoc().GetRoot()->Erase(SDF::e_PieceInfo);
  // Office programs keep the document that the file was made from.
  m_doc.GetSDFDoc().GetTrailer()->Erase("AdditionalStreams");
  // The order matters. Pruning fields completes m_removed, which the next two steps search while
  // its objects still exist. They are destroyed before FindUndrawn, so that no removed annotation
  // can make its appearance count as drawn.
  RemoveFields();
  RemovePermissions();
  CleanStructure();
  for (Obj* const reference : m_removed) Destroy(*reference);
  // The direct ones first: they lie within the others.
  const std::unordered_set<Obj*> undrawn = FindUndrawn();
  // Has to precede the destruction below, after which the font entries would lead to null and no
  // longer match.
  if (!undrawn.empty()) EraseFonts(undrawn);
  // Indirect objects wait until the loop is over, as destroying one could take with it a direct
  // object still to be emptied.
  std::vector<Obj*> references;
  for (Obj* const object : undrawn) {
    if (object->IsIndirect()) {
      references.push_back(object);
    } else if (object->IsDict()) {
      Empty(*object);
    }
  }
  for (Obj* const reference : references) Destroy(*reference);
}

}  // namespace flx::PDF
