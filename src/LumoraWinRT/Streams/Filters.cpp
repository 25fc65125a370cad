/*
 * Gives apps the core's filters, along with reader and writer cursors that move data through them,
 * and lets the rest of the kit convert between both sides. A filter object points to a
 * FilterOwner, which holds the core filter until Take moves it out and closes the app's object.
 * Cursors work directly on the core filter, and their calls pass through Do, which hands the
 * window back after the work. Whether a filter is for input or output decides what is allowed:
 * readers test it when they read, writers when they are made. The functions at the end are the way
 * in and out for other code.
 */
#include <folivex/Filters/Filters.h>

#include <algorithm>
#include <limits>
#include <string>
#include <vector>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Streams/StreamFilters.h"

namespace folivex::Internal {

namespace {

using CoreFilter = flx::Filters::Filter;

// What the Lifetime of a filter owns. Empty once the filter was handed over.
struct FilterOwner {
  explicit FilterOwner(std::unique_ptr<CoreFilter> core) : filter(std::move(core)) {}

  std::unique_ptr<CoreFilter> filter;
};

// How the kit reaches the core's filter, whatever the class.
class FilterAccess {
public:
  // The interface and FilterAccess are unrelated types, so this casts across to the other base of
  // FilterImpl. It finds nothing when an app passes an object of its own class that implements the
  // interface.
  static FilterAccess& Of(const Ref<Filters::IFilter>& filter) {
    auto* const access = dynamic_cast<FilterAccess*>(&*filter);
    if (!access) throw Exception(E_INVALIDARG, "The object wasn't made by this library");
    return *access;
  }
  virtual FilterOwner& GetOwner() = 0;
  // Moves the core filter to the caller and closes the app's object. Virtual because a filter that
  // depends on a document has to give a copy of its data instead.
  virtual std::unique_ptr<CoreFilter> Take() = 0;

protected:
  // Protected and not virtual, so that nobody can delete an object through this base.
  ~FilterAccess() = default;
};

// The common part of the filter classes. The number in the template is what GetType reports to the
// app, so changing it changes what apps see.
template <class Interface, std::int32_t type>
class FilterImpl : public Holder<Interface, FilterOwner*>, public FilterAccess {
public:
  using Base = Holder<Interface, FilterOwner*>;
  explicit FilterImpl(std::unique_ptr<CoreFilter> filter)
      : Base(std::make_unique<FilterOwner>(std::move(filter))) {}
  // For an owner that a Lifetime made elsewhere already keeps, as in Wrap. The other constructor
  // hands over an owner of its own.
  FilterImpl(FilterOwner* owner, LifetimePtr lifetime) : Base(owner, std::move(lifetime)) {}

  std::int32_t GetType() override {
    return this->Call([](FilterOwner&) { return type; });
  }
  void WriteToFile(const String& path, bool append) override {
    this->Call(
        [&](FilterOwner& owner) { NamingFile(path, [&] { owner.filter->WriteToFile(Use(path), append); }); });
  }
  void Close() override { this->Dispose(); }

