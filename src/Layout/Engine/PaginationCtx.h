#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <span>
#include <string>
#include <string_view>
#include <utility>

#include "Layout/Base/FlagSet.h"
#include "Layout/Base/Units.h"
#include "Layout/Engine/ObjectPool.h"

namespace flx {
struct ShapedGlyph;
}

namespace flx::Layout {
class FloatManager;
class GlyphStore;
class LayoutFonts;
class PaginationDescription;
class PromiseStream;
class ResultBox;
class RunInfo;
class SimpleFlowDocument;
class iContentHandler;

// What a request asks for along one axis. Not to be mixed up with the flags of a result.
enum RequestFlag : std::uint32_t {
  // Whatever is too large is placed all the same.
  eForce = 0x1,
  // The size isn't final: what can grow registers for a second pass.
  eSizeOpen = 0x10,
  // Lines run through floats.
  eIgnoreFloats = 0x20,
  // The element stands in a line.
  eInLine = 0x40,
  // What doesn't fit is cut off, and nothing goes on elsewhere.
  eCutOverflow = 0x100,
  // As eForce, but only until something took up room along the axis.
  eForceFirst = 0x200,
  // In headers and footers, whose floats are drawn on every page.
  eRepeatFloats = 0x400,
  // The text goes on from the column before, for want of room there, and begins without space.
  eGoesOn = 0x800,
};
using RequestFlags = FlagSet<RequestFlag>;

// Thrown from within a page, for SimplePagination alone.
struct PaginationCancelled {};

// What all layout of one pagination shares.
class PaginationContextCore {
public:
  // All of them outlive the core. The document and the description may be null, for content without them.
  PaginationContextCore(const SimpleFlowDocument* document, const PaginationDescription* description,
                        iContentHandler& target, RunInfo& run_info);
  PaginationContextCore(const PaginationContextCore&) = delete;
  PaginationContextCore& operator=(const PaginationContextCore&) = delete;
  ~PaginationContextCore();

  const PaginationDescription* GetDescription() const { return mp_description; }
  RunInfo& GetRunInfo() const { return *mp_run_info; }
  ObjectPoolSet& GetPools() { return m_pools; }
  PromiseStream& GetStream() { return *mp_stream; }
  LayoutFonts& GetFonts() { return *mp_fonts; }
  FloatManager& GetFloats() { return *mp_floats; }

  // The page that is being filled, counted from 1, and the number that it shows.
  std::uint32_t GetActualPageNum() const { return m_actual_page_num; }
  void SetActualPageNum(std::uint32_t number) { m_actual_page_num = number; }
  std::uint32_t GetDisplayedPageNum() const { return m_displayed_page_num; }
  void SetDisplayedPageNum(std::uint32_t number) { m_displayed_page_num = number; }
  // Known only when the document shows it; else 0.
  std::uint32_t GetTotalPageCount() const { return m_total_page_count; }
  void SetTotalPageCount(std::uint32_t count) { m_total_page_count = count; }
  Point GetPageSize() const { return m_page_size; }
  void SetPageSize(Point size) { m_page_size = size; }

  // Whether text is shaped and decorated as older versions did.
  bool IsCompatible() const { return m_is_compatible; }
  void SetCompatible(bool on) { m_is_compatible = on; }
  // Whether the document has any floating box. Without one, nothing about floats needs to be recorded.
  bool HasFloats() const { return m_has_floats; }
  void SetHasFloats(bool on) { m_has_floats = on; }
  // How many pages in a row took nothing from the document. After the first, content is forced at every level
  // until something is taken, and an element that doesn't fit even so is left out, with a message.
  std::uint32_t GetStarvedPages() const { return m_starved_pages; }
  void SetStarvedPages(std::uint32_t count) { m_starved_pages = count; }

  // Tells what is left out, each only once.
  void WarnOnce(std::string_view message);

  // Ends the page, and with it the pagination, when the run was cancelled.
  void CheckCancelled() const;

  // The rectangles on the page that floats and borders are placed against.
  const Rect& RefPosition(InternalRefPos ref_type) const;
  void SetRefPosition(InternalRefPos ref_type, const Rect& rect);

  // Copies glyphs for a content handler. They last until the page is out.
  std::span<const ShapedGlyph> KeepGlyphs(std::span<const ShapedGlyph> glyphs);
  void ForgetGlyphs();

private:
  const PaginationDescription* mp_description;
  RunInfo* mp_run_info;
  // Elements hold blocks of the stream, and these hold faces and glyphs: they go in the opposite order.
  std::unique_ptr<LayoutFonts> mp_fonts;
  std::unique_ptr<GlyphStore> mp_glyphs;
  std::unique_ptr<PromiseStream> mp_stream;
  std::unique_ptr<FloatManager> mp_floats;
  ObjectPoolSet m_pools;
  std::array<Rect, static_cast<std::size_t>(InternalRefPos::eNumValues)> m_ref_positions{};
  std::uint32_t m_actual_page_num = 1;
  std::uint32_t m_displayed_page_num = 1;
  std::uint32_t m_total_page_count = 0;
  Point m_page_size;
  bool m_is_compatible = false;
  bool m_has_floats = false;
  std::set<std::string, std::less<>> m_warnings;
  std::uint32_t m_starved_pages = 0;
};

// A request to place something: where, in how much room, and under which conditions. Cheap to copy; whoever
// places children changes a copy.
class PaginationCtx {
public:
  // Deeper than any document that the model accepts.
  static constexpr std::uint32_t s_max_depth = 512;

  explicit PaginationCtx(PaginationContextCore& context_core) : core(&context_core) {}

  // A copy for what lies inside. Throws a LayoutException when that is too deep.
  PaginationCtx GetNested() const;

  template <class T, class... Args>
  T& Make(Args&&... args) const {
    return core->GetPools().Make<T>(std::forward<Args>(args)...);
  }

  void SetFlags(RequestFlags flags, bool on = true) {
    flags_along.horizontal.Set(flags, on);
    flags_along.vertical.Set(flags, on);
  }

  // Moves past what was placed, and `extra` before it, towards `d`. Its margin on that side then meets the
  // next element's. Returns its extent.
  std::int32_t AdvancePast(Direction d, const Shape& placed, std::int32_t extra);

  // Inside and outside depend on whether the page's number is odd.
  ContentAlignment ResolveAlignment(ContentAlignment alignment) const;

  PaginationContextCore* core;
  // On the page.
  Point position;
  // What is free from the position towards each side, and the margins of what was placed there.
  Shape room;
  PerAxis<RequestFlags> flags_along;
  // In which lines and blocks follow each other, and in which text runs.
  Direction block_direction = eDownDir;
  Direction inline_direction = eRightDir;
  std::uint32_t depth = 0;
};

}  // namespace flx::Layout
