/*
 * Gives apps their view of the core's PDF objects: dictionaries, arrays, streams and simple
 * values. ObjImpl holds a pointer to a core object and reaches it through Call. New values are
 * built by the Make functions, or copied by MakeStoredValue, and StoreNew then hands them to a
 * container, which owns them from there on. Dictionary keys pass through GetKey, which looks for
 * the spelling already in use, and iterators remember a key instead of a place. These look-ups
 * need the keys of a dictionary to stay in order, which is why KeyImpl refuses changes.
 */
#include "SDF/Obj.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <string>

#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Filters/Filter.h"
#include "Filters/FilterWriter.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/SDFDoc.h"
#include "SDF/Visitor.h"

namespace folivex::Internal {

// Gathers the indirect objects that the value refers to and compares their documents with that of
// the container. An indirect value stands for itself and isn't searched, since what gets stored is
// about that object alone.
void CheckSameDocument(const flx::SDF::Obj& container, flx::SDF::Obj* value) {
  std::set<const flx::SDF::Obj*> references;
  flx::SDF::ExcludeVisitor visitor(references);
  if (value->IsIndirect())
    references.insert(value);
  else
    value->Accept(visitor);
  // A container without a document has nothing to compare with, so the check is skipped.
  if (const flx::SDF::SDFDoc* const this_doc = container.GetDoc()) {
    for (const flx::SDF::Obj* const obj : references)
      FLX_CHECK(this_doc == obj->GetDoc(), "Objects cannot belong to different documents");
  }
}

double CheckNumber(double value) {
  constexpr double limit = 1e40;
  // Infinity and NaN fail this comparison too and end in the exception, so keep the test in this
  // form: with the opposite one, NaN would pass.
  if (std::abs(value) < limit) return value;
  throw Exception(E_INVALIDARG, "No PDF file can hold this number");
}

// The container gets a clone, as it takes ownership and the app's object already has its place.
// The check comes first, so that nothing is copied for a value that is refused.
flx::SDF::OwnedValue MakeStoredValue(const flx::SDF::Obj& container, flx::SDF::Obj* value) {
  CheckSameDocument(container, value);
  return flx::SDF::OwnedValue(value->Clone());
}

// Null gives null. Otherwise the result is a copy that can be read for as long as the pointer is
// held, with the pins of the original held alongside.
std::shared_ptr<const flx::SDF::Obj> KeepCopy(const Ref<SDF::Obj>& obj) {
  if (!obj) return nullptr;
  struct Copy {
    explicit Copy(const Object& original) : pins({&HolderBase::Of(original)}) {}

    HeldPins pins;
    // Goes before the document may.
    flx::SDF::OwnedValue value;
  };
  const auto copy = std::make_shared<Copy>(*obj);
  // GetDirect comes before Clone, so that the copy is of the value itself and not of a reference
  // to it.
  Guard([&] { copy->value.reset(Use(obj)->GetDirect()->Clone()); });
  // Points to the value but shares ownership of the whole Copy, so the pins last as long as the
  // caller's pointer.
  return {copy, copy->value.get()};
}

namespace {

using CoreObj = flx::SDF::Obj;
using CoreName = flx::SDF::Name;
using CoreDictIterator = flx::SDF::DictIterator;
using flx::SDF::OwnedValue;

// The first entry whose key isn't before the given one.
CoreDictIterator Seek(const CoreObj& dict, const CoreName& key) {
  // The quick way, which suffices for most keys that exist. The walk below is for the rest: with
  // the keys A, C and E, looking for B stops at C, and looking for F reaches the end.
  CoreDictIterator position = dict.Find(key);
  if (position != dict.DictEnd()) return position;
  // It isn't there, or its value is null.
  position = dict.DictBegin();
  while (position != dict.DictEnd() && position.Key().Compare(key) < 0) ++position;
  return position;
}

// Also true for an entry whose value is null, which Find alone would miss.
bool HasKey(const CoreObj& dict, const CoreName& key) {
  const CoreDictIterator position = Seek(dict, key);
  return position != dict.DictEnd() && position.Key().Compare(key) == 0;
}

// The form in which a dictionary has a key. The kit escapes what isn't ASCII, but other programs write UTF-8,
// or one byte for each character.
CoreName GetKey(const CoreObj& dict, const String& key) {
  const std::u16string& units = key.Units();
  const char16_t highest = units.empty() ? 0 : *std::max_element(units.begin(), units.end());
  CoreName escaped = ToAscii(key);
  // Pure ASCII has only one form. For an object that is no dictionary the look-ups are skipped,
  // and the caller's own call on the core deals with its kind.
  if (highest < 0x80 || !(dict.IsDict() || dict.IsStream()) || HasKey(dict, escaped)) return escaped;
  // For U+00FC this looks for the bytes C3 BC, and the next step for the single byte FC.
  if (CoreName utf8 = key.ToUtf8(); HasKey(dict, utf8)) return utf8;
  if (highest < 0x100) {
    // Each unit is cut down to one byte, which loses nothing only because the highest is below
    // 0x100.
    if (CoreName bytes = std::string(units.begin(), units.end()); HasKey(dict, bytes)) return bytes;
  }
  // No form is there yet, so a new entry gets the escaped one.
  return escaped;
}

// An entry, found by its key so that the others may come and go.
struct DictPosition {
  CoreObj* dict;
  // None at the end.
  std::optional<std::string> key;