  FilterOwner& GetOwner() override { return *Base::Of(*this); }
  // The core filter has to be moved out before Dispose, which would otherwise destroy it together
  // with its owner.
  std::unique_ptr<CoreFilter> Take() override {
    std::unique_ptr<CoreFilter> filter = std::move(GetOwner().filter);
    this->Dispose();
    return filter;
  }
};

// The data of a stream in a document, which end with that.
class GenericFilterImpl final : public FilterImpl<Filters::GenericFilter, 0> {
public:
  using FilterImpl::FilterImpl;
  // Whoever takes the filter may keep it longer than the document lives, so an input filter is
  // read out into memory and the copy is returned. The original is destroyed on return, after the
  // reader and writer that refer to it and to the copy.
  std::unique_ptr<CoreFilter> Take() override {
    std::unique_ptr<CoreFilter> filter = FilterImpl::Take();
    // An encoder has no data of its own.
    if (!filter->IsInputFilter()) return filter;
    // Starts empty and as an output filter, since the writer has to fill it first.
    auto copy = std::make_unique<flx::Filters::MemoryFilter>(0, false);
    flx::Filters::FilterReader reader(*filter);
    flx::Filters::FilterWriter writer(*copy);
    writer.WriteFilter(reader);
    // What the writer still holds must reach the copy before that is switched over to reading.
    writer.Flush();
    copy->SetAsInputFilter();
    return copy;
  }
};
// Registered without statics, as these objects are made by Wrap and not by the app.
Registration generic_filter_registration("folivex.Filters.GenericFilter");

// Needs no cast to the core's own class, because name, path and length can all be had through the
// base filter.
class MappedFileImpl final : public FilterImpl<Filters::MappedFile, 1> {
public:
  using FilterImpl::FilterImpl;
  String GetName() override {
    return Call([](FilterOwner& owner) { return owner.filter->GetName(); });
  }
  String GetDecodeName() override {
    return Call([](FilterOwner& owner) { return owner.filter->GetDecodeName(); });
  }
  String GetFilePath() override {
    return Call([](FilterOwner& owner) { return owner.filter->GetFilePath(); });
  }
  std::uint64_t GetFileSize() override {
    return Call([](FilterOwner& owner) {
      return static_cast<std::uint64_t>(flx::Filters::SeekableFilterLength(*owner.filter));
    });
  }
};
// The core filter is constructed inside NamingFile, so a failure to open the path passes through
// it.
struct MappedFileStatics final : Filters::MappedFile::Statics {
  Ref<Filters::MappedFile> New(const String& path) override {
    return Guard([&] {
      return Make<MappedFileImpl>(
          NamingFile(path, [&] { return std::make_unique<flx::Filters::MappedFile>(Use(path)); }));
    });
  }
};
Registration<MappedFileStatics> mapped_file_registration;

class MemoryFilterImpl final : public FilterImpl<Filters::MemoryFilter, 2> {
public:
  using FilterImpl::FilterImpl;
  void Reset() override {
    Call([](FilterOwner& owner) { GetMemory(owner).ResetBuffer(); });
  }
  // Does nothing for a filter that already is an input filter, so a repeated call leaves it as it
  // is.
  void SetAsInputFilter() override {
    Call([](FilterOwner& owner) {
      if (!owner.filter->IsInputFilter()) GetMemory(owner).SetAsInputFilter();
    });
  }

private:
  // The cast isn't checked at run time. It holds because New below makes these objects around a
  // core MemoryFilter, and any other place that makes one must do the same.
  static flx::Filters::MemoryFilter& GetMemory(FilterOwner& owner) {
    return static_cast<flx::Filters::MemoryFilter&>(*owner.filter);
  }
};
struct MemoryFilterStatics final : Filters::MemoryFilter::Statics {
  Ref<Filters::MemoryFilter> New(std::uint32_t buffer_size, bool is_input) override {
    return Guard([&] {
      auto filter = std::make_unique<flx::Filters::MemoryFilter>(buffer_size, is_input);
      // The app sees them before it writes any.
      if (is_input) std::fill_n(filter->Begin(), filter->Size(), std::uint8_t{0});
      return Make<MemoryFilterImpl>(std::move(filter));
    });
  }
};
Registration<MemoryFilterStatics> memory_filter_registration;

class InputStreamFilterImpl final : public FilterImpl<Filters::InputStreamFilter, 4> {
public:
  using FilterImpl::FilterImpl;
};
struct InputStreamFilterStatics final : Filters::InputStreamFilter::Statics {
  Ref<Filters::InputStreamFilter> New(const Ref<IInputStream>& stream) override {
    return Guard([&] {
      // Dereferenced before anything is built on it, so that whatever Ref does about a null stream
      // happens here and not at the first read.
      static_cast<void>(*stream);
      return Make<InputStreamFilterImpl>(std::make_unique<SequentialReader>(stream));
    });
  }
};
Registration<InputStreamFilterStatics> input_stream_filter_registration;

// The line and file in the exception are those of this helper, so the function name passed in is
// what tells which method refused.
[[noreturn]] void ThrowNoInput(const char* function) {
  throw flx::Common::Exception("IS_INPUT_FILTER", __LINE__, __FILE__, function,
                               "This method is not available for this type of Filter.");
}

// There is nothing to read back from an output stream, so writing its content to a file is refused
// whatever the arguments.
class OutputStreamFilterImpl final : public FilterImpl<Filters::OutputStreamFilter, 5> {
public:
  using FilterImpl::FilterImpl;
  void WriteToFile(const String&, bool) override {
    Call([](FilterOwner&) { ThrowNoInput("folivex::Filters::OutputStreamFilter::WriteToFile"); });
  }
};
struct OutputStreamFilterStatics final : Filters::OutputStreamFilter::Statics {
  Ref<Filters::OutputStreamFilter> New(const Ref<IOutputStream>& stream) override {
    return Guard([&] {
      static_cast<void>(*stream);
      return Make<OutputStreamFilterImpl>(std::make_unique<StreamWriter>(stream));
    });
  }
};
Registration<OutputStreamFilterStatics> output_stream_filter_registration;

// Reads or writes depending on what the stream allowed when the object was made. The stream is
// kept next to the core filter so that GetSize can ask it directly.
class RandomAccessStreamFilterImpl final : public FilterImpl<Filters::RandomAccessStreamFilter, 6> {
public:
  RandomAccessStreamFilterImpl(std::unique_ptr<CoreFilter> filter, Ref<IRandomAccessStream> stream)
      : FilterImpl(std::move(filter)), m_stream(std::move(stream)) {}
  void WriteToFile(const String& path, bool append) override {
    Call([&](FilterOwner& owner) {
      // Follows from the choice in New: a stream that can be written got a writer, which has no
      // input to copy to a file.
      if (!owner.filter->IsInputFilter())
        ThrowNoInput("folivex::Filters::RandomAccessStreamFilter::WriteToFile");
      NamingFile(path, [&] { owner.filter->WriteToFile(Use(path), append); });
    });
  }
  std::uint64_t GetSize() override {
    return Call([&](FilterOwner&) { return m_stream->GetSize(); });
  }

private:
  const Ref<IRandomAccessStream> m_stream;
};
struct RandomAccessStreamFilterStatics final : Filters::RandomAccessStreamFilter::Statics {
  Ref<Filters::RandomAccessStreamFilter> New(const Ref<IRandomAccessStream>& stream) override {
    return Guard([&] {
      std::unique_ptr<CoreFilter> filter;
      // Writing wins when a stream can do both, so a FilterReader over such a filter refuses to
      // read.
      if (stream->CanWrite()) {
        filter = std::make_unique<StreamWriter>(stream, 0);
      } else {
        filter = std::make_unique<StreamReader>(stream);
      }
      return Make<RandomAccessStreamFilterImpl>(std::move(filter), stream);
    });
  }
};
Registration<RandomAccessStreamFilterStatics> random_access_stream_filter_registration;

// Each call hands the window back, since others may use the filter before the next one.
template <class Interface, class Core>
class FilterCursorImpl : public Holder<Interface, Core*> {
public:
  using Base = Holder<Interface, Core*>;
  using Base::Base;

