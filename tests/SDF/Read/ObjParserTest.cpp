/*
 * Checks how objects are loaded from a file, both those that stand on their own and the members of
 * object streams. Each test composes a file with PDFFile, often with deliberately wrong bytes, and
 * opens it through OpenFile. Its Text method loads one object and returns its written form or the
 * message of the failure, so sound and damaged input share one table of cases. Other tests cover
 * the reports of damage, the cost of hostile files, loading from several threads and the findings
 * for PDF/A.
 */
#include "SDF/Read/ObjParser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <thread>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

struct OpenFile {
  explicit OpenFile(const std::string& text) : owner(AsBytes(text), false) {}
  // Calls the parser directly, because ordinary access turns an object that cannot be read into
  // null and would hide the message. A free or loaded entry skips the parser; for a free one the
  // message comes from GetDirect.
  std::string Text(int obj_num) const {
    Indirect& entry = *doc.GetObj(obj_num);
    try {
      if (!entry.IsLoaded() && !entry.IsFree()) doc.GetObjParser()->GetObj(entry);
      return WriteText(*entry.GetDirect());
    } catch (const Common::Exception& error) {
      return error.GetMessage();
    }
  }
  SDFDoc owner;
  // Refers into owner and therefore has to be declared after it.
  DocImpl& doc = owner.GetImpl();
};

// Object 1 is the catalog, object 2 the stream, and what follows its members.
std::string MakeCompressedFile(const std::string& stream_entries, const std::string& data,
                               const std::vector<int>& members) {
  PDFFile file;
  file.Add(1, "<<>>").AddStream(2, stream_entries, data);
  // A row holds the type, then an offset or the number of an object stream, then the generation or
  // index. Members become objects 3, 4 and so on. A negative index makes a free row: {0, -1} puts
  // object 3 at index 0 of stream 2 and leaves object 4 free.
  std::vector<PDFFile::Row> rows = {{0, 0, 65535}, {1, file.OffsetOf(1), 0}, {1, file.OffsetOf(2), 0}};
  for (int i = 0; i < static_cast<int>(members.size()); ++i)
    rows.push_back({members[i] >= 0 ? 2 : 0, 2, std::max(members[i], 0)});
  // The cross-reference stream takes the first number after the rows, so with two members it is
  // object 5 of a table of size 5.
  return file
      .AddXRefStream(static_cast<int>(rows.size()), "/Root 1 0 R /Size " + std::to_string(rows.size()), rows)
      .Text();
}

