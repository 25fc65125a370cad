/*
 * Drives filters, readers and writers through buffers of three and four bytes, so that short texts
 * already cross window borders. Input tests wrap a filled memory filter in a source that passes on
 * three bytes at a time. Output tests write to a growing memory filter, flush, turn it into an
 * input and read it back. Refusals are compared as text that joins the throwing function with its
 * message, so renaming either breaks a test.
 */
#include "Filters/Filter.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/Bytes.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::Filters {

namespace {

// Delivers the bytes of the attached filter in windows of three.
class SmallWindows : public BufFilter {
public:
  explicit SmallWindows(std::unique_ptr<Filter> attached) : BufFilter(std::move(attached), 3, true) {}
  const char* GetName() const override { return "SmallWindows"; }
  void Flush() override {}
  std::uint64_t Process() override {
    // Reads up to three bytes into the filter's own buffer; a count of 0 at the end of the
    // attached filter ends this one too. ConsumeWindow hands back what the short-lived reader
    // didn't use, or the next call would go on at the wrong byte.
    FilterReader reader(*GetAttachedFilter());
    const std::size_t count = reader.Read({mp_buf_begin, mp_buf_end});
    reader.ConsumeWindow();
    return count;
  }
};

// Accepts a number of windows, then refuses.
class Sink : public BufFilter {
public:
  explicit Sink(int windows) : BufFilter(nullptr, 4, false), m_windows(windows) {}
  const char* GetName() const override { return "Sink"; }
  void Flush() override { Process(); }
  // With 2 windows, the first call still grants four bytes and the second returns 0. Together with
  // the buffer that is free at the start this makes room for eight bytes.
  std::uint64_t Process() override { return --m_windows > 0 ? BufSize() : 0; }

private:
  int m_windows;
};

std::unique_ptr<SmallWindows> MakeSource(std::string_view text) {
  auto memory = std::make_unique<MemoryFilter>(text.size(), true);
  std::copy(text.begin(), text.end(), memory->Begin());
  return std::make_unique<SmallWindows>(std::move(memory));
}

// Gives "none" when nothing is thrown; exceptions of another type pass through and fail the test.
template <class Action>
std::string Failure(Action action) {
  try {
    action();
  } catch (const Common::Exception& e) {
    return e.GetFunction() + ": " + e.GetMessage();
  }
  return "none";
}

}  // namespace

TEST(Filter, OwnsItsChain) {
  std::unique_ptr<SmallWindows> filter = MakeSource("abc");
  Filter* const memory = filter->GetAttachedFilter();
  EXPECT_EQ(filter->GetSourceFilter(), memory);
  // A filter with nothing attached is its own source.
  EXPECT_EQ(memory->GetSourceFilter(), memory);
  filter->AttachFilter(std::unique_ptr<Filter>(memory));  // Attached already: stays, and isn't deleted.
  EXPECT_EQ(ReadText(*filter), "abc");
  // The released pointer is a temporary that deletes the memory filter at the end of this
  // statement, so memory must not be used afterwards.
  EXPECT_EQ(filter->ReleaseAttachedFilter().get(), memory);
  EXPECT_EQ(filter->GetAttachedFilter(), nullptr);
}

// A destructor that recursed once for each of the million links would run out of stack.
TEST(FilterHostile, LongChainsAreDestroyed) {
  std::unique_ptr<Filter> chain;
  for (int i = 0; i < 1000000; ++i) chain = std::make_unique<SmallWindows>(std::move(chain));
  chain.reset();
}

TEST(Filter, RefusesWhatItCannotDo) {
  const std::unique_ptr<SmallWindows> filter = MakeSource("abc");
  EXPECT_EQ(Failure([&] { filter->Seek(0, Filter::e_begin); }),
            "flx::Filters::Filter::Seek: Seek is not supported by this filter");
  EXPECT_EQ(Failure([&] { filter->Tell(); }),
            "flx::Filters::Filter::Tell: Tell is not supported by this filter");
  EXPECT_EQ(
      Failure([&] { filter->CreateInputIterator(); }),
      "flx::Filters::Filter::CreateInputIterator: CreateInputIterator() is not supported by this filter");
  EXPECT_EQ(Failure([&] { FilterReader(*filter).TotalFilterSize(); }),
            "flx::Filters::FilterReader::TotalFilterSize: Need a seekable filter");
}

