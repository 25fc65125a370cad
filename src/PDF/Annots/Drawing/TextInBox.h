#pragma once
#include <string_view>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Annots/Drawing/TextEncoder.h"
#include "PDF/Base/Rect.h"
#include "PDF/Pages/Page.h"

// Measures text and sets it in lines. CR, LF and CR LF each end a line. `unicode` is that of TextEncoder.
namespace flx::PDF {
class ElementBuilder;
class ElementWriter;

// From baseline to baseline, in font sizes.
inline constexpr double s_line_spacing = 1.2;

// Without their breaks. There is always one more than there are breaks.
std::vector<std::u16string_view> SplitTextLines(std::u16string_view text);
// The pieces that a line may end after: words with what separates them from the next, or single characters.
// Together they are the text.
std::vector<std::u16string_view> SplitTextIntoTokens(std::u16string_view text, bool character_mode);

// From the origin to the width of the widest line and the height of all lines.
Rect MeasureTextBlock(const Annots::TextEncoder& encoder, double font_size, const UString& text);
Rect MeasureTextBlock(const Font& font, double font_size, const UString& text, bool unicode);

// A normalised box as its reader sees it when its page is turned clockwise by the rotation.
struct UprightBox {
  UprightBox(const Rect& box, Page::Rotate rotation);
  // The matrix of text that starts so far from the reader's lower left corner.
  Common::Matrix2D GetTextMatrix(double x, double y) const;

  double width, height;
  Common::Matrix2D to_page;
};

// For a caption that is to fill its box: the first size, in steps of 5 % below the start, at which it takes
// at most 90 % of the width and the height. 0 when there is none.
double ShrinkFontSize(const Annots::TextEncoder& encoder, const UString& text, double start_size,
                      const UprightBox& box);

// The functions below wrap lines between words, or anywhere if one word is wider than the normalised box.
// Quadding is 0 for left, 1 for centred and 2 for right. The text stands upright on the page, which may be
// null. They write runs into a text object that the caller has begun.

// Returns the text that didn't fit. `rest`, which may be null, becomes the box below the text and one more
// line; it stays as it is for an empty text, or a box too narrow for any.
UString LayoutTextInBox(const Rect& box, const UString& text, const Font& font, double font_size,
                        int quadding, ElementWriter& writer, ElementBuilder& builder, bool unicode,
                        Rect* rest = nullptr, bool write = true, const SDF::Obj* page = nullptr);
// The largest of the usual sizes below the start size at which all text fits, or else 8.
double FitFontSize(const Rect& box, const UString& text, const Font& font, double start_size, bool unicode,
                   const SDF::Obj* page = nullptr);
// Other programs leave less room around their text, so it is set smaller where it doesn't fit. Leaves out
// what half the size has no room for. A size of 0 is chosen to fit, between 8 and 20.
void WriteTextInBox(const Rect& box, const UString& text, const Font& font, double font_size, int quadding,
                    ElementWriter& writer, ElementBuilder& builder, bool unicode,
                    const SDF::Obj* page = nullptr);

}  // namespace flx::PDF
