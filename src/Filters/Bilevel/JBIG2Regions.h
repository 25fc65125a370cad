#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Filters/Bilevel/JBIG2Bitmap.h"
#include "Filters/Bilevel/JBIG2Coder.h"

// The decoding procedures of ITU-T T.88, clause 6. They throw when the data make no sense.
namespace flx::Filters::JBIG2 {

// A pixel of the context that an encoder may place elsewhere, relative to the pixel being decoded.
struct AdaptivePixel {
  std::int16_t x, y;
};

struct GenericCoding {
  int pattern = 0;  // The "template", 0 to 3; 4 is the extended form of 0.
  bool typical_prediction = false;
  std::array<AdaptivePixel, 12> adaptive{};  // 4 for the pattern 0, 12 for 4, else 1.
  const Bitmap* skipped = nullptr;           // Its black pixels aren't coded.
};
Contexts MakeGenericContexts();
// Fills a white bitmap. Data that end early leave the rest white.
void DecodeGeneric(Bitmap& bitmap, const Budget& budget, ArithmeticDecoder& decoder, Contexts& contexts,
                   const GenericCoding& coding);
// The same from T.6 data. Returns their size.
std::size_t DecodeFax(Bitmap& bitmap, std::span<const std::uint8_t> data);

struct RefinementCoding {
  int pattern = 0;  // 0 or 1.
  bool typical_prediction = false;
  std::array<AdaptivePixel, 2> adaptive{};  // In the new bitmap and in the reference; for pattern 0.
};
Contexts MakeRefinementContexts();
// The reference lies at (dx, dy) of the new bitmap.
void DecodeRefinement(Bitmap& bitmap, ArithmeticDecoder& decoder, Contexts& contexts, const Bitmap& reference,
                      std::int64_t dx, std::int64_t dy, const RefinementCoding& coding);

using Symbols = std::vector<std::shared_ptr<const Bitmap>>;

// The numbers of a text region, in the format's order of their code tables.
struct TextNumbers {
  Number first_s, delta_s, delta_t, refined_width, refined_height, refined_x, refined_y, refined_size;
  Number t_in_strip, is_refined;               // Never from tables.
  Contexts symbol_contexts;                    // For symbol numbers: arithmetic coding,
  std::unique_ptr<HuffmanTable> symbol_table;  // a table, or just symbol_bits without one.
  int symbol_bits = 0;
};

enum class Corner : std::uint8_t { e_bottom_left, e_top_left, e_bottom_right, e_top_right };

struct TextCoding {
  bool refined = false;
  int log_strip_size = 0;
  Corner corner = Corner::e_top_left;
  bool transposed = false;
  Operator op = Operator::e_or;
  int s_offset = 0;
  std::uint32_t instance_count = 0;
  RefinementCoding refinement;
};
void DecodeText(Bitmap& bitmap, Budget& budget, Coder& coder, TextNumbers& numbers,
                Contexts& refinement_contexts, const Symbols& symbols, const TextCoding& coding);

struct SymbolCoding {
  bool refined = false;  // New symbols are made of earlier ones.
  GenericCoding generic;
  RefinementCoding refinement;
  std::uint32_t new_count = 0;
  std::uint32_t exported_count = 0;
  Number delta_height, delta_width, bitmap_size, instance_count;
};
// Returns the exported symbols, some of which may be among those given.
Symbols DecodeSymbols(Budget& budget, Coder& coder, Contexts& generic_contexts, Contexts& refinement_contexts,
                      const Symbols& input_symbols, SymbolCoding& coding);

// A picture of numbers, coded in bit planes of the generic kind.
struct HalftoneCoding {
  bool fax = false;
  int pattern = 0;
  bool skips = false;  // Cells outside the region aren't coded.
  Operator op = Operator::e_or;
  std::uint32_t grid_width = 0, grid_height = 0;
  std::int32_t x = 0, y = 0;  // In 1/256 pixels.
  std::uint16_t x_vector = 0, y_vector = 0;
};
void DecodeHalftone(Bitmap& bitmap, Budget& budget, std::span<const std::uint8_t> data,
                    const Symbols& patterns, const HalftoneCoding& coding);

}  // namespace flx::Filters::JBIG2
