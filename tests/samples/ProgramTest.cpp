/*
 * Runs the command-line program through the shell and checks its output, its messages, its exit
 * status and the files it leaves. The fixture writes a small document, Run types a command in its
 * folder, and Get is Run for commands that must work without a message. Across the tests the
 * status is 0 for success, 1 for a file or task that fails, 2 for a call that is wrong in itself,
 * and 3 for a document that isn't valid PDF/A. Most inputs are tiny PDFs written out object by
 * object.
 */
#include <cstdlib>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/PNGCompress.h"
#include "Image/ImageTools.h"
#include "Network/TestServer.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Download/ServedFile.h"
#include "PDF/PDFDoc.h"
#include "Platform/Printing/TestPrinter.h"
#include "Platform/Scratch.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"
#include "SDF/TestKeys.h"

// The kit's program, as users run it: by the shell.
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

class Program : public testing::Test {
protected:
  struct Result {
    int status;
    std::string output, errors;
  };

  // Each test starts with a document of two pages, and in its folder.
  Program() {
    // Other tests lean on these details. The two pages differ in size, so their pictures differ,
    // and "100 100" occurs first in page 1. Object 5 belongs to no page: it's there for the
    // commands that show streams, and its hex digits decode to "Hi!". The trailer has no ID, which
    // the PDF/A check reports.
    m_files.Write("in.pdf", flx::SDF::PDFFile()
                                .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                                .Add(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 >>")
                                .Add(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] >>")
                                .Add(4, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 200 200] >>")
                                .AddStream(5, "/Filter /ASCIIHexDecode", "486921>")
                                .AddXRef("/Root 1 0 R")
                                .Text());
  }

  // The arguments as typed.
  Result Run(const std::string& arguments) const {
    // The redirections stand before the program, so one that a test puts into its arguments comes
    // later and wins, as in "info in.pdf >/dev/full". The shell empties both files on each call,
    // so nothing of an earlier run is read.
    const std::string command = "cd " + m_files.Path("") + " && >" + m_results.Path("output") + " 2>" +
                                m_results.Path("errors") + " " LUMORA_PROGRAM " " + arguments;
    const int status = std::system(command.c_str());
    // An exit status exists only if the process ended by itself. For one that a signal ended, -1
    // matches no expected value, so it can't pass as an ordinary failure.
    return {WIFEXITED(status) ? WEXITSTATUS(status) : -1, m_results.Read("output"), m_results.Read("errors")};
  }
  // What a command prints that must work.
  std::string Get(const std::string& arguments) const {
    // A warning fails this even if the status is 0, so tests that expect one call Run. The checks
    // don't stop the test, and the output is returned in any case.
    const Result result = Run(arguments);
    EXPECT_EQ(result.status, 0) << arguments;
    EXPECT_THAT(result.errors, IsEmpty()) << arguments;
    return result.output;
  }

  // The captured output has a folder of its own, or it would show up in m_files.Names(), by which
  // tests prove that nothing else was written.
  const flx::Scratch m_files, m_results;
};

TEST_F(Program, ShowsItsOwnDocumentFirst) {
  const Result result = Run("info");
  EXPECT_THAT(result.output,
              StartsWith("pages: 1\nversion: 1.7\nencrypted: no\nlinearized: no\nrepaired: no\n"
                         "title: Welcome to Lumora\n"));
  // The remark goes to the errors, so the output has nothing but the facts about the document. Get
  // would fail on it.
  EXPECT_EQ(result.errors, "Without a file, this is the page that is built in.\n");
}

TEST_F(Program, ListsAndFlattensFields) {
  // Object 4 is field and widget in one, so it stands both in /Fields and in the page's /Annots.
  // The byte \353 of its value is 0xEB, the letter ë.
  m_files.Write("form.pdf",
                flx::SDF::PDFFile()
                    .Add(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] >> >>")
                    .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
                    .Add(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] /Annots [4 0 R] >>")
                    .Add(4, "<< /Subtype /Widget /Rect [0 0 99 20] /FT /Tx /T (name) /V (Zo\\353) >>")
                    .AddXRef("/Root 1 0 R")
                    .Text());
  EXPECT_EQ(Get("fields form.pdf"), "name\tTextField\tZo\u00EB\n");
  // Flattening makes the value a part of the page: no field is left to list, but the text is still
  // found.
  Get("flatten form.pdf flat.pdf");
  EXPECT_EQ(Get("fields flat.pdf"), "");
  EXPECT_THAT(Get("text flat.pdf"), StartsWith("Zo\u00EB"));

  // The answers that reviewers give are hidden comments.
  m_files.Write("state.xfdf",
                "<xfdf><fields><field name=\"name\"><value>new</value></field></fields><annots>"
                "<text page=\"0\" rect=\"0,50,9,59\" flags=\"hidden\" state=\"Accepted\"/></annots></xfdf>");
  // The 2 counts the field that was filled and the comment that was added. Input and output are
  // the same file here.
  EXPECT_EQ(Get("fill form.pdf form.pdf state.xfdf"), "2\n");
  // With this option the comment has to stay an annotation, even though it's hidden. Its author
  // and its contents are empty, hence the two tabs at the end of the line.
  Get("flatten form.pdf flat.pdf --fields-only");
  EXPECT_EQ(Get("annotations flat.pdf"), "1\tText\t\t\n");
}

TEST_F(Program, EditsKeepPDFAValid) {
  // The empty password lets the sign command below do without a file for it.
  const std::vector<std::uint8_t> key = flx::SDF::TestKey("Signer").MakePKCS12("");
  // The key is binary, so its length is given: a zero byte would otherwise end the text early.
  m_files.Write("key.p12", {reinterpret_cast<const char*>(key.data()), key.size()});
  m_files.Write("bill.xml", "<bill/>");
  for (const std::string level : {"1b", "3b"}) {
    Get("pdfa in.pdf " + level + " --convert archive.pdf");
    // Each edit starts from the converted file, so one that breaks PDF/A doesn't affect the next.
    for (const std::string edit : {"sign archive.pdf out.pdf key.p12", "rewrite archive.pdf out.pdf",
                                   "attach archive.pdf bill.xml --output out.pdf"}) {
      // The first part allows no attachments.
      const bool is_valid = level == "3b" || !edit.starts_with("attach");
      // The loss of PDF/A is told as a message, and the file is written all the same: the check in
      // the next line reads it and answers with 3.
      EXPECT_EQ(Run(edit).errors, is_valid ? "" : "The document was PDF/A, but out.pdf isn't\n");
      EXPECT_EQ(Run("pdfa out.pdf " + level).status, is_valid ? 0 : 3) << level << edit;
    }
  }
}

TEST_F(Program, ChecksAndConvertsPDFA) {
  const Result check = Run("pdfa in.pdf 2b");
  EXPECT_EQ(check.status, 3);
  EXPECT_THAT(check.output, HasSubstr("131\tThe trailer dictionary does not contain ID\t\n"));
  EXPECT_THAT(Get("pdfa in.pdf 2b --convert out.pdf"), IsEmpty());
  EXPECT_THAT(Get("pdfa out.pdf 2b"), IsEmpty());
  // The level itself is refused, so the status is that of a wrong call and not the 3 of a failed
  // check.
  EXPECT_EQ(Run("pdfa out.pdf 4").status, 2);

  std::string tiny = m_files.Read("in.pdf");
  // Seven characters replace seven, because the cross-reference table holds byte offsets that any
  // other length would shift. The page becomes 1 by 1 unit, which the conversion can't mend.
  m_files.Write("tiny.pdf", tiny.replace(tiny.find("100 100"), 7, "001 001"));
  const Result conversion = Run("pdfa tiny.pdf 2b --convert never.pdf");
  // A conversion that fails gives 1, while a check that finds faults gives 3. Its output names the
  // fault by number, and never.pdf must not appear.
  EXPECT_EQ(conversion.status, 1);
  EXPECT_THAT(conversion.output, StartsWith("1135\t"));
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "out.pdf", "tiny.pdf"));

  // PDF/A-1 allows no attachments and PDF/A-2 only those that are PDF/A themselves, which tiny.pdf
  // isn't. So both levels drop it, and must say so.
  Get("attach in.pdf with.pdf tiny.pdf");
  for (const char* const level : {"1b", "2b"})
    EXPECT_EQ(Run("pdfa with.pdf " + std::string(level) + " --convert out.pdf").errors,
              "The attachments of with.pdf were left out\n");
}

TEST_F(Program, GuessesNoLettersForAbsentFonts) {
  // The codes 0050 and 006D would read "Pm" as Unicode, but with Identity they are just numbers of
  // glyphs in a font that isn't in the file. No /ToUnicode tells the letters, so a substitute font
  // would show a guess.
  m_files.Write(
      "in.pdf",
      flx::PDF::PagesDoc()
          .AddPage("BT /F 20 Tf 20 100 Td <0050006D> Tj ET", "/Resources << /Font << /F 50 0 R >> >>")
          .Add(50,
               "<< /Type /Font /Subtype /Type0 /BaseFont /Absent /Encoding /Identity-H "
               "/DescendantFonts [51 0 R] >>")
          .Add(51,
               "<< /Type /Font /Subtype /CIDFontType2 /BaseFont /Absent /CIDToGIDMap /Identity "
               "/FontDescriptor << /Type /FontDescriptor /FontName /Absent /Flags 32 >> "
               "/CIDSystemInfo << /Registry (Adobe) /Ordering (Identity) /Supplement 0 >> >>")
          .Finish()
          .Text());
  EXPECT_THAT(Run("pdfa in.pdf 2b --convert out.pdf").output, HasSubstr("341\t"));
  // The refusal has to come before anything is written: out.pdf must not exist.
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf"));
}

