/*
 * Carries a path between the app and the kit as two plain arrays, operators and points, with a
 * flag that tells whether it is defined. It is a value without a document, and arrays are copied
 * on the way in and out.
 */
#include <folivex/PDF/Content/PathData.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

// New fills this by position, so the order of the fields matters. Nothing here compares the
// arrays, so they may disagree while an app sets one after the other.
struct PathArrays {
  bool is_defined = true;
  std::vector<std::uint8_t> operators;
  std::vector<double> points;
};

class PathDataImpl final : public Holder<PDF::PathData, PathArrays, Kind::e_value> {
public:
  using Holder::Holder;
  std::vector<std::uint8_t> GetOperators() override {
    return Call([](const PathArrays& path) { return path.operators; });
  }
  void SetOperators(std::span<const std::uint8_t> operators) override {
    Call([&](PathArrays& path) { path.operators = {operators.begin(), operators.end()}; });
  }
  std::vector<double> GetPoints() override {
    return Call([](const PathArrays& path) { return path.points; });
  }
  void SetPoints(std::span<const double> points) override {
    Call([&](PathArrays& path) { path.points = {points.begin(), points.end()}; });
  }
  // There is no setter: the flag stays as given to New, and is true without arguments.
  bool IsDefined() override {
    return Call([](const PathArrays& path) { return path.is_defined; });
  }
};

struct PathDataStatics final : PDF::PathData::Statics {
  Ref<PDF::PathData> New() override {
    return Guard([] { return Make<PathDataImpl>(PathArrays()); });
  }
  Ref<PDF::PathData> New(bool is_defined, std::span<const std::uint8_t> operators,
                         std::span<const double> points) override {
    return Guard([&] {
      return Make<PathDataImpl>(
          PathArrays{is_defined, {operators.begin(), operators.end()}, {points.begin(), points.end()}});
    });
  }
};
Registration<PathDataStatics> path_data_registration;

}  // namespace

}  // namespace folivex::Internal
