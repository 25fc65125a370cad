/*
 * Sends the same 27 bytes through the kinds of filters and compares what comes out. A filter is
 * written by a FilterWriter or read by a FilterReader. A memory filter does both, but has to be
 * switched from output to input in between. Reader and writer work on the filter they were made
 * with, so closing the filter makes its reader fail too.
 */
#include <string>
#include <vector>

#include <folivex/Filters/Filters.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex {
namespace {

using Filters::FilterReader;
using Filters::FilterWriter;
using Filters::IFilter;

using FiltersHostile = LibraryTest;

std::string ToText(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

// Reads from offset 0, wherever the writing has left the stream.
std::string GetText(const Ref<IRandomAccessStream>& stream) {
  std::vector<std::uint8_t> bytes(stream->GetSize());
  stream->ReadAt(0, bytes);
  return ToText(bytes);
}

// A sequential stream that delivers a byte at a time, and fails where it has a '!'.
struct SlowStream final : IInputStream {
  explicit SlowStream(std::string text) : rest(std::move(text)) {}
  // Returns 0 at the end or for an empty buffer. The '!' stays in the text, so each later read
  // fails again.
  std::size_t Read(std::span<std::uint8_t> buffer) override {
    if (rest.empty() || buffer.empty()) return 0;
    if (rest[0] == '!') throw Exception(E_ACCESSDENIED, "gone");
    buffer[0] = static_cast<std::uint8_t>(rest[0]);
    rest.erase(0, 1);
    return 1;
  }
  std::string rest;
};

// Uses the different write calls once and counts the bytes: 4 for the line with its end, 6 for the
// escaped letter, 2 and 2 for the numbers as text, 4 and 8 for the binary ones, 1 for the last
// character, 27 in all.
void WriteSome(const Ref<IFilter>& filter) {
  const Ref<FilterWriter> writer = FilterWriter::New(filter);
  writer->WriteLine("abc");
  writer->WriteString("\u00E9");
  writer->WriteInt(-7);
  writer->WriteInt64(-5);
  writer->WriteUInt32LE(1);
  writer->WriteUInt64LE(2);
  writer->WriteUChar('x');
  EXPECT_EQ(writer->WriteBuffer({}), 0U);
  EXPECT_EQ(writer->Tell(), 27);
  writer->Flush();
  writer->Close();
}
// What WriteSome has to produce. The length is given because the text has zero bytes, where a
// plain literal would end.
const std::string some("abc\r\\U00E9-7-5\1\0\0\0\2\0\0\0\0\0\0\0x", 27);

TEST_F(FiltersHostile, EachKindCarriesBytes) {
  // Asks for a single byte, so the 27 bytes make it grow.
  const Ref<Filters::MemoryFilter> memory = Filters::MemoryFilter::New(1, false);
  const Ref<IRandomAccessStream> stream1 = InMemoryRandomAccessStream::New();
  const Ref<IRandomAccessStream> stream2 = InMemoryRandomAccessStream::New();
  const Ref<Filters::OutputStreamFilter> output = Filters::OutputStreamFilter::New(stream1);
  const Ref<Filters::RandomAccessStreamFilter> random = Filters::RandomAccessStreamFilter::New(stream2);
  for (const Ref<IFilter>& filter : {Ref<IFilter>(memory), Ref<IFilter>(output), Ref<IFilter>(random)})
    WriteSome(filter);
  EXPECT_EQ(GetText(stream1), some);
  EXPECT_EQ(GetText(stream2), some);
  EXPECT_EQ(random->GetSize(), some.size());

  const Ref<FilterReader> reader = FilterReader::New(memory);
  EXPECT_NE(GetFailure([&] { reader->Get(); }), S_OK) << "The memory behind the data isn't for apps";
  memory->SetAsInputFilter();
  // The second call changes nothing: reading still begins with the first byte.
  memory->SetAsInputFilter();
  // Peek leaves the byte in place, so Get returns the same one.
  EXPECT_EQ(reader->Peek(), 'a');
  EXPECT_EQ(reader->Get(), 'a');
  // Asking for more than there is gives the rest, here 26 bytes. After that a read gives an empty
  // buffer and Get gives -1.
  EXPECT_EQ(ToText(reader->ReadBuffer(~0U)->GetBytes()), some.substr(1));
  EXPECT_EQ(reader->ReadBuffer(10)->GetSize(), 0U);
  EXPECT_EQ(reader->Get(), -1);
  // Counted from the end, this goes to the last byte.
  reader->Seek(-1, 2);
  EXPECT_EQ(reader->Get(), 'x');

  const flx::Scratch scratch;
  reader->Seek(0, 0);
  memory->WriteToFile(scratch.Path("copy"), false);
  EXPECT_EQ(scratch.Read("copy"), some);
  // These two are for output and have no contents of their own to copy into a file.
  for (const Ref<IFilter>& filter : {Ref<IFilter>(output), Ref<IFilter>(random)})
    EXPECT_NE(GetFailure([&] { filter->WriteToFile(scratch.Path("none"), false); }), S_OK);
  const Ref<Filters::MappedFile> file = Filters::MappedFile::New(scratch.Path("copy"));
  EXPECT_EQ(file->GetFileSize(), some.size());
  EXPECT_EQ(FilterReader::New(file)->ReadBuffer(3)->GetSize(), 3U);
  // A mapped file is for reading, so it gets no writer.
  EXPECT_NE(GetFailure([&] { FilterWriter::New(file); }), S_OK);

  const Ref<IFilter> slow = Filters::InputStreamFilter::New(Make<SlowStream>("abc!"));
  const Ref<FilterReader> slow_reader = FilterReader::New(slow);
  // The stream gives one byte per call, so the reader has to gather three of them.
  EXPECT_EQ(ToText(slow_reader->ReadBuffer(3)->GetBytes()), "abc");
  // The stream's own code, E_ACCESSDENIED, doesn't come through as it is. The comparison looks at
  // the upper half of the code that arrives instead.
  EXPECT_EQ(GetFailure([&] { slow_reader->Get(); }) >> 16, 0xA0BCU);
  const std::vector<Ref<IFilter>> all = {file, memory, slow, output, random};
  // The numbers are in the order of the list above: 1 for the mapped file, 2 for memory, then 4, 5
  // and 6.
  for (std::size_t i = 0; i < all.size(); ++i) EXPECT_EQ(all[i]->GetType(), (std::vector{1, 2, 4, 5, 6}[i]));
}

TEST_F(FiltersHostile, WritersCanGoBack) {
  const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New();
  const Ref<FilterWriter> writer = FilterWriter::New(Filters::RandomAccessStreamFilter::New(stream));
  writer->WriteString("0000 bytes");
  // Goes to offset 2 from the start. The next two bytes replace what is there and insert nothing,
  // so Tell gives 4 and the rest of the text stays.
  writer->Seek(2, 0);
  writer->WriteString("10");
  EXPECT_EQ(writer->Tell(), 4);
  // Needed before looking at the stream itself, as the writer may still hold bytes back.
  writer->Flush();
  EXPECT_EQ(GetText(stream), "0010 bytes");
}

TEST_F(FiltersHostile, ClosedFiltersCloseTheirReaders) {
  // Made for input at once: four bytes that read as zero.
  const Ref<IFilter> filter = Filters::MemoryFilter::New(4, true);
  const Ref<FilterReader> reader = FilterReader::New(filter);
  EXPECT_EQ(reader->Get(), 0);
  filter->Close();
  EXPECT_EQ(GetFailure([&] { reader->Get(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { filter->GetType(); }), RO_E_CLOSED);
  // A closed filter and a missing one are told apart: RO_E_CLOSED here, E_POINTER for null.
  EXPECT_EQ(GetFailure([&] { FilterReader::New(filter); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { FilterReader::New(nullptr); }), E_POINTER);
  EXPECT_EQ(GetFailure([&] { Filters::InputStreamFilter::New(nullptr); }), E_POINTER);
  EXPECT_EQ(FilterReader::New(Filters::MemoryFilter::New(4, true))->Get(), 0) << "It keeps its filter";
}

}  // namespace
}  // namespace folivex
