#pragma once

namespace folivex::Xaml {

// In DIPs, as all sizes and places of elements: a DIP is one pixel at scale 1.
struct Point {
  double x = 0, y = 0;

  friend bool operator==(const Point&, const Point&) = default;
};

struct Size {
  double width = 0, height = 0;

  friend bool operator==(const Size&, const Size&) = default;
};

struct Thickness {
  double left = 0, top = 0, right = 0, bottom = 0;
};

// In whole device pixels; right and bottom lie outside.
struct PixelRect {
  int left = 0, top = 0, right = 0, bottom = 0;

  int GetWidth() const { return right - left; }
  int GetHeight() const { return bottom - top; }
  bool IsEmpty() const { return right <= left || bottom <= top; }
  friend bool operator==(const PixelRect&, const PixelRect&) = default;
};

}  // namespace folivex::Xaml
