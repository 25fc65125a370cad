/*
 * Copies objects into a document, deep or shallow. The deep way goes through a cloner: Import
 * clones the root, CloneIndirect gives an indirect object its copy before the content is there and
 * queues it, and FillPlaceholders works off the queue, which grows as further references turn up.
 * m_copies maps sources to copies for the life of a cloner, so objects shared by several roots
 * stay shared. ImportObjHelper calls Undo when a root fails, which frees the copies of the earlier
 * roots too.
 */
#include "SDF/Document/ImportObjCloner.h"

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Read/FileStream.h"
#include "SDF/WrongPassword.h"

namespace flx::SDF {

namespace {

// When these throw, the object goes with the pointer.
void Append(Obj& array, OwnedValue element) {
  array.PushBack(element.get());
  static_cast<void>(element.release());
}

void Put(Obj& dict, const Name& key, OwnedValue value) {
  dict.Put(key, value.get());
  static_cast<void>(value.release());
}

// A new stream with the same encoded data and an otherwise empty dictionary.
Indirect* CopyStreamData(DocImpl& target, const Obj& stream) {
  const std::unique_ptr<Filters::Filter> data = stream.GetRawStream(true);
  Filters::FilterReader reader(*data);
  return static_cast<Indirect*>(FileStream::CreateIndirectStream(target, reader, nullptr));
}

// References become Null, since following them would make the copy deep: [1 5 0 R [2]] turns into
// [1 null [2]]. The caller passes a direct object, or the whole result would be Null. A stream
// yields just its dictionary.
OwnedValue ShallowCopy(const Obj& obj) {
  if (obj.IsIndirect()) return OwnedValue(new Null);
  if (obj.IsArray()) {
    auto copy = std::make_unique<Array>(obj.Size());
    for (std::size_t i = 0; i < obj.Size(); ++i) Append(*copy, ShallowCopy(*obj.GetAt(i)));
    return OwnedValue(copy.release());
  }
  if (!obj.IsContainer()) return OwnedValue(obj.Clone());
  auto copy = std::make_unique<Dict>();
  for (DictIterator entry = obj.DictBegin(); entry != obj.DictEnd(); ++entry) {
    // The data of a stream are lost without these.
    const bool is_coding =
        obj.IsStream() && (entry.Key().Compare(e_Filter) == 0 || entry.Key().Compare(e_DecodeParms) == 0);
    Put(*copy, entry.Key(), ShallowCopy(is_coding ? *entry.Value()->GetDirect() : *entry.Value()));
  }
  return OwnedValue(copy.release());
}

}  // namespace

Obj* ImportObjClonerBase::Import(Obj* obj) {
  if (obj->IsIndirect() && obj->IsFree()) return Add(OwnedValue(new Null));
  Obj* const direct = obj->GetDirect();
  if (!direct->IsContainer()) return Add(OwnedValue(direct->Clone()));
  // A stream goes in as its owning indirect object, because only CloneIndirect copies stream data.
  // A direct array or dictionary comes back direct and still has to be added to the target.
  OwnedValue root = Clone(nullptr, direct->IsStream() ? direct->GetOwner() : obj);
  if (!root) return nullptr;
  Indirect* const copy = root->IsIndirect() ? static_cast<Indirect*>(root.get()) : Add(std::move(root));
  FillPlaceholders();
  return copy;
}

std::unique_ptr<Obj> ImportObjClonerBase::MakeSubstitute(const Obj*, const Obj*) const { return nullptr; }

Obj* ImportObjClonerBase::FindCopy(const Obj& obj) const {
  const auto found = m_copies.find(&obj);
  return found == m_copies.end() ? nullptr : found->second;
}

void ImportObjClonerBase::Undo() {
  for (; !m_added.empty(); m_added.pop_back()) m_target.FreeObj(m_added.back());
}

Indirect* ImportObjClonerBase::Add(OwnedValue obj) {
  // Room first, so that Undo can't miss the object.
  if (m_added.size() == m_added.capacity()) m_added.reserve(2 * m_added.size() + 1);
  Indirect* const added = m_target.AddObj(obj.get());
  static_cast<void>(obj.release());
  m_added.push_back(added);
  return added;
}

// Null means that the caller leaves the entry out. Skipping is tested before the type, so a
// skipped reference isn't followed. A reference yields the indirect copy and not its content,
// which keeps the recursion to nested direct objects.
OwnedValue ImportObjClonerBase::Clone(const Obj* container, Obj* obj) {
  if (IsSkipped(container, obj)) {
    const bool is_in_target = obj->IsIndirect() && obj->GetDoc() == &m_target.GetOwner();
    return OwnedValue(is_in_target ? obj : MakeSubstitute(container, obj).release());
  }
  if (obj->IsIndirect()) return OwnedValue(CloneIndirect(static_cast<Indirect&>(*obj)));
  if (obj->IsArray()) return CloneArray(*obj);
  if (obj->IsDict()) return CloneDict(*obj);
  return OwnedValue(obj->Clone());
}

OwnedValue ImportObjClonerBase::CloneArray(const Obj& array) {
  auto copy = std::make_unique<Array>(array.Size());
  for (std::size_t i = 0; i < array.Size(); ++i) {
    // A skipped element without a substitute leaves no gap: [a b c] without b becomes [a c], so
    // later indexes shift.
    if (OwnedValue element = Clone(&array, array.GetAt(i))) Append(*copy, std::move(element));
  }
  return OwnedValue(copy.release());
}

OwnedValue ImportObjClonerBase::CloneDict(const Obj& dict) {
  auto copy = std::make_unique<Dict>();
  for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry) {
    if (OwnedValue value = Clone(&dict, entry.Value())) Put(*copy, entry.Key(), std::move(value));
  }
  return OwnedValue(copy.release());
}

