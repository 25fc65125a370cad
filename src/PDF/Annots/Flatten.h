#pragma once
#include <functional>
#include <optional>

#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// Makes the chosen annotations part of the page's content, first to last, and takes them off the page.
// Entries that are no annotations go too. Handles on those that went must not be used afterwards. When one
// can't be drawn this throws, and the content and the list stay as they were.
void FlattenAnnotations(const Page& page, const std::function<bool(const Annot&)>& is_chosen);
// The same for one. The handle is emptied if the annotation was a direct object, which is gone.
void FlattenAnnotation(const Page& page, Annot& annot);

// How content draws what an annotation shows.
struct PlacedAppearance {
  SDF::Obj* form;
  Common::Matrix2D matrix;
  // Null unless the annotation belongs to a layer.
  SDF::Obj* optional_content;
};

// None for an annotation that shows nothing, on the screen or in print. One without an appearance gets one.
std::optional<PlacedAppearance> PlaceAppearance(Annot annot, const Page& page);

}  // namespace flx::PDF::Annots
