#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Color.h>
#include <folivex/Xaml/XamlRoot.h>

namespace folivex::Xaml {
class WriteableBitmapImpl;
struct Placement;
struct Rect;

// How the space of an element lies in device pixels.
struct SceneSpace {
  double x = 0, y = 0, scale = 1;
  PixelRect clip;
  double opacity = 1;
  // Some viewer around the element isn't at its own size.
  bool is_zoomed = false;

  // The space of a child. Viewers move theirs by whole pixels, so that nothing trembles while it scrolls.
  SceneSpace Enter(const Placement& placement, bool is_rounded) const;
  // Rounds each edge, never a size: neighbours then meet.
  PixelRect ToPixels(const Rect& box) const;
  void ClipTo(const Rect& box);
};

// A box of one colour, or a bitmap.
struct SceneItem {
  // The whole box, and what is to be seen of it.
  PixelRect box, visible;
  // Premultiplied. For fills only.
  std::uint32_t color = 0;
  // From 0 to 255.
  int opacity = 255;
  // The turned bitmap's upper left pixel, and the steps to its right and lower neighbours.
  const std::uint32_t* first_pixel = nullptr;
  std::ptrdiff_t step_x = 0, step_y = 0;
  int width = 0, height = 0;
  std::uint64_t version = 0;
  bool is_smooth = false;

  friend bool operator==(const SceneItem&, const SceneItem&) = default;
};

// Flattens a tree, back to front. What can't be seen is left out.
class SceneBuilder {
public:
  void AddFill(const SceneSpace& space, const Rect& box, const Color& color);
  void AddBitmap(const SceneSpace& space, const Rect& box, WriteableBitmapImpl& bitmap, int turns);
  std::vector<SceneItem> Take() { return std::move(m_items); }

private:
  bool Place(SceneItem& item, const SceneSpace& space, const Rect& box);

  std::vector<SceneItem> m_items;
};

// The box around all that differs.
PixelRect GetDamage(std::span<const SceneItem> old_items, std::span<const SceneItem> items);

// Paints the items over nothing, within the damage alone.
void PaintScene(std::span<const SceneItem> items, const PixelRect& damage, const PixelBuffer& buffer);

PixelRect Intersect(const PixelRect& left, const PixelRect& right);
// An empty one adds nothing.
PixelRect Unite(const PixelRect& left, const PixelRect& right);

}  // namespace folivex::Xaml
