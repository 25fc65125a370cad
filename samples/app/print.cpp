// The command print: how an app prints a document, and shows the sheets before.
#include <png.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <csignal>
#include <filesystem>
#include <limits>
#include <stdexcept>

#include <strings.h>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Print/PDFPrintManager.h>

#include "Commands.h"
#include "OpenDocument.h"

using folivex::Make;
using folivex::Ref;
using folivex::String;
using folivex::PDF::PDFDoc;
using folivex::PDF::PDFPrintManager;
using folivex::Printing::Bitmap;
using folivex::Printing::ColorMode;
using folivex::Printing::Completion;
using folivex::Printing::Duplex;
using folivex::Printing::FileTarget;
using folivex::Printing::IPackageTarget;
using folivex::Printing::IPreviewTarget;
using folivex::Printing::IResourceLoader;
using folivex::Printing::Orientation;
using folivex::Printing::PackageFormat;
using folivex::Printing::PageDescription;
using folivex::Printing::Paper;
using folivex::Printing::PrinterTarget;
using folivex::Printing::PrintManager;
using folivex::Printing::PrintOption;
using folivex::Printing::PrintTask;
using folivex::Printing::PrintTaskOptions;

namespace {

// The value that the option names, or that of the first word without it.
template <class T>
T Choose(const Arguments& arguments, const char* option,
         const std::vector<std::pair<const char*, T>>& choices) {
  // Joins the names to one text, such as "long|short", which FindChoice gets. Its result is the
  // index into choices, so the names must keep the order of the list. Whoever adds a choice must
  // also leave the default in first place.
  std::string names;
  for (const auto& [name, value] : choices) names += (names.empty() ? "" : "|") + std::string(name);
  return choices[FindChoice(arguments.Get(option, choices[0].first), option, names)].second;
}

// Only .xps, in upper or lower case, gives XPS. Anything else gives PDF, also a name without an
// extension.
PackageFormat ChooseFormat(const std::string& path) {
  const std::string extension = std::filesystem::path(path).extension();
  return strcasecmp(extension.c_str(), ".xps") == 0 ? PackageFormat::e_xps : PackageFormat::e_pdf;
}

// The order of the checks decides. --to comes first, and Print has already refused it together
// with --printer. A preview with --printer falls through to the last line, so that it has the
// papers of that printer.
Ref<IPackageTarget> ChooseTarget(const Arguments& arguments) {
  const std::string output = arguments.Get("--to");
  if (arguments.Has("--to")) return FileTarget::New(output, ChooseFormat(output));
  // For previews alone, the papers of a file do.
  if (arguments.Has("--preview") && !arguments.Has("--printer"))
    return FileTarget::New("/dev/null", PackageFormat::e_pdf);
  return PrinterTarget::New(arguments.Get("--printer"));
}

// Real apps have these texts in the user's language, and titles for all options.
class Texts final : public IResourceLoader {
public:
  // Keys without a text of their own come back unchanged.
  String GetString(const String& key) override {
    return key == "PDFPrintManager_PageRangeError" ? "Pages are given as in 1-3,7" : key;
  }
};

// What is the default of all jobs needs no option.
void SetDefaults(const Arguments& arguments, PDFPrintManager& manager) {
  using folivex::PDF::PrintAnnotations;
  using folivex::PDF::PrintScaling;
  // Pages that share a sheet mustn't lie over each other.
  const auto actual = arguments.Get("--per-sheet", "1") == "1" ? PrintScaling::e_off : PrintScaling::e_reduce;
  // The first entry is the default, so shrink holds without --scale. With "--scale actual
  // --per-sheet 4" the pages are still reduced; with one page per sheet, actual switches scaling
  // off.
  manager.SetDefaultScaling(Choose<PrintScaling>(
      arguments, "--scale",
      {{"shrink", PrintScaling::e_reduce}, {"fit", PrintScaling::e_fit}, {"actual", actual}}));
  manager.SetDefaultAnnotations(
      Choose<PrintAnnotations>(arguments, "--annotations",
                               {{"shown", PrintAnnotations::e_shown},
                                {"none", PrintAnnotations::e_none},
                                {"summary", PrintAnnotations::e_with_comment_summary}}));
  // Columns come before rows: 2 pages lie side by side as {2, 1}, and 8 as {4, 2}. These two are
  // wider than high in pages, and SetOptions turns their sheets to landscape. A new choice with
  // such a shape needs a change there too.
  const auto [columns, rows] = Choose<std::pair<int, int>>(
      arguments, "--per-sheet", {{"1", {1, 1}}, {"2", {2, 1}}, {"4", {2, 2}}, {"8", {4, 2}}, {"16", {4, 4}}});
  manager.SetDefaultPagesPerSheet(columns, rows);
  manager.SetDefaultPageBorder(arguments.Has("--border"));
  manager.SetDefaultAutoRotate(!arguments.Has("--no-rotate"));
}

// Looks for a name among the papers of the target first, and reads the text as a size such as
// 612x792 only if none fits.
Paper FindPaper(const std::string& text, const std::vector<Paper>& papers) {
  // The letters come as unsigned char because tolower is undefined for negative values, which the
  // bytes of UTF-8 beyond ASCII can have in a plain char.
  const auto is_same_letter = [](unsigned char a, unsigned char b) {
    return std::tolower(a) == std::tolower(b);
  };
  for (const Paper& paper : papers) {
    const std::string name = paper.name.ToUtf8();
    // With both ends given, std::equal compares the lengths too: "a4" finds "A4", but "a" doesn't.
    if (std::equal(name.begin(), name.end(), text.begin(), text.end(), is_same_letter)) return paper;
  }
  const std::vector<std::string> sides = Split(text, 'x');
  // Only digits and one x pass. "8.5x11" is refused for its point, and "1x2x3" for its three
  // parts.
  if (sides.size() != 2 || text.find_first_not_of("0123456789x") != std::string::npos)
    throw std::runtime_error("There is no paper \"" + text + "\"");
  Paper paper;
  // Scales by 96/72, so that 612x792 becomes 816 by 1056. The divisor is a double to keep
  // fractions: 100 becomes 133.33 and not 133.
  paper.width = ToNumber(sides[0], "--paper") * 96 / 72.0;
  paper.height = ToNumber(sides[1], "--paper") * 96 / 72.0;
  return paper;
}

// Changes only what the arguments name, so that the task keeps its own values for the rest. It
// needs the options of a requested task, since the papers to choose from are in them.
void SetOptions(const Arguments& arguments, PrintTaskOptions& options) {
  if (arguments.Has("--paper")) options.SetPaper(FindPaper(arguments.Get("--paper"), options.GetPapers()));
  const std::string per_sheet = arguments.Get("--per-sheet");
  if (arguments.Has("--landscape") || per_sheet == "2" || per_sheet == "8")
    options.SetOrientation(Orientation::e_landscape);
  if (arguments.Has("--gray")) options.SetColorMode(ColorMode::e_gray);
  if (arguments.Has("--duplex"))
    options.SetDuplex(Choose<Duplex>(arguments, "--duplex",
                                     {{"long", Duplex::e_long_edge}, {"short", Duplex::e_short_edge}}));
  if (arguments.Has("--copies"))
    options.SetCopies(static_cast<int>(ToNumber(arguments.Get("--copies"), "--copies")));
  // Without --pages the range stays as it is. With it, one option is switched to PrintRange, and
  // the other takes the text, such as 1-3,7.
  if (!arguments.Has("--pages")) return;
  options.GetOption("PageRangeTitle")->TrySetValue("PrintRange");
  const Ref<PrintOption> range = options.GetOption("PageRangeEditTitle");
  range->TrySetValue(arguments.Get("--pages"));
  // A dialog shows the mistake beside the text. Here, all pages would be printed.
  if (!range->GetErrorText().IsEmpty()) throw std::runtime_error(range->GetErrorText().ToUtf8());
}

// Writes the sheets of the preview as PNG files, one for each call of DrawPage. An exception from
// here ends the command, as Print waits for the preview.
class Pictures final : public IPreviewTarget {
public:
  explicit Pictures(std::string path) : m_path(std::move(path)) {}

