/*
 * Holds the state that one pagination shares, and the requests that are copied and changed on the
 * way to each child. The core owns fonts, glyphs, stream, floats and pools, and a request only
 * points to it. Glyphs that are kept stay at their address until ForgetGlyphs, after which their
 * memory is filled again.
 */
#include "Layout/Engine/PaginationCtx.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "FontSupport/TextShaper.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Floats/FloatManager.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Stream/PromiseSink.h"

namespace flx::Layout {

// Glyphs in chunks that never move. They are used again for the next page.
class GlyphStore {
public:
  std::span<const ShapedGlyph> Keep(std::span<const ShapedGlyph> glyphs) {
    if (glyphs.empty()) return {};
    // A chunk is filled only within its capacity, so the insert below doesn't reallocate and
    // earlier spans stay valid. With 4000 of 4096 places taken, 200 glyphs go to another chunk,
    // and the 96 places stay empty until Reset.
    while (m_chunk < m_chunks.size() &&
           m_chunks[m_chunk].capacity() - m_chunks[m_chunk].size() < glyphs.size()) {
      ++m_chunk;
    }
    if (m_chunk == m_chunks.size()) {
      // When the outer list grows, the chunks are moved but their buffers stay where they are.
      m_chunks.emplace_back().reserve(std::max<std::size_t>(glyphs.size(), 4096));
    }
    std::vector<ShapedGlyph>& chunk = m_chunks[m_chunk];
    const std::size_t start = chunk.size();
    chunk.insert(chunk.end(), glyphs.begin(), glyphs.end());
    return std::span(chunk).subspan(start);
  }

  void Reset() {
    // Clearing keeps the capacity, but spans handed out before must not be read any more.
    for (std::vector<ShapedGlyph>& chunk : m_chunks) chunk.clear();
    m_chunk = 0;
  }

private:
  std::vector<std::vector<ShapedGlyph>> m_chunks;
  std::size_t m_chunk = 0;
};

// The float manager receives the core while the members declared after it, such as the pools and
// the reference positions, don't exist yet. Its constructor may not use them.
PaginationContextCore::PaginationContextCore(const SimpleFlowDocument* document,
                                             const PaginationDescription* description,
                                             iContentHandler& target, RunInfo& run_info)
    : mp_description(description),
      mp_run_info(&run_info),
      mp_fonts(std::make_unique<LayoutFonts>(document, &run_info)),
      mp_glyphs(std::make_unique<GlyphStore>()),
      mp_stream(std::make_unique<PromiseStream>(target)),
      mp_floats(std::make_unique<FloatManager>(*this)) {}

PaginationContextCore::~PaginationContextCore() = default;

void PaginationContextCore::WarnOnce(std::string_view message) {
  if (!m_warnings.emplace(message).second) return;
  mp_run_info->GetSink().AddMessage(message, 3, __LINE__, __FILE__);
}

const Rect& PaginationContextCore::RefPosition(InternalRefPos ref_type) const {
  FLX_LAYOUT_CHECK(ref_type != InternalRefPos::eInternalRefPosInvalid);
  FLX_LAYOUT_CHECK(ref_type < InternalRefPos::eNumValues);
  return m_ref_positions[static_cast<std::size_t>(ref_type)];
}

void PaginationContextCore::SetRefPosition(InternalRefPos ref_type, const Rect& rect) {
  FLX_LAYOUT_CHECK(ref_type != InternalRefPos::eInternalRefPosInvalid);
  FLX_LAYOUT_CHECK(ref_type < InternalRefPos::eNumValues);
  m_ref_positions[static_cast<std::size_t>(ref_type)] = rect;
}

std::span<const ShapedGlyph> PaginationContextCore::KeepGlyphs(std::span<const ShapedGlyph> glyphs) {
  return mp_glyphs->Keep(glyphs);
}

void PaginationContextCore::ForgetGlyphs() { mp_glyphs->Reset(); }

void PaginationContextCore::CheckCancelled() const {
  if (mp_run_info->IsCancelled()) throw PaginationCancelled();
}

PaginationCtx PaginationCtx::GetNested() const {
  // A request at depth 511 still gives a nested one at 512, and that one can't be nested further.
  FLX_CHECK_AS(LayoutException, depth < s_max_depth, "The document is nested too deeply");
  PaginationCtx nested = *this;
  ++nested.depth;
  return nested;
}

// With 500 free towards `d`, an extent of 100 and an extra of 20, the position moves by 120, 380
// stay free, and 100 is returned. Behind the new position nothing is free.
std::int32_t PaginationCtx::AdvancePast(Direction d, const Shape& placed, std::int32_t extra) {
  const Direction o = Opposite(d);
  const std::int32_t length = placed.extents[d] + extra;
  room.margins[o] = placed.margins[d];
  // What has no length leaves the room on both sides as it was, and only the margin is replaced.
  if (length != 0) {
    room.extents[o] = 0;
    room.extents[d] -= length;
  }
  position += UnitVector(d) * length;
  return placed.extents[d];
}

ContentAlignment PaginationCtx::ResolveAlignment(ContentAlignment alignment) const {
  // The number shown counts, not the position in the output: inside is the beginning on page 3 and
  // the end on page 4.
  const bool is_odd = core->GetDisplayedPageNum() % 2 != 0;
  switch (alignment) {
    case AlignmentBegin:
    case AlignmentMiddle:
    case AlignmentEnd:
      return alignment;
    case AlignmentInside:
      return is_odd ? AlignmentBegin : AlignmentEnd;
    case AlignmentOutside:
      return is_odd ? AlignmentEnd : AlignmentBegin;
    default:
      FLX_LAYOUT_CHECK(!"unhandled case");
      return AlignmentBegin;
  }
}

}  // namespace flx::Layout