TEST(ObjParser, LoadsObjects) {
  // The table decides which object is loaded, so a wrong number in the header does not matter.
  // References to objects without an entry become null. Damage is mended only where the
  // surroundings support it: a lone "1 0 x" in an array stays three values, but next to a real
  // reference it becomes one. Misspelled names are corrected in a dictionary of known type, unless
  // the right key is there already.
  const struct {
    const char *body, *expected;
  } cases[] = {
      {"5 0 obj\n(text)\nendobj\n", "(text)"},
      {"77 0 obj (another number) endobj\n", "(another number)"},
      {"5 0 obj <</A 1>> foo\n", "<</A 1>>"},
      {"5 0 obj 1 2 endobj\n", "1"},
      {"5 0 obj\n[1 0 R 99 0 R 0 0 R -1 0 R 4294967296 0 R 4 0 R]\nendobj\n",
       "[1 0 R null null null null null]"},
      {"5 0 obj\nendobj\n", "Operator endobj expects a single argument"},
      {"5 0 obj <</Length 1>> /B stream\nx\nendstream\n", "Stream expects a dictionary as an argument"},
      {"5 obj 1 endobj\n", "Operator obj expects two arguments"},
      {"5 0 R 1 endobj\n", "Object header not found"},
      {"99999999999 0 obj 1 endobj\n", "Object header not found"},
      {"5 0 obj [1 0 R 5 0R] endobj\n", "[1 0 R 5 0 R]"},
      {"5 0 obj [1 2 [R] a 3] endobj\n", "[1 2 [0] 0 3]"},
      {"5 0 obj <</A 1/B c/C 2/D>> endobj\n", "<</A 1/B null/C 2/D null>>"},
      {"5 0 obj <</A/B 1 0 R/C 3] /D 4> endobj\n", "<</B 1 0 R/C 3/D 4>>"},
      {"5 0 obj << 1 2 >> endobj\n", "Bad key"},
      // Single wrong bytes: behind a number, and in or behind a reference.
      {"5 0 obj <</A 39?/B 120x /C 1e-7/D [612' 0]>> endobj\n", "<</A 39/B 120/C 0/D[612 0]>>"},
      {"5 0 obj <</A 1 0 ?/B 1 0 Rx/C 1 x R/D 1~0 R/E 4>> endobj\n",
       "<</A 1 0 R/B 1 0 R/C 1 0 R/D 1 0 R/E 4>>"},
      {"5 0 obj <</C 3/A 5 0 R R/B 4>> endobj\n", "<</A 5 0 R/B 4/C 3>>"},
      {"5 0 obj [1 0 R 1 0 x 1 0 x] endobj\n", "[1 0 R 1 0 R 1 0 R]"},
      {"5 0 obj [1 0 x] endobj\n", "[1 0 0]"},
      {"5 0 obj <</A 1< 0 R/B <41>/C 2>> endobj\n", "<</A 1 0 R/B(A)/C 2>>"},
      {"? 0 obj (number) endobj\n", "(number)"},
      {"5 x obj (generation) endobj\n", "(generation)"},
      {"5 0 ?bj (keyword) endobj\n", "(keyword)"},
      {"5 0 obj\n/A 1 0 R/B<</C 1>>/D 2>>\nendobj\n", "<</A 1 0 R/B<</C 1>>/D 2>>"},
      {"5 0 obj </A 1/B 2>> endobj\n", "<</A 1/B 2>>"},
      {"5 0 obj /A endobj\n", "/A"},
      {"5 0 obj /A\n6 0 obj <</B 1>> endobj\n", "/A"},
      {"5 0 obj <</A<</B 1>>>/C 2>> endobj\n", "<</A<</B 1>>/C 2>>"},
      {"5 0 obj [1 0?R] endobj\n", "[1 0 R]"},
      // Names in which one byte is wrong, missing or doubled. In lists of resources they may be meant.
      {"5 0 obj <</Type/Page/Contnts 1 0 R/Resourcess 1 0 R>> endobj\n",
       "<</Contents 1 0 R/Resources 1 0 R/Type/Page>>"},
      {"5 0 obj <</Length 0/Fi?ter/FlteDecode>> endobj\n", "<</Filter/FlateDecode/Length 0>>"},
      {"5 0 obj <</Length 0/Filter[/A85/DCTDecodee]>> endobj\n", "<</Filter[/A85 /DCTDecode]/Length 0>>"},
      {"5 0 obj <</Type/Page/Contents 1 0 R/Contnts 2>> endobj\n", "<</Contents 1 0 R/Contnts 2/Type/Page>>"},
      {"5 0 obj <</Content1 1 0 R/Filter1 2>> endobj\n", "<</Content1 1 0 R/Filter1 2>>"},
      {"5 0 obj <</Type/OfAnApp/Content 2>> endobj\n", "<</Content 2/Type/OfAnApp>>"},
  };
  for (const auto& c : cases) {
    PDFFile file;
    file.Add(1, "<<>>");
    // The body starts here, and the table below leads object 5 to it whatever the header in the
    // body says.
    const std::size_t offset = file.Size();
    file.AddText(c.body).AddTable("0 2\n" + PDFFile::Line(0, 65535, 'f') +
                                      PDFFile::Line(file.OffsetOf(1), 0, 'n') + "5 1\n" +
                                      PDFFile::Line(offset, 0, 'n'),
                                  "/Size 6 /Root 1 0 R");
    const OpenFile open(file.Text());
    // A rebuilt table would come from scanning the file, and the case would no longer test the
    // entry made above.
    ASSERT_FALSE(open.doc.GetFileStructure().repaired);
    EXPECT_EQ(open.Text(5), c.expected) << c.body;
    // A failure leaves the object unloaded, and the next access tries again.
    EXPECT_EQ(open.Text(5), c.expected) << c.body;
    EXPECT_FALSE(open.doc.IsModified());
    // What it refers to may be gone when the parser goes.
    EXPECT_EQ(open.doc.GetObjParser()->GetStackSize(), 0U) << c.body;
  }
}

