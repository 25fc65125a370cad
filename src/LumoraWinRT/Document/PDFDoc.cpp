/*
 * Gives apps the core's PDF document as a WinRT object, from opening through editing and signing
 * to saving. Synchronous members run through Call or Guard, while saving goes through one helper
 * that starts an asynchronous call and hands a DocumentSaver to it. Beside the document, an object
 * keeps a save target that tells where the document came from, and the saver works with it. Two
 * objects may share one document: they then have the same lifetime, which also carries the lock
 * levels, but each has its own save target. Members that lead to texts first ask that the document
 * be unlocked.
 */
#include "PDF/PDFDoc.h"

#include <vector>

#include <folivex/FDF/FDFDoc.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/PDFDocInfo.h>
#include <folivex/PDF/PDFDocViewPrefs.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/PageLabel.h>
#include <folivex/PDF/PageSet.h>
#include <folivex/PDF/Rect.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/SecurityHandler.h>
#include <folivex/SDF/Trees.h>

#include "Common/Exception.h"
#include "FDF/FormData.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Document/AppSignatureHandler.h"
#include "LumoraWinRT/Document/DocumentSaver.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "LumoraWinRT/SDF/DocSecurity.h"
#include "LumoraWinRT/SDF/LockLevels.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "LumoraWinRT/Streams/StreamFilters.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Navigation/Action.h"
#include "PDF/OCG/Config.h"
#include "PDF/Render/PageThumbnails.h"
#include "PDF/Text/Search/HighlightAnnots.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/Security/PasswordText.h"
#include "SDF/Security/StdSignatureHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Values.h"
#include "SDF/WrongPassword.h"

namespace folivex::Internal {

namespace {

// The condition goes into the exception as its text. The function name is fixed, so a refused
// stream and a refused filter are reported as coming from the same place.
[[noreturn]] void ThrowNoTarget(const char* condition) {
  throw flx::Common::Exception(condition, __LINE__, __FILE__, "folivex::PDF::PDFDoc::SaveAsyncInternal",
                               "Failed to save PDFDoc: The backing store does not have write permissions.");
}

// Checked first, since a set of that many pages may be huge.
core::PageSet GetRange(const core::PDFDoc& source, std::uint32_t start_page, std::uint32_t end_page) {
  // With 10 pages, 3 to 10 passes and 3 to 12 fails. A start above the end passes whatever the
  // page count is, and the set is then made from the numbers as they stand.
  FLX_CHECK(start_page > end_page || end_page <= source.GetPageCount(), "Page number out of range");
  return {start_page, end_page};
}

flx::SDF::Obj* FindTrailer(const flx::SDF::SDFDoc& doc) { return doc.GetTrailer(); }
flx::SDF::Obj* FindRoot(const flx::SDF::SDFDoc& doc) { return flx::SDF::FindDict(doc.GetTrailer(), "Root"); }

// The source is the path or the bytes of a key file.
std::uint64_t AddSigner(core::PDFDoc& doc, const auto& source, const flx::UString& password) {
  // The document takes over the handler and answers with the id under which it can be asked for
  // later.
  return doc.AddSignatureHandler(std::make_unique<flx::SDF::StdSignatureHandler>(source, password));
}

// One document as the app sees it. It either owns the core's document or shares one that another
// object opened, together with the lifetime that keeps it. The members work the same in both
// cases.
class PDFDocImpl final : public Holder<PDF::PDFDoc, core::PDFDoc*> {
  // For members that lead to texts: without its password, a document has only ciphertext.
  template <class F>
  auto CallUnlocked(F function) {
    return Call([&](core::PDFDoc& doc) {
      // Must come before the function, which may read texts at once. A document that is still
      // locked ends the call here.
      doc.GetSDFDoc().GetImpl().RequireUnlocked();
      return function(doc);
    });
  }
  // The savers below all end here, for files, streams, filters and buffers alike. They differ only
  // in the function, which gets a saver that knows the document and its save target. Objects given
  // as needed are passed on to CallAsync beside the document.
  template <class F, class... Needed>
  auto Save(F function, const Ref<Needed>&... needed) {
    // The work may run after this method has returned. The lambda therefore owns the function and
    // its own share of the target instead of pointing into this object or this frame.
    return CallAsync(
        [target = mp_target, function = std::move(function)](core::PDFDoc& doc) {
          DocumentSaver saver(doc.GetSDFDoc(), *target);
          return function(saver);
        },
        needed...);
  }
  // For questions that the SDF document can answer, so that the core's functions for it can be
  // passed in directly.
  template <class F>
  auto Ask(F function) {
    return Call([&](const core::PDFDoc& doc) { return function(doc.GetSDFDoc()); });
  }
  // LockLevels is told the lifetime and not this object. Objects that share a document also share
  // the lifetime, so they look the same to it.
  void TakeLevel(LockLevels::Level level) {
    Call(
        [&](core::PDFDoc& doc) { LockLevels::Take(*GetLifetime().Get(), doc.GetSDFDoc().GetImpl(), level); });
  }
  void ReleaseLevel(LockLevels::Level level, void (flx::SDF::DocImpl::*release)()) {
    // A level that was recorded by TakeLevel or TryLock is given back here, outside Call. Only
    // when there is none does the core's own release run.
    if (LockLevels::Release(GetLifetime().Get(), level)) return;
    // Fails, and says why.
    Call([&](core::PDFDoc& doc) { (doc.GetSDFDoc().GetImpl().*release)(); });
  }
  // Called before Save, so a stream that can't be written to fails in the call itself. Otherwise
  // the app would learn of it only from the asynchronous action.
  void CheckWritable(const Ref<IRandomAccessStream>& stream) {
    Guard(this, [&] {
      if (!stream->CanWrite()) ThrowNoTarget("IS_OUTPUT_FILTER");
    });
  }

public:
  PDFDocImpl(std::unique_ptr<core::PDFDoc> doc, SaveTarget target)
      : Holder(std::move(doc)), mp_target(std::make_shared<SaveTarget>(std::move(target))) {}
  // Shares a document.
  PDFDocImpl(core::PDFDoc& doc, LifetimePtr lifetime, SaveTarget target)
      : Holder(&doc, std::move(lifetime)), mp_target(std::make_shared<SaveTarget>(std::move(target))) {}
  void Close() override { Dispose(); }

