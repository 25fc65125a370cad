/*
 * Offers a document to the print dialog of the current view and carries the user's choices into
 * the job. RegisterForPrintTask hooks the view's request event; a request creates a task, and the
 * task later asks for its CDocumentSource, which starts from a copy of m_settings. At that point
 * the dialog's options are filled from the flags that the Add methods set, so later additions
 * count for the next job only. Changes in the dialog go to the source of that job and then refresh
 * its preview. The process has one manager, shared by its callers.
 */
#include <folivex/PDF/Print/PDFPrintManager.h>

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/Runtime/Dispatcher.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Print/DocumentSource.h"
#include "LumoraWinRT/Print/PageRange.h"

namespace folivex::PDF {

namespace {

using Printing::PrintOption;
using Printing::PrintTask;
using Printing::PrintTaskOptions;

// These are option ids and also, behind the prefix that GetResourceString adds, the keys of the
// texts that users see.
constexpr auto s_page_range = "PageRangeTitle";
constexpr auto s_page_range_edit = "PageRangeEditTitle";
constexpr auto s_chosen_range = "PrintRange";
// The message in SetDefaultPagesPerSheet repeats this number, so change both together.
constexpr std::int32_t s_most_pages_in_line = 256;

// An option that chooses between a few settings.
struct Choice {
  // The id of the option, which is also its resource key.
  const char* id;
  // Ids of the items. Their order has to match what find returns and what apply expects.
  std::vector<const char*> items;
  // The index of the item, or -1 when there is none for these settings.
  int (*find)(const PrintSettings& settings);
  // The index has to be one of items, since the tables behind it are read without a check.
  void (*apply)(PrintSettings& settings, int item);
};

// The grid 2 by 2 is found at index 2, while 3 by 1 isn't in its table and gives -1.
template <class T, std::size_t count>
int FindIndex(const T (&list)[count], const T& value) {
  const T* const found = std::find(std::begin(list), std::end(list), value);
  return found == std::end(list) ? -1 : static_cast<int>(found - list);
}

// In the order of the items under AnnotationsTitle: the index of an item is used directly as an
// index here.
constexpr PrintAnnotations s_annotation_modes[] = {
    PrintAnnotations::e_shown, PrintAnnotations::e_with_comment_summary, PrintAnnotations::e_none};
// In the order of the items under ScalingTitle, for the same reason.
constexpr PrintScaling s_scaling_modes[] = {PrintScaling::e_off, PrintScaling::e_fit, PrintScaling::e_reduce};
// Columns and rows.
constexpr std::pair<std::int32_t, std::int32_t> s_grids[] = {{1, 1}, {2, 1}, {2, 2}, {4, 2}, {4, 4}};

// These number the entries of GetChoices and the flags in m_shows_choice. A new choice needs its
// enumerator and its entry at the same place, before e_choice_count, which gives both arrays their
// size.
enum ChoiceIndex {
  e_auto_rotate,
  e_page_border,
  e_annotations,
  e_scaling,
  e_pages_per_sheet,
  e_choice_count
};

// In the order in which users see them.
const std::array<Choice, e_choice_count>& GetChoices() {
  // Built at the first call and then shared, so the references that callers get stay good.
  static const std::array<Choice, e_choice_count> choices = {{
      {"AutomaticRotationTitle",
       {"AutomaticRotationOn", "AutomaticRotationOff"},
       [](const PrintSettings& settings) { return settings.rotates ? 0 : 1; },
       [](PrintSettings& settings, int item) { settings.rotates = item == 0; }},
      {"PageBorderTitle",
       {"PageBorderOn", "PageBorderOff"},
       [](const PrintSettings& settings) { return settings.has_borders ? 0 : 1; },
       [](PrintSettings& settings, int item) { settings.has_borders = item == 0; }},
      {"AnnotationsTitle",
       {"DocumentAndAnnotations", "DocumentAndAnnotationsAndComments", "DocumentOnly"},
       [](const PrintSettings& settings) { return FindIndex(s_annotation_modes, settings.annotations); },
       [](PrintSettings& settings, int item) { settings.annotations = s_annotation_modes[item]; }},
      {"ScalingTitle",
       {"ScalingOff", "FitToOutputPage", "ReduceToOutputPage"},
       [](const PrintSettings& settings) { return FindIndex(s_scaling_modes, settings.scaling); },
       [](PrintSettings& settings, int item) { settings.scaling = s_scaling_modes[item]; }},
      {"FlxPagesPerSheetTitle",
       {"1PagePerSheet", "2PagesPerSheet", "4PagesPerSheet", "8PagesPerSheet", "16PagesPerSheet"},
       [](const PrintSettings& settings) {
         // An app may set a grid that isn't listed, such as 3 by 3. The result is -1 then, and no
         // item is preselected.
         return FindIndex(s_grids, std::pair(settings.columns, settings.rows));
       },
       [](PrintSettings& settings, int item) { std::tie(settings.columns, settings.rows) = s_grids[item]; }},
  }};
  return choices;
}

// Through the UI thread, where the app asks for the new preview.
void RefreshPreview(const std::weak_ptr<Dispatcher>& dispatcher,
                    const std::weak_ptr<CDocumentSource>& weak_source) {
  // Holds the source weakly, so that a refresh still in the queue doesn't keep a finished job and
  // its document alive.
  const auto refresh = [weak_source] {
    if (const auto source = weak_source.lock()) source->InvalidatePreview();
  };
  if (const auto ui_thread = dispatcher.lock()) {
    ui_thread->RunAsync(Dispatcher::Priority::e_normal, refresh);
  } else {
    // Without a dispatcher to post to, the refresh runs at once on the calling thread.
    refresh();
  }
}

// No LiveObject, since it lives as long as the process.
class PDFPrintManagerImpl final : public PDFPrintManager {
public:
  void RegisterForPrintTask(const Ref<PDFDoc>& doc, const String& title) override {
    // Fails for a closed document.
    if (doc) Internal::Guard(doc, [&] { Internal::Use(doc); });
    // Null means the document registered last, if someone still holds it. This has to come before
    // UnregisterForPrintTask, which clears m_doc and so may drop the last strong reference to that
    // document.
    Ref<PDFDoc> new_doc = doc ? doc : Ref<PDFDoc>(m_last_doc.lock());
    UnregisterForPrintTask();
    m_last_doc = new_doc;
    m_doc = std::move(new_doc);
    m_title = title.IsEmpty() ? String("Untitled") : title;
    // The handler can keep a bare this because the manager is never destroyed.
    m_registration = Printing::PrintManager::GetForCurrentView()->PrintTaskRequested.Add(
        [this](Printing::PrintTaskRequest& request) { OnPrintTaskRequested(request); });
  }
  void UnregisterForPrintTask() override {
    // Zero means not registered, so a second call does nothing.
    if (m_registration == 0) return;
    Printing::PrintManager::GetForCurrentView()->PrintTaskRequested.Remove(std::exchange(m_registration, 0));
    // Only m_last_doc still points to the document now, and it doesn't keep it alive.
    m_doc = nullptr;
  }

