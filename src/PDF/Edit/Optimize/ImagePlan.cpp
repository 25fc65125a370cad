/*
 * Decides whether an image is worth replacing and how. PlanImage turns away images whose samples
 * depend on something a new image would lose, and Planner takes the settings for mono, gray or
 * colour and fills m_plan step by step: the scale, then the limit for slices, then the encoding.
 * The order matters, as ChooseEncoding reads the scale and may withdraw it. Without a reason to
 * scale, slice or recompress, there is no plan.
 */
#include "PDF/Edit/Optimize/ImagePlan.h"

#include <utility>

#include "PDF/Image/Image.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using Encoding = ImagePlan::Encoding;
using SDF::Obj;

namespace {

// The samples of these are tied to a mask in a way that a new image would lose.
bool IsTiedToMask(const Obj& image) {
  const Obj* const soft_mask = SDF::FindStream(&image, SDF::e_SMask);
  return SDF::AsNumber(image.FindObj("SMaskInData")).value_or(0) != 0 || image.FindObj("Matte") ||
         (soft_mask && soft_mask->FindObj("Matte"));
}

bool IsGray(const ColorSpace& space) {
  // A palette is judged by the space of its colours.
  const ColorSpace::Type type =
      (space.GetType() == ColorSpace::e_indexed ? space.GetBaseColorSpace() : space).GetType();
  return type == ColorSpace::e_device_gray || type == ColorSpace::e_cal_gray;
}

class Planner {
public:
  explicit Planner(const ImageUse& use)
      : m_use(use),
        m_image(use.image),
        m_space(m_image.IsImageMask() ? ColorSpace::CreateDeviceGray() : m_image.GetImageColorSpace()),
        m_has_color_key(SDF::FindArray(use.image, SDF::e_Mask)) {}

  std::optional<ImagePlan> Plan(const ImagePolicy& policy) {
    // An image with a palette of two colours comes here too, as it has one component of one bit.
    if (m_image.GetBitsPerComponent() == 1 && m_space.GetComponentNum() == 1) return Plan(policy.mono);
    m_plan.is_gray = IsGray(m_space);
    return Plan(m_plan.is_gray ? policy.gray : policy.color);
  }

private:
  template <class Settings>
  std::optional<ImagePlan> Plan(const Settings& settings) {
    const std::int64_t width = m_image.GetImageWidth(), height = m_image.GetImageHeight();
    if (width <= 0 || height <= 0) return std::nullopt;
    const std::int64_t mean_side = (width + height) / 2;
    // The size is in points: a mean side of 2500 pixels drawn at 600 gives 300 dpi, and with a
    // target of 150 the scale becomes 0.5. As the dpi must exceed the target too, the scale stays
    // below 1.
    const double dpi = static_cast<double>(mean_side) / m_use.size * 72;
    // A colour key needs the exact samples.
    if (settings.m_downsample_mode == Settings::e_default && dpi > settings.m_max_dpi &&
        dpi > settings.m_resample_dpi && !m_has_color_key)
      m_plan.scale = settings.m_resample_dpi / dpi;
    if (CanBeSliced()) m_plan.max_pixels = settings.m_max_pixels;
    const bool has_too_many = static_cast<std::uint64_t>(width * height) > m_plan.max_pixels;
    m_plan.always_replaces = has_too_many || settings.m_force_changes;
    const bool is_recompressed = ChooseEncoding(settings);
    if (!m_plan.scale && !has_too_many && !is_recompressed) return std::nullopt;
    return m_plan;
  }

  // Slices are drawn by a form, which can neither be a mask nor have one.
  bool CanBeSliced() const {
    return !m_use.is_mask && !SDF::FindStream(m_use.image, SDF::e_Mask) &&
           !SDF::FindStream(m_use.image, SDF::e_SMask);
  }

  // These two answer whether the encoding alone is a reason to replace the image.
  bool ChooseEncoding(const MonoImageSettings& settings) {
    constexpr Encoding by_mode[] = {Encoding::jbig2, Encoding::flate, Encoding::none,
                                    Encoding::lossless_jbig2};
    if (settings.m_compression_mode < std::size(by_mode))
      m_plan.encoding = by_mode[settings.m_compression_mode];
    // A colour key matches exact sample values, which lossy JBIG2 could alter.
    if (m_has_color_key && m_plan.encoding == Encoding::jbig2) m_plan.encoding = Encoding::flate;
    m_plan.jbig2_threshold = settings.m_jbig2_threshold;
    if (m_plan.encoding == Encoding::lossless_jbig2) {
      // Lossless JBIG2 keeps all pixels. An image above the limit gives up its scale, but being
      // too fine still counts as a reason to encode it anew, unless it is JBIG2 already.
      const bool is_too_fine = std::exchange(m_plan.scale, std::nullopt).has_value();
      return (settings.m_force_recompression || is_too_fine) && GetPresentEncoding() != Encoding::jbig2;
    }
    return settings.m_force_recompression &&
           (m_plan.encoding == Encoding::none || m_plan.encoding != GetPresentEncoding());
  }

  bool ChooseEncoding(const ImageSettings& settings) {
    const Encoding present = GetPresentEncoding();
    // The first entry keeps the present encoding. A mode beyond the table leaves creators_choice.
    const Encoding by_mode[] = {present, Encoding::flate, Encoding::jpeg, Encoding::jpeg2000, Encoding::none};
    if (settings.m_compression_mode < std::size(by_mode))
      m_plan.encoding = by_mode[settings.m_compression_mode];
    const bool is_indexed = m_space.GetType() == ColorSpace::e_indexed;
    m_plan.expands_palette = is_indexed && m_plan.scale;
    // Indexes that stay indexes must survive unchanged, since a neighbouring index may be quite
    // another colour. So a lossy choice becomes Flate.
    const bool needs_exact_samples = m_has_color_key || (is_indexed && !m_plan.expands_palette);
    if (needs_exact_samples && m_plan.encoding != Encoding::none) m_plan.encoding = Encoding::flate;
    m_plan.jpeg_quality = 10.0 * settings.m_quality;
    // JPEG again to JPEG counts as a change, because the quality may differ.
    return settings.m_force_recompression && settings.m_compression_mode != ImageSettings::e_retain &&
           (m_plan.encoding != present || present == Encoding::jpeg);
  }

  Encoding GetPresentEncoding() const {
    switch (m_image.GetCompressionKind()) {
      case Image::e_jbig2:
        return Encoding::jbig2;
      case Image::e_dct:
        return Encoding::jpeg;
      case Image::e_jpx:
        return Encoding::jpeg2000;
      case Image::e_flate:
        return Encoding::flate;
      default:
        return Encoding::none;
    }
  }

  const ImageUse& m_use;
  const Image m_image;
  const ColorSpace m_space;
  // /Mask is a colour key as an array and a stencil as a stream.
  const bool m_has_color_key;
  ImagePlan m_plan;
};

}  // namespace

std::optional<ImagePlan> PlanImage(const ImageUse& use, const ImagePolicy& policy) {
  // With /F the data lie in a file outside the document.
  if (IsTiedToMask(*use.image) || use.image->FindObj(SDF::e_F)) return std::nullopt;
  return Planner(use).Plan(policy);
}

}  // namespace flx::PDF::optimizer