TEST_F(Program, FillsAndExportsForms) {
  m_files.Write("form.pdf", flx::PDF::PagesDoc()
                                .AddPage("", "/Annots [100 0 R << /Subtype /Link /Rect [0 0 9 9] >>]")
                                .Add(100, "<< /Subtype /Widget /FT /Tx /T (name) /Rect [0 0 90 20] >>")
                                .Finish("", "/AcroForm << /Fields [100 0 R] >>")
                                .Text());
  // The name has no extension, so the program can't tell the format from it.
  m_files.Write("data",
                "<xfdf><fields><field name='name'><value>Ann</value></field></fields>"
                "<text page='0' rect='0,0,9,9'><contents>Hello</contents></text></xfdf>");
  Get("fill form.pdf filled.pdf data");
  // Filling appends to the file: the old bytes stay in front unchanged.
  EXPECT_THAT(m_files.Read("filled.pdf"), StartsWith(m_files.Read("form.pdf")));
  // The extension picks the format, in either case of letters. What was exported is filled into
  // the empty form again, and must give the same values and annotations as the file it came from.
  for (const std::string name : {"out.fdf", "out.XFDF"}) {
    Get("export filled.pdf " + name);
    EXPECT_THAT(m_files.Read(name), StartsWith(name == "out.fdf" ? "%FDF-1.2" : "<?xml"));
    Get("fill form.pdf again.pdf " + name);
    EXPECT_THAT(Get("fields again.pdf"), HasSubstr("Ann"));
    EXPECT_EQ(Get("annotations again.pdf"), Get("annotations filled.pdf"));
  }
  // Each option exports one half. Filling the empty form with either file must bring that half and
  // leave the other as it was in form.pdf.
  Get("export filled.pdf comments.xfdf --comments");
  Get("export filled.pdf values.xfdf --values");
  Get("fill form.pdf again.pdf comments.xfdf");
  EXPECT_THAT(Get("fields again.pdf"), Not(HasSubstr("Ann")));
  EXPECT_EQ(Get("annotations again.pdf"), Get("annotations filled.pdf"));
  Get("fill form.pdf again.pdf values.xfdf");
  EXPECT_THAT(Get("fields again.pdf"), HasSubstr("Ann"));
  EXPECT_EQ(Get("annotations again.pdf"), Get("annotations form.pdf"));

  // XFDF counts pages from 0, so its page 7 is the eighth one for the user, and the form has just
  // one. The count of 0 shows that nothing was placed.
  m_files.Write("data", "<xfdf><text page='7'><contents>Hello</contents></text></xfdf>");
  const Result left = Run("fill form.pdf again.pdf data");
  EXPECT_EQ(left.output + left.errors, "0\nThe document has no page 8 for the comment Hello\n");
  EXPECT_EQ(Run("export filled.pdf out.txt").status, 1);
  // A PDF is no source of form data. The message names the file, since the call has three of them.
  EXPECT_EQ(Run("fill form.pdf bad.pdf in.pdf").errors,
            "in.pdf can't be read as FDF or XFDF: XML Parsing error\n");
}

TEST_F(Program, SavesToAFileInAReadOnlyFolder) {
  // The superuser isn't held back by permissions, so the test would pass without showing anything.
  if (geteuid() == 0) GTEST_SKIP() << "No folder is read-only for the superuser";
  m_files.Write("out.pdf", "old");
  // Without the right to write, the folder takes no new file. A temporary file beside out.pdf,
  // renamed at the end, is therefore impossible, and the program has to write into the file that
  // exists.
  chmod(m_files.Path("").c_str(), 0500);
  Get("save in.pdf out.pdf");
  // Comes before the last check and is reached even if the command failed, because Get doesn't
  // stop the test. The folder couldn't be emptied without it.
  chmod(m_files.Path("").c_str(), 0700);
  EXPECT_THAT(m_files.Read("out.pdf"), StartsWith("%PDF-"));
}

TEST_F(Program, RendersPages) {
  // The %d becomes the number of the page. Without it the two pages would share one file, which
  // the next command shows to be refused.
  Get("render in.pdf page-%d.png --dpi 36");
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "page-1.png", "page-2.png"));
  EXPECT_EQ(Run("render in.pdf one.png").status, 1);
  Get("render in.pdf one.Jpg --pages 1");
  EXPECT_EQ(Run("render in.pdf one.gif --pages 1").errors,
            "The output one.gif can't be written: render makes .png|jpg|tif|bmp|raw\n");

  const std::string first = Get("render in.pdf - --format bmp --pages 1");
  const std::string second = Get("render in.pdf - --format bmp --pages 2");
  // The list means the pages 2, 1, 1 and 2. Three threads may finish in any order, but the
  // pictures have to come out in the order of the list. Comparing with == inside EXPECT_TRUE keeps
  // a failure from printing whole pictures.
  EXPECT_TRUE(Get("render in.pdf - --format bmp --pages 2,1,1-2 --threads 3") ==
              second + first + first + second);

  // Both pages end up about 10,000 pixels wide. The first is 14400 / 72 = 200 inches, drawn at 50
  // dpi. The second is 2000000 / 72 = 27,778 inches, drawn at 0.36 dpi.
  m_files.Write("huge.pdf", flx::PDF::PagesDoc()
                                .AddPage("", "/MediaBox [0 0 14400 14400]")
                                .AddPage("", "/MediaBox [0 0 2000000 2000000]")
                                .Finish()
                                .Text());
  EXPECT_THAT(Run("render huge.pdf huge-%d.png").errors,
              AllOf(StartsWith("Page 1: It is so large that it is drawn at 50 dpi"),
                    HasSubstr("Page 2: It is so large that it is drawn at 0.36 dpi")));

  m_files.Write("empty.pdf", flx::PDF::PagesDoc().Finish().Text());
  EXPECT_EQ(Run("render empty.pdf no-%d.png").errors, "There are no pages\n");

  m_files.Write(
      "flat.pdf",
      flx::PDF::PagesDoc().AddPage("").AddPage("", "/CropBox [0 0 0 0] /MediaBox [0 0 0 0]").Finish().Text());
  // Boxes without any area can't give a size, so page 2 is drawn just as page 1, for which no box
  // is given here.
  EXPECT_TRUE(Get("render flat.pdf - --dpi 9 --pages 2") == Get("render flat.pdf - --dpi 9 --pages 1"));
}

TEST_F(Program, ShowsWhatAWindowShows) {
  // Page 1 has its upper left quarter in red and the rest in white. Page 2 is blue, with a word
  // large enough to cross the middle of the window.
  m_files.Write("two.pdf", flx::PDF::PagesDoc()
                               .AddPage("1 0 0 rg 0 396 306 396 re f")
                               .AddPage("0 0 1 rg 0 0 612 792 re f BT /F 400 Tf 90 300 Td (Hi) Tj ET")
                               .Finish()
                               .Text());
  // A letter for the middle of each ninth of the window, row by row: red, blue, yellow, white or gray.
  const auto look = [&](const std::string& options) {
    Get("view two.pdf out.png " + options);
    // A color with zero bytes is spelled as a list of characters, because a literal would end at
    // the first zero. Any color outside the table makes letters.at throw, so a blurred or shifted
    // edge fails the test.
    const std::map<std::string, char> letters = {{{'\xFF', 0, 0}, 'r'},
                                                 {{0, 0, '\xFF'}, 'b'},
                                                 {{'\xFF', '\xFF', 0}, 'y'},
                                                 {"\xFF\xFF\xFF", 'w'},
                                                 {"\xBE\xBE\xBE", '.'}};
    const std::string png = m_files.Read("out.png");
    const flx::Filters::ByteVector samples = flx::Img::Samples(*flx::Img::Import({png.begin(), png.end()}));
    const std::string pixels(samples.begin(), samples.end());
    EXPECT_EQ(pixels.size(), 3u * 120 * 90);
    std::string picture;
    for (const int y : {10, 40, 80}) {
      // Three bytes make a pixel and 120 pixels a row: the one at x 50 and y 40 starts at 3 * (120
      // * 40 + 50) = 14550.
      for (const int x : {10, 50, 110}) picture += letters.at(pixels.substr(3 * (120 * y + x), 3));
      picture += ' ';
    }
    return picture;
  };
  // At a height of 90 the page is about 70 wide and stands in the middle, from 25 to 95. So x 10
  // and x 110 hit the gray beside it, and x 50 its left half, which is red down to y 45.
  EXPECT_EQ(look("--size 120x90"), ".r. .r. .w. ");
  EXPECT_EQ(look("--size 120x90 --page 2"), ".b. .b. .b. ");
  // Side by side each page gets 60 of the 120 pixels. Then x 10 and x 50 fall into the two halves
  // of page 1, and x 110 into page 2.
  EXPECT_EQ(look("--size 120x90 --facing"), "rwb rwb wwb ");
  // At 0.2 the page is about 122 by 158 pixels, so it fills the window and is cut off below. Its
  // red part ends at y 79, just above the last row that is looked at.
  EXPECT_EQ(look("--size 120x90 --zoom 0.2"), "rrw rrw www ");
  // The search ignores case, turns to page 2, and marks the hit in yellow.
  EXPECT_EQ(look("--size 120x90 --find hi"), ".b. .y. .b. ");

  EXPECT_EQ(Run("view two.pdf no.png --page 3").errors, "There is no page 3\n");
  EXPECT_EQ(Run("view two.pdf no.png --find ho").errors, "The text was not found\n");
  for (const std::string option : {"--size 80", "--size 0x9", "--size 99999x9", "--zoom nan", "--page -1"})
    EXPECT_EQ(Run("view two.pdf no.png " + option).status, 2) << option;
  // No failed call may leave a no.png.
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "out.png", "two.pdf"));
}

