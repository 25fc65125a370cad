#include "Convert/DocxConversion.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

#include "Common/Exception.h"
#include "Convert/Convert.h"
#include "Convert/SDFOptions.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/PDFDoc.h"
#include "SDF/Array.h"
#include "ZIP/ArchiveTestTools.h"

namespace flx::PDF {
namespace {

using State = iDocumentConversion::State;

// A document of as many pages.
Filters::ByteVector MakeDocument(int page_count) {
  std::string body;
  while (page_count-- > 0) body += "<p><pPr><sectPr/></pPr><r><t>page</t></r></p>";
  return Filters::zip::Archive({{"_rels/.rels",
                                 "<Relationships><Relationship Type='/officeDocument' "
                                 "Target='a'/></Relationships>"},
                                {"a", "<document><body>" + body + "</body></document>"}})
      .End()
      .m_bytes;
}

class DocxConversionTest : public testing::Test {
protected:
  DocxConversion& Start(Filters::ByteVector bytes, const DocxConversionOptions& options = {}) {
    m_bytes = std::move(bytes);
    m_conversion = std::make_unique<DocxConversion>(
        m_doc, std::make_unique<Filters::ExtBufInputFilter>(m_bytes), options);
    return *m_conversion;
  }

  Filters::ByteVector m_bytes;
  PDFDoc m_doc;
  std::unique_ptr<DocxConversion> m_conversion;
};

TEST_F(DocxConversionTest, AddsAPageWithEachStep) {
  DocxConversion& conversion = Start(MakeDocument(3));
  EXPECT_EQ(conversion.GetState(), State::e_in_progress);
  EXPECT_EQ(conversion.GetProgress(), 0);
  EXPECT_EQ(conversion.GetProgressText().ConvertToUtf8(), "Initializing");
  EXPECT_EQ(conversion.GetMessageCount(), 0U);

  conversion.Step();
  EXPECT_EQ(m_doc.GetPageCount(), 1U);
  EXPECT_GE(conversion.GetProgress(), 0.2);
  EXPECT_EQ(conversion.GetProgressText().ConvertToUtf8(), "Converting page 2");

  EXPECT_EQ(conversion.Convert(), State::e_finished);
  EXPECT_EQ(m_doc.GetPageCount(), 3U);
  EXPECT_EQ(conversion.GetProgress(), 1);
  EXPECT_EQ(conversion.GetProgressText().ConvertToUtf8(), "Done");
  EXPECT_EQ(conversion.Convert(), State::e_finished);
  EXPECT_EQ(m_doc.GetPageCount(), 3U);
}

TEST_F(DocxConversionTest, StopsWhenCancelled) {
  DocxConversion& conversion = Start(MakeDocument(3));
  conversion.Step();
  conversion.Cancel();
  EXPECT_EQ(conversion.TryConvert(), State::e_in_progress);
  EXPECT_EQ(conversion.Convert(), State::e_in_progress);
  EXPECT_EQ(conversion.GetProgressText().ConvertToUtf8(), "Cancelled");
  EXPECT_EQ(m_doc.GetPageCount(), 1U);
}

TEST_F(DocxConversionTest, TellsWhyItFailed) {
  const std::string text = "no document at all";
  DocxConversion& conversion = Start({text.begin(), text.end()});
  const char* const error =
      "Unexpected OOXML error during conversion: source "
      "has an invalid file header";
  EXPECT_EQ(conversion.TryConvert(), State::e_failed);
  EXPECT_EQ(conversion.GetErrorText().ConvertToUtf8(), error);
  EXPECT_EQ(conversion.GetProgressText().ConvertToUtf8(), "Conversion failed");
  for (std::uint32_t messages = 1; messages < 3; ++messages) {
    EXPECT_EQ(conversion.GetMessageCount(), messages);
    EXPECT_EQ(conversion.GetMessage(messages - 1).ConvertToUtf8(), error);
    try {
      conversion.Convert();
      ADD_FAILURE();
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), error);
      EXPECT_EQ(e.GetFunction(), "PDF::DocxConversion::Convert()");
    }
  }
  EXPECT_EQ(m_doc.GetPageCount(), 0U);
}

TEST_F(DocxConversionTest, GivesItsReportOnce) {
  DocxConversion& conversion = Start(MakeDocument(1), [] {
    DocxConversionOptions options;
    options.resource_doc_path = "/no/such/file";
    return options;
  }());
  EXPECT_TRUE(conversion.GetMessage(iDocumentConversion::s_report).IsEmpty());
  conversion.TryConvert();
  ASSERT_EQ(conversion.GetMessageCount(), 1U);
  EXPECT_EQ(conversion.GetMessage(0).ConvertToUtf8(), "Unable to load resource data from /no/such/file");
  EXPECT_TRUE(conversion.GetMessage(1).IsEmpty());

  const std::string report = conversion.GetMessage(iDocumentConversion::s_report).ConvertToUtf8();
  EXPECT_EQ(report.front(), '{');
  EXPECT_NE(report.find("/no/such/file"), report.npos);
  EXPECT_EQ(conversion.GetMessageCount(), 0U);
  EXPECT_TRUE(conversion.GetMessage(iDocumentConversion::s_report).IsEmpty());
}

TEST(DocxConversionThreads, RunSideBySide) {
  const Filters::ByteVector bytes = MakeDocument(20);
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      PDFDoc doc;
      DocxConversion conversion(doc, std::make_unique<Filters::ExtBufInputFilter>(bytes), {});
      EXPECT_EQ(conversion.TryConvert(), State::e_finished);
      EXPECT_EQ(doc.GetPageCount(), 20U);
    });
  }
  for (std::thread& thread : threads) thread.join();
}

TEST(DocxConversionOptions, ReadsThePathsAtOnce) {
  SDFOptionsBase options;
  options.PutString("ResourceDocPath", "a").PutString("resourcedocpath", "b");
  const DocxConversionOptions paths(options);
  EXPECT_EQ(paths.resource_doc_path, "a");
  EXPECT_EQ(paths.layout_resources_plugin_path, "");
  options.PutNumber("ResourceDocPath", 1);
  EXPECT_THROW(DocxConversionOptions{options}, Common::Exception);

  PDFDoc doc;
  const SDF::Array array;
  EXPECT_THROW(Convert::CreateDocxConversion(doc, std::unique_ptr<Filters::Filter>(), &array),
               Common::Exception);
  // Fails only when it runs.
  const auto no_input = Convert::CreateDocxConversion(doc, std::unique_ptr<Filters::Filter>());
  EXPECT_EQ(no_input->TryConvert(), State::e_failed);
  EXPECT_EQ(no_input->GetErrorText().ConvertToUtf8(),
            "docx conversion failed: Error while initializing document "
            "pagination: no input data!");
}

TEST(DocxConversion, KnowsItsExtension) {
  for (const char* extension : {".docx", ".DOCX", ".DocX", ".docm", ".dotx", ".dotm"})
    EXPECT_TRUE(DocxConversion::IsDocxExtension(UString(extension, UString::e_utf8)));
  for (const char* extension : {"docx", ".doc", ""})
    EXPECT_FALSE(DocxConversion::IsDocxExtension(UString(extension, UString::e_utf8)));
}

}  // namespace
}  // namespace flx::PDF
