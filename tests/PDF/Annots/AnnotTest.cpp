#include "PDF/Annots/Annot.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Base/Rect.h"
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

}  // namespace
}  // namespace flx::PDF
