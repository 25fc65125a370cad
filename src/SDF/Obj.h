#pragma once
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "SDF/StdName.h"

namespace flx {
class UString;
}
namespace flx::Common {
class Matrix2D;
}
namespace flx::Filters {
class Filter;
class FilterWriter;
}  // namespace flx::Filters

namespace flx::SDF {
class Dict;
class Indirect;
class Name;
class Obj;
class ObjVisitor;
class SDFDoc;
struct DictEntry;

// A position in a dictionary, in the byte order of the keys. It stays valid until its own entry goes.
class DictIterator {
public:
  DictIterator() = default;
  Name& Key() const;
  Obj* Value() const;
  DictIterator& operator++();
  DictIterator& operator--();
  bool operator==(const DictIterator& other) const { return mp_entry == other.mp_entry; }

private:
  friend class Dict;
  DictIterator(const Dict* dict, DictEntry* entry, std::size_t index)
      : mp_dict(dict), mp_entry(entry), m_index(index) {}

  const Dict* mp_dict = nullptr;
  // Null past the end.
  DictEntry* mp_entry = nullptr;
  // Where the entry was last seen; other entries may have moved it since.
  std::size_t m_index = 0;
};

// Any PDF object. An operation that makes no sense for its kind throws.
//
// A fresh object belongs to whoever made it until a container or an indirect object takes it over. When the
// taker throws, the object still belongs to the caller. Indirect objects belong to the cross-reference table
// of their document, and containers only refer to them.
//
// Objects have no lock: readers hold the document's shared lock, writers its exclusive lock.
class Obj {
public:
  enum Type { e_null, e_bool, e_number, e_name, e_string, e_dict, e_array, e_stream };

  Obj(const Obj&) = delete;
  Obj& operator=(const Obj&) = delete;
  virtual ~Obj() = default;

  // The kind; for an indirect object the kind of its target.
  virtual Type GetType() const = 0;
  virtual void Accept(ObjVisitor& visitor) = 0;
  // Null when no indirect object holds this one.
  virtual SDFDoc* GetDoc() const;
  // A fresh deep copy without owner. References, also below containers, and streams give the same indirect
  // object again.
  virtual Obj* Clone() const = 0;
  virtual void Write(Filters::FilterWriter& writer) const = 0;
  // Identity: an indirect object equals itself and its loaded target.
  virtual bool IsEqual(const Obj* other) const;
  // Compares contents, through references.
  virtual bool IsValueEqual(const Obj* other) const;
  // The object itself, or the target of a reference. Without `load` an unloaded target is null.
  virtual Obj* GetDirect(bool load = true);
  virtual const Obj* GetDirect(bool load = true) const;

  virtual bool IsBool() const { return false; }
  virtual bool GetBool() const;
  virtual void SetBool(bool value);

  virtual bool IsNumber() const { return false; }
  virtual double GetNumber() const;
  virtual void SetNumber(double value);

  virtual bool IsNull() const { return false; }

  virtual bool IsString() const { return false; }
  // The bytes of a string, Size() of them; null when it is empty.
  virtual const std::uint8_t* GetBuffer() const;
  virtual void GetAsPDFText(UString& text) const;
  virtual void SetString(const UString& text);
  virtual void SetString(std::span<const std::uint8_t> bytes);

  virtual bool IsName() const { return false; }
  virtual const char* GetName() const;
  virtual void SetName(const char* text);

  // Direct objects answer these with the indirect object that holds them.
  virtual bool IsIndirect() const { return false; }
  virtual std::uint32_t GetObjNum() const;
  virtual std::uint16_t GetGenNum() const;
  virtual std::uint64_t GetOffset() const;
  virtual bool IsFree() const;
  virtual void SetMark(bool mark);
  virtual bool IsMarked() const;
  virtual bool IsLoaded() const { return true; }

  // Dictionaries, arrays and streams.
  virtual bool IsContainer() const { return false; }
  // Bytes of a string, entries of a dictionary or stream, elements of an array; 1 for the rest.
  virtual std::size_t Size() const { return 1; }

