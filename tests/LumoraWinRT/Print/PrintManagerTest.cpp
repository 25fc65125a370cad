/*
 * Prints small generated PDFs through the print manager and looks at what comes out, with no
 * printer and no window. Tray stands in for the printer and keeps the submitted package, while
 * Screen takes the previews and records where their ink lies. A test registers a document,
 * requests a task, chooses options on it, and then previews or submits it. The print manager is
 * one shared instance, so the Print fixture sets it up before each test and has to undo options,
 * registration and loader afterwards. The fixture also checks that jobs leave no temporary files.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <string>
#include <thread>

#include <folivex/Lumora.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Print/PDFPrintManager.h>
#include <folivex/Runtime/Dispatcher.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex::PDF {
namespace {

using namespace folivex::Printing;
using testing::ElementsAre;

// Pages of 90 by 180 points, black from edge to edge but for a white corner at the top left. The last one has
// a comment.
std::string MakeFile(int page_count) {
  // Objects 1 to 4 are fixed and pages are numbered from 10, so two pages become 10 and 11 and
  // Size becomes 12. New shared objects can use 5 to 9 without a clash.
  std::string objects, kids;
  for (int i = 0; i < page_count; ++i) {
    const std::string number = std::to_string(10 + i);
    kids += number + " 0 R ";
    objects += number + " 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 90 180] /Contents 3 0 R" +
               (i == page_count - 1 ? " /Annots [4 0 R]" : "") + ">> endobj\n";
  }
  // The first rectangle fills the lower 135 points and the second the upper right, which leaves 45
  // by 45 points white at the top left. That corner tells how a page was turned. The spaces after
  // the f bring the stream to the 38 bytes given as its length, so a change to the drawing has to
  // keep that number right.
  return "%PDF-1.7\n1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n2 0 obj <</Type /Pages /Count " +
         std::to_string(page_count) + " /Kids [" + kids +
         "]>> endobj\n3 0 obj <</Length 38>> stream\n0 0 90 135 re 45 135 45 45 re f       \nendstream "
         "endobj\n"
         "4 0 obj <</Type /Annot /Subtype /Text /F 2 /Rect [0 0 20 20] /Contents (why?)>> endobj\n" +
         objects + "trailer <</Root 1 0 R /Size " + std::to_string(10 + page_count) + ">>\n";
}

// Only a view of the text. With a temporary, as in ToBytes(MakeFile(2)), it is valid until the end
// of the full expression, so it can be passed on but not stored.
std::span<const std::uint8_t> ToBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Keeps a job. Its paper has four different margins, of 12, 24, 36 and 48 pixels clockwise from the left.
class Tray final : public IPackageTarget {
public:
  PackageFormat GetFormat() override { return format; }
  TargetInfo GetInfo() override {
    TargetInfo info;
    // After the name come width, height and the margins left, top, right and bottom. What can be
    // printed on is 240 - 12 - 36 = 192 pixels wide and 480 - 24 - 48 = 408 high. The positions
    // expected by the tests are worked out from these numbers.
    info.default_paper = {"Small", 240, 480, 12, 24, 36, 48};
    info.papers = {info.default_paper};
    info.wants_upright_sheets = wants_upright_sheets;
    return info;
  }
  // Copies the package into memory, since the file is gone by the time that a test looks. The hook
  // runs after that, so document is filled even when the hook throws.
  void Submit(const String& path, const JobTicket& /*ticket*/, const std::atomic<bool>& /*cancel*/) override {
    std::ifstream file(path.ToUtf8(), std::ios::binary);
    document.assign(std::istreambuf_iterator<char>(file), {});
    if (on_submit) on_submit();
  }

  PackageFormat format = PackageFormat::e_pdf;
  bool wants_upright_sheets = false;
  // Runs inside the submission, where a test can let the target fail or cancel the job halfway.
  std::function<void()> on_submit;
  std::string document;
};

