/*
 * Supplies what all PDF object types share. Typed operations throw here unless a type overrides
 * them, while questions about number, flags and document are passed to the owning indirect object.
 * Values are compared in depth with a list of pending pairs instead of recursion. The helpers that
 * add new values build the object first and then call the virtual Put, Insert or PushBack, so they
 * work on a container and on a reference to one alike.
 */
#include "SDF/Obj.h"

#include <cstring>
#include <set>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Common/Text/UString.h"
#include "Filters/Filter.h"
#include "Filters/FilterReader.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/Indirect.h"
#include "SDF/Values.h"

namespace flx::SDF {

// Callers have no return statement after this, so control must not get past the check: it would be
// undefined behaviour. A call with "GetBool" gives the message "GetBool() can't be invoked on Obj
// of this type."
void Obj::IllegalFunctionException(const char* operation) {
  FLX_CHECK(false, std::string(operation) + "() can't be invoked on Obj of this type.");
  __builtin_unreachable();
}

// A value that isn't part of an indirect object yet has no document. That gives null here, whereas
// GetObjNum and its like throw.
SDFDoc* Obj::GetDoc() const {
  const Obj* const holder = mp_owner;
  return holder ? holder->GetDoc() : nullptr;
}

// Makes the comparison symmetric: a direct object equals a reference whose target it is.
// Indirect::IsEqual answers for a direct argument without calling back, so this can't go round in
// circles.
bool Obj::IsEqual(const Obj* other) const {
  return this == other || (other && other->IsIndirect() && other->IsEqual(this));
}

// Compares the decoded bytes block by block and stops at the first difference. Two streams of 1500
// bytes take reads of 1024, 476 and 0 bytes when each read fills its block. A block that comes
// short on one side only counts as a difference.
bool HaveEqualData(const Obj* a, const Obj* b) {
  const std::unique_ptr<Filters::Filter> filter_a = a->GetDecodedStream();
  const std::unique_ptr<Filters::Filter> filter_b = b->GetDecodedStream();
  Filters::FilterReader reader_a(*filter_a);
  Filters::FilterReader reader_b(*filter_b);
  std::uint8_t block_a[1024];
  std::uint8_t block_b[1024];
  for (;;) {
    const std::size_t size = reader_a.Read(block_a);
    if (reader_b.Read(block_b) != size || std::memcmp(block_a, block_b, size) != 0) return false;
    if (size == 0) return true;
  }
}

namespace {

// Compares without recursion, since a chain of references may be as long as the document.
class ValueComparison {
public:
  // Returns at the first difference and leaves the remaining pairs in the list, so an instance
  // serves for one comparison only.
  bool Compare(const Obj* a, const Obj* b) {
    m_pending.emplace_back(a, b);
    while (!m_pending.empty()) {
      const auto [next_a, next_b] = m_pending.back();
      m_pending.pop_back();
      // Identical pointers need no look inside, so a reference that both sides share isn't loaded
      // for this. Two null pointers also count as equal.
      if (next_a != next_b && !CompareOne(next_a, next_b)) return false;
    }
    return true;
  }

private:
  // True means only that no difference has shown up yet: the children of containers are queued for
  // Compare, not compared here.
  bool CompareOne(const Obj* a, const Obj* b) {
    if (!a || !b) return false;
    // Must come before GetDirect, which throws for a free entry without target. Such a reference
    // is null here and equals a direct null object.
    if (a->IsNull() || b->IsNull()) return a->IsNull() && b->IsNull();
    // Has to be noted before the next two lines replace the references by their targets.
    const bool through_reference = a->IsIndirect() || b->IsIndirect();
    a = a->GetDirect();
    b = b->GetDirect();
    if (a == b) return true;
    if (a->GetType() != b->GetType()) return false;
    // A pair met again is equal if the rest is: references may lead in circles.
    if (through_reference && a->IsContainer() && !m_entered.emplace(a, b).second) return true;
    switch (a->GetType()) {
      case Obj::e_null:
        return true;
      case Obj::e_bool:
        return a->GetBool() == b->GetBool();
      case Obj::e_number:
        // Exact comparison of doubles, without tolerance.
        return a->GetNumber() == b->GetNumber();
      case Obj::e_name:
        return std::strcmp(a->GetName(), b->GetName()) == 0;
      case Obj::e_string:
        // An empty string may have no buffer, and memcmp must not get a null pointer even for zero
        // bytes.
        return a->Size() == b->Size() &&
               (a->Size() == 0 || std::memcmp(a->GetBuffer(), b->GetBuffer(), a->Size()) == 0);
      case Obj::e_array:
        return AddElements(a, b);
      case Obj::e_dict:
        return AddEntries(a, b);
      case Obj::e_stream:
        // The entries are only queued at this point, so the data are read before the values of the
        // entries are compared. A differing set of keys spares the decoding. Equal data aren't
        // enough: a /Filter that differs between the dictionaries still makes the streams unequal.
        return AddEntries(a, b) && HaveEqualData(a, b);
    }
    return false;
  }

