#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "Common/Memory/AlignedBuffer.h"
#include "PDF/Image/ImageBase.h"

namespace flx::PDF {
class CachedImageHandle;
class ILevelFile;
struct ImageSource;

// What the renderer knows of an image: how its decoded pixels are laid out, and which of its mip levels are
// kept. Level 0 is the whole image, each further level has half the width and height.
//
// The kept levels follow one another in memory that somebody else owns. Their rows start at multiples of 16
// bytes and have a byte for each channel, but level 0 of an image of one bit keeps its bits. Whoever fills or
// reads the levels holds the mutex, which copies of the record share.
class CachedImage {
public:
  enum Flags : std::uint32_t {
    e_gray = 0x1,
    e_one_bit = 0x2,
    e_indexed = 0x4,
    // /Mask makes some colours transparent, which takes an alpha channel.
    e_color_key = 0x8,
    e_has_mask = 0x10,
    e_has_soft_mask = 0x20,
    e_image_mask = 0x40,
    e_soft_mask = 0x80,
    // Spot colours have channels of their own.
    e_keep_spots = 0x100,
    e_interpolate = 0x200,
    // All kept levels are there, and the source is gone.
    e_complete = 0x400,
    e_paints_nothing = 0x1000,
    // The soft mask is a channel of the image's JPEG 2000 data.
    e_opacity_in_data = 0x2000,
  };
  enum PixelFormat : int {
    e_unsupported = -128,
    e_none = 0,
    e_gray_bytes = 1,
    e_rgb = 2,
    e_rgba = 3,
    e_bgr = 4,
    e_bgra = 5,
    e_cmyk = 8,
    e_cmyka = 9,
    e_spots = 16,
    e_spots_alpha = 17,
    e_one_channel = 32,
  };
  // The lowest and the highest level to keep.
  using LevelRange = std::pair<std::uint32_t, std::uint32_t>;

  // Some rows of a level.
  struct LevelView {
    std::uint32_t row_count = 0;
    std::uint32_t width = 0;
    std::uint32_t channels = 0;
    std::int32_t depth = 8;
    std::uint64_t stride = 0;
    // Null when the level isn't kept or isn't in memory.
    std::uint8_t* data = nullptr;
    // Maps pixels of these rows.
    Common::Matrix2D matrix;
    std::uint32_t level = 0;
    std::uint32_t first_row = 0;
    std::uint32_t level_height = 0;
    // For callers to set.
    std::int32_t pixel_format = e_unsupported;
  };

  // Empty, to be filled from elsewhere.
  CachedImage();
  // The image itself, or its soft mask or stencil mask. The target has this many colour channels.
  CachedImage(const ImageBase& source, std::uint32_t out_comp_num, bool is_child_mask = false,
              bool keep_spots = false);
  // Whether there is a soft mask or stencil mask for the constructor.
  static bool HasChildMask(const ImageBase& source);
  // A black pixel that needs no source. The handle holds its lock.
  static CachedImageHandle CreatePlaceholder(std::uint32_t out_comp_num);

  PixelFormat GetPixelFormat() const;
  // Turns decoded samples into rows of the pixel format; null for one that isn't supported. The bits replace
  // those of the source unless they are 0.
  std::unique_ptr<Filters::Filter> CreateConverter(std::unique_ptr<Filters::Filter> data,
                                                   std::uint32_t bits_per_comp = 0) const;
  std::unique_ptr<Filters::Filter> CreateConverter(PixelFormat format, std::unique_ptr<Filters::Filter> data,
                                                   std::uint32_t bits_per_comp = 0) const;
  // For some columns of the image, or a reduction of it.
  std::unique_ptr<Filters::Filter> CreateConverter(std::unique_ptr<Filters::Filter> data, int width,
                                                   int height) const;

  // The levels worth keeping; those above the first would take more than 100 MiB.
  LevelRange ChooseMipLevels(const Common::Matrix2D& matrix) const;
  // Only what is needed when the matrix maps the image to the device, and the level below.
  LevelRange ChooseMipLevelsForMatrix(const Common::Matrix2D& matrix) const;
  // The rows between two positions in level 0.
  LevelView GetLevel(std::uint32_t level, double first, double end, const Common::Matrix2D& matrix) const;
  // The bytes of as many rows of level 0; 0 means all.
  std::uint64_t GetLevelSize(std::uint32_t level, std::uint64_t rows = 0) const;
  // From the first kept level to a row of this one, given in level 0.
  std::uint64_t GetMipLevelsSize(std::uint32_t level, std::uint64_t row) const;
  std::uint64_t GetTotalSize() const;

