/*
 * Turns coded JBIG2 data into bitmaps: pixel by pixel with an arithmetic decoder, as fax rows, or
 * by painting symbols and halftone patterns decoded earlier. The pixel loops slide a window of
 * known neighbours along a row, 64 pixels to a word, and use it to pick the context for the next
 * bit. Symbol decoding builds on the rest: a new symbol is a generic bitmap, a refinement of an
 * earlier symbol, a small text region or a cut from a shared strip. Halftones decode cell values
 * as bit planes, then paint a pattern per cell. Reading moves the decoder on and changes the
 * contexts, so values must be read in exactly the order of the data.
 */
#include "Filters/Bilevel/JBIG2Regions.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"

namespace flx::Filters::JBIG2 {

namespace {

// Each pattern of known pixels is a part of the largest one, so one window serves them all: from the top, 5
// pixels of the row two above, 7 of the row above and 4 before the current pixel.
struct GenericPattern {
  // Bits of the window that the pattern uses. In 0x73E3 they are 14 to 12 from two rows above, 9
  // to 5 from the row above and the 2 pixels before the current one, 10 in all.
  std::uint32_t mask;
  // How many entries of the adaptive list and of usual count; the rest are ignored.
  int adaptive_count;
  AdaptivePixel usual[12];  // Where the adaptive pixels are when nobody moves them.
};
// Indexed by GenericCoding::pattern. The usual places lie inside the mask of their own pattern, so
// a moved pixel can take over the bit of its usual place and the mask stays as it is.
constexpr GenericPattern s_generic_patterns[5] = {
    {0xFFFF, 4, {{3, -1}, {-3, -1}, {2, -2}, {-2, -2}}},
    {0x7BF7, 1, {{3, -1}}},
    {0x73E3, 1, {{2, -1}}},
    {0x07EF, 1, {{2, -1}}},
    {0xFFFF,
     12,
     {{-2, 0},
      {0, -2},
      {-2, -1},
      {-1, -2},
      {1, -2},
      {2, -1},
      {-3, 0},
      {-4, 0},
      {2, -2},
      {3, -1},
      {-2, -2},
      {-3, -1}}},
};
// Bits 15 to 11 hold x from -2 to 2 two rows above, bits 10 to 4 hold x from -3 to 3 one row
// above, and bits 3 to 0 hold x from -4 to -1 in the current row. So {3, -1} gives 7 - 3 = bit 4
// and {-2, 0} gives -1 + 2 = bit 1. It holds for places within the window, which is why it is
// given the usual ones and not the moved ones.
int BitInWindow(AdaptivePixel pixel) { return (pixel.y == -2 ? 13 : pixel.y == -1 ? 7 : -1) - pixel.x; }
// Tells whether a row is a copy of the one above.
constexpr std::uint32_t s_generic_copy_context = 0x9B25;

// From the top, 3 pixels each of the reference's row above, row and row below, 3 of the row above and the one
// before the current pixel.
constexpr std::uint32_t s_refinement_masks[2] = {0x1FFF, 0x0BBF};
// Bit 3 is the pixel up and to the left in the bitmap itself, bit 12 the one up and to the left in
// the reference. Pattern 1 masks bit 12 out and moves neither.
constexpr int s_refinement_adaptive_bits[2] = {3, 12};
constexpr std::uint32_t s_refinement_typical_context = 0x0100;

// An adaptive pixel away from its usual place: the window bit it fills, and where to read it,
// relative to the current pixel.
struct MovedPixel {
  int bit;
  AdaptivePixel at;
};

// An empty result lets DecodeGeneric take the quick row loop, as the sliding window then holds the
// right pixels already.
std::vector<MovedPixel> FindMovedPixels(const GenericCoding& coding) {
  const GenericPattern& pattern = s_generic_patterns[coding.pattern];
  std::vector<MovedPixel> moved;
  for (int i = 0; i < pattern.adaptive_count; ++i) {
    const AdaptivePixel at = coding.adaptive[i];
    if (at.x != pattern.usual[i].x || at.y != pattern.usual[i].y)
      moved.push_back({BitInWindow(pattern.usual[i]), at});
  }
  return moved;
}

// Clears the bit before setting it, since the window holds the pixel of the usual place there.
void ReplaceBit(std::uint32_t& window, int bit, bool value) {
  window = (window & ~(1u << bit)) | (value ? 1u : 0u) << bit;
}

// The decoder is a copy for the row, so that it stays in registers.
template <bool Special>
void DecodeGenericRow(Bitmap& bitmap, std::int64_t y, ArithmeticDecoder& shared_decoder, Contexts& contexts,
                      std::uint32_t mask, std::span<const MovedPixel> moved, const Bitmap* skipped) {
  ArithmeticDecoder decoder = shared_decoder;
  std::uint8_t* const context_data = contexts.data();
  std::uint64_t* const row = bitmap.Row(y);
  const std::int64_t width = bitmap.Width();
  // The window for x = 0: pixels -2 to 2 two rows above go to bits 15 to 11, and pixels -3 to 3 of
  // the row above to bits 10 to 4. Bits 3 to 0 start at zero, as nothing comes before the first
  // pixel.
  auto window = static_cast<std::uint32_t>(bitmap.GetWord(-2, y - 2) >> 59 << 11 |
                                           bitmap.GetWord(-3, y - 1) >> 57 << 4);
  for (std::int64_t x = 0; x < width; x += 64) {
    // The pixels that have yet to enter the window, the next one in the top bit. For pixel x the
    // window reaches x + 2 here and x + 3 in the row above, so the words start one further on.
    std::uint64_t two_above = bitmap.GetWord(x + 3, y - 2);
    std::uint64_t above = bitmap.GetWord(x + 4, y - 1);
    std::uint64_t word = 0;
    const int count = static_cast<int>(std::min<std::int64_t>(width - x, 64));
    for (int i = 0; i < count; ++i) {
      // With the window and the rest of both words blank, the context stays 0 for as long as zeros
      // are decoded, so the decoder may take the whole rest of the word in one go. The break
      // leaves those pixels 0 in the word and the window at 0, which is right for the next word
      // too.
      if (!Special && window == 0 && (above | two_above) == 0 &&
          decoder.SkipZeros(context_data[0], count - i))
        break;
      std::uint32_t context = window;
      std::uint32_t bit = 0;
      // Moved pixels go into a copy. The window itself must keep the real neighbours, as they
      // shift on to serve later pixels.
      if constexpr (Special) {
        for (const MovedPixel& pixel : moved)
          ReplaceBit(context, pixel.bit, bitmap.Get(x + i + pixel.at.x, y + pixel.at.y));
      }
      // A skipped pixel is 0 and takes nothing from the data, but it still enters the window as a
      // neighbour.
      if (!Special || !skipped || !skipped->Get(x + i, y)) bit = decoder.Decode(context_data[context & mask]);
      word |= static_cast<std::uint64_t>(bit) << (63 - i);
      // A moved pixel may lie in this very row, so the row has to be up to date before the next
      // pixel is read back from it.
      if constexpr (Special) row[x / 64] = word;
      // The mask 0xF7EE drops what left the window at bit 16 and clears bits 0, 4 and 11, where
      // the shift would carry a pixel from one row's group into the next. The new pixel and the
      // next one of each row above fill those three.
      window = ((window << 1) & 0xF7EE) | bit | static_cast<std::uint32_t>(above >> 63) << 4 |
               static_cast<std::uint32_t>(two_above >> 63) << 11;
      above <<= 1;
      two_above <<= 1;
    }
    row[x / 64] = word;
  }
  // The next row, or whatever follows the bitmap, has to go on from here.
  shared_decoder = decoder;
}

}  // namespace

// One context for each value of the 16-bit window. Smaller patterns use the same size and reach
// only the indexes within their mask.
Contexts MakeGenericContexts() { return Contexts(0x10000); }
// One for each value of the 13-bit refinement window.
Contexts MakeRefinementContexts() { return Contexts(0x2000); }

void DecodeGeneric(Bitmap& bitmap, const Budget& budget, ArithmeticDecoder& decoder, Contexts& contexts,
                   const GenericCoding& coding) {
  const std::uint32_t mask = s_generic_patterns[coding.pattern].mask;
  const std::vector<MovedPixel> moved = FindMovedPixels(coding);
  // The slower loop is needed for moved pixels as well as for skipped ones; the quick one looks at
  // neither.
  const auto decode_row = moved.empty() && !coding.skipped ? DecodeGenericRow<false> : DecodeGenericRow<true>;
  bool copied = false;
  // Once the decoder is cut off, the remaining rows keep what the bitmap held before.
  for (std::int64_t y = 0; y < bitmap.Height() && !decoder.IsCutOff(bitmap.Width()); ++y) {
    budget.ThrowIfCancelled();
    // The bit tells of a change and not of the state: 1, 0, 1 for three rows means copied, copied,
    // decoded. The context is masked like any other, so the bit shares it with pixels that have
    // the same neighbours.
    if (coding.typical_prediction && decoder.Decode(contexts[s_generic_copy_context & mask]))
      copied = !copied;
    if (!copied) {
      // The first row has nothing above it, so if it is marked as a copy it is left untouched.
      decode_row(bitmap, y, decoder, contexts, mask, moved, coding.skipped);
    } else if (y > 0) {
      std::copy_n(bitmap.Row(y - 1), bitmap.Stride(), bitmap.Row(y));
    }
  }
}

std::size_t DecodeFax(Bitmap& bitmap, std::span<const std::uint8_t> data) {
  // The fax decoder takes its width as 32 bits, so the check must come before the cast below.
  constexpr std::int64_t max_width = 1 << 28;
  FLX_CHECK(bitmap.Width() <= max_width, "Bad JBIG2 bitmap size");
  FaxBits bits(data);
  FaxRowDecoder decoder(bits, static_cast<std::int32_t>(bitmap.Width()));
  std::vector<std::uint8_t> row(static_cast<std::size_t>(bitmap.Width() + 7) / 8);
  for (std::int64_t y = 0; bitmap.Width() > 0 && y < bitmap.Height() && !bits.AtEnd(); ++y) {
    const FaxRowDecoder::Outcome outcome = decoder.DecodeRow(true);
    // An end of line in place of a row ends the bitmap early; the rows left keep their content.
    if (outcome == FaxRowDecoder::e_end_of_line) break;
    // A row of the wrong length is still written; other outcomes throw.
    FLX_CHECK(outcome == FaxRowDecoder::e_complete || outcome == FaxRowDecoder::e_wrong_length,
              "Bad fax data in a JBIG2 page");
    decoder.WriteRow(row.data(), true);
    bitmap.SetRowBytes(y, row);
  }
  // Two fax end-of-line codes of 12 bits, 000000000001 each. They may be absent, so they are
  // looked at first and skipped only when they match.
  constexpr std::uint32_t end_of_block = 0x001001;
  if (bits.Peek(24) == end_of_block) bits.Skip(24);
  bits.SkipToByte();
  return bits.Unread();
}

namespace {

// Decodes a bitmap as a changed version of a reference. Pixel (x, y) is matched with (x - dx, y -
// dy) of the reference, and the 13-bit window joins 9 reference pixels around that place with 4
// known pixels of the bitmap. It works on its own copy of the decoder, which the caller has to
// store back.
class RefinementDecoder {
public:
  RefinementDecoder(Bitmap& bitmap, const ArithmeticDecoder& decoder, Contexts& contexts,
                    const Bitmap& reference, std::int64_t dx, std::int64_t dy, const RefinementCoding& coding)
      : m_bitmap(bitmap),
        m_decoder(decoder),
        m_contexts(contexts.data()),
        m_reference(reference),
        m_dx(dx),
        m_dy(dy),
        m_mask(s_refinement_masks[coding.pattern]),
        m_own(coding.adaptive[0]),
        m_other(coding.adaptive[1]),
        m_own_moved(coding.pattern == 0 && (m_own.x != -1 || m_own.y != -1)),
        m_other_moved(coding.pattern == 0 && (m_other.x != -1 || m_other.y != -1)) {}

