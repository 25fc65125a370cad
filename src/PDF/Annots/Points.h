#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "PDF/Annots/Annot.h"
#include "PDF/Base/QuadPoint.h"

// For the annotation classes: arrays of coordinates, two for each point. The getters take null for an empty
// one.
namespace flx::PDF::Annots {

// Throws for an index that is negative, or so large that filling up to it would take all memory.
void CheckIndex(std::int64_t index);

int CountPoints(const SDF::Obj* array);
Point GetPointAt(const SDF::Obj& array, std::size_t index);
std::vector<Point> ReadPoints(const SDF::Obj* array);
void AppendPoints(SDF::Obj& array, std::span<const Point> points);
// Points before it that are missing become (0, 0).
void SetPointAt(SDF::Obj& array, std::size_t index, const Point& point);
// At this distance from the points, of which there is at least one.
Rect GetBoxAround(std::span<const Point> points, double margin);
// Whether the box around the points meets this normalised one. Reads no more numbers than it takes to know.
bool MayMeet(const SDF::Obj* array, const Rect& box);
// Maps the points where they stand, and lets the annotation's rectangle grow around them.
void MapPoints(SDF::Obj* array, const Common::Matrix2D& matrix, Annot& annot);

// GetResizeMatrix for the middle of a stroke, which stays half its width inside the rectangle. A border that
// no longer fits is set to a width of 0.
Common::Matrix2D FitStrokeToResize(Annot& annot, const Rect& from, const Rect& to);

// The strokes of an /InkList. Damaged files name one array thousands of times; it comes once.
std::vector<SDF::Obj*> ListInkPaths(const SDF::Obj& annot);

// --- /QuadPoints

// 1 without the entry: the rectangle stands for it.
int CountQuads(const SDF::Obj& annot);
// Whether there are whole ones, but none of this index.
bool IsPastQuads(const SDF::Obj& annot, int index);
// As stored. None when there is none.
std::optional<QuadPoint> FindQuad(const SDF::Obj& annot, int index);
void PutQuad(SDF::Obj& annot, int index, const QuadPoint& quad);
// Most programs store upper left, upper right, lower left, lower right. This runs around from the lower left.
QuadPoint InOrderAround(const QuadPoint& quad);

}  // namespace flx::PDF::Annots