Obj* ImportObjClonerBase::CloneIndirect(Indirect& obj) {
  // The copy is known before its content is cloned, so cycles end here: when A refers to B and B
  // to A, filling B finds the copy of A.
  Indirect*& copy = m_copies[&obj];
  if (copy) return copy;
  if (obj.IsFree()) return copy = Add(OwnedValue(new Null));
  if (obj.IsStream()) {
    copy = CopyStreamData(m_target, obj);
    m_added.push_back(copy);
  } else {
    copy = Add(nullptr);
  }
  m_pending.emplace_back(&obj, copy);
  return copy;
}

void ImportObjClonerBase::FillPlaceholders() {
  while (!m_pending.empty()) {
    // Taken by value and popped first, because Clone below can append to m_pending and move its
    // elements.
    const auto [source, copy] = m_pending.back();
    m_pending.pop_back();
    Obj* const direct = source->GetDirect();
    if (direct->IsStream()) {
      for (DictIterator entry = direct->DictBegin(); entry != direct->DictEnd(); ++entry) {
        // The new stream has a Length of its own, which the source's must not replace.
        if (entry.Key().Compare(e_Length) == 0) continue;
        if (OwnedValue value = Clone(direct, entry.Value())) Put(*copy, entry.Key(), std::move(value));
      }
    } else {
      OwnedValue content = Clone(nullptr, direct);
      // Other copies may refer to the placeholder already, so it can't be dropped like an entry
      // and gets Null.
      if (!content) content.reset(new Null);
      copy->SetTarget(content.get(), true);
      static_cast<void>(content.release());
    }
  }
}

bool ImportObjClonerSet::IsSkipped(const Obj*, const Obj* obj) const {
  // The comparison is by address, so an indirect object in the set doesn't match the direct object
  // it leads to.
  return mp_skipped && mp_skipped->count(const_cast<Obj*>(obj)) > 0;
}

