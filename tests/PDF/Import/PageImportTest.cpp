/*
 * Imports, inserts and moves pages between documents and checks what comes along: resources,
 * links, form fields, layers and outlines, but nothing of pages that were not chosen. Sources are
 * mostly written as PDF text, where the first string is object 1, the second object 2 and so on;
 * results are compared as text again. ImportPages returns copies that are not yet in the page tree
 * and need PagePushBack, whereas InsertPages and MovePages place them as well. The last tests feed
 * very large input and limit the processor time.
 */
#include "PDF/Import/PageImport.h"

#include <gtest/gtest.h>
#include <array>
#include <cstring>
#include <ctime>

#include "Common/Exception.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/TestDoc.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"
#include "SDF/Document/NameTree.h"
#include "SDF/WriteText.h"

// Long objects take several lines.
// NOLINTBEGIN(bugprone-suspicious-missing-comma)

namespace flx::PDF {
namespace {

using SDF::Obj;

// References inside the object are written as references, not followed, so a match says nothing
// about what they lead to. Keys come out in alphabetical order, which the expected strings below
// rely on.
std::string Text(const Obj* obj) { return obj ? SDF::WriteText(*obj->GetDirect()) : "none"; }
// For an indirect object this gives its number, as a reference to it is written. Unlike Text it
// needs an object that is not null.
std::string Ref(const Obj* obj) { return SDF::WriteText(*obj); }

// Page numbers start at 1. Order and repeats are passed on as they are.
std::vector<Page> Import(PDFDoc& doc, const PDFDoc& source, const std::vector<int>& page_numbers) {
  std::vector<Page> pages;
  pages.reserve(page_numbers.size());
  for (const int number : page_numbers) pages.push_back(source.GetPage(number));
  return doc.ImportPages(pages);
}

// Everything in the document that contains this text.
int CountObjs(const PDFDoc& doc, std::string_view text) {
  int count = 0;
  const std::size_t size = doc.GetSDFDoc().GetImpl().GetXRefTable().Size();
  // Object 0 is the head of the list of free objects. An object that is shared by reference counts
  // once, since its text is found only where it is defined.
  for (std::uint32_t i = 1; i < size; ++i) {
    const Obj* const obj = doc.GetSDFDoc().GetObj(i);
    if (!obj->IsFree() && Text(obj).find(text) != std::string::npos) ++count;
  }
  return count;
}

// Pages 1 and 3 inherit their resources from the page tree, page 2 has its own, and both
// dictionaries lead to the same font. Page 1 is asked for twice and yields one copy.
TEST(PageImport, CopiesWhatPagesShareOnce) {
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R >>",
      "<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R 5 0 R] /MediaBox 7 0 R /Rotate 90 /Resources << /Font << "
      "/F 6 0 R >> >> >>",
      "<< /Type /Page /Parent 2 0 R /StructParents 1 /CropBox [1 1 2 2] >>",
      "<< /Type /Page /Parent 2 0 R /Resources 8 0 R /OldResources 8 0 R >>",
      "<< /Type /Page /Parent 2 0 R >>",
      "<< /Type /Font >>",
      "[0 0 9 9]",
      "<< /Font << /G 6 0 R >> >>",
  });
  PDFDoc doc;
  const std::vector<Page> pages = Import(doc, source, {1, 2, 1, 3});
  ASSERT_EQ(pages.size(), 4u);
  EXPECT_EQ(pages[0].GetSDFObj(), pages[2].GetSDFObj());
  const Obj* const shared = pages[0].GetSDFObj()->FindObj(SDF::e_Resources);
  // The copy has no parent to inherit from, so /MediaBox, /Rotate and /Resources are written into
  // the page itself. /StructParents is left out, as its number means nothing without the structure
  // tree.
  EXPECT_EQ(Text(pages[0].GetSDFObj()), "<</CropBox[1 1 2 2]/MediaBox[0 0 9 9]/Resources " + Ref(shared) +
                                            "/Rotate 90/Type/Page/__folivex_tag true>>");
  EXPECT_EQ(pages[3].GetSDFObj()->FindObj(SDF::e_Resources), shared);
  EXPECT_EQ(Text(pages[1].GetSDFObj()), "<</MediaBox[0 0 9 9]/Resources " +
                                            Ref(pages[1].GetSDFObj()->FindObj(SDF::e_Resources)) +
                                            "/Rotate 90/Type/Page/__folivex_tag true>>");
  EXPECT_EQ(CountObjs(doc, "/Type/Font"), 1);
  EXPECT_FALSE(source.IsModified());

  for (const Page& page : pages) doc.PagePushBack(page);
  EXPECT_EQ(doc.GetPageCount(), 4u);
  // The tag marks a copy that is not yet in the page tree; adding the page has to remove it.
  EXPECT_EQ(CountObjs(doc, "__folivex_tag"), 0);
}

