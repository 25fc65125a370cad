/*
 * Lets a reference behave like the object it points to, which is read from the file on first use.
 * Questions about the kind go through Kind, which accepts a free entry; the other forwarded
 * operations go through Resolve, which calls Load while there is no target. Load, SetTarget and
 * Unload work under the document's object mutex, except that Load doesn't take it for compressed
 * entries. A target needs this entry as its owner, because a direct object finds its document,
 * number and modified flag through the owner.
 */
#include "SDF/Indirect.h"

#include <mutex>
#include <utility>

#include "Common/Exception.h"
#include "Filters/Filter.h"
#include "Filters/FilterWriter.h"
#include "SDF/CacheInvalidator.h"
#include "SDF/DocImpl.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

Indirect::Indirect(DocImpl& doc, Obj* target, std::uint64_t offset, std::uint32_t obj_num,
                   std::uint32_t generation, EntryType type, bool modified)
    : mp_target(target),
      m_doc(doc),
      m_offset(offset),
      m_obj_num(obj_num),
      m_generation(generation),
      m_type(type),
      m_modified(modified) {
  // An entry may start without a target; Resolve then asks Load for it.
  if (!target) return;
  AssocIndirectVst owner_setter(this);
  target->Accept(owner_setter);
}

// A value that is a reference already comes back as it is, and nothing is flagged. Otherwise a new
// entry without target takes the value's place in the container and then takes the value over.
Indirect* Indirect::Replace(OwnedValue& value) {
  if (value->IsIndirect()) return static_cast<Indirect*>(value.get());
  // Must be read first: SetTarget makes the new entry the owner of the value, and the container's
  // owner is still needed to flag the change at the end.
  Indirect* const container_owner = value->GetOwner();
  // Comes before the release, so the container still holds its value if this throws.
  Indirect* const entry = container_owner->m_doc.AddObj(nullptr);
  Obj* const target = value.release();
  value.reset(entry);
  entry->SetTarget(target, true);
  container_owner->SetModified(true);
  return entry;
}

Indirect::~Indirect() { m_doc.GetCacheInvalidator().OnObjDeleted(this); }

Obj* Indirect::Load() const {
  // Loading is invisible from outside.
  auto& self = const_cast<Indirect&>(*this);
  std::unique_lock lock(m_doc.GetObjectMutex(), std::defer_lock);
  // An object stream is unpacked without the mutex, or threads would wait for each other's decoding.
  if (m_type != e_compressed) lock.lock();
  // Another thread may have loaded the target while this one waited for the mutex, so look again
  // before reading the object.
  if (!GetTarget()) m_doc.LoadObj(self);
  return GetTarget();
}

// Resolve would throw for a free entry without target. Here the caller gets null instead, so that
// GetType can answer e_null and Size 1.
Obj* Indirect::Kind() const { return IsFree() ? GetTarget() : Resolve(); }

void Indirect::SetTarget(Obj* obj, bool replace) {
  const std::lock_guard lock(m_doc.GetObjectMutex());
  if (!replace) {
    // The old target is not deleted and no owner changes, so the caller must already hold the old
    // pointer or it leaks.
    mp_target.store(obj, std::memory_order_release);
    return;
  }
  // Resolve follows one step only, so a reference as target would come out where callers expect a
  // direct object.
  FLX_CHECK(obj && !obj->IsIndirect(), "The target of an indirect object must be a direct object");
  // Parsers hand the owner out while they read.
  if (obj->GetOwner() != this) {
    AssocIndirectVst owner_setter(this);
    obj->Accept(owner_setter);
  }
  // The swap comes before the delete, so a reader that looks at the pointer without the mutex
  // doesn't find a deleted object there. Setting the same target again must stop at the next line,
  // or the object in use would be deleted.
  Obj* const old_target = mp_target.exchange(obj, std::memory_order_acq_rel);
  if (!old_target || old_target == obj) return;
  // The registry is told while the old object still exists.
  m_doc.GetSignatureRegistry().RemoveSignatureDict(old_target);
  delete old_target;
}

// Changes made in the target are lost with it, and pointers to it dangle. The entry itself stays,
// so references to it remain valid.
void Indirect::Unload() {
  const std::lock_guard lock(m_doc.GetObjectMutex());
  delete mp_target.exchange(nullptr, std::memory_order_acq_rel);
}

SDFDoc* Indirect::GetDoc() const { return &m_doc.GetOwner(); }

// Clearing the flag is silent; only a change reaches the caches.
void Indirect::SetModified(bool modified, Obj* changed) {
  m_modified = modified;
  if (modified) m_doc.GetCacheInvalidator().OnObjModified(this, changed);
}

void Indirect::Write(Filters::FilterWriter& writer) const {
  writer.WriteUInt64(m_obj_num);
  writer.WriteUChar(' ');
  // GetGenNum gives 0 for a compressed object, whose third field is an index: object 12 at index 5
  // of its object stream is written as "12 0 R", not "12 5 R".
  writer.WriteUInt64(GetGenNum());
  writer.WriteString(" R");
}

