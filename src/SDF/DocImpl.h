#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "Common/RecursiveSharedMutex.h"
#include "Common/Text/UString.h"
#include "SDF/SDFDoc.h"
#include "SDF/TreeOrder.h"
#include "SDF/XRefTable.h"

namespace flx::PDF {
class DispCache;
class OutlineLoops;
class PageTreeCache;
namespace PDFA {
class PDFAComplianceImpl;
}
}  // namespace flx::PDF

namespace flx::SDF {
class CacheInvalidator;
class DecodedStreamCache;
class Dict;
class DocCacheSet;
class ImportObjClonerBase;
class Indirect;
class Obj;
class ObjParser;
class OverlapGuard;
class SaveEdits;
class SaveRecord;
class SharedResourceRegistry;
class SignatureRegistry;
class IDownload;
class TempFile;

// What the structure of the file said: header, cross-reference data, and how well they could be read.
struct FileStructure {
  // As in "%PDF-1.7".
  std::string header;
  // Bytes before the header. Offsets in the file count from the header.
  std::uint64_t header_offset = 0;
  // The number that follows the header: that of a linearization dictionary, if there is one.
  std::uint32_t first_obj_num = 0;
  bool uses_xref_streams = false;
  // The cross-reference data come from a scan of the whole file.
  bool repaired = false;
};

// Images that wait for the save to be compressed; see PDF/Image/ImageQueue.h.
class IImageQueue {
public:
  virtual ~IImageQueue() = default;
  virtual void Compress() = 0;
  // The target of an indirect object goes away.
  virtual void Forget(const Obj& obj) = 0;
};

// The state behind a document.
//
// Locks are taken in this order: document lock, global resource mutex, object mutex, table mutex.
class DocImpl {
public:
  // Opens a file, repairing it when needed. The owner sees this document from the start.
  DocImpl(SDFDoc& owner, std::unique_ptr<Filters::Filter> input, bool check_pages, std::uint32_t pdfa_level);
  // A new document.
  explicit DocImpl(SDFDoc& owner);
  ~DocImpl();
  DocImpl(const DocImpl&) = delete;
  DocImpl& operator=(const DocImpl&) = delete;

  SDFDoc& GetOwner() const { return m_owner; }
  const FileStructure& GetFileStructure() const { return m_structure; }
  FileStructure& GetFileStructure() { return m_structure; }

  // The catalog.
  Obj* GetRoot() const;
  // A dictionary, or the stream that held the newest cross-reference data.
  Obj* GetTrailer() const;
  // Null unless the file as a whole is linearized.
  Obj* IsLinearized();
  Obj* GetHintStream();

  const UString& GetFileName() const { return m_file_name; }
  void SetFileName(const UString& path);
  std::uint64_t GetFileSize() const;
  bool IsModified() const;

  // --- Objects

  // Entry 0 for a number that isn't in use.
  Indirect* GetObj(std::uint32_t obj_num) const;
  // Makes a direct object an indirect one, reusing a free number when there is one. Without an object the
  // entry stays empty until SetTarget.
  Indirect* AddObj(Obj* obj);
  void FreeObj(Indirect* entry);
  // Reads the entry's object from the file. Callers hold the object mutex.
  void LoadObj(Indirect& entry);
  // For an entry that doesn't lead to its object: looks for the object in the whole file. Callers hold the
  // object mutex.
  bool FindLostObj(Indirect& entry);
  // Where a scan of the whole file finds the objects, by number.
  const std::vector<std::uint64_t>& FindOffsets();
  // Exchanges what two object numbers stand for.
  void Swap(std::uint32_t first, std::uint32_t second);
  // Exchanges the numbers of two objects.
  void SwapXRefEntries(std::uint32_t first, std::uint32_t second);
  void ClearMarks();
  XRefTable& GetXRefTable() { return m_xref; }
  const XRefTable& GetXRefTable() const { return m_xref; }

  // Objects that reading code needs in every document. They aren't part of the file.
  Indirect* GetDefaultFontObj();
  Indirect* GetTempPageObj();

  // Counts from 1; 0 when the object is no page of the document.
  int GetPageNum(const Obj& page);

  Obj* ImportObj(const Obj* obj, bool deep);
  std::list<Obj*> ImportObjs(const std::list<Obj*>& objs, const std::set<Obj*>* skipped);
  std::list<Obj*> ImportObjs(const std::list<Obj*>& objs,
                             const std::map<Obj*, std::set<Obj*>>* skipped_below);
  std::list<Obj*> ImportObjs(const std::list<Obj*>& objs, ImportObjClonerBase& cloner);

  // --- Locks

  void Lock();
  bool TryLock(std::int32_t milliseconds);
  void Unlock();
  void LockRead();
  bool TryLockRead(std::int32_t milliseconds);
  void UnlockRead();
  // How many exclusive levels are held.
  int GetLockCount() const { return m_lock_count; }
  // Guards loading objects and replacing them.
  std::recursive_mutex& GetObjectMutex() const { return m_object_mutex; }

  // --- Encryption

