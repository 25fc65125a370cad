#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "EMF2PDF/MetafileFonts.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF::EMF {
class ClipBudget;
class FormPath;
class Painter;
class RecordReader;
struct DeviceContext;

// One string of a text record, in logical units.
struct TextString {
  enum Option : std::uint32_t {
    e_opaque = 0x2,
    e_clipped = 0x4,
    e_glyph_indices = 0x10,
    e_no_rect = 0x100,
    e_small_characters = 0x200,
    e_two_advances = 0x2000
  };

  Common::Point reference;
  // Whether the letters are turned and stretched with all else, or stand upright on the device.
  bool follows_transform = false;
  std::uint32_t options = 0;
  Rect rect;
  std::vector<TextUnit> units;
  // For each unit of the record; none where the font's own widths count.
  std::vector<Common::Point> advances;
};

// Reads and writes text. Inside of a path, the outlines of the letters become part of that.
class TextOutput {
public:
  TextOutput(Painter& painter, MetafileFonts& fonts, ClipBudget& budget)
      : m_painter(painter), m_fonts(fonts), m_budget(budget) {}

  // These answer false for a damaged record. The path is null when none is open.
  bool PlayString(DeviceContext& dc, RecordReader& record, bool is_wide, FormPath* path);
  bool PlayStrings(DeviceContext& dc, RecordReader& record, bool is_wide, FormPath* path);
  bool PlaySmallString(DeviceContext& dc, RecordReader& record, FormPath* path);

private:
  struct Layout;

  bool ReadString(const DeviceContext& dc, RecordReader& record, bool is_wide, TextString& string);
  bool Draw(DeviceContext& dc, const TextString& string, FormPath* path);
  Layout Arrange(const DeviceContext& dc, const TextString& string, MetafileFont& font);
  void WriteLetters(const DeviceContext& dc, const Layout& layout, const MetafileFont& font);
  void AddOutlines(const Layout& layout, const MetafileFont& font, FormPath& path);

  Painter& m_painter;
  MetafileFonts& m_fonts;
  ClipBudget& m_budget;
};

}  // namespace flx::PDF::EMF
