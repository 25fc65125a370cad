#pragma once
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "PDF/Base/QuadPoint.h"

namespace flx::PDF {

// Where a letter stands, whatever way its line runs.
struct LinePlace {
  explicit LinePlace(const QuadPoint& letter) {
    const Common::Point along = letter[1] - letter[0];
    const double length = std::max(Length(along), 1e-6);
    direction = static_cast<int>(std::lround(std::atan2(along.y, along.x) * 180 / std::numbers::pi));
    level = Cross(along, GetQuadCenter(letter)) / length;
    start = Dot(along, letter[0]) / length;
    end = Dot(along, letter[1]) / length;
  }

  // Of the line, in degrees, from 0 for one that runs to the right.
  int direction;
  // How high the line lies, for somebody who reads it.
  double level;
  // From where to where the letter reaches along it.
  double start, end;
};

}  // namespace flx::PDF