  struct SecurityInfo {
    Obj* encrypt_dict;
    std::string filter;
    int version;
    // In bits.
    int key_length;
  };
  // None when the document isn't encrypted.
  std::optional<SecurityInfo> GetDocSecHdlrInfo() const;
  bool IsEncrypted() const;
  // The file is encrypted and no password opened it yet: its contents are ciphertext, and a save must not
  // take them for anything else.
  bool IsLocked() const { return m_locked; }
  // Throws for such a document: its pages would look empty.
  void RequireUnlocked() const;
  // True, also when the document isn't encrypted; throws when the password is wrong.
  bool InitStdSecurityHandler(std::span<const std::uint8_t> password);
  // False when it is wrong.
  bool TryPassword(std::span<const std::uint8_t> password);
  // Tries the registered handler. Quietly, only the standard one, and a failure is a return value.
  bool InitSecurityHandler(void* custom_data, bool quiet);
  // What saving encrypts with, null for nothing.
  SecurityHandler* GetSecurityHandler() const { return mp_security_handler.get(); }
  void SetSecurityHandler(std::unique_ptr<SecurityHandler> handler);
  // What the present file is deciphered with, null for nothing.
  SecurityHandler* GetFileSecurityHandler() const { return mp_file_security_handler.get(); }
  // After a save the file is enciphered as the document is.
  void CommitSecurityHandler();
  // Whether strings being written are enciphered, or at least written in hexadecimal.
  bool EncryptsStrings() const { return m_encrypt_strings; }
  bool WritesHexStrings() const { return m_hex_strings; }
  // Keeps the pending signatures of the document.
  SignatureRegistry& GetSignatureRegistry() { return *mp_signatures; }

  // --- The file and its storage

  // What the document reads from; null for a new one.
  Filters::Filter* GetInput() const { return mp_input.get(); }
  // The download that the document's pages come from, if they are still arriving: its input, or one that
  // fills a document which has none.
  IDownload* GetDownload() const { return mp_filling_download ? mp_filling_download : mp_input_download; }
  void SetFillingDownload(IDownload* download) { mp_filling_download = download; }
  ObjParser* GetObjParser() const { return mp_obj_parser.get(); }
  // Bounds what damaged strings and streams of the present input may cost.
  OverlapGuard& GetOverlapGuard() const { return *mp_overlap_guard; }
  // An independent view of the input; null for a new document.
  std::unique_ptr<Filters::Filter> CreateInputIterator() const;
  // Reads from another file from now on, or from none. Loaded objects stay.
  void ReOpen(std::unique_ptr<Filters::Filter> input);
  // Holds the data of new streams while disk caching is enabled; otherwise they stay in memory. A document
  // starts with the default.
  TempFile& GetTempFile() { return *mp_temp_file; }
  void EnableDiskCaching(bool enabled) { m_disk_caching = enabled; }
  bool IsDiskCachingEnabled() const { return m_disk_caching; }
  static bool IsDiskCachingEnabledByDefault() { return s_disk_caching; }
  static void SetDiskCachingEnabledByDefault(bool enabled) { s_disk_caching = enabled; }

  // --- Saving

