#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {
class Element;
class ElementWriterImpl;
class Page;

// Turns elements, read or built, into content: only what changes in the graphics state is written, and what
// the content refers to gets a name in its resources. All such objects must belong to the target's document.
//
// Begin, write, End; then the writer may begin again. The target's content changes only at End, so a writer
// may be dropped before. It serves one thread at a time, which holds the document's exclusive lock.
class ElementWriter {
public:
  enum ContentPlacement : int { e_behind, e_over, e_replace };

  ElementWriter();
  ~ElementWriter();

  // In page coordinates the origin is the lower left corner of the page as it is shown, cropped and turned.
  // To write back what was read, turn them off. Given resources become the page's.
  void Begin(const Page& page, ContentPlacement placement = e_over, bool page_coordinates = true,
             bool compress = true, SDF::Obj* resources = nullptr);
  // A new stream, such as that of a form or an appearance.
  void Begin(SDF::SDFDoc& doc, bool compress = true);
  // Replaces the data and the /Resources of a stream; its other entries stay.
  void Begin(SDF::Obj* stream, bool compress = true);
  // Either of the two, by whether the stream is null, with direct /Resources: writing a stream again and
  // again then leaves no objects behind.
  void BeginAppearance(SDF::SDFDoc& doc, SDF::Obj* stream);
  // Returns the stream that was written. Other new /Resources are one indirect dictionary, whose categories
  // are direct.
  SDF::Obj* End();

  // The element's transform stays in force for what follows. Elements of a reader may be left out: the others
  // keep their place. Only text that was built pushes on what follows in its line.
  void WriteElement(Element* element);
  // Between "q" and "Q" of its own.
  void WritePlacedElement(Element* element);
  // Only the element's graphics state, for operators of your own. Uses up its transform.
  void WriteGStateChanges(Element* element);
  // Strings are collected, so that a line becomes one operator. This writes them now.
  void FlushText();
  // Appends content as it is. Collected strings aren't written first.
  void WriteBuffer(std::span<const std::uint8_t> bytes);
  void WriteString(std::string_view text);

private:
  std::unique_ptr<ElementWriterImpl> mp_impl;
};

}  // namespace flx::PDF
