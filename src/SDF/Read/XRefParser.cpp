/*
 * Fills the document's cross-reference table, starting from the end of the file and working back
 * through older sections. Parse finds the header and the startxref offset, reads the newest
 * section and follows the links in the trailers. Classic tables pass through ClassicTable and
 * streams through ReadXRefStream; both end in AddEntry, which keeps what a newer section said.
 * Offsets count from the header, so m_header_offset has to be set before sections are read.
 * Doubtful free entries are gathered on the way and judged after the last section. A failed check
 * abandons the parse rather than lose objects silently.
 */
#include "SDF/Read/XRefParser.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <string>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/IFallible.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/LostObjSearch.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Read/Syntax.h"
#include "SDF/Values.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace PDFA = PDF::PDFA;

namespace {

bool IsDigit(int byte) { return byte >= '0' && byte <= '9'; }
bool IsDelimiter(int byte) { return byte > 0 && std::strchr("()<>[]{}/", byte); }

std::string_view ToText(std::span<const std::uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// "%PDF-1.", a digit from 0 to 7, a line end and a comment.
bool IsPDFAHeader(std::string_view text) {
  // The minimum size keeps the indexes in range. Behind a single line end the percent sign stands
  // at index 9, behind "\r\n" at 10.
  return text.size() >= 13 && text.starts_with("%PDF-1.") && text[7] >= '0' && text[7] <= '7' &&
         (text[8] == '\r' || text[8] == '\n') && (text[9] == '%' || text[10] == '%');
}

// The comment that marks a file as binary.
bool IsBinaryComment(std::string_view text) {
  return text.size() >= 5 && text[0] == '%' &&
         std::all_of(text.begin() + 1, text.begin() + 5, [](char c) { return (c & 0x80) != 0; });
}

const Obj* FindFileID(const Obj& trailer) {
  const Obj* const id = FindUnloaded(trailer, e_ID);
  if (!id || id->IsIndirect() || !id->IsArray() || id->Size() != 2) return nullptr;
  const bool has_strings = !id->GetAt(0)->IsIndirect() && id->GetAt(0)->IsString() &&
                           !id->GetAt(1)->IsIndirect() && id->GetAt(1)->IsString();
  return has_strings ? id : nullptr;
}

}  // namespace

XRefParser::XRefParser(DocImpl* doc, Filters::Filter& input)
    : Parser(doc, input), m_table(doc->GetXRefTable()), m_file_size(m_stream.TotalFilterSize()) {}

XRefParser::~XRefParser() = default;

// Returns how many bytes stand before the header, or 0 if the first 1024 bytes hold none. With 10
// bytes of junk in front, an entry that says 17 is read at 27.
std::uint64_t XRefParser::FindHeader() {
  std::array<std::uint8_t, 1024> window;
  m_stream.Seek(0, Filters::Filter::e_begin);
  const std::span<const std::uint8_t> bytes = std::span(window).first(m_stream.Read(window));
  const std::string_view text = ToText(bytes);
  const bool checks_pdfa = GetPDFALevel() != 0;
  if (GetPDFALevel() >= 3 && !IsPDFAHeader(text)) ReportPDFA(PDFA::e_bad_header);

  const auto header = FindHeaderText(bytes, 30);
  if (checks_pdfa && (!header || header->first != 0)) ReportPDFA(PDFA::e_header_not_first);
  if (!header) return 0;
  const auto [begin, end] = *header;
  FileStructure& structure = mp_doc->GetFileStructure();
  structure.header = text.substr(begin, end - begin);

  std::string_view rest = text.substr(end);
  if (checks_pdfa && begin == 0) {
    while (!rest.empty() && Syntax::IsSpace(rest.front())) rest.remove_prefix(1);
    if (!IsBinaryComment(rest)) ReportPDFA(PDFA::e_no_binary_comment);
  }
  while (!rest.empty() && !IsDigit(rest.front())) rest.remove_prefix(1);
  // from_chars leaves its target alone when it finds no digits, so 0 has to be set first. If "5 0
  // obj" comes next, the result is 5, and that number is the one whose entry may give offset 0 and
  // still be in use.
  structure.first_obj_num = 0;
  std::from_chars(rest.data(), rest.data() + rest.size(), structure.first_obj_num);
  return begin;
}

std::uint64_t XRefParser::FindXRefOffset() {
  std::array<std::uint8_t, 1028> window;
  const std::uint64_t tail_size = std::min<std::uint64_t>(window.size(), m_file_size);
  m_stream.Seek(-static_cast<std::int64_t>(tail_size), Filters::Filter::e_end);
  const std::string_view tail = ToText(std::span(window).first(m_stream.Read(window)));

  constexpr std::string_view keyword = "startxref";
  // Searches backwards and passes over matches that are glued to the end of another word. A match
  // at index 0 is refused below, as the byte before it can't be seen.
  std::size_t found = tail.rfind(keyword);
  while (found != std::string_view::npos && found > 0 &&
         !Syntax::IsSpace(static_cast<std::uint8_t>(tail[found - 1])) && !IsDelimiter(tail[found - 1]))
    found = tail.rfind(keyword, found - 1);
  if (found == std::string_view::npos || found == 0)
    FLX_CHECK(false, "PDF startxref not found. The file is not a valid PDF document.");

  // Turns the index in the tail into a place in the file: with 5000 bytes, a tail of 1028 and a
  // match at 1000, that is 3972 + 1000 + 9 = 4981.
  m_stream.Seek(static_cast<std::int64_t>(m_file_size - tail.size() + found + keyword.size()),
                Filters::Filter::e_begin);
  ClearStack();
  GetObj();
  FLX_CHECK(m_operand_stack.size() == 1, "startxref expects a single argument");
  const auto offset = Common::CheckedInteger<std::int64_t>(m_operand_stack[0]->GetNumber());
  FLX_CHECK(offset && *offset >= 0, "startxref expects a single argument");

  if (GetPDFALevel() != 0) {
    const int line_end = m_stream.Peek();
    // The order of the tests matters, as SkipEOLPeek moves the stream. The loop below reads no
    // further once a byte differs.
    bool is_end = (line_end == '\r' || line_end == '\n') && SkipEOLPeek() == '%';
    for (const char c : std::string_view("%%EOF")) is_end = is_end && m_stream.Get() == c;
    if (!is_end || SkipEOLGet() != -1) ReportPDFA(PDFA::e_data_after_eof);
  }
  return static_cast<std::uint64_t>(*offset);
}

// An absent key and 0 both give none, while a negative number fails. The result already includes
// the header offset.
std::optional<std::uint64_t> XRefParser::GetSectionOffset(const Obj& trailer, StdName key) const {
  const Obj* const value = trailer.FindObj(key);
  if (!value) return std::nullopt;
  const auto offset = Common::CheckedInteger<std::int64_t>(value->GetNumber());
  FLX_CHECK(offset && *offset >= 0, "Could not read the trailer.");
  // Some programs write 0 for "none". Sections never start there.
  if (*offset == 0) return std::nullopt;
  return static_cast<std::uint64_t>(*offset) + m_header_offset;
}

void XRefParser::Parse() {
  m_header_offset = FindHeader();
  mp_doc->GetFileStructure().header_offset = m_header_offset;
  const std::uint64_t start = FindXRefOffset() + m_header_offset;
  m_table.SetLastXRefOffset(start);

  const Obj* const trailer1 = ParseXRef(start, true);
  FLX_CHECK(trailer1, "Could not read the trailer.");
  if (const Obj* const size = trailer1->FindObj(e_Size); size && size->IsNumber()) {
    const auto count = Common::CheckedInteger<std::uint64_t>(size->GetNumber());
    FLX_CHECK(count && *count <= XRefTable::s_max_obj_num + 1, "Bad xref");
    MakeRoom(*count);
  }

  // Entries are only filled while unset, so what newer sections say holds.
  const Obj* trailer = trailer1;
  // Keeps sections that link in a circle from being read forever. A repeated XRefStm is merely
  // skipped, but a repeated Prev fails.
  std::set<std::uint64_t> offsets_read = {start};
  for (;;) {
    const auto hidden = GetSectionOffset(*trailer, e_XRefStm);
    // Comes right after its table, whose free numbers it may fill, and before Prev, so that it
    // takes precedence over older sections.
    if (hidden && offsets_read.insert(*hidden).second) ParseHiddenSection(*hidden);
    const auto previous = GetSectionOffset(*trailer, e_Prev);
    if (!previous) break;
    // What it should have led to is missing.
    FLX_CHECK(offsets_read.insert(*previous).second, "Bad xref");
    trailer = ParseXRef(*previous, false);
    FLX_CHECK(trailer, "Could not read the trailer.");
  }

  // The search for lost objects goes by what no section lists.
  UnlistDoubtfulNumbers();
  // Has to stay between its neighbours: the call before it unlists doubtful numbers so that they
  // show as gaps, and the one after it lists them as free, which would hide them.
  FLX_CHECK(!MissesObjs(), "Bad xref");
  FreeUnlistedNumbers();
  if (GetPDFALevel() != 0) CheckPDFAFileIDs(*trailer1, *trailer);
}

// A number may be free by mistake: a wrong letter hides its object, or the object's place was lost.
void XRefParser::UnlistDoubtfulNumbers() {
  // Each pair is a number listed as free whose offset nevertheless led to the header of an object
  // with that number. AddEntry has taken out those that an older section had in use at the same
  // place.
  for (const auto& [obj_num, offset] : m_free_places) {
    // One that a trailer refers to is needed, as are those without a place.
    if (m_table.FindMade(obj_num))
      m_numbers_without_place.push_back(obj_num);
    else
      m_table.GetAt(obj_num) = XRefSlot();
  }
  for (const std::uint32_t obj_num : m_numbers_without_place) {
    Indirect& entry = *m_table.Find(obj_num);
    // The unset offset makes the number count as unlisted again. An entry that a hidden section
    // has since located is no longer free and stays.
    if (entry.IsFree()) entry.SetOffset(Indirect::s_unset_offset);
  }
}

// For when no object was found for them, nor for the numbers that only references made.
void XRefParser::FreeUnlistedNumbers() {
  for (const auto& [obj_num, offset] : m_free_places)
    if (!m_table.IsListed(obj_num)) m_table.List(obj_num, Indirect::e_free, 0, 0);
  // Entry 0 heads the list of free numbers.
  Indirect& head = *m_table.GetAt(0);
  if (!head.IsFree()) {
    head.SetField1(Indirect::e_free);
    head.SetOffset(0);
  }
  // Entries that a reference made and no section filled still have the unset offset. With 0 they
  // are ordinary free numbers.
  for (std::size_t i = 0; i < m_table.Size(); ++i)
    if (Indirect* const entry = m_table.FindMade(i); entry && entry->GetOffset() == Indirect::s_unset_offset)
      entry->SetOffset(0);
}

// Whether some section is lost, or an entry. What they had listed would be null without a word.
bool XRefParser::MissesObjs() const {
  // Of a download, much is still to come.
  if (!mp_doc->GetInput() || mp_doc->GetDownload()) return false;
  bool has_gaps = false;
  std::uint64_t last_offset = 0;
  for (std::uint32_t obj_num = 1; obj_num < m_table.Size(); ++obj_num) {
    // Whether a section lists the very stream it is stored in says nothing about lost objects.
    if (m_stream_numbers.contains(obj_num)) continue;
    const auto listing = m_table.FindListing(obj_num);
    has_gaps |= !listing && !m_table.IsListed(obj_num);
    // Entries for compressed objects are left out, as they give no place in the file.
    if (listing && listing->type == Indirect::e_in_use) last_offset = std::max(last_offset, listing->offset);
  }
  return HasLostObjs(*mp_doc, last_offset, has_gaps);
}

void XRefParser::CheckPDFAFileIDs(const Obj& first_trailer, const Obj& last_trailer) const {
  if (GetPDFALevel() < 3 && mp_doc->GetFileStructure().uses_xref_streams) ReportPDFA(PDFA::e_xref_streams);
  const Obj* const first_id = FindFileID(first_trailer);
  if (!first_id) return ReportPDFA(PDFA::e_no_file_id);
  // The same address means that the chain had a single section, so there is nothing to compare.
  if (&first_trailer == &last_trailer) return;
  const Obj* const last_id = FindFileID(last_trailer);
  // The last trailer of a linearized file may do without one.
  if (last_id && !first_id->IsValueEqual(last_id)) ReportPDFA(PDFA::e_file_ids_differ);
}

// Returns the trailer, or null for an offset behind the end of the file. The first byte tells the
// kind: the "x" of "xref", or else the header of a stream object such as "12 0 obj". The caller
// doesn't own the result.
Obj* XRefParser::ParseXRef(std::uint64_t offset, bool first) {
  if (offset >= m_file_size) return nullptr;
  m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  SkipSpaceAndComments();
  return m_stream.Peek() == 'x' ? ParseClassicSection(first) : ParseStreamSection(first);
}

// A file may hide objects from readers that know classic tables only: its table lists them as free, and a
// cross-reference stream says where they are.
void XRefParser::ParseHiddenSection(std::uint64_t offset) {
  std::vector<std::pair<std::uint64_t, std::uint64_t>> entries;
  for (const std::uint32_t obj_num : std::exchange(m_new_free_numbers, {})) {
    Indirect& entry = *m_table.Find(obj_num);
    entries.emplace_back(obj_num, entry.GetOffset());
    // If 7 is free and names 9 as the next, the 9 is put aside and 7 counts as unlisted while the
    // stream is read. Should the stream not list 7, the 9 comes back.
    entry.SetOffset(Indirect::s_unset_offset);
  }
  // The result isn't needed: Parse goes on from the table's trailer, not from this one, and an
  // offset behind the end of the file just adds nothing.
  ParseXRef(offset, false);
  for (const auto& [obj_num, next_free] : entries)
    if (!m_table.IsListed(obj_num)) m_table.Find(obj_num)->SetOffset(next_free);
}

// Takes the object on the stack as the trailer. The newest passes to entry 0, which owns it from
// then on, hence the release; older ones are kept in m_trailers. The returned pointer is borrowed
// in both cases.
Obj* XRefParser::TakeTrailer(bool first) {
  // It may be the place of another section.
  FLX_CHECK(!m_has_wrong_number, "Could not read the trailer.");
  OwnedValue trailer = TakeStack();
  XRefSlot& head = m_table.Grow(0);
  if (!head)
    head = std::make_unique<Indirect>(*mp_doc, nullptr, Indirect::s_unset_offset, 0, 65535, Indirect::e_free,
                                      false);
  if (first) {
    if (!head->IsFree()) {
      head->SetField1(Indirect::e_free);
      head->SetOffset(0);
      if (GetPDFALevel() != 0) ReportPDFA(PDFA::e_corrupt_document);
    }
    head->SetTarget(trailer.get(), true);
    return trailer.release();
  }
  // Streams find their document through an owner.
  AssocIndirectVst owner_setter(head.Get());
  trailer->Accept(owner_setter);
  return m_trailers.emplace_back(std::move(trailer)).get();
}

// Makes none of the objects, as references do.
void XRefParser::MakeRoom(std::uint64_t size) {
  // The table grows but is never cut here, since older sections may state a smaller size than
  // newer ones.
  if (size > m_table.Size()) m_table.Resize(size);
}

// Sections come newest first, so a number that is listed already keeps its entry, and false tells
// the caller so.
bool XRefParser::AddEntry(std::uint64_t obj_num, Indirect::EntryType type, std::uint64_t offset,
                          std::uint32_t generation) {
  if (m_table.IsListed(obj_num)) {
    // If an older section had the object in use at this very place, the newer one freed it on
    // purpose, and the number is no longer doubtful.
    const auto free_place = type == Indirect::e_in_use ? m_free_places.find(obj_num) : m_free_places.end();
    if (free_place != m_free_places.end() && free_place->second == offset) m_free_places.erase(free_place);
    return false;
  }
  // Entries that a newer section overrules have left above, so a bad offset in them does no harm.
  FLX_CHECK(type != Indirect::e_in_use || offset < m_file_size, "Bad xref");
  m_table.List(obj_num, type, offset, generation);
  return true;
}

// Puts the lines of one classic table into place. Some programs start the numbers of a whole table at 1 in
// place of 0. The first object that the table locates tells.
class XRefParser::ClassicTable {
public:
  // ParseHiddenSection must later find the free numbers of this table alone.
  explicit ClassicTable(XRefParser& parser) : m_parser(parser) { parser.m_new_free_numbers.clear(); }

