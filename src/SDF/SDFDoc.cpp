/*
 * Forwards the public calls on a document to its DocImpl. The constructors that open a file turn a
 * path or a span of bytes into a filter and meet in one constructor, which prepares that filter
 * for use by several threads. New objects are made here as direct ones and pass through one helper
 * that hands them to the implementation. Calls go through mp_doc, which DocImpl sets from the
 * reference to this document while it is being constructed.
 */
#include "SDF/SDFDoc.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/ThreadSafeFilter.h"
#include "Platform/Random.h"
#include "SDF/Array.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/SecurityHandler.h"
#include "SDF/SignatureHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

// Readers on several threads each need a position of their own in the file.
std::unique_ptr<Filters::Filter> MakeShareable(std::unique_ptr<Filters::Filter> input) {
  // Only for the tests below; the input must not be null.
  const Filters::Filter* const filter = input.get();
  // Memory, standard and mapped files pass unchanged, and so does a filter that is wrapped
  // already. One that can't seek has no position to manage for each reader. Any other seekable
  // filter gets the wrapper.
  const bool independent = !filter->CanSeek() || dynamic_cast<const Filters::MemoryFilter*>(filter) ||
                           dynamic_cast<const Filters::StdFile*>(filter) ||
                           dynamic_cast<const Filters::MappedFile*>(filter) ||
                           dynamic_cast<const Filters::ThreadSafeFilter*>(filter);
  return independent ? std::move(input) : std::make_unique<Filters::ThreadSafeFilter>(std::move(input));
}

// The caller's bytes need to last only until this returns, since the document reads from the copy.
std::unique_ptr<Filters::Filter> CopyToMemory(std::span<const std::uint8_t> file) {
  auto memory = std::make_unique<Filters::MemoryFilter>(file.size(), true);
  std::copy(file.begin(), file.end(), memory->Begin());
  return memory;
}

}  // namespace

// The member mp_doc is initialized before this one, so its null initializer can't overwrite what
// DocImpl stores there during construction.
SDFDoc::SDFDoc() : mp_owned_doc(std::make_unique<DocImpl>(*this)) {}

// Opening by path skips the check for pages; a caller who wants it passes a filter instead.
SDFDoc::SDFDoc(const UString& path) : SDFDoc(std::make_unique<Filters::MappedFile>(path), false) {}

// The other opening constructors end up here, so the input is made shareable exactly once, before
// the implementation starts to parse it.
SDFDoc::SDFDoc(std::unique_ptr<Filters::Filter> input, bool check_pages, std::uint32_t pdfa_level)
    : mp_owned_doc(
          std::make_unique<DocImpl>(*this, MakeShareable(std::move(input)), check_pages, pdfa_level)) {}

SDFDoc::SDFDoc(std::span<const std::uint8_t> file, bool check_pages)
    : SDFDoc(CopyToMemory(file), check_pages) {}

// Defined here because the header only declares DocImpl, and destroying the owned pointer needs
// the complete type.
SDFDoc::~SDFDoc() = default;

// --- Saving

void SDFDoc::Save(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                  const char* header) {
  mp_doc->Save(output, flags, progress, header);
}

std::span<const std::uint8_t> SDFDoc::Save(std::uint32_t flags, ProgressMonitor* progress,
                                           const char* header) {
  return mp_doc->Save(flags, progress, header);
}

void SDFDoc::Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header) {
  mp_doc->Save(path, flags, progress, header);
}

void SDFDoc::Save(std::unique_ptr<Filters::Filter> output, std::uint32_t flags, ProgressMonitor* progress,
                  const char* header) {
  // This overload gives the output away, whereas the one that takes a reference leaves it with the
  // caller.
  mp_doc->Save2(std::move(output), flags, progress, header);
}

// A plain set of objects has no order to offer, so it declines and the save goes on without the
// flag. A derived class that returns true must override the next method too, as this one writes
// nothing.
bool SDFDoc::LinO(DocWriter&) { return false; }
void SDFDoc::WriteLinearized(DocWriter&, const char*) {}

// --- Objects