  // Returns the decoder as it stands after the bitmap.
  ArithmeticDecoder Decode(bool typical_prediction) {
    // Flipped by a bit before each row, like the copied state of generic bitmaps.
    bool typical = false;
    for (std::int64_t y = 0; y < m_bitmap.Height() && !m_decoder.IsCutOff(m_bitmap.Width()); ++y) {
      if (typical_prediction && m_decoder.Decode(m_contexts[s_refinement_typical_context]))
        typical = !typical;
      // The last pixel of one word is the left neighbour of the first in the next; a row starts
      // with 0.
      std::uint32_t before = 0;
      for (std::int64_t x = 0; x < m_bitmap.Width(); x += 64) before = DecodeWord(x, y, typical, before);
    }
    return m_decoder;
  }

private:
  // Returns the last pixel. In typical rows, pixels within an area of one colour keep it.
  std::uint32_t DecodeWord(std::int64_t x, std::int64_t y, bool typical, std::uint32_t before) {
    const std::int64_t ref_x = x - m_dx;
    const std::int64_t ref_y = y - m_dy;
    // The window covers one pixel to the right of the current one, so the pixels waiting to enter
    // start at + 2.
    std::uint64_t ref_above = m_reference.GetWord(ref_x + 2, ref_y - 1);
    std::uint64_t ref_row = m_reference.GetWord(ref_x + 2, ref_y);
    std::uint64_t ref_below = m_reference.GetWord(ref_x + 2, ref_y + 1);
    std::uint64_t above = m_bitmap.GetWord(x + 2, y - 1);
    // Three pixels from each row, x - 1 to x + 1: the reference's rows in bits 12 to 10, 9 to 7
    // and 6 to 4, the bitmap's row above in bits 3 to 1, and the pixel before in bit 0.
    auto window = static_cast<std::uint32_t>(m_reference.GetWord(ref_x - 1, ref_y - 1) >> 61 << 10 |
                                             m_reference.GetWord(ref_x - 1, ref_y) >> 61 << 7 |
                                             m_reference.GetWord(ref_x - 1, ref_y + 1) >> 61 << 4 |
                                             m_bitmap.GetWord(x - 1, y - 1) >> 61 << 1 | before);
    std::uint64_t& result = m_bitmap.Row(y)[x / 64];
    // In a typical row, 64 pixels whose reference surroundings are blank are 0 without any data,
    // so they are settled at once.
    if (typical && window >> 4 == 0 && (ref_above | ref_row | ref_below) == 0) {
      result = 0;
      return 0;
    }
    std::uint64_t word = 0;
    const int count = static_cast<int>(std::min<std::int64_t>(m_bitmap.Width() - x, 64));
    for (int i = 0; i < count; ++i) {
      // The 3 by 3 reference pixels around this one. At 0 or 0x1FF they agree, and the lowest bit
      // is then their common colour; a mix such as 0x1F0 has to be decoded even in a typical row.
      const std::uint32_t around = window >> 4;
      std::uint32_t bit = around & 1;
      if (!typical || (around != 0 && around != 0x1FF)) {
        std::uint32_t context = window;
        if (m_own_moved) {
          // The moved pixel may be one just decoded in this word, so it must be stored before Get
          // reads it.
          result = word;
          ReplaceBit(context, s_refinement_adaptive_bits[0], m_bitmap.Get(x + i + m_own.x, y + m_own.y));
        }
        if (m_other_moved)
          ReplaceBit(context, s_refinement_adaptive_bits[1],
                     m_reference.Get(ref_x + i + m_other.x, ref_y + m_other.y));
        bit = m_decoder.Decode(m_contexts[context & m_mask]);
      }
      word |= static_cast<std::uint64_t>(bit) << (63 - i);
      // The mask 0x1B6C clears bits 0, 1, 4, 7 and 10, the right end of each row's group, for the
      // pixels that come in.
      window = ((window << 1) & 0x1B6C) | bit | static_cast<std::uint32_t>(above >> 63) << 1 |
               static_cast<std::uint32_t>(ref_below >> 63) << 4 |
               static_cast<std::uint32_t>(ref_row >> 63) << 7 |
               static_cast<std::uint32_t>(ref_above >> 63) << 10;
      above <<= 1;
      ref_above <<= 1;
      ref_row <<= 1;
      ref_below <<= 1;
    }
    result = word;
    return window & 1;
  }

