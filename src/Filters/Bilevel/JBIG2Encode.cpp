#include "Filters/Bilevel/JBIG2Encode.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <functional>
#include <tuple>

#include <leptonica/allheaders.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/Pixels/PixPtr.h"
#include "Filters/Bilevel/JBIG2Coder.h"

namespace flx::Filters {

namespace {

using Bytes = std::vector<std::uint8_t>;
using NumberContexts = std::array<std::uint8_t, 512>;

constexpr const char* s_failure = "An error occurred while encoding JBIG2 stream";
// What the classifier adds around its symbols.
constexpr int s_symbol_border = 6;
// It misplaces marks whose border sticks out of the page, so pages get a wider one.
constexpr int s_page_border = 8;

// Annexes E and A.
class ArithmeticEncoder {
public:
  void Encode(std::uint8_t& context, bool bit) {
    const auto& estimate = JBIG2::ArithmeticDecoder::estimates[context];
    const bool is_likelier = bit == (context & 1);
    m_interval -= estimate.probability;
    // The likelier bit gets the larger part of the interval, whichever that is.
    if (is_likelier == (m_interval >= estimate.probability)) {
      m_code += estimate.probability;
    } else {
      m_interval = estimate.probability;
    }
    if (m_interval & 0x8000) return;
    context = is_likelier ? estimate.after_likelier : estimate.after_unlikelier;
    while (!(m_interval & 0x8000)) {
      m_interval <<= 1;
      m_code <<= 1;
      if (--m_bits_left == 0) WriteByte();
    }
  }

  void EncodeNumber(NumberContexts& contexts, std::int64_t value) {
    EncodeSigned(contexts, value < 0, std::abs(value));
  }
  // It ends a list, and is written as minus zero.
  void EncodeOutOfBand(NumberContexts& contexts) { EncodeSigned(contexts, true, 0); }

  void EncodeSymbolNumber(JBIG2::Contexts& contexts, std::size_t number, int bit_count) {
    for (std::size_t before = 1; bit_count-- > 0;) {
      const bool bit = number >> bit_count & 1;
      Encode(contexts[before], bit);
      before = before << 1 | bit;
    }
  }

  void FinishInto(Bytes& out) {
    const std::uint32_t top = m_code + m_interval;
    m_code |= 0xFFFF;
    if (m_code >= top) m_code -= 0x8000;
    for (int i = 0; i < 2; ++i) {
      m_code <<= m_bits_left;
      WriteByte();
    }
    if (m_bytes.back() != 0xFF) m_bytes.push_back(0xFF);
    m_bytes.push_back(0xAC);
    out.insert(out.end(), m_bytes.begin() + 1, m_bytes.end());
  }

private:
  void EncodeSigned(NumberContexts& contexts, bool is_negative, std::int64_t magnitude) {
    std::uint32_t before = 1;
    const auto write = [&](bool bit) {
      Encode(contexts[before], bit);
      before = JBIG2::GetNextNumberContext(before, bit);
    };
    write(is_negative);
    const JBIG2::NumberRange* range = JBIG2::s_number_ranges.data();
    for (; range != &JBIG2::s_number_ranges.back(); ++range) {
      const bool is_beyond = magnitude >= range[1].first;
      write(is_beyond);
      if (!is_beyond) break;
    }
    for (int i = range->bits; i-- > 0;) write((magnitude - range->first) >> i & 1);
  }

  // A byte FF is followed by only 7 bits, which leaves room for a carry.
  void WriteByte() {
    if (m_bytes.back() != 0xFF && m_code >= 0x8000000) {
      ++m_bytes.back();
      m_code &= 0x7FFFFFF;
    }
    m_bits_left = m_bytes.back() == 0xFF ? 7 : 8;
    const int shift = 27 - m_bits_left;
    m_bytes.push_back(static_cast<std::uint8_t>(m_code >> shift));
    m_code &= (1U << shift) - 1;
  }

