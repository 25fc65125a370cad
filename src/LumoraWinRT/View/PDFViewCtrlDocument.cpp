// The shown document, and how its pages are presented.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "Platform/Xaml/Display.h"

namespace folivex::Internal {

using flx::PDF::RasterizerBase;

// --- The document

void PDFViewCtrlImpl::SetDoc(const Ref<PDF::PDFDoc>& doc) {
  CallEngine([&](ViewEngine&) {
    if (!doc) throw Exception(E_INVALIDARG, "A view needs a document");
    Use(doc);
    PrepareContentForDocument();
    OpenDocument(doc);
    // Set only once the document is open, as a failure above leaves by an exception.
    // RebuildContent then holds back its refresh, and OnContentLoaded refreshes and raises
    // OnSetDoc.
    m_is_set_doc_pending = true;
    LayOutDocument();
  });
}

void PDFViewCtrlImpl::OpenDocument(const Ref<PDF::PDFDoc>& doc) {
  flx::PDF::PDFDoc& core_doc = Use(doc);
  ViewEngine& engine = *m_context.engine;
  // The old document leaves the engine before its binding is replaced, and the new one is bound
  // before the engine gets it.
  CloseEngineDocument();
  BindDocument(doc);
  try {
    engine.SetDoc(core_doc);
  } catch (...) {
    // Leaves an empty view rather than one bound to a document that the engine has refused. The
    // caller still gets the exception.
    CloseDoc();
    throw;
  }
}

void PDFViewCtrlImpl::CloseEngineDocument() {
  // It remembers the layout of the document, which may be gone soon.
  AbandonZoom();
  m_context.engine->CloseDoc();
  // Comes after the engine has closed the document, so that what was reported until then is
  // dropped too and isn't taken for news of the next one.
  mp_inbox->Clear();
  m_download.Clear();
}

void PDFViewCtrlImpl::BindDocument(const Ref<PDF::PDFDoc>& doc) {
  // The locks and the layers link let go of the old document while its binding still keeps it
  // alive.
  m_doc_locks.SetView(m_context.engine.get(), nullptr);
  mp_layers_link.reset();
  // First, so that a document that is bound again isn't let go of in between.
  std::unique_ptr<DocBinding> binding;
  if (doc) {
    // Each binding has a number of its own, by which a late message about an earlier one is
    // recognised.
    const std::uint64_t number = ++m_binding_number;
    binding = std::make_unique<DocBinding>(
        doc, [weak = std::weak_ptr<PDFViewCtrlImpl>(RefTo(this)), dispatcher = m_dispatcher, number] {
          dispatcher->RunAsync(Dispatcher::Priority::e_normal, [weak, number] {
            if (const auto self = weak.lock()) self->Run([&] { self->OnDocumentClosed(number); });
          });
        });
    m_doc_locks.SetView(m_context.engine.get(), doc);
    SetIsHitTestVisible(true);
  }
  // The old binding is now in the local variable and ends with the method. Without a document the
  // member becomes empty.
  mp_binding.swap(binding);
}

// The app has closed it, and only the binding still keeps it.
void PDFViewCtrlImpl::OnDocumentClosed(std::uint64_t binding_number) {
  // If binding 4 reports its end but 5 has been made before the posted work runs, the numbers
  // differ and the new document stays open.
  if (mp_binding && m_binding_number == binding_number) CloseDoc();
}

Ref<PDF::PDFDoc> PDFViewCtrlImpl::GetDoc() {
  return Call([&] { return mp_binding ? mp_binding->GetDoc() : nullptr; });
}

void PDFViewCtrlImpl::CloseDoc() {
  CallEngine([&](ViewEngine&) {
    Xaml::Trace("Closing Doc\n");
    CloseEngineDocument();
    BindDocument(nullptr);
    // Cleared before the rebuild, which would otherwise wait with its refresh, and OnSetDoc would
    // be raised for a document that has gone.
    m_is_set_doc_pending = false;
    PrepareContentForDocument();
    RebuildContent();
  });
}

// --- How pages are presented

void PDFViewCtrlImpl::SetPagePresentationMode(std::int32_t mode) {
  CallEngine([&](ViewEngine& engine) {
    const auto new_mode = static_cast<flx::PDF::PagePresentationMode>(mode);
    if (new_mode == engine.GetPagePresentationMode()) return;
    const int page = engine.GetCurrentPage();
    // While changes are blocked, the requested page is one that hasn't been applied yet, and the
    // engine's current page must not replace it.
    if (!m_are_page_changes_blocked) m_requested_page = page;
    // The new items can't take a page until they are loaded, so a paged mode with a document
    // blocks changes until OnContentLoaded. Going to a continuous mode leaves the flag as it is.
    if (!flx::PDF::IsContinuous(new_mode)) m_are_page_changes_blocked = engine.GetDoc() != nullptr;
    AbandonZoom();
    engine.SetPagePresentationMode(new_mode);
    RebuildContent();
    // The page was read before the mode changed, so the user stays where they were.
    ApplyCurrentPage(page);
    m_items.QueuePagesToDrop();
    Notify(OnLayoutChanged);
  });
}

std::int32_t PDFViewCtrlImpl::GetPagePresentationMode() {
  return CallEngine([](ViewEngine& engine) { return std::int32_t{engine.GetPagePresentationMode()}; });
}

void PDFViewCtrlImpl::SetPageViewMode(std::int32_t mode) {
  CallEngine([&](ViewEngine& engine) {
    if (mode == engine.GetPageViewMode()) return;
    AbandonZoom();
    m_items.QueuePagesToDrop();
    engine.SetPageViewMode(static_cast<flx::PDF::PageViewMode>(mode));
    // The viewer, its limits and the places of the pages all follow from the layout that the
    // engine has just changed, so they come after it.
    SyncScrollViewerToEngine();
    ApplyZoomLimits();
    ClearAndPlacePageCanvases();
    Notify(OnScale);
    Update(true);
  });
}

std::int32_t PDFViewCtrlImpl::GetPageViewMode() {
  return CallEngine([](ViewEngine& engine) { return std::int32_t{engine.GetPageViewMode()}; });
}

void PDFViewCtrlImpl::SetPageRefViewMode(std::int32_t mode) {
  CallEngine([&](ViewEngine& engine) {
    // The relative limits are multiples of the zoom that this mode yields, so it has to be one
    // that follows from the layout.
    if (mode == e_free_zoom) throw Exception(E_INVALIDARG, "Invalid Ref View Mode");
    if (mode == engine.GetPageRefViewMode()) return;
    engine.SetPageRefViewMode(static_cast<flx::PDF::PageViewMode>(mode));
    if (engine.GetDoc()) ApplyZoomLimits();
  });
}

std::int32_t PDFViewCtrlImpl::GetPageRefViewMode() {
  return CallEngine([](ViewEngine& engine) { return std::int32_t{engine.GetPageRefViewMode()}; });
}

void PDFViewCtrlImpl::SetPostProcessMode(std::int32_t mode) {
  CallEngine([&](ViewEngine& engine) {
    const auto new_mode = static_cast<RasterizerBase::ColorPostProcessMode>(mode);
    if (new_mode == engine.GetPostProcessMode()) return;
    // The previews still have the old colours.
    m_pages.RemoveAllPreviews();
    engine.SetPostProcessMode(new_mode);
    // Reads the mode from the engine, so it has to come after the engine got the new one.
    UpdatePageBackground();
    ClearAndPlacePageCanvases();
    // Those that were drawn in the old colours.
    engine.ResetTiles();
    RefreshView();
  });
}

std::int32_t PDFViewCtrlImpl::GetPostProcessMode() {
  return CallEngine(
      [](ViewEngine& engine) { return static_cast<std::int32_t>(engine.GetPostProcessMode()); });
}

void PDFViewCtrlImpl::UpdatePageBackground() {
  Color color = m_page_color;
  // The paper is opaque whatever alpha the app's colour has.
  color.a = 255;
  if (m_context.engine->GetPostProcessMode() == RasterizerBase::e_postprocess_invert) {
    // A paper of 255, 255, 240 becomes 0, 0, 15. The start is m_page_color each time, so calling
    // this twice doesn't invert it back.
    for (std::uint8_t* const component : {&color.r, &color.g, &color.b}) *component = 255 - *component;
  }
  m_pages.SetColor(color);
}

}  // namespace folivex::Internal