// Where the ink is, as in "12,24-204,432", with the place of the first white pixel in it.
std::string FindInk(const Bitmap& picture) {
  const auto is_dark = [&](int x, int y) {
    // Looks only at the first byte of a pixel, the blue one, which is enough for black on white.
    // Starting with a size_t keeps the product of row and stride from overflowing an int.
    return picture.bgra[std::size_t{1} * y * picture.stride + 4 * x] < 128;
  };
  // Starts with an inside-out box that the first dark pixel sets right. The right and lower edges
  // lie one past the last dark pixel, so the differences are the width and height.
  int x1 = picture.width, y1 = picture.height, x2 = 0, y2 = 0;
  for (int y = 0; y < picture.height; ++y) {
    for (int x = 0; x < picture.width; ++x) {
      if (!is_dark(x, y)) continue;
      x1 = std::min(x1, x), x2 = std::max(x2, x + 1);
      y1 = std::min(y1, y), y2 = std::max(y2, y + 1);
    }
  }
  // No dark pixel has moved the right edge, so there is no box whose corners could be probed.
  if (x2 == 0) return "none";
  // Probes two pixels inside the box, away from blurred edges: x2 - 3 is two pixels in from the
  // last one, x2 - 1. The lower right isn't probed but is the answer when the other three are
  // dark.
  const char* const corner = !is_dark(x1 + 2, y1 + 2)   ? "top left"
                             : !is_dark(x2 - 3, y1 + 2) ? "top right"
                             : !is_dark(x1 + 2, y2 - 3) ? "bottom left"
                                                        : "bottom right";
  return std::to_string(x1) + "," + std::to_string(y1) + "-" + std::to_string(x2) + "," + std::to_string(y2) +
         " " + corner;
}

class Screen final : public IPreviewTarget {
public:
  void SetJobPageCount(int count) override { sheet_count = count; }
  void DrawPage(int sheet, const Bitmap& picture) override {
    ink[sheet] = FindInk(picture);
    // Copies the pixels, so that whole sheets can be compared once the preview is over.
    pixels[sheet].assign(picture.bgra.begin(), picture.bgra.end());
  }
  void InvalidatePreview() override { ++refresh_count; }

  int sheet_count = 0, refresh_count = 0;
  std::map<int, std::string> ink;
  std::map<int, std::vector<std::uint8_t>> pixels;
};

struct Print : LibraryTest {
  Print() {
    // Sends temporary files to a folder of this test's own, where anything left behind can be
    // noticed.
    Lumora::SetTempPath(m_temp_files.Path(""));
    m_manager->AddPageRangeOption();
    m_manager->AddScalingOption();
    m_manager->AddAnnotationsOption();
    m_manager->AddPagesPerSheetOption();
  }
  // The manager outlives the test, so what was set on it must be undone here, or it would carry
  // over to the next one. The tray has to go before the base class counts the living objects,
  // because members are destroyed only after TearDown.
  void TearDown() override {
    EXPECT_THAT(m_temp_files.Names(), ElementsAre());
    m_manager->UnregisterForPrintTask();
    m_manager->ResetPrintOptions();
    m_manager->SetSetResourceLoader(nullptr);
    m_tray.reset();
    Lumora::SetTempPath(testing::TempDir());
    LibraryTest::TearDown();
  }

  // Registers a new document at each call, in place of the one before. The caller holds no
  // reference to it, so the registration and the task have to keep it alive.
  Ref<PrintTask> Request(int page_count = 10) {
    m_manager->RegisterForPrintTask(PDFDoc::New(ToBytes(MakeFile(page_count))), "Report");
    return PrintManager::GetForCurrentView()->RequestPrint(m_tray);
  }
  // Draws the sheets from 1 to last at the size that the task's own ticket gives, so one pixel of
  // the paper is one pixel of the picture. With 0 nothing is drawn, but the number of sheets is
  // still reported.
  static Ref<Screen> Preview(const Ref<PrintTask>& task, int last = 1) {
    const auto screen = Make<Screen>();
    const PageDescription sheet = task->GetOptions()->GetTicket().GetPageDescription();
    task->PreviewAsync(screen, 1, last, sheet.width, sheet.height)->Get();
    return screen;
  }
  static void Choose(const Ref<PrintTask>& task, const char* option, const String& value) {
    EXPECT_TRUE(task->GetOptions()->GetOption(option)->TrySetValue(value)) << option;
  }

