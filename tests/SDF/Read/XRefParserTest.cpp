/*
 * Builds small files with PDFFile and checks the entries, the trailer and the facts about the file
 * that XRefParser draws from them. Reading runs the parser alone, so that its exceptions reach the
 * test, while OpenFile opens a whole document, where a failed or distrusted table shows as the
 * repaired flag. Offsets in the tables come from the PDFFile under construction, so objects have
 * to be added before the table that lists them.
 */
#include "SDF/Read/XRefParser.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/PDFFile.h"

namespace flx::SDF {
namespace {

// A document whose table holds what the parser found, without the repair that follows a failure.
struct Reading {
  // The body runs after the members below are built, so doc can be used here although it is
  // declared last. The table is emptied first, so that the entries a test sees stem from the text.
  explicit Reading(const std::string& data) : text(data), input(AsBytes(text)) {
    doc.GetXRefTable().Clear();
    XRefParser(&doc, input).Parse();
  }
  // As in "n17", "f0/65535" or "c5/1"; "-" for an empty slot.
  std::string Entry(int obj_num) const {
    const Indirect* const entry = doc.GetXRefTable().Find(obj_num);
    if (!entry) return "-";
    const std::string generation = entry->GetField3() == 0 ? "" : "/" + std::to_string(entry->GetField3());
    // The entry type picks the letter, 0 for f, 1 for n and 2 for c, so it must not be higher than
    // 2.
    return "fnc"[entry->GetField1()] + std::to_string(entry->GetOffset()) + generation;
  }

