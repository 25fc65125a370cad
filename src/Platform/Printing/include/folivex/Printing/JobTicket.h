#pragma once
#include <folivex/Runtime/String.h>

namespace folivex::Printing {

// All lengths of this layer count in 1/96 inch.

// A sheet in upright position, with the margins on which nothing can be printed.
struct Paper {
  String name;
  double width = 816, height = 1056;
  double left = 0, top = 0, right = 0, bottom = 0;
};

enum class Orientation { e_portrait, e_landscape };
enum class ColorMode { e_color, e_gray };
// The edge along which the sheets are turned.
enum class Duplex { e_one_sided, e_long_edge, e_short_edge };

// A page as it is to be filled. The rectangle that can be printed on counts from the upper left corner.
struct PageDescription {
  double width, height;
  double x, y, imageable_width, imageable_height;
  int dpi_x, dpi_y;
};

// What the user chose for one job.
struct JobTicket {
  String title;
  Paper paper;
  Orientation orientation = Orientation::e_portrait;
  ColorMode color_mode = ColorMode::e_color;
  Duplex duplex = Duplex::e_one_sided;
  int copies = 1;
  int dpi_x = 300, dpi_y = 300;

  PageDescription GetPageDescription() const {
    const Paper& p = paper;
    if (orientation == Orientation::e_portrait) {
      return {p.width, p.height, p.left, p.top, p.width - p.left - p.right, p.height - p.top - p.bottom,
              dpi_x,   dpi_y};
    }
    // The left edge of the page is the lower one of the paper.
    return {p.height, p.width, p.bottom, p.left, p.height - p.top - p.bottom, p.width - p.left - p.right,
            dpi_y,    dpi_x};
  }
};

}  // namespace folivex::Printing
