/*
 * Passes calls on to an ElementReaderImpl, and adds snapshots and resource lookups that answer
 * null instead of throwing. Next and Current share HandOut, which in snapshot mode attaches a
 * ShadowElement to the element just read and gives that out in its place. CreateElementReader
 * leaves this layer out and returns the implementation itself.
 */
#include "PDF/Content/Read/ElementReader.h"

#include "Common/Exception.h"
#include "PDF/Content/Read/ElementReaderImpl.h"
#include "PDF/Content/ShadowElement.h"

namespace flx::PDF {

namespace {

// The name is tested before the lookup runs, so the callers' lambdas can use it without a test of
// their own.
template <class Lookup>
SDF::Obj* NullOnFailure(const char* name, Lookup lookup) {
  try {
    return name ? lookup() : nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

SDF::Obj* FindResource(const ElementReaderImpl& reader, SDF::StdName category, const char* name) {
  return NullOnFailure(name, [&] { return reader.GetResources().Find(category, name); });
}

}  // namespace

// The mode is fixed here for the life of the reader: HandOut goes by whether the snapshot exists.
ElementReader::ElementReader(bool snapshot_mode)
    : mp_impl(std::make_unique<ElementReaderImpl>()),
      mp_snapshot(snapshot_mode ? std::make_unique<ShadowElement>() : nullptr) {}

// Defined here because the unique_ptr members need the complete types, which the header only
// declares.
ElementReader::~ElementReader() = default;

void ElementReader::Begin(SDF::Obj* content_stream, SDF::Obj* resources, OCG::Context* context,
                          bool ignore_matrix) {
  mp_impl->Begin(content_stream, resources, context, ignore_matrix);
}

void ElementReader::Begin(const Page& page, OCG::Context* context) { mp_impl->Begin(page, context); }
void ElementReader::SetCancelFlag(const std::atomic<bool>* cancel) { mp_impl->SetCancelFlag(cancel); }
Element* ElementReader::Next() { return HandOut(mp_impl->Next()); }
Element* ElementReader::Current() { return HandOut(mp_impl->Current()); }

// In snapshot mode each element comes out as the same object, so a pointer kept from an earlier
// call shows whatever was attached last. Null is passed on as it is, so loops still see the end.
Element* ElementReader::HandOut(Element* element) {
  if (!element || !mp_snapshot) return element;
  mp_snapshot->Attach(*element);
  return mp_snapshot.get();
}

void ElementReader::FormBegin() { mp_impl->FormBegin(); }
void ElementReader::SoftMaskBegin(bool identity) { mp_impl->SoftMaskBegin(identity); }
void ElementReader::PatternBegin(const GState* gs, bool fill, bool reset) {
  mp_impl->PatternBegin(gs, fill, reset);
}
void ElementReader::Type3FontBegin(const CharData* glyph, SDF::Obj* resources) {
  mp_impl->Type3FontBegin(glyph, resources);
}
void ElementReader::GroupFormBegin() { mp_impl->GroupFormBegin(); }
// True when the outermost content was closed, false when reading goes on in the content around the
// one that ended.
bool ElementReader::End() { return mp_impl->End(); }
bool ElementReader::IsFormEmpty() { return mp_impl->IsFormEmpty(); }
Common::Matrix2D ElementReader::GetPatternMatrix(const GState* gs, bool fill) {
  return mp_impl->GetPatternMatrix(gs, fill);
}

GSChangesIterator ElementReader::ChangesBegin() { return mp_impl->ChangesBegin(); }
GSChangesIterator ElementReader::ChangesEnd() { return mp_impl->ChangesEnd(); }
bool ElementReader::IsChanged(int attribute) { return mp_impl->IsChanged(attribute); }
void ElementReader::ClearChangeList() { mp_impl->ClearChangeList(); }

SDF::Obj* ElementReader::GetFont(const char* name) const {
  return NullOnFailure(name, [&] { return mp_impl->GetResources().GetFont(name); });
}
SDF::Obj* ElementReader::GetXObject(const char* name) const {
  return FindResource(*mp_impl, SDF::e_XObject, name);
}
SDF::Obj* ElementReader::GetShading(const char* name) const {
  return FindResource(*mp_impl, SDF::e_Shading, name);
}
SDF::Obj* ElementReader::GetColorSpace(const char* name) const {
  return FindResource(*mp_impl, SDF::e_ColorSpace, name);
}
SDF::Obj* ElementReader::GetPattern(const char* name) const {
  return FindResource(*mp_impl, SDF::e_Pattern, name);
}
SDF::Obj* ElementReader::GetExtGState(const char* name) const {
  return FindResource(*mp_impl, SDF::e_ExtGState, name);
}

// Has no snapshot mode: the elements are the reader's own, so a change to one may carry over to
// those that follow.
std::unique_ptr<IPDFElementReader> CreateElementReader() { return std::make_unique<ElementReaderImpl>(); }

}  // namespace flx::PDF
