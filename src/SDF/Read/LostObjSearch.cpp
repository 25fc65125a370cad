/*
 * Tells whether a document needs objects that its cross-reference table omits. Cheaper tests look
 * for any unlisted object first, and only when one succeeds is the whole file parsed. That parse
 * collects the unlisted numbers that objects in use refer to, and the object streams in use are
 * then decoded to add theirs. An unlisted member of such a stream settles the matter at once;
 * otherwise the collected numbers are compared with the objects found.
 */
#include "SDF/Read/LostObjSearch.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <optional>
#include <set>
#include <string_view>

#include "Common/Exception.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Read/FileScan.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Values.h"

namespace flx::SDF {

namespace {

// Of a header whose keyword follows the text; 0 for anything else.
std::uint64_t FindObjNumBefore(std::string_view text) {
  // Works backwards: the first pass takes the generation, the second the object number, so "12 0 "
  // gives 12. Blanks must follow each number, which is why the "end" of "endobj" gives 0.
  std::string_view digits;
  for (int i = 0; i < 2; ++i) {
    const std::size_t end = text.find_last_not_of(std::string_view("\0\t\n\f\r ", 6)) + 1;
    const std::size_t begin = text.find_last_not_of("0123456789", end - 1) + 1;
    if (end == 0 || end == text.size() || begin == end) return 0;
    digits = text.substr(begin, end - begin);
    text = text.substr(0, begin);
  }
  // Stays 0 when the digits don't fit into 64 bits, as from_chars then leaves it alone.
  std::uint64_t obj_num = 0;
  std::from_chars(digits.data(), digits.data() + digits.size(), obj_num);
  return obj_num;
}

class LostObjSearch final : public FileScan {
public:
  explicit LostObjSearch(DocImpl& doc) : FileScan(doc), m_table(doc.GetXRefTable()) {}

  bool HasUnlistedObjsBehind(std::uint64_t offset);
  bool HasUnlistedHeader();
  bool HasUnlistedMember();
  bool HasLostObjs();

private:
  void BeginObj(const FoundObj& obj) override { m_notes_references = IsInUse(obj); }
  OwnedValue MakeReference(std::uint32_t obj_num, double generation) override;
  bool HasUnlistedMember(Indirect& obj_stream) const;
  std::optional<XRefSlot::Listing> FindEntry(std::size_t obj_num) const;
  bool IsInUse(const FoundObj& obj) const;
  void NoteReferences(Indirect& obj_stream);

