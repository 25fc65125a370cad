#include "PDF/Annots/Annot.h"

#include <functional>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Annots/Markup.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Notes/RubberStamp.h"
#include "PDF/Annots/Notes/Text.h"
#include "PDF/Annots/TextMarkup/Redaction.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/SmallDoc.h"
#include "PDF/TestDoc.h"
#include "SDF/Dict.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

TEST(Annot, TellsItsType) {
  const struct {
    const char* subtype;
    Annot::Type type;
  } cases[] = {{"Text", Annot::e_Text},
               {"3D", Annot::e_3D},
               {"RichMedia", Annot::e_RichMedia},
               {"Widget", Annot::e_Widget},
               {"Foo", Annot::e_Unknown}};
  for (const auto& c : cases) {
    SDF::Dict dict;
    dict.PutName(SDF::e_Subtype, c.subtype);
    EXPECT_EQ(Annot(&dict).GetType(), c.type) << c.subtype;
  }
  SDF::Dict dict;
  EXPECT_EQ(Annot(&dict).GetType(), Annot::e_Unknown);
  dict.PutString(SDF::e_URI, "a");
  EXPECT_EQ(Annot(&dict).GetType(), Annot::e_Link);
}

TEST(Annot, KeepsItsRectangleNormalised) {
  SDF::Dict dict;
  Annot annot(&dict);
  EXPECT_EQ(annot.GetRect().x2, -1);
  dict.PutRect(SDF::e_Rect, 10, 20, 5, 8);
  Rect rect = annot.GetRect();
  EXPECT_TRUE(rect.x1 == 5 && rect.y1 == 8 && rect.x2 == 10 && rect.y2 == 20);
  annot.SetRect(Rect(3, 4, 1, 2));
  EXPECT_EQ(SDF::WriteText(dict), "<</Rect[1 2 3 4]>>");
}

TEST(Annot, SetsFlags) {
  SDF::Dict dict;
  Annot annot(&dict);
  EXPECT_FALSE(annot.GetFlag(Annot::e_print));
  annot.SetFlag(Annot::e_print, true);
  annot.SetFlag(Annot::e_locked_contents, true);
  annot.SetFlag(Annot::e_hidden, false);
  EXPECT_TRUE(annot.GetFlag(Annot::e_print));
  EXPECT_EQ(SDF::WriteText(dict), "<</F 516>>");
  annot.SetFlag(Annot::e_print, false);
  EXPECT_EQ(SDF::WriteText(dict), "<</F 512>>");
  EXPECT_THROW((void)annot.GetFlag(static_cast<Annot::Flag>(10)), Common::Exception);
  EXPECT_THROW((void)Annot().GetFlag(Annot::e_print), Common::Exception);
}

TEST(Annot, IsCreatedPrintableAndDated) {
  SmallDoc doc;
  const Annot square = Annot::Create(doc.GetDoc(), Annot::e_Square, Rect(3, 4, 1, 2));
  EXPECT_THAT(SDF::WriteText(*square.GetSDFObj()->GetDirect()),
              testing::MatchesRegex("<</CreationDate.D:.*/F 4/M.D:.*/Rect.1 2 3 4./Subtype/Square>>"));
  const Annots::Popup popup = Annots::Popup::Create(doc.GetDoc(), Rect());
  EXPECT_FALSE(popup.GetFlag(Annot::e_print) || popup.GetSDFObj()->FindObj(SDF::e_CreationDate));
}

TEST(Annot, ReadsBorders) {
  using Style = Annot::BorderStyle;
  const struct {
    const char* entries;
    Style::Style style;
    double width;
    std::vector<double> dash, drawn_dash;
  } cases[] = {
      {"", Style::e_solid, 1, {}, {}},
      {"/Border [3 4 2 [3 2]]", Style::e_solid, 2, {3, 2}, {3, 2}},
      {"/Border [0 0 2 5]", Style::e_solid, 0, {}, {}},
      {"/Border [0 0 2] /BS << /S /U /D [3] >>", Style::e_underline, 1, {3}, {}},
      {"/BS << /S /D /W 4 /D [0 0] >>", Style::e_dashed, 4, {0, 0}, {}},
  };
  for (const auto& c : cases) {
    SmallDoc doc(std::string("<<") + c.entries + ">>");
    Annot annot(doc.GetObj());
    EXPECT_EQ(Annots::GetDrawnDashes(annot), c.drawn_dash) << c.entries;
    for (int round = 0; round < 2; ++round) {
      const Style border = annot.GetBorderStyle();
      EXPECT_EQ(std::tie(border.style, border.width, border.dash), std::tie(c.style, c.width, c.dash))
          << c.entries;
      annot.SetBorderStyle(border);
    }
  }
}

