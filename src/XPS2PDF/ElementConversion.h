#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "XPS2PDF/BrushPainter.h"
#include "XPS2PDF/PathConversion.h"

namespace flx::xps {
class Element;
class Glyphs;
class Path;
class PathGeometry;
}  // namespace flx::xps

namespace flx::XPSImport {

// Writes the elements of a page or visual, one after the other. One that can't be converted is left out, and
// reported.
class ElementConversion {
public:
  // A repeated drawing counts as such.
  ElementConversion(ImportContext& context, const Place& place, bool has_links, bool is_repeated = false);
  ~ElementConversion();

  void Convert(const xps::Element& element);
  // Closes what the elements left open.
  void Finish();

private:
  // How an element as a whole is seen.
  struct Blend {
    double opacity = 1;
    BrushUse mask;
    bool is_hidden = false;
  };
  struct Frame;

  const Place& GetPlace() const;
  Blend GetBlend(const xps::Element& element) const;
  // Runs the function, and reports what it throws. False when it did.
  bool Try(const std::function<void()>& convert) const;

  void BeginCanvas(const xps::Element& canvas);
  void OpenCanvas(const xps::Element& canvas, Frame& frame);
  void EndCanvas();
  void ConvertPath(const xps::Path& path);
  void ConvertGlyphs(const xps::Glyphs& glyphs);

  // Counts what resources repeat.
  void AssignShape(Shape& shape, const xps::PathGeometry& geometry);
  // Transforms and clips for all up to the next Restore. Answers the place inside.
  Place Enter(const Place& place, const xps::Element& element);
  static bool NeedsState(const xps::Element& element);
  void AddLinkArea(const xps::Element& element, const PDF::Rect& box);

  // Paints one element under its transform, clip, opacity and mask. Parts that overlap, or that have masks of
  // their own, may need to become one before they are seen.
  using Paint = std::function<void(const Place& place, double opacity)>;
  void PaintElement(const xps::Element& element, const Blend& blend, const PDF::Rect& box, bool has_parts,
                    bool has_own_mask, const Paint& paint);
  void DrawGroup(const Place& place, Level& group, const PDF::Rect& box, const Blend& blend);
  void PaintPath(const Place& place, const xps::Path& path, const BrushUse& fill, const BrushUse& stroke,
                 double opacity, const PDF::Rect& box, bool is_separate);
  void PaintStroke(const Place& place, const xps::Path& path, const BrushUse& stroke, double opacity,
                   const PDF::Rect& box);
  void PaintGlyphs(const Place& place, const GlyphRun& run, const BrushUse& fill, double opacity,
                   const PDF::Rect& box);

  ImportContext& m_context;
  BrushPainter m_painter;
  Place m_place;
  bool m_has_links;
  bool m_is_repeated;
  std::vector<std::unique_ptr<Frame>> m_frames;
  Shape m_shape;
  Shape m_clip;
};

}  // namespace flx::XPSImport