  // The app's count has 32 bits, so larger ones stop at the maximum: 5,000,000,000 is reported as
  // 4,294,967,295, where a plain cast would give 705,032,704.
  std::uint32_t Count() override {
    return Do([](Core& core) {
      constexpr std::uint64_t most = std::numeric_limits<std::uint32_t>::max();
      return static_cast<std::uint32_t>(std::min(core.Count(), most));
    });
  }
  // The numbers that apps pass as origin are those of the core's SeekOrigin, so the two must stay
  // in step.
  void Seek(std::int64_t offset, std::int32_t origin) override {
    Do([&](Core& core) { core.Seek(offset, static_cast<CoreFilter::SeekOrigin>(origin)); });
  }
  std::int64_t Tell() override {
    return Do([](Core& core) { return static_cast<std::int64_t>(core.Tell()); });
  }
  void Flush() override {
    Do([](Core& core) { core.Flush(); });
  }
  // Starts from the filter and flushes the chain, where Flush deals with the cursor alone.
  void FlushAll() override {
    Do([](Core& core) { flx::Filters::FlushFilterChain(*core.GetFilter()); });
  }
  void Close() override { this->Dispose(); }

protected:
  // Runs the function on the core cursor and then hands the window back. The result is stored
  // first, since it may depend on the window, and is returned by value. A void result can't be
  // stored, hence the two branches.
  template <class F>
  auto Do(F function) {
    return this->Call([&](Core& core) {
      if constexpr (std::is_void_v<decltype(function(core))>) {
        function(core);
        core.ConsumeWindow();
      } else {
        auto result = function(core);
        core.ConsumeWindow();
        return result;
      }
    });
  }
};

// Reading methods go through DoRead and its check. Those inherited from FilterCursorImpl, such as
// Tell and Seek, don't, and work on either sort of filter.
class FilterReaderImpl final : public FilterCursorImpl<Filters::FilterReader, flx::Filters::FilterReader> {
  using CoreReader = flx::Filters::FilterReader;

private:
  // The window of an output filter holds whatever the memory held before.
  static void CheckInput(const CoreReader& reader) {
    FLX_CHECK(reader.GetFilter()->IsInputFilter(), "Cannot read from an output filter.");
  }
  // Checks at each read and not just once, because a memory filter can become an input filter
  // after its reader was made.
  template <class F>
  auto DoRead(F function) {
    return Do([&](CoreReader& reader) {
      CheckInput(reader);
      return function(reader);
    });
  }

public:
  using FilterCursorImpl::FilterCursorImpl;

