#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Forms/FormPage.h"
#include "PDF/Navigation/Action.h"

namespace flx::PDF {
namespace {

using testing::StartsWith;

// --- Text and choice fields

TEST(TextAppearance, HasBackgroundAndBorder) {
  const struct {
    const char* border;
    // On the edge, and in the band inside it at the left and at the right.
    RGB edge, left, right;
  } cases[] = {
      {"/W 2", red, blue, blue},
      {"/W 0", blue, blue, blue},
      {"/W 2 /S /U", blue, blue, blue},
      {"/W 2 /S /B", red, white, {192, 192, 192}},
      {"/W 2 /S /I", red, {128, 128, 128}, {192, 192, 192}},
  };
  for (const auto& c : cases) {
    FormPage page(std::string("/FT /Tx /MK << /BG [0 0 1] /BC [1 0 0] >> /BS << ") + c.border + " >>");
    page.Refresh();
    EXPECT_EQ(page.At(0, 20), c.edge) << c.border;
    EXPECT_EQ(page.At(2, 20), c.left) << c.border;
    EXPECT_EQ(page.At(37, 20), c.right) << c.border;
  }
}

TEST(TextAppearance, ReplacesOnlyTheOldText) {
  const std::string box = "1 0 0 rg 30 30 10 10 re f ", old = "BT /C 10 Tf (old) Tj ET ";
  const struct {
    std::string content;
    RGB corner;
    const char *runs = "new@1,16.5", *bbox = "[0 0 40 40]";
  } cases[] = {
      {box + "/Tx BMC " + old + "EMC", red},
      {"/Tx BMC /Inner BMC EMC " + old + "EMC " + box, red},
      {"/Tx BMC 1 0 0 1 30 0 cm EMC 1 0 0 rg 0 30 10 10 re f", red},
      {"1 0 0 1 5 5 cm " + box + "/Tx BMC EMC /Tx BMC " + old + "EMC", red},
      {box + "/Tx BMC EMC " + old, red, "new@1,16.5 old@0,0"},
      {box + "2 0 0 2 0 0 cm " + old, red},
      {"/Tx BMC q 2 0 0 2 0 0 cm " + old + "EMC Q " + box, red},
      {"/Tx BMC " + old + "EMC", white},
      // As browsers draw the border.
      {"/Tx BMC " + box + old + "EMC", blue},
      {box + "/X Do", blue},
      {box + "/Tx BMC " + old, blue},
      {box + "/Tx BMC EMC /Missing Do", blue},
      {box + "/Tx BMC EMC", blue, "new@1,16.5", "[5 5 45 45]"},
      {box + "/Tx BMC EMC", blue, "new@1,16.5", "[0 0 40 41]"},
  };
  for (const auto& c : cases) {
    FormPage page("/FT /Tx /V (new) /MK << /BG [0 0 1] >> /AP << /N 6 0 R >>");
    page.AddStream(6, std::string("/Resources << /XObject << /X 7 0 R >> >> /BBox ") + c.bbox, c.content);
    page.AddStream(7, "/Subtype /Form /BBox [0 0 40 40]", old);
    EXPECT_EQ(page.Refresh().Refresh().GetRuns(), c.runs) << c.content;
    EXPECT_EQ(page.At(37, 37), c.corner) << c.content;
  }
}

TEST(TextAppearance, TurnsWithWidgetOrPage) {
  const struct {
    const char *looks, *page, *matrix, *bbox, *runs;
  } cases[] = {
      {"/R 90", "", "[0 1 -1 0 20 0]", "[0 0 20 100]", "a@1,46.5"},
      {"/R -90", "/Rotate 90", "[0 -1 1 0 0 100]", "[0 0 20 100]", "a@1,46.5"},
      {"/R 45", "", "[1 0 0 1 0 0]", "[0 0 100 20]", "a@1,6.5"},
      {"", "/Rotate 90", "[1 0 0 1 0 0]", "[0 0 100 20]", "a@53.5,1"},
  };
  for (const auto& c : cases) {
    FormPage page(std::string("/FT /Tx /V (a) /Rect [0 0 100 20] /MK << ") + c.looks + " >>", "", c.page);
    EXPECT_EQ(page.Refresh().Refresh().GetRuns(), c.runs) << c.looks;
    EXPECT_EQ(SDF::WriteText(*page.GetAppearance()->FindObj(SDF::e_Matrix)), c.matrix);
    EXPECT_EQ(SDF::WriteText(*page.GetAppearance()->FindObj(SDF::e_BBox)), c.bbox);
  }
}

TEST(TextAppearance, IsNotSharedAfterwards) {
  FormPage page("/FT /Tx /V (a) /AP 7 0 R");
  page.Add(6, "<< /Subtype /Widget /AP 7 0 R >>").Add(7, "<< /N 8 0 R >>");
  page.AddStream(8, "/BBox [0 0 40 40]", "/Tx BMC EMC");
  EXPECT_THAT(page.Refresh().GetRuns(), StartsWith("a@"));
  EXPECT_EQ(page.GetRuns(6), "");
}

// --- Buttons

TEST(ButtonAppearance, CentersTheCaption) {
  FormPage page("/FT /Btn /Ff 65536 /Rect [0 0 201 21] /MK << /CA (R\\351) /BC [1 0 0] >>");
  EXPECT_EQ(page.Refresh().GetRuns(), "R\u00E9@91.2,5.26");
  EXPECT_NEAR(page.size, 14.555, 0.001);
  EXPECT_EQ(page.At(0, 10), red);
}

TEST(ButtonAppearance, KeepsWhatItCannotDraw) {
  for (const char* looks : {"", "/CA (a) /I 6 0 R /TP 1"}) {
    FormPage page(std::string("/FT /Btn /Ff 65536 /AP << /N 6 0 R >> /MK << ") + looks + " >>");
    page.AddStream(6, "", "");
    EXPECT_EQ(page.Refresh().GetAppearance(), page.GetObj(6)) << looks;
  }
}

TEST(ButtonAppearance, ShowsTheState) {
  const struct {
    const char *entries, *state;
  } cases[] = {
      {"", "/Off"},
      {"/V /Choice", "/Choice"},
      {"/AS /1", "/1"},
      {"/AS /Off /V /Yes", "/Off"},
      {"/AS /Off /AP << /N 6 0 R >>", "/Off"},
      {"/AS /Yes /V (On) /AP << /N << /On 6 0 R >> >>", "/On"},
      {"/Ff 32768 /V /a /AP << /N << /a 6 0 R >> >>", "/a"},
      {"/Ff 32768 /V /b /AP << /N << /a 6 0 R >> >>", "/Off"},
  };
  for (const auto& c : cases) {
    FormPage page(std::string("/FT /Btn /MK << /CA (n) >> ") + c.entries);
    page.AddStream(6, "/BBox [0 0 40 40]", "10 10 19.5 19.5 re f");
    EXPECT_EQ(page.Refresh().GetEntry(5, "AS"), c.state) << c.entries;
    EXPECT_NEAR(page.GetInk(), c.state == std::string("/Off") ? 0 : 19.5 * 19.5, 25) << c.entries;
  }
}

TEST(ButtonAppearance, KeepsThePicturesOfStatesUntilTheLooksChange) {
  FormPage page("/FT /Btn /AS /On /MK << /BC [1 0 0] >> /AP << /N << /On 6 0 R >> >>");
  page.AddStream(6, "/BBox [0 0 40 40]", "1 1 38 38 re S");
  EXPECT_EQ(page.Refresh().GetEntry(5, "AP"), "<</N<</On 6 0 R>>>>");
  // Only what is missing is drawn.
  page.GetObj(5)->PutName("AS", "Off");
  EXPECT_TRUE(page.Refresh().GetAppearance());
  EXPECT_EQ(Annot(page.GetObj(5)).GetAppearance(Annot::e_normal, "On"), page.GetObj(6));

  Annots::Widget(page.GetObj(5)).SetBorderColor(ColorPt(0, 0, 1), 3);
  EXPECT_EQ(page.Refresh().At(0, 20), blue);
  const std::string drawn = page.GetEntry(5, "AP");
  EXPECT_EQ(page.Refresh().GetEntry(5, "AP"), drawn);
}

TEST(ButtonAppearance, KeepsOnlyPicturesThatCanBePlaced) {
  const std::pair<const char*, bool> cases[] = {
      {"/BBox [0 0 10 10]", true}, {"/BBox [0 0 40 20]", true}, {"", false},
      {"/BBox [0 0 0 0]", false},  {"/BBox [0 0]", false},
  };
  for (const auto& [box, stays] : cases) {
    for (const bool form_asks : {false, true}) {
      FormPage page("/FT /Btn /AS /On /AP << /N << /On 6 0 R >> >>", "/NeedAppearances true");
      page.AddStream(6, box, "1 1 38 38 re S");
      form_asks ? (void)page.GetDoc().InitSecurityHandler() : (void)page.Refresh();
      EXPECT_EQ(page.GetAppearance() == page.GetObj(6), stays) << box << form_asks;
    }
  }
}

TEST(ButtonAppearance, IsDrawnForPagesThatLackIt) {
  // The point of the tick is at the bottom, and turns counter-clockwise.
  EXPECT_EQ(FormPage("/FT /Btn /AS /1").At(20, 9), black);
  EXPECT_EQ(FormPage("/FT /Btn /V /1 /MK << /R 90 >>").At(31, 20), black);
  EXPECT_EQ(FormPage("/FT /Btn /AS /Off").GetInk(), 0);
}

// --- Whole forms

TEST(Form, GetsTheAppearancesItAsksFor) {
  const struct {
    const char *other_field, *catalog, *flag_afterwards;
    bool is_drawn;
  } cases[] = {
      {"/T (bare) /FT /Tx", "", "false", true},
      {"/T (unsigned) /FT /Sig", "", "false", true},
      {"/T (damaged) /FT /Tx /Subtype /Widget /Rect [0 0 9 9] /MK << /R (x) >>", "", "true", true},
      {"/T (signed) /FT /Sig /V << >>", "", "true", false},
      {"", "/Perms << /UR3 << >> >>", "true", false},
  };
  for (const auto& c : cases) {
    FormPage page("/FT /Tx /V (a)", "", "", std::string("/AcroForm 7 0 R ") + c.catalog);
    page.Add(6, std::string("<< ") + c.other_field + " >>");
    page.Add(7, "<< /Fields [6 0 R 5 0 R] /NeedAppearances true /XFA [] >>");
    EXPECT_TRUE(page.GetDoc().InitSecurityHandler());
    EXPECT_EQ(page.GetAppearance() != nullptr, c.is_drawn) << c.other_field;
    EXPECT_EQ(page.GetEntry(7, "NeedAppearances"), c.flag_afterwards) << c.other_field;
    EXPECT_EQ(page.GetEntry(7, "XFA"), "[]");
  }
}

TEST(Form, LosesItsXFAUnlessThatIsAllItHas) {
  for (const bool is_dynamic : {false, true}) {
    FormPage page("/FT /Tx", "/XFA []", "", is_dynamic ? "/NeedsRendering true" : "");
    EXPECT_EQ(page.Refresh().GetObj(1)->FindObj(SDF::e_AcroForm)->FindObj(SDF::e_XFA) != nullptr, is_dynamic);
  }
}

TEST(Form, IsReset) {
  const struct {
    const char *action, *text, *state;
  } cases[] = {
      {"", "(default)", "/Off"},
      {"/Fields [(group)]", "(default)", "/On"},
      {"/Fields [(group)] /Flags 1", "(typed)", "/Off"},
      {"/Fields [7 0 R (gro)] /Flags 2", "(typed)", "/Off"},
  };
  for (const auto& c : cases) {
    FormPage page("/Parent 6 0 R /FT /Tx /V (typed) /DV (default)", "/Fields [6 0 R 7 0 R 8 0 R << >>]");
    page.Add(6, "<< /T (group) /Kids [5 0 R] >>").Add(8, "<< /T (signature) /FT /Sig /V << >> >>");
    page.Add(7, "<< /T (box) /FT /Btn /Subtype /Widget /V /On /AS /On /AP << /N << /On 4 0 R >> >> >>");
    page.Add(9, std::string("<< /S /ResetForm ") + c.action + " >>");
    Action(page.GetObj(9)).Execute();
    EXPECT_EQ(page.GetEntry(5, "V"), c.text) << c.action;
    if (c.text[1] == 'd') {
      EXPECT_THAT(page.GetRuns(), StartsWith("default@"));
    }
    EXPECT_EQ(page.GetEntry(7, "AS"), c.state) << c.action;
    EXPECT_EQ(page.GetEntry(7, "AP"), "<</N<</On 4 0 R>>>>");
    EXPECT_EQ(page.GetEntry(8, "V"), "<<>>");
  }
}

TEST(Form, IsFlattened) {
  for (const bool widgets_only : {false, true}) {
    FormPage page("/FT /Tx /V (a) /MK << /BG [1 0 0] >> /AP << /N 4 0 R >>", "/NeedAppearances true",
                  "/Annots [5 0 R 6 0 R << /Subtype /Square /F 2 >> null 8 0 R 9 0 R]");
    page.Add(6, "<< /Subtype /Square /Rect [30 30 40 40] /AP << /N 7 0 R >> >>");
    page.AddStream(7, "/BBox [0 0 1 1]", "0 0 1 rg 0 0 1 1 re f");
    page.Add(8, "<< /Subtype /Link /Rect [50 50 60 60] >>");
    page.Add(9, "<< /Subtype /Widget /FT /Btn /Rect [0 30 10 40] /AS /On /AP << /N << /On 7 0 R >> >> >>");
    IMPL_FLX_PDFDocFlattenAnnotations(page.GetDoc().GetSDFDoc(), widgets_only);
    EXPECT_EQ(page.GetEntry(3, "Annots"), widgets_only ? "[6 0 R 8 0 R]" : "[8 0 R]");
    EXPECT_EQ(page.GetEntry(1, "AcroForm"), "none");
    EXPECT_EQ(page.At(25, 35), red);
    EXPECT_EQ(page.At(35, 35), blue);
    // Its own artwork.
    EXPECT_EQ(page.At(5, 35), blue);
  }
}

}  // namespace
}  // namespace flx::PDF