  const flx::Scratch m_temp_files;
  const Ref<PDFPrintManager> m_manager = PDFPrintManager::GetInstance();
  Ref<Tray> m_tray = Make<Tray>();
};

TEST_F(Print, PagesKeepClearOfTheMargins) {
  // To fit, the page becomes 192 by 384, and half of the 24 pixels left over moves it down from 24
  // to 36. Only reduced, 90 by 180 points at 96 pixels to the inch stay 120 by 240, centred at 12
  // + 36 = 48 and 24 + 84 = 108. On the landscape sheet the lower margin of 48 lies on the left
  // and the left one of 12 at the top. The page is turned to 384 by 192 and starts at 48 + 12 =
  // 60.
  const struct {
    const char* name;
    Orientation orientation;
    const char* scaling;
    const char* ink;
  } cases[] = {
      // 192 by 408 pixels can be printed on, and the page is half as wide as high.
      {"fit", Orientation::e_portrait, "FitToOutputPage", "12,36-204,420 top left"},
      // The page is 120 by 240 pixels large.
      {"only reduced", Orientation::e_portrait, "ReduceToOutputPage", "48,108-168,348 top left"},
      // Turned to the left; the printable area is now 408 by 192, at 48 and 12.
      {"landscape", Orientation::e_landscape, "FitToOutputPage", "60,12-444,204 top right"},
  };
  for (const auto& c : cases) {
    const Ref<PrintTask> task = Request();
    task->GetOptions()->SetOrientation(c.orientation);
    Choose(task, "ScalingTitle", c.scaling);
    EXPECT_EQ(Preview(task)->ink[1], c.ink) << c.name;
  }
}

// What was printed looks like the preview when it is printed once more, as it is.
TEST_F(Print, PreviewAndPrintShowTheSameSheets) {
  for (const char* const annotations : {"DocumentAndAnnotations", "DocumentAndAnnotationsAndComments"}) {
    const Ref<PrintTask> task = Request(3);
    Choose(task, "FlxPagesPerSheetTitle", "2PagesPerSheet");
    Choose(task, "AnnotationsTitle", annotations);
    task->GetOptions()->SetOrientation(Orientation::e_landscape);
    // Asks for more sheets than there are: three pages at two to a sheet make two.
    const Ref<Screen> preview = Preview(task, 9);
    EXPECT_EQ(preview->sheet_count, 2);
    EXPECT_EQ(task->SubmitAsync()->Get(), Completion::e_submitted);

    const Ref<PDFDoc> printed = PDFDoc::New(ToBytes(m_tray->document));
    EXPECT_EQ(printed->GetPageCount(), 2U);
    // Takes away the choices made above, so that the second run doesn't arrange or annotate the
    // finished sheets again.
    m_manager->ResetPrintOptions();
    m_manager->AddScalingOption();
    m_manager->RegisterForPrintTask(printed, "");
    // The target is only there for its format. This task is previewed and not submitted.
    const Ref<PrintTask> again =
        PrintManager::GetForCurrentView()->RequestPrint(FileTarget::New("unused", PackageFormat::e_pdf));
    Paper paper = m_tray->GetInfo().default_paper;
    // The printed sheets already contain the margins. Keeping them on the paper would shrink the
    // sheets a second time, and the pixels would differ.
    paper.left = paper.top = paper.right = paper.bottom = 0;
    again->GetOptions()->SetPaper(paper);
    again->GetOptions()->SetOrientation(Orientation::e_landscape);
    EXPECT_TRUE(Preview(again, 9)->pixels == preview->pixels) << annotations;
    // The reset removed this option and the next one, and the second round chooses an annotations
    // value again.
    m_manager->AddPageRangeOption();
    m_manager->AddAnnotationsOption();
  }
}