TEST(FilterReader, ReadsAcrossWindows) {
  const std::unique_ptr<SmallWindows> filter = MakeSource("0123456789");
  FilterReader reader(*filter);
  std::uint8_t buffer[5];
  EXPECT_EQ(reader.Peek(), '0');
  EXPECT_EQ(reader.Get(), '0');
  // Takes "12345" out of the windows "012" and "345"; the last Read below gets just the remaining
  // "789".
  EXPECT_EQ(reader.Read(buffer), 5u);
  EXPECT_EQ(buffer[4], '5');
  EXPECT_EQ(reader.Count(), 6u);  // Hands the window back, and the reader goes on from there.
  EXPECT_EQ(reader.Get(), '6');
  EXPECT_EQ(reader.Read(buffer), 3u);
  EXPECT_EQ(reader.Get(), -1);
  EXPECT_EQ(reader.Peek(), -1);
  EXPECT_EQ(reader.Read({}), 0u);
}

TEST(FilterReader, ReadsAll) {
  const std::string text(5000, 'x');
  const std::unique_ptr<SmallWindows> filter = MakeSource(text);
  std::vector<std::uint8_t> bytes = Bytes("old contents");
  FilterReader reader(*filter);
  EXPECT_EQ(reader.ReadAll(bytes, UINT64_MAX), 5000u);
  EXPECT_EQ(bytes, Bytes(text));
  // At the end ReadAll returns 0 and still empties the vector, so old bytes can't pass for new
  // ones.
  EXPECT_EQ(reader.ReadAll(bytes), 0u);
  EXPECT_TRUE(bytes.empty());

  MemoryFilter output(16, false);
  EXPECT_THROW(FilterReader(output).ReadAll(bytes), Common::Exception);
}

TEST(FilterReader, TellsTheSizeAndKeepsItsPlace) {
  const std::vector<std::uint8_t> bytes = Bytes("0123456789");
  ExtBufInputFilter filter(bytes);
  FilterReader reader(filter);
  reader.Get();
  EXPECT_EQ(reader.TotalFilterSize(), 10u);
  EXPECT_EQ(reader.Get(), '1');
}

TEST(FilterWriter, Writes) {
  const struct {
    const char* text;
    void (*write)(FilterWriter&);
  } cases[] = {
      {"line\r", [](FilterWriter& w) { w.WriteLine("line"); }},
      {"00AB7F",
       [](FilterWriter& w) {
         // The length is given because the leading zero byte would end a C string at once.
         w.WriteHex(Bytes({"\0\xAB\x7F", 3}));
       }},
      {"-2147483648", [](FilterWriter& w) { w.WriteInt(INT32_MIN); }},
      {"65535", [](FilterWriter& w) { w.WriteUShort(65535); }},
      {"18446744073709551615", [](FilterWriter& w) { w.WriteUInt64(UINT64_MAX); }},
      {"-0.25", [](FilterWriter& w) { w.WriteDouble(-0.25); }},
      {"DCBA", [](FilterWriter& w) { w.WriteUInt32LE(0x41424344); }},
      {"HGFEDCBA", [](FilterWriter& w) { w.WriteUInt64LE(0x4142434445464748); }},
      {"0123456789",
       [](FilterWriter& w) {
         const std::unique_ptr<SmallWindows> source = MakeSource("0123456789");
         FilterReader reader(*source);
         w.WriteFilter(reader);
       }},
  };
  for (const auto& c : cases) {
    MemoryFilter filter(0, false);
    FilterWriter writer(filter);
    c.write(writer);
    // The order matters: FlushAll brings the writer's bytes into the filter, and SetAsInputFilter
    // then lets them be read.
    writer.FlushAll();
    filter.SetAsInputFilter();
    EXPECT_EQ(ReadText(filter), c.text);
  }
}

TEST(FilterWriter, FailsWhenTheFilterIsFull) {
  const std::string message = ": Output stream is corrupt";
  const std::string name = "flx::Filters::FilterWriter::";
  const struct {
    const char* function;
    void (*write)(FilterWriter&);
  } cases[] = {
      {"WriteUChar", [](FilterWriter& w) { w.WriteUChar('x'); }},
      {"WriteBuffer", [](FilterWriter& w) { w.WriteString("x"); }},
      {"WriteHex", [](FilterWriter& w) { w.WriteHex(Bytes("x")); }},
      {"WriteFilter",
       [](FilterWriter& w) {
         const std::unique_ptr<SmallWindows> source = MakeSource("x");
         FilterReader reader(*source);
         w.WriteFilter(reader);
       }},
  };
  for (const auto& c : cases) {
    Sink sink(2);
    FilterWriter writer(sink);
    // Fills both windows exactly without failing, so the write under test is the first to find no
    // room. WriteString then fails under the name WriteBuffer.
    writer.WriteString("two full");
    EXPECT_EQ(Failure([&] { c.write(writer); }), name + c.function + message);
  }
}

}  // namespace flx::Filters
