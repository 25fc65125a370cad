/*
 * Decides whether a page is to be flattened: because an element has a feature that triggers it, or
 * because its elements, paths and images cost too much beside a picture of the page. ScanLevel
 * adds up the counts through nested patterns and forms, and stops at every level once IsDecided
 * says yes. Forms whose counts are the same wherever they stand are kept in m_plain_forms, which
 * IsFlattened doesn't clear between pages.
 */
#include "WebPackage/Flatten/TriggerScan.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Image/Draw/ImageSlices.h"
#include "PDF/Image/Image.h"
#include "PDF/Pages/Page.h"
#include "SDF/Values.h"

namespace flx::PDF {
namespace {

using Common::SaturatedInteger;

// A page of more elements is slow to show.
constexpr std::uint64_t s_max_elements = 10'000;
// What a path operator costs, as a share of the page's picture.
constexpr std::uint64_t s_paths_per_picture = 10'000;

// A sum that wrapped round would become small again, and IsDecided relies on counts that only
// grow.
void AddSaturated(std::uint64_t& sum, std::uint64_t value) {
  sum = value > std::numeric_limits<std::uint64_t>::max() - sum ? std::numeric_limits<std::uint64_t>::max()
                                                                : sum + value;
}

std::uint64_t MultiplySaturated(std::uint64_t one, std::uint64_t other) {
  std::uint64_t product = 0;
  return __builtin_mul_overflow(one, other, &product) ? std::numeric_limits<std::uint64_t>::max() : product;
}

// JPEG 2000 images need name no colour space, and a damaged one says nothing about the page.
int CountComponents(const ImageBase& image) {
  if (image.IsImageMask()) return 1;
  try {
    return std::max(image.GetImageColorSpace().GetComponentNum(), 1);
  } catch (const Common::Exception&) {
    return 3;
  }
}

double GetPixelCount(double width, double height) { return std::max(width, 0.0) * std::max(height, 0.0); }

}  // namespace

// Estimates the bytes of the image, without compression, after it was reduced to the wanted
// resolution; `size` is its side in points. With 150 dpi wanted and 2,000,000 pixels allowed, an
// RGB image of 1000 by 1000 at 8 bits and size 120 has 600 dpi. The scale is 0.25, and 250 by 250
// pixels make 187,500 bytes instead of 3,000,000.
std::uint64_t EstimateImageBytes(const ImageBase& image, double size, const FlattenTriggers& settings) {
  const double width = image.GetImageWidth(), height = image.GetImageHeight();
  // Put this way round, the test turns away NaN as well.
  if (!(width > 0 && height > 0 && size > 0)) return 0;
  const int components = CountComponents(image);
  const int bits = components * std::max(image.GetBitsPerComponent(), 1);
  const auto raw = SaturatedInteger<std::uint64_t>(width * height * 0.125 * bits);

  const bool is_mono = bits == 1;
  // Images of one bit per pixel may have twice the resolution. Up to half as much again is left as
  // it is.
  const double target = settings.dpi * (is_mono ? 2 : 1), limit = target * 1.5;
  const double resolution = std::floor((width + height) / 2) / size * 72;
  const auto max_pixels = static_cast<double>(settings.max_image_pixels);
  if (resolution <= limit && width * height <= max_pixels) return raw;

  // The one at which the image has as many pixels as it may.
  const double cap = std::sqrt(max_pixels / (width * height)) * resolution;
  const double scale = std::trunc(std::min(cap, target)) / resolution;
  // A stencil that has to be made much coarser gets gray edges.
  const bool becomes_gray = image.IsImageMask() && cap < 0.9 * std::min(target, resolution);
  const int new_bits = is_mono && !becomes_gray ? 1 : 8 * components;
  const double pixels = std::trunc(scale * width) * std::trunc(scale * height);
  // Reduced images count 8 bits per component unless they stay at one bit, so one of 2 bits could
  // come out larger than before; then the raw size holds.
  return std::min(raw, SaturatedInteger<std::uint64_t>(pixels * 0.125 * new_bits));
}

bool TriggerScan::IsFlattened(const Page& page, OCG::Context* context) {
  m_counts = {};
  m_scanned_patterns.clear();
  m_is_triggered = m_has_varying_content = false;
  Rect box = page.GetBox(Page::e_crop);
  box.Normalize();
  std::uint32_t width = 0, height = 0;
  xps::GetImageDimensions(box.x2 - box.x1, box.y2 - box.y1, m_settings.dpi, width, height);
  // Three bytes for each pixel of the picture, the measure for all other costs.
  m_picture_bytes = std::uint64_t{width} * height * 3;

  m_reader.Begin(page, context);
  ScanLevel();
  m_reader.End();
  return IsDecided();
}

// What was counted only grows.
bool TriggerScan::IsDecided() const {
  if (m_is_triggered || (m_settings.paths && m_counts.path_segments > 0) ||
      (m_settings.images && m_counts.image_bytes > 0) || m_counts.elements > s_max_elements)
    return true;
  // For a picture of 3,000,000 bytes each path operator costs 300, so 10,001 operators without any
  // image are too much and 10,000 are not.
  std::uint64_t bytes = MultiplySaturated(m_picture_bytes / s_paths_per_picture, m_counts.path_segments);
  AddSaturated(bytes, m_counts.image_bytes);
  return bytes > m_picture_bytes;
}

void TriggerScan::ScanLevel() {
  while (!IsDecided()) {
    Element* const element = m_reader.Next();
    if (!element) return;
    ++m_counts.elements;
    Scan(*element);
  }
}

void TriggerScan::Scan(Element& element) {
  if (HasTrigger(element)) {
    m_is_triggered = true;
    return;
  }
  ForEachNested(m_reader, element, [&](const NestedContent& nested) {
    if (nested.GetKind() == NestedContent::e_pattern) ScanPattern(nested);
    if (nested.GetKind() == NestedContent::e_form) ScanForm(nested);
  });
  switch (element.GetType()) {
    case Element::e_path:
      m_counts.path_segments += element.GetPath().types.size();
      return;
    case Element::e_image:
    case Element::e_inline_image:
      return ScanImage(element);
    default:
      return;
  }
}

// Soft masks and transparency groups count whatever the settings say. Colours, blend mode and
// overprint are taken from the state as it stands, even if the element doesn't paint with them.
bool TriggerScan::HasTrigger(const Element& element) const {
  const GState& state = *element.GetGState();
  if (state.GetSoftMask() || (m_settings.blend_modes && state.GetBlendMode() != GState::e_bl_normal) ||
      (m_settings.overprint && (state.GetFillOverprint() || state.GetStrokeOverprint())) ||
      (m_settings.patterns && (state.GetFillColorSpace().GetType() == ColorSpace::e_pattern ||
                               state.GetStrokeColorSpace().GetType() == ColorSpace::e_pattern)))
    return true;
  if (element.GetType() == Element::e_text)
    return (m_settings.type3_fonts && state.GetFont().GetType() == Font::e_Type3) ||
           (m_settings.stroked_text && state.GetTextRenderMode() == GState::e_stroke_text);
  return element.GetType() == Element::e_form && IsTransparencyGroupForm(element);
}

void TriggerScan::ScanPattern(const NestedContent& pattern) {
  // Set even for a pattern seen before: it counts once per page, so what it adds to a form depends
  // on what came earlier.
  m_has_varying_content = true;
  // Entered before it is read, so that a pattern that uses itself is not read again without end.
  if (!m_scanned_patterns.insert(&pattern.GetStream()).second) return;
  pattern.Begin();
  ScanLevel();
  m_reader.End();
}

void TriggerScan::ScanImage(const Element& image) {
  // The estimate depends on the matrix in force, so a form with an image can't be stored with
  // fixed counts.
  m_has_varying_content = true;
  const Common::Matrix2D& ctm = image.GetCTM();
  // For an upright image of 200 by 200 points this is 282.8 * 0.707 = 200.
  const double size = std::hypot(ctm.m_a + ctm.m_b, ctm.m_c + ctm.m_d) * std::sqrt(0.5);
  AddSaturated(m_counts.image_bytes, EstimateImageBytes(image, size, m_settings));

  SDF::Obj* const stencil = image.GetMask();
  SDF::Obj* const mask = stencil ? stencil : image.GetSoftMask();
  // A mask may also be an array of colour keys, which has no pixels of its own.
  if (!mask || !mask->IsStream()) return;
  const Image mask_image(mask);
  AddSaturated(m_counts.image_bytes, EstimateImageBytes(mask_image, size, m_settings));
  const double pixels = std::max(GetPixelCount(image.GetImageWidth(), image.GetImageHeight()),
                                 GetPixelCount(mask_image.GetImageWidth(), mask_image.GetImageHeight()));
  // With a mask, too many pixels in either of the two decide at once; without one they only change
  // the estimate.
  if (pixels > static_cast<double>(m_settings.max_image_pixels)) m_is_triggered = true;
}

void TriggerScan::ScanForm(const NestedContent& form) {
  // The key is the address of the stream, so an entry holds only while that object lives.
  const SDF::Obj* const object = &form.GetStream();
  if (const auto plain = m_plain_forms.find(object); plain != m_plain_forms.end()) {
    m_counts.elements += plain->second.elements;
    m_counts.path_segments += plain->second.path_segments;
    return;
  }
  const Counts before = m_counts;
  // Cleared to learn about this form alone, and joined with the old value at the end, so that a
  // form around it isn't taken for plain.
  const bool outer_varies = std::exchange(m_has_varying_content, false);
  form.Begin();
  ScanLevel();
  m_reader.End();
  // Once the answer is decided the reading has broken off, and the counts would be too low to
  // keep.
  if (!m_has_varying_content && !IsDecided())
    m_plain_forms[object] = {.elements = m_counts.elements - before.elements,
                             .path_segments = m_counts.path_segments - before.path_segments};
  m_has_varying_content |= outer_varies;
}

}  // namespace flx::PDF