TEST_F(Print, PrintersGetLandscapeSheetsOnUprightPaper) {
  m_tray->wants_upright_sheets = true;
  const Ref<PrintTask> task = Request(1);
  task->GetOptions()->SetOrientation(Orientation::e_landscape);
  task->SubmitAsync()->Get();
  const Ref<Page> sheet = PDFDoc::New(ToBytes(m_tray->document))->GetPage(1);
  // The sheet keeps the measures of upright paper, where 240 by 480 pixels are 180 by 360 points,
  // and only its rotation makes it landscape.
  EXPECT_EQ(sheet->GetRotation(), PageRotate::e_270);
  EXPECT_EQ(sheet->GetPageWidth(), 180);
  EXPECT_EQ(sheet->GetPageHeight(), 360);
}

TEST_F(Print, XpsIsWrittenForThoseWhoWantIt) {
  m_tray->format = PackageFormat::e_xps;
  EXPECT_EQ(Request()->SubmitAsync()->Get(), Completion::e_submitted);
  // An XPS document is a ZIP package, and these are the bytes that such a package starts with.
  EXPECT_EQ(m_tray->document.substr(0, 4), "PK\3\4");
}

TEST_F(Print, PagesAreChosenByATypedRange) {
  // With one page to a sheet, the sheet count is the number of chosen pages. A page named twice
  // counts once, so "5,1-3,2" gives 1, 2, 3 and 5. The order matters: "10" is the last good text,
  // so the failing ones after it all keep 1 page. A range has to rise, which rules out "3-3", and
  // a number too large for an int is reported as the largest int. Errors in form show the key of
  // their message, as no resource loader is set.
  const struct {
    const char* text;
    int page_count;
    const char* error;
  } cases[] = {
      {"1-3, 7", 4, ""},
      {" 2 ,4 - 6 ", 4, ""},
      {"5,1-3,2", 4, ""},
      {"10", 1, ""},
      // The pages of the last good text stay.
      {"3-3", 1, "Invalid page(s) in range 3 - 3"},
      {"8-12", 1, "Invalid page(s) in range 8 - 12"},
      {"1,0", 1, "Invalid page 0"},
      {"11", 1, "Invalid page 11"},
      {"99999999999", 1, "Invalid page 2147483647"},
      {"1,,2", 1, "PDFPrintManager_PageRangeError"},
      {"1,", 1, "PDFPrintManager_PageRangeError"},
      {"a", 1, "PDFPrintManager_PageRangeError"},
      {"-3", 1, "PDFPrintManager_PageRangeError"},
      {"1-2-3", 1, "PDFPrintManager_PageRangeError"},
      {"", 1, "PDFPrintManager_PageRangeError"},
  };
  const Ref<PrintTask> task = Request();
  const Ref<PrintOption> range = task->GetOptions()->GetOption("PageRangeEditTitle");
  // Doesn't count yet.
  range->TrySetValue("2");
  EXPECT_EQ(Preview(task, 0)->sheet_count, 10);
  Choose(task, "PageRangeTitle", "PrintRange");
  EXPECT_EQ(Preview(task, 0)->sheet_count, 1);
  for (const auto& c : cases) {
    range->TrySetValue(c.text);
    EXPECT_EQ(range->GetErrorText(), c.error) << c.text;
    EXPECT_EQ(Preview(task, 0)->sheet_count, c.page_count) << c.text;
  }
  Choose(task, "PageRangeTitle", "PrintAll");
  EXPECT_EQ(Preview(task, 0)->sheet_count, 10);
}

TEST_F(Print, LongRangesAreReadHostile) {
  std::string text = "1";
  // Makes a text of 1000001 characters that names the same ten pages again and again. They still
  // count once each, so 10 sheets are expected.
  for (int i = 0; i < 200000; ++i) text += ",1-10";
  const Ref<PrintTask> task = Request();
  Choose(task, "PageRangeTitle", "PrintRange");
  Choose(task, "PageRangeEditTitle", text);
  EXPECT_EQ(Preview(task, 0)->sheet_count, 10);
}