TEST(Annot, ChoosesAnAppearance) {
  const struct {
    const char *entries, *name;
    std::uint32_t stream;
  } cases[] = {{"/AP << /N 3 0 R >>", nullptr, 3},
               {"/AP << /N 3 0 R >>", "On", 0},
               {"/AP << /N << /1 3 0 R /Off 4 0 R >> >> /AS /1", nullptr, 3},
               {"/AP << /N << /1 3 0 R /Off 4 0 R >> >> /AS /1", "Off", 4},
               {"/AP << /N << /1 3 0 R /Off 4 0 R >> >>", nullptr, 4},
               {"/AP << /N << /1 3 0 R >> >> /AS /Off", nullptr, 0}};
  for (const auto& c : cases) {
    SmallDoc doc(std::string("<<") + c.entries + ">>");
    const SDF::Obj* const stream =
        Annot(doc.AddStream(3, "", "").AddStream(4, "", "").GetObj()).GetAppearance(Annot::e_normal, c.name);
    EXPECT_EQ(stream ? stream->GetObjNum() : 0, c.stream) << c.entries;
  }
}

TEST(Annot, SetsAndRemovesAppearances) {
  SmallDoc doc("<< >>");
  Annot annot(doc.AddStream(3, "", "").GetObj());
  annot.SetAppearance(doc.GetObj(3), Annot::e_normal, "On");
  annot.SetAppearance(doc.GetObj(3), Annot::e_down);
  annot.RemoveAppearance(Annot::e_down, "On");
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()), "<</AP<</D 3 0 R/N<</On 3 0 R>>>>>>");
  annot.RemoveAppearance(Annot::e_down);
  annot.RemoveAppearance();
  EXPECT_EQ(doc.GetObj()->Size(), 0u);
}

TEST(Annot, ChangesOnlyItsOwnColour) {
  SmallDoc doc("<< /C 3 0 R >>");
  Annot annot(doc.Add(3, "[0.5]").GetObj());
  EXPECT_EQ(annot.GetColorAsRGB()[2], 0.5);
  annot.SetColor(ColorPt(1, 0, 0, 1), 6);
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()), "<</C[1 0 0 1 0 0]>>");
  EXPECT_EQ(annot.GetColor().Count(), 6);
  EXPECT_EQ(doc.GetObj(3)->Size(), 1u);
}

TEST(Annot, APopupHasTheContentsOfItsParent) {
  SmallDoc doc("<< /Subtype /Popup /Parent 3 0 R /Contents (own) >>");
  doc.Add(3, "<< /Subtype /Text /Contents (note) >>")
      .Add(4, "<< /Subtype /Popup /Parent 4 0 R /Contents (loop) >>");
  EXPECT_EQ(Annot(doc.GetObj()).GetContents(), UString(u"note"));
  EXPECT_EQ(Annot(doc.GetObj(4)).GetContents(), UString(u"loop"));
}

TEST(Annot, NamesTheOperationThatFailed) {
  SmallDoc doc("<< /Subtype /Highlight /Rect [0 0 9 9] /QuadPoints [0 0 9 0 0 9 9 9] >>");
  const struct {
    std::function<void()> call;
    const char *function, *condition;
  } cases[] = {
      {[] { Annots::Markup().GetTitle(); }, "Markup::GetTitle", "this->IsValid()"},
      {[] { Annots::Widget().GetRotation(); }, "annotdetail::GetMKDict", "an_obj && an_obj->IsDict()"},
      {[&] { Annots::Highlight(doc.GetObj()).GetQuadPoint(1); }, "TextMarkup::GetQuadPoint", "false"},
      {[&] { Annots::Redaction(doc.GetObj()).GetQuadPoint(-1); }, "Redaction::GetQuadPoint", "false"},
  };
  for (const auto& c : cases) {
    try {
      c.call();
      ADD_FAILURE() << c.function;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetFunction(), std::string("flx::PDF::Annots::") + c.function);
      EXPECT_EQ(e.GetCondition(), c.condition);
    }
  }
}

TEST(Markup, TakesItsContentRectangleAlong) {
  SmallDoc doc("<< /Subtype /Text /Rect [0 0 100 50] /RD [5 10 15 20] >>");
  Annots::Markup markup(doc.GetObj());
  EXPECT_TRUE(markup.GetContentRect().IsEqual(Rect(5, 10, 85, 30)));
  markup.Resize(Rect(210, 100, 10, 0));
  EXPECT_TRUE(markup.GetContentRect().IsEqual(Rect(20, 20, 180, 60)));
  markup.ExpandRect(Rect(0, -5, 1, 1));
  EXPECT_TRUE(markup.GetContentRect().IsEqual(Rect(20, 20, 180, 60)));
  markup.SetContentRect(Rect(-10, 0, 50, 50));
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()),
            "<</RD[0 5 160 50]/Rect[-10 -5 210 100]/Subtype/Text>>");
}

