/*
 * Builds an XML part that gives, for each font, the horizontal extent of its character cells and
 * one vertical extent that covers them. A font is described in a string of its own, which joins
 * the part only when it is complete, so a font that fails leaves no half-written element behind.
 */
#include "WebPackage/FontInfoPart.h"

#include <algorithm>
#include <cstdio>
#include <vector>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Common/Text/XMLEscape.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF2XPS/Package/FontParts.h"
#include "WebPackage/PartText.h"
#include "XPS/Namespaces.h"

namespace flx::webpackage {
namespace {

// The quotes belong to the result, which makes it a whole attribute value: 0 and 512.5 give
// "0:512.5".
std::string FormatExtent(double start, double end) {
  char text[64];
  std::snprintf(text, sizeof text, "\"%.6g:%.6g\"", start, end);
  return text;
}

std::string DescribeFont(const pdf2xps::FontPart& part) {
  const PDF::Font& font = part.GetFont();
  const int units_per_em = part.GetUnitsPerEm();
  const auto cache = PDF::FontInfoCache::Get(font);
  std::vector<std::uint32_t> codes = part.GetCodes();
  std::sort(codes.begin(), codes.end());
  // Both begin at the baseline, so the height contains 0 even if no cell reaches it, and a font
  // without codes gets "0:0".
  double bottom = 0, top = 0;
  std::string characters;
  for (const std::uint32_t code : codes) {
    const PDF::Rect& cell = cache->GetGlyphMetrics(font, code).cell;
    bottom = std::min(bottom, cell.y1);
    top = std::max(top, cell.y2);
    characters += "<c bbox=" + FormatExtent(cell.x1 * units_per_em, cell.x2 * units_per_em) + ">" +
                  Common::XMLEscapeUString(UString(part.GetText(code))) + "</c>";
  }
  std::string start = "<Font name=\"" + part.GetPartName() + "\" ";
  // A missing attribute stands for 1000.
  if (units_per_em != 1000) start += "units_per_em=\"" + std::to_string(units_per_em) + "\" ";
  return start + "height=" + FormatExtent(bottom * units_per_em, top * units_per_em) + ">" + characters +
         "</Font>\n";
}

}  // namespace

std::string MakeFontInfoPart(const pdf2xps::FontParts& fonts) {
  std::string text =
      std::string(s_declaration) + "<FontInfo xmlns=\"" + std::string(xps::s_web_namespace) + "\">\n";
  for (const auto& part : fonts.GetAll()) {
    try {
      text += DescribeFont(*part);
    } catch (const Common::BadAllocException&) {
      // Lack of memory isn't the fault of one font, so it ends the whole part.
      throw;
    } catch (const Common::Exception&) {
      // A viewer can still measure the font itself.
    }
  }
  return text + "</FontInfo>";
}

}  // namespace flx::webpackage
