/*
 * Implements the panels, the rectangle and the content control on top of Element, and makes
 * brushes and property objects. Canvas and grid lay out their children in two passes: Measure asks
 * for the desired sizes and Arrange places the children by them, so it must come second. The grid
 * sends both passes through LayOutTracks, once for each axis. Setters that affect sizes invalidate
 * the layout, while a new brush invalidates just the scene. The statics at the end hand out new
 * objects.
 */
#include "Platform/Xaml/Panels.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Platform/Xaml/Compositor.h"

namespace folivex::Xaml {

void PanelImpl::InsertAt(int index, const Ref<UIElement>& child) {
  if (index < 0) throw Exception(E_INVALIDARG, "There is no such place among the children");
  AddChild(child, index);
}

void PanelImpl::RemoveAt(int index) { RemoveChild(index); }

bool PanelImpl::Remove(const Ref<UIElement>& child) {
  const int index = IndexOfChild(child.get());
  if (index < 0) return false;
  RemoveChild(index);
  return true;
}

// Takes the last child each time, so the others keep their indexes, and goes through RemoveChild
// as RemoveAt does instead of emptying the list itself.
void PanelImpl::Clear() {
  while (!m_children.empty()) RemoveChild(GetVisualChildrenCount() - 1);
}

void PanelImpl::SetBackground(const Ref<SolidColorBrush>& background) {
  m_background = background;
  InvalidateScene();
}

void PanelImpl::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  // The fill goes in ahead of what the base adds, so the background lies beneath it.
  if (m_background)
    scene.AddFill(space, {0, 0, GetActualWidth(), GetActualHeight()}, m_background->GetColor());
  Element::AddToScene(scene, space);
}

std::vector<Element*> CanvasImpl::GetPaintOrder() const {
  std::vector<Element*> order = Element::GetPaintOrder();
  const auto is_below = [](Element* left, Element* right) {
    return left->GetCanvasZIndex() < right->GetCanvasZIndex();
  };
  // The sort is stable: children with equal z-indexes keep the order the base gave them. Indexes
  // 0, 2, 0 for a, b, c give a, c, b.
  if (!std::is_sorted(order.begin(), order.end(), is_below))
    std::stable_sort(order.begin(), order.end(), is_below);
  return order;
}

// Children may be as large as they like, and the canvas itself asks for no room, wherever they
// lie.
Size CanvasImpl::Measure(const Size&) {
  constexpr double infinity = std::numeric_limits<double>::infinity();
  for (const Ref<Element>& child : m_children) MeasureChild(*child, {infinity, infinity});
  return {};
}

// Ignores the given size: a child gets its desired size at its own left and top, even where that
// reaches past the canvas.
void CanvasImpl::Arrange(const Size&) {
  for (const Ref<Element>& child : m_children) {
    const Size size = child->GetDesiredSize();
    ArrangeChild(*child, {child->GetCanvasLeft(), child->GetCanvasTop(), size.width, size.height});
  }
}

void GridImpl::SetRows(std::vector<GridLength> heights) {
  m_rows = std::move(heights);
  InvalidateLayout();
}

void GridImpl::SetColumns(std::vector<GridLength> widths) {
  m_columns = std::move(widths);
  InvalidateLayout();
}

// Works in two steps: children stretch tracks to fit, then star tracks share what is left. The
// order of the children matters, since each one sees the sizes that earlier ones have set.
std::vector<GridImpl::Track> GridImpl::LayOutTracks(bool is_row, double available) const {
  std::vector<GridLength> lengths = is_row ? m_rows : m_columns;
  // An empty list becomes one default length, so there is always a track and callers may use
  // back().
  if (lengths.empty()) lengths.emplace_back();
  const int count = static_cast<int>(lengths.size());
  // Without an end there is nothing to share.
  const bool is_endless = std::isinf(available);
  const auto is_star = [&](int i) { return lengths[i].unit == GridLength::Unit::e_star; };

  std::vector<Track> tracks(count);
  for (const Ref<Element>& child : m_children) {
    const int first = std::min(is_row ? child->m_grid_row : child->m_grid_column, count - 1);
    const int span = is_row ? child->m_grid_row_span : child->m_grid_column_span;
    // Added in 64 bits, as a huge span could overflow an int. Like an index past the end, the
    // result is cut at the last track.
    const int last = static_cast<int>(std::min<std::int64_t>(std::int64_t{first} + span, count)) - 1;
    double missing = is_row ? child->m_desired_size.height : child->m_desired_size.width;
    bool has_star = false;
    for (int i = first; i <= last; ++i) {
      has_star |= is_star(i);
      missing -= tracks[i].size;
    }
    // What the spanned tracks lack goes to the last of them: if the first has 30 and a child over
    // both needs 50, the second grows by 20. A star in the span gets its size from the free space
    // instead, unless the space is endless.
    if (missing > 0 && (!has_star || is_endless)) tracks[last].size += missing;
  }

  double rest = available, weight = 0;
  for (int i = 0; i < count; ++i) {
    if (is_star(i)) {
      weight += lengths[i].value;
    } else {
      rest -= tracks[i].size;
    }
  }
  double start = 0;
  for (int i = 0; i < count; ++i) {
    // With 300 available, one track of 60 and stars of 1 and 2, the rest of 240 splits into 80 and
    // 160. If the other tracks already exceed the space, stars get 0; a total weight of 0 gives 0
    // too rather than dividing by it.
    if (is_star(i) && !is_endless)
      tracks[i].size = weight > 0 ? std::max(0.0, rest) * lengths[i].value / weight : 0;
    tracks[i].start = start;
    start += tracks[i].size;
  }
  return tracks;
}