  void BeginSubsection(std::uint64_t first_number, std::uint64_t count) {
    // After a subsection for 0 to 5, m_end is 6, so one that starts at 3 is out of order and Put
    // checks one of its objects.
    m_is_out_of_order = first_number < m_end;
    m_end = std::max(m_end, first_number + count);
    if (m_has_first_number) return;
    m_has_first_number = true;
    m_first_number = first_number;
    m_is_shift_known = first_number == 0;
  }

  void Add(std::uint64_t obj_num, const Line& line) {
    if (!m_is_shift_known) {
      m_waiting.emplace_back(obj_num, line);
      // The line has to be in the queue by now, because FindShift ends in Finish, which puts the
      // waiting lines in their order.
      if (line.in_use && line.offset != 0) FindShift(obj_num, line.offset);
      return;
    }
    // Without this the unsigned subtraction would wrap, as for number 0 with a shift of 1.
    FLX_CHECK(obj_num >= m_shift, "Bad xref");
    Put(obj_num - m_shift, line);
  }

  void Finish() {
    // Has to come first: otherwise Add would append to m_waiting while the loop runs over it. If
    // the table located no object, the shift is still 0.
    m_is_shift_known = true;
    for (const auto& [obj_num, line] : m_waiting) Add(obj_num, line);
    m_waiting.clear();
  }

private:
  std::optional<ObjHeader> ReadHeaderAt(std::uint64_t offset) {
    // The stream stands in the middle of the table, so its position has to be put back afterwards.
    const std::uint64_t position = m_parser.m_stream.Tell();
    const auto header = m_parser.ReadHeaderAt(offset + m_parser.m_header_offset);
    m_parser.m_stream.Seek(static_cast<std::int64_t>(position), Filters::Filter::e_begin);
    return header;
  }

