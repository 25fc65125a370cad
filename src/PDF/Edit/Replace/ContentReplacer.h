#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/Color/ColorSpace.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class Page;

// Fills the pages of a template with other images and texts:
//
//   ContentReplacer replacer;
//   replacer.AddMarker(UString(u"NAME"), UString(u"Ada Lovelace"));
//   replacer.Process(page);
//
// What is added applies to every page that is processed. Regions are in the page's own space. This is no
// redaction: the old content may stay in the file. The caller holds the document's exclusive lock.
class ContentReplacer {
public:
  // The image, of the page's document, takes the place and size of the one that overlaps the region best.
  void AddImageRegion(const Rect& region, SDF::Obj* image) { m_image_regions.push_back({region, image}); }
  void ClearImageRegions() { m_image_regions.clear(); }
  // The text in the region gives way to this one, in the style of the first that was ever found there. What
  // doesn't fit is lost.
  void AddTextRegion(const Rect& region, const UString& text) { m_text_regions.push_back({region, text}); }
  // For "[key]", where the key has letters, digits, spaces, "_" and ",". The rest of the line closes up,
  // but for what stands in a place of its own, as in another cell or behind a tab. A line that would run over
  // the edge of the page grows to the other side instead, where there is room for it.
  void AddMarker(const UString& key, const UString& replacement);
  // Markers are always looked for in square brackets. These only say how much of each end isn't the key.
  void SetMarkerDelimiters(const UString& start, const UString& end);

  // Returns how many markers were filled. Throws for content that can't be read whole; the page then stays as
  // it was.
  std::size_t Process(const Page& page);
  // How many lines run over other text, or over the edges of the pages that were processed.
  std::size_t CountOverfullLines() const { return m_overfull_line_count; }

private:
  friend class ReplacementPlanner;

  struct TextStyle {
    // Of the font that was replaced.
    std::string font_name;
    double font_size;
    ColorSpace color_space;
    ColorPt color;
  };
  struct TextRegion {
    Rect rect;
    UString text;
    std::optional<TextStyle> style = {};
  };
  struct ImageRegion {
    Rect rect;
    SDF::Obj* image;
  };

  static void WriteRegionText(const Page& page, const TextRegion& region);

  std::vector<TextRegion> m_text_regions;
  std::vector<ImageRegion> m_image_regions;
  std::map<UString, UString> m_markers;
  UString m_start_delimiter{u'['}, m_end_delimiter{u']'};
  std::size_t m_overfull_line_count = 0;
  // That of the styles.
  const SDF::SDFDoc* mp_doc = nullptr;
};

}  // namespace flx::PDF