  // What the bits 0 and 1 of a one-bit image stand for; of a mask, how much they cover.
  std::array<std::uint8_t, 2> GetBitGrays() const;
  // The bytes that each byte of a one-bit image expands to, twice.
  AlignedBuffer<64> GetMaskGrayLevels() const;
  // The length of a sample on the device.
  double GetSampleDeviceSize(const Common::Matrix2D& matrix) const;

  // The decoded samples from their start, for one reading; null when they can't be had again.
  std::shared_ptr<Filters::Filter> TakeImageData();
  // For a second reading, until the image is complete.
  void ReopenImageData();
  void ReleaseSources();
  // For records whose source was released.
  void RestoreColorSpace(const ImageBase& source);
  bool HasStorage() const { return m_pixels || mp_level_file; }
  bool HasFlag(std::uint32_t flags) const { return (m_flags & flags) != 0; }
  void SetErrorMessage(std::string message) { m_label = std::move(message); }

  ColorSpace m_cs;
  ColorSpace::Type m_cs_type = ColorSpace::e_device_gray;
  // The kept levels are in one of these, or nowhere yet. Not owned.
  std::uint8_t* m_pixels = nullptr;
  ILevelFile* mp_level_file = nullptr;
  SDF::Obj* m_image_obj = nullptr;
  std::uint32_t m_comp_num = 0;
  std::uint32_t m_out_comp_num = 0;
  std::uint32_t m_spot_num = 0;
  std::uint32_t m_raw_bits_per_comp = 0;
  std::uint32_t m_width = 0, m_height = 0;
  // The rows of level 0 that the data had, as far as they were read. The levels hold nothing below them.
  std::uint32_t m_valid_rows = 0;
  std::uint32_t m_flags = 0;
  std::string m_label;
  // In each pixel of the kept levels.
  std::uint32_t m_channels = 0;
  SDF::Obj* m_decode = nullptr;
  SDF::Obj* m_color_key = nullptr;
  std::shared_ptr<Filters::Filter> m_data, m_data2;
  // For the owner of the record.
  std::uint64_t m_owner_word = 0;
  std::uint32_t m_first_level = 0, m_last_level = 0;
  std::shared_ptr<std::mutex> m_mutex;

private:
  void Init(const ImageBase& source);
  std::unique_ptr<Filters::Filter> OpenData(const ImageBase& source) const;
  void AdoptDecoderLayout();
  void SetColorFlags();
  void SetMaskFlags(const ImageBase& source);
  std::uint32_t GetSpotColorantCount() const;
  std::uint32_t CountChannels() const;
  std::unique_ptr<Filters::Filter> CreateConverter(PixelFormat format, ImageSource source) const;
  std::uint64_t GetRowSize(std::uint32_t level) const;
};

// What a drawing needs of a record that a cache keeps.
struct CachedImageRequest {
  // As for the constructor.
  std::uint32_t out_comp_num;
  bool keep_spots;
  // The levels that the drawing reads, given a record that has pixels.
  std::function<CachedImage::LevelRange(const CachedImage&)> choose_levels;
};

// A record and the lock on it. The record may be its own or somebody else's.
class CachedImageHandle {
public:
  CachedImageHandle() = default;
  explicit CachedImageHandle(std::unique_ptr<CachedImage> image);
  // The owner, if any, keeps the record and its levels alive.
  explicit CachedImageHandle(CachedImage& image, std::shared_ptr<const void> owner = nullptr);

  CachedImage* Get() const { return mp_image; }
  CachedImage* operator->() const { return mp_image; }
  void Unlock();

private:
  CachedImage* mp_image = nullptr;
  std::shared_ptr<const void> mp_owner;
  std::shared_ptr<std::mutex> m_mutex;
  std::unique_lock<std::mutex> m_lock;
};

// The length of a sample of an image that the quad shows: corners (0, 0), (1, 0), (1, 1) and (0, 1).
double GetQuadSampleSize(const std::array<Common::Point, 4>& quad, double width, double height);
// Maps columns and rows, counted from the top, instead of the unit square.
Common::Matrix2D GetImageSampleMatrix(double width, double height, const Common::Matrix2D& matrix);

}  // namespace flx::PDF
