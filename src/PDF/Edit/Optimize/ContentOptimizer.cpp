/*
 * Walks a page, its annotations and the streams they draw with one reader, records images and
 * text, and can write the content anew. OptimizePage starts it, WalkContent handles one level, and
 * Record enters nested streams through WalkNested, which calls WalkContent again. A writer is
 * ended only when its level was read and written whole. GiveUp collects the resources of what
 * couldn't be entered, and m_has_old_resources gathers over the page whether the caller must still
 * reckon with old ones.
 */
#include "PDF/Edit/Optimize/ContentOptimizer.h"

#include <bit>
#include <cmath>
#include <optional>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/Edit/Optimize/Optimizer.h"
#include "PDF/Edit/Optimize/StandardKeys.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::optimizer {

using Common::Matrix2D;
using SDF::Obj;

namespace {

// Forms can draw each other over and over, each time at another size.
constexpr std::uint32_t s_max_entries = 1'000'000;

Matrix2D GetUnitScale(const Page& page) {
  const double unit = SDF::AsNumber(page.GetSDFObj()->FindObj("UserUnit")).value_or(1);
  // With a UserUnit of 2, 100 units make 200 points. Zero and negative values count as 1.
  return unit > 0 ? Matrix2D(unit, 0, 0, unit, 0, 0) : Matrix2D();
}

double GetDrawnSize(const Matrix2D& m) {
  // This is the root mean square of the lengths of the two axes: 300 by 400 gives about 0.707
  // times 500, or 354, and a square of 200 gives 200, however it is turned.
  return 0.707106781 * std::sqrt(m.m_a * m.m_a + m.m_b * m.m_b + m.m_c * m.m_c + m.m_d * m.m_d);
}

// As bits, which have an order even when they aren't numbers.
std::array<std::uint64_t, 4> GetScaleBits(const Matrix2D& m) {
  return std::bit_cast<std::array<std::uint64_t, 4>>(std::array{m.m_a, m.m_b, m.m_c, m.m_d});
}

}  // namespace

bool ContentOptimizer::OptimizePage(const Page& page, bool include) {
  if (!page.IsValid()) return true;
  m_page = page;
  m_is_page_included = include;
  m_has_old_resources = false;
  m_entries_left = s_max_entries;
  // Visits outlast the page, so a form that pages share isn't read again for the same use.
  // Dropping them bounds the memory and costs only repeated reading.
  if (m_visits.size() > s_max_entries) m_visits.clear();
  Obj& dict = *page.GetSDFObj();
  try {
    WalkPage();
    const Obj* const annots = m_walks_annotations ? SDF::FindArray(&dict, SDF::e_Annots) : nullptr;
    for (std::size_t i = 0; annots && i < annots->Size(); ++i) WalkAnnotation(annots->GetAt(i));
    StripUnlistedKeys(KeyList::page, dict);
  } catch (const Common::Exception&) {
    GiveUp(dict);
  }
  return !m_has_old_resources;
}

void ContentOptimizer::WalkPage() {
  std::optional<ElementWriter> writer;
  if (m_rewrites) writer.emplace().Begin(m_page, ElementWriter::e_replace, /*page_coordinates=*/false);
  m_reader.Begin(m_page);
  const Context context{.may_rewrite = m_rewrites, .to_paper = GetUnitScale(m_page)};
  // Returning without End gives up what was written so far, and the page keeps its old content.
  if (!WalkContent(context, writer ? &*writer : nullptr) || !writer) return;
  writer->End();
  Obj* const dict = m_page.GetSDFObj();
  // A cached view was made from the content that has just been replaced.
  if (DispCache* const cache = dict->GetDoc()->GetImpl().GetCacheSet().GetDispCache())
    cache->RemoveDispView(dict);
}

void ContentOptimizer::WalkAnnotation(Obj* dict) {
  try {
    Annot annot(dict);
    Matrix2D matrix;
    Rect visible_box;
    if (!ProcessAnnotation(m_page, annot, matrix, visible_box)) return;
    Obj* const appearance = annot.GetAppearance();
    const auto begin = [&] {
      m_reader.Begin(appearance, FindResources(*m_page.GetSDFObj()), nullptr, /*ignore_matrix=*/true);
    };
    // The context leaves may_rewrite false and there is no writer, so an appearance and all that
    // it draws are only read.
    if (TryBegin(*appearance, begin)) WalkContent({.to_paper = GetUnitScale(m_page) * matrix}, nullptr);
  } catch (const Common::Exception&) {
    // Nobody draws it either.
  }
}

bool ContentOptimizer::WalkContent(const Context& context, ElementWriter* writer) {
  bool is_whole = true;
  const ContentErrorHandler on_error = [&](const Common::Exception&) { is_whole = false; };
  while (Element* const element = NextSkippingErrors(m_reader, on_error)) {
    try {
      // First, since this gives a form without resources its own before it is read.
      if (writer && is_whole) writer->WriteElement(element);
    } catch (const Common::Exception&) {
      is_whole = false;
    }
    try {
      // Recording goes on after a failed write, since images and characters must be known even
      // where the old stream stays.
      Record(*element, context);
    } catch (const Common::Exception&) {
      is_whole = false;
    }
    m_reader.ClearChangeList();
  }
  // Once the entries have run out, nested streams are skipped, so no level that is still open
  // counts as whole.
  is_whole &= m_reader.IsWhole() && m_entries_left > 0;
  m_reader.End();
  m_has_old_resources |= !is_whole;
  return is_whole;
}

