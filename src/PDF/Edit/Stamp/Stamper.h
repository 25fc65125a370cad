#pragma once
#include <memory>
#include <vector>

#include "Common/Text/UString.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Font/Font.h"
#include "PDF/Image/Image.h"
#include "PDF/Pages/Page.h"

namespace flx::PDF {
class PageSet;
class PDFDoc;

// Puts a text, an image or a page on pages, upright as they are shown:
//
//   Stamper stamper(Stamper::e_relative_scale, 0.5, 0.5);
//   stamper.SetOpacity(0.3);
//   stamper.StampText(doc, u"Draft", PageSet(1, doc.GetPageCount()));
//
// Each stamp lies in a layer named "Watermark". The settings hold for all later stamps. The caller holds the
// document's exclusive lock.
class Stamper {
public:
  enum SizeType : int { e_relative_scale = 1, e_absolute_size, e_font_size };
  enum TextAlignment : int { e_align_left = -1, e_align_center, e_align_right };
  enum HorizontalAlignment : int { e_horizontal_left = -1, e_horizontal_center, e_horizontal_right };
  enum VerticalAlignment : int { e_vertical_bottom = -1, e_vertical_center, e_vertical_top };

  Stamper(SizeType size_type, double a, double b);
  ~Stamper();

  // The width and height that the turned stamp must fit into, as parts of the page's or in points; one that
  // isn't positive sets no limit. Or, for text only, the font size in `a`.
  void SetSize(SizeType size_type, double a, double b);
  // At first the stamp is centred.
  void SetAlignment(HorizontalAlignment horizontal_alignment, VerticalAlignment vertical_alignment);
  // Inwards from the edge that the stamp is aligned with; from the centre to the right and up. Relative
  // offsets are parts of the crop box as it is stored, whatever the page's rotation.
  void SetPosition(double horizontal, double vertical, bool relative = false);
  // In degrees, clockwise.
  void SetRotation(double angle);
  void SetOpacity(double opacity) { m_opacity = opacity; }

  // Text is set in the installed fonts that are most like this one, whose document may be closed afterwards.
  void SetFont(const Font& font);
  // Red, green and blue.
  void SetFontColor(const ColorPt& color) { m_font_color = color; }
  void SetTextAlignment(TextAlignment text_alignment);

  void SetAsBackground(bool background) { m_as_background = background; }
  // Such stamps leave the page's content alone. HasStamps and DeleteStamps don't find them.
  void SetAsAnnotation(bool annotation) { m_as_annotation = annotation; }
  // These two tell viewers what to do. The kit's own drawing shows the stamp all the same.
  void SetShowOnScreen(bool show) { m_show_on_screen = show; }
  void SetShowOnPrint(bool show) { m_show_on_print = show; }

  // A missing page, a text of which nothing can be seen and a size that isn't finite throw before any page
  // changes. The image and the page may belong to any document.
  void StampText(PDFDoc& doc, const UString& text, const PageSet& pages);
  void StampImage(PDFDoc& doc, const Image& image, const PageSet& pages);
  void StampPage(PDFDoc& doc, const Page& page, const PageSet& pages);
  // What was stamped last, once more.
  void Stamp(PDFDoc& doc, const PageSet& pages);

  // Both pass over pages that don't exist. Stamps are lost to them once the page's content was rewritten.
  static bool HasStamps(PDFDoc& doc, const PageSet& pages);
  // The layers go too when the set is as large as the document.
  static void DeleteStamps(PDFDoc& doc, const PageSet& pages);

  // Where on a page a stamp goes, and how large.
  struct Layout {
    SizeType size_type = e_relative_scale;
    // The font size is in `width`.
    double width = 0, height = 0;
    double rotation = 0;
    HorizontalAlignment horizontal_alignment = e_horizontal_center;
    VerticalAlignment vertical_alignment = e_vertical_center;
    double offset_x = 0, offset_y = 0;
    bool has_relative_offsets = false;
  };

private:
  // Each kind of stamp sets its own member, and leaves the others.
  struct StampContent {
    enum Kind { e_image, e_text, e_page, e_not_set };

    Kind kind = e_not_set;
    Image image;
    UString text;
    Page page;
  };
  // An XObject, and for each page the matrix that brings it to the page as it is shown.
  struct PlacedStamp;

  PlacedStamp PrepareImage(PDFDoc& doc, const std::vector<Page>& pages) const;
  PlacedStamp PrepareText(PDFDoc& doc, const std::vector<Page>& pages) const;
  PlacedStamp PreparePage(PDFDoc& doc, const std::vector<Page>& pages) const;
  void Write(const PlacedStamp& stamp, const std::vector<Page>& pages) const;

  // Holds the copies of the font and the image.
  std::unique_ptr<SDF::SDFDoc> mp_scratch_doc;
  StampContent m_content;
  Layout m_layout;
  Font m_font;
  ColorPt m_font_color;
  TextAlignment m_text_alignment = e_align_left;
  double m_opacity = 1;
  bool m_uses_font_size = false;
  bool m_as_background = false, m_as_annotation = false;
  bool m_show_on_screen = true, m_show_on_print = true;
};

}  // namespace flx::PDF
