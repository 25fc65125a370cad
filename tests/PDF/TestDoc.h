#pragma once
#include <string_view>
#include <vector>

#include "PDF/PDFDoc.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

// A document of these objects, numbered from 1, the first of which is the catalog.
inline PDFDoc MakeDoc(const std::vector<std::string_view>& objs) {
  SDF::PDFFile file;
  int obj_num = 0;
  for (const std::string_view obj : objs) file.Add(++obj_num, obj);
  return PDFDoc(file.AddXRef("/Root 1 0 R").Bytes());
}

}  // namespace flx::PDF
