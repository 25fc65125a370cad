/*
 * Keeps a tree of elements, lays it out, finds what lies under a point and hands the tree on for
 * painting. Setters store a value and tell the root, found by climbing the parents; without a root
 * nobody is told. Layout takes two passes: MeasureChild stores the size a child wants, then
 * ArrangeChild turns it into a place and a size. HitTest and AddToScene use the same paint order
 * and placements in opposite directions, so what is seen on top is hit first. Parents own their
 * children; the way back is a plain pointer that must be cleared when they part.
 */
#include "Platform/Xaml/Element.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include <folivex/Runtime/Dispatcher.h>

#include "Platform/Xaml/Compositor.h"
#include "Platform/Xaml/Storyboard.h"
#include "Platform/Xaml/XamlRootImpl.h"

namespace folivex::Xaml {

// The tree works on fields that only Element has, so another implementation of UIElement is
// refused.
Ref<Element> ToElement(const Ref<UIElement>& element) {
  Ref<Element> known = Ref<UIElement>(RefTo(&*element)).As<Element>();
  if (!known) throw Exception(E_INVALIDARG, "The element is none of the library's own");
  return known;
}

// Children may live on through other references and would otherwise climb to a parent that is
// gone.
Element::~Element() {
  for (const Ref<Element>& child : m_children) child->mp_parent = nullptr;
}

void Element::SetLayoutField(double& field, double value) {
  // NaN stands for no size of its own and never equals itself. Without the second test, setting it
  // again would cause a layout each time.
  if (field == value || (std::isnan(field) && std::isnan(value))) return;
  field = value;
  InvalidateLayout();
}

void Element::SetWidth(double width) {
  // NaN passes both tests, which is how a width is given back to the layout.
  if (width < 0 || std::isinf(width)) throw Exception(E_INVALIDARG, "An element can't have this width");
  SetLayoutField(m_width, width);
}

void Element::SetHeight(double height) {
  if (height < 0 || std::isinf(height)) throw Exception(E_INVALIDARG, "An element can't have this height");
  SetLayoutField(m_height, height);
}

// A size of its own counts at once, even before the next layout.
Size Element::GetActualSize() const {
  return {std::isnan(m_width) ? m_arranged_size.width : m_width,
          std::isnan(m_height) ? m_arranged_size.height : m_height};
}

void Element::SetMargin(const Thickness& margin) {
  m_margin = margin;
  InvalidateLayout();
}

void Element::SetHorizontalAlignment(HorizontalAlignment alignment) {
  m_horizontal_alignment = alignment;
  InvalidateLayout();
}

void Element::SetVerticalAlignment(VerticalAlignment alignment) {
  m_vertical_alignment = alignment;
  InvalidateLayout();
}

// Without a root, the topmost ancestor is measured with endless room and then gets just the size
// it asked for.
void Element::UpdateLayout() {
  if (XamlRootImpl* root = GetRoot()) return root->UpdateLayout();
  Element* top = this;
  while (top->mp_parent) top = top->mp_parent;
  constexpr double infinity = std::numeric_limits<double>::infinity();
  const Size size = MeasureChild(*top, {infinity, infinity});
  ArrangeChild(*top, {0, 0, size.width, size.height});
}

void Element::SetCanvasLeft(double left) { SetLayoutField(m_canvas_left, left); }
void Element::SetCanvasTop(double top) { SetLayoutField(m_canvas_top, top); }

void Element::SetCanvasZIndex(int index) {
  m_z_index = index;
  InvalidateScene();
}

void Element::SetGridRow(int row) {
  m_grid_row = std::max(row, 0);
  InvalidateLayout();
}

void Element::SetGridColumn(int column) {
  m_grid_column = std::max(column, 0);
  InvalidateLayout();
}

void Element::SetGridRowSpan(int count) {
  m_grid_row_span = std::max(count, 1);
  InvalidateLayout();
}

void Element::SetGridColumnSpan(int count) {
  m_grid_column_span = std::max(count, 1);
  InvalidateLayout();
}

void Element::SetVisibility(Visibility visibility) {
  // A collapsed element takes no room, so its neighbours may move too.
  if (std::exchange(m_visibility, visibility) != visibility) InvalidateLayout();
}

// A storyboard hides the element's own opacity while it is set. SetOpacity still stores its value,
// which shows once the storyboard is gone.
double Element::GetOpacity() { return m_storyboard ? m_storyboard->m_value : m_opacity; }

void Element::SetOpacity(double opacity) {
  if (std::exchange(m_opacity, opacity) != opacity) InvalidateScene();
}

Tag Element::GetTag() {
  if (const auto* number = std::get_if<std::int32_t>(&m_tag)) return *number;
  if (const auto* text = std::get_if<String>(&m_tag)) return *text;
  // An element that has died meanwhile reads as an empty tag.
  if (const auto* weak = std::get_if<std::weak_ptr<UIElement>>(&m_tag))
    if (Ref<UIElement> element = weak->lock()) return element;
  return {};
}

void Element::SetTag(const Tag& tag) {
  if (const auto* number = std::get_if<std::int32_t>(&tag)) {
    m_tag = *number;
  } else if (const auto* text = std::get_if<String>(&tag)) {
    m_tag = *text;
  } else if (const auto* element = std::get_if<Ref<UIElement>>(&tag)) {
    // Held weakly, because an element tagged with itself or an ancestor would otherwise keep
    // itself alive.
    m_tag = std::weak_ptr<UIElement>(*element);
  } else {
    m_tag = std::monostate();
  }
}

PropertyValue Element::GetValue(const Ref<DependencyProperty>& property) {
  const auto found = m_values.find(property);
  return found == m_values.end() ? property->GetDefaultValue() : found->second;
}

void Element::SetValue(const Ref<DependencyProperty>& property, const PropertyValue& value) {
  if (!property) throw Exception(E_POINTER, "A value needs a property");
  m_values[property] = value;
}

void Element::AddResource(const String& key, const Ref<Object>& resource) {
  // When the key is taken, emplace leaves the first resource in place.
  if (!m_resources.emplace(key, resource).second)
    throw Exception(E_INVALIDARG, "There is such a resource already: " + key.ToUtf8());
}

Ref<Object> Element::GetResource(const String& key) const {
  const auto found = m_resources.find(key);
  return found == m_resources.end() ? nullptr : found->second;
}

Ref<UIElement> Element::GetParent() { return mp_parent ? Ref<UIElement>(RefTo(mp_parent)) : nullptr; }

Ref<UIElement> Element::GetVisualChild(int index) {
  if (index < 0 || index >= GetVisualChildrenCount())
    throw Exception(E_INVALIDARG, "The element has no such child");
  return Ref<UIElement>(m_children[index]);
}

Ref<Dispatcher> Element::GetDispatcher() { return Dispatcher::GetForCurrentThread(); }

// Goes up to the top first, then undoes one placement after another on the way back. An outer
// point of 110, 60 under a placement of 10, 20 with factor 2 becomes 50, 20.
Point Element::GetPointFromRoot(const Point& point) {
  if (!mp_parent) return {point.x - m_x, point.y - m_y};
  const Point outer = mp_parent->GetPointFromRoot(point);
  const Placement placement = mp_parent->GetPlacement(*this);
  return {(outer.x - placement.x) / placement.factor, (outer.y - placement.y) / placement.factor};
}

// Adopt refuses a child that has a root, so the pointer is looked for at the top alone.
XamlRootImpl* Element::GetRoot() const {
  const Element* top = this;
  while (top->mp_parent) top = top->mp_parent;
  return top->mp_root;
}

void Element::InvalidateLayout() {
  if (XamlRootImpl* root = GetRoot()) root->OnLayoutChange();
}

void Element::InvalidateScene() {
  if (XamlRootImpl* root = GetRoot()) root->OnSceneChange();
}

void Element::RequestFrames() {
  if (XamlRootImpl* root = GetRoot()) root->OnMotionStart();
}

// Lets Loaded be raised once more for the whole subtree.
void Element::MarkUnloaded() {
  m_is_loaded = false;
  for (const Ref<Element>& child : m_children) child->MarkUnloaded();
}

void Element::SetIsStandby(bool is_standby) {
  // Only the step out of standby counts, not the one into it.
  if (std::exchange(m_is_standby, is_standby) && !is_standby) MarkUnloaded();
}

// Both checks come before any change, so a refused child stays as it was. The climb starts at this
// element itself; a cycle would make GetRoot run forever.
void Element::Adopt(Element& child) {
  if (child.mp_parent || child.mp_root) throw Exception(E_INVALIDARG, "The element has a parent already");
  for (const Element* outer = this; outer; outer = outer->mp_parent)
    if (outer == &child) throw Exception(E_INVALIDARG, "An element can't lie inside itself");
  child.mp_parent = this;
  child.MarkUnloaded();
}

// Clears the child's side only. RemoveChild has taken it out of the list before.
void Element::Release(Element& child) {
  child.mp_parent = nullptr;
  child.m_is_standby = false;
}

// An index of -1 appends, and one equal to the count does the same.
Ref<Element> Element::AddChild(const Ref<UIElement>& child, int index) {
  Ref<Element> element = ToElement(child);
  const int count = GetVisualChildrenCount();
  if (index < -1 || index > count) throw Exception(E_INVALIDARG, "There is no such place among the children");
  // Makes room before Adopt, as an insertion that failed for lack of memory would leave a child
  // whose parent doesn't list it.
  m_children.reserve(m_children.size() + 1);
  Adopt(*element);
  m_children.insert(index < 0 ? m_children.end() : m_children.begin() + index, element);
  InvalidateLayout();
  return element;
}

void Element::RemoveChild(int index) {
  if (index < 0 || index >= GetVisualChildrenCount())
    throw Exception(E_INVALIDARG, "The element has no such child");
  // Lives on while its parent changes: destructors may come back here.
  const Ref<Element> child = m_children[index];
  m_children.erase(m_children.begin() + index);
  Release(*child);
  InvalidateLayout();
}

// Compares addresses as UIElement, the type the caller holds. Gives -1 for null and for strangers.
int Element::IndexOfChild(const UIElement* child) const {
  const auto found = std::find_if(m_children.begin(), m_children.end(), [&](const Ref<Element>& known) {
    return static_cast<const UIElement*>(known.get()) == child;
  });
  return found == m_children.end() ? -1 : static_cast<int>(found - m_children.begin());
}

bool Element::IsInside(const Point& point) const {
  const Size size = GetActualSize();
  // The right and lower edges are outside, so two neighbours that touch aren't both hit at their
  // border.
  return point.x >= 0 && point.y >= 0 && point.x < size.width && point.y < size.height;
}

Placement Element::GetPlacement(const Element& child) const { return {child.m_x, child.m_y, 1}; }

std::vector<Element*> Element::GetPaintOrder() const {
  std::vector<Element*> order;
  order.reserve(m_children.size());
  for (const Ref<Element>& child : m_children) order.push_back(child.get());
  return order;
}

Ref<Element> Element::HitTest(const Point& point) {
  if (m_visibility == Visibility::e_collapsed || !m_is_hit_test_visible) return nullptr;
  // A viewport cuts its children off, so a point outside ends the search. Children of other
  // elements may stick out and are still asked.
  if (m_is_viewport && !IsInside(point)) return nullptr;
  const std::vector<Element*> order = GetPaintOrder();
  // From the front, so the topmost child wins. The element itself comes after all of them, since
  // it lies behind.
  for (auto child = order.rbegin(); child != order.rend(); ++child) {
    const Placement place = GetPlacement(**child);
    if (Ref<Element> hit =
            (*child)->HitTest({(point.x - place.x) / place.factor, (point.y - place.y) / place.factor}))
      return hit;
  }
  return IsHit(point) ? RefTo(this) : nullptr;
}

// The children share one place, so the largest width and the largest height count, even from
// different children.
Size Element::Measure(const Size& available) {
  Size size;
  for (const Ref<Element>& child : m_children) {
    const Size needed = MeasureChild(*child, available);
    size = {std::max(size.width, needed.width), std::max(size.height, needed.height)};
  }
  return size;
}

void Element::Arrange(const Size& size) {
  for (const Ref<Element>& child : m_children) ArrangeChild(*child, {0, 0, size.width, size.height});
}

Size Element::GetOuterSize(const Size& content) const {
  // Negative margins may pull the sum below zero.
  return {std::max(0.0, (std::isnan(m_width) ? content.width : m_width) + m_margin.left + m_margin.right),
          std::max(0.0, (std::isnan(m_height) ? content.height : m_height) + m_margin.top + m_margin.bottom)};
}

// The room given includes the child's margin, and so does the result. Of 100 with margins of 10 on
// both sides the child is offered 80; if it needs 50, 70 is stored. A size of its own replaces the
// offer.
Size Element::MeasureChild(Element& child, const Size& available) {
  if (child.m_visibility == Visibility::e_collapsed) return child.m_desired_size = {};
  const Thickness& margin = child.m_margin;
  const Size room = {
      std::isnan(child.m_width) ? std::max(0.0, available.width - margin.left - margin.right) : child.m_width,
      std::isnan(child.m_height) ? std::max(0.0, available.height - margin.top - margin.bottom)
                                 : child.m_height};
  return child.m_desired_size = child.GetOuterSize(child.Measure(room));
}

namespace {

// The start and length of an element in a slot. A size of its own is centred where it would stretch.
std::pair<double, double> Align(int alignment, double start, double room, double desired, bool is_fixed) {
  // Both alignment enums arrive here as numbers, so their values must keep this order.
  constexpr int center = 1, end = 2, stretch = 3;
  // With room for 100, an element of 40 that stretches gets all 100. If the 40 is its own size, it
  // keeps it and starts at 30.
  const double length = alignment == stretch && !is_fixed ? room
                        : is_fixed                        ? desired
                                                          : std::min(desired, room);
  // A fixed size larger than the room leaves no rest, so it begins at the slot's start and runs
  // over its end.
  const double rest = std::max(0.0, room - length);
  const double shift = alignment == end ? rest : alignment == center || alignment == stretch ? rest / 2 : 0;
  return {start + shift, length};
}

}  // namespace

// Relies on the desired size from MeasureChild, which includes the margin; that is taken off here
// again. A collapsed child keeps its old place and size.
void Element::ArrangeChild(Element& child, const Rect& slot) {
  if (child.m_visibility == Visibility::e_collapsed) return;
  const Thickness& margin = child.m_margin;
  const double width = std::max(0.0, slot.width - margin.left - margin.right);
  const double height = std::max(0.0, slot.height - margin.top - margin.bottom);
  std::tie(child.m_x, child.m_arranged_size.width) = Align(
      static_cast<int>(child.m_horizontal_alignment), slot.x + margin.left, width,
      std::max(0.0, child.m_desired_size.width - margin.left - margin.right), !std::isnan(child.m_width));
  std::tie(child.m_y, child.m_arranged_size.height) = Align(
      static_cast<int>(child.m_vertical_alignment), slot.y + margin.top, height,
      std::max(0.0, child.m_desired_size.height - margin.top - margin.bottom), !std::isnan(child.m_height));
  // The child's own children come last, as they need the size just found.
  child.Arrange(child.m_arranged_size);
}

void Element::AddToScene(SceneBuilder& scene, const SceneSpace& space) {
  // The rounding depends on this element, not on the child: a viewport moves its content by whole
  // pixels.
  for (Element* child : GetPaintOrder()) child->Show(scene, space.Enter(GetPlacement(*child), m_is_viewport));
}

// The space is a copy, so opacity and clip hold for this subtree alone. Opacities multiply: a half
// inside a half shows a quarter. An empty clip spares the whole subtree.
void Element::Show(SceneBuilder& scene, SceneSpace space) {
  space.opacity *= GetOpacity();
  if (m_visibility == Visibility::e_collapsed || space.opacity <= 0) return;
  if (m_is_viewport) space.ClipTo({0, 0, GetActualWidth(), GetActualHeight()});
  if (!space.clip.IsEmpty()) AddToScene(scene, space);
}

bool Element::OnFrame(Time now) {
  // This reference keeps the storyboard alive until Advance returns, even if m_storyboard changes
  // meanwhile.
  const Ref<Storyboard> storyboard = m_storyboard;
  return storyboard && storyboard->Advance(now);
}

void Element::RaiseEvents(FrameStep step) {
  if (step == FrameStep::e_sizes) {
    const Size size = GetActualSize();
    // The new size is stored before the event, so a handler that leads back here doesn't get the
    // same change again.
    const Size old_size = std::exchange(m_reported_size, size);
    if (old_size != size) SizeChanged.Raise({old_size, size});
  } else if (step == FrameStep::e_loaded && !std::exchange(m_is_loaded, true)) {
    Loaded.Raise();
  }
}

}  // namespace folivex::Xaml
