#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace flx::SDF {
class Obj;
}
namespace flx::XML {
class XMLWriter;
}

// XFDF carries no appearance streams. It has a picture for stamps and signatures, and a style for free text.
namespace flx::FDF {

struct FreeTextStyle {
  // As in "font: Helvetica 12pt;color: #000000;text-align:right".
  std::string default_style;
  std::string text_color;
};

// What most of the text in the annotation's appearance looks like. None when there is no text that can be
// read.
std::optional<FreeTextStyle> AnalyzeFreeTextStyle(SDF::Obj& annot);

// Writes the element "imagedata", unless the annotation has no appearance that can be drawn.
void WriteAppearanceImage(XML::XMLWriter& writer, SDF::Obj& annot);
// Makes the picture in that element's text the annotation's appearance. Throws when it is damaged; a text
// that holds no PNG picture is passed over.
void SetXFDFImageAppearance(SDF::Obj& annot, std::string_view image_data);

}  // namespace flx::FDF
