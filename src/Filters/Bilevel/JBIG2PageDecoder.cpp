/*
 * Decodes the segments of one JBIG2 page into a bitmap. Decode walks the data in order:
 * ReadSegment splits off a header and its data, and DecodeSegment sends them to the method for
 * their type. Dictionaries, code tables and unpainted regions are stored in m_results by segment
 * number, where later segments find them, so what is referred to must come first. Painted regions
 * are combined with m_page, which a page information segment has to create before them. The
 * methods here parse headers and fill coding structs, and leave the pixels to other functions,
 * which share one budget.
 */
#include "Filters/Bilevel/JBIG2PageDecoder.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"

namespace flx::Filters::JBIG2 {

namespace {

// As a segment's size or a page's height, it means that the header leaves the value open.
constexpr std::uint32_t s_unknown = 0xFFFFFFFF;

enum SegmentType : std::uint8_t {
  e_symbol_dictionary = 0,
  e_text_region = 4,
  e_pattern_dictionary = 16,
  e_halftone_region = 20,
  e_generic_region = 36,
  e_refinement_region = 40,
  e_page_information = 48,
  e_end_of_page = 49,
  e_end_of_stripe = 50,
  e_end_of_file = 51,
  e_tables = 53,
};

}  // namespace

// Reads a segment's header fields.
class PageDecoder::Reader {
public:
  explicit Reader(std::span<const std::uint8_t> data) : m_data(data) {}

