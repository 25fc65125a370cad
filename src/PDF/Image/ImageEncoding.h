#pragma once
#include "PDF/Color/ColorSpace.h"
#include "SDF/Array.h"

namespace flx::Filters {
class FilterReader;
}

namespace flx::PDF {

struct ImageFormat {
  int width, height, bits_per_component;
  const ColorSpace& color_space;
};

// Adds a stream of the samples to the document, compressed as the hints say (see Image). Of its dictionary
// only what describes the data is there.
SDF::Obj* EncodeImageSamples(SDF::SDFDoc& doc, Filters::FilterReader& samples, const ImageFormat& format,
                             const SDF::Obj* hints);

// The hints for pictures that a conversion brings along, often many: without loss, but soon done.
SDF::Array MakeQuickFlateHints();
// Whether hints, which may be null, are such.
bool AreQuickFlateHints(const SDF::Obj* hints);

}  // namespace flx::PDF