  // Copies the name, because a core iterator may not outlast a change to the dictionary.
  DictPosition(CoreObj* of_dict, const CoreDictIterator& position) : dict(of_dict) {
    if (position != dict->DictEnd()) key = position.Key().GetName();
  }
  // Looks the entry up anew at each call. At the end it gives the end.
  CoreDictIterator GetEntry() const {
    if (!key) return dict->DictEnd();
    const CoreName wanted = *key;
    const CoreDictIterator entry = Seek(*dict, wanted);
    // Seek gives the next entry when the wanted one has been erased, so the key is compared again.
    // Without this, the iterator would silently show another entry.
    if (entry == dict->DictEnd() || entry.Key().Compare(wanted) != 0) ThrowClosed();
    return entry;
  }
  // With A, B and C and the position at B, this goes to C. If B has been erased meanwhile, Seek
  // already gives C, and a further step would skip it. At the end nothing happens.
  void Advance() {
    if (!key) return;
    const CoreName last = *key;
    CoreDictIterator next = Seek(*dict, last);
    if (next != dict->DictEnd() && next.Key().Compare(last) == 0) ++next;
    *this = DictPosition(dict, next);
  }
  // Two positions at the end of the same dictionary are equal, as both have no key.
  bool operator==(const DictPosition& other) const { return key == other.key && dict->IsEqual(other.dict); }
};

// Declared ahead because the iterator needs it, while KeyImpl derives from ObjImpl, which in turn
// makes iterators.
Ref<SDF::Obj> WrapKey(CoreName& key);

class DictIteratorImpl final : public Holder<SDF::DictIterator, DictPosition> {
public:
  using Holder::Holder;
  void Next() override { Call(&DictPosition::Advance); }
  // Tells whether the iterator stands at an entry now, not whether another one follows. A loop
  // therefore tests this first, then reads Key and Value, then calls Next.
  bool HasNext() override {
    return Call([](const DictPosition& position) { return position.key.has_value(); });
  }
  Ref<SDF::Obj> Key() override {
    return Call([](const DictPosition& position) { return WrapKey(position.GetEntry().Key()); });
  }
  Ref<SDF::Obj> Value() override {
    return Call([](const DictPosition& position) { return position.GetEntry().Value(); });
  }
  // Copies the position, so the two iterators move independently afterwards.
  void Assign(const Ref<SDF::DictIterator>& other) override { CopyFrom(other); }
  bool Equals(const Ref<Object>& other) override {
    return Call([&](const DictPosition& position) {
      // Null and objects of other classes give a null pointer here and so count as unequal.
      const auto* const iterator = dynamic_cast<const DictIteratorImpl*>(other.get());
      return iterator && position == Of(*iterator);
    });
  }
};
Registration dict_iterator_registration("folivex.SDF.DictIterator");

// Fresh values of all kinds.
OwnedValue MakeName(const String& name) { return OwnedValue(new CoreName(ToUtf8(name))); }
OwnedValue MakeBytes(std::span<const std::uint8_t> bytes) { return OwnedValue(new flx::SDF::Str(bytes)); }
// For the String methods: the bytes of the string are the text in UTF-8.
OwnedValue MakeUtf8(const String& text) { return OwnedValue(new flx::SDF::Str(ToUtf8(text).c_str())); }
// For the Text methods: the core gets its own Unicode string and chooses the bytes itself.
OwnedValue MakeText(const String& text) { return OwnedValue(new flx::SDF::Str(Use(text))); }
OwnedValue MakeNumber(double value) { return OwnedValue(new flx::SDF::Number(CheckNumber(value))); }
OwnedValue MakeBool(bool value) { return OwnedValue(new flx::SDF::Bool(value)); }
OwnedValue MakeNull() { return OwnedValue(new flx::SDF::Null); }
OwnedValue MakeDict() { return OwnedValue(new flx::SDF::Dict); }
// The array has an owner from the start, so it is freed if CheckNumber refuses a later value.
OwnedValue MakeNumbers(std::initializer_list<double> values) {
  OwnedValue array(new flx::SDF::Array(values.size()));
  for (const double value : values) array->PushBackNumber(CheckNumber(value));
  return array;
}
OwnedValue MakeArray() { return MakeNumbers({}); }
OwnedValue MakeRect(double x1, double y1, double x2, double y2) { return MakeNumbers({x1, y1, x2, y2}); }
OwnedValue MakeMatrix(const Ref<Common::Matrix2D>& matrix) {
  const flx::Common::Matrix2D& m = Use(matrix);
  // The order in which PDF writes a matrix, with the translation last. The identity is 1 0 0 1 0
  // 0.
  return MakeNumbers({m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v});
}

// Most methods only pass a call on to the core. Those that add to a dictionary or an array differ
// just in the Make function that they give to PutNew, InsertNew or PushBackNew.
class ObjImpl : public Holder<SDF::Obj, CoreObj*> {
public:
  using Holder::Holder;

