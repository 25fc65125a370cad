// Makes samples/welcome.pdf, and shows how an app builds a page: `make_welcome OUT.pdf`.
#include <cmath>
#include <complex>
#include <cstdio>
#include <numbers>
#include <vector>

#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "PDF/PDFDocInfo.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

using namespace flx::PDF;  // NOLINT(google-build-using-namespace)

namespace {

const ColorPt night(0.05, 0.08, 0.24), violet(0.42, 0.16, 0.55), amber(1, 0.72, 0.25), teal(0.05, 0.62, 0.66),
    ink(0.17, 0.19, 0.26), paper(0.95, 0.95, 0.97), white(1, 1, 1);

// An axial shading: the color runs from one point to the other, given in coords as x, y, x, y.
// With the exponent N at 1 the function is a straight mix, so halfway from night to violet red is
// 0.05 + 0.5 * 0.37 = 0.235. There's no Extend entry, so nothing is painted beyond the two ends.
Shading CreateGradient(flx::SDF::SDFDoc& doc, std::initializer_list<double> coords, const ColorPt& from,
                       const ColorPt& to) {
  const auto put = [](flx::SDF::Obj* dict, const char* key, std::initializer_list<double> numbers) {
    flx::SDF::Obj* const array = dict->PutArray(key);
    for (const double number : numbers) array->PushBackNumber(number);
  };
  flx::SDF::Obj* const shading = doc.CreateIndirectDict();
  shading->PutNumber("ShadingType", 2);
  shading->PutName("ColorSpace", "DeviceRGB");
  put(shading, "Coords", coords);
  flx::SDF::Obj* const function = shading->PutDict("Function");
  function->PutNumber("FunctionType", 2);
  function->PutNumber("N", 1);
  put(function, "Domain", {0, 1});
  put(function, "C0", {from[0], from[1], from[2]});
  put(function, "C1", {to[0], to[1], to[2]});
  return Shading(shading);
}

// A Julia set, lit by how long each point takes to escape.
Image CreatePicture(flx::SDF::SDFDoc& doc, int width, int height) {
  std::vector<std::uint8_t> samples;
  for (int i = 0; i < width * height; ++i) {
    const int x = i % width, y = i / width;
    // Both directions are divided by the width, which keeps the pixels square. Across, z runs from
    // -1.55 to about 1.55, and down, at 810 by 522 pixels, from about -1 to 1.
    std::complex<double> z(3.1 * (x - width / 2.0) / width, 3.1 * (y - height / 2.0) / width);
    int steps = 0;
    // std::norm is the squared distance from zero, so a point has escaped at a distance of 16.
    for (; steps < 250 && std::norm(z) < 256; ++steps) z = z * z + std::complex(-0.8, 0.156);
    // The double logarithm grows by about 1 with each squaring, as steps does, so taking it off
    // smooths the bands between whole steps. Adding 2 keeps it defined at zero. As steps is at
    // most 250, dividing by 251 keeps light below 3 and stop + 1 within the four stops. For
    // example, 60 steps and a norm of 256 give about 57 / 251 and a light of 1.43: 43% of the way
    // from violet to amber.
    const double light = 3 * std::sqrt(std::fmax(steps - std::log2(std::log2(std::norm(z) + 2)), 0) / 251);
    const ColorPt* const stops[] = {&night, &violet, &amber, &white};
    const auto stop = static_cast<int>(light);
    for (int c = 0; c < 3; ++c)
      samples.push_back(
          static_cast<std::uint8_t>(255 * std::lerp((*stops[stop])[c], (*stops[stop + 1])[c], light - stop)));
  }
  return Image::Create(doc, samples, width, height, 8, ColorSpace::CreateDeviceRGB());
}

// The builder makes one element after the other, and the writer puts each on the page.
class Canvas {
public:
  explicit Canvas(const Page& page) { writer.Begin(page); }

