/*
 * Reads content element by element, reports what PDF/A forbids in it, and gathers what it uses.
 * CheckOutermost starts at a page or an appearance, CheckOnce reads a piece once for each key and
 * keeps its Summary, and CheckInner goes down into forms, patterns, masks and glyphs with the same
 * reader and adds their use to the outer scope. A conversion repairs resources as soon as a piece
 * has been read, but puts off rewriting content until the outermost piece is done, and then reads
 * the new content again.
 */
#include "PDF/PDFA/Checks/ContentCheck.h"

#include <map>
#include <optional>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "Common/ScopeExit.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/State/GStateChanges.h"
#include "PDF/Font/Encoding/CMap.h"
#include "PDF/PDFA/Checks/ResourceChecks.h"
#include "PDF/PDFA/Checks/TextCheck.h"
#include "PDF/PDFA/ContentRewriter.h"
#include "PDF/Pages/Page.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {

using SDF::Obj;

namespace {

using Kind = ContentSource::Kind;

constexpr int s_max_q_depth = 28;
constexpr GState::Side s_sides[] = {GState::e_fill, GState::e_stroke};

// What all who draw a piece of content must know of it, since only the first reads it.
struct Summary {
  ContentUse use;
  // By side: whether it paints in the colour of whoever draws it.
  bool inherits_color[2] = {};
  // What a glyph procedure declares; none when it draws nothing.
  std::optional<double> glyph_width;
};

// A piece of content that is being read.
struct Scope {
  ContentSource source;
  // The content that draws it.
  Scope* outer = nullptr;
  // Its own, or those that it borrows. May be null.
  Obj* resources = nullptr;
  Summary summary = {};
  // Bits of ResourceCheck::Flaw that tell Repair what to mend in the resources. Inner content may
  // set some here too.
  std::uint32_t flaws = 0;
  // Puts the content on the list for rewriting once it has been read.
  bool needs_rewrite = false;
  // How many marked-content sequences are open, from the outermost that has /ActualText on.
  int actual_text_depth = 0;
  // The handles keep the addresses from being used again.
  std::unordered_map<const SDF::SharedResource*, ColorSpace> checked_spaces = {};
  // By side, the space last painted with. Compared by address, it spares most paints any further
  // look.
  const SDF::SharedResource* last_spaces[2] = {};
};

// An empty text counts as none.
bool HasActualText(const Obj* properties) {
  const Obj* const text = properties && properties->IsDict() ? properties->FindObj("ActualText") : nullptr;
  return text && text->IsString() && text->Size() > 0;
}

}  // namespace

class ContentCheckImpl {
public:
  explicit ContentCheckImpl(PDFACheckContext& context)
      : m_context(context), m_resources(context), m_text(context) {}

  // For a page or an appearance.
  ContentUse CheckOutermost(const ContentSource& source, const Page& page);
  void EmbedFonts() { m_text.EmbedFonts(); }

private:
  using ContentKey = std::tuple<const Obj*, const Obj*, std::uint64_t>;

  ContentKey MakeKey(const ContentSource& source) const;
  const Summary& Read(const ContentSource& source);
  template <class Begin>
  const Summary& CheckOnce(const ContentSource& source, Scope* outer, Begin begin);
  template <class Begin>
  const Summary& CheckInner(ContentSource source, Scope& outer, Begin begin);
  Obj* FindResources(const ContentSource& source) const;
  void CheckElements(Scope& scope);
  void ReportDamage(const Common::Exception& error, const Scope& scope) const;
  bool TakeRewriteRequest() const;
  void RewritePendingContent();

  void CheckElement(Element& element, Scope& scope);
  void CheckStateChange(GState::Attribute attribute, const GState& state, Scope& scope);
  void NoteTransparency(Scope& scope, ErrorCode id, ResourceCheck::Flaw flaw, const Obj* obj) const;
  void CheckSoftMaskGroup(const SoftMask& mask, Scope& scope);
  void CheckPaint(const GState& state, GState::Side side, Scope& scope);
  void CheckPaintSpace(const ColorSpace& space, Scope& scope);
  void CheckOverprint(const GState& state, GState::Side side, Scope& scope) const;
  void CheckText(const Element& text, Scope& scope);
  void CheckType3Glyphs(const Element& text, Scope& scope);
  void CheckImage(const Element& image, Scope& scope);
  void CheckForm(const Element& form, Scope& scope);

