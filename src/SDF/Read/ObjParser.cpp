#include "SDF/Read/ObjParser.h"

#include <algorithm>
#include <chrono>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/IDownload.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Read/FileScan.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/OverlapGuard.h"
#include "SDF/Read/Syntax.h"
#include "SDF/Security/StringCipher.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace PDFA = PDF::PDFA;

using UInt32 = std::uint32_t;

namespace {

// With or without a carriage return before it.
bool IsAtLineFeed(Filters::FilterReader& reader) {
  if (reader.Peek() != '\r') return reader.Peek() == '\n';
  const std::uint64_t start = reader.Tell();
  reader.Get();
  const bool is_line_feed = reader.Peek() == '\n';
  reader.Seek(static_cast<std::int64_t>(start), Filters::Filter::e_begin);
  return is_line_feed;
}

// Whether the entry's object is none that the file could mean by its number and this generation. Objects are
// loaded late, so another may have taken the number meanwhile.
bool IsAnotherObj(const Indirect& entry, double generation) {
  const DocImpl& doc = entry.GetDocImpl();
  const bool is_repaired = doc.GetFileStructure().repaired;
  if (entry.IsFree()) {
    const bool may_be_found =
        entry.GetOffset() == Indirect::s_unset_offset || (is_repaired && doc.IsLocked());
    return !may_be_found;
  }
  if (entry.IsNew() || (entry.GetOffset() == 0 && doc.GetXRefTable().IsShared(&entry))) return true;
  // Some tables give the highest generation to objects in use.
  return entry.GetGenNum() != 0 && entry.GetGenNum() != 0xFFFF && !is_repaired &&
         generation < entry.GetGenNum();
}

// The object that an "R" in the owner means; a new null object when there is none.
OwnedValue FindReferenced(DocImpl& doc, UInt32 obj_num, double generation, Indirect* owner) {
  Indirect* const entry = doc.GetXRefTable().Find(obj_num);
  if (entry && !IsAnotherObj(*entry, generation)) return OwnedValue(entry);
  const bool is_beyond_table = obj_num >= doc.GetXRefTable().Size() || (entry && entry->IsNew());
  if (is_beyond_table && owner && (owner->GetDanglingRef() == 0 || obj_num < owner->GetDanglingRef()))
    owner->SetDanglingRef(obj_num);
  // A sound file may well name an object that it doesn't have.
  if (doc.GetFileStructure().repaired && !doc.IsLocked())
    doc.GetObjParser()->NoteDamage(obj_num, Damage::all);
  OwnedValue null(new Null);
  null->SetOwner(owner);
  return null;
}

// Trusts an offset of 0 only for what may really stand at the start of the file. All others are entries that
// never got an object.
bool IsInFile(const Indirect& entry) {
  const FileStructure& structure = entry.GetDocImpl().GetFileStructure();
  return entry.GetOffset() != 0 ||
         (entry.GetObjNum() == structure.first_obj_num && (structure.repaired || !entry.IsModified()));
}

// The Encrypt dictionary itself is never enciphered.
SecurityHandler* FindCipher(const Indirect& entry) {
  DocImpl& doc = entry.GetDocImpl();
  SecurityHandler* const handler = doc.GetFileSecurityHandler();
  const Indirect* const head = handler ? doc.GetXRefTable().Find(0) : nullptr;
  const Obj* const trailer = head ? head->GetTarget() : nullptr;
  return trailer && FindUnloaded(*trailer, e_Encrypt) == &entry ? nullptr : handler;
}

// Objects take twenty times the room of their text, and a few bytes can be made to give a gigabyte of that.
std::vector<std::uint8_t> DecodeObjStream(const Obj& stream) {
  constexpr std::uint64_t always_allowed = 16 << 20, max_ratio = 100;
  const std::uint64_t max_size = std::max(always_allowed, stream.GetRawStreamLength() * max_ratio);
  const std::unique_ptr<Filters::Filter> decoded = DecodeCompactStream(stream);
  std::vector<std::uint8_t> data;
  for (std::uint64_t size = decoded->Size(); size > 0; size = decoded->Size()) {
    FLX_CHECK(data.size() + size <= max_size, "Bad obj stream");
    data.insert(data.end(), decoded->Begin(), decoded->Begin() + size);
    decoded->Consume(size);
  }
  return data;
}

}  // namespace

