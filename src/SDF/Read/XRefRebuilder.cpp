#include "SDF/Read/XRefRebuilder.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <exception>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/NameMender.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Read/StreamEnd.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

bool HasType(const Obj& dict, StdName type) {
  return IsNamed(dict.FindObj(e_Type), StdNameTable::GetText(type));
}

bool HasCatalog(const Obj& trailer) {
  const Obj* const root = FindUnloaded(trailer, e_Root);
  return root && (root->IsIndirect() || root->IsDict());
}

// A number that isn't in use keeps an entry, so that references to it still lead to one object.
void FillEmptySlots(DocImpl& doc) {
  XRefTable& table = doc.GetXRefTable();
  for (std::size_t obj_num = 0; obj_num < table.Size(); ++obj_num) {
    XRefSlot& slot = table.GetAt(obj_num);
    if (!slot)
      slot = std::make_unique<Indirect>(doc, nullptr, 0, static_cast<std::uint32_t>(obj_num), 1,
                                        Indirect::e_free, false);
  }
}

}  // namespace

// Reads the file token by token. Only what follows an object's header is parsed as an object, exactly as it
// will be when somebody loads it: one that can't be loaded must not hide an older copy.
class XRefRebuilderImpl final : public Parser {
public:
  explicit XRefRebuilderImpl(DocImpl& doc);
  std::vector<std::uint32_t> Rebuild();
  std::vector<std::uint64_t> FindOffsets();
  bool HasUnlistedObjsBehind(std::uint64_t offset);
  bool HasUnlistedObjs();

protected:
  bool ContainerOperator(std::string_view keyword) override;

private:
  struct FoundObj {
    // Of the object's header.
    std::uint64_t offset = XRefRebuilder::s_not_found;
    std::uint32_t obj_num = 0;
    std::uint16_t gen_num = 0;
    bool is_obj_stream = false;
  };
  // A dictionary after "trailer", or that of a cross-reference stream.
  struct TrailerPlace {
    std::uint64_t dict_offset;
    // 0 when it is no stream.
    std::uint64_t data_offset;
    FoundObj obj;
  };

  // To the end of the file, or of this section of it.
  void Scan(bool only_section = false);
  bool IsInUse(const FoundObj& obj) const;
  void NoteReferences(Indirect& obj_stream);
  void ReadObj(FoundObj obj);
  bool ReadBody(const FoundObj& obj);
  void ReadStream(FoundObj obj, std::uint64_t dict_offset);
  void SkipStreamData(const Obj& dict);
  std::uint64_t FindStreamEnd(std::uint64_t start);
  void Record(const FoundObj& obj);
  static bool IsKnown(const FoundObj& obj) { return obj.offset != XRefRebuilder::s_not_found; }

  OwnedValue ReadTrailer(const TrailerPlace& place);
  void SetTrailer();

  XRefTable& m_table;
  std::unique_ptr<Filters::Filter> m_stream_owner;
  std::uint64_t m_file_size = 0;
  std::uint64_t m_obj_num_limit = 0;
  // The last copy of each object so far, by its number.
  std::vector<FoundObj> m_objs;
  std::vector<TrailerPlace> m_trailers;
  // Whether references become entries. Those of ordinary objects aren't kept.
  bool m_keeps_references = false;
  // The objects without entry that others refer to. Only filled while there is a table.
  std::set<std::uint64_t> m_missed;
  bool m_notes_references = false;
  // The keyword that ended a dictionary or array in place of its closing sign.
  std::optional<std::uint64_t> m_end_of_open_container;
  // False once a search for the end of a stream met the end of the file.
  bool m_has_stream_end = true;
  // The same for that of an attached PDF file.
  bool m_has_attachment_end = true;
  // Bytes read in vain, because an object turned out to be damaged.
  std::uint64_t m_wasted_size = 0;
};

XRefRebuilderImpl::XRefRebuilderImpl(DocImpl& doc)
    : Parser(&doc), m_table(doc.GetXRefTable()), m_stream_owner(doc.CreateInputIterator()) {
  FLX_CHECK(m_stream_owner.get() && m_stream_owner->CanSeek() && m_stream_owner->IsInputFilter(),
            "The input filter is not seekable");
  m_stream = WindowReader(*m_stream_owner);
  m_mends_dicts = true;
  m_file_size = m_stream.TotalFilterSize();
  m_obj_num_limit = XRefTable::GetObjNumLimit(m_file_size);
}