  bool IsEncrypted() override {
    return Call([](core::PDFDoc& doc) { return doc.GetSDFDoc().GetImpl().IsEncrypted(); });
  }
  bool InitStdSecurityHandler(const String& password) override {
    return Call([&](core::PDFDoc& doc) {
      // One password can have several byte forms, depending on the encoding. They are tried in
      // order, and the first that the document accepts ends the loop. False means that none of
      // them fitted.
      for (const std::vector<std::uint8_t>& bytes : flx::SDF::ListPasswordEncodings(Use(password)))
        if (doc.InitStdSecurityHandler(bytes)) return true;
      return false;
    });
  }
  bool InitStdSecurityHandler(std::span<const std::uint8_t> password) override {
    return Call(&core::PDFDoc::InitStdSecurityHandler, password);
  }
  bool InitSecurityHandler(std::int32_t custom_data) override {
    return Call([&](core::PDFDoc& doc) {
      try {
        // The number itself travels as the pointer's value and points to nothing. It is widened to
        // pointer size first, which keeps the sign: -1 becomes a pointer with all bits set. The
        // handler must turn it back the same way.
        return doc.InitSecurityHandler(reinterpret_cast<void*>(std::intptr_t{custom_data}));
      } catch (const flx::SDF::WrongPassword&) {
        // The only answer that isn't a failure.
        return false;
      }
    });
  }
  void RemoveSecurity() override {
    // A null handler stands for no security.
    Call([](core::PDFDoc& doc) { doc.GetSDFDoc().SetSecurityHandler(nullptr); });
  }
  void SetSecurityHandler(const Ref<SDF::SecurityHandler>& handler) override {
    Call([&](core::PDFDoc& doc) { SetDocSecurity(*this, doc.GetSDFDoc(), handler); });
  }
  Ref<SDF::SecurityHandler> GetSecurityHandler() override {
    return Call([](core::PDFDoc& doc) { return GetDocSecurity(doc.GetSDFDoc()); });
  }
  Ref<SDF::SDFDoc> GetSDFDoc() override {
    return Call([](core::PDFDoc& doc) { return &doc.GetSDFDoc(); });
  }
  bool IsModified() override { return Call(&core::PDFDoc::IsModified); }
  String GetFileName() override {
    return Call([](core::PDFDoc& doc) { return doc.GetSDFDoc().GetImpl().GetFileName(); });
  }