  // An id that is already there isn't added again, and the order of the calls is the order of
  // display.
  void AddStandardPrintOption(const String& option_id) override {
    if (std::find(m_standard_options.begin(), m_standard_options.end(), option_id) ==
        m_standard_options.end())
      m_standard_options.push_back(option_id);
  }
  void AddPageRangeOption() override { m_shows_page_range = true; }
  void AddScalingOption() override { m_shows_choice[e_scaling] = true; }
  void AddAnnotationsOption() override { m_shows_choice[e_annotations] = true; }
  void AddPageBorderOption() override { m_shows_choice[e_page_border] = true; }
  void AddAutoRotateOption() override { m_shows_choice[e_auto_rotate] = true; }
  void AddPagesPerSheetOption() override { m_shows_choice[e_pages_per_sheet] = true; }

  void SetDefaultScaling(PrintScaling mode) override { m_settings.scaling = mode; }
  void SetDefaultAnnotations(PrintAnnotations mode) override { m_settings.annotations = mode; }
  void SetDefaultPageBorder(bool on) override { m_settings.has_borders = on; }
  void SetDefaultAutoRotate(bool on) override { m_settings.rotates = on; }
  // Takes grids that the dialog has no item for, too: 3 by 3 is used for printing although nothing
  // is preselected.
  void SetDefaultPagesPerSheet(std::int32_t columns, std::int32_t rows) override {
    if (std::min(columns, rows) < 1 || std::max(columns, rows) > s_most_pages_in_line)
      throw Exception(E_INVALIDARG, "A sheet has 1 to 256 pages in each direction");
    m_settings.columns = columns;
    m_settings.rows = rows;
  }
  // Options and defaults go back to their initial state, except that the pages-per-sheet option
  // stays shown if it was. Its grid still returns to 1 by 1 with the other settings.
  void ResetPrintOptions() override {
    m_standard_options.clear();
    // A dialog that may be open holds its own copy of the list, so that one is cleared as well.
    if (const auto task = m_last_task.lock()) task->GetOptions()->DisplayedOptions.clear();
    m_shows_page_range = false;
    const bool shows_pages_per_sheet = m_shows_choice[e_pages_per_sheet];
    m_shows_choice = {};
    m_shows_choice[e_pages_per_sheet] = shows_pages_per_sheet;
    m_settings = {};
  }

