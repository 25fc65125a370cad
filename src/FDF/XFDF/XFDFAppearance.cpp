/*
 * Converts between appearance streams and the little that XFDF can hold of them. For free text,
 * the appearance is read element by element and the commonest font, size and color become a style
 * string. For stamps and signatures, the appearance is placed on a page of a scratch document,
 * drawn as a PNG and written as Base64. SetXFDFImageAppearance goes the other way and wraps a
 * decoded picture in a new form. When exporting, an appearance that can't be read or drawn counts
 * as none; when importing, errors reach the caller.
 */
#include "FDF/XFDF/XFDFAppearance.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Text/Base64.h"
#include "Common/Text/XMLEscape.h"
#include "FDF/XFDF/XFDFValues.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Font/Font.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"
#include "XML/XMLWriter.h"

namespace flx::FDF {

using SDF::Obj;

namespace {

// The resolution applies until the longer side would exceed the limit in pixels; from about 3205
// points on, the scale shrinks instead.
constexpr double s_image_dpi = 92, s_max_image_side = 4096;

// Null unless there is an /AP dictionary and what it leads to is a stream.
Obj* FindAppearance(Obj& annot) {
  Obj* const appearance = SDF::FindDict(&annot, SDF::e_AP) ? PDF::Annot(&annot).GetAppearance() : nullptr;
  return appearance && appearance->IsStream() ? appearance : nullptr;
}

// --- The style of free text

template <class Value>
class ValueCounter {
public:
  void Count(const Value& value) {
    const std::size_t count = ++m_counts[value];
    // On a tie, the value that reached the count first stays: after A, B, B, A the answer is still
    // B.
    if (count <= m_highest_count) return;
    m_highest_count = count;
    m_most_frequent = value;
  }
  const std::optional<Value>& GetMostFrequent() const { return m_most_frequent; }

private:
  std::map<Value, std::size_t> m_counts;
  std::size_t m_highest_count = 0;
  // Empty until the first call of Count.
  std::optional<Value> m_most_frequent;
};

std::string ColorToHex(const PDF::ColorSpace& space, const PDF::ColorPt& color) {
  PDF::ColorPt rgb;
  space.Convert2RGB(color, rgb);
  return FormatRGBHex(Common::ToByte(rgb[0]), Common::ToByte(rgb[1]), Common::ToByte(rgb[2]));
}

// In whole points, however the text is turned.
std::uint32_t GetShownSize(const PDF::Element& text) {
  // The length of the vector (c, d) is the vertical scale, which a rotation leaves alone. Size 1
  // under a text matrix of [12 0 0 12 0 0] counts as 12, and so does size 12 turned by 90 degrees.
  // The size may be negative for mirrored text, hence the absolute value.
  const Common::Matrix2D matrix = text.GetCTM() * text.GetTextMatrix();
  const double scale = std::hypot(matrix.m_c, matrix.m_d);
  // Files round their sines and cosines, which mustn't make 11 of 12.
  return Common::SaturatedInteger<std::uint32_t>(std::fabs(text.GetGState()->GetFontSize()) * scale + 0.001);
}

// Without the tag of a subset.
std::string GetFontName(Obj* font_dict) {
  const PDF::Font font(font_dict);
  const std::string_view name = font.GetName();
  // "ABCDEF+Arial" gives "Arial". Without a plus sign, find returns npos, and adding 1 wraps it to
  // 0, which keeps the whole name.
  return Common::UStringToXMLUtf8(DecodeName(name.substr(name.find('+') + 1)));
}

// Font, size and color are counted apart, once per text element whatever its length. The result
// may therefore be a mix: Helvetica 12 black, Helvetica 10 red and Times 12 red give Helvetica 12
// red.
std::optional<FreeTextStyle> ReadTextStyle(Obj& appearance) {
  ValueCounter<Obj*> fonts;
  ValueCounter<std::uint32_t> sizes;
  ValueCounter<std::string> colors;
  PDF::ElementReader reader;
  reader.Begin(&appearance);
  while (PDF::Element* const element = reader.Next()) {
    if (element->GetType() != PDF::Element::e_text) continue;
    const PDF::GState& state = *element->GetGState();
    fonts.Count(state.GetFont().GetSDFObj());
    sizes.Count(GetShownSize(*element));
    colors.Count(ColorToHex(state.GetFillColorSpace(), state.GetFillColor()));
  }
  // The three counters are fed together, so if there is a font, the size and the color can be
  // dereferenced too.
  if (!fonts.GetMostFrequent()) return std::nullopt;
  const std::string& color = *colors.GetMostFrequent();
  return FreeTextStyle{"font: " + GetFontName(*fonts.GetMostFrequent()) + " " +
                           std::to_string(*sizes.GetMostFrequent()) + "pt;color: " + color,
                       color};
}

// --- Pictures

// A page that shows all of the form and nothing else. None when the form has no area.
std::optional<PDF::Page> BuildAppearancePage(PDF::PDFDoc& doc, const Obj& appearance) {
  Obj* const bbox = SDF::FindArray(&appearance, SDF::e_BBox);
  if (!bbox) return std::nullopt;
  const Obj* const matrix = SDF::FindArray(&appearance, SDF::e_Matrix);
  // The matrix is applied because drawing the form applies it too. A /BBox of [0 0 100 50] turned
  // by 90 degrees needs a page 50 wide and 100 high.
  const PDF::Rect box =
      PDF::Rect(bbox).Transform(matrix ? PDF::ReadMatrixFromArray(matrix) : Common::Matrix2D());
  // Written as a negation so that a box with NaN in it is refused as well.
  if (!(box.x1 < box.x2 && box.y1 < box.y2)) return std::nullopt;

  Obj* const form = doc.GetSDFDoc().ImportObj(&appearance, true);
  // Set on the imported copy, so the annotation's own stream is not touched.
  form->PutName(SDF::e_Subtype, "Form");
  const PDF::Page page = doc.PageCreate(box);
  page.GetSDFObj()->PutDict(SDF::e_Resources)->PutDict(SDF::e_XObject)->Put("F", form);
  page.GetSDFObj()->Put(SDF::e_Contents, doc.GetSDFDoc().CreateIndirectStream(Common::AsBytes("/F Do")));
  return page;
}

// False when there is nothing to draw.
bool DrawAsPNG(const Obj& appearance, Filters::Filter& png) {
  PDF::PDFDoc scratch;
  scratch.GetSDFDoc().GetImpl().EnableDiskCaching(false);
  const std::optional<PDF::Page> page = BuildAppearancePage(scratch, appearance);
  if (!page) return false;
  const PDF::Rect box = page->GetBox(PDF::Page::e_media);
  const double longer_side = std::max(box.x2 - box.x1, box.y2 - box.y1);
  // 100 by 50 points are scaled by 92/72 to 128 by 64 pixels. A side of 8192 points brings the
  // scale down to 0.5.
  const double scale = std::min(s_image_dpi / 72, s_max_image_side / longer_side);
  // A pixel that is cut off would take a part of the border along.
  const auto count_pixels = [scale](double length) {
    // The 0.01 absorbs rounding errors: 72 points make 92 pixels even if the product comes out
    // slightly above 92.
    return static_cast<int>(std::ceil(length * scale - 0.01));
  };
  PDF::PDFDraw draw;
  // A very thin form can round to 0 pixels, so each side gets at least one.
  draw.SetImageSize(std::max(count_pixels(box.x2 - box.x1), 1), std::max(count_pixels(box.y2 - box.y1), 1),
                    false);
  draw.SetPageTransparent(true);
  Filters::FilterWriter writer(png);
  return draw.Export(*page, writer, "png");
}

void WriteBase64Lines(Filters::FilterWriter& output, std::span<const std::uint8_t> bytes) {
  // Must stay a multiple of 3, or padding would appear in the middle of the data. 60 bytes make 80
  // characters, so 150 bytes give lines of 80, 80 and 40.
  constexpr std::size_t line_bytes = 60;
  for (; bytes.size() >= line_bytes; bytes = bytes.subspan(line_bytes))
    output.WriteString(Common::Base64Encode(bytes.first(line_bytes)) + '\n');
  output.WriteString(Common::Base64Encode(bytes));
}

}  // namespace

std::optional<FreeTextStyle> AnalyzeFreeTextStyle(Obj& annot) {
  std::optional<FreeTextStyle> style;
  try {
    if (Obj* const appearance = FindAppearance(annot)) style = ReadTextStyle(*appearance);
  } catch (const Common::Exception&) {
    // The annotation's own /DS will do.
  }
  // Relies on FormatAs giving no text for left-aligned text, since any text but "right" is written
  // as center.
  const auto justification = FormatAs(XFDFAttribute::e_justification, annot.FindObj(SDF::e_Q));
  if (style && justification)
    style->default_style += *justification == "right" ? ";text-align:right" : ";text-align:center";
  return style;
}

void WriteAppearanceImage(XML::XMLWriter& writer, Obj& annot) {
  // Drawn into memory first, so that a failure halfway leaves nothing in the XML.
  Filters::MemoryFilter png(4096, false);
  try {
    const Obj* const appearance = FindAppearance(annot);
    if (!appearance || !DrawAsPNG(*appearance, png)) return;
  } catch (const Common::Exception&) {
    // Such as a box of three numbers, with which no viewer shows it either.
    return;
  }
  Filters::FilterWriter& output = writer.GetOutput();
  // Written past the writer, as Base64 needs no escaping. The annotation's element must already be
  // started.
  output.WriteString("<imagedata>" + std::string(s_image_prefix) + '\n');
  WriteBase64Lines(output, png.GetData());
  output.WriteString("</imagedata>");
}

void SetXFDFImageAppearance(Obj& annot, std::string_view image_data) {
  // Whatever stands before the prefix, such as a line break, is skipped.
  const std::size_t prefix = image_data.find(s_image_prefix);
  if (prefix == image_data.npos) return;
  SDF::SDFDoc& doc = *annot.GetDoc();
  const std::vector<std::uint8_t> file =
      Common::Base64Decode(image_data.substr(prefix + s_image_prefix.size()));
  Obj* const image = PDF::Image::Create(doc, file).GetSDFObj();
  const int width = SDF::GetInteger(image->FindObj(SDF::e_Width));
  const int height = SDF::GetInteger(image->FindObj(SDF::e_Height));

  // An image fills the unit square, so the matrix stretches it to one unit per pixel: 200 by 100
  // pixels give "200 0 0 100 0 0 cm" and a /BBox of the same size.
  const std::string content = std::to_string(width) + " 0 0 " + std::to_string(height) + " 0 0 cm /Im0 Do";
  Obj* const form = doc.CreateIndirectStream(Common::AsBytes(content));
  form->PutName(SDF::e_Type, "XObject");
  form->PutName(SDF::e_Subtype, "Form");
  form->PutRect(SDF::e_BBox, 0, 0, width, height);
  form->PutDict(SDF::e_Resources)->PutDict(SDF::e_XObject)->Put("Im0", image);
  // Comes last, so that a damaged picture throws while the annotation still has its old
  // appearance.
  annot.PutDict(SDF::e_AP)->Put(SDF::e_N, form);
}

}  // namespace flx::FDF
