#pragma once
#include <vector>

namespace flx::xps {
class Package;
struct GradientStop;

// The same gradient as stops in order, the first at 0 and the last at 1, with at most two in one place. The
// package may be null; it holds the profiles of the colours.
std::vector<GradientStop> NormalizeGradientStops(std::vector<GradientStop> stops, Package* package);

}  // namespace flx::xps
