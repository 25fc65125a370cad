/*
 * Checks a ConversionContext over small packages: it has a default paragraph style whatever the
 * package brings, and it reads a picture once.
 */
#include "OOXML/Base/ConversionContext.h"

#include <gtest/gtest.h>

#include "Layout/Base/RunInfo.h"
#include "OOXML/PackageTestTools.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

struct Context {
  explicit Context(const Parts& parts)
      : m_package(MakePackage("", parts)), m_context(*m_package, m_run_info, nullptr, {}) {}

  // The context is built from the package and the run info, so both stand before it: members are
  // built in this order and destroyed in the reverse.
  std::unique_ptr<DocxFile> m_package;
  Layout::RunInfo m_run_info;
  ConversionContext m_context;
};

TEST(ConversionContext, TakesMissingPartsFromTheBlankDocument) {
  const Parts cases[] = {{}, {{"styles.xml", "<fonts/>"}}};  // no styles in it
  for (const Parts& parts : cases)
    EXPECT_TRUE(Context(parts).m_context.GetElementGetter().GetDefaultParagraphStyle());
}

TEST(ConversionContext, LoadsEachPictureOnce) {
  Context loaded({{"media/image1.png", "picture"}, {"header1.xml", "<hdr/>"}});
  ConversionContext& context = loaded.m_context;
  const WordDoc& part = *loaded.m_package->GetMainDocument();
  Story story(Story::e_body, part, *part.GetDocumentElement()->Child_body());
  context.SetStory(story);

  const auto picture = context.LoadImage("media/image1");
  EXPECT_EQ(std::string(picture.begin(), picture.end()), "picture");
  // Equal addresses show that the second call hands out the stored bytes and no new copy.
  EXPECT_EQ(context.LoadImage("media/image1").data(), picture.data());
  // A name without a part gives an empty picture, not an exception.
  EXPECT_TRUE(context.LoadImage("none").empty());
}

}  // namespace
}  // namespace flx::OOXML