  std::uint32_t m_interval = 0x8000, m_code = 0;
  int m_bits_left = 12;
  // The first stands before the data.
  Bytes m_bytes{0};
};

void Append32(Bytes& out, std::size_t value) {
  for (int shift = 24; shift >= 0; shift -= 8) out.push_back(static_cast<std::uint8_t>(value >> shift));
}

// The fields are the type, which segments it refers to, and its page.
void AppendSegment(Bytes& out, std::size_t number, std::initializer_list<std::uint8_t> fields,
                   const Bytes& data) {
  Append32(out, number);
  out.insert(out.end(), fields);
  Append32(out, data.size());
  out.insert(out.end(), data.begin(), data.end());
}

struct Symbol {
  int width = 1, height = 1;
  // With the border. Null for a blank symbol.
  Common::PixPtr pix;
  // What the classifier calls it.
  int class_number = -1;
};

// In the order of the dictionary. There are at least two, so that a symbol's number has at least one bit.
std::vector<Symbol> GetSymbols(const JbClasser& classer) {
  const int count = pixaGetCount(classer.pixat);
  std::vector<Symbol> symbols(std::max(count, 2));
  for (int i = 0; i < count; ++i) {
    Common::PixPtr pix(pixaGetPix(classer.pixat, i, L_CLONE));
    FLX_CHECK(pix, s_failure);
    symbols[i] = {pixGetWidth(pix.get()) - 2 * s_symbol_border, pixGetHeight(pix.get()) - 2 * s_symbol_border,
                  std::move(pix), i};
  }
  std::stable_sort(symbols.begin(), symbols.end(), [](const Symbol& a, const Symbol& b) {
    return std::tie(a.height, a.width) < std::tie(b.height, b.width);
  });
  return symbols;
}

// Template 0, with the adaptive pixels in their usual places. The white border stands for what lies outside.
void EncodeBitmap(ArithmeticEncoder& encoder, JBIG2::Contexts& contexts, const Symbol& symbol) {
  if (!symbol.pix) return encoder.Encode(contexts[0], false);
  const std::ptrdiff_t words = pixGetWpl(symbol.pix.get());
  l_uint32* line = pixGetData(symbol.pix.get()) + s_symbol_border * words;
  for (int y = 0; y < symbol.height; ++y, line += words) {
    std::uint32_t two_above = 0, above = 0, left = 0;
    for (int x = s_symbol_border - 3; x < s_symbol_border + symbol.width; ++x) {
      two_above = (two_above << 1 | GET_DATA_BIT(line - 2 * words, x + 2)) & 0x1F;
      above = (above << 1 | GET_DATA_BIT(line - words, x + 3)) & 0x7F;
      if (x < s_symbol_border) continue;
      const bool bit = GET_DATA_BIT(line, x);
      encoder.Encode(contexts[two_above << 11 | above << 4 | left], bit);
      left = (left << 1 | bit) & 0xF;
    }
  }
}

// Which pixels in front and above it tell what to expect of one.
constexpr std::uint8_t s_adaptive_pixels[] = {3, 0xFF, 0xFD, 0xFF, 2, 0xFE, 0xFE, 0xFE};

Bytes EncodeDictionary(const std::vector<Symbol>& symbols) {
  Bytes data = {0, 0};  // no flags
  data.insert(data.end(), std::begin(s_adaptive_pixels), std::end(s_adaptive_pixels));
  Append32(data, symbols.size());  // exported
  Append32(data, symbols.size());  // new

  ArithmeticEncoder encoder;
  NumberContexts heights{}, widths{}, exports{};
  JBIG2::Contexts pixels(1 << 16);
  int height = 0;
  for (auto symbol = symbols.begin(); symbol != symbols.end();) {
    encoder.EncodeNumber(heights, symbol->height - height);
    height = symbol->height;
    for (int width = 0; symbol != symbols.end() && symbol->height == height; width = symbol++->width) {
      encoder.EncodeNumber(widths, symbol->width - width);
      EncodeBitmap(encoder, pixels, *symbol);
    }
    encoder.EncodeOutOfBand(widths);
  }
  // No symbol is kept back, and then all are exported.
  encoder.EncodeNumber(exports, 0);
  encoder.EncodeNumber(exports, std::ssize(symbols));
  encoder.FinishInto(data);
  return data;
}

// A symbol on a page.
struct Mark {
  int bottom, left, width;
  std::size_t symbol_number;
};

std::vector<Mark> GetMarks(const JbClasser& classer, const std::vector<Symbol>& symbols) {
  std::vector<std::size_t> numbers(symbols.size());
  for (std::size_t i = 0; i < symbols.size(); ++i) {
    if (symbols[i].pix) numbers[symbols[i].class_number] = i;
  }
  std::vector<Mark> marks;
  for (int i = 0; i < numaGetCount(classer.naclass); ++i) {
    l_int32 class_number = 0;
    l_float32 x = 0, y = 0;
    const bool is_known =
        numaGetIValue(classer.naclass, i, &class_number) == 0 && ptaGetPt(classer.ptaul, i, &x, &y) == 0;
    FLX_CHECK(is_known, s_failure);
    const std::size_t number = numbers[class_number];
    marks.push_back({Common::Round(y) - s_page_border + symbols[number].height - 1,
                     Common::Round(x) - s_page_border, symbols[number].width, number});
  }
  return marks;
}

// The size, and zeros for a page's resolution or a region's place.
Bytes StartArea(int width, int height) {
  Bytes data;
  for (const int number : {width, height, 0, 0}) Append32(data, number);
  // The flags of the page, which go on for two bytes; or those of the region and of its text.
  data.insert(data.end(), {0, 0, 0});
  return data;
}

// In strips of one row, with the marks placed by their bottom left corners.
Bytes EncodeTextRegion(int width, int height, std::span<Mark> marks, std::size_t symbol_count) {
  Bytes data = StartArea(width, height);
  Append32(data, marks.size());
  std::sort(marks.begin(), marks.end(), [](const Mark& a, const Mark& b) {
    return std::tie(a.bottom, a.left) < std::tie(b.bottom, b.left);
  });

  ArithmeticEncoder encoder;
  NumberContexts strips{}, firsts{}, gaps{};
  const int bit_count = JBIG2::BitsToNumber(symbol_count);
  JBIG2::Contexts numbers(std::size_t{1} << bit_count);
  encoder.EncodeNumber(strips, 0);
  int strip = 0, first = 0;
  for (auto mark = marks.begin(); mark != marks.end();) {
    encoder.EncodeNumber(strips, mark->bottom - strip);
    encoder.EncodeNumber(firsts, mark->left - first);
    strip = mark->bottom;
    first = mark->left;
    while (true) {
      encoder.EncodeSymbolNumber(numbers, mark->symbol_number, bit_count);
      const int right = mark->left + mark->width - 1;
      if (++mark == marks.end() || mark->bottom != strip) break;
      encoder.EncodeNumber(gaps, mark->left - right);
    }
    encoder.EncodeOutOfBand(gaps);
  }
  encoder.FinishInto(data);
  return data;
}

// With black as 1, and a white border.
Common::PixPtr MakePix(std::span<const std::uint8_t> rows, int width, int height, int border) {
  Bytes inverted(rows.size());
  std::transform(rows.begin(), rows.end(), inverted.begin(), std::bit_not<std::uint8_t>());
  return Common::PixPtr(pixAddBorder(Common::CreatePix(inverted, width, height, 1).get(), border, 0));
}

constexpr std::uint8_t s_dictionary = 0, s_text_region = 6, s_lossless_region = 39, s_page_information = 48;
constexpr std::uint8_t s_refers_to_none = 0, s_is_kept = 1, s_refers_to_one_that_is_kept = 1 << 5 | 2;

}  // namespace

std::vector<std::uint8_t> EncodeLosslessJBIG2(std::span<const std::uint8_t> rows, int width, int height) {
  const Symbol page = {width, height, MakePix(rows, width, height, s_symbol_border)};
  FLX_CHECK(page.pix, s_failure);
  Bytes data = StartArea(width, height);
  data.pop_back();  // It has one byte of flags less than a text region.
  data.insert(data.end(), std::begin(s_adaptive_pixels), std::end(s_adaptive_pixels));
  ArithmeticEncoder encoder;
  JBIG2::Contexts pixels(1 << 16);
  EncodeBitmap(encoder, pixels, page);
  encoder.FinishInto(data);
  Bytes out;
  AppendSegment(out, 0, {s_page_information, s_refers_to_none, 1}, StartArea(width, height));
  AppendSegment(out, 1, {s_lossless_region, s_refers_to_none, 1}, data);
  return out;
}

void JBIG2Encoder::ClasserDeleter::operator()(JbClasser* classer) const { jbClasserDestroy(&classer); }

// The classifier silently drops marks that are larger than the size it is given.
JBIG2Encoder::JBIG2Encoder(int max_width, int max_height, float threshold)
    : mp_classer(jbCorrelationInitWithoutComponents(JB_CONN_COMPS, max_width, max_height, threshold, 0.5F)) {
  FLX_CHECK(mp_classer, s_failure);
}

void JBIG2Encoder::AddPage(std::span<const std::uint8_t> rows, int width, int height) {
  const Common::PixPtr pix = MakePix(rows, width, height, s_page_border);
  const int first_mark = numaGetCount(mp_classer->naclass);
  const bool is_added = pix && jbAddPage(mp_classer.get(), pix.get()) == 0;
  FLX_CHECK(is_added, s_failure);
  m_pages.push_back({width, height, first_mark, numaGetCount(mp_classer->naclass)});
}

JBIG2Encoder::Result JBIG2Encoder::Encode() const {
  const std::vector<Symbol> symbols = GetSymbols(*mp_classer);
  std::vector<Mark> all_marks = GetMarks(*mp_classer, symbols);
  Result result;
  AppendSegment(result.globals, 0, {s_dictionary, s_refers_to_none | s_is_kept, 0},
                EncodeDictionary(symbols));
  for (const Page& page : m_pages) {
    Bytes& out = result.pages.emplace_back();
    AppendSegment(out, 1, {s_page_information, s_refers_to_none, 1}, StartArea(page.width, page.height));
    const std::span marks(all_marks.begin() + page.first_mark, all_marks.begin() + page.end_mark);
    if (marks.empty()) continue;
    AppendSegment(out, 2, {s_text_region, s_refers_to_one_that_is_kept, 0, 1},
                  EncodeTextRegion(page.width, page.height, marks, symbols.size()));
  }
  return result;
}

}  // namespace flx::Filters
