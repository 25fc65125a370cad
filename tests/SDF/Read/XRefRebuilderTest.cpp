/*
 * Opens damaged files as whole documents and checks which objects, trailer and stream data come
 * out once the table has been rebuilt from the text. Most cases hold no usable table at all;
 * others have one that looks sound but leaves out objects which are needed, or contradicts itself.
 * Start supplies the catalog as object 1, to which the trailers refer, and the cases append their
 * damage to it. GetText and GetData turn the results into strings to compare.
 */
#include "SDF/Read/XRefRebuilder.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// Has neither a table nor a startxref, so the normal way of reading must fail and the rebuilder
// has to take over.
constexpr const char* end = "trailer\n<< /Root 1 0 R >>\n";

PDFFile Start() { return PDFFile().Add(1, "<< /Type /Catalog >>"); }

std::string GetText(const SDFDoc& doc, std::uint32_t obj_num) {
  const Obj& obj = *doc.GetObj(obj_num);
  // A number that the file never mentions gives free as well, so the word doesn't tell a deleted
  // object from one that was never found.
  return obj.IsFree() ? "free" : WriteText(*obj.GetDirect());
}

std::string GetData(const Obj& stream) {
  std::vector<std::uint8_t> bytes;
  // The decoded stream is kept in a variable because the reader works on it by reference.
  const auto data = stream.GetDecodedStream();
  Filters::FilterReader(*data).ReadAll(bytes);
  return {bytes.begin(), bytes.end()};
}

TEST(XRefRebuilderHostile, FindsTheLastCopyOfEachObject) {
  // The copy furthest down the file wins, whatever its generation, and a member of an object
  // stream counts by the place of that stream. A copy that can't be read, or has no value, gives
  // way to an older one. When object stream 3 is replaced, its old members go with it, so 5 is
  // lost; under two different numbers both streams count. Headers inside stream data are not
  // objects, even where the data are a whole file with an endstream of its own.
  const struct {
    const char* name;
    PDFFile file;
    // Objects 4 and 5.
    const char *fourth, *fifth;
  } cases[] = {
      {"two copies", Start().Add(4, "(old)").Add(5, "(5)").Add(4, "(new)"), "(new)", "(5)"},
      {"generations", Start().Add(4, "(old)", 3).Add(4, "(new)", 65535), "(new)", "free"},
      {"newer in an object stream", Start().Add(4, "(old)").AddObjStream(3, {{4, "(new)"}, {5, "(5)"}}),
       "(new)", "(5)"},
      {"older in an object stream", Start().AddObjStream(3, {{4, "(old)"}, {5, "(5)"}}).Add(4, "(new)"),
       "(new)", "(5)"},
      {"two object streams",
       Start().AddObjStream(7, {{4, "(old)"}, {5, "(5)"}}).AddObjStream(3, {{4, "(new)"}}), "(new)", "(5)"},
      {"object stream replaced",
       Start().AddObjStream(3, {{4, "(old)"}, {5, "(5)"}}).AddObjStream(3, {{4, "(new)"}}), "(new)", "free"},
      {"damaged object stream",
       Start().Add(5, "(5)").AddStream(3, "/Type /ObjStm /N 1 /First 9", "x").Add(4, "(4)"), "(4)", "(5)"},

      {"no endobj", Start().AddText("4 0 obj (4) ").Add(5, "(5)"), "(4)", "(5)"},
      {"no endobj at the end", Start().Add(5, "(5)").AddText("4 0 obj (4) "), "(4)", "(5)"},
      {"no line end after endobj", Start().AddText("4 0 obj (4) endobj").Add(5, "(5)"), "(4)", "(5)"},
      {"line ends of two bytes",
       Start().AddText("4 0 obj\r\n<< 1 2 >>\r\nendobj\r\n5 0 obj\r\n(5)\r\nendobj\r\n"), "free", "(5)"},
      {"damaged copy", Start().Add(4, "(old)").Add(4, "<< 1 2 >>").Add(5, "(5)"), "(old)", "(5)"},
      {"copy without value", Start().Add(4, "(old)").Add(4, "").Add(5, "(5)"), "(old)", "(5)"},
      {"copy cut off", Start().Add(5, "(5)").Add(4, "(old)").AddText("4 0 obj << /A (x) "), "(old)", "(5)"},
      {"header twice", Start().AddText("4 0 obj\n").Add(4, "(4)").Add(5, "(5)"), "(4)", "(5)"},
      {"no opening sign", Start().AddText("4 0 obj\n/A 4>>\nendobj\n").Add(5, "(5)"), "<</A 4>>", "(5)"},
      {"damaged keyword", Start().AddText("4 0 ob (4) endobj\n").Add(5, "(5)"), "(4)", "(5)"},
      {"header without object", Start().AddText("4 0 obj\n").Add(5, "(5)"), "free", "(5)"},
      {"open string", Start().Add(4, "(4").Add(5, "(5)"), "free", "(5)"},
      {"open dictionary", Start().AddText("4 0 obj << /A 4 ").Add(5, "(5)"), "<</A 4>>", "(5)"},
      {"signs between objects", Start().Add(4, "(4)").AddText(") >> ] 7 obj endobj ( <<").Add(5, "(5)"),
       "(4)", "(5)"},
      {"a table without trailer",
       Start().Add(4, "(4)").AddText("xref\n0 1\n0000000000 65535 f\n").Add(5, "(5)"), "(4)", "(5)"},
      {"impossible numbers",
       Start().Add(1048576, "1").Add(0, "0").AddText("99999999999999999999 0 obj 9 endobj ").Add(4, "(4)"),
       "(4)", "free"},
      {"reference to nothing", Start().Add(4, "[9 0 R]").Add(5, "(5)"), "[null]", "(5)"},

      {"stream in a stream", Start().AddStream(3, "", "4 0 obj (x) endstream endobj").Add(5, "(5)"), "free",
       "(5)"},
      {"attached file whose length stands elsewhere",
       Start()
           .AddText("3 0 obj << /Length 9 0 R >> stream\n")
           .AddText(Start().AddStream(4, "", "x").Add(5, "(x)").AddXRef("").Text())
           .AddText("\nendstream endobj ")
           .Add(5, "(5)"),
       "free", "(5)"},
      {"stream without end", Start().AddText("3 0 obj << >> stream\nxyz ").Add(4, "(4)").Add(5, "(5)"), "(4)",
       "(5)"},
      {"stream whose end is damaged",
       Start()
           .AddText("3 0 obj <</Length 2>> stream\nxy\nendsteam\nendobj ")
           .Add(4, "(4)")
           .AddStream(5, "", ""),
       "(4)", "<</Length 0>>\rstream\n\nendstream"},
      {"stream that only its object ends",
       Start().AddText("3 0 obj <</Length 2>> stream\nxy\nendobj ").Add(4, "(4)").AddStream(5, "", ""), "(4)",
       "<</Length 0>>\rstream\n\nendstream"},
  };
  for (const auto& c : cases) {
    // The case is constant, so the trailer is appended to a copy.
    const SDFDoc doc(PDFFile(c.file).AddText(end).Bytes(), false);
    EXPECT_TRUE(doc.GetImpl().GetFileStructure().repaired);
    EXPECT_EQ(GetText(doc, 4), c.fourth) << c.name;
    EXPECT_EQ(GetText(doc, 5), c.fifth) << c.name;
    EXPECT_EQ(GetText(doc, 1), "<</Type/Catalog>>") << c.name;
  }
}

