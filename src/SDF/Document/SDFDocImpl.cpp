#include <algorithm>

#include "BitmapCache/RecentlyUsedCache.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/CacheInvalidator.h"
#include "SDF/Damage.h"
#include "SDF/Date.h"
#include "SDF/DecodedStreamCache.h"
#include "SDF/Dict.h"
#include "SDF/DocCacheSet.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/ObjWatch.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Read/FileScan.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Read/OverlapGuard.h"
#include "SDF/Read/XRefParser.h"
#include "SDF/Read/XRefRebuilder.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/Security/Protection.h"
#include "SDF/Security/SecurityManager.h"
#include "SDF/Security/StringCipher.h"
#include "SDF/SharedResource.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/TempFile.h"
#include "SDF/Values.h"
#include "SDF/Write/AppendedInput.h"
#include "SDF/WrongPassword.h"

namespace flx::SDF {

namespace {

// Archives and network streams may only move forward, while objects are read in any order.
std::unique_ptr<Filters::Filter> MakeSeekable(std::unique_ptr<Filters::Filter> input) {
  if (input->CanSeek()) return input;
  auto memory = std::make_unique<Filters::MemoryFilter>(20000, false);
  Filters::FilterReader reader(*input);
  Filters::FilterWriter writer(*memory);
  writer.WriteFilter(reader);
  writer.Flush();
  memory->SetAsInputFilter();
  memory->Seek(0, Filters::Filter::e_begin);
  return memory;
}

// The file has the handler's settings. A standard one believes only this.
void SetWritten(SecurityHandler& handler) {
  if (auto* const std_handler = dynamic_cast<StdSecurityHandler*>(&handler))
    std_handler->SetWritten();
  else
    handler.SetChanged(false);
}

bool IsFromFile(const Indirect& entry) {
  return entry.GetField1() == Indirect::e_in_use && entry.GetOffset() != 0 && !entry.IsModified();
}

// Filters that are still reading the file keep its bytes.
void EmptyTempFile(DocImpl& doc) {
  const std::lock_guard lock(doc.GetObjectMutex());
  const XRefTable& objs = doc.GetXRefTable();
  for (std::size_t i = 1; i < objs.Size(); ++i) {
    const Indirect* const entry = objs.FindMade(i);
    if (auto* const stream = entry ? dynamic_cast<FileStream*>(entry->GetTarget()) : nullptr)
      stream->MoveToMemory();
  }
  doc.GetTempFile().Remove();
}

// Throws when the catalog or the page tree can't be read. A repair tolerates more, and may find an older
// copy.
void CheckCatalog(const DocImpl& doc, bool needs_pages) {
  const Obj& root = *doc.GetRoot()->GetDirect();
  FLX_CHECK(root.IsDict() && !FindDamage(*doc.GetRoot()), "Bad Root");
  // FDF files have none. That of a download comes last, and mustn't be waited for.
  const IDownload* const download = doc.GetDownload();
  if (!needs_pages && (!FindUnloaded(root, e_Pages) || (download && !download->IsFinished()))) return;
  const Obj* const pages = root.FindObj(e_Pages);
  FLX_CHECK(pages && pages->IsDict() && !FindDamage(*pages), "Bad Root");
}

std::unique_ptr<Obj> MakeDefaultFont() {
  auto font = std::make_unique<Dict>();
  font->PutName(e_Type, e_Font);
  font->PutName(e_Subtype, e_Type1);
  font->PutName(e_BaseFont, e_Helvetica);
  font->PutName(e_Encoding, e_WinAnsiEncoding);
  return font;
}

std::unique_ptr<Obj> MakePlaceholderPage() {
  auto page = std::make_unique<Dict>();
  page->PutName(e_Type, e_Page);
  page->PutRect(e_MediaBox, 0, 0, 612, 792);
  Obj* const procedures = page->PutDict(e_Resources)->PutArray(e_ProcSet);
  for (const StdName name : {e_PDF, e_Text, e_ImageB, e_ImageC, e_ImageI}) procedures->PushBackName(name);
  return page;
}

}  // namespace

bool LeadsToPages(const Obj& node) {
  const Obj* const kids = node.FindObj(e_Kids);
  if (!kids || !kids->IsArray()) return IsNamed(node.FindObj(e_Type), "Page");
  bool has_kid = kids->Size() == 0;
  for (std::size_t i = 0; i < kids->Size() && !has_kid; ++i)
    SkipDamage([&] { has_kid = kids->GetAt(i)->IsDict(); });
  return has_kid;
}

DocImpl::DocImpl(SDFDoc& owner, std::unique_ptr<Filters::Filter> stream, bool check_pages,
                 std::uint32_t pdfa_level)
    : DocImpl(owner, pdfa_level) {
  SetFileName(stream->GetFilePath());
  FLX_CHECK(stream->IsInputFilter(), "The filter must be of the input type");
  SetInput(MakeSeekable(std::move(stream)));
  mp_obj_parser = std::make_unique<ObjParser>(this, *mp_input);
  if (!ReadStructure(check_pages)) Rebuild();
}

DocImpl::DocImpl(SDFDoc& owner) : DocImpl(owner, 0) {
  m_xref.Reserve(256);
  auto trailer = std::make_unique<Dict>();
  m_xref.PushBack(std::make_unique<Indirect>(*this, trailer.get(), 0, 0, 65535, Indirect::e_free, true));
  trailer.release();
  Obj* const info = owner.CreateIndirectDict();
  GetTrailer()->Put(e_Info, info);
  info->PutString(e_Producer, "Folivex Lumora, V6.54369\n");
  PDF::Date now;
  now.SetCurrentTime();
  now.Attach(info->PutString(e_ModDate, ""));
  now.Update();
  info->PutClone(e_CreationDate, info->FindObj(e_ModDate));
}

DocImpl::DocImpl(SDFDoc& owner, std::uint32_t pdfa_level)
    : m_owner(owner),
      m_pdfa_level(pdfa_level),
      mp_pdfa_errors(std::make_unique<PDF::PDFA::PDFAComplianceImpl>()),
      mp_cache_invalidator(std::make_unique<CacheInvalidator>()),
      mp_temp_file(std::make_unique<TempFile>()),
      mp_overlap_guard(std::make_unique<OverlapGuard>()),
      mp_shared_resources(std::make_unique<SharedResourceRegistry>()),
      mp_decoded_streams(std::make_unique<DecodedStreamCache>()),
      mp_cache_set(std::make_unique<DocCacheSet>(m_disk_caching)),
      mp_signatures(std::make_unique<SignatureRegistry>()),
      mp_page_tree_cache(MakePageTreeCache()),
      mp_outline_loops(MakeOutlineLoops()) {
  owner.mp_doc = this;
}

DocImpl::~DocImpl() {
  if (mp_input_download) mp_input_download->Close();
  // Its workers still read the document.
  mp_cache_set.reset();
  // Handles may outlive the document. They must find that their resources are gone before the objects go.
  mp_shared_resources->Clear();
}

void DocImpl::SetInput(std::unique_ptr<Filters::Filter> input) {
  mp_input = std::move(input);
  mp_input_download = dynamic_cast<IDownload*>(mp_input.get());
}

bool DocImpl::ReadStructure(bool check_pages) {
  try {
    XRefParser(this, *mp_input).Parse();
    if (!IsCatalogInPlace()) return false;
    EraseDanglingTrailerEntries();
    m_locked = IsEncrypted();
    bool authorized = false;
    try {
      authorized = InitSecurityHandler(nullptr, true);
    } catch (const Common::Exception&) {
      // Opens all the same: a password may follow, and so may another handler.
    }
    if (authorized) CheckCatalog(*this, check_pages);
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

// They would lead to whatever takes their number.
void DocImpl::EraseDanglingTrailerEntries() {
  Obj& trailer = *GetTrailer();
  for (DictIterator next = trailer.DictBegin(); next != trailer.DictEnd();) {
    const DictIterator entry = next;
    ++next;
    if (entry.Value()->IsIndirect() && entry.Value()->IsFree()) trailer.Erase(entry);
  }
  trailer.SetModified(false);
}

void DocImpl::Rebuild() {
  if (m_pdfa_level) mp_pdfa_errors->AddError(PDF::PDFA::e_corrupt_document);
  // They refer to objects that the rebuild deletes.
  mp_file_security_handler.reset();
  mp_security_handler.reset();
  m_locked = false;
  mp_overlap_guard = std::make_unique<OverlapGuard>();
  // Nothing counts as lost any more.
  mp_obj_parser = std::make_unique<ObjParser>(this, *mp_input);
  m_structure.repaired = true;
  m_unread_obj_streams = XRefRebuilder::Rebuild(*this);
  m_xref.SetLastXRefOffset(0);
  m_locked = IsEncrypted();
  InitSecurityHandler(nullptr, true);
  if (!m_locked) FinishRebuild();
}

void DocImpl::FinishRebuild() {
  XRefRebuilder::AddCompressedObjects(*this, std::exchange(m_unread_obj_streams, {}));
}

bool DocImpl::FindLostObj(Indirect& entry) {
  // The rebuilt table is as good as it can be, and modified entries may stand for another object.
  if (m_structure.repaired || entry.IsModified()) return false;
  const std::vector<std::uint64_t>& offsets = FindOffsets();
  const std::uint32_t obj_num = entry.GetObjNum();
  if (obj_num >= offsets.size()) return false;
  const std::uint64_t offset = offsets[obj_num];
  if (offset == FileScan::s_not_found) return false;
  entry.SetOffset(offset);
  return true;
}

const std::vector<std::uint64_t>& DocImpl::FindOffsets() {
  if (!m_found_offsets) m_found_offsets = XRefRebuilder::FindOffsets(*this);
  return *m_found_offsets;
}

// Whether the table leads to the catalog. Some files have a good table with wrong offsets in it.
bool DocImpl::IsCatalogInPlace() const {
  // The catalog may be enciphered, so it must wait.
  const Obj* const root = FindUnloaded(*GetTrailer(), e_Root);
  if (!root || !root->IsIndirect()) return root != nullptr;
  const auto* entry = static_cast<const Indirect*>(root);
  if (entry->GetField1() == Indirect::e_compressed)
    entry = GetObj(static_cast<std::uint32_t>(entry->GetOffset()));
  if (entry->GetField1() != Indirect::e_in_use) return false;
  const std::unique_ptr<Filters::Filter> input = CreateInputIterator();
  input->Seek(static_cast<std::int64_t>(entry->GetOffset()), Filters::Filter::e_begin);
  Parser parser(nullptr, *input);
  return parser.GetObj() && parser.GetObj() && !parser.GetObj() && parser.GetToken() == "obj" &&
         parser.GetStackAt(0)->IsNumber() && parser.GetStackAt(0)->GetNumber() == entry->GetObjNum();
}

Obj* DocImpl::GetTrailer() const { return m_xref.empty() ? nullptr : GetObj(0)->GetTarget(); }

Obj* DocImpl::GetRoot() const {
  Obj* const trailer = GetTrailer();
  Obj* const root = trailer ? trailer->FindObj(e_Root) : nullptr;
  FLX_CHECK(root, "Doc root not found");
  return root;
}

Obj* DocImpl::IsLinearized() {
  if (m_structure.first_obj_num == 0 || !mp_input) return nullptr;
  try {
    Obj* const dict = GetObj(m_structure.first_obj_num);
    if (!dict->IsDict()) return nullptr;
    for (const StdName key : {e_Linearized, e_H, e_O, e_E, e_N, e_T, e_L}) {
      if (!dict->FindObj(key)) return nullptr;
    }
    const Obj* const length = dict->FindObj(e_L);
    return length->IsNumber() && length->GetNumber() == static_cast<double>(GetFileSize()) ? dict : nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

Obj* DocImpl::GetHintStream() {
  Obj* const linearized = IsLinearized();
  const Obj* const place = linearized ? linearized->FindObj(e_H) : nullptr;
  if (!place || !place->IsArray() || place->Size() < 2 || !place->GetAt(0)->IsNumber()) return nullptr;
  const std::unique_ptr<Filters::Filter> input = CreateInputIterator();
  input->Seek(Common::SaturatedInteger<std::int64_t>(place->GetAt(0)->GetNumber()), Filters::Filter::e_begin);
  Parser parser(nullptr, *input);
  if (!parser.GetObj() || !parser.GetStackAt(0)->IsNumber()) return nullptr;
  const auto obj_num = Common::CheckedInteger<std::uint32_t>(parser.GetStackAt(0)->GetNumber());
  Obj* const stream = obj_num ? GetObj(*obj_num) : nullptr;
  return stream && stream->IsStream() && stream->FindObj(e_S) ? stream : nullptr;
}

void DocImpl::SetFileName(const UString& path) {
  if (!m_file_name.IsEmpty()) {
    if (IsProtected(*this)) {
      // A picture from before the encryption would show what the file now hides.
      Common::RecentlyUsedCache::RemoveEntry(path);
    } else if (path != m_file_name) {
      Common::RecentlyUsedCache::CopyDocumentEntries(m_file_name, path);
    }
  }
  m_file_name = path;
}

std::uint64_t DocImpl::GetFileSize() const {
  const std::unique_ptr<Filters::Filter> input = CreateInputIterator();
  if (!input) return 0;
  input->Seek(0, Filters::Filter::e_end);
  return input->Tell();
}

std::unique_ptr<Filters::Filter> DocImpl::CreateInputIterator() const {
  return mp_input ? mp_input->CreateInputIterator() : nullptr;
}

void DocImpl::ReOpen(std::unique_ptr<Filters::Filter> stream) {
  FLX_CHECK((stream.get() == NULL || (stream->CanSeek() && stream->IsInputFilter())),
            "The filter can't read or seek.");
  auto parser = stream ? std::make_unique<ObjParser>(this, *stream) : nullptr;
  if (stream && !stream->GetFilePath().IsEmpty()) SetFileName(stream->GetFilePath());
  mp_shared_resources->Clear();
  mp_overlap_guard = std::make_unique<OverlapGuard>();
  mp_obj_parser = std::move(parser);
  if (auto* const appended = dynamic_cast<AppendedInput*>(stream.get()))
    appended->TakeFile(std::move(mp_input));
  SetInput(std::move(stream));
  mp_cache_set->NoteNewFile();
}

bool DocImpl::CanSaveIncrementally() const { return mp_input && !m_must_purge && !IsSecurityChanged(); }

bool DocImpl::IsModified() const { return IsSecurityChanged() || m_xref.IsModified(); }

bool DocImpl::IsSecurityChanged() const {
  return mp_security_handler ? mp_security_handler->IsChanged() : mp_file_security_handler != nullptr;
}

// --- Encryption

bool DocImpl::IsEncrypted() const {
  const Obj* const trailer = GetTrailer();
  return trailer && trailer->FindObj(e_Encrypt);
}

std::optional<DocImpl::SecurityInfo> DocImpl::GetDocSecHdlrInfo() const {
  if (!IsEncrypted()) return std::nullopt;
  Obj* const out_encrypt_dict = GetTrailer()->FindObj(e_Encrypt);
  FLX_CHECK(out_encrypt_dict->IsDict(), "Encrypt must be a dict.");
  SecurityInfo info{out_encrypt_dict, "", 0, 40};
  if (const Obj* const filter = out_encrypt_dict->FindObj(e_Filter)) info.filter = filter->GetName();
  if (const Obj* const version = out_encrypt_dict->FindObj(e_V)) {
    info.version = Common::SaturatedInteger<int>(version->GetNumber());
  }
  // /Length means something only in versions 2 and 3, and many files leave it out or get it wrong otherwise.
  if (info.version == 4) {
    info.key_length = 128;
  } else if (info.version == 5) {
    info.key_length = 256;
  } else if (const Obj* const length = out_encrypt_dict->FindObj(e_Length)) {
    info.key_length = Common::SaturatedInteger<int>(length->GetNumber());
    // Some writers count in bytes.
    if (info.key_length > 0 && info.key_length < 40) info.key_length *= 8;
  }
  return info;
}

bool DocImpl::InitStdSecurityHandler(std::span<const std::uint8_t> password) {
  if (TryPassword(password)) return true;
  throw WrongPassword("sec_hdlr->GetPermission(SecurityHandler::e_doc_open)", __LINE__, __FILE__,
                      "flx::SDF::DocImpl::InitStdSecurityHandler", "Document authorization failed.");
}

void DocImpl::RequireUnlocked() const {
  FLX_CHECK_AS(WrongPassword, !IsLocked(), "The document needs a password");
}

bool DocImpl::TryPassword(std::span<const std::uint8_t> password) {
  const std::optional<SecurityInfo> info = GetDocSecHdlrInfo();
  if (!info) return true;
  const std::string& filter = info->filter;
  if (filter != "Standard") {
    throw Common::Exception("filter == \"Standard\"", __LINE__, __FILE__,
                            "flx::SDF::DocImpl::InitStdSecurityHandler",
                            "Not a standard security handler. The custom filter needs to be registered.");
  }
  auto sec_hdlr = std::make_unique<DefaultSecurityHandler>(info->key_length, info->version, filter.c_str(),
                                                           ByteVector(password.begin(), password.end()));
  sec_hdlr->Initialize(m_owner, info->encrypt_dict, nullptr);
  if (!sec_hdlr->GetPermission(SecurityHandler::e_doc_open)) return false;
  InstallSecurityHandler(std::move(sec_hdlr));
  return true;
}

bool DocImpl::InitSecurityHandler(void* custom_data, bool quiet) {
  const std::optional<SecurityInfo> info = GetDocSecHdlrInfo();
  if (!info) return true;
  std::unique_ptr<SecurityHandler> handler =
      SecurityManager::Instance().GetSecurityHandler(info->filter, info->key_length, info->version);
  if (quiet && (info->filter != "Standard" || !dynamic_cast<StdSecurityHandler*>(handler.get())))
    return false;
  handler->Initialize(m_owner, info->encrypt_dict, custom_data);
  const bool auth_ok = handler->GetPermission(SecurityHandler::e_doc_open);
  if (!auth_ok && quiet) return false;
  FLX_CHECK_AS(WrongPassword, auth_ok, "Document authorization failed.");
  InstallSecurityHandler(std::move(handler));
  return true;
}

void DocImpl::InstallSecurityHandler(std::unique_ptr<SecurityHandler> handler) {
  const bool was_locked = std::exchange(m_locked, false);
  mp_security_handler = std::move(handler);
  mp_file_security_handler = mp_security_handler->Clone();
  SetWritten(*mp_file_security_handler);
  if (was_locked) {
    // First, because a repair ends by flagging all objects as modified, and their strings count as plain
    // then.
    DecipherLoadedObjs();
    if (m_structure.repaired) FinishRebuild();
  }
}

// Objects that were loaded before the password came hold enciphered strings.
void DocImpl::DecipherLoadedObjs() {
  const Obj* const encrypt_dict = GetTrailer()->FindObj(e_Encrypt);
  for (std::size_t i = 1; i < m_xref.Size(); ++i) {
    Indirect* const entry = m_xref.FindMade(i);
    if (entry && entry != encrypt_dict && IsFromFile(*entry) && entry->GetTarget()) {
      DecipherStrings(*entry->GetTarget(), *mp_file_security_handler, entry->GetObjNum(), entry->GetGenNum());
    }
  }
}

void DocImpl::SetSecurityHandler(std::unique_ptr<SecurityHandler> handler) {
  if (handler) {
    EmptyTempFile(*this);
    handler->SetChanged(true);
  }
  mp_security_handler = std::move(handler);
}

void DocImpl::CommitSecurityHandler() {
  mp_file_security_handler.reset();
  if (!mp_security_handler) return;
  SetWritten(*mp_security_handler);
  mp_file_security_handler = mp_security_handler->Clone();
  SetWritten(*mp_file_security_handler);
}

// --- Objects

Indirect* DocImpl::GetObj(std::uint32_t obj_num) const {
  FLX_CHECK(!m_xref.empty(), "Corrupt PDF");
  Indirect* const entry = m_xref.Find(obj_num);
  return entry ? entry : m_xref.Find(0);
}

Indirect* DocImpl::AddObj(Obj* obj) {
  m_xref.Merge();
  if (obj) {
    const SDFDoc* const d = obj->GetDoc();
    if (d == &m_owner) return obj->IsIndirect() ? static_cast<Indirect*>(obj) : obj->GetOwner();
    FLX_CHECK(d == NULL, "The object belongs to a different document");
  }
  if (Indirect* const entry = TakeFreeEntry()) {
    if (obj) entry->SetTarget(obj, true);
    entry->SetModified(true);
    entry->SetNew(true);
    return entry;
  }
  const auto obj_num = static_cast<std::uint32_t>(m_xref.Size());
  Indirect* const entry =
      m_xref.PushBack(std::make_unique<Indirect>(*this, obj, 0, obj_num, 0, Indirect::e_in_use, true));
  entry->SetNew(true);
  return entry;
}

// The first entry of the free list, put in use under its next generation. Null when the list is empty.
Indirect* DocImpl::TakeFreeEntry() {
  if (m_xref.empty()) return nullptr;
  Indirect& head = *GetObj(0);
  const std::uint64_t obj_num = head.GetOffset();
  if (obj_num == 0 || obj_num >= m_xref.Size()) return nullptr;
  XRefSlot& slot = m_xref.GetAt(obj_num);
  if (!slot) {
    slot = std::make_unique<Indirect>(*this, nullptr, 0, static_cast<std::uint32_t>(obj_num), 0,
                                      Indirect::e_free, true);
  } else if (!slot->IsFree()) {
    return nullptr;
  }
  ObjWatch::MarkGone(slot.Get());
  head.SetOffset(slot->GetOffset());
  head.SetModified(true);
  slot->SetOffset(0);
  slot->SetField3((slot->GetField3() + 1) & 0xFFFF);
  slot->SetField1(Indirect::e_in_use);
  return slot.Get();
}

void DocImpl::FreeObj(Indirect* entry) {
  m_xref.Merge();
  // Entry 0 holds the trailer, and an entry freed twice would close the free list to a ring.
  if (entry->GetObjNum() == 0 || entry->IsFree()) return;
  mp_cache_invalidator->OnObjDeleted(entry);
  ForgetObj(entry);
  std::unique_ptr<Obj> target;
  {
    const std::lock_guard lock(m_object_mutex);
    target.reset(entry->GetTarget());
    entry->SetTarget(nullptr, false);
  }
  Indirect& head = *GetObj(0);
  if (entry->GetField1() == Indirect::e_compressed) entry->SetField3(0);
  entry->SetModified(true);
  entry->SetField1(Indirect::e_free);
  entry->SetOffset(head.GetOffset());
  head.SetOffset(entry->GetObjNum());
  head.SetModified(true);
}

void DocImpl::ForgetObj(Indirect* entry) {
  // The blank page of a damaged tree is in the cache, which sees only the changes of the tree itself.
  if (m_xref.IsShared(entry)) mp_page_tree_cache = MakePageTreeCache();
  m_xref.ForgetShared(entry);
  Obj* const target = entry->GetTarget();
  if (!target) return;
  mp_signatures->RemoveSignatureDict(target);
  if (mp_image_queue) mp_image_queue->Forget(*target);
}

void DocImpl::LoadObj(Indirect& obj) {
  FLX_CHECK(obj.IsFree() == false, Common::FailureText("Attempt to load a free object",
                                                       "The object is no longer in the document"));
  const std::unique_ptr<ObjParser>& m_obj_parser = mp_obj_parser;
  FLX_CHECK(m_obj_parser.get() != NULL, "Document is not attached to a file");
  m_obj_parser->Load(obj);
}

void DocImpl::Swap(std::uint32_t first, std::uint32_t second) {
  Indirect* const ind1 = GetObj(first);
  Indirect* const ind2 = GetObj(second);
  FLX_CHECK(ind1 && ind2 && ind1->IsIndirect() && ind2->IsIndirect() && !ind1->IsFree() && !ind2->IsFree(),
            "Swap operation failed.");
  if (ind1 == ind2) return;

  struct Content {
    Obj* target;
    Indirect::EntryType type;
    std::uint64_t offset;
    std::uint32_t index;
  };
  const auto take = [](Indirect& entry) {
    const Content content{entry.GetTarget(), entry.GetField1(), entry.GetOffset(), entry.GetField3()};
    entry.SetTarget(nullptr, false);
    return content;
  };
  const auto give = [](Indirect& entry, const Content& content) {
    if (content.target) {
      entry.SetTarget(content.target, true);
    } else {
      // Loads the other's object. A compressed one is found by its index.
      const bool was_compressed = entry.GetField1() == Indirect::e_compressed;
      entry.SetField1(content.type);
      entry.SetOffset(content.offset);
      if (content.type == Indirect::e_compressed) {
        entry.SetField3(content.index);
      } else if (was_compressed) {
        entry.SetField3(0);
      }
    }
    entry.SetModified(true);
  };
  const std::lock_guard lock(m_object_mutex);
  const Content content1 = take(*ind1);
  const Content content2 = take(*ind2);
  give(*ind1, content2);
  give(*ind2, content1);
}

void DocImpl::SwapXRefEntries(std::uint32_t first, std::uint32_t second) {
  m_xref.Merge();
  if (first == second) return;
  for (const std::uint32_t obj_num : {first, second}) {
    Indirect* const entry = m_xref.Find(obj_num);
    if (entry && !entry->IsFree()) entry->Resolve();
  }
  std::swap(m_xref.GetAt(first), m_xref.GetAt(second));
  for (const std::uint32_t obj_num : {first, second}) {
    if (Indirect* const entry = m_xref.Find(obj_num)) {
      entry->SetObjNum(obj_num);
      entry->SetModified(true);
    }
  }
}

void DocImpl::ClearMarks() {
  m_xref.Merge();
  for (std::size_t i = 0; i < m_xref.Size(); ++i) {
    if (Indirect* const entry = m_xref.FindMade(i)) entry->SetMark(false);
  }
}

Indirect* DocImpl::GetDefaultFontObj() {
  return m_xref.GetShared(XRefTable::e_default_font, *this, Indirect::e_free, MakeDefaultFont);
}

Indirect* DocImpl::GetTempPageObj() {
  return m_xref.GetShared(XRefTable::e_placeholder_page, *this, Indirect::e_in_use, MakePlaceholderPage);
}

// --- Locks

void DocImpl::Lock() {
  m_lock.lock();
  ++m_lock_count;
  m_xref.Merge();
}

bool DocImpl::TryLock(std::int32_t milliseconds) {
  if (!m_lock.timed_lock(std::max(milliseconds, 0))) return false;
  ++m_lock_count;
  m_xref.Merge();
  return true;
}

void DocImpl::Unlock() {
  --m_lock_count;
  try {
    m_lock.unlock();
  } catch (...) {
    ++m_lock_count;
    throw;
  }
}

void DocImpl::LockRead() { m_lock.lock_shared(); }

bool DocImpl::TryLockRead(std::int32_t milliseconds) {
  return m_lock.timed_lock_shared(std::max(milliseconds, 0));
}

void DocImpl::UnlockRead() { m_lock.unlock_shared(); }

}  // namespace flx::SDF