  bool AddElements(const Obj* a, const Obj* b) {
    const std::size_t size = a->Size();
    // Without this check GetAt would run past the end of the shorter array.
    if (b->Size() != size) return false;
    for (std::size_t i = 0; i < size; ++i) m_pending.emplace_back(a->GetAt(i), b->GetAt(i));
    return true;
  }

  // Walks both dictionaries in step, which relies on both giving their keys in the same order.
  // Keys A, B against A, C fail at the second step. The equal sizes keep the second iterator from
  // passing its end.
  bool AddEntries(const Obj* a, const Obj* b) {
    if (a->Size() != b->Size()) return false;
    DictIterator entry_b = b->DictBegin();
    for (DictIterator entry = a->DictBegin(), end = a->DictEnd(); entry != end; ++entry, ++entry_b) {
      if (entry.Key().Compare(entry_b.Key()) != 0) return false;
      m_pending.emplace_back(entry.Value(), entry_b.Value());
    }
    return true;
  }

  // Used as a stack: the pair added last is compared first.
  std::vector<std::pair<const Obj*, const Obj*>> m_pending;
  // Holds only containers reached through a reference, because direct values nest as a tree and
  // can't lead back to themselves. If two pages refer to parents that refer back to them, the
  // second meeting of the same pair ends the walk.
  std::set<std::pair<const Obj*, const Obj*>> m_entered;
};

}  // namespace

bool Obj::IsValueEqual(const Obj* other) const { return ValueComparison().Compare(this, other); }

// A direct object is its own target, so there is nothing to load.
Obj* Obj::GetDirect(bool) { return this; }
const Obj* Obj::GetDirect(bool) const { return this; }

// Defaults for the operations that belong to particular types. A call ends up here when the
// object's type doesn't override the function.
bool Obj::GetBool() const { IllegalFunctionException("GetBool"); }
void Obj::SetBool(bool) { IllegalFunctionException("SetBool"); }
double Obj::GetNumber() const { IllegalFunctionException("GetNumber"); }
void Obj::SetNumber(double) { IllegalFunctionException("SetNumber"); }
const std::uint8_t* Obj::GetBuffer() const { IllegalFunctionException("GetBuffer"); }
void Obj::GetAsPDFText(UString&) const { IllegalFunctionException("GetAsPDFText"); }
void Obj::SetString(const UString&) { IllegalFunctionException("SetString"); }
void Obj::SetString(std::span<const std::uint8_t>) { IllegalFunctionException("SetString"); }
const char* Obj::GetName() const { IllegalFunctionException("GetName"); }
void Obj::SetName(const char*) { IllegalFunctionException("SetName"); }

std::uint32_t Obj::GetObjNum() const {
  // A nested value reports the number of the indirect object that contains it. The 0 only gives
  // the conditional its type and is never returned, since the call before it throws. The next
  // three functions work the same way.
  return mp_owner ? mp_owner->GetObjNum() : (IllegalFunctionException("GetObjNum"), 0);
}
std::uint16_t Obj::GetGenNum() const {
  return mp_owner ? mp_owner->GetGenNum() : (IllegalFunctionException("GetGenNum"), 0);
}
std::uint64_t Obj::GetOffset() const {
  return mp_owner ? mp_owner->GetOffset() : (IllegalFunctionException("GetOffset"), 0);
}
bool Obj::IsFree() const {
  return mp_owner ? mp_owner->IsFree() : (IllegalFunctionException("IsFree"), false);
}
// The mark belongs to the whole indirect object, so marking a nested value marks everything in it.
// Without an owner the call has no effect, and IsMarked stays false.
void Obj::SetMark(bool mark) {
  if (mp_owner) mp_owner->SetMark(mark);
}
bool Obj::IsMarked() const { return mp_owner && mp_owner->IsMarked(); }

DictIterator Obj::DictBegin() const { IllegalFunctionException("DictBegin"); }
DictIterator Obj::DictEnd() const { IllegalFunctionException("DictEnd"); }
DictIterator Obj::Find(const Name&) const { IllegalFunctionException("Find"); }
Obj* Obj::FindObj(const Name&) const { IllegalFunctionException("FindObj"); }
DictIterator Obj::Get(const Name&) const { IllegalFunctionException("Get"); }
DictIterator Obj::Put(const Name&, Obj*) { IllegalFunctionException("Put"); }
void Obj::Erase(DictIterator) { IllegalFunctionException("Erase"); }
void Obj::Erase(const Name&) { IllegalFunctionException("Erase"); }
void Obj::Replace(std::size_t, Obj*) { IllegalFunctionException("Replace"); }
void Obj::Replace(DictIterator, Obj*) { IllegalFunctionException("Replace"); }
DictIterator Obj::Rename(const Name&, const Name&) { IllegalFunctionException("Rename"); }
DictIterator Obj::Rename(DictIterator, const Name&) { IllegalFunctionException("Rename"); }

Obj* Obj::GetAt(std::size_t) const { IllegalFunctionException("GetAt"); }
Obj* Obj::Insert(std::size_t, Obj*) { IllegalFunctionException("Insert"); }
Obj* Obj::PushBack(Obj*) { IllegalFunctionException("PushBack"); }
void Obj::EraseAt(std::size_t) { IllegalFunctionException("EraseAt"); }

bool Obj::IsNewStream() const { IllegalFunctionException("IsNewStream"); }
std::uint64_t Obj::GetRawStreamLength() const { IllegalFunctionException("GetRawStreamLength"); }
std::unique_ptr<Filters::Filter> Obj::GetRawStream(bool) const { IllegalFunctionException("GetRawStream"); }
std::unique_ptr<Filters::Filter> Obj::GetDecodedStream(bool) const {
  IllegalFunctionException("GetDecodedStream");
}
// Indirect and FileStream override only the overload with the parameter; this one leads there.
std::unique_ptr<Filters::Filter> Obj::GetDecodedStream() const { return GetDecodedStream(false); }
void Obj::SetStreamData(std::span<const std::uint8_t>, std::unique_ptr<Filters::Filter>) {
  IllegalFunctionException("SetStreamData");
}

void Obj::SetModified(bool modified, Obj* changed) {
  // The first object in the chain is kept as the one that changed: for an array inside object 12,
  // object 12 is flagged and its caches hear of the array. Without an owner there is no entry to
  // flag.
  if (Obj* const holder = mp_owner) holder->SetModified(modified, changed ? changed : this);
}
bool Obj::IsModified() const { return mp_owner && mp_owner->IsModified(); }

namespace {

// The three hold the object until the container has taken it, for containers refuse some.
Obj* PutNew(Obj& dict, const Name& key, std::unique_ptr<Obj> value) {
  dict.Put(key, value.get());
  return value.release();
}

Obj* InsertNew(Obj& array, std::size_t index, std::unique_ptr<Obj> value) {
  array.Insert(index, value.get());
  return value.release();
}

Obj* PushBackNew(Obj& array, std::unique_ptr<Obj> value) {
  array.PushBack(value.get());
  return value.release();
}

// The span points into the text without copying it, so it is valid only as long as the text is.
std::span<const std::uint8_t> GetBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The array is filled before it has an owner, so nothing in the document is flagged while it is
// incomplete. If adding a number throws, the unique_ptr frees it.
std::unique_ptr<Array> MakeArray(std::initializer_list<double> values) {
  auto array = std::make_unique<Array>(values.size());
  for (const double value : values) array->PushBackNumber(value);
  return array;
}

std::unique_ptr<Array> MakeArray(const Common::Matrix2D& matrix) {
  // Whoever reads the array back must keep this order. Members 1, 0, 0, 1, 10, 20 give [1 0 0 1 10
  // 20].
  return MakeArray({matrix.m_a, matrix.m_b, matrix.m_c, matrix.m_d, matrix.m_h, matrix.m_v});
}

}  // namespace

Obj* Obj::PutName(const Name& key, const Name& value) {
  return PutNew(*this, key, std::make_unique<Name>(value));
}
Obj* Obj::PutArray(const Name& key) { return PutNew(*this, key, std::make_unique<Array>()); }
Obj* Obj::PutBool(const Name& key, bool value) { return PutNew(*this, key, std::make_unique<Bool>(value)); }
Obj* Obj::PutDict(const Name& key) { return PutNew(*this, key, std::make_unique<Dict>()); }
Obj* Obj::PutNumber(const Name& key, double value) {
  return PutNew(*this, key, std::make_unique<Number>(value));
}
// The length comes from the view, so zero bytes inside the text are kept.
Obj* Obj::PutString(const Name& key, std::string_view text) { return PutString(key, GetBytes(text)); }
Obj* Obj::PutString(const Name& key, std::span<const std::uint8_t> bytes) {
  return PutNew(*this, key, std::make_unique<Str>(bytes));
}
Obj* Obj::PutText(const Name& key, const UString& text) {
  return PutNew(*this, key, std::make_unique<Str>(text));
}
void Obj::PutNull(const Name& key) { PutNew(*this, key, std::make_unique<Null>()); }
Obj* Obj::PutClone(const Name& key, const Obj* obj) {
  // Clone of a reference returns the document's own entry, so the copy refers to the same object.
  // A plain unique_ptr would delete that entry if Put threw.
  OwnedValue clone(obj->Clone());
  Put(key, clone.get());
  return clone.release();
}
// The corners are stored as given, without sorting: 100, 50, 0, 0 becomes [100 50 0 0].
Obj* Obj::PutRect(const Name& key, double x1, double y1, double x2, double y2) {
  return PutNew(*this, key, MakeArray({x1, y1, x2, y2}));
}
Obj* Obj::PutMatrix(const Name& key, const Common::Matrix2D& matrix) {
  return PutNew(*this, key, MakeArray(matrix));
}

// The index goes unchecked to the container's Insert; if that throws, the new value is freed.
Obj* Obj::InsertName(std::size_t index, const Name& value) {
  return InsertNew(*this, index, std::make_unique<Name>(value));
}
Obj* Obj::InsertArray(std::size_t index) { return InsertNew(*this, index, std::make_unique<Array>()); }
Obj* Obj::InsertNumber(std::size_t index, double value) {
  return InsertNew(*this, index, std::make_unique<Number>(value));
}
Obj* Obj::InsertText(std::size_t index, const UString& text) {
  return InsertNew(*this, index, std::make_unique<Str>(text));
}
Obj* Obj::InsertMatrix(std::size_t index, const Common::Matrix2D& matrix) {
  return InsertNew(*this, index, MakeArray(matrix));
}

Obj* Obj::PushBackName(const Name& value) { return PushBackNew(*this, std::make_unique<Name>(value)); }
Obj* Obj::PushBackArray() { return PushBackNew(*this, std::make_unique<Array>()); }
Obj* Obj::PushBackBool(bool value) { return PushBackNew(*this, std::make_unique<Bool>(value)); }
// The new dictionary is already in the array when it is returned, so the caller can go on to fill
// it in place.
Obj* Obj::PushBackDict() { return PushBackNew(*this, std::make_unique<Dict>()); }
Obj* Obj::PushBackNumber(double value) { return PushBackNew(*this, std::make_unique<Number>(value)); }
Obj* Obj::PushBackString(std::string_view text) { return PushBackString(GetBytes(text)); }
Obj* Obj::PushBackString(std::span<const std::uint8_t> bytes) {
  return PushBackNew(*this, std::make_unique<Str>(bytes));
}
Obj* Obj::PushBackText(const UString& text) { return PushBackNew(*this, std::make_unique<Str>(text)); }
Obj* Obj::PushBackNull() { return PushBackNew(*this, std::make_unique<Null>()); }
Obj* Obj::PushBackMatrix(const Common::Matrix2D& matrix) { return PushBackNew(*this, MakeArray(matrix)); }

}  // namespace flx::SDF