TEST(XRefRebuilderHostile, ChoosesTheNewestTrailerWithACatalog) {
  // The last readable trailer with a Root wins, and a cross-reference stream competes like the
  // others. In the linearized case the later trailer has no Root: the first one is kept and takes
  // over the ID, but not the Size. Without any trailer the result is an empty dictionary, and the
  // document still opens.
  const struct {
    const char* name;
    const char* trailers;
    const char* result;
  } cases[] = {
      {"updated", "trailer <</Root 1 0 R>> trailer <</Prev 9/Root 2 0 R>>", "<</Prev 9/Root 2 0 R>>"},
      {"linearized", "trailer <</Root 1 0 R/Info 2 0 R/Prev 9>> trailer <</Size 3/ID[(a)(b)]>>",
       "<</ID[(a) (b)]/Info 2 0 R/Prev 9/Root 1 0 R>>"},
      {"damaged", "trailer <</Root 1 0 R>> trailer <</Root 2 0 R 3 4>> trailer (x", "<</Root 1 0 R>>"},
      {"cross-reference stream",
       "trailer <</Root 1 0 R>> 3 0 obj <</Type/XRef/Root 2 0 R/Length 1>> stream\nx\nendstream endobj",
       "<</Length 1/Root 2 0 R/Type/XRef>>\rstream\nx\nendstream"},
      {"damaged keyword", "tr?iler <</Root 1 0 R>>", "<</Root 1 0 R>>"},
      {"no opening sign", "trailer\n/Root 1 0 R>>", "<</Root 1 0 R>>"},
      {"none", "", "<<>>"},
  };
  for (const auto& c : cases) {
    const SDFDoc doc(Start().Add(2, "<< >>").AddText(c.trailers).Bytes(), false);
    EXPECT_EQ(WriteText(*doc.GetTrailer()), c.result) << c.name;
    EXPECT_EQ(doc.GetImpl().GetFileStructure().uses_xref_streams, doc.GetTrailer()->IsStream()) << c.name;
  }
}