  // Whatever else stands there isn't read: it may be a token of megabytes.
  bool HasHeaderAt(std::uint64_t offset, std::uint64_t obj_num) {
    const std::uint64_t position = m_parser.m_stream.Tell(), place = offset + m_parser.m_header_offset;
    if (place >= m_parser.m_file_size) return false;
    m_parser.m_stream.Seek(static_cast<std::int64_t>(place), Filters::Filter::e_begin);
    const std::string number = std::to_string(obj_num);
    const bool has_number = std::all_of(number.begin(), number.end(),
                                        [&](char digit) { return m_parser.m_stream.Get() == digit; });
    m_parser.m_stream.Seek(static_cast<std::int64_t>(position), Filters::Filter::e_begin);
    const auto header = has_number ? ReadHeaderAt(offset) : std::nullopt;
    // Matching digits aren't enough: "12 0 obj" begins with 1 as well.
    return header && header->obj_num == obj_num;
  }

  void FindShift(std::uint64_t listed, std::uint64_t offset) {
    const auto found = ReadHeaderAt(offset);
    // If a table that starts at 1 lists as 2 the object headed "1 0 obj", then 1 + 1 == 2 and the
    // shift is 1. If the header says 2, the shift is 0. Any other number fails, and so does a
    // place without a header.
    FLX_CHECK(found && (found->obj_num == listed || found->obj_num + m_first_number == listed), "Bad xref");
    m_shift = listed - found->obj_num;
    if (m_shift != 0 && m_parser.GetPDFALevel() != 0) m_parser.ReportPDFA(PDFA::e_corrupt_document);
    Finish();
  }