TEST(ObjParser, ObjectsThatCannotBeReadAreNull) {
  PDFFile file;
  // Object 2 and member 6 cannot be read at all, object 3 lacks only a value, and 1 and 5 are
  // sound.
  file.Add(1, "<<>>").Add(2, "(unclosed").Add(3, "<</A>>").AddObjStream(4, {{5, "(sound)"}, {6, "]"}});
  const OpenFile open(file.AddXRefStream(7, "/Root 1 0 R").Text());
  std::string told;
  // Marks an object that is lost entirely with "!" and one that is damaged in part with "?".
  const auto tell = [&](std::uint32_t obj_num, Damage damage) {
    told += std::to_string(obj_num) + (damage == Damage::all ? "! " : "? ");
  };
  EXPECT_TRUE(open.doc.GetObj(2)->IsNull());
  // Object 2 was read before there was a listener, yet it must be reported, and first.
  SetDamageReport(open.owner, tell);
  EXPECT_TRUE(IsLost(*open.doc.GetObj(6)));
  EXPECT_TRUE(open.doc.GetObj(3)->IsDict());
  for (const int sound : {1, 5}) EXPECT_FALSE(FindDamage(*open.doc.GetObj(sound)));
  EXPECT_EQ(told, "2! 6! 3? ");
  // Unloading makes the next access parse the object again, which must not produce a second
  // report.
  open.doc.GetObj(2)->Unload();
  EXPECT_TRUE(open.doc.GetObj(2)->IsNull());
  EXPECT_EQ(told, "2! 6! 3? ") << "told twice";
  EXPECT_FALSE(open.doc.IsModified());
}

// Each entry would cost a megabyte, and all of them minutes. The sound object behind them must not suffer.
TEST(ObjParserHostile, ManyEntriesMayLeadToTheSameBytes) {
  // With step 50 the last entry lies 19,999 * 50 = 999,950 bytes behind the start, still inside
  // the filler. With step 0 all these entries share one offset.
  constexpr int first = 3, count = 20'000;
  const struct {
    const char* before;
    const char* filler;
    int step;
  } cases[] = {
      {"", "7", 50},  {"", "x", 50},  {"", "%", 50},          {"", " ", 50},
      {"", "7 ", 50}, {"", "/a", 50}, {"9 0 obj [", "7 ", 0}, {"9 0 obj <</Length 9>> stream\n", "7", 0},
  };
  for (const auto& c : cases) {
    PDFFile file;
    file.Add(1, "<<>>");
    const std::size_t start = file.Size();
    file.AddText(c.before);
    while (file.Size() < 1 << 20) file.AddText(c.filler);
    // The line end closes the filler made of "%", which would otherwise turn the sound object into
    // part of a comment.
    file.AddText("\n").Add(2, "(sound" + std::string(200, '.') + ")");
    std::string table = "0 " + std::to_string(first + count) + "\n" + PDFFile::Line(0, 65535, 'f');
    for (const int sound : {1, 2}) table += PDFFile::Line(file.OffsetOf(sound), 0, 'n');
    for (int i = 0; i < count; ++i) table += PDFFile::Line(start + c.step * i, 0, 'n');
    const OpenFile open(file.AddTable(table, "/Root 1 0 R /Size " + std::to_string(first + count)).Text());
    for (int i = first; i < first + count; ++i) {
      Indirect& entry = *open.doc.GetObj(i);
      // Asking for the length makes the parser search for the end of the data, the expensive part
      // of the cases with a stream.
      if (entry.IsStream()) entry.GetRawStreamLength();
      // Frees the object at once, so the test does not hold 20,000 of them.
      entry.Unload();
    }
    EXPECT_TRUE(open.Text(2).starts_with("(sound")) << c.before << c.filler;
  }
}