// One page, on which everything leads to the others.
TEST(PageImport, LeavesTheOtherPagesBehind) {
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [8 0 R 9 0 R] /DR << /Font << /F 12 0 R >> >> >> "
      "/Names << "
      "/JavaScript << /Names [(s) 13 0 R] >> >> >>",
      "<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R 5 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /B [4 0 R] /AA << /O << /S /GoTo /D [4 0 R /Fit] >> /C << /S /JavaScript "
      "/Next << /S "
      "/GoTo /D [4 0 R /Fit] >> >> >> /Annots [6 0 R 7 0 R 8 0 R 10 0 R 11 0 R 4 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Secret (a) /Annots [9 0 R] >>",
      "<< /Parent 2 0 R /Contents 4 0 R /Secret (b) >>",
      "<< /Subtype /Link /P 4 0 R /A << /S /URI /URI (u) /Next << /S /GoTo /D [5 0 R /Fit] >> >> >>",
      "<< /Subtype /Link /Dest [4 0 R /Fit] >>",
      "<< /Subtype /Widget /T (reset) /FT /Btn /Ff 65536 /A << /S /ResetForm /Fields [9 0 R 8 0 R] >> /P 3 0 "
      "R >>",
      "<< /Subtype /Widget /T (name) /FT /Tx /P 4 0 R >>",
      "<< /Subtype /Text /A << /S /Hide /T 9 0 R >> >>",
      "<< /Subtype /Popup /Parent 9 0 R >>",
      "<< /Type /Font /Owner 4 0 R >>",
      "<< /S /JavaScript /Next << /S /GoTo /D [5 0 R /Fit] >> >>",
  });
  PDFDoc doc;
  const std::vector<Page> pages = Import(doc, source, {1});
  EXPECT_EQ(CountObjs(doc, "/Secret"), 0);
  EXPECT_EQ(CountObjs(doc, "/Type/Pages"), 1);
  // The array keeps its six entries, even the last one, which refers to another page.
  EXPECT_EQ(pages[0].GetNumAnnots(), 6u);
  // Inside a chain of actions the destination loses its page and the chain stays. A link that has
  // nothing but such a destination, as the next one, loses the destination altogether.
  EXPECT_EQ(Text(pages[0].GetAnnot(0)), "<</A<</Next<</D[/Fit]/S/GoTo>>/S/URI/URI(u)>>/Subtype/Link>>");
  EXPECT_EQ(Text(pages[0].GetAnnot(1)), "<</Subtype/Link>>");
  const Obj* const button = doc.GetFieldIterator(UString(u"reset"))->GetSDFObj();
  EXPECT_EQ(button, pages[0].GetAnnot(2));
  // Field 9 sits on a page that stays behind, so its name replaces the reference. The button
  // itself was copied and is still referred to as an object.
  EXPECT_EQ(Text(button->FindObj(SDF::e_A)), "<</Fields[(name) " + Ref(button) + "]/S/ResetForm>>");
  EXPECT_EQ(Text(pages[0].GetAnnot(3)), "<</A<</S/Hide/T(name)>>/Subtype/Text>>");
  EXPECT_EQ(CountObjs(doc, "/Type/Font"), 1);
  EXPECT_EQ(
      SDF::NameTree(SDF::NameTree::FindTree(doc.GetSDFDoc(), SDF::e_JavaScript)).GetIterator().HasNext(),
      true);
}

TEST(PageImport, PointsLinksToTheCopies) {
  // The five annotations of page 1 cover the ways to name a target: a page reference, a name in
  // /Dests, and a page index that starts at 0, so [1 /Fit] means page 2. Page 3 is not imported,
  // and what leads there has to go.
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /Dests << /here [3 0 R /XYZ 1 null 3] >> >>",
      "<< /Type /Pages /Count 3 /Kids [3 0 R 4 0 R 5 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Annots [6 0 R 7 0 R 8 0 R 9 0 R 10 0 R] >>",
      "<< /Type /Page /Parent 2 0 R >>",
      "<< /Type /Page /Parent 2 0 R >>",
      "<< /Subtype /Link /Dest [4 0 R /FitH 7] /P 3 0 R >>",
      "<< /Subtype /Link /A << /S /GoTo /D /here >> >>",
      "<< /Subtype /Link /A << /S /GoTo /D [5 0 R /Fit] >> >>",
      "<< /Subtype /Link /Dest [1 /Fit] >>",
      "<< /Subtype /Screen /A << /S /Rendition >> /AA << /E << /S /GoTo /D [4 0 R /Fit] >> /X << /S /GoTo /D "
      "[5 0 R /Fit] >> /U << /S /URI >> >> >>",
  });
  PDFDoc doc;
  const std::vector<Page> pages = Import(doc, source, {1, 2});
  const std::string first = Ref(pages[0].GetSDFObj()), second = Ref(pages[1].GetSDFObj());
  const auto get_dest = [&](int annot) { return Text(pages[0].GetAnnot(annot)->FindObj(SDF::e_Dest)); };
  EXPECT_EQ(get_dest(0), "[" + second + " /FitH 7]");
  EXPECT_EQ(Ref(pages[0].GetAnnot(0)->FindObj(SDF::e_P)), first);
  // The named destination is resolved while its document is at hand, and the explicit result
  // stands in /Dest instead of the action.
  EXPECT_EQ(get_dest(1), "[" + first + " /XYZ 1 null 3]");
  EXPECT_EQ(Text(pages[0].GetAnnot(2)), "<</Subtype/Link>>");
  EXPECT_EQ(get_dest(3), "[" + second + " /Fit]");
  const Obj* const screen = pages[0].GetAnnot(4);
  EXPECT_EQ(screen->FindObj(SDF::e_A), nullptr);
  // /E leads to an imported page and /U to none, so both stay; /X goes because page 3 was not
  // imported.
  EXPECT_EQ(screen->FindObj(SDF::e_AA)->Size(), 2u);
  EXPECT_EQ(Text(screen->FindObj(SDF::e_AA)->FindObj("E")->FindObj(SDF::e_D)), "[" + second + " /Fit]");
}