  void CancelPrinting() override {
    const std::lock_guard lock(m_tasks_mutex);
    // The entries are weak, so tasks that are gone are passed over.
    for (const std::weak_ptr<PrintTask>& existing : m_tasks)
      if (const auto task = existing.lock()) task->Cancel();
  }
  void SetSetResourceLoader(const Ref<Printing::IResourceLoader>& loader) override {
    m_resource_loader = loader;
  }

private:
  void OnPrintTaskRequested(Printing::PrintTaskRequest& request) {
    // Null when the app registered without a document and no earlier one was left. The request
    // then gets no task.
    if (!m_doc) return;
    // The callback holds the document itself, so the job prints the one registered at the time of
    // the request even if the app registers another or none before the source is asked for.
    const Ref<PrintTask> task =
        request.CreatePrintTask(m_title, [this, doc = m_doc](const Ref<PrintTask>& new_task) {
          return OnPrintTaskSourceRequested(doc, *new_task->GetOptions());
        });
    m_last_task = task;
    {
      const std::lock_guard lock(m_tasks_mutex);
      // Drops tasks that have ended, or the list would grow as long as the process runs.
      std::erase_if(m_tasks, [](const std::weak_ptr<PrintTask>& old) { return old.expired(); });
      m_tasks.push_back(task);
    }
    // Raised after the lock is released: a handler that calls CancelPrinting needs the same mutex,
    // which can't be taken twice.
    PrintRequested.Raise(task);
  }

  Ref<CDocumentSource> OnPrintTaskSourceRequested(const Ref<PDFDoc>& doc, PrintTaskOptions& options) {
    Ref<CDocumentSource> source = CDocumentSource::New(doc, m_settings);
    // This replaces the list, so it comes before AddItemList, which appends to it.
    options.DisplayedOptions = m_standard_options;
    if (m_shows_page_range) {
      AddItemList(options, s_page_range, {"PrintAll", s_chosen_range});
      // Created but not yet displayed. ChooseRange shows it when the user wants a range.
      options.CreateTextOption(s_page_range_edit, GetResourceString(s_page_range_edit));
    }
    for (int i = 0; i < e_choice_count; ++i) {
      if (!m_shows_choice[i]) continue;
      const Choice& choice = GetChoices()[i];
      const Ref<PrintOption> option = AddItemList(options, choice.id, choice.items);
      const int chosen = choice.find(m_settings);
      if (chosen >= 0) option->TrySetValue(choice.items[chosen]);
    }
    // Added after the first values are set, so that presetting them isn't handled as a change by
    // the user. The source is weak here, or the options would keep the document as long as they
    // live.
    options.OptionChanged.Add([this, weak_source = std::weak_ptr<CDocumentSource>(source),
                               dispatcher = std::weak_ptr<Dispatcher>(Dispatcher::GetForCurrentThread())](
                                  PrintTaskOptions& changed, const String& id) {
      if (const auto job = weak_source.lock()) OnOptionChanged(changed, id, *job);
      // Runs for options that OnOptionChanged doesn't know as well, since a standard option may
      // change the sheets too.
      RefreshPreview(dispatcher, weak_source);
    });
    return source;
  }

  Ref<PrintOption> AddItemList(PrintTaskOptions& options, const char* id,
                               const std::vector<const char*>& items) const {
    Ref<PrintOption> option = options.CreateItemListOption(id, GetResourceString(id));
    for (const char* const item : items) option->AddItem(item, GetResourceString(item));
    options.DisplayedOptions.emplace_back(id);
    return option;
  }

  String GetResourceString(const char* key) const {
    const std::string full_key = std::string("PDFPrintManager_") + key;
    // Without a loader users see the key itself, such as PDFPrintManager_ScalingTitle.
    if (!m_resource_loader) return full_key;
    try {
      return m_resource_loader->GetString(full_key);
    } catch (const std::exception&) {
      throw Exception(1, "Key " + full_key +
                             " not found in resource dictionary referenced by ResourceLoader provided by "
                             "PDFPrintManager::SetSetResourceLoader().");
    }
  }