TEST(ObjParser, NotesWhatIsLeftOverBehindAnObject) {
  // The header of another object or the word "trailer" just shows that "endobj" is missing. Other
  // leftovers mean that part of the object itself was not understood.
  const struct {
    const char* body;
    bool is_damaged;
  } cases[] = {
      {"<</A 1>>", false},     {"<</A 1>> 6 0 obj 7", false},        {"<</Length 1>> trailer", false},
      {"<</A 1>> /B 2", true}, {"<</Length 1>>\nx endstream", true},
  };
  for (const auto& c : cases) {
    const OpenFile open(PDFFile().Add(1, "<<>>").Add(5, c.body).AddXRef().Text());
    EXPECT_EQ(FindDamage(*open.doc.GetObj(5)).has_value(), c.is_damaged) << c.body;
  }
}

TEST(ObjParser, FindsTheDataOfStreams) {
  // Besides the two regular line ends, a space before the line end and a lone carriage return must
  // be skipped and not counted as data.
  for (const char* const line_end : {"\n", "\r\n", " \n", "\r"}) {
    PDFFile file;
    file.Add(1, "<<>>").Add(2, std::string("<</Length 4>> stream") + line_end + "data\nendstream").AddXRef();
    const OpenFile open(file.Text());
    const auto data = open.doc.GetObj(2)->GetDecodedStream();
    std::vector<std::uint8_t> bytes;
    Filters::FilterReader(*data).ReadAll(bytes);
    EXPECT_EQ(std::string(bytes.begin(), bytes.end()), "data");
  }
}

TEST(ObjParser, LoadsMembersOfObjectStreams) {
  // The data begin with pairs of object number and offset, and offsets count from First. "3 0 4 4
  // " has 8 bytes, so offset 4 is byte 12, where "[3 0 R]" begins. The index in the table picks
  // the pair, even if the pair names another object: with {1, 0}, object 3 gets "(b)". A damaged
  // member may not spoil its neighbors.
  const struct {
    const char *name, *entries, *data;
    std::vector<int> members;
    std::vector<const char*> expected;
  } cases[] = {
      {"in order", "/N 2 /First 8", "3 0 4 4 (a) [3 0 R]", {0, 1}, {"(a)", "[3 0 R]"}},
      {"out of order", "/N 2 /First 8", "3 4 4 0 (b) (a)", {0, 1}, {"(a)", "(b)"}},
      {"one of them damaged", "/N 3 /First 12", "3 0 4 2 5 6 1 <G> 7 ", {0, 1, 2}, {"1", "Bad String", "7"}},
      {"one in another place",
       "/N 2 /First 8",
       "3 0 4 4 (a) (b)",
       {0, -1},
       {"(a)", "Attempt to load a free object"}},
      // As after two objects were exchanged.
      {"found by the index", "/N 2 /First 8", "7 0 8 4 (a) (b)", {1, 0}, {"(b)", "(a)"}},
      {"not there", "/N 1 /First 4", "3 0 (a)", {0, 5}, {"(a)", "Bad obj stream"}},
  };
  for (const auto& c : cases) {
    const OpenFile open(MakeCompressedFile(std::string("/Type /ObjStm ") + c.entries, c.data, c.members));
    ASSERT_FALSE(open.doc.GetFileStructure().repaired) << c.name;
    for (std::size_t i = 0; i < c.expected.size(); ++i)
      EXPECT_EQ(open.Text(static_cast<int>(3 + i)), c.expected[i]) << c.name;
  }
}

