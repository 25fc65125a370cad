/*
 * Reads a page once and settles, from boxes and graphics states alone, a flag for each numbered
 * element and the area where pixels have to decide. PageScanner does the work in its constructor:
 * ScanLevel takes the elements in painting order, keeps a stack of clips beside them, and comes
 * back to itself through ScanForm for nested content. Text is entered in m_overlaps as it comes,
 * and graphics go through Cover, which draws the text beneath them into the area. The result
 * therefore depends on the order of reading.
 */
#include "WebPackage/Flatten/PreScan.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Geometry/Geometry.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Pages/Page.h"
#include "WebPackage/Flatten/FlattenPageReader.h"
#include "WebPackage/Flatten/TextOverlaps.h"

namespace flx::PDF {
namespace {

// Around the analysis, in points.
constexpr double s_analysis_margin = 3;
// A path of more lines counts as if it covered all that it surrounds.
constexpr std::size_t s_max_single_lines = 64;

// Edges count, so that hairlines have a place too.
std::optional<Rect> GetCommonPart(const std::optional<Rect>& one, const std::optional<Rect>& other) {
  // Boxes from 0 to 10 and from 10 to 20 share a box of no width at 10, which is still a result
  // and not nullopt.
  if (!one || !other || !one->Meets(*other)) return std::nullopt;
  return Rect(std::max(one->x1, other->x1), std::max(one->y1, other->y1), std::min(one->x2, other->x2),
              std::min(one->y2, other->y2));
}

// A pattern counts only where the mode uses its colour: one left as stroke colour means nothing to
// text that is just filled.
bool PaintsWithPattern(const GState& state) {
  const GState::TextRenderingMode mode = state.GetTextRenderMode();
  return (IsFillingMode(mode) && state.GetFillColorSpace().GetType() == ColorSpace::e_pattern) ||
         (IsStrokingMode(mode) && state.GetStrokeColorSpace().GetType() == ColorSpace::e_pattern);
}

// The boxes of a path that is only stroked: what lies between its lines stays as it is. Empty where it has
// curves or too many lines.
std::vector<Rect> GetLineBoxes(const Element& path) {
  const PathView view = path.GetPath();
  // An empty answer makes ScanPath fall back to the box of the whole path, which may take in too
  // much text but leaves none out.
  if (path.IsFilled() || !path.IsStroked() || view.types.size() > s_max_single_lines) return {};
  const Common::Matrix2D& ctm = path.GetCTM();
  // A mitred corner can stick out by the limit times half the line width: a width of 2 with a
  // limit of 10 gives a reach of 10.
  const double miter = IsAxisAlignedPath(view) ? 1 : std::max(path.GetGState()->GetMiterLimit(), 1.0);
  const double reach = std::abs(path.GetGState()->GetLineWidth()) / 2 * miter;
  // The hypotenuses tell how far a circle of radius `reach` extends on the page along x and y.
  // Lines of no width still get half a unit on each side.
  const double margin_x = std::max(std::hypot(ctm.m_a, ctm.m_c) * reach, 0.5),
               margin_y = std::max(std::hypot(ctm.m_b, ctm.m_d) * reach, 0.5);

  std::vector<Rect> boxes;
  bool is_straight = true;
  Common::Point start, pen;
  // The points are copies because Map changes them in place; `pen` and `start` have to stay in the
  // space of the path.
  const auto add = [&](Common::Point from, Common::Point to) {
    ctm.Map(from.x, from.y);
    ctm.Map(to.x, to.y);
    Rect box(from.x, from.y, to.x, to.y);
    box.Normalize();
    box.Inflate(margin_x, margin_y);
    boxes.push_back(box);
  };
  const bool is_whole = WalkPath(view, [&](PathSegmentType type, const double* numbers) {
    switch (type) {
      case e_moveto:
        start = pen = {numbers[0], numbers[1]};
        return;
      case e_lineto:
        add(pen, {numbers[0], numbers[1]});
        pen = {numbers[0], numbers[1]};
        return;
      case e_closepath:
        add(pen, start);
        pen = start;
        return;
      case e_rect: {
        const Common::Point corner{numbers[0], numbers[1]},
            opposite{corner.x + numbers[2], corner.y + numbers[3]};
        add(corner, {opposite.x, corner.y});
        add({opposite.x, corner.y}, opposite);
        add(opposite, {corner.x, opposite.y});
        add({corner.x, opposite.y}, corner);
        start = pen = corner;
        return;
      }
      // One curve spoils the whole list, since the boxes of the straight lines alone would leave
      // out what the curve covers.
      default:
        is_straight = false;
    }
  });
  if (!is_straight || !is_whole) boxes.clear();
  return boxes;
}

class PageScanner {
public:
  PageScanner(const Page& page, const Rect& page_box, OCG::Context* context, ElementNumbers& numbers,
              WalkBudget& budget, const DrawnTextKinds& kinds, bool simulates_overprint)
      : m_numbers(numbers),
        m_budget(budget),
        m_kinds(kinds),
        m_simulates_overprint(simulates_overprint),
        m_page_box(page_box),
        m_overlaps(page_box),
        m_clips{{page_box, true}} {
    m_numbers.Restart();
    m_budget.Restart(page.GetSDFObj());
    m_reader.Begin(page, context);
    ScanLevel();
    m_reader.End();
    // needs_analysis may be set already, by text that a plain clip cuts; then there is a doubt but
    // no area, and analysis_box stays empty.
    if (!m_overlaps.GetArea()) return;
    m_result.needs_analysis = true;
    Rect area = *m_overlaps.GetArea();
    area.Inflate(s_analysis_margin);
    m_result.analysis_box = GetCommonPart(area, m_page_box);
  }