  Bitmap& m_bitmap;
  ArithmeticDecoder m_decoder;
  std::uint8_t* const m_contexts;
  const Bitmap& m_reference;
  const std::int64_t m_dx, m_dy;
  const std::uint32_t m_mask;
  // The first is read from the bitmap being decoded, the second from the reference.
  const AdaptivePixel m_own, m_other;
  const bool m_own_moved, m_other_moved;
};

}  // namespace

void DecodeRefinement(Bitmap& bitmap, ArithmeticDecoder& decoder, Contexts& contexts, const Bitmap& reference,
                      std::int64_t dx, std::int64_t dy, const RefinementCoding& coding) {
  RefinementDecoder refinement(bitmap, decoder, contexts, reference, dx, dy, coding);
  // Without this the caller would read the same data again.
  decoder = refinement.Decode(coding.typical_prediction);
}

namespace {

// Paints symbol instances strip by strip. The state in TextNumbers and the refinement contexts
// belongs to the caller and carries over to the next text decoded with them.
class TextDecoder {
public:
  TextDecoder(Bitmap& bitmap, Budget& budget, Coder& coder, TextNumbers& numbers,
              Contexts& refinement_contexts, const Symbols& symbols, const TextCoding& coding)
      : m_bitmap(bitmap),
        m_budget(budget),
        m_coder(coder),
        m_numbers(numbers),
        m_refinement_contexts(refinement_contexts),
        m_symbols(symbols),
        m_coding(coding) {}