void ContentOptimizer::Record(const Element& element, const Context& context) {
  const GState& state = *element.GetGState();
  RecordPaints(state, context);
  switch (element.GetType()) {
    case Element::e_text:
      return RecordText(element, context);
    case Element::e_image:
      return RecordImage(element, context);
    case Element::e_form:
      return WalkNested(Kind::form, *element.GetXObject(), element.GetCTM(), state, context,
                        [&] { m_reader.FormBegin(); });
    default:
      return;
  }
}

void ContentOptimizer::RecordPaints(const GState& state, const Context& context) {
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    const PatternColor& pattern = state.GetPattern(side);
    // The change list is cleared after each element, so a pattern that stays set over many
    // elements is entered at the first of them only.
    if (!pattern.IsTiling() || !m_reader.IsChanged(GState::ColorAttribute(side)) ||
        state.GetColorSpace(side).GetType() != ColorSpace::e_pattern)
      continue;
    const bool is_fill = side == GState::e_fill;
    const bool is_colored = pattern.GetType() == PatternColor::e_colored_tiling_pattern;
    WalkNested(is_colored ? Kind::colored_pattern : Kind::uncolored_pattern, *pattern.GetSDFObj(),
               m_reader.GetPatternMatrix(&state, is_fill), state, context,
               [&] { m_reader.PatternBegin(&state, is_fill); });
  }
  if (state.GetSoftMask() && m_reader.IsChanged(GState::e_soft_mask)) {
    WalkNested(Kind::mask_group, *state.GetSoftMask()->GetGroupForm(), state.GetSoftMaskTransform(), state,
               context, [&] { m_reader.SoftMaskBegin(); });
  }
}

void ContentOptimizer::RecordText(const Element& text, const Context& context) {
  const Font& font = text.GetGState()->GetFont();
  // The stand-in for a missing font must not become the real one: other programs may find that.
  FLX_CHECK(!font.GetSDFObj()->IsFree(), "Missing resource");
  if (font.GetType() != Font::e_Type3) return m_fonts.Record(text);
  // Glyphs are content of their own and are read without a writer, so the font keeps its resources
  // as they are.
  m_has_old_resources = true;
  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    // Each code of a font is walked once for the whole life of this object, not once per page.
    if (!m_walked_glyphs.emplace(font.GetSerial(), it->char_code).second) continue;
    if (font.GetType3GlyphStream(it->char_code) &&
        TryBegin(*font.GetSDFObj(), [&] { m_reader.Type3FontBegin(&*it); }))
      WalkContent({.is_in_glyph = true, .to_paper = context.to_paper}, nullptr);
  }
}

void ContentOptimizer::RecordImage(const Element& image, const Context& context) {
  const double size =
      context.is_in_glyph ? ImageUsage::s_unknown_size : GetDrawnSize(context.to_paper * image.GetCTM());
  m_images.Record(*image.GetXObject(), size, m_is_page_included);
}

void ContentOptimizer::WalkNested(Kind kind, Obj& stream, const Matrix2D& matrix, const GState& state,
                                  Context context, const std::function<void()>& begin) {
  const Obj* const direct = stream.GetDirect();
  // The same form drawn at two scales makes two visits, so its images are recorded at both sizes.
  // A mere shift makes no new visit.
  const Visit visit{direct,
                    FindResources(stream) ? nullptr : m_page.GetSDFObj(),
                    GetScaleBits(context.to_paper * matrix),
                    state.GetFont() ? state.GetFont().GetSDFObj() : nullptr,
                    m_is_page_included,
                    context.is_in_glyph,
                    context.may_rewrite};
  // The insertion comes last, so a stream that is skipped because it is still open, as when a form
  // draws itself, isn't noted as visited.
  if (m_entries_left == 0 || m_open_streams.contains(direct) || !m_visits.insert(visit).second) return;
  // The last entry isn't spent on reading. It notes the page's resources as unseen once, and later
  // calls return above without doing so again.
  if (--m_entries_left == 0) return GiveUp(*m_page.GetSDFObj());

  std::optional<ElementWriter> writer;
  // A stream gets a writer at most once. A second visit, at another scale for example, only
  // records what it finds.
  if (context.may_rewrite && m_rewrite_attempts.insert(direct).second) writer.emplace().Begin(&stream);
  // The reader drops all colours in there, which other uses of a form would miss.
  if (kind == Kind::uncolored_pattern) context.may_rewrite = false;
  if (!TryBegin(stream, begin)) return;
  m_open_streams.insert(direct);
  // This also runs when an exception passes through, or else the stream would count as open for
  // good and be skipped from then on.
  const Common::ScopeExit close([&] { m_open_streams.erase(direct); });
  if (!WalkContent(context, writer ? &*writer : nullptr) || !writer) return;
  writer->End();
  if (kind == Kind::form) StripUnlistedKeys(KeyList::form, stream);
}

bool ContentOptimizer::TryBegin(const Obj& holder, const std::function<void()>& begin) {
  try {
    begin();
    return true;
  } catch (const Common::Exception&) {
    // Content without resources of its own draws on those of the page, so these are noted in its
    // place.
    GiveUp(FindResources(holder) ? holder : *m_page.GetSDFObj());
    return false;
  }
}

void ContentOptimizer::GiveUp(const Obj& holder) {
  m_has_old_resources = true;
  m_unseen.AddResources(FindResources(holder));
}

}  // namespace flx::PDF::optimizer