  void Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  std::span<const std::uint8_t> Save(std::uint32_t flags, ProgressMonitor* progress, const char* header);
  void Save(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  void Save2(std::unique_ptr<Filters::Filter> output, std::uint32_t flags, ProgressMonitor* progress,
             const char* header);
  // Writes the document as it is now, and changes nothing: the next save has the same to write. The output
  // must know its position.
  void SaveCopy(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  // Whether an update can be appended to the present file.
  bool CanSaveIncrementally() const;
  // For content that was taken out and must not reach a file again: until a save succeeds, each is a full one
  // that leaves out unused objects.
  void RequirePurge() { m_must_purge = true; }
  // The fonts that the kit made for this document, by their keys. The catalog has them while the document is
  // open, and no file does. Without `create` null when there are none.
  Obj* GetLibraryFonts(bool create);
  // Cuts them down to the codes in use, and drops their working entries. A save passes its edits, so that it
  // can take this back.
  void FinalizeLibraryFonts();
  void FinalizeLibraryFonts(Obj& catalog, SaveEdits& edits);
  // Null until an image is queued.
  std::unique_ptr<IImageQueue>& GetImageQueue() { return mp_image_queue; }
  // Gives the queued images their final form, which stays also when the save fails.
  void CompressJBIG2Images() {
    if (mp_image_queue) mp_image_queue->Compress();
  }
  // The catalog has these while the document is open, and no file does.
  static constexpr const char* s_private_key = "__lumora_private";
  // The save under way collects its changes here; null otherwise.
  SaveRecord* GetSaveRecord() const { return mp_save_record; }

  // --- Caches

  CacheInvalidator& GetCacheInvalidator() { return *mp_cache_invalidator; }
  DocCacheSet& GetCacheSet() { return *mp_cache_set; }
  // The display cache, which is made on the first call. Defined with its class.
  PDF::DispCache& CreateTempCache();
  TreeOrder& GetTreeOrder() { return m_tree_order; }
  PDF::PageTreeCache& GetPageTreeCache() { return *mp_page_tree_cache; }
  PDF::OutlineLoops& GetOutlineLoops() { return *mp_outline_loops; }
  SharedResourceRegistry& GetSharedResources() { return *mp_shared_resources; }
  DecodedStreamCache& GetDecodedStreams() { return *mp_decoded_streams; }
  // 0 when PDF/A doesn't matter.
  std::uint32_t GetPDFALevel() const { return m_pdfa_level; }
  PDF::PDFA::PDFAComplianceImpl& GetPDFAErrors() { return *mp_pdfa_errors; }

private:
  friend class DocWriter;  // the savers
  friend class SDFLinarDoc;
  friend class ObjParser;

  DocImpl(SDFDoc& owner, std::uint32_t pdfa_level);
  // Defined with their classes.
  std::shared_ptr<PDF::PageTreeCache> MakePageTreeCache();
  std::shared_ptr<PDF::OutlineLoops> MakeOutlineLoops();
  // False when the file must be repaired.
  bool ReadStructure(bool check_pages);
  bool IsCatalogInPlace() const;
  void EraseDanglingTrailerEntries();
  void SetInput(std::unique_ptr<Filters::Filter> input);
  void Rebuild();
  // Once the file can be deciphered.
  void FinishRebuild();
  void InstallSecurityHandler(std::unique_ptr<SecurityHandler> handler);
  void DecipherLoadedObjs();
  Indirect* TakeFreeEntry();
  std::list<Obj*> ImportObjHelper(const std::list<Obj*>& objs, ImportObjClonerBase& cloner,
                                  const SDFDoc* src_doc);
  bool IsSecurityChanged() const;
  // Defined with the fonts.
  static void CompleteLibraryFonts(const Obj& fonts, SaveEdits& edits);
  void SaveToFile(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  bool SaveAsNewVersion(const UString& path, std::uint32_t flags, ProgressMonitor* progress,
                        const char* header);
  void SaveInPlace(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  std::span<const std::uint8_t> SaveToMemory(std::uint32_t flags, ProgressMonitor* progress,
                                             const char* header);
  void SaveThroughMemory(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress,
                         const char* header);
  void WriteCopy(Filters::Filter& output, std::uint32_t flags, ProgressMonitor* progress, const char* header);
  // Tells those who keep an entry's object that it goes away.
  void ForgetObj(Indirect* entry);

  SDFDoc& m_owner;
  FileStructure m_structure;
  UString m_file_name;
  std::uint32_t m_pdfa_level = 0;
  std::unique_ptr<PDF::PDFA::PDFAComplianceImpl> mp_pdfa_errors;
  std::unique_ptr<CacheInvalidator> mp_cache_invalidator;
  TreeOrder m_tree_order{*mp_cache_invalidator};

  mutable std::recursive_mutex m_object_mutex;
  Common::RecursiveSharedMutex m_lock;
  std::atomic<int> m_lock_count = 0;

  static inline std::atomic<bool> s_disk_caching = true;
  bool m_disk_caching = s_disk_caching;
  std::unique_ptr<TempFile> mp_temp_file;
  std::unique_ptr<Filters::Filter> mp_input;
  // The same, if it is a download.
  IDownload* mp_input_download = nullptr;
  // Null, or alive until it says otherwise.
  IDownload* mp_filling_download = nullptr;
  XRefTable m_xref{*this};
  std::unique_ptr<OverlapGuard> mp_overlap_guard;
  std::unique_ptr<ObjParser> mp_obj_parser;
  // Where objects really are, once somebody missed one.
  std::optional<std::vector<std::uint64_t>> m_found_offsets;
  // Found by a repair, and unreadable until a password comes.
  std::vector<std::uint32_t> m_unread_obj_streams;
  std::unique_ptr<SharedResourceRegistry> mp_shared_resources;
  std::unique_ptr<DecodedStreamCache> mp_decoded_streams;
  std::unique_ptr<DocCacheSet> mp_cache_set;
  std::unique_ptr<SignatureRegistry> mp_signatures;
  std::unique_ptr<IImageQueue> mp_image_queue;
  // These pointers delete what this layer doesn't know.
  std::shared_ptr<PDF::PageTreeCache> mp_page_tree_cache;
  std::shared_ptr<PDF::OutlineLoops> mp_outline_loops;

  std::unique_ptr<SecurityHandler> mp_file_security_handler;
  std::unique_ptr<SecurityHandler> mp_security_handler;
  bool m_locked = false;
  bool m_encrypt_strings = false;
  bool m_hex_strings = false;
  // A private dictionary that came with the file may hold anything.
  bool m_made_private_dict = false;
  bool m_must_purge = false;
  SaveRecord* mp_save_record = nullptr;
  // Of the save that the present file comes from, if its copy to the user's file failed; otherwise 0.
  std::uint32_t m_last_save_flags = 0;
};

// Whether a viewer finds anything below the node of a page tree, or that it is a page. An empty tree will do.
bool LeadsToPages(const Obj& node);

}  // namespace flx::SDF