std::vector<std::uint32_t> XRefRebuilderImpl::Rebuild() {
  m_table.Clear();
  std::exception_ptr no_header;
  try {
    SkipHeader();
  } catch (const Common::Exception&) {
    // Objects may follow all the same.
    no_header = std::current_exception();
    m_stream.Seek(0, Filters::Filter::e_begin);
  }
  Scan();
  if (no_header && m_objs.empty()) std::rethrow_exception(no_header);
  if (!m_objs.empty()) m_table.Grow(m_objs.size() - 1);
  std::vector<const FoundObj*> obj_streams;
  for (const FoundObj& obj : m_objs) {
    if (!IsKnown(obj)) continue;
    m_table.GetAt(obj.obj_num) = std::make_unique<Indirect>(*mp_doc, nullptr, obj.offset, obj.obj_num,
                                                            obj.gen_num, Indirect::e_in_use, false);
    if (obj.is_obj_stream) obj_streams.push_back(&obj);
    // An offset of 0 is only believed of this one.
    if (obj.offset == 0) mp_doc->GetFileStructure().first_obj_num = obj.obj_num;
  }
  SetTrailer();
  FillEmptySlots(*mp_doc);

  std::sort(obj_streams.begin(), obj_streams.end(),
            [](const FoundObj* a, const FoundObj* b) { return a->offset < b->offset; });
  std::vector<std::uint32_t> obj_nums;
  obj_nums.reserve(obj_streams.size());
  for (const FoundObj* const obj : obj_streams) obj_nums.push_back(obj->obj_num);
  return obj_nums;
}

std::vector<std::uint64_t> XRefRebuilderImpl::FindOffsets() {
  Scan();
  std::vector<std::uint64_t> offsets;
  offsets.reserve(m_objs.size());
  for (const FoundObj& obj : m_objs) offsets.push_back(obj.offset);
  return offsets;
}

bool XRefRebuilderImpl::HasUnlistedObjsBehind(std::uint64_t offset) {
  m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  Scan(true);
  return std::any_of(m_objs.begin(), m_objs.end(),
                     [&](const FoundObj& obj) { return IsKnown(obj) && !m_table.IsListed(obj.obj_num); });
}

bool XRefRebuilderImpl::HasUnlistedObjs() {
  Scan();
  for (std::size_t i = 1; i < m_table.Size(); ++i)
    if (m_table.FindMade(i) && !m_table.IsListed(i)) m_missed.insert(i);  // by a trailer
  const bool is_encrypted = FindUnloaded(*mp_doc->GetTrailer(), e_Encrypt) != nullptr;
  for (const FoundObj& obj : std::vector(m_objs)) {
    if (is_encrypted || !obj.is_obj_stream || !IsInUse(obj)) continue;
    try {
      Indirect& stream = *m_table.Find(obj.obj_num);
      const ObjStmParser members(stream, *mp_doc, m_obj_num_limit);
      for (std::size_t i = 0; i < members.GetCount(); ++i)
        if (members.GetObjNumAt(i) != 0 && !m_table.IsListed(members.GetObjNumAt(i))) return true;
      NoteReferences(stream);
    } catch (const Common::Exception&) {
      // The other streams may be fine.
    }
  }
  return std::any_of(m_objs.begin(), m_objs.end(),
                     [&](const FoundObj& obj) { return IsKnown(obj) && m_missed.contains(obj.obj_num); });
}

void XRefRebuilderImpl::NoteReferences(Indirect& obj_stream) {
  const std::unique_ptr<Filters::Filter> data = obj_stream.GetDecodedStream();
  m_stream = WindowReader(*data);
  m_notes_references = true;
  for (ClearStack(); GetObj(); ClearStack()) {
  }
}

// Whether the table leads there.
bool XRefRebuilderImpl::IsInUse(const FoundObj& obj) const {
  if (!IsKnown(obj)) return false;
  const Indirect* const entry = m_table.FindMade(obj.obj_num);
  const auto listing = m_table.FindListing(obj.obj_num);
  const std::uint64_t offset = entry ? entry->GetOffset() : listing ? listing->offset : 0;
  const Indirect::EntryType type = entry ? entry->GetField1() : listing ? listing->type : Indirect::e_free;
  // Some tables point at the line end before the header.
  return type == Indirect::e_in_use && offset <= obj.offset && obj.offset - offset <= 2;
}