  Ref<IAsyncAction> SaveAsync(std::uint32_t flags) override {
    // The flags are captured by value, since the saver runs later.
    return Save([=](DocumentSaver& saver) { saver.SaveInPlace(flags); });
  }
  Ref<IAsyncAction> SaveAsync(const String& path, std::uint32_t flags) override {
    // Capturing by value copies the string that the reference parameter refers to, so the path is
    // still there when the work runs. The inner lambda may capture by reference, because it runs
    // within the outer one.
    return Save([=](DocumentSaver& saver) { NamingFile(path, [&] { saver.SaveToPath(Use(path), flags); }); });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                              const String& name) override {
    // Has to stay ahead of Save, see there: the check belongs to the call and not to the action.
    CheckWritable(stream);
    return Save([=](DocumentSaver& saver) { saver.SaveToStream(stream, flags, Use(name)); });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<StorageFile>& file, std::uint32_t flags) override {
    // The path is read now, while the caller waits. The work gets only this string and doesn't
    // hold the file object.
    return Save(
        [path = file->GetPath(), flags](DocumentSaver& saver) { saver.SaveToStorageFile(Use(path), flags); });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<IOutputStream>& stream, std::uint32_t flags) override {
    // Dereferences the stream without using the result, so whatever Ref does about null happens in
    // this call, before there is an action.
    static_cast<void>(*stream);
    return Save([=](DocumentSaver& saver) {
      // The writer lives only as long as this piece of work. CopyTo must be through with it when
      // it returns.
      StreamWriter output(stream);
      saver.CopyTo(output, flags);
    });
  }
  Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter, std::uint32_t flags) override {
    // The direction is checked in the call itself, as CheckWritable does for streams: a filter
    // that reads can't take the output.
    Guard(this, [&] {
      if (Use(filter).IsInputFilter()) ThrowNoTarget("IS_INPUT_FILTER");
    });
    // The filter is captured to be written to, and also named as needed, so CallAsync knows of it
    // beside the document.
    return Save([=](DocumentSaver& saver) { saver.CopyTo(Use(filter), flags); }, filter);
  }
  Ref<IAsyncOperation<Ref<Buffer>>> SaveToBufferAsync(std::uint32_t flags) override {
    // The function returns the buffer, which makes this an operation with a result where the other
    // savers are plain actions.
    return Save([=](DocumentSaver& saver) { return saver.CopyToBuffer(flags); });
  }
  Ref<IAsyncAction> SaveCopyAsync(const Ref<IRandomAccessStream>& stream, std::uint32_t flags,
                                  const String& name) override {
    CheckWritable(stream);
    return Save([=](DocumentSaver& saver) { saver.CopyToStream(stream, flags, Use(name)); });
  }
  Ref<IAsyncAction> SaveCopyAsync(const Ref<StorageFile>& file, std::uint32_t flags) override {
    return Save(
        [path = file->GetPath(), flags](DocumentSaver& saver) { saver.CopyToStorageFile(Use(path), flags); });
  }

  void LockRead() override { TakeLevel(LockLevels::e_read); }
  void UnlockRead() override { ReleaseLevel(LockLevels::e_read, &flx::SDF::DocImpl::UnlockRead); }
  void Lock() override { TakeLevel(LockLevels::e_write); }
  void Unlock() override { ReleaseLevel(LockLevels::e_write, &flx::SDF::DocImpl::Unlock); }
  // Neither takes a lock nor looks at one: the answer is true whenever Call gets through to the
  // document.
  bool CanLock() override {
    return Call([](core::PDFDoc&) { return true; });
  }
  bool TryLock(std::int32_t milliseconds) override {
    return Call([&](core::PDFDoc& doc) {
      // Uses the same record as Lock and LockRead, so a level that is won here is also given back
      // through it.
      return LockLevels::TryTake(*GetLifetime().Get(), doc.GetSDFDoc().GetImpl(), milliseconds);
    });
  }