TEST(PageImport, JoinsForms) {
  // /Ff 49152 is 32768 for a radio button plus 16384, which forbids switching it off. The fields
  // 10 and 11 are missing from /Fields on purpose and are reached through the annotations alone.
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 7 0 R 8 0 R 9 0 R] /DA (0 g) "
      "/NeedAppearances true >> >>",
      "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R 7 0 R 8 0 R 9 0 R 10 0 R 11 0 R] >>",
      "<< /T (radio) /FT /Btn /Ff 49152 /V /x /Kids [5 0 R 6 0 R] >>",
      "<< /Subtype /Widget /Parent 4 0 R /AS /x /P 3 0 R >>",
      "<< /Subtype /Widget /Parent 4 0 R /AS /Off >>",
      "<< /Subtype /Widget /T (name) /FT /Tx /V (Bob) /MaxLen 9 >>",
      "<< /Subtype /Widget /T (taken) /FT /Tx >>",
      "<< /Subtype /Widget /T (choice) /FT /Ch /Opt [[(a) (b)]] /V [(a)] >>",
      "<< /Subtype /Widget /T (signature) /FT /Sig /V << /FT /Sig /ByteRange [0 0 0 0] >> >>",
      "<< /Subtype /Widget /T (odd) /FT /Tx /V 2 0 R >>",
  });
  PDFDoc doc;
  Field name = doc.FieldCreate(UString(u"name"), Field::e_text, UString(u"Bob"));
  // Field and widget now share one dictionary, so this one counts among the widgets of the joined
  // field below.
  name.GetSDFObj()->PutName(SDF::e_Subtype, SDF::e_Widget);
  (void)doc.FieldCreate(UString(u"taken"), Field::e_check);
  const std::vector<Page> pages = Import(doc, source, {1});

  const Field first(pages[0].GetAnnot(0)), second(pages[0].GetAnnot(1));
  EXPECT_EQ(first.GetName(), UString(u"radio"));
  EXPECT_EQ(first.GetType(), Field::e_radio);
  EXPECT_EQ(first.GetValueAsString(), UString(u"x"));
  EXPECT_TRUE(first.GetFlag(Field::e_radio_flag) && !first.GetFlag(Field::e_toggle_to_off));
  EXPECT_EQ(second.GetName(), UString(u"radio"));
  EXPECT_EQ(second.CollectWidgets().size(), 2u);
  // /DA stood in the form of the source, where the widget can't find it after the import unless it
  // is carried along.
  EXPECT_EQ(Text(second.FindInheritedAttribute(SDF::e_DA)), "(0 g)");
  EXPECT_EQ(Text(second.GetSDFObj()->FindObj(SDF::e_AS)), "/Off");

  const Field joined(pages[0].GetAnnot(2));
  // Type, name and value agree with the field that is already here, so the widget joins it and the
  // field has two widgets. "taken" is a check box here and a text field there, and therefore gets
  // a new name.
  EXPECT_EQ(joined.GetValueAsString(), UString(u"Bob"));
  EXPECT_EQ(joined.GetMaxLen(), 9);
  EXPECT_EQ(joined.CollectWidgets().size(), 2u);
  EXPECT_EQ(Field(pages[0].GetAnnot(3)).GetName(), UString(u"taken_2"));
  // The value is the export text "a"; the string shown is its partner "b" from /Opt.
  EXPECT_EQ(Field(pages[0].GetAnnot(4)).GetValueAsString(), UString(u"b"));
  // A signature may have its field's type. A value that leads to the whole document stays behind.
  EXPECT_NE(Field(pages[0].GetAnnot(5)).GetValue(), nullptr);
  EXPECT_EQ(Field(pages[0].GetAnnot(6)).GetValue(), nullptr);

  // A copy within the document gets widgets of its own.
  doc.PagePushBack(pages[0]);
  // The page is already in the tree, so this call has to copy it: the two radio widgets become
  // four, and /P of the new ones names the new page.
  doc.PagePushBack(doc.GetPage(1));
  EXPECT_EQ(first.CollectWidgets().size(), 4u);
  EXPECT_NE(doc.GetPage(2).GetAnnot(0), pages[0].GetAnnot(0));
  EXPECT_EQ(doc.GetPage(2).GetAnnot(0)->FindObj(SDF::e_P), doc.GetPage(2).GetSDFObj());
}