  virtual DictIterator DictBegin() const;
  virtual DictIterator DictEnd() const;
  virtual bool IsDict() const { return false; }
  // DictEnd() or null when the key is missing or its value is null or a freed object.
  virtual DictIterator Find(const Name& key) const;
  virtual Obj* FindObj(const Name& key) const;
  // The entry whatever its value; throws when the key is missing.
  virtual DictIterator Get(const Name& key) const;
  // Takes the value over and replaces an older one.
  virtual DictIterator Put(const Name& key, Obj* value);
  virtual void Erase(DictIterator position);
  virtual void Erase(const Name& key);
  virtual void Replace(std::size_t index, Obj* value);
  virtual void Replace(DictIterator position, Obj* value);
  // DictEnd() when there is no such entry or the new key is taken.
  virtual DictIterator Rename(const Name& old_key, const Name& new_key);
  virtual DictIterator Rename(DictIterator position, const Name& new_key);

  virtual bool IsArray() const { return false; }
  virtual Obj* GetAt(std::size_t index) const;
  // Takes the object over and returns it. An index past the end appends.
  virtual Obj* Insert(std::size_t index, Obj* obj);
  virtual Obj* PushBack(Obj* obj);
  virtual void EraseAt(std::size_t index);

  virtual bool IsStream() const { return false; }
  // Whether the data were made or replaced since the document was read or last saved.
  virtual bool IsNewStream() const;
  virtual std::uint64_t GetRawStreamLength() const;
  // The encoded data.
  virtual std::unique_ptr<Filters::Filter> GetRawStream(bool decrypt) const;
  // With `leave_last` the last filter isn't applied: the way to get at a JPEG file, for one.
  virtual std::unique_ptr<Filters::Filter> GetDecodedStream(bool leave_last) const;
  std::unique_ptr<Filters::Filter> GetDecodedStream() const;
  // Replaces the data and keeps the dictionary, but for /Filter, /Length and what no longer fits. The filters
  // encode; without any the data are stored as they are.
  virtual void SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filters::Filter> encoder);

  // Flags the indirect object that holds this one. `changed` is the object that changed, this one if null.
  virtual void SetModified(bool modified, Obj* changed = nullptr);
  virtual bool IsModified() const;

  // The indirect object whose tree this object is in, if any. Containers and indirect objects hand it out to
  // all that they receive.
  Indirect* GetOwner() const { return mp_owner; }
  void SetOwner(Indirect* owner) { mp_owner = owner; }

  // Make an object, put it into this dictionary or stream, and return it.
  Obj* PutName(const Name& key, const Name& value);
  Obj* PutArray(const Name& key);
  Obj* PutBool(const Name& key, bool value);
  Obj* PutDict(const Name& key);
  Obj* PutNumber(const Name& key, double value);
  Obj* PutString(const Name& key, std::string_view text);
  Obj* PutString(const Name& key, std::span<const std::uint8_t> bytes);
  Obj* PutText(const Name& key, const UString& text);
  void PutNull(const Name& key);
  Obj* PutClone(const Name& key, const Obj* obj);
  Obj* PutRect(const Name& key, double x1, double y1, double x2, double y2);
  Obj* PutMatrix(const Name& key, const Common::Matrix2D& matrix);

  // Make an object, insert it into this array, and return it.
  Obj* InsertName(std::size_t index, const Name& value);
  Obj* InsertArray(std::size_t index);
  Obj* InsertNumber(std::size_t index, double value);
  Obj* InsertText(std::size_t index, const UString& text);
  Obj* InsertMatrix(std::size_t index, const Common::Matrix2D& matrix);

  // Make an object, append it to this array, and return it.
  Obj* PushBackName(const Name& value);
  Obj* PushBackArray();
  Obj* PushBackBool(bool value);
  Obj* PushBackDict();
  Obj* PushBackNumber(double value);
  Obj* PushBackString(std::string_view text);
  Obj* PushBackString(std::span<const std::uint8_t> bytes);
  Obj* PushBackText(const UString& text);
  Obj* PushBackNull();
  Obj* PushBackMatrix(const Common::Matrix2D& matrix);

  // Documents hold millions of small objects, so these come from a pool.
  static void* operator new(std::size_t size);
  static void operator delete(void* memory, std::size_t size);

protected:
  Obj() = default;
  [[noreturn]] static void IllegalFunctionException(const char* operation);

private:
  Indirect* mp_owner = nullptr;
};

