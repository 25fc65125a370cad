/*
 * Builds a small PDF in memory for the content tests and hands out its colour spaces, functions,
 * shading and patterns by object number.
 */
#pragma once
#include <span>
#include <string_view>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex::PDF {

// A document with one of each resource, under the numbers that follow.
enum ResourceNumber : std::uint32_t {
  // The values run on from 5 to 12 and must match the "n 0 obj" numbers in the text below, since
  // GetResource looks objects up by them.
  e_indexed = 5,
  e_separation,
  e_tint,
  e_axial,
  e_six_inks,
  e_calculator,
  e_shading_pattern,
  e_tiling
};
inline Ref<PDFDoc> MakeResourceDoc() {
  // The text has no cross-reference table, so opening it relies on the objects being found by
  // scanning, and edits need no offsets adjusted. Stream lengths do need care: the calculator's 23
  // counts its braces and spaces. That function takes six inputs, pops one and adds the other five
  // into one output. Size is one above the highest object number.
  static constexpr std::string_view file =
      "%PDF-1.7\n"
      "1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
      "2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R]>> endobj\n"
      "3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100] /Resources 4 0 R>> endobj\n"
      "4 0 obj <</ColorSpace <</A 5 0 R /B 6 0 R /C 9 0 R>> /Shading <</S 8 0 R>>\n"
      "  /Pattern <</P 11 0 R /T 12 0 R>>>> endobj\n"
      "5 0 obj [/Indexed /DeviceRGB 1 <FF000000FF00>] endobj\n"
      "6 0 obj [/Separation /Spot /DeviceCMYK 7 0 R] endobj\n"
      "7 0 obj <</FunctionType 2 /Domain [0 1] /C0 [0 0 0 0] /C1 [0 1 0 0] /N 1>> endobj\n"
      "8 0 obj <</ShadingType 2 /ColorSpace 6 0 R /Coords [0 0 1 0] /Background [0.5] /BBox [1 2 3 4]\n"
      "  /AntiAlias true /Function <</FunctionType 2 /Domain [0 1] /N 1>>>> endobj\n"
      "9 0 obj [/DeviceN [/A /B /C /D /E /F] /DeviceGray 10 0 R] endobj\n"
      "10 0 obj <</FunctionType 4 /Domain [0 1 0 1 0 1 0 1 0 1 0 1] /Range [0 1] /Length 23>>\n"
      "stream\n{pop add add add add  }\nendstream endobj\n"
      "11 0 obj <</PatternType 2 /Shading 8 0 R /Matrix [2 0 0 3 4 5]>> endobj\n"
      "12 0 obj <</PatternType 1 /PaintType 2 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 /Length 0>>\n"
      "stream\n\nendstream endobj\n"
      "trailer <</Root 1 0 R /Size 13>>\n";
  return PDFDoc::New(std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()));
}

inline Ref<SDF::Obj> GetResource(const Ref<PDFDoc>& doc, ResourceNumber number) {
  return doc->GetSDFDoc()->GetObj(number);
}

}  // namespace folivex::PDF
