/*
 * Checks that content read from a recorded display list gives the same elements as content read
 * from its streams. MakeDoc builds a page with nested content, Read turns a reading into a
 * transcript, and ExpectSameAsStreams compares transcripts while the workers record and again once
 * they are done. As a reader may fall back on the streams without a visible difference,
 * WatchedReader notes for each level where its operators came from, and GetSources returns these
 * notes. RecordBytes replaces the recording with bytes chosen by the test. The last tests cover
 * HybridReader, which decides whether the cache is used at all.
 */
#include "PDF/DispCache/DispListReader.h"

#include <gmock/gmock.h>

#include <future>
#include <string>
#include <thread>

#include "Common/Bytes.h"
#include "Common/MessageOf.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/DispCache/Transcript.h"
#include "PDF/Lumora.h"
#include "PDF/OCG/Context.h"
#include "PDF/Render/BuiltInRasterizer.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

using namespace std::string_literals;

// Object 11 is the content; the page has a form X, a mask G, a pattern P and a Type 3 font T.
PDFDoc MakeDoc(const std::string& content, const std::string& nested = "0 0 1 1 re f") {
  // The nested content goes into the form, the pattern and the glyph alike, so one string tests
  // three kinds of inner level. Form 100 is also the group of the soft mask in /G.
  PagesDoc doc;
  doc.AddPage(content,
              "/Resources << /XObject << /X 100 0 R /I 101 0 R /Bad 106 0 R >> /Pattern << /P 102 0 R >> "
              "/Font << /T 103 0 R >> /Properties << /O 105 0 R >> "
              "/ColorSpace << /C [/Pattern /DeviceGray] /D /DeviceRGB >> "
              "/Shading << /S << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 9 9] /Function "
              "<< /FunctionType 2 /Domain [0 1] /N 1 >> >> >> /ExtGState << /G << /ca 0.5 /SMask "
              "<< /S /Alpha /G 100 0 R >> >> /F << /Font [103 0 R 2] >> >> >>")
      .AddForm(100, nested, "/Group << /S /Transparency >> /Matrix [9 0 0 9 0 0]")
      .AddImage(101)
      .AddTilingPattern(102, nested)
      .AddType3Font(103, nested, "/FirstChar 0 /LastChar 2000000000")
      .Add(105, "<< /Type /OCG /Name (Off) >>")
      .AddForm(106, "0 0 1 1 re f", "/Filter /Unknown");
  // The group is off by default, so what stands between /OC /O BDC and its EMC is hidden content.
  return doc.Open("", "/OCProperties << /OCGs [105 0 R] /D << /OFF [105 0 R] >> >>");
}

// Each piece ends with a blank, and q with Q and BMC or BDC with EMC are balanced, so that the
// string can be repeated or joined to other content.
const std::string s_every_operator =
    "q 1 0 0 1 5412345.67 0.1 cm 0.1 w 2.7 J 1 j 3 M [1 2] 3 d /Perceptual ri 5 i 0 0 m 1 2 l 1 2 3 4 5 6 c "
    "1 2 3 4 v 4 3 2 1 y h S Q 0 0 9 9 re s 0 0 8 9 re f 0 0 7 9 re F 0 0 6 9 re f* 0 0 5 9 re B "
    "0 0 4 9 re B* 0 0 3 9 re b 0 0 2 9 re b* 0 0 30 30 re W n 0 0 31 31 re W* n "
    "BT 1 Tc 2 Tw 90 Tz 4 TL /T 5 Tf 1 Tr 2 Ts 1 2 Td 3 4 TD 1 0 0 2 3 4 Tm T* (a) Tj [(a) 9 (aa) 5] TJ "
    "(a) ' 1 2 (a) \" /None 9 Tf (text) Tj ET 1 2 d0 1 2 3 4 5 6 d1 "
    ".1 G .2 g .1 .2 .3 RG .3 .2 .1 rg 0 .1 .2 .3 K .3 .2 .1 0 k 0 0 1 1 re B /D CS /D cs 1 0 0 SC 0 1 0 sc "
    "0 0 1 1 re B [/CalGray << /WhitePoint [1 1 1] >>] cs .5 scn /C CS .5 /P SCN 0 0 1 1 re B 0 G "
    "/S sh /X Do /I Do q /G gs 0 0 1 1 re f Q BI /W 4 /H 2 /BPC 8 /CS /G /D [1 0] ID 12345678 EI "
    "/A BMC /B << /MCID 3 >> BDC /OC /O BDC /M MP /M /O DP /M << /K [1 (s)] >> DP EMC EMC EMC BX EX ";

