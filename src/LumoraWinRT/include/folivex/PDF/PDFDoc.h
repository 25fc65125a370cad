#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/String.h>

namespace folivex {
class IInputStream;
class IOutputStream;
class IRandomAccessStream;
class StorageFile;
}  // namespace folivex
namespace folivex::Filters {
class IFilter;
}

namespace folivex::FDF {
class FDFDoc;
}

namespace folivex::SDF {
class Obj;
class SDFDoc;
class SecurityHandler;
}  // namespace folivex::SDF

namespace folivex::PDF {
class Field;
class FieldIterator;
enum class FieldType;
class ISignatureHandler;
class Page;
class PageIterator;

// What FDFExtract takes along.
enum class FDFExtractMode {
  // The values of the fields.
  e_forms_only,
  e_annots_only,
  e_both,
  e_links_only,
  // How each page maps to pixels at 96 an inch. All but the first mode say that too.
  e_page_matrices_only,
  e_annots_but_links
};

// A PDF document. What an app gets from it keeps it open, until somebody closes it.
class PDFDoc : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFDoc";
    virtual Ref<PDFDoc> New() = 0;
    virtual Ref<PDFDoc> New(const String& path) = 0;
    virtual Ref<PDFDoc> New(std::span<const std::uint8_t> file) = 0;
    virtual Ref<PDFDoc> New(const Ref<Buffer>& file) = 0;
    virtual Ref<PDFDoc> New(const Ref<IInputStream>& stream, const String& name = {}) = 0;
    virtual Ref<PDFDoc> New(const Ref<IRandomAccessStream>& stream, const String& name = {}) = 0;
    virtual Ref<PDFDoc> New(const Ref<StorageFile>& file) = 0;
    virtual Ref<PDFDoc> New(const Ref<Filters::IFilter>& filter) = 0;
    virtual Ref<PDFDoc> New(const Ref<SDF::SDFDoc>& doc) = 0;
  };
  // An empty document, or one from a file, the bytes of one, which are copied, a stream or a filter for
  // input, which then belongs to the document. A stream with positions is read from its start, and stays in
  // use; the name stands for its path. An SDFDoc and the PDFDoc of it are one document: who closes one closes
  // both.
  static Ref<PDFDoc> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // From now on all calls fail with RO_E_CLOSED, here and on everything that came from the document. Calls
  // that are running finish, also saves. Never fails.
  virtual void Close() = 0;

  // Whether the file is encrypted, also when it is open already.
  virtual bool IsEncrypted() = 0;
  // Opens an encrypted document. False when the password is wrong.
  virtual bool InitStdSecurityHandler(const String& password) = 0;
  virtual bool InitStdSecurityHandler(std::span<const std::uint8_t> password) = 0;
  // The same for one that needs no password, or has a security handler of its own, which gets the number.
  virtual bool InitSecurityHandler(std::int32_t custom_data = 0) = 0;
  // The next save encrypts nothing.
  virtual void RemoveSecurity() = 0;
  // The next save encrypts with this, or nothing for null. Changes to the handler count until then. That of
  // another document is copied.
  virtual void SetSecurityHandler(const Ref<SDF::SecurityHandler>& handler) = 0;
  // Null when the document isn't encrypted, or not open yet.
  virtual Ref<SDF::SecurityHandler> GetSecurityHandler() = 0;
  // The document as a set of objects.
  virtual Ref<SDF::SDFDoc> GetSDFDoc() = 0;
  virtual bool IsModified() = 0;
  // The path of the document's file, or the name that came with its stream.
  virtual String GetFileName() = 0;

  // Saving goes on in another thread, which needs the document's lock: don't wait for it while you hold that,
  // and don't use the document meanwhile without it.
  //
  // The flags add up: 1 appends the changes to the old file, 2 leaves out what nothing refers to, 4 writes
  // strings in hexadecimal, 16 linearizes, 32 suits readers of PDF 1.4.
  //
  // Back to where the document came from: a stream that can be written, a storage file, or the path or stream
  // that it was last saved to. At a path the changes are always appended.
  virtual Ref<IAsyncAction> SaveAsync(std::uint32_t flags = 1) = 0;
  // After these, the document reads from the new file. The name stands for the path of the stream.
  virtual Ref<IAsyncAction> SaveAsync(const String& path, std::uint32_t flags) = 0;
  virtual Ref<IAsyncAction> SaveAsync(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                                      const String& name = {}) = 0;
  virtual Ref<IAsyncAction> SaveAsync(const Ref<StorageFile>& file, std::uint32_t flags) = 0;
  // All others leave the document as it is, with its changes still to be saved.
  virtual Ref<IAsyncAction> SaveAsync(const Ref<IOutputStream>& stream, std::uint32_t flags) = 0;
  virtual Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter, std::uint32_t flags) = 0;
  virtual Ref<IAsyncOperation<Ref<Buffer>>> SaveToBufferAsync(std::uint32_t flags) = 0;
  virtual Ref<IAsyncAction> SaveCopyAsync(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                                          const String& name = {}) = 0;
  virtual Ref<IAsyncAction> SaveCopyAsync(const Ref<StorageFile>& file, std::uint32_t flags) = 0;

  // Threads that share a document hold its lock, since no other member but the saves takes it: a read level
  // to look at the document, the write level to change it. A thread may take a lock several times, and must
  // release each level itself, also after Close. Who only reads can't get the write level: that fails.
  virtual void LockRead() = 0;
  virtual void UnlockRead() = 0;
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
  // Always true.
  virtual bool CanLock() = 0;
  // False when others keep the lock for that many milliseconds.
  virtual bool TryLock(std::int32_t milliseconds = 0) = 0;

  virtual std::uint32_t GetPageCount() = 0;
  // Counts from 1. Null when there is no such page.
  virtual Ref<Page> GetPage(std::uint32_t page_number) = 0;
  // At the end when there is no such page.
  virtual Ref<PageIterator> GetPageIterator(std::uint32_t page_number = 1) = 0;

  // The interactive form. Fields go by their full, dotted names.
  virtual Ref<FieldIterator> GetFieldIterator() = 0;
  // Null when there is none. So is GetAcroForm.
  virtual Ref<Field> GetField(const String& full_name) = 0;
  // A field that exists gets another widget. Empty texts are no values.
  virtual Ref<Field> FieldCreate(const String& name, FieldType type, const String& value = {},
                                 const String& default_value = {}) = 0;
  // The values may be null.
  virtual Ref<Field> FieldCreate(const String& name, FieldType type, const Ref<SDF::Obj>& value,
                                 const Ref<SDF::Obj>& default_value = nullptr) = 0;
  // Draws the widgets of all fields anew.
  virtual void RefreshFieldAppearances() = 0;
  // Makes annotations part of their pages: all, or only those of the form. Hidden ones of either kind go
  // without a trace.
  virtual void FlattenAnnotations(bool forms_only = false) = 0;
  virtual Ref<SDF::Obj> GetAcroForm() = 0;
  // Values and annotations as a document of their own.
  virtual Ref<FDF::FDFDoc> FDFExtract(FDFExtractMode mode = FDFExtractMode::e_forms_only) = 0;
  // Gives the fields the values of those with the same names, and adds the annotations to their pages.
  virtual void FDFMerge(const Ref<FDF::FDFDoc>& data) = 0;

  // Signature fields name their handler by the number that these return. They are signed by the next save.
  virtual std::uint64_t AddSignatureHandler(const Ref<ISignatureHandler>& handler) = 0;
  // With a key from a PKCS#12 file, or the bytes of one.
  virtual std::uint64_t AddStdSignatureHandler(const String& pkcs12_path, const String& password) = 0;
  virtual std::uint64_t AddStdSignatureHandler(std::span<const std::uint8_t> pkcs12,
                                               const String& password) = 0;
  // Null for an unknown number and for the kit's own handlers.
  virtual Ref<ISignatureHandler> GetSignatureHandler(std::uint64_t id) = 0;
  virtual void RemoveSignatureHandler(std::uint64_t id) = 0;
};

}  // namespace folivex::PDF
