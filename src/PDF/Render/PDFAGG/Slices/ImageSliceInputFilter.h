#pragma once
#include <atomic>
#include <memory>
#include <span>
#include <string>

#include "Filters/Filter.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"

namespace flx::PDF::parallel_pipeline {

// Reads a filter in rows of one size, without a copy where its window holds a whole one.
class WholeRowReader {
public:
  // Throws BadAllocException for rows of more than 64 MiB. An unfinished last row is padded with the byte.
  WholeRowReader(Filters::Filter& source, std::uint64_t row_size, std::uint8_t padding = 0);

  // Null at the end. Valid until the next call.
  const std::uint8_t* Next();
  std::size_t GetRowSize() const { return m_row_size; }

private:
  Filters::Filter& m_source;
  std::size_t m_row_size;
  std::uint8_t m_padding;
  std::uint64_t m_lent_bytes = 0;
  std::unique_ptr<std::uint8_t[]> m_row;
};

// The first stage of the pipeline: delivers the rows of a box of an image's samples. Damaged data, a cancel,
// and more samples than any real image has just end them.
class ImageSliceInputFilter final : public Filters::BufFilter {
public:
  struct Layout {
    int width, components, bits_per_component;
  };

  // The box starts on a whole byte. The flag may be null.
  ImageSliceInputFilter(std::shared_ptr<Filters::Filter> source, const Layout& layout, const IntBox& box,
                        const std::atomic<bool>* cancel);

  const char* GetName() const override { return "ImageSliceInputFilter"; }
  void Flush() override {}
  std::uint64_t Process() override;

  // Those above the box too.
  int GetRowsRead() const { return m_rows_read; }
  // Empty unless reading failed.
  const std::string& GetError() const { return m_error; }

private:
  const std::uint8_t* ReadRow();

  std::shared_ptr<Filters::Filter> m_source_filter;
  WholeRowReader m_rows;
  IntBox m_box;
  std::size_t m_first_byte, m_end_byte;
  std::int64_t m_max_rows;
  const std::atomic<bool>* mp_cancel;
  int m_rows_read = 0;
  std::string m_error;
};

}  // namespace flx::PDF::parallel_pipeline