TEST(PageImport, KeepsTheValuesOfEachForm) {
  PDFDoc doc;
  // Equal names are joined only if the values are equal too. "Bob" and the empty value become
  // name_2 and name_3, while the second "Ann" finds the first one again, which makes 2 + 2
  // widgets.
  for (const char* const value : {"(Ann)", "(Bob)", "()", "(Ann)"}) {
    const PDFDoc source = MakeDoc({
        "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /NeedAppearances true >> >>",
        "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R] >>",
        "<< /T (name) /FT /Tx /V " + std::string(value) + " /Kids [5 0 R 6 0 R] >>",
        "<< /Subtype /Widget /Parent 4 0 R /Rect [0 0 50 20] >>",
        "<< /Subtype /Widget /Parent 4 0 R /Rect [0 30 50 50] >>",
    });
    // One past the last page appends; {1, 1} is the range from page 1 to page 1.
    doc.InsertPages(doc.GetPageCount() + 1, source, {1, 1}, e_insert_none);
  }
  const struct {
    const char16_t *name, *value;
    std::size_t widget_count;
  } fields[] = {{u"name", u"Ann", 4}, {u"name_2", u"Bob", 2}, {u"name_3", u"", 2}, {u"name", u"Ann", 4}};
  for (int i = 0; i < 4; ++i) {
    const Field field(doc.GetPage(i + 1).GetAnnot(1));
    EXPECT_EQ(field.GetName(), UString(fields[i].name));
    EXPECT_EQ(field.GetValueAsString(), UString(fields[i].value));
    EXPECT_EQ(field.CollectWidgets().size(), fields[i].widget_count);
    // The sources ask viewers to draw the fields, so the import must draw them itself: the request
    // is not carried over, as checked below.
    EXPECT_NE(Annot(field.GetSDFObj()).GetAppearance(), nullptr);
  }
  // Viewers would draw the fields of all documents anew.
  EXPECT_EQ(doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_AcroForm)->FindObj("NeedAppearances"), nullptr);
}

TEST(PageImport, FieldsKeepTheirStyleAndCalculations) {
  PDFDoc doc;
  // Three forms use the font name /F, the second one for another font. That one has to be renamed
  // to /F_2 in the resources and in each style that uses it, while the third form can share the
  // first one's entry. This leaves two fonts in the end.
  for (const std::string font : {"Courier", "Symbol", "Courier"}) {
    const PDFDoc source = MakeDoc({
        "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /CO [4 0 R] /DA (/F 9 Tf 0 g) "
        "/DR << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /" +
            font + " >> >> >> >> >>",
        "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R] >>",
        "<< /T (sum) /FT /Tx /TU (All) /AA << /C << /S /JavaScript /JS (1) >> >> /Kids [5 0 R 6 0 R] >>",
        "<< /Subtype /Widget /Parent 4 0 R /Rect [0 0 50 20] >>",
        "<< /Subtype /Widget /Parent 4 0 R /Rect [0 30 50 50] /DA (/F 5 Tf) >>",
    });
    doc.InsertPages(doc.GetPageCount() + 1, source, {1, 1}, e_insert_none);
  }
  const Obj& form = *doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_AcroForm);
  ASSERT_EQ(form.FindObj(SDF::e_CO)->Size(), 1u);
  const Obj& sum = *form.FindObj(SDF::e_CO)->GetAt(0);
  // The three fields without a value are joined to one, and the calculation order must refer to
  // that same object.
  EXPECT_TRUE(sum.IsEqual(form.FindObj("Fields")->GetAt(0)));
  EXPECT_EQ(Text(sum.FindObj("TU")) + Text(sum.FindObj("AA")->FindObj("C")->FindObj("JS")), "(All)(1)");

  const char* const styles[] = {"(/F 9 Tf 0 g)", "(/F 5 Tf)",     "(/F_2 9 Tf 0 g)",
                                "(/F_2 5 Tf)",   "(/F 9 Tf 0 g)", "(/F 5 Tf)"};
  // Two widgets per page: the even ones take the style of their form, the odd ones have their own.
  // i = 3 is the second widget of page 2 and expects (/F_2 5 Tf).
  for (int i = 0; i < 6; ++i) {
    const Field field(doc.GetPage(i / 2 + 1).GetAnnot(i % 2));
    EXPECT_EQ(Text(field.FindInheritedAttribute(SDF::e_DA)), styles[i]) << i;
  }
  EXPECT_EQ(form.FindObj(SDF::e_DR)->FindObj("Font")->Size(), 2u);
}

TEST(PageImport, CalculatesOnlyWhereFieldsKeepTheirNames) {
  // The rows build on each other in one document, so the count is that of all forms so far.
  // Calculations find their parts by name: in the second row "part" is renamed because of its
  // other value, and "total" would add up the wrong field. It is therefore kept out of /CO, and
  // the count stays at 1.
  const struct {
    const char* name;
    const char *part, *value, *sum;
    std::size_t calculated_count;
  } cases[] = {
      {"the first form", "part", "1", "sum", 1},
      {"a part that another form has with another value", "part", "2", "total", 1},
      {"names of its own", "amount", "3", "all", 2},
  };
  // The sum may come before its parts.
  for (const std::array<std::uint32_t, 2> pages : {std::array{1U, 2U}, std::array{2U, 1U}}) {
    PDFDoc doc;
    for (const auto& c : cases) {
      const PDFDoc source = MakeDoc({
          "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R] /CO [6 0 R] >> >>",
          "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>",
          "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>",
          "<< /Type /Page /Parent 2 0 R /Annots [6 0 R] >>",
          std::string("<< /Subtype /Widget /FT /Tx /T (") + c.part + ") /V (" + c.value + ") >>",
          std::string("<< /Subtype /Widget /FT /Tx /T (") + c.sum + ") /V (9) >>",
      });
      // Pages that come one by one know of each other's fields.
      for (const std::uint32_t page : pages)
        doc.InsertPages(doc.GetPageCount() + 1, source, {page, page}, e_insert_none);
      const Obj& form = *doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_AcroForm);
      EXPECT_EQ(form.FindObj(SDF::e_CO)->Size(), c.calculated_count) << c.name;
    }
  }
}