TEST_F(Program, ShowsAPageOfAURLWithoutWaitingForTheRest) {
  using namespace flx::PDF::Download;
  flx::PDF::PagesDoc pages;
  for (int page = 1; page <= 12; ++page) {
    // The noise stands behind a %, so it's a comment that draws nothing. It makes every page at
    // least one chunk long, so the pages lie in different chunks of the file.
    pages.AddPage("BT /F 90 Tf 99 99 Td (Page " + std::to_string(page) + ") Tj ET %" +
                  MakeNoise(s_chunk, page));
  }
  m_files.Write("plain.pdf", pages.Finish().Text());
  Get("save plain.pdf linear.pdf --linearize");
  ServedFile file(m_files.Read("linear.pdf"));
  const flx::NetLib::TestServer server([&](const httplib::Request& request, httplib::Response& response) {
    if (request.path == "/missing") return static_cast<void>(response.status = 404);
    // A request for a range first goes through ServedFile, which is told the first byte that is
    // wanted. That is how the test controls which chunks can be had.
    if (!request.ranges.empty()) file.Admit(request.ranges[0].first);
    response.set_content(request.path == "/plain" ? m_files.Read("plain.pdf") : file.GetBytes(),
                         "application/pdf");
  });
  // The local picture is made from plain.pdf for either path, so the test also shows that
  // linearizing doesn't change how a page looks. The options pass through the shell and may have
  // quotes.
  const auto shows_the_same = [&](const std::string& path, const std::string& options) {
    Get("view plain.pdf file.png --size 90x90 " + options);
    Get("view " + server.GetURL(path) + " url.png --size 90x90 " + options);
    return m_files.Read("file.png") == m_files.Read("url.png");
  };
  // Chunk 7 is held back while the first pages and page 11 are shown. A program that wanted the
  // whole file first couldn't finish these two views.
  file.Release([](std::uint64_t chunk) { return chunk != 7; });
  EXPECT_TRUE(shows_the_same("/linear", "--facing"));
  EXPECT_TRUE(shows_the_same("/linear", "--page 11"));
  file.ReleaseAll();
  // A search may have to go through the pages before the hit, so it comes after the release of all
  // chunks.
  EXPECT_TRUE(shows_the_same("/linear", "--find 'page 8'"));
  EXPECT_TRUE(shows_the_same("/plain", "--page 5"));
  EXPECT_EQ(Run("view " + server.GetURL("/missing") + " no.png").status, 1);
}

TEST_F(Program, SearchesAndMarks) {
  m_files.Write("welcome.pdf",
                flx::PDF::PagesDoc().AddPage("BT /F 9 Tf 9 9 Td (Lumora) Tj ET").Finish().Text());
  EXPECT_THAT(Get("search welcome.pdf l.mora --regex --ignore-case --highlight marked.pdf"),
              StartsWith("1\t"));
  // The highlight is an annotation, so the page now has /Annots. The number 10 depends on how
  // PagesDoc numbers its objects.
  EXPECT_THAT(Get("object marked.pdf 10"), HasSubstr("/Annots"));
  // Without --regex the dot is just a dot, so "l.mora" isn't found. Finding nothing is no failure:
  // Get demands status 0.
  EXPECT_THAT(Get("search welcome.pdf l.mora"), IsEmpty());
  // The parenthesis is never closed, so it's no regular expression.
  EXPECT_EQ(Run("search welcome.pdf '(' --regex").status, 1);
}

TEST_F(Program, HelpsWhenAsked) {
  // Help that was asked for is a result: it goes to the output with status 0. After a wrong call
  // the usage goes to the errors instead, as the next test shows.
  const std::string help = Get("--help");
  EXPECT_THAT(help, HasSubstr("lumora sign IN OUT"));
  EXPECT_EQ(Get("-h"), help);
  EXPECT_EQ(Get("help"), help);
  EXPECT_THAT(Get("stream --help"), StartsWith("usage: lumora stream FILE N [--raw]\nThe data of a stream."));
  EXPECT_EQ(Get("help stream"), Get("stream -h"));
  // --help wins over a command that is otherwise complete, so the stream isn't printed.
  EXPECT_EQ(Get("stream in.pdf 5 --help"), Get("stream -h"));
  EXPECT_THAT(Get("--version"), StartsWith("lumora "));
}

TEST_F(Program, SaysWhatIsWrongWithACall) {
  // Just the beginning of each message is compared, and the usage that may follow can change. The
  // quotes '' reach the program as an empty argument, which the shell would otherwise leave out.
  // In "object in.pdf -1" the -1 is taken for a bad number and not for an option.
  const struct {
    const char *arguments, *errors;
  } cases[] = {
      {"", "usage: lumora COMMAND"},
      {"fly in.pdf", "There is no command fly: lumora --help lists them\n"},
      {"info in.pdf more.pdf", "more.pdf is one operand too many\nusage: lumora info [FILE]\n"},
      {"info --raw in.pdf", "There is no option --raw\nusage: lumora info"},
      {"info in.pdf --password", "--password needs TEXT\nusage: lumora info"},
      {"object in.pdf", "object needs FILE N|trailer\nusage: lumora object"},
      {"object in.pdf 1x", "The object needs a number, not 1x\n"},
      {"object in.pdf -1", "The object needs a number, not -1\n"},
      {"render in.pdf out.png --dpi fine", "--dpi needs a number, not fine\n"},
      {"render in.pdf out.png --dpi 0", "--dpi needs a number above 0, not 0\n"},
      {"render in.pdf out.png --threads 0", "--threads needs a number from 1 to 1024, not 0\n"},
      {"save in.pdf", "save needs IN OUT\n"},
      {"save in.pdf out.pdf --encrypt user owner", "--encrypt needs USER OWNER rc4-128|aes-128|aes-256\n"},
      {"save in.pdf out.pdf --encrypt user owner rot-13",
       "The encryption is one of rc4-128|aes-128|aes-256, not"},
      {"pages in.pdf out.pdf 2-1", "There are no pages 2-1\n"},
      {"pages in.pdf out.pdf 0", "There are no pages 0\n"},
      {"print in.pdf --to out.pdf --scale huge", "--scale is one of shrink|fit|actual, not huge\n"},
      {"pages in.pdf out.pdf ''", "The list of pages is empty\n"},
      {"save in.pdf ''", "The name for OUT is empty\n"},
      {"info ''", "The name for FILE is empty\n"},
      {"images in.pdf ''", "The name for FOLDER is empty\n"},
      {"render in.pdf out.png --dpi=9", "--dpi=9 needs a blank in place of the =\n"},
      {"render in.pdf out.png --format gif",
       "--format is one of png|png8|jpeg|tiff|tiff8|bmp|raw, not gif\n"},
      {"save in.pdf out.pdf --decrypt --encrypt a b aes-256", "The output is encrypted or not"},
  };
  for (const auto& c : cases) {
    const Result result = Run(c.arguments);
    EXPECT_EQ(result.status, 2) << c.arguments;
    EXPECT_THAT(result.output, IsEmpty()) << c.arguments;
    EXPECT_THAT(result.errors, StartsWith(c.errors)) << c.arguments;
  }
  // A wrong call must be noticed before any output is opened, although many of these name out.pdf
  // or out.png.
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf"));
}

TEST_F(Program, NamesTheFileThatItCannotUse) {
  m_files.Write("notes.txt", "This is no document.");
  m_files.Write("notes.doc", "An old one.");
  m_files.Write("empty.pdf", "");
  Get("save in.pdf locked.pdf --encrypt user owner aes-128");
  // The key's password is "secret", and wrong.txt differs from it in the capital letter alone.
  const flx::SDF::TestKey key("Signer");
  const std::vector<std::uint8_t> p12 = key.MakePKCS12("secret");
  m_files.Write("key.p12", {reinterpret_cast<const char*>(p12.data()), p12.size()});
  m_files.Write("wrong.txt", "Secret");
  // Every message begins with the name as it was typed, or says that it's standard input. The lone
  // byte E9 is é in Latin-1 but no valid UTF-8. /dev/full accepts opening and fails on writing, so
  // it shows whether errors of writing are noticed, and /dev/zero never ends.
  const struct {
    const char *arguments, *errors;
  } cases[] = {
      {"info missing.pdf", "missing.pdf: No such file or directory\n"},
      {"info .", ". is a folder\n"},
      {"info - <in.pdf", "Standard input can't be read: save it as a file first\n"},
      {"info empty.pdf", "empty.pdf is empty\n"},
      {"save in.pdf missing/out.pdf", "missing/out.pdf: No such file or directory\n"},
      {"save in.pdf -", "The output - can't be written"},
      {"optimize in.pdf /dev/full", "/dev/full: No space left on device\n"},
      {"print in.pdf --to caf\xE9.pdf", "caf\xE9.pdf isn't in UTF-8"},
      {"info locked.pdf --password-file caf\xE9", "caf\xE9 isn't in UTF-8"},
      {"pdfa locked.pdf 2b", "locked.pdf: The document needs a password\n"},
      {"pdfa locked.pdf 2b --password x", "locked.pdf: The password is wrong\n"},
      {"pdfa notes.txt 2b", "notes.txt is no PDF document;"},
      {"convert notes.doc out.pdf",
       "notes.doc can't be converted: lumora convert --help lists the formats\n"},
      {"view http://127.0.0.1:1/a.pdf out.png", "http://127.0.0.1:1/a.pdf: The server doesn't answer\n"},
      {"view file:///a.pdf out.png", "file:///a.pdf is no address that begins with http"},
      {"info notes.txt", "notes.txt is no PDF document; lumora convert makes one of other formats\n"},
      {"info locked.pdf", "locked.pdf: The document needs a password\n"},
      {"print locked.pdf --to out.pdf --password x", "locked.pdf: The password is wrong\n"},
      {"print notes.txt --to out.pdf", "notes.txt is no PDF document;"},
      {"info /dev/stdin </dev/zero", "/dev/stdin can't be read: save it as a file first\n"},
      {"attach in.pdf out.pdf missing", "missing: No such file or directory\n"},
      {"sign in.pdf out.pdf key.p12", "key.p12 needs its password, from --key-password-file\n"},
      {"sign in.pdf out.pdf key.p12 --key-password-file wrong.txt",
       "key.p12: The password of the key is wrong\n"},
      {"sign in.pdf out.pdf notes.txt", "notes.txt holds no key"},
  };
  for (const auto& c : cases) {
    const Result result = Run(c.arguments);
    EXPECT_EQ(result.status, 1) << c.arguments;
    EXPECT_THAT(result.errors, StartsWith(c.errors)) << c.arguments;
  }
}

