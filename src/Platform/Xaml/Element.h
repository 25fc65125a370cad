#pragma once
#include <chrono>
#include <limits>
#include <map>
#include <memory>
#include <vector>

#include <folivex/Xaml/Panels.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Xaml {
class SceneBuilder;
class Storyboard;
class XamlRootImpl;
struct SceneSpace;

struct Rect {
  double x = 0, y = 0, width = 0, height = 0;
};

// Where a child lies in its parent's space, and how much it is magnified there.
struct Placement {
  double x = 0, y = 0, factor = 1;
};

// The steps in which a frame raises its events.
enum class FrameStep { e_sizes, e_loaded, e_views, e_selection };

// The base of all elements. It owns its children, which point back plainly.
class Element : public virtual UIElement, private folivex::Internal::LiveObject {
public:
  using Time = std::chrono::steady_clock::time_point;

  Element() = default;
  ~Element() override;

  double GetWidth() override { return m_width; }
  void SetWidth(double width) override;
  double GetHeight() override { return m_height; }
  void SetHeight(double height) override;
  double GetActualWidth() override { return GetActualSize().width; }
  double GetActualHeight() override { return GetActualSize().height; }
  Size GetDesiredSize() override { return m_desired_size; }
  Thickness GetMargin() override { return m_margin; }
  void SetMargin(const Thickness& margin) override;
  HorizontalAlignment GetHorizontalAlignment() override { return m_horizontal_alignment; }
  void SetHorizontalAlignment(HorizontalAlignment alignment) override;
  VerticalAlignment GetVerticalAlignment() override { return m_vertical_alignment; }
  void SetVerticalAlignment(VerticalAlignment alignment) override;
  void UpdateLayout() override;

  double GetCanvasLeft() override { return m_canvas_left; }
  void SetCanvasLeft(double left) override;
  double GetCanvasTop() override { return m_canvas_top; }
  void SetCanvasTop(double top) override;
  int GetCanvasZIndex() override { return m_z_index; }
  void SetCanvasZIndex(int index) override;
  void SetGridRow(int row) override;
  void SetGridColumn(int column) override;
  void SetGridRowSpan(int count) override;
  void SetGridColumnSpan(int count) override;

  Visibility GetVisibility() override { return m_visibility; }
  void SetVisibility(Visibility visibility) override;
  // While a storyboard holds the opacity, its value.
  double GetOpacity() override;
  void SetOpacity(double opacity) override;
  bool GetIsHitTestVisible() override { return m_is_hit_test_visible; }
  void SetIsHitTestVisible(bool is_visible) override { m_is_hit_test_visible = is_visible; }
  ManipulationModes GetManipulationMode() override { return m_manipulation_mode; }
  void SetManipulationMode(ManipulationModes mode) override { m_manipulation_mode = mode; }

  String GetName() override { return m_name; }
  void SetName(const String& name) override { m_name = name; }
  Tag GetTag() override;
  void SetTag(const Tag& tag) override;
  PropertyValue GetValue(const Ref<DependencyProperty>& property) override;
  void SetValue(const Ref<DependencyProperty>& property, const PropertyValue& value) override;

  Ref<UIElement> GetParent() override;
  int GetVisualChildrenCount() override { return static_cast<int>(m_children.size()); }
  Ref<UIElement> GetVisualChild(int index) override;
  Ref<Dispatcher> GetDispatcher() override;
  Point GetPointFromRoot(const Point& point) override;

  // Kept as long as the element. Fails for a key that is taken.
  void AddResource(const String& key, const Ref<Object>& resource);
  // Null when there is none.
  Ref<Object> GetResource(const String& key) const;

  // Null outside a tree that is shown.
  XamlRootImpl* GetRoot() const;
  Element* GetParentElement() const { return mp_parent; }
  const std::vector<Ref<Element>>& GetVisualChildren() const { return m_children; }
  // The frontmost element there, in the element's own space. Null when there is none.
  Ref<Element> HitTest(const Point& point);
  // Back to front.
  virtual std::vector<Element*> GetPaintOrder() const;

