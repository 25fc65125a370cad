#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {
class FilterReader;
class IFilter;
}  // namespace folivex::Filters
namespace folivex::PDF {
class PDFDoc;
}

namespace folivex::SDF {
class Obj;

// A document as a set of numbered objects. PDFDoc has its pages, fields and all else.
//
// Threads that share a document hold its lock, since no other member takes it: a read level to look at the
// objects, the write level to change them. The saves take the write level themselves, on another thread. So
// release yours before you wait for one.
class SDFDoc : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.SDF.SDFDoc";
    virtual Ref<SDFDoc> New() = 0;
    virtual Ref<SDFDoc> New(const String& path) = 0;
    virtual Ref<SDFDoc> New(std::span<const std::uint8_t> file) = 0;
    virtual Ref<SDFDoc> New(const Ref<Buffer>& file) = 0;
    virtual Ref<SDFDoc> New(const Ref<Filters::IFilter>& filter) = 0;
    virtual Ref<SDFDoc> New(const Ref<PDF::PDFDoc>& doc) = 0;
  };
  // An empty document without pages, one from a file, its bytes, which are copied, or a filter, which then
  // belongs to the document, or the objects of a PDFDoc.
  static Ref<SDFDoc> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // Ends the document and all that came from it. For the objects of a PDFDoc, which stays open, and for what
  // Obj::GetDoc gave, only this view ends.
  virtual void Close() = 0;

  virtual bool IsEncrypted() = 0;
  // Opens an encrypted document that needs no password. False when it needs one: PDFDoc takes passwords.
  virtual bool InitSecurityHandler() = 0;
  virtual bool IsModified() = 0;
  // Whether the next save encrypts in another way than the file has it.
  virtual bool IsSecurityChanged() = 0;
  virtual bool IsLinearized() = 0;
  // Null when the document isn't linearized, as is the next.
  virtual Ref<Obj> GetLinearizationDict() = 0;
  virtual Ref<Obj> GetHintStream() = 0;
  // A dictionary, or the stream that held the newest cross-reference data.
  virtual Ref<Obj> GetTrailer() = 0;
  // For a number without object, the trailer, whose IsFree is true then.
  virtual Ref<Obj> GetObj(std::uint32_t obj_num) = 0;
  // Copies an object of another document into this one, with all that it refers to when deep.
  virtual Ref<Obj> ImportObj(const Ref<Obj>& obj, bool deep_copy) = 0;
  // Object numbers are below this.
  virtual std::uint32_t GetXRefSize() = 0;
  // Those that Obj::SetMark made.
  virtual void ClearMarks() = 0;
  // Whether new streams wait for the save in a temporary file or in memory.
  virtual void EnableDiskCaching(bool enable) = 0;
  // As in "%PDF-1.7"; empty for a new document.
  virtual String GetHeader() = 0;
  // The path of the last full save, or of the file that was opened. Empty when there is none.
  virtual String GetFileName() = 0;
  // Exchanges what two object numbers stand for.
  virtual void Swap(std::uint32_t obj_num1, std::uint32_t obj_num2) = 0;

  // Objects with numbers of their own. Characters of a name beyond ASCII are escaped.
  virtual Ref<Obj> CreateIndirectName(const String& name) = 0;
  virtual Ref<Obj> CreateIndirectArray() = 0;
  virtual Ref<Obj> CreateIndirectBool(bool value) = 0;
  virtual Ref<Obj> CreateIndirectDict() = 0;
  virtual Ref<Obj> CreateIndirectNull() = 0;
  virtual Ref<Obj> CreateIndirectNumber(double value) = 0;
  virtual Ref<Obj> CreateIndirectString(const String& text) = 0;
  virtual Ref<Obj> CreateIndirectString(std::span<const std::uint8_t> bytes) = 0;
  // The data, or all that is left to read, pass through the filters, which then belong to the document.
  // Without any they are stored as they are.
  virtual Ref<Obj> CreateIndirectStream(std::span<const std::uint8_t> data,
                                        const Ref<Filters::IFilter>& filter_chain = nullptr) = 0;
  virtual Ref<Obj> CreateIndirectStream(const Ref<Filters::FilterReader>& data,
                                        const Ref<Filters::IFilter>& filter_chain = nullptr) = 0;

  // The flags add up: 1 appends the changes to the old file, 2 leaves out what nothing refers to, 4 writes
  // strings in hexadecimal, 8 omits the cross-reference data, 32 avoids object streams. The file starts with
  // the header; empty stands for the document's own.
  //
  // These two leave the document as it is.
  virtual Ref<IAsyncOperation<Ref<Buffer>>> SaveAsync(std::uint32_t flags, const String& header) = 0;
  virtual Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter, std::uint32_t flags,
                                      const String& header) = 0;
  // From then on the document reads from the new file.
  virtual Ref<IAsyncAction> SaveAsync(const String& path, std::uint32_t flags, const String& header) = 0;

  // A thread may take a lock several times, and must release each level itself, also after Close. Who has the
  // write level may read too, but who only reads can't get the write level: that fails.
  virtual void LockRead() = 0;
  virtual void UnlockRead() = 0;
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
  // False when others keep the lock: at once, or after that many milliseconds.
  virtual bool TryLock() = 0;
  virtual bool TimedLock(std::int32_t milliseconds) = 0;
};

// Objects that belong to no file, such as options for a converter. Other documents take them by ImportObj.
class ObjSet : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.SDF.ObjSet";
    virtual Ref<ObjSet> New() = 0;
  };
  static Ref<ObjSet> New() { return Factory<Statics>().New(); }

  // The name is stored as UTF-8.
  virtual Ref<Obj> CreateIndirectName(const String& name) = 0;
  virtual Ref<Obj> CreateIndirectArray() = 0;
  virtual Ref<Obj> CreateIndirectBool(bool value) = 0;
  virtual Ref<Obj> CreateIndirectDict() = 0;
  virtual Ref<Obj> CreateIndirectNull() = 0;
  virtual Ref<Obj> CreateIndirectNumber(double value) = 0;
  virtual Ref<Obj> CreateIndirectString(const String& text) = 0;
};

}  // namespace folivex::SDF