  void Put(std::uint64_t obj_num, const Line& line) {
    // A linearization dictionary may be the first thing in a file that has no header.
    const bool in_use =
        line.in_use && (line.offset != 0 || obj_num == m_parser.mp_doc->GetFileStructure().first_obj_num);
    // A wrong digit in a generation or in the first number of a subsection would hide objects.
    const bool has_new_generation = line.generation != 0 && !m_has_generations;
    // Reads a header just where something is odd: for one object in a subsection that is out of
    // order, and for the table's first nonzero generation.
    if (in_use && (m_is_out_of_order || has_new_generation)) {
      const auto header = ReadHeaderAt(line.offset);
      // A place without a readable header isn't taken as a contradiction, nor is a listed
      // generation of 65535.
      const bool is_right = !header || (header->obj_num == obj_num &&
                                        (header->generation == line.generation || line.generation == 0xFFFF));
      FLX_CHECK(is_right, "Bad xref");
      m_is_out_of_order = false;
      m_has_generations |= has_new_generation;
    }
    // That of a free entry names another number, not the place of its object. Sound files may have many.
    const bool may_be_place = !line.in_use && line.generation == 0 && line.offset != 0;
    if (may_be_place && m_free_entries_to_check > 0 && !m_parser.m_table.IsListed(obj_num)) {
      --m_free_entries_to_check;
      if (HasHeaderAt(line.offset, obj_num))
        m_parser.m_free_places.emplace(obj_num, line.offset + m_parser.m_header_offset);
    }
    // The field of a free entry is stored as it stands, since it isn't a place that the header
    // would move.
    const std::uint64_t offset = in_use ? line.offset + m_parser.m_header_offset : line.offset;
    const Indirect::EntryType type = in_use ? Indirect::e_in_use : Indirect::e_free;
    // From here on the number is newly listed as free, either because its line says so or because
    // the line is in use but gives no place.
    if (!m_parser.AddEntry(obj_num, type, offset, line.generation) || in_use) return;
    m_parser.m_new_free_numbers.push_back(static_cast<std::uint32_t>(obj_num));
    if (line.in_use) m_parser.m_numbers_without_place.push_back(static_cast<std::uint32_t>(obj_num));
  }

