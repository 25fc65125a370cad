/*
 * Checks FDF documents by themselves, apart from any PDF: saving and loading, walking through the
 * fields, and creating fields with values. MakeFDF parses a small file from text, and Show and
 * ShowFields turn the outcome back into text to compare. Only leaves of the field tree are
 * visited, and their full names join the partial names on the way down with dots.
 */
#include <gtest/gtest.h>

#include "FDF/FDFText.h"

namespace flx::FDF {
namespace {

using PDF::Field;

TEST(FDFDoc, IsSavedAndOpenedAgain) {
  FDFDoc doc;
  EXPECT_EQ(Show(doc.GetSDFDoc().GetTrailer()), "<</Root <</FDF <<>>>>>>");
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->GetGenNum(), 0);
  doc.SetPDFFileName(U("Ελλάς.pdf"));
  doc.FieldCreate(U("a.β"), Field::e_text, U("Zoë"));
  // Both ways of saving must load again: with cross-reference data, and without it, when the
  // objects have to be found by reading the file through.
  for (const std::uint32_t flags : {0u, +SDF::SaveOmitXRef}) {
    const FDFDoc again(
        std::make_unique<SDF::SDFDoc>(doc.GetSDFDoc().Save(flags, nullptr, FDFDoc::s_header), false));
    EXPECT_EQ(again.GetPDFFileName(), U("Ελλάς.pdf"));
    EXPECT_EQ(ShowFields(again), "a.β=(Zoë)");
  }
}

// A field with child fields is no leaf, so a isn't listed though it has a value, while c with its
// empty /Kids is. The 7 is passed over, and a parent without a name still adds its dot, as in
// ".d".
TEST(FDFDoc, VisitsLeaves) {
  const FDFDoc doc = MakeFDF(
      "/Fields [<< /T (a) /V (1) /Kids [<< /T (b) >> << /T (c) /Kids [] >>] >> 7 "
      "<< /Kids [<< /T (d) /V /On >>] >>]");
  EXPECT_EQ(ShowFields(doc), "a.b=none a.c=none .d=/On");
  FDFFieldIterator field = doc.GetFieldIterator(U("a.c"));
  EXPECT_EQ(field->GetName(), U("a.c"));
  EXPECT_EQ(field->GetPartialName(), U("c"));
  field = doc.GetFieldIterator(U("a"));
  EXPECT_EQ(field, FDFDoc::GetFieldIteratorEnd());
  EXPECT_EQ(GetFailure([&] { ++field; }), "Invalid increment operation");
}

// Each name takes a search, unless the field knows where it is.
TEST(FDFDoc, NamesFieldsWhereverTheyMove) {
  // Looking up each of 20000 names from the start of the list would take about 200 million steps,
  // so an iterator has to know its place.
  std::string fields;
  for (int i = 0; i < 20000; ++i) fields += "<< /T (" + std::to_string(i) + ") >>";
  FDFDoc doc = MakeFDF("/Fields [<< /T (a) /Kids [" + fields + "] >>]");
  FDFFieldIterator field = doc.GetFieldIterator();
  const FDFField first = *field;
  for (int i = 0; i < 20000; ++i, ++field) ASSERT_EQ(field->GetName(), U("a." + std::to_string(i)));
  // This moves the first field from index 0 to 1, so a remembered index is wrong now and the name
  // has to be found by a search.
  doc.GetFDF()->FindObj("Fields")->GetAt(0)->FindObj("Kids")->InsertNumber(0, 7);
  EXPECT_EQ(first.GetName(), U("a.0"));
}

// A parent is reused if it has /Kids, even below a nameless one. One that holds a value instead
// stays as it is and gets a namesake beside it. A leaf that exists already is added a second time,
// and an empty name adds nothing.
TEST(FDFDoc, CreatesFields) {
  const struct {
    const char *fields, *name, *result;
  } cases[] = {
      {"", "a.b", "[<</Kids [<</T (b)>>] /T (a)>>]"},
      {"<</T (a) /Kids [<</T (b)>>]>>", "a.c", "[<</Kids [<</T (b)>> <</T (c)>>] /T (a)>>]"},
      {"<</T (a) /Kids [<</T (b)>>]>>", "a.b", "[<</Kids [<</T (b)>> <</T (b)>>] /T (a)>>]"},
      {"<</T (a) /V 1>>", "a.b", "[<</T (a) /V 1>> <</Kids [<</T (b)>>] /T (a)>>]"},
      {"<</Kids [<</T (a)>>]>>", "a.b", "[<</Kids [<</Kids [<</T (b)>>] /T (a)>>]>>]"},
      {"", "", "[]"},
  };
  for (const auto& c : cases) {
    FDFDoc doc = MakeFDF(std::string("/Fields [") + c.fields + "]");
    doc.FieldCreate(U(c.name));
    EXPECT_EQ(Show(doc.GetFDF()->FindObj("Fields")), c.result) << c.fields << c.name;
  }
}

// A check box stores its state as a name and a choice as a string. A push button has no value to
// store, and an empty text leaves /V out.
TEST(FDFDoc, StoresValuesByType) {
  FDFDoc doc;
  doc.FieldCreate(U("check"), Field::e_check, U("Yes"));
  doc.FieldCreate(U("list"), Field::e_choice, U("x"));
  doc.FieldCreate(U("push"), Field::e_button, U("x"));
  doc.FieldCreate(U("empty"), Field::e_text, U(""));
  EXPECT_EQ(ShowFields(doc), "check=/Yes list=(x) push=none empty=none");
}

// Object 2 lists itself among its kids and must be entered once only. 255 dots make 256 nested
// parts, which is the limit; one dot more fails before anything is added.
TEST(FDFDocHostile, EndsOnCirclesAndDeepNames) {
  FDFDoc doc = MakeFDF("/Fields [2 0 R]", {"<< /T (a) /Kids [2 0 R << /T (b) >>] >>"});
  EXPECT_EQ(ShowFields(doc), "a.b=none");
  EXPECT_EQ(GetFailure([&] { doc.FieldCreate(U(std::string(256, '.'))); }), "Exceeds maximum nesting level");
  EXPECT_EQ(ShowFields(doc), "a.b=none");
  EXPECT_EQ(doc.FieldCreate(U(std::string(255, '.'))).GetName().Length(), 255u);
}

}  // namespace
}  // namespace flx::FDF
