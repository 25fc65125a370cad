#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/String.h>

namespace folivex {

// Bytes that come one after the other. Apps may implement this and all the other streams: their members wait,
// and throw an Exception when they fail.
class IInputStream : public virtual Object {
public:
  // Waits until there are some bytes, and returns their number: 0 at the end.
  virtual std::size_t Read(std::span<std::uint8_t> buffer) = 0;
  // That many bytes, or all up to the end. The stream must not be used meanwhile.
  Ref<IAsyncOperation<Ref<Buffer>>> ReadAsync(std::size_t count);
};

// Takes bytes one after the other.
class IOutputStream : public virtual Object {
public:
  // Writes all.
  virtual void Write(std::span<const std::uint8_t> bytes) = 0;
  // Passes on what was kept back.
  virtual void Flush() = 0;
  // The stream and the buffer must not be used meanwhile.
  Ref<IAsyncAction> WriteAsync(const Ref<Buffer>& bytes);
  Ref<IAsyncAction> FlushAsync();
};

// A stream with a size and a position. Derive from RandomAccessStream to write one.
class IRandomAccessStream : public virtual IInputStream, public virtual IOutputStream {
public:
  // These two may be called from several threads at once, and leave the position alone.
  virtual std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) = 0;
  virtual void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) = 0;

  virtual bool CanWrite() = 0;
  virtual std::uint64_t GetSize() = 0;
  virtual void SetSize(std::uint64_t size) = 0;
  virtual std::uint64_t GetPosition() = 0;
  virtual void Seek(std::uint64_t position) = 0;
  // Streams over the same bytes with positions of their own.
  virtual Ref<IRandomAccessStream> CloneStream() = 0;
  virtual Ref<IInputStream> GetInputStreamAt(std::uint64_t position) = 0;
  virtual Ref<IOutputStream> GetOutputStreamAt(std::uint64_t position) = 0;
  // As in "application/pdf"; mostly empty.
  virtual String GetContentType() = 0;
};

// All that a stream needs besides ReadAt and GetSize; to be writable, it also overrides WriteAt, SetSize and
// CanWrite.
class RandomAccessStream : public virtual IRandomAccessStream {
public:
  void WriteAt(std::uint64_t, std::span<const std::uint8_t>) override { ThrowReadOnly(); }
  bool CanWrite() override { return false; }
  void SetSize(std::uint64_t) override { ThrowReadOnly(); }
  void Flush() override {}
  String GetContentType() override { return {}; }

  std::size_t Read(std::span<std::uint8_t> buffer) override {
    const std::size_t count = ReadAt(m_position, buffer);
    m_position += count;
    return count;
  }
  void Write(std::span<const std::uint8_t> bytes) override {
    WriteAt(m_position, bytes);
    m_position += bytes.size();
  }
  std::uint64_t GetPosition() override { return m_position; }
  void Seek(std::uint64_t position) override { m_position = position; }
  Ref<IRandomAccessStream> CloneStream() override;
  Ref<IInputStream> GetInputStreamAt(std::uint64_t position) override;
  Ref<IOutputStream> GetOutputStreamAt(std::uint64_t position) override;

private:
  [[noreturn]] static void ThrowReadOnly() { throw Exception(E_ACCESSDENIED, "The stream is read-only"); }

  std::uint64_t m_position = 0;
};

// Another position in a stream.
class PositionedStream final : public RandomAccessStream {
public:
  PositionedStream(Ref<IRandomAccessStream> stream, std::uint64_t position) : m_stream(std::move(stream)) {
    Seek(position);
  }

  const Ref<IRandomAccessStream>& GetStream() const { return m_stream; }

  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    return m_stream->ReadAt(offset, buffer);
  }
  void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    m_stream->WriteAt(offset, bytes);
  }
  bool CanWrite() override { return m_stream->CanWrite(); }
  std::uint64_t GetSize() override { return m_stream->GetSize(); }
  void SetSize(std::uint64_t size) override { m_stream->SetSize(size); }
  void Flush() override { m_stream->Flush(); }

private:
  Ref<IRandomAccessStream> m_stream;
};

// A writable stream that keeps its bytes in memory.
class InMemoryRandomAccessStream {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.InMemoryRandomAccessStream";
    virtual Ref<IRandomAccessStream> New(const String& content_type) = 0;
  };
  static Ref<IRandomAccessStream> New(const String& content_type = {}) {
    return Factory<Statics>().New(content_type);
  }
};

inline Ref<IAsyncOperation<Ref<Buffer>>> IInputStream::ReadAsync(std::size_t count) {
  return RunAsync([self = RefTo(this), count] {
    constexpr std::size_t smallest_step = 1 << 16;
    std::vector<std::uint8_t> bytes;
    while (bytes.size() < count) {
      // The count may be far beyond what there is.
      const std::size_t old_size = bytes.size();
      bytes.resize(old_size + std::min(count - old_size, std::max(old_size, smallest_step)));
      const std::size_t read = self->Read(std::span(bytes).subspan(old_size));
      bytes.resize(old_size + read);
      if (read == 0) break;
    }
    return Make<Buffer>(std::move(bytes));
  });
}

inline Ref<IAsyncAction> IOutputStream::WriteAsync(const Ref<Buffer>& bytes) {
  return RunAsync([self = RefTo(this), bytes] { self->Write(bytes->GetBytes()); });
}

inline Ref<IAsyncAction> IOutputStream::FlushAsync() {
  return RunAsync([self = RefTo(this)] { self->Flush(); });
}

inline Ref<IRandomAccessStream> RandomAccessStream::CloneStream() {
  return Make<PositionedStream>(RefTo(this), 0);
}

inline Ref<IInputStream> RandomAccessStream::GetInputStreamAt(std::uint64_t position) {
  return Make<PositionedStream>(RefTo(this), position);
}

inline Ref<IOutputStream> RandomAccessStream::GetOutputStreamAt(std::uint64_t position) {
  return Make<PositionedStream>(RefTo(this), position);
}

}  // namespace folivex
