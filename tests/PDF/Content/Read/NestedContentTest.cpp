/*
 * Walks a page's elements and, through recursion, the content nested in them, and writes the walk
 * down as a string of letters and brackets. Small documents built in memory supply forms, a tiling
 * pattern, a soft mask and a Type 3 font, and the string shows what was found and in which order.
 */
#include "PDF/Content/Read/NestedContent.h"

#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/Content/Read/ElementReader.h"

namespace flx::PDF {
namespace {

// The kinds by their first letters, each with what lies in it.
std::string List(IElementReader& reader, NestedAllowance& allowance) {
  std::string list;
  while (const Element* const element = reader.Next()) {
    ForEachNested(reader, *element, [&](const NestedContent& nested) {
      list += "fmpg"[nested.GetKind()];
      // The recursion goes on with the same reader, so it relies on the reader standing inside the
      // nested content while the lambda runs and back outside afterwards.
      allowance.Read(nested, [&] { list += "(" + List(reader, allowance) + ")"; });
    });
  }
  return list;
}

// Repeated glyphs count once, so (aba) gives two g entries. A form that draws itself stops at f(),
// and a fill pattern is not listed for a stroke.
TEST(NestedContent, FindsAllThatAnElementDraws) {
  const struct {
    const char *content, *nested;
  } cases[] = {
      {"0 0 1 1 re f", ""},
      {"/X Do", "f(p())"},
      {"/Loop Do", "f()"},
      {"/Pattern cs /P scn 0 0 1 1 re f", "p()"},
      {"/Pattern cs /P scn 0 0 1 1 re S", ""},
      {"/Pattern CS /P SCN /Pattern cs /P scn 0 0 1 1 re B", "p()p()"},
      {"/G gs /X Do", "m()f(m()p())"},
      {"BT /T 9 Tf (aba) Tj ET", "g(f(p()))g(f(p()))"},
      {"/Missing gs 0 0 1 1 re f", ""},
  };
  for (const auto& c : cases) {
    const PDFDoc doc =
        PagesDoc()
            .AddPage(c.content)
            .AddForm(100, "/Pattern cs /P scn 0 0 1 1 re f", "/Resources << /Pattern << /P 101 0 R >> >>")
            .AddTilingPattern(101, "0 0 1 1 re f")
            .AddForm(102, "0 0 1 1 re f", "/Group << /S /Transparency >>")
            .AddForm(103, "/Loop Do", "/Resources << /XObject << /Loop 103 0 R >> >>")
            .AddType3Font(104, "/X Do", "/Resources << /XObject << /X 100 0 R >> >>")
            .Open(
                "/Resources << /XObject << /X 100 0 R /Loop 103 0 R >> /Pattern << /P 101 0 R >> /Font << /T "
                "104 0 R >> /ExtGState << /G << /SMask << /S /Alpha /G 102 0 R >> >> >> >>");
    ElementReader reader;
    reader.Begin(doc.GetPage(1));
    NestedAllowance allowance;
    EXPECT_EQ(List(reader, allowance), c.nested) << c.content;
    EXPECT_TRUE(reader.End());
  }
}

}  // namespace
}  // namespace flx::PDF