  const std::string text;
  Filters::ExtBufInputFilter input;
  SDFDoc owner;
  DocImpl& doc = owner.GetImpl();
};

std::string GetError(const std::string& text) {
  try {
    const Reading reading(text);
  } catch (const Common::Exception& error) {
    return error.GetMessage();
  }
  return "";
}

// Names no generation, so in a Reading it matches only entries whose third field is 0.
std::string InUse(std::size_t offset) { return "n" + std::to_string(offset); }

TEST(XRefParser, ReadsClassicTables) {
  const std::string table =
      PDFFile::Line(0, 65535, 'f') + PDFFile::Line(17, 0, 'n') + PDFFile::Line(0, 0, 'n');
  // The same three lines in five spellings must give the same table. The third line is in use but
  // has offset 0, and it is read as free. Number 3 appears nowhere and its slot stays empty;
  // number 4 is in no subsection either, but the trailer refers to it, and it gets a free entry.
  const struct {
    const char* name;
    std::string lines;
  } cases[] = {
      {"lines of 20 bytes", table},
      {"lines of 19 bytes", "0000000000 65535 f\n0000000017 00000 n\n0000000000 00000 n\n"},
      {"lines that end in CR", "0000000000 65535 f\r0000000017 00000 n\r0000000000 00000 n\r"},
      {"short numbers", "0 65535 f 17 0 n 0 0 n "},
      {"comments between", "0 65535 f %x\n17 0 n %y\n0 0 n "},
  };
  for (const auto& c : cases) {
    PDFFile file("%PDF-1.4\n%binary\n9 0 obj\n");
    file.AddTable("0 3\n" + c.lines, "/Size 5 /Root 1 0 R /Other 4 0 R");
    const Reading reading(file.Text());
    EXPECT_EQ(reading.Entry(0), "f0/65535") << c.name;
    EXPECT_EQ(reading.Entry(1), "n17") << c.name;
    EXPECT_EQ(reading.Entry(2), "f0") << c.name;
    EXPECT_EQ(reading.Entry(3), "-") << c.name;
    EXPECT_EQ(reading.Entry(4), "f0") << c.name;
    EXPECT_EQ(reading.doc.GetXRefTable().Size(), 5u) << c.name;
    EXPECT_EQ(reading.doc.GetFileStructure().header, "%PDF-1.4");
    EXPECT_EQ(reading.doc.GetFileStructure().first_obj_num, 9u);
    EXPECT_EQ(reading.doc.GetXRefTable().GetLastXRefOffset(), file.LastXRef());
  }
}

// Offsets in the file count from the header, those in the parsed table from the first byte: object
// 1 stands at 9 behind the header, and ten bytes of rubbish make that 19.
TEST(XRefParser, CountsFromTheHeader) {
  const std::string sound = PDFFile().Add(1, "<<>>").AddXRef().Text();
  const Reading reading("ten bytes\n" + sound);
  EXPECT_EQ(reading.Entry(1), InUse(19));
  EXPECT_EQ(reading.doc.GetFileStructure().header_offset, 10u);
}

TEST(XRefParser, NewerSectionsWin) {
  PDFFile file;
  file.Add(1, "<</Old true>>").Add(2, "2").Add(3, "3").AddXRef();
  // Both are taken now, because the table added below becomes the last one.
  const std::size_t old_xref = file.LastXRef(), old_second = file.OffsetOf(2);
  file.Add(1, "<</New true>>");
  // The update lists only 1 and 3. Object 2 has to come from the older table through Prev, which
  // in turn must not bring back the old places of 1 and 3.
  file.AddTable("1 1\n" + PDFFile::Line(file.OffsetOf(1), 0, 'n') + "3 1\n" + PDFFile::Line(0, 1, 'f'),
                "/Size 4 /Root 1 0 R /Prev " + std::to_string(old_xref));
  const Reading reading(file.Text());
  EXPECT_EQ(reading.Entry(0), "f0/65535");
  EXPECT_EQ(reading.Entry(1), InUse(file.OffsetOf(1)));
  EXPECT_EQ(reading.Entry(2), InUse(old_second));
  EXPECT_EQ(reading.Entry(3), "f0/1");
  EXPECT_TRUE(reading.doc.GetTrailer()->FindObj("Prev"));
}

// The first table claims to start at 1, but its first line is the free one with generation 65535
// that belongs to number 0. Its three lines therefore move down by one, from 1, 2, 3 to 0, 1, 2.
// The newer subsection for 7 starts with a line in use and must stay where it is.
TEST(XRefParser, MovesTablesThatStartAtOne) {
  PDFFile file;
  file.Add(1, "<<>>").Add(2, "2");
  const std::string lines = PDFFile::Line(0, 65535, 'f') + PDFFile::Line(file.OffsetOf(1), 0, 'n') +
                            PDFFile::Line(file.OffsetOf(2), 0, 'n');
  const std::size_t first_xref = file.Size();
  file.AddTable("1 3\n" + lines, "/Size 3 /Root 1 0 R");
  file.Add(7, "7");
  file.AddTable("7 1\n" + PDFFile::Line(file.OffsetOf(7), 0, 'n'),
                "/Size 8 /Root 1 0 R /Prev " + std::to_string(first_xref));
  const Reading reading(file.Text());
  EXPECT_EQ(reading.Entry(0), "f0/65535");
  EXPECT_EQ(reading.Entry(1), InUse(file.OffsetOf(1)));
  EXPECT_EQ(reading.Entry(2), InUse(file.OffsetOf(2)));
  EXPECT_EQ(reading.Entry(7), InUse(file.OffsetOf(7)));
}

// A Prev of 0 ends the chain. Followed as an offset it would lead to the header, where there is no
// table.
TEST(XRefParser, EndsChainsAtZero) {
  EXPECT_EQ(Reading(PDFFile().Add(1, "<<>>").AddXRef("/Root 1 0 R /Prev 0").Text()).Entry(0), "f0/65535");
}

// The rest decodes streams, for which a document needs its file.
struct OpenFile {
  explicit OpenFile(const std::string& text) : owner(AsBytes(text), false) {}
  std::string Entry(int obj_num) const {
    const Indirect* const entry = doc.GetXRefTable().Find(obj_num);
    // Leaves out the third field, unlike the method of the same name in Reading. For type 2 the
    // number is that of the object stream, so c3 means a member of object 3.
    return !entry ? "-" : "fnc"[entry->GetField1()] + std::to_string(entry->GetOffset());
  }
  SDFDoc owner;
  DocImpl& doc = owner.GetImpl();
};

TEST(XRefParser, ReadsCrossReferenceStreams) {
  PDFFile file;
  file.Add(1, "<<>>").AddObjStream(3, {{10, "10"}});
  // Taken before the stream is added, because the stream lists itself as object 4 and needs its
  // own place.
  const std::size_t xref = file.Size();
  // Index names two ranges, 0 to 4 and 10 to 11, so the seven rows stand for 0, 1, 2, 3, 4, 10 and
  // 11. The row of type 7 is thus object 2, and the one with offset 0 is object 11.
  file.AddXRefStream(4, "/Size 12 /Root 1 0 R /Index [0 5 10 2]",
                     {{0, 0, 65535},
                      {1, file.OffsetOf(1), 0},
                      {7, 5, 5},
                      {1, file.OffsetOf(3), 0},
                      {1, xref, 0},
                      {2, 3, 0},
                      {1, 0, 0}});
  const OpenFile open(file.Text());
  // Checked first: a repair finds objects by itself, and the entries below would then say nothing
  // about the stream.
  EXPECT_FALSE(open.doc.GetFileStructure().repaired);
  EXPECT_TRUE(open.doc.GetFileStructure().uses_xref_streams);
  EXPECT_EQ(open.Entry(1), InUse(file.OffsetOf(1)));
  EXPECT_EQ(open.Entry(4), InUse(xref));
  EXPECT_EQ(open.Entry(5), "-");
  EXPECT_EQ(open.Entry(10), "c3");
  // An entry of an unknown kind, and one without a place.
  EXPECT_TRUE(open.doc.GetObj(2)->IsNull());
  EXPECT_TRUE(open.doc.GetObj(11)->IsNull());
  EXPECT_EQ(open.doc.GetObj(10)->GetNumber(), 10);
  // There is no trailer keyword in such a file; the stream itself serves as the trailer.
  EXPECT_TRUE(open.doc.GetTrailer()->IsStream());
}

// The classic table calls object 2 free, while the stream named by XRefStm places it in object
// stream 3. The stream has to win over the free line of its own section, though not by way of a
// repair.
TEST(XRefParser, FindsObjectsHiddenFromOldReaders) {
  PDFFile file;
  file.Add(1, "<<>>").AddObjStream(3, {{2, "(hidden)"}});
  const std::size_t hidden = file.Size();
  file.AddXRefStream(4, "/Size 5 /Index [2 1]", {{2, 3, 0}});
  file.AddTable("0 5\n" + PDFFile::Line(2, 65535, 'f') + PDFFile::Line(file.OffsetOf(1), 0, 'n') +
                    PDFFile::Line(0, 0, 'f') + PDFFile::Line(file.OffsetOf(3), 0, 'n') +
                    PDFFile::Line(hidden, 0, 'n'),
                "/Size 5 /Root 1 0 R /XRefStm " + std::to_string(hidden));
  const OpenFile open(file.Text());
  EXPECT_FALSE(open.doc.GetFileStructure().repaired);
  EXPECT_EQ(open.Entry(2), "c3");
  EXPECT_TRUE(open.doc.GetObj(2)->IsString());
}

TEST(XRefParserHostile, RefusesWhatItCannotRead) {
  const auto table = [](const std::string& subsections, const std::string& trailer) {
    return PDFFile().Add(1, "<<>>").AddTable(subsections, trailer).Text();
  };
  // Object 1 follows the nine bytes of the header line, hence the 9.
  const std::string lines = PDFFile::Line(0, 65535, 'f') + PDFFile::Line(9, 0, 'n');
  // Each file has one fault, and the exact message shows that it was the one noticed. For the Prev
  // that leads to itself, the offset is found by building the same start of the file once more:
  // its size is the place where the table begins. The wrong generation is 3 in the table, while
  // the object is added with the default one.
  const struct {
    const char* name;
    std::string file;
    const char* message;
  } cases[] = {
      {"no startxref", "%PDF-1.4\n", "PDF startxref not found. The file is not a valid PDF document."},
      {"startxref too far up", PDFFile().Add(1, "<<>>").AddXRef().Text() + std::string(1029, ' '),
       "PDF startxref not found. The file is not a valid PDF document."},
      {"startxref without number", "%PDF-1.4\n startxref\n%%EOF", "startxref expects a single argument"},
      {"startxref past the end", PDFFile().End(99999).Text(), "Could not read the trailer."},
      {"startxref below zero", "%PDF-1.4\n startxref\n-5\n%%EOF", "startxref expects a single argument"},
      {"no table there", PDFFile().Add(1, "<<>>").End(0).Text(), "PDF 1.5 XRef table is not a stream object"},
      {"another word", PDFFile("xyz\n").End(0).Text(), "xref table not found"},
      {"no trailer", PDFFile("xref\n0 2\n" + lines).End(0).Text(), "Missing trailer."},
      {"no dictionary", PDFFile("xref\n0 2\n" + lines + "trailer 5\n").End(0).Text(),
       "Operator trailer expects a single dictionary"},
      {"empty subsection", table("4 0\n0 2\n" + lines, "/Size 2"), "Bad xref"},
      {"bad keyword", table("0 2\n" + PDFFile::Line(0, 65535, 'f') + "0000000009 00000 x \n", "/Size 2"),
       "Cross reference table is corrupt."},
      {"negative offset", table("0 2\n0 65535 f -9 0 n ", "/Size 2"), "Bad xref"},
      {"a letter in an offset", table("0 2\n0 65535 f 0x0009 0 n ", "/Size 2"), "Bad xref"},
      {"a letter in a count", table("0 2x\n" + lines, "/Size 2"), "Bad xref"},
      {"a wrong generation",
       table("0 2\n" + PDFFile::Line(0, 65535, 'f') + PDFFile::Line(9, 3, 'n'), "/Size 2"), "Bad xref"},
      {"offset past the end",
       table("0 2\n" + PDFFile::Line(0, 65535, 'f') + PDFFile::Line(9999, 0, 'n'), "/Size 2"), "Bad xref"},
      {"more lines than fit", table("0 8000000\n" + lines, "/Size 2"), "Bad xref"},
      {"number too high", table("8388608 1\n" + lines, "/Size 2"), "Bad xref"},
      {"Size too high", table("0 2\n" + lines, "/Size 4294967295"), "Bad xref"},
      {"reference too high", table("0 2\n" + lines, "/Size 2 /Root 4294967295 0 R"), "Bad xref"},
      {"R without numbers", table("0 2\n" + lines, "/Size 2 /Root [R]"), "R takes 2 args"},
      {"a wrong first number",
       PDFFile()
           .Add(1, "<<>>")
           .Add(12, "12")
           .AddTable("0 2\n" + lines + "1 1\n" + PDFFile::Line(29, 0, 'n'), "/Size 13")
           .Text(),
       "Bad xref"},
      {"a letter in Prev", table("0 2\n" + lines, "/Size 2 /Prev 1x"), "Could not read the trailer."},
      {"Prev that leads to itself",
       table("0 2\n" + lines, "/Size 2 /Prev " + std::to_string(PDFFile().Add(1, "<<>>").Size())),
       "Bad xref"},
      {"Prev past the end", table("0 2\n" + lines, "/Size 2 /Prev 999999"), "Could not read the trailer."},
      {"nothing where the table says", table("5 1\n" + PDFFile::Line(12, 0, 'n'), "/Size 2"), "Bad xref"},
  };
  for (const auto& c : cases) EXPECT_EQ(GetError(c.file), c.message) << c.name;
}

// They name another number, which isn't to be read as a place. Here that would take minutes.
TEST(XRefParserHostile, FreeEntriesMayLeadIntoEndlessTokens) {
  constexpr int count = 20'000;
  std::string lines = PDFFile::Line(0, 65535, 'f');
  // The first round writes the line of object 1, so object k gets the offset 21 + k, and 19999
  // gets 20020. These offsets lie inside the run of 1048576 digits, where reading a token from
  // each of them would go through most of the run again.
  for (int number = 2; number <= count; ++number) lines += PDFFile::Line(20 + number, 0, 'f');
  const PDFFile file("%PDF-1.4\n" + std::string(1 << 20, '7') + "\n");
  const std::string subsection = "0 " + std::to_string(count) + "\n";
  const Reading reading(PDFFile(file).AddTable(subsection + lines, "/Size 20000").Text());
  EXPECT_EQ(reading.Entry(count - 1), "f20020");
}

// An object counts as lost when others need it and its number is free, or in no table.
TEST(XRefParser, TellsDeletedObjectsFromLostOnes) {
  const auto begin = [](const char* others) {
    return PDFFile().Add(1, "<< /Type /Catalog /Others [" + std::string(others) + "] >>").Add(2, "(2)");
  };
  // Takes the file by value, so the table goes into a copy.
  const auto list = [](PDFFile file, int generation, char type) {
    return file.AddTable("0 3\n" + PDFFile::Line(0, 65535, 'f') + PDFFile::Line(file.OffsetOf(1), 0, 'n') +
                             PDFFile::Line(file.OffsetOf(2), generation, type),
                         "/Size 3 /Root 1 0 R");
  };
  const PDFFile sound = begin("2 0 R").AddXRef();
  const std::string previous = " /Prev " + std::to_string(sound.LastXRef());
  PDFFile packed = begin("4 0 R").AddObjStream(3, {{4, "(4)"}, {5, "(5)"}});
  // The rows cover 1 to 4, so object 5, the second member of object stream 3, has none.
  packed.AddXRefStream(
      6, "/Size 7 /Root 1 0 R /Index [1 4]",
      {{1, packed.OffsetOf(1), 0}, {1, packed.OffsetOf(2), 0}, {1, packed.OffsetOf(3), 0}, {2, 3, 0}});
  // A free line that carries a place is not enough for a repair. With nobody referring to object 2
  // it counts as deleted. It also does when an older table had it in use at that very place. When
  // the place holds a new copy that no table has in use, the letter must be wrong. A Size beyond
  // the highest object does no harm either.
  const struct {
    const char* name;
    std::string file;
    bool is_sound;
  } cases[] = {
      {"deleted, with its place", list(begin(""), 0, 'f').Text(), true},
      {"deleted by an update, with its place",
       PDFFile(sound)
           .AddTable("2 1\n" + PDFFile::Line(sound.OffsetOf(2), 0, 'f'), "/Size 3 /Root 1 0 R" + previous)
           .Text(),
       true},
      {"a wrong letter", list(begin("2 0 R"), 0, 'f').Text(), false},
      {"a wrong letter in an update",
       PDFFile(sound)
           .Add(2, "(new)")
           .AddTable("2 1\n" + PDFFile::Line(sound.Size(), 0, 'f'), "/Size 3 /Root 1 0 R" + previous)
           .Text(),
       false},
      {"too large a size", PDFFile(sound).AddTable("0 0\n", "/Size 9 /Root 1 0 R" + previous).Text(), true},
      {"an unlisted member of an object stream", packed.Text(), false},
  };
  for (const auto& c : cases) {
    const OpenFile file(c.file);
    EXPECT_EQ(file.doc.GetFileStructure().repaired, !c.is_sound) << c.name;
  }
}

// Each R replaces the two numbers before it, so nine words leave three elements. Numbers that
// cannot name an object give a direct null, not a reference and not an error.
TEST(XRefParserHostile, NegativeReferencesAreNull) {
  const Reading reading(PDFFile().Add(1, "<<>>").AddXRef("/Root 1 0 R /A [-1 0 R 0 0 R 1.5 0 R]").Text());
  const Obj& array = *reading.doc.GetTrailer()->FindObj("A");
  for (std::size_t i = 0; i < 3; ++i) EXPECT_TRUE(array.GetAt(i)->IsNull() && !array.GetAt(i)->IsIndirect());
}

TEST(XRefParserHostile, RefusesBadCrossReferenceStreams) {
  // The data are 21 zero bytes, three rows for widths 1, 4 and 2, so a shortage of data is not
  // what stops those with a Size of 2. Widths of 0 are a case of their own: such rows use up no
  // data, and four billion of them would never reach its end. The Index that starts at 8388607
  // runs on to 8388608, a number that classic tables may not use either.
  const char* const cases[] = {
      "/W [0 0 0] /Index [0 4294967295] /Size 2",
      "/W [1 64 1] /Size 2",
      "/W [1 2] /Size 2",
      "/Size 2",
      "/W [1 4 2] /Index [0 1 2] /Size 2",
      "/W [1 4 2]",
      "/W [1 4 2] /Size 2 /Filter /DCTDecode",
      "/W [1 4 2] /Index [8388607 2] /Size 2",
      "/W [1 4 2] /Size -1",
  };
  for (const char* const entries : cases) {
    PDFFile file;
    const std::size_t xref = file.Add(1, "<<>>").Size();
    file.AddStream(2, std::string(entries) + " /Root 1 0 R", std::string(21, '\0'));
    SDFDoc owner;
    DocImpl& doc = owner.GetImpl();
    const std::string text = file.End(xref).Text();
    doc.GetXRefTable().Clear();
    Filters::ExtBufInputFilter input(AsBytes(text));
    EXPECT_THROW(XRefParser(&doc, input).Parse(), Common::Exception) << entries;
  }
}

TEST(XRefParser, ReportsWhatPDFAForbids) {
  PDFFile good("%PDF-1.4\n%\xE2\xE3\xCF\xD3\n");
  good.Add(1, "<<>>").AddXRef("/Root 1 0 R /ID [(a) (a)]");
  PDFFile bad("x%PDF-1.4\n");
  bad.Add(1, "<<>>");
  const std::size_t bad_xref = bad.Size();
  // Written as raw text, so that it can have a space behind xref and two between the numbers. One
  // byte stands before the header, and offsets count from the header, hence the subtraction of 1
  // here and for startxref.
  bad.AddText("xref \n0  2\n" + PDFFile::Line(0, 65535, 'f') + PDFFile::Line(bad.OffsetOf(1) - 1, 0, 'n'))
      .AddText("trailer\n<< /Size 2 /Root 1 0 R >>\n")
      .End(bad_xref - 1);
  const struct {
    std::string file;
    std::vector<int> errors;
  } cases[] = {{good.Text(), {}}, {bad.Text() + "rest", {121, 131, 133, 141, 142}}};
  for (const auto& c : cases) {
    const SDFDoc owner(std::make_unique<Filters::ExtBufInputFilter>(AsBytes(c.file)), false, 2);
    // Checks both ways: the listed numbers must be reported, and the other ones of this set must
    // not be.
    for (const int id : {11, 15, 121, 122, 123, 131, 133, 134, 141, 142})
      EXPECT_EQ(owner.GetImpl().GetPDFAErrors().HasError(id), std::ranges::count(c.errors, id) == 1) << id;
  }
}

}  // namespace
}  // namespace flx::SDF
