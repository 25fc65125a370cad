/*
 * Gives points the arithmetic of vectors, applies matrices to them, and measures how much a matrix
 * enlarges; translation doesn't affect those measures.
 */
#pragma once
#include <cmath>
#include <numbers>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"

// Points as vectors.
namespace flx::Common {

inline Point operator+(Point a, Point b) { return {a.x + b.x, a.y + b.y}; }
inline Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
inline Point operator-(Point a) { return {-a.x, -a.y}; }
inline Point operator*(Point a, double factor) { return {a.x * factor, a.y * factor}; }
inline bool operator==(Point a, Point b) { return a.x == b.x && a.y == b.y; }

inline double Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }
// Positive when the turn from a to b leads from the x axis towards the y axis: (1, 0) and (0, 1)
// give 1.
inline double Cross(Point a, Point b) { return a.x * b.y - a.y * b.x; }
inline double Length(Point a) { return std::sqrt(Dot(a, a)); }
inline Point Lerp(Point from, Point to, double t) { return from + (to - from) * t; }

inline Point operator*(const Matrix2D& matrix, Point point) {
  matrix.Map(point.x, point.y);
  return point;
}

// The most by which the matrix lengthens a line.
inline double LargestStretch(const Matrix2D& m) {
  // This is the larger singular value: scaling by 3 and 1 gives (4 + 2) / 2 = 3.
  return (Length({m.m_a + m.m_d, m.m_b - m.m_c}) + Length({m.m_a - m.m_d, m.m_b + m.m_c})) / 2;
}

// One figure for how far a page is zoomed.
inline double MeanStretch(const Matrix2D& m) {
  // A uniform zoom of 2 gives 2, with or without rotation.
  return Length({m.m_a + m.m_b, m.m_c + m.m_d}) / std::numbers::sqrt2;
}

}  // namespace flx::Common
