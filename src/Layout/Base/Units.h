#pragma once
#include <algorithm>
#include <cstdint>

#include "Common/Numbers.h"

// The measures of the layout engine. All lengths are counts of 1/40 point; x grows to the right and y
// downwards.
namespace flx::Layout {

// Lengths are cut to this on both sides of 0, so that sums of many still fit 32 bits. It is 5.8 km.
inline constexpr std::int32_t s_max_length = 1 << 24;

constexpr std::int32_t CutLength(std::int64_t length) {
  return static_cast<std::int32_t>(std::clamp<std::int64_t>(length, -s_max_length, s_max_length));
}

// Halves go away from zero; what is no number is 0.
inline std::int32_t ToLayoutUnits(double points) { return CutLength(Common::Round(points * 40)); }
constexpr double ToPoints(std::int32_t length) { return length * 0.025; }
// Word processors count in twentieths of a point.
constexpr double TwipsToPoints(std::int32_t twips) { return twips * 0.05; }
constexpr std::int32_t TwipsToLayoutUnits(std::int32_t twips) { return CutLength(std::int64_t{twips} * 2); }

// 0xAARRGGBB. What has the alpha 0 isn't drawn.
using ARGB = std::uint32_t;
inline constexpr ARGB s_black = 0xFF000000;
constexpr bool IsVisible(ARGB color) { return color >> 24 != 0; }

enum Direction : std::uint32_t { eLeftDir, eUpDir, eRightDir, eDownDir };

constexpr Direction Opposite(Direction d) { return static_cast<Direction>((d + 2) % 4); }
constexpr bool IsHorizontal(Direction d) { return d % 2 == 0; }
// Whether coordinates grow towards it.
constexpr int Sign(Direction d) { return d < eRightDir ? -1 : 1; }
// Left and up belong together, and so do right and down.
Direction Orthogonal(Direction m_val);

// One value for the horizontal and one for the vertical axis, found by any direction along it.
template <class T>
struct PerAxis {
  T horizontal{}, vertical{};

  constexpr T& operator[](Direction d) { return IsHorizontal(d) ? horizontal : vertical; }
  constexpr const T& operator[](Direction d) const { return IsHorizontal(d) ? horizontal : vertical; }
  bool operator==(const PerAxis&) const = default;
};

// One value for each side.
template <class T>
struct PerSide {
  T left{}, up{}, right{}, down{};

  constexpr T& operator[](Direction d) {
    return d == eLeftDir ? left : d == eUpDir ? up : d == eRightDir ? right : down;
  }
  constexpr const T& operator[](Direction d) const { return const_cast<PerSide&>(*this)[d]; }
  bool operator==(const PerSide&) const = default;
};

inline constexpr Direction s_all_sides[] = {eLeftDir, eUpDir, eRightDir, eDownDir};

// A position or a displacement.
struct Point {
  std::int32_t x = 0, y = 0;

  constexpr std::int32_t& operator[](Direction d) { return IsHorizontal(d) ? x : y; }
  constexpr std::int32_t operator[](Direction d) const { return IsHorizontal(d) ? x : y; }
  bool operator==(const Point&) const = default;
  constexpr Point& operator+=(Point other) { return *this = {x + other.x, y + other.y}; }
  constexpr Point& operator-=(Point other) { return *this = {x - other.x, y - other.y}; }
  friend constexpr Point operator+(Point a, Point b) { return a += b; }
  friend constexpr Point operator-(Point a, Point b) { return a -= b; }
  friend constexpr Point operator-(Point a) { return {-a.x, -a.y}; }
  friend constexpr Point operator*(Point a, std::int32_t factor) { return {a.x * factor, a.y * factor}; }
};

constexpr Point UnitVector(Direction d) { return IsHorizontal(d) ? Point{Sign(d), 0} : Point{0, Sign(d)}; }

struct Rect {
  std::int32_t x = 0, y = 0, width = 0, height = 0;