bool ImportObjClonerMap::IsSkipped(const Obj* container, const Obj* obj) const {
  if (!mp_skipped_below) return false;
  const auto found = mp_skipped_below->find(const_cast<Obj*>(container));
  return found != mp_skipped_below->end() && found->second.count(const_cast<Obj*>(obj)) > 0;
}

// --- The operations of documents

Obj* DocImpl::ImportObj(const Obj* obj, bool deep) {
  FLX_CHECK(obj != NULL, "A NULL pointer can't be imported");
  const SDFDoc* const src_doc = obj->GetDoc();
  FLX_CHECK_AS(WrongPassword, !src_doc || !src_doc->GetImpl().IsLocked(), "Document authorization failed.");
  // An object without a document goes to Clone below, whatever deep says.
  if (src_doc && deep) {
    ImportObjClonerSet cloner(*this, nullptr);
    return ImportObjHelper({const_cast<Obj*>(obj)}, cloner, src_doc).front();
  }
  const Obj& direct = *obj->GetDirect();
  OwnedValue copy = src_doc ? ShallowCopy(direct) : OwnedValue(direct.Clone());
  if (!direct.IsStream()) {
    Indirect* const added = AddObj(copy.get());
    static_cast<void>(copy.release());
    return added;
  }
  copy->Erase(e_Length);
  Indirect* const stream = CopyStreamData(*this, direct);
  for (DictIterator entry = copy->DictBegin(); entry != copy->DictEnd(); ++entry)
    stream->PutClone(entry.Key(), entry.Value());
  return stream;
}

std::list<Obj*> DocImpl::ImportObjs(const std::list<Obj*>& objs, const std::set<Obj*>* skipped) {
  // One cloner serves the whole list, so an indirect object that two of its members refer to is
  // copied once.
  ImportObjClonerSet cloner(*this, skipped);
  return ImportObjs(objs, cloner);
}

std::list<Obj*> DocImpl::ImportObjs(const std::list<Obj*>& objs,
                                    const std::map<Obj*, std::set<Obj*>>* skipped_below) {
  ImportObjClonerMap cloner(*this, skipped_below);
  return ImportObjs(objs, cloner);
}

std::list<Obj*> DocImpl::ImportObjs(const std::list<Obj*>& obj_list, ImportObjClonerBase& cloner) {
  if (obj_list.empty()) return {};
  FLX_CHECK(obj_list.back() != NULL, "A NULL pointer encountered in the object import list");
  // The last object names the source document; ImportObjHelper holds the others to it.
  const SDFDoc* const src_doc = obj_list.back()->GetDoc();
  FLX_CHECK(src_doc != NULL, "An import object does not belong to a document");
  FLX_CHECK_AS(WrongPassword, !src_doc->GetImpl().IsLocked(), "Document authorization failed.");
  return ImportObjHelper(obj_list, cloner, src_doc);
}

std::list<Obj*> DocImpl::ImportObjHelper(const std::list<Obj*>& objs, ImportObjClonerBase& cloner,
                                         const SDFDoc* src_doc) {
  std::list<Obj*> copies;
  try {
    for (auto itr = objs.begin(); itr != objs.end(); ++itr) {
      FLX_CHECK(*itr != NULL, "A NULL pointer encountered in the object import list");
      // Tested inside the try block, so that a foreign third object also undoes the copies of the
      // first two.
      FLX_CHECK(src_doc == (*itr)->GetDoc(), "All import objects must belong to the same source document");
      Obj* const copy_root_obj = cloner.Import(*itr);
      FLX_CHECK(copy_root_obj, "Obj is in both Import list and Skip list - cannot proceed.");
      copies.push_back(copy_root_obj);
    }
  } catch (...) {
    // With a cloner from the caller this reaches back to its last Keep, and so into earlier calls
    // that were not kept.
    cloner.Undo();
    throw;
  }
  return copies;
}

}  // namespace flx::SDF
