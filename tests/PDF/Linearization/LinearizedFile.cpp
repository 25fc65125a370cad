/*
 * Opens a linearized PDF held in memory, decodes its hint stream and checks what the hints claim
 * against where the objects really lie, reporting each mismatch as a test failure. The constructor
 * drives this: FindObjs sorts the objects by offset, ReadPages fills m_pages, ReadSharedObjs fills
 * m_shared_objs, and CheckPage then tests a page against both. That order is needed, as
 * ReadSharedObjs uses the first page's entry and GetHintedOffset needs m_hint_stream.
 * GetThumbnails and GetGroup decode further tables from the same m_hints when asked.
 */
#include "PDF/Linearization/LinearizedFile.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Filters/BitStreamReader.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Pages/PageIterator.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

std::span<const std::uint8_t> AsBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

std::uint64_t ToOffset(const Obj& number) { return static_cast<std::uint64_t>(number.GetNumber()); }

// Numbers of the hint tables.
class Hints {
public:
  // The offset counts from the start of the decoded hint stream and must not exceed its size, as
  // subspan requires. m_reader works on m_input, so m_input has to be declared first.
  Hints(std::span<const std::uint8_t> bytes, std::uint64_t offset)
      : m_input(bytes.subspan(static_cast<std::size_t>(offset))), m_reader(m_input) {}
  // A width of 0 means that the column stores no bits, because all of its values equal the least
  // one.
  std::uint32_t Read(unsigned width) { return width == 0 ? 0 : m_reader.GetSample(width); }
  // The table stores each value as its distance from the least one: with a least value of 3, the
  // samples 0 and 2 give 3 and 5.
  std::vector<std::uint32_t> ReadColumn(std::size_t count, std::uint32_t least, unsigned width) {
    std::vector<std::uint32_t> values(count);
    for (std::uint32_t& value : values) value = least + Read(width);
    return values;
  }
  // A column starts on a whole byte. Three values of 3 bits take 9 bits, so the 7 bits left over
  // must be skipped before the next column is read.
  void EndColumn() { m_reader.SkipToByte(); }

private:
  Filters::ExtBufInputFilter m_input;
  Filters::BitStreamReader m_reader;
};

// All that a page or the catalog leads to, apart from pages.
class NeededObjs final : public ContainerVisitor {
public:
  // Following /Parent would draw in the nodes of the page tree. /Thumb is left out because
  // thumbnails have a hint table of their own.
  explicit NeededObjs(Obj& dict) {
    for (DictIterator entry = dict.DictBegin(); entry != dict.DictEnd(); ++entry)
      if (entry.Key().Compare(e_Parent) != 0 && entry.Key().Compare(e_Thumb) != 0)
        entry.Value()->Accept(*this);
  }
  // The walk stops at a page, so a link to another page doesn't make that page's contents count as
  // needed here.
  void VisitIndirect(Indirect* ref) override {
    const Obj* const type = ref->IsDict() ? ref->FindObj(e_Type) : nullptr;
    if (type && std::string_view(type->GetName()) == "Page") return;
    // A reference to nothing has no bytes to fetch, so it isn't recorded.
    if (!ref->IsNull()) objs.insert(ref);
    ContainerVisitor::VisitIndirect(ref);
  }
  std::set<const Indirect*> objs;
};

}  // namespace

