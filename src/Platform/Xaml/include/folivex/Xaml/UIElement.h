#pragma once
#include <cstdint>
#include <variant>

#include <folivex/Runtime/Event.h>
#include <folivex/Xaml/DependencyProperty.h>
#include <folivex/Xaml/Input.h>

namespace folivex {
class Dispatcher;
}

namespace folivex::Xaml {

enum class Visibility { e_visible = 0, e_collapsed = 1 };
enum class HorizontalAlignment { e_left = 0, e_center = 1, e_right = 2, e_stretch = 3 };
enum class VerticalAlignment { e_top = 0, e_center = 1, e_bottom = 2, e_stretch = 3 };
// With System, dragging the element pans the viewer around it.
enum class ManipulationModes : std::uint32_t { e_none = 0, e_system = 0x10000 };

struct SizeChangedEventArgs {
  Size previous_size, new_size;
};

// Whatever an app notes on an element. An element that is noted isn't kept alive, and reads as nothing when
// it is gone.
using Tag = std::variant<std::monostate, std::int32_t, String, Ref<UIElement>>;

// What all elements have. They belong to the UI thread. An element lies in one place of one tree at most: to
// add it elsewhere, remove it first.
class UIElement : public virtual Object {
public:
  // NaN, as at first, leaves the size to the layout. A given size is the actual one at once.
  virtual double GetWidth() = 0;
  virtual void SetWidth(double width) = 0;
  virtual double GetHeight() = 0;
  virtual void SetHeight(double height) = 0;
  virtual double GetActualWidth() = 0;
  virtual double GetActualHeight() = 0;
  // What the last layout found that the element needs.
  virtual Size GetDesiredSize() = 0;
  virtual Thickness GetMargin() = 0;
  virtual void SetMargin(const Thickness& margin) = 0;
  virtual HorizontalAlignment GetHorizontalAlignment() = 0;
  virtual void SetHorizontalAlignment(HorizontalAlignment alignment) = 0;
  virtual VerticalAlignment GetVerticalAlignment() = 0;
  virtual void SetVerticalAlignment(VerticalAlignment alignment) = 0;
  // Lays out now, without any event.
  virtual void UpdateLayout() = 0;

  // The place in a Canvas. A higher index lies above a lower one.
  virtual double GetCanvasLeft() = 0;
  virtual void SetCanvasLeft(double left) = 0;
  virtual double GetCanvasTop() = 0;
  virtual void SetCanvasTop(double top) = 0;
  virtual int GetCanvasZIndex() = 0;
  virtual void SetCanvasZIndex(int index) = 0;
  // The place in a Grid.
  virtual void SetGridRow(int row) = 0;
  virtual void SetGridColumn(int column) = 0;
  virtual void SetGridRowSpan(int count) = 0;
  virtual void SetGridColumnSpan(int count) = 0;

  virtual Visibility GetVisibility() = 0;
  virtual void SetVisibility(Visibility visibility) = 0;
  virtual double GetOpacity() = 0;
  virtual void SetOpacity(double opacity) = 0;
  virtual bool GetIsHitTestVisible() = 0;
  virtual void SetIsHitTestVisible(bool is_visible) = 0;
  virtual ManipulationModes GetManipulationMode() = 0;
  virtual void SetManipulationMode(ManipulationModes mode) = 0;

  virtual String GetName() = 0;
  virtual void SetName(const String& name) = 0;
  virtual Tag GetTag() = 0;
  virtual void SetTag(const Tag& tag) = 0;
  virtual PropertyValue GetValue(const Ref<DependencyProperty>& property) = 0;
  virtual void SetValue(const Ref<DependencyProperty>& property, const PropertyValue& value) = 0;

  // Null outside a tree.
  virtual Ref<UIElement> GetParent() = 0;
  // All elements inside, also those that a control made for itself.
  virtual int GetVisualChildrenCount() = 0;
  virtual Ref<UIElement> GetVisualChild(int index) = 0;
  virtual Ref<Dispatcher> GetDispatcher() = 0;
  // From DIPs of the root to those of the element.
  virtual Point GetPointFromRoot(const Point& point) = 0;

  // The element has come into a tree that is shown.
  Event<> Loaded;
  Event<const SizeChangedEventArgs&> SizeChanged;
  Event<PointerRoutedEventArgs&> PointerPressed, PointerMoved, PointerReleased, PointerCanceled,
      PointerWheelChanged;
  // Every press, also one that was handled.
  Event<PointerRoutedEventArgs&> AnyPointerPressed;
  Event<TappedRoutedEventArgs&> Tapped;
};

inline Point RoutedEventArgs::GetPosition(UIElement& element) const {
  return element.GetPointFromRoot(position);
}

}  // namespace folivex::Xaml
