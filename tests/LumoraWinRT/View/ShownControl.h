#pragma once
#include <folivex/PDF/PDFDoc.h>
#include <folivex/Xaml/OffscreenHost.h>

#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "PDF/View/ShownDoc.h"

namespace folivex::PDF {

using flx::PDF::Picture;

// A control off screen, whose picture can be compared with one that was drawn in a single pass.
class ShownControl {
public:
  static constexpr Color s_background = {255, 190, 190, 190};

  explicit ShownControl(const Ref<PDFDoc>& doc, int width = 400, int height = 300, double scale = 1)
      : host(Xaml::OffscreenHost::New(width, height, scale)), control(PDFViewCtrl::New()) {
    control->SetBackgroundColor(s_background);
    host->GetRoot()->SetContent(control);
    host->Advance(std::chrono::milliseconds(20));
    if (doc) control->SetDoc(doc);
  }

  // Numbered pages, of which no two look alike.
  static Ref<PDFDoc> MakeDoc(int page_count, const flx::PDF::PageEntries& get_entries = {}) {
    const flx::SDF::PDFFile file = flx::PDF::MakeNumberedFile(page_count, get_entries);
    return PDFDoc::New(file.Bytes());
  }

  Internal::PDFViewCtrlImpl& GetImpl() const { return dynamic_cast<Internal::PDFViewCtrlImpl&>(*control); }
  const Internal::ViewEngine& GetEngine() const { return *GetImpl().GetContext().engine; }

  // Until nothing moves or is drawn any more, also out of sight.
  testing::AssertionResult Rest() const {
    const auto is_quiet = [&] {
      return GetEngine().IsFinishedRendering() && GetEngine().IsFinishedRendering(true) &&
             GetImpl().GetInbox().IsEmpty();
    };
    // A fling runs out slowly.
    host->Advance(std::chrono::seconds(3));
    for (int round = 0; round < 3; ++round) {
      host->Advance(std::chrono::milliseconds(500));
      if (!host->RunUntil(is_quiet)) return testing::AssertionFailure() << "it never comes to rest";
    }
    return testing::AssertionSuccess();
  }

  Picture GetPicture() const {
    const Xaml::PixelBuffer pixels = host->GetPixels();
    Picture picture(pixels.width, pixels.height);
    for (int y = 0; y < pixels.height; ++y)
      std::copy_n(pixels.row0 + std::ptrdiff_t{y} * pixels.stride, 4 * pixels.width,
                  picture.pixels.begin() + std::ptrdiff_t{4} * y * pixels.width);
    return picture;
  }
  // What the engine would show at its position.
  testing::AssertionResult LooksFresh() const {
    if (const auto result = Rest(); !result) return result;
    const flx::PDF::Viewport& viewport = GetEngine().GetViewport();
    const flx::PDF::CanvasStyle style = {.background = {190, 190, 190, 255}, .has_frames = false};
    return LookAlike(WithoutBars(GetPicture()),
                     WithoutBars(DrawFresh(viewport, viewport.GetVisiblePixels(), style)));
  }

private:
  // They lie over the pages, at the right and the bottom.
  Picture WithoutBars(const Picture& picture) const {
    const int bar = static_cast<int>(std::ceil(Xaml::s_bar_width * GetImpl().GetContext().scale));
    Picture rest(picture.width - bar, picture.height - bar);
    for (int y = 0; y < rest.height; ++y)
      std::copy_n(picture.pixels.begin() + std::ptrdiff_t{4} * y * picture.width, 4 * rest.width,
                  rest.pixels.begin() + std::ptrdiff_t{4} * y * rest.width);
    return rest;
  }

public:
  const Ref<Xaml::OffscreenHost> host;
  const Ref<PDFViewCtrl> control;
};

}  // namespace folivex::PDF