  std::uint32_t GetType() override {
    return Call([](CoreObj* obj) { return std::uint32_t{obj->GetType()}; });
  }
  bool IsBool() override { return Call(&CoreObj::IsBool); }
  bool IsNumber() override { return Call(&CoreObj::IsNumber); }
  bool IsNull() override { return Call(&CoreObj::IsNull); }
  bool IsString() override { return Call(&CoreObj::IsString); }
  bool IsName() override { return Call(&CoreObj::IsName); }
  bool IsIndirect() override { return Call(&CoreObj::IsIndirect); }
  bool IsContainer() override { return Call(&CoreObj::IsContainer); }
  bool IsDict() override { return Call(&CoreObj::IsDict); }
  bool IsArray() override { return Call(&CoreObj::IsArray); }
  bool IsStream() override { return Call(&CoreObj::IsStream); }
  std::uint32_t Size() override { return Call(&CoreObj::Size); }
  bool IsEqual(const Ref<SDF::Obj>& other) override {
    // Null is equal to nothing and isn't an error.
    return Call([&](CoreObj* obj) { return other && obj->IsEqual(Use(other)); });
  }

  void Write(const Ref<Filters::FilterWriter>& writer) override {
    Call([&](CoreObj* obj) {
      // Tested inside Call, so the object itself is still reached through it when there is no
      // writer.
      if (!writer) return;
      flx::Filters::FilterWriter& target = Use(writer);
      obj->Write(target);
      target.ConsumeWindow();
    });
  }
  Ref<SDF::SDFDoc> GetDoc() override { return Call(&CoreObj::GetDoc); }
  std::uint32_t GetObjNum() override { return Call(&CoreObj::GetObjNum); }
  std::uint32_t GetGenNum() override { return Call(&CoreObj::GetGenNum); }
  std::uint32_t GetOffset() override { return Call(&CoreObj::GetOffset); }
  bool IsFree() override { return Call(&CoreObj::IsFree); }
  void SetMark(bool mark) override { Call(&CoreObj::SetMark, mark); }
  bool IsMarked() override { return Call(&CoreObj::IsMarked); }
  bool IsLoaded() override { return Call(&CoreObj::IsLoaded); }

  bool GetBool() override { return Call(&CoreObj::GetBool); }
  void SetBool(bool value) override { Call(&CoreObj::SetBool, value); }
  double GetNumber() override { return Call(&CoreObj::GetNumber); }
  void SetNumber(double value) override {
    // The same limit as for numbers that are newly made.
    Call([&](CoreObj* obj) { obj->SetNumber(CheckNumber(value)); });
  }
  std::vector<std::uint8_t> GetBuffer() override {
    return Call([](CoreObj* obj) {
      // Asked first, since it fails for what isn't a string.
      const std::uint8_t* const bytes = obj->GetBuffer();
      // An empty string may come without a buffer, and a null pointer must not be used as a range.
      return bytes ? std::vector<std::uint8_t>(bytes, bytes + obj->Size()) : std::vector<std::uint8_t>();
    });
  }
  String GetAsPDFText() override {
    return Call([](CoreObj* obj) {
      flx::UString text;
      obj->GetAsPDFText(text);
      return text;
    });
  }
  void SetString(const String& text) override {
    Call([&](CoreObj* obj) { obj->SetString(Use(text)); });
  }
  void SetString(std::span<const std::uint8_t> bytes) override {
    Call([&](CoreObj* obj) { obj->SetString(bytes); });
  }
  String GetName() override {
    return Call([](CoreObj* obj) {
      std::u16string name;
      // Each byte becomes one character. The cast matters where char is signed: the byte E9 gives
      // U+00E9, but would give U+FFE9 without it.
      for (const char* byte = obj->GetName(); *byte; ++byte) name += static_cast<unsigned char>(*byte);
      return String(std::move(name));
    });
  }
  void SetName(const String& name) override {
    Call([&](CoreObj* obj) { obj->SetName(ToAscii(name).c_str()); });
  }

