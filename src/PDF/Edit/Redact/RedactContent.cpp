#include "PDF/Edit/Redact/RedactContent.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/ContentFilter.h"
#include "PDF/Edit/Redact/RedactImage.h"
#include "PDF/Edit/Redact/RedactTraces.h"
#include "PDF/Edit/Redact/RedactionGeometry.h"
#include "PDF/Edit/Redact/Search/ContentSearch.h"
#include "PDF/Edit/RedactRegions.h"
#include "PDF/Image/Image.h"
#include "PDF/Pages/Page.h"
#include "SDF/Damage.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using SDF::Obj;

namespace {

// In steps of a pattern: an element that is smaller has its cell redacted.
constexpr double s_one_tile = 1.001, s_two_tiles = 2;
const Rect s_everywhere(-1e9, -1e9, 1e9, 1e9);

bool HasInverse(const Matrix2D& m) { return std::isnormal(m.m_a * m.m_d - m.m_b * m.m_c); }

Rect Intersect(const Rect& one, const Rect& other) {
  Rect common;
  common.IntersectRect(one, other);
  return common;
}

// Those that content can hold in itself.
void CopyPlainProperties(const Obj& properties, SDF::Dict& copy) {
  for (const char* const key : {"MCID", "ActualText", "Alt", "E", "Lang", "Type", "Subtype"}) {
    const Obj* const value = properties.FindObj(key);
    if (value && (value->IsNumber() || value->IsString() || value->IsName()))
      copy.PutClone(key, value->GetDirect());
  }
}

SoftMask CopySoftMask(const SoftMask& mask, Obj& group) {
  Obj& copy = *group.GetDoc()->CreateIndirectDict();
  for (auto entry = mask.GetSDFObj()->DictBegin(); entry != mask.GetSDFObj()->DictEnd(); ++entry)
    PutReferenceOrCopy(copy, entry.Key(), *entry.Value());
  copy.Put(SDF::e_G, &group);
  return SoftMask(&copy);
}

// What the levels of one page share.
struct PageWork {
  const Page& page;
  RedactTraces& traces;
  ElementReader reader{};
  // For each image, what is to go of it: all its uses cost one decoding, and one loss of quality.
  std::map<Obj*, ImageAreas> image_areas = {};
  std::vector<Rect> removed_boxes = {};
  // Only those of hits.
  std::vector<Rect> removed_texts = {};
  // Forms, patterns and masks, from the outermost on.
  std::vector<Obj*> open_streams = {};
  ContentAllowance allowance = {};
  int open_masks = 0;
  bool is_damaged = false;
};

// Where the glyphs of a run lie.
class GlyphBoxes {
public:
  void Measure(const Element& text, std::span<const CharData> characters) {
    const GState& state = *text.GetGState();
    if (state.GetFont().Get() != m_font.Get()) {
      m_font = state.GetFont();
      mp_cache = FontInfoCache::Get(m_font);
    }
    m_to_page = text.GetCTM() * text.GetTextMatrix();
    const double size = state.GetFontSize();
    m_glyphs.clear();
    for (const CharData& character : characters) {
      const Matrix2D place(size * state.GetHorizontalScale() / 100, 0, 0, size, character.x, character.y);
      const GlyphInfo& glyph = mp_cache->GetGlyphMetrics(m_font, character.char_code);
      const Rect nominal = TransformRectBBox(place, GetNominalGlyphBox(m_font, glyph));
      m_glyphs.push_back({nominal, glyph.has_outline ? TransformRectBBox(place, glyph.ink) : nominal});
    }
  }

  Rect GetRunBox() const {
    Rect box = m_glyphs.front().nominal;
    for (const Glyph& glyph : m_glyphs) {
      box.Unite(glyph.nominal);
      box.Unite(glyph.ink);
    }
    return TransformRectBBox(m_to_page, box);
  }

