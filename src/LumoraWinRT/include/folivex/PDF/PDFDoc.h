#pragma once
#include <cstdint>
#include <span>
#include <vector>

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
class FilterReader;
class IFilter;
}  // namespace folivex::Filters

namespace folivex::FDF {
class FDFDoc;
}

namespace folivex::SDF {
class Obj;
class SDFDoc;
class SecurityHandler;
}  // namespace folivex::SDF
namespace folivex::PDF::OCG {
class Config;
}

namespace folivex::PDF {
class Action;
class Bookmark;
class Field;
class FieldIterator;
class FileSpec;
class ISignatureHandler;
class PDFDocInfo;
class PDFDocViewPrefs;
class Page;
class PageIterator;
class PageLabel;
class PageSet;
class Rect;
enum class FieldType;

// What comes along with pages of another document.
enum class InsertFlag { e_none, e_insert_bookmark };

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

// A PDF document:
//   const auto doc = PDFDoc::New("in.pdf");
//   doc->GetPage(1)->SetRotation(PageRotate::e_90);
//   doc->SaveAsync("out.pdf", 0)->Get();
//
// What an app gets from a document keeps it open, until somebody closes it.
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
  // The flags add up: 1 appends the changes to the old file, and only that keeps the signatures valid that it
  // has; 2 leaves out what nothing refers to, which then is gone for the app too, 4 writes strings in
  // hexadecimal, 16 linearizes, 32 suits readers of PDF 1.4.
  //
  // Back to where the document came from: a stream that can be written, a storage file, or the path or stream
  // that it was last saved to. At a path the changes are always appended. A document that was opened by its
  // path has no such place yet: save it with that path first.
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

  // Threads that only read may share a document as it is. If one of them changes it, all hold its lock, since
  // no other member but the saves takes it: a read level to look at the document, the write level to change
  // it. A thread may take a lock several times, and must release each level itself, also after Close. Who
  // only reads can't get the write level: that fails. A save takes that level itself, so unlock the document
  // before you wait for one: until then its Get fails.
  //
  // This unlocks also when something fails on the way:
  //   doc->Lock();
  //   const std::shared_ptr<void> unlock(nullptr, [&](void*) { doc->Unlock(); });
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

  // A blank page, in US Letter unless told otherwise. It still has to be inserted.
  virtual Ref<Page> PageCreate() = 0;
  virtual Ref<Page> PageCreate(const Ref<Rect>& media_box) = 0;
  // In front of the iterator's page, or at the end. A page that is in the document already is copied, and so
  // is one of another document. To move a page, remove it first.
  virtual void PageInsert(const Ref<PageIterator>& where, const Ref<Page>& page) = 0;
  virtual void PagePushFront(const Ref<Page>& page) = 0;
  // In a loop over another document's pages, each would bring its own copy of the fonts that they share:
  // import them all at once with ImportPages, then push what that returns.
  virtual void PagePushBack(const Ref<Page>& page) = 0;
  // From the iterator's document. Bookmarks and links that still lead to the page keep its contents in saved
  // files.
  virtual void PageRemove(const Ref<PageIterator>& where) = 0;
  // Copies of another document's pages go in front of the page of this number, or to the end.
  virtual void InsertPages(std::uint32_t insert_before_page_number, const Ref<PDFDoc>& source_doc,
                           std::uint32_t start_page, std::uint32_t end_page, InsertFlag flag) = 0;
  virtual void InsertPages(std::uint32_t insert_before_page_number, const Ref<PDFDoc>& source_doc,
                           const Ref<PageSet>& pages, InsertFlag flag) = 0;
  // The same, and the other document loses the pages. It must keep at least one.
  virtual void MovePages(std::uint32_t move_before_page_number, const Ref<PDFDoc>& source_doc,
                         std::uint32_t start_page, std::uint32_t end_page, InsertFlag flag) = 0;
  virtual void MovePages(std::uint32_t move_before_page_number, const Ref<PDFDoc>& source_doc,
                         const Ref<PageSet>& pages, InsertFlag flag) = 0;
  // Copies pages of one other document, which still have to be inserted. They share what they have in common.
  virtual std::vector<Ref<Page>> ImportPages(std::span<const Ref<Page>> pages,
                                             bool import_bookmarks = false) = 0;
  // One that isn't valid when the page has no label. Pages that don't exist have none.
  virtual Ref<PageLabel> GetPageLabel(std::int32_t page_number) = 0;
  // Labels the pages from this one up to the next that has a label of its own.
  virtual void SetPageLabel(std::int32_t page_number, const Ref<PageLabel>& label) = 0;
  // Removes the label of the whole range that the page is in.
  virtual void RemovePageLabel(std::int32_t page_number) = 0;
  // Stores a small picture with each page, for viewers. Its longer side has that many pixels.
  virtual void GenerateThumbnails(std::uint32_t size) = 0;

