#pragma once
#include <vector>

#include <folivex/Runtime/Color.h>
#include <folivex/Xaml/UIElement.h>

namespace folivex::Xaml {

class SolidColorBrush : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.SolidColorBrush";
    virtual Ref<SolidColorBrush> New(const Color& color) = 0;
  };
  static Ref<SolidColorBrush> New(const Color& color) { return Factory<Statics>().New(color); }

  virtual Color GetColor() = 0;
};

// The pointer reaches a panel itself only where it has a background, which may be transparent.
class Panel : public virtual UIElement {
public:
  virtual int GetChildrenCount() = 0;
  virtual Ref<UIElement> GetChild(int index) = 0;
  // -1 for others than its own children.
  virtual int IndexOf(const Ref<UIElement>& child) = 0;
  // Later children lie above earlier ones. These two fail for an element that has a parent.
  virtual void Append(const Ref<UIElement>& child) = 0;
  virtual void InsertAt(int index, const Ref<UIElement>& child) = 0;
  virtual void RemoveAt(int index) = 0;
  // False when it isn't there.
  virtual bool Remove(const Ref<UIElement>& child) = 0;
  virtual void Clear() = 0;
  virtual Ref<SolidColorBrush> GetBackground() = 0;
  virtual void SetBackground(const Ref<SolidColorBrush>& background) = 0;
};

// Children lie where SetCanvasLeft and SetCanvasTop put them, also outside the canvas.
class Canvas : public virtual Panel {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.Canvas";
    virtual Ref<Canvas> New() = 0;
  };
  static Ref<Canvas> New() { return Factory<Statics>().New(); }
};

// The size of a row or column: that of its content, or a share of what is left.
struct GridLength {
  enum class Unit { e_auto, e_star };
  double value = 1;
  Unit unit = Unit::e_star;
};

// Without rows and columns it is a single cell, in which the children lie one above the other.
class Grid : public virtual Panel {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.Grid";
    virtual Ref<Grid> New() = 0;
  };
  static Ref<Grid> New() { return Factory<Statics>().New(); }

  virtual void SetRows(std::vector<GridLength> heights) = 0;
  virtual void SetColumns(std::vector<GridLength> widths) = 0;
};

// An area of one colour.
class Rectangle : public virtual UIElement {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.Rectangle";
    virtual Ref<Rectangle> New() = 0;
  };
  static Ref<Rectangle> New() { return Factory<Statics>().New(); }

  virtual Ref<SolidColorBrush> GetFill() = 0;
  virtual void SetFill(const Ref<SolidColorBrush>& fill) = 0;
};

// An element around another one.
class ContentControl : public virtual UIElement {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.ContentControl";
    virtual Ref<ContentControl> New() = 0;
  };
  static Ref<ContentControl> New() { return Factory<Statics>().New(); }

  virtual Ref<UIElement> GetContent() = 0;
  // Null for none.
  virtual void SetContent(const Ref<UIElement>& content) = 0;
};

}  // namespace folivex::Xaml