  void Decode() {
    // The start is stored negated and in strips: with strips of 4, a first value of 1 gives t =
    // -4, and a delta of 1 then puts the first strip at 0.
    std::int64_t t = -m_coder.Read(m_numbers.delta_t) << m_coding.log_strip_size;
    std::int64_t first_s = 0;
    std::uint32_t count = 0;
    while (count < m_coding.instance_count) {
      t += m_coder.Read(m_numbers.delta_t) << m_coding.log_strip_size;
      // Relative to the start of the strip before, not to its last symbol, so first_s is kept
      // apart from s.
      first_s += m_coder.Read(m_numbers.first_s);
      std::int64_t s = first_s;
      for (;;) {
        DecodeInstance(s, t);
        // Read even after the last instance, before the count is tested, so that the mark ending
        // the strip is used up. A symbol made of text needs this, as the same coder goes on after
        // it.
        const std::optional<std::int64_t> delta = m_coder.ReadOptional(m_numbers.delta_s);
        if (++count == m_coding.instance_count || !delta) break;
        // Place left s on the last pixel of the symbol, so the gap is counted from there.
        s += *delta + m_coding.s_offset;
      }
    }
  }

private:
  void DecodeInstance(std::int64_t& s, std::int64_t strip_t) {
    // The order of reading is fixed: place within the strip, symbol, then whether it is refined.
    const std::int64_t t = strip_t + ReadSmall(m_numbers.t_in_strip, m_coding.log_strip_size);
    const std::size_t id = ReadSymbol();
    FLX_CHECK(id < m_symbols.size() && m_symbols[id], "Bad JBIG2 symbol");
    std::shared_ptr<const Bitmap> symbol = m_symbols[id];
    if (m_coding.refined && ReadSmall(m_numbers.is_refined, 1) != 0) symbol = Refine(*symbol);
    Place(*symbol, s, t);
  }

