/*
 * Writes the object through a buffering writer into memory and returns the bytes as a string; the
 * flush has to precede the copy.
 */
#pragma once
#include <string>

#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/Obj.h"

namespace flx::SDF {

// The object in PDF syntax.
inline std::string WriteText(const Obj& obj) {
  Filters::MemoryFilter output(1024, false);
  Filters::FilterWriter writer(output);
  obj.Write(writer);
  writer.Flush();
  return {output.GetData().begin(), output.GetData().end()};
}

}  // namespace flx::SDF