TEST_F(Print, OptionsAreShownInOrderWithTheirDefaults) {
  // Starts without the options that the fixture added, so the list below comes from this test
  // alone.
  m_manager->ResetPrintOptions();
  // Copies is added twice but shown once.
  for (const char* const id :
       {PrintTaskOptions::s_copies, PrintTaskOptions::s_paper, PrintTaskOptions::s_copies})
    m_manager->AddStandardPrintOption(id);
  m_manager->AddScalingOption();
  m_manager->AddPageBorderOption();
  m_manager->AddAnnotationsOption();
  m_manager->AddPageRangeOption();
  m_manager->AddAutoRotateOption();
  m_manager->SetDefaultPageBorder(true);
  m_manager->SetDefaultAnnotations(PrintAnnotations::e_none);
  m_manager->SetDefaultPagesPerSheet(4, 2);
  const Ref<PrintTask> task = Request();
  EXPECT_EQ(task->GetTitle(), "Report");
  const Ref<PrintTaskOptions> options = task->GetOptions();
  // Standard options come first, in the order they were added. The manager's own follow in a fixed
  // order, so scaling comes near the end although it was added before the others.
  EXPECT_THAT(options->DisplayedOptions,
              ElementsAre("Copies", "Paper", "PageRangeTitle", "AutomaticRotationTitle", "PageBorderTitle",
                          "AnnotationsTitle", "ScalingTitle", "FlxPagesPerSheetTitle"));
  const std::pair<const char*, const char*> values[] = {
      {"PageRangeTitle", "PrintAll"},         {"AutomaticRotationTitle", "AutomaticRotationOn"},
      {"PageBorderTitle", "PageBorderOn"},    {"AnnotationsTitle", "DocumentOnly"},
      {"ScalingTitle", "ReduceToOutputPage"}, {"FlxPagesPerSheetTitle", "8PagesPerSheet"}};
  // The defaults had to be set before the task was requested. Four columns by two rows appear as
  // the single value 8PagesPerSheet.
  for (const auto& [id, value] : values) EXPECT_EQ(options->GetOption(id)->GetValue(), value);
  EXPECT_EQ(options->GetOption("ScalingTitle")->GetTitle(), "PDFPrintManager_ScalingTitle");

  // Choosing the same value twice must not insert the text box twice. It appears right behind its
  // option, at index 3, and leaves again with PrintAll.
  Choose(task, "PageRangeTitle", "PrintRange");
  Choose(task, "PageRangeTitle", "PrintRange");
  EXPECT_EQ(options->DisplayedOptions[3], "PageRangeEditTitle");
  EXPECT_EQ(options->DisplayedOptions.size(), 9U);
  Choose(task, "PageRangeTitle", "PrintAll");
  EXPECT_EQ(options->DisplayedOptions.size(), 8U);
  // A value that the option doesn't offer is refused.
  EXPECT_FALSE(options->GetOption("ScalingTitle")->TrySetValue("Twice"));

  // A choice becomes the next default.
  Choose(task, "ScalingTitle", "ScalingOff");
  EXPECT_EQ(Request()->GetOptions()->GetOption("ScalingTitle")->GetValue(), "ScalingOff");
}

// Knows a title for any key but one, and for that one it throws instead of returning an empty
// text.
struct Titles final : IResourceLoader {
  String GetString(const String& key) override {
    if (key == "PDFPrintManager_PrintAll") throw Exception(E_FAIL, "missing");
    return "Title";
  }
};

TEST_F(Print, AppsCanAdjustNewTasks) {
  // The handler runs before RequestPrint returns, so the caller already sees the changed task.
  // After its removal new tasks are upright again, as an orientation doesn't carry over from one
  // task to the next.
  const auto token = m_manager->PrintRequested.Add(
      [](const Ref<PrintTask>& task) { task->GetOptions()->SetOrientation(Orientation::e_landscape); });
  EXPECT_EQ(Request()->GetOptions()->GetOrientation(), Orientation::e_landscape);
  m_manager->PrintRequested.Remove(token);
  EXPECT_EQ(Request()->GetOptions()->GetOrientation(), Orientation::e_portrait);
}

