#pragma once
#include <cstdint>

#include <folivex/Printing/PrintManager.h>
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Event.h>

namespace folivex::PDF {
class PDFDoc;

enum class PrintScaling : std::int32_t { e_off = 0, e_fit = 1, e_reduce = 2 };
enum class PrintAnnotations : std::int32_t { e_none = 0, e_shown = 1, e_with_comment_summary = 2 };

// Prints documents. The app registers one, and Printing::PrintManager::RequestPrint then answers with a task
// for it.
//
// The options that an app adds are offered to the user, who finds the defaults chosen; what he chooses
// becomes the next default. Their ids and items:
//
//   PageRangeTitle          PrintAll, PrintRange
//   PageRangeEditTitle      a text as in "1-3,7", which counts while PrintRange is chosen. A wrong one leaves
//                           the pages as they were, at first all: look at GetErrorText before you print
//   AutomaticRotationTitle  AutomaticRotationOn, AutomaticRotationOff
//   PageBorderTitle         PageBorderOn, PageBorderOff
//   AnnotationsTitle        DocumentAndAnnotations, DocumentAndAnnotationsAndComments, DocumentOnly
//   ScalingTitle            ScalingOff, FitToOutputPage, ReduceToOutputPage
//   FlxPagesPerSheetTitle   1PagePerSheet, 2PagesPerSheet, 4PagesPerSheet, 8PagesPerSheet, 16PagesPerSheet
class PDFPrintManager : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFPrintManager";
    virtual Ref<PDFPrintManager> GetInstance() = 0;
  };
  // There is one for the process. For one thread at a time, but for CancelPrinting.
  static Ref<PDFPrintManager> GetInstance() { return Factory<Statics>().GetInstance(); }

  // Takes the place of the last registration. Null keeps the document of that, but not for long after the app
  // gave it up. The document's own restrictions on printing are for the app to look after.
  virtual void RegisterForPrintTask(const Ref<PDFDoc>& doc, const String& title) = 0;
  virtual void UnregisterForPrintTask() = 0;

  // Options that every job has, by their ids in PrintTaskOptions.
  virtual void AddStandardPrintOption(const String& option_id) = 0;
  virtual void AddPageRangeOption() = 0;
  virtual void AddScalingOption() = 0;
  virtual void AddAnnotationsOption() = 0;
  virtual void AddPageBorderOption() = 0;
  virtual void AddAutoRotateOption() = 0;
  virtual void AddPagesPerSheetOption() = 0;

  virtual void SetDefaultScaling(PrintScaling mode) = 0;
  virtual void SetDefaultAnnotations(PrintAnnotations mode) = 0;
  virtual void SetDefaultPageBorder(bool on) = 0;
  // Turns pages that are wider than high, when their place on the sheet isn't, and the other way round.
  virtual void SetDefaultAutoRotate(bool on) = 0;
  // From 1 to 256 each.
  virtual void SetDefaultPagesPerSheet(std::int32_t columns, std::int32_t rows) = 0;
  // Back to the first defaults, and no options but that for the pages per sheet.
  virtual void ResetPrintOptions() = 0;

  // All jobs that exist end as cancelled.
  virtual void CancelPrinting() = 0;
  // Gives the titles of options and items, by keys made of "PDFPrintManager_" and their ids. Without a loader
  // these keys are the titles.
  virtual void SetSetResourceLoader(const Ref<Printing::IResourceLoader>& loader) = 0;

  // There is a new task, whose options aren't there yet.
  Event<const Ref<Printing::PrintTask>&> PrintRequested;
};

}  // namespace folivex::PDF