void CheckStructureFilters(const Obj& stream) {
  constexpr StdName allowed[] = {e_FlateDecode,    e_Fl,  e_LZWDecode,       e_LZW, e_ASCII85Decode, e_A85,
                                 e_ASCIIHexDecode, e_AHx, e_RunLengthDecode, e_RL,  e_Crypt};
  const Obj* const filters = stream.FindObj(e_Filter);
  const std::size_t count = !filters ? 0 : filters->IsArray() ? filters->Size() : 1;
  for (std::size_t i = 0; i < count; ++i) {
    const Obj* const filter = filters->IsArray() ? filters->GetAt(i) : filters;
    const bool is_allowed =
        filter->IsName() && std::any_of(std::begin(allowed), std::end(allowed), [&](StdName name) {
          return std::string_view(filter->GetName()) == StdNameTable::GetText(name);
        });
    FLX_CHECK(is_allowed, "Bad obj stream");
  }
}

// Marks an object stream as being unpacked by this thread. Its dictionary may need other objects, which may
// be in streams again, or even in this one.
class ObjParser::Unpacking {
public:
  Unpacking(ObjParser& parser, const Indirect& stream) : m_parser(parser), mp_stream(&stream) {
    constexpr std::size_t max_nested = 16;
    const bool is_nested_in_itself =
        std::find(s_streams.begin(), s_streams.end(), &stream) != s_streams.end();
    FLX_CHECK(!is_nested_in_itself && s_streams.size() < max_nested, "Bad obj stream");
    std::unique_lock lock(parser.m_unpacking_mutex);
    // Let another thread finish the same work, but not for ever: it may need what this one holds.
    if (s_streams.empty())
      parser.m_unpacked.wait_for(lock, std::chrono::milliseconds(10),
                                 [&] { return !parser.m_unpacking.contains(mp_stream); });
    parser.m_unpacking.insert(mp_stream);
    s_streams.push_back(mp_stream);
  }
  ~Unpacking() {
    s_streams.pop_back();
    {
      const std::lock_guard lock(m_parser.m_unpacking_mutex);
      m_parser.m_unpacking.erase(m_parser.m_unpacking.find(mp_stream));
    }
    m_parser.m_unpacked.notify_all();
  }
  Unpacking(const Unpacking&) = delete;
  Unpacking& operator=(const Unpacking&) = delete;

  static bool IsUnderWay() { return !s_streams.empty(); }

private:
  static thread_local std::vector<const Indirect*> s_streams;
  ObjParser& m_parser;
  const Indirect* const mp_stream;
};
thread_local std::vector<const Indirect*> ObjParser::Unpacking::s_streams;

// --- Objects that can't be read

void ObjParser::Load(Indirect& entry) {
  // A password or more of the file may still come, and a stream that needs itself is decoded without.
  const IDownload* const download = mp_doc->GetDownload();
  if (mp_doc->IsLocked() || (download && !download->IsFinished()) || Unpacking::IsUnderWay())
    return GetObj(entry);
  if (SkipDamage([&] { GetObj(entry); })) return;
  const std::lock_guard lock(mp_doc->GetObjectMutex());
  if (entry.IsLoaded()) return;
  entry.SetTarget(new Null, true);
  NoteDamage(entry.GetObjNum(), Damage::all);
}

void ObjParser::NoteDamage(std::uint32_t obj_num, Damage damage) {
  const std::lock_guard lock(mp_doc->GetObjectMutex());
  const bool is_new = m_damaged.emplace(obj_num, damage).second;
  if (is_new && m_damage_report) m_damage_report(obj_num, damage);
}

std::optional<Damage> ObjParser::FindDamage(const Indirect& entry) const {
  const std::lock_guard lock(mp_doc->GetObjectMutex());
  const auto found = m_damaged.find(entry.GetObjNum());
  return found == m_damaged.end() ? std::nullopt : std::optional(found->second);
}

bool ObjParser::HasDamage() const {
  const std::lock_guard lock(mp_doc->GetObjectMutex());
  return !m_damaged.empty();
}

void ObjParser::SetDamageReport(DamageReport report) {
  const std::lock_guard lock(mp_doc->GetObjectMutex());
  m_damage_report = std::move(report);
  if (!m_damage_report) return;
  for (const auto& [obj_num, damage] : m_damaged) m_damage_report(obj_num, damage);
}