  // The page range goes to this job alone, whereas a choice also changes m_settings. An id that
  // matches nothing here has no effect.
  void OnOptionChanged(PrintTaskOptions& options, const String& id, CDocumentSource& source) {
    if (id == s_page_range) return ChooseRange(options, source);
    if (id == s_page_range_edit) return SetPageRange(options, source);
    for (const Choice& choice : GetChoices()) {
      if (id != choice.id) continue;
      const String value = options.GetOption(id)->GetValue();
      const auto item = std::find(choice.items.begin(), choice.items.end(), value);
      // A value that is none of the items leaves both the job and the defaults as they were.
      if (item == choice.items.end()) return;
      const int index = static_cast<int>(item - choice.items.begin());
      // It becomes the default of the next job.
      choice.apply(m_settings, index);
      // The source has a copy of the settings, so the change to m_settings doesn't reach it.
      source.Change([&](PrintSettings& settings) { choice.apply(settings, index); });
    }
  }

  static bool IsRangeChosen(PrintTaskOptions& options) {
    return options.GetOption(s_page_range)->GetValue() == s_chosen_range;
  }

  // Going back to all pages empties the list of pages, which stands for all, but leaves the typed
  // text. When the range is chosen again, that text is applied at once.
  void ChooseRange(PrintTaskOptions& options, CDocumentSource& source) const {
    std::vector<String>& displayed = options.DisplayedOptions;
    const Ref<PrintOption> edit = options.GetOption(s_page_range_edit);
    if (!IsRangeChosen(options)) {
      std::erase(displayed, String(s_page_range_edit));
      edit->SetErrorText({});
      return source.Change([](PrintSettings& settings) { settings.pages.clear(); });
    }
    if (std::find(displayed.begin(), displayed.end(), s_page_range_edit) == displayed.end()) {
      // The edit field goes right below the list. If the list isn't displayed, it goes to the end,
      // as one past the end would be no valid position.
      const auto list = std::find(displayed.begin(), displayed.end(), s_page_range);
      displayed.insert(list == displayed.end() ? list : list + 1, s_page_range_edit);
    }
    // An empty field isn't reported as a mistake before the user has typed something.
    if (!edit->GetValue().IsEmpty()) SetPageRange(options, source);
  }

  // After a mistake, the pages stay as they were.
  void SetPageRange(PrintTaskOptions& options, CDocumentSource& source) const {
    // Text that changes while all pages are chosen must not narrow the job.
    if (!IsRangeChosen(options)) return;
    const Ref<PrintOption> edit = options.GetOption(s_page_range_edit);
    const std::vector<PageSpan> spans = ParsePageRange(edit->GetValue());
    if (spans.empty()) return edit->SetErrorText(GetResourceString("PageRangeError"));
    try {
      // With 10 pages, "7, 1-3" gives 1, 2, 3 and 7. For "8-12" this throws, so Change isn't
      // reached.
      const std::vector<std::uint32_t> pages = ListPages(spans, source.GetPageCount());
      source.Change([&](PrintSettings& settings) { settings.pages = pages; });
      edit->SetErrorText({});
    } catch (const InvalidPageException& mistake) {
      edit->SetErrorText(mistake.GetMessage());
    }
  }

  // Held while it is registered.
  Ref<PDFDoc> m_doc;
  // Lets a registration without a document find the previous one again without keeping it open.
  std::weak_ptr<PDFDoc> m_last_doc;
  String m_title;
  Event<>::Token m_registration = 0;
  std::vector<String> m_standard_options;
  bool m_shows_page_range = false;
  // Indexed by ChoiceIndex.
  std::array<bool, e_choice_count> m_shows_choice{};
  // The defaults of the next job.
  PrintSettings m_settings;
  Ref<Printing::IResourceLoader> m_resource_loader;
  std::weak_ptr<PrintTask> m_last_task;
  // Guards m_tasks, which requests extend and CancelPrinting walks through.
  std::mutex m_tasks_mutex;
  std::vector<std::weak_ptr<PrintTask>> m_tasks;
};

struct PDFPrintManagerStatics final : PDFPrintManager::Statics {
  Ref<PDFPrintManager> GetInstance() override {
    // Never destroyed: what it refers to may need what goes earlier.
    static const auto* const manager = new Ref<PDFPrintManager>(Make<PDFPrintManagerImpl>());
    return *manager;
  }
};
Internal::Registration<PDFPrintManagerStatics> print_manager_registration;

}  // namespace

}  // namespace folivex::PDF
