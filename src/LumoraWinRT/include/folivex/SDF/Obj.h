#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class Matrix2D;
}

namespace folivex::Filters {
class FilterWriter;
class IFilter;
}  // namespace folivex::Filters

namespace folivex::SDF {
class DictIterator;
class SDFDoc;

// Any object of a PDF file: what a document, its pages and all else consist of. A member that makes no sense
// for the object's kind fails. A reference answers for what it refers to.
//
// Who replaces or erases a value ends what was there: its members then fail with RO_E_CLOSED.
class Obj : public virtual IClosable {
public:
  // 0 null, 1 Boolean, 2 number, 3 name, 4 string, 5 dictionary, 6 array, 7 stream.
  virtual std::uint32_t GetType() = 0;
  virtual bool IsBool() = 0;
  virtual bool IsNumber() = 0;
  virtual bool IsNull() = 0;
  virtual bool IsString() = 0;
  virtual bool IsName() = 0;
  // Whether the object has a number of its own, by which others can refer to it.
  virtual bool IsIndirect() = 0;
  // Whether it is a dictionary, an array or a stream.
  virtual bool IsContainer() = 0;
  virtual bool IsDict() = 0;
  virtual bool IsArray() = 0;
  virtual bool IsStream() = 0;

  // Entries of a dictionary or stream, elements of an array, bytes of a string; 1 for the rest.
  virtual std::uint32_t Size() = 0;
  // Whether both are the same object of the document, and not only alike. False for null.
  virtual bool IsEqual(const Ref<Obj>& other) = 0;
  // As in a PDF file. An indirect object gives its reference, as in "12 0 R". Null does nothing.
  virtual void Write(const Ref<Filters::FilterWriter>& writer) = 0;

  // The document that the object belongs to.
  virtual Ref<SDFDoc> GetDoc() = 0;
  // These tell of the indirect object that holds this one. Offsets are cut to 32 bits.
  virtual std::uint32_t GetObjNum() = 0;
  virtual std::uint32_t GetGenNum() = 0;
  virtual std::uint32_t GetOffset() = 0;
  virtual bool IsFree() = 0;
  // A flag for the app's own use.
  virtual void SetMark(bool mark) = 0;
  virtual bool IsMarked() = 0;
  // Whether it was read from the file already.
  virtual bool IsLoaded() = 0;

  virtual bool GetBool() = 0;
  virtual void SetBool(bool value) = 0;
  // Files keep whole numbers, and six digits of others.
  virtual double GetNumber() = 0;
  virtual void SetNumber(double value) = 0;
  // The bytes of a string.
  virtual std::vector<std::uint8_t> GetBuffer() = 0;
  // The text of a string, which SetString stores.
  virtual String GetAsPDFText() = 0;
  virtual void SetString(const String& text) = 0;
  virtual void SetString(std::span<const std::uint8_t> bytes) = 0;
  // One character for each byte of the name. Beyond ASCII names have no fixed encoding: SetName and the keys
  // of dictionaries escape such characters, while PutName, InsertName and PushBackName store UTF-8.
  virtual String GetName() = 0;
  // The keys of a dictionary refuse this; see Rename.
  virtual void SetName(const String& name) = 0;

  // --- Dictionaries and streams

  virtual Ref<DictIterator> DictBegin() = 0;
  // At the end when the key is missing or its value is null.
  virtual Ref<DictIterator> Find(const String& key) = 0;
  // Null for these.
  virtual Ref<Obj> FindObj(const String& key) = 0;
  // The entry whatever its value. Fails when the key is missing.
  virtual Ref<DictIterator> Get(const String& key) = 0;

  // These store a new value, also in place of an old one, and return it.
  virtual Ref<Obj> PutName(const String& key, const String& name) = 0;
  virtual Ref<Obj> PutArray(const String& key) = 0;
  virtual Ref<Obj> PutBool(const String& key, bool value) = 0;
  virtual Ref<Obj> PutDict(const String& key) = 0;
  virtual Ref<Obj> PutNumber(const String& key, double value) = 0;
  // Stores the text as UTF-8, for strings that aren't shown to people. PutText is for the others.
  virtual Ref<Obj> PutString(const String& key, const String& text) = 0;
  virtual Ref<Obj> PutString(const String& key, std::span<const std::uint8_t> bytes) = 0;
  virtual Ref<Obj> PutText(const String& key, const String& text) = 0;
  virtual void PutNull(const String& key) = 0;
  // Stores a reference to an indirect object, and a copy of any other. Returns its argument, not the copy.
  virtual Ref<Obj> Put(const String& key, const Ref<Obj>& obj) = 0;
  virtual Ref<Obj> PutRect(const String& key, double x1, double y1, double x2, double y2) = 0;
  virtual Ref<Obj> PutMatrix(const String& key, const Ref<Common::Matrix2D>& matrix) = 0;

