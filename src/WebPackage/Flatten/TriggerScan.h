#pragma once
#include <cstdint>
#include <set>
#include <unordered_map>

#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "WebPackage/Flatten/ElementNumbers.h"

namespace flx::PDF {
class NestedContent;

// What a page may not contain if it is to stay as it is.
struct FlattenTriggers {
  bool patterns = false, stroked_text = false, paths = false, images = false, type3_fonts = false,
       blend_modes = false;
  // Soft masks and transparency groups always count.
  bool overprint = false;
  double dpi = 140;
  // An image with a mask may have no more.
  std::uint64_t max_image_pixels = 2'000'000;
};

// The bytes of an image in the package, where it is resampled to the resolution. `size` is that at which it
// is shown, in points.
std::uint64_t EstimateImageBytes(const ImageBase& image, double size, const FlattenTriggers& settings);

// Decides which pages are flattened: those with a trigger, and those whose markup and images would take more
// than a picture of the page.
class TriggerScan {
public:
  explicit TriggerScan(const FlattenTriggers& settings) : m_settings(settings) {}

  // Reads no more than it needs for the answer. The context may be null. Throws for damaged content.
  bool IsFlattened(const Page& page, OCG::Context* context);

private:
  struct Counts {
    std::uint64_t elements = 0, path_segments = 0, image_bytes = 0;
  };

  void ScanLevel();
  void Scan(Element& element);
  bool HasTrigger(const Element& element) const;
  void ScanPattern(const NestedContent& pattern);
  void ScanImage(const Element& image);
  void ScanForm(const NestedContent& form);
  bool IsDecided() const;

  const FlattenTriggers m_settings;
  ElementReader m_reader;
  bool m_is_triggered = false;
  std::uint64_t m_picture_bytes = 0;
  Counts m_counts;
  std::set<const SDF::Obj*> m_scanned_patterns;
  // The forms without triggers and images, whose counts are the same wherever they are drawn.
  std::unordered_map<const SDF::Obj*, Counts> m_plain_forms;
  // Whether the form being read is none of them.
  bool m_has_varying_content = false;
};

}  // namespace flx::PDF