  PDFACheckContext& m_context;
  ResourceCheck m_resources;
  TextCheck m_text;
  // One reader serves all levels: inner content is begun while the outer is still open, and ended
  // before the outer goes on.
  ElementReader m_reader;
  // Each is entered before it is read, so that content that draws itself ends.
  std::map<ContentKey, Summary> m_summaries;
  // Inner content comes before that which draws it.
  std::vector<ContentSource> m_rewrites;
  Page m_page;
  // Counts on through forms, patterns and glyphs.
  int m_q_depth = 0;
};

// --- Pieces of content

ContentUse ContentCheckImpl::CheckOutermost(const ContentSource& source, const Page& page) {
  m_page = page;
  // An exception may have left entries of an earlier call behind.
  m_rewrites.clear();
  // Copied, since rewriting erases summaries.
  const ContentUse use = Read(source).use;
  RewritePendingContent();
  return use;
}

// A conversion reads a stream again when it may show other fonts, which would otherwise lose its glyphs.
ContentCheckImpl::ContentKey ContentCheckImpl::MakeKey(const ContentSource& source) const {
  // A mere check goes by the stream alone, so its faults are reported once, however often it is
  // drawn.
  if (!m_context.IsConverting()) return {source.content->GetDirect(), nullptr, 0};
  const bool has_resources = SDF::FindDict(source.owner, SDF::e_Resources) != nullptr;
  // Resources of its own make the drawer's irrelevant, so they are left out of the key. A form
  // without any, drawn from two pages with different resources, gets two keys and is read twice.
  return {source.content->GetDirect(), has_resources ? nullptr : source.outer_resources, source.outer_font};
}

// By itself, as if nothing drew it.
const Summary& ContentCheckImpl::Read(const ContentSource& source) {
  // Rewritten content comes through here too, and must not start from the depth at which the last
  // reading ended.
  m_q_depth = 0;
  return CheckOnce(source, nullptr, [&] {
    if (source.kind == Kind::page) return m_reader.Begin(m_page);
    m_reader.Begin(source.content, source.outer_resources);
  });
}

template <class Begin>
const Summary& ContentCheckImpl::CheckOnce(const ContentSource& source, Scope* outer, Begin begin) {
  // References into a map stay valid when others are added, so the summary can be held while inner
  // content enters its own.
  const auto [entry, is_new] = m_summaries.try_emplace(MakeKey(source));
  Summary& summary = entry->second;
  // For content that is still being read further out, this is the empty summary it was entered
  // with.
  if (!is_new) return summary;

  Scope scope{source, outer, FindResources(source)};
  // A request that is pending at this point comes from the outer content. It has to be taken
  // before this piece is begun, or the wrong one would be rewritten.
  if (TakeRewriteRequest() && outer) outer->needs_rewrite = true;
  try {
    // Inside the try, so that damaged resources are reported like damaged content.
    if (scope.resources) m_resources.Check(*scope.resources);
    begin();
    // Set up only after begin has succeeded, so End always matches a Begin, also when an element
    // throws.
    const Common::ScopeExit end([&] { m_reader.End(); });
    CheckElements(scope);
  } catch (const Common::Exception& error) {
    ReportDamage(error, scope);
  }
  // Before this, whoever asks for the summary gets an empty one.
  summary = scope.summary;
  // Repairs need the whole use and all flaws, and these are known only after the last element.
  if (m_context.IsConverting() && scope.resources)
    m_resources.Repair(*scope.resources, summary.use, scope.flaws);
  // The request is taken first because that also clears it. The other way round, a set
  // needs_rewrite would skip the call and leave the request to the next piece.
  if (TakeRewriteRequest() || scope.needs_rewrite) m_rewrites.push_back(source);
  return summary;
}

