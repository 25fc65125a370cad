#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class Page;
class Rect;

// Fills the pages of a template with other images and texts:
//   const auto replacer = ContentReplacer::New();
//   replacer->AddString("NAME", "Ada Lovelace");
//   replacer->Process(page);
// What is added applies to every page that is processed. Regions are in the page's own space. This is no
// redaction: the old content may stay in the file.
class ContentReplacer : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ContentReplacer";
    virtual Ref<ContentReplacer> New() = 0;
  };
  static Ref<ContentReplacer> New() { return Factory<Statics>().New(); }

  // The image, of the page's document, takes the place and size of the one that overlaps the target best.
  virtual void AddImage(const Ref<Rect>& target, const Ref<SDF::Obj>& image) = 0;
  // The text in the target gives way to this one, in its style. The first line stands 1.2 times the font size
  // below the target's top, so a target as high as one line mostly loses its text and gets none. What doesn't
  // fit is lost.
  virtual void AddText(const Ref<Rect>& target, const String& text) = 0;
  // For "[key]", where the key has letters, digits, spaces, "_" and ",". The rest of the line closes up.
  virtual void AddString(const String& key, const String& replacement) = 0;
  // Markers always stand in square brackets. These only say how much of each end isn't the key.
  virtual void SetMatchStrings(const String& start, const String& end) = 0;
  // A page whose content can't be read whole stays as it was, and this fails.
  virtual void Process(const Ref<Page>& page) = 0;
};

}  // namespace folivex::PDF