  std::int64_t ReadSmall(Number& number, int bit_count) {
    // Strips of height 1 store no place within the strip, so nothing may be read.
    if (bit_count == 0) return 0;
    return m_coder.IsHuffman() ? m_coder.ReadBits(bit_count) : m_coder.Read(number);
  }

  std::size_t ReadSymbol() {
    if (!m_numbers.symbol_table) return m_coder.ReadSymbol(m_numbers.symbol_contexts, m_numbers.symbol_bits);
    const std::optional<std::int64_t> id = m_numbers.symbol_table->Decode(m_coder.Bits());
    FLX_CHECK(id, "Bad JBIG2 symbol");
    // A negative number becomes a huge one here and fails the range check in DecodeInstance.
    return static_cast<std::size_t>(*id);
  }

  std::shared_ptr<const Bitmap> Refine(const Bitmap& symbol) {
    const std::int64_t dw = m_coder.Read(m_numbers.refined_width);
    const std::int64_t dh = m_coder.Read(m_numbers.refined_height);
    // Half of the growth is added to the offset, rounded down: 3 gives 1 and -3 gives -2.
    const std::int64_t dx = m_coder.Read(m_numbers.refined_x) + (dw >> 1);
    const std::int64_t dy = m_coder.Read(m_numbers.refined_y) + (dh >> 1);
    auto refined = std::make_shared<Bitmap>(m_budget, symbol.Width() + dw, symbol.Height() + dh);
    if (m_coder.IsHuffman()) {
      // With prefix codes the refinement is a block of its own with a fresh arithmetic decoder,
      // and its size comes after the four numbers above. The contexts still carry over from one
      // instance to the next.
      ArithmeticDecoder decoder(m_coder.TakeBytes(m_coder.Read(m_numbers.refined_size)));
      DecodeRefinement(*refined, decoder, m_refinement_contexts, symbol, dx, dy, m_coding.refinement);
    } else {
      DecodeRefinement(*refined, m_coder.Arithmetic(), m_refinement_contexts, symbol, dx, dy,
                       m_coding.refinement);
    }
    return refined;
  }

  // S runs along the line of text, T across. The symbol's corner is at (s, t); s ends at its far edge.
  void Place(const Bitmap& symbol, std::int64_t& s, std::int64_t t) {
    const bool at_right = m_coding.corner == Corner::e_bottom_right || m_coding.corner == Corner::e_top_right;
    const bool at_bottom =
        m_coding.corner == Corner::e_bottom_left || m_coding.corner == Corner::e_bottom_right;
    // The distance from the first to the last pixel along the line, which is the height when the
    // text is transposed.
    const std::int64_t length = (m_coding.transposed ? symbol.Height() : symbol.Width()) - 1;
    const bool at_far_edge = m_coding.transposed ? at_bottom : at_right;
    // For a corner at the far edge s moves before painting, otherwise after it. A symbol 10 wide
    // at s = 20 covers 20 to 29 and leaves s at 29 either way: with a right corner s becomes 29
    // and x = 29 - 9 = 20.
    if (at_far_edge) s += length;
    const std::int64_t x = (m_coding.transposed ? t : s) - (at_right ? symbol.Width() - 1 : 0);
    const std::int64_t y = (m_coding.transposed ? s : t) - (at_bottom ? symbol.Height() - 1 : 0);
    m_bitmap.Paint(m_budget, symbol, x, y, m_coding.op);
    if (!at_far_edge) s += length;
  }