template <class Begin>
const Summary& ContentCheckImpl::CheckInner(ContentSource source, Scope& outer, Begin begin) {
  source.outer_resources = outer.resources;
  const int q_depth = m_q_depth;
  const Summary& summary = CheckOnce(source, &outer, begin);
  // States that it leaves saved end with it.
  m_q_depth = q_depth;
  // Also added when the piece had been read before, since each scope that draws it uses what it
  // uses.
  outer.summary.use |= summary.use;
  return summary;
}

Obj* ContentCheckImpl::FindResources(const ContentSource& source) const {
  // Own resources come first, then those of the drawer, and only then does the context search the
  // page or create some.
  if (Obj* const own = SDF::FindDict(source.owner, SDF::e_Resources)) return own;
  return source.outer_resources ? source.outer_resources
                                : m_context.GetResources(*source.owner, *source.owner, m_page);
}

void ContentCheckImpl::CheckElements(Scope& scope) {
  // Serves errors of the reader and of the checks alike. It must run inside a handler, as
  // ReportDamage may throw the current exception again.
  const ContentErrorHandler on_error = [&](const Common::Exception& error) { ReportDamage(error, scope); };
  while (Element* const element = NextSkippingErrors(m_reader, on_error)) {
    // The reader takes no snapshots, so this is its own element.
    if (scope.source.kind == Kind::glyph && !scope.summary.glyph_width)
      scope.summary.glyph_width = static_cast<ElementBuilderImpl*>(element)->GetType3GlyphWidth().x;
    // Caught for each element, so that a mere check loses one element and not the rest of the
    // content.
    try {
      CheckElement(*element, scope);
    } catch (const Common::Exception& error) {
      on_error(error);
    }
  }
}

// Only while the exception is being handled. A conversion can't go on: text that it hasn't read would lose
// its glyphs.
void ContentCheckImpl::ReportDamage(const Common::Exception& error, const Scope& scope) const {
  // Lack of memory is no fault of the document, so it isn't reported as one.
  if (m_context.IsConverting() || dynamic_cast<const Common::BadAllocException*>(&error)) throw;
  if (dynamic_cast<const Fnt::CMap::CMapNotFoundExc*>(&error)) {
    m_context.Report(e_cmap_not_embedded);
  } else {
    m_context.Report(e_corrupt_content, scope.source.owner);
  }
}

// Whether, since the last call, the reader has reported what a conversion mends by writing the content again.
bool ContentCheckImpl::TakeRewriteRequest() const {
  if (!m_context.IsConverting()) return false;
  PDFAComplianceImpl& sink = m_context.GetSink();
  bool is_requested = false;
  // Both codes are gone through even if the first is found, or the second would be taken for a
  // request of the next piece.
  for (const ErrorCode id : {e_lzw, e_illegal_operator}) {
    is_requested |= sink.IsRecent(id);
    sink.ClearRecent(id);
  }
  return is_requested;
}

void ContentCheckImpl::RewritePendingContent() {
  if (m_rewrites.empty()) return;
  // The writer would carry these entries over into graphics states of its own. No reader needs them now.
  m_context.ApplyPendingKeyRemovals();
  // Read below may add to m_rewrites, which mustn't change the list being walked. The exchange
  // empties the member first.
  for (const ContentSource& source : std::exchange(m_rewrites, {})) {
    RewriteContent(source);
    // The new resources may need repairs too, and hold fonts to embed.
    m_summaries.erase(MakeKey(source));
    // Reads anything only because the summary was erased. Its key is made after the rewriting, as
    // it depends on whether the content now has resources of its own.
    Read(source);
  }
}

// --- Elements