  // The size of the content, whatever size was set, for a parent with that much room.
  virtual Size Measure(const Size& available);
  // Places the children.
  virtual void Arrange(const Size& size);
  // Adds what is to be seen of the element in its own space.
  virtual void AddToScene(SceneBuilder& scene, const SceneSpace& space);
  // The same unless it is hidden.
  void Show(SceneBuilder& scene, SceneSpace space);
  // Advances what moves by itself. False when it rests.
  virtual bool OnFrame(Time now);
  // Raises the events that are due in this step of a frame.
  virtual void RaiseEvents(FrameStep step);
  // What the element itself does about input, after its handlers. Setting `handled` keeps the event from
  // those around it.
  virtual void OnPointer(PointerAction /*action*/, PointerRoutedEventArgs& /*args*/) {}
  virtual void OnPointerWheelChanged(PointerRoutedEventArgs& /*args*/) {}
  // False for a key that it has no use for.
  virtual bool OnKey(Key /*key*/, const Modifiers& /*modifiers*/) { return false; }

  // For parents: measures the child with its margin, and places it in a slot of the parent's space.
  static Size MeasureChild(Element& child, const Size& available);
  static void ArrangeChild(Element& child, const Rect& slot);

  // Loaded comes again, for the element and all inside.
  void MarkUnloaded();
  // For the items beside the selected one, which don't count as loaded.
  void SetIsStandby(bool is_standby);
  Size GetActualSize() const;

protected:
  // Also for children that a control makes for itself. Fails for null, and for an element that has a parent
  // or lies around this one.
  Ref<Element> AddChild(const Ref<UIElement>& child, int index = -1);
  void RemoveChild(int index);
  // The same without a place among the visual children.
  void Adopt(Element& child);
  void Release(Element& child);
  int IndexOfChild(const UIElement* child) const;

  // Whether the pointer meets the element itself; its children were asked before.
  virtual bool IsHit(const Point& /*point*/) { return false; }
  virtual Placement GetPlacement(const Element& child) const;
  bool IsInside(const Point& point) const;

  void InvalidateLayout();
  void InvalidateScene();
  // OnFrame has something to do from now on.
  void RequestFrames();
  std::vector<Ref<Element>> m_children;
  // Shows only what lies within its own box, and moves it by whole pixels.
  bool m_is_viewport = false;

private:
  friend class GridImpl;
  friend class Storyboard;
  friend class XamlRootImpl;

  static constexpr double s_unset = std::numeric_limits<double>::quiet_NaN();

  void SetLayoutField(double& field, double value);
  Size GetOuterSize(const Size& content) const;

  Element* mp_parent = nullptr;
  // Set for the topmost element alone.
  XamlRootImpl* mp_root = nullptr;

  double m_width = s_unset, m_height = s_unset;
  Thickness m_margin;
  HorizontalAlignment m_horizontal_alignment = HorizontalAlignment::e_stretch;
  VerticalAlignment m_vertical_alignment = VerticalAlignment::e_stretch;
  Visibility m_visibility = Visibility::e_visible;
  double m_canvas_left = 0, m_canvas_top = 0;
  int m_z_index = 0;
  int m_grid_row = 0, m_grid_column = 0, m_grid_row_span = 1, m_grid_column_span = 1;
  double m_opacity = 1;
  bool m_is_hit_test_visible = true;
  ManipulationModes m_manipulation_mode = ManipulationModes::e_system;
  String m_name;
  std::variant<std::monostate, std::int32_t, String, std::weak_ptr<UIElement>> m_tag;
  std::map<Ref<DependencyProperty>, PropertyValue> m_values;
  std::map<String, Ref<Object>> m_resources;
  Ref<Storyboard> m_storyboard;

  // What the last layout came to.
  double m_x = 0, m_y = 0;
  Size m_desired_size, m_arranged_size, m_reported_size;
  bool m_is_loaded = false, m_is_standby = false;
};

// The Element of what an app passed. Fails for null, and for elements that aren't the layer's own.
Ref<Element> ToElement(const Ref<UIElement>& element);

}  // namespace folivex::Xaml
