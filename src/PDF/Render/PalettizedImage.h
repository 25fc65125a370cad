#pragma once
#include <cstdint>
#include <vector>

namespace flx::PDF {

// A picture reduced to at most 256 colours. One that has no more keeps them all; otherwise large flat areas,
// such as the paper, keep theirs, and only the rest is dithered.
class PalettizedImage {
public:
  struct Color {
    std::uint8_t red, green, blue;
  };

  // Pixels are red, green, blue and a byte that is ignored; rows have no padding.
  void Quantize(const std::uint8_t* pixels, int width, int height);

  const std::vector<Color>& GetPalette() const { return m_palette; }
  // A byte for each pixel.
  const std::vector<std::uint8_t>& GetIndices() const { return m_indices; }
  int GetWidth() const { return m_width; }
  int GetHeight() const { return m_height; }
  int GetStride() const { return m_width; }

private:
  std::vector<Color> m_palette;
  std::vector<std::uint8_t> m_indices;
  int m_width = 0, m_height = 0;
};

}  // namespace flx::PDF
