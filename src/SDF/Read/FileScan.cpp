#include "SDF/Read/FileScan.h"

#include <algorithm>
#include <charconv>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/Slips.h"
#include "SDF/Read/StreamEnd.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

bool HasType(const Obj& dict, StdName type) {
  return IsNamed(dict.FindObj(e_Type), StdNameTable::GetText(type));
}

}  // namespace

FileScan::FileScan(DocImpl& doc) : MendingParser(&doc), m_stream_owner(doc.CreateInputIterator()) {
  FLX_CHECK(m_stream_owner.get() && m_stream_owner->CanSeek() && m_stream_owner->IsInputFilter(),
            "The input filter is not seekable");
  m_stream = WindowReader(*m_stream_owner);
  m_file_size = m_stream.TotalFilterSize();
  m_obj_num_limit = XRefTable::GetObjNumLimit(m_file_size);
}

void FileScan::Scan(bool only_section) {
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
void FileScan::ReadObj(FoundObj obj) {
  const std::uint64_t body = m_stream.Tell();
  BeginObj(obj);
  // Each damaged object may have to be read to the end of the file to find that out.
  constexpr int max_file_reads = 8;
  if (m_wasted_size / max_file_reads > m_file_size) return Record(obj);
  try {
    if (RecordBody(obj)) return;
  } catch (const Common::Exception&) {
  }
  m_wasted_size += m_stream.Tell() - body;
  m_stream.Seek(static_cast<std::int64_t>(body), Filters::Filter::e_begin);
}

bool FileScan::RecordBody(const FoundObj& obj) {
  const Body body = ReadBody(Purpose::e_scan);
  if (GetStackSize() == 0) return false;

  const std::string_view keyword = GetToken();
  const bool is_closed = !keyword.empty() && !body.is_open;
  // Two numbers are no object here, but the header of the next one, or this one's again.
  if (keyword.starts_with("obj") && is_closed && GetStackSize() == 2) return false;
  if (keyword == "stream" && is_closed) {
    if (GetStackSize() != 1 || !GetStackAt(0)->IsDict()) return false;
    ReadStream(obj, body.begin);
    return true;
  }
  // A part of an object is better than none, but an older whole copy is better still.
  const bool is_whole = is_closed && !HasLostPart();
  if (is_whole || obj.obj_num >= m_objs.size() || !IsKnown(m_objs[obj.obj_num])) Record(obj);
  if (keyword == "endobj") return true;
  // The header of the next object went into the container.
  if (keyword.starts_with("obj") && body.is_open) return false;
  const bool is_next_header = keyword.starts_with("obj") && GetStackSize() > 2;
  m_stream.Seek(static_cast<std::int64_t>(is_next_header ? body.last_two : body.end),
                Filters::Filter::e_begin);
  return true;
}

void FileScan::ReadStream(FoundObj obj, std::uint64_t dict_offset) {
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

void FileScan::SkipStreamData(const Obj& dict) {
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
std::uint64_t FileScan::FindStreamEnd(std::uint64_t start) {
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

void FileScan::Record(const FoundObj& obj) {
  if (obj.obj_num >= m_objs.size()) {
    if (obj.obj_num >= m_objs.capacity()) m_objs.reserve(obj.obj_num + obj.obj_num / 2 + 1);
    m_objs.resize(obj.obj_num + 1);
  }
  m_objs[obj.obj_num] = obj;
}

OwnedValue FileScan::MakeReference(std::uint32_t, double) { return OwnedValue(new Null); }

}  // namespace flx::SDF