  constexpr Point Origin() const { return {x, y}; }
  constexpr Rect MovedBy(Point shift) const { return {x + shift.x, y + shift.y, width, height}; }
  bool operator==(const Rect&) const = default;
};

// Where two margins meet, the larger one counts; a negative one is taken off the other.
constexpr std::int32_t Collapse(std::int32_t a, std::int32_t b) { return std::min(std::max(a, b), a + b); }

// What something takes up, or a place offers, as distances from its origin to each side, and the margins
// around it.
struct Shape {
  PerSide<std::int32_t> extents, margins;

  constexpr std::int32_t Width() const { return Distance(eLeftDir); }
  constexpr std::int32_t Height() const { return Distance(eUpDir); }
  // The width or the height, whichever lies along the direction.
  constexpr std::int32_t Distance(Direction d) const {
    const std::int32_t sum = extents[d] + extents[Opposite(d)];
    return sum < 0 ? -sum : sum;
  }
  bool operator==(const Shape&) const = default;
};

// What remains of the area on each axis beside the content. Negative where it doesn't fit.
Point RoomLeft(const Shape& area, const Shape& content);

// How far the content moves towards `d` to stand at the beginning, in the middle or at the end of the area.
std::int32_t BeginOffset(Direction d, const Shape& area, const Shape& content);
std::int32_t CentredOffset(Direction d, const Shape& area, const Shape& content);
std::int32_t EndOffset(Direction d, const Shape& area, const Shape& content);

// Where content stands in the room it has. Inside and outside are the beginning or the end, by the page's
// number.
enum ContentAlignment : std::uint32_t {
  eContentAlignmentInvalid,
  AlignmentBegin,
  AlignmentMiddle,
  AlignmentEnd,
  AlignmentInside,
  AlignmentOutside,
};

enum BoxScalability : std::uint32_t {
  eBoxScalabilityInvalid,
  BoxSizeFixed,
  BoxExpandToFill,
  BoxExpandToContents,
  BoxExpandToNeighbours,
};

// How the children of a group stand to each other along an axis: one after the other, or aligned.
enum SeriesAlignment : std::uint32_t {
  eSeriesAlignmentInvalid,
  SeriesPlacementStart,
  SeriesPlacementCentered,
  SeriesPlacementBaseline,
  SeriesPlacementEnd,
  SeriesPlacementNextTo,
};

enum TextJustification : std::uint32_t {
  eTextJustificationInvalid,
  TextJustifyLeft,
  TextJustifyRight,
  TextJustifyCenter,
  TextJustifyStart,
  TextJustifyEnd,
  TextJustifyBoth,
  TextJustifyDistribute,
};

// The part of the page that a floating box refers to.
enum class PageArea : std::uint32_t {
  ePageAreaInvalid,
  Page,
  Content,
  Column,
  Line,
  LastElement,
  Paragraph,
  LeadingMargin,
  TrailingMargin,
  InnerMargin,
  OuterMargin,
};

// The same and more while a page is laid out.
enum class InternalRefPos : std::uint32_t {
  eInternalRefPosInvalid,
  eUnspecified,
  ePage,
  eContent,
  eColumn,
  eCharacter,
  eParagraph,
  eCurrentPos,
  eInnerMargin,
  eOuterMargin,
  eLeftMargin,
  eRightMargin,
  eTopMargin,
  eBottomMargin,
  eParentBox,
  eNumValues,
};

enum class NumberFormat : std::uint32_t {
  eNumberFormatInvalid,
  Decimal,
  LowerRoman,
  UpperRoman,
  LowerLetter,
  UpperLetter,
};

// What a run shows that is known only during layout.
enum class DynamicContentType : std::uint32_t { eDynamicContentTypeInvalid, PageNum, TotalNumPages };

// The names that dumps and messages show. That of the invalid value stands for everything out of range.
const char* GetName(ContentAlignment value);
const char* GetName(BoxScalability value);
const char* GetName(SeriesAlignment value);
const char* GetName(TextJustification value);
const char* GetName(PageArea value);
const char* GetName(InternalRefPos value);
const char* GetName(NumberFormat value);
const char* GetName(DynamicContentType value);

}  // namespace flx::Layout