std::optional<Damage> FindDamage(const Obj& obj) {
  if (!obj.IsIndirect() || obj.IsFree()) return std::nullopt;
  const auto& entry = static_cast<const Indirect&>(obj);
  entry.Resolve();
  const ObjParser* const parser = entry.GetDocImpl().GetObjParser();
  return parser ? parser->FindDamage(entry) : std::nullopt;
}

void NoteDamage(const Obj& obj) {
  const SDFDoc* const doc = obj.GetDoc();
  ObjParser* const parser = doc ? doc->GetImpl().GetObjParser() : nullptr;
  const bool is_new = obj.IsStream() && obj.IsNewStream();
  if (parser && !is_new) parser->NoteDamage(obj.GetObjNum(), Damage::part);
}

bool IsLost(const Obj& obj) { return FindDamage(obj) == Damage::all && obj.IsNull(); }

void SetDamageReport(const SDFDoc& doc, DamageReport report) {
  if (ObjParser* const parser = doc.GetImpl().GetObjParser()) parser->SetDamageReport(std::move(report));
}

// --- Objects of their own

// Bounds what is read for an object where others have run over each other, and cleans up behind it.
class ObjParser::Reading {
public:
  Reading(ObjParser& parser, Indirect& entry)
      : m_parser(parser), m_entry(entry), m_is_bounded(parser.mp_doc->GetOverlapGuard().HasTripped()) {
    if (m_is_bounded) parser.m_stream.GetFilter()->SetStreamLength(parser.FindRoom(entry));
  }
  ~Reading() {
    // What damaged objects leave on the stack may refer to others, and would outlive them.
    m_parser.ClearStack();
    m_parser.mp_owner = nullptr;
    if (m_is_bounded) m_parser.m_stream.GetFilter()->SetStreamLength(UINT64_MAX);
    m_parser.mp_doc->GetOverlapGuard().Add(m_entry.GetObjNum(), m_entry.GetOffset(),
                                           m_parser.m_stream.Tell());
  }
  Reading(const Reading&) = delete;
  Reading& operator=(const Reading&) = delete;

private:
  ObjParser& m_parser;
  Indirect& m_entry;
  const bool m_is_bounded;
};

void ObjParser::GetObj(Indirect& entry) {
  if (entry.GetField1() == Indirect::e_compressed) return LoadFromStream(entry);
  if (!IsInFile(entry)) return entry.SetTarget(new Null, true);
  const Reading reading(*this, entry);
  const ObjId id = FindBody(entry);
  mp_owner = &entry;
  const Body body = ReadBody(Purpose::e_load);
  if (GetPDFALevel() != 0 && GetStackSize() > 0) CheckPDFAEnd(entry, body.ends_line);
  if (GetToken() == "stream") MakeStream(entry, id);
  FLX_CHECK(m_operand_stack.size() >= 1, "Operator endobj expects a single argument");
  const bool is_damaged = HasLostPart();

  OwnedValue& obj = m_operand_stack.front();
  if (SecurityHandler* const cipher = FindCipher(entry))
    DecipherStrings(*obj, *cipher, id.obj_num, id.gen_num);
  entry.SetTarget(obj.get(), true);
  static_cast<void>(obj.release());
  if (is_damaged) NoteDamage(entry.GetObjNum(), Damage::part);
}

// Goes behind the header of the object, wherever that is, and returns what it says.
ObjParser::ObjId ObjParser::FindBody(Indirect& entry) {
  const bool checks_pdfa = GetPDFALevel() != 0;
  const bool is_in_place = IsInPlace(entry);
  const bool is_damaged =
      !is_in_place && SkipDamagedHeader(entry.GetOffset(), entry.GetObjNum(), entry.GetGenNum());
  if (!is_in_place && (is_damaged || mp_doc->FindLostObj(entry)) && checks_pdfa)
    CheckPDFA(false, PDFA::e_corrupt_document, entry);
  if (is_damaged) return {entry.GetObjNum(), entry.GetGenNum()};
  if (checks_pdfa)
    ReadPDFAHeader(entry);
  else if (!is_in_place)
    ReadHeader(entry);
  if (!GetToken().starts_with("obj")) FLX_CHECK(false, "Object header not found");
  FLX_CHECK(m_operand_stack.size() == 2, "Operator obj expects two arguments");
  const auto obj_num = Common::CheckedInteger<UInt32>(m_operand_stack[0]->GetNumber());
  const auto gen_num = Common::CheckedInteger<std::uint16_t>(m_operand_stack[1]->GetNumber());
  if (!obj_num || !gen_num) FLX_CHECK(false, "Object header not found");
  return {*obj_num, *gen_num};
}

