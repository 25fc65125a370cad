/*
 * Times the decoding of one bilevel page, stored as T.6 fax data and as a JBIG2 generic region.
 * The fax page is written directly as code words. For JBIG2 that page is decoded to rows, encoded
 * again pixel by pixel with an arithmetic encoder, and wrapped in segments. So both benchmarks
 * decode the same drawing, and a change to the fax page changes both.
 */
#include <benchmark/benchmark.h>

#include "Filters/Bilevel/CCITTFaxDecode.h"
#include "Filters/Bilevel/JBIG2Bitmap.h"
#include "Filters/Bilevel/JBIG2Decode.h"
#include "Filters/Bilevel/JBIG2Regions.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Filters {

namespace {

using ByteVector = std::vector<std::uint8_t>;

// Packs text of 0s and 1s into bytes, highest bit first. A zero byte is added at every eighth bit,
// so unused bits at the end stay 0. The third bit, for example, is set as 0x80 >> 2 = 0x20.
class BitWriter {
public:
  void Write(const char* bits) {
    for (; *bits; ++bits) {
      if (m_count++ % 8 == 0) m_bytes.push_back(0);
      if (*bits == '1') m_bytes.back() |= 0x80 >> (m_count - 1) % 8;
    }
  }
  // To be called last: the bytes move out, but m_count keeps its value.
  ByteVector TakeBytes() { return std::move(m_bytes); }

private:
  ByteVector m_bytes;
  std::size_t m_count = 0;
};

// A multiple of 8, so a row is exactly 620 bytes.
constexpr int s_page_width = 4960;
constexpr int s_page_height = 7016;

// An A4 page of 600 dpi with 70 lines of slanted strokes, as many as text has.
ByteVector MakePage() {
  constexpr int line_height = 100;
  constexpr int strokes = 100;
  BitWriter bits;
  for (int y = 0; y < s_page_height; ++y) {
    const int line_row = y % line_height;
    // Each group codes one stroke. The first row uses horizontal mode: 001, then 00011011 for
    // white 32 and 000101 for black 8. Later rows code both edges against the row above, so row 2
    // moves them one pixel right and row 3 moves them back. The 100 strokes take 4,000 of the
    // 4,960 pixels.
    for (int i = 0; i < strokes && line_row < 50; ++i) {
      // White 32 and black 8, then both edges stay, or move to the left or to the right.
      bits.Write(line_row == 0       ? "00100011011000101"
                 : line_row % 3 == 0 ? "010010"
                 : line_row % 3 == 1 ? "11"
                                     : "011011");
    }
    // A pass code for each stroke skips its two edges in the row above, which ends the strokes.
    for (int i = 0; i < strokes && line_row == 50; ++i) bits.Write("0001");
    // Vertical mode with no shift: the rest of the row is white up to the right edge, like the row
    // above. In blank rows this one bit is the entire row.
    bits.Write("1");
  }
  return bits.TakeBytes();
}

ByteVector DecodePage(ByteVector& page) {
  CCITTFaxDecode filter(std::make_unique<ExtBufInputFilter>(page), -1, false, false, s_page_width,
                        s_page_height, false, true, 0);
  ByteVector rows;
  FilterReader(filter).ReadAll(rows);
  return rows;
}

// The arithmetic encoder of ITU-T T.88, Annex E.
class ArithmeticEncoder {
public:
  // Bit 0 of a context is the bit it holds likelier; the whole byte is the index of its estimate.
  // The decoder's own table is used, so both sides adapt alike.
  void Encode(std::uint8_t& context, std::uint32_t bit) {
    const auto& estimate = JBIG2::ArithmeticDecoder::estimates[context];
    m_interval -= estimate.probability;
    const bool likelier = bit == (context & 1u);
    // The common case: the interval is still at least 0x8000, so neither a shift nor a new
    // estimate is needed.
    if (likelier && (m_interval & 0x8000)) {
      m_code += estimate.probability;
      return;
    }
    // The likelier bit gets the larger part, even when the estimate exceeds what is left. With an
    // interval of 0x8000 and a probability of 0x5601, 0x29FF is left, so the likelier bit takes
    // 0x5601.
    if ((m_interval < estimate.probability) == likelier) {
      m_interval = estimate.probability;
    } else {
      m_code += estimate.probability;
    }
    context = likelier ? estimate.after_likelier : estimate.after_unlikelier;
    // Doubles the interval until it is 0x8000 or more again, as the next Encode expects.
    do {
      m_interval <<= 1;
      m_code <<= 1;
      if (--m_bits_left == 0) WriteByte();
    } while (!(m_interval & 0x8000));
  }
  ByteVector Finish() {
    const std::uint32_t end = m_code + m_interval;
    // Picks a value inside the final interval that ends in as many 1 bits as possible; if filling
    // the low 16 bits reaches the end, 0x8000 is taken off.
    m_code |= 0xFFFF;
    if (m_code >= end) m_code -= 0x8000;
    for (int i = 0; i < 2; ++i) {
      m_code <<= m_bits_left;
      WriteByte();
    }
    m_bytes.push_back(0xFF);
    m_bytes.push_back(0xAC);
    // Removes the zero that m_bytes starts with, which is there so that WriteByte has a previous
    // byte to look at.
    m_bytes.erase(m_bytes.begin());
    return std::move(m_bytes);
  }

private:
  void WriteByte() {
    // Bit 27 is a carry out of the byte to come and is added to the byte before. A previous 0xFF
    // can't take it, so the carry then stays in the code and goes out as the top bit of the next
    // byte.
    if (m_bytes.back() != 0xFF && m_code >= 0x8000000) {
      ++m_bytes.back();
      m_code &= 0x7FFFFFF;
    }
    // After 0xFF only 7 new bits go out, which leaves the top bit free for a carry.
    m_bits_left = m_bytes.back() == 0xFF ? 7 : 8;
    m_bytes.push_back(static_cast<std::uint8_t>(m_code >> (27 - m_bits_left)));
    m_code &= (1u << (27 - m_bits_left)) - 1;
  }

