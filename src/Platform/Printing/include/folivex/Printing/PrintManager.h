#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <span>

#include <folivex/Printing/PackageTarget.h>
#include <folivex/Printing/PrintTaskOptions.h>
#include <folivex/Runtime/Async.h>

namespace folivex::Printing {

// Opaque pixels from the top. They last for the call that has them as an argument.
struct Bitmap {
  std::span<const std::uint8_t> bgra;
  int width, height, stride;
};

// Shows sheets before they are printed. An app implements it. Called from other threads, but for
// InvalidatePreview.
class IPreviewTarget : public virtual Object {
public:
  virtual void SetJobPageCount(int count) = 0;
  // Sheets count from 1.
  virtual void DrawPage(int sheet, const Bitmap& picture) = 0;
  // The options have changed: ask for a new preview.
  virtual void InvalidatePreview() = 0;
};

enum class Completion { e_submitted, e_cancelled };

// Makes the sheets of one job. Called from other threads.
class IPrintDocumentSource : public virtual Object {
public:
  // Leaves the choice of the sheet to the source.
  static constexpr std::uint32_t s_any_sheet = 0xFFFFFFFF;

  virtual void SetPreviewTarget(const Ref<IPreviewTarget>& target) = 0;
  // Tells the preview target how many sheets there are, and returns the same; 0 when cancelled. Waits for a
  // document that is still on its way.
  virtual int Paginate(const JobTicket& ticket, const std::atomic<bool>& cancel) = 0;
  // Draws a sheet of the last pagination for the preview target, as large as fits.
  virtual void MakePage(std::uint32_t sheet, double width, double height) = 0;
  // Hands the whole job to the target.
  virtual Completion MakeDocument(const JobTicket& ticket, const Ref<IPackageTarget>& target,
                                  const std::atomic<bool>& cancel) = 0;
};

// One job, from the request to the printer.
class PrintTask : public virtual Object {
public:
  virtual String GetTitle() = 0;
  virtual Ref<PrintTaskOptions> GetOptions() = 0;

  // Draws the sheets from the first to the last, as far as there are such, with the options of this moment.
  virtual Ref<IAsyncAction> PreviewAsync(const Ref<IPreviewTarget>& target, int first, int last, double width,
                                         double height) = 0;
  // Prints with the options of this moment, which can't change any more. The job is submitted when its target
  // has taken it; a printer may still fail to print it. It can be called once.
  virtual Ref<IAsyncOperation<Completion>> SubmitAsync() = 0;
  // From any thread, and also in advance. What a printer has got already may be printed.
  virtual void Cancel() = 0;
};

// What an app gets when somebody wants to print.
class PrintTaskRequest : public virtual Object {
public:
  using SourceRequestedHandler = std::function<Ref<IPrintDocumentSource>(const Ref<PrintTask>&)>;
  // The handler follows when all have heard of the request. It adds the app's options to the task.
  virtual Ref<PrintTask> CreatePrintTask(const String& title, SourceRequestedHandler handler) = 0;
};

// Brings those who want to print together with those who have something to print.
class PrintManager : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Printing.PrintManager";
    virtual Ref<PrintManager> GetForCurrentView() = 0;
  };
  // There is one for the process.
  static Ref<PrintManager> GetForCurrentView() { return Factory<Statics>().GetForCurrentView(); }

  // For menus and dialogs: asks the listeners, on this thread. Null when nobody has something to print.
  virtual Ref<PrintTask> RequestPrint(const Ref<IPackageTarget>& target) = 0;

  Event<PrintTaskRequest&> PrintTaskRequested;
};

// The app's texts in the user's language. An app implements it, and throws for an unknown key.
class IResourceLoader : public virtual Object {
public:
  virtual String GetString(const String& key) = 0;
};

}  // namespace folivex::Printing
