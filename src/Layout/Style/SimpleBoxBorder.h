#pragma once
#include <initializer_list>

#include "Layout/Style/SimpleBorder.h"

namespace flx::Layout {

// Whatever can decorate a placed box.
class iDrawableBox {
public:
  virtual ~iDrawableBox() = default;
  // From the box's origin, with its distance to each side. What lies behind the content has a handler of its
  // own.
  virtual void Draw(const PerSide<std::int32_t>& extents, iContentHandler& borders,
                    iContentHandler& background) const = 0;
};

// The four borders of a box and its background.
class SimpleBoxBorder : public iDrawableBox {
public:
  const SimpleBorder& GetBorder(Direction side) const { return m_borders[side]; }
  void SetBorder(Direction side, const SimpleBorder& border) { m_borders[side] = border; }

  // Thicknesses and offsets are in layout units.
  std::int32_t GetThickness(Direction side) const { return m_borders[side].GetThickness(); }
  std::int32_t GetOffset(Direction side) const { return m_borders[side].GetOffset(); }
  ARGB GetColor(Direction side) const { return m_borders[side].GetColor(); }

  void SetThickness(Direction side, std::int32_t thickness) { m_borders[side].SetThickness(thickness); }
  void SetOffset(Direction side, std::int32_t offset) { m_borders[side].SetOffset(offset); }
  void SetColor(Direction side, ARGB color) { m_borders[side].SetColor(color); }
  void SetThickness(std::initializer_list<Direction> sides, std::int32_t thickness) {
    for (const Direction side : sides) SetThickness(side, thickness);
  }
  void SetOffset(std::initializer_list<Direction> sides, std::int32_t offset) {
    for (const Direction side : sides) SetOffset(side, offset);
  }
  void SetColor(std::initializer_list<Direction> sides, ARGB color) {
    for (const Direction side : sides) SetColor(side, color);
  }
  // On all sides.
  void SetThickness(std::int32_t thickness) {
    SetThickness({eLeftDir, eUpDir, eRightDir, eDownDir}, thickness);
  }
  void SetOffset(std::int32_t offset) { SetOffset({eLeftDir, eUpDir, eRightDir, eDownDir}, offset); }
  void SetColor(ARGB color) { SetColor({eLeftDir, eUpDir, eRightDir, eDownDir}, color); }

  ARGB GetBackground() const { return m_background; }
  void SetBackground(ARGB color) { m_background = color; }

  void Draw(const PerSide<std::int32_t>& extents, iContentHandler& borders,
            iContentHandler& background) const override;

private:
  PerSide<SimpleBorder> m_borders;
  ARGB m_background = 0;
};

// Draws around extents of its own, whatever the box has.
class SimpleDrawnBox final : public SimpleBoxBorder {
public:
  const PerSide<std::int32_t>& GetExtents() const { return m_extents; }
  void SetExtents(const PerSide<std::int32_t>& extents) { m_extents = extents; }

  void Draw(const PerSide<std::int32_t>&, iContentHandler& borders,
            iContentHandler& background) const override {
    SimpleBoxBorder::Draw(m_extents, borders, background);
  }

private:
  PerSide<std::int32_t> m_extents;
};

}  // namespace flx::Layout
