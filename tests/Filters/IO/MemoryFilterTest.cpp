/*
 * Tests the growing memory filter and the read-only filter over a foreign buffer. Outputs are
 * filled through short-lived writers whose Flush brings the bytes into the filter, so contents,
 * position and size can be checked right after each write. To be read, an output first has to be
 * switched with SetAsInputFilter; iterators then start at the beginning with a place of their own.
 */
#include "Filters/IO/MemoryFilter.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/Bytes.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Filters {

namespace {

std::string Text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }

void Write(Filter& filter, std::string_view text) {
  FilterWriter writer(filter);
  writer.WriteString(text);
  writer.Flush();
}

template <class Action>
std::string FailedCondition(Action action) {
  try {
    action();
  } catch (const Common::Exception& e) {
    return e.GetCondition();
  }
  return "none";
}

}  // namespace

TEST(MemoryFilter, GrowsWhileWritten) {
  MemoryFilter filter(10, false);
  // The size asked for is raised to 64 for an output.
  EXPECT_EQ(filter.Size(), 64u);
  std::string text(64, 'a');
  Write(filter, text);
  EXPECT_EQ(filter.Size(), 64u);  // The free half of the doubled buffer.
  for (int i = 0; i < 10000; ++i) text += static_cast<char>('a' + i % 26);
  Write(filter, text.substr(64));
  EXPECT_EQ(filter.Count(), text.size());
  EXPECT_EQ(Text(filter.GetData()), text);
}

TEST(MemoryFilter, FillsSkippedBytesWithZeros) {
  // The offsets lie inside the 64-byte buffer, at its last byte, at its end and beyond it, where
  // the buffer has to grow.
  const struct { std::int64_t offset; } cases[] = {{10}, {63}, {64}, {65}, {1000}};
  for (const auto& c : cases) {
    MemoryFilter filter(64, false);
    // Marks the unused buffer, so that skipped bytes left unset would show up as 0xAA.
    std::fill_n(filter.Begin(), 64, 0xAA);
    filter.Seek(c.offset, Filter::e_begin);
    Write(filter, "x");
    EXPECT_EQ(Text(filter.GetData()), std::string(c.offset, '\0') + "x") << c.offset;
  }
}

TEST(MemoryFilter, OverwritesWithoutCutting) {
  MemoryFilter filter(0, false);
  Write(filter, "0123456789");
  // Ten bytes are written, so this stands at 2 and "ab" replaces "23"; one further step from 4
  // leads to 5, where "c" replaces "5".
  filter.Seek(-8, Filter::e_end);
  Write(filter, "ab");
  EXPECT_EQ(filter.Tell(), 4u);
  filter.Seek(1, Filter::e_cur);
  Write(filter, "c");
  EXPECT_EQ(Text(filter.GetData()), "01ab4c6789");
  filter.ResetBuffer();
  Write(filter, "new");
  EXPECT_EQ(Text(filter.GetData()), "new");
}

TEST(MemoryFilter, ReadsWhatWasWritten) {
  MemoryFilter filter(0, false);
  Write(filter, "0123456789");
  EXPECT_EQ(FailedCondition([&] { filter.CreateInputIterator(); }), "CanSeek() && IsInputFilter()");
  filter.SetAsInputFilter();
  const std::unique_ptr<Filter> iterator = filter.CreateInputIterator();
  EXPECT_EQ(ReadText(filter), "0123456789");
  EXPECT_EQ(filter.Tell(), 10u);
  EXPECT_EQ(filter.Size(), 0u);
  EXPECT_EQ(ReadText(*iterator), "0123456789");
  iterator->Seek(2, Filter::e_begin);
  iterator->SetStreamLength(3);
  EXPECT_EQ(ReadText(*iterator), "234");
}

TEST(MemoryFilter, IteratorsOutliveIt) {
  for (const bool is_input : {false, true}) {
    auto filter = std::make_unique<MemoryFilter>(10, is_input);
    if (is_input) {
      std::copy_n("0123456789", 10, filter->Begin());
    } else {
      Write(*filter, "0123456789");
      filter->SetAsInputFilter();
    }
    const std::unique_ptr<Filter> iterator = filter->CreateInputIterator();
    const std::unique_ptr<Filter> second = iterator->CreateInputIterator();
    filter.reset();
    // Asks for the same size after the release, so memory given back too early would probably be
    // reused and show the other text.
    MemoryFilter other(10, false);
    Write(other, "overwrites");
    EXPECT_EQ(ReadText(*iterator), "0123456789");
    EXPECT_EQ(ReadText(*second), "0123456789");
  }
}

TEST(MemoryFilter, OffersTheInputSizeOnly) {
  // An input keeps its exact size: the minimum of an output would add bytes nobody supplied.
  MemoryFilter filter(3, true);
  std::copy_n("abc", 3, filter.Begin());
  EXPECT_EQ(ReadText(filter), "abc");
  EXPECT_EQ(MemoryFilter(0, true).Size(), 0u);
}

TEST(MemoryFilterHostile, RefusesSeeksOutside) {
  const auto output = [](std::int64_t offset, int origin) {
    MemoryFilter filter(0, false);
    Write(filter, "abc");
    return FailedCondition([&] { filter.Seek(offset, static_cast<Filter::SeekOrigin>(origin)); });
  };
  EXPECT_EQ(output(-1, Filter::e_begin), "mp_buf_begin<=new_pos");
  EXPECT_EQ(output(-4, Filter::e_end), "mp_buf_begin<=new_pos");
  // Added to the end position 3 this offset overflows 64 bits, and it must be refused like the
  // others.
  EXPECT_EQ(output(INT64_MAX, Filter::e_end), "mp_buf_begin<=new_pos");
  EXPECT_EQ(output(0, 3), "mp_buf_begin<=new_pos");
  EXPECT_EQ(output(-3, Filter::e_end), "none");

  MemoryFilter input(3, true);
  // An output would grow here; an input ends where its data ends.
  EXPECT_EQ(FailedCondition([&] { input.Seek(4, Filter::e_begin); }), "new_pos<=mp_buf_end");
}

TEST(ExtBufInputFilter, ReadsInPlace) {
  const std::vector<std::uint8_t> bytes = Bytes("0123456789");
  ExtBufInputFilter filter(bytes);
  // Nothing is copied, so the vector has to outlive the filter.
  EXPECT_EQ(filter.Begin(), bytes.data());
  EXPECT_EQ(ReadText(filter), "0123456789");
  filter.Seek(-4, Filter::e_end);
  // From offset 6 two bytes are left to deliver, "67". The iterator below ignores both this place
  // and this limit.
  EXPECT_EQ(filter.SetStreamLength(2), 2u);
  EXPECT_EQ(ReadText(filter), "67");
  EXPECT_EQ(ReadText(*filter.CreateInputIterator()), "0123456789");
  filter.Seek(0, Filter::e_end);
  EXPECT_EQ(filter.Size(), 0u);
  const char* const condition = "new_pos<=mp_buf_end && mp_buf_begin<=new_pos";
  EXPECT_EQ(FailedCondition([&] { filter.Seek(1, Filter::e_end); }), condition);
  EXPECT_EQ(FailedCondition([&] { filter.Seek(-1, Filter::e_begin); }), condition);
  EXPECT_EQ(ExtBufInputFilter({}).Size(), 0u);
}

}  // namespace flx::Filters