void XRefRebuilderImpl::Scan(bool only_section) {
  struct Integer {
    std::uint64_t value;
    std::uint64_t offset;
  };
  std::optional<Integer> before_last, last;
  for (;;) {
    SkipSpaceAndComments();
    std::uint64_t offset = m_stream.Tell();
    NextToken();
    std::string_view token = GetToken();
    if (token.empty()) return;
    // Some programs leave out the line end here.
    if (constexpr std::string_view keyword = "endobj"; token.starts_with(keyword)) {
      token.remove_prefix(keyword.size());
      offset += keyword.size();
    }
    Integer number{0, offset};
    const char* const end = token.data() + token.size();
    if (!token.empty() && std::from_chars(token.data(), end, number.value).ptr == end) {
      before_last = std::exchange(last, number);
      continue;
    }
    if (before_last && (token.starts_with("obj") || IsSlipOf(token, "obj"))) {
      const std::uint64_t obj_num = before_last->value;
      if (obj_num > 0 && obj_num < m_obj_num_limit)
        ReadObj({before_last->offset, static_cast<std::uint32_t>(obj_num),
                 static_cast<std::uint16_t>(last->value)});
    } else if (only_section && token == "xref") {
      return;
    } else if (IsSlipOf(token, "trailer")) {
      m_trailers.push_back({m_stream.Tell(), 0, {}});
    }
    before_last = last = std::nullopt;
  }
}

// Afterwards the next object may begin anywhere behind the header: this one may be damaged.
void XRefRebuilderImpl::ReadObj(FoundObj obj) {
  const std::uint64_t body = m_stream.Tell();
  m_notes_references = IsInUse(obj);
  // Each damaged object may have to be read to the end of the file to find that out.
  constexpr int max_file_reads = 8;
  if (m_wasted_size / max_file_reads > m_file_size) return Record(obj);
  try {
    if (ReadBody(obj)) return;
  } catch (const Common::Exception&) {
  }
  m_wasted_size += m_stream.Tell() - body;
  m_stream.Seek(static_cast<std::int64_t>(body), Filters::Filter::e_begin);
}

bool XRefRebuilderImpl::ReadBody(const FoundObj& obj) {
  ClearStack();
  SkipSpaceAndComments();
  const std::uint64_t first = m_stream.Tell();
  // Where the last two objects begin. Without an "endobj" they are the header of the next object.
  std::array<std::uint64_t, 2> last = {first, first};
  std::uint64_t next = first;
  m_has_mended = false;
  if (GetUnopenedDict()) {
    SkipSpaceAndComments();
    next = m_stream.Tell();
  }
  m_end_of_open_container = std::nullopt;
  bool is_stream = false;
  while (!(is_stream = SkipDamagedStreamKeyword()) && GetObj()) {
    last = {last[1], next};
    SkipSpaceAndComments();
    next = m_end_of_open_container.value_or(m_stream.Tell());
    if (!m_end_of_open_container) continue;
    m_stream.Seek(static_cast<std::int64_t>(next), Filters::Filter::e_begin);
    NextToken();
    break;
  }
  if (GetStackSize() == 0) return false;

  const std::string_view keyword = GetToken();
  const bool is_closed = !keyword.empty() && !m_end_of_open_container;
  // Two numbers are no object here, but the header of the next one, or this one's again.
  if (keyword.starts_with("obj") && is_closed && GetStackSize() == 2) return false;
  if (is_stream || (keyword == "stream" && is_closed)) {
    if (GetStackSize() != 1 || !GetStackAt(0)->IsDict()) return false;
    ReadStream(obj, first);
    return true;
  }
  // A part of an object is better than none, but an older whole copy is better still.
  const bool is_whole = is_closed && !m_has_mended;
  if (is_whole || obj.obj_num >= m_objs.size() || !IsKnown(m_objs[obj.obj_num])) Record(obj);
  if (keyword == "endobj") return true;
  // The header of the next object went into the container.
  if (keyword.starts_with("obj") && m_end_of_open_container) return false;
  const bool is_next_header = keyword.starts_with("obj") && GetStackSize() > 2;
  m_stream.Seek(static_cast<std::int64_t>(is_next_header ? last[0] : next), Filters::Filter::e_begin);
  return true;
}