// As when an output was forgotten, and the shell gave its place to another file.
TEST_F(Program, WritesOverNothingThatItDoesNotMake) {
  m_files.Write("notes.txt", "precious");
  m_files.Write("key.p12", "precious");
  m_files.Write("data.xfdf", "precious");
  m_files.Write("page", "precious");
  // Kept for comparing at the end, as several of the calls name in.pdf itself as their output.
  const std::string document = m_files.Read("in.pdf");
  // In each call an existing file, or a name with the wrong extension, stands where the output
  // belongs. In "attach in.pdf notes.txt key.p12", for example, notes.txt is the output and not
  // the first attachment.
  for (const char* const arguments :
       {"attach in.pdf notes.txt key.p12", "sign in.pdf key.p12 key.p12", "fill in.pdf data.xfdf data.xfdf",
        "render in.pdf in.pdf", "render in.pdf page --format png --pages 1", "view in.pdf in.pdf",
        "view in.pdf notes.txt", "print in.pdf --preview in.pdf", "print in.pdf --to in.pdf",
        "print in.pdf --to out.png", "print in.pdf --to out.oxps", "save in.pdf out.xps",
        "view in.pdf out.jpg", "export in.pdf notes.txt", "convert in.pdf notes.txt",
        "search in.pdf x --highlight notes.txt", "save in.pdf in.pdf --password-file in.pdf"}) {
    const Result result = Run(arguments);
    EXPECT_EQ(result.status, 1) << arguments;
    // Asks for a message of some length but not for its words, which differ between the commands.
    EXPECT_GT(result.errors.size(), 5U) << arguments;
  }
  EXPECT_THAT(m_files.Names(), ElementsAre("data.xfdf", "in.pdf", "key.p12", "notes.txt", "page"));
  EXPECT_EQ(m_files.Read("in.pdf"), document);
  for (const char* const name : {"notes.txt", "key.p12", "data.xfdf", "page"})
    EXPECT_EQ(m_files.Read(name), "precious");
  // A document may change, and pictures may have any name.
  Get("save in.pdf in.pdf --linearize");
  Get("render in.pdf picture --format png --pages 1");
  // The picture from the line before is replaced without complaint, whereas the file "page" above
  // was refused: it has no extension either, but its content is no picture.
  Get("render in.pdf picture --format jpeg --pages 1");
}

TEST_F(Program, TakesTheOutputFromAnOption) {
  const std::string document = m_files.Read("in.pdf");
  m_files.Write("annex.pdf", document);
  m_files.Write("a.txt", "a");
  // With --output all operands are inputs. The first call creates out.pdf. Then the file is reset
  // to a plain copy of in.pdf, so that the second call is seen to replace a file that exists.
  for (const std::string command : {"convert in.pdf annex.pdf", "attach in.pdf a.txt"}) {
    Get(command + " --output out.pdf");
    m_files.Write("out.pdf", document);
    Get(command + " --output out.pdf");
    EXPECT_NE(m_files.Read("out.pdf"), document);
  }
  // Without the option the second operand is the output. out.pdf was last written by this command
  // and may be replaced. annex.pdf is a mere copy of in.pdf that could be meant as an attachment,
  // so the program keeps its hands off and proposes --output.
  Get("attach in.pdf out.pdf a.txt");
  EXPECT_THAT(Run("attach in.pdf annex.pdf a.txt").errors, HasSubstr("--output annex.pdf"));
  EXPECT_EQ(m_files.Read("annex.pdf"), document);
  // Nothing is left to attach, so the call itself is wrong.
  EXPECT_EQ(Run("attach in.pdf --output out.pdf").status, 2);
}

TEST_F(Program, LeavesNothingBehindWhenItFails) {
  m_files.Write("no.pdf", "This is no document.");
  m_files.Write("old.pdf", "precious");
  Get("save in.pdf locked.pdf --encrypt user owner aes-128");
  // Taken after locked.pdf was made, so that any further name is a leftover.
  const std::vector<std::string> names = m_files.Names();
  // The failures come at different moments: while opening, at the password, in the middle of a
  // list such as 1,3 where the document has two pages, at the key, and when the output is written.
  // old.pdf is the target of several calls and has to survive each of them.
  for (const char* const arguments :
       {"info missing.pdf", "info no.pdf", "info locked.pdf", "info locked.pdf --password wrong",
        "info locked.pdf --password-file missing", "stream in.pdf 1", "save missing.pdf out.pdf",
        "save no.pdf old.pdf", "save locked.pdf old.pdf", "save in.pdf missing/out.pdf",
        "pages in.pdf old.pdf 1,3", "pages locked.pdf out.pdf 1", "sign in.pdf old.pdf no.pdf",
        "sign in.pdf out.pdf missing.p12", "convert missing.txt out.pdf", "info in.pdf >/dev/full"}) {
    const Result result = Run(arguments);
    EXPECT_EQ(result.status, 1) << arguments;
    EXPECT_THAT(result.output, IsEmpty()) << arguments;
    EXPECT_GT(result.errors.size(), 5U) << arguments;
    // The first line end is also the last character, so the message is exactly one line.
    EXPECT_EQ(result.errors.find('\n'), result.errors.size() - 1) << arguments << result.errors;
  }
  EXPECT_EQ(m_files.Names(), names);
  EXPECT_EQ(m_files.Read("old.pdf"), "precious");
}

TEST_F(Program, ShowsObjects) {
  // The keys come out sorted by name, though the file has /Type first.
  EXPECT_EQ(Get("object in.pdf 1"), "<</Pages 2 0 R/Type/Catalog>>\n");
  // /Size is one more than the highest number of an object, which is 5.
  EXPECT_EQ(Get("object in.pdf trailer"), "<</Root 1 0 R/Size 6>>\n");
  EXPECT_EQ(Get("object in.pdf 5"), "<</Filter/ASCIIHexDecode/Length 7>>\n");
  // A number without an object means null in a PDF, so this is an answer and no error.
  EXPECT_EQ(Get("object in.pdf 9"), "null\n");
  EXPECT_EQ(Get("stream in.pdf 5"), "Hi!");
  // --raw gives the bytes as stored, 7 with the end mark, and the line before gives what they
  // decode to.
  EXPECT_EQ(Get("stream --raw in.pdf 5"), "486921>");
}

TEST_F(Program, ShowsText) {
  // The table maps the digit 1 to ü and the digit 2 to a form feed, so "Gr1n 2" reads "Grün" with
  // a form feed behind it.
  m_files.Write("text.pdf",
                flx::SDF::PDFFile()
                    .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                    .Add(2, "<< /Type /Pages /Kids [3 0 R 4 0 R] /Count 2 /MediaBox [0 0 99 99] >>")
                    .Add(3,
                         "<< /Type /Page /Parent 2 0 R /Contents 5 0 R /Resources << /Font << "
                         "/F << /Subtype /Type1 /BaseFont /Courier /ToUnicode 6 0 R >> >> >> >>")
                    .Add(4, "<< /Type /Page /Parent 2 0 R >>")
                    .AddStream(5, "", "BT /F 9 Tf 9 9 Td (Gr1n 2) Tj ET")
                    .AddStream(6, "", "2 beginbfchar <31> <00FC> <32> <000C> endbfchar")
                    .AddXRef("/Root 1 0 R")
                    .Text());
  // A form feed ends each page in the output. One that comes from the text has to be replaced, or
  // the reader would count a page too many. The second \f is the empty page 2.
  EXPECT_EQ(Get("text text.pdf"), "Grün \uFFFD\n\f\f");
  EXPECT_EQ(Get("text text.pdf --pages 2,1"), "\fGrün \uFFFD\n\f");
  const std::string xml = Get("text text.pdf --xml");
  EXPECT_THAT(xml, HasSubstr(" ?>\n<Document>\n<Page num=\"1\""));
  EXPECT_THAT(xml, HasSubstr(">Grün</Word>"));
  EXPECT_THAT(xml, HasSubstr("</Page>\n<Page num=\"2\""));
}

TEST_F(Program, TellsTheLaterVersion) {
  // The version is the later one of the header and the catalog, so /1.7 raises 1.4 but doesn't
  // lower 2.0.
  const struct {
    const char *header, *entry, *version;
  } cases[] = {{"%PDF-1.4\n", "", "1.4"},
               {"%PDF-1.4\n", "/Version /1.7", "1.7"},
               {"%PDF-2.0\n", "/Version /1.7", "2.0"},
               {"%PDF\n", "", "unknown"}};
  for (const auto& c : cases) {
    m_files.Write("in.pdf", flx::SDF::PDFFile(c.header)
                                .Add(1, "<< /Type /Catalog /Pages << /Kids [] /Count 0 >> " +
                                            std::string(c.entry) + " >>")
                                .AddXRef("/Root 1 0 R")
                                .Text());
    EXPECT_THAT(Get("info in.pdf"), HasSubstr("\nversion: " + std::string(c.version) + "\n"));
    // A new file is never of an earlier version.
    Get("save in.pdf out.pdf");
    // Saving raises 1.4 and the unknown version to 1.7 and keeps 2.0.
    EXPECT_THAT(Get("info out.pdf"), HasSubstr(c.version[0] == '2' ? "version: 2.0" : "version: 1.7"));
  }
}

TEST_F(Program, KeepsTerminalsFromObeyingDocuments) {
  // The title holds an escape character followed by [3A, which moves a terminal's cursor up three
  // lines, onto what was printed before. It also has half a surrogate pair and a line end. In the
  // name of the version, #0A and #1B stand for a line end and an escape character.
  m_files.Write("in.pdf",
                flx::SDF::PDFFile()
                    .Add(1, "<< /Type /Catalog /Pages 2 0 R /Version /9#0A#1B >>")
                    .Add(2, "<< /Type /Pages /Kids [] /Count 0 >>")
                    .Add(3, "<< /Title <FEFF 001B 005B 0033 0041 D800 0020 00E9 000A> /Author (\\n) >>")
                    .AddXRef("/Root 1 0 R /Info 3 0 R")
                    .Text());
  EXPECT_THAT(Get("info in.pdf"), HasSubstr("version: 9\nencrypted: no"));
  // Without its escape character, [3A is plain text. The author is nothing but a line end, so the
  // title is the last line.
  EXPECT_THAT(Get("info in.pdf"), testing::EndsWith("repaired: no\ntitle:  [3A é\n"));
}

