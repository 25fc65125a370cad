#pragma once
#include <functional>

#include "PDF/Content/State/GState.h"
#include "XPS2PDF/ImportContext.h"

namespace flx::xps {
class Brush;
class VisualBrush;
}  // namespace flx::xps

namespace flx::XPSImport {
struct Outline;

// A brush that paints something; else it is false.
struct BrushUse {
  explicit operator bool() const { return brush != nullptr; }
  bool IsTile() const;

  const xps::Brush* brush = nullptr;
  double opacity = 0;
  // Of a gradient. Where their alphas differ, they need a mask.
  GradientStops stops;
  bool needs_mask = false;
  // In place of the brush's own.
  SDF::Obj* image = nullptr;
};

// Groups, masks and visuals can be nested without end.
class NestedLevel {
public:
  explicit NestedLevel(ImportContext& context);
  NestedLevel(const NestedLevel&) = delete;
  NestedLevel& operator=(const NestedLevel&) = delete;
  ~NestedLevel() { --m_context.open_levels; }

private:
  ImportContext& m_context;
};

// Fills with brushes. Boxes lie around what is painted, in the element's space.
class BrushPainter {
public:
  explicit BrushPainter(ImportContext& context) : m_context(context) {}

  // The brush may be null.
  BrushUse Inspect(const xps::Brush* brush) const;

  // Gives a picture the transparency of the mask. False when that isn't possible.
  bool TakeMask(BrushUse& picture, const BrushUse& mask);
  // Whether what the brush paints has soft masks, which would take the place of the element's.
  bool HasMasks(const BrushUse& use);

  // For what is drawn next. False when the brush leaves nothing to draw.
  bool SetPaint(const Place& place, const BrushUse& use, PDF::GState::Side side, double opacity,
                const PDF::Rect& box, Gradients::Channel channel = Gradients::e_color);
  // Holds up to the next Restore.
  void SetMask(const Place& place, const BrushUse& use, const PDF::Rect& box);
  void Fill(const Place& place, const BrushUse& use, double opacity, const PDF::Rect& box,
            const Outline& outline, bool is_non_zero);

  // Any other shape.
  struct Drawing {
    std::function<void()> draw;
    // Makes the shape the clip.
    std::function<void()> clip;
    bool is_text = false;
    // Then the box is the shape.
    bool is_rectangle = false;
  };
  void Fill(const Place& place, const BrushUse& use, double opacity, const PDF::Rect& box,
            const Drawing& drawing);

private:
  Tile CreateTile(const BrushUse& use);
  static void DrawCopies(Level& level, const Tile& tile, const std::vector<Common::Matrix2D>& copies,
                         double opacity, const PDF::Rect& box, const Drawing& drawing);
  SDF::Obj* GetVisualForm(const xps::VisualBrush& brush);

  ImportContext& m_context;
};

}  // namespace flx::XPSImport
