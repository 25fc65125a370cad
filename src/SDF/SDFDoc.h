#pragma once
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <set>
#include <span>

// Whole, since callers hand them over, or a null pointer in their place.
#include "Filters/Filter.h"
#include "SDF/SecurityHandler.h"
#include "SDF/SignatureHandler.h"

namespace flx::SDF {
class DocImpl;
class DocWriter;
class Obj;

// Names a signature handler that a document keeps.
using SignatureHandlerId = std::uint64_t;

// Told how far a long save has come. Called on the saving thread.
class ProgressMonitor {
public:
  virtual ~ProgressMonitor() = default;
  virtual void SetRange(std::size_t first, std::size_t last) = 0;
  virtual void Start(int step) = 0;
  virtual void Step() = 0;
};

// How a document is saved. Flags combine with |; a plain full save is 0.
enum SaveFlags : std::uint32_t {
  // Appends the changes and leaves the bytes before them alone. A full save when that isn't possible.
  SaveIncremental = 1,
  // Frees what the trailer doesn't reach.
  SaveRemoveUnused = 2,
  SaveHexStrings = 4,
  // For formats without cross-reference data, such as FDF.
  SaveOmitXRef = 8,
  SaveLinearized = 16,
  // Classic cross-reference tables only, for readers of PDF 1.4 and before.
  SaveNoObjectStreams = 32,
  // The caller already holds the file's old bytes: deliver only the update.
  SaveAppendOnly = 0x8000,
};

// A document as a set of objects. The pages, bookmarks and so on of flx::PDF::PDFDoc stand on it.
//
// Threads share a document under its lock: readers take the shared level, whoever changes or saves it the
// exclusive one.
class SDFDoc {
public:
  // A new document with an Info dictionary and no catalog.
  SDFDoc();
  explicit SDFDoc(const UString& path);
  // With check_pages, a file whose catalog has no /Pages is repaired from a scan of the whole file.
  // A pdfa_level other than 0 collects what PDF/A forbids.
  SDFDoc(std::unique_ptr<Filters::Filter> input, bool check_pages, std::uint32_t pdfa_level = 0);
  // Copies the bytes.
  SDFDoc(std::span<const std::uint8_t> file, bool check_pages);
  virtual ~SDFDoc();
  SDFDoc(const SDFDoc&) = delete;
  SDFDoc& operator=(const SDFDoc&) = delete;

  // A save either succeeds completely or changes nothing. Afterwards the document reads from what was saved.
  virtual void Save(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                    const char* header);
  // The bytes live until the document is saved again or destroyed.
  virtual std::span<const std::uint8_t> Save(std::uint32_t flags, ProgressMonitor* progress,
                                             const char* header);
  virtual void Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  virtual void Save(std::unique_ptr<Filters::Filter> output, std::uint32_t flags, ProgressMonitor* progress,
                    const char* header);

  // The two steps of a save with SaveLinearized. LinO comes before anything is written. It returns false for
  // documents that can't order their objects, which are saved as without the flag.
  virtual bool LinO(DocWriter& writer);
  virtual void WriteLinearized(DocWriter& writer, const char* header);

  DocImpl& GetImpl() const { return *mp_doc; }
  bool IsModified() const;

  // A direct object becomes an indirect one of this document; an indirect one is returned unchanged.
  Obj* AddObj(Obj* obj);
  Obj* GetObj(std::uint32_t obj_num) const;
  Obj* GetRoot() const;
  Obj* GetTrailer() const;

  Obj* CreateIndirectArray(std::size_t capacity = 0);
  Obj* CreateIndirectBool(bool value);
  Obj* CreateIndirectDict();
  Obj* CreateIndirectName(const char* name);
  Obj* CreateIndirectNull();
  Obj* CreateIndirectNumber(double value);
  Obj* CreateIndirectString(std::span<const std::uint8_t> bytes);
  Obj* CreateIndirectTextString(const UString& text);
  // The data pass through the encoding chain, when there is one, on their way into the stream.
  Obj* CreateIndirectStream(std::span<const std::uint8_t> data,
                            std::unique_ptr<Filters::Filter> encoders = nullptr);

  // Copies an object of another document, with everything it refers to when deep.
  Obj* ImportObj(const Obj* obj, bool deep);
  // Copies objects of one other document, shared ones once. What the set (or the set of its container) names
  // is left out.
  std::list<Obj*> ImportObjs(const std::list<Obj*>& objs, const std::set<Obj*>* skipped = nullptr);
  std::list<Obj*> ImportObjs(const std::list<Obj*>& objs,
                             const std::map<Obj*, std::set<Obj*>>* skipped_below);

  // What saving encrypts with; null removes the encryption.
  void SetSecurityHandler(std::unique_ptr<SecurityHandler> handler);
  SecurityHandler* GetSecurityHandler() const;
  SignatureHandlerId AddSignatureHandler(std::unique_ptr<SignatureHandler> handler);

  bool TryLock(std::int32_t milliseconds);
  void Unlock();

  void GenerateFileID(std::span<std::uint8_t, 16> id) const;

  // Fonts that the kit made for this document, by the name the font code gave them.
  Obj* GetPrivateFont(const char* name);
  void PutPrivateFont(const char* name, Obj* font);

  // The predefined CMaps (/C of its trailer) and standard fonts (/F), shared by the process and never
  // changed. Null when it fails to open. PDF/Font defines these two.
  static SDFDoc* GetResourceDoc();
  static void CreateResourceDoc();

private:
  friend class DocImpl;
  Obj* AddNewObj(std::unique_ptr<Obj> obj);

  // Set before the implementation is complete, since parsing a file asks its objects for their document. So
  // it must come first.
  DocImpl* mp_doc = nullptr;
  std::unique_ptr<DocImpl> mp_owned_doc;
};

}  // namespace flx::SDF
