#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "Filters/FilterWriter.h"
#include "SDF/SaveRecord.h"
#include "SDF/Write/ObjLoader.h"
#include "SDF/Write/ObjStreams.h"
#include "SDF/Write/Renumbering.h"
#include "SDF/Write/SaveEdits.h"

namespace flx::SDF {
class Dict;
class DocImpl;
class ProgressMonitor;

// Refuses to go on with, or to write over, a file that others have changed.
void CheckUnchanged(bool is_unchanged);

// Writes a document for one save. Where to, and what becomes of the file, is the business of the document's
// Save functions. Without UpdateDocument the document ends as it was.
class DocWriter {
public:
  // Throws when the flags ask for what can't be done. An incremental save that isn't possible becomes a full
  // one.
  DocWriter(DocImpl& doc, std::uint32_t flags, ProgressMonitor* progress);
  DocWriter(const DocWriter&) = delete;
  DocWriter& operator=(const DocWriter&) = delete;
  ~DocWriter();

  // Whether nothing changed since the file was read. The output is a copy of that.
  bool IsCopy() const { return m_is_copy; }
  // Whether the output must hold the present file, see CopyInput, before the changes are written behind it.
  bool IsIncremental() const { return m_incremental; }
  void CopyInput(Filters::Filter& output) const;
  // Writes from the output's position on, and flushes. A document without changes is copied.
  void WriteDocument(Filters::Filter& output, const char* header);
  // Fills in the signatures. Both filters lead to the finished file; the input must not have read it yet.
  void CompleteSignatures(Filters::Filter& input, Filters::Filter& output);
  // Once the file is in its place: the objects of the document are now where they were written.
  void UpdateDocument();

  // --- Parts of a file, each written at the writer's position and entered into the record

  Filters::FilterWriter& GetWriter() { return m_writer; }
  SaveRecord& GetRecord() { return *m_record; }
  const ObjLoader& GetLoader() const { return *m_loader; }
  // In page order, as the tree has them.
  const std::vector<Obj*>& GetPages() const { return m_pages; }
  std::vector<Obj*>& GetPages() { return m_pages; }
  // An object that can't be read becomes null.
  void WriteIndirectObject(Indirect& obj);
  // The number of bytes that it writes, found without reading the data of streams.
  std::uint64_t MeasureIndirectObject(Indirect& obj);
  void WriteObjStream(const ObjStream& stream);
  // A stream that is made for the file, with a number of the record.
  void WriteFileStream(std::uint32_t obj_num, Dict& dict, std::span<const std::uint8_t> data);
  void WriteHeader(const char* header);

  // --- For files in another order. Without them the document would know less than its file.

  DocImpl& GetDoc() const { return m_doc; }
  bool WritesXRefStream() const { return m_writes_xref_stream; }
  // Null for a document that isn't encrypted.
  const Indirect* GetEncryptDict() const { return mp_encrypt_dict; }
  // Keeps what is changed in the document before anything is written.
  SaveEdits& GetEdits() { return m_edits; }
  // Begins to report objects as done, and reports the next one.
  void StartSteps();
  void Step();
  // From now on every object is written under its new number; see Renumbering. All must be loaded, and the
  // record starts again.
  void Renumber(std::vector<Indirect*> objs);
  // Where a reader starts: at the cross-reference data for the whole file, and the first object.
  void SetStart(std::uint64_t xref_offset, std::uint32_t first_obj_num);

private:
  void CheckPageTree() const;
  void PrepareTrailerForSave();
  void PrepareCatalog(Obj& catalog);
  void PrepareEncryption(Obj& trailer);
  void CorrectKeyLength(Obj& encrypt_dict, int key_bits);
  // Also mends the tree that leads to them. If nobody needs their order, a sound tree is left alone, so that
  // no page is kept in memory. Defined with the pages.
  void FindPages(bool needs_order);
  void FlagDanglingRefs();
  Obj* FindCatalog() const;

  void WriteObjects(const char* header);
  void RemoveUnused();
  void ReuseOldStreams();
  std::vector<ObjStream> AssembleObjectStreams();
  void WriteBody();
  // False when there is nothing to write for the object but "null".
  bool WriteTarget(Filters::FilterWriter& writer, const Indirect& obj, bool only_measure);
  void CheckData(const Indirect& stream);
  void WriteDefinition(Filters::FilterWriter& writer, const Indirect& obj, bool only_measure);
  void WriteXRefAndTrailer();

  DocImpl& m_doc;
  const std::uint32_t m_flags;
  ProgressMonitor* const mp_progress;
  bool m_is_copy;
  bool m_incremental;
  // Every object goes into the output: in a full save, and in an update of a file whose cross-reference data
  // are damaged.
  bool m_writes_all;
  bool m_writes_xref_stream;
  // An update with nothing to say adds no byte, or signatures would no longer cover the whole file.
  bool m_is_empty_update;
  bool m_linearized = false;

  SaveEdits m_edits;
  Indirect* mp_encrypt_dict = nullptr;
  // That of the present file, when the new one doesn't need it.
  Indirect* mp_old_encrypt_dict = nullptr;
  std::vector<Obj*> m_pages;
  std::optional<ObjLoader> m_loader;
  std::optional<Renumbering> m_renumbering;
  std::optional<SaveRecord> m_record;

  Filters::FilterWriter m_writer;
  std::uint64_t m_header_offset = 0;
  std::uint64_t m_xref_offset = 0;
  std::uint32_t m_first_obj_num = 0;
  bool m_has_checked_data = false;
  std::uint64_t m_checked_bytes = 0;
  std::string m_header;
};

}  // namespace flx::SDF