TEST_F(Program, KeepsProtectionOrSaysThatItIsGone) {
  // The first line is the user's password and the second the owner's. Both end as on Windows, and
  // the \r must not become a part of them.
  m_files.Write("passwords", "user\r\nowner\r\n");
  Get("save in.pdf locked.pdf --encrypt-password-file passwords");
  // The copy must open with the same password and refuse to open without one, so the protection
  // was carried over.
  for (const char* const password : {"user", "owner"}) {
    Get("pages locked.pdf out.pdf 1 --password " + std::string(password));
    EXPECT_THAT(Get("info out.pdf --password " + std::string(password)), HasSubstr("encrypted: yes"));
    EXPECT_EQ(Run("info out.pdf").status, 1) << password;
  }
  // These commands make a new file that isn't protected. That's allowed, so the status is 0, but
  // it must be said.
  for (const char* const arguments :
       {"convert locked.pdf in.pdf out2.pdf --password user", "convert locked.pdf out2.xps --password user",
        "print locked.pdf --to out2.pdf --password user",
        "pdfa locked.pdf 2b --convert out3.pdf --password user"}) {
    const Result result = Run(arguments);
    EXPECT_EQ(result.status, 0) << arguments;
    EXPECT_THAT(result.errors, HasSubstr(" isn't protected by a password")) << arguments;
  }
}

TEST_F(Program, TakesPasswords) {
  // Just the first line counts, without its line end.
  m_files.Write("password", "Schlüssel\r\nsecond line");
  // This letter isn't in PDFDocEncoding, which the methods before aes-256 use for passwords, so it
  // tests another path than the ü does.
  m_files.Write("unicode", "鍵");
  for (const char* const method : {"rc4-128", "aes-128", "aes-256"}) {
    Get("save in.pdf locked.pdf --encrypt Schlüssel 鍵 " + std::string(method));
    for (const char* const option :
         {"--password Schlüssel", "--password 鍵", "--password-file password", "--password-file unicode"})
      EXPECT_THAT(Get("info locked.pdf " + std::string(option)), HasSubstr("encrypted: yes")) << method;
    // --raw leaves the filter alone but not the cipher: the hex digits are the same as in the file
    // before it was encrypted.
    EXPECT_EQ(Get("stream --raw locked.pdf 5 --password 鍵"), "486921>") << method;
    // The file named password has the user's password, which is enough for decrypting here.
    Get("save locked.pdf open.pdf --decrypt --password-file password");
    EXPECT_THAT(Get("info open.pdf"), HasSubstr("encrypted: no")) << method;
  }
}

TEST_F(Program, TakesAnyFileName) {
  // The names are written as the shell needs them. Among them are a line end, an apostrophe, signs
  // that mean something to printf, and a leading hyphen. After -- even --raw is a name. The last
  // one saves in.pdf onto itself.
  for (const char* const name : {"'two words.pdf'", "'a\nb.pdf'", "\"it's.pdf\"", "'%s%n.pdf'",
                                 "Grüße-鍵.pdf", "-x.pdf", "-- --raw", "in.pdf"}) {
    Get("save in.pdf " + std::string(name));
    EXPECT_THAT(Get("info " + std::string(name)), StartsWith("pages: 2\n")) << name;
  }
}

TEST_F(Program, CopiesPagesInOrder) {
  // The list means 2, 1, 2, 2: a page may come more than once, and each time counts.
  Get("pages in.pdf out.pdf 2,1-2,2");
  EXPECT_THAT(Get("info out.pdf"), StartsWith("pages: 4\n"));
  Get("pages out.pdf out.pdf 2");
  EXPECT_THAT(Get("info out.pdf"), StartsWith("pages: 1\n"));
}

TEST_F(Program, CopiesNoPictureOfOtherPages) {
  // Both forms stand in the resources that the pages share, so copying these as they are would
  // bring the other page's form along. The comments in the forms serve as marks.
  m_files.Write("in.pdf", flx::PDF::PagesDoc()
                              .AddPage("/Mine Do")
                              .AddPage("/Other Do")
                              .AddForm(100, "% mine")
                              .AddForm(101, "% other")
                              .Finish("/Resources << /XObject << /Mine 100 0 R /Other 101 0 R >> >>")
                              .Text());
  Get("pages in.pdf out.pdf 1");
  // Finding "% mine" also shows that the streams can be read in the file as text. Otherwise the
  // absence of "% other" would prove nothing.
  EXPECT_THAT(m_files.Read("out.pdf"), AllOf(HasSubstr("% mine"), Not(HasSubstr("% other"))));
}

TEST_F(Program, RedactsAlsoCroppedTextAndAnnotations) {
  // The second number is drawn at a height of 900, above the upper edge of the page, and the third
  // is in an annotation. Both have to go even if nobody sees the one or the page doesn't contain
  // the other.
  m_files.Write(
      "in.pdf",
      flx::PDF::PagesDoc()
          .AddPage("BT /F 10 Tf 9 700 Td (pin 1234 is mine) Tj 0 200 Td (5678) Tj ET",
                   "/Annots [<< /Subtype /FreeText /Rect [9 9 99 39] /DA (/Helv 9 Tf) /Contents (42) >>]")
          .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
          .Text());
  const Result result = Run("redact in.pdf out.pdf '[0-9]+' --regex");
  EXPECT_EQ(result.output, "3\n");
  EXPECT_THAT(Get("text out.pdf"), testing::ContainsRegex("^pin.is mine"));
  // A second run over the result finds no digit, and may write onto its own input.
  EXPECT_EQ(Run("redact out.pdf out.pdf '[0-9]' --regex").output, "0\n");
  EXPECT_EQ(Run("redact in.pdf out.pdf '(' --regex").status, 1);
}

TEST_F(Program, RedactsCommentsAndValuesThatNothingShows) {
  // The word is hidden in a value without a widget, in a hidden widget whose field isn't in the
  // form's list, in a default value, in a comment and in /XFA. The comment has it twice, as plain
  // and as formatted text. Beside them stand public texts that must remain.
  m_files.Write(
      "in.pdf",
      flx::SDF::PDFFile()
          .Add(1, "<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R 6 0 R] /XFA (secret) >> >>")
          .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
          .Add(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Annots [5 0 R 7 0 R 8 0 R] >>")
          .Add(4, "<< /T (no widget) /FT /Ch /V [(a) (Secret)] /DV (public default) >>")
          .Add(
              5,
              "<< /Subtype /Widget /F 2 /Rect [9 9 99 39] /Parent << /T (unlisted) /FT /Tx /V (secret) >> >>")
          .Add(6, "<< /T (other) /FT /Tx /V (public value) /DV (secret) >>")
          .Add(7, "<< /Subtype /Text /Rect [9 9 29 29] /Contents (a secret) /RC (<p>a secret</p>) >>")
          .Add(8, "<< /Subtype /Text /Rect [9 9 29 29] /Contents (public note) >>")
          .AddXRef()
          .Text());
  EXPECT_EQ(Run("redact in.pdf out.pdf secret").output, "4\n");
  const flx::PDF::PDFDoc doc(flx::SDF::AsBytes(m_files.Read("out.pdf")));
  // Without object streams and encryption the objects can be read in the saved bytes, so a search
  // there covers what no command lists. "ecret" finds both spellings, Secret and secret.
  const auto bytes = doc.GetSDFDoc().Save(flx::SDF::SaveNoObjectStreams, nullptr, "%PDF-1.4");
  const std::string file(bytes.begin(), bytes.end());
  EXPECT_THAT(file, testing::Not(HasSubstr("ecret")));
  for (const char* const kept : {"public value", "public default", "public note", "no widget"})
    EXPECT_THAT(file, HasSubstr(kept));
}

TEST_F(Program, RedactsWhatAnOrdinarySearchMisses) {
  const std::string text = "BT /F 20 Tf 20 100 Td (SECRET) Tj ET",
                    form = "/Subtype /Form /BBox [0 0 300 200] ";
  const std::string widget = "/Annots [<< /Subtype /Widget /FT /Tx /T (a) /Rect [9 9 99 39] /F 2 ";
  // Object 50 with the word is the same in each case, but the page reaches it as a form, a
  // pattern, a soft mask or the look of a field. Where the page doesn't use it, the word is in the
  // page's own entries. In the address %53 is the letter S. In the accented case the numbers shift
  // a separate accent over the e, so that both read as one letter.
  const struct {
    const char* name;
    std::string content, page_entries, object, searched = "SECRET";
  } cases[] = {
      {"outside a form's box", "/X Do", "", "/Subtype /Form /BBox [0 0 9 9]"},
      {"in a pattern", "/Pattern cs /P scn 0 0 300 200 re f", "",
       "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 300 200] /XStep 300 /YStep 200"},
      {"in a soft mask", "/G gs 0 0 300 200 re f", "",
       form + "/Group << /S /Transparency /CS /DeviceGray >>"},
      {"without a size", "BT /F 0 Tf 20 100 Td (SECRET) Tj ET", "", form},
      {"replacement text", "/Span << /ActualText (SECRET) >> BDC BT /F 9 Tf (xxxxxx) Tj ET EMC", "", form},
      {"an accent of its own", "BT /F 20 Tf 20 100 Td [(SECR) -110 (\\264) 445 (e)] TJ ET", "", form,
       "SECR\u00E9"},
      {"letters apart in a field", "", widget + "/V (SECRET) /AP << /N 50 0 R >> >>]", form},
      {"only an appearance", "", widget + "/V (x) /AP << /N 50 0 R >> >>]", form},
      {"a choice", "", "/Annots [<< /Subtype /Widget /FT /Ch /T (a) /Rect [9 9 9 9] /Opt [(x) (SECRET)] >>]",
       form},
      {"formatted text", "", "/Annots [<< /Subtype /Text /Rect [9 9 9 9] /RC (<p>SEC<b>RET</b></p>) >>]",
       form},
      {"an address", "", "/Annots [<< /Subtype /Link /Rect [9 9 9 9] /A << /URI (x:%53ECRET) >> >>]", form},
      {"a line end", "", "/Annots [<< /Subtype /Text /Rect [9 9 9 9] /Contents (SEC\\rRET) >>]", form,
       "'SEC RET'"},
  };
  for (const auto& c : cases) {
    // Each page also has PUBLIC on it, to show that not everything was taken away.
    m_files.Write("in.pdf",
                  flx::PDF::PagesDoc()
                      .AddPage("BT /F 20 Tf 20 170 Td (PUBLIC) Tj ET " + c.content, c.page_entries)
                      .AddStream(50, c.object + "/Resources << /Font << /F 60 0 R >> >>", text)
                      .Add(60, "<< /Subtype /Type1 /BaseFont /Courier /Encoding /WinAnsiEncoding >>")
                      .Finish("/Resources << /Font << /F 60 0 R >> /XObject << /X 50 0 R >> /Pattern << /P "
                              "50 0 R >> /ExtGState << /G << /SMask << /S /Luminosity /G 50 0 R >> >> >> >>")
                      .Text());
    const Result result = Run("redact in.pdf out.pdf " + c.searched);
    EXPECT_EQ(result.output, "1\n") << c.name << result.errors;
    // The second run must find nothing, so what the first one counted is really gone.
    EXPECT_EQ(Run("redact out.pdf again.pdf " + c.searched).output, "0\n") << c.name;
    EXPECT_THAT(Get("text out.pdf"), StartsWith("PUBLIC\n")) << c.name;
    const flx::PDF::PDFDoc doc(flx::SDF::AsBytes(m_files.Read("out.pdf")));
    // A link says nothing but its address.
    const bool has_rest = !c.page_entries.empty() && c.page_entries.find("/Link") == std::string::npos;
    // The annotation stays without its word, unless it was a link. The result of true or false is
    // compared as 1 or 0 annotations.
    EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), has_rest) << c.name;
  }
}

