/*
 * Lists five common papers in 1/96 inch, so that Letter's 215.9 mm become 816, while the margin is
 * taken unconverted.
 */
#include "Platform/Printing/Papers.h"

namespace folivex::Printing {

std::vector<Paper> GetUsualPapers(double margin) {
  const auto make = [&](const char* name, double width, double height) {
    return Paper{name, FromMillimetres(width), FromMillimetres(height), margin, margin, margin, margin};
  };
  return {make("Letter", 215.9, 279.4), make("Legal", 215.9, 355.6), make("A3", 297, 420),
          make("A4", 210, 297), make("A5", 148, 210)};
}

}  // namespace folivex::Printing