  std::uint32_t GetPageCount() override { return Call(&core::PDFDoc::GetPageCount); }
  Ref<PDF::Page> GetPage(std::uint32_t page_number) override {
    return Call([&](core::PDFDoc& doc) {
      const core::PageIterator page = doc.GetPageIterator(page_number);
      // The end has to be ruled out before the iterator is dereferenced, since there the core has
      // the root of the page tree. Page 11 of 10 thus becomes an empty page, which is handed out
      // as null.
      return page == doc.PageEnd() ? core::Page() : *page;
    });
  }
  Ref<PDF::PageIterator> GetPageIterator(std::uint32_t page_number) override {
    // The iterator gets the document and the number, not a core iterator, so it can be kept while
    // pages come and go.
    return Call([&](core::PDFDoc& doc) { return MakePageIterator(doc, page_number); });
  }

  Ref<PDF::Page> PageCreate() override {
    return Call([](core::PDFDoc& doc) { return doc.PageCreate(); });
  }
  Ref<PDF::Page> PageCreate(const Ref<PDF::Rect>& media_box) override {
    return Call(&core::PDFDoc::PageCreate, media_box);
  }
  void PageInsert(const Ref<PDF::PageIterator>& where, const Ref<PDF::Page>& page) override {
    Call([&](core::PDFDoc& doc) {
      // The core works on an iterator that is looked up for this call. The app's iterator keeps
      // its number: if it stood at page 3, it still says 3 afterwards, whichever page that is by
      // then.
      core::PageIterator position = Use(where);
      doc.PageInsert(position, Use(page));
    });
  }
  // Only the number 1 is kept in the iterator made here. PageInsert looks up the page for it
  // again, in a call of its own.
  void PagePushFront(const Ref<PDF::Page>& page) override { PageInsert(GetPageIterator(1), page); }
  void PagePushBack(const Ref<PDF::Page>& page) override { Call(&core::PDFDoc::PagePushBack, page); }
  void PageRemove(const Ref<PDF::PageIterator>& where) override { Call(&core::PDFDoc::PageRemove, where); }
  void InsertPages(std::uint32_t insert_before_page_number, const Ref<PDF::PDFDoc>& source_doc,
                   std::uint32_t start_page, std::uint32_t end_page, PDF::InsertFlag flag) override {
    Call([&](core::PDFDoc& doc) {
      // The range counts the pages of the source, not of this document. Pages 1 to 5 of a source
      // with 5 pages are fine even if this document has only 2. The source is therefore resolved
      // first and checked before anything is inserted.
      const core::PDFDoc& source = Use(source_doc);
      doc.InsertPages(insert_before_page_number, source, GetRange(source, start_page, end_page), Use(flag));
    });
  }
  void InsertPages(std::uint32_t insert_before_page_number, const Ref<PDF::PDFDoc>& source_doc,
                   const Ref<PDF::PageSet>& pages, PDF::InsertFlag flag) override {
    Call(&core::PDFDoc::InsertPages, insert_before_page_number, source_doc, pages, flag);
  }
  void MovePages(std::uint32_t move_before_page_number, const Ref<PDF::PDFDoc>& source_doc,
                 std::uint32_t start_page, std::uint32_t end_page, PDF::InsertFlag flag) override {
    Call([&](core::PDFDoc& doc) {
      // Not const, unlike in InsertPages, because MovePages may change the source as well. The
      // range is again checked against the source, before either document is touched.
      core::PDFDoc& source = Use(source_doc);
      doc.MovePages(move_before_page_number, source, GetRange(source, start_page, end_page), Use(flag));
    });
  }
  void MovePages(std::uint32_t move_before_page_number, const Ref<PDF::PDFDoc>& source_doc,
                 const Ref<PDF::PageSet>& pages, PDF::InsertFlag flag) override {
    Call(&core::PDFDoc::MovePages, move_before_page_number, source_doc, pages, flag);
  }
  std::vector<Ref<PDF::Page>> ImportPages(std::span<const Ref<PDF::Page>> pages,
                                          bool import_bookmarks) override {
    return Call(&core::PDFDoc::ImportPages, pages, import_bookmarks);
  }
  Ref<PDF::PageLabel> GetPageLabel(std::int32_t page_number) override {
    // A label can hold a text, its prefix, hence the check for the password. MakePageLabel also
    // makes an object where the page has no label, so callers don't get null.
    return CallUnlocked(
        [=](const core::PDFDoc& doc) { return MakePageLabel(doc.GetPageLabel(page_number)); });
  }
  void SetPageLabel(std::int32_t page_number, const Ref<PDF::PageLabel>& label) override {
    Call(&core::PDFDoc::SetPageLabel, page_number, label);
  }
  void RemovePageLabel(std::int32_t page_number) override {
    Call(&core::PDFDoc::RemovePageLabel, page_number);
  }
  void GenerateThumbnails(std::uint32_t size) override {
    Call([=](const core::PDFDoc& doc) { core::IMPL_FLX_PDFDocGenerateThumbnails(doc.GetSDFDoc(), size); });
  }