TEST(ObjParserHostile, FindsOutWhereDamagedObjectStreamsBegin) {
  // The right values are 2 and 8. When N or First is wrong, missing or out of range, the pairs
  // themselves must show where the objects begin.
  for (const char* const entries : {"/N 99 /First 8", "/N -1 /First 8", "/First 8", "/N 2x/First 8", "/N 2",
                                    "/N 2 /First 99", "/N 2 /First 6", "/N 2 /First 99999999999"}) {
    const OpenFile open(MakeCompressedFile(entries, "3 0 4 4 (a) (b)", {0, 1}));
    EXPECT_EQ(open.Text(3) + open.Text(4), "(a)(b)") << entries;
  }
}

TEST(ObjParserHostile, RefusesBadObjectStreams) {
  // The count 3 0 R is itself a member of the stream, so it could be loaded only if the count were
  // known already.
  const struct {
    const char *name, *entries, *message;
  } cases[] = {
      {"image filter", "/N 1 /First 8 /Filter /JPXDecode", "Bad obj stream"},
      {"count in itself", "/N 3 0 R /First 8", "Bad obj stream"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(OpenFile(MakeCompressedFile(c.entries, "3 0 4 4 (a) (b)", {0, 1})).Text(3), c.message)
        << c.name;

  // Object 4's stream is no stream.
  PDFFile file;
  file.Add(1, "<<>>").Add(2, "(no stream)");
  // Object 3 is said to be in object 2, which is a string, and object 4 in object 99, which has no
  // row. Both must fail with the same message.
  file.AddXRefStream(
      4, "/Root 1 0 R /Size 5",
      {{0, 0, 65535}, {1, file.OffsetOf(1), 0}, {1, file.OffsetOf(2), 0}, {2, 2, 0}, {2, 99, 0}});
  const OpenFile open(file.Text());
  EXPECT_EQ(open.Text(3), "Bad obj stream");
  EXPECT_EQ(open.Text(4), "Bad obj stream");
}

TEST(ObjParser, EntersMembersIntoARebuiltTable) {
  PDFFile file;
  // The order in the file matters: stream 3 comes after "(old)" but before "(newest)", and stream
  // 4 comes last. Members numbered 0 and 1048576 are there to be refused.
  file.Add(1, "<<>>")
      .Add(5, "(old)")
      .AddObjStream(3, {{5, "(newer)"}, {6, "(a)"}, {7, "(b)"}, {0, "1"}, {1048576, "1"}});
  file.Add(6, "(newest)").AddObjStream(4, {{7, "(c)"}}).AddXRef();
  const OpenFile open(file.Text());
  EXPECT_EQ(open.Text(5), "(old)");
  // The place in the file decides, not the order of the calls.
  for (const int stream : {4, 3})
    open.doc.GetObjParser()->LoadCompressedObjects(*open.doc.GetObj(stream), true);
  EXPECT_EQ(open.Text(5), "(newer)");
  EXPECT_EQ(open.Text(6), "(newest)");
  EXPECT_EQ(open.Text(7), "(c)");
  // Numbers 0 to 7. Had member 1048576 been entered, the table would have grown to over a million
  // entries.
  EXPECT_EQ(open.doc.GetXRefTable().Size(), 8u);
}

TEST(ObjParser, LoadsFromManyThreads) {
  // The streams are objects 2 to 41 and their 2000 members objects 100 to 2099, so the numbers do
  // not overlap, and 99 is left for the cross-reference stream.
  constexpr int stream_count = 40, member_count = 50, first_member = 100;
  PDFFile file;
  file.Add(1, "<<>>");
  std::vector<PDFFile::Row> rows(first_member + stream_count * member_count, PDFFile::Row{0, 0, 0});
  rows[1] = {1, file.OffsetOf(1), 0};
  for (int s = 0; s < stream_count; ++s) {
    std::vector<std::pair<int, std::string>> members;
    members.reserve(member_count);
    for (int i = 0; i < member_count; ++i) {
      const int number = first_member + s * member_count + i;
      members.emplace_back(number, "<</Number " + std::to_string(number) + ">>");
      rows[number] = {2, static_cast<std::size_t>(2 + s), i};
    }
    file.AddObjStream(2 + s, members);
    rows[2 + s] = {1, file.OffsetOf(2 + s), 0};
  }
  file.AddXRefStream(99, "/Root 1 0 R /Size " + std::to_string(rows.size()), rows);
  const OpenFile open(file.Text());

  std::vector<std::thread> threads;
  threads.reserve(8);
  // Counted atomically and checked once after the threads have ended, instead of testing inside
  // them.
  std::atomic<int> wrong = 0;
  for (int t = 0; t < 8; ++t) {
    // t is captured by value, since the loop changes it while the threads run.
    threads.emplace_back([&, t] {
      const int count = stream_count * member_count;
      for (int i = 0; i < count; ++i) {
        // Threads 0 and 4, 1 and 5 and so on start at the same object and compete for it, while
        // the four groups start 10 streams apart. The remainder lets each thread visit all
        // members: for t = 3 and i = 600, (600 + 1500) % 2000 = 100 gives object 200.
        const int number = first_member + (i + (t % 4) * 500) % count;
        if (open.doc.GetObj(number)->FindObj("Number")->GetNumber() != number) ++wrong;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST(ObjParser, ReportsWhatPDFAForbids) {
  // Each text departs from the strict layout in one place at most. "<901>" has an odd number of
  // digits, and 2147483648 is one more than the largest signed 32-bit integer. Behind "stream",
  // "\r\n" is allowed but a lone "\r" is not.
  const struct {
    const char* text;
    std::vector<int> errors;
  } cases[] = {
      {"\n5 0 obj\n<</Length 1>>\nstream\nx\nendstream\nendobj\n", {}},
      {"\n5 0 obj\n(a)\nendobj\n", {}},
      {" 5 0 obj\n(a)\nendobj\n", {183}},
      {"\n5  0 obj\n(a)\nendobj\n", {181}},
      {"\n5 0  obj\n(a)\nendobj\n", {182}},
      {"\n5 0 obj (a)\nendobj\n", {185}},
      {"\n5 0 obj\n(a) endobj\n", {184}},
      {"\n5 0 obj\n(a)\nendobj 6", {186}},
      {"\n5 0 obj\n<</Length 1>>\nstream x\nendstream\nendobj\n", {171}},
      {"\n5 0 obj\n<</Length 1>>\nstream\rx\nendstream\nendobj\n", {171}},
      {"\n5 0 obj\n<</Length 1>>\nstream\r\nx\nendstream\nendobj\n", {}},
      {"\n5 0 obj\n<901>\nendobj\n", {161}},
      {"\n5 0 obj\n2147483648\nendobj\n", {1124}},
  };
  for (const auto& c : cases) {
    PDFFile file;
    file.Add(1, "<<>>");
    // Skips the first character of the text, so the entry points at the 5 and the check can look
    // at the byte before it.
    const std::size_t offset = file.Size() + 1;
    file.AddText(c.text).AddText("\n").AddTable("0 2\n" + PDFFile::Line(0, 65535, 'f') +
                                                    PDFFile::Line(file.OffsetOf(1), 0, 'n') + "5 1\n" +
                                                    PDFFile::Line(offset, 0, 'n'),
                                                "/Size 6 /Root 1 0 R");
    // Kept in a variable because the input filter reads from this buffer for as long as the
    // document exists.
    const std::string text = file.Text();
    const SDFDoc owner(std::make_unique<Filters::ExtBufInputFilter>(AsBytes(text)), false, 2);
    // The layout is checked while the object is parsed, so it has to be loaded before the errors
    // are read.
    owner.GetImpl().GetObj(5)->Resolve();
    const auto& found = owner.GetImpl().GetPDFAErrors();
    // Every number is checked in every case, so a finding too many fails the test just like a
    // missing one.
    for (const int id : {161, 171, 181, 182, 183, 184, 185, 186, 1124})
      EXPECT_EQ(found.HasError(id), std::ranges::count(c.errors, id) == 1) << id << c.text;
  }
}

}  // namespace
}  // namespace flx::SDF