bool SDFDoc::IsModified() const { return mp_doc->IsModified(); }
Obj* SDFDoc::AddObj(Obj* obj) { return mp_doc->AddObj(obj); }
Obj* SDFDoc::GetObj(std::uint32_t obj_num) const { return mp_doc->GetObj(obj_num); }
Obj* SDFDoc::GetRoot() const { return mp_doc->GetRoot(); }
Obj* SDFDoc::GetTrailer() const { return mp_doc->GetTrailer(); }

// Ownership passes on only after AddObj has returned. If that throws, the unique pointer still
// frees the object. The result is the indirect object, not the pointer passed in.
Obj* SDFDoc::AddNewObj(std::unique_ptr<Obj> obj) {
  Obj* const entry = mp_doc->AddObj(obj.get());
  static_cast<void>(obj.release());
  return entry;
}

Obj* SDFDoc::CreateIndirectArray(std::size_t capacity) {
  return AddNewObj(std::make_unique<Array>(capacity));
}
Obj* SDFDoc::CreateIndirectBool(bool value) { return AddNewObj(std::make_unique<Bool>(value)); }
Obj* SDFDoc::CreateIndirectDict() { return AddNewObj(std::make_unique<Dict>()); }
Obj* SDFDoc::CreateIndirectName(const char* name) { return AddNewObj(std::make_unique<Name>(name)); }
Obj* SDFDoc::CreateIndirectNull() { return AddNewObj(std::make_unique<Null>()); }
Obj* SDFDoc::CreateIndirectNumber(double value) { return AddNewObj(std::make_unique<Number>(value)); }
// Takes the bytes as they are; text goes through the method below, which starts from a UString.
Obj* SDFDoc::CreateIndirectString(std::span<const std::uint8_t> bytes) {
  return AddNewObj(std::make_unique<Str>(bytes));
}
Obj* SDFDoc::CreateIndirectTextString(const UString& text) { return AddNewObj(std::make_unique<Str>(text)); }
Obj* SDFDoc::ImportObj(const Obj* obj, bool deep) { return mp_doc->ImportObj(obj, deep); }

// The two overloads differ only in their last parameter. A bare nullptr there fits both and
// doesn't compile, so callers with nothing to skip leave it out.
std::list<Obj*> SDFDoc::ImportObjs(const std::list<Obj*>& objs, const std::set<Obj*>* skipped) {
  return mp_doc->ImportObjs(objs, skipped);
}

std::list<Obj*> SDFDoc::ImportObjs(const std::list<Obj*>& objs,
                                   const std::map<Obj*, std::set<Obj*>>* skipped_below) {
  return mp_doc->ImportObjs(objs, skipped_below);
}

// --- Security

void SDFDoc::SetSecurityHandler(std::unique_ptr<SecurityHandler> handler) {
  mp_doc->SetSecurityHandler(std::move(handler));
}

SecurityHandler* SDFDoc::GetSecurityHandler() const { return mp_doc->GetSecurityHandler(); }

SignatureHandlerId SDFDoc::AddSignatureHandler(std::unique_ptr<SignatureHandler> handler) {
  return mp_doc->GetSignatureRegistry().AddSignatureHandler(std::move(handler));
}

// A call that returns true must be matched by Unlock, or other threads keep waiting for the
// document.
bool SDFDoc::TryLock(std::int32_t milliseconds) { return mp_doc->TryLock(milliseconds); }
void SDFDoc::Unlock() { mp_doc->Unlock(); }

// The bytes are random and don't depend on the content, so a second call for the same document
// gives a different ID.
void SDFDoc::GenerateFileID(std::span<std::uint8_t, 16> id) const { Platform::FillRandom(id); }

// --- Private fonts

Obj* SDFDoc::GetPrivateFont(const char* name) { return FindDict(mp_doc->GetLibraryFonts(false), name); }

// The font is stored under the name that GetPrivateFont looks up.
void SDFDoc::PutPrivateFont(const char* name, Obj* font) {
  // No file gets the entry, so it is no change of the catalog.
  const bool was_modified = GetRoot()->IsModified();
  // Storing the font can mark the catalog as modified, so the state read before is put back
  // afterwards. A catalog with earlier changes stays modified, and an unchanged one doesn't become
  // so through a font.
  mp_doc->GetLibraryFonts(true)->Put(name, font);
  GetRoot()->SetModified(was_modified);
}

}  // namespace flx::SDF