void XRefRebuilderImpl::ReadStream(FoundObj obj, std::uint64_t dict_offset) {
  SkipStreamEOL();
  const Obj& dict = *GetStackAt(0);
  // No other stream has these two, whose /Type may be damaged.
  obj.is_obj_stream = HasType(dict, e_ObjStm) || (dict.FindObj(e_N) && dict.FindObj(e_First));
  if (HasType(dict, e_XRef) || (dict.FindObj(e_W) && dict.FindObj(e_Size)))
    m_trailers.push_back({dict_offset, m_stream.Tell(), obj});
  else
    Record(obj);
  SkipStreamData(dict);
}

void XRefRebuilderImpl::SkipStreamData(const Obj& dict) {
  const std::uint64_t start = m_stream.Tell();
  const Obj* const length_entry = dict.FindObj(e_Length);
  const auto length = length_entry && length_entry->IsNumber()
                          ? Common::CheckedInteger<std::uint64_t>(length_entry->GetNumber())
                          : std::nullopt;
  const bool fits = length && *length <= m_file_size - start;
  std::uint64_t end = fits ? start + *length : start;
  if (!fits || !IsEndOfData(m_stream, end)) {
    const std::uint64_t found_end = FindStreamEnd(start);
    const bool is_right = fits && *length > 0 && end < found_end && !AreMoreData(m_stream, end, found_end);
    if (!is_right) end = found_end;
  }
  m_stream.Seek(static_cast<std::int64_t>(end), Filters::Filter::e_begin);
}

// The start itself when the stream has no end.
std::uint64_t XRefRebuilderImpl::FindStreamEnd(std::uint64_t start) {
  if (!m_has_stream_end) return start;
  const auto is_at = [&](std::uint64_t offset, std::string_view text) {
    m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
    return std::all_of(text.begin(), text.end(), [&](char c) { return m_stream.Get() == c; });
  };
  const auto find_end = [&](std::uint64_t offset) {
    m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
    return offset + FileStream::CalcStmLength(m_stream);
  };
  std::uint64_t first_end = start;
  try {
    first_end = find_end(start);
    if (!m_has_attachment_end || !is_at(start, "%PDF-")) return first_end;
    // An attached file has streams of its own, whose ends and objects mean nothing here.
    constexpr std::string_view last_line = "%%EOF", keyword = "\r\nendstream";
    for (std::uint64_t end = first_end;; end = find_end(end + keyword.size()))
      for (const std::size_t line_end : {0, 1, 2})
        if (is_at(end - last_line.size() - line_end, last_line)) return end;
  } catch (const Common::Exception&) {
    (first_end == start ? m_has_stream_end : m_has_attachment_end) = false;
  }
  return first_end;
}

void XRefRebuilderImpl::Record(const FoundObj& obj) {
  if (obj.obj_num >= m_objs.size()) {
    if (obj.obj_num >= m_objs.capacity()) m_objs.reserve(obj.obj_num + obj.obj_num / 2 + 1);
    m_objs.resize(obj.obj_num + 1);
  }
  m_objs[obj.obj_num] = obj;
}

bool XRefRebuilderImpl::ContainerOperator(std::string_view keyword) {
  const auto reference = TakeReference(keyword);
  if (!reference) {
    if (SkipWord(keyword)) return true;
    if (!m_end_of_open_container) m_end_of_open_container = m_stream.Tell() - keyword.size();
    return false;
  }
  const auto obj_num = Common::CheckedInteger<std::uint64_t>(reference->obj_num);
  if (m_notes_references && obj_num && *obj_num != 0 && !m_table.IsListed(*obj_num))
    m_missed.insert(*obj_num);
  if (!m_keeps_references || !obj_num || *obj_num == 0 || *obj_num >= m_obj_num_limit) {
    PushStack(OwnedValue(new Null));
    return true;
  }
  // It may still be found in an object stream.
  XRefSlot& slot = m_table.Grow(*obj_num);
  if (!slot)
    slot = std::make_unique<Indirect>(*mp_doc, nullptr, 0, static_cast<std::uint32_t>(*obj_num),
                                      Common::SaturatedInteger<std::uint16_t>(reference->generation),
                                      Indirect::e_free, false);
  PushStack(OwnedValue(slot.Get()));
  return true;
}

