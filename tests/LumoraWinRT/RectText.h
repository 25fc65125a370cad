#pragma once
#include <sstream>
#include <string>

#include <folivex/PDF/Rect.h>

namespace folivex::PDF {

inline std::string ToText(const Ref<Rect>& rect) {
  std::ostringstream text;
  text << rect->GetX1() << ' ' << rect->GetY1() << ' ' << rect->GetX2() << ' ' << rect->GetY2();
  return text.str();
}

}  // namespace folivex::PDF