  // Fonts overstate their ascent and descent, so the outline counts as well.
  bool IsRemoved(std::size_t index, const RedactRegions& regions, bool are_hits) const {
    if (regions.HasLetters() && regions.IsLetter(m_glyphs[index].nominal, m_to_page)) return true;
    // Marks have no width. They stand where the next letter begins, and lie over their own.
    const bool is_mark = m_glyphs[index].nominal.x1 == m_glyphs[index].nominal.x2;
    const Rect nominal =
        TransformRectBBox(m_to_page, is_mark ? m_glyphs[index].ink : m_glyphs[index].nominal);
    const Rect ink = TransformRectBBox(m_to_page, m_glyphs[index].ink);
    if (are_hits) return regions.CoversGlyphOfHit(nominal) || regions.CoversGlyphOfHit(ink);
    return regions.CoversGlyph(nominal) || regions.CoversGlyph(ink) || !regions.Spares(nominal);
  }

private:
  // In text space.
  struct Glyph {
    Rect nominal, ink;
  };

  Font m_font;
  std::shared_ptr<FontInfoCache> mp_cache;
  Matrix2D m_to_page;
  std::vector<Glyph> m_glyphs;
};

// Redacts the reader's innermost level: the page, a form, the group of a soft mask or the cell of a pattern.
class LevelRedactor {
public:
  LevelRedactor(PageWork& work, const RedactRegions& regions, const Rect& clip, ContentFilter& filter)
      : m_work(work), m_regions(regions), m_filter(filter), m_clips{{clip}} {}

  // Ends the level. True when it has lost something.
  bool Run() {
    while (Element* const element = NextWithAllText(m_work.reader, m_work.is_damaged)) Process(*element);
    m_work.reader.End();
    return m_has_lost;
  }

private:
  struct Clip {
    Rect box;
    // Without it, all that it hid would show. So the rest of its group goes too.
    bool is_removed = false;
  };
  enum class TextClip { none, removed, kept };

  void Process(Element& element);
  void KeepMarkedContent(const Element& element);
  void Redact(const Element& element);
  bool IsBackground(const Element& path, const Rect& box) const;
  Coverage RedactPath(const Element& path, const Rect& box);
  Coverage RedactText(const Element& text, const Rect& box);
  Coverage RedactPixels(const Element& image, const Rect& box);
  // The image, if there is one, takes the place of the element's own.
  Coverage WriteAround(const Element& element, const Rect& box, Obj* image = nullptr);
  void WriteWith(Obj& xobject);
  Coverage RedactForm(const Element& form, const Rect& box, Coverage coverage);
  std::optional<Rect> Measure(const Element& element);
  bool IsFade(const Element& element) const;
  bool CanClip(const Element& shading) const;
  void NoteLoss(const Element& element, const Rect& box, Coverage coverage);

  // Null when nothing was lost, else the stream without it: this one, or its copy.
  Obj* RedactStream(Obj& stream, const RedactRegions& regions, const Rect& clip, bool must_rewrite);
  bool MustCopyOpenStreams() const;
  // The hit may lie in a part of a pattern or a mask that the element doesn't show.
  bool HasHitInPaints(const Element& element) const;
  void RedactPaints(const Element& element, const Rect& box, Coverage coverage);
  void RedactSoftMask(const GState& state);
  void RedactCell(const Element& element, GState::Side side, const Rect& box, double max_steps);