  // A single sheet can do without %d. With more, each picture would replace the one before it.
  void SetJobPageCount(int count) override {
    if (count > 1 && m_path.find("%d") == std::string::npos)
      throw std::runtime_error("Several sheets need %d in the name of the pictures, for their number");
  }
  void DrawPage(int sheet, const Bitmap& picture) override {
    std::string path = m_path;
    // Only the first %d is replaced: sheet 3 of OUT%d.png goes to OUT3.png. A name without it
    // stays as it is.
    if (const std::size_t place = path.find("%d"); place != std::string::npos)
      path.replace(place, 2, std::to_string(sheet));
    // The braces set all fields to zero. libpng needs that for its own pointer in the struct, and
    // the version before the call.
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = static_cast<png_uint_32>(picture.width);
    image.height = static_cast<png_uint_32>(picture.height);
    image.format = PNG_FORMAT_BGRA;
    // A full disk leaves the old picture as it was. Pipes and devices have none.
    std::error_code error;
    // OUT3.png is written as OUT3.png.new and renamed once it's complete. If the path doesn't
    // exist yet, is_other is false and doesn't throw, thanks to the error code.
    const std::string new_path = std::filesystem::is_other(path, error) ? path : path + ".new";
    // The result is 0 on failure, and the reason is then in image.message. The stride is passed
    // along, so rows may be longer than their pixels.
    if (!png_image_write_to_file(&image, new_path.c_str(), 0, picture.bgra.data(), picture.stride, nullptr))
      throw std::runtime_error(path + ": " + image.message);
    if (new_path != path) std::filesystem::rename(new_path, path);
  }
  void InvalidatePreview() override {}

private:
  const std::string m_path;
};

// For Ctrl+C, after which the printer is told and no file stays behind.
std::atomic<PrintTask*> running_task = nullptr;
// Uses the pointer without a test for null, so Submit must set it before it installs this handler.
void CancelRunningTask(int /*signal*/) { running_task.load()->Cancel(); }

// Sends the job and waits until it's done. Meanwhile Ctrl+C cancels the job instead of ending the
// process. The global pointer owns nothing: the caller's Ref keeps the task alive during the wait.
void Submit(const Ref<PrintTask>& task) {
  running_task = task.get();
  const auto old_handler = std::signal(SIGINT, CancelRunningTask);
  const Completion completion = task->SubmitAsync()->Get();
  std::signal(SIGINT, old_handler);
  if (completion == Completion::e_cancelled) throw std::runtime_error("The job was cancelled");
}

// The manager lives as long as the process, and keeps the document with its temporary file while that is
// registered.
class Registration {
public:
  Registration(PDFPrintManager& manager, const Ref<PDFDoc>& doc, const String& title) : m_manager(manager) {
    m_manager.RegisterForPrintTask(doc, title);
  }
  // A copy would unregister the document a second time, and too early.
  Registration(const Registration&) = delete;
  Registration& operator=(const Registration&) = delete;
  ~Registration() { m_manager.UnregisterForPrintTask(); }

private:
  PDFPrintManager& m_manager;
};

}  // namespace

