/*
 * Declares the element classes behind panels, rectangles and content controls. PanelImpl turns the
 * public child list into calls on Element's visual children and adds a background, canvas and grid
 * put their own layout on top of it, and ContentControlImpl keeps a single content child.
 */
#pragma once
#include "Platform/Xaml/Element.h"

namespace folivex::Xaml {

class PanelImpl : public Element, public virtual Panel {
public:
  int GetChildrenCount() override { return GetVisualChildrenCount(); }
  Ref<UIElement> GetChild(int index) override { return GetVisualChild(index); }
  int IndexOf(const Ref<UIElement>& child) override { return IndexOfChild(child.get()); }
  void Append(const Ref<UIElement>& child) override { AddChild(child); }
  void InsertAt(int index, const Ref<UIElement>& child) override;
  void RemoveAt(int index) override;
  bool Remove(const Ref<UIElement>& child) override;
  void Clear() override;
  Ref<SolidColorBrush> GetBackground() override { return m_background; }
  void SetBackground(const Ref<SolidColorBrush>& background) override;

  void AddToScene(SceneBuilder& scene, const SceneSpace& space) override;

protected:
  // Without a background, a point between the children misses the panel. Any brush will do,
  // whatever its colour.
  bool IsHit(const Point& point) override { return m_background && IsInside(point); }

private:
  Ref<SolidColorBrush> m_background;
};

class CanvasImpl final : public PanelImpl, public virtual Canvas {
public:
  std::vector<Element*> GetPaintOrder() const override;
  Size Measure(const Size& available) override;
  void Arrange(const Size& size) override;
};

class GridImpl final : public PanelImpl, public virtual Grid {
public:
  void SetRows(std::vector<GridLength> heights) override;
  void SetColumns(std::vector<GridLength> widths) override;

  Size Measure(const Size& available) override;
  void Arrange(const Size& size) override;

private:
  // A row or column along its axis; start is the sum of the sizes before it.
  struct Track {
    double start = 0, size = 0;
  };

  // Needs measured children, as it reads their desired sizes. An infinite available size makes
  // star tracks fit their content.
  std::vector<Track> LayOutTracks(bool is_row, double available) const;

  // An empty list means a single track that holds all children.
  std::vector<GridLength> m_rows, m_columns;
};

class RectangleImpl final : public Element, public virtual Rectangle {
public:
  Ref<SolidColorBrush> GetFill() override { return m_fill; }
  void SetFill(const Ref<SolidColorBrush>& fill) override;

  void AddToScene(SceneBuilder& scene, const SceneSpace& space) override;

protected:
  bool IsHit(const Point& point) override { return m_fill && IsInside(point); }

private:
  Ref<SolidColorBrush> m_fill;
};

// The base of controls that an app places in its tree.
class ContentControlImpl : public Element, public virtual ContentControl {
public:
  Ref<UIElement> GetContent() override { return Ref<UIElement>(m_content); }
  void SetContent(const Ref<UIElement>& content) override;

protected:
  // Also one of m_children, and null without content. SetContent keeps the two in step.
  Ref<Element> m_content;
};

class Border final : public ContentControlImpl {};

}  // namespace folivex::Xaml