// Null when it can't be read.
OwnedValue XRefRebuilderImpl::ReadTrailer(const TrailerPlace& place) {
  m_stream.Seek(static_cast<std::int64_t>(place.dict_offset), Filters::Filter::e_begin);
  ClearStack();
  m_has_mended = false;
  try {
    SkipSpaceAndComments();
    const bool is_dict = GetUnopenedDict() || (m_stream.Peek() == '<' && GetObj() && GetStackAt(0)->IsDict());
    if (!is_dict) return nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
  OwnedValue dict = TakeStack();
  if (place.data_offset == 0) return dict;
  return OwnedValue(new FileStream(std::unique_ptr<Dict>(static_cast<Dict*>(dict.release())),
                                   place.data_offset, place.obj.obj_num, place.obj.gen_num));
}

// The newest trailer that names a catalog holds. That of a linearized file's last section, for one, doesn't.
void XRefRebuilderImpl::SetTrailer() {
  m_keeps_references = true;
  OwnedValue trailer;
  std::vector<OwnedValue> others;
  for (auto place = m_trailers.rbegin(); place != m_trailers.rend(); ++place) {
    OwnedValue found = ReadTrailer(*place);
    if (!found) continue;
    if (!trailer && HasCatalog(*found) && !m_has_mended) {
      trailer = std::move(found);
    } else {
      others.push_back(std::move(found));
    }
  }
  const auto damaged =
      std::find_if(others.begin(), others.end(), [](const OwnedValue& other) { return HasCatalog(*other); });
  if (!trailer && damaged != others.end()) {
    trailer = std::move(*damaged);
    others.erase(damaged);
  }
  if (!trailer) trailer.reset(new Dict);
  for (const StdName key : {e_Encrypt, e_ID, e_Info}) {
    for (auto other = others.begin(); other != others.end() && !FindUnloaded(*trailer, key); ++other)
      if (const Obj* const value = FindUnloaded(**other, key)) trailer->Put(key, value->Clone());
  }
  // Objects that are loaded before a password comes may refer to members of object streams.
  const Obj* const size = FindUnloaded(*trailer, e_Size);
  const auto count =
      size && size->IsNumber() ? Common::CheckedInteger<std::uint64_t>(size->GetNumber()) : std::nullopt;
  if (count && *count > 0 && *count <= m_obj_num_limit) m_table.Grow(*count - 1);

  mp_doc->GetFileStructure().uses_xref_streams = trailer->IsStream();
  m_table.Grow(0) = std::make_unique<Indirect>(*mp_doc, trailer.get(), 0, 0, 65535, Indirect::e_free, false);
  static_cast<void>(trailer.release());
}

std::vector<std::uint32_t> XRefRebuilder::Rebuild(DocImpl& doc) { return XRefRebuilderImpl(doc).Rebuild(); }
bool XRefRebuilder::HasUnlistedObjs(DocImpl& doc, std::uint64_t last_offset, bool has_gaps) {
  return (has_gaps || XRefRebuilderImpl(doc).HasUnlistedObjsBehind(last_offset)) &&
         XRefRebuilderImpl(doc).HasUnlistedObjs();
}

std::vector<std::uint64_t> XRefRebuilder::FindOffsets(DocImpl& doc) {
  return XRefRebuilderImpl(doc).FindOffsets();
}

void XRefRebuilder::AddCompressedObjects(DocImpl& doc, const std::vector<std::uint32_t>& streams) {
  for (const std::uint32_t obj_num : streams) {
    try {
      doc.GetObjParser()->LoadCompressedObjects(*doc.GetObj(obj_num), true);
    } catch (const Common::Exception&) {
      // The other streams may be fine.
    }
  }
  FillEmptySlots(doc);
  for (std::size_t i = 0; i < doc.GetXRefTable().Size(); ++i) doc.GetXRefTable().GetAt(i)->SetModified(true);
}

}  // namespace flx::SDF