  virtual void Erase(const String& key) = 0;
  // The iterator must be of this dictionary. Its Next goes on behind the erased entry.
  virtual void Erase(const Ref<DictIterator>& position) = 0;
  // False when the old key is missing or the new one is taken.
  virtual bool Rename(const String& old_key, const String& new_key) = 0;

  // --- Arrays. A position that is negative or past the end means the end.

  // Fails for such a position.
  virtual Ref<Obj> GetAt(std::int32_t index) = 0;

  // These insert a new element, and return it.
  virtual Ref<Obj> InsertName(std::int32_t position, const String& name) = 0;
  virtual Ref<Obj> InsertArray(std::int32_t position) = 0;
  virtual Ref<Obj> InsertBool(std::int32_t position, bool value) = 0;
  virtual Ref<Obj> InsertDict(std::int32_t position) = 0;
  virtual Ref<Obj> InsertNumber(std::int32_t position, double value) = 0;
  virtual Ref<Obj> InsertString(std::int32_t position, const String& text) = 0;
  virtual Ref<Obj> InsertString(std::int32_t position, std::span<const std::uint8_t> bytes) = 0;
  virtual Ref<Obj> InsertText(std::int32_t position, const String& text) = 0;
  virtual Ref<Obj> InsertNull(std::int32_t position) = 0;
  virtual Ref<Obj> InsertRect(std::int32_t position, double x1, double y1, double x2, double y2) = 0;
  virtual Ref<Obj> InsertMatrix(std::int32_t position, const Ref<Common::Matrix2D>& matrix) = 0;
  // Stores a reference to an indirect object, and a copy of any other.
  virtual Ref<Obj> Insert(std::int32_t position, const Ref<Obj>& obj) = 0;

  // The same at the end.
  virtual Ref<Obj> PushBackName(const String& name) = 0;
  virtual Ref<Obj> PushBackArray() = 0;
  virtual Ref<Obj> PushBackBool(bool value) = 0;
  virtual Ref<Obj> PushBackDict() = 0;
  virtual Ref<Obj> PushBackNumber(double value) = 0;
  virtual Ref<Obj> PushBackString(const String& text) = 0;
  virtual Ref<Obj> PushBackString(std::span<const std::uint8_t> bytes) = 0;
  virtual Ref<Obj> PushBackText(const String& text) = 0;
  virtual Ref<Obj> PushBackNull() = 0;
  virtual Ref<Obj> PushBack(const Ref<Obj>& obj) = 0;
  virtual Ref<Obj> PushBackRect(double x1, double y1, double x2, double y2) = 0;
  virtual Ref<Obj> PushBackMatrix(const Ref<Common::Matrix2D>& matrix) = 0;

  // Does nothing at the end.
  virtual void EraseAt(std::int32_t position) = 0;

  // --- Streams

  // Of the encoded data, cut to 32 bits.
  virtual std::uint32_t GetRawStreamLength() = 0;
  // The encoded data, which an encrypted document has enciphered unless asked to decrypt.
  virtual Ref<Filters::IFilter> GetRawStream(bool decrypt) = 0;
  virtual Ref<Filters::IFilter> GetDecodedStream() = 0;
  // Replaces the data. They pass through the filters, which then belong to the document; without any they are
  // stored as they are.
  virtual void SetStreamData(std::span<const std::uint8_t> bytes,
                             const Ref<Filters::IFilter>& filter_chain = nullptr) = 0;
};

// Walks through the entries of a dictionary or stream, in the byte order of their keys:
//   for (auto entry = dict->DictBegin(); entry->HasNext(); entry->Next()) Show(entry->Key(), entry->Value());
// The dictionary may change meanwhile.
class DictIterator : public virtual IClosable {
public:
  virtual void Next() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
  // A name. Fails at the end, as Value does.
  virtual Ref<Obj> Key() = 0;
  virtual Ref<Obj> Value() = 0;
  virtual void Assign(const Ref<DictIterator>& other) = 0;
  // Whether the other is an iterator at the same entry.
  virtual bool Equals(const Ref<Object>& other) = 0;
};

}  // namespace folivex::SDF
