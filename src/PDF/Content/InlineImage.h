#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "PDF/Image/ImageBase.h"

namespace flx::Filters {
class FilterReader;
}

namespace flx::PDF {

// What the dictionary of an inline image says. Copies may be kept for as long as the document is open.
struct InlineImageInfo {
  std::int32_t width = 0, height = 0, bits_per_component = 1, component_num = 1;
  // Empty when the dictionary has none.
  ColorSpace color_space;
  std::shared_ptr<SDF::Obj> decode;
  bool is_mask = false, interpolate = false;
  std::int32_t rendering_intent = 1;
};

// An image that stands in a content stream, with its decoded samples.
class InlineImage final : public ImageBase {
public:
  // Reads as many bytes as the image has. Of data that end early, the last row is filled up with zeros and
  // the others are missing. Throws when the data go on beyond 256 MiB.
  void Read(InlineImageInfo info, Filters::FilterReader& samples);
  // Keeps the memory, unless the image was large.
  void Clear();
  const InlineImageInfo& GetInfo() const { return m_info; }
  std::span<const std::uint8_t> GetSamples() const { return m_samples; }

  // The filter reads the image's own buffer.
  std::unique_ptr<Filters::Filter> GetImageData() const override;
  std::uint32_t GetImageDataSize() const override { return static_cast<std::uint32_t>(m_samples.size()); }
  // Empty when the image has none and isn't of one bit.
  ColorSpace GetImageColorSpace() const override;
  std::int32_t GetImageWidth() const override { return m_info.width; }
  std::int32_t GetImageHeight() const override { return m_info.height; }
  SDF::Obj* GetDecodeArray() const override { return m_info.decode.get(); }
  std::int32_t GetBitsPerComponent() const override { return m_info.is_mask ? 1 : m_info.bits_per_component; }
  std::int32_t GetComponentNum() const override { return m_info.component_num; }
  bool IsImageMask() const override { return m_info.is_mask; }
  bool IsImageInterpolate() const override { return m_info.interpolate; }
  SDF::Obj* GetMask() const override { return nullptr; }
  SDF::Obj* GetSoftMask() const override { return nullptr; }
  SDF::Obj* GetSDFObj() const override { return nullptr; }
  std::int32_t GetImageRenderingIntent() const override { return m_info.rendering_intent; }

private:
  InlineImageInfo m_info;
  std::vector<std::uint8_t> m_samples;
};

}  // namespace flx::PDF