  void Fill(Element* path, const ColorPt& color, double opacity = 1) {
    path->SetPathFill(true);
    path->SetPathStroke(false);
    Paint(path, GState::e_fill, color, opacity);
  }
  void Stroke(Element* path, const ColorPt& color, double width, double opacity = 1) {
    path->SetPathFill(false);
    path->SetPathStroke(true);
    path->GetGState()->SetLineWidth(width);
    Paint(path, GState::e_stroke, color, opacity);
  }
  // Each move is relative to the start of the line before, so the first goes to x, y and the
  // others straight down by 1.4 times the size, 16.8 points at size 12. Callers pass an empty
  // string for a blank line.
  void Text(double x, double y, const Font& font, double size, const ColorPt& color,
            std::initializer_list<const char*> lines) {
    writer.WriteElement(builder.CreateTextBegin(font, size));
    writer.WriteElement(builder.CreateTextNewLine(x, y));
    for (const char* const line : lines) {
      Paint(builder.CreateTextRun(line), GState::e_fill, color, 1);
      writer.WriteElement(builder.CreateTextNewLine(0, -1.4 * size));
    }
    writer.WriteElement(builder.CreateTextEnd());
  }
  // What is drawn shows only inside a box with round corners.
  template <class Draw>
  void InBox(double x, double y, double width, double height, double radius, Draw draw) {
    // The end of the group brings back the old graphics state and clip. Without it, everything
    // drawn after the box would be cut off too.
    writer.WriteElement(builder.CreateGroupBegin());
    // Each arc is a quarter of a circle given by its bounding box, so size is the diameter. In the
    // page's header, 36 + 540 - 24 puts the circles on the right at 552, and 576 + 180 - 24 puts
    // the upper ones at 732. The path runs counterclockwise from the bottom edge.
    const double size = 2 * radius, right = x + width - size, top = y + height - size;
    builder.PathBegin();
    builder.MoveTo(x + radius, y);
    builder.PathArcTo(right, y, size, size, 270, 90);
    builder.PathArcTo(right, top, size, size, 0, 90);
    builder.PathArcTo(x, top, size, size, 90, 90);
    builder.PathArcTo(x, y, size, size, 180, 90);
    Element* const clip = builder.PathEnd();
    clip->SetPathClip(true);
    clip->SetPathFill(false);
    clip->SetPathStroke(false);
    writer.WriteElement(clip);
    draw();
    writer.WriteElement(builder.CreateGroupEnd());
  }

