#pragma once
#include <cstdint>

namespace flx::PDF {

// The inner loops of the Normal blend mode for one pixel layout. Each lays n source pixels, scaled by their
// covers, over n others, with the results of PixFmt::BlendPixel.
struct RowKernels {
  void (*solid_line)(std::uint8_t* pixels, int n, const std::uint8_t* color, std::uint8_t cover);
  void (*solid_span)(std::uint8_t* pixels, int n, const std::uint8_t* color, const std::uint8_t* covers);
  void (*color_line)(std::uint8_t* pixels, int n, const std::uint8_t* source, std::uint8_t cover);
  void (*color_span)(std::uint8_t* pixels, int n, const std::uint8_t* source, const std::uint8_t* covers);
};

// For pixels of 2, 4, 5 or 6 bytes.
const RowKernels& GetRowKernels(int pix_bytes);

// Lays n BGRA pixels over a premultiplied colour, in place.
void FillRowBehind(std::uint8_t* pixels, int n, const std::uint8_t* color);

// For rows of covers or alphas. The output may be an input.
void MultiplyRows(std::uint8_t* out, const std::uint8_t* a, const std::uint8_t* b, int n);
void ScaleRow(std::uint8_t* out, const std::uint8_t* row, std::uint8_t factor, int n);
void UniteRows(std::uint8_t* row, const std::uint8_t* other, int n);

}  // namespace flx::PDF