  Bitmap& m_bitmap;
  Budget& m_budget;
  Coder& m_coder;
  TextNumbers& m_numbers;
  Contexts& m_refinement_contexts;
  const Symbols& m_symbols;
  const TextCoding& m_coding;
};

// Decodes the new symbols of a dictionary, height by height, then picks those to export. New
// symbols are appended to the given ones, so a symbol's index is also the id by which later
// symbols refer to it.
class SymbolDecoder {
public:
  SymbolDecoder(Budget& budget, Coder& coder, Contexts& generic_contexts, Contexts& refinement_contexts,
                const Symbols& input_symbols, SymbolCoding& coding)
      : m_budget(budget),
        m_coder(coder),
        m_generic_contexts(generic_contexts),
        m_refinement_contexts(refinement_contexts),
        m_input_count(input_symbols.size()),
        m_coding(coding),
        m_symbols(input_symbols) {
    // Added in 64 bits so that the sum can't wrap, and charged to the budget before the memory is
    // reserved.
    const std::uint64_t total = m_input_count + std::uint64_t{coding.new_count};
    m_budget.SpendMemory(total * sizeof(Symbols::value_type));
    m_symbols.reserve(total);
    if (coding.refined) PrepareText(total);
  }

  Symbols Decode() {
    std::int64_t height = 0;
    while (NewCount() < m_coding.new_count) {
      // Heights are stored as differences from the class before, and widths likewise within a
      // class.
      height += m_coder.Read(m_coding.delta_height);
      FLX_CHECK(height >= 0, "Bad JBIG2 symbol size");
      DecodeHeightClass(height);
    }
    return Export();
  }

private:
  std::size_t NewCount() const { return m_symbols.size() - m_input_count; }

  // Symbols made of others are little text regions with fixed settings.
  void PrepareText(std::uint64_t total) {
    // Ids are wide enough for the symbols still to come, so the width stays the same throughout
    // the dictionary.
    m_text_numbers.symbol_bits = BitsToNumber(total);
    if (m_coder.IsHuffman()) {
      // With prefix codes an id takes at least one bit, even when there is just one symbol.
      m_text_numbers.symbol_bits = std::max(m_text_numbers.symbol_bits, 1);
      m_text_numbers.first_s.table = HuffmanTable::Standard(6);
      m_text_numbers.delta_s.table = HuffmanTable::Standard(8);
      m_text_numbers.delta_t.table = HuffmanTable::Standard(11);
      const std::shared_ptr<const HuffmanTable> refined = HuffmanTable::Standard(15);
      m_text_numbers.refined_width.table = m_text_numbers.refined_height.table = refined;
      m_text_numbers.refined_x.table = m_text_numbers.refined_y.table = refined;
      m_text_numbers.refined_size.table = HuffmanTable::Standard(1);
    } else {
      m_text_numbers.symbol_contexts.resize(std::size_t{1} << m_text_numbers.symbol_bits);
    }
    m_text_coding.refined = true;
    m_text_coding.refinement = m_coding.refinement;
  }

  void DecodeHeightClass(std::int64_t height) {
    std::int64_t width = 0;
    std::vector<std::int64_t> widths;
    while (const std::optional<std::int64_t> delta = m_coder.ReadOptional(m_coding.delta_width)) {
      // Widths still waiting for their shared bitmap count too, since they aren't in m_symbols
      // yet.
      FLX_CHECK(NewCount() + widths.size() < m_coding.new_count, "Too many JBIG2 symbols");
      width += *delta;
      FLX_CHECK(width >= 0, "Bad JBIG2 symbol size");
      // Here the widths come first and the pixels of the whole class after them, so decoding waits
      // until the class ends.
      if (m_coder.IsHuffman() && !m_coding.refined) {
        widths.push_back(width);
      } else {
        m_symbols.push_back(DecodeSymbol(width, height));
      }
    }
    if (!widths.empty()) DecodeCollection(widths, height);
  }

  std::shared_ptr<const Bitmap> DecodeSymbol(std::int64_t width, std::int64_t height) {
    auto symbol = std::make_shared<Bitmap>(m_budget, width, height);
    if (!m_coding.refined) {
      DecodeGeneric(*symbol, m_budget, m_coder.Arithmetic(), m_generic_contexts, m_coding.generic);
      return symbol;
    }
    // Refined symbols tell how many instances they are made of. One has a shorter form without
    // positions or size changes; any other number, 0 included, is read as a text region.
    const std::int64_t instance_count = m_coder.Read(m_coding.instance_count);
    FLX_CHECK(instance_count >= 0 && instance_count <= 0xFFFFFFFF, "Too many JBIG2 symbols");
    if (instance_count == 1) {
      RefineOne(*symbol);
    } else {
      m_text_coding.instance_count = static_cast<std::uint32_t>(instance_count);
      DecodeText(*symbol, m_budget, m_coder, m_text_numbers, m_refinement_contexts, m_symbols, m_text_coding);
    }
    return symbol;
  }

