/*
 * Tests the annotation classes of the Windows Runtime library subtype by subtype: what a new one
 * starts with, what survives saving and reopening, and what is refused. The fixture owns one
 * document, in which Create makes annotations of a fixed rectangle; SaveAndFind puts one on page 1
 * and returns its counterpart from a reopened copy. Tests usually assign that back to the same
 * variable, so the lines after it read and change the copy. Small text forms of points and quads
 * keep the comparisons short.
 */
#include <limits>
#include <string>

#include <folivex/PDF/Annots/Media.h>
#include <folivex/PDF/Annots/Notes.h>
#include <folivex/PDF/Annots/Shapes.h>
#include <folivex/PDF/Annots/TextMarkup.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "LumoraWinRT/RectText.h"
#include "Platform/Scratch.h"

namespace folivex::PDF::Annots {
namespace {

struct SubtypesTest : LibraryTest {
  // The document must be released before the library is taken down. As a member it would otherwise
  // live until the fixture is destroyed, which is after TearDown.
  void TearDown() override {
    doc = nullptr;
    LibraryTest::TearDown();
  }
  template <class Subtype>
  Ref<Subtype> Create(const auto&... details) {
    return Subtype::Create(SDF::SDFDoc::New(doc), Rect::New(10, 20, 110, 70), details...);
  }
  // The annotation as a page of the saved document returns it.
  template <class Subtype>
  Ref<Subtype> SaveAndFind(const Ref<Subtype>& annot) {
    // Put in front, so that index 0 finds it even when earlier calls have left other annotations
    // on the page.
    doc->GetPage(1)->AnnotPushFront(annot);
    return PDFDoc::New(doc->SaveToBufferAsync(0)->Get())->GetPage(1)->GetAnnot(0).template As<Subtype>();
  }
  template <class Subtype>
  void ExpectMade(AnnotType type) {
    const Ref<Subtype> annot = SaveAndFind(Create<Subtype>());
    // The cast gives null if the page returned another class, and then nothing below could be
    // called.
    ASSERT_TRUE(annot) << Subtype::Statics::s_name;
    EXPECT_EQ(annot->GetType(), type) << Subtype::Statics::s_name;
    EXPECT_EQ(ToText(annot->GetRect()), "10 20 110 70") << Subtype::Statics::s_name;
    // A second object made from the same dictionary has to refer to that dictionary and not to a
    // copy.
    EXPECT_TRUE(Subtype::New(annot->GetSDFObj())->GetSDFObj()->IsEqual(annot->GetSDFObj()));
  }

  Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
};

// Fills the other corner with zeros, so a point 11, 12 reads "11 12 0 0".
std::string ToText(const Ref<Point>& point) { return ToText(Rect::New(point->GetX(), point->GetY(), 0, 0)); }
// Takes one coordinate from each corner: x of the first two and y of the last two. The quad from
// MakeQuad reads "1 30 16 18", which shows a corner out of order without listing all eight
// numbers.
std::string ToText(const Ref<QuadPoint>& quad) {
  return ToText(
      Rect::New(quad->GetP1()->GetX(), quad->GetP2()->GetX(), quad->GetP3()->GetY(), quad->GetP4()->GetY()));
}
const Ref<QuadPoint> MakeQuad() {
  return QuadPoint::New(Point::New(1, 2), Point::New(30, 4), Point::New(31, 16), Point::New(3, 18));
}

TEST_F(SubtypesTest, PagesReturnTheirClasses) {
  ExpectMade<Text>(AnnotType::e_Text);
  ExpectMade<FreeText>(AnnotType::e_FreeText);
  ExpectMade<Line>(AnnotType::e_Line);
  ExpectMade<Square>(AnnotType::e_Square);
  ExpectMade<Circle>(AnnotType::e_Circle);
  ExpectMade<Polygon>(AnnotType::e_Polygon);
  ExpectMade<PolyLine>(AnnotType::e_Polyline);
  ExpectMade<Highlight>(AnnotType::e_Highlight);
  ExpectMade<Underline>(AnnotType::e_Underline);
  ExpectMade<Squiggly>(AnnotType::e_Squiggly);
  ExpectMade<StrikeOut>(AnnotType::e_StrikeOut);
  ExpectMade<RubberStamp>(AnnotType::e_Stamp);
  ExpectMade<Caret>(AnnotType::e_Caret);
  ExpectMade<Ink>(AnnotType::e_Ink);
  ExpectMade<Popup>(AnnotType::e_Popup);
  ExpectMade<Sound>(AnnotType::e_Sound);
  ExpectMade<Movie>(AnnotType::e_Movie);
  ExpectMade<Watermark>(AnnotType::e_Watermark);
  ExpectMade<Redaction>(AnnotType::e_Redact);
  // A type without a class of its own still comes back, as a plain annotation.
  const Ref<Annot> plain =
      Annot::Create(SDF::SDFDoc::New(doc), AnnotType::e_PrinterMark, Rect::New(0, 0, 1, 1));
  EXPECT_TRUE(SaveAndFind(plain));
}

TEST_F(SubtypesTest, LinesKeepWhatIsSet) {
  Ref<Line> line = Create<Line>();
  // A new line ends in the upper right corner of its rectangle.
  EXPECT_EQ(ToText(line->GetEndPoint()), "110 70 0 0");
  line->SetStartPoint(Point::New(11, 12));
  line->SetEndPoint(Point::New(13, 14));
  line->SetStartStyle(LineEndingStyle::e_Diamond);
  line->SetEndStyle(LineEndingStyle::e_Slash);
  line->SetLeaderLineLength(1);
  line->SetLeaderLineExtensionLength(2);
  line->SetLeaderLineOffset(3);
  line->SetShowCaption(true);
  line->SetIntentType(LineIntentType::e_LineDimension);
  line->SetCaptionPosition(LineCaptionPosition::e_Top);
  line->SetTextHOffset(4);
  line->SetTextVOffset(5);

  line = SaveAndFind(line);
  EXPECT_EQ(ToText(line->GetStartPoint()), "11 12 0 0");
  EXPECT_EQ(ToText(line->GetEndPoint()), "13 14 0 0");
  EXPECT_EQ(line->GetStartStyle(), LineEndingStyle::e_Diamond);
  EXPECT_EQ(line->GetEndStyle(), LineEndingStyle::e_Slash);
  EXPECT_EQ(line->GetLeaderLineLength(), 1);
  EXPECT_EQ(line->GetLeaderLineExtensionLength(), 2);
  EXPECT_EQ(line->GetLeaderLineOffset(), 3);
  EXPECT_TRUE(line->GetShowCaption());
  EXPECT_EQ(line->GetIntentType(), LineIntentType::e_LineDimension);
  EXPECT_EQ(line->GetCaptionPosition(), LineCaptionPosition::e_Top);
  EXPECT_EQ(line->GetTextHOffset(), 4);
  EXPECT_EQ(line->GetTextVOffset(), 5);
}

TEST_F(SubtypesTest, PolygonsKeepWhatIsSet) {
  Ref<Polygon> polygon = Create<Polygon>();
  // The polygon has no vertices yet, so 0 and 1 are made up as well. They get the middle of the
  // rectangle: (10 + 110) / 2 is 60 and (20 + 70) / 2 is 45.
  polygon->SetVertex(2, Point::New(7, 8));
  polygon->SetIntentName(PolyLineIntentType::e_PolygonDimension);
  polygon->SetEndStyle(LineEndingStyle::e_Circle);
  polygon = SaveAndFind(polygon);
  EXPECT_EQ(polygon->GetVertexCount(), 3);
  EXPECT_EQ(ToText(polygon->GetVertex(0)), "60 45 0 0");
  EXPECT_EQ(ToText(polygon->GetVertex(2)), "7 8 0 0");
  EXPECT_EQ(polygon->GetIntentName(), PolyLineIntentType::e_PolygonDimension);
  EXPECT_EQ(polygon->GetEndStyle(), LineEndingStyle::e_Circle);
  // Polygons share the interface of lines, but a cast to the class must fail, as must one to the
  // sibling class.
  EXPECT_TRUE(polygon.As<ILine>());
  EXPECT_FALSE(polygon.As<Line>());
  EXPECT_FALSE(polygon.As<PolyLine>());
}

TEST_F(SubtypesTest, InkKeepsWhatIsSet) {
  Ref<Ink> ink = Create<Ink>();
  EXPECT_TRUE(ink->GetSmoothing());
  ink->SetSmoothing(false);
  // Path 0 comes into being too, without points, because path 1 can't exist alone.
  ink->SetPoint(1, 0, Point::New(10, 40));
  ink->SetPoint(1, 1, Point::New(90, 40));
  EXPECT_FALSE(ink->Erase(Point::New(500, 0), Point::New(500, 90), 2));
  // Cuts the stroke from 10 to 90 at x 50 with 2 to either side. The first part ends at 48 and the
  // rest becomes a new path, so there are three with the empty one. The attempt at x 500 above
  // touches nothing and returns false.
  EXPECT_TRUE(ink->Erase(Point::New(50, 0), Point::New(50, 90), 2));
  ink = SaveAndFind(ink);
  EXPECT_FALSE(ink->GetSmoothing());
  EXPECT_EQ(ink->GetPathCount(), 3);
  EXPECT_EQ(ink->GetPointCount(1), 2);
  EXPECT_EQ(ToText(ink->GetPoint(1, 1)), "48 40 0 0");
  EXPECT_EQ(ink->GetPointCount(-1), 0);
  // Half a point doesn't count.
  ink->GetSDFObj()->FindObj("InkList")->GetAt(0)->PushBackNumber(5);
  EXPECT_EQ(ToText(ink->GetPoint(0, 0)), "0 0 0 0");
}

TEST_F(SubtypesTest, RefusesIndexesThatTakeAllMemory) {
  const Ref<Point> point = Point::New(1, 1);
  const auto ink = Create<Ink>();
  const auto polygon = Create<Polygon>();
  const auto highlight = Create<Highlight>();
  const auto redaction = Create<Redaction>();
  // An array has to be filled up to the index, so the largest one would ask for billions of
  // entries. It must be refused like a negative one, before anything is added.
  for (const std::int32_t index : {-1, std::numeric_limits<std::int32_t>::max()}) {
    EXPECT_NE(GetFailure([&] { ink->SetPoint(index, 0, point); }), S_OK) << index;
    EXPECT_NE(GetFailure([&] { ink->SetPoint(0, index, point); }), S_OK) << index;
    EXPECT_NE(GetFailure([&] { polygon->SetVertex(index, point); }), S_OK) << index;
    EXPECT_NE(GetFailure([&] { highlight->SetQuadPoint(index, MakeQuad()); }), S_OK) << index;
    EXPECT_NE(GetFailure([&] { redaction->SetQuadPoint(index, MakeQuad()); }), S_OK) << index;
  }
  // Not even path 0 may be left behind by the calls that failed on their point index.
  EXPECT_EQ(ink->GetPathCount(), 0);
}

TEST_F(SubtypesTest, TextMarkupKeepsWhatIsSet) {
  Ref<Highlight> highlight = Create<Highlight>();
  // Without stored quads, the rectangle serves as the first: x from 10 to 110, and the last two
  // corners at the top, y 70.
  EXPECT_EQ(ToText(highlight->GetQuadPoint(0)), "10 110 70 70");
  highlight->SetQuadPoint(1, MakeQuad());
  highlight = SaveAndFind(highlight);
  // The base class can be put on the same dictionary and sees the same quads.
  const Ref<TextMarkup> markup = TextMarkup::New(highlight->GetSDFObj());
  EXPECT_EQ(markup->GetQuadPointCount(), 2);
  EXPECT_EQ(ToText(markup->GetQuadPoint(1)), "1 30 16 18");
}

TEST_F(SubtypesTest, RedactionsKeepWhatIsSet) {
  Ref<Redaction> redaction = Create<Redaction>();
  EXPECT_EQ(redaction->GetAppFormXO(), nullptr);
  redaction->SetQuadPoint(0, MakeQuad());
  // The page is used only as an object to refer to, one that can be recognized after the
  // reopening.
  redaction->SetAppFormXO(doc->GetPage(2)->GetSDFObj());
  redaction->SetOverlayText("Секрет");
  redaction->SetUseRepeat(true);
  redaction->SetOverlayTextAppearance("0 g /Helv 9 Tf");
  redaction->SetQuadForm(RedactionQuadForm::e_RightJustified);
  redaction = SaveAndFind(redaction);
  EXPECT_EQ(redaction->GetQuadPointCount(), 1);
  EXPECT_EQ(ToText(redaction->GetQuadPoint(0)), "1 30 16 18");
  EXPECT_TRUE(Page::New(redaction->GetAppFormXO())->IsValid());
  EXPECT_EQ(redaction->GetOverlayText(), "Секрет");
  EXPECT_TRUE(redaction->GetUseRepeat());
  EXPECT_EQ(redaction->GetOverlayTextAppearance(), "0 g /Helv 9 Tf");
  EXPECT_EQ(redaction->GetQuadForm(), RedactionQuadForm::e_RightJustified);
  // Null takes the entry out again. The two calls without arguments below go back to the defaults,
  // no repeat and left-justified.
  redaction->SetAppFormXO(nullptr);
  EXPECT_EQ(redaction->GetAppFormXO(), nullptr);
  redaction->SetUseRepeat();
  redaction->SetQuadForm();
  EXPECT_FALSE(redaction->GetUseRepeat());
  EXPECT_EQ(redaction->GetQuadForm(), RedactionQuadForm::e_LeftJustified);
}

TEST_F(SubtypesTest, TextNotesKeepWhatIsSet) {
  Ref<Text> note = Create<Text>("Contents");
  EXPECT_EQ(note->GetIcon(), TextIcon::e_Note);
  note->SetOpen(true);
  note->SetIcon(TextIcon::e_Help);
  note->SetStateModel("Marked");
  note->SetState("Unmarked");
  note = SaveAndFind(note);
  EXPECT_EQ(note->GetContents(), "Contents");
  EXPECT_TRUE(note->IsOpen());
  EXPECT_EQ(note->GetIcon(), TextIcon::e_Help);
  EXPECT_EQ(note->GetStateModel(), "Marked");
  EXPECT_EQ(note->GetState(), "Unmarked");
  // No icon of the enumeration has this name, so the icon is unknown. The name can still be read,
  // but with its last letter written as an escape.
  note->SetIconName("Caf\u00E9");
  EXPECT_EQ(note->GetIcon(), TextIcon::e_Unknown);
  EXPECT_EQ(note->GetIconName(), "Caf\\U00E9");
}

TEST_F(SubtypesTest, FreeTextKeepsWhatIsSet) {
  Ref<FreeText> text = Create<FreeText>();
  const Ref<Point> p1 = Point::New(1, 2), p2 = Point::New(3, 4), p3 = Point::New(5, 6);
  // There is no callout line yet, so the three points, which the call would otherwise fill, keep
  // their values.
  text->GetCalloutLinePoints(p1, p2, p3);
  EXPECT_EQ(ToText(p2), "3 4 0 0");
  text->SetDefaultAppearance("0 0 0 rg /Gr\u00F6\u00DFe 12 Tf");
  // Changes the color inside the default appearance, from "0 0 0 rg" to "1 0 0 rg", just as the
  // font size below turns 12 into 14. The font name between them has to survive, and the text
  // color is kept apart from this string.
  text->SetLineColor(ColorPt::New(1, 0, 0), 3);
  text->SetTextColor(ColorPt::New(0.5), 1);
  text->SetFontSize(14);
  text->SetQuaddingFormat(2);
  // With two points only, reading repeats the end for the third: 1 2, then 5 6 twice. Setting the
  // line also makes the intent a callout, without a call for it.
  text->SetCalloutLinePoints(p1, p3);
  text->SetEndingStyle(LineEndingStyle::e_OpenArrow);

  text = SaveAndFind(text);
  EXPECT_EQ(text->GetDefaultAppearance(), "1 0 0 rg /Gr\u00F6\u00DFe 14 Tf");
  EXPECT_EQ(text->GetLineColorCompNum(), 3);
  EXPECT_EQ(text->GetLineColor()->GetComponent(0), 1);
  EXPECT_EQ(text->GetTextColorCompNum(), 1);
  EXPECT_EQ(text->GetTextColor()->GetComponent(0), 0.5);
  EXPECT_EQ(text->GetFontSize(), 14);
  EXPECT_EQ(text->GetQuaddingFormat(), 2);
  text->GetCalloutLinePoints(p1, p2, p3);
  EXPECT_EQ(ToText(p1) + ", " + ToText(p2) + ", " + ToText(p3), "1 2 0 0, 5 6 0 0, 5 6 0 0");
  EXPECT_EQ(text->GetIntentName(), FreeTextIntentName::e_FreeTextCallout);
  EXPECT_EQ(text->GetEndingStyle(), LineEndingStyle::e_OpenArrow);

  // The points now hold 1 2, 5 6 and 5 6 from the last reading, so the middle one becomes 1 2.
  text->SetCalloutLinePoints(p3, p1, p2);
  text->GetCalloutLinePoints(p1, p2, p3);
  EXPECT_EQ(ToText(p2), "1 2 0 0");
  text->SetEndingStyle("Butt");
  EXPECT_EQ(text->GetEndingStyle(), LineEndingStyle::e_Butt);
  text->SetIntentName();
  EXPECT_EQ(text->GetIntentName(), FreeTextIntentName::e_FreeText);
  EXPECT_EQ(GetFailure([&] { text->SetTextColor(ColorPt::New(), 5); }), E_INVALIDARG);
}

TEST_F(SubtypesTest, IconsAndSymbolsAreKept) {
  Ref<RubberStamp> stamp = Create<RubberStamp>();
  EXPECT_EQ(stamp->GetIconName(), "Draft");
  stamp = SaveAndFind(Create<RubberStamp>(RubberStampIcon::e_Sold));
  EXPECT_EQ(stamp->GetIcon(), RubberStampIcon::e_Sold);
  // Names and enumeration values are two ways to the same entry, so an icon set by name is found
  // as a value.
  stamp->SetIcon("TopSecret");
  EXPECT_EQ(stamp->GetIcon(), RubberStampIcon::e_TopSecret);
  stamp->SetIcon();
  EXPECT_EQ(stamp->GetIcon(), RubberStampIcon::e_Draft);

  Ref<Caret> caret = Create<Caret>();
  EXPECT_EQ(caret->GetSymbol(), "None");
  caret->SetSymbol("P");
  EXPECT_EQ(SaveAndFind(caret)->GetSymbol(), "P");
}

TEST_F(SubtypesTest, AttachmentsKeepWhatIsSet) {
  const flx::Scratch scratch;
  const std::string path = scratch.Write("Caf\u00E9.txt", "Coffee");
  // The path also becomes the contents, and the file itself is stored in the document, so the
  // reopened copy can export it.
  Ref<FileAttachment> attachment = SaveAndFind(Create<FileAttachment>(path, "Tag"));
  EXPECT_EQ(attachment->GetIcon(), FileAttachmentIcon::e_Tag);
  EXPECT_EQ(attachment->GetContents(), path);
  EXPECT_EQ(attachment->GetFileSpec()->GetFilePath(), path);
  EXPECT_TRUE(attachment->Export(scratch.Path("copy")));
  EXPECT_EQ(scratch.Read("copy"), "Coffee");
  attachment->SetIcon();
  EXPECT_EQ(attachment->GetIconName(), "PushPin");
  attachment->SetIconName("Cup");
  EXPECT_EQ(attachment->GetIcon(), FileAttachmentIcon::e_Unknown);

  // Fetched before its entry is erased, so that it can be put back. In between, the file
  // specification isn't valid and Export returns false without throwing.
  const Ref<FileSpec> file = attachment->GetFileSpec();
  attachment->GetSDFObj()->Erase("FS");
  EXPECT_FALSE(attachment->GetFileSpec()->IsValid());
  EXPECT_FALSE(attachment->Export(scratch.Path("other")));
  attachment->SetFileSpec(file);
  EXPECT_TRUE(attachment->Export(scratch.Path("other")));

  const Ref<SDF::SDFDoc> objects = SDF::SDFDoc::New(doc);
  // A file that can't be read must fail before any object is made, or the document would grow by
  // useless ones.
  const std::uint32_t object_count = objects->GetXRefSize();
  EXPECT_NE(GetFailure([&] { Create<FileAttachment>(scratch.Path("missing")); }), S_OK);
  EXPECT_EQ(objects->GetXRefSize(), object_count);
}

TEST_F(SubtypesTest, SoundsAndMoviesKeepWhatIsSet) {
  Ref<Sound> sound = Create<Sound>();
  EXPECT_EQ(sound->GetIcon(), SoundIcon::e_Speaker);
  EXPECT_EQ(sound->GetSoundStream(), nullptr);
  sound->SetSoundStream(doc->GetPage(2)->GetSDFObj());
  sound->SetIcon(SoundIcon::e_Mic);
  sound = SaveAndFind(sound);
  EXPECT_TRUE(Page::New(sound->GetSoundStream())->IsValid());
  EXPECT_EQ(sound->GetIconName(), "Mic");
  sound->SetIcon("Bell");
  EXPECT_EQ(sound->GetIcon(), SoundIcon::e_Unknown);
  // The speaker is what a new sound is given, not what reading falls back on: without the entry
  // the name is empty.
  sound->GetSDFObj()->Erase("Name");
  EXPECT_EQ(sound->GetIconName(), "");

  Ref<Movie> movie = Create<Movie>();
  EXPECT_FALSE(movie->IsToBePlayed());
  movie->SetTitle("Фильм");
  movie->SetToBePlayed(true);
  movie = SaveAndFind(movie);
  EXPECT_EQ(movie->GetTitle(), "Фильм");
  EXPECT_TRUE(movie->IsToBePlayed());
}

}  // namespace
}  // namespace folivex::PDF::Annots