  ElementBuilder builder;
  ElementWriter writer;

private:
  void Paint(Element* element, GState::Side side, const ColorPt& color, double opacity) {
    GState& state = *element->GetGState();
    // The color space goes first, as the color's numbers are meant in it.
    state.SetColorSpace(side, ColorSpace::CreateDeviceRGB());
    state.SetColor(side, color);
    side == GState::e_fill ? state.SetFillOpacity(opacity) : state.SetStrokeOpacity(opacity);
    writer.WriteElement(element);
  }
};

// The centers lie at 0.45 of the radius and each circle takes 0.55 of it, so the figure just
// reaches the radius and leaves a hole of a tenth of it in the middle. All circles are one path
// with one stroke, so their crossings don't add up to a stronger color.
void DrawRosette(Canvas& canvas, double x, double y, double radius, const ColorPt& color) {
  canvas.builder.PathBegin();
  for (int i = 0; i < 24; ++i) {
    const double angle = i * std::numbers::pi / 12;
    canvas.builder.PathEllipse(x + 0.45 * radius * std::cos(angle), y + 0.45 * radius * std::sin(angle),
                               0.55 * radius, 0.55 * radius);
  }
  canvas.Stroke(canvas.builder.PathEnd(), color, 0.6, 0.7);
}

// Coordinates are points from the lower left corner of the page. Later elements cover earlier
// ones, so each background goes before its text.
void DrawPage(flx::SDF::SDFDoc& doc, Canvas& canvas) {
  ElementBuilder& builder = canvas.builder;
  const Font bold = Font::CreateStandardType1Font(doc, Font::e_helvetica_bold),
             roman = Font::CreateStandardType1Font(doc, Font::e_times_roman),
             italic = Font::CreateStandardType1Font(doc, Font::e_times_italic),
             code = Font::CreateStandardType1Font(doc, Font::e_courier);

  canvas.InBox(36, 576, 540, 180, 12, [&] {
    // The box's corners fall at about 0.07 to 0.93 of the way between the gradient's ends, so the
    // paint covers all of it.
    canvas.writer.WriteElement(builder.CreateShading(CreateGradient(doc, {0, 792, 612, 540}, night, violet)));
    // The rosette would reach up to 771 and right to 595, and is cut at the box's 756 and 576.
    DrawRosette(canvas, 490, 666, 105, amber);
  });
  canvas.Text(64, 700, italic, 22, amber, {"Welcome to"});
  canvas.Text(61, 642, bold, 60, white, {"Lumora"});
  canvas.Text(64, 608, roman, 15, white, {"A PDF development kit in C++"});

  canvas.Text(36, 534, bold, 15, violet, {"Built element by element"});
  canvas.Text(
      36, 510, roman, 12, ink,
      {"Everything on this page came from a short", "program: text in four fonts, paths that are filled,",
       "stroked or used as a clip, a gradient, transparency,", "and a picture computed pixel by pixel.", "",
       "The same elements come back when an app reads", "a page, ready to be measured, searched, drawn,",
       "or changed and written again."});
  canvas.InBox(306, 378, 270, 174, 8, [&] {
    // Three pixels to a point in both directions, so the picture isn't stretched.
    canvas.writer.WritePlacedElement(builder.CreateImage(CreatePicture(doc, 810, 522), 306, 378, 270, 174));
  });

  canvas.Fill(builder.CreateEllipse(110, 274, 58, 58), amber, 0.8);
  canvas.Fill(builder.CreateEllipse(180, 274, 58, 58), teal, 0.65);
  canvas.Fill(builder.CreateEllipse(145, 214, 58, 58), violet, 0.6);
  canvas.Text(306, 322, bold, 15, violet, {"Try it on this file"});
  canvas.InBox(306, 156, 270, 150, 8, [&] { canvas.Fill(builder.CreateRect(306, 156, 270, 150), paper); });
  // Eight lines, 14.7 points apart, put the last baseline at 280 - 7 * 14.7 = 177.1, still above
  // the box's lower edge at 156.
  canvas.Text(
      320, 280, code, 10.5, ink,
      {"lumora info welcome.pdf", "", "lumora images welcome.pdf pictures", "",
       "lumora rewrite welcome.pdf copy.pdf", "", "lumora save welcome.pdf web.pdf \\", "    --linearize"});

  canvas.Fill(builder.CreateRect(36, 84, 540, 1), teal);
  canvas.Text(36, 64, italic, 11, ink, {"The program that made this page is samples/welcome/welcome.cpp."});
}

}  // namespace

// The exit code is 2 for wrong usage and 1 for a failure. The try block is the whole body, so it
// also covers making the document.
int main(int argc, char** argv) try {
  if (argc != 2) return std::fputs("usage: make_welcome OUT.pdf\n", stderr), 2;
  PDFDoc doc;
  const Page page = doc.PageCreate();
  Canvas canvas(page);
  DrawPage(doc.GetSDFDoc(), canvas);
  // The page's content must be complete before the document is saved.
  canvas.writer.End();
  doc.PagePushBack(page);
  PDFDocInfo(doc.GetSDFDoc().GetTrailer()).SetTitle(flx::UString(u"Welcome to Lumora"));
  doc.GetSDFDoc().Save(flx::UString(argv[1], flx::UString::e_utf8), 0, nullptr, "%PDF-1.7");
} catch (const std::exception& e) {
  std::fprintf(stderr, "%s\n", e.what());
  return 1;
}
