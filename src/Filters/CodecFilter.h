#pragma once
#include <memory>
#include <utility>

#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"

namespace flx::Filters {

// The base of the codecs that read or write their attached filter byte by byte. It may come later than they
// do.
template <class ReaderOrWriter>
class CodecFilter : public BufFilter {
public:
  void AttachFilter(std::unique_ptr<Filter> attached) override {
    m_attached_stream = Over(attached.get());
    BufFilter::AttachFilter(std::move(attached));
  }
  std::unique_ptr<Filter> ReleaseAttachedFilter() override {
    if (m_attached_stream.GetFilter()) m_attached_stream.ConsumeWindow();
    m_attached_stream = {};
    return BufFilter::ReleaseAttachedFilter();
  }
  void Flush() override { m_attached_stream.Flush(); }

protected:
  CodecFilter(std::unique_ptr<Filter> attached, std::uint64_t buf_size, bool is_input)
      : BufFilter(std::move(attached), buf_size, is_input), m_attached_stream(Over(GetAttachedFilter())) {}

  ReaderOrWriter m_attached_stream;

private:
  static ReaderOrWriter Over(Filter* filter) { return filter ? ReaderOrWriter(*filter) : ReaderOrWriter(); }
};

}  // namespace flx::Filters