// AsBytes reads m_file and not the parameter, which has been moved from by then. This relies on
// m_file being declared before m_doc.
LinearizedFile::LinearizedFile(std::string file, std::string_view password)
    : m_file(std::move(file)), m_doc(AsBytes(m_file), true) {
  DocImpl& impl = m_doc.GetImpl();
  // The password has to be set before the hint stream is decoded further down.
  if (!password.empty()) impl.InitStdSecurityHandler(AsBytes(password));
  EXPECT_FALSE(impl.GetFileStructure().repaired);
  const Obj* const dict = impl.IsLinearized();
  Obj* const hints = impl.GetHintStream();
  // Without either of the two there is nothing to compare. The failure is recorded and m_pages
  // stays empty, so GetHintedPageCount returns 0.
  if (!dict || !hints) {
    ADD_FAILURE() << "The file isn't linearized: " << m_file.substr(0, 300);
    return;
  }
  EXPECT_LT(dict->GetOffset(), 100u);
  Filters::FilterReader(*hints->GetDecodedStream()).ReadAll(m_hints);
  // Has to be known before ReadPages runs, since GetHintedOffset subtracts the length of this
  // object.
  m_hint_stream = hints->GetObjNum();
  FindObjs();
  // /H holds the offset and the length of the whole hint stream object, from its number to the end
  // of its endobj line.
  EXPECT_EQ(ToOffset(*dict->FindObj(e_H)->GetAt(0)), hints->GetOffset());
  EXPECT_EQ(ToOffset(*dict->FindObj(e_H)->GetAt(1)), GetLength(m_hint_stream, 1));

  ReadPages();
  ReadSharedObjs();
  EXPECT_EQ(dict->FindObj(e_N)->GetNumber(), static_cast<double>(m_pages.size()));
  EXPECT_EQ(dict->FindObj(e_O)->GetNumber(), m_pages[0].first);
  // The first page's objects have consecutive numbers, so a first number of 10 and a count of 4
  // make 13 the last. /E must be the offset just behind that object.
  const std::uint32_t last = m_pages[0].first + m_pages[0].count - 1;
  EXPECT_EQ(ToOffset(*dict->FindObj(e_E)), m_doc.GetObj(last)->GetOffset() + GetLength(last, 1));
  // With a classic table, /T points at the line end before the first entry: one character plus 19
  // of the entry make the 20 compared below. With cross-reference streams it points at the stream
  // object, whose number stoul reads up to the space.
  const std::string main_xref = m_file.substr(ToOffset(*dict->FindObj(e_T)), 20);
  if (impl.GetFileStructure().uses_xref_streams) {
    const Obj& stream = *m_doc.GetObj(static_cast<std::uint32_t>(std::stoul(main_xref)));
    EXPECT_STREQ(stream.FindObj(e_Type)->GetName(), "XRef");
  } else {
    EXPECT_EQ(main_xref, "\r0000000000 65535 f\r");
  }
  // The iterator counts pages from 1 and gives 0 once it is past the last one, while m_pages
  // counts from 0.
  for (PDF::PageIterator page(m_doc.GetRoot()->FindObj(e_Pages), 1); page.GetPageNumber() != 0; ++page)
    CheckPage(page.GetPageNumber() - 1, *page->GetSDFObj());
}

void LinearizedFile::FindObjs() {
  const XRefTable& table = m_doc.GetImpl().GetXRefTable();
  // Compressed objects are passed over, as their offset field holds the number of an object stream
  // and not a place in the file.
  for (std::uint32_t i = 1; i < table.Size(); ++i)
    if (table.Find(i) && table.Find(i)->GetField1() == Indirect::e_in_use) m_order.push_back(i);
  std::ranges::sort(m_order, {}, [&](std::uint32_t obj_num) { return table.Find(obj_num)->GetOffset(); });
}

// Adds up the lengths of objects with consecutive numbers, each measured in the raw text from its
// offset through the first endobj line after it. A count of 0 gives 0.
std::uint64_t LinearizedFile::GetLength(std::uint32_t first, std::uint32_t count) const {
  constexpr std::string_view end_keyword = "\rendobj\r";
  std::uint64_t length = 0;
  for (std::uint32_t i = first; i < first + count; ++i) {
    const std::uint64_t start = m_doc.GetObj(i)->GetOffset();
    // Proves that the offset is exact: for object 12 the text there must begin with "12 ".
    EXPECT_EQ(m_file.compare(start, std::to_string(i).size() + 1, std::to_string(i) + " "), 0) << i;
    length += m_file.find(end_keyword, start) + end_keyword.size() - start;
  }
  return length;
}

