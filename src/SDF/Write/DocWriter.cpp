/*
 * Writes a document for one save: as a copy of its input, as an update behind the present file, or
 * as a whole new file, which may be linearized. The constructor chooses the mode, prepares
 * trailer, catalog and encryption dictionary, and makes the record of where objects go.
 * WriteDocument then writes the objects and, from that record, the cross-reference data.
 * CompleteSignatures comes after it, and UpdateDocument last, to carry the record over to the
 * document and keep the edits. For a copy neither loader nor record exists.
 */
#include "SDF/Write/DocWriter.h"

#include <algorithm>
#include <array>
#include <string>

#include "Common/Exception.h"
#include "Filters/CountFilter.h"
#include "Filters/FilterReader.h"
#include "Filters/IFallible.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MappedFile.h"
#include "SDF/Damage.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Security/StdSecurityHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/Values.h"
#include "SDF/Write/AppendedInput.h"
#include "SDF/Write/XRefWriter.h"
#include "SDF/WrongPassword.h"

namespace flx::SDF {

namespace {

// Small files can hold gigabytes.
constexpr std::uint64_t s_max_checked_bytes = 1 << 29;

// Null also for one that can't be read, where SDF::FindDict throws.
Obj* FindReadableDict(const Obj& dict, const Name& key) {
  try {
    Obj* const value = dict.FindObj(key);
    return value && value->IsDict() ? value : nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

// A type that is given by reference counts as no match.
bool HasType(const Obj& dict, StdName type) {
  const Obj* const value = FindUnloaded(dict, e_Type);
  return value && !value->IsIndirect() && IsNamed(value, StdNameTable::GetText(type));
}

// Object streams and cross-reference data describe a file and not its document.
bool BelongsToFile(const Obj& target) {
  return target.IsStream() && (HasType(target, e_ObjStm) || HasType(target, e_XRef));
}

// Up to revision 4, and perhaps in handlers of others, the file identifier is a part of the key.
bool NeedsPresentID(const SecurityHandler* handler) {
  // Without encryption, or with a changed handler, no present key depends on the identifier.
  if (!handler || handler->IsChanged()) return false;
  const auto* const std_handler = dynamic_cast<const StdSecurityHandler*>(handler);
  return !std_handler || std_handler->GetRevision() <= 4;
}

// The bits of the key that readers must find; 0 when the writer doesn't know.
int GetKeyBits(const SecurityHandler& handler) {
  const auto* const std_handler = dynamic_cast<const StdSecurityHandler*>(&handler);
  if (!std_handler) return 0;
  const SecurityHandler* const crypt_handler = std_handler->GetStreamCryptHandler();
  // The handler for streams takes precedence if there is one. A key of 16 bytes gives 128.
  return 8 * (crypt_handler ? crypt_handler : std_handler)->GetKeyByteLength();
}

// Sets a flag while it lives.
class FlagScope {
public:
  FlagScope(bool& flag, bool value) : m_flag(flag) { m_flag = value; }
  FlagScope(const FlagScope&) = delete;
  FlagScope& operator=(const FlagScope&) = delete;
  // The flag ends as false and not as its former value, so scopes for the same flag can't be
  // nested.
  ~FlagScope() { m_flag = false; }

private:
  bool& m_flag;
};

// Comes before all else that a save does, which would see placeholders for pages.
DocImpl& CompleteDownload(DocImpl& doc) {
  if (IDownload* const download = doc.GetDownload()) download->CompleteDocument();
  return doc;
}

}  // namespace

// --- Preparation

void CheckUnchanged(bool is_unchanged) {
  // Perhaps the same app, through another document.
  FLX_CHECK(is_unchanged,
            Common::FailureText("Another program has changed the file",
                                "It has changed since the document was opened, so save to another path"));
}

// The initializers build on each other in the order of the members: m_is_copy needs m_flags,
// m_incremental needs m_is_copy, and the next ones need m_incremental. A document that must be
// purged gets SaveRemoveUnused added, so even a call with flags 0 is then a copy only if the last
// save had the same flags.
DocWriter::DocWriter(DocImpl& doc, std::uint32_t flags, ProgressMonitor* progress)
    : m_doc(CompleteDownload(doc)),
      m_flags(doc.m_must_purge ? flags | SaveRemoveUnused : flags),
      mp_progress(progress),
      m_is_copy(doc.mp_input && !doc.IsModified() && (m_flags == 0 || m_flags == doc.m_last_save_flags)),
      m_incremental(!m_is_copy && (flags & SaveIncremental) && !(flags & SaveLinearized) &&
                    doc.CanSaveIncrementally()),
      m_writes_all(!m_incremental || doc.m_xref.GetLastXRefOffset() == 0),
      m_writes_xref_stream(m_incremental ? doc.m_structure.uses_xref_streams
                                         : !(flags & SaveNoObjectStreams)),
      m_is_empty_update(!m_writes_all && !(flags & SaveRemoveUnused) && !doc.IsModified() &&
                        !doc.mp_signatures->HasPending()),
      m_edits(doc) {
  // A copy passes on the bytes as they are, so it works for a locked document too.
  FLX_CHECK_AS(WrongPassword, m_is_copy || !doc.IsLocked(), "Document authorization failed.");
  // Writing all objects means to decipher them first.
  const auto* const handler = dynamic_cast<const StdSecurityHandler*>(doc.GetFileSecurityHandler());
  constexpr const char* need = "The attachments need a password, unless the changes are appended to the file";
  FLX_CHECK_AS(WrongPassword, m_is_copy || !m_writes_all || !handler || handler->HasAllKeys(),
               Common::FailureText(need, need));
  const bool wants_update = (flags & SaveIncremental) && (flags & SaveAppendOnly);
  // SaveIncremental alone falls back to a full save. Together with SaveAppendOnly that fallback is
  // an error.
  FLX_CHECK(m_is_copy || m_incremental || !wants_update, "The changes can't be appended to the present file");
  doc.m_xref.Merge();
  if (m_writes_all && !doc.IsLocked() && (!m_is_copy || doc.m_structure.repaired)) CheckPageTree();
  if (m_is_copy) return;
  doc.CompressJBIG2Images();
  doc.m_hex_strings = (flags & SaveHexStrings) != 0;
  doc.mp_signatures->BeginSave(m_incremental);
  if (!m_is_empty_update) PrepareTrailerForSave();
  if (!m_writes_all && !m_is_empty_update) FlagDanglingRefs();
  if (!m_incremental) FindPages(m_writes_xref_stream || (flags & SaveLinearized));
  if (flags & SaveLinearized) m_linearized = doc.GetOwner().LinO(*this);
  // Looking for pages may have added objects.
  doc.m_xref.Merge();
  // Loader and record come after the last step that can add objects, because the record is built
  // from the table.
  m_loader.emplace(doc.m_xref);
  // A linearized file gets a table of its own.
  m_record = m_linearized ? SaveRecord(1) : SaveRecord(doc.m_xref);
  doc.mp_save_record = &*m_record;
}

// The pointer leads into m_record, which ends with this object.
DocWriter::~DocWriter() { m_doc.mp_save_record = nullptr; }

Obj* DocWriter::FindCatalog() const { return FindReadableDict(*m_doc.GetTrailer(), e_Root); }

// Damage elsewhere costs an object. Without the catalog or the page tree the new file would be empty.
void DocWriter::CheckPageTree() const {
  // A file that was cut off may have lost either.
  const bool must_have_pages = m_doc.m_structure.repaired && !m_doc.m_structure.header.starts_with("%FDF");
  // In a sound file a catalog without a Pages entry passes, but one whose entry leads to no
  // dictionary throws. In a repaired file, other than FDF, the entry must exist and also lead to
  // pages.
  const bool has_catalog = FindUnloaded(*m_doc.GetTrailer(), e_Root) != nullptr;
  const Obj* const pages = has_catalog ? m_doc.GetRoot()->FindObj(e_Pages) : nullptr;
  const bool names_pages = has_catalog && FindUnloaded(*m_doc.GetRoot()->GetDirect(), e_Pages);
  const bool has_pages = pages && pages->IsDict() && (!must_have_pages || LeadsToPages(*pages));
  FLX_CHECK(has_pages || !(must_have_pages || names_pages), "The page tree can't be read");
}

void DocWriter::PrepareTrailerForSave() {
  Obj& trailer = *m_doc.GetTrailer();
  if (Obj* const catalog = FindCatalog()) PrepareCatalog(*catalog);
  // If the present key depends on the identifier, a missing one isn't made up, since readers would
  // then derive another key.
  if (!trailer.FindObj(e_ID) && !NeedsPresentID(m_doc.GetSecurityHandler())) {
    // Noted before the change, as with the other edits here, so that the document can go back to
    // its old state if UpdateDocument is never called.
    m_edits.Remember(trailer, e_ID);
    std::array<std::uint8_t, 16> id;
    m_doc.GetOwner().GenerateFileID(id);
    Obj* const ids = trailer.PutArray(e_ID);
    ids->PushBackString(id);
    ids->PushBackString(id);
  }
  PrepareEncryption(trailer);
}

void DocWriter::PrepareCatalog(Obj& catalog) {
  m_doc.FinalizeLibraryFonts(catalog, m_edits);
  // They grant rights for a file that nobody changed.
  if (Obj* const preferences = FindReadableDict(catalog, e_ViewerPreferences))
    m_edits.Erase(*preferences, e_Rights);
  if (Obj* const permissions = FindReadableDict(catalog, e_Perms)) m_edits.Erase(*permissions, e_UR3);

  Obj* const form = m_doc.mp_signatures->HasPending() ? FindReadableDict(catalog, e_AcroForm) : nullptr;
  const Obj* const flags = form ? form->FindObj(e_SigFlags) : nullptr;
  // In the PDF standard the two lowest bits say that signatures exist and that the file may only
  // be appended to. If both are set already, the form isn't touched and needn't be written again.
  if (!form || (flags && flags->IsNumber() && flags->GetNumber() == 3)) return;
  m_edits.Remember(*form, e_SigFlags);
  form->PutNumber(e_SigFlags, 3);
}

void DocWriter::PrepareEncryption(Obj& trailer) {
  SecurityHandler* const handler = m_doc.GetSecurityHandler();
  // Looks at the entry itself and not at what it refers to, as the object number is needed to free
  // the dictionary later.
  Obj* const old_dict = const_cast<Obj*>(FindUnloaded(trailer, e_Encrypt));
  // Taken as obsolete until the handler turns out to use the same object. What remains in
  // mp_old_encrypt_dict is freed by WriteBody, also when the document is no longer encrypted.
  if (old_dict && old_dict->IsIndirect()) mp_old_encrypt_dict = static_cast<Indirect*>(old_dict);
  if (!handler) return m_edits.Erase(trailer, e_Encrypt);

  if (handler->IsChanged()) {
    m_edits.Remember(trailer, e_Encrypt);
    m_edits.Remember(trailer, e_ID);
  }
  // Entry 0 holds the first free number as its offset. Both values must be read before
  // FillEncryptDict, which may add an object. With 50 entries and 12 as the first free number, a
  // dictionary numbered 50 or 12 is new, while 30 was there before.
  const std::uint64_t first_free = m_doc.m_xref.Find(0)->GetOffset();
  const std::size_t first_new = m_doc.m_xref.Size();
  Obj* const dict = handler->FillEncryptDict(m_doc.GetOwner());
  if (dict && m_writes_all) CorrectKeyLength(*dict, GetKeyBits(*handler));
  // A direct dictionary is written as a part of the trailer and has no number to keep track of.
  if (!dict || !dict->IsIndirect()) return;
  mp_encrypt_dict = static_cast<Indirect*>(dict);
  if (mp_encrypt_dict == mp_old_encrypt_dict) mp_old_encrypt_dict = nullptr;
  // Handlers of apps may return one of their own.
  const std::uint32_t obj_num = mp_encrypt_dict->GetObjNum();
  if (obj_num >= first_new || obj_num == first_free) m_edits.RememberAdded(*mp_encrypt_dict);
}

// Some writers count in bytes or leave the length out, and then not all readers find the key.
void DocWriter::CorrectKeyLength(Obj& encrypt_dict, int key_bits) {
  constexpr int default_bits = 40;
  const Obj* const length = encrypt_dict.FindObj(e_Length);
  // A 128-bit key whose dictionary says 16 gets 128. A missing length counts as 40, so a 40-bit
  // key needs no entry.
  if (key_bits == 0 || key_bits == (length && length->IsNumber() ? length->GetNumber() : default_bits))
    return;
  m_edits.Remember(encrypt_dict, e_Length);
  encrypt_dict.PutNumber(e_Length, key_bits);
}

// An update leaves the old objects as they are, and a reference of theirs to a number that the file doesn't
// have would catch the new object with that number. So those are written again, with null in its place.
void DocWriter::FlagDanglingRefs() {
  // Beyond this only what is loaded anyway is looked at: updates are chosen for being quick on large files.
  constexpr std::size_t max_searched_objs = 20000;
  XRefTable& table = m_doc.m_xref;
  const Indirect* const last = table.FindMade(table.Size() - 1);
  // Numbers that the file lacks lie beyond its table. Unless the last entry is new, none of them
  // has been given out.
  if (!last || !last->IsNew()) return;
  const bool searches = table.Size() <= max_searched_objs;
  const ObjLoader loader(table);
  for (std::size_t i = 1; i < table.Size(); ++i) {
    Indirect* const entry = searches ? table.Find(i) : table.FindMade(i);
    if (!entry || entry->IsFree() || (searches && !loader.Load(*entry))) continue;
    // Equality counts as well, because the cross-reference stream of the update may take the next
    // number. With entries 0 to 49 that is 50.
    if (entry->GetDanglingRef() != 0 && entry->GetDanglingRef() <= table.Size()) entry->SetModified(true);
    loader.Release(*entry);
  }
}

// --- What is written

void DocWriter::RemoveUnused() {
  // Everything that can be reached from the trailer is marked. The rest becomes free in the record
  // only, so the document itself stays whole until UpdateDocument.
  const std::vector<bool> marks = MarkReferenced(*m_doc.GetTrailer(), *m_loader, *m_record);
  std::vector<bool> keeps(marks);
  if (!m_writes_all) {
    // Objects that the update leaves alone stay in their streams.
    for (std::size_t i = 0; i < marks.size(); ++i) {
      // For a compressed entry, offset is the number of the stream that holds it. If entry 7 lies
      // in stream 12, object 12 is kept although no reference leads to it.
      const SaveRecord::Entry& entry = m_record->GetAt(i);
      if (entry.type == Indirect::e_compressed && entry.offset < keeps.size()) keeps[entry.offset] = true;
    }
  }
  // Entry 0 heads the list of free entries and is left out.
  for (std::uint32_t i = 1; i < keeps.size(); ++i)
    if (!keeps[i] && m_record->GetAt(i).type != Indirect::e_free) m_record->Free(i);
}

// The numbers of the old file's own streams serve the new ones, or the table would grow with each save.
void DocWriter::ReuseOldStreams() {
  // Collects candidates in two ways: streams that compressed entries name as their container, and
  // the object that sits at the offset of the last cross-reference data.
  std::vector<bool> is_stream(m_record->Size());
  for (std::size_t i = 1; i < m_record->Size(); ++i) {
    const Indirect* const entry = m_doc.m_xref.FindInUse(i);
    if (!entry) continue;
    if (entry->GetField1() == Indirect::e_compressed && entry->GetOffset() < is_stream.size())
      is_stream[entry->GetOffset()] = true;
    if (entry->GetField1() == Indirect::e_in_use && entry->GetOffset() == m_doc.m_xref.GetLastXRefOffset())
      is_stream[i] = true;
  }
  std::vector<std::uint32_t> reusable;
  for (std::size_t i = is_stream.size(); i-- > 1;) {
    const Indirect* const entry = is_stream[i] ? m_doc.m_xref.Find(i) : nullptr;
    // WriteFileStream writes generation 0, so only a number with that generation can serve again.
    if (!entry || entry->GetField1() != Indirect::e_in_use || entry->GetGenNum() != 0) continue;
    // Damaged tables name other objects.
    const Obj* const target = m_loader->Load(*entry);
    if (target && BelongsToFile(*target)) reusable.push_back(static_cast<std::uint32_t>(i));
  }
  m_record->SetReusable(std::move(reusable));
}

std::vector<ObjStream> DocWriter::AssembleObjectStreams() {
  Obj* const catalog = FindCatalog();
  // Without streams the objects are left to WriteBody, which writes them one by one.
  if (!catalog || !catalog->FindObj(e_Pages)) return {};
  ObjStreamVisitor visitor(*m_loader, *m_record);
  // Readers look for these in the file itself.
  for (const Obj* const page : m_pages)
    if (page->IsIndirect()) visitor.Mark(page->GetObjNum());
  // Object streams are enciphered, and this dictionary is needed to decipher them.
  if (mp_encrypt_dict) visitor.Mark(mp_encrypt_dict->GetObjNum());
  if (m_doc.mp_signatures->HasPending())
    for (std::uint32_t i = 1; i < m_record->Size(); ++i)
      if (const Indirect* const entry = m_doc.m_xref.FindMade(i);
          entry && m_doc.mp_signatures->IsPending(*entry))
        visitor.Mark(i);

  // These trees are visited before the pages, each finished before the next begins, so that what
  // they hold is grouped apart from the content of pages.
  for (const StdName key : {e_Outlines, e_StructTreeRoot, e_Names, e_Pages, e_PageLabels, e_Info}) {
    const Obj* const value = FindUnloaded(*catalog, key);
    if (!value) continue;
    const_cast<Obj*>(value)->Accept(visitor);
    visitor.Finish();
  }
  visitor.GetGroups().NewGroup();
  // The objects of a page share streams, so that a viewer unpacks little to show it.
  for (Obj* const page : m_pages) {
    // Goes to the dictionary behind the reference, as the number of the page itself has been
    // marked above.
    page->GetDirect()->Accept(visitor);
    visitor.Finish();
  }
  return visitor.GetGroups().Flush();
}

// --- Writing

void DocWriter::CopyInput(Filters::Filter& output) const {
  // An app may have emptied the stream that it comes from, and an update alone is no document.
  FLX_CHECK(m_doc.m_xref.GetLastXRefOffset() <= m_doc.GetFileSize(), "The file of the document was cut off");
  // An iterator has its own position, so the document's input stays where it is.
  const std::unique_ptr<Filters::Filter> input = m_doc.CreateInputIterator();
  input->Seek(0, Filters::Filter::e_begin);
  Filters::FilterReader reader(*input);
  Filters::FilterWriter writer(output);
  const std::uint64_t start = writer.Tell();
  writer.WriteFilter(reader);
  // Input that ends early shows up as a short count: 900 bytes from a file of 1000 throw. The
  // start is subtracted because the output may already hold something.
  FLX_CHECK(writer.Tell() - start == m_doc.GetFileSize(), "Error reading from the file");
}

void DocWriter::WriteDocument(Filters::Filter& output, const char* header) {
  m_writer = Filters::FilterWriter(output);
  if (m_is_copy)
    CopyInput(output);
  else if (m_linearized)
    m_doc.GetOwner().WriteLinearized(*this, header);
  else
    WriteObjects(header);
  // Flushed before the checks below, so that a failure to write shows first.
  m_writer.FlushAll();
  if (m_loader) m_loader->CheckReads();
  const Filters::Filter* source = m_doc.GetInput();
  // After earlier updates the mapped file lies below an AppendedInput.
  if (const auto* const appended = dynamic_cast<const AppendedInput*>(source)) source = &appended->GetFile();
  const auto* const input = dynamic_cast<const Filters::MappedFile*>(source);
  // Asked after the last read, so that a change during the save is noticed too. Inputs that aren't
  // mapped files pass.
  CheckUnchanged(!input || input->IsIntact());
}

void DocWriter::WriteObjects(const char* header) {
  // Must come before object streams are put together and bodies written, as both go by the record.
  if (m_flags & SaveRemoveUnused) RemoveUnused();
  std::vector<ObjStream> streams;
  if (m_incremental) {
    // Offsets in the update are positions in the joined file, so they hold only if the output
    // already contains all of the present one.
    FLX_CHECK(m_writer.Tell() == m_doc.GetFileSize(), "An update must follow the bytes of the present file");
    m_header_offset = m_doc.m_structure.header_offset;
    // Returns before the line break too, so that not a single byte is added.
    if (m_is_empty_update) return;
    m_writer.WriteUChar('\n');
  } else {
    if (m_writes_xref_stream) {
      // Has to precede the assembly, which can then give the old numbers to new streams.
      ReuseOldStreams();
      streams = AssembleObjectStreams();
    }
    WriteHeader(header);
  }
  WriteBody();
  for (const ObjStream& stream : streams) WriteObjStream(stream);

  // An update may turn out to have written nothing, and then it gets no cross-reference section
  // either. A full file needs one in any case.
  bool has_changes = m_writes_all;
  for (std::size_t i = 0; i < m_record->Size() && !has_changes; ++i)
    has_changes = m_record->GetAt(i).is_changed;
  if (has_changes) WriteXRefAndTrailer();
}

void DocWriter::WriteHeader(const char* header) {
  FLX_CHECK(header, "The header can't be NULL (0)");
  m_header = header;
  // An empty header means to keep the present one, if it is that of a PDF. A document that began
  // with "%FDF-1.2" gets "%PDF-1.7".
  if (m_header.empty()) {
    const std::string& present = m_doc.m_structure.header;
    m_header = present.starts_with("%PDF-") ? present : "%PDF-1.7";
  }
  // Need not be 0, as the output may hold other bytes before the header.
  m_header_offset = m_writer.Tell();
  m_writer.WriteString(m_header);
  // A comment with bytes above 127 tells transfer programs by convention that the file is binary.
  m_writer.WriteString("\r%\xE2\xE3\xCF\xD3\r\n");
}

void DocWriter::StartSteps() {
  if (!mp_progress) return;
  mp_progress->SetRange(0, m_record->Size());
  mp_progress->Start(1);
}

void DocWriter::Step() {
  if (mp_progress) mp_progress->Step();
}

void DocWriter::Renumber(std::vector<Indirect*> objs) {
  // The objects must be loaded already. The new record has one entry for each object of the list,
  // and what was recorded under old numbers is gone.
  m_loader->KeepAll();
  *m_record = SaveRecord(objs.size());
  m_renumbering.emplace(m_doc.m_xref, std::move(objs));
}

void DocWriter::SetStart(std::uint64_t xref_offset, std::uint32_t first_obj_num) {
  m_xref_offset = xref_offset;
  m_first_obj_num = first_obj_num;
}

void DocWriter::WriteBody() {
  const XRefTable& table = m_doc.m_xref;
  const bool has_changes = table.IsModified();
  bool needs_line_end = m_incremental && !m_record->GetAt(0).is_changed;
  const std::size_t size = m_record->Size();
  StartSteps();
  for (std::size_t i = 0; i < size; ++i) {
    Step();
    const SaveRecord::Entry& written = m_record->GetAt(i);
    // Entry 0 is no object, numbers beyond the table belong to streams made for the file, and a
    // changed entry has its place already. Writing the last kind here would store the object
    // twice.
    if (i == 0 || i >= table.Size() || written.is_changed || written.type == Indirect::e_free) continue;
    // An update looks only at entries that exist in memory, since one that was never made can't
    // have been modified.
    Indirect* const entry = m_writes_all ? table.Find(i) : table.FindMade(i);
    if (!entry) continue;
    const bool is_new = has_changes && entry->IsNew();
    if (!m_writes_all && !entry->IsModified() && !is_new && !m_doc.mp_signatures->IsPending(*entry)) continue;
    // An encryption dictionary that is no longer needed and objects that the edits have retired
    // get a free entry in place of a body.
    if (entry == mp_old_encrypt_dict || m_edits.IsRetired(entry)) {
      m_record->Free(static_cast<std::uint32_t>(i));
      continue;
    }
    if (needs_line_end) m_writer.WriteUChar('\n');
    needs_line_end = false;
    WriteIndirectObject(*entry);
  }
}

void DocWriter::WriteIndirectObject(Indirect& obj) {
  // Strings in the encryption dictionary stay plain, as readers need them to find the key.
  const FlagScope scope(m_doc.m_encrypt_strings, &obj != mp_encrypt_dict);
  if (m_doc.mp_signatures->WriteSignatureDict(m_writer, obj)) return;
  // Taken before the first byte, because the entry must point to the object number that opens the
  // definition.
  const std::uint64_t offset = m_writer.Tell();
  WriteDefinition(m_writer, obj, false);
  m_record->AddObj(obj, Indirect::e_in_use, offset, obj.GetGenNum());
  m_loader->Release(obj);
}

std::uint64_t DocWriter::MeasureIndirectObject(Indirect& obj) {
  // The same scope as in WriteIndirectObject, since enciphered strings can differ in length and
  // the count has to match what is written later.
  const FlagScope scope(m_doc.m_encrypt_strings, &obj != mp_encrypt_dict);
  Filters::CountFilter counter;
  Filters::FilterWriter writer(counter);
  // Signatures note their place, which the real one replaces.
  if (!m_doc.mp_signatures->WriteSignatureDict(writer, obj)) WriteDefinition(writer, obj, true);
  m_loader->Release(obj);
  return writer.Count();
}

void DocWriter::WriteDefinition(Filters::FilterWriter& writer, const Indirect& obj, bool only_measure) {
  writer.WriteUInt64(obj.GetObjNum());
  writer.WriteUChar(' ');
  writer.WriteUInt64(obj.GetGenNum());
  writer.WriteLine(" obj");
  if (!WriteTarget(writer, obj, only_measure)) {
    // With null as its catalog the new file would lead nowhere, so here the save fails instead of
    // losing one object.
    FLX_CHECK(FindUnloaded(*m_doc.GetTrailer(), e_Root) != &obj, "The page tree can't be read");
    // Makes SaveRecord::Apply unload the object, so that the document agrees with the null in its
    // file.
    m_record->SetReplaced(obj.GetObjNum());
    writer.WriteString("null");
  }
  writer.WriteString("\rendobj\r");
}

bool DocWriter::WriteTarget(Filters::FilterWriter& writer, const Indirect& obj, bool only_measure) {
  const Obj* const target = m_loader->Load(obj);
  // In a full save the old file's object streams and cross-reference streams aren't carried over.
  // Their numbers either serve new streams or end up with null.
  if (!target || (m_writes_all && BelongsToFile(*target))) return false;
  const std::uint64_t start = writer.Tell();
  try {
    // The counter takes the size as if the bytes had passed through it, and the data aren't read.
    if (only_measure && target->IsStream())
      writer.GetFilter()->Consume(static_cast<const FileStream*>(target)->GetWrittenSize());
    else
      target->Write(writer);
    if (!only_measure && target->IsStream()) CheckData(obj);
    return true;
  } catch (const Common::BadAllocException&) {
    // Lack of memory says nothing about the object, so it must not turn into null.
    throw;
  } catch (const Common::Exception&) {
    // A stream whose data can't be found shows before anything is written.
    m_loader->CheckReads();
    // Null can only replace an object of which nothing has gone out. If start was 5000 and the
    // writer is at 5300, half an object is in the output and the save has to fail.
    if (writer.Tell() != start) throw;
    if (ObjParser* const parser = m_doc.GetObjParser()) parser->NoteDamage(obj.GetObjNum(), Damage::all);
    return false;
  }
}

// Streams go into the new file as they are, damaged or not. To decode them all would double the time of a
// save, so only files that show other damage are worth it. A transfer as text shows in the first short
// stream.
void DocWriter::CheckData(const Indirect& stream) {
  constexpr std::uint64_t short_length = 4096;
  ObjParser* const parser = m_doc.GetObjParser();
  // Only data that come from the file and are encoded can show damage in this way.
  if (!parser || stream.IsNewStream() || !stream.FindObj(e_Filter)) return;
  const bool is_damaged = m_doc.m_structure.repaired || m_doc.m_found_offsets || parser->HasDamage();
  // In a file without known damage one stream of at most 4096 bytes is decoded. One of 5000 is
  // passed over without setting the flag, so a later one of 300 still gets its turn.
  if (!is_damaged && (m_has_checked_data || stream.GetRawStreamLength() > short_length)) return;
  m_has_checked_data = true;
  SkipDamage([&] {
    CheckStructureFilters(stream);
    const std::unique_ptr<Filters::Filter> data = stream.GetDecodedStream();
    // The limit counts for all streams of the save together. It is tested before each portion, so
    // the last one may go beyond it.
    for (std::uint64_t size = data->Size(); size > 0 && m_checked_bytes < s_max_checked_bytes;
         size = data->Size()) {
      m_checked_bytes += size;
      data->Consume(size);
    }
    if (Filters::HasFailed(*data) || Filters::IsCutOff(*data)) NoteDamage(stream);
  });
}

// The data must be deflated already, as only the dictionary is made here.
void DocWriter::WriteObjStream(const ObjStream& stream) {
  Dict dict;
  dict.PutName(e_Type, e_ObjStm);
  dict.PutName(e_Filter, e_FlateDecode);
  dict.PutNumber(e_N, static_cast<double>(stream.count));
  dict.PutNumber(e_First, static_cast<double>(stream.first));
  WriteFileStream(stream.obj_num, dict, stream.data);
}

void DocWriter::WriteFileStream(std::uint32_t obj_num, Dict& dict, std::span<const std::uint8_t> data) {
  // Declared outside the condition because data points into it until the stream is written.
  std::vector<std::uint8_t> enciphered;
  if (SecurityHandler* const handler = m_doc.GetSecurityHandler()) {
    const std::unique_ptr<Filters::Filter> cipher =
        handler->CreateEncryptFilter(std::make_unique<Filters::ExtBufInputFilter>(data), obj_num, 0);
    Filters::FilterReader(*cipher).ReadAll(enciphered, data.size() + 32);
    data = enciphered;
  }
  // Set after enciphering, which can make the data longer.
  dict.PutNumber(e_Length, static_cast<double>(data.size()));

  // As with other objects, the offset is that of the number that opens the definition.
  m_record->SetFileStreamOffset(obj_num, m_writer.Tell());
  m_writer.WriteUInt64(obj_num);
  m_writer.WriteLine(" 0 obj");
  dict.Write(m_writer);
  m_writer.WriteString("\rstream\n");
  m_writer.WriteBuffer(data);
  m_writer.WriteString("\nendstream\rendobj\r");
}

void DocWriter::WriteXRefAndTrailer() {
  const Obj& trailer = *m_doc.GetTrailer();
  m_xref_offset = m_writer.Tell();
  XRefSection section;
  section.header_offset = m_header_offset;
  section.only_changed = !m_writes_all;
  // An update links back to the older data, while a full file has nothing before it.
  section.previous = m_writes_all ? 0 : m_doc.m_xref.GetLastXRefOffset();
  if (m_writes_xref_stream) {
    // The stream needs its entry before the table is written, as it lists itself. With 40 entries,
    // a new number 40 makes last 40, while a reused number leaves it at 39.
    section.obj_num = m_record->AddFileStream();
    section.last = static_cast<std::uint32_t>(m_record->Size() - 1);
    section.offset = section.max_offset = m_xref_offset;
    m_record->SetFileStreamOffset(section.obj_num, m_xref_offset);
  }
  // Follows AddFileStream, which may still change the entries. An update lists only changed ones
  // and skips this.
  if (m_writes_all) m_record->LinkFreeEntries();
  if (m_writes_xref_stream) {
    WriteXRefStream(m_writer, *m_record, trailer, section);
  } else {
    // SaveOmitXRef drops the table and the startxref lines but keeps the trailer. A
    // cross-reference stream is written regardless of it.
    if (!(m_flags & SaveOmitXRef)) WriteXRefTable(m_writer, *m_record, section);
    WriteTrailer(m_writer, *m_record, trailer, section);
  }
  if (!(m_flags & SaveOmitXRef)) {
    m_writer.WriteLine("startxref");
    // Counted from the header: with the header at 10 and the data at 5010 this is 5000.
    m_writer.WriteUInt64(m_xref_offset - m_header_offset);
    m_writer.WriteUChar('\r');
  }
  m_writer.WriteString("%%EOF\n");
}

void DocWriter::CompleteSignatures(Filters::Filter& input, Filters::Filter& output) {
  if (m_is_copy) return;
  Filters::FilterReader reader(input);
  Filters::FilterWriter writer(output);
  // The ranges lie within the signed bytes, so they must be in the file before the signatures are
  // made from it.
  m_doc.mp_signatures->WriteByteRanges(writer);
  m_doc.mp_signatures->WriteSignatures(reader, writer);
}

void DocWriter::UpdateDocument() {
  // The document now equals its file, so the next save with flags 0 can be a copy if nothing
  // changes.
  m_doc.m_last_save_flags = 0;
  m_doc.m_must_purge = false;
  if (m_is_copy) return;
  if (m_renumbering) {
    // The loader works on the table that Apply is about to renumber, so it has to go first.
    m_loader.reset();
    m_renumbering->Apply();
  }
  // Follows the renumbering, because the record counts by the new numbers.
  if (!m_is_empty_update) m_record->Apply(m_doc);
  // From here on the edits belong to the document and are no longer undone with this object.
  m_edits.Keep();
  if (m_renumbering) m_renumbering->FreeRest(m_doc);
  // Still 0 if no cross-reference data were written, as in an empty update, and then the old
  // offset remains valid.
  if (m_xref_offset != 0) m_doc.m_xref.SetLastXRefOffset(m_xref_offset);
  FileStructure& structure = m_doc.m_structure;
  // An update keeps the header and the kind of cross-reference data that the file began with.
  if (!m_incremental) structure = {m_header, m_header_offset, m_first_obj_num, m_writes_xref_stream, false};
  structure.repaired = false;
  // Both describe the old file, whose streams and offsets the document no longer goes by.
  m_doc.m_unread_obj_streams.clear();
  m_doc.m_found_offsets.reset();
}

}  // namespace flx::SDF
