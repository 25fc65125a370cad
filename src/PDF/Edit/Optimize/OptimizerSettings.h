#pragma once
#include <cstdint>

// Apps know these as Optimizer::ImageSettings and so on.
namespace flx::PDF::optimizer {

// For colour images, or for gray ones.
struct ImageSettings {
  enum CompressionMode : std::uint32_t { e_retain, e_flate, e_jpeg, e_jpeg2000, e_none };
  enum DownsampleMode : std::uint32_t { e_off, e_default };

  // An image with more is cut into slices, unless it is a mask or has one.
  std::uint64_t m_max_pixels = UINT64_MAX;
  // `e_retain` keeps JPEG, JPEG 2000 and Flate, and stores the rest uncompressed.
  CompressionMode m_compression_mode = e_retain;
  DownsampleMode m_downsample_mode = e_default;
  // Of JPEG, from 1 to 10.
  std::uint32_t m_quality = 5;
  // An image that is finer than the first wherever it is drawn is brought down to the second.
  double m_max_dpi = 225;
  double m_resample_dpi = 150;
  // Also images that keep their size are encoded anew. Not with `e_retain`.
  bool m_force_recompression = false;
  // The new image replaces the old one even if it is no smaller.
  bool m_force_changes = false;
};

// For images of one bit a pixel. Downsampling them drops thin lines.
struct MonoImageSettings {
  // JBIG2 is lossy: characters that look alike can be exchanged, the more so the lower the threshold.
  // With `e_lossless_jbig2`, images that are too fine keep their size, and are only coded anew.
  enum CompressionMode : std::uint32_t { e_jbig2, e_flate, e_none, e_lossless_jbig2 };
  enum DownsampleMode : std::uint32_t { e_off, e_default };

  std::uint64_t m_max_pixels = UINT64_MAX;
  CompressionMode m_compression_mode = e_jbig2;
  DownsampleMode m_downsample_mode = e_default;
  double m_max_dpi = 450;
  double m_resample_dpi = 300;
  double m_jbig2_threshold = 0.85;
  bool m_force_recompression = false;
  bool m_force_changes = false;
};

// Fonts that annotations or form fields can use stay as they are.
struct TextSettings {
  // Embedded fonts are cut down to the characters in use.
  bool m_subset_fonts = false;
  // The other fonts are embedded, as subsets.
  bool m_embed_fonts = false;
};

}  // namespace flx::PDF::optimizer