TEST_F(Program, RedactsHebrewAsItIsTyped) {
  // The page draws the letters from left to right, as d, c, b, a, so the word's last letter comes
  // first in the file. The table maps a to U+05E9, the letter that is typed first. The search
  // therefore has to turn the drawn order around.
  m_files.Write(
      "in.pdf",
      flx::PDF::PagesDoc()
          .AddPage("BT /F 20 Tf 20 100 Td (dcba) Tj ET")
          .AddStream(50, "",
                     "begincmap 1 begincodespacerange <00> <FF> endcodespacerange 4 beginbfchar <61> <05E9> "
                     "<62> <05DC> <63> <05D5> <64> <05DD> endbfchar endcmap")
          .Finish(
              "/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier /ToUnicode 50 0 R >> >> >>")
          .Text());
  EXPECT_EQ(Run("redact in.pdf out.pdf \u05E9\u05DC\u05D5\u05DD").output, "1\n");
  EXPECT_THAT(Get("text out.pdf"), testing::Not(HasSubstr("\u05DC")));
}

TEST_F(Program, RedactsSlantedTextAlone) {
  // The matrix turns the word by about 37 degrees. An upright box around it would also contain
  // "below", which starts at 100 70, although the line of the word passes above it. So the slanted
  // shape itself has to decide what goes.
  m_files.Write("in.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("BT /F 10 Tf 100 70 Td (below) Tj -80 70 Td (above) Tj ET "
                             "BT /F 30 Tf .8 .6 -.6 .8 50 50 Tm (SECRET) Tj ET")
                    .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
                    .Text());
  EXPECT_EQ(Run("redact in.pdf out.pdf secret").output, "1\n");
  // A capital E occurs in the secret word alone.
  EXPECT_THAT(Get("text out.pdf"),
              testing::AllOf(HasSubstr("below"), HasSubstr("above"), testing::Not(HasSubstr("E"))));
}

TEST_F(Program, SaysThatRedactionLeftOutWhatItCannotRead) {
  // The second closing parenthesis on page 2 closes nothing, and the last Tf gets a string where
  // the size belongs.
  m_files.Write("in.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("BT /F 9 Tf 9 9 Td (one) Tj ET")
                    .AddPage("BT /F 9 Tf 9 9 Td (two)) Tj ET /F (a) Tf")
                    .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
                    .Text());
  // Nobody knows what the rest is, so it goes from the page without a hit as well.
  for (const auto& [text, rest] : {std::pair("one", "two"), {"two", "one"}}) {
    // The message is the same whichever word is searched. Only the word that was searched
    // disappears, and the result reads without any message.
    const Result result = Run(std::string("redact in.pdf out.pdf ") + text);
    EXPECT_EQ(result.output, "1\n");
    EXPECT_THAT(result.errors, StartsWith("Object 12 is damaged, and a part of it is lost\n"));
    EXPECT_THAT(Get("text out.pdf"), testing::AllOf(HasSubstr(rest), testing::Not(HasSubstr(text))));
    EXPECT_EQ(Run("text out.pdf").errors, "");
  }
}

TEST_F(Program, SaysWhatItCannotRead) {
  std::string file = flx::PDF::PagesDoc()
                         .AddPage("BT /F 9 Tf 9 9 Td (one) Tj ET")
                         .AddPage("BT /F 9 Tf 9 9 Td (two) Tj ET")
                         .AddPage("BT /F 9 Tf 9 9 Td (three) Tj ET")
                         .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
                         .Text();
  // The object no longer begins like one. Eight characters replace eight, so the offsets of the
  // others still hold and no repair hides the damage.
  file.replace(file.find("13 0 obj"), 8, "13 x xbj");
  m_files.Write("in.pdf", file);
  const std::string left_out = "Object 13 can't be read and was left out\n";
  const Result text = Run("text in.pdf");
  // The page itself is still there, so its form feed is printed without a text before it, and the
  // pages after it keep their numbers.
  EXPECT_EQ(text.output, "one\n\f\fthree\n\f");
  EXPECT_EQ(text.errors, left_out);
  for (const char* const command :
       {"save in.pdf out.pdf", "save in.pdf out.pdf --linearize", "pages in.pdf out.pdf 1-3",
        "optimize in.pdf out.pdf", "print in.pdf --to out.pdf"}) {
    // The loss is told, but the rest is worth having, so the status is 0. Each output must read
    // just like the damaged input.
    const Result result = Run(command);
    EXPECT_EQ(result.status, 0) << command;
    EXPECT_THAT(result.errors, HasSubstr(left_out)) << command;
    EXPECT_EQ(Run("text out.pdf").output, text.output) << command;
  }
  // An object that can't be read at all might hold the word, so redacting refuses here, where the
  // other commands go on.
  EXPECT_EQ(Run("redact in.pdf never.pdf one").status, 1);

  // Contents that are none cost only their page.
  m_files.Write("in.pdf", flx::PDF::PagesDoc().AddPage("", "/Contents 7").AddPage("").Finish("").Text());
  for (const char* const command : {"text in.pdf", "render in.pdf page%d.png", "print in.pdf --to out.pdf"}) {
    const Result result = Run(command);
    EXPECT_EQ(result.status, 0) << command;
    EXPECT_THAT(result.errors, HasSubstr("is damaged, and a part of it is lost\n")) << command;
  }
  EXPECT_EQ(Run("redact in.pdf never.pdf one").status, 1);

  // Streams are copied as they are. Damaged data in the first one make the others worth a look.
  m_files.Write("in.pdf", flx::PDF::PagesDoc()
                              .AddPage("")
                              .AddStream(50, "/Filter /FlateDecode", "x\x1C\x03\x00")
                              .AddStream(51, "/Filter /FlateDecode", "?")
                              .Finish("")
                              .Text());
  EXPECT_EQ(Run("save in.pdf out.pdf").errors,
            "Object 50 is damaged, and a part of it is lost\n"
            "Object 51 is damaged, and a part of it is lost\n");

  // Of a hundred thousand lines, nobody would see the others.
  for (const int count : {11, 30}) {
    flx::PDF::PagesDoc doc;
    doc.AddPage("");
    std::string errors;
    for (int i = 0; i < count; ++i) {
      doc.AddStream(50 + i, "/Filter /FlateDecode", i == 0 ? "x\x1C\x03\x00" : "?");
      const std::string line = "Object " + std::to_string(50 + i) + " is damaged, and a part of it is lost\n";
      if (i < 10 || count == 11) errors += line;
      if (i == 29) errors += "20 more lines are like this one: " + line;
    }
    m_files.Write("in.pdf", doc.Finish("").Text());
    EXPECT_EQ(Run("save in.pdf out.pdf").errors, errors);
  }
}

TEST_F(Program, FindsPagesThatTheirTreeHasLost) {
  std::string file = flx::PDF::PagesDoc()
                         .AddPage("BT /F 9 Tf 9 9 Td (one) Tj ET")
                         .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
                         .Text();
  // Changes the first digit of the page's number in /Kids, so that 10, for example, becomes 90 and
  // leads nowhere. The length stays the same and with it the offsets. The page object is
  // untouched, and has to be found without the tree.
  file[file.find_first_of("123456789", file.find("/Kids"))] = '9';
  m_files.Write("in.pdf", file);
  EXPECT_EQ(Run("text in.pdf").output, "one\n\f");
}

TEST_F(Program, NamesWhatRedactionDoesNotReach) {
  // The word stands just in a bookmark. Redacting doesn't change it there, so it counts 0 hits but
  // has to tell that the word is still in the file.
  m_files.Write("in.pdf", flx::PDF::PagesDoc()
                              .AddPage("")
                              .Add(50, "<< /Title (a secret) /Parent 51 0 R >>")
                              .Add(51, "<< /First 50 0 R /Last 50 0 R /Count 1 >>")
                              .Finish("", "/Outlines 51 0 R")
                              .Text());
  const Result result = Run("redact in.pdf out.pdf secret");
  EXPECT_EQ(result.output, "0\n");
  EXPECT_EQ(result.errors, "The text is still in bookmarks.\n");
  // With several words each gets a message of its own, and the quotes tell which one is meant.
  EXPECT_EQ(Run("redact in.pdf out.pdf nothing secret").errors,
            "\"nothing\" was not found\n\"secret\" is still in bookmarks.\n");
}

