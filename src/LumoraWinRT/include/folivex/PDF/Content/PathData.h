#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Activation.h>

namespace folivex::PDF {

// The outline of a path element, for Element::GetPathData and SetPathData. It holds and returns copies, and
// checks nothing.
//
// Each operator takes its numbers from the points, one after the other: 1 moves to x, y; 2 draws a line to
// x, y; 3 draws a Bézier curve x1, y1, x2, y2, x3, y3; 5 is a rectangle x, y, width, height; and 6 closes
// the subpath, without numbers.
class PathData : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PathData";
    virtual Ref<PathData> New() = 0;
    virtual Ref<PathData> New(bool is_defined, std::span<const std::uint8_t> operators,
                              std::span<const double> points) = 0;
  };
  static Ref<PathData> New() { return Factory<Statics>().New(); }
  static Ref<PathData> New(bool is_defined, std::span<const std::uint8_t> operators,
                           std::span<const double> points) {
    return Factory<Statics>().New(is_defined, operators, points);
  }

  virtual std::vector<std::uint8_t> GetOperators() = 0;
  virtual void SetOperators(std::span<const std::uint8_t> operators) = 0;
  virtual std::vector<double> GetPoints() = 0;
  virtual void SetPoints(std::span<const double> points) = 0;
  // As given to New, or true. The kit doesn't use it.
  virtual bool IsDefined() = 0;
};

}  // namespace folivex::PDF