// Hinted offsets leave the hint stream out of account. If it is 400 bytes long, an object behind
// it at 1500 is hinted at 1100.
std::uint64_t LinearizedFile::GetHintedOffset(std::uint32_t obj_num) const {
  return m_doc.GetObj(obj_num)->GetOffset() - GetLength(m_hint_stream, 1);
}

void LinearizedFile::ReadPages() {
  Hints hints(m_hints, 0);
  const std::uint32_t least_count = hints.Read(32);
  const std::uint32_t first_page_offset = hints.Read(32);
  const std::uint32_t count_width = hints.Read(16);
  const std::uint32_t least_length = hints.Read(32);
  const std::uint32_t length_width = hints.Read(16);
  // These header fields aren't checked, but their 96 bits must be read to reach the ones behind
  // them.
  for (const unsigned width : {32, 16, 32, 16}) hints.Read(width);
  const std::uint32_t ref_count_width = hints.Read(16);
  const std::uint32_t ref_width = hints.Read(16);
  for (int i = 0; i < 2; ++i) hints.Read(16);

  const std::size_t page_count = ToOffset(*m_doc.GetImpl().IsLinearized()->FindObj(e_N));
  const auto counts = hints.ReadColumn(page_count, least_count, count_width);
  hints.EndColumn();
  const auto lengths = hints.ReadColumn(page_count, least_length, length_width);
  hints.EndColumn();
  const auto ref_counts = hints.ReadColumn(page_count, 0, ref_count_width);
  hints.EndColumn();
  // The first page's objects are numbered from /O, those of the other pages from 1 upwards. With
  // /O 20 and the counts 5, 3 and 4, the pages start at 20, 1 and 4.
  std::uint32_t next = 1;
  for (std::size_t i = 0; i < page_count; ++i) {
    Page page;
    page.first =
        i == 0 ? static_cast<std::uint32_t>(ToOffset(*m_doc.GetImpl().IsLinearized()->FindObj(e_O))) : next;
    page.count = counts[i];
    // The references of all pages follow each other with no padding between pages, so EndColumn
    // must not be called in this loop.
    page.refs = hints.ReadColumn(ref_counts[i], 0, ref_width);
    if (i > 0) next += page.count;
    EXPECT_EQ(lengths[i], GetLength(page.first, page.count)) << i;
    m_pages.push_back(page);
  }
  EXPECT_EQ(first_page_offset, GetHintedOffset(m_pages[0].first));
  // The first page's own objects open the shared list, so it has no references to name.
  EXPECT_TRUE(m_pages[0].refs.empty());
}

void LinearizedFile::ReadSharedObjs() {
  const Obj* const offset = m_doc.GetImpl().GetHintStream()->FindObj(e_S);
  Hints hints(m_hints, ToOffset(*offset));
  const std::uint32_t first = hints.Read(32);
  const std::uint32_t first_offset = hints.Read(32);
  const std::uint32_t first_page_count = hints.Read(32);
  const std::uint32_t count = hints.Read(32);
  // Zero bits for the group size mean that each entry stands for a single object, which is why the
  // lengths below are taken for one object each.
  EXPECT_EQ(hints.Read(16), 0u);
  const std::uint32_t least_length = hints.Read(32);
  // The width is the last header field. As an argument it is read before ReadColumn starts, so the
  // column begins right behind it.
  const auto lengths = hints.ReadColumn(count, least_length, hints.Read(16));
  EXPECT_EQ(first_page_count, m_pages[0].count);
  // When the first page accounts for the whole list, no further object exists that the offset
  // could be compared with.
  if (count > first_page_count) {
    EXPECT_EQ(first_offset, GetHintedOffset(first));
  }
  for (std::uint32_t i = 0; i < count; ++i) {
    // With 3 objects on the first page from number 20 and the others from 8, places 0 to 2 mean 20
    // to 22, and places 3 and 4 mean 8 and 9.
    m_shared_objs.push_back(i < first_page_count ? m_pages[0].first + i : first + i - first_page_count);
    EXPECT_EQ(lengths[i], GetLength(m_shared_objs[i], 1)) << i;
  }
}

