#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {
class Element;
class Page;

// Where new content goes: under or over the old, or in its place.
enum class ContentPlacement { e_underlay, e_overlay, e_replacement };

// Turns elements into the content of a page or a stream:
//   auto writer = ElementWriter::New();
//   writer->Begin(page);
//   writer->WriteElement(element);
//   writer->End();
//
// The target changes only at End. After a save of the document the writer fails with "The document was saved
// after Begin": begin again.
class ElementWriter : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.ElementWriter";
    virtual Ref<ElementWriter> New() = 0;
  };
  static Ref<ElementWriter> New() { return Factory<Statics>().New(); }

  // With the page's coordinates, the origin is the lower left corner of the page as it is shown, cropped and
  // turned. To write back what was read, turn them off.
  virtual void Begin(const Ref<Page>& page, ContentPlacement placement = ContentPlacement::e_overlay,
                     bool page_coord_sys = true, bool compress = true) = 0;
  // A new stream of the document, such as that of a form.
  virtual void Begin(const Ref<SDF::SDFDoc>& doc, bool compress = true) = 0;
  // Replaces the data of a stream.
  virtual void Begin(const Ref<SDF::Obj>& stream_obj, bool compress = true) = 0;
  // The stream that was written.
  virtual Ref<SDF::Obj> End() = 0;

  // Appends operators of your own. What isn't ASCII becomes "\U" and four digits. Call Flush before, when
  // text was written.
  virtual void WriteString(const String& str) = 0;
  // What it sets in the graphics state stays in force for the next ones, also its place and size. Elements of
  // a reader may be left out: the others keep their place. Only text that was built pushes on what follows in
  // its line. Fails for an element whose fonts, images or other resources belong to another document.
  virtual void WriteElement(const Ref<Element>& element) = 0;
  // With a graphics state of its own, so that the next ones are not affected.
  virtual void WritePlacedElement(const Ref<Element>& element) = 0;
  // Writes the text that is collected until its line is complete.
  virtual void Flush() = 0;
};

}  // namespace folivex::PDF
