#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "PDF/Render/PDFAGG/Slices/ImageSliceInputFilter.h"
#include "PDF/Render/PDFAGG/Slices/SlicePlan.h"

namespace flx::PDF::parallel_pipeline {

// Delivers a box of an image row by row, reduced and in the pixel format of the record; pixels with alpha are
// premultiplied. It is a chain of filters, which reduces as early as the samples allow, so that few are
// converted.
class LevelReader {
public:
  struct Request {
    // Before reduction. It starts on whole bytes and whole reduced samples.
    IntBox box;
    Reduction reduction = {};
    // A level that the record keeps and that is no coarser; none to decode the image.
    std::optional<int> stored_level = {};
    // Level 0 of a one-bit image stays as it is.
    bool keeps_bits = false;
  };

  // The flag may be null.
  LevelReader(CachedImage& image, const Request& request, const std::atomic<bool>* cancel);

  // Null at the end. Valid until the next call.
  const std::uint8_t* Next() { return m_rows->Next(); }
  std::size_t GetRowSize() const { return m_rows->GetRowSize(); }
  // How many rows of the whole image have been there so far.
  int GetValidRows() const;
  // Empty unless reading failed.
  const std::string& GetError() const { return mp_input->GetError(); }

private:
  using RowFunction = std::function<void(const std::uint8_t* in, std::uint8_t* out)>;

  void Decode(int level, bool keeps_bits);
  void ReadStoredLevel(int level);
  void SetInput(std::shared_ptr<Filters::Filter> source, int level, int components, int bits);
  void ExpandBits(int level);
  void Convert(int level, bool can_reduce_samples);
  std::vector<std::uint8_t> GetBitPixels() const;
  void MixPixels(const std::vector<std::uint8_t>& pixels);
  void KeepFirstChannel();
  void ClearTransparentPixels();
  void RemoveMatte(const std::vector<std::uint8_t>& matte);
  void Reduce(const Reduction& reduction);
  void AddStage(int channels, RowFunction function);
  int GetWidth() const { return m_reduction.Apply(m_box).Width(); }
  std::uint64_t CountRowBytes() const;

  CachedImage& m_image;
  const IntBox m_box;
  const std::atomic<bool>* const mp_cancel;
  ImageSliceInputFilter* mp_input = nullptr;
  int m_input_level = 0;
  int m_max_rows;

  // The last filter, and what it delivers.
  std::unique_ptr<Filters::Filter> m_chain;
  Reduction m_reduction;
  int m_channels = 0, m_bits = 8;
  std::optional<WholeRowReader> m_rows;
};

}  // namespace flx::PDF::parallel_pipeline