TEST_F(Print, MissingTitlesAreNamed) {
  m_manager->SetSetResourceLoader(Make<Titles>());
  try {
    Request();
    ADD_FAILURE();
  } catch (const Exception& failure) {
    // The manager reports a failure of its own that names the key. The loader's E_FAIL doesn't
    // come through.
    EXPECT_EQ(failure.GetHResult(), 1U);
    EXPECT_THAT(failure.what(), testing::StartsWith("Key PDFPrintManager_PrintAll not found in resource"));
  }
}

TEST_F(Print, FailuresPrintNothing) {
  const auto submit = [&] { Request()->SubmitAsync()->Get(); };
  // With no document registered there is no task, and null is returned instead of an exception.
  EXPECT_EQ(PrintManager::GetForCurrentView()->RequestPrint(m_tray), nullptr);
  m_tray->on_submit = [] { throw Exception(E_FAIL, "No paper"); };
  EXPECT_EQ(GetFailure(submit), E_FAIL);
  m_tray->on_submit = nullptr;
  // The failure stays with its job, and a new request to the same tray succeeds.
  EXPECT_EQ(GetFailure(submit), S_OK);

  // Forgets the job that just succeeded, so the last check proves that none of the cases from here
  // on reached the tray.
  m_tray->document.clear();
  EXPECT_EQ(GetFailure([&] {
              m_manager->RegisterForPrintTask(PDFDoc::New(), "");
              PrintManager::GetForCurrentView()->RequestPrint(m_tray)->SubmitAsync()->Get();
            }),
            E_FAIL)
      << "no pages";
  // Zero, negative and too large numbers are refused when the default is set, before there is a
  // task.
  for (const auto& [columns, rows] : {std::pair(0, 1), {1, -1}, {257, 1}}) {
    EXPECT_EQ(GetFailure([&, c = columns, r = rows] { m_manager->SetDefaultPagesPerSheet(c, r); }),
              E_INVALIDARG);
  }
  const auto preview = [&](double width, double height) {
    return GetFailure([&] { Request()->PreviewAsync(Make<Screen>(), 1, 1, width, height)->Get(); });
  };
  EXPECT_EQ(preview(0, 100), E_INVALIDARG);
  EXPECT_EQ(preview(100, 1e9), E_INVALIDARG);
  // Comparisons with NaN are false, so a size check that only looks for values too small or too
  // large would let it through.
  EXPECT_EQ(preview(std::nan(""), 100), E_INVALIDARG);
  EXPECT_TRUE(m_tray->document.empty());
}

TEST_F(Print, JobsBelongToTheirDocument) {
  const Ref<PrintTask> task = Request(2);
  // Neither the next registration nor the end of the document matters to it.
  const Ref<PDFDoc> other = PDFDoc::New(ToBytes(MakeFile(5)));
  // Replaces the registration after task was requested. The task keeps its own document and still
  // has two sheets below.
  m_manager->RegisterForPrintTask(other, "");
  const Ref<PrintTask> next = PrintManager::GetForCurrentView()->RequestPrint(m_tray);
  EXPECT_EQ(next->GetTitle(), "Untitled");
  // The document is closed before the job has started, yet the job prints its five pages.
  other->Close();
  EXPECT_EQ(Preview(task)->sheet_count, 2);
  EXPECT_EQ(next->SubmitAsync()->Get(), Completion::e_submitted);
  EXPECT_EQ(PDFDoc::New(ToBytes(m_tray->document))->GetPageCount(), 5U);
  // A task can be submitted once, and the refusal comes from SubmitAsync itself, without waiting
  // for a result. Its options are fixed from then on as well.
  EXPECT_EQ(GetFailure([&] { next->SubmitAsync(); }), E_FAIL) << "twice";
  EXPECT_EQ(GetFailure([&] { next->GetOptions()->SetCopies(2); }), E_FAIL) << "too late";
}

