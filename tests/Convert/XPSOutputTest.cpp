/*
 * Checks the writing of XPS and related packages: which inputs are accepted, which options take
 * effect, and how the extension of the target picks the format. The inputs are small documents
 * built in memory or files in a scratch folder, and the results are opened again as packages or
 * PDF documents. Several tests first put known bytes into the target, because a conversion that
 * fails must leave an existing file untouched.
 */
#include <gtest/gtest.h>

#include "Common/MessageOf.h"
#include "Convert/Convert.h"
#include "Convert/SDFOptions.h"
#include "Filters/Bytes.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/PDFDoc.h"
#include "Platform/Scratch.h"
#include "SDF/PDFFile.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/Package.h"

namespace flx::PDF {
namespace {

UString ToPath(const std::string& path) { return UString(path, UString::e_utf8); }

// The page measures 99 by 99 points and has no resources, so the content can only use operators
// that need none, such as paths.
PDFDoc MakePage(std::string_view content) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 99 99] >>");
  file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R >>");
  file.AddStream(4, "", content);
  return PDFDoc(file.AddXRef("/Root 1 0 R").Bytes());
}

// The input isn't a real package, so equal bytes show that it is copied without being parsed, and
// that the extension counts in upper case too. Copying a file onto itself must not empty it first.
TEST(XPSOutput, CopiesPackagesAndRefusesText) {
  const Scratch scratch;
  const UString old = ToPath(scratch.Write("old.xps", "before"));
  const UString source = ToPath(scratch.Write("in.XPS", "a package"));
  Convert::ToXps(source, old);
  EXPECT_EQ(scratch.Read("old.xps"), "a package");
  Convert::ToXps(old, old);
  EXPECT_EQ(scratch.Read("old.xps"), "a package") << "onto itself";

  const struct {
    std::string name, message;
  } cases[] = {
      {"text.txt", "ToXps cannot convert this file format on this platform."},
      {"none", "Input file is of unknown type because file extension is not specified."},
  };
  for (const auto& c : cases) {
    const UString path = ToPath(scratch.Write(c.name, "text"));
    try {
      Convert::ToXps(path, old);
      ADD_FAILURE() << c.name;
    } catch (const Common::Exception& e) {
      // Both the message and the name of the function are compared, so changing either in ToXps
      // breaks this test.
      EXPECT_EQ(e.GetMessage(), c.message);
      EXPECT_EQ(e.GetFunction(), "flx::PDF::Convert::ToXps") << c.name;
    }
    EXPECT_EQ(scratch.Read("old.xps"), "a package") << "a failure harms no file";
  }
  EXPECT_EQ(MessageOf([&] { Convert::ToXps(ToPath(scratch.Path("missing.pdf")), old); }),
            "Input file does not exist.");
  PDFDoc empty;
  EXPECT_EQ(MessageOf([&] { Convert::ToXps(empty, old); }), "The document has no pages");
  EXPECT_EQ(scratch.Read("old.xps"), "a package") << "packages have pages";
}

// Each of the forms 100 to 129 draws the next one twice. Form 100 is drawn once, 101 twice, and
// the empty form 130 would be drawn 2 to the power of 30 times, over a billion. The conversion has
// to give up with an error, not write a page with parts left out.
TEST(XPSOutputHostile, FailsWhereAPageWouldLoseContent) {
  PagesDoc pages;
  pages.AddPage("/F Do", "/Resources << /XObject << /F 100 0 R >> >>");
  for (int i = 100; i < 130; ++i)
    pages.AddForm(i, "/F Do /F Do", "/Resources << /XObject << /F " + std::to_string(i + 1) + " 0 R >> >>");
  pages.AddForm(130, "");
  const Scratch scratch;
  for (const char* const name : {"old.xps", "old.qdx"}) {
    PDFDoc doc = pages.Open();
    const UString old = ToPath(scratch.Write(name, "before"));
    EXPECT_EQ(MessageOf([&] { Convert::Write(doc, old, nullptr, {}); }),
              "A page draws too much to be converted");
    EXPECT_EQ(scratch.Read(name), "before");
  }
}

TEST(XPSOutput, FollowsTheOptions) {
  const Scratch scratch;
  const UString path = ToPath(scratch.Path("out.xps"));
  // Thin lines get three quarters of a pixel, unless they shall stay as they are.
  const struct {
    bool thickens;
    double dpi;
    const char* width;
  } cases[] = {{true, 96, "StrokeThickness=\"0.75\""},
               {true, 192, "StrokeThickness=\"0.375\""},
               {false, 96, "StrokeThickness=\"0.1\""}};
  // The least width depends on the resolution: twice the DPI halves it from 0.75 to 0.375. Without
  // thickening the 0.1 of the content passes through unchanged.
  for (const auto& c : cases) {
    PDFDoc doc = MakePage("0.1 w 1 1 m 9 9 l S");
    SDFOptionsBase options;
    options.PutBool("THICKENLINES", c.thickens).PutNumber("DPI", c.dpi).PutBool("OPENXPS", true);
    Convert::ToXps(doc, path, options.GetDict());
    xps::Package package(scratch.Path("out.xps"));
    EXPECT_TRUE(package.GetSequence().IsOpenXPS());
    const auto page = package.GetPart("/Documents/1/Pages/1.fpage");
    // The part is dereferenced next, so a missing one has to end the test here.
    ASSERT_TRUE(page);
    EXPECT_NE(Filters::ReadText(*page).find(c.width), std::string::npos) << c.width;
  }
}

// Each target is read back as a document of one page. The name in upper case shows that case
// doesn't matter, and only the .oxps extension turns on the OpenXPS flavour, without an option
// from the caller.
TEST(DocumentOutput, FollowsTheExtension) {
  const Scratch scratch;
  SDFOptionsBase options;
  options.PutBool("THICKENLINES", false);
  for (const char* const name : {"out.pdf", "out.XPS", "out.oxps", "out.qdx"}) {
    PDFDoc doc = MakePage("0.1 w 1 1 m 9 9 l S");
    Convert::Write(doc, ToPath(scratch.Path(name)), options.GetDict());
    EXPECT_EQ(GetPDFDocFromFilename(ToPath(scratch.Path(name))).GetPageCount(), 1U) << name;
  }
  EXPECT_TRUE(scratch.Read("out.pdf").starts_with("%PDF-1.7"));
  EXPECT_FALSE(xps::Package(scratch.Path("out.XPS")).GetSequence().IsOpenXPS());
  xps::Package package(scratch.Path("out.oxps"));
  EXPECT_TRUE(package.GetSequence().IsOpenXPS());
  EXPECT_NE(Filters::ReadText(*package.GetPart("/Documents/1/Pages/1.fpage")).find("StrokeThickness=\"0.1\""),
            std::string::npos)
      << "the caller's options hold too";
  // The format chosen by the extension must not be written into the caller's options, which still
  // hold their single key.
  EXPECT_EQ(options.GetKeys().size(), 1U);

  PDFDoc doc = MakePage("");
  const UString letter = ToPath(scratch.Write("letter.docx", "before"));
  EXPECT_EQ(MessageOf([&] { Convert::Write(doc, letter); }), "Documents can't be written in this format");
  // The unknown extension is refused before the target is opened for writing.
  EXPECT_EQ(scratch.Read("letter.docx"), "before");
}

}  // namespace
}  // namespace flx::PDF