  Ref<SDF::DictIterator> DictBegin() override {
    return MakeIterator([](CoreObj& obj) { return obj.DictBegin(); });
  }
  Ref<SDF::DictIterator> Find(const String& key) override {
    return MakeIterator([&](CoreObj& obj) { return obj.Find(GetKey(obj, key)); });
  }
  Ref<SDF::Obj> FindObj(const String& key) override {
    return Call([&](CoreObj* obj) { return obj->FindObj(GetKey(*obj, key)); });
  }
  Ref<SDF::DictIterator> Get(const String& key) override {
    return MakeIterator([&](CoreObj& obj) { return obj.Get(GetKey(obj, key)); });
  }

  Ref<SDF::Obj> PutName(const String& key, const String& name) override {
    return PutNew(key, MakeName, name);
  }
  Ref<SDF::Obj> PutArray(const String& key) override { return PutNew(key, MakeArray); }
  Ref<SDF::Obj> PutBool(const String& key, bool value) override { return PutNew(key, MakeBool, value); }
  Ref<SDF::Obj> PutDict(const String& key) override { return PutNew(key, MakeDict); }
  Ref<SDF::Obj> PutNumber(const String& key, double value) override { return PutNew(key, MakeNumber, value); }
  Ref<SDF::Obj> PutString(const String& key, const String& text) override {
    return PutNew(key, MakeUtf8, text);
  }
  Ref<SDF::Obj> PutString(const String& key, std::span<const std::uint8_t> bytes) override {
    return PutNew(key, MakeBytes, bytes);
  }
  Ref<SDF::Obj> PutText(const String& key, const String& text) override {
    return PutNew(key, MakeText, text);
  }
  void PutNull(const String& key) override { PutNew(key, MakeNull); }
  Ref<SDF::Obj> Put(const String& key, const Ref<SDF::Obj>& obj) override {
    // A lambda, so that the check and the copy run within the Call of StoreNew, just as the Make
    // functions do.
    PutNew(key, [&] { return MakeStoredValue(*Of(*this), Use(obj)); });
    // The app gets back the object that it passed in, not the stored copy. Insert and PushBack
    // return the stored one.
    return obj;
  }
  Ref<SDF::Obj> PutRect(const String& key, double x1, double y1, double x2, double y2) override {
    return PutNew(key, MakeRect, x1, y1, x2, y2);
  }
  Ref<SDF::Obj> PutMatrix(const String& key, const Ref<Common::Matrix2D>& matrix) override {
    return PutNew(key, MakeMatrix, matrix);
  }

  void Erase(const String& key) override {
    Call([&](CoreObj* obj) { obj->Erase(GetKey(*obj, key)); });
  }
  void Erase(const Ref<SDF::DictIterator>& position) override {
    Call([&](CoreObj* obj) {
      const DictPosition& entry = DictIteratorImpl::Of(*position);
      // Compares the dictionaries themselves, since two of them may well have the same key.
      const bool is_here = entry.dict->IsEqual(obj);
      // An object of another kind goes on to Erase below, so that the core reports what is wrong
      // with it.
      if (!is_here && (obj->IsDict() || obj->IsStream()))
        throw Exception(E_INVALIDARG, "The iterator belongs to another dictionary");
      // GetEntry throws when the entry is already gone. It is called only if the iterator belongs
      // here; otherwise an empty iterator will do.
      obj->Erase(is_here ? entry.GetEntry() : CoreDictIterator());
    });
  }
  // False when the core's Rename gives the end, so no entry was renamed. Both keys go through
  // GetKey, so the old one is found in whichever form the dictionary has it.
  bool Rename(const String& old_key, const String& new_key) override {
    return Call([&](CoreObj* obj) {
      const CoreDictIterator end = obj->DictEnd();
      return obj->Rename(GetKey(*obj, old_key), GetKey(*obj, new_key)) != end;
    });
  }

