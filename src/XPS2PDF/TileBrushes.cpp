/*
 * Turns tile brushes into Tiles, and Tiles into a few placed copies or a tiling pattern. A brush
 * should pass IsVisible first, as the code after it divides by the box sizes and inverts the
 * transform. CreateFormTile or CreateImageTile then gives the Tile, FindFewCopies the matrices to
 * draw it directly, and CreatePattern a pattern for the case that these would be too many. Images,
 * combined images and patterns are kept in maps, so that equal ones are written to the document
 * once.
 */
#include "XPS2PDF/TileBrushes.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Filters/Filter.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Image/Image.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Content/Write/ContentOutput.h"
#include "PDF/Image/Files/ImageImport.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/ImageEncoding.h"
#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Package.h"
#include "XPS/PackageAllowance.h"

namespace flx::XPSImport {

using Common::Matrix2D;

namespace {

constexpr double s_units_per_inch = 96;
constexpr double s_rounding = 1e-6;
// Files up to this size are also compared by content, so that copies under several names become
// one image.
constexpr std::size_t s_small_image = 1 << 16;

double WidthOf(const PDF::Rect& box) { return box.x2 - box.x1; }
double HeightOf(const PDF::Rect& box) { return box.y2 - box.y1; }

PDF::Rect Normalized(PDF::Rect box) {
  box.Normalize();
  return box;
}

bool HasArea(const PDF::Rect& box) {
  // NaN fails the comparisons, but an infinite side would pass them.
  return WidthOf(box) > s_rounding && HeightOf(box) > s_rounding && std::isfinite(WidthOf(box)) &&
         std::isfinite(HeightOf(box));
}

// From the view box to the view port.
Matrix2D MapBoxes(const PDF::Rect& from, const PDF::Rect& to) {
  // The source box must have an area. From 0..100 to 50..100 the scale is 0.5 and the shift 50, so
  // 40 goes to 70.
  const double x_scale = WidthOf(to) / WidthOf(from), y_scale = HeightOf(to) / HeightOf(from);
  return {x_scale, 0, 0, y_scale, to.x1 - x_scale * from.x1, to.y1 - y_scale * from.y1};
}

Tile StartTile(const xps::TileBrush& brush) {
  Tile tile;
  tile.transform = brush.GetTransformationMatrix();
  tile.port = Normalized(brush.GetViewPort());
  tile.mode = brush.GetTileMode();
  return tile;
}

// The profile that the brush names holds in place of the file's own.
void PutProfile(SDF::SDFDoc& doc, SDF::Obj& image, std::span<const std::uint8_t> profile) {
  SDF::Obj* const own_space = image.FindObj("ColorSpace");
  if (!own_space) return;
  const PDF::ColorSpace space(own_space);
  const PDF::ColorSpace wanted = PDF::ColorSpace::CreateICC(doc, profile);
  if (space.GetType() == PDF::ColorSpace::e_indexed) {
    // The samples are indices here, so only the base space, the second item of the array, is
    // replaced. The palette stays and must fit the number of components. The change is made in a
    // clone, which leaves the old array as it was.
    if (space.GetBaseCompNum() == wanted.GetComponentNum() && own_space->IsArray()) {
      SDF::Obj* const copy = image.PutClone("ColorSpace", own_space);
      copy->EraseAt(1);
      SDF::InsertValue(*copy, 1, wanted.GetSDFObj());
    }
  } else if (space.GetComponentNum() == wanted.GetComponentNum()) {
    // With another number of components the samples would be read wrongly, so the image then keeps
    // its own space.
    SDF::PutValue(image, "ColorSpace", wanted.GetSDFObj());
  }
}

}  // namespace

std::vector<Matrix2D> Tile::FindFewCopies(const PDF::Rect& box) const {
  constexpr double most_copies = 4, rounding = 1e-4;
  // One copy where it is, even if the box lies elsewhere.
  if (mode == xps::e_no_tile) return {Matrix2D()};
  const PDF::Rect own = box.Transform(transform.Inverse());
  const double width = WidthOf(port), height = HeightOf(port);
  // The rounding keeps a box that only touches a tile's edge from taking in the next tile. With
  // tiles 10 wide from 0, a box from 5 to 25 takes columns 0 to 2.
  const double first_column = std::floor((own.x1 - port.x1) / width + rounding);
  const double first_row = std::floor((own.y1 - port.y1) / height + rounding);
  // At least one column, even for a box without width.
  const double last_column = std::max(std::ceil((own.x2 - port.x1) / width - rounding), first_column + 1);
  const double last_row = std::max(std::ceil((own.y2 - port.y1) / height - rounding), first_row + 1);
  // An empty result means too many copies, and stands for NaN as well.
  if (!((last_column - first_column) * (last_row - first_row) <= most_copies)) return {};

  std::vector<Matrix2D> copies;
  for (double row = first_row; row < last_row; ++row) {
    for (double column = first_column; column < last_column; ++column) {
      // fmod gives -1 for column -1, so the test against 0 finds odd columns on both sides.
      const bool mirrors_x = FlipsX() && std::fmod(column, 2) != 0;
      const bool mirrors_y = FlipsY() && std::fmod(row, 2) != 0;
      // Mirroring goes around the middle of the port, then the copy moves to its column. With a
      // port from 10 to 30 and column 1, x = 10 goes to -10 + 20 + 40 = 50, the far edge of that
      // tile.
      copies.emplace_back(mirrors_x ? -1 : 1, 0, 0, mirrors_y ? -1 : 1,
                          column * width + (mirrors_x ? port.x1 + port.x2 : 0),
                          row * height + (mirrors_y ? port.y1 + port.y2 : 0));
    }
  }
  return copies;
}

// The last condition is a determinant that isn't 0, without which the transform has no inverse.
bool TileBrushes::IsVisible(const xps::TileBrush& brush) {
  return HasArea(Normalized(brush.GetViewBox())) && HasArea(Normalized(brush.GetViewPort())) &&
         brush.GetTransformationMatrix().m_a * brush.GetTransformationMatrix().m_d !=
             brush.GetTransformationMatrix().m_b * brush.GetTransformationMatrix().m_c;
}

Tile TileBrushes::CreateFormTile(const xps::TileBrush& brush, SDF::Obj* form) {
  Tile tile = StartTile(brush);
  tile.xobject = form;
  tile.placement = MapBoxes(Normalized(brush.GetViewBox()), tile.port);
  // CreatePattern therefore writes no clip around the mirrored copies of a form.
  tile.fits_port = true;
  return tile;
}

Tile TileBrushes::CreateImageTile(const xps::ImageBrush& brush, xps::Package& package) {
  Tile tile = StartTile(brush);
  const ImportedImage& image = GetImage(brush, package);
  const PDF::Rect box = Normalized(brush.GetViewBox());
  tile.xobject = image.xobject;
  // The first row of an image is at the top.
  tile.placement = MapBoxes(box, tile.port) * Matrix2D(image.width, 0, 0, -image.height, 0, image.height);
  const double tolerance = 0.01;
  // When the view box takes in the whole image, nothing of it lies outside the port. A box ending
  // at 99.995 still covers an image 100 wide.
  tile.fits_port = box.x1 <= tolerance && box.y1 <= tolerance && box.x2 >= image.width - tolerance &&
                   box.y2 >= image.height - tolerance;
  return tile;
}

const TileBrushes::ImportedImage& TileBrushes::GetImage(const xps::ImageBrush& brush, xps::Package& package) {
  // Part names don't depend on case. The profile belongs to the key, since the same image with
  // another profile is another result.
  std::string key = brush.GetImageSource() + "#/../#" + brush.GetICCSource();
  for (char& c : key) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  auto found = m_images.find(key);
  if (found == m_images.end()) {
    // The entry is made before reading, so an image that can't be loaded isn't read again; each
    // use of it fails at the check below.
    found = m_images.emplace(std::move(key), ImportedImage()).first;
    found->second = ReadImage(brush, package);
  }
  if (!found->second.xobject) FLX_CHECK(false, "Image " + brush.GetImageSource() + " could not be loaded");
  return found->second;
}

TileBrushes::ImportedImage TileBrushes::ReadImage(const xps::ImageBrush& brush, xps::Package& package) {
  std::vector<std::uint8_t> file;
  if (!package.ReadPart(brush.GetImageSource(), file)) return {};
  // The bytes of the file are the whole key, so images with a profile from the brush can't be
  // shared this way.
  const bool is_shared = file.size() <= s_small_image && brush.GetICCSource().empty();
  if (is_shared) {
    const auto same = m_small_images.find(file);
    if (same != m_small_images.end()) return same->second;
  }

  std::vector<std::uint8_t> profile;
  const bool has_profile = !brush.GetICCSource().empty() && package.ReadPart(brush.GetICCSource(), profile);
  Filters::ExtBufInputFilter profile_input(profile);
  const auto raster = Img::Image::Create(std::make_unique<Filters::ExtBufInputFilter>(file),
                                         has_profile ? &profile_input : nullptr, &m_decoder);
  if (!raster) return {};
  // Widened before multiplying, so that large images don't overflow 32 bits.
  const std::uint64_t row_size =
      std::uint64_t{raster->m_width} * raster->m_comp_num * raster->m_bits_per_comp / 8;
  // The samples are charged to the package's allowance before the PDF image is made from them.
  if (raster->GetPackedRows()) {
    package.GetAllowance().SpendOnPackedSamples(row_size * raster->m_height);
  } else {
    package.GetAllowance().SpendOnSamples(row_size * raster->m_height);
  }
  const SDF::Array hints = PDF::MakeQuickFlateHints();
  const PDF::Image image = PDF::CreateFromRasterImage(m_doc, *raster, &hints, m_interpolates);
  if (has_profile && raster->GetImageType() != Img::Image::e_hd_photo)
    PutProfile(m_doc, *image.GetSDFObj(), profile);

  // Sizes are in units of 1/96 inch: 600 pixels at 300 per inch are 192. Without a resolution in
  // the file, a pixel is one unit.
  const bool has_unit = raster->m_has_unit;
  const ImportedImage result{image.GetSDFObj(),
                             image.GetImageWidth() * (has_unit ? s_units_per_inch / image.GetHRes() : 1),
                             image.GetImageHeight() * (has_unit ? s_units_per_inch / image.GetVRes() : 1)};
  if (is_shared) m_small_images.emplace(std::move(file), result);
  return result;
}

SDF::Obj* TileBrushes::CombineImages(const Tile& picture, const Tile& mask) {
  // One image can stand for picture and mask only if both repeat and lie alike. Null tells the
  // caller to draw them separately, as also when the mask has no SMask or the picture has one
  // already.
  const bool are_together = picture.mode == mask.mode && picture.port.IsEqual(mask.port) &&
                            picture.placement == mask.placement && picture.transform == mask.transform;
  SDF::Obj* const transparency = mask.xobject->FindObj("SMask");
  if (!are_together || !transparency || picture.xobject->FindObj("SMask")) return nullptr;
  SDF::Obj*& combined = m_combined_images[{picture.xobject, mask.xobject}];
  if (!combined) {
    // Copies the stored data along with the entries that describe it. The picture itself isn't
    // changed, as it may be drawn elsewhere without the mask. Length is left out because the new
    // stream has its own.
    const auto stream = picture.xobject->GetRawStream(false);
    std::vector<std::uint8_t> data;
    Filters::FilterReader(*stream).ReadAll(data);
    combined = m_doc.CreateIndirectStream(data);
    for (auto entry = picture.xobject->DictBegin(); entry != picture.xobject->DictEnd(); ++entry) {
      if (!SDF::IsNamed(&entry.Key(), "Length")) SDF::PutValue(*combined, entry.Key(), entry.Value());
    }
    SDF::PutValue(*combined, "SMask", transparency);
  }
  return combined;
}

PDF::PatternColor TileBrushes::CreatePattern(const Tile& tile, const PDF::Rect& box,
                                             const Matrix2D& to_base) {
  const double width = WidthOf(tile.port), height = HeightOf(tile.port);
  const bool flips_x = tile.FlipsX(), flips_y = tile.FlipsY();
  // The cell starts at the corner of the first tile.
  Matrix2D matrix = to_base * tile.transform * Matrix2D(1, 0, 0, 1, tile.port.x1, tile.port.y1);
  // Moves the port's corner to 0, 0, where the cell begins.
  const Matrix2D placement = Matrix2D(1, 0, 0, 1, -tile.port.x1, -tile.port.y1) * tile.placement;
  // A flipped direction repeats only after two tiles, so the cell holds the plain and the mirrored
  // one.
  double x_step = flips_x ? 2 * width : width, y_step = flips_y ? 2 * height : height;
  const double cell_width = x_step, cell_height = y_step;
  if (tile.mode == xps::e_no_tile) {
    // So far apart that the second one can't be seen.
    PDF::Rect reach = box.Transform(tile.transform.Inverse());
    // The box and the tile together are the farthest that anything can be seen, and twice that is
    // added to each step.
    reach.Unite(tile.port);
    x_step += 2 * WidthOf(reach);
    y_step += 2 * HeightOf(reach);
  } else {
    // All shifts by whole steps are the same pattern.
    const Common::Point origin = matrix.Inverse() * Common::Point();
    // With a step of 100 and an origin at 250 the matrix moves by 2 steps, so equal patterns that
    // began whole steps apart get the same key.
    const double columns = std::floor(origin.x / x_step + 1e-4), rows = std::floor(origin.y / y_step + 1e-4);
    if (std::isfinite(columns) && std::isfinite(rows))
      matrix *= Matrix2D(1, 0, 0, 1, columns * x_step, rows * y_step);
  }

  PDF::ContentOutput content;
  for (int copy = 0; copy < 4; ++copy) {
    // Bit 0 mirrors x and bit 1 mirrors y: copy 3 does both and needs both flips.
    const bool mirrors_x = copy & 1, mirrors_y = copy & 2;
    if ((mirrors_x && !flips_x) || (mirrors_y && !flips_y)) continue;
    content.WriteOperator("q");
    // The mirror image goes to the other half of the cell: with a width of 20, x = 0 goes to 40
    // and 20 stays.
    if (copy != 0)
      content.WriteOperator(Matrix2D(mirrors_x ? -1 : 1, 0, 0, mirrors_y ? -1 : 1, mirrors_x ? 2 * width : 0,
                                     mirrors_y ? 2 * height : 0),
                            "cm");
    // In a flipped cell, what sticks out of the port would cover the neighbouring copy. A single
    // copy is cut by the BBox already. The clip has to come before the placement, as it is in the
    // cell's units.
    if (!tile.fits_port && (flips_x || flips_y)) {
      content.WriteOperator({0, 0, width, height}, "re");
      content.WriteOperator("W n");
    }
    content.WriteOperator(placement, "cm");
    content.WriteOperator("/X0 Do");
    content.WriteOperator("Q");
  }

  const std::span<const std::uint8_t> bytes = content.GetData();
  PDF::ContentOutput numbers;
  // The key is the content, matrix, steps and object number as written, so patterns that differ in
  // the digits lost by writing are one.
  numbers.WriteOperator(matrix, "");
  numbers.WriteOperator({x_step, y_step, static_cast<double>(tile.xobject->GetObjNum())}, "");
  const std::span<const std::uint8_t> more = numbers.GetData();
  std::string key(bytes.begin(), bytes.end());
  key.append(more.begin(), more.end());
  SDF::Obj*& pattern = m_patterns[key];
  if (!pattern) {
    pattern = m_doc.CreateIndirectStream(bytes);
    // The name has to match the one that the content draws with Do.
    SDF::PutValue(*pattern->PutDict("Resources")->PutDict("XObject"), "X0", tile.xobject);
    pattern->PutName("Type", "Pattern");
    pattern->PutNumber("PatternType", 1);
    pattern->PutNumber("PaintType", 1);
    pattern->PutNumber("TilingType", 1);
    // The box is the cell and not the step, so that the wide steps of a brush without tiling leave
    // empty space between the copies.
    pattern->PutRect("BBox", 0, 0, cell_width, cell_height);
    pattern->PutNumber("XStep", x_step);
    pattern->PutNumber("YStep", y_step);
    pattern->PutMatrix("Matrix", matrix);
  }
  return PDF::PatternColor(pattern);
}

}  // namespace flx::XPSImport
