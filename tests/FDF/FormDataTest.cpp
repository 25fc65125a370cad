/*
 * Checks how form values and comments travel between PDF documents as FDF or XFDF. FDFExtract
 * copies fields, annotations or page matrices out of one document, and FDFMerge brings them into
 * another, where it must fit values to the fields, recognise comments that are there already, and
 * find their pages. Most tests build a small PDF with PagesDoc, merge data into it and compare the
 * objects as text. Merges are often repeated, since bringing the same data twice must change
 * nothing more.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "FDF/FDFText.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Navigation/Action.h"
#include "SDF/DocImpl.h"

namespace flx::FDF {
namespace {

using PDF::PagesDoc;
using PDF::PDFDoc;
using SDF::Obj;
using testing::HasSubstr;
using testing::Not;

// One page with a text field, a group of two radio buttons, a list with several choices, a
// signature and a link. Tests look the objects up by these numbers. The text has its value in a
// stream, and the radio group pairs /Opt with its buttons by position, so "no!" belongs to the
// state /No of object 104. The field "odd" has no type and doesn't appear among the exported
// values.
PDFDoc MakeForm() {
  // The dictionary is left open, so that each user adds its own entries and closes it.
  const std::string widget = "<< /Subtype /Widget /Rect [0 0 90 20] ";
  const auto radio = [&](const char* state) {
    return widget + "/Parent 103 0 R /AP << /N << " + state + " 110 0 R /Off 110 0 R >> >> >>";
  };
  return PagesDoc()
      .AddPage("", "/Annots [101 0 R 104 0 R 105 0 R 106 0 R 107 0 R 108 0 R]")
      .Add(100, "<< /T (a) /FT /Tx /Kids [101 0 R] >>")
      .Add(101, widget + "/Parent 100 0 R /T (text) /V 102 0 R /DV (default) >>")
      .AddStream(102, "", "secret")
      .Add(103, "<< /T (radio) /FT /Btn /Ff 32768 /V /S#C3#AD /Opt [(no!) (yes!)] /Kids [104 0 R 105 0 R] >>")
      .Add(104, radio("/No"))
      .Add(105, radio("/S#C3#AD"))
      .Add(106, widget + "/T (list) /FT /Ch /Ff 2097152 /Opt [(x) (y) (z)] /V [(x) (z)] >>")
      .Add(107, widget + "/T (sig) /FT /Sig /V << /Reference [<< /Data 1 0 R >>] >> /AP << /N 110 0 R >> >>")
      .Add(108, "<< /Subtype /Link /A << /S /ResetForm /Fields [100 0 R 104 0 R 106 0 R] >> >>")
      .AddForm(110, "")
      .Open("", "/AcroForm << /DA (/Helv 9 Tf) /Fields [100 0 R 103 0 R 106 0 R 107 0 R << /T (odd) >>] >>");
}

Obj* GetObj(const PDFDoc& doc, int obj_num) { return doc.GetSDFDoc().GetObj(obj_num); }
Obj* GetAnnots(const PDFDoc& doc, int page) { return doc.GetPage(page).GetSDFObj()->FindObj("Annots"); }
// Values are read through an export, so that streams come out as text and names are complete.
std::string ShowValues(const PDFDoc& doc) { return ShowFields(doc.FDFExtract(PDF::e_forms_only)); }

// The objects are needed as text here, to search the whole file for things that must or mustn't be
// in it.
std::string SaveAsText(const FDFDoc& doc) {
  const auto bytes = doc.GetSDFDoc().Save(SDF::SaveOmitXRef, nullptr, FDFDoc::s_header);
  return {bytes.begin(), bytes.end()};
}

// The action is added to the document itself, as it acts on the one it belongs to. A file, if
// given, is embedded in its file specification; ImportData without one fails.
void Execute(PDFDoc& doc, const char* type, Obj* file = nullptr) {
  Obj* const action = doc.GetSDFDoc().CreateIndirectDict();
  action->PutName("S", type);
  if (file) action->PutDict("F")->PutDict("EF")->Put("F", file);
  PDF::Action(action).Execute();
}

// The values are exported, reset and merged again, once directly and once through XFDF. The
// signature shows "none", as its value isn't exported, but neither the reset nor the merge may
// take it from the document.
TEST(FormData, ValuesComeBackAfterAReset) {
  const std::string values = "a.text=(secret) radio=/S#C3#AD list=[(x) (z)] sig=none";
  for (const bool as_xfdf : {false, true}) {
    PDFDoc doc = MakeForm();
    FDFDoc data = doc.FDFExtract(PDF::e_forms_only);
    EXPECT_FALSE(doc.IsModified());
    // Case is ignored because the hex digits of S#C3#AD may be written either way.
    EXPECT_THAT(ShowFields(data), testing::StrCaseEq(values));
    if (as_xfdf) data = FDFDoc::CreateFromXFDF(U(data.SaveAsXFDF()));
    Execute(doc, "ResetForm");
    // A reset goes back to /DV where there is one, as for a.text, and removes the value elsewhere.
    EXPECT_EQ(ShowValues(doc), "a.text=(default) radio=none list=none sig=none");

    doc.FDFMerge(data);
    EXPECT_THAT(ShowValues(doc), testing::StrCaseEq(values));
    // The value of the group alone doesn't show: the button with that state has to be switched on
    // too, and the text needs a new appearance.
    EXPECT_STREQ(GetObj(doc, 105)->FindObj("AS")->GetName(), "Sí");
    EXPECT_NE(GetObj(doc, 101)->FindObj("AP"), nullptr);
    EXPECT_NE(GetObj(doc, 107)->FindObj("V"), nullptr);
  }
}

// A text field turns numbers and names into strings, and a field that comes without /V is emptied.
// A list ignores values of the wrong kind and keeps what it had. A radio button can be named by
// its state or by its text in /Opt, and an empty string switches the group off.
TEST(FormData, FitsValuesToTheFields) {
  const struct {
    const char* field;
    int obj_num;
    const char* value;
  } cases[] = {
      {"/T (a.text) /V 12.5", 101, "(12.5)"},
      {"/T (a.text) /V /Name", 101, "(Name)"},
      {"/T (a.text)", 101, "none"},
      {"/T (list) /V << >>", 106, "[(x) (z)]"},
      {"/T (list) /V [1]", 106, "[(x) (z)]"},
      {"/T (radio) /V (No)", 103, "/No"},
      {"/T (radio) /V (no!)", 103, "/No"},
      {"/T (radio) /V ()", 103, "/Off"},
      {"/T (other) /V (y)", 106, "[(x) (z)]"},
  };
  for (const auto& c : cases) {
    PDFDoc doc = MakeForm();
    // None of these rows has an unknown choice to report, not even those whose value is ignored.
    EXPECT_TRUE(doc.FDFMerge(MakeFDF(std::string("/Fields [<<") + c.field + ">>]")).choices.empty());
    EXPECT_EQ(Show(GetObj(doc, c.obj_num)->FindObj("V")), c.value) << c.field;
  }
}

// A value that isn't among the choices is reported and the old one stays, even if just one of
// several is unknown: [(y) (q)] leaves (x) and reports q. A choice given by its display text is
// stored by its export value, so (Ex) becomes (x). Emptying a field is no unknown choice.
TEST(FormData, AnswersStayWhereTheFieldLacksTheNewChoice) {
  const struct {
    const char *field, *value, *result, *unknown;
  } cases[] = {
      {"/FT /Ch /Opt [(x) (y)] /V (x)", "(y)", "(y)", ""},
      {"/FT /Ch /Opt [(x) (y)] /V (x)", "(q)", "(x)", "q"},
      {"/FT /Ch /Opt [(x) (y)] /V (x)", "()", "()", ""},
      {"/FT /Ch /Opt [[(x) (Ex)]] /V (y)", "(Ex)", "(x)", ""},
      {"/FT /Ch /Ff 2097152 /Opt [(x) (y)] /V (x)", "[(y) (q)]", "(x)", "q"},
      {"/FT /Ch /Ff 2097152 /Opt [(x) (y)] /V (x)", "[(y) (x)]", "[(y) (x)]", ""},
      // One can type into this, and a script fills that.
      {"/FT /Ch /Ff 393216 /Opt [(x) (y)] /V (x)", "(q)", "(q)", ""},
      {"/FT /Ch /V (x)", "(q)", "(q)", ""},
      {"/FT /Btn /AP << /N << /On 110 0 R >> >> /V /On", "/Off", "/Off", ""},
      {"/FT /Btn /AP << /N << /On 110 0 R >> >> /V /On", "(2)", "/On", "2"},
      // Some forms have a value that none of their own choices is.
      {"/FT /Ch /Opt [(x) (y)] /V (q)", "(q)", "(q)", ""},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("", "/Annots [100 0 R]")
                     .Add(100, std::string("<< /Subtype /Widget /Rect [0 0 90 20] /T (a) ") + c.field + " >>")
                     .AddForm(110, "")
                     .Open("", "/AcroForm << /DA (/Helv 9 Tf) /Fields [100 0 R] >>");
    const auto unknown =
        doc.FDFMerge(MakeFDF(std::string("/Fields [<< /T (a) /V ") + c.value + " >>]")).choices;
    EXPECT_EQ(Show(GetObj(doc, 100)->FindObj("V")), c.result) << c.field << c.value;
    // No row has more than one unknown choice, so the first tells enough.
    EXPECT_EQ(unknown.empty() ? "" : unknown[0].choice.ConvertToUtf8(), c.unknown) << c.field << c.value;
  }
}

// Two separate fields share the name a. The second follows the first if it is empty or had the
// same value, but a different answer in it stays: (Ann) and (Ben) become (new) and (Ben). An
// answer that is cleared rather than replaced is reported as lost. For radio buttons a state that
// either field knows goes to both, so f is taken although the first has only m.
TEST(FormData, FieldsOfOneNameChangeTogether) {
  // This ends just before the name of the state, which the rows put in with the rest of the
  // dictionaries.
  const std::string box = "/FT /Btn /Ff 32768 /AP << /N << /";
  const struct {
    std::string first, second;
    const char *value, *result, *lost = "";
  } cases[] = {
      {"/FT /Tx", "/FT /Tx", "(new)", "(new)(new)"},
      {"/FT /Tx /V (Ann)", "/FT /Tx /V (Ann)", "(new)", "(new)(new)"},
      {"/FT /Tx /V (Ann)", "/FT /Tx /V ()", "(new)", "(new)(new)"},
      // Several people have filled them in.
      {"/FT /Tx /V (Ann)", "/FT /Tx /V (Ben)", "(new)", "(new)(Ben)"},
      {"/FT /Tx /V (Ann)", "/FT /Tx /V (Ben)", "()", "()(Ben)", "Ann"},
      // As an export of this form has it.
      {"/FT /Tx /V (Ann)", "/FT /Tx /V (Ben)", "(Ann)", "(Ann)(Ben)"},
      {"/FT /Tx", "/FT /Tx /V (Ben)", "null", "none(Ben)"},
      {box + "m 110 0 R >> >> /V /m", box + "f 110 0 R >> >>", "(f)", "/f/f"},
      {box + "m 110 0 R >> >> /V /m", box + "f 110 0 R >> >>", "(x)", "/mnone"},
      {box + "m 110 0 R >> >> /V /m", box + "f 110 0 R >> >>", "/Off", "/Off/Off", "m"},
  };
  for (const auto& c : cases) {
    const std::string start = "<< /Subtype /Widget /Rect [0 0 90 20] /T (a) ";
    PDFDoc doc = PagesDoc()
                     .AddPage("", "/Annots [100 0 R 101 0 R]")
                     .Add(100, start + c.first + " >>")
                     .Add(101, start + c.second + " >>")
                     .AddForm(110, "")
                     .Open("", "/AcroForm << /DA (/Helv 9 Tf) /Fields [100 0 R 101 0 R] >>");
    const auto lost =
        doc.FDFMerge(MakeFDF(std::string("/Fields [<< /T (a) /V ") + c.value + " >>]")).lost_answers;
    EXPECT_EQ(lost.empty() ? "" : lost[0].choice.ConvertToUtf8(), c.lost) << c.first << c.second << c.value;
    // Both values are joined without a blank, so "none(Ben)" means that the first field has none.
    EXPECT_EQ(Show(GetObj(doc, 100)->FindObj("V")) + Show(GetObj(doc, 101)->FindObj("V")), c.result)
        << c.first << c.second << c.value;
  }
}

// As macOS Preview saves them.
TEST(FormData, GroupsTakeTheValueOfButtonsThatDontLeadToThem) {
  const std::string button = "<< /Subtype /Widget /Rect [0 0 9 9] /FT /Btn /Ff 32768 /T (g) /AP << /N << /";
  PDFDoc doc =
      PagesDoc()
          .AddPage("", "/Annots [102 0 R 103 0 R]")
          .Add(100, "<< /T (top) /Kids [101 0 R] >>")
          .Add(101, "<< /T (g) /Parent 100 0 R /FT /Btn /Ff 32768 /V /A /Kids [102 0 R 103 0 R 101 0 R] >>")
          .Add(102, button + "A 110 0 R >> >> /AS /A /V /A >>")
          .Add(103, button + "B 110 0 R >> >> /AS /Off /V /Off >>")
          .Add(104, "<< /T (other) /FT /Btn /V /A /Kids [102 0 R] >>")
          .AddForm(110, "")
          .Open("", "/AcroForm << /Fields [100 0 R 104 0 R] >>");
  doc.FDFMerge(MakeFDF("/Fields [<< /T (g) /V /B >>]"));
  EXPECT_EQ(Show(GetObj(doc, 101)->FindObj("V")), "/B");
  EXPECT_EQ(Show(GetObj(doc, 102)->FindObj("AS")) + Show(GetObj(doc, 103)->FindObj("AS")), "/Off/B");
  EXPECT_EQ(Show(GetObj(doc, 104)->FindObj("V")), "/A");
  // A reset has to reach the group by the same way, or it would keep a value that none of its
  // buttons shows.
  Execute(doc, "ResetForm");
  EXPECT_EQ(GetObj(doc, 101)->FindObj("V"), nullptr);
}

// The flag may be cleared only once every field has a right appearance, as other viewers would
// redraw all of them otherwise. It stays if a new text can't be drawn, if field b, which the data
// doesn't mention, has a rotation that can't be read or a formatting script, or if nothing was
// merged.
TEST(FormData, AsksOtherViewersToDrawOnlyWhatItCant) {
  const struct {
    const char *data, *other_field, *flag;
  } cases[] = {
      {"/Fields [<< /T (a) /V (new) >>]", "", "false"},
      {"/Fields [<< /T (a) /V <FEFFDBC4DE34> >>]", "", "true"},
      {"/Fields [<< /T (a) /V (new) >>]", "/MK << /R (x) >>", "true"},
      {"/Fields [<< /T (a) /V (new) >>]", "/AA << /F << /S /JavaScript /JS (AFNumber_Format\\(2\\)) >> >>",
       "true"},
      {"", "", "true"},
  };
  for (const auto& c : cases) {
    const std::string widget = "<< /Subtype /Widget /Rect [0 0 90 20] /FT /Tx /V (old) /T ";
    PDFDoc doc = PagesDoc()
                     .AddPage("", "/Annots [100 0 R 101 0 R]")
                     .Add(100, widget + "(a) >>")
                     .Add(101, widget + "(b) " + c.other_field + " >>")
                     .Open("", "/AcroForm << /Fields [100 0 R 101 0 R] /NeedAppearances true >>");
    doc.FDFMerge(MakeFDF(c.data));
    EXPECT_EQ(Show(doc.GetSDFDoc().GetRoot()->FindObj("AcroForm")->FindObj("NeedAppearances")), c.flag)
        << c.data << c.other_field;
  }
}

TEST(FormData, ImportDataMergesItsFile) {
  PDFDoc doc = MakeForm();
  const std::string file = SaveAsText(MakeFDF("/Fields [<< /T (list) /V (y) >>]"));
  Execute(doc, "ImportData", doc.GetSDFDoc().CreateIndirectStream(SDF::AsBytes(file)));
  EXPECT_THAT(ShowValues(doc), HasSubstr("list=(y)"));
  // No file is given this time, and that must be an error rather than an empty import.
  EXPECT_THROW(Execute(doc, "ImportData"), Common::Exception);
}

// References in a link's action are replaced by field names, and the button 104 by its group's
// name, since copying the objects would bring the fields and their values along.
TEST(FormData, TakesNothingAlongThatWasNotAskedFor) {
  const PDFDoc doc = MakeForm();
  const FDFDoc links = doc.FDFExtract(PDF::e_links_only);
  EXPECT_EQ(Show(links.GetFDF()->FindObj("Annots")),
            "[<</A <</Fields [(a) (radio) (list)] /S /ResetForm>> /Page 0 /Subtype /Link>>]");
  EXPECT_THAT(SaveAsText(links), Not(HasSubstr("secret")));

  const FDFDoc all = doc.FDFExtract(PDF::e_both);
  // Annotations keep the order of the page, so index 0 is the text, 1 the first radio button and 4
  // the signature.
  const Obj& annots = *all.GetFDF()->FindObj("Annots");
  EXPECT_EQ(Show(annots.GetAt(0)),
            "<</DV (default) /FT /Tx /Page 0 /Rect [0 0 90 20] /Subtype /Widget /T (text) /V (secret)>>");
  EXPECT_THAT(Show(annots.GetAt(1)), testing::StartsWith("<</FT /Btn /Ff 32768 /N (No) /Page 0"));
  EXPECT_NE(annots.GetAt(4)->FindObj("AP"), nullptr);
  // The signature's /Reference leads to the document itself, so following it would copy the pages,
  // which a /MediaBox in the output would betray.
  EXPECT_THAT(SaveAsText(all), testing::AllOf(Not(HasSubstr("Reference")), Not(HasSubstr("MediaBox"))));
}

// The matrix goes from points to pixels with y downwards: 96 / 72 = 1.33333, and a height of 792
// points gives 1056. Pages that differ are listed by their index from 0, here the third with 3 *
// 1.33333 = 4.
TEST(FormData, DescribesThePages) {
  const PDFDoc doc = PagesDoc().AddPage("").AddPage("").AddPage("", "/CropBox [0 0 3 3]").Open();
  EXPECT_EQ(Show(doc.FDFExtract(PDF::e_page_matrices_only).GetFDF()),
            "<</PageMatrix <</DefaultMatrix [1.33333 0 0 -1.33333 0 1056] /Exceptions <</2 [1.33333 0 0 "
            "-1.33333 0 4]>>>>>>");
}

// A page can't be referenced from another file, so targets are written as numbers and turned back
// into pages on import. These numbers count from 1, while /Page counts from 0: the second page is
// [2 /Fit] here. A name that leads nowhere is kept as it is.
TEST(FormData, LinksLeadToTheSamePages) {
  const PDFDoc source =
      PagesDoc()
          .AddPage("",
                   "/Annots [100 0 R << /Subtype /Link /A 101 0 R >> << /Subtype /Link /A 101 0 R >> "
                   "<< /Subtype /Link /Dest /Lost >> << /Subtype /Widget >>]")
          .AddPage("", "/Annots [100 0 R]")
          .Add(100, "<< /Subtype /Link /Dest /Two /StructParent 1 /P 10 0 R >>")
          .Add(101, "<< /S /GoTo /D [10 0 R /FitH 5] /Next 101 0 R >>")
          .Open("", "/Dests << /Two [12 0 R /Fit] >>");
  const FDFDoc data = source.FDFExtract(PDF::e_annots_only);
  const Obj& exported = *data.GetFDF()->FindObj("Annots");
  EXPECT_EQ(Show(exported.GetAt(0)),
            "<</A <</D [2 /Fit] /S /GoTo>> /Page 0 /StructParent 1 /Subtype /Link>>");
  // Show would run in circles on a /Next that leads back to its own action, so only the target is
  // shown.
  EXPECT_EQ(Show(exported.GetAt(2)->FindObj("A")->FindObj("D")), "[1 /FitH 5]");

  PDFDoc doc = PagesDoc().AddPage("").AddPage("").Open();
  doc.FDFMerge(data);
  // Four of the five annotations arrive, for the widget belongs to the form and not to the
  // comments.
  ASSERT_EQ(GetAnnots(doc, 1)->Size(), 4u);
  const auto get_target = [&](int page, int index) {
    return doc.GetSDFDoc().GetImpl().GetPageNum(
        *GetAnnots(doc, page)->GetAt(index)->FindObj("A")->FindObj("D")->GetAt(0));
  };
  EXPECT_EQ(get_target(1, 0), 2);
  EXPECT_EQ(get_target(1, 2), 1);
  EXPECT_EQ(get_target(2, 0), 2);
  EXPECT_EQ(Show(GetAnnots(doc, 1)->GetAt(3)), "<</Dest /Lost /Subtype /Link>>");
  // The number pointed into the structure tree of the source and would mean something else in this
  // document.
  EXPECT_EQ(GetAnnots(doc, 2)->GetAt(0)->FindObj("StructParent"), nullptr);
}

// XFDF counts pages from 0, so page='1' is the second. A popup goes right before its comment and
// onto the same page, whatever page it names itself. Comments with no page, or one that doesn't
// exist, are dropped together with their popups, so the first page gets no /Annots.
TEST(FormData, PutsCommentsOnTheirPages) {
  PDFDoc doc = PagesDoc().AddPage("").AddPage("").Open();
  doc.FDFMerge(
      FDFDoc::CreateFromXFDF(U("<annots><text page='1' name='é'><popup/></text><text page='1' "
                               "inreplyto='é'/><text page='1' inreplyto='x'/>"
                               "<text page='2'><popup page='0'/></text><text page='-1'/><text/></annots>")));
  EXPECT_EQ(GetAnnots(doc, 1), nullptr);
  const Obj& annots = *GetAnnots(doc, 2);
  ASSERT_EQ(annots.Size(), 4u);
  EXPECT_EQ(Show(annots.GetAt(1)->FindObj("NM")), "(é)");
  EXPECT_EQ(Show(annots.GetAt(0)), "<</Subtype /Popup>>");
  EXPECT_EQ(annots.GetAt(1)->FindObj("Popup"), annots.GetAt(0));
  EXPECT_EQ(annots.GetAt(1)->FindObj("P"), GetObj(doc, 12));
  EXPECT_EQ(annots.GetAt(2)->FindObj("IRT"), annots.GetAt(1));
  // An answer to a comment that isn't there.
  EXPECT_EQ(annots.GetAt(3)->FindObj("IRT"), nullptr);
}

// A page without annotations gives an empty string, and an annotation without /Contents shows as
// "none".
std::string ShowTexts(const PDFDoc& doc, int page) {
  std::string texts;
  const Obj* const annots = GetAnnots(doc, page);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i)
    texts += Show(annots->GetAt(i)->FindObj("Contents"));
  return texts;
}

FDFDoc MakeComments(const std::string& comments) {
  return FDFDoc::CreateFromXFDF(U("<annots>" + comments + "</annots>"));
}

// "(new)" means that the comment was recognised and replaced, "(old)" that it was recognised but
// what came is older, and "(old)(new)" that it was taken for another one. A name that looks random
// is enough to recognise it, even with another author, time and place. A name that is a mere count
// needs the same place and author, or a creation time equal to the second.
TEST(FormData, TakesCommentsForOthersOnlyIfTheyAre) {
  // The entries in known belong to the comment in the document, the attributes in come to the one
  // that is merged. Times are compared across zones: 10:30 at +01'00' is 09:30 UTC and so earlier
  // than 10:00Z, and 11:11:12.5+01:00 falls into the same second as 10:11:12Z.
  const struct {
    const char *name, *known, *come, *texts;
  } cases[] = {
      {"a later date", "/NM (a) /M (D:20260102)", "name='a' date='D:20260103'", "(new)"},
      {"an earlier date", "/NM (a) /M (D:20260102)", "name='a' date='D:20260101'", "(old)"},
      {"an earlier hour elsewhere", "/NM (a) /M (D:20260102100000Z)",
       "name='a' date=\"D:20260102103000+01'00'\"", "(old)"},
      {"no dates", "/NM (a)", "name='a'", "(new)"},
      {"a date that is none", "/NM (a) /M <FEFFD800>", "name='a' date='D:20260101'", "(new)"},
      {"no date in the file", "/NM (a) /M (D:20260102)", "name='a'", "(new)"},
      {"a name that was given twice", "/NM (1) /CreationDate (D:20260102)",
       "name='1' creationdate='D:20260101'", "(old)(new)"},
      // Some programs only count the comments of each page.
      {"a count, in the same place", "/NM (note-0)", "name='note-0'", "(new)"},
      {"a count, elsewhere", "/NM (note-0) /Rect [20 0 29 9]", "name='note-0'", "(old)(new)"},
      {"a count of the same second", "/NM (note-0) /CreationDate (D:20260102101112Z) /Rect [20 0 29 9]",
       "name='note-0' creationdate='2026-01-02T11:11:12.5+01:00'", "(new)"},
      {"a count of the same day", "/NM (note-0) /CreationDate (D:20260102) /Rect [20 0 29 9]",
       "name='note-0' creationdate='D:20260102'", "(old)(new)"},
      {"a count, by another author", "/NM (note-0) /T (Ann)", "name='note-0' title='Ben'", "(old)(new)"},
      {"a count behind a time, elsewhere", "/NM (20260102-0) /Rect [20 0 29 9]", "name='20260102-0'",
       "(old)(new)"},
      {"a name that all have", "/NM (Note) /T (Ann)", "name='Note' title='Ben'", "(old)(new)"},
      {"a name that all have, elsewhere", "/NM (StickyNote) /Rect [20 0 29 9]", "name='StickyNote'",
       "(old)(new)"},
      {"a count behind the name of a file", "/NM (v2b-note-1) /T (Ann) /Rect [20 0 29 9]",
       "name='v2b-note-1' title='Ben'", "(old)(new)"},
      {"a random name, by another author, at another time",
       "/NM (9e2f-4b1a-8c) /T (Ann) /CreationDate (D:20260102101112Z) /Rect [20 0 29 9]",
       "name='9e2f-4b1a-8c' title='Ben' creationdate='D:20260102101112'", "(new)"},
      {"another count, since one is gone", "/NM (note-1) /Contents (new)", "name='note-0'", "(new)"},
      {"another text without a name", "", "", "(old)(new)"},
      {"another text, but made in the same second", "/CreationDate (D:20260102101112)",
       "creationdate='D:20260102101112'", "(new)"},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("", "/Annots [<< /Subtype /Text /Rect [0 0 9 9] /Contents (old) " +
                                      std::string(c.known) + " >>]")
                     .Open();
    // The second pass has to find the comment that the first one added or changed, or it would
    // appear twice.
    for (int i = 0; i < 2; ++i)
      doc.FDFMerge(MakeComments("<text page='0' rect='0,0,9,9' " + std::string(c.come) +
                                "><contents>new</contents></text>"));
    EXPECT_EQ(ShowTexts(doc, 1), c.texts) << c.name;
  }
}

// Dates can't decide here, so the document has to remember which wordings it has already replaced.
// After old, new and newer, both earlier texts are refused, even under a later date.
TEST(FormData, OldVersionsOfCommentsDontComeBack) {
  // Some programs leave the date when they change a comment, and other copies still have the old text.
  for (const char* const date : {"", "date='D:20260102'"}) {
    PDFDoc doc = PagesDoc().AddPage("").Open();
    std::string texts;
    for (const char* const text : {"old", "new", "old", "newer", "new", "old"}) {
      doc.FDFMerge(MakeComments("<text page='0' rect='0,0,9,9' name='a' " + std::string(date) +
                                "><contents>" + text + "</contents></text>"));
      texts += ShowTexts(doc, 1);
    }
    EXPECT_EQ(texts, "(old)(new)(new)(newer)(newer)(newer)") << date;
    // Some viewers date all comments anew when they save a copy.
    doc.FDFMerge(MakeComments(
        "<text page='0' rect='0,0,9,9' name='a' date='D:20260103'><contents>old</contents></text>"));
    EXPECT_EQ(ShowTexts(doc, 1), "(newer)");
  }
}

// The same comment comes in two forms: reworded without a name, and unchanged but with a name and
// a later date. The creation time ties them together. Whichever comes first, the new wording must
// win, as the later date brought no other text than the one already known.
TEST(FormData, NewWordingsStayThoughOldOnesAreDatedAnew) {
  const std::string made = "<text page='0' rect='0,0,9,9' creationdate='D:20260101101112Z' ",
                    reworded = made + "date='D:20260102'><contents>new</contents></text>",
                    saved =
                        made + "name='a' color='#000000' date='D:20260103'><contents>old</contents></text>";
  for (const bool is_saved_first : {false, true}) {
    PDFDoc doc = PagesDoc()
                     .AddPage("",
                              "/Annots [<< /Subtype /Text /Rect [0 0 9 9] /Contents (old) "
                              "/CreationDate (D:20260101101112Z) >>]")
                     .Open();
    doc.FDFMerge(MakeComments(is_saved_first ? saved : reworded));
    doc.FDFMerge(MakeComments(is_saved_first ? reworded : saved));
    EXPECT_EQ(ShowTexts(doc, 1), "(new)") << is_saved_first;
  }
}

// Part 0 stands for a document that doesn't claim PDF/A, so its comments are left as they come. In
// the others a comment without flags gets 4, so that it is printed, while one that is hidden keeps
// its 2, and the font of the stamp must be embedded.
TEST(FormData, CommentsKeepPDFAValid) {
  for (const char part : {'0', '1', '2'}) {
    const bool is_pdfa = part > '0';
    const std::string metadata = std::string(is_pdfa ? "<pdfaid:part>" : "<part>") + part;
    PDFDoc doc = PagesDoc().AddPage("").Add(100, MakeStream("", metadata)).Open("", "/Metadata 100 0 R");
    doc.FDFMerge(MakeComments(
        "<text page='0'/><text page='0' flags='hidden'/><stamp page='0' rect='0,0,90,30' icon='Draft'/>"
        "<square page='0' rect='0,0,90,30' interior-color='#FF0000' opacity='0.5'/>"
        "<highlight page='0' rect='0,0,90,30' coords='0,30,90,30,0,0,90,0' color='#FFFF00'/>"));
    const Obj& annots = *GetAnnots(doc, 1);
    EXPECT_EQ(Show(annots.GetAt(0)->FindObj("F")), is_pdfa ? "4" : "none");
    EXPECT_EQ(Show(annots.GetAt(1)->FindObj("F")), "2");
    const Obj& fonts = *annots.GetAt(2)->FindObj("AP")->FindObj("N")->FindObj("Resources")->FindObj("Font");
    const Obj& font = *fonts.DictBegin().Value();
    EXPECT_EQ(font.FindObj("FontDescriptor") && font.FindObj("FontDescriptor")->FindObj("FontFile3"), is_pdfa)
        << Show(&font);
    // The first part knows no transparency, so nothing may be drawn that would hide the page.
    const Obj &square = *annots.GetAt(3), &highlight = *annots.GetAt(4);
    EXPECT_EQ(Show(square.FindObj("CA")) + Show(square.FindObj("IC")),
              part == '1' ? "nonenone" : "0.5[1 0 0]");
    // Without transparency a filled highlight would cover the text beneath it, so it gets no
    // appearance at all.
    EXPECT_EQ(highlight.FindObj("AP") == nullptr, part == '1');
  }
}

// Comment a comes for the first page but is known on the second, so everything that comes moves on
// by one page: b goes to the third, and c, which would need a fourth, is handed back to the
// caller.
TEST(FormData, CommentsFollowTheirPages) {
  // Before the others made theirs, the document had no cover.
  PDFDoc doc = PagesDoc()
                   .AddPage("")
                   .AddPage("", "/Annots [<< /Subtype /Text /NM (9e2f-4b1a-a) /Rect [0 0 9 9] >>]")
                   .AddPage("")
                   .Open();
  // The names look random, so a comment can be recognised on another page, which a mere count
  // would not allow.
  const auto make = [](const char* name, int page) {
    return "<text name='9e2f-4b1a-" + std::string(name) + "' page='" + std::to_string(page) +
           "' rect='0,0,9,9'><contents>" + name + "</contents></text>";
  };
  const FDFDoc data = MakeComments(make("a", 0) + make("b", 1) + make("c", 2));
  for (int i = 0; i < 2; ++i) {
    const std::vector<Obj*> left = doc.FDFMerge(data).annots;
    ASSERT_EQ(left.size(), 1u);
    EXPECT_EQ(Show(left[0]->FindObj("Contents")), "(c)");
    EXPECT_EQ(ShowTexts(doc, 1) + " " + ShowTexts(doc, 2) + " " + ShowTexts(doc, 3), " (a) (b)");
  }
  // A page between the two is gone.
  doc.FDFMerge(MakeComments(make("a", 2) + make("d", 0)));
  EXPECT_EQ(ShowTexts(doc, 1) + " " + ShowTexts(doc, 2), "(d) (a)");
}

// The known comment is on the second page and the same text comes for the first, so "(old)" means
// that it was recognised across pages. That takes a random name or a full time down to the second.
// A count, a date alone or a time without seconds could fit several comments, so these give a copy
// on each page.
TEST(FormData, KnowsCommentsAgainOnPagesThatMoved) {
  const struct {
    const char *known, *come, *texts;
  } cases[] = {
      {"/NM (9e2f-4b1a-8c)", "name='9e2f-4b1a-8c'", "(old)"},
      {"/NM (9e2f-4b1a-8c)", "name='9e2f-4b1a-8d'", "(old)(old)"},
      {"/NM (note-0) /Rect [20 0 29 9]", "name='note-0'", "(old)(old)"},
      {"/NM (note-0) /T (Ann)", "name='note-0' title='Ben'", "(old)(old)"},
      {"", "", "(old)(old)"},
      // Programs that save a copy name those without a name.
      {"/M (D:20260102101112Z)", "date='D:20260102101112Z' name='9e2f-4b1a-8c'", "(old)"},
      {"/M (D:20260102)", "date='D:20260102'", "(old)(old)"},
      {"/CreationDate (D:20260102101112Z)", "creationdate='2026-01-02T10:11:12Z'", "(old)"},
      {"/CreationDate (D:20260102101112Z)", "creationdate='D:20260102101113Z'", "(old)(old)"},
      {"/CreationDate (D:202601021011)", "creationdate='D:202601021011'", "(old)(old)"},
      {"/CreationDate (2026-01-02T10:11-03:30)", "creationdate='2026-01-02T10:11-03:30'", "(old)(old)"},
      {"/CreationDate (D:20260102101112Z) /T (Ann)", "creationdate='D:20260102101112Z' title='Ben'", "(old)"},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage("")
                     .AddPage("", std::string("/Annots [<< /Subtype /Text /Rect [0 0 9 9] /Contents (old) ") +
                                      c.known + " >>]")
                     .Open();
    doc.FDFMerge(MakeComments(std::string("<text page='0' rect='0,0,9,9' ") + c.come +
                              "><contents>old</contents></text>"));
    EXPECT_EQ(ShowTexts(doc, 1) + ShowTexts(doc, 2), c.texts) << c.come;
  }
}

// In the first row b is known on the third page but comes on the second, so y, new beside it, goes
// to the third as well, and z behind them to the fourth. In the last row a and b come on one page
// but are known on two, which doesn't tell where the page went, so x and y stay on the pages they
// name.
TEST(FormData, OnlyPagesThatMovedTakeNewCommentsAlong) {
  // The comments of each page, by their names.
  using Pages = std::vector<std::string>;
  const struct {
    const char* name;
    Pages known, come, result;
  } cases[] = {
      {"a page came in between", {"a", "", "b", ""}, {"ax", "by", "z"}, {"ax", "", "by", "z"}},
      {"two pages changed places", {"b", "a", "", ""}, {"ax", "b", "y"}, {"b", "ax", "y", ""}},
      {"one of two comments is elsewhere", {"a", "", "b", ""}, {"bax", "y"}, {"ax", "y", "b", ""}},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc().AddPage("").AddPage("").AddPage("").AddPage("").Open();
    // The first round puts the known comments into an empty document, and the second brings the
    // pages as the other copy has them.
    for (const Pages& pages : {c.known, c.come}) {
      std::string comments;
      for (std::size_t page = 0; page < pages.size(); ++page) {
        for (const char name : pages[page])
          comments += std::string("<text name='9e2f-4b1a-") + name + "' page='" + std::to_string(page) +
                      "' rect='0,0,9,9'><contents>" + name + "</contents></text>";
      }
      doc.FDFMerge(MakeComments(comments));
    }
    Pages result;
    for (int page = 1; page <= 4; ++page) {
      result.push_back(ShowTexts(doc, page));
      // Without the brackets "(a)(x)" becomes "ax", the form in which the rows are written.
      std::erase_if(result.back(), [](char letter) { return letter == '(' || letter == ')'; });
    }
    EXPECT_EQ(result, c.result) << c.name;
  }
}

// Both comments are merged again in turn, so neither may lose its links when it is replaced. Each
// popup lies just before its comment, hence the steps of two, and the pair must point at each
// other.
TEST(FormData, CommentsKeepTheirPopupsAndAnswers) {
  PDFDoc doc = PagesDoc().AddPage("").Open();
  const std::string popup = "<popup page='0' rect='9,9,99,99'/>";
  for (int i = 0; i < 2; ++i) {
    doc.FDFMerge(MakeComments("<text page='0' name='a' rect='0,0,9,9'>" + popup + "</text>"));
    doc.FDFMerge(MakeComments("<text page='0' name='b' rect='0,0,9,9' inreplyto='a'>" + popup + "</text>"));
  }
  const Obj& annots = *GetAnnots(doc, 1);
  ASSERT_EQ(annots.Size(), 4u);
  for (int i = 0; i < 4; i += 2) {
    EXPECT_EQ(annots.GetAt(i + 1)->FindObj("Popup"), annots.GetAt(i));
    EXPECT_EQ(annots.GetAt(i)->FindObj("Parent"), annots.GetAt(i + 1));
  }
  EXPECT_EQ(annots.GetAt(3)->FindObj("IRT"), annots.GetAt(1));
}

// XFDF refers to the question by a name, which this one lacks, so the export has to supply it. On
// import that name is new to the document, yet the question must be recognised and not be added
// again, so that the answer can point to the one already there.
TEST(FormData, AnswersFindCommentsWithoutNames) {
  const char* const question = "<< /Subtype /Text /Rect [0 0 9 9] /Contents (Why?) >>";
  const PDFDoc copy = PagesDoc()
                          .AddPage("", "/Annots [100 0 R << /Subtype /Text /Contents (So) /IRT 100 0 R >>]")
                          .Add(100, question)
                          .Open();
  PDFDoc doc = PagesDoc().AddPage("", "/Annots [100 0 R]").Add(100, question).Open();
  doc.FDFMerge(FDFDoc::CreateFromXFDF(U(copy.FDFExtract(PDF::e_annots_only).SaveAsXFDF())));
  EXPECT_EQ(ShowTexts(doc, 1), "(Why?)(So)");
  EXPECT_EQ(GetAnnots(doc, 1)->GetAt(1)->FindObj("IRT"), GetObj(doc, 100));
}

// The name note-0 occurs three times. An answer belongs to the one that came last before it on its
// own page, so the two answers lead to different comments.
TEST(FormData, AnswersFindTheCommentOfTheirPage) {
  PDFDoc doc = PagesDoc().AddPage("").AddPage("").Open();
  doc.FDFMerge(MakeComments(
      "<text page='0' name='note-0' rect='0,0,9,9'/><text page='1' name='note-0' rect='0,0,9,9'/>"
      "<text page='1' name='note-1' rect='0,0,9,9' inreplyto='note-0'/>"
      // Another reviewer's program counts too.
      "<text page='1' name='note-0' rect='0,50,9,59'/>"
      "<text page='1' name='note-2' rect='0,50,9,59' inreplyto='note-0'/>"));
  const Obj& annots = *GetAnnots(doc, 2);
  EXPECT_EQ(annots.GetAt(1)->FindObj("IRT"), annots.GetAt(0));
  EXPECT_EQ(annots.GetAt(3)->FindObj("IRT"), annots.GetAt(2));
}

// An answer may come before its comment. It has no /IRT then, but the name it waits for must be
// kept, also through an export and import, so that the link can be made when the comment arrives.
TEST(FormData, AnswersWaitForTheirComment) {
  // The copy of the one who answered comes before that of the other reviewer, and may go through a third.
  for (const bool is_passed_on : {false, true}) {
    PDFDoc doc = PagesDoc().AddPage("").Open();
    doc.FDFMerge(MakeComments("<text page='0' name='b' rect='0,0,9,9' inreplyto='a'/>"));
    EXPECT_EQ(GetAnnots(doc, 1)->GetAt(0)->FindObj("IRT"), nullptr);
    if (is_passed_on) {
      const std::string data = doc.FDFExtract(PDF::e_annots_only).SaveAsXFDF();
      doc = PagesDoc().AddPage("").Open();
      doc.FDFMerge(FDFDoc::CreateFromXFDF(U(data)));
    }
    doc.FDFMerge(MakeComments("<text page='0' name='a' rect='9,9,19,19'/>"));
    const Obj& annots = *GetAnnots(doc, 1);
    ASSERT_EQ(annots.Size(), 2u);
    EXPECT_EQ(annots.GetAt(0)->FindObj("IRT"), annots.GetAt(1));
  }
}

TEST(FormData, DrawsCommentsThatComeWithoutLooks) {
  PDFDoc doc = PagesDoc().AddPage("").Open();
  // A level line has a flat rectangle, which grows.
  const std::string line =
      "<line page='0' rect='0,50,90,50' start='0,50' end='90,50' width='2' "
      "color='#000000'/>";
  // The second pass must recognise the line although the rectangle in the document is no longer
  // the one in the data.
  for (int i = 0; i < 2; ++i) doc.FDFMerge(MakeComments(line));
  const Obj& annots = *GetAnnots(doc, 1);
  ASSERT_EQ(annots.Size(), 1u);
  EXPECT_NE(PDF::Annot(annots.GetAt(0)).GetAppearance(), nullptr);
}

// A comment that is replaced has to stay the same object, as its popup and its answer refer to it.
// Entries that the data can't know or doesn't bring, such as /StructParent and the appearance of
// the answer, are kept.
TEST(FormData, ReplacesCommentsThatCameBefore) {
  PDFDoc doc = PagesDoc()
                   .AddPage("", "/Annots [100 0 R 101 0 R 102 0 R]")
                   .Add(100,
                        "<< /Subtype /Text /NM (a) /Contents (old) /AP << >> /Popup 101 0 R /StructParent 7 "
                        "/T (Ann) >>")
                   .Add(101, "<< /Subtype /Popup /Parent 100 0 R >>")
                   .Add(102, "<< /Subtype /Text /Rect [1 2 3 4] /AP << >> /IRT 100 0 R >>")
                   .Open();
  const FDFDoc data = doc.FDFExtract(PDF::e_annots_only);
  // The new text goes into the exported data, so it reaches the document only through the merge.
  data.GetFDF()->FindObj("Annots")->GetAt(0)->PutString("Contents", "new");
  for (int i = 0; i < 2; ++i) doc.FDFMerge(data);
  // Which has no appearances.
  doc.FDFMerge(FDFDoc::CreateFromXFDF(U(data.SaveAsXFDF().c_str())));
  const Obj& annots = *GetAnnots(doc, 1);
  ASSERT_EQ(annots.Size(), 3u);
  EXPECT_EQ(annots.GetAt(0), GetObj(doc, 100));
  EXPECT_EQ(Show(annots.GetAt(0)->FindObj("Contents")), "(new)");
  EXPECT_EQ(annots.GetAt(0)->FindObj("StructParent")->GetNumber(), 7);
  EXPECT_EQ(annots.GetAt(0)->FindObj("Popup"), annots.GetAt(1));
  EXPECT_EQ(annots.GetAt(2)->FindObj("IRT"), annots.GetAt(0));
  EXPECT_NE(annots.GetAt(2)->FindObj("AP"), nullptr);
}

// XFDF leaves out the appearances, so a comment that comes back unchanged must keep the one it has
// instead of being drawn anew. The rich text writes H as &#72;, which may be spelled otherwise
// after the trip, and that must not count as a change.
TEST(FormData, LeavesTheLooksOfCommentsThatComeBackThroughXFDF) {
  PDFDoc doc =
      PagesDoc()
          .AddPage("", "/Annots [100 0 R 101 0 R]")
          .Add(100,
               "<< /Subtype /FreeText /Rect [0 0 90 20] /Contents (Hi) /DS (font: Helv 9pt) "
               "/DA (/Helv 9 Tf) /RC (<?xml version=\"1.0\"?><body xmlns=\"http://www.w3.org/1999/xhtml\" "
               "><p>&#72;i</p></body>) /AP << /N 110 0 R >> >>")
          .Add(101, "<< /Subtype /Stamp /Rect [0 30 90 50] /AP << /N 111 0 R >> >>")
          .AddForm(110, "BT 1 0 0 rg /F 9 Tf (Hi) Tj ET")
          .AddForm(111, "0 0 9 9 re f")
          .Open();
  doc.FDFMerge(FDFDoc::CreateFromXFDF(U(doc.FDFExtract(PDF::e_annots_only).SaveAsXFDF().c_str())));
  const Obj& annots = *GetAnnots(doc, 1);
  ASSERT_EQ(annots.Size(), 2u);
  for (int i = 0; i < 2; ++i) {
    const Obj* const looks = annots.GetAt(i)->FindObj("AP");
    ASSERT_NE(looks, nullptr) << i;
    // The very same objects are expected, so a redrawn appearance fails even if it looks alike.
    EXPECT_EQ(looks->FindObj("N"), GetObj(doc, 110 + i));
  }
}

// The appearance is drawn in one document but saved in another, and the font is finished only for
// saving. So the target has to take over that task, or it would be left with a placeholder name
// and no font data.
TEST(FormData, FontsOfAppearancesAreCompletedInTheOtherDocument) {
  PDFDoc source = PagesDoc()
                      .AddPage("", "/Annots [100 0 R]")
                      .Add(100, "<< /Subtype /FreeText /Rect [0 0 99 99] >>")
                      .Open();
  PDF::Annot text(GetObj(source, 100));
  text.SetContents(U("Ελλάς"));
  text.RefreshAppearance();
  PDFDoc doc = PagesDoc().AddPage("").Open();
  doc.FDFMerge(source.FDFExtract(PDF::e_annots_only));
  // Object streams would pack the font dictionaries out of sight of the text search, and unused
  // objects could hold leftovers that match.
  const auto bytes =
      doc.GetSDFDoc().Save(SDF::SaveRemoveUnused | SDF::SaveNoObjectStreams, nullptr, "%PDF-1.7");
  EXPECT_THAT(std::string(bytes.begin(), bytes.end()),
              testing::AllOf(HasSubstr("/FontFile"), Not(HasSubstr("_Subst"))));
}

// The last value sits in a stream with an unknown filter and can't be read. The comment and the
// list before it are fine, so this fails if they are applied before all the data has been read.
TEST(FormDataHostile, UnreadableDataChangeNothing) {
  PDFDoc doc = MakeForm();
  const FDFDoc data = MakeFDF(
      "/Annots [<< /Subtype /Text /Page 0 >>] /Fields [<< /T (list) /V (y) >> << /T (a.text) /V 2 0 R >>]",
      {MakeStream("/Filter /Unknown", "x")});
  EXPECT_THROW(doc.FDFMerge(data), Common::Exception);
  // Data without its /FDF entry must be refused as well, and the check below covers both attempts.
  data.GetSDFDoc().GetRoot()->Erase("FDF");
  EXPECT_THROW(doc.FDFMerge(data), Common::Exception);
  EXPECT_FALSE(doc.IsModified());
}

}  // namespace
}  // namespace flx::FDF