  Ref<SDF::Obj> GetAt(std::int32_t index) override { return Call(&CoreObj::GetAt, index); }

  Ref<SDF::Obj> InsertName(std::int32_t position, const String& name) override {
    return InsertNew(position, MakeName, name);
  }
  Ref<SDF::Obj> InsertArray(std::int32_t position) override { return InsertNew(position, MakeArray); }
  Ref<SDF::Obj> InsertBool(std::int32_t position, bool value) override {
    return InsertNew(position, MakeBool, value);
  }
  Ref<SDF::Obj> InsertDict(std::int32_t position) override { return InsertNew(position, MakeDict); }
  Ref<SDF::Obj> InsertNumber(std::int32_t position, double value) override {
    return InsertNew(position, MakeNumber, value);
  }
  Ref<SDF::Obj> InsertString(std::int32_t position, const String& text) override {
    return InsertNew(position, MakeUtf8, text);
  }
  Ref<SDF::Obj> InsertString(std::int32_t position, std::span<const std::uint8_t> bytes) override {
    return InsertNew(position, MakeBytes, bytes);
  }
  Ref<SDF::Obj> InsertText(std::int32_t position, const String& text) override {
    return InsertNew(position, MakeText, text);
  }
  Ref<SDF::Obj> InsertNull(std::int32_t position) override { return InsertNew(position, MakeNull); }
  Ref<SDF::Obj> InsertRect(std::int32_t position, double x1, double y1, double x2, double y2) override {
    return InsertNew(position, MakeRect, x1, y1, x2, y2);
  }
  Ref<SDF::Obj> InsertMatrix(std::int32_t position, const Ref<Common::Matrix2D>& matrix) override {
    return InsertNew(position, MakeMatrix, matrix);
  }
  Ref<SDF::Obj> Insert(std::int32_t position, const Ref<SDF::Obj>& obj) override {
    // Unlike Put, this returns the copy that is now in the array.
    return InsertNew(position, [&] { return MakeStoredValue(*Of(*this), Use(obj)); });
  }

  Ref<SDF::Obj> PushBackName(const String& name) override { return PushBackNew(MakeName, name); }
  Ref<SDF::Obj> PushBackArray() override { return PushBackNew(MakeArray); }
  Ref<SDF::Obj> PushBackBool(bool value) override { return PushBackNew(MakeBool, value); }
  Ref<SDF::Obj> PushBackDict() override { return PushBackNew(MakeDict); }
  Ref<SDF::Obj> PushBackNumber(double value) override { return PushBackNew(MakeNumber, value); }
  Ref<SDF::Obj> PushBackString(const String& text) override { return PushBackNew(MakeUtf8, text); }
  Ref<SDF::Obj> PushBackString(std::span<const std::uint8_t> bytes) override {
    return PushBackNew(MakeBytes, bytes);
  }
  Ref<SDF::Obj> PushBackText(const String& text) override { return PushBackNew(MakeText, text); }
  Ref<SDF::Obj> PushBackNull() override { return PushBackNew(MakeNull); }
  Ref<SDF::Obj> PushBack(const Ref<SDF::Obj>& obj) override {
    return PushBackNew([&] { return MakeStoredValue(*Of(*this), Use(obj)); });
  }
  Ref<SDF::Obj> PushBackRect(double x1, double y1, double x2, double y2) override {
    return PushBackNew(MakeRect, x1, y1, x2, y2);
  }
  Ref<SDF::Obj> PushBackMatrix(const Ref<Common::Matrix2D>& matrix) override {
    return PushBackNew(MakeMatrix, matrix);
  }

  void EraseAt(std::int32_t position) override { Call(&CoreObj::EraseAt, position); }

