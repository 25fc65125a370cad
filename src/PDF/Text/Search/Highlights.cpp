/*
 * Keeps a sorted set of text positions, turns them into quadrilaterals on the pages, and reads and
 * writes them in a small tagged format. An entry leads through the ContentIndex of its page to
 * characters, whose quads QuadBuilder joins into stretches of lines. The entries can be walked one
 * at a time, from Begin on, or turned into records all at once. Both ways extract a page's text
 * when they come to it, unless SetPageText has supplied it.
 */
#include "PDF/Text/Search/Highlights.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <string>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/WholeFile.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/Text/Quads.h"
#include "PDF/Text/Search/ContentIndex.h"

namespace flx::PDF {

namespace {

using Entry = Highlights::Entry;

// The test for page 1 comes first, since a negative page would turn into a huge unsigned number. A
// length of 0 marks nothing and is refused too.
bool LiesIn(const Entry& entry, const PDFDoc& doc) {
  return entry.page >= 1 && static_cast<std::uint32_t>(entry.page) <= doc.GetPageCount() &&
         entry.position >= 0 && entry.length >= 1 && doc.GetPageIterator(entry.page) != doc.PageEnd();
}

bool Holds(const std::shared_ptr<const ContentIndex>& text, int page) {
  return text && text->GetPageNumber() == page;
}

std::shared_ptr<const ContentIndex> Extract(const PDFDoc& doc, int page, const std::atomic<bool>* cancel) {
  TextExtractor extractor;
  extractor.Begin(doc.GetPage(page), nullptr, 0, cancel);
  return std::make_shared<ContentIndex>(extractor.GetData(), page);
}

// Joins the characters of entries into stretches of lines.
class QuadBuilder {
public:
  explicit QuadBuilder(std::vector<HighlightQuad>& records) : m_records(records) {}

  // The last record stays open between calls, so a later entry on the same page can go on with its
  // line.
  void Add(const Entry& entry, const ContentIndex& index) {
    const TextExtractorData& text = index.GetText();
    for (const std::uint32_t k :
         index.FindChars(entry.position, std::int64_t{entry.position} + entry.length)) {
      const QuadPoint quad = text.GetCharQuad(k);
      // A character joins if the gap is at most 2.5 times its own width: one that is 10 wide may
      // stand 25 away.
      const bool continues = !m_records.empty() && m_records.back().page == entry.page &&
                             MergeAlignedQuad(m_records.back().quad, quad, 2.5 * Length(quad[1] - quad[0]));
      if (!continues) m_records.push_back({entry.page, {}, quad});
      // Separators have no place among the sorted characters, so a blank is made up where one
      // stands beside the character. That is before it if the text runs forward from the last one,
      // else behind it. Both places exist, as k is above or below another index of the same page.
      if (continues && k != m_last && IsSeparatorOffset(text.GetContentOffsets()[k > m_last ? k - 1 : k + 1]))
        m_records.back().text += u' ';
      m_records.back().text += text.GetText()[k];
      m_last = k;
    }
  }

private:
  std::vector<HighlightQuad>& m_records;
  std::uint32_t m_last = 0;
};

// The format looks like XML, but its values have no quotes.

constexpr std::string_view s_spaces = " \t\r\n";

// Without other characters the search gives npos, which the minimum turns into an empty rest.
std::string_view SkipSpaces(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(s_spaces), text.size()));
}

// The rest of the tag, from the value on.
std::optional<std::string_view> FindAttribute(std::string_view tag, std::string_view name) {
  // Starts at 1 because the character before the name is looked at. In "loc pg=3 pos=10", "pos"
  // counts as it follows a blank and "=" follows it; the result is "10".
  for (std::size_t at = 1; (at = tag.find(name, at)) != tag.npos; ++at) {
    const std::string_view rest = SkipSpaces(tag.substr(at + name.size()));
    if (s_spaces.find(tag[at - 1]) != s_spaces.npos && rest.starts_with('='))
      return SkipSpaces(rest.substr(1));
  }
  return std::nullopt;
}

// Leaves room for adding 1.
std::int32_t ReadNumber(std::optional<std::string_view> text) {
  constexpr std::uint32_t largest = std::numeric_limits<std::int32_t>::max() - 1;
  // Stays 0 for a missing value and for one that doesn't begin with a digit, such as "-5". Reading
  // stops at the first other character, so "3 pos=10" gives 3.
  std::uint32_t number = 0;
  if (text &&
      std::from_chars(text->data(), text->data() + text->size(), number).ec == std::errc::result_out_of_range)
    return largest;
  return static_cast<std::int32_t>(std::min(number, largest));
}