  void RefineOne(Bitmap& symbol) {
    const std::size_t id = m_coder.ReadSymbol(m_text_numbers.symbol_contexts, m_text_numbers.symbol_bits);
    const std::int64_t dx = m_coder.Read(m_text_numbers.refined_x);
    const std::int64_t dy = m_coder.Read(m_text_numbers.refined_y);
    // The id may name a symbol that isn't decoded yet, as its width allows for them.
    FLX_CHECK(id < m_symbols.size(), "Bad JBIG2 symbol");
    if (m_coder.IsHuffman()) {
      ArithmeticDecoder decoder(m_coder.TakeBytes(m_coder.Read(m_text_numbers.refined_size)));
      DecodeRefinement(symbol, decoder, m_refinement_contexts, *m_symbols[id], dx, dy, m_coding.refinement);
    } else {
      DecodeRefinement(symbol, m_coder.Arithmetic(), m_refinement_contexts, *m_symbols[id], dx, dy,
                       m_coding.refinement);
    }
  }

  // With prefix codes all symbols of a height stand side by side in one bitmap.
  void DecodeCollection(const std::vector<std::int64_t>& widths, std::int64_t height) {
    std::int64_t total_width = 0;
    for (const std::int64_t width : widths) total_width += width;
    Bitmap all(m_budget, total_width, height);
    const std::int64_t size = m_coder.Read(m_coding.bitmap_size);
    // A size of 0 means plain rows, padded to whole bytes: widths of 5 and 7 give 12 pixels, so 2
    // bytes a row.
    if (size != 0) {
      DecodeFax(all, m_coder.TakeBytes(size));
    } else {
      const std::int64_t row_size = (total_width + 7) / 8;
      for (std::int64_t y = 0; y < height; ++y) all.SetRowBytes(y, m_coder.TakeBytes(row_size));
    }
    std::int64_t x = 0;
    for (const std::int64_t width : widths) {
      m_symbols.push_back(std::make_shared<Bitmap>(all.Cut(m_budget, x, 0, width, height)));
      x += width;
    }
  }

  // Runs of symbols that aren't exported and that are take turns.
  Symbols Export() {
    Number run;
    if (m_coder.IsHuffman()) run.table = HuffmanTable::Standard(1);
    Symbols exported;
    std::size_t index = 0;
    int empty_runs = 0;
    for (bool is_exported = false; index < m_symbols.size(); is_exported = !is_exported) {
      const std::int64_t length = m_coder.Read(run);
      FLX_CHECK(length >= 0 && length <= static_cast<std::int64_t>(m_symbols.size() - index),
                "Bad list of exported JBIG2 symbols");
      // A run of 0 is valid but makes no progress, so five in succession are refused to keep the
      // loop finite.
      empty_runs = length == 0 ? empty_runs + 1 : 0;
      FLX_CHECK(empty_runs < 5, "Bad list of exported JBIG2 symbols");
      const auto first = m_symbols.begin() + static_cast<std::ptrdiff_t>(index);
      if (is_exported) exported.insert(exported.end(), first, first + length);
      index += static_cast<std::size_t>(length);
    }
    FLX_CHECK(exported.size() == m_coding.exported_count, "Bad list of exported JBIG2 symbols");
    return exported;
  }