  std::uint32_t GetRawStreamLength() override { return Call(&CoreObj::GetRawStreamLength); }
  Ref<Filters::IFilter> GetRawStream(bool decrypt) override { return Call(&CoreObj::GetRawStream, decrypt); }
  Ref<Filters::IFilter> GetDecodedStream() override {
    return Call([](CoreObj* obj) { return obj->GetDecodedStream(); });
  }
  void SetStreamData(std::span<const std::uint8_t> bytes,
                     const Ref<Filters::IFilter>& filter_chain) override {
    // The core takes the filter chain over. Without a chain it gets null.
    Call([&](CoreObj* obj) { obj->SetStreamData(bytes, filter_chain ? Take(filter_chain) : nullptr); });
  }

private:
  // Shared by DictBegin, Find and Get, which differ only in how they find the first position.
  template <class Find>
  Ref<SDF::DictIterator> MakeIterator(Find find) {
    return Call([&](CoreObj* obj) {
      // The end comes first, for the message about objects of other kinds.
      static_cast<void>(obj->DictEnd());
      // DictPosition turns the core's iterator into a key right away, so later changes to the
      // dictionary don't spoil it.
      return Make<DictIteratorImpl>(DictPosition(obj, find(*obj)), obj);
    });
  }

  // The value is the container's once this has taken it.
  template <class Store, class Maker, class... Args>
  Ref<SDF::Obj> StoreNew(Store store, Maker make, const Args&... args) {
    return Call([&](CoreObj* obj) {
      // Made before the container is touched, so a value that is refused, such as the number 1e50,
      // leaves the container as it was.
      OwnedValue value = make(args...);
      CoreObj* const stored = store(*obj, value.get());
      // Given up only after the store has succeeded. If it throws, the value is still owned here
      // and gets freed.
      value.release();
      return stored;
    });
  }
  template <class Maker, class... Args>
  Ref<SDF::Obj> PutNew(const String& key, Maker make, const Args&... args) {
    // GetKey gives the form that the dictionary already has, so an existing entry is replaced.
    // With the escaped form alone, a key written in UTF-8 would get a second entry beside it.
    const auto put = [&](CoreObj& dict, CoreObj* value) {
      return dict.Put(GetKey(dict, key), value).Value();
    };
    return StoreNew(put, make, args...);
  }
  template <class Maker, class... Args>
  Ref<SDF::Obj> InsertNew(std::int32_t position, Maker make, const Args&... args) {
    const auto insert = [&](CoreObj& array, CoreObj* value) { return array.Insert(position, value); };
    return StoreNew(insert, make, args...);
  }
  template <class Maker, class... Args>
  Ref<SDF::Obj> PushBackNew(Maker make, const Args&... args) {
    // Needs no position or key, so unlike the two above it captures nothing.
    const auto push_back = [](CoreObj& array, CoreObj* value) { return array.PushBack(value); };
    return StoreNew(push_back, make, args...);
  }
};
Registration obj_registration("folivex.SDF.Obj");

// The key of an entry. Look-ups rely on its place among the others.
class KeyImpl final : public ObjImpl {
public:
  using ObjImpl::ObjImpl;
  // If B among A, B and C became Z in place, the walk in Seek for a key such as C could stop at Z
  // and take C for missing. Rename lets the core move the entry.
  void SetName(const String&) override {
    Call([](CoreObj*) { throw Exception(E_INVALIDARG, "A key can only be changed by Rename"); });
  }
};
Ref<SDF::Obj> WrapKey(CoreName& key) { return Make<KeyImpl>(&key, &key); }

// Its document is none that the app knows.
class FreeObjImpl final : public ObjImpl {
public:
  using ObjImpl::ObjImpl;
  Ref<SDF::SDFDoc> GetDoc() override {
    // Does nothing with the object, but the request still goes through Call like those of other
    // objects.
    Call([](CoreObj*) {});
    return nullptr;
  }
};

}  // namespace

// Makes an object that belongs to no document of the app, for values that the app creates by
// themselves.
Ref<SDF::Obj> MakeFreeObj(OwnedValue value) {
  // The core takes over direct objects that nobody owns, so this one stands in a set of its own.
  auto home = std::make_unique<flx::SDF::SDFDoc>();
  // The array takes the value before release gives it up, so a failure here still frees it.
  home->CreateIndirectArray()->PushBack(value.get());
  CoreObj* const obj = value.release();
  // The new document moves into the lifetime of the returned object, so the value stays valid as
  // long as that lasts.
  return Make<FreeObjImpl>(obj, MakeLifetime(std::move(home)));
}

flx::SDF::Obj* Use(const Ref<SDF::Obj>& obj) { return ObjImpl::Of(*obj); }
// Null stays null, which is how a look-up without a result reaches the app.
Ref<SDF::Obj> Wrap(const flx::SDF::Obj* obj) {
  // Who may change an object is for the document's lock to say.
  return obj ? Make<ObjImpl>(const_cast<flx::SDF::Obj*>(obj), obj) : nullptr;
}

}  // namespace folivex::Internal
