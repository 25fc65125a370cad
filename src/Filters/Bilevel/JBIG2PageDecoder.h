#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>

#include "Filters/Bilevel/JBIG2Regions.h"

namespace flx::Filters::JBIG2 {

// Decodes the first page of embedded JBIG2 data: segments one after the other, those that pages share
// included.
class PageDecoder {
public:
  PageDecoder(std::uint64_t picture_bytes, std::span<const std::uint8_t> data, const Cancellable& filter)
      : m_data(data), m_budget(picture_bytes, data.size(), filter) {}

  // Throws when the data are damaged, unless a part of the page could be painted. Null when they hold no
  // page.
  const Bitmap* Decode();
  bool HasFailed() const { return m_has_failed; }

private:
  // What later segments may refer to.
  struct Result {
    Symbols symbols;  // Of a symbol or a pattern dictionary.
    bool is_patterns = false;
    std::shared_ptr<const HuffmanTable> table;
    std::shared_ptr<const Bitmap> region;
    // The contexts that a symbol dictionary leaves to the next one.
    Contexts generic_contexts, refinement_contexts;
  };
  struct Segment;
  struct Region;
  class Reader;
  class TableChooser;

  static void SkipFileHeader(Reader& reader);
  static Segment ReadSegment(Reader& reader);
  bool DecodeSegment(const Segment& segment);
  void StartPage(Reader reader);
  void EndStripe(Reader reader);
  void DecodeSymbolDictionary(const Segment& segment);
  void DecodePatternDictionary(const Segment& segment);
  void DecodeRegion(const Segment& segment);
  Bitmap DecodeTextRegion(const Segment& segment, Reader reader, const Region& region);
  Bitmap DecodeHalftoneRegion(const Segment& segment, Reader reader, const Region& region);
  Bitmap DecodeGenericRegion(Reader reader, const Region& region);
  Bitmap DecodeRefinementRegion(const Segment& segment, Reader reader, const Region& region);

  std::unique_ptr<HuffmanTable> ReadSymbolTable(Coder& coder, std::size_t symbol_count);
  Symbols ReferredSymbols(const Segment& segment, bool patterns);
  const Result* FindResult(std::uint32_t number) const;

  const std::span<const std::uint8_t> m_data;
  Budget m_budget;
  std::map<std::uint32_t, Result> m_results;
  std::optional<Bitmap> m_page;
  bool m_page_is_black = false;
  bool m_height_is_unknown = false;
  bool m_is_painted = false;
  bool m_has_failed = false;
};

}  // namespace flx::Filters::JBIG2
