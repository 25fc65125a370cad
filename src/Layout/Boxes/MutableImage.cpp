#include "Layout/Boxes/MutableImage.h"

#include "Layout/Engine/ChildPlacement.h"
#include "Layout/Model/SimpleImage.h"

namespace flx::Layout {

iMutableElement* SimpleImage::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  return &MakeWorkingCopy<MutableImage>(*this, prev, context, *this);
}

void MutableImage::Serialize(KeyValueSerializerBase& serializer) const { m_image.Serialize(serializer); }

MutableImage& MutableImage::Clone(const PaginationCtx& context) const {
  return context.Make<MutableImage>(m_image);
}

void MutableImage::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  const double width = m_image.GetImageWidth(), height = m_image.GetImageHeight();
  Shape shape;
  shape.extents.right = ToLayoutUnits(width);
  shape.extents.down = ToLayoutUnits(height);
  if (!PlaceLeaf(*this, shape, request, result)) return;

  const auto to_twips = [](double points) { return TwipsToPoints(Common::Round(points * 20)); };
  result.Block().AddImage({m_image.GetImageData(), to_twips(width), to_twips(height)});
}

}  // namespace flx::Layout
