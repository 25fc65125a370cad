#pragma once
#include "Layout/Engine/MutableElement.h"

namespace flx::Layout {
class SimpleImage;

// The working copy of a picture. Its origin is at the top left.
class MutableImage final : public iMutableElement {
public:
  MutableImage(PoolSlot& slot, const SimpleImage& image) : iMutableElement(slot), m_image(image) {}

  void Serialize(KeyValueSerializerBase& serializer) const override;
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  MutableImage& Clone(const PaginationCtx& context) const override;

private:
  const SimpleImage& m_image;
};

}  // namespace flx::Layout