Transcript::Lines Read(IPDFElementReader& reader, PDFDoc& doc, int page = 1) {
  // Without a configuration the transcript is made with no context instead of an empty one.
  SDF::Obj* const config = IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc());
  std::optional<OCG::Context> context;
  if (config) context.emplace(OCG::Config(config));
  return Transcript::Make(reader, doc.GetPage(page), context ? &*context : nullptr);
}

Transcript::Lines ReadStreams(PDFDoc& doc, int page = 1) {
  ElementReaderImpl reader;
  return Read(reader, doc, page);
}

// Despite the word Create in the call, the tests use this as a getter: they call it repeatedly for
// one document and count on meeting the workers of earlier readings.
DispCache& GetCache(PDFDoc& doc) { return doc.GetSDFDoc().GetImpl().CreateTempCache(); }

// While the lists are being written, and afterwards.
void ExpectSameAsStreams(PDFDoc& doc) {
  // The expected lines are read again on each call, so after an edit the comparison is with the
  // edited streams.
  const Transcript::Lines expected = ReadStreams(doc);
  DispListReader reader;
  EXPECT_EQ(Read(reader, doc), expected);
  GetCache(doc).WaitForWorkers();
  EXPECT_EQ(Read(reader, doc), expected);
}

// For the documents that are opened while it lasts. It also gives them a folder for their files.
class CacheSettings {
public:
  // Must be constructed before the document is opened and outlive it. The destructor goes back to
  // the defaults, not to earlier settings, so two of these cannot be nested.
  explicit CacheSettings(const DispCache::Settings& settings) {
    Lumora::SetTempPath({m_temp.Path(""), UString::e_utf8});
    SDF::DocCacheSet::SetDefaultSettings(settings);
  }
  ~CacheSettings() {
    // Runs before m_temp is destroyed, so the temporary path no longer names the folder when it
    // goes.
    SDF::DocCacheSet::SetDefaultSettings({});
    Lumora::SetTempPath({});
  }

private:
  Scratch m_temp;
};

// Tells for each level where its operators came from: the list, the stream, or first one and then the other.
class WatchedReader final : public DispListReader {
public:
  bool End() override {
    // Looked up before the base class ends the level, while the level count still includes it. No
    // records means that the stream served the whole level, and a rest means that the list ended
    // early and the stream took over.
    const IRecordedContent* const records = m_records[GetLevelCount() - 1];
    sources += !records ? "stream " : records->GetRest() ? "both " : "list ";
    return DispListReader::End();
  }

  // In the order in which the levels ended.
  std::string sources;

private:
  IRecordedContent* OpenRecords(int level, const SDF::Obj& content, const SDF::Obj* resources) override {
    return m_records[level] = DispListReader::OpenRecords(level, content, resources);
  }

  IRecordedContent* m_records[s_max_content_levels] = {};
};

// Once the worker is done.
std::string GetSources(PDFDoc& doc) {
  WatchedReader reader;
  // The first reading has the lists recorded. What it noted is cleared, since it depends on how
  // far the worker had got.
  Read(reader, doc);
  GetCache(doc).WaitForWorkers();
  reader.sources.clear();
  Read(reader, doc);
  return reader.sources;
}

