#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "SDF/DocImpl.h"

namespace flx::PDF {

// The new images of a document that get their final form when it is saved. Guarded by the document's
// exclusive lock.
class ImageQueue final : public SDF::IImageQueue {
public:
  static ImageQueue& Of(SDF::SDFDoc& doc);
  explicit ImageQueue(SDF::SDFDoc& doc) : m_doc(doc) {}

  // The two settings hold for all images of the document that aren't lossless, and the last ones given count.
  void AddJBIG2Image(SDF::Obj& image, bool is_lossless = false);
  void SetSharePages(std::int32_t count) { m_share_pages = count; }
  void SetThreshold(double threshold) { m_threshold = threshold; }
  // Another stream of the document, to which nothing refers. It takes the place of the queued image if it
  // turns out smaller; the larger of the two is freed.
  void SetAlternative(SDF::Obj& image, SDF::Obj& alternative);

  // An image with the filter /PNGCompress, which no other program knows.
  void AddTempPNGImage(SDF::Obj& image);

  // Images that can't be coded as JBIG2 stay as they are.
  void Compress() override;
  void Forget(const SDF::Obj& stream) override;

private:
  // The streams themselves, which keep their addresses when numbers are swapped. Null once freed.
  struct Entry {
    SDF::Obj* image;
    bool is_lossless = false;
    SDF::Obj* alternative = nullptr;
  };

  void CompressJBIG2Images();
  void CompressBatch(std::span<SDF::Obj* const> images) const;
  void KeepSmaller(Entry entry) const;

  SDF::SDFDoc& m_doc;
  std::vector<Entry> m_jbig2_images;
  std::vector<SDF::Obj*> m_png_images;
  std::int32_t m_share_pages = 1;
  double m_threshold = 0.85;
};

}  // namespace flx::PDF