void ParseHighlightFormat(std::string_view text, Highlights& highlights) {
  for (std::size_t start = 0; (start = text.find('<', start)) != text.npos;) {
    const std::size_t end = text.find('>', ++start);
    // A tag that is never closed ends the reading, and the entries before it stay.
    if (end == text.npos) return;
    const std::string_view tag = text.substr(start, end - start),
                           name = tag.substr(0, tag.find_first_of(s_spaces));
    start = end;
    if (name == "/Highlight") return;
    if (name == "Body" && !FindAttribute(tag, "units").value_or("c").starts_with('c'))
      FLX_CHECK(false, "units must be 'characters'");
    if (name == "loc" && FindAttribute(tag, "pg")) {
      // The format counts pages from 0 and entries from 1, so "pg=0" becomes page 1. A missing
      // "pos" or "len" counts as 0.
      highlights.Add({ReadNumber(FindAttribute(tag, "pg")) + 1, ReadNumber(FindAttribute(tag, "pos")),
                      ReadNumber(FindAttribute(tag, "len"))});
    }
  }
}

std::string ReadFileOrText(const UString& path) {
  std::optional<Filters::StdFile> file;
  try {
    file.emplace(path, Filters::StdFile::e_read_mode);
  } catch (const Common::Exception&) {
    std::string text = path.ConvertToAscii();
    // What can't be opened is taken for the content itself if it has a tag; otherwise the error of
    // the file goes on to the caller.
    if (text.find('<') == text.npos) throw;
    return text;
  }
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*file).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

}  // namespace

void Highlights::Clear() {
  m_entries.clear();
  m_current.reset();
  mp_borrowed.reset();
}

// Drops the cancel flag, so SetCancelFlag has to be called after this. The extracted page goes
// too, since it may belong to another document, but a text from SetPageText stays.
void Highlights::Begin(const PDFDoc& doc) {
  mp_doc = &doc;
  mp_cancel = nullptr;
  mp_extracted.reset();
  m_current = m_entries.empty() ? std::nullopt : std::optional(*m_entries.begin());
}

void Highlights::Next() {
  // Looks for the next greater entry by value and holds no iterator, so entries may be added
  // during the walk.
  const auto next = m_current ? m_entries.upper_bound(*m_current) : m_entries.end();
  m_current = next == m_entries.end() ? std::nullopt : std::optional(*next);
}

std::span<const QuadPoint> Highlights::GetCurrentQuads() {
  m_quads.clear();
  if (!m_current || !LiesIn(*m_current, *mp_doc)) return {};
  const int page = m_current->page;
  if (Holds(mp_borrowed, page)) mp_extracted = mp_borrowed;
  if (!Holds(mp_extracted, page)) mp_extracted = Extract(*mp_doc, page, mp_cancel);
  std::vector<HighlightQuad> records;
  QuadBuilder(records).Add(*m_current, *mp_extracted);
  for (const HighlightQuad& record : records) m_quads.push_back(record.quad);
  // A cancelled extraction may have stopped halfway, and must not serve the next entry of the
  // page.
  if (mp_cancel && *mp_cancel) mp_extracted.reset();
  return m_quads;
}

void Highlights::GetQuadRecords(const PDFDoc& doc, std::vector<HighlightQuad>& records) const {
  records.clear();
  QuadBuilder builder(records);
  // One text is enough: the set is sorted by page first, so the entries of a page follow each
  // other.
  std::shared_ptr<const ContentIndex> text;
  for (const Entry& entry : m_entries) {
    if (!LiesIn(entry, doc)) continue;
    if (!Holds(text, entry.page))
      text = Holds(mp_borrowed, entry.page) ? mp_borrowed : Extract(doc, entry.page, nullptr);
    builder.Add(entry, *text);
  }
}

void Highlights::Load(const UString& path) {
  // The old entries are gone even if the file can't be read.
  Clear();
  ParseHighlightFormat(ReadFileOrText(path), *this);
}

void Highlights::Load(std::span<const std::uint8_t> file) {
  Clear();
  ParseHighlightFormat(Common::AsText(file), *this);
}

void Highlights::Save(const UString& path) const {
  Filters::WriteWholeFile(path, [this](Filters::FilterWriter& out) { Save(out); });
}

void Highlights::Save(Filters::FilterWriter& out) const {
  out.WriteString("<XML>\n<Body units=characters version=2>\n<Highlight>");
  for (const auto& [page, position, length] : m_entries) {
    // Such a page would be written as a negative number, which ReadNumber can't read back.
    if (page < 1) continue;
    out.WriteString("\n<loc pg=" + std::to_string(page - 1) + " pos=" + std::to_string(position) +
                    " len=" + std::to_string(length) + ">");
  }
  out.WriteString("\n</Highlight>\n</Body>\n</XML>");
}

}  // namespace flx::PDF