  PreScanResult& GetResult() { return m_result; }

private:
  // What the clip in force lets through. Where it is not plain, the box is an upper bound and the
  // true clip may be smaller.
  struct Clip {
    // None when nothing is left.
    std::optional<Rect> box;
    // Made of rectangles alone, so that the box tells all.
    bool is_plain;
  };

  void ScanLevel();
  void Scan(const Element& element, int number);
  void ScanPath(const Element& path, int number);
  void ScanText(const Element& text, int number);
  std::int8_t ClassifyText(const GState& state) const;
  void ScanForm(const Element& form);
  bool Cover(const std::optional<Rect>& box);
  void NarrowClip(const std::optional<Rect>& box, bool is_plain);
  void SetFlag(int number, std::int8_t flag) {
    if (number != ElementNumbers::s_none) m_result.flags[number] = flag;
  }

  ElementReader m_reader;
  ElementNumbers& m_numbers;
  WalkBudget& m_budget;
  const DrawnTextKinds m_kinds;
  const bool m_simulates_overprint;
  const Rect m_page_box;
  TextOverlaps m_overlaps;
  // One for each "q" and form, and one more.
  std::vector<Clip> m_clips;
  // Above 0 inside a form, where ClassifyText doesn't keep text painted with a pattern.
  int m_form_depth = 0;
  PreScanResult m_result;
};

void PageScanner::ScanLevel() {
  // Content may close more groups than it opened, or fewer. The first must not take away the clip
  // of the level outside, and the second is made good by the resize at the end.
  const std::size_t outer_clips = m_clips.size();
  while (const Element* const element = m_reader.Next()) {
    m_budget.CountElement();
    const int number = m_numbers.Count(*element);
    // New flags start at 0. This needs numbers that grow as the page is read, as a smaller one
    // would cut off flags already set.
    if (number != ElementNumbers::s_none) m_result.flags.resize(number + 1);
    if (element->GetType() == Element::e_group_begin) {
      m_clips.push_back(Clip(m_clips.back()));
    } else if (element->GetType() == Element::e_group_end) {
      if (m_clips.size() > outer_clips) m_clips.pop_back();
    } else {
      Scan(*element, number);
    }
  }
  m_clips.resize(outer_clips, m_clips.back());
}

// Hidden elements that clip go on to the switch, because their clip still binds what follows.
void PageScanner::Scan(const Element& element, int number) {
  if (!element.IsOCVisible() && !IsClippingElement(element)) {
    // Text that stays text is left out of the picture, and hidden text of the rest too.
    if (element.GetType() == Element::e_text) return SetFlag(number, FlattenFlag::e_kept);
    return IsPaintingElement(element) ? SetFlag(number, FlattenFlag::e_omitted) : void();
  }
  switch (element.GetType()) {
    case Element::e_path:
      return ScanPath(element, number);
    case Element::e_text:
      return ScanText(element, number);
    case Element::e_form:
      return ScanForm(element);
    case Element::e_image:
    case Element::e_inline_image:
    case Element::e_shading: {
      Rect box;
      // Without a box of its own the element counts as filling the whole clip.
      if (!Cover(element.GetBBox(box) ? box : m_clips.back().box)) SetFlag(number, FlattenFlag::e_omitted);
      return;
    }
    default:
      return;
  }
}

void PageScanner::ScanPath(const Element& path, int number) {
  Rect found;
  const std::optional<Rect> box = path.GetBBox(found) ? std::optional(found) : std::nullopt;
  bool is_seen = false;
  if (path.IsOCVisible() && IsPaintingElement(path)) {
    const std::vector<Rect> lines = GetLineBoxes(path);
    // Cover stands first so that it runs for each line; the other way round, the first line seen
    // would keep the rest from being recorded.
    for (const Rect& line : lines) is_seen = Cover(line) || is_seen;
    if (lines.empty()) is_seen = Cover(box);
  }
  // A clip holds, whether it is seen or not.
  if (!path.IsClippingPath()) return is_seen ? void() : SetFlag(number, FlattenFlag::e_omitted);
  // The path was painted under the old clip and narrows it just for what follows, so this comes
  // after Cover. Five operators are enough for a rectangle drawn as one move, three lines and a
  // close. A path without a box leaves nothing visible.
  NarrowClip(box, path.GetCTM().m_b == 0 && path.GetCTM().m_c == 0 && path.GetPath().types.size() <= 5 &&
                      IsAxisAlignedPath(path.GetPath()));
}

void PageScanner::ScanText(const Element& text, int number) {
  const GState& state = *text.GetGState();
  const bool clips = IsClippingMode(state.GetTextRenderMode());
  // What it leaves of the page takes effect at the end of the text object, but until then nothing but text
  // can come.
  if (clips) m_clips.back().is_plain = false;
  Rect found;
  const bool has_ink = state.GetTextRenderMode() != GState::e_invisible_text && GetTextBBox(text, found);
  // Text without a number can't be flagged, so it acts on earlier text as a graphic does.
  if (number == ElementNumbers::s_none) {
    if (has_ink) Cover(found);
    return;
  }
  if (!has_ink) return SetFlag(number, clips ? FlattenFlag::e_clipped : FlattenFlag::e_kept);

  const Clip& clip = m_clips.back();
  // On a page from 0 to 100 with a clip from 0 to 50, text from 60 to 80 is clipped, while text
  // from 120 to 140 is outside the viewport.
  const std::optional<Rect> on_page = GetCommonPart(found, m_page_box),
                            box = GetCommonPart(on_page, clip.box);
  if (!box) return SetFlag(number, on_page ? FlattenFlag::e_clipped : FlattenFlag::e_outside_viewport);

  const std::int8_t flag = ClassifyText(state);
  SetFlag(number, flag);
  const std::uint32_t record = m_overlaps.Add(*box);
  // Compared with the part on the page, so that text cut by the page's edge alone isn't partial.
  // The overlaps are asked for before Include, which clears them.
  const bool is_partial = !clip.is_plain || !box->IsEqual(*on_page),
             overlaps = m_overlaps.HasOverlaps(record);
  if (is_partial) m_result.needs_analysis = true;
  // Pixels are needed where text mixes with what lies below, where text bound for the picture lies
  // on other text, and where a clip's effect can't be told from the boxes. Lone text cut by a
  // plain clip needs none.
  if (state.GetSoftMask() || state.GetBlendMode() != GState::e_bl_normal ||
      (m_simulates_overprint && state.GetFillOverprint()) || (flag != FlattenFlag::e_kept && overlaps) ||
      (is_partial && (overlaps || !clip.is_plain)))
    m_overlaps.Include(record);
}

std::int8_t PageScanner::ClassifyText(const GState& state) const {
  const GState::TextRenderingMode mode = state.GetTextRenderMode();
  // This goes before the kinds: text that adds to the clip gets this flag whatever the settings
  // say.
  if (IsClippingMode(mode)) return FlattenFlag::e_clipped;
  if (m_kinds.type3 && state.GetFont().GetType() == Font::e_Type3) return FlattenFlag::e_type3_text;
  // The text of forms is kept in the space of the page, where their patterns would lie elsewhere.
  if ((m_kinds.pattern || m_form_depth > 0) && PaintsWithPattern(state)) return FlattenFlag::e_decorated_text;
  if (m_kinds.stroked && IsStrokingMode(mode)) return FlattenFlag::e_decorated_text;
  return FlattenFlag::e_kept;
}

// Forms aren't remembered, so one that is drawn twice is read and counted twice, each time under
// the clip of its place. Clip, reader, numbering and depth are all entered before ScanLevel and
// left after it.
void PageScanner::ScanForm(const Element& form) {
  const FormXObj& object = *form.GetFormXObj();
  m_clips.push_back(Clip(m_clips.back()));
  if (Rect box; object.GetBBox(box)) {
    const Common::Matrix2D matrix = form.GetCTM() * object.GetMatrix();
    // A turned box grows: a square of 10 turned by 45 degrees gets a box about 14.1 wide. It then
    // holds more than the true clip and isn't plain.
    NarrowClip(TransformRectBBox(matrix, box), matrix.m_b == 0 && matrix.m_c == 0);
  }
  m_budget.CountStream(form.GetXObject());
  if (IsTransparencyGroupForm(form)) {
    m_reader.GroupFormBegin();
  } else {
    m_reader.FormBegin();
  }
  m_numbers.Enter(true);
  ++m_form_depth;
  ScanLevel();
  --m_form_depth;
  m_numbers.Leave();
  m_reader.End();
  m_clips.pop_back();
}

// False for what can't be seen.
bool PageScanner::Cover(const std::optional<Rect>& box) {
  // Text that comes later lies on top and is not affected, as only texts added so far are
  // searched.
  const std::optional<Rect> visible = GetCommonPart(box, m_clips.back().box);
  if (visible) m_overlaps.IncludeCovered(*visible);
  return visible.has_value();
}

void PageScanner::NarrowClip(const std::optional<Rect>& box, bool is_plain) {
  Clip& clip = m_clips.back();
  // An empty clip stays empty, and one that isn't plain stays so, until the group or form ends and
  // the outer clip returns.
  clip.box = GetCommonPart(clip.box, box);
  clip.is_plain = clip.is_plain && is_plain;
}

}  // namespace

PreScanResult PreScan(const Page& page, const Rect& page_box, OCG::Context* context, ElementNumbers& numbers,
                      WalkBudget& budget, const DrawnTextKinds& kinds, bool simulates_overprint) {
  PageScanner scanner(page, page_box, context, numbers, budget, kinds, simulates_overprint);
  return std::move(scanner.GetResult());
}

}  // namespace flx::PDF
