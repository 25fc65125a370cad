#include <gtest/gtest.h>

#include "../Platform/Scratch.h"
#include "Common/Exception.h"
#include "Convert/ConversionMonitor.h"
#include "Convert/Convert.h"
#include "Filters/Filter.h"

namespace flx::PDF {
namespace {

std::string ReadAll(Filters::Filter& filter) {
  std::string bytes;
  for (std::uint64_t size = filter.Size(); size > 0; size = filter.Size()) {
    bytes.append(reinterpret_cast<const char*>(filter.Begin()), size);
    filter.Consume(size);
  }
  return bytes;
}

bool IsWholeArchive(const std::string& bytes) {
  return bytes.starts_with("PK\3\4") && bytes.find("PK\5\6") != std::string::npos;
}

TEST(ConversionMonitor, GivesThePackageOnceItIsReady) {
  PDFDoc doc;
  doc.PagePushBack(doc.PageCreate());
  const auto monitor = Convert::StartQdxConversion(doc);
  EXPECT_THROW(monitor->Filter(), Common::Exception);
  EXPECT_TRUE(monitor->Step());
  while (monitor->Step()) EXPECT_FALSE(monitor->Ready());
  EXPECT_EQ(monitor->GetProgress().prepared_pages, 1u);
  EXPECT_TRUE(IsWholeArchive(ReadAll(*monitor->Filter())));
  EXPECT_FALSE(monitor->Step());
  EXPECT_THROW(monitor->Filter(), Common::Exception);
}

TEST(ToQdx, TakesFilesOfOtherFormats) {
  const Scratch folder;
  const UString path(folder.Write("notes.txt", "Some words"), UString::e_utf8);
  EXPECT_TRUE(IsWholeArchive(ReadAll(*Convert::ToQdx(path))));
  Convert::ToQdx(path, UString(folder.Path("notes.qdx"), UString::e_utf8));
  EXPECT_TRUE(IsWholeArchive(folder.Read("notes.qdx")));
}

}  // namespace
}  // namespace flx::PDF