TEST_F(Program, FillsAMarker) {
  m_files.Write("in.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("BT /F 10 Tf 9 700 Td (Dear [NAME], hello) Tj ET")
                    .Finish("/Resources << /Font << /F << /Subtype /Type1 /BaseFont /Courier >> >> >>")
                    .Text());
  // The document has the marker in brackets and the command names it without them. The brackets go
  // with it.
  Get("replace in.pdf out.pdf NAME Zoë");
  EXPECT_THAT(Get("text out.pdf"), StartsWith("Dear Zoë, hello\n"));
}

TEST_F(Program, RewritesOnlyWhatItCanReadWhole) {
  // Page 2 draws something that its resources don't have, so a rewritten page would silently lack
  // it.
  m_files.Write("in.pdf",
                flx::PDF::PagesDoc().AddPage("0 0 1 1 re f").AddPage("/Missing Do").Finish().Text());
  const Result result = Run("rewrite in.pdf out.pdf");
  EXPECT_EQ(result.status, 1);
  EXPECT_THAT(result.errors, HasSubstr("Page 2 can't be rewritten: Missing resource"));
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf"));

  // With page 1 alone the same command works, so page 2 was the reason.
  Get("pages in.pdf in.pdf 1");
  Get("rewrite in.pdf out.pdf");
  const flx::PDF::PDFDoc doc(flx::SDF::AsBytes(m_files.Read("out.pdf")));
  EXPECT_EQ(flx::PDF::GetContentText(doc.GetPage(1).GetContents()), "0 0 1 1  re|f|");
}

TEST_F(Program, Optimizes) {
  std::string content;
  // 13 characters a thousand times are about 13,000 bytes that compress very well, so a quarter of
  // the size is easy to reach.
  for (int i = 0; i < 1000; ++i) content += "0 0 1 1 re f ";
  m_files.Write("in.pdf", flx::PDF::PagesDoc().AddPage(content).Finish().Text());
  const std::string output = Get("optimize in.pdf out.pdf");
  const std::size_t old_size = m_files.Read("in.pdf").size(), new_size = m_files.Read("out.pdf").size();
  // The numbers printed are the real sizes of the two files.
  EXPECT_EQ(output, "before: " + std::to_string(old_size) + " bytes\nafter: " + std::to_string(new_size) +
                        " bytes\n");
  EXPECT_LT(new_size, old_size / 4);
}

TEST_F(Program, StampsTheChosenPages) {
  m_files.Write("in.pdf", flx::PDF::PagesDoc().AddPage("").AddPage("").Finish().Text());
  Get("stamp in.pdf out.pdf Draft --pages 2");
  EXPECT_THAT(Get("text out.pdf --pages 1"), Not(HasSubstr("Draft")));
  EXPECT_THAT(Get("text out.pdf --pages 2"), HasSubstr("Draft"));
}

TEST_F(Program, ShowsTheOutline) {
  EXPECT_THAT(Get("outline in.pdf"), IsEmpty());
  // The entry "Two" names "One" as the next, so following /Next without remembering the way would
  // never end.
  m_files.Write("in.pdf", flx::SDF::PDFFile()
                              .Add(1, "<< /Type /Catalog /Pages 2 0 R /Outlines 4 0 R >>")
                              .Add(2, "<< /Type /Pages /Kids [3 0 R 3 0 R] /Count 1 >>")
                              .Add(3, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 100 100] >>")
                              .Add(4, "<< /First 5 0 R /Last 7 0 R >>")
                              .Add(5, "<< /Title (One) /Parent 4 0 R /Next 7 0 R /First 6 0 R /Last 6 0 R >>")
                              .Add(6, "<< /Title (Below) /Parent 5 0 R /Dest [3 0 R /Fit] >>")
                              // Leads back to the first one.
                              .Add(7, "<< /Title (Two) /Parent 4 0 R /Prev 5 0 R /Next 5 0 R >>")
                              .AddXRef("/Root 1 0 R")
                              .Text());
  // Two blanks stand for each level, and a tab comes before the number of the page if the entry
  // leads to one.
  EXPECT_EQ(Get("outline in.pdf"), "One\n  Below\t1\nTwo\n");
}

TEST_F(Program, ListsAnnotations) {
  // The null between the two references is passed over.
  m_files.Write("in.pdf", flx::SDF::PDFFile()
                              .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                              .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
                              .Add(3, "<< /Type /Page /Parent 2 0 R /Annots [4 0 R null 5 0 R] >>")
                              .Add(4, "<< /Subtype /Text /T (Ann) /Contents (Too long) >>")
                              .Add(5, "<< /Subtype /Widget /T (field) >>")
                              .AddXRef("/Root 1 0 R")
                              .Text());
  // /T is the author of a comment but the name of a widget's field, so that column stays empty for
  // the widget.
  EXPECT_EQ(Get("annotations in.pdf"), "1\tText\tAnn\tToo long\n1\tWidget\t\t\n");
}

TEST_F(Program, CarriesFilesAlong) {
  m_files.Write("a b.txt", "first");
  // The length is given because the first byte is zero, which would end the text.
  m_files.Write("ü.bin", std::string("\0\xFF", 2));
  Get("attach in.pdf out.pdf 'a b.txt' ü.bin");
  Get("extract out.pdf new");
  EXPECT_EQ(m_files.Read("new/a b.txt"), "first");
  EXPECT_EQ(m_files.Read("new/ü.bin"), std::string("\0\xFF", 2));

  // The first file could be attached, but one that is missing fails the whole call, and no output
  // is left.
  EXPECT_EQ(Run("attach in.pdf more.pdf 'a b.txt' missing").status, 1);
  EXPECT_EQ(m_files.Read("more.pdf"), "");
}

TEST_F(Program, TellsOfDamagedAttachments) {
  // The stored block lacks its last letters and the checksum.
  const std::string cut_off("\x78\x01\x01\x05\x00\xFA\xFFhel", 10);
  // With /Size 3 the three letters that came are all that was promised, so nothing is wrong. With
  // 5, or without a size, the damaged stream fails the command. The unfiltered one has a wrong
  // size but reads well, so it gives a message and status 0.
  const struct {
    const char* entries;
    std::string data;
    int status;
  } cases[] = {{"/Filter /FlateDecode", cut_off, 1},
               {"/Filter /FlateDecode /Params << /Size 5 >>", cut_off, 1},
               {"/Filter /FlateDecode /Params << /Size 3 >>", cut_off, 0},
               {"/Params << /Size 5 >>", "hel", 0}};
  for (const auto& c : cases) {
    SCOPED_TRACE(c.entries);
    m_files.Write("in.pdf",
                  flx::SDF::PDFFile()
                      .Add(1,
                           "<< /Type /Catalog /Pages << /Type /Pages /Kids [] /Count 0 >> /Names << "
                           "/EmbeddedFiles << /Names [(a) << /F (a.txt) /EF << /F 2 0 R >> >>] >> >> >>")
                      .AddStream(2, c.entries, c.data)
                      .AddXRef("/Root 1 0 R")
                      .Text());
    const Result result = Run("extract in.pdf new");
    EXPECT_EQ(result.status, c.status);
    EXPECT_EQ(result.errors.empty(), std::string_view(c.entries).ends_with("3 >>"));
    // What can be read is saved in every case, also when the status is 1.
    EXPECT_EQ(m_files.Read("new/a.txt"), "hel");
    // Otherwise the file of this case could pass for that of the next one.
    std::filesystem::remove_all(m_files.Path("new"));
  }
}

TEST_F(Program, ExtractsNothingOutsideTheFolder) {
  flx::SDF::PDFFile file;
  file.Add(1,
           "<< /Type /Catalog /Pages << /Type /Pages /Kids [] /Count 0 >> /Names << /EmbeddedFiles 2 0 R >> "
           ">>")
      .AddStream(3, "", "text");
  std::string names;
  // The names climb out of the folder, start at a root, or are no names at all. The backslashes
  // are escaped for C++ and again for the PDF string, so one of the four is left.
  for (const char* const name : {"../evil", "/tmp/evil", "..", "C:\\\\evil", "a/../../evil", ""}) {
    // The length of the text so far grows with each turn, which gives every entry another key.
    // Added to 1000 it has four digits here, so the keys are also sorted as text, as a name tree
    // requires.
    names += "(" + std::to_string(names.size() + 1000) + ") << /F (" + name + ") /UF (" + name +
             ") /EF << /F 3 0 R >> >> ";
  }
  m_files.Write("in.pdf", file.Add(2, "<< /Names [" + names + "] >>").AddXRef("/Root 1 0 R").Text());
  Get("extract in.pdf new");
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "new"));
  // All six were saved, each as a file of its own, although several names end in the same word.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(m_files.Path("new")), {}), 6);
}