void ContentCheckImpl::CheckElement(Element& element, Scope& scope) {
  const GState& state = *element.GetGState();
  // Asked before the change list is cleared. The group itself is read only afterwards, because it
  // uses the same reader and would otherwise meet changes that have been dealt with.
  const bool has_new_mask = state.GetSoftMask() && m_reader.IsChanged(GState::e_soft_mask);
  for (GSChangesIterator change = m_reader.ChangesBegin(); change != GSChangesIterator(); ++change)
    CheckStateChange(*change, state, scope);
  m_reader.ClearChangeList();
  if (has_new_mask) CheckSoftMaskGroup(*state.GetSoftMask(), scope);

  switch (element.GetType()) {
    case Element::e_path:
      // A path may be both filled and stroked, and each side has its own colour.
      if (element.IsFilled()) CheckPaint(state, GState::e_fill, scope);
      if (element.IsStroked()) CheckPaint(state, GState::e_stroke, scope);
      return;
    case Element::e_text:
      return CheckText(element, scope);
    case Element::e_image:
    case Element::e_inline_image:
      return CheckImage(element, scope);
    case Element::e_shading:
      return m_context.CheckColorSpace(element.GetShading().GetColorSpace(), scope.summary.use,
                                       scope.source.owner);
    case Element::e_form:
      return CheckForm(element, scope);
    case Element::e_group_begin:
      // The 29th open state is the first to be reported. With 20 open on a page, a form drawn
      // there may open 8 more.
      if (++m_q_depth > s_max_q_depth) m_context.Report(e_q_nested_too_deep, scope.source.owner);
      return;
    case Element::e_group_end:
      --m_q_depth;
      return;
    case Element::e_marked_content_begin:
      // Sequences outside any /ActualText aren't counted. One with text that holds one without
      // takes the depth through 1, 2, 1 and 0, so the inner end doesn't switch the text off too
      // soon.
      if (scope.actual_text_depth > 0 || HasActualText(element.GetMCPropertyDict()))
        ++scope.actual_text_depth;
      return;
    case Element::e_marked_content_end:
      // At 0 the end belongs to a sequence that wasn't counted.
      if (scope.actual_text_depth > 0) --scope.actual_text_depth;
      return;
    default:
      return;
  }
}

void ContentCheckImpl::CheckStateChange(GState::Attribute attribute, const GState& state, Scope& scope) {
  const Obj* const owner = scope.source.owner;
  switch (attribute) {
    case GState::e_rendering_intent:
      if (state.GetRenderingIntent() == e_unknown_intent) m_context.Report(e_rendering_intent, owner);
      return;
    case GState::e_transfer_funct:
      // No function and the default one change nothing.
      if (!state.GetTransferFunct() || SDF::IsNamed(state.GetTransferFunct(), "Default")) return;
      m_context.Report(e_transfer_function, owner);
      scope.flaws |= ResourceCheck::e_transfer;
      return;
    case GState::e_soft_mask:
      if (const SoftMask* const mask = state.GetSoftMask())
        NoteTransparency(scope, e_gstate_soft_mask, ResourceCheck::e_soft_mask, mask->GetSDFObj());
      return;
    case GState::e_blend_mode:
      if (state.GetBlendMode() == GState::e_bl_normal) return;
      // The compatible mode passes in all parts but the first.
      if (state.GetBlendMode() != GState::e_bl_compatible || m_context.IsPart1())
        NoteTransparency(scope, e_blend_mode, ResourceCheck::e_blending, owner);
      return;
    case GState::e_opacity_fill:
      // Going back to 1 is a change too, but no transparency.
      if (state.GetFillOpacity() != 1)
        NoteTransparency(scope, e_fill_alpha, ResourceCheck::e_fill_opacity, owner);
      return;
    case GState::e_opacity_stroke:
      if (state.GetStrokeOpacity() != 1)
        NoteTransparency(scope, e_stroke_alpha, ResourceCheck::e_stroke_opacity, owner);
      return;
    default:
      return;
  }
}

// It is an error only in PDF/A-1.
void ContentCheckImpl::NoteTransparency(Scope& scope, ErrorCode id, ResourceCheck::Flaw flaw,
                                        const Obj* obj) const {
  // Noted in every part, as the caller gets it with the use of the content.
  scope.summary.use.transparency = true;
  if (!m_context.IsPart1()) return;
  m_context.Report(id, obj);
  scope.flaws |= flaw;
}

void ContentCheckImpl::CheckSoftMaskGroup(const SoftMask& mask, Scope& scope) {
  Obj* const group = mask.GetGroupForm();
  CheckInner({Kind::stream, group, group}, scope, [&] { m_reader.SoftMaskBegin(); });
}