// A classic table that lists the catalog and object 3, or what the lines say.
std::string List(PDFFile file, const std::string& others = {}) {
  // Numbers 2 and 4 have no line unless others adds them, although Size covers them. The file must
  // already hold objects 1 and 3, whose places are looked up here.
  const std::string lines = "1 1\n" + PDFFile::Line(file.OffsetOf(1), 0, 'n') + "3 1\n" +
                            PDFFile::Line(file.OffsetOf(3), 0, 'n') + others;
  return file.AddTable("0 1\n" + PDFFile::Line(0, 65535, 'f') + lines, "/Size 5 /Root 1 0 R").Text();
}

TEST(XRefRebuilderHostile, FindsObjectsThatNoTableLists) {
  const auto start = [] { return Start().Add(3, "[2 0 R 4 0 R]"); };
  const PDFFile both = start().Add(2, "(2)").Add(4, "(4)");
  // Object 3 refers to 2 and 4, which is what makes their absence from the table matter. Lines
  // that free them without a place are believed, even though both are in the file. A free line
  // with the object's own place is not. Where object 3 refers only to the catalog, nothing is
  // missed and both stay free.
  const struct {
    const char* name;
    std::string text;
    const char* expected;
  } cases[] = {
      {"unlisted", List(both), "(2)(4)"},
      {"deleted", List(both, "2 1\n" + PDFFile::Line(0, 1, 'f') + "4 1\n" + PDFFile::Line(0, 1, 'f')),
       "freefree"},
      {"a wrong letter", List(both, "2 1\n" + PDFFile::Line(both.OffsetOf(2), 0, 'f')), "(2)(4)"},
      {"only one is there", List(start().Add(4, "(4)")), "free(4)"},
      {"nobody needs them", List(Start().Add(3, "[1 0 R]").Add(2, "(2)").Add(4, "(4)")), "freefree"},
  };
  for (const auto& c : cases) {
    const SDFDoc doc(AsBytes(c.text), false);
    EXPECT_EQ(GetText(doc, 2) + GetText(doc, 4), c.expected) << c.name;
  }
}

TEST(XRefRebuilderHostile, FindsWhereDataEnd) {
  // Length counts only if the data really end there: with a Length of 2, ABCD is still read in
  // full. An endstream followed by neither endobj nor a new object may belong to the data, as in
  // AB endstream CD. The search must not run on into object 3, even when endstream is missing or
  // the endobj behind it is damaged. One line end before the keyword, of one byte or two, is not
  // part of the data.
  const struct {
    const char* name;
    const char* object;
    const char* data;
  } cases[] = {
      {"no length", "<< >> stream\nABCD\nendstream endobj", "ABCD"},
      {"lines of two bytes", "<< >>\r\nstream\r\nABCD\r\nendstream\r\nendobj", "ABCD"},
      {"no line end", "<< >> stream\nABCDendstream endobj", "ABCD"},
      {"too short", "<< /Length 2 >> stream\nABCD\nendstream endobj", "ABCD"},
      {"too long", "<< /Length 90 >> stream\nABCD\nendstream endobj", "ABCD"},
      {"the keyword in the data", "<< /Length 2 >> stream\nAB endstream CD\nendstream\nendobj",
       "AB endstream CD"},
      {"no endobj", "<< /Length 2 >> stream\nABCD\nendstream", "ABCD"},
      {"no endstream", "<< >> stream\nABCD\nendobj 3 0 obj << >> stream\nE\nendstream endobj", "ABCD"},
      {"damaged keyword", "<< /Length 4 >> 7tream\nABCD\nendstream endobj", "ABCD"},
      {"doubled sign", "<< /Length 4 >>>stream\nABCD\nendstream endobj", "ABCD"},
      {"damaged end", "<< >> stream\nABCD\nendstream\nendpbj 3 0 obj << >> stream\nE\nendstream endobj",
       "ABCD"},
      {"nothing", "<< >> stream\nendstream endobj", ""},
  };
  for (const auto& c : cases) {
    const SDFDoc doc(Start().AddText("2 0 obj\n").AddText(c.object).AddText("\n").AddText(end).Bytes(),
                     false);
    EXPECT_EQ(GetData(*doc.GetObj(2)), c.data) << c.name;
  }
}

// Without an Index, Size promises two rows, for 0 and 1, but the data hold three. Reading just the
// promised ones would silently lose object 2, so the table is given up and the object is found in
// the text.
TEST(XRefRebuilderHostile, DistrustsTablesWithTooManyRows) {
  PDFFile file = Start().Add(2, "(2)");
  file.AddXRefStream(3, "/Root 1 0 R /Size 2",
                     {{0, 0, 65535}, {1, file.OffsetOf(1), 0}, {1, file.OffsetOf(2), 0}});
  const SDFDoc doc(file.Bytes(), false);
  EXPECT_TRUE(doc.GetImpl().GetFileStructure().repaired);
  EXPECT_EQ(GetText(doc, 2), "(2)");
}

}  // namespace
}  // namespace flx::SDF