Obj* Indirect::Clone() const { return const_cast<Indirect*>(this); }
void Indirect::Accept(ObjVisitor& visitor) { visitor.VisitIndirect(this); }

// Compares identity, not content. An entry equals itself and its own loaded target. Nothing is
// loaded for this, and a null argument is unequal even while the target is null too.
bool Indirect::IsEqual(const Obj* other) const {
  return this == other || (other && !other->IsIndirect() && other == GetTarget());
}

bool Indirect::IsValueEqual(const Obj* other) const { return this == other || Obj::IsValueEqual(other); }

Obj::Type Indirect::GetType() const {
  const Obj* const obj = Kind();
  return obj ? obj->GetType() : e_null;
}
std::size_t Indirect::Size() const {
  const Obj* const obj = Kind();
  return obj ? obj->Size() : 1;
}
bool Indirect::IsNull() const {
  const Obj* const obj = Kind();
  return !obj || obj->IsNull();
}
bool Indirect::IsBool() const {
  const Obj* const obj = Kind();
  return obj && obj->IsBool();
}
bool Indirect::IsNumber() const {
  const Obj* const obj = Kind();
  return obj && obj->IsNumber();
}
bool Indirect::IsString() const {
  const Obj* const obj = Kind();
  return obj && obj->IsString();
}
bool Indirect::IsName() const {
  const Obj* const obj = Kind();
  return obj && obj->IsName();
}
bool Indirect::IsContainer() const {
  const Obj* const obj = Kind();
  return obj && obj->IsContainer();
}
bool Indirect::IsDict() const {
  const Obj* const obj = Kind();
  return obj && obj->IsDict();
}
bool Indirect::IsArray() const {
  const Obj* const obj = Kind();
  return obj && obj->IsArray();
}
bool Indirect::IsStream() const {
  const Obj* const obj = Kind();
  return obj && obj->IsStream();
}

// A target of the wrong type reports the error itself: GetBool on a reference to a number ends in
// the throwing default of Obj.
bool Indirect::GetBool() const { return Resolve()->GetBool(); }
void Indirect::SetBool(bool value) { Resolve()->SetBool(value); }
double Indirect::GetNumber() const { return Resolve()->GetNumber(); }
void Indirect::SetNumber(double value) { Resolve()->SetNumber(value); }
const std::uint8_t* Indirect::GetBuffer() const { return Resolve()->GetBuffer(); }
void Indirect::GetAsPDFText(UString& text) const { Resolve()->GetAsPDFText(text); }
void Indirect::SetString(const UString& text) { Resolve()->SetString(text); }
void Indirect::SetString(std::span<const std::uint8_t> bytes) { Resolve()->SetString(bytes); }
const char* Indirect::GetName() const { return Resolve()->GetName(); }
void Indirect::SetName(const char* text) { Resolve()->SetName(text); }

DictIterator Indirect::DictBegin() const { return Resolve()->DictBegin(); }
DictIterator Indirect::DictEnd() const { return Resolve()->DictEnd(); }
DictIterator Indirect::Find(const Name& key) const { return Resolve()->Find(key); }
Obj* Indirect::FindObj(const Name& key) const { return Resolve()->FindObj(key); }
DictIterator Indirect::Get(const Name& key) const { return Resolve()->Get(key); }
DictIterator Indirect::Put(const Name& key, Obj* value) { return Resolve()->Put(key, value); }
void Indirect::Erase(DictIterator position) { Resolve()->Erase(position); }
void Indirect::Erase(const Name& key) { Resolve()->Erase(key); }
void Indirect::Replace(std::size_t index, Obj* value) { Resolve()->Replace(index, value); }
void Indirect::Replace(DictIterator position, Obj* value) { Resolve()->Replace(position, value); }
DictIterator Indirect::Rename(const Name& old_key, const Name& new_key) {
  return Resolve()->Rename(old_key, new_key);
}
DictIterator Indirect::Rename(DictIterator position, const Name& new_key) {
  return Resolve()->Rename(position, new_key);
}

Obj* Indirect::GetAt(std::size_t index) const { return Resolve()->GetAt(index); }
Obj* Indirect::Insert(std::size_t index, Obj* obj) { return Resolve()->Insert(index, obj); }
Obj* Indirect::PushBack(Obj* obj) { return Resolve()->PushBack(obj); }
void Indirect::EraseAt(std::size_t index) { Resolve()->EraseAt(index); }

bool Indirect::IsNewStream() const { return Resolve()->IsNewStream(); }
std::uint64_t Indirect::GetRawStreamLength() const { return Resolve()->GetRawStreamLength(); }
std::unique_ptr<Filters::Filter> Indirect::GetRawStream(bool decrypt) const {
  return Resolve()->GetRawStream(decrypt);
}
std::unique_ptr<Filters::Filter> Indirect::GetDecodedStream(bool leave_last) const {
  return Resolve()->GetDecodedStream(leave_last);
}
void Indirect::SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filters::Filter> encoder) {
  Resolve()->SetStreamData(bytes, std::move(encoder));
}

}  // namespace flx::SDF
