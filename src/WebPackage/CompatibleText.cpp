// The text data of the older format.
#include <cmath>
#include <cstdio>
#include <span>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/UString.h"
#include "Common/Text/XMLEscape.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF2XPS/Package/LinkTargets.h"
#include "WebPackage/PartText.h"
#include "WebPackage/TextData.h"
#include "XPS/Namespaces.h"

namespace flx::webpackage {
namespace {

using Common::Point;

// Half a degree off the axes still counts as upright.
const double s_upright_cos = std::cos(0.5 * M_PI / 180), s_upright_sin = std::cos(89.5 * M_PI / 180);
// How far the glyphs of a line may differ in height.
constexpr double s_height_tolerance = 0.1;

class NumberList {
public:
  void Add(double value) {
    char text[32];
    // Rounds to two decimals, so 1.237 becomes 1.24. The format drops trailing zeros and keeps at
    // most eight significant digits: 3 stays "3", and 1234567.89 becomes "1234567.9".
    std::snprintf(text, sizeof text, "%.8g", std::floor(value * 100 + 0.5) / 100);
    Add(text);
  }
  void Add(const char* item) {
    if (!m_text.empty()) m_text += ',';
    m_text += item;
  }
  const std::string& GetText() const { return m_text; }

private:
  std::string m_text;
};

// Foot and head must run along the x axis, in either direction, and the side must stand at a right
// angle to the foot, each within half a degree. Text turned by 90 degrees therefore fails. Without
// a length of foot or head there is no direction to test, so such a quad is written with all its
// corners.
bool IsUpright(const PDF::QuadPoint& quad) {
  const Point foot = quad[1] - quad[0], side = quad[2] - quad[1], head = quad[3] - quad[2];
  const double foot_length = Common::Length(foot), head_length = Common::Length(head),
               side_length = Common::Length(side);
  if (foot_length == 0 || head_length == 0) return false;
  return std::fabs(foot.x) >= s_upright_cos * foot_length &&
         std::fabs(head.x) >= s_upright_cos * head_length &&
         std::fabs(Common::Dot(foot, side)) <= s_upright_sin * foot_length * side_length;
}

// Upright glyphs, at least one.
void AddLine(std::span<const PDF::QuadPoint> quads, NumberList& list) {
  // One glyph becomes "R" with two opposite corners, such as R,10,20,16,32. Several share the
  // heights of the first: S,20,32,10,16,16,21 is two glyphs from 10 to 16 and from 16 to 21. No
  // count is written, so the pairs run on until the next letter.
  const PDF::QuadPoint& first = quads.front();
  if (quads.size() == 1) {
    list.Add("R");
    for (const double number : {first[0].x, first[0].y, first[2].x, first[2].y}) list.Add(number);
    return;
  }
  list.Add("S");
  list.Add(first[0].y);
  list.Add(first[3].y);
  for (const PDF::QuadPoint& quad : quads) {
    list.Add(quad[0].x);
    list.Add(quad[1].x);
  }
}

// Most glyphs stand side by side, and need only their left and right.
std::string EncodeQuads(std::span<const PDF::QuadPoint> quads) {
  NumberList list;
  for (std::size_t first = 0, end = 0; first < quads.size(); first = end) {
    const PDF::QuadPoint& start = quads[first];
    const bool is_upright = IsUpright(start);
    // A tenth of the mean height of the run's first glyph: 1.2 for a height of 12. The absolute
    // value is needed where y runs downwards.
    const double tolerance =
        std::fabs((start[3].y - start[0].y + start[2].y - start[1].y) / 2) * s_height_tolerance;
    // Compares with the first glyph of the run, not the one before, so small steps can't add up to
    // a slanted line.
    const auto is_on_line = [&](const PDF::QuadPoint& quad) {
      return std::fabs(quad[0].y - start[0].y) < tolerance && std::fabs(quad[3].y - start[3].y) < tolerance;
    };
    // A run holds its first glyph without a test, so the outer loop advances even when the
    // tolerance is 0.
    end = first + 1;
    while (end < quads.size() && IsUpright(quads[end]) == is_upright &&
           (!is_upright || is_on_line(quads[end])))
      ++end;
    if (is_upright) {
      AddLine(quads.subspan(first, end - first), list);
      continue;
    }
    // Eight numbers for each glyph. Neighbours that aren't upright share one "Q", wherever they
    // stand.
    list.Add("Q");
    for (const PDF::QuadPoint& quad : quads.subspan(first, end - first)) {
      for (const Point& corner : quad) {
        list.Add(corner.x);
        list.Add(corner.y);
      }
    }
  }
  return list.GetText();
}

}  // namespace

std::string MakeCompatibleTextPart(const PDF::Page& page) {
  PDF::TextExtractorData data;
  data.Reset({});
  PDF::TextPool pool;
  PDF::TextExtractorImpl engine({}, pool, nullptr);
  engine.ProcessPage(page, nullptr);
  engine.FillStore(data);

  std::string part =
      std::string(s_declaration) + "<TextData xmlns=\"" + std::string(xps::s_web_namespace) + "\">";
  if (!data.GetText().empty()) {
    // Structure and quads go through the same matrix, so that their coordinates agree.
    const Common::Matrix2D to_page = pdf2xps::GetPageMatrix(page);
    std::string offsets;
    for (const std::uint32_t offset : data.GetContentOffsets())
      offsets += (offsets.empty() ? "" : ",") + std::to_string(offset);
    std::vector<double> structure;
    data.ExportTransformed(structure, to_page);
    NumberList numbers;
    for (const double number : structure) numbers.Add(number);
    std::vector<PDF::QuadPoint> quads;
    for (const std::uint32_t start : data.GetGlyphStarts()) {
      PDF::QuadPoint& quad = quads.emplace_back(data.GetCharQuad(start));
      Common::TransformQuad(quad, to_page);
    }
    part += "\n\n<UnicodeString>" + Common::XMLEscapeUString(UString(data.GetText())) + "</UnicodeString>";
    part += "\n\n<Offsets>" + offsets + "</Offsets>";
    part += "\n\n<Struct>" + numbers.GetText() + "</Struct>";
    part += "\n\n<Quads>" + EncodeQuads(quads) + "</Quads>\n";
  }
  // A page without text still yields a complete, empty TextData element.
  return part + "\n</TextData>";
}

}  // namespace flx::webpackage
