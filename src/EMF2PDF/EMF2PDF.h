#pragma once
#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF
namespace flx::PDF {
class Page;
}

namespace flx::PDF::EMF {

struct EMFConvertParams {
  // What the picture is fitted into, in points. Only the size counts.
  Rect m_target{0, 0, 612, 792};
  // Otherwise the picture is stretched to fill the target.
  bool m_keep_aspect = true;
  // Unless it is 0, each pixel of the picture's device becomes 72 / m_dpi points, and the picture is centred.
  std::uint32_t m_dpi = 0;
  // In pixels of the picture's device. Lines are also never thinner than one that can be seen.
  double m_cosmetic_pen_width = 0.0005;
  // Counts the records that the converter has nothing to do for, by their type less 1.
  bool m_count_unhandled = false;
  std::array<std::uint32_t, 122> m_unhandled_counts{};
};

// Turns Windows metafiles into forms of one document: paths, text in embedded fonts, and images. The document
// outlives it.
class EMF2PDF {
public:
  explicit EMF2PDF(SDF::SDFDoc& doc) : m_doc(doc) {}

  // Takes EMF and WMF data, and throws for anything else, also for a file with nothing but EMF+. The form has
  // the size of the target, with the origin in its lower left corner. The page gets a transparency group,
  // unless it has one.
  SDF::Obj* Convert(const Page& page, std::span<const std::uint8_t> metafile, EMFConvertParams& params);
  // How many damaged records the last picture had. Each costs only itself.
  std::uint32_t GetSkippedRecordCount() const { return m_skipped_count; }
  // Whether the last picture has further drawings, in EMF+ records, which aren't converted.
  bool HasUnreadDrawings() const { return m_has_unread_drawings; }
  // What of the last picture's text has no font, a sentence each.
  const std::vector<std::string>& GetMissingText() const { return m_missing_text; }
  // All that for a user, a sentence each.
  std::vector<std::string> DescribeLosses() const;

  // Whether the data start as a metafile does.
  static bool IsMetafile(std::span<const std::uint8_t> data);

private:
  SDF::SDFDoc& m_doc;
  std::uint32_t m_skipped_count = 0;
  bool m_has_unread_drawings = false;
  std::vector<std::string> m_missing_text;
};

}  // namespace flx::PDF::EMF
