#pragma once
#include <vector>

#include <folivex/Printing/JobTicket.h>

namespace folivex::Printing {

// From millimetres.
constexpr double FromMillimetres(double length) { return length * 96 / 25.4; }

// The usual papers, Letter first, with the same margin all around.
std::vector<Paper> GetUsualPapers(double margin);

}  // namespace folivex::Printing
