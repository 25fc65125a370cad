#pragma once
#include <optional>

#include <clipper.hpp>

namespace flx::PDF {

// Combines closed polygons; those of `clip` count by the non-zero rule. None when the library fails.
std::optional<ClipperLib::Paths> CombinePolygons(ClipperLib::ClipType operation,
                                                 const ClipperLib::Paths& subject,
                                                 ClipperLib::PolyFillType subject_rule,
                                                 const ClipperLib::Paths& clip);

}  // namespace flx::PDF