  const XRefTable& m_table;
  // Set anew for each object of the scan, so that an old version, to which the table no longer
  // leads, adds nothing to m_missed.
  bool m_notes_references = false;
  // The numbers that objects in use refer to, and that no table lists.
  std::set<std::uint64_t> m_missed;
};

bool LostObjSearch::HasUnlistedObjsBehind(std::uint64_t offset) {
  m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  Scan(true);
  return std::any_of(GetObjs().begin(), GetObjs().end(),
                     [&](const FoundObj& obj) { return IsKnown(obj) && !m_table.IsListed(obj.obj_num); });
}

// Looks for nothing but the headers of objects. Many sound files have gaps, and to read all objects of a
// large one would take longer than to open it.
bool LostObjSearch::HasUnlistedHeader() {
  constexpr std::string_view keyword = "obj";
  constexpr std::size_t max_header_size = 32;
  std::vector<std::uint8_t> buffer(1 << 18);
  std::size_t kept = 0;
  while (true) {
    const std::size_t size = kept + m_stream.Read(std::span(buffer).subspan(kept));
    const std::string_view text(reinterpret_cast<const char*>(buffer.data()), size);
    // Starts at byte 30 when 32 were kept: a keyword cut by the buffer's end is found, while one
    // already seen whole isn't tried again.
    std::size_t end = text.find(keyword, kept > 0 ? kept - keyword.size() + 1 : 0);
    for (; end != std::string_view::npos; end = text.find(keyword, end + 1)) {
      const std::uint64_t obj_num = FindObjNumBefore(text.substr(0, end));
      if (obj_num > 0 && obj_num < m_obj_num_limit && !m_table.IsListed(obj_num)) return true;
    }
    if (size < buffer.size()) return false;
    kept = max_header_size;
    std::copy(buffer.end() - max_header_size, buffer.end(), buffer.begin());
  }
}

// Whether an object stream has more members than the table knows. Those of an encrypted file must wait.
bool LostObjSearch::HasUnlistedMember() {
  if (FindUnloaded(*mp_doc->GetTrailer(), e_Encrypt)) return false;
  std::map<std::uint64_t, std::size_t> listed_counts;
  for (std::size_t i = 1; i < m_table.Size(); ++i)
    if (const auto entry = FindEntry(i); entry && entry->type == Indirect::e_compressed)
      ++listed_counts[entry->offset];
  return std::any_of(listed_counts.begin(), listed_counts.end(), [&](const auto& listed) {
    Indirect* const stream = m_table.Find(listed.first);
    bool has_unlisted = false;
    // The other streams may be fine.
    SkipDamage([&] {
      // Equal counts spare the parsing: with /N 100 and 100 entries the stream is passed over,
      // with 98 entries its member numbers are looked up.
      if (stream && AsNumber(stream->FindObj(e_N)) != listed.second)
        has_unlisted = HasUnlistedMember(*stream);
    });
    return has_unlisted;
  });
}

bool LostObjSearch::HasUnlistedMember(Indirect& obj_stream) const {
  const ObjStmParser members(obj_stream, *mp_doc, m_obj_num_limit);
  for (std::size_t i = 0; i < members.GetCount(); ++i)
    if (members.GetObjNumAt(i) != 0 && !m_table.IsListed(members.GetObjNumAt(i))) return true;
  return false;
}

bool LostObjSearch::HasLostObjs() {
  Scan();
  for (std::size_t i = 1; i < m_table.Size(); ++i)
    if (m_table.FindMade(i) && !m_table.IsListed(i)) m_missed.insert(i);  // by a trailer
  const bool is_encrypted = FindUnloaded(*mp_doc->GetTrailer(), e_Encrypt) != nullptr;
  for (const FoundObj& obj : std::vector(GetObjs())) {
    if (is_encrypted || !obj.is_obj_stream || !IsInUse(obj)) continue;
    try {
      Indirect& stream = *m_table.Find(obj.obj_num);
      if (HasUnlistedMember(stream)) return true;
      NoteReferences(stream);
    } catch (const Common::Exception&) {
      // The other streams may be fine.
    }
  }
  // A missed number alone proves nothing, as a reference may name an object that doesn't exist;
  // the scan must have found it too.
  return std::any_of(GetObjs().begin(), GetObjs().end(),
                     [&](const FoundObj& obj) { return IsKnown(obj) && m_missed.contains(obj.obj_num); });
}

void LostObjSearch::NoteReferences(Indirect& obj_stream) {
  const std::unique_ptr<Filters::Filter> data = obj_stream.GetDecodedStream();
  // From here on m_stream reads the decoded data and isn't set back, so the scan of the file must
  // be over.
  m_stream = WindowReader(*data);
  // The flag still has the value that the last scanned object gave it.
  m_notes_references = true;
  // The objects are dropped at once; they are parsed only for the calls of MakeReference.
  for (ClearStack(); GetObj(); ClearStack()) {
  }
}

OwnedValue LostObjSearch::MakeReference(std::uint32_t obj_num, double generation) {
  if (m_notes_references && !m_table.IsListed(obj_num)) m_missed.insert(obj_num);
  return FileScan::MakeReference(obj_num, generation);
}

std::optional<XRefSlot::Listing> LostObjSearch::FindEntry(std::size_t obj_num) const {
  // An object that the table has already made goes before the bare listing.
  const Indirect* const entry = m_table.FindMade(obj_num);
  if (!entry) return m_table.FindListing(obj_num);
  return XRefSlot::Listing{entry->GetField1(), entry->GetOffset(), entry->GetField3()};
}

// Whether the table leads there.
bool LostObjSearch::IsInUse(const FoundObj& obj) const {
  // With an entry at 1000, headers at 1000 to 1002 match. Comparing the offsets first keeps the
  // unsigned difference from wrapping round.
  const auto entry = IsKnown(obj) ? FindEntry(obj.obj_num) : std::nullopt;
  // Some tables point at the line end before the header.
  return entry && entry->type == Indirect::e_in_use && entry->offset <= obj.offset &&
         obj.offset - entry->offset <= 2;
}

}  // namespace

bool HasLostObjs(DocImpl& doc, std::uint64_t end_of_listed, bool has_gaps) {
  // Each test gets a search of its own: HasUnlistedHeader reads on from where m_stream stands, and
  // HasLostObjs must start with m_missed empty.
  const bool has_unlisted =
      has_gaps ? LostObjSearch(doc).HasUnlistedHeader() || LostObjSearch(doc).HasUnlistedMember()
               : LostObjSearch(doc).HasUnlistedObjsBehind(end_of_listed);
  return has_unlisted && LostObjSearch(doc).HasLostObjs();
}

}  // namespace flx::SDF