  XRefParser& m_parser;
  bool m_has_first_number = false;
  std::uint64_t m_first_number = 0;
  bool m_is_shift_known = false;
  std::uint64_t m_shift = 0;
  // Behind the highest number so far.
  std::uint64_t m_end = 0;
  // Whether a subsection begins below that, and none of its objects was checked.
  bool m_is_out_of_order = false;
  bool m_has_generations = false;
  int m_free_entries_to_check = 100;
  std::vector<std::pair<std::uint64_t, Line>> m_waiting;
};

// Takes a place that includes the header offset, and leaves the stream wherever reading stopped,
// so callers inside a table have to seek back. None unless two integers and "obj" stand there.
std::optional<XRefParser::ObjHeader> XRefParser::ReadHeaderAt(std::uint64_t offset) {
  if (offset >= m_file_size) return std::nullopt;
  m_stream.Seek(static_cast<std::int64_t>(offset), Filters::Filter::e_begin);
  std::optional<ObjHeader> header;
  // Anything may stand there.
  SkipDamage([&] {
    const auto obj_num = ReadInteger();
    const auto generation = ReadInteger();
    NextToken();
    if (obj_num && generation && GetToken().starts_with("obj")) header = {*obj_num, *generation};
  });
  return header;
}

// Reads a line such as "0000000017 00000 n" if it lies in the window, and nothing otherwise.
std::optional<XRefParser::Line> XRefParser::ReadPlainLine() {
  // Works on the buffer and moves the stream only when the whole line fits the pattern, so
  // ReadLine can start again at the same byte with the slower token reader.
  const std::uint8_t* const end = m_stream.WindowEnd();
  const std::uint8_t* next = m_stream.WindowBegin();
  const auto read_number = [&]() -> std::optional<std::uint64_t> {
    // Zeros stand where a part of the file was lost.
    while (next != end && *next != 0 && Syntax::IsSpace(*next)) ++next;
    const std::uint8_t* const digits = next;
    std::uint64_t value = 0;
    for (; next != end && IsDigit(*next); ++next) value = value * 10 + (*next - '0');
    // A run of more than 15 digits may have wrapped the value, which is dropped here.
    if (next == digits || next - digits > 15) return std::nullopt;
    return value;
  };
  const auto offset = read_number();
  const auto generation = offset ? read_number() : std::nullopt;
  if (!generation) return std::nullopt;
  while (next != end && *next == ' ') ++next;
  // The byte behind the letter is needed too, so a line that touches the end of the window takes
  // the slow way.
  if (end - next < 2 || (*next != 'n' && *next != 'f') || !Syntax::IsSpace(next[1])) return std::nullopt;
  m_stream.MoveTo(next + 1);
  return Line{*offset, static_cast<std::uint16_t>(*generation), *next == 'n'};
}

// What the current token says, if it is nothing but digits.
std::optional<std::uint64_t> XRefParser::ToInteger() const {
  const std::string_view token = GetToken();
  const char* const end = token.data() + token.size();
  std::uint64_t value = 0;
  if (token.empty() || std::from_chars(token.data(), end, value).ptr != end) return std::nullopt;
  return value;
}

std::optional<std::uint64_t> XRefParser::ReadInteger() {
  // Syntax counts a zero byte as white space, but here it means lost data, so it fails instead of
  // being skipped.
  for (; Syntax::IsSpace(m_stream.Peek()); m_stream.Get()) FLX_CHECK(m_stream.Peek() != 0, "Bad xref");
  NextToken();
  // A token that is no number stays the current one, which is how ReadSubsections gets at the
  // keyword that ended its loop.
  return ToInteger();
}

XRefParser::Line XRefParser::ReadLine() {
  if (const auto line = ReadPlainLine()) return *line;
  const auto offset = ReadInteger();
  const auto generation = ReadInteger();
  // An object that a damaged number loses would be missing without a word. A repair finds it.
  FLX_CHECK(offset && generation, "Bad xref");
  NextToken();
  const std::string_view keyword = GetToken();
  const char* const opr_str = keyword.data();
  FLX_CHECK((opr_str[0] == 'f' || opr_str[0] == 'n') && opr_str[1] == '\0', "Cross reference table is corrupt.");
  return {*offset, static_cast<std::uint16_t>(*generation), opr_str[0] == 'n'};
}

// Returns the keyword behind the table.
std::string XRefParser::ReadSubsections() {
  ClassicTable table(*this);
  while (const auto sect_start = ReadInteger()) {
    if (GetPDFALevel() != 0 && (m_stream.Get() != ' ' || !IsDigit(m_stream.Peek())))
      ReportPDFA(PDFA::e_xref_subsection_spacing);
    const auto count = ReadInteger();
    constexpr std::uint64_t max_end = XRefTable::s_max_obj_num + 1;
    // Testing the start first keeps the subtraction from wrapping, and subtracting avoids a sum
    // that could overflow.
    FLX_CHECK(count && *sect_start <= max_end && *count <= max_end - *sect_start, "Bad xref");
    if (*count == 0) {
      // An empty subsection has to be the last one. This call also moves on to the keyword that is
      // returned below.
      FLX_CHECK(!ReadInteger(), "Bad xref");
      break;
    }
    // Not even the shortest lines would fit.
    constexpr std::uint64_t shortest_line = 6;
    // Comes before MakeRoom, so a damaged count can't enlarge the table beyond what the rest of
    // the file could fill: 1000 lines need at least 6000 bytes.
    FLX_CHECK(*count * shortest_line <= m_file_size - m_stream.Tell(), "Bad xref");
    table.BeginSubsection(*sect_start, *count);
    MakeRoom(*sect_start + *count);
    for (std::uint64_t i = 0; i < *count; ++i) table.Add(*sect_start + i, ReadLine());
  }
  // Copied before Finish, which may read object headers and so replace the current token.
  std::string keyword(GetToken());
  table.Finish();
  return keyword;
}

Obj* XRefParser::ParseClassicSection(bool first) {
  FLX_CHECK(m_stream.Get() == 'x' && m_stream.Get() == 'r' && m_stream.Get() == 'e' && m_stream.Get() == 'f',
            "xref table not found");
  if (GetPDFALevel() != 0 && !IsDigit(SkipEOLPeek())) ReportPDFA(PDFA::e_xref_keyword_spacing);
  if (ReadSubsections() != "trailer") FLX_CHECK(false, "Missing trailer.");
  ClearStack();
  GetObj();
  FLX_CHECK(m_operand_stack.size() == 1 && m_operand_stack[0]->IsDict(),
            "Operator trailer expects a single dictionary");
  return TakeTrailer(first);
}

Obj* XRefParser::ParseStreamSection(bool first) {
  ClearStack();
  // Gathers operands until a keyword comes: "12 0 obj" leaves 12 and 0 on the stack and "obj" as
  // the token.
  while (GetObj()) {
  }
  if (!GetToken().starts_with("obj")) FLX_CHECK(false, "Object header not found");
  FLX_CHECK(m_operand_stack.size() == 2, "Operator obj expects two arguments");
  const auto obj_num = Common::CheckedInteger<std::uint32_t>(m_operand_stack[0]->GetNumber());
  const auto gen_num = Common::CheckedInteger<std::uint16_t>(m_operand_stack[1]->GetNumber());
  if (!obj_num || !gen_num) FLX_CHECK(false, "Object header not found");
  m_stream_numbers.insert(*obj_num);

  ClearStack();
  while (GetObj()) {
  }
  const char* const opr_str = GetToken().data();
  FLX_CHECK(strcmp(opr_str, "stream") == 0, "PDF 1.5 XRef table is not a stream object");
  // The line end behind "stream" has to be gone before Tell gives the start of the data below.
  SkipStreamEOL();
  const Obj* const dict = m_operand_stack.empty() ? nullptr : m_operand_stack[0].get();
  FLX_CHECK(m_operand_stack.size() == 1 && dict->IsDict(), "Stream expects a dictionary as an argument");
  std::unique_ptr<Dict> stream_dict(static_cast<Dict*>(TakeStack().release()));
  PushStack(OwnedValue(new FileStream(std::move(stream_dict), m_stream.Tell(), *obj_num, *gen_num)));

  Obj* const stream = TakeTrailer(first);
  if (first) mp_doc->GetFileStructure().uses_xref_streams = true;
  CheckStructureFilters(*stream);
  const auto size = Common::CheckedInteger<std::uint64_t>(stream->Get(e_Size).Value()->GetNumber());
  FLX_CHECK(size && *size <= XRefTable::s_max_obj_num + 1, "Bad xref");
  MakeRoom(*size);

  const Obj& field_widths = *stream->Get(e_W).Value();
  std::array<std::size_t, 3> widths;
  for (std::size_t i = 0; i < widths.size(); ++i)
    widths[i] = Common::SaturatedInteger<std::size_t>(field_widths.GetAt(i)->GetNumber());

  const std::unique_ptr<Filters::Filter> data = DecodeCompactStream(*stream);
  Filters::FilterReader reader(*data);
  const Obj* const index = stream->FindObj(e_Index);
  if (!index) ReadXRefStream(reader, widths, 0, *size);
  // For [0 3 10 2] the first three rows go to 0 to 2 and the next two to 10 and 11. The pairs
  // share one reader that is never rewound.
  for (std::size_t i = 0; index && i < index->Size(); i += 2) {
    const auto start = Common::CheckedInteger<std::uint32_t>(index->GetAt(i)->GetNumber());
    const auto count = Common::CheckedInteger<std::uint32_t>(index->GetAt(i + 1)->GetNumber());
    FLX_CHECK(start && count, "Bad xref");
    ReadXRefStream(reader, widths, *start, *count);
  }
  FLX_CHECK(!Filters::HasFailed(*data), "Bad xref");
  // More rows than are listed: one of the numbers is wrong, or the data are decoded in a wrong way.
  std::vector<std::uint8_t> row(std::min<std::size_t>(widths[0] + widths[1] + widths[2], 189));
  FLX_CHECK(reader.Read(row) < row.size(), "Bad xref");
  return stream;
}

void XRefParser::ReadXRefStream(Filters::FilterReader& reader, const std::array<std::size_t, 3>& widths,
                                std::uint64_t start, std::uint64_t count) {
  const auto [field1_sz, field2_sz, field3_sz] = widths;
  // Three widths below 64 add up to 189 at most, which is the size of the buffer.
  FLX_CHECK(field1_sz<64 && field2_sz<64 && field3_sz<64, "Bad xref");
  FLX_CHECK(field1_sz + field2_sz + field3_sz > 0, "Bad xref");
  FLX_CHECK(start + count <= XRefTable::s_max_obj_num + 1, "Bad xref");

  std::array<std::uint8_t, 189> buffer;
  const std::span<std::uint8_t> row = std::span(buffer).first(field1_sz + field2_sz + field3_sz);
  // The highest byte comes first: 1 and 15 give 1 * 256 + 15 = 271. A width of 0 gives 0, and of
  // more than eight bytes the last eight count.
  const auto get_field = [&](std::size_t first, std::size_t size) {
    std::uint64_t value = 0;
    for (const std::uint8_t byte : row.subspan(first, size)) value = value << 8 | byte;
    return value;
  };
  for (std::uint64_t obj_num = start; obj_num < start + count; ++obj_num) {
    // Too few rows end the reading quietly. Their numbers stay unlisted unless another section has
    // them, and then count as gaps in MissesObjs.
    if (reader.Read(row) < row.size()) return;
    // Without a type field the entries are in use. Of a wider field just the last byte counts.
    const std::uint8_t type = field1_sz == 0 ? 1 : row[field1_sz - 1];
    const std::uint64_t offset = get_field(field1_sz, field2_sz);
    const auto generation = static_cast<std::uint32_t>(get_field(field1_sz + field2_sz, field3_sz));
    if (type > Indirect::e_compressed) {
      // A kind of entry from the future. It counts as null.
      if (AddEntry(obj_num, Indirect::e_in_use, 0, 0)) m_table.Find(obj_num)->SetModified(true);
    } else if (type != Indirect::e_in_use) {
      // For a compressed object the second field is the number of its object stream, and for a
      // free one the next free number, so the header offset isn't added.
      AddEntry(obj_num, static_cast<Indirect::EntryType>(type), offset, generation);
    } else if (offset == 0 && obj_num != mp_doc->GetFileStructure().first_obj_num) {
      AddEntry(obj_num, Indirect::e_free, 0, generation);
    } else {
      AddEntry(obj_num, Indirect::e_in_use, offset + m_header_offset, generation);
    }
  }
}

// Reading goes on in the base class, and TakeTrailer refuses the trailer afterwards.
void XRefParser::PushWrongNumber(double beginning) {
  m_has_wrong_number = true;
  Parser::PushWrongNumber(beginning);
}

// Trailers hold no keywords but R.
bool XRefParser::ContainerOperator(std::string_view) {
  const std::size_t stack_size = GetContainerSize();
  FLX_CHECK(stack_size>=2, "R takes 2 args");
  // The generation lies on top of the stack, so it has to be taken before the number.
  const double generation = TakeStack()->GetNumber();
  const auto obj_num = Common::CheckedInteger<std::uint32_t>(TakeStack()->GetNumber());
  // Entry 0 is no object, so "0 0 R" becomes null.
  if (!obj_num || *obj_num == 0) {
    PushStack(OwnedValue(new Null));
    return true;
  }
  FLX_CHECK(*obj_num <= XRefTable::s_max_obj_num, "Bad xref");
  // A trailer may refer to a number before a section lists it. The entry made here has an unset
  // offset, so AddEntry can still fill it.
  XRefSlot& slot = m_table.Grow(*obj_num);
  if (!slot)
    slot = std::make_unique<Indirect>(*mp_doc, nullptr, Indirect::s_unset_offset, *obj_num,
                                      Common::SaturatedInteger<std::uint16_t>(generation), Indirect::e_free,
                                      false);
  PushStack(OwnedValue(slot.Get()));
  return true;
}

}  // namespace flx::SDF
