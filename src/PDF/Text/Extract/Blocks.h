#pragma once
#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Text/Extract/Chain.h"

// The pieces that a page's text is laid out with: glyphs make runs, runs lines, and lines blocks. Boxes are
// normalised and, unless they say otherwise, in the layout frame; `TextFontState` explains the spaces.
namespace flx::PDF {
struct PageFont;

// One UTF-16 unit of a glyph's text.
struct GlyphRec {
  // The glyph's extent along the text, in run space.
  double x1, x2;
  std::uint32_t content_offset;
  char16_t unit;
  // Whether a blank stands between it and the one before in its run.
  bool starts_word;
  // Whether the letters of other glyphs stand for it, too.
  bool is_silent = false;
};

// How a run is set. The strings of one line mostly share it.
struct RunSetting {
  bool operator==(const RunSetting&) const = default;

  // From run space.
  Common::Matrix2D to_page;
  // In run space: the y of the pen, and what the font's reach to its sides is multiplied with.
  double pen_y, height_scale;
  const PageFont* font;
  // On the page, as stated; the size of the run is what a Type 3 font makes of it.
  double font_size;
  // How many opaque images were drawn before.
  std::size_t image_count;
  std::array<std::uint8_t, 3> color;
  bool is_upright;
};

// Glyphs of one string that no wide gap parts.
struct TRun {
  // The mean width of its glyphs, but no less than a narrow letter's.
  double CharWidth() const { return std::max(0.3 * size, (box.x2 - box.x1) / glyph_count); }
  QuadPoint GetPageQuad() const { return ToQuad(extent, setting->to_page); }

  Rect box;
  double size, baseline;
  // Where the pen starts and ends on the baseline. The box of slanted text reaches further.
  double start_x, end_x;
  TRun* next;
  // In the order of the content.
  const TRun* previous;
  // In `TextPool`, in reading order.
  std::uint32_t first_glyph, glyph_count;
  bool has_blank_before, has_blank_after;
  // Whether it repeats what another line has.
  bool is_copy;
  const RunSetting* setting;
  // The box in run space.
  Rect extent;
};

// Runs side by side.
struct TLine {
  explicit TLine(TRun& run) : box(run.box), size(run.size), runs(run) {}
  // Takes the other's runs over, at the end that they lie nearer to.
  void Absorb(const TLine& other);
  // The run at that end.
  const TRun& GetEndFacing(const Rect& other) const { return other.x1 > box.x1 ? runs.back() : runs.front(); }
  // Whether the other, a text and no accent, starts within this line. If both are drawn letter by letter,
  // some would fit each other.
  bool IsCrossedBy(const TLine& other) const;
  // Takes the other's runs over if they continue this line, or if it fits a gap.
  bool MergeHorizontal(const TLine& other);

  Rect box;
  // The mean of its runs.
  double size;
  Chain<TRun> runs;
  TLine* next = nullptr;
};

// A line that stands alone, or the lines of a paragraph.
struct Block {
  explicit Block(TLine& line) : box(line.box), size(line.size), lines(line) {}
  bool IsParagraph() const { return lines.size() > 1; }
  void AddLine(TLine& line);
  // Takes the other over if it belongs here. A paragraph is never taken over.
  bool MergeHorizontal(const Block& other);
  // Whether the other, which lies no higher, is a line that belongs here.
  bool IsContinuedBy(const Block& other) const;
  // Blocks that lie wholly lower can't be merged.
  double GetLineReach() const { return box.y1 - 0.5 * size; }
  double GetParaReach() const { return box.y1 - 1.5 * size; }

  Rect box;
  // The means of its lines, and of the distances between them.
  double size, line_spacing = 0;
  Chain<TLine> lines;
  // From 1, once the reading order is known.
  std::uint32_t flow = 0;
};

// Between the boxes along x; the negative length of their overlap when they have one.
inline double GetSignedGap(const Rect& a, const Rect& b) {
  return std::max(a.x1, b.x1) - std::min(a.x2, b.x2);
}
// The mean of `count` values, and `added_count` more.
inline double ExtendMean(double mean, std::size_t count, double added, std::size_t added_count = 1) {
  if (added == mean) return mean;
  return (mean * static_cast<double>(count) + added * static_cast<double>(added_count)) /
         static_cast<double>(count + added_count);
}

// Owns the glyphs, runs and lines of a page, and frees them all at once.
class TextPool {
public:
  template <class Item, class... Args>
  Item& Make(Args&... args) {
    static_assert(std::is_trivially_destructible_v<Item>);
    static_assert(sizeof(Item) % alignof(void*) == 0 && alignof(Item) <= alignof(void*));
    return *new (Allocate(sizeof(Item))) Item(args...);
  }
  // Ends all items, and keeps their memory for the next page.
  void Clear();
  std::span<GlyphRec> GetGlyphs(const TRun& run) {
    return {glyphs.data() + run.first_glyph, run.glyph_count};
  }

  std::vector<GlyphRec> glyphs;

private:
  static constexpr std::size_t s_chunk_size = 32 << 10;
  void* Allocate(std::size_t size) {
    if (size > m_room) TakeNextChunk();
    m_room -= size;
    return std::exchange(mp_next, mp_next + size);
  }
  void TakeNextChunk();

  std::vector<std::unique_ptr<std::byte[]>> m_chunks;
  std::size_t m_used_chunk_count = 0;
  std::byte* mp_next = nullptr;
  std::size_t m_room = 0;
};

// Laying out compares pairs of pieces, and a hostile page has too many. When this is used up or the caller
// has cancelled, the pieces stay as they are.
class PairBudget {
public:
  explicit PairBudget(const std::atomic<bool>* cancel) : mp_cancel(cancel) {}
  const std::atomic<bool>* GetCancelFlag() const { return mp_cancel; }
  bool IsCancelled() const { return mp_cancel && mp_cancel->load(std::memory_order_relaxed); }
  bool IsSpent() const { return m_spent > s_limit || IsCancelled(); }
  // False when there was not enough.
  bool Spend(std::size_t pair_count) {
    m_spent += pair_count;
    return !IsSpent();
  }

private:
  static constexpr std::uint64_t s_limit = 100'000'000;
  const std::atomic<bool>* mp_cancel;
  std::uint64_t m_spent = 0;
};

}  // namespace flx::PDF