  ByteVector m_bytes = {0};
  std::uint32_t m_code = 0;
  std::uint32_t m_interval = 0x8000;
  int m_bits_left = 12;
};

// The same page as one JBIG2 region.
ByteVector MakeJBIG2Page() {
  ByteVector fax = MakePage();
  const ByteVector rows = DecodePage(fax);
  struct : Cancellable {
  } never_cancelled;
  JBIG2::Budget budget(rows.size(), fax.size(), never_cancelled);
  JBIG2::Bitmap page(budget, s_page_width, s_page_height);
  for (int y = 0; y < s_page_height; ++y)
    page.SetRowBytes(y, std::span(rows).subspan(y * (s_page_width / 8), s_page_width / 8));
  ArithmeticEncoder encoder;
  JBIG2::Contexts contexts = JBIG2::MakeGenericContexts();
  for (int y = 0; y < s_page_height; ++y) {
    for (int x = 0; x < s_page_width; ++x) {
      // The context has 16 bits: five pixels from two rows above, seven from the row above and the
      // four to the left. These include the adaptive pixels, so their offsets in the region header
      // must match.
      const std::uint64_t context = page.GetWord(x - 2, y - 2) >> 59 << 11 |
                                    page.GetWord(x - 3, y - 1) >> 57 << 4 | page.GetWord(x - 4, y) >> 60;
      encoder.Encode(contexts[context], page.Get(x, y) ? 1 : 0);
    }
  }
  const ByteVector code = encoder.Finish();

  ByteVector data;
  const auto write = [&data](std::initializer_list<std::uint32_t> numbers) {
    for (const std::uint32_t number : numbers)
      for (int shift = 24; shift >= 0; shift -= 8) data.push_back(static_cast<std::uint8_t>(number >> shift));
  };
  // Page information; then a region with the usual adaptive pixels.
  write({0});
  data.insert(data.end(), {48, 0, 1});
  write({19, s_page_width, s_page_height, 0, 0});
  data.insert(data.end(), {0, 0, 0});
  write({1});
  data.insert(data.end(), {38, 0, 1});
  // The length covers 16 bytes for size and position, 10 for the flags and adaptive pixels, then
  // the code.
  write({static_cast<std::uint32_t>(code.size() + 26), s_page_width, s_page_height, 0, 0});
  // After two flag bytes come signed pairs of x and y: (3, -1), (-3, -1), (2, -2) and (-2, -2).
  data.insert(data.end(), {0, 0, 3, 0xFF, 0xFD, 0xFF, 2, 0xFE, 0xFE, 0xFE});
  data.insert(data.end(), code.begin(), code.end());
  return data;
}

}  // namespace

// Pages a second of a scan in T.6.
static void BM_FaxPage(benchmark::State& state) {
  ByteVector page = MakePage();
  for (auto _ : state) {
    CCITTFaxDecode filter(std::make_unique<ExtBufInputFilter>(page), -1, false, false, s_page_width,
                          s_page_height, false, false, 0);
    std::uint64_t total = 0;
    for (; const std::uint64_t size = filter.Size(); total += size) filter.Consume(size);
    // A full page is 620 * 7,016 = 4,349,920 bytes.
    if (total != std::uint64_t{s_page_width / 8} * s_page_height)
      state.SkipWithError("The page is incomplete");
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_FaxPage)->Unit(benchmark::kMillisecond)->Threads(1)->Threads(8)->UseRealTime();

// The same in JBIG2.
static void BM_JBIG2Page(benchmark::State& state) {
  ByteVector page = MakeJBIG2Page();
  for (auto _ : state) {
    JBIG2Decode filter(std::make_unique<ExtBufInputFilter>(page), nullptr, s_page_width, s_page_height);
    benchmark::DoNotOptimize(filter.Size());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(BM_JBIG2Page)->Unit(benchmark::kMillisecond)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace flx::Filters