// The bytes that the hints name must hold all of the page, apart from what every viewer reads at the start.
void LinearizedFile::CheckPage(std::size_t index, Obj& page) const {
  ASSERT_LT(index, m_pages.size());
  const Page& hinted = m_pages[index];
  EXPECT_EQ(page.GetObjNum(), hinted.first) << index;
  // What lies before the hint stream in the file counts as read already; the hint stream itself
  // isn't included.
  std::set<std::uint32_t> available(m_order.begin(), std::ranges::find(m_order, m_hint_stream));
  for (std::uint32_t i = 0; i < hinted.count; ++i) available.insert(hinted.first + i);
  for (const std::uint32_t ref : hinted.refs) available.insert(m_shared_objs.at(ref));
  // What other parts of the document need as well stands with them.
  const std::set<const Indirect*> others = NeededObjs(*m_doc.GetRoot()).objs;
  for (const Indirect* const obj : NeededObjs(page).objs) {
    if (others.contains(obj)) continue;
    // A compressed object can't be fetched alone. Its offset field gives the object stream that
    // holds it, and that stream is what must be available.
    const bool is_compressed = obj->GetField1() == Indirect::e_compressed;
    const auto place = is_compressed ? static_cast<std::uint32_t>(obj->GetOffset()) : obj->GetObjNum();
    EXPECT_TRUE(available.contains(place)) << "page " << index << " needs " << obj->GetObjNum();
  }
}

std::vector<LinearizedFile::Thumbnail> LinearizedFile::GetThumbnails() {
  const Obj* const offset = m_doc.GetImpl().GetHintStream()->FindObj(e_T);
  if (!offset) return {};
  Hints hints(m_hints, ToOffset(*offset));
  std::uint32_t first = hints.Read(32);
  EXPECT_EQ(hints.Read(32), GetHintedOffset(first));
  const std::uint32_t count = hints.Read(32);
  const std::uint32_t skipped_width = hints.Read(16);
  const std::uint32_t least_length = hints.Read(32), length_width = hints.Read(16);
  const std::uint32_t least_count = hints.Read(32), count_width = hints.Read(16);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(hints.Read(32), 0u);
  // Each entry says how many pages without a thumbnail come before it. The values 0 and 2 give the
  // pages 0 and 3, since page also moves on by one behind each thumbnail.
  const auto skipped = hints.ReadColumn(count, 0, skipped_width);
  hints.EndColumn();
  const auto counts = hints.ReadColumn(count, least_count, count_width);
  hints.EndColumn();
  const auto lengths = hints.ReadColumn(count, least_length, length_width);
  std::vector<Thumbnail> thumbnails;
  std::size_t page = 0;
  for (std::uint32_t i = 0; i < count; ++i) {
    page += skipped[i];
    EXPECT_EQ(lengths[i], GetLength(first, counts[i]));
    thumbnails.push_back({page++, first, counts[i]});
    // The objects of all thumbnails are numbered without gaps, so the next one starts where this
    // one ends.
    first += counts[i];
  }
  return thumbnails;
}

// Such a table is four 32-bit numbers: first object, its hinted offset, object count and total
// length. Without the key in the hint stream's dictionary the result is {0, 0}.
std::pair<std::uint32_t, std::uint32_t> LinearizedFile::GetGroup(const char* key) {
  const Obj* const offset = m_doc.GetImpl().GetHintStream()->FindObj(key);
  if (!offset) return {0, 0};
  Hints hints(m_hints, ToOffset(*offset));
  const std::uint32_t first = hints.Read(32);
  EXPECT_EQ(hints.Read(32), GetHintedOffset(first));
  const std::uint32_t count = hints.Read(32);
  EXPECT_EQ(hints.Read(32), GetLength(first, count));
  return {first, count};
}

}  // namespace flx::SDF
