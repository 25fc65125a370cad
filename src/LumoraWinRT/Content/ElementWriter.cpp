/*
 * Lets an app write page content through the core's writer. Each Begin puts a new Writing in the
 * holder and then starts it on a page, a document or a stream, so Begin comes before any write.
 * The writes and End go through Do, which gets the core writer from GetWriter and so repeats the
 * checks on the document before each one.
 */
#include "PDF/Content/Write/ElementWriter.h"

#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementWriter.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Content/ElementSource.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Pages/Page.h"
#include "SDF/DocCacheSet.h"

namespace folivex::Internal {

namespace {

// What the core writes from Begin to End, and what in the document it needs for that.
class Writing {
public:
  void Begin(const core::Page& page, PDF::ContentPlacement placement, bool page_coordinates, bool compress) {
    // The core begins before anything is watched, so a page that it refuses leaves this object
    // without a guard or a watched target.
    m_writer.Begin(page, static_cast<core::ElementWriter::ContentPlacement>(placement), page_coordinates,
                   compress);
    Watch(page.GetSDFObj());
    // A replacement has new ones.
    if (placement != PDF::ContentPlacement::e_replacement)
      m_resources.Watch(core::FindResources(*page.GetSDFObj()));
  }
  void Begin(flx::SDF::SDFDoc& doc, bool compress) {
    m_writer.Begin(doc, compress);
    m_save_guard = flx::SDF::SaveGuard(&doc);
  }
  void Begin(flx::SDF::Obj* stream, bool compress) {
    m_writer.Begin(stream, compress);
    Watch(stream);
  }
  // The one way to the core writer. It fails when the guard objects, or when the watched target or
  // its resources are gone. Begin for a document sets neither watch, so there only the guard is
  // tied to the document.
  core::ElementWriter& GetWriter() {
    m_save_guard.Check();
    if (m_target.IsGone() || m_resources.IsGone()) ThrowClosed();
    return m_writer;
  }

private:
  void Watch(const flx::SDF::Obj* target) {
    m_save_guard = flx::SDF::SaveGuard(target->GetDoc());
    m_target.Watch(target);
  }

  core::ElementWriter m_writer;
  flx::SDF::SaveGuard m_save_guard;
  flx::SDF::ObjWatch m_target, m_resources;
};

class ElementWriterImpl final : public Holder<PDF::ElementWriter, Writing*> {
  template <class F>
  auto Do(F function) {
    return Call([&](Writing& writing) { return Invoke(function, writing.GetWriter()); });
  }

public:
  using Holder::Holder;

  void Begin(const Ref<PDF::Page>& page, PDF::ContentPlacement placement, bool page_coord_sys,
             bool compress) override {
    // A Writing isn't used twice: a replacement leaves m_resources unset, so an old one would go
    // on watching the resources of the page before.
    Renew(std::make_unique<Writing>(), page);
    Call([&](Writing& writing) { writing.Begin(Use(page), placement, page_coord_sys, compress); });
  }
  void Begin(const Ref<SDF::SDFDoc>& doc, bool compress) override {
    Renew(std::make_unique<Writing>(), doc);
    Call([&](Writing& writing) { writing.Begin(Use(doc), compress); });
  }
  void Begin(const Ref<SDF::Obj>& stream_obj, bool compress) override {
    Renew(std::make_unique<Writing>(), stream_obj);
    Call([&](Writing& writing) { writing.Begin(Use(stream_obj), compress); });
  }
  Ref<SDF::Obj> End() override { return Do(&core::ElementWriter::End); }

  void WriteString(const String& str) override {
    Do([&](core::ElementWriter& writer) { writer.WriteString(ToAscii(str).c_str()); });
  }
  void WriteElement(const Ref<PDF::Element>& element) override {
    // GetWriter has run its checks by the time the element is looked up. Use gives the newest
    // element of the reader or builder, not the one that was current when the app got its object.
    Do([&](core::ElementWriter& writer) { writer.WriteElement(&Use(element)); });
  }
  void WritePlacedElement(const Ref<PDF::Element>& element) override {
    Do([&](core::ElementWriter& writer) { writer.WritePlacedElement(&Use(element)); });
  }
  void Flush() override { Do(&core::ElementWriter::FlushText); }
};

struct ElementWriterStatics final : PDF::ElementWriter::Statics {
  Ref<PDF::ElementWriter> New() override {
    return Guard([] { return Make<ElementWriterImpl>(std::make_unique<Writing>()); });
  }
};
Registration<ElementWriterStatics> element_writer_registration;

}  // namespace

}  // namespace folivex::Internal
