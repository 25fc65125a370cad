/*
 * Places and draws a picture as a single leaf, upright or turned. The working copy only refers to
 * its model, so a clone copies no picture data and the model must outlive both. PlaceContent first
 * settles the box as if the picture turned by quarters, then draws at the real angle.
 */
#include "Layout/Boxes/MutableImage.h"

#include <cmath>

#include "Common/Geometry/Geometry.h"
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
  const double cosine = std::cos(m_image.GetRotation()), sine = std::sin(m_image.GetRotation());
  double width = m_image.GetImageWidth(), height = m_image.GetImageHeight();
  // Nearer to a quarter turn than to upright, the box swaps its sides: 100 by 50 points turned by
  // 90 degrees takes up 50 by 100.
  const bool is_on_side = std::fabs(sine) > std::fabs(cosine);
  Shape shape;
  shape.extents.right = ToLayoutUnits(is_on_side ? height : width);
  shape.extents.down = ToLayoutUnits(is_on_side ? width : height);
  if (!PlaceLeaf(*this, shape, request, result)) return;

  const auto to_twips = [](double points) { return TwipsToPoints(Common::Round(points * 20)); };
  width = to_twips(width);
  height = to_twips(height);
  const Common::Point room = is_on_side ? Common::Point{height, width} : Common::Point{width, height};
  if (m_image.IsMirrored().horizontal) width = -width;
  if (m_image.IsMirrored().vertical) height = -height;
  // Where the corner that the picture begins with goes when it turns about the middle.
  const Point corner = {ToLayoutUnits((room.x - (width * cosine - height * sine)) / 2),
                        ToLayoutUnits((room.y - (width * sine + height * cosine)) / 2)};
  // For that picture the corner is 50 points to the right and 0 down, the top right of its box.
  // The block moves back afterwards, so nothing drawn later is shifted.
  result.Block().MoveBy(corner.x, corner.y);
  result.Block().AddImage({m_image.GetImageData(), width, height, m_image.GetRotation(), m_image.GetCrop(),
                           m_image.GetOpacity()});
  result.Block().MoveBy(-corner.x, -corner.y);
}

}  // namespace flx::Layout