// Whether the object's own header stands where the table says.
bool ObjParser::IsInPlace(const Indirect& entry) {
  try {
    ReadHeader(entry);
  } catch (const Common::Exception&) {
    return false;
  }
  return GetToken().starts_with("obj") && m_operand_stack.size() == 2 && m_operand_stack[0]->IsNumber() &&
         m_operand_stack[0]->GetNumber() == entry.GetObjNum();
}

void ObjParser::ReadHeader(const Indirect& entry) {
  constexpr std::size_t max_size = 2;
  m_stream.Seek(static_cast<std::int64_t>(entry.GetOffset()), Filters::Filter::e_begin);
  ClearStack();
  while (m_operand_stack.size() <= max_size && GetObj()) {
  }
}

// PDF/A wants single spaces and line ends around the header.
void ObjParser::ReadPDFAHeader(const Indirect& entry) {
  const std::uint64_t offset = entry.GetOffset();
  m_stream.Seek(static_cast<std::int64_t>(offset > 0 ? offset - 1 : 0), Filters::Filter::e_begin);
  int before = offset > 0 ? m_stream.Get() : EOF;
  // Some tables point at the line end before the header.
  while (m_stream.Peek() == '\r' || m_stream.Peek() == '\n') before = m_stream.Get();
  CheckPDFA(before == '\r' || before == '\n', PDFA::e_no_eol_before_obj, entry);
  ClearStack();
  if (!GetObj()) FLX_CHECK(false, "Object header not found");
  CheckPDFA(m_stream.Get() == ' ' && m_stream.Peek() >= '0' && m_stream.Peek() <= '9',
            PDFA::e_obj_number_spacing, entry);
  if (!GetObj()) FLX_CHECK(false, "Object header not found");
  CheckPDFA(m_stream.Get() == ' ' && m_stream.Peek() == 'o', PDFA::e_generation_spacing, entry);
  while (GetObj()) {
  }
  CheckPDFA(m_stream.Peek() == '\r' || m_stream.Peek() == '\n', PDFA::e_no_eol_after_obj, entry);
}

// And line ends around the keyword behind the object.
void ObjParser::CheckPDFAEnd(const Indirect& entry, bool is_after_eol) {
  if (GetToken() == "stream") return CheckPDFA(IsAtLineFeed(m_stream), PDFA::e_no_eol_after_stream, entry);
  CheckPDFA(is_after_eol || !GetToken().starts_with('e'), PDFA::e_no_eol_before_endobj, entry);
  CheckPDFA(m_stream.Peek() == '\r' || m_stream.Peek() == '\n', PDFA::e_no_eol_after_endobj, entry);
}

// Makes a stream of the dictionary before the keyword.
void ObjParser::MakeStream(Indirect& entry, ObjId id) {
  SkipStreamEOL();
  FLX_CHECK(m_operand_stack.size() == 1 && m_operand_stack.back()->IsDict(),
            "Stream expects a dictionary as an argument");
  std::unique_ptr<Dict> dict(static_cast<Dict*>(TakeStack().release()));
  PushStack(OwnedValue(new FileStream(std::move(dict), m_stream.Tell(), id.obj_num, id.gen_num)));
  m_operand_stack[0]->SetOwner(&entry);
}

// For a file whose objects run over each other: only what a scan of the file finds is one, and it ends where
// the next begins.
std::uint64_t ObjParser::FindRoom(Indirect& entry) {
  if (m_begins.empty()) {
    m_begins = mp_doc->FindOffsets();
    std::sort(m_begins.begin(), m_begins.end());
  }
  const bool may_be_elsewhere = !mp_doc->GetFileStructure().repaired && !entry.IsModified();
  const bool is_listed = !may_be_elsewhere || mp_doc->FindLostObj(entry);
  const auto next = std::upper_bound(m_begins.begin(), m_begins.end(), entry.GetOffset());
  const bool is_found = is_listed && next != m_begins.begin() && next[-1] == entry.GetOffset();
  if (!is_found) FLX_CHECK(false, "Object header not found");
  return (next == m_begins.end() ? FileScan::s_not_found : *next) - entry.GetOffset();
}

