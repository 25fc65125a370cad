#pragma once
#include <span>
#include <vector>

#include "Layout/Base/Units.h"
#include "Layout/Model/ContentElement.h"

namespace flx::Layout {

// A picture that stands in the text like a word. Sizes are in points.
class SimpleImage final : public iContentElement {
public:
  static constexpr ElementType s_type = eImageElement;

  explicit SimpleImage(iContentNode& parent) : iContentElement(parent) {}

  // The encoded image file, which outlives the document.
  void SetImageReference(std::span<const std::uint8_t> bytes) { m_reference = bytes; }
  // Copies the file.
  void SetImageData(std::span<const std::uint8_t> bytes) { m_data.assign(bytes.begin(), bytes.end()); }
  // The reference, or the copy when there is none.
  std::span<const std::uint8_t> GetImageData() const { return m_reference.empty() ? m_data : m_reference; }

  double GetImageWidth() const { return m_width; }
  void SetImageWidth(double points) { m_width = points; }
  double GetImageHeight() const { return m_height; }
  void SetImageHeight(double points) { m_height = points; }

  // Parts of the whole picture that its sides lose. The size is that of the rest.
  const PerSide<double>& GetCrop() const { return m_crop; }
  void SetCrop(const PerSide<double>& crop) { m_crop = crop; }
  double GetOpacity() const { return m_opacity; }
  void SetOpacity(double opacity) { m_opacity = opacity; }
  // Mirrored along the axes, then turned clockwise, in radians, both about its middle. Only when it lies on
  // its side does it take another room.
  double GetRotation() const { return m_rotation; }
  PerAxis<bool> IsMirrored() const { return m_is_mirrored; }
  void SetTurn(double rotation, PerAxis<bool> is_mirrored) {
    m_rotation = rotation;
    m_is_mirrored = is_mirrored;
  }

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  std::span<const std::uint8_t> m_reference;
  std::vector<std::uint8_t> m_data;
  double m_width = 0, m_height = 0;
  PerSide<double> m_crop;
  double m_opacity = 1;
  double m_rotation = 0;
  PerAxis<bool> m_is_mirrored;
};

}  // namespace flx::Layout
