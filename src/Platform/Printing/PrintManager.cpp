/*
 * Takes a print request from an event to a finished job. RequestPrint raises the event with a
 * Request, on which a listener creates the task and leaves a handler; Complete then calls the
 * handler for the document's source. The task can preview that source repeatedly and submit it
 * once, both asynchronously, with one cancel flag for all of it.
 */
#include <folivex/Printing/PrintManager.h>

#include <algorithm>
#include <mutex>
#include <utility>

#include "Platform/Printing/TaskOptions.h"

namespace folivex::Printing {

namespace {

class PrintTaskImpl final : public PrintTask, private folivex::Internal::LiveObject {
public:
  PrintTaskImpl(const String& title, Ref<IPackageTarget> target)
      : m_title(title),
        m_target(std::move(target)),
        m_options(Make<TaskOptions>(title, m_target->GetInfo())) {}

  void SetSource(Ref<IPrintDocumentSource> source) { m_source = std::move(source); }

  String GetTitle() override { return m_title; }
  Ref<PrintTaskOptions> GetOptions() override { return m_options; }

  Ref<IAsyncAction> PreviewAsync(const Ref<IPreviewTarget>& target, int first, int last, double width,
                                 double height) override {
    static_cast<void>(*target);
    CheckNotSubmitted();
    // The lambda holds its own source and ticket, so a submission that empties m_source, or later
    // changes to the options, don't disturb a running preview.
    return RunAsync([=, self = RefTo(this), source = m_source, ticket = m_options->GetTicket()] {
      // They share the source's pagination.
      const std::lock_guard lock(self->m_preview_mutex);
      source->SetPreviewTarget(target);
      // Sheets count from 1, and the range is cut to what exists: 0 to 10 of a document with 4
      // sheets makes 1 to 4.
      const int end = std::min(last, source->Paginate(ticket, self->m_is_cancelled));
      for (int sheet = std::max(first, 1); sheet <= end && !self->m_is_cancelled; ++sheet)
        source->MakePage(static_cast<std::uint32_t>(sheet), width, height);
    });
  }

  Ref<IAsyncOperation<Completion>> SubmitAsync() override {
    CheckNotSubmitted();
    // Frozen before the ticket is taken. The exchange below then empties m_source, which is what
    // marks the task as submitted.
    m_options->Freeze();
    // The source goes with the job, since it keeps the document.
    auto job = [self = RefTo(this), source = std::exchange(m_source, nullptr),
                ticket = m_options->GetTicket()] { return self->Print(*source, ticket); };
    return RunAsync(std::move(job));
  }
  void Cancel() override { m_is_cancelled = true; }

private:
  // The source is also missing until SetSource is called, so the handler can't preview or submit
  // the task before it has returned.
  void CheckNotSubmitted() const {
    if (!m_source) throw Exception(E_FAIL, "The job was submitted already");
  }
  // A failure counts as a cancel if the flag is set by then; otherwise it is passed on.
  Completion Print(IPrintDocumentSource& source, const JobTicket& ticket) const {
    try {
      return m_is_cancelled ? Completion::e_cancelled : source.MakeDocument(ticket, m_target, m_is_cancelled);
    } catch (const std::exception&) {
      // Whoever is interrupted fails.
      if (m_is_cancelled) return Completion::e_cancelled;
      throw;
    }
  }

  const String m_title;
  // Must stay declared before m_options, whose initialiser asks it for its info.
  const Ref<IPackageTarget> m_target;
  const Ref<TaskOptions> m_options;
  Ref<IPrintDocumentSource> m_source;
  // Never set back: a cancel ends running previews, and a job submitted later returns as cancelled
  // without making a document.
  std::atomic<bool> m_is_cancelled = false;
  std::mutex m_preview_mutex;
};

class Request final : public PrintTaskRequest {
public:
  explicit Request(const Ref<IPackageTarget>& target) : m_target(target) {}

  Ref<PrintTask> CreatePrintTask(const String& title, SourceRequestedHandler handler) override {
    if (m_task) throw Exception(E_FAIL, "The request has been answered already");
    m_task = Make<PrintTaskImpl>(title, m_target);
    m_handler = std::move(handler);
    return m_task;
  }

  // Null when no listener created a task. The handler runs here, after the event, when m_task is
  // already set.
  Ref<PrintTask> Complete() {
    if (!m_task) return nullptr;
    const Ref<IPrintDocumentSource> source = m_handler(m_task);
    if (!source) throw Exception(E_POINTER, "There is nothing to print");
    m_task->SetSource(source);
    return m_task;
  }

private:
  const Ref<IPackageTarget> m_target;
  Ref<PrintTaskImpl> m_task;
  SourceRequestedHandler m_handler;
};

class PrintManagerImpl final : public PrintManager {
public:
  Ref<PrintTask> RequestPrint(const Ref<IPackageTarget>& target) override {
    static_cast<void>(*target);
    // Lives on the stack, so listeners must not keep it, and must create their task before Raise
    // returns.
    Request request(target);
    PrintTaskRequested.Raise(request);
    return request.Complete();
  }
};

struct PrintManagerStatics final : PrintManager::Statics {
  Ref<PrintManager> GetForCurrentView() override {
    // Never destroyed: its listeners may need what goes earlier.
    static const auto* const manager = new Ref<PrintManager>(Make<PrintManagerImpl>());
    return *manager;
  }
};
folivex::Internal::Registration<PrintManagerStatics> print_manager_registration;

}  // namespace

}  // namespace folivex::Printing