  // Needs no check for the password yet: the object only remembers the document and asks it in
  // each of its own calls. The same goes for the view preferences.
  Ref<PDF::PDFDocInfo> GetDocInfo() override { return Call(MakeDocInfo); }
  Ref<PDF::PDFDocViewPrefs> GetViewPrefs() override { return Call(MakeViewPrefs); }
  Ref<PDF::Bookmark> GetFirstBookmark() override {
    // Titles are texts, so the document must be unlocked. Without bookmarks the app still gets an
    // object, one over nothing.
    return CallUnlocked([](const core::PDFDoc& doc) { return MakeBookmark(doc.GetFirstBookmark()); });
  }
  void AddRootBookmark(const Ref<PDF::Bookmark>& root) override {
    Call(&core::PDFDoc::AddRootBookmark, root);
  }
  Ref<PDF::Action> GetOpenAction() override {
    return Call([](const core::PDFDoc& doc) {
      // MakeAction turns a missing entry into an action over nothing instead of null.
      return MakeAction(core::Action(core::IMPL_FLX_PDFDocGetOpenAction(doc.GetSDFDoc())));
    });
  }
  void SetOpenAction(const Ref<PDF::Action>& action) override {
    Call([&](const core::PDFDoc& doc) {
      // An action over nothing, such as GetOpenAction returns when there is none, gives a null
      // object here. That is the case in which PutOrErase has nothing to put.
      flx::SDF::PutOrErase(*doc.GetSDFDoc().GetRoot(), "OpenAction", Use(action).GetSDFObj());
    });
  }
  void AddFileAttachment(const String& file_key, const Ref<PDF::FileSpec>& embedded_file) override {
    // Asked first and outside the guard below, since this is a call on another object, which
    // guards itself.
    const Ref<SDF::Obj> file = embedded_file->GetSDFObj();
    const std::vector<std::uint8_t> key = Call([&](const core::PDFDoc&) {
      // The name tree takes its keys as bytes, so the text is turned into a PDF string first. That
      // string is local to the lambda, which is why its bytes are copied out.
      const flx::SDF::Str text(Use(file_key));
      return std::vector<std::uint8_t>(text.GetBuffer(), text.GetBuffer() + text.Size());
    });
    // With an empty key nothing is attached, and the tree isn't created either. The rest goes
    // through the public objects, so it runs in guards of its own and not in the one above.
    if (!key.empty()) SDF::NameTree::Create(GetSDFDoc(), "EmbeddedFiles")->Put(key, file);
  }
  void AddHighlights(const String& highlights_file) override {
    Call([&](core::PDFDoc& doc) {
      NamingFile(highlights_file, [&] { core::AddHighlightAnnotations(doc, Use(highlights_file)); });
    });
  }
  bool IsLinearized() override {
    // The core answers with a pointer, and only whether there is one matters here.
    return Call([](const core::PDFDoc& doc) { return doc.GetSDFDoc().GetImpl().IsLinearized() != nullptr; });
  }
  bool IsTagged() override { return Ask(core::IMPL_FLX_PDFDocIsTagged); }
  bool HasSignatures() override { return Call(&core::PDFDoc::HasSignatureOrPermissions); }
  bool HasOC() override { return Call(&core::PDFDoc::HasOC); }
  Ref<SDF::Obj> GetOCGs() override { return Ask(core::IMPL_FLX_PDFDocGetOCGs); }
  Ref<PDF::OCG::Config> GetOCGConfig() override {
    return Ask([](const flx::SDF::SDFDoc& doc) {
      return core::OCG::Config(core::IMPL_FLX_PDFDocGetOCGConfig(doc));
    });
  }