  Budget& m_budget;
  Coder& m_coder;
  Contexts& m_generic_contexts;
  Contexts& m_refinement_contexts;
  const std::size_t m_input_count;
  // Not const, because reading its numbers changes their state.
  SymbolCoding& m_coding;
  Symbols m_symbols;  // Those given, then the new ones.
  TextNumbers m_text_numbers;
  TextCoding m_text_coding;
};

}  // namespace

void DecodeText(Bitmap& bitmap, Budget& budget, Coder& coder, TextNumbers& numbers,
                Contexts& refinement_contexts, const Symbols& symbols, const TextCoding& coding) {
  TextDecoder(bitmap, budget, coder, numbers, refinement_contexts, symbols, coding).Decode();
}

Symbols DecodeSymbols(Budget& budget, Coder& coder, Contexts& generic_contexts, Contexts& refinement_contexts,
                      const Symbols& input_symbols, SymbolCoding& coding) {
  return SymbolDecoder(budget, coder, generic_contexts, refinement_contexts, input_symbols, coding).Decode();
}

namespace {

struct Point {
  std::int64_t x, y;
};

// Where a cell's pattern goes.
Point CellPosition(const HalftoneCoding& coding, std::int64_t column, std::int64_t row) {
  // Positions have 8 fractional bits and are rounded down. With x_vector 1024, y_vector 0 and an
  // origin of 0, column 2 of row 1 lies at (8, 4). A y_vector other than 0 turns the grid.
  return {(coding.x + row * coding.y_vector + column * coding.x_vector) >> 8,
          (coding.y + row * coding.x_vector - column * coding.y_vector) >> 8};
}

// Marks cells whose pattern would lie wholly outside the region; one that touches it by a single
// pixel is kept. The one pattern given sets the size for every cell.
Bitmap FindSkippedCells(Budget& budget, const HalftoneCoding& coding, const Bitmap& region,
                        const Bitmap& pattern) {
  Bitmap skipped(budget, coding.grid_width, coding.grid_height);
  for (std::int64_t row = 0; row < std::int64_t{coding.grid_height}; ++row) {
    for (std::int64_t column = 0; column < std::int64_t{coding.grid_width}; ++column) {
      const Point at = CellPosition(coding, column, row);
      const bool outside = at.x + pattern.Width() <= 0 || at.x >= region.Width() ||
                           at.y + pattern.Height() <= 0 || at.y >= region.Height();
      // The leftmost pixel is the top bit of a word: column 70 is bit 57 of word 1.
      if (outside) skipped.Row(row)[column / 64] |= std::uint64_t{1} << (~column & 63);
    }
  }
  return skipped;
}

}  // namespace

void DecodeHalftone(Bitmap& bitmap, Budget& budget, std::span<const std::uint8_t> data,
                    const Symbols& patterns, const HalftoneCoding& coding) {
  FLX_CHECK(!patterns.empty(), "A JBIG2 halftone has no patterns");
  GenericCoding plane_coding{.pattern = coding.pattern};
  // For patterns 0 to 3 these are the usual places, so the quick row loop serves unless cells are
  // skipped.
  plane_coding.adaptive = {
      {{static_cast<std::int16_t>(coding.pattern <= 1 ? 3 : 2), -1}, {-3, -1}, {2, -2}, {-2, -2}}};
  const int plane_count = BitsToNumber(patterns.size());
  // Cells need no data when they are skipped.
  constexpr std::uint64_t cell_cost = 8;
  const std::uint64_t cell_count = std::uint64_t{coding.grid_width} * coding.grid_height;
  // The plain count is charged first, since the larger product below could wrap for a huge grid.
  budget.SpendWork(cell_count);
  budget.SpendWork(cell_count * cell_cost * (static_cast<std::uint64_t>(plane_count) + 1));
  std::optional<Bitmap> skipped;
  if (coding.skips) {
    skipped = FindSkippedCells(budget, coding, bitmap, *patterns[0]);
    plane_coding.skipped = &*skipped;
  }

  // The planes are in Gray code: each but the first holds the changes against the one above it.
  std::vector<Bitmap> planes;
  // The decoder and its contexts run on through the planes, which follow each other in one stream.
  ArithmeticDecoder decoder(data);
  Contexts contexts = MakeGenericContexts();
  for (int i = 0; i < plane_count; ++i) {
    Bitmap plane(budget, coding.grid_width, coding.grid_height);
    if (coding.fax) {
      data = data.subspan(DecodeFax(plane, data));
    } else {
      DecodeGeneric(plane, budget, decoder, contexts, plane_coding);
    }
    // The plane before is already plain binary, so one step is enough. Coded bits 1, 1, 0 of a
    // cell become 1, 0, 0, which is pattern 4.
    if (!planes.empty()) plane.Paint(budget, planes.back(), 0, 0, Operator::e_xor);
    planes.push_back(std::move(plane));
  }

  for (std::int64_t row = 0; row < std::int64_t{coding.grid_height}; ++row) {
    for (std::int64_t column = 0; column < std::int64_t{coding.grid_width}; ++column) {
      std::size_t value = 0;
      for (const Bitmap& plane : planes) value = value << 1 | (plane.Get(column, row) ? 1 : 0);
      const Point at = CellPosition(coding, column, row);
      // The planes can express more values than there are patterns: with 5 patterns and 3 planes,
      // a 7 takes the last pattern, number 4.
      bitmap.Paint(budget, *patterns[std::min(value, patterns.size() - 1)], at.x, at.y, coding.op);
    }
  }
}

}  // namespace flx::Filters::JBIG2
