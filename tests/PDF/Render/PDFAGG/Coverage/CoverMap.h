/*
 * Turns any coverage into a plain array of covers that tests can index, sum and compare, and
 * builds the paths they draw. The constructor that takes a shape rewinds it and reads it to its
 * end, so a map is a snapshot that later changes to the shape do not touch.
 */
#pragma once
#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdlib>
#include <numeric>
#include <vector>

#include <gtest/gtest.h>

#include "PDF/Base/PathData.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"

namespace flx::PDF {

// A cover for each pixel. Reading a shape also checks what ICoverage promises.
struct CoverMap {
  CoverMap(int width, int height) : width(width), covers(std::size_t{1} * width * height) {}
  CoverMap(int width, int height, ICoverage& shape, int min_y = INT_MIN) : CoverMap(width, height) {
    const IntBox bounds = shape.Rewind();
    for (CoverRow row; shape.NextRow(min_y, row);) {
      int end = INT_MIN;
      for (const Span& span : row.spans) {
        // Spans of a row run from left to right and may touch but not overlap.
        EXPECT_TRUE(span.len > 0 && span.x >= end && row.y >= min_y);
        end = span.x + span.len;
        EXPECT_TRUE(bounds.Contains({span.x, row.y, end, row.y + 1}));
        // A span has either a cover for each pixel or, with null covers, one for its whole length.
        for (int i = 0; i < span.len; ++i) At(span.x + i, row.y) = span.covers ? span.covers[i] : span.cover;
      }
    }
  }

  std::uint8_t& At(int x, int y) { return covers.at(std::size_t{1} * y * width + x); }
  // In pixels.
  double Area() const { return std::accumulate(covers.begin(), covers.end(), 0.0) / 255; }
  // Both maps must have the same size.
  int MaxDifference(const CoverMap& other) const {
    int most = 0;
    for (std::size_t i = 0; i < covers.size(); ++i)
      most = std::max(most, std::abs(covers[i] - other.covers[i]));
    return most;
  }

  int width;
  std::vector<std::uint8_t> covers;
};

struct TestPath {
  operator PathView() const { return {types, points}; }

  std::vector<std::uint8_t> types;
  std::vector<double> points;
};

// Needs at least one point, as the first type is overwritten.
inline TestPath Polyline(const std::vector<double>& points) {
  TestPath path{std::vector<std::uint8_t>(points.size() / 2, e_lineto), points};
  path.types[0] = e_moveto;
  return path;
}

inline TestPath Circle(double x, double y, double r) {
  // The usual factor for drawing a quarter of a circle as one cubic curve.
  const double k = 0.55228475 * r;
  return {{e_moveto, e_cubicto, e_cubicto, e_cubicto, e_cubicto, e_closepath},
          {x + r, y,     x + r, y + k, x + k, y + r, x,     y + r, x - k, y + r, x - r, y + k, x - r,
           y,     x - r, y - k, x - k, y - r, x,     y - r, x + k, y - r, x + r, y - k, x + r, y}};
}

}  // namespace flx::PDF
