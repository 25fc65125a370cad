#pragma once
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "PDF/Download/ChunkStore.h"
#include "PDF/Download/RangeFetcher.h"

namespace flx::PDF::Download {

constexpr std::uint64_t s_chunk = ChunkStore::s_chunk_size;

// Bytes that don't compress, and that a content stream may hold in a comment.
inline std::string MakeNoise(std::size_t size, std::uint32_t seed = 1) {
  std::string noise(size, 0);
  for (char& c : noise) c = static_cast<char>(32 + ((seed = seed * 1664525 + 1013904223) >> 16) % 224);
  return noise;
}

// What a test shares with the threads of a download, and can wait for.
template <class Value>
class Watched {
public:
  template <class Change>
  void Update(Change change) {
    const std::lock_guard lock(m_mutex);
    change(m_value);
    m_changed.notify_all();
  }
  template <class Condition>
  Value Await(Condition condition, const std::stop_token& cancel = {}) {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, cancel, [&] { return condition(m_value); });
    return m_value;
  }
  Value Get() {
    return Await([](const Value&) { return true; });
  }

private:
  std::mutex m_mutex;
  std::condition_variable_any m_changed;
  Value m_value{};
};

// A file whose chunks a test can hold back.
class ServedFile {
public:
  using Rule = std::function<bool(std::uint64_t chunk)>;

  explicit ServedFile(std::string bytes) : m_bytes(std::move(bytes)) { ReleaseAll(); }

  const std::string& GetBytes() const { return m_bytes; }
  void Release(const Rule& may_pass) {
    m_rule.Update([&](Rule& rule) { rule = may_pass; });
  }
  void ReleaseAll() {
    Release([](std::uint64_t) { return true; });
  }
  // Notes the request, and waits until it may pass.
  void Admit(std::uint64_t offset, const std::stop_token& cancel = {}) {
    m_requests.Update([&](auto& chunks) { chunks.push_back(offset / s_chunk); });
    m_rule.Await([&](const Rule& may_pass) { return may_pass(offset / s_chunk); }, cancel);
  }
  // The chunks that were asked for, once there are so many.
  std::vector<std::uint64_t> AwaitRequests(std::size_t count = 0) {
    return m_requests.Await([&](const auto& chunks) { return chunks.size() >= count; });
  }
  // One without a network.
  std::unique_ptr<IRangeFetcher> MakeFetcher() { return std::make_unique<Fetcher>(*this); }

private:
  struct Fetcher final : IRangeFetcher {
    explicit Fetcher(ServedFile& served) : file(served) {}
    std::string Fetch(ByteRange range, const std::stop_token& cancel) override {
      file.Admit(range.offset, cancel);
      return cancel.stop_requested() ? "" : file.m_bytes.substr(range.offset, range.length);
    }
    ServedFile& file;
  };

  const std::string m_bytes;
  Watched<Rule> m_rule;
  Watched<std::vector<std::uint64_t>> m_requests;
};

}  // namespace flx::PDF::Download
