#pragma once
#include <memory>
#include <utility>

#include <folivex/Runtime/Streams.h>

#include "Common/Text/UString.h"
#include "Filters/IO/BlockInputFilter.h"

namespace folivex::Internal {

// Reads an app's stream from its start, with a position of its own.
class StreamReader final : public flx::Filters::BlockInputFilter {
public:
  static constexpr const char* s_name = "IRandomAccessStreamFilter";
  // The path is only a name for the document.
  explicit StreamReader(Ref<IRandomAccessStream> stream, flx::UString path = {})
      : m_stream(std::move(stream)), m_path(std::move(path)) {}

  const char* GetName() const override { return s_name; }
  const flx::UString& GetFilePath() const override { return m_path; }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::unique_ptr<Filter> CreateInputIterator() override;
  const Ref<IRandomAccessStream>& GetStream() const { return m_stream; }

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  const Ref<IRandomAccessStream> m_stream;
  const flx::UString m_path;
};

// Reads a stream that only goes on.
class SequentialReader final : public flx::Filters::BufFilter {
public:
  explicit SequentialReader(Ref<IInputStream> stream, flx::UString path = {});

  const char* GetName() const override { return "IInputStreamFilter"; }
  const flx::UString& GetFilePath() const override { return m_path; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  const Ref<IInputStream> m_stream;
  const flx::UString m_path;
};

// Writes to either kind of stream. What is left in the buffer at the end is lost without a Flush.
class StreamWriter final : public flx::Filters::BufFilter {
public:
  explicit StreamWriter(Ref<IOutputStream> stream);
  StreamWriter(Ref<IRandomAccessStream> stream, std::uint64_t offset);

  const char* GetName() const override {
    return m_random_access ? StreamReader::s_name : "IOutputStreamFilter";
  }
  void Flush() override;
  // Drops what the stream has behind the position, if it can.
  void Truncate();
  void MoveToEnd();
  bool CanSeek() const override { return m_random_access != nullptr; }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  // Those who write documents need it, so a sequential stream counts too.
  std::uint64_t Tell() const override { return m_offset + GetBufferedSize(); }
  std::uint64_t Process() override;
  // The stream whose bytes this replaces from the first one on. Null when it stands elsewhere, or can't know.
  Ref<IRandomAccessStream> FindReplacedStream() const;

private:
  std::uint64_t GetBufferedSize() const { return static_cast<std::uint64_t>(mp_position - mp_buf_begin); }
  void Drain();
  // An output stream mostly is a place in one of these.
  Ref<IRandomAccessStream> FindTarget() const;
  std::uint64_t GetPlace(IRandomAccessStream& target) const;

  const Ref<IOutputStream> m_stream;
  // The same, when this may seek in it.
  const Ref<IRandomAccessStream> m_random_access;
  // Where the buffer goes.
  std::uint64_t m_offset = 0;
};

}  // namespace folivex::Internal