// --- Colour

void ContentCheckImpl::CheckPaint(const GState& state, GState::Side side, Scope& scope) {
  // With neither space nor colour set here, the colour comes from the drawer, which then has to
  // check its own paint.
  if (!state.IsSet(GState::ColorSpaceAttribute(side)) && !state.IsSet(GState::ColorAttribute(side)))
    scope.summary.inherits_color[side] = true;
  // Has to come before the shortcut below: the overprint state may change while the space stays
  // the same.
  if (state.GetOverprintMode() == 1) CheckOverprint(state, side, scope);

  const ColorSpace& space = state.GetColorSpace(side);
  if (space.Get() == scope.last_spaces[side]) return;
  // Pattern spaces aren't remembered as the last one, since the pattern can change within the same
  // space.
  if (space.GetType() != ColorSpace::e_pattern) {
    scope.last_spaces[side] = space.Get();
    return CheckPaintSpace(space, scope);
  }
  const PatternColor& pattern = state.GetPattern(side);
  if (!pattern.IsTiling()) return;
  Obj* const cell = pattern.GetSDFObj();
  if (pattern.GetType() == PatternColor::e_uncolored_tiling_pattern) {
    // An uncoloured cell is painted in a colour of the base space, so that space is judged in
    // place of the pattern.
    if (const ColorSpace base = space.GetBaseColorSpace()) CheckPaintSpace(base, scope);
  }
  // A cell that was read before costs only a look at its summary.
  CheckInner({Kind::stream, cell, cell}, scope,
             [&] { m_reader.PatternBegin(&state, side == GState::e_fill); });
}

void ContentCheckImpl::CheckPaintSpace(const ColorSpace& space, Scope& scope) {
  if (scope.checked_spaces.try_emplace(space.Get(), space).second)
    m_context.CheckColorSpace(space, scope.summary.use, scope.source.owner);
}

void ContentCheckImpl::CheckOverprint(const GState& state, GState::Side side, Scope& scope) const {
  // One report for each piece of content is enough, and the flaw doubles as the mark for it.
  if (m_context.IsPart1() || (scope.flaws & ResourceCheck::e_overprint)) return;
  if (!(side == GState::e_fill ? state.GetFillOverprint() : state.GetStrokeOverprint())) return;
  const ColorSpace& space = state.GetColorSpace(side);
  const bool is_icc_cmyk = space.GetType() == ColorSpace::e_icc && space.GetComponentNum() == 4;
  // A conversion gives uncovered device CMYK an ICC based default, so such a space is judged now
  // as what it will become. With a CMYK intent it stays as it is.
  const bool becomes_icc_cmyk =
      m_context.IsConverting() && m_context.GetOutputIntentComponents() != 4 && IsDeviceCMYKBased(space);
  if (!is_icc_cmyk && !becomes_icc_cmyk) return;
  m_context.Report(e_overprint_mode, scope.source.owner);
  // The mode may come from any content around this.
  const Scope* const last = state.IsSet(GState::e_overprint_mode) ? scope.outer : nullptr;
  for (Scope* setter = &scope; setter != last; setter = setter->outer)
    setter->flaws |= ResourceCheck::e_overprint;
}

// --- Text, images and forms

void ContentCheckImpl::CheckText(const Element& text, Scope& scope) {
  m_text.Check(text, scope.actual_text_depth > 0);
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  // The font that stands in for a missing one can be embedded only once the content names it.
  if (m_context.IsConverting() && !SDF::Exists(font.GetSDFObj())) scope.needs_rewrite = true;
  // Type 3 glyphs are content that paints by itself, so the rendering mode isn't looked at.
  if (font.GetType() == Font::e_Type3) return CheckType3Glyphs(text, scope);
  const GState::TextRenderingMode mode = state.GetTextRenderMode();
  // A mode may do both, or neither, and then no colour is checked.
  if (IsFillingMode(mode)) CheckPaint(state, GState::e_fill, scope);
  if (IsStrokingMode(mode)) CheckPaint(state, GState::e_stroke, scope);
}