  Ref<SDF::Obj> GetTrailer() override { return Ask(FindTrailer); }
  Ref<SDF::Obj> GetRoot() override { return Ask(FindRoot); }
  Ref<SDF::Obj> GetPages() override {
    // Goes from the trailer to Root and from there to Pages. Each step looks in the dictionary
    // that the step before has found.
    return Ask([](const flx::SDF::SDFDoc& doc) { return flx::SDF::FindDict(FindRoot(doc), "Pages"); });
  }
  Ref<SDF::Obj> CreateIndirectName(const String& name) override {
    // This and the other CreateIndirect members go through the SDF document's own object, which
    // does the guarding and converting. A change there reaches them all.
    return GetSDFDoc()->CreateIndirectName(name);
  }
  Ref<SDF::Obj> CreateIndirectArray() override { return GetSDFDoc()->CreateIndirectArray(); }
  Ref<SDF::Obj> CreateIndirectBool(bool value) override { return GetSDFDoc()->CreateIndirectBool(value); }
  Ref<SDF::Obj> CreateIndirectDict() override { return GetSDFDoc()->CreateIndirectDict(); }
  Ref<SDF::Obj> CreateIndirectNull() override { return GetSDFDoc()->CreateIndirectNull(); }
  Ref<SDF::Obj> CreateIndirectNumber(double value) override {
    return GetSDFDoc()->CreateIndirectNumber(value);
  }
  Ref<SDF::Obj> CreateIndirectString(const String& text) override {
    return GetSDFDoc()->CreateIndirectString(text);
  }
  Ref<SDF::Obj> CreateIndirectString(std::span<const std::uint8_t> bytes) override {
    return GetSDFDoc()->CreateIndirectString(bytes);
  }
  Ref<SDF::Obj> CreateIndirectStream(std::span<const std::uint8_t> data,
                                     const Ref<Filters::IFilter>& filter_chain) override {
    return GetSDFDoc()->CreateIndirectStream(data, filter_chain);
  }
  Ref<SDF::Obj> CreateIndirectStream(const Ref<Filters::FilterReader>& data,
                                     const Ref<Filters::IFilter>& filter_chain) override {
    return GetSDFDoc()->CreateIndirectStream(data, filter_chain);
  }

  Ref<PDF::FieldIterator> GetFieldIterator() override { return CallUnlocked(MakeFieldIterator); }
  // Field names are stored as texts. In a document that is still locked, the name would be
  // compared with ciphertext, so the password comes first here, as it does for the iterator.
  Ref<PDF::Field> GetField(const String& full_name) override {
    return CallUnlocked([&](core::PDFDoc& doc) { return *doc.GetFieldIterator(Use(full_name)); });
  }
  Ref<PDF::Field> FieldCreate(const String& name, PDF::FieldType type, const String& value,
                              const String& default_value) override {
    return Call([&](core::PDFDoc& doc) {
      return doc.FieldCreate(Use(name), Use(type), Use(value), Use(default_value));
    });
  }
  Ref<PDF::Field> FieldCreate(const String& name, PDF::FieldType type, const Ref<SDF::Obj>& value,
                              const Ref<SDF::Obj>& default_value) override {
    return Call([&](core::PDFDoc& doc) {
      const auto store = [&](const Ref<SDF::Obj>& obj) {
        // A missing object stays null and so reaches the core as no value. Anything else becomes a
        // stored value that is made for this document, by way of its trailer, whichever document
        // the object came from.
        return obj ? MakeStoredValue(*doc.GetSDFDoc().GetTrailer(), Use(obj)) : nullptr;
      };
      // These own the values until the end of the lambda, so the plain pointers below are valid
      // for the whole of FieldCreate.
      const flx::SDF::OwnedValue stored = store(value), stored_default = store(default_value);
      return doc.FieldCreate(Use(name), Use(type), stored.get(), stored_default.get());
    });
  }
  void RefreshFieldAppearances() override {
    Call([](core::PDFDoc& doc) { core::IMPL_FLX_PDFDocRefreshFieldAppearances(doc.GetSDFDoc()); });
  }
  void FlattenAnnotations(bool forms_only) override {
    Call([=](core::PDFDoc& doc) { core::IMPL_FLX_PDFDocFlattenAnnotations(doc.GetSDFDoc(), forms_only); });
  }
  Ref<SDF::Obj> GetAcroForm() override {
    return Call([](core::PDFDoc& doc) { return core::acroforms::GetAcroForm(doc.GetSDFDoc()); });
  }
  Ref<FDF::FDFDoc> FDFExtract(PDF::FDFExtractMode mode) override {
    return Call([=](core::PDFDoc& doc) { return doc.FDFExtract(Use(mode)); });
  }
  void FDFMerge(const Ref<FDF::FDFDoc>& data) override {
    Call([&](core::PDFDoc& doc) { doc.FDFMerge(Use(data)); });
  }

