#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {

// A source or a target of bytes for the kit. FilterReader and FilterWriter do the reading and writing. A
// filter that was handed to a document belongs to that: it and its readers and writers then fail with
// RO_E_CLOSED.
class IFilter : public virtual IClosable {
public:
  // 1 for a MappedFile, 2 MemoryFilter, 4 InputStreamFilter, 5 OutputStreamFilter, 6
  // RandomAccessStreamFilter, and 0 for a GenericFilter.
  virtual std::int32_t GetType() = 0;
  // Copies all that is left to read.
  virtual void WriteToFile(const String& path, bool append) = 0;
  virtual void Close() = 0;
};

// A filter that the kit made, such as the data of a stream in a document.
class GenericFilter : public virtual IFilter {};

// Reads a file.
class MappedFile : public virtual IFilter {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.MappedFile";
    virtual Ref<MappedFile> New(const String& path) = 0;
  };
  static Ref<MappedFile> New(const String& path) { return Factory<Statics>().New(path); }

  // These two are "MappedFile".
  virtual String GetName() = 0;
  virtual String GetDecodeName() = 0;
  virtual String GetFilePath() = 0;
  virtual std::uint64_t GetFileSize() = 0;
};

// Bytes in memory, which can be read once they are written.
class MemoryFilter : public virtual IFilter {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.MemoryFilter";
    virtual Ref<MemoryFilter> New(std::uint32_t buffer_size, bool is_input) = 0;
  };
  // One for input has exactly that many bytes, zeros at first. One for output grows.
  static Ref<MemoryFilter> New(std::uint32_t buffer_size, bool is_input) {
    return Factory<Statics>().New(buffer_size, is_input);
  }

  // Starts anew. A filter for output is empty then.
  virtual void Reset() = 0;
  // From now on, what was written is read.
  virtual void SetAsInputFilter() = 0;
};

// Reads a stream from its position on.
class InputStreamFilter : public virtual IFilter {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.InputStreamFilter";
    virtual Ref<InputStreamFilter> New(const Ref<IInputStream>& stream) = 0;
  };
  static Ref<InputStreamFilter> New(const Ref<IInputStream>& stream) {
    return Factory<Statics>().New(stream);
  }
};

// Writes to a stream. What was written reaches that with Flush at the latest.
class OutputStreamFilter : public virtual IFilter {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.OutputStreamFilter";
    virtual Ref<OutputStreamFilter> New(const Ref<IOutputStream>& stream) = 0;
  };
  static Ref<OutputStreamFilter> New(const Ref<IOutputStream>& stream) {
    return Factory<Statics>().New(stream);
  }
};

// A stream with positions. Writes when the stream can be written, and reads only when it can't.
class RandomAccessStreamFilter : public virtual IFilter {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.RandomAccessStreamFilter";
    virtual Ref<RandomAccessStreamFilter> New(const Ref<IRandomAccessStream>& stream) = 0;
  };
  static Ref<RandomAccessStreamFilter> New(const Ref<IRandomAccessStream>& stream) {
    return Factory<Statics>().New(stream);
  }

  // Of the stream.
  virtual std::uint64_t GetSize() = 0;
};

// What readers and writers have in common.
class IFilterCursor : public virtual IClosable {
public:
  // The bytes read or written since the start or the last Seek, as far as 32 bits go.
  virtual std::uint32_t Count() = 0;
  // The origin is 0 for the start, 1 for the position and 2 for the end.
  virtual void Seek(std::int64_t offset, std::int32_t origin) = 0;
  virtual std::int64_t Tell() = 0;
  virtual void Flush() = 0;
  // Also flushes the filters that this one writes to.
  virtual void FlushAll() = 0;
  // Doesn't flush.
  virtual void Close() = 0;
};

// Reads bytes from a filter.
class FilterReader : public virtual IFilterCursor {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.FilterReader";
    virtual Ref<FilterReader> New(const Ref<IFilter>& filter) = 0;
  };
  static Ref<FilterReader> New(const Ref<IFilter>& filter) { return Factory<Statics>().New(filter); }

  // The next byte, -1 at the end.
  virtual std::int32_t Get() = 0;
  // The same without moving on.
  virtual std::int32_t Peek() = 0;
  // Returns the number of bytes, which is smaller only at the end.
  virtual std::uint32_t Read(std::span<std::uint8_t> buffer) = 0;
  // At most that many bytes.
  virtual Ref<Buffer> ReadBuffer(std::uint32_t count) = 0;
};

// Writes bytes, texts and numbers to a filter:
//   const auto memory = MemoryFilter::New(0, false);
//   const auto writer = FilterWriter::New(memory);
//   writer->WriteString("0 0 100 100 re f");
//   writer->Flush();
class FilterWriter : public virtual IFilterCursor {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Filters.FilterWriter";
    virtual Ref<FilterWriter> New(const Ref<IFilter>& filter) = 0;
  };
  static Ref<FilterWriter> New(const Ref<IFilter>& filter) { return Factory<Statics>().New(filter); }

  virtual void WriteUChar(std::uint8_t byte) = 0;
  // Numbers as text.
  virtual void WriteInt(std::int32_t value) = 0;
  virtual void WriteInt64(std::int64_t value) = 0;
  // Numbers as bytes, the lowest first.
  virtual void WriteUInt32LE(std::uint32_t value) = 0;
  virtual void WriteUInt64LE(std::uint64_t value) = 0;
  // What isn't ASCII becomes "\U" and four digits.
  virtual void WriteString(const String& text) = 0;
  // The same with a carriage return behind it.
  virtual void WriteLine(const String& text) = 0;
  virtual std::uint32_t WriteBuffer(std::span<const std::uint8_t> bytes) = 0;
  // All that is left to read.
  virtual void WriteFilter(const Ref<FilterReader>& reader) = 0;
};

}  // namespace folivex::Filters
