#pragma once
#include <memory>
#include <string>

#include "Filters/IO/MemoryFilter.h"
#include "PDF/Download/DownloadContext.h"

namespace flx::PDF::Download {

// A position in a file that is being downloaded. A read waits for its bytes, and throws when the download has
// halted without them. The bytes live as long as any reader does.
class DownloadReader : public Filters::MemoryFilter {
public:
  DownloadContext& GetContext() const { return *mp_context; }
  // For those who must halt a download that another thread may be destroying.
  std::weak_ptr<DownloadContext> ShareContext() const { return mp_context; }

  std::uint64_t SetStreamLength(std::uint64_t length) override;
  // Asks for the chunk there, without waiting for it.
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::uint64_t Process() override;
  void ResetBuffer() override;

protected:
  explicit DownloadReader(std::shared_ptr<DownloadContext> context);
  // For failures, which apps see.
  virtual const char* GetSeekName() const = 0;
  void MoveTo(std::uint64_t offset);

  const std::shared_ptr<DownloadContext> mp_context;

private:
  // Where the stream length ends the data.
  std::uint64_t m_end = 0;
};

// Starts at the end of the file.
class DownloadIterator final : public DownloadReader {
public:
  explicit DownloadIterator(std::shared_ptr<DownloadContext> context);

  const char* GetName() const override { return "DownloadIterator"; }
  // Refused.
  std::unique_ptr<Filter> CreateInputIterator() override;

private:
  const char* GetSeekName() const override { return "flx::PDF::Download::DownloadIterator::Seek"; }
};

// An input filter over a file whose chunks arrive in any order. It fetches what its readers need; the
// observer decides what else to ask for, and without one the rest follows in order.
class Downloader : public DownloadReader {
public:
  // With disk caching, a cache path keeps the chunks for the next download of this file. It may be empty.
  Downloader(std::uint64_t file_length, std::unique_ptr<IRangeFetcher> fetcher, const std::string& cache_path,
             DownloadContext::Observer observer = {});
  ~Downloader() override;

  const char* GetName() const override { return "Downloader"; }
  std::unique_ptr<Filter> CreateInputIterator() override;

private:
  const char* GetSeekName() const override { return "flx::PDF::Download::Downloader::Seek"; }
};

}  // namespace flx::PDF::Download
