#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::Common {
class Matrix2D;
}
namespace flx::Filters {
class FilterWriter;
}

// The values of attributes, read and written. Nothing here depends on the locale.
namespace flx::xps {

struct Point {
  double x = 0, y = 0;
  bool operator==(const Point&) const = default;
};

enum LineCap : int { e_flat_cap, e_round_cap, e_square_cap, e_triangle_cap };
enum TileMode : int { e_no_tile, e_tile, e_flip_x, e_flip_y, e_flip_xy };
enum SpreadMethod : int { e_pad, e_reflect, e_repeat };

// How many decimals the writers keep.
constexpr int s_geometry_decimals = 5;
constexpr int s_color_decimals = 4;

// Walks through a text of numbers that white space and commas separate. Path data also has letters.
class NumberScanner {
public:
  explicit NumberScanner(std::string_view text) : m_position(text.data()), m_end(text.data() + text.size()) {}

  void SkipSeparators();
  bool AtEnd() const { return m_position == m_end; }
  // The character ahead; NUL at the end.
  char Peek() const { return AtEnd() ? '\0' : *m_position; }
  void Skip() { ++m_position; }

  // Reads the number after the separators. False, with the value unchanged, when there is none: the scanner
  // then stands on what is there instead. What isn't finite reads as 0.
  bool ReadNumber(double& value);
  // The same, but passes over characters that start no number. False only at the end.
  bool FindNumber(double& value);

private:
  const char* m_position;
  const char* m_end;
};

// All readers take null for an absent attribute. Enumerations then give their first value, as they do for an
// unknown name, and the others leave their target unchanged.
double ParseNumber(const char* text, double absent = 0);
double ParseOpacity(const char* text);  // from 0 to 1
void ParsePoint(Point& point, const char* text);
void ParseRect(PDF::Rect& rect, const char* text);
void ParseMatrix(Common::Matrix2D& matrix, const char* text);
LineCap ParseLineCap(const char* text);
TileMode ParseTileMode(const char* text);
SpreadMethod ParseSpreadMethod(const char* text);
// The key of a "{StaticResource key}"; empty for any other text.
std::string_view GetStaticResourceKey(const char* text);
void SplitOnSpaces(std::string_view text, std::vector<std::string>& tokens);

void WriteNumber(Filters::FilterWriter& output, double value, int decimals = s_geometry_decimals);
// Well formed between quotes and between tags, whatever the text holds.
void WriteEscaped(Filters::FilterWriter& output, std::string_view text);
// Begins with a blank, as all that follow. An empty value is left out unless it is asked for.
void WriteAttribute(Filters::FilterWriter& output, std::string_view name, std::string_view value,
                    bool even_empty = false);
void WriteNumberAttribute(Filters::FilterWriter& output, std::string_view name, double value);
// Left out for the first value.
void WriteLineCap(Filters::FilterWriter& output, std::string_view name, LineCap cap);
void WriteTileMode(Filters::FilterWriter& output, TileMode mode);
void WriteSpreadMethod(Filters::FilterWriter& output, SpreadMethod method);
// The quoted values alone.
void WritePoint(Filters::FilterWriter& output, const Point& point);
void WriteRect(Filters::FilterWriter& output, const PDF::Rect& rect);
void WriteMatrix(Filters::FilterWriter& output, const Common::Matrix2D& matrix);

}  // namespace flx::xps