void ObjParser::CheckPDFA(bool is_met, PDFA::ErrorCode error, const Indirect& entry) const {
  if (!is_met) mp_doc->GetPDFAErrors().AddError(error, &entry);
}

OwnedValue ObjParser::MakeReference(UInt32 obj_num, double generation) {
  return FindReferenced(*mp_doc, obj_num, generation, mp_owner);
}

// --- Objects in object streams

void ObjParser::LoadFromStream(Indirect& indirect_obj) {
  const std::uint64_t cs_obj_num = indirect_obj.GetOffset();
  FLX_CHECK(cs_obj_num<mp_doc->m_xref.size(), "Bad obj stream");
  Indirect* const ind_obj_stm = mp_doc->m_xref.Find(cs_obj_num);
  FLX_CHECK(ind_obj_stm && ind_obj_stm->GetField1()== 1 && ind_obj_stm->IsStream(), "Bad obj stream");
  if (GetPDFALevel() != 0 && GetPDFALevel() < 3) CheckPDFA(false, PDFA::e_object_streams, *ind_obj_stm);
  const Unpacking unpacking(*this, *ind_obj_stm);
  try {
    if (!indirect_obj.IsLoaded()) LoadMembers(*ind_obj_stm, &indirect_obj);
    FLX_CHECK(indirect_obj.IsLoaded(), "Bad obj stream");
  } catch (const Common::Exception&) {
    mp_doc->RequireUnlocked();  // then it was ciphertext
    throw;
  }
}

void ObjParser::LoadCompressedObjects(Indirect& stream, bool rebuild) {
  const Unpacking unpacking(*this, stream);
  if (rebuild)
    EnterMembers(stream);
  else
    LoadMembers(stream, nullptr);
}

void ObjParser::LoadMembers(Indirect& stream, Indirect* wanted) {
  ObjStmParser members(stream, *mp_doc, mp_doc->m_xref.size());
  std::vector<std::pair<Indirect*, std::unique_ptr<Obj>>> loaded;
  loaded.reserve(members.GetCount());
  const auto load = [&](std::size_t index, Indirect& entry) {
    try {
      loaded.emplace_back(&entry, members.GetObjAt(index, entry));
      if (members.HasLostPart()) NoteDamage(entry.GetObjNum(), Damage::part);
    } catch (const Common::Exception&) {
      // The others may be fine.
      if (&entry == wanted) throw;
    }
  };

  bool is_wanted_listed = false;
  for (std::size_t i = 0; i < members.GetCount(); ++i) {
    Indirect* const entry = mp_doc->m_xref.Find(members.GetObjNumAt(i));
    if (!entry || entry->GetField1() != Indirect::e_compressed || entry->GetOffset() != stream.GetObjNum())
      continue;
    // Files may have the index wrong. But after objects were exchanged it alone tells what the entry means.
    if (entry->IsModified() && entry->GetField3() != i) continue;
    if (entry == wanted) is_wanted_listed = true;
    if (!entry->IsLoaded()) load(i, *entry);
  }
  // After objects were exchanged, the stream knows this one by the other's number.
  if (wanted && !is_wanted_listed && wanted->GetField3() < members.GetCount())
    load(wanted->GetField3(), *wanted);

  const std::lock_guard lock(mp_doc->GetObjectMutex());
  for (auto& [entry, obj] : loaded) {
    if (entry->IsLoaded()) continue;
    entry->SetTarget(obj.get(), true);
    static_cast<void>(obj.release());
  }
}

