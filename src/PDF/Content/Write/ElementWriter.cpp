/*
 * Forwards the calls of the public writer to its implementation, and checks a given stream before
 * that relies on it.
 */
#include "PDF/Content/Write/ElementWriter.h"

#include "Common/Exception.h"
#include "PDF/Content/Write/ElementWriterImpl.h"

namespace flx::PDF {

ElementWriter::ElementWriter() : mp_impl(std::make_unique<ElementWriterImpl>()) {}
// Defined here, where ElementWriterImpl is complete, as the unique_ptr needs for deleting it.
ElementWriter::~ElementWriter() = default;

void ElementWriter::Begin(const Page& page, ContentPlacement placement, bool page_coordinates, bool compress,
                          SDF::Obj* resources) {
  mp_impl->Begin(page, placement, page_coordinates, compress, resources);
}

// Without a stream, the implementation creates one at End.
void ElementWriter::Begin(SDF::SDFDoc& doc, bool compress) { mp_impl->Begin(doc, nullptr, compress); }

void ElementWriter::Begin(SDF::Obj* stream, bool compress) {
  // The document to write into is taken from the stream itself, so a stream outside any document
  // can't be a target.
  FLX_CHECK(stream && stream->IsStream() && stream->GetDoc(), "Bad stream");
  mp_impl->Begin(*stream->GetDoc(), stream, compress);
}

void ElementWriter::BeginAppearance(SDF::SDFDoc& doc, SDF::Obj* stream) {
  mp_impl->BeginAppearance(doc, stream);
}

SDF::Obj* ElementWriter::End() { return mp_impl->End(); }

void ElementWriter::WriteElement(Element* element) { mp_impl->WriteElement(element); }
void ElementWriter::WritePlacedElement(Element* element) { mp_impl->WritePlacedElement(element); }
void ElementWriter::WriteGStateChanges(Element* element) { mp_impl->WriteGStateChanges(element); }
void ElementWriter::FlushText() { mp_impl->GetOutput().FlushText(); }
void ElementWriter::WriteBuffer(std::span<const std::uint8_t> bytes) { mp_impl->GetOutput().WriteRaw(bytes); }

// Like WriteBuffer, this puts the text before strings that are still collected; call FlushText
// first if it has to follow them.
void ElementWriter::WriteString(std::string_view text) {
  WriteBuffer({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

}  // namespace flx::PDF