// The order matters: the defaults are set and the document is registered before the task is
// requested, and the options of the task come after that. A preview is finished before the job is
// submitted.
void Print(const Arguments& arguments) {
  if (arguments.Has("--printer") && arguments.Has("--to"))
    throw WrongUsage{"Sheets go to a printer or, with --to, into a file"};
  const Ref<PDFPrintManager> manager = PDFPrintManager::GetInstance();
  SetDefaults(arguments, *manager);
  manager->AddPageRangeOption();
  manager->SetSetResourceLoader(Make<Texts>());
  const std::string& path = arguments.operands[0];
  const Ref<PDFDoc> doc = OpenDocument(path, GetPassword(arguments));
  const bool is_protected = doc->GetSecurityHandler() != nullptr;
  // Stands between doc and task, as locals go in reverse order: first this reference to the task,
  // then the registration, and the document last.
  const Registration registration(*manager, doc, std::filesystem::path(path).filename().string());

  const Ref<PrintTask> task = PrintManager::GetForCurrentView()->RequestPrint(ChooseTarget(arguments));
  SetOptions(arguments, *task->GetOptions());
  if (arguments.Has("--preview")) {
    // Read after SetOptions, so that the preview has the size of the chosen paper and orientation.
    const PageDescription sheet = task->GetOptions()->GetTicket().GetPageDescription();
    const auto pictures = Make<Pictures>(arguments.Get("--preview"));
    // The range from 1 to the largest int takes in all sheets. Get waits until they are drawn.
    task->PreviewAsync(pictures, 1, std::numeric_limits<int>::max(), sheet.width, sheet.height)->Get();
  }
  // --preview alone prints nothing. With --printer or --to, the job follows the preview, and
  // without any of the three it goes to a printer.
  if (arguments.Has("--printer") || arguments.Has("--to") || !arguments.Has("--preview")) Submit(task);
  const bool has_wishes = arguments.Has("--copies") || arguments.Has("--duplex") || arguments.Has("--gray");
  if (has_wishes && arguments.Has("--to"))
    std::fputs("The file has the sheets alone: --copies, --duplex and --gray are for printers\n", stderr);
  if (is_protected && arguments.Has("--to")) WarnOfOpenOutput(arguments.Get("--to"));
}