void ObjParser::EnterMembers(Indirect& stream) {
  XRefTable& table = mp_doc->m_xref;
  const std::uint64_t obj_num_limit = XRefTable::GetObjNumLimit(mp_doc->GetFileSize());
  const ObjStmParser members(stream, *mp_doc, obj_num_limit);
  const auto get_place = [&](const Indirect& entry) {
    if (entry.GetField1() != Indirect::e_compressed) return entry.GetOffset();
    const Indirect* const holder = table.Find(entry.GetOffset());
    return holder ? holder->GetOffset() : 0;
  };
  for (std::size_t i = 0; i < members.GetCount(); ++i) {
    const UInt32 obj_num = members.GetObjNumAt(i);
    if (obj_num == 0 || obj_num >= obj_num_limit) continue;
    XRefSlot& slot = table.Grow(obj_num);
    if (!slot)
      slot = std::make_unique<Indirect>(*mp_doc, nullptr, Indirect::s_unset_offset, obj_num, 0,
                                        Indirect::e_free, true);
    const bool is_known = !slot->IsFree() && slot->GetOffset() != Indirect::s_unset_offset;
    if (slot.Get() == &stream || (is_known && get_place(*slot) > stream.GetOffset())) continue;
    Obj* const old_target = slot->GetTarget();
    slot->SetTarget(nullptr, false);
    delete old_target;
    slot->SetField1(Indirect::e_compressed);
    slot->SetOffset(stream.GetObjNum());
    slot->SetField3(static_cast<UInt32>(i));
  }
}

ObjStmParser::ObjStmParser(Indirect& stream, DocImpl& doc, std::size_t max_count) : MendingParser(&doc) {
  CheckStructureFilters(stream);
  const auto get_integer = [&](StdName key) {
    return Common::CheckedInteger<std::uint32_t>(AsNumber(stream.FindObj(key)).value_or(0)).value_or(0);
  };
  const std::size_t count = get_integer(e_N);
  m_first = get_integer(e_First);
  m_data = DecodeObjStream(stream);
  mp_input = std::make_unique<Filters::ExtBufInputFilter>(m_data);
  m_stream = WindowReader(*mp_input);

  // The shortest pair is "1 0 ".
  m_pairs.reserve(std::min(count, m_data.size() / 4 + 1));
  // The pairs end where the first object begins. So a damaged file needs only one of the two numbers.
  ReadPairs(SIZE_MAX, m_first);
  const std::uint64_t end = m_stream.Tell();
  SkipSpaceAndComments();
  const bool is_sound = m_pairs.size() == count && m_first < m_data.size();
  if (m_pairs.empty() || m_first < end || (m_first > m_stream.Tell() && !is_sound)) {
    m_pairs.clear();
    m_stream.Seek(0, Filters::Filter::e_begin);
    ReadPairs(count, m_data.size());
    SkipSpaceAndComments();
    m_first = m_stream.Tell();
  }
  FLX_CHECK(m_pairs.size() <= max_count, "Bad obj stream");
}

void ObjStmParser::ReadPairs(std::size_t count, std::uint64_t end) {
  const auto read_number = [&] {
    SkipSpaceAndComments();
    return Syntax::Is(m_stream.Peek(), Syntax::e_digit | Syntax::e_sign) && GetObj();
  };
  while (m_pairs.size() < count) {
    const std::uint64_t start = m_stream.Tell();
    ClearStack();
    SkipSpaceAndComments();
    const bool is_pair = m_stream.Tell() < end && read_number() && read_number() && GetStackSize() == 2;
    if (!is_pair) {
      m_stream.Seek(static_cast<std::int64_t>(start), Filters::Filter::e_begin);
      break;
    }
    const auto obj_num = Common::CheckedInteger<UInt32>(GetStackAt(0)->GetNumber());
    const auto offset = Common::CheckedInteger<UInt32>(GetStackAt(1)->GetNumber());
    // Nobody asks for object 0.
    m_pairs.emplace_back(offset ? obj_num.value_or(0) : 0, offset.value_or(0));
  }
  ClearStack();
}

ObjStmParser::~ObjStmParser() = default;

std::unique_ptr<Obj> ObjStmParser::GetObjAt(std::size_t index, Indirect& owner) {
  const std::uint64_t position = m_first + m_pairs[index].second;
  FLX_CHECK(position < m_data.size(), "Compressed object is corrupt");
  m_stream.Seek(static_cast<std::int64_t>(position), Filters::Filter::e_begin);
  mp_owner = &owner;
  FLX_CHECK(ReadMember(), "Compressed object is corrupt");
  FLX_CHECK(m_operand_stack.size()==1, "Compressed object is corrupt");
  return std::unique_ptr<Obj>(TakeStack().release());
}

OwnedValue ObjStmParser::MakeReference(UInt32 obj_num, double generation) {
  return FindReferenced(*mp_doc, obj_num, generation, mp_owner);
}

}  // namespace flx::SDF
