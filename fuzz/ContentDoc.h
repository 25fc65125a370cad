#pragma once
#include <algorithm>
#include <cstdint>
#include <string_view>

#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

// Streams 4 to 8 get the input. The table of objects is left to the repair.
inline constexpr std::string_view s_content_doc = R"(%PDF-1.7
1 0 obj << /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [9 0 R] /D << /OFF [9 0 R] >> >> >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 99 99] /Contents [4 0 R 5 0 R] /Resources <<
  /XObject << /X 6 0 R >> /Pattern << /P 7 0 R >> /Properties << /O 9 0 R >>
  /ExtGState << /G << /ca 0.5 /SMask << /S /Alpha /G 6 0 R >> >> >>
  /ColorSpace << /C [/Pattern /DeviceGray] /DefaultGray [/CalGray << /WhitePoint [1 1 1] >>] >>
  /Font << /T << /Subtype /Type3 /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] /FirstChar 97 /LastChar 97
    /Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 8 0 R >> >> >> >> >> endobj
4 0 obj << /Length 0 >> stream
endstream endobj
5 0 obj << /Length 0 >> stream
endstream endobj
6 0 obj << /Length 0 /Subtype /Form /BBox [0 0 9 9] /Group << /S /Transparency >> /OC 9 0 R >> stream
endstream endobj
7 0 obj << /Length 0 /PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 >> stream
endstream endobj
8 0 obj << /Length 0 >> stream
endstream endobj
9 0 obj << /Type /OCG /Name (Off) >> endobj
trailer << /Root 1 0 R >>
)";

// Form feeds cut the input into streams: two for the page, then one for a form that is also a soft mask, one
// for a pattern and one for a glyph.
inline PDFDoc MakeContentDoc(const std::uint8_t* input, std::size_t size) {
  PDFDoc doc(std::span(reinterpret_cast<const std::uint8_t*>(s_content_doc.data()), s_content_doc.size()));
  SDF::SDFDoc& objects = doc.GetSDFDoc();
  objects.GetImpl().EnableDiskCaching(false);
  const std::uint8_t* const end = input + size;
  for (unsigned obj_num = 4; obj_num <= 8; ++obj_num) {
    const std::uint8_t* const stream_end = std::find(input, end, '\f');
    objects.GetObj(obj_num)->SetStreamData({input, stream_end}, nullptr);
    input = stream_end == end ? end : stream_end + 1;
  }
  return doc;
}

}  // namespace flx::PDF