TEST(Widget, GettersWriteNothing) {
  SmallDoc doc("<< /H /Push >>");
  Annots::Widget widget(doc.GetObj());
  EXPECT_EQ(widget.GetHighlightingMode(), Annots::Widget::e_invert);
  EXPECT_EQ(widget.GetIconScaleType(), Annots::Widget::e_proportional);
  EXPECT_EQ(widget.GetIconHorizontalLeftover(), 0.5);
  EXPECT_EQ(widget.GetBorderColorCompNum(), 0);
  EXPECT_FALSE(doc.GetDoc().IsModified());
  widget.SetIconVerticalLeftover(1);
  widget.SetIconScaleCondition(Annots::Widget::e_when_smaller);
  widget.SetBackgroundColor(ColorPt(), 0);
  EXPECT_EQ(SDF::WriteText(*doc.GetObj()->GetDirect()), "<</H/Push/MK<</BG[]/IF<</A[0.5 1]/SW/S>>>>>>");
}

TEST(Annot, StandsUprightOnATurnedPage) {
  PDFDoc doc;
  const Page page = doc.PageCreate();
  page.SetRotation(Page::e_90);
  doc.PagePushBack(page);
  Annots::FreeText note = Annots::FreeText::Create(doc.GetSDFDoc(), Rect(10, 10, 110, 60));
  note.SetContents(UString(u"typed"));
  Annots::RubberStamp stamp = Annots::RubberStamp::Create(doc.GetSDFDoc(), Rect(10, 80, 110, 120));
  for (Annot* const annot : std::initializer_list<Annot*>{&note, &stamp}) {
    annot->RefreshAppearance();
    const std::string without_page = GetContentText(annot->GetAppearance());
    page.AnnotPushBack(*annot);
    const std::string on_page = GetContentText(annot->GetAppearance());
    EXPECT_NE(on_page, without_page);
    annot->RefreshAppearance();
    EXPECT_EQ(GetContentText(annot->GetAppearance()), on_page);
  }
  // Viewers keep an icon upright themselves.
  Annots::Text icon = Annots::Text::Create(doc.GetSDFDoc(), Rect(10, 130, 30, 150), UString());
  icon.RefreshAppearance();
  const std::string without_page = GetContentText(icon.GetAppearance());
  page.AnnotPushBack(icon);
  EXPECT_EQ(GetContentText(icon.GetAppearance()), without_page);
  // The app's own picture stays.
  stamp = Annots::RubberStamp::Create(doc.GetSDFDoc(), Rect(10, 80, 110, 120));
  stamp.RefreshAppearance();
  SDF::Obj* const picture = doc.GetSDFDoc().CreateIndirectStream({});
  stamp.SetAppearance(picture);
  page.AnnotPushBack(stamp);
  EXPECT_EQ(GetContentText(stamp.GetAppearance()), "");
}

TEST(TempAnnot, HasWhatItInheritsAndNothingOfTheRest) {
  const PDFDoc doc =
      MakeDoc({"<< /Pages 2 0 R /AcroForm << /DA (/F 9 Tf) /DR << /Font << /F 6 0 R /G << >> >> >> >> >>",
               "<< /Type /Pages /Kids [3 0 R] /Count 1 /Rotate 90 >>", "<< /Type /Page /Parent 2 0 R >>",
               "<< /Subtype /Widget /P 3 0 R /Parent 5 0 R /A << /D [3 0 R] >> >>",
               "<< /FT /Tx /V (value) /DV << /Data 1 0 R >> /Kids [4 0 R] >>", "<< /Type /Font >>"});
  const PDFDoc temp;
  const auto copy = [&] {
    return Annots::CreateTempAnnot(&temp.GetSDFDoc(), Annot(doc.GetSDFDoc().GetObj(4)));
  };
  const Annot first = copy(), second = copy();
  const auto font = [](const Annot& annot) {
    return annot.GetSDFObj()->FindObj("DR")->FindObj("Font")->FindObj("F");
  };
  EXPECT_EQ(font(first), font(second));
  EXPECT_EQ(first.GetPageRotation(), Page::e_90);
  EXPECT_EQ(Field(first.GetSDFObj()).GetValueAsString(), UString(u"value"));
  EXPECT_FALSE(first.GetSDFObj()->FindObj("DV") || first.GetSDFObj()->FindObj("Parent"));
  EXPECT_TRUE(first.GetSDFObj()->FindObj("A")->FindObj("D")->GetAt(0)->IsNull());
}

}  // namespace
}  // namespace flx::PDF