TEST(PageImport, CalculatesWhatIsTakenOutOfJoinedForms) {
  const PDFDoc joined = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [5 0 R 6 0 R 7 0 R] /CO [6 0 R] >> >>",
      "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Annots [5 0 R 6 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Annots [7 0 R] >>",
      "<< /Subtype /Widget /FT /Tx /T (part) /V (1) >>",
      "<< /Subtype /Widget /FT /Tx /T (sum) /V (1) >>",
      "<< /Subtype /Widget /FT /Tx /T (part) /V (2) >>",
  });
  PDFDoc doc;
  // The two fields named "part" differ in value, but only one of them is on the imported page. Its
  // name stays as it is, so the calculation has to survive.
  doc.InsertPages(1, joined, {1, 1}, e_insert_none);
  EXPECT_NE(doc.GetSDFDoc().GetRoot()->FindObj(SDF::e_AcroForm)->FindObj(SDF::e_CO), nullptr);
}

TEST(PageImport, SeesWhatChangedBetweenImports) {
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> >>",
      "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
      "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>",
      "<< /Subtype /Widget /T (name) /FT /Tx /V (Ann) >>",
  });
  PDFDoc doc;
  // Each import brings "name" with the value "Ann" to a document that was edited in the meantime.
  // Anything remembered about names and values from an earlier import must follow such edits.
  const auto import_name = [&] {
    doc.InsertPages(doc.GetPageCount() + 1, source, {1, 1}, e_insert_none);
    return Field(doc.GetPage(static_cast<int>(doc.GetPageCount())).GetAnnot(0)).GetName();
  };
  EXPECT_EQ(import_name(), UString(u"name"));
  Field(doc.GetPage(1).GetAnnot(0)).GetSDFObj()->PutString(SDF::e_V, "Bob");
  // The first field now says "Bob", so joining would change a value and the new one is renamed.
  // Once the first field is called "other", the plain name is free again.
  EXPECT_EQ(import_name(), UString(u"name_2"));
  Field(doc.GetPage(1).GetAnnot(0)).GetSDFObj()->PutString(SDF::e_T, "other");
  EXPECT_EQ(import_name(), UString(u"name"));
  EXPECT_EQ(doc.FieldCreate(UString(u"name_3"), Field::e_check).GetName(), UString(u"name_3"));
  // This one joins the field of the third import, which has the same name and value.
  EXPECT_EQ(import_name(), UString(u"name"));
}

TEST(PageImport, KeepsLayersVisibleOrHidden) {
  // A layer keeps the state that it had in the source. One that is listed there stays listed; one
  // that just follows /BaseState gets an entry only where the target's /BaseState differs. In the
  // last row "a" is listed as off, while "b" was on by default and needs an entry in /ON because
  // the target starts with everything off.
  const struct {
    const char *source_config, *target_config;
    const char *on, *off;
  } cases[] = {
      {"/OFF [5 0 R] /Order [4 0 R [(x) 5 0 R]]", "", "", "b"},
      {"/BaseState /OFF /ON [4 0 R]", "", "a", "b"},
      {"/BaseState /OFF /ON [4 0 R]", "/OCProperties << /OCGs [] /D << /BaseState /OFF >> >>", "a", ""},
      {"/OFF [4 0 R]", "/OCProperties << /OCGs [] /D << /BaseState /OFF /ON [] >> >>", "b", "a"},
  };
  for (const auto& c : cases) {
    const std::string catalog =
        std::string("<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [4 0 R 5 0 R] /D << ") +
        c.source_config + " >> >> >>";
    const PDFDoc source = MakeDoc({catalog, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>", "<< /Type /Page >>",
                                   "<< /Type /OCG /N /a >>", "<< /Type /OCG /N /b >>"});
    const std::string target = std::string("<< /Type /Catalog /Pages 2 0 R ") + c.target_config + " >>";
    PDFDoc doc = MakeDoc({target, "<< /Type /Pages /Count 0 /Kids [] >>"});
    (void)Import(doc, source, {1});
    const auto get_names = [&doc](const char* key) {
      const Obj* const list = IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc())->FindObj(key);
      std::string names;
      for (std::size_t i = 0; list && i < list->Size(); ++i)
        names += list->GetAt(i)->FindObj(SDF::e_N)->GetName();
      return names;
    };
    // The page refers to no layer, yet both come along.
    EXPECT_EQ(IMPL_FLX_PDFDocGetOCGs(doc.GetSDFDoc())->Size(), 2u);
    EXPECT_EQ(get_names("ON"), c.on) << c.source_config << c.target_config;
    EXPECT_EQ(get_names("OFF"), c.off) << c.source_config << c.target_config;
  }
}

