/*
 * Collects images, texts and strings from an app and puts them on pages with the core's replacer.
 * Texts and strings go to the core object at once, while images wait in a list that Process hands
 * over anew for each page. The list outlives Process, so one replacer can serve several pages.
 */
#include "PDF/Edit/Replace/ContentReplacer.h"

#include <vector>

#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/ContentReplacer.h>
#include <folivex/SDF/Obj.h>

#include "Common/Exception.h"
#include "LumoraWinRT/Base/Holder.h"
#include "PDF/Pages/Page.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

namespace {

struct Replacer {
  // The image may be gone when a page is processed, so it is asked for each time.
  struct ImageRegion {
    core::Rect rect;
    Ref<SDF::Obj> image;
  };

  void Process(const core::Page& page) {
    FLX_CHECK(page.IsValid(), "Operation on invalid object");
    // The core object lives on between calls, so regions from an earlier page, or from a call that
    // failed halfway, have to go before the list is added again.
    core.ClearImageRegions();
    for (const ImageRegion& region : images) {
      flx::SDF::Obj* const image = Use(region.image);
      // Can't be checked in AddImage, because the page, and with it the document, is known only
      // here.
      FLX_CHECK(image->GetDoc() == page.GetSDFObj()->GetDoc(),
                "Objects cannot belong to different documents");
      core.AddImageRegion(region.rect, image);
    }
    core.Process(page);
  }

  core::ContentReplacer core;
  std::vector<ImageRegion> images;
};

class ContentReplacerImpl final : public Holder<PDF::ContentReplacer, Replacer*> {
public:
  using Holder::Holder;

  void AddImage(const Ref<PDF::Rect>& target, const Ref<SDF::Obj>& image) override {
    Call([&](Replacer& replacer) {
      // The pointer is dropped because the list keeps the reference, and Process fetches the
      // pointer again. What Use rejects is rejected here, before it gets into the list.
      static_cast<void>(Use(image));
      replacer.images.push_back({Use(target), image});
    });
  }
  void AddText(const Ref<PDF::Rect>& target, const String& text) override {
    Call([&](Replacer& replacer) { replacer.core.AddTextRegion(Use(target), Use(text)); });
  }
  void AddString(const String& key, const String& replacement) override {
    Call([&](Replacer& replacer) { replacer.core.AddMarker(Use(key), Use(replacement)); });
  }
  void SetMatchStrings(const String& start, const String& end) override {
    Call([&](Replacer& replacer) { replacer.core.SetMarkerDelimiters(Use(start), Use(end)); });
  }
  void Process(const Ref<PDF::Page>& page) override { Call(&Replacer::Process, page); }
};

struct ContentReplacerStatics final : PDF::ContentReplacer::Statics {
  Ref<PDF::ContentReplacer> New() override {
    return Guard([&] { return Make<ContentReplacerImpl>(std::make_unique<Replacer>()); });
  }
};
Registration<ContentReplacerStatics> content_replacer_registration;

}  // namespace

}  // namespace folivex::Internal