  std::int32_t Get() override {
    return DoRead([](CoreReader& reader) { return reader.Get(); });
  }
  std::int32_t Peek() override {
    return DoRead([](CoreReader& reader) { return reader.Peek(); });
  }
  std::uint32_t Read(std::span<std::uint8_t> buffer) override {
    // Keeps the number of bytes read within the 32 bits of the result. A larger buffer is filled
    // in part, and the app can call again for the rest.
    buffer = buffer.first(std::min<std::size_t>(buffer.size(), std::numeric_limits<std::uint32_t>::max()));
    return DoRead([&](CoreReader& reader) { return static_cast<std::uint32_t>(reader.Read(buffer)); });
  }
  // Grows the buffer as data arrive: by 65,536 bytes at first, then by doubling, and never past
  // the count. For 200,000 bytes the sizes are 65,536, 131,072 and 200,000. If there are just
  // 70,000, the second step reads 4,464 and the buffer is cut to 70,000. A count of 0 gives an
  // empty buffer without reading.
  Ref<Buffer> ReadBuffer(std::uint32_t count) override {
    return DoRead([&](CoreReader& reader) {
      constexpr std::size_t smallest_step = 1 << 16;
      std::vector<std::uint8_t> bytes;
      while (bytes.size() < count) {
        // The count may be far beyond what there is.
        const std::size_t old_size = bytes.size();
        bytes.resize(old_size + std::min(count - old_size, std::max(old_size, smallest_step)));
        const std::size_t read = reader.Read(std::span(bytes).subspan(old_size));
        // A full step means that there may be more. A short one is taken as the end, and the
        // unfilled tail has to go, or the app would get zeros as data.
        if (old_size + read == bytes.size()) continue;
        bytes.resize(old_size + read);
        break;
      }
      return Make<Buffer>(std::move(bytes));
    });
  }

  // Bypasses Do, so whoever uses the result must hand the window back, as WriteFilter does.
  static CoreReader& GetCore(const Ref<Filters::FilterReader>& reader) {
    CoreReader& core = *Of(*reader);
    CheckInput(core);
    return core;
  }
};
struct FilterReaderStatics final : Filters::FilterReader::Statics {
  // Accepts an output filter too, as the test comes with the first read.
  Ref<Filters::FilterReader> New(const Ref<Filters::IFilter>& filter) override {
    return Guard([&] {
      return Make<FilterReaderImpl>(std::make_unique<flx::Filters::FilterReader>(Use(filter)), filter);
    });
  }
};
Registration<FilterReaderStatics> filter_reader_registration;

class FilterWriterImpl final : public FilterCursorImpl<Filters::FilterWriter, flx::Filters::FilterWriter> {
public:
  using FilterCursorImpl::FilterCursorImpl;
  using CoreWriter = flx::Filters::FilterWriter;

