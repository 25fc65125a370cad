/*
 * Keeps a stream's bytes in a vector. Readers share the mutex, while writing and resizing take it
 * alone, since growth may move the bytes. Failures to grow come out as E_OUTOFMEMORY.
 */
#include <cstring>
#include <mutex>
#include <new>
#include <shared_mutex>
#include <stdexcept>

#include <folivex/Runtime/Streams.h>

#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

namespace {

class MemoryStream final : public RandomAccessStream, private LiveObject {
public:
  explicit MemoryStream(String content_type) : m_content_type(std::move(content_type)) {}

  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    const std::shared_lock lock(m_mutex);
    // Comes before the subtraction, which would wrap around past the end. With 10 bytes, a read of
    // 5 at offset 8 gives 2.
    if (offset >= m_bytes.size()) return 0;
    const std::size_t count = std::min<std::size_t>(buffer.size(), m_bytes.size() - offset);
    if (count != 0) std::memcpy(buffer.data(), m_bytes.data() + offset, count);
    return count;
  }
  void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    // An empty write changes nothing, even past the end.
    if (bytes.empty()) return;
    const std::unique_lock lock(m_mutex);
    std::uint64_t end;
    // An end beyond 64 bits would wrap to a small number, skip the growth and write outside the
    // vector.
    if (__builtin_add_overflow(offset, bytes.size(), &end)) ThrowTooLarge();
    // A gap is filled with zeros: 5 bytes at offset 15 of a 10-byte stream make it 20 long, with
    // zeros from 10 to 14.
    if (end > m_bytes.size()) Resize(end);
    std::memcpy(m_bytes.data() + offset, bytes.data(), bytes.size());
  }
  bool CanWrite() override { return true; }
  std::uint64_t GetSize() override {
    const std::shared_lock lock(m_mutex);
    return m_bytes.size();
  }
  void SetSize(std::uint64_t size) override {
    const std::unique_lock lock(m_mutex);
    Resize(size);
  }
  String GetContentType() override { return m_content_type; }

private:
  [[noreturn]] static void ThrowTooLarge() {
    throw Exception(E_OUTOFMEMORY, "There is not enough memory for the stream");
  }
  // The caller holds the lock exclusively. When this throws, the old bytes and size remain.
  void Resize(std::uint64_t size) {
    try {
      m_bytes.resize(size);
    } catch (const std::bad_alloc&) {
      ThrowTooLarge();
    } catch (const std::length_error&) {
      ThrowTooLarge();
    }
  }

  const String m_content_type;
  std::shared_mutex m_mutex;
  std::vector<std::uint8_t> m_bytes;
};

struct MemoryStreamStatics final : InMemoryRandomAccessStream::Statics {
  Ref<IRandomAccessStream> New(const String& content_type) override {
    return Make<MemoryStream>(content_type);
  }
};
Registration<MemoryStreamStatics> memory_stream_registration;

}  // namespace

}  // namespace folivex::Internal
