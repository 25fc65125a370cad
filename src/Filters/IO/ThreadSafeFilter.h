#pragma once
#include <string>

#include "Filters/IO/BlockInputFilter.h"

namespace flx::Filters {

// Lets threads share a seekable filter that has only one position: each reads through an iterator of its own.
// Nobody else may use the base filter meanwhile. Memory and file filters don't need this.
class ThreadSafeFilter : public BlockInputFilter {
public:
  explicit ThreadSafeFilter(std::unique_ptr<Filter> base_filter);
  ~ThreadSafeFilter() override;

  const char* GetName() const override { return m_name.c_str(); }
  const UString& GetFilePath() const override { return m_base_filter->GetFilePath(); }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::unique_ptr<Filter> CreateInputIterator() override;
  virtual std::uint64_t GetBaseSize() const { return m_base_size; }
  // Only to ask what it is.
  const Filter& GetBaseFilter() const { return *m_base_filter; }

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  struct BaseMutex;

  ThreadSafeFilter(ThreadSafeFilter& origin);

  std::shared_ptr<Filter> m_base_filter;
  std::shared_ptr<BaseMutex> m_mutex;  // Held from the base filter's Seek to the end of the read.
  std::uint64_t m_base_size = 0;
  std::string m_name;
};

}  // namespace flx::Filters
