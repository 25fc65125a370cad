#pragma once
#include <folivex/PDF/Content/GState.h>
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
}
namespace folivex::PDF::OCG {
class Context;
}

namespace folivex::PDF {
class CharData;
class Element;
class Page;

// Reads the content of a page or a stream, piece by piece:
//   auto reader = ElementReader::New();
//   reader->Begin(page);
//   while (auto element = reader->Next()) Use(element);
//   reader->End();
//
// After a save of the document it fails with "The document was saved after Begin": begin again.
class ElementReader : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ElementReader";
    virtual Ref<ElementReader> New() = 0;
  };
  static Ref<ElementReader> New() { return Factory<Statics>().New(); }

  // The context decides which elements answer that they are visible, and may be null.
  virtual void Begin(const Ref<Page>& page, const Ref<OCG::Context>& context = nullptr) = 0;
  // The names in the content are looked up in the stream's own resources first. Coordinates are those of the
  // content, whatever the stream's /Matrix.
  virtual void Begin(const Ref<SDF::Obj>& content_stream, const Ref<SDF::Obj>& resource_dict = nullptr,
                     const Ref<OCG::Context>& context = nullptr) = 0;
  // Null at the end of what was begun last.
  virtual Ref<Element> Next() = 0;
  // The newest element without what was set on it, or null.
  virtual Ref<Element> Current() = 0;

  // These three go into the form, the pattern or the glyph of a Type 3 font that the current element draws.
  // End leaves it again.
  virtual void FormBegin() = 0;
  virtual void PatternBegin(bool fill_pattern, bool reset_ctm_tfm = false) = 0;
  virtual void Type3FontBegin(const Ref<CharData>& char_data) = 0;
  // Whether that ended the whole reading. Its elements can't be used any more then.
  virtual bool End() = 0;

  // The attributes of the graphics state that changed since ClearChangeList.
  virtual Ref<GSChangesIterator> GetChangesIterator() = 0;
  virtual bool IsChanged(GStateAttribute attribute) = 0;
  virtual void ClearChangeList() = 0;

  // What a name stands for in the content being read, or null. An unknown font is the document's default
  // font.
  virtual Ref<SDF::Obj> GetFont(const String& name) = 0;
  virtual Ref<SDF::Obj> GetXObject(const String& name) = 0;
  virtual Ref<SDF::Obj> GetShading(const String& name) = 0;
  virtual Ref<SDF::Obj> GetColorSpace(const String& name) = 0;
  virtual Ref<SDF::Obj> GetPattern(const String& name) = 0;
  virtual Ref<SDF::Obj> GetExtGState(const String& name) = 0;
};

}  // namespace folivex::PDF