Size GridImpl::Measure(const Size& available) {
  // Comes first because LayOutTracks works from the children's desired sizes.
  const Size largest = Element::Measure(available);
  if (m_rows.empty() && m_columns.empty()) return largest;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  // Endless space makes star tracks fit their children too; the end of the last track is then the
  // total.
  const Track row = LayOutTracks(true, infinity).back(), column = LayOutTracks(false, infinity).back();
  return {column.start + column.size, row.start + row.size};
}

void GridImpl::Arrange(const Size& size) {
  const std::vector<Track> rows = LayOutTracks(true, size.height), columns = LayOutTracks(false, size.width);
  // Reaches from the start of the first track to the end of the last, with the same cuts as
  // LayOutTracks. Tracks of 80 and 160 with index 0 and span 2 give start 0 and size 240.
  const auto find = [](const std::vector<Track>& tracks, int index, int span) {
    const auto count = static_cast<std::int64_t>(tracks.size());
    const Track& first = tracks[std::min<std::int64_t>(index, count - 1)];
    const Track& last = tracks[std::min<std::int64_t>(std::int64_t{index} + span, count) - 1];
    return Track{first.start, last.start + last.size - first.start};
  };
  for (const Ref<Element>& child : m_children) {
    const Track row = find(rows, child->m_grid_row, child->m_grid_row_span);
    const Track column = find(columns, child->m_grid_column, child->m_grid_column_span);
    ArrangeChild(*child, {column.start, row.start, column.size, row.size});
  }
}

void RectangleImpl::SetFill(const Ref<SolidColorBrush>& fill) {
  m_fill = fill;
  InvalidateScene();
}

void RectangleImpl::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  if (m_fill) scene.AddFill(space, {0, 0, GetActualWidth(), GetActualHeight()}, m_fill->GetColor());
}

void ContentControlImpl::SetContent(const Ref<UIElement>& content) {
  // Two nulls count as equal, so clearing an empty control does nothing.
  if (content.get() == static_cast<UIElement*>(m_content.get())) return;
  // A new one that can't be added leaves the old one in place.
  Ref<Element> added = content ? AddChild(content, 0) : nullptr;
  // The new child sits at index 0 by now, so the old one has moved and is looked up by pointer.
  // The local reference keeps it alive until RemoveChild is done.
  const Ref<Element> old_content = std::exchange(m_content, std::move(added));
  if (old_content) RemoveChild(IndexOfChild(old_content.get()));
}

namespace {

// The colour can't change after construction, so an element needs to redraw only when it is handed
// another brush.
class SolidColorBrushImpl final : public SolidColorBrush, private folivex::Internal::LiveObject {
public:
  explicit SolidColorBrushImpl(const Color& color) : m_color(color) {}
  Color GetColor() override { return m_color; }

private:
  const Color m_color;
};

class DependencyPropertyImpl final : public DependencyProperty, private folivex::Internal::LiveObject {
public:
  DependencyPropertyImpl(String name, PropertyValue default_value)
      : m_name(std::move(name)), m_default_value(std::move(default_value)) {}
  String GetName() override { return m_name; }
  PropertyValue GetDefaultValue() override { return m_default_value; }

private:
  const String m_name;
  const PropertyValue m_default_value;
};

struct BrushStatics final : SolidColorBrush::Statics {
  Ref<SolidColorBrush> New(const Color& color) override { return Make<SolidColorBrushImpl>(color); }
};
folivex::Internal::Registration<BrushStatics> brush_registration;

struct PropertyStatics final : DependencyProperty::Statics {
  // Makes a new object each time, even for a name used before.
  Ref<DependencyProperty> Register(const String& name, const PropertyValue& default_value) override {
    return Make<DependencyPropertyImpl>(name, default_value);
  }
};
folivex::Internal::Registration<PropertyStatics> property_registration;

struct CanvasStatics final : Canvas::Statics {
  Ref<Canvas> New() override { return Make<CanvasImpl>(); }
};
folivex::Internal::Registration<CanvasStatics> canvas_registration;

struct GridStatics final : Grid::Statics {
  Ref<Grid> New() override { return Make<GridImpl>(); }
};
folivex::Internal::Registration<GridStatics> grid_registration;

struct RectangleStatics final : Rectangle::Statics {
  Ref<Rectangle> New() override { return Make<RectangleImpl>(); }
};
folivex::Internal::Registration<RectangleStatics> rectangle_registration;

struct ContentControlStatics final : ContentControl::Statics {
  Ref<ContentControl> New() override { return Make<ContentControlImpl>(); }
};
folivex::Internal::Registration<ContentControlStatics> content_control_registration;

}  // namespace

}  // namespace folivex::Xaml
