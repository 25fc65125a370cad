#pragma once
#include <optional>
#include <span>

#include "Common/Geometry/Geometry.h"
#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class SimpleFloatingBox;
class SimpleSectionDescription;
}  // namespace flx::Layout

// Where floating drawings stand on the page, and how text goes round them.
namespace flx::OOXML {
struct StyleDataStorage;

// The place on the page that an anchor gives, in EMU. None when the drawing stands elsewhere. Throws when
// the anchor says that there is one and doesn't give it.
std::optional<Common::Point> ReadSimplePosition(const CT::Anchor& anchor);
// The size is that of the drawing, in EMU.
void ApplyAnchor(const CT::Anchor& anchor, Common::Point size, Layout::SimpleFloatingBox& floating_box);

// Lengths are in twips. The corner is the top left one of what the shape covers, from where the shape begins;
// turned shapes begin elsewhere.
void ApplyShapePosition(const StyleDataStorage& style, const CT::Wrap* wrap, Common::Point corner,
                        std::span<const Common::Point> wrap_polygon, Layout::SimpleFloatingBox& floating_box);

// For a drawing in a table. The text there is that of its cell, and unless the drawing is laid out apart from
// the cell, so are the page and its margins.
void PlaceInCell(bool is_laid_out_in_cell, Layout::SimpleFloatingBox& floating_box);

// Changes a size in twips where the style gives it as a part of the page or its margins.
void ApplyPercentageSize(const StyleDataStorage& style, const Layout::SimpleSectionDescription& page,
                         Common::Point& size);

}  // namespace flx::OOXML