  PageWork& m_work;
  const RedactRegions& m_regions;
  ContentFilter& m_filter;
  // One for each "q", and one more.
  std::vector<Clip> m_clips;
  // What has become of the glyphs that the open text object clips with.
  TextClip m_text_clip = TextClip::none;
  bool m_has_lost = false;
  std::vector<CharData> m_characters;
  GlyphBoxes m_glyphs;
  // The soft mask that was redacted last, where, and the copy of it, if there is one.
  std::pair<const Obj*, Matrix2D> m_redacted_mask;
  SoftMask m_mask_copy;
};

void LevelRedactor::Process(Element& element) {
  m_filter.Take(element);
  switch (element.GetType()) {
    case Element::e_group_begin:
      return m_clips.push_back(m_clips.back());
    case Element::e_group_end:
      return m_clips.pop_back();
    case Element::e_text_end:
      if (std::exchange(m_text_clip, TextClip::none) == TextClip::removed) m_clips.back().is_removed = true;
      return;
    case Element::e_marked_content_begin:
    case Element::e_marked_content_point:
      return KeepMarkedContent(element);
    default:
      return Redact(element);
  }
}

// Properties may repeat the text. Where something is lost, only those stay that tags and layers need.
void LevelRedactor::KeepMarkedContent(const Element& element) {
  m_work.traces.GetLeftOut().AddElement(m_work.reader, element);
  Obj* const properties = element.GetMCPropertyDict();
  if (properties && properties->GetDoc() && SDF::IsNamed(element.GetMCTag(), "OC"))
    return m_filter.KeepMarkedContent(properties);
  const std::optional<double> mcid = SDF::AsNumber(properties ? properties->FindObj(SDF::e_MCID) : nullptr);
  SDF::Dict reduced;
  if (mcid) reduced.PutNumber(SDF::e_MCID, *mcid);
  const LetterMatchers* const sought = m_work.traces.GetShared().GetSought();
  const bool has_hit = sought && IsInProperties(properties, *sought);
  SDF::Dict names;
  if (sought && IsInTag(element, *sought)) m_filter.SetTag(*names.PutName("Tag", "Span"));
  // There may be no content that it is said of.
  m_has_lost |= has_hit;
  const bool can_stay = !has_hit && properties && properties->IsDict() && element.GetMCTag() &&
                        element.GetType() == Element::e_marked_content_begin;
  SDF::Dict all;
  if (can_stay) CopyPlainProperties(*properties, all);
  if (all.Size() > reduced.Size()) return m_filter.KeepMarkedContent(all, mcid ? &reduced : nullptr);
  m_filter.KeepMarkedContent(mcid ? &reduced : nullptr);
}

// None for what draws nothing.
std::optional<Rect> LevelRedactor::Measure(const Element& element) {
  Rect box;
  switch (element.GetType()) {
    case Element::e_text:
      GetCharacters(element, m_characters);
      if (m_characters.empty()) return std::nullopt;
      m_glyphs.Measure(element, m_characters);
      return m_glyphs.GetRunBox();
    case Element::e_shading:
      return element.GetBBox(box) ? Intersect(box, m_clips.back().box) : m_clips.back().box;
    case Element::e_form:
      return element.GetBBox(box) ? box : m_clips.back().box;
    case Element::e_path:
      // Even an empty path clips.
      element.GetBBox(box);
      return box;
    default:
      return element.GetBBox(box) ? std::optional(box) : std::nullopt;
  }
}

// A plain gradient in a soft mask tells nothing, and without it all that is masked would vanish.
bool LevelRedactor::IsFade(const Element& element) const {
  if (m_work.open_masks == 0 || element.GetType() != Element::e_shading) return false;
  const Shading::Type type = element.GetShading().GetType();
  return type == Shading::e_axial_shading || type == Shading::e_radial_shading;
}

// Meshes and sampled functions can show anything, so a part that a user has chosen mustn't stay in the file.
bool LevelRedactor::CanClip(const Element& shading) const {
  const Shading::Type type = shading.GetShading().GetType();
  return HasInverse(shading.GetCTM()) &&
         (m_work.traces.GetShared().GetSought() || type == Shading::e_axial_shading ||
          type == Shading::e_radial_shading);
}

void LevelRedactor::Redact(const Element& element) {
  const std::optional<Rect> box = Measure(element);
  if (!box) return;
  const Element::Type type = element.GetType();
  Coverage coverage = m_clips.back().is_removed ? Coverage::removed : m_regions.ClassifyRect(*box);
  if (coverage == Coverage::kept && type == Element::e_text && m_regions.HasLetters())
    coverage = Coverage::partial;
  if (IsPaintingElement(element) && (coverage != Coverage::kept || HasHitInPaints(element)))
    RedactPaints(element, *box, coverage);
  if (type == Element::e_form && coverage != Coverage::removed) {
    coverage = RedactForm(element, *box, coverage);
  } else if (coverage == Coverage::kept || (coverage == Coverage::partial && IsFade(element))) {
    m_filter.Keep();
    coverage = Coverage::kept;
  } else if (coverage == Coverage::partial && type == Element::e_text) {
    coverage = RedactText(element, *box);
  } else if (coverage == Coverage::partial && type == Element::e_shading && CanClip(element)) {
    coverage = WriteAround(element, *box);
  } else if (coverage == Coverage::partial && type != Element::e_shading && HasInverse(element.GetCTM())) {
    coverage = type == Element::e_path ? RedactPath(element, *box) : RedactPixels(element, *box);
  } else {
    coverage = Coverage::removed;
  }
  if (coverage != Coverage::kept) NoteLoss(element, *box, coverage);

  if (!IsClippingElement(element)) return;
  if (type == Element::e_text) {
    m_text_clip = std::max(m_text_clip, coverage == Coverage::removed ? TextClip::removed : TextClip::kept);
  } else {
    m_clips.back().box = Intersect(m_clips.back().box, *box);
    m_clips.back().is_removed |= coverage == Coverage::removed;
  }
}

void LevelRedactor::NoteLoss(const Element& element, const Rect& box, Coverage coverage) {
  m_has_lost = true;
  m_filter.NoteLoss();
  if (element.GetStructMCID() >= 0) m_work.traces.NoteLoss(m_work.page, element.GetStructMCID());
  if (Obj* const object = element.GetXObject()) m_work.traces.NoteLoss(*object);
  if (element.GetType() == Element::e_text && m_work.traces.GetShared().GetSought())
    m_work.removed_texts.push_back(box);
  const bool is_removed = coverage == Coverage::removed;
  if (is_removed || element.GetType() == Element::e_text)
    m_work.traces.GetLeftOut().AddElement(m_work.reader, element);
  if (is_removed && element.GetType() == Element::e_text &&
      element.GetGState()->GetTextRenderMode() != GState::e_invisible_text)
    m_work.removed_boxes.push_back(box);
}

// --- Elements that are partly covered

// Whether hits lie in plain areas, or outside, so that the path tells nothing of them. The edge of a
// background may pass through what a font reserves above and below its letters.
bool LevelRedactor::IsBackground(const Element& path, const Rect& box) const {
  if (!m_work.traces.GetShared().GetSought()) return false;
  constexpr double reserve = 0.2, largest_letters = 50;
  Rect reach = box;
  reach.Inflate(0, largest_letters);
  std::vector<Rect> hits = m_regions.GetRemovedAreas(reach);
  for (Rect& hit : hits) hit.Inflate(0, -reserve * (hit.y2 - hit.y1));
  return !CutLines(path.GetPath(), path.GetCTM(), hits);
}

Coverage LevelRedactor::RedactPath(const Element& path, const Rect& box) {
  if (IsBackground(path, box)) {
    m_filter.Keep();
    return Coverage::kept;
  }
  const std::vector<Rect> holes = m_regions.GetRemovedAreas(box);
  const Matrix2D& ctm = path.GetCTM();
  std::optional<ElementPath> fill, stroke, clip;
  if (path.IsFilled()) fill = CutArea(path.GetPath(), path.IsWindingFill(), ctm, holes);
  if (path.IsStroked()) stroke = CutLines(path.GetPath(), ctm, holes);
  if (path.IsClippingPath()) clip = CutArea(path.GetPath(), path.IsClipWindingFill(), ctm, holes);
  if (!fill && !stroke && !clip) {
    if (!IsPaintingElement(path) && !path.IsClippingPath()) return Coverage::removed;
    m_filter.Keep();
    return Coverage::kept;
  }

  Coverage coverage = Coverage::removed;
  const auto write = [&](const std::optional<ElementPath>& rest, void (Element::*set_use)(bool)) {
    if (rest && rest->types.empty()) return;
    Element& piece = m_filter.MakePiece();
    if (rest) {
      piece.SetPathTypes(rest->types);
      piece.SetPathPoints(rest->points);
    }
    for (const auto set : {&Element::SetPathFill, &Element::SetPathStroke, &Element::SetPathClip})
      (piece.*set)(set == set_use);
    m_filter.Write(piece);
    coverage = Coverage::partial;
  };
  if (path.IsFilled()) write(fill, &Element::SetPathFill);
  if (path.IsStroked()) write(stroke, &Element::SetPathStroke);
  if (path.IsClippingPath()) write(clip, &Element::SetPathClip);
  if (clip && clip->types.empty()) m_clips.back().is_removed = true;
  return coverage;
}

Coverage LevelRedactor::RedactText(const Element& text, const Rect& box) {
  const std::span<const CharData> characters = m_characters;
  const bool are_hits = m_work.traces.GetShared().GetSought();
  std::size_t first_kept = 0, removed_count = 0;
  bool are_spaces = true;
  for (std::size_t i = 0; i < characters.size(); ++i) {
    if (!m_glyphs.IsRemoved(i, m_regions, are_hits)) continue;
    m_filter.KeepCharacters(characters.subspan(first_kept, i - first_kept));
    first_kept = i + 1;
    ++removed_count;
    are_spaces &= characters[i].char_code == ' ';
  }
  if (removed_count == characters.size()) return Coverage::removed;
  if (removed_count == 0) {
    m_filter.Keep();
    return Coverage::kept;
  }
  m_filter.KeepCharacters(characters.subspan(first_kept));
  if (!are_spaces && text.GetGState()->GetTextRenderMode() != GState::e_invisible_text)
    m_work.removed_boxes.push_back(box);
  return Coverage::partial;
}

Coverage LevelRedactor::RedactPixels(const Element& image, const Rect& box) {
  const Matrix2D& ctm = image.GetCTM();
  ImageAreas areas{{}, std::hypot(ctm.m_a, ctm.m_b), std::hypot(ctm.m_c, ctm.m_d)};
  // The printed letters of a scan aren't those of the font in which they lie beneath it.
  constexpr double scan_reserve = 0.08;
  for (Rect area : m_regions.GetRemovedAreas(box)) {
    const auto is_beneath = [&](const Rect& text) { return Rect().IntersectRect(text, area); };
    if (std::any_of(m_work.removed_texts.begin(), m_work.removed_texts.end(), is_beneath))
      area.Inflate(scan_reserve * std::min(area.x2 - area.x1, area.y2 - area.y1));
    areas.quads.push_back(ToQuad(area, ctm.Inverse()));
  }
  m_work.removed_boxes.push_back(box);
  if (image.GetType() == Element::e_inline_image) {
    m_filter.WriteImage(RedactImage(image, areas, *m_work.page.GetSDFObj()->GetDoc()));
    return Coverage::partial;
  }
  Obj* const target = image.GetXObject();
  SharedContent& shared = m_work.traces.GetShared();
  if (MustCopyOpenStreams() || shared.MustCopyImage(*target)) {
    m_work.traces.GetLeftOut().AddElement(m_work.reader, image);
    const SharedContent::ImageRest rest = shared.CopyImage(*target, areas);
    if (rest.must_be_clipped) return WriteAround(image, box, rest.image);
    WriteWith(*rest.image);
    return Coverage::partial;
  }
  m_filter.Keep();
  m_work.image_areas[GetIdentity(target)].Add(areas);
  return Coverage::partial;
}

void LevelRedactor::WriteWith(Obj& xobject) {
  ShadowElement& piece = m_filter.MakePiece();
  piece.SetXObject(&xobject);
  m_filter.Write(piece);
}

Coverage LevelRedactor::WriteAround(const Element& element, const Rect& box, Obj* image) {
  // So that the edges of the clip around it stay as they are.
  Rect reach = box;
  reach.Inflate(1);
  const Matrix2D to_user = element.GetCTM().Inverse();
  ElementPath area;
  for (const Common::Point corner : ToQuad(reach))
    area.Add(area.types.empty() ? e_moveto : e_lineto, to_user * corner);
  area.types.push_back(e_closepath);
  const std::optional<ElementPath> rest =
      CutArea(area.View(), true, element.GetCTM(), m_regions.GetRemovedAreas(reach));
  if (rest && rest->types.empty()) return Coverage::removed;
  rest ? m_filter.KeepWithin(rest->View(), image) : m_filter.Keep();
  return rest ? Coverage::partial : Coverage::kept;
}

// Also one whose box meets no region: a search finds the text that its box hides.
Coverage LevelRedactor::RedactForm(const Element& form, const Rect& box, Coverage coverage) {
  Obj& stream = *form.GetXObject();
  const bool must_rewrite =
      coverage == Coverage::partial || m_work.traces.GetShared().HasHit(stream, *m_work.page.GetSDFObj());
  m_work.reader.FormBegin();
  Obj* const rest = RedactStream(stream, m_regions, Intersect(box, m_clips.back().box), must_rewrite);
  if (rest && rest != &stream) {
    m_work.traces.GetLeftOut().AddElement(m_work.reader, form);
    WriteWith(*rest);
  } else {
    m_filter.Keep();
  }
  return rest ? Coverage::partial : Coverage::kept;
}

// --- Inner levels

// The reader has just entered the stream.
Obj* LevelRedactor::RedactStream(Obj& stream, const RedactRegions& regions, const Rect& clip,
                                 bool must_rewrite) {
  m_work.allowance.Enter(&stream);
  FLX_CHECK(!m_work.allowance.IsUsedUp(), "The page draws too many forms");
  // One redaction would be written over the other.
  const auto is_same = [&](const Obj* open) { return open->GetDirect() == stream.GetDirect(); };
  const bool is_open = std::any_of(m_work.open_streams.begin(), m_work.open_streams.end(), is_same);
  FLX_CHECK(!is_open, "A form is part of its own mask or pattern");
  m_work.open_streams.push_back(&stream);
  ContentFilter filter(stream);
  const bool has_lost = LevelRedactor(m_work, regions, clip, filter).Run();
  const bool must_copy = has_lost && MustCopyOpenStreams();
  m_work.open_streams.pop_back();
  if (!has_lost && !must_rewrite) return nullptr;
  Obj& target = must_copy ? CopyStreamEntries(stream) : stream;
  m_work.traces.PrepareRewrite(target);
  filter.EndIn(target);
  return has_lost ? &target : nullptr;
}

// The copy of a form draws copies of all that has lost something in it.
bool LevelRedactor::MustCopyOpenStreams() const {
  return std::any_of(m_work.open_streams.begin(), m_work.open_streams.end(), [&](Obj* stream) {
    return m_work.traces.GetShared().MustCopyForm(*stream, *m_work.page.GetSDFObj());
  });
}

bool LevelRedactor::HasHitInPaints(const Element& element) const {
  SharedContent& shared = m_work.traces.GetShared();
  if (!shared.GetSought()) return false;
  const Obj& page = *m_work.page.GetSDFObj();
  const auto has_hit = [&](GState::Side side) {
    const PatternColor* const pattern = FindPaintedPattern(element, side);
    return pattern && pattern->IsTiling() && shared.HasHit(*pattern->GetSDFObj(), page);
  };
  const SoftMask* const mask = element.GetGState()->GetSoftMask();
  return (mask && shared.HasHit(*mask->GetGroupForm(), page)) || has_hit(GState::e_stroke) ||
         has_hit(GState::e_fill);
}

// The element may only show what a mask or a pattern holds. Where it goes, others may keep those in the file.
void LevelRedactor::RedactPaints(const Element& element, const Rect& box, Coverage coverage) {
  if (element.GetGState()->GetSoftMask()) RedactSoftMask(*element.GetGState());
  for (const GState::Side side : {GState::e_stroke, GState::e_fill})
    RedactCell(element, side, box, coverage == Coverage::removed ? s_one_tile : s_two_tiles);
  if (m_filter.HasPaints()) m_work.traces.GetLeftOut().AddElement(m_work.reader, element);
}

void LevelRedactor::RedactSoftMask(const GState& state) {
  Obj& group = *state.GetSoftMask()->GetGroupForm();
  const std::pair<const Obj*, Matrix2D> use(&group, state.GetSoftMaskTransform());
  if (std::exchange(m_redacted_mask, use) != use) {
    m_work.reader.SoftMaskBegin(false);
    ++m_work.open_masks;
    Obj* const rest = RedactStream(group, m_regions, m_clips.front().box, false);
    --m_work.open_masks;
    m_mask_copy = rest && rest != &group ? CopySoftMask(*state.GetSoftMask(), *rest) : SoftMask();
  }
  if (m_mask_copy.IsValid()) m_filter.SetSoftMask(m_mask_copy);
}

// A cell that the element repeats shows elsewhere anyway.
void LevelRedactor::RedactCell(const Element& element, GState::Side side, const Rect& element_box,
                               double max_steps) {
  const PatternColor* const pattern = FindPaintedPattern(element, side);
  if (!pattern || !pattern->IsTiling()) return;
  const bool is_fill = side == GState::e_fill;
  const Matrix2D to_page =
      m_work.reader.GetPatternMatrix(element.GetGState(), is_fill) * pattern->GetMatrix();
  if (!HasInverse(to_page)) return;
  Rect cell = pattern->GetBBox();
  cell.Normalize();
  const auto get_step = [](double stated, double extent) { return stated != 0 ? std::fabs(stated) : extent; };
  const Common::Point step{get_step(pattern->GetXStep(), cell.x2 - cell.x1),
                           get_step(pattern->GetYStep(), cell.y2 - cell.y1)};
  Rect box;
  const bool is_shown = box.IntersectRect(element_box, m_clips.back().box);
  const Rect shown = TransformRectBBox(to_page.Inverse(), box);

  constexpr std::size_t most_holes = 200'000;
  std::vector<Rect> all_moved;
  // A search has its hits in the first place, wherever they show.
  if (m_work.traces.GetShared().HasHit(*pattern->GetSDFObj(), *m_work.page.GetSDFObj()))
    all_moved = m_regions.GetRemovedAreas(TransformRectBBox(to_page, cell));
  if (is_shown && shown.x2 - shown.x1 < max_steps * step.x && shown.y2 - shown.y1 < max_steps * step.y) {
    std::vector<Rect> holes = m_regions.GetRemovedAreas(box);
    for (Rect& hole : holes) hole = Intersect(hole, box);
    for (double i = std::floor((shown.x1 - cell.x2) / step.x) + 1; cell.x1 + i * step.x < shown.x2; ++i) {
      for (double j = std::floor((shown.y1 - cell.y2) / step.y) + 1; cell.y1 + j * step.y < shown.y2; ++j) {
        // The reader has the cell in its first place, so the regions move instead.
        const Common::Point back =
            to_page * Common::Point{} - to_page * Common::Point{i * step.x, j * step.y};
        FLX_CHECK(all_moved.size() < most_holes, "The page draws too many patterns");
        for (const Rect& hole : holes) all_moved.push_back(hole.Transform({1, 0, 0, 1, back.x, back.y}));
      }
    }
  }
  if (all_moved.empty()) return;
  const std::size_t box_count = m_work.removed_boxes.size();
  m_work.reader.PatternBegin(element.GetGState(), is_fill);
  Obj* const rest = RedactStream(*pattern->GetSDFObj(), RedactRegions(std::move(all_moved), {}),
                                 TransformRectBBox(to_page, cell), false);
  m_work.removed_boxes.resize(box_count);
  if (rest && rest != pattern->GetSDFObj())
    m_filter.SetPattern(side, PatternColor(rest, pattern->GetContainerLevel()));
}

void RedactImages(const PageWork& work) {
  for (const auto& [image, areas] : work.image_areas) {
    work.traces.GetLeftOut().AddImageParts(*image);
    ReplaceObject(*image, RedactImage(Image(image), areas, *image->GetDoc()));
  }
}

}  // namespace

std::vector<Rect> RedactContent(const Page& page, const RedactRegions& regions, RedactTraces& traces) {
  PageWork work{page, traces};
  work.allowance.AddRoomFor(page.GetSDFObj());
  ContentFilter filter(page);
  BeginWithAllText(work.reader, page);
  LevelRedactor(work, regions, page.GetBox(Page::e_crop), filter).Run();
  RedactImages(work);
  if (work.is_damaged) SDF::NoteDamage(*page.GetSDFObj());
  traces.PrepareRewrite(*page.GetSDFObj());
  filter.End();
  return std::move(work.removed_boxes);
}

void RedactForm(Obj& form, Obj* page, const RedactRegions& regions, RedactTraces& traces) {
  const Page holder(page ? page : &form);
  PageWork work{holder, traces};
  work.allowance.AddRoomFor(&form);
  ContentFilter filter(form);
  work.reader.Begin(&form, page ? FindResources(*page) : nullptr);
  LevelRedactor(work, regions, s_everywhere, filter).Run();
  RedactImages(work);
  traces.PrepareRewrite(form);
  filter.EndIn(form);
}

}  // namespace flx::PDF
