#pragma once
#include <memory>

#include "PDF/Render/PDFAGG/Slices/ImageSliceInputFilter.h"

namespace flx::PDF::parallel_pipeline {

// Makes one row of half the width of two rows, which may be the same. An odd last pixel stays by itself.
void HalveRows(const std::uint8_t* upper, const std::uint8_t* lower, int width, int channels,
               std::uint8_t* out);

// Halves rows of bytes in width, in height, or both.
class ImageSliceMipFilter final : public Filters::BufFilter {
public:
  ImageSliceMipFilter(std::unique_ptr<Filters::Filter> rows, int width, int channels, bool halves_width,
                      bool halves_height);

  const char* GetName() const override { return "ImageSliceMipFilter"; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  WholeRowReader m_rows;
  int m_width, m_channels;
  bool m_halves_width;
  // Null unless the height is halved.
  std::unique_ptr<std::uint8_t[]> m_upper;
};

}  // namespace flx::PDF::parallel_pipeline