std::string ListOutline(Bookmark item) {
  std::string list;
  // The loop ends only if the siblings do, so it also shows that a ring in the source was not
  // copied.
  for (; item.IsValid(); item = item.GetNext()) {
    const Obj* const action = item.GetAction();
    list += item.GetTitle().ConvertToUtf8() + (action ? "!" : "");
    if (item.HasChildren()) list += "(" + ListOutline(item.GetFirstChild()) + ")";
    list += " ";
  }
  return list;
}

TEST(PageImport, CopiesTheOutlineOfTheCopies) {
  // Page 2 is not imported. Item "a" leads there but stays without an action, for the sake of its
  // child "b"; "c" has no children and goes. "d" opens an address and stays, though its /Next
  // leads back to "a" and closes a ring that the copying must leave.
  const PDFDoc source = MakeDoc({
      "<< /Type /Catalog /Pages 2 0 R /Outlines 5 0 R >>",
      "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>",
      "<< /Type /Page /Parent 2 0 R >>",
      "<< /Type /Page /Parent 2 0 R >>",
      "<< /First 6 0 R /Last 9 0 R /Count 4 >>",
      "<< /Title (a) /Parent 5 0 R /Next 8 0 R /Dest [4 0 R /Fit] /First 7 0 R /Last 7 0 R /Count -1 /F 2 "
      "/C [1 0 0] >>",
      "<< /Title (b) /Parent 6 0 R /A << /S /GoTo /D [0 /Fit] >> >>",
      "<< /Title (c) /Parent 5 0 R /Next 9 0 R /Dest [4 0 R /Fit] >>",
      "<< /Title (d) /Parent 5 0 R /Next 6 0 R /A << /S /URI /URI (u) >> >>",
  });
  PDFDoc doc;
  // The outline comes along only on request; the plain import below has none.
  const std::vector<Page> pages = doc.ImportPages({source.GetPage(1)}, true);
  EXPECT_EQ(ListOutline(doc.GetFirstBookmark()), "a(b! ) d! ");
  EXPECT_EQ(doc.GetFirstBookmark().GetFlags(), Bookmark::e_bold);
  EXPECT_EQ(doc.GetFirstBookmark().GetOpenCount(), -1);
  const Bookmark item = doc.GetFirstBookmark().GetFirstChild();
  // The source named the page by its index 0; the copy has to name the new page object.
  EXPECT_EQ(Destination(item.GetAction()->FindObj(SDF::e_D)).GetPage(), pages[0].GetSDFObj());
  PDFDoc plain;
  (void)Import(plain, source, {1});
  EXPECT_FALSE(plain.GetFirstBookmark().IsValid());
}

TEST(PageImport, CopiesPagesThatStandInTheirParents) {
  // The page dictionary stands directly in /Kids, so there is no object number to refer to. The
  // import has to manage without changing the source.
  const PDFDoc source = MakeDoc(
      {"<< /Type /Catalog /Pages 2 0 R >>",
       "<< /Type /Pages /Count 1 /Kids [<< /Type /Page /Parent 2 0 R /Annots [3 0 R] >>] /Rotate 90 >>",
       "<< /Subtype /Text /Contents (note) >>"});
  PDFDoc doc;
  doc.InsertPages(1, source, PageSet(1), e_insert_none);
  EXPECT_EQ(Text(doc.GetPage(1).GetAnnot(0)), "<</Contents(note)/Subtype/Text>>");
  EXPECT_EQ(doc.GetPage(1).GetRotation(), Page::e_90);
  EXPECT_FALSE(source.IsModified());
}

TEST(PageImport, RefusesOtherPages) {
  PDFDoc doc;
  PDFDoc source, other;
  source.PagePushBack(source.PageCreate());
  other.PagePushBack(other.PageCreate());
  doc.PagePushBack(doc.PageCreate());
  // An empty list is no error and yields no pages.
  EXPECT_TRUE(doc.ImportPages({}).empty());
  const struct {
    std::vector<Page> pages;
    const char* message;
  } cases[] = {
      {{Page()}, "Page dictionary must be indirect object"},
      // Such a dictionary may go while its document gets ready.
      {{Page(source.GetPage(1).GetSDFObj()->PutDict("Private"))}, "Page dictionary must be indirect object"},
      {{*source.PageEnd()}, "A node of the page tree can't be added as a page"},
      {{doc.GetPage(1)}, "Same doc"},
      {{source.GetPage(1), other.GetPage(1)},
       "An error occurred during page import: All import objects must belong to the same source document"},
  };
  for (const auto& c : cases) {
    // A refused import must not leave copies behind; two more entries in the table are tolerated.
    const std::size_t size = doc.GetSDFDoc().GetImpl().GetXRefTable().Size();
    try {
      (void)doc.ImportPages(c.pages);
      ADD_FAILURE() << c.message;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), c.message);
    }
    EXPECT_LE(doc.GetSDFDoc().GetImpl().GetXRefTable().Size(), size + 2);
  }
}

// --- Sets of pages

PDFDoc MakeNumbered(const char* prefix, int count) {
  PDFDoc doc;
  for (int i = 1; i <= count; ++i) {
    Page page = doc.PageCreate();
    // The import drops page entries that it doesn't know, such as /OldResources above, so the
    // label goes into /Group, which is copied.
    page.GetSDFObj()->PutDict(SDF::e_Group)->PutName(SDF::e_N, prefix + std::to_string(i));
    doc.PagePushBack(page);
  }
  return doc;
}