void ContentCheckImpl::CheckType3Glyphs(const Element& text, Scope& scope) {
  const Font& font = text.GetGState()->GetFont();
  bool takes_text_color = false;
  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    Obj* const procedure = font.GetType3GlyphStream(it->char_code);
    // A code without a procedure draws nothing.
    if (!procedure) continue;
    // A glyph that recurs in the text is read only once and then answered from its summary.
    const Summary& glyph =
        CheckInner({Kind::glyph, procedure, font.GetSDFObj()}, scope, [&] { m_reader.Type3FontBegin(&*it); });
    if (glyph.glyph_width) m_text.CheckType3Width(font, it->char_code, *glyph.glyph_width);
    takes_text_color |= glyph.inherits_color[GState::e_fill] || glyph.inherits_color[GState::e_stroke];
  }
  // Once for the whole text. The fill colour stands for both sides, as it is what the glyphs take
  // over, even for their strokes.
  if (takes_text_color) CheckPaint(*text.GetGState(), GState::e_fill, scope);
}

void ContentCheckImpl::CheckImage(const Element& image, Scope& scope) {
  Obj* const xobject = image.GetXObject();
  // An inline image has no object of its own, so the content that holds it is named.
  const Obj* const culprit = xobject ? xobject : scope.source.owner;
  const bool has_bad_intent = image.GetImageRenderingIntent() == e_unknown_intent;
  // The report comes before the test for an object, so that inline images are reported too, though
  // there is nothing to erase.
  if (has_bad_intent && m_context.Report(e_image_rendering_intent, culprit) && xobject)
    xobject->Erase(SDF::e_Intent);
  if (xobject) {
    scope.summary.use.transparency |= CheckImageXObject(m_context, *xobject);
  } else if (image.IsImageInterpolate() && m_context.Report(e_image_interpolate, culprit)) {
    // The entry of an inline image stands in the content itself and goes only when that is written
    // anew.
    scope.needs_rewrite = true;
  }
  // A mask has no colours of its own and is painted in the fill colour.
  if (image.IsImageMask()) return CheckPaint(*image.GetGState(), GState::e_fill, scope);
  m_context.CheckColorSpace(image.GetImageColorSpace(), scope.summary.use, scope.source.owner);
}

void ContentCheckImpl::CheckForm(const Element& form, Scope& scope) {
  Obj* const xobject = form.GetXObject();
  scope.summary.use.transparency |= CheckFormXObject(m_context, *xobject);
  const Font& font = form.GetGState()->GetFont();
  // The font set by the drawer becomes part of the key, since the form may show text in it without
  // choosing one. No font gives 0.
  const ContentSource source{Kind::stream, xobject, xobject, nullptr, font ? font.GetSerial() : 0};
  const Summary& summary = CheckInner(source, scope, [&] { m_reader.FormBegin(); });
  for (const GState::Side side : s_sides) {
    // If the colour isn't set in this scope either, CheckPaint marks it as inherited here, and so
    // the question moves outwards.
    if (summary.inherits_color[side]) CheckPaint(*form.GetGState(), side, scope);
  }
}

// --- ContentCheck

ContentCheck::ContentCheck(PDFACheckContext& context)
    : mp_impl(std::make_unique<ContentCheckImpl>(context)) {}
// Defined here, where ContentCheckImpl is complete, since destroying the pointer needs the whole
// type.
ContentCheck::~ContentCheck() = default;

ContentUse ContentCheck::CheckPage(const Page& page) {
  return mp_impl->CheckOutermost({Kind::page, page.GetSDFObj(), page.GetSDFObj()}, page);
}

ContentUse ContentCheck::CheckAppearance(Obj& stream, Obj* fallback_resources, const Page& page) {
  // The fallback stands where a drawer's resources would. It counts only if the stream has none,
  // and when it is null the page is asked.
  return mp_impl->CheckOutermost({Kind::stream, &stream, &stream, fallback_resources}, page);
}

void ContentCheck::EmbedFonts() { mp_impl->EmbedFonts(); }

}  // namespace flx::PDF::PDFA
