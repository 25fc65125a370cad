#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/Rect.h"
#include "PDF/Content/State/PatternColor.h"
#include "Platform/IsolatedCall.h"
#include "XPS/Values.h"

namespace flx::xps {
class ImageBrush;
class Package;
class TileBrush;
}  // namespace flx::xps

namespace flx::XPSImport {

// What a tile brush shows: an image or a form, once or again and again.
struct Tile {
  // The tiles that show in the box of the element, each by its matrix from the first one. None when there are
  // many: those are for a pattern. Viewers draw few tiles better, and sooner, on their own.
  std::vector<Common::Matrix2D> FindFewCopies(const PDF::Rect& box) const;
  bool FlipsX() const { return mode == xps::e_flip_x || mode == xps::e_flip_xy; }
  bool FlipsY() const { return mode == xps::e_flip_y || mode == xps::e_flip_xy; }

  SDF::Obj* xobject = nullptr;
  // From the space of the object to that of the brush, and on to that of the element.
  Common::Matrix2D placement;
  Common::Matrix2D transform;
  // The first tile, in the space of the brush.
  PDF::Rect port;
  // Whether nothing of the object lies outside.
  bool fits_port = false;
  xps::TileMode mode = xps::e_no_tile;
};

class TileBrushes {
public:
  explicit TileBrushes(SDF::SDFDoc& doc) : m_doc(doc) {}

  void SetInterpolation(bool interpolates) { m_interpolates = interpolates; }
  // Has no object when nothing shows. Throws when there is no such image.
  Tile CreateImageTile(const xps::ImageBrush& brush, xps::Package& package);
  // Of a form that shows the view box.
  static Tile CreateFormTile(const xps::TileBrush& brush, SDF::Obj* form);
  // False for a brush whose boxes leave nothing to see.
  static bool IsVisible(const xps::TileBrush& brush);

  // The image of the first tile with the transparency of the second: for pictures that programs take apart.
  // Null when the two don't lie on each other.
  SDF::Obj* CombineImages(const Tile& picture, const Tile& mask);

  // Covers the box of the element; the matrix leads from there to the base of the content.
  PDF::PatternColor CreatePattern(const Tile& tile, const PDF::Rect& box, const Common::Matrix2D& to_base);

private:
  struct ImportedImage {
    SDF::Obj* xobject = nullptr;
    // In units of 1/96 inch.
    double width = 0, height = 0;
  };

  const ImportedImage& GetImage(const xps::ImageBrush& brush, xps::Package& package);
  ImportedImage ReadImage(const xps::ImageBrush& brush, xps::Package& package);

  SDF::SDFDoc& m_doc;
  bool m_interpolates = false;
  Platform::IsolatedWorker m_decoder;
  // By the names of the image and its profile. Without an object when it can't be read.
  std::map<std::string, ImportedImage> m_images;
  // Programs store small images again and again.
  std::map<std::vector<std::uint8_t>, ImportedImage> m_small_images;
  std::map<std::pair<SDF::Obj*, SDF::Obj*>, SDF::Obj*> m_combined_images;
  std::map<std::string, SDF::Obj*> m_patterns;
};

}  // namespace flx::XPSImport