std::string GetNames(const PDFDoc& doc) {
  std::string names;
  // The entries are used unchecked, so each page must come from MakeNumbered.
  for (PageIterator itr = doc.GetPageIterator(); itr != doc.PageEnd(); ++itr)
    names += itr->GetSDFObj()->FindObj(SDF::e_Group)->FindObj(SDF::e_N)->GetName() + std::string(" ");
  return names;
}

TEST(PageImport, InsertsAndMovesSets) {
  // Pages go before the given position: 0 and 1 both mean the front, and 4 is the end of three
  // pages. Order and repeats of the set are kept. A move takes pages out of the source once, even
  // if they are listed twice: {3, 1, 3} adds three pages and removes two.
  const struct {
    std::vector<std::uint32_t> pages;
    std::uint32_t position;
    bool moves;
    const char *target, *source;
  } cases[] = {
      {{2, 2, 5}, 1, false, "s2 s2 s5 t1 t2 t3 ", "s1 s2 s3 s4 s5 "},
      {{1}, 0, false, "s1 t1 t2 t3 ", "s1 s2 s3 s4 s5 "},
      {{4, 3}, 3, false, "t1 t2 s4 s3 t3 ", "s1 s2 s3 s4 s5 "},
      {{1, 2}, 4, false, "t1 t2 t3 s1 s2 ", "s1 s2 s3 s4 s5 "},
      {{3, 1, 3}, 2, true, "t1 s3 s1 s3 t2 t3 ", "s2 s4 s5 "},
  };
  for (const auto& c : cases) {
    PDFDoc doc = MakeNumbered("t", 3), source = MakeNumbered("s", 5);
    PageSet set;
    for (const std::uint32_t page : c.pages) set.AddPage(page);
    if (c.moves) {
      doc.MovePages(c.position, source, set, e_insert_none);
    } else {
      doc.InsertPages(c.position, source, set, e_insert_none);
    }
    EXPECT_EQ(GetNames(doc), c.target);
    EXPECT_EQ(GetNames(source), c.source);
  }

  PDFDoc doc = MakeNumbered("t", 1), source = MakeNumbered("s", 2);
  EXPECT_THROW(doc.InsertPages(1, source, PageSet(2, 3), e_insert_none), Common::Exception);
  // Both pages exist, but a move may not take the whole source.
  EXPECT_THROW(doc.MovePages(1, source, PageSet(1, 2), e_insert_none), Common::Exception);
  // Not all files have as many pages as they say.
  IMPL_FLX_PDFDocGetPageTreeRoot(source.GetSDFDoc())->PutNumber(SDF::e_Count, 3);
  EXPECT_THROW(doc.InsertPages(1, source, PageSet(1, 3), e_insert_none), Common::Exception);
  // None of the refused calls may have changed either document.
  EXPECT_EQ(GetNames(doc) + GetNames(source), "t1 s1 s2 ");
}

TEST(PageImport, LeavesTheSecretsOfTheRestBehind) {
  // Each variant refers to something beyond page 1: an annotation of page 2, the structure tree or
  // the catalog. Object 6 has a /T but is no field, so that text must not stand in for the
  // reference as a field's name would.
  for (const char* const entries : {
           "/Subtype /Text /IRT 6 0 R",
           "/Subtype /Link /A << /S /Hide /T 6 0 R >>",
           "/Subtype /Link /A << /S /Hide /T [6 0 R] >>",
           "/Subtype /Link /A << /S /URI /Next << /S /GoTo /SD [7 0 R /Fit] >> >>",
           "/Subtype /Widget /FT /Sig /T (s) /V << /Reference [<< /Data 1 0 R >>] >>",
       }) {
    const PDFDoc source = MakeDoc({
        "<< /Type /Catalog /Pages 2 0 R /StructTreeRoot 8 0 R /Lang (SECRET) >>",
        "<< /Type /Pages /Count 2 /Kids [3 0 R 4 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [5 0 R] >>",
        "<< /Type /Page /Parent 2 0 R /Annots [6 0 R] >>",
        std::string("<< /Rect [0 0 9 9] /Popup 9 0 R ") + entries + " >>",
        "<< /Subtype /Text /Rect [0 0 9 9] /T (SECRET) >>",
        "<< /S /P /P 8 0 R /T (SECRET) >>",
        "<< /Type /StructTreeRoot /K 7 0 R /Note (SECRET) >>",
        "<< /Subtype /Popup /Rect [0 0 9 9] /Parent 5 0 R >>",
    });
    PDFDoc doc;
    Import(doc, source, {1});
    EXPECT_EQ(CountObjs(doc, "SECRET"), 0) << entries;
    // The popup comes along with the annotation that owns it, except for the widget.
    EXPECT_EQ(CountObjs(doc, "/Subtype/Popup"), std::strstr(entries, "Widget") ? 0 : 1) << entries;
  }
}

// Can't read from one offset.
class FailingFile final : public Filters::StdFile {
public:
  using StdFile::StdFile;
  // Set this before the file is read: as long as it is 0, a block at the start of the file fails.
  std::uint64_t m_bad_offset = 0;

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    // Compares only the start of a block. A block that begins earlier and runs across the offset
    // is read normally.
    FLX_CHECK(offset != m_bad_offset, "Error reading from the file");
    return StdFile::ReadBlock(offset, buffer);
  }
};