  void WriteUChar(std::uint8_t byte) override {
    Do([&](CoreWriter& writer) { writer.WriteUChar(byte); });
  }
  void WriteInt(std::int32_t value) override {
    Do([&](CoreWriter& writer) { writer.WriteInt(value); });
  }
  // Written as decimal text: 42 becomes the two characters 4 and 2.
  void WriteInt64(std::int64_t value) override {
    Do([&](CoreWriter& writer) { writer.WriteString(std::to_string(value)); });
  }
  void WriteUInt32LE(std::uint32_t value) override {
    Do([&](CoreWriter& writer) { writer.WriteUInt32LE(value); });
  }
  void WriteUInt64LE(std::uint64_t value) override {
    Do([&](CoreWriter& writer) { writer.WriteUInt64LE(value); });
  }
  void WriteString(const String& text) override {
    Do([&](CoreWriter& writer) { writer.WriteString(ToAscii(text)); });
  }
  void WriteLine(const String& text) override {
    Do([&](CoreWriter& writer) { writer.WriteLine(ToAscii(text)); });
  }
  std::uint32_t WriteBuffer(std::span<const std::uint8_t> bytes) override {
    return Do([&](CoreWriter& writer) { return static_cast<std::uint32_t>(writer.WriteBuffer(bytes)); });
  }
  // The writer's window is handed back by Do, but the reader was reached through GetCore, so its
  // window has to be handed back here.
  void WriteFilter(const Ref<Filters::FilterReader>& reader) override {
    Do([&](CoreWriter& writer) {
      flx::Filters::FilterReader& source = FilterReaderImpl::GetCore(reader);
      writer.WriteFilter(source);
      source.ConsumeWindow();
    });
  }
};
struct FilterWriterStatics final : Filters::FilterWriter::Statics {
  Ref<Filters::FilterWriter> New(const Ref<Filters::IFilter>& filter) override {
    return Guard([&] {
      // Output filters pass the check below, and so does a memory filter in either state. It is
      // the kit's class that is tested, so a generic filter for input is refused whatever core
      // filter it holds.
      CoreFilter& target = Use(filter);
      // Others may share what an input filter reads. That of a memory filter is its own.
      FLX_CHECK(!target.IsInputFilter() || dynamic_cast<MemoryFilterImpl*>(&*filter),
                "Cannot write to an input filter.");
      return Make<FilterWriterImpl>(std::make_unique<flx::Filters::FilterWriter>(target), filter);
    });
  }
};
Registration<FilterWriterStatics> filter_writer_registration;

}  // namespace

// Refers to what the app's object owns, so the result is good only until that is closed or taken.
flx::Filters::Filter& Use(const Ref<Filters::IFilter>& filter) {
  return *FilterAccess::Of(filter).GetOwner().filter;
}

flx::Filters::FilterReader& Use(const Ref<Filters::FilterReader>& reader) {
  return FilterReaderImpl::GetCore(reader);
}
// Needs no check of the filter, which was made when the writer was created.
flx::Filters::FilterWriter& Use(const Ref<Filters::FilterWriter>& writer) {
  return *FilterWriterImpl::Of(*writer);
}

// The caller owns the result, which for a generic input filter is a copy in memory.
std::unique_ptr<flx::Filters::Filter> Take(const Ref<Filters::IFilter>& filter) {
  return FilterAccess::Of(filter).Take();
}
// Checked before taking, so that after a failure the app still has its filter.
std::unique_ptr<flx::Filters::Filter> TakeInput(const Ref<Filters::IFilter>& filter) {
  FLX_CHECK(Use(filter).IsInputFilter(), "Cannot read from an output filter.");
  return Take(filter);
}

// Null gives null. Otherwise the new object is tied to the root lifetime of the object whose call
// is running, if there is one, so that the filter ends with the document its data come from.
Ref<Filters::IFilter> Wrap(std::unique_ptr<flx::Filters::Filter> filter) {
  if (!filter) return nullptr;
  auto owner = std::make_unique<FilterOwner>(std::move(filter));
  // Fetched before the move below, which leaves owner empty.
  FilterOwner* const core = owner.get();
  Lifetime* const source = Frame::GetCurrent().GetOwner();
  return Make<GenericFilterImpl>(
      core, MakeLifetime(std::move(owner), {source ? LifetimePtr(&source->GetRoot()) : LifetimePtr()}));
}

}  // namespace folivex::Internal