  std::uint64_t AddSignatureHandler(const Ref<PDF::ISignatureHandler>& handler) override {
    return Call([&](core::PDFDoc& doc) {
      // Refused here, because the handler would otherwise be registered and null would be met only
      // when a signature is made or checked.
      if (!handler) throw Exception(E_POINTER, "Invalid reference to ISignatureHandler.");
      return doc.AddSignatureHandler(std::make_unique<AppSignatureHandler>(handler));
    });
  }
  std::uint64_t AddStdSignatureHandler(const String& pkcs12_path, const String& password) override {
    return Call([&](core::PDFDoc& doc) {
      return NamingFile(pkcs12_path, [&] { return AddSigner(doc, Use(pkcs12_path), Use(password)); });
    });
  }
  std::uint64_t AddStdSignatureHandler(std::span<const std::uint8_t> pkcs12,
                                       const String& password) override {
    return Call([&](core::PDFDoc& doc) { return AddSigner(doc, pkcs12, Use(password)); });
  }
  Ref<PDF::ISignatureHandler> GetSignatureHandler(std::uint64_t id) override {
    return Call([&](core::PDFDoc& doc) {
      // Only handlers from the app have an object to give back. The id of a standard handler fails
      // the cast and gives null, and so does a null from the registry.
      const auto* const handler = dynamic_cast<AppSignatureHandler*>(
          doc.GetSDFDoc().GetImpl().GetSignatureRegistry().GetSignatureHandler(id));
      return handler ? handler->GetHandler() : Ref<PDF::ISignatureHandler>();
    });
  }
  void RemoveSignatureHandler(std::uint64_t id) override {
    Call([&](core::PDFDoc& doc) {
      doc.GetSDFDoc().GetImpl().GetSignatureRegistry().RemoveSignatureHandler(id);
    });
  }

private:
  // The pointer stays the same for the life of the object, but what it points to may change: Save
  // hands it to the saver as a plain reference. Work that is still running shares it and keeps it
  // alive.
  const std::shared_ptr<SaveTarget> mp_target;
};

Ref<PDF::PDFDoc> MakeDoc(std::unique_ptr<core::PDFDoc> doc, SaveTarget::Kind kind = SaveTarget::e_none,
                         const Ref<IRandomAccessStream>& stream = nullptr) {
  // Built before the document is moved away in the next line, because the input is read from it.
  // Within one call the order of the two would not be certain.
  SaveTarget target{kind, stream, doc->GetSDFDoc().GetImpl().GetInput()};
  return Make<PDFDocImpl>(std::move(doc), std::move(target));
}

std::unique_ptr<core::PDFDoc> OpenStream(std::unique_ptr<flx::Filters::Filter> input, const String& name) {
  auto doc = std::make_unique<core::PDFDoc>(std::move(input));
  // A document read from a stream has no path to take a name from. An empty name leaves things as
  // the core has set them.
  if (!name.IsEmpty()) doc->GetSDFDoc().GetImpl().SetFileName(Use(name));
  return doc;
}

struct PDFDocStatics final : PDF::PDFDoc::Statics {
  Ref<PDF::PDFDoc> New() override {
    return Guard([&] { return MakeDoc(std::make_unique<core::PDFDoc>()); });
  }
  Ref<PDF::PDFDoc> New(const String& path) override {
    return Guard(
        [&] { return MakeDoc(NamingFile(path, [&] { return std::make_unique<core::PDFDoc>(Use(path)); })); });
  }
  Ref<PDF::PDFDoc> New(std::span<const std::uint8_t> file) override {
    return Guard([&] { return MakeDoc(std::make_unique<core::PDFDoc>(file)); });
  }
  Ref<PDF::PDFDoc> New(const Ref<Buffer>& file) override { return New(file->GetBytes()); }
  Ref<PDF::PDFDoc> New(const Ref<IInputStream>& stream, const String& name) override {
    return Guard([&] {
      static_cast<void>(*stream);
      // The save target stays without a stream here: this one can only be read, and only from
      // front to back.
      return MakeDoc(OpenStream(std::make_unique<SequentialReader>(stream, Use(name)), name));
    });
  }
  Ref<PDF::PDFDoc> New(const Ref<IRandomAccessStream>& stream, const String& name) override {
    return Guard([&] {
      static_cast<void>(*stream);
      // The stream is used twice: the reader takes the document from it, and the save target
      // remembers it, so that the saver can get back to it.
      return MakeDoc(OpenStream(std::make_unique<StreamReader>(stream, Use(name)), name),
                     SaveTarget::e_stream, stream);
    });
  }
  Ref<PDF::PDFDoc> New(const Ref<StorageFile>& file) override {
    return Guard([&] {
      // Fails with the system's reason, which the core doesn't tell.
      file->Open(FileAccessMode::e_read);
      // The core opens the file again by its path. What the call above opened isn't kept.
      return MakeDoc(std::make_unique<core::PDFDoc>(Use(file->GetPath())), SaveTarget::e_storage_file);
    });
  }
  Ref<PDF::PDFDoc> New(const Ref<Filters::IFilter>& filter) override {
    return Guard([&] {
      // Checked before TakeInput, so a filter that is refused has not been taken from the caller.
      if (!Use(filter).IsInputFilter()) {
        throw flx::Common::Exception("IS_INPUT_FILTER", __LINE__, __FILE__, "folivex::PDF::PDFDoc::PDFDoc",
                                     "Cannot create a new PDFDoc instance from an output Filter.");
      }
      return MakeDoc(std::make_unique<core::PDFDoc>(TakeInput(filter)));
    });
  }
  Ref<PDF::PDFDoc> New(const Ref<SDF::SDFDoc>& doc) override {
    return Guard(doc, [&] {
      const flx::SDF::SDFDoc& sdf_doc = Use(doc);
      const LifetimePtr& lifetime = HolderBase::Of(*doc).GetLifetime();
      // The lifetime tells what really owns the document. An SDF document that GetSDFDoc returned
      // belongs to a PDF document and passes. One that was opened by itself has another kind of
      // owner, so the cast gives null and the call fails.
      const auto* const owner = dynamic_cast<LifetimeOf<core::PDFDoc>*>(lifetime.Get());
      // The owner alone isn't enough: its SDF document must be this very one, or the new object
      // would stand for a different document.
      if (!owner || &owner->GetCore().GetSDFDoc() != &sdf_doc)
        throw Exception(E_INVALIDARG, "These objects are no document of their own");
      const SaveTarget target{SaveTarget::e_none, nullptr, sdf_doc.GetImpl().GetInput()};
      // Both objects now work on one core document and keep it alive together. The save target is
      // new, though: a stream that the first object remembers isn't known to this one.
      return Make<PDFDocImpl>(owner->GetCore(), lifetime, target);
    });
  }
};
Registration<PDFDocStatics> pdf_doc_registration;

}  // namespace

// The holder keeps a pointer to the document, hence the second dereference.
core::PDFDoc& Use(const Ref<PDF::PDFDoc>& doc) { return *PDFDocImpl::Of(*doc); }
// Documents that the core has made come from no stream or file of the app, so the target keeps its
// default kind.
Ref<PDF::PDFDoc> Wrap(std::unique_ptr<core::PDFDoc> doc) { return MakeDoc(std::move(doc)); }

}  // namespace folivex::Internal