// The value of the field is read only when its widget is merged.
TEST(PageImport, ReportsFailedReads) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>").Add(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] >>")
      .Add(4, "<< /Subtype /Widget /Parent 5 0 R >>");
  // The long runs of spaces set object 6 apart from its neighbours and from the cross-reference
  // table, so that reading those doesn't fetch it as well.
  file.Add(5, "<< /FT /Tx /T (a) /V 6 0 R >>").AddText(std::string(200000, ' ')).Add(6, "(value)");
  const Scratch scratch;
  const std::string path = scratch.Write("in.pdf", file.AddText(std::string(200000, ' ')).AddXRef().Text());
  auto input = std::make_unique<FailingFile>(UString(path, UString::e_utf8), Filters::StdFile::e_read_mode);
  input->m_bad_offset = file.OffsetOf(6);
  const PDFDoc source(std::move(input));
  PDFDoc doc;
  // The source opens without trouble; the error appears in the middle of the import and has to
  // reach the caller.
  EXPECT_THROW(Import(doc, source, {1}), Common::Exception);
}

TEST(PageImportHostile, LongChainsAndNamesTakeLinearTime) {
  std::string name;
  // This makes 100000 name parts, so work that looks at the whole name again for each part would
  // show.
  for (int i = 0; i < 100000; ++i) name += "a.";
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>").Add(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R] /PieceInfo 5 0 R >>");
  file.Add(4, "<< /Subtype /Widget /FT /Tx /T (" + name + ") >>");
  // Each array leads to the next, almost 300000 levels deep. Following them by recursion could
  // exhaust the stack.
  for (int i = 5; i < 300000; ++i) file.Add(i, "[" + std::to_string(i + 1) + " 0 R]");
  const PDFDoc source(file.AddXRef().Bytes());
  PDFDoc doc;
  // std::clock counts processor time, so waiting for other processes hardly matters.
  const std::clock_t start = std::clock();
  EXPECT_EQ(Import(doc, source, {1}).size(), 1u);
  EXPECT_LT(std::clock() - start, 15 * CLOCKS_PER_SEC) << "quadratic time is a minute";
}

TEST(PageImportHostile, JoiningManyFormsTakesLinearTime) {
  // All 500 forms use the names 0 to 99 with a value of their own, so each copy after the first
  // needs a new name. Trying the suffixes from 2 upwards each time would take about 100 * 500 *
  // 500 / 2 = 12.5 million attempts.
  constexpr int field_count = 100, copy_count = 500;
  PDFDoc doc;
  const std::clock_t start = std::clock();
  for (int copy = 0; copy < copy_count; ++copy) {
    std::string fields;
    for (int i = 0; i < field_count; ++i) fields += std::to_string(i + 4) + " 0 R ";
    SDF::PDFFile file;
    file.Add(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [" + fields + "] >> >>");
    file.Add(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>");
    file.Add(3, "<< /Type /Page /Parent 2 0 R /Annots [" + fields + "] >>");
    const std::string value = "/V (" + std::to_string(copy) + ")";
    for (int i = 0; i < field_count; ++i)
      file.Add(i + 4, "<< /Subtype /Widget /FT /Tx /T (" + std::to_string(i) + ") " + value + " >>");
    // The source is a temporary that ends with this statement, so the pages in the document must
    // not depend on it later.
    doc.InsertPages(doc.GetPageCount() + 1, PDFDoc(file.AddXRef().Bytes()), {1, 1}, e_insert_none);
  }
  // The first copy keeps the plain name "7" and the second is 7_2, hence 7_500 for the last.
  EXPECT_EQ(Field(doc.GetPage(copy_count).GetAnnot(7)).GetName(), UString(u"7_500"));
  EXPECT_LT(std::clock() - start, 15 * CLOCKS_PER_SEC) << "quadratic time is minutes";
}

TEST(PageImportHostile, FieldsOfManyWidgetsTakeLinearTime) {
  // Objects 5 to 59999 are 59995 widgets of the single field 4. Searching /Kids or /Annots from
  // the start for each of them would take quadratic time.
  constexpr int first = 5, end = 60000;
  std::string widgets;
  for (int i = first; i < end; ++i) widgets += std::to_string(i) + " 0 R ";
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> >>");
  file.Add(2, "<< /Type /Pages /Count 1 /Kids [3 0 R] >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Annots [" + widgets + "] >>");
  file.Add(4, "<< /FT /Tx /T (a) /Kids [" + widgets + "] >>");
  for (int i = first; i < end; ++i) file.Add(i, "<< /Subtype /Widget /Parent 4 0 R >>");
  const PDFDoc source(file.AddXRef().Bytes());
  PDFDoc doc;
  const std::clock_t start = std::clock();
  EXPECT_EQ(Import(doc, source, {1}).size(), 1u);
  EXPECT_LT(std::clock() - start, 15 * CLOCKS_PER_SEC) << "quadratic time is a minute";
}

}  // namespace
}  // namespace flx::PDF

// NOLINTEND(bugprone-suspicious-missing-comma)
