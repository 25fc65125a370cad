#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "PDF/Content/PagesDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

// The bytes of the saved file, and those of all its streams, whether anything refers to them or not.
inline std::string SaveAndDecode(PDFDoc& doc, std::uint32_t flags = SDF::SaveIncremental) {
  const std::span<const std::uint8_t> bytes = doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7");
  std::string all(bytes.begin(), bytes.end());
  const SDF::SDFDoc saved(bytes, true);
  for (std::uint32_t number = 1; number < 500; ++number) {
    const SDF::Obj* const obj = saved.GetObj(number);
    if (SDF::Exists(obj) && obj->IsStream()) all += GetContentText(obj);
  }
  return all;
}

}  // namespace flx::PDF