  virtual Ref<PDFDocInfo> GetDocInfo() = 0;
  virtual Ref<PDFDocViewPrefs> GetViewPrefs() = 0;
  // One that isn't valid when there is none.
  virtual Ref<Bookmark> GetFirstBookmark() = 0;
  // Behind those of the top level.
  virtual void AddRootBookmark(const Ref<Bookmark>& root) = 0;
  // What happens when a viewer opens the document. One that isn't valid when there is none.
  virtual Ref<Action> GetOpenAction() = 0;
  virtual void SetOpenAction(const Ref<Action>& action) = 0;
  // Attaches the file to the document under this name, in place of an older one. Nothing happens without a
  // name.
  virtual void AddFileAttachment(const String& file_key, const Ref<FileSpec>& embedded_file) = 0;
  // Adds an annotation for each highlight in such a file, as TextSearch and others write them.
  virtual void AddHighlights(const String& highlights_file) = 0;
  // Whether the file is arranged for being shown while it arrives.
  virtual bool IsLinearized() = 0;
  // Whether the document says that it has a logical structure.
  virtual bool IsTagged() = 0;
  // Whether a signature field is there, or a signature that restricts what may be done with the document.
  virtual bool HasSignatures() = 0;
  // Whether the document has layers.
  virtual bool HasOC() = 0;
  // The array of them, or null.
  virtual Ref<SDF::Obj> GetOCGs() = 0;
  // Which of them show at first. Null when nothing says so.
  virtual Ref<OCG::Config> GetOCGConfig() = 0;

  // The dictionaries that hold it all together. The last two are null when they are missing.
  virtual Ref<SDF::Obj> GetTrailer() = 0;
  virtual Ref<SDF::Obj> GetRoot() = 0;
  virtual Ref<SDF::Obj> GetPages() = 0;
  // As those of SDFDoc.
  virtual Ref<SDF::Obj> CreateIndirectName(const String& name) = 0;
  virtual Ref<SDF::Obj> CreateIndirectArray() = 0;
  virtual Ref<SDF::Obj> CreateIndirectBool(bool value) = 0;
  virtual Ref<SDF::Obj> CreateIndirectDict() = 0;
  virtual Ref<SDF::Obj> CreateIndirectNull() = 0;
  virtual Ref<SDF::Obj> CreateIndirectNumber(double value) = 0;
  virtual Ref<SDF::Obj> CreateIndirectString(const String& text) = 0;
  virtual Ref<SDF::Obj> CreateIndirectString(std::span<const std::uint8_t> bytes) = 0;
  virtual Ref<SDF::Obj> CreateIndirectStream(std::span<const std::uint8_t> data,
                                             const Ref<Filters::IFilter>& filter_chain = nullptr) = 0;
  virtual Ref<SDF::Obj> CreateIndirectStream(const Ref<Filters::FilterReader>& data,
                                             const Ref<Filters::IFilter>& filter_chain = nullptr) = 0;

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
  // without a trace. Links and attached files stay as they are.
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