  std::uint32_t Read(int byte_count) {
    const std::span<const std::uint8_t> bytes = Take(static_cast<std::size_t>(byte_count));
    std::uint32_t value = 0;
    for (const std::uint8_t byte : bytes) value = value << 8 | byte;
    return value;
  }
  std::span<const std::uint8_t> Take(std::size_t size) {
    FLX_CHECK(size <= m_data.size(), "The JBIG2 data end early");
    return std::exchange(m_data, m_data.subspan(size)).first(size);
  }
  template <std::size_t Count>
  void ReadPixels(std::array<AdaptivePixel, Count>& pixels, std::size_t count) {
    // Braces evaluate from left to right, so the horizontal offset is read before the vertical
    // one. The bytes are signed: 0xFF is -1.
    for (std::size_t i = 0; i < count; ++i)
      pixels[i] = {static_cast<std::int8_t>(Read(1)), static_cast<std::int8_t>(Read(1))};
  }
  std::span<const std::uint8_t> Rest() const { return m_data; }

private:
  std::span<const std::uint8_t> m_data;
};

struct PageDecoder::Segment {
  std::uint32_t number = 0;
  std::uint8_t type = 0;
  // In the order of the header, which decides the numbering of symbols and which own table is used
  // next.
  std::vector<std::uint32_t> referred;
  std::span<const std::uint8_t> data;
  bool has_unknown_size = false;  // The number of rows then follows the region.
};

struct PageDecoder::Region {
  std::uint32_t width, height, x, y;
  Operator op;
};

// Picks the code tables that a segment's flags name. Its own tables are used in the order it refers to them.
class PageDecoder::TableChooser {
public:
  TableChooser(const PageDecoder& decoder, const Segment& segment) {
    for (const std::uint32_t number : segment.referred) {
      const Result* result = decoder.FindResult(number);
      if (result && result->table) m_own_tables.push_back(result->table);
    }
  }
  // The choices are the numbers of standard tables; any further one means an own table.
  std::shared_ptr<const HuffmanTable> Choose(std::uint32_t choice,
                                             std::initializer_list<int> standard_tables) {
    // With {4, 5}, choice 1 gives standard table 5, and 2 or 3 takes the next own table.
    if (choice < standard_tables.size()) return HuffmanTable::Standard(standard_tables.begin()[choice]);
    FLX_CHECK(m_used < m_own_tables.size(), "A JBIG2 code table is missing");
    // An own table is handed out once, so callers must choose in the order in which the standard
    // lists the fields.
    return m_own_tables[m_used++];
  }

private:
  std::vector<std::shared_ptr<const HuffmanTable>> m_own_tables;
  std::size_t m_used = 0;
};

namespace {

// The size of a generic region whose header leaves it open: a marker ends it, and the number of its rows
// follows.
std::size_t FindRegionSize(std::span<const std::uint8_t> data) {
  // Width, height, x and y take four bytes each and the operator one; the flags of the generic
  // region come next.
  constexpr std::size_t region_header = 17;
  FLX_CHECK(data.size() > region_header, "The JBIG2 data end early");
  const bool fax = (data[region_header] & 1) != 0;
  const std::uint8_t marker[] = {static_cast<std::uint8_t>(fax ? 0x00 : 0xFF),
                                 static_cast<std::uint8_t>(fax ? 0x00 : 0xAC)};
  // Starts after the flags byte, so that it can't be taken for part of the marker.
  const auto found = std::search(data.begin() + region_header + 1, data.end(), marker, marker + 2);
  FLX_CHECK(data.end() - found >= 6, "The JBIG2 data end early");
  return static_cast<std::size_t>(found - data.begin()) + 6;
}

}  // namespace

const Bitmap* PageDecoder::Decode() {
  // Four bytes of number, one each of flags, count and page, and four of size, with no segment
  // referred to.
  constexpr std::size_t smallest_header = 11;
  Reader reader(m_data);
  try {
    while (reader.Rest().size() >= smallest_header) {
      SkipFileHeader(reader);
      if (!DecodeSegment(ReadSegment(reader))) break;
    }
  } catch (const Common::Exception&) {
    // Once a region is on the page, a failure keeps what is there and is only noted; before that
    // there is nothing to show.
    if (!m_is_painted) throw;
    m_has_failed = true;
  }
  return m_page ? &*m_page : nullptr;
}

// Some programs embed whole files.
void PageDecoder::SkipFileHeader(Reader& reader) {
  constexpr std::uint8_t signature[] = {0x97, 'J', 'B', '2', '\r', '\n', 0x1A, '\n'};
  const std::span<const std::uint8_t> data = reader.Rest();
  // Decode has made sure of eleven bytes, so the comparison with these eight stays within the
  // data.
  if (!std::equal(std::begin(signature), std::end(signature), data.begin())) return;
  reader.Take(sizeof signature);
  // The bit is set if the number of pages is unknown, and then the field is absent.
  const bool has_page_count = (reader.Read(1) & 2) == 0;
  if (has_page_count) reader.Take(4);
}

PageDecoder::Segment PageDecoder::ReadSegment(Reader& reader) {
  Segment segment;
  segment.number = reader.Read(4);
  const std::uint32_t flags = reader.Read(1);
  segment.type = flags & 63;
  const std::uint32_t count_byte = reader.Read(1);
  // Up to four references fit in the top three bits. A 7 marks the long form, whose count has 29
  // bits.
  std::uint32_t referred_count = count_byte >> 5;
  if (referred_count == 7) {
    referred_count = (count_byte & 31) << 24 | reader.Read(3);
    // One bit for each referred segment and one for this one, rounded up: 8 references take 9
    // bits, so 8 / 8 + 1 = 2 bytes.
    reader.Take(referred_count / 8 + 1);  // Which segments are still needed later.
  }
  // References point to lower numbers, so this segment's own number tells how many bytes they
  // need: up to 256, one is enough for 0 to 255.
  const int number_size = segment.number <= 256 ? 1 : segment.number <= 65536 ? 2 : 4;
  // A reference takes at least a byte, so a count beyond the rest can't be right, and is refused
  // before the list grows.
  FLX_CHECK(referred_count <= reader.Rest().size(), "The JBIG2 data end early");
  for (std::uint32_t i = 0; i < referred_count; ++i) segment.referred.push_back(reader.Read(number_size));
  reader.Take(flags & 64 ? 4 : 1);  // The page.
  const std::uint32_t size = reader.Read(4);
  segment.has_unknown_size = size == s_unknown;
  const std::size_t known_size = size == s_unknown ? FindRegionSize(reader.Rest()) : size;
  // A stream that was cut short still shows the first part of its last region.
  segment.data = reader.Take(std::min(known_size, reader.Rest().size()));
  return segment;
}

// Returns false after the last segment of the page.
bool PageDecoder::DecodeSegment(const Segment& segment) {
  switch (segment.type) {
    case e_symbol_dictionary:
      DecodeSymbolDictionary(segment);
      return true;
    case e_pattern_dictionary:
      DecodePatternDictionary(segment);
      return true;
    case e_tables:
      m_results[segment.number].table = std::make_shared<HuffmanTable>(segment.data);
      return true;
    case e_page_information:
      if (m_page) return false;
      StartPage(Reader(segment.data));
      return true;
    case e_end_of_stripe:
      EndStripe(Reader(segment.data));
      return true;
    case e_end_of_page:
    case e_end_of_file:
      // These end the work only once a page has begun, so that shared segments that end this way
      // don't hide the page after them.
      return !m_page;
    default:
      DecodeRegion(segment);
      return true;
  }
}

void PageDecoder::StartPage(Reader reader) {
  const std::uint32_t width = reader.Read(4);
  const std::uint32_t height = reader.Read(4);
  reader.Take(8);  // The resolution.
  m_page_is_black = (reader.Read(1) & 4) != 0;
  m_height_is_unknown = height == s_unknown;
  // A page of unknown height starts without rows and grows with stripes and regions.
  m_page.emplace(m_budget, width, m_height_is_unknown ? 0 : height, m_page_is_black);
}

void PageDecoder::EndStripe(Reader reader) {
  // Rows count from 0, so a last row of 99 makes a page of 100. The 64 bits keep the + 1 from
  // wrapping.
  const std::int64_t last_row = reader.Read(4);
  if (m_page && m_height_is_unknown) m_page->Grow(m_budget, last_row + 1, m_page_is_black);
}

void PageDecoder::DecodeRegion(const Segment& segment) {
  // Clears the low bits: 39 & ~3 is 36, a generic region to paint, while 36 itself stays the same
  // and is kept for later.
  const int type = segment.type & ~3;
  const bool is_region = type == e_text_region || type == e_halftone_region || type == e_generic_region ||
                         type == e_refinement_region;
  if (!is_region) return;
  Reader reader(segment.data);
  Region region{reader.Read(4), reader.Read(4), reader.Read(4), reader.Read(4), Operator::e_or};
  // Values 5 to 7 of the three bits count as 4.
  region.op = static_cast<Operator>(std::min<std::uint32_t>(reader.Read(1) & 7, 4));
  // The row count after the marker can only make the region shorter. FindRegionSize has made sure
  // that it is there.
  if (segment.has_unknown_size) region.height = std::min(region.height, Reader(segment.data.last(4)).Read(4));

  const bool is_painted = segment.type != type;
  // A few bytes can ask for millions of rows below the page.
  if (is_painted && type == e_generic_region && m_page && !m_height_is_unknown) {
    // On a page of 100 rows, a region at row 90 needs only 10. Rows are decoded from the top, so
    // leaving out the last ones doesn't change the others.
    const std::int64_t shown = std::max<std::int64_t>(m_page->Height() - region.y, 0);
    region.height = static_cast<std::uint32_t>(std::min<std::int64_t>(region.height, shown));
  }

  Bitmap bitmap = type == e_text_region         ? DecodeTextRegion(segment, reader, region)
                  : type == e_halftone_region   ? DecodeHalftoneRegion(segment, reader, region)
                  : type == e_refinement_region ? DecodeRefinementRegion(segment, reader, region)
                                                : DecodeGenericRegion(reader, region);
  if (!is_painted) {  // Only for later refinement.
    m_results[segment.number].region = std::make_shared<Bitmap>(std::move(bitmap));
    return;
  }
  FLX_CHECK(m_page, "A JBIG2 region without a page");
  if (m_height_is_unknown) m_page->Grow(m_budget, std::int64_t{region.y} + region.height, m_page_is_black);
  m_page->Paint(m_budget, bitmap, region.x, region.y, region.op);
  m_is_painted = true;
}

const PageDecoder::Result* PageDecoder::FindResult(std::uint32_t number) const {
  const auto found = m_results.find(number);
  return found == m_results.end() ? nullptr : &found->second;
}

Symbols PageDecoder::ReferredSymbols(const Segment& segment, bool patterns) {
  Symbols symbols;
  for (const std::uint32_t number : segment.referred) {
    const Result* result = FindResult(number);
    if (!result || result->is_patterns != patterns) continue;
    m_budget.SpendMemory(result->symbols.size() * sizeof(Symbols::value_type));
    // Symbol numbers run on from one dictionary to the next: after one of 10 symbols, the second
    // starts at 10. The bitmaps themselves are shared.
    symbols.insert(symbols.end(), result->symbols.begin(), result->symbols.end());
  }
  return symbols;
}

void PageDecoder::DecodeSymbolDictionary(const Segment& segment) {
  Reader reader(segment.data);
  const std::uint32_t flags = reader.Read(2);
  const bool huffman = (flags & 1) != 0;
  SymbolCoding coding;
  coding.refined = (flags & 2) != 0;
  coding.generic.pattern = flags >> 10 & 3;
  coding.refinement.pattern = flags >> 12 & 1;
  if (huffman) {
    TableChooser tables(*this, segment);
    coding.delta_height.table = tables.Choose(flags >> 2 & 3, {4, 5});
    coding.delta_width.table = tables.Choose(flags >> 4 & 3, {2, 3});
    coding.bitmap_size.table = tables.Choose(flags >> 6 & 1, {1});
    coding.instance_count.table = tables.Choose(flags >> 7 & 1, {1});
  } else {
    // Pattern 0 has four adaptive pixels, the others one. With Huffman coding the header has none.
    reader.ReadPixels(coding.generic.adaptive, coding.generic.pattern == 0 ? 4 : 1);
  }
  if (coding.refined && coding.refinement.pattern == 0) reader.ReadPixels(coding.refinement.adaptive, 2);
  coding.exported_count = reader.Read(4);
  coding.new_count = reader.Read(4);

  Result result;
  result.generic_contexts = MakeGenericContexts();
  result.refinement_contexts = MakeRefinementContexts();
  const bool continues_contexts = (flags & 0x100) != 0;
  const bool keeps_contexts = (flags & 0x200) != 0;
  if (continues_contexts) {
    // Only the last referred segment counts, and it must have kept its contexts; an empty set
    // means that it didn't.
    const Result* last = segment.referred.empty() ? nullptr : FindResult(segment.referred.back());
    FLX_CHECK(last && !last->generic_contexts.empty(), "JBIG2 contexts are missing");
    result.generic_contexts = last->generic_contexts;
    result.refinement_contexts = last->refinement_contexts;
  }
  Coder coder(reader.Rest(), huffman);
  result.symbols = DecodeSymbols(m_budget, coder, result.generic_contexts, result.refinement_contexts,
                                 ReferredSymbols(segment, false), coding);
  // DecodeSymbols has adapted them by now, and that is the state from which a later dictionary
  // continues.
  if (keeps_contexts) {
    m_budget.SpendMemory(result.generic_contexts.size() + result.refinement_contexts.size());
  } else {
    result.generic_contexts = {};
    result.refinement_contexts = {};
  }
  // Stored only after all went well, and in place of any earlier result of that number.
  m_results[segment.number] = std::move(result);
}

// The patterns stand side by side in one bitmap.
void PageDecoder::DecodePatternDictionary(const Segment& segment) {
  Reader reader(segment.data);
  const std::uint32_t flags = reader.Read(1);
  const std::int64_t width = reader.Read(1);
  const std::int64_t height = reader.Read(1);
  // The field holds the largest number, so 0 means one pattern; 64 bits keep the + 1 from
  // wrapping.
  const std::int64_t count = std::int64_t{reader.Read(4)} + 1;
  Bitmap all(m_budget, count * width, height);
  if (flags & 1) {
    DecodeFax(all, reader.Rest());
  } else {
    // The first adaptive pixel lies one pattern to the left: for a width of 8, at (-8, 0), the
    // same spot in the pattern before.
    const GenericCoding coding{
        .pattern = static_cast<int>(flags >> 1 & 3),
        .adaptive = {{{static_cast<std::int16_t>(-width), 0}, {-3, -1}, {2, -2}, {-2, -2}}}};
    ArithmeticDecoder decoder(reader.Rest());
    Contexts contexts = MakeGenericContexts();
    DecodeGeneric(all, m_budget, decoder, contexts, coding);
  }
  Result& result = m_results[segment.number];
  result = {};
  result.is_patterns = true;
  for (std::int64_t i = 0; i < count; ++i)
    result.symbols.push_back(std::make_shared<Bitmap>(all.Cut(m_budget, i * width, 0, width, height)));
}

// The code lengths of the symbols' numbers are themselves coded, with runs of equal ones (T.88, 7.4.3.1.7).
std::unique_ptr<HuffmanTable> PageDecoder::ReadSymbolTable(Coder& coder, std::size_t symbol_count) {
  // Codes 0 to 31 give a length, and 32 to 34 a run. The length of each of these codes is itself
  // four bits.
  std::vector<HuffmanTable::Line> run_lines(35);
  for (std::size_t i = 0; i < run_lines.size(); ++i)
    run_lines[i] = {static_cast<std::uint8_t>(coder.ReadBits(4)), 0, static_cast<std::int64_t>(i)};
  const HuffmanTable run_table(std::move(run_lines));
  std::vector<HuffmanTable::Line> lines;
  m_budget.SpendMemory(symbol_count * sizeof(HuffmanTable::Line));
  while (lines.size() < symbol_count) {
    const std::int64_t code = run_table.Decode(coder.Bits()).value_or(0);
    std::size_t repeats = 1;
    std::uint8_t length = 0;
    if (code < 32) {
      length = static_cast<std::uint8_t>(code);
    } else if (code == 32) {
      FLX_CHECK(!lines.empty(), "Bad JBIG2 code table");
      length = lines.back().prefix_length;
      // Two bits make 3 to 6 repeats of the last length.
      repeats = coder.ReadBits(2) + 3;
    } else {
      // Zeros, which mark symbols without a code: 3 to 10 of them for 33, and 11 to 138 for 34.
      repeats = code == 33 ? coder.ReadBits(3) + 3 : coder.ReadBits(7) + 11;
    }
    // A run that goes past the last symbol is cut off.
    for (; repeats > 0 && lines.size() < symbol_count; --repeats)
      lines.push_back({length, 0, static_cast<std::int64_t>(lines.size())});
  }
  coder.SkipToByte();
  return std::make_unique<HuffmanTable>(std::move(lines));
}

Bitmap PageDecoder::DecodeTextRegion(const Segment& segment, Reader reader, const Region& region) {
  const std::uint32_t flags = reader.Read(2);
  const bool huffman = (flags & 1) != 0;
  TextCoding coding;
  coding.refined = (flags & 2) != 0;
  coding.log_strip_size = flags >> 2 & 3;
  coding.corner = static_cast<Corner>(flags >> 4 & 3);
  coding.transposed = (flags & 0x40) != 0;
  coding.op = static_cast<Operator>(flags >> 7 & 3);
  const bool is_black = (flags & 0x200) != 0;
  coding.s_offset = static_cast<int>(flags >> 10 & 31);
  // Five bits with a sign: 31 becomes -1, and 16 becomes -16.
  if (coding.s_offset > 15) coding.s_offset -= 32;
  coding.refinement.pattern = flags >> 15 & 1;

  TextNumbers numbers;
  if (huffman) {
    const std::uint32_t choices = reader.Read(2);
    TableChooser tables(*this, segment);
    numbers.first_s.table = tables.Choose(choices & 3, {6, 7});
    numbers.delta_s.table = tables.Choose(choices >> 2 & 3, {8, 9, 10});
    numbers.delta_t.table = tables.Choose(choices >> 4 & 3, {11, 12, 13});
    numbers.refined_width.table = tables.Choose(choices >> 6 & 3, {14, 15});
    numbers.refined_height.table = tables.Choose(choices >> 8 & 3, {14, 15});
    numbers.refined_x.table = tables.Choose(choices >> 10 & 3, {14, 15});
    numbers.refined_y.table = tables.Choose(choices >> 12 & 3, {14, 15});
    numbers.refined_size.table = tables.Choose(choices >> 14 & 1, {1});
  }
  if (coding.refined && coding.refinement.pattern == 0) reader.ReadPixels(coding.refinement.adaptive, 2);
  coding.instance_count = reader.Read(4);

  const Symbols symbols = ReferredSymbols(segment, false);
  Coder coder(reader.Rest(), huffman);
  if (huffman) {
    numbers.symbol_table = ReadSymbolTable(coder, symbols.size());
  } else {
    numbers.symbol_bits = BitsToNumber(symbols.size());
    // A context for each beginning of a number, with a 1 put in front: 3 bits need the indices 1
    // to 7, so 8 entries.
    numbers.symbol_contexts.resize(std::size_t{1} << numbers.symbol_bits);
  }
  Bitmap bitmap(m_budget, region.width, region.height, is_black);
  Contexts refinement_contexts = MakeRefinementContexts();
  DecodeText(bitmap, m_budget, coder, numbers, refinement_contexts, symbols, coding);
  return bitmap;
}

Bitmap PageDecoder::DecodeHalftoneRegion(const Segment& segment, Reader reader, const Region& region) {
  const std::uint32_t flags = reader.Read(1);
  HalftoneCoding coding;
  coding.fax = (flags & 1) != 0;
  coding.pattern = flags >> 1 & 3;
  coding.skips = (flags & 8) != 0;
  coding.op = static_cast<Operator>(std::min<std::uint32_t>(flags >> 4 & 7, 4));
  coding.grid_width = reader.Read(4);
  coding.grid_height = reader.Read(4);
  // The grid may start left of the region or above it, hence the signs, while the vectors are
  // unsigned.
  coding.x = static_cast<std::int32_t>(reader.Read(4));
  coding.y = static_cast<std::int32_t>(reader.Read(4));
  coding.x_vector = static_cast<std::uint16_t>(reader.Read(2));
  coding.y_vector = static_cast<std::uint16_t>(reader.Read(2));
  const bool is_black = (flags & 0x80) != 0;
  Bitmap bitmap(m_budget, region.width, region.height, is_black);
  DecodeHalftone(bitmap, m_budget, reader.Rest(), ReferredSymbols(segment, true), coding);
  return bitmap;
}

Bitmap PageDecoder::DecodeGenericRegion(Reader reader, const Region& region) {
  const std::uint32_t flags = reader.Read(1);
  Bitmap bitmap(m_budget, region.width, region.height);
  // Fax data follow the flags directly, without adaptive pixels.
  if (flags & 1) {
    DecodeFax(bitmap, reader.Rest());
    return bitmap;
  }
  GenericCoding coding{.pattern = static_cast<int>(flags >> 1 & 3), .typical_prediction = (flags & 8) != 0};
  // The flag counts only with pattern 0. It brings 12 adaptive pixels, and DecodeGeneric gets this
  // form as pattern 4.
  const bool is_extended = coding.pattern == 0 && (flags & 16) != 0;
  reader.ReadPixels(coding.adaptive, is_extended ? 12 : coding.pattern == 0 ? 4 : 1);
  if (is_extended) coding.pattern = 4;
  ArithmeticDecoder decoder(reader.Rest());
  Contexts contexts = MakeGenericContexts();
  DecodeGeneric(bitmap, m_budget, decoder, contexts, coding);
  return bitmap;
}

// Refines an earlier region, or what stands on the page already.
Bitmap PageDecoder::DecodeRefinementRegion(const Segment& segment, Reader reader, const Region& region) {
  const std::uint32_t flags = reader.Read(1);
  RefinementCoding coding{.pattern = static_cast<int>(flags & 1), .typical_prediction = (flags & 2) != 0};
  if (coding.pattern == 0) reader.ReadPixels(coding.adaptive, 2);
  std::shared_ptr<const Bitmap> reference;
  for (const std::uint32_t number : segment.referred) {
    const Result* result = FindResult(number);
    // If several regions are referred to, the last one wins.
    if (result && result->region) reference = result->region;
  }
  if (!reference) {
    FLX_CHECK(m_page, "A JBIG2 region without a page");
    // Cut to the region's place and size, so the reference needs no offset and 0, 0 is passed
    // below.
    reference =
        std::make_shared<Bitmap>(m_page->Cut(m_budget, region.x, region.y, region.width, region.height));
  }
  Bitmap bitmap(m_budget, region.width, region.height);
  ArithmeticDecoder decoder(reader.Rest());
  Contexts contexts = MakeRefinementContexts();
  DecodeRefinement(bitmap, decoder, contexts, *reference, 0, 0, coding);
  return bitmap;
}

}  // namespace flx::Filters::JBIG2