std::string Repeat(const std::string& text, int count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

TEST(DispListReader, ReadsEveryOperatorFromTheList) {
  PDFDoc doc = MakeDoc(s_every_operator);
  ExpectSameAsStreams(doc);
  // The pattern has to match the whole string, so a single "both " or "stream " fails it, as do
  // fewer than ten levels.
  EXPECT_THAT(GetSources(doc), testing::MatchesRegex("(list ){10,}"));
}

TEST(DispListReader, KeepsNumbersExact) {
  PDFDoc doc = MakeDoc("0.1 w 5412345.67 0 m 1 1 l S");
  // Makes sure that the list is complete, so that the numbers below come from it and not from the
  // stream.
  ASSERT_EQ(GetSources(doc), "list ");
  DispListReader reader;
  reader.Begin(doc.GetPage(1));
  const Element* const path = reader.Next();
  // Exact comparison is meant: a float would turn 5412345.67 into 5412345.5, and 0.1 would differ
  // from the double as well.
  EXPECT_EQ(path->GetGState()->GetLineWidth(), 0.1);
  EXPECT_EQ(path->GetPathPoints()[0], 5412345.67);
}

TEST(DispListReaderHostile, LeavesWhatIsNoPlainOperatorToTheStream) {
  // Operators with operands of the wrong type can still be recorded, while stray tokens,
  // unfinished arrays and images of unclear length end the list. The case with a zero byte needs
  // the s suffix, without which the string would stop there.
  const struct {
    std::string content;
    const char* sources;
  } cases[] = {
      {"", "list "},
      {"1 2 re 1 2 3 4 5 6 re f unknown sc (x) PS /None sh /None Do /None gs /None scn 5 Tj", "both "},
      {"(a) Do [1] ri 1 2 3 4 5 sc (a) 1 scn 5 BMC 7 8 BDC", "list "},
      {"BT /None 1 Tf [(a) Tj", "list "},
      {"/Bad Do", "list "},
      {"/X Do", "list list "},
      {"/F gs BT (a) Tj", "stream list "},
      {"BI /W 2 /H 1 /BPC 8 /CS /D /F /AHx ID 010203040506> EI", "list "},
      {"BI /W 9 /H 2 /IM true /Intent /Saturation /I true ID abcd EI", "list "},
      {"BI /W 1 /H 1 /BPC 8 /CS [/I /RGB 0 (abc)] ID \0 EI"s, "list "},
      {"BI /W 9 /H 9 /BPC 8 ID short", "both "},
      {"(a) w", "both "},
      {") ) ) ) ) <x>", "both "},
      {"[1 q 2] 0 d", "both "},
      {"[1 2 w] 0 d", "both "},
      {"[1 2", "both "},
      {"/OC /O BDC BMC EMC", "both "},
      {"/OC /O BDC BMX EMC", "both "},
      {"BI /H 1 /BPC 8 ID q EI", "both "},
      {"BI /W 1 /H 1 /BPC 8 /CS /None ID q EI", "both "},
      {"BI /W 99999 /H 99999 /BPC 8 ID q EI", "both "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.content);
    // The path before the case gets the list started, and the path after it shows whether reading
    // goes on at the right place.
    PDFDoc doc = MakeDoc("q 0 0 m 1 1 l S " + c.content + " 2 2 m 3 3 l S Q");
    ExpectSameAsStreams(doc);
    EXPECT_EQ(GetSources(doc), c.sources);
  }
}

TEST(DispListReaderHostile, GoesOnWhereverTheListStops) {
  // Puts a stray parenthesis at the very start and then at each blank in turn, also between
  // operands and beside the image data. The nested content has one too, so inner levels must
  // change over as well.
  for (std::size_t at = 0; at != std::string::npos; at = s_every_operator.find(' ', at + 1)) {
    const std::string content = std::string(s_every_operator).insert(at, " ) ");
    SCOPED_TRACE(content.substr(0, at));
    PDFDoc doc = MakeDoc(content, "0 0 m 1 1 l S ) 0 0 1 1 re f");
    ExpectSameAsStreams(doc);
  }
}

TEST(DispListReaderHostile, GoesOnInTheRightStreamOfAPage) {
  for (const char* const filter : {"", "/Filter /Unknown"}) {
    // Tokens run across the streams: [1 and 2] form one array, and the 5 5 at the end of the
    // middle stream are the operands of the m in the last. Going on in the wrong stream would lose
    // them.
    for (const char* const middle : {"2] 0 d 5 5", "2] 0 d ) 5 5", "2] 0 d 0 0 m S ) 5 5"}) {
      PDFDoc doc = PagesDoc()
                       .AddPage("0 0 m 1 1 l S [1", "")
                       .AddStream(100, "", middle)
                       .AddStream(101, filter, "")
                       .AddStream(102, "", "m 6 6 l S")
                       .Open();
      SDF::Obj* const contents = doc.GetPage(1).GetSDFObj()->PutArray("Contents");
      for (const int obj_num : {11, 100, 2, 101, 102}) contents->PushBack(doc.GetSDFDoc().GetObj(obj_num));
      ExpectSameAsStreams(doc);
    }
  }
}

TEST(DispListReader, LooksNamesUpForEachWhoDrawsTheContent) {
  // Form 102 has no resources and takes those of the form that draws it. Its image is one byte
  // long where /C is /DeviceGray and three where it is /DeviceRGB, so its length depends on the
  // caller.
  const auto resources = [](const std::string& font, const std::string& space) {
    return "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /" + font + " >> >> /ColorSpace << /C /" +
           space + " >> >>";
  };
  PDFDoc doc = PagesDoc()
                   .AddPage("/A Do /B Do", "/Resources << /XObject << /A 100 0 R /B 101 0 R /S 102 0 R >> >>")
                   .AddForm(100, "/S Do", resources("Courier", "DeviceGray"))
                   .AddForm(101, "/S Do", resources("Symbol", "DeviceRGB"))
                   .AddForm(102, "BT /F 1 Tf (a) Tj ET BI /W 1 /H 1 /BPC 8 /CS /C ID abc EI")
                   .Open();
  ExpectSameAsStreams(doc);
  // In the order of ending: S inside A, A, S inside B, B, and the page.
  EXPECT_EQ(GetSources(doc), "both list both list list ");
}

TEST(DispListReaderHostile, MeasuresTheImagesOfAGlyphByTheResourcesOfItsFont) {
  // Object 101 serves as a form and as a glyph. As a form its own resources make the image one
  // byte long; as a glyph it goes by those of the font, which make it three.
  PDFDoc doc =
      PagesDoc()
          .AddPage("/X Do BT /T 1 Tf (a) Tj",
                   "/Resources << /XObject << /X 101 0 R >> /Font << /T 100 0 R >> >>")
          .Add(100,
               "<< /Subtype /Type3 /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] /CharProcs << /a 101 0 R >> "
               "/Encoding /WinAnsiEncoding /Resources << /ColorSpace << /C /DeviceRGB >> >> >>")
          .AddForm(101, "BI /W 1 /H 1 /BPC 8 /CS /C ID abc EI",
                   "/Resources << /ColorSpace << /C /DeviceGray >> >>")
          .Open();
  ExpectSameAsStreams(doc);
  // The form comes from the list, the glyph from its stream, and the page from the list.
  EXPECT_EQ(GetSources(doc), "list stream list ");
}

TEST(DispListReaderHostile, ReadsContentThatDrawsItself) {
  for (const char* const content :
       {"/X Do", "/Pattern cs /P scn 0 0 1 1 re f", "/G gs 0 0 1 1 re f", "BT /T 1 Tf (a) Tj"}) {
    SCOPED_TRACE(content);
    // The content is also the nested content, so the form, the pattern, the mask or the glyph
    // draws itself. Both ways of reading have to break off at the same depth.
    PDFDoc doc = MakeDoc(content, content);
    ExpectSameAsStreams(doc);
  }
  PDFDoc doc = PagesDoc()
                   .AddPage("/A Do /B Do", "/Resources << /XObject << /A 100 0 R /B 101 0 R >> >>")
                   .AddForm(100, "/B Do")
                   .AddForm(101, "/A Do")
                   .Open();
  ExpectSameAsStreams(doc);
}

TEST(DispListReaderHostile, RecordsNoDeeperThanReadersGo) {
  const auto resources = [](int form) {
    return "/Resources << /XObject << /X " + std::to_string(form) + " 0 R >> >>";
  };
  PagesDoc pages;
  pages.AddPage("/X Do", resources(100));
  // A chain of 19,900 forms, each drawing the next; the last one names an object that was not
  // added.
  for (int form = 100; form < 20'000; ++form) pages.AddForm(form, "/X Do", resources(form + 1));
  PDFDoc doc = pages.Open();
  ExpectSameAsStreams(doc);
  // The page counts as one of the levels, so the string has exactly as many entries as there may
  // be levels.
  EXPECT_EQ(GetSources(doc), Repeat("list ", s_max_content_levels));
}

TEST(DispListReader, ReadsAcrossChunksAndBeyondTheLimit) {
  // One image of 9000 bytes is longer than two chunks of 4096. Thirty of them make 270,000 bytes,
  // which passes the limit of 150,000 partway through the page.
  const std::string large_image = "BI /W 9000 /H 1 /BPC 8 /CS /G ID " + std::string(9000, 'x') + " EI ";
  const std::string content = Repeat(s_every_operator + large_image, 30);
  const struct {
    DispCache::Settings settings;
    const char* page_source;
  } cases[] = {
      {{.chunk_size = 4096}, "list "},
      {{.use_disk = false, .chunk_size = 4096}, "list "},
      {{.max_size = 150'000, .chunk_size = 4096}, "both "},
      {{.max_size = 1}, "both "},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.settings.max_size);
    // Comes before MakeDoc, as a document takes the settings that hold when it is opened.
    const CacheSettings settings(c.settings);
    PDFDoc doc = MakeDoc(content, Repeat("0 0 m 1 1 l ", 200) + "S");
    ExpectSameAsStreams(doc);
    // The page is the last level to end, so its source is at the end of the string.
    EXPECT_THAT(GetSources(doc), testing::EndsWith(c.page_source));
  }
}

TEST(DispListReader, ReadsTheStreamsWhileTheDocumentIsLocked) {
  PDFDoc doc = MakeDoc(s_every_operator);
  // Held during both readings and during the wait for the workers, so the test would hang if one
  // of them insisted on getting the document first.
  const DocLock lock(&doc.GetSDFDoc(), true);
  ExpectSameAsStreams(doc);
}

TEST(DispListReader, ShowsEdits) {
  PDFDoc doc = MakeDoc("/X Do /M << /A 1 >> BDC");
  // The list has to exist before the edit, or there would be nothing outdated to show.
  ASSERT_EQ(GetSources(doc), "list list ");
  doc.GetSDFDoc().GetObj(100)->SetStreamData(Common::AsBytes("1 1 m 2 2 l S"), nullptr);
  ExpectSameAsStreams(doc);

  // But not those of an element.
  DispListReader reader;
  reader.Begin(doc.GetPage(1));
  reader.Next();
  // The first element is the form and this one the marked content. The entry is erased through
  // what the reader handed out, and a new reading must still agree with the stream.
  reader.Next()->GetMCPropertyDict()->Erase("A");
  ExpectSameAsStreams(doc);
}

TEST(DispListReader, BeginsAtContentOfTheLastPage) {
  PDFDoc doc = MakeDoc("/X Do");
  SDF::Obj* const form = doc.GetSDFDoc().GetObj(100);
  WatchedReader reader;
  // Content on its own needs a page read earlier by the same reader, and this reader has none yet.
  EXPECT_EQ(MessageOf([&] { reader.Begin(form); }), "The object is not valid");
  EXPECT_EQ(MessageOf([&] { reader.Begin(Page()); }), "The page is not valid");
  Read(reader, doc);
  GetCache(doc).WaitForWorkers();
  reader.sources.clear();
  // The page draws the form, so that was recorded with it. Pattern 102 is not drawn by the page,
  // so it comes from the stream.
  for (SDF::Obj* const content : {form, doc.GetSDFDoc().GetObj(102)}) {
    reader.Begin(content);
    EXPECT_EQ(reader.Next()->GetType(), Element::e_path);
    EXPECT_EQ(reader.Next(), nullptr);
    EXPECT_TRUE(reader.End());
  }
  EXPECT_EQ(reader.sources, "list stream ");
}

TEST(DispListReader, StartsAfreshAfterEndAll) {
  PDFDoc doc = MakeDoc("/X Do");
  DispListReader reader;
  reader.Begin(doc.GetPage(1));
  reader.Next();
  reader.FormBegin();
  EXPECT_TRUE(reader.UseCachedImages());
  // Called with the page and the form still open, to show that it closes both and that the reader
  // can be used again.
  reader.EndAll();
  EXPECT_EQ(reader.Next(), nullptr);
  EXPECT_FALSE(reader.UseCachedImages());
  EXPECT_EQ(Read(reader, doc), ReadStreams(doc));
}

TEST(DispListReader, MayOutliveItsDocument) {
  DispListReader reader;
  {
    // The long content makes it likely that recording is still going on when the document closes,
    // with the reader in the middle of the page.
    PDFDoc doc = MakeDoc(Repeat(s_every_operator, 100));
    reader.Begin(doc.GetPage(1));
    reader.Next();
  }
  PDFDoc doc = MakeDoc(s_every_operator);
  EXPECT_EQ(Read(reader, doc), ReadStreams(doc));
}

// Has the page's build consist of these bytes, which end before the first operator of the stream.
DispHandle RecordBytes(PDFDoc& doc, const std::vector<std::uint8_t>& bytes,
                       std::shared_future<void> finish = {}) {
  // The function may run after this call has returned, so it captures copies of the bytes and of
  // the future.
  return GetCache(doc).GetDispView(doc.GetPage(1).GetSDFObj(), [=](Disp& disp, DispView& view) {
    disp.DoParse(view, [&] {
      std::copy(bytes.begin(), bytes.end(), disp.GetWriteBuffer(bytes.size()).begin());
      // Publishes before waiting, so readers can see the bytes while the build is still
      // unfinished. A default future is not valid and the build then ends at once.
      disp.Publish(bytes.size(), {});
      if (finish.valid()) finish.wait();
    });
  });
}

TEST(DispListReaderHostile, ChecksTheList) {
  const struct {
    const char* name;
    std::vector<std::uint8_t> bytes;
    const char* error;
  } cases[] = {
      {"bytes that are no codes", {200, 191, 5, 15, 75}, "no exception"},
      {"half a number", {15, 70, 0, 0, 0, 0}, "The display list is damaged"},
      {"an unknown object", {15, 22, 7, 0, 0, 0, 15}, "The display list is damaged"},
      {"endless operands", {15, 55, 255, 255, 255, 255, 0}, "The display list is damaged"},
      {"samples beyond the end", {15, 27, 0, 0, 0, 0, 9, 0, 0, 0, 15}, "The display list is damaged"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    PDFDoc doc = MakeDoc("");
    RecordBytes(doc, c.bytes);
    GetCache(doc).WaitForWorkers();
    DispListReader reader;
    reader.Begin(doc.GetPage(1));
    // The bytes are wrong from early on, yet the start of the page group still arrives. The next
    // call reports the damage, and after that the reader stays at the end instead of repeating the
    // error.
    EXPECT_EQ(reader.Next()->GetType(), Element::e_group_begin);
    EXPECT_EQ(MessageOf([&] { reader.Next(); }), c.error);
    EXPECT_EQ(reader.Next(), nullptr);
  }
}

TEST(DispListReaderThreads, StopsWaitingWhenInterrupted) {
  // The content is 140,000 bytes long, so the reader waits for the list. With short content it
  // would scan the stream, as the next test shows.
  PDFDoc doc = MakeDoc(Repeat("0 0 m 1 1 l S ", 10'000));
  std::promise<void> finish;
  const DispHandle build = RecordBytes(doc, {15}, finish.get_future());
  std::atomic<bool> interrupt = false;
  DispListReader reader;
  reader.SetInterruptFlag(&interrupt);
  reader.Begin(doc.GetPage(1));
  EXPECT_NE(reader.Next(), nullptr);
  interrupt = true;
  // The worker is still held back here, so the flag alone ends the wait.
  EXPECT_EQ(reader.Next(), nullptr);
  finish.set_value();
}

TEST(DispListReaderThreads, ScansShortContentRatherThanWait) {
  PDFDoc doc = MakeDoc("0 0 m 1 1 l S");
  std::promise<void> finish;
  const DispHandle build = RecordBytes(doc, {15}, finish.get_future());
  DispListReader reader;
  reader.Begin(doc.GetPage(1));
  // The worker goes on only after this line, so a reader that waited for it would hang the test.
  EXPECT_EQ(reader.Next()->GetType(), Element::e_path);
  finish.set_value();
}

TEST(DispListReaderThreads, ReadersShareABuildThatIsCancelled) {
  const CacheSettings settings({.chunk_size = 4096});
  PDFDoc doc = MakeDoc(Repeat(s_every_operator, 50));
  const Transcript::Lines expected = ReadStreams(doc);
  std::vector<std::jthread> threads;
  for (int i = 0; i < 3; ++i) {
    threads.emplace_back([&] {
      DispListReader reader;
      for (int round = 0; round < 3; ++round) {
        EXPECT_EQ(Read(reader, doc), expected);
        // May stop a build that the other two threads are reading from; they have to carry on and
        // still get the full transcript.
        GetCache(doc).StopWorkers();
      }
    });
  }
}

std::vector<std::uint8_t> Draw(IPDFElementReader& reader, PDFDoc& doc) {
  std::vector<std::uint8_t> pixels(40 * 40 * 4);
  BuiltInRasterizer().Rasterize(reader, doc.GetPage(1),
                                {.buffer = pixels.data(), .width = 40, .height = 40, .is_blank = true});
  return pixels;
}

TEST(DispListReader, DrawsTheSamePixels) {
  PDFDoc doc = MakeDoc("q 20 0 0 20 15 15 cm /I Do Q " + s_every_operator);
  ElementReaderImpl content_reader;
  const std::vector<std::uint8_t> expected = Draw(content_reader, doc);
  // Rules out that two empty drawings are compared: a buffer left at zero has no byte equal to
  // 'x'.
  ASSERT_THAT(expected, testing::Contains('x'));
  DispListReader reader;
  EXPECT_EQ(Draw(reader, doc), expected);
  GetCache(doc).WaitForWorkers();
  EXPECT_EQ(Draw(reader, doc), expected);
}

TEST(HybridReader, RecordsAShortPageOnlyWhenItIsReadAgain) {
  // Blanks add length but no operators, so the cases differ in size and not in what is drawn.
  const std::string blanks(40000, ' ');
  const struct {
    const char* name;
    std::string content, form;
    bool is_recorded_at_once;
  } cases[] = {
      {"short", "/X Do", "q Q", false},
      {"long", blanks + "/X Do", "q Q", true},
      {"short with a long form", "/X Do", blanks + "q Q", true},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    PDFDoc doc = MakeDoc(c.content, c.form);
    const auto mark = doc.GetSDFDoc().GetImpl().GetCacheSet().MarkAsShown();
    // The first round is the first reading of the page and the second a repeated one, with a new
    // reader each time.
    for (const bool is_recorded : {c.is_recorded_at_once, true}) {
      HybridReader reader;
      EXPECT_EQ(Read(reader, doc), ReadStreams(doc));
      GetCache(doc).WaitForWorkers();
      // There is nothing to cancel, and the build may hold images.
      GetCache(doc).StopWorkers();
      ASSERT_TRUE(GetCache(doc).IsCached(doc.GetPage(1).GetSDFObj()));
      // No builder is needed, since the line above has made sure that the view is in the cache.
      const DispHandle build = GetCache(doc).GetDispView(doc.GetPage(1).GetSDFObj(), nullptr);
      EXPECT_EQ(build->GetPageView().IsClosed(), is_recorded);
    }
  }
}

TEST(HybridReader, UsesTheCacheOnlyWhileAViewShowsTheDocument) {
  const struct {
    DispCache::Settings settings;
    bool is_shown, uses_cache;
  } cases[] = {{{}, false, false}, {{.max_size = 0}, true, false}, {{}, true, true}};
  for (const auto& c : cases) {
    const CacheSettings settings(c.settings);
    PDFDoc doc = MakeDoc(s_every_operator);
    SDF::DocCacheSet& caches = doc.GetSDFDoc().GetImpl().GetCacheSet();
    // The mark has to live as long as the readings, so it is kept in a variable even though
    // nothing reads it.
    const auto mark = c.is_shown ? caches.MarkAsShown() : nullptr;
    EXPECT_EQ(dynamic_cast<HybridReader*>(CreateViewElementReader(doc).get()) != nullptr, c.uses_cache);
    HybridReader reader;
    EXPECT_EQ(Read(reader, doc), ReadStreams(doc));
    // GetCache is avoided in this test because it would create the cache whose absence is checked
    // here.
    EXPECT_EQ(caches.GetDispCache() != nullptr, c.uses_cache);

    reader.Begin(doc.GetPage(1));
    EXPECT_EQ(reader.UseCachedImages(), c.uses_cache);
    reader.Begin(doc.GetSDFDoc().GetObj(100));
    // Content begun on its own does without cached images even where the page used them.
    EXPECT_FALSE(reader.UseCachedImages());
    EXPECT_EQ(reader.Next()->GetType(), Element::e_path);
  }
}

}  // namespace
}  // namespace flx::PDF