TEST_F(Program, ConvertsImagesAndExportsThemAgain) {
  using flx::Filters::ByteVector;
  // Four pixels in two rows.
  const ByteVector samples = {0x12, 0x34, 0x56, 0x78, 0x9A, 0xBC, 0xDE, 0xF0,
                              0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF};
  // Makes a picture file of the samples: the codec given as compress writes into memory, and the
  // bytes are then stored under the name.
  const auto write = [&](const char* name, auto compress) {
    flx::Filters::MemoryFilter file(0, false);
    flx::Filters::ExtBufInputFilter input(samples);
    flx::Filters::FilterReader reader(input);
    compress(file, reader);
    m_files.Write(name, {reinterpret_cast<const char*>(file.GetData().data()), file.GetData().size()});
  };
  write("a.png", [](auto& file, auto& reader) {
    flx::Filters::FilterWriter writer(file);
    flx::Filters::PNG::PNGCompress(writer, reader, 2, 2, 8, 3, 8, {}, 36);
  });
  write("b.jpg",
        [](auto& file, auto& reader) { flx::Filters::JPEG::JPEGCompress(file, reader, 2, 2, 6, 1); });

  Get("convert a.png b.jpg out.pdf");
  EXPECT_THAT(Get("info out.pdf"), StartsWith("pages: 2\n"));
  Get("images out.pdf new");
  const std::string png = m_files.Read("new/page1-1.png"), jpeg = m_files.Read("b.jpg");
  // The PNG is compared by its samples, because it may be compressed in another way than the
  // original. The JPEG has to be the same file byte by byte, as a PDF can hold it unchanged.
  EXPECT_EQ(flx::Img::Samples(*flx::Img::Import({png.begin(), png.end()})), samples);
  EXPECT_EQ(m_files.Read("new/page2-1.jpg"), jpeg);

  // The picture claims four billion billion pixels and has no data. It must be counted as one that
  // fails, not break off the command or use up the memory.
  m_files.Write("bad.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("/I Do", "/Resources << /XObject << /I 50 0 R >> >>")
                    .AddStream(50, "/Subtype /Image /Width 2000000000 /Height 2000000000 /ImageMask true", "")
                    .Finish()
                    .Text());
  EXPECT_THAT(Run("images bad.pdf none").errors, testing::EndsWith("\n1 image can't be exported\n"));

  // Some programs paint a picture as a pattern through a stencil.
  m_files.Write("stencil.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("/Pattern cs /P scn /I Do",
                             "/Resources << /XObject << /I 50 0 R >> /Pattern << /P 51 0 R >> >>")
                    .AddStream(50, "/Subtype /Image /Width 1 /Height 1 /ImageMask true", "x")
                    .AddTilingPattern(51, "BI /W 1 /H 1 /BPC 8 /CS /G ID x EI")
                    .Finish()
                    .Text());
  Get("images stencil.pdf painted");
  // The first picture of the page isn't enough: the one inside the pattern must come out as well.
  EXPECT_FALSE(m_files.Read("painted/page1-2.png").empty());

  // The output was forgotten.
  EXPECT_EQ(Run("convert a.png b.jpg").status, 1);
  EXPECT_EQ(m_files.Read("b.jpg"), jpeg);
}

TEST_F(Program, ConvertsFilesIntoOneDocument) {
  m_files.Write("notes.txt", "Hello \u00E4\u0416\n");
  Get("save in.pdf locked.pdf --encrypt user owner aes-128");
  // One page, two and one again make four. The same file may be given twice.
  Get("convert notes.txt in.pdf notes.txt out.pdf");
  EXPECT_THAT(Get("info out.pdf"), StartsWith("pages: 4\n"));
  EXPECT_THAT(Get("text out.pdf --pages 1"), StartsWith("Hello \u00E4\u0416"));
  Get("convert locked.pdf copy.pdf --password user");
  EXPECT_THAT(Get("info copy.pdf --password user"), StartsWith("pages: 2\n"));
  Get("attach in.pdf with.pdf notes.txt");
  for (const char* const command : {"convert with.pdf notes.txt joined.pdf", "pages with.pdf page.pdf 1"})
    EXPECT_EQ(Run(command).errors, "The attachments of with.pdf were left out\n");

  const std::vector<std::string> names = m_files.Names();
  const std::string old = m_files.Read("out.pdf");
  // The first two existing files are taken for inputs at the end of a list whose output was
  // forgotten. "./out.pdf" is recognized as the out.pdf that is read, although it's spelled
  // differently.
  const struct {
    const char *arguments, *error;
  } failures[] = {
      // The shell made this of *.pdf.
      {"in.pdf out.pdf", "out.pdf exists"},
      // Or of *.txt *.pdf.
      {"notes.txt notes.txt in.pdf", "in.pdf exists"},
      {"out.pdf notes.txt ./out.pdf", "./out.pdf is read by this command"},
      {"notes.txt new.doc", "The output new.doc can't be written: "},
      {"notes.txt missing.txt out.pdf", "missing.txt: No such file or directory"},
      {"in.pdf locked.pdf notes.txt out.pdf", "locked.pdf: The document needs a password"},
  };
  for (const auto& c : failures) {
    const Result result = Run("convert " + std::string(c.arguments));
    EXPECT_EQ(result.status, 1) << c.arguments;
    EXPECT_THAT(result.errors, StartsWith(c.error));
  }
  // Failures after some inputs were already read must leave no file and not touch the old out.pdf.
  EXPECT_EQ(m_files.Names(), names);
  EXPECT_EQ(m_files.Read("out.pdf"), old);
}

TEST_F(Program, AddsSignaturesThatHold) {
  const std::vector<std::uint8_t> key = flx::SDF::TestKey("Signer").MakePKCS12("secret");
  m_files.Write("key.p12", {reinterpret_cast<const char*>(key.data()), key.size()});
  m_files.Write("password", "secret\n");
  // The key needs its password, and without it no half-made output may stay.
  EXPECT_EQ(Run("sign in.pdf out.pdf key.p12").status, 1);
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "key.p12", "password"));

  Get("sign in.pdf out.pdf key.p12 --key-password-file password");
  const std::string first = m_files.Read("out.pdf");
  // A signature covers the bytes of the file as it was signed, so signing must append. The second
  // signature keeps the whole first file in front, or the first one would break.
  EXPECT_THAT(first, StartsWith(m_files.Read("in.pdf")));
  Get("sign out.pdf out.pdf key.p12 --key-password-file password");
  EXPECT_THAT(m_files.Read("out.pdf"), StartsWith(first));
  // These commands write the file anew, which the signatures don't outlive, so they have to warn.
  for (const char* const command : {"save", "flatten"})
    EXPECT_THAT(Run(std::string(command) + " out.pdf new.pdf").errors,
                StartsWith("The signatures don't hold"))
        << command;
}

// The folder for temporary files, as users set it.
struct TempFolder : flx::Scratch {
  // The program inherits the environment of the test, so it puts its temporary files here. The
  // folder exists before the variable names it, and the variable is removed before the folder is.
  TempFolder() { setenv("TMPDIR", Path("").c_str(), 1); }
  ~TempFolder() { unsetenv("TMPDIR"); }
};

TEST_F(Program, PrintsToARealPrinter) {
  const flx::TestPrinter printer;
  const TempFolder temp_files;
  // Each form feed ends a page, so there are three.
  m_files.Write("notes.txt", "first\fsecond\fthird\f");
  Get("convert notes.txt notes.pdf");
  const std::string print = "print notes.pdf --printer " + printer.GetUri();

  // Two pages on one sheet give a document of a single page. The copies and the sides are passed
  // on as options of the job and don't change the document itself.
  Get(print + " --pages 2-3 --per-sheet 2 --paper a4 --copies 2 --duplex long");
  const flx::TestPrinter::Job job = printer.TakeJob();
  for (const char* const option :
       {"JOB_NAME=notes.pdf\n", "MEDIA=iso_a4", "COPIES=2\n", "SIDES=two-sided-long"})
    EXPECT_THAT(job.options, HasSubstr(option));
  m_files.Write("printed.pdf", job.document);
  EXPECT_THAT(Get("text printed.pdf"), testing::AllOf(HasSubstr("second"), HasSubstr("third")));
  EXPECT_THAT(Get("text printed.pdf"), testing::Not(HasSubstr("first")));
  EXPECT_THAT(Get("info printed.pdf"), StartsWith("pages: 1\n"));

  const std::vector<std::string> names = m_files.Names();
  // Each of these calls must fail before a job is sent. The address of the printer is the end of
  // print, so "/other" changes it to that of a queue that isn't there. The preview needs %d
  // because three pages make several sheets.
  const struct {
    std::string arguments, error;
  } failures[] = {
      {print + " --pages 4", "Invalid page 4\n"},
      {print + " --pages all", "Pages are given as in 1-3,7\n"},
      {print + "/other", "The printer refuses: "},
      {print + " --paper 50x50", "There is no paper of this size\n"},
      {"print notes.pdf --printer no-such-queue", "There is no printer \"no-such-queue\"\n"},
      {"print notes.pdf --to ./notes.pdf", "./notes.pdf is read by this command"},
      {"print notes.pdf --to missing/out.pdf", "missing/out.pdf: No such file or directory\n"},
      {"print missing.pdf --to out.pdf", "missing.pdf: No such file or directory\n"},
      {"print notes.pdf --preview out.png", "Several sheets need %d"},
  };
  for (const auto& c : failures) {
    const Result result = Run(c.arguments);
    EXPECT_EQ(result.status, 1) << c.arguments;
    EXPECT_THAT(result.errors, StartsWith(c.error));
  }
  EXPECT_FALSE(printer.HasJob());
  EXPECT_EQ(m_files.Names(), names);
  EXPECT_THAT(temp_files.Names(), IsEmpty());
}

TEST_F(Program, KeepsPrintedSheetsAsFilesAndPictures) {
  // Both pages fit on one sheet, so there is just one picture, and %d becomes 1. The second
  // command has one page to a sheet, which is why the copy of its output has two.
  Get("print in.pdf --to out.pdf --preview sheet%d.png --per-sheet 2");
  Get("print in.pdf --to out.xps");
  EXPECT_THAT(m_files.Names(), ElementsAre("in.pdf", "out.pdf", "out.xps", "sheet1.png"));
  EXPECT_THAT(Get("info out.pdf"), StartsWith("pages: 1\n"));
  Get("convert out.xps copy.pdf");
  EXPECT_THAT(Get("info copy.pdf"), StartsWith("pages: 2\n"));
}

TEST_F(Program, LeavesNothingOfAPrintedFormBehind) {
  const TempFolder temp_files;
  // Its appearance is made for the print, and waits in a temporary file.
  m_files.Write("form.pdf",
                flx::PDF::PagesDoc()
                    .AddPage("", "/Annots [100 0 R]")
                    .Add(100, "<< /Subtype /Widget /F 4 /FT /Tx /T (a) /V (Ann) /Rect [0 0 90 20] >>")
                    .Finish("", "/AcroForm << /Fields [100 0 R] /NeedAppearances true >>")
                    .Text());
  // The field has a value but no appearance, and /NeedAppearances asks the program to make one. If
  // that were skipped, "Ann" wouldn't be printed.
  Get("print form.pdf --to out.pdf");
  EXPECT_THAT(Get("text out.pdf"), HasSubstr("Ann"));
  EXPECT_THAT(temp_files.Names(), IsEmpty());
}

}  // namespace
