#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF {
class BuiltInRasterizer;
class Element;
class IElementReader;
class Page;
namespace OCG {
class Context;
}
}  // namespace flx::PDF
namespace flx::xps {
class ImageBrush;
}
namespace flx::SDF {
class Obj;
}

namespace flx::pdf2xps {
class ImageParts;

// The pixels that some area of a page gets.
struct PixelGrid {
  PDF::Rect box;
  int width = 0, height = 0;

  // As many as the resolution asks for, unless that is more than anybody can hold; or a share of them.
  PixelGrid(const PDF::Rect& box, double pixels_per_unit, double share = 1);
  // The first row is that of the lowest y, as brushes show it in a space whose y axis points up.
  Common::Matrix2D GetMatrix() const;
};

// A part that shows an area. The name is empty when there is nothing to see.
struct Picture {
  std::string part_name;
  PDF::Rect box;
  int width = 0, height = 0;
};
std::shared_ptr<xps::ImageBrush> MakeBrush(const Picture& picture);

// What an annotation paints: the part of a form that can be seen, and the way from there to the page.
struct Appearance {
  SDF::Obj* form = nullptr;
  PDF::Rect box;
  Common::Matrix2D to_page;
};

// Draws what markup has no words for.
class Pictures {
public:
  using Report = std::function<void(const std::string&)>;

  Pictures(ImageParts& images, const Report& report);
  ~Pictures();

  // Before each page, with the pixels that a picture of it would have. Masks and elements may take many times
  // as much together; once that is used up, their pictures are empty.
  void Restart(const PixelGrid& page);
  void Spend(double pixel_count) { m_spent += pixel_count; }
  bool IsUsedUp() const { return m_spent > m_limit; }
  // What a picture of the page may have of its pixels, since it takes all masks again. 1 for most pages.
  double GetAffordableShare() const;

  // The reader's current element alone, on nothing. Its opacity and soft mask count, its blend mode doesn't.
  Picture DrawElement(PDF::IElementReader& reader, PDF::Element& element, const PixelGrid& grid);
  // How much the soft mask of the reader's current element lets through.
  Picture DrawSoftMask(PDF::IElementReader& reader, const PDF::Element& element, const PixelGrid& grid);

  struct PageOptions {
    PDF::OCG::Context* context = nullptr;
    bool is_print_mode = false;
    bool simulates_overprint = false;
    bool draws_annotations = true;
    // For a picture between markup, whose colours go through no other space.
    bool matches_markup = true;
  };
  // The pixels of a page that look other than markup can show them.
  Picture DrawBlending(const PDF::Page& page, const PixelGrid& grid, const PageOptions& options);
  // All pixels.
  Picture DrawPage(const PDF::Page& page, const PixelGrid& grid, const PageOptions& options);
  // Whether the page would look the same if each of them lay below its content and didn't blend. So it is
  // with a highlight over black text on bare paper.
  std::vector<bool> CanLieBelow(const std::vector<Appearance>& appearances, const PDF::Page& page,
                                const PixelGrid& grid, const PageOptions& options);

private:
  // Into m_pixels.
  bool Draw(PDF::IElementReader& reader, PDF::Element& element, const PixelGrid& grid);
  std::vector<std::uint8_t> Rasterize(const PDF::Page& page, const PixelGrid& grid,
                                      const PageOptions& options, bool blends, std::uint8_t paper = 0xFF);
  std::vector<std::uint8_t> DrawOnPaper(const std::vector<Appearance>& appearances, const PixelGrid& grid,
                                        const PageOptions& options);

  ImageParts& m_images;
  const std::unique_ptr<PDF::BuiltInRasterizer> mp_rasterizer;
  const Report& m_report;
  // Of the last element, since new memory takes longer to get than to draw on.
  std::vector<std::uint8_t> m_pixels;
  // In pixels.
  double m_spent = 0, m_limit = 0;
  double m_most_pages = 100;
  // Since the page began.
  bool m_has_drawn = false;
};

}  // namespace flx::pdf2xps
