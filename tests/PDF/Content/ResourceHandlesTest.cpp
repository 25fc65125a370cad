/*
 * Checks the handles that read resources, patterns, soft masks and form groups straight from PDF
 * objects. The dictionaries are deliberately incomplete or hold values of the wrong type, so the
 * expectations settle when a handle throws, when it reports failure and when it falls back to a
 * default.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/FormXObj.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using testing::HasSubstr;
using testing::ThrowsMessage;

// Levels count from 0 at the first one pushed, and the search runs from the last one back. Both is
// therefore 3 from level 1 and hides the 1 in level 0, while Outer is found in level 0. The string
// and the null pointer pushed last hold no resources and are passed over. A failed Find sets the
// level to -1.
TEST(ContentResources, SearchesFromTheInnermostLevel) {
  SmallDoc doc("<< /Pattern << /Both 1 /Outer 2 >> >>");
  doc.AddStream(3, "/Pattern << /Both 3 >> /Font 7", "").Add(4, "(no resources)");
  ContentResources resources(&doc.GetDoc());
  for (SDF::Obj* const level : {doc.GetObj(2), doc.GetObj(3), doc.GetObj(4)}) resources.Push(level);
  resources.Push(nullptr);
  int level = 0;
  EXPECT_EQ(resources.GetResource(SDF::e_Pattern, "Both", &level)->GetNumber(), 3);
  EXPECT_EQ(level, 1);
  EXPECT_EQ(resources.GetResource(SDF::e_Pattern, "Outer", &level)->GetNumber(), 2);
  EXPECT_EQ(level, 0);
  EXPECT_EQ(resources.Find(SDF::e_ColorSpace, "Both", &level), nullptr);
  EXPECT_EQ(level, -1);
  EXPECT_THAT([&] { resources.GetResource(SDF::e_XObject, "Both"); },
              ThrowsMessage<Common::Exception>("Missing resource"));

  // No pushed level has an F1, as the only /Font entry is the number 7. The font comes by way of
  // the document given to the constructor, and without a document the same call throws.
  EXPECT_STREQ(resources.GetFont("F1")->FindObj("BaseFont")->GetName(), "Helvetica");
  EXPECT_THAT([] { ContentResources().GetFont("F1"); }, ThrowsMessage<Common::Exception>("Missing resource"));
}

// TilingType counts from 1 in the file but from 0 in the result, so 2 gives 1, and the unknown 7
// falls back to 0. A tiling_type of -1 marks the patterns that are not tilings.
TEST(PatternColor, TellsItsKind) {
  const struct {
    const char* dict;
    int type, tiling_type;
  } cases[] = {
      {"<< /PatternType 1 /PaintType 2 /TilingType 2 >>", 0, 1},
      {"<< /PatternType 1 /PaintType 1.5 /TilingType 3 >>", 1, 2},
      {"<< /PatternType 1 /PaintType 1 /TilingType 7 >>", 1, 0},
      {"<< /PatternType 2 >>", 2, -1},
      {"<< /PatternType 1 /PaintType 3 >>", 3, -1},
      {"<< >>", 3, -1},
  };
  for (const auto& c : cases) {
    SmallDoc doc(c.dict);
    const PatternColor pattern(doc.GetObj());
    EXPECT_EQ(pattern.GetType(), c.type) << c.dict;
    if (c.tiling_type >= 0) {
      EXPECT_EQ(pattern.GetTilingType(), c.tiling_type) << c.dict;
      EXPECT_THAT([&] { pattern.GetShading(); },
                  ThrowsMessage<Common::Exception>("GetShading() can't be applied to this type of pattern."));
    } else {
      EXPECT_THAT([&] { pattern.GetXStep(); },
                  ThrowsMessage<Common::Exception>("GetXStep() can't be applied to this type of pattern."));
    }
  }
  EXPECT_TRUE(PatternColor().GetMatrix().IsIdentity());
  // A missing PaintType throws, whereas the unknown value 3 above just gives type 3. The temporary
  // document lives until the end of the full expression, so IsValid() must be called within it.
  EXPECT_THAT([] { PatternColor(SmallDoc("<< /PatternType 1 >>").GetObj()).IsValid(); },
              ThrowsMessage<Common::Exception>(HasSubstr("does not contain required key")));
}

TEST(SoftMask, NeedsASubtypeAndAGroup) {
  SmallDoc doc("<< /S /Luminosity /G 6 0 R /BC [0.5] >>");
  doc.Add(3, "<< /S /Alpha /G 7 0 R >>").Add(4, "<< /G 6 0 R >>").Add(5, "/None");
  doc.AddStream(6, "/Group << /CS /DeviceRGB >> /Matrix [2 0 0 2 0 0]", "").AddStream(7, "", "");
  // Object 3 fails because its stream 7 has no /Group, object 4 because it has no /S, and object 5
  // because it is a name and no dictionary.
  for (const unsigned obj_num : {3, 4, 5}) EXPECT_FALSE(SoftMask(doc.GetObj(obj_num)).IsValid()) << obj_num;

  const SoftMask mask(doc.GetObj());
  EXPECT_FALSE(mask.IsAlpha());
  EXPECT_EQ(mask.GetMatrix().m_a, 2);
  Rect box;
  EXPECT_FALSE(mask.GetBBox(box));
  // /BC has one number but the group's DeviceRGB needs three, so the result is black and not 0.5.
  // Starting from 1 proves that the call wrote it.
  ColorPt backdrop(1, 1, 1);
  EXPECT_TRUE(mask.GetBackdropColor(backdrop));
  EXPECT_EQ(backdrop, ColorPt(0, 0, 0));
}

TEST(FormXObj, DescribesItsGroup) {
  const struct {
    const char* entries;
    bool has_box, is_group, knockout;
    ColorSpace::Type space;
    int pixel_size;
  } cases[] = {
      {"/BBox [0 0 1 1]", true, false, false, ColorSpace::e_device_cmyk, 9},
      {"/BBox [0 0 1 1 1] /Group << /S /Transparency /K true /I 0 /CS /DeviceRGB >>", false, true, true,
       ColorSpace::e_device_rgb, 4},
      {"/BBox [0 0] /Group << /S (Transparency) /K true /CS /DeviceGray >>", false, false, false,
       ColorSpace::e_device_gray, 9},
      {"/Group << /S /Transparency /CS /DeviceCMYK >>", false, true, false, ColorSpace::e_device_cmyk, 5},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    const FormXObj form(doc.AddStream(2, c.entries, "").GetObj());
    Rect box;
    // No case has a Boolean /I, so isolated must keep the true it starts with; even the number 0
    // leaves it alone.
    bool isolated = true, knockout = false;
    EXPECT_EQ(form.GetBBox(box), c.has_box) << c.entries;
    EXPECT_EQ(form.IsTransparencyGroup(isolated, knockout), c.is_group) << c.entries;
    EXPECT_TRUE(isolated) << c.entries;
    EXPECT_EQ(knockout, c.knockout) << c.entries;
    EXPECT_EQ(form.GetGroupColorSpace().GetType(), c.space) << c.entries;
    // The 9 is the caller's fallback. It comes back where /S is a string, although
    // GetGroupColorSpace() still reads DeviceGray there.
    EXPECT_EQ(form.GetGroupColorSpaceType(9), c.pixel_size) << c.entries;
  }
}

}  // namespace
}  // namespace flx::PDF