TEST_F(Print, PagesThatAreMissingInADamagedFileDontStopTheOthers) {
  std::string file = MakeFile(2);
  // The page tree now claims seven pages but lists two. The two real ones are printed and the
  // other five are passed over.
  file.replace(file.find("/Count 2"), 8, "/Count 7");
  m_manager->RegisterForPrintTask(PDFDoc::New(ToBytes(file)), "");
  PrintManager::GetForCurrentView()->RequestPrint(m_tray)->SubmitAsync()->Get();
  EXPECT_EQ(PDFDoc::New(ToBytes(m_tray->document))->GetPageCount(), 2U);
}

TEST_F(Print, CancelledJobsDontAffectTheNext) {
  const Ref<PrintTask> task = Request();
  // Cancels a task that was requested but not yet submitted. It ends with a result of its own and
  // not with an exception.
  m_manager->CancelPrinting();
  EXPECT_EQ(task->SubmitAsync()->Get(), Completion::e_cancelled);
  EXPECT_TRUE(m_tray->document.empty());
  // Here the target fails because the job was cancelled. The cancellation counts as the outcome,
  // and the E_FAIL isn't passed on.
  m_tray->on_submit = [&] {
    m_manager->CancelPrinting();
    throw Exception(E_FAIL, "Interrupted");
  };
  EXPECT_EQ(Request()->SubmitAsync()->Get(), Completion::e_cancelled);
  m_tray->on_submit = nullptr;
  EXPECT_EQ(Request()->SubmitAsync()->Get(), Completion::e_submitted);
  EXPECT_FALSE(m_tray->document.empty());
}

TEST_F(Print, CancelledJobsDontWaitForTheDocument) {
  const Ref<PDFDoc> doc = PDFDoc::New(ToBytes(MakeFile(1)));
  m_manager->RegisterForPrintTask(doc, "");
  const Ref<PrintTask> task = PrintManager::GetForCurrentView()->RequestPrint(m_tray);
  // Holds the document's lock while the job needs it. The result is awaited before Unlock, so a
  // job that couldn't be cancelled while waiting for the lock would hang here.
  doc->Lock();
  const auto job = task->SubmitAsync();
  m_manager->CancelPrinting();
  EXPECT_EQ(job->Get(), Completion::e_cancelled);
  doc->Unlock();
}

TEST_F(Print, ChangedOptionsAskForANewPreviewOnTheUIThread) {
  const Ref<Dispatcher> dispatcher = Dispatcher::New();
  const Ref<PrintTask> task = Request();
  const Ref<Screen> screen = Preview(task);
  task->GetOptions()->SetCopies(3);
  // Changing an option only queues the notice. It reaches the screen when this thread processes
  // its events, so the screen isn't called from within SetCopies.
  EXPECT_EQ(screen->refresh_count, 0);
  dispatcher->ProcessEvents();
  EXPECT_EQ(screen->refresh_count, 1);
}

TEST_F(Print, OptionsCanChangeDuringAPreviewThreads) {
  const Ref<PrintTask> task = Request();
  // Isn't awaited, so the options change while ten sheets are being drawn. Which arrangement the
  // sheets show is left open.
  const auto preview = task->PreviewAsync(Make<Screen>(), 1, 10, 100, 200);
  for (int i = 0; i < 50; ++i)
    Choose(task, "FlxPagesPerSheetTitle", i % 2 ? "1PagePerSheet" : "4PagesPerSheet");
  const auto second = task->PreviewAsync(Make<Screen>(), 1, 10, 100, 200);
  // Joins two previews that may still be running. No option is changed after this, since a
  // submitted task refuses it.
  const auto job = task->SubmitAsync();
  // Waiting for the previews brings out their failures, and it lets them finish before the fixture
  // counts the living objects.
  preview->Get();
  second->Get();
  EXPECT_EQ(job->Get(), Completion::e_submitted);
}

}  // namespace
}  // namespace folivex::PDF