class Null final : public Obj {
public:
  Type GetType() const override { return e_null; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  bool IsNull() const override { return true; }
};

class Bool final : public Obj {
public:
  explicit Bool(bool value) : m_value(value) {}
  Type GetType() const override { return e_bool; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  bool IsBool() const override { return true; }
  bool GetBool() const override { return m_value; }
  void SetBool(bool value) override;

private:
  bool m_value;
};

class Number : public Obj {
public:
  explicit Number(double value) : m_value(value) {}
  Type GetType() const final { return e_number; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  bool IsNumber() const final { return true; }
  double GetNumber() const final { return m_value; }
  void SetNumber(double value) override;

private:
  double m_value;
};

// A name, without the slash. Converts from text and from a StdName, so both serve as dictionary keys.
class Name final : public Obj {
public:
  // NOLINTBEGIN(google-explicit-constructor)
  Name(StdName name) : mp_text(StdNameTable::GetText(name)) {}
  Name(const char* text);
  Name(const std::string& text);
  // NOLINTEND(google-explicit-constructor)
  // Ends at the first NUL, as names do.
  explicit Name(std::string_view text);
  Name(const Name& other);
  // Leaves some standard name, which needs no memory.
  Name(Name&& other) noexcept : mp_text(std::exchange(other.mp_text, StdNameTable::GetText(e_notdef))) {}
  ~Name() override;

  Type GetType() const override { return e_name; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  bool IsName() const override { return true; }
  const char* GetName() const override { return mp_text; }
  void SetName(const char* text) override;

  // Negative, 0 or positive, by the bytes of the texts.
  int Compare(const Name& other) const {
    if (mp_text == other.mp_text) return 0;
    if (StdNameTable::Holds(mp_text) && StdNameTable::Holds(other.mp_text))
      return mp_text < other.mp_text ? -1 : 1;
    return std::strcmp(mp_text, other.mp_text);
  }

private:
  static const char* MakeText(std::string_view text);
  void DeleteText();

  // Either in the table of standard names, or an own copy.
  const char* mp_text;
};

class Str final : public Obj {
public:
  explicit Str(std::span<const std::uint8_t> bytes);
  explicit Str(const char* text);
  // Encodes as a PDF text string.
  explicit Str(const UString& text);
  ~Str() override { operator delete(mp_bytes, m_size); }

  Type GetType() const override { return e_string; }
  void Accept(ObjVisitor& visitor) override;
  Obj* Clone() const override;
  // Enciphers while the document saves an enciphered object.
  void Write(Filters::FilterWriter& writer) const override;
  // Any bytes in parentheses, with the escapes they need.
  static void WriteLiteral(Filters::FilterWriter& writer, std::span<const std::uint8_t> bytes);
  std::size_t Size() const override { return m_size; }
  bool IsString() const override { return true; }
  const std::uint8_t* GetBuffer() const override { return mp_bytes; }
  void GetAsPDFText(UString& text) const override;
  void SetString(const UString& text) override;
  void SetString(std::span<const std::uint8_t> bytes) override;
  // For bytes that replace those from the file without changing the document.
  void SetLoadedBytes(std::span<const std::uint8_t> bytes) { Assign(bytes); }

private:
  void Assign(std::span<const std::uint8_t> bytes);

  // From the pool of the objects.
  std::uint8_t* mp_bytes = nullptr;
  std::size_t m_size = 0;
};

class Container : public Obj {
public:
  ~Container() override {
    if (m_has_shared_resource) ForgetSharedResource();
  }
  bool IsContainer() const override { return true; }
  // Whether the document keeps something that was built from this object, such as a font.
  void SetHasSharedResource(bool has) const { m_has_shared_resource = has; }

protected:
  // Throws for a direct object that stands elsewhere already: two owners would both delete it.
  static void CheckHasNoOwner(const Obj& obj);
  // Gives a direct object and all below it the owner of this container.
  void Associate(Obj* obj) const;

private:
  void ForgetSharedResource() const;

  mutable bool m_has_shared_resource = false;
};

// Deletes a direct object. The cross-reference table deletes the indirect ones.
struct DirectObjDeleter {
  void operator()(Obj* obj) const {
    if (!obj->IsIndirect()) delete obj;
  }
};
// A value in a container.
using OwnedValue = std::unique_ptr<Obj, DirectObjDeleter>;

}  // namespace flx::SDF
