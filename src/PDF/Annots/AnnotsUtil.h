#pragma once
#include <optional>

#include "PDF/Annots/Annot.h"

namespace flx::PDF::Annots {

// Marks a check box or radio button whose pictures are older than its looks.
inline constexpr char s_new_looks_key[] = "__folivex_new_looks";

// Takes the points of an annotation from one normalised rectangle to another. An axis without extent is only
// shifted.
Common::Matrix2D GetResizeMatrix(const Rect& from, const Rect& to);

// Where an appearance is drawn: the matrix that, after the stream's own /Matrix, brings its box onto the
// normalised rectangle. None when the box has no area.
std::optional<Common::Matrix2D> GetAppearancePlacement(const SDF::Obj& appearance, const Rect& rect);

// Before that of the page's annotations which has this place. Text that was drawn when the annotation had no
// page is drawn again if it wouldn't stand upright.
void InsertAnnotation(const Page& page, std::size_t place, const Annot& annot);

// Throws for an annotation that belongs to no document.
SDF::SDFDoc& GetDocOf(const Annot& annot);

// The part of PDF/A that the document says it fulfils, or 0.
int GetPDFAPart(const SDF::SDFDoc& doc);
// For a highlight that may not be translucent: it gets the colour that it has on white paper.
void LightenColor(Annot annot, double opacity);

// False for a link without a border, with a transparent one, or with one so wide that it would cover the
// text.
bool ShowsLinkBorder(const Annot& link);
// The dashes that a border is drawn with; none for a solid one.
std::vector<double> GetDrawnDashes(const Annot& annot);

// A copy in another document, with just what drawing an appearance needs, so that readers of a document can
// do that without changing it. The page, if given, says which way is up in place of the annotation's own.
Annot CreateTempAnnot(SDF::SDFDoc* tmpdoc, const Annot& annot, const Page& page = Page());

}  // namespace flx::PDF::Annots
