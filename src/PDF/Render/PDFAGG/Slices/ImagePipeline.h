#pragma once
#include <atomic>

#include "PDF/Render/PDFAGG/Slices/SlicePlan.h"

namespace flx::Common {
class LargeBufferPool;
}
namespace flx::PDF {
class ImageSliceRenderer;
}

// From an image's data to the slices that are drawn, all on the calling thread. Where the data end early or
// are damaged, the rows before are drawn; the record's label then holds the error, if there was one.
namespace flx::PDF::parallel_pipeline {

// Whether the record has room for a level that is fine enough.
bool CanServe(const CachedImage& image, const SlicePlan& plan);

// Decodes the image into the storage of the record's levels, which makes it complete unless it is cancelled
// or they cannot be written.
void StoreLevels(CachedImage& image, const std::atomic<bool>* cancel);

// From the levels of a record that can serve the plan, which are filled unless it is complete. Any other
// image is decoded on the way, and only a slice of it is ever in memory.
void RenderSlices(CachedImage& image, const SlicePlan& plan, ImageSliceRenderer& renderer,
                  Common::LargeBufferPool& pool, const std::atomic<bool>* cancel);

}  // namespace flx::PDF::parallel_pipeline
