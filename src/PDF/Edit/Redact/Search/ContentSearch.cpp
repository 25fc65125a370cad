#include "PDF/Edit/Redact/Search/ContentSearch.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <set>
#include <tuple>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/Redact/DrawnObjects.h"
#include "PDF/Pages/Page.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using SDF::Obj;

namespace {

const Rect s_everywhere(-1e9, -1e9, 1e9, 1e9);
constexpr std::size_t s_max_streams = 1'000'000;

// --- Regions

bool IsUpright(const QuadPoint& quad) {
  const auto is_straight = [](const Common::Point& a, const Common::Point& b) {
    return std::min(std::fabs(a.x - b.x), std::fabs(a.y - b.y)) <=
           1e-3 * std::max(std::fabs(a.x - b.x), std::fabs(a.y - b.y));
  };
  return is_straight(quad[0], quad[1]) && is_straight(quad[1], quad[2]);
}

// An upright box around a slanted glyph would take its neighbours along. The small ones cover what lies
// beneath it, and the one in the middle is large enough for the glyph itself.
void AddSlanted(const QuadPoint& quad, std::vector<Rect>& regions) {
  constexpr int piece_count = 4;
  constexpr double middle = 0.2;
  const Rect box = GetQuadBBox(quad);
  const double width = box.x2 - box.x1, height = box.y2 - box.y1;
  const Common::Point center = GetQuadCenter(quad);
  regions.emplace_back(center.x - middle * width, center.y - middle * height, center.x + middle * width,
                       center.y + middle * height);
  const Matrix2D to_page(quad[1].x - quad[0].x, quad[1].y - quad[0].y, quad[3].x - quad[0].x,
                         quad[3].y - quad[0].y, quad[0].x, quad[0].y);
  constexpr double step = 1.0 / piece_count;
  for (double x = 0; x < 1; x += step) {
    for (double y = 0; y < 1; y += step)
      regions.push_back(GetQuadBBox(ToQuad(Rect(x, y, x + step, y + step), to_page)));
  }
}

// Whether the boxes are neighbours on one line, so that one region can be made of them.
bool IsNext(const Rect& one, const Rect& other) {
  const double height = std::min(one.y2 - one.y1, other.y2 - other.y1);
  const double width = std::min(one.x2 - one.x1, other.x2 - other.x1);
  const double common_height = std::min(one.y2, other.y2) - std::max(one.y1, other.y1);
  const double common_width = std::min(one.x2, other.x2) - std::max(one.x1, other.x1);
  const double reach = 0.6 * std::max(height, width);
  return (common_height > 0.9 * height && common_width > -reach) ||
         (common_width > 0.9 * width && common_height > -reach);
}

void AddRegions(const TextExtractorData& text, const TextMatcher::Hit& hit, std::vector<Rect>& regions) {
  bool can_grow = false;
  for (const std::uint32_t index : hit) {
    if (text.GetContentOffsets()[index] >= TextExtractorData::s_inserted_line_end) continue;
    const QuadPoint quad = text.GetCharQuad(index);
    if (!IsUpright(quad)) {
      AddSlanted(quad, regions);
      can_grow = false;
      continue;
    }
    const Rect box = GetQuadBBox(quad);
    if (can_grow && IsNext(regions.back(), box)) {
      regions.back().Unite(box);
    } else {
      regions.push_back(box);
    }
    can_grow = true;
  }
}

// --- Texts that belong together, and overlap no others

class Sheet {
public:
  void Add(const Element& text) {
    const GState& state = *text.GetGState();
    const Matrix2D matrix = text.GetCTM() * text.GetTextMatrix();
    const double extent = state.GetFontSize() * state.GetHorizontalScale() *
                          (matrix.m_a * matrix.m_d - matrix.m_b * matrix.m_c);
    if (std::isnormal(extent)) return m_engine.CollectText(text, s_everywhere);
    // No layout has room for it, but it can be copied.
    const auto glyphs = FontInfoCache::Get(state.GetFont());
    for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
      m_flat_text += glyphs->GetGlyphMetrics(state.GetFont(), character->char_code).text;
      m_flat_places.resize(m_flat_text.size(), matrix * Common::Point{character->x, character->y});
    }
  }

  void Search(const TextMatcher& matcher, ContentHits& hits) {
    TextExtractorData text;
    m_engine.FillStore(text);
    for (const TextMatcher::Hit& hit : matcher.Find(text.GetText())) {
      AddRegions(text, hit, hits.regions);
      ++hits.count;
    }
    for (const TextMatcher::Hit& hit : matcher.Find(m_flat_text)) {
      for (const std::uint32_t index : hit) {
        Rect point(m_flat_places[index].x, m_flat_places[index].y, m_flat_places[index].x,
                   m_flat_places[index].y);
        point.Inflate(0.1);
        hits.regions.push_back(point);
      }
      ++hits.count;
    }
  }

private:
  TextPool m_pool;
  TextExtractorImpl m_engine{{}, m_pool, nullptr};
  std::u16string m_flat_text;
  std::vector<Common::Point> m_flat_places;
};

// --- The content

class ContentSearch {
public:
  explicit ContentSearch(const TextMatcher& matcher) : m_matcher(matcher) {}

  ElementReader& GetReader() { return m_reader; }

  // The reader has begun.
  ContentHits Run() {
    SearchSheet();
    return std::move(m_hits);
  }

private:
  void SearchSheet() {
    Sheet sheet;
    ReadLevel(sheet);
    sheet.Search(m_matcher, m_hits);
  }

  void ReadLevel(Sheet& sheet) {
    const std::size_t outer_depth = m_is_told.size();
    // Viewers skip what is damaged, but one that reads more of it might show the text.
    while (const Element* const element = m_reader.Next()) {
      const bool is_text = element->GetType() == Element::e_text;
      try {
        Process(*element, sheet);
      } catch (const Common::BadAllocException&) {
        throw;
      } catch (const Common::Exception&) {
        // What can't be drawn doesn't keep the rest from being searched. But text that can't be read may be
        // the one to remove.
        if (is_text || m_stream_count > s_max_streams) throw;
      }
    }
    m_is_told.resize(outer_depth);
    m_reader.End();
  }

  void Process(const Element& element, Sheet& sheet) {
    switch (element.GetType()) {
      case Element::e_marked_content_begin: {
        const bool is_told = IsInProperties(element.GetMCPropertyDict(), m_matcher);
        m_hits.count += is_told;
        m_is_told.push_back(is_told);
        return;
      }
      case Element::e_marked_content_end:
        if (!m_is_told.empty()) m_is_told.pop_back();
        return;
      case Element::e_marked_content_point:
        m_hits.count += IsInProperties(element.GetMCPropertyDict(), m_matcher);
        return;
      case Element::e_text:
        sheet.Add(element);
        break;
      case Element::e_form:
      case Element::e_image:
      case Element::e_inline_image:
      case Element::e_path:
      case Element::e_shading:
        break;
      default:
        return;
    }
    // What is told of content stands for all of it.
    if (Rect box;
        std::find(m_is_told.begin(), m_is_told.end(), true) != m_is_told.end() && element.GetBBox(box))
      m_hits.regions.push_back(box);
    SearchPaints(element);
    if (element.GetType() == Element::e_form)
      Enter(
          *element.GetXObject(), element.GetCTM(), [&] { m_reader.FormBegin(); }, [&] { ReadLevel(sheet); });
  }

  void SearchPaints(const Element& element) {
    const GState& state = *element.GetGState();
    const auto search = [this] { SearchSheet(); };
    if (const SoftMask* const mask = state.GetSoftMask())
      Enter(
          *mask->GetGroupForm(), state.GetSoftMaskTransform(), [&] { m_reader.SoftMaskBegin(); }, search);
    for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
      const PatternColor* const pattern = FindPaintedPattern(element, side);
      if (!pattern || !pattern->IsTiling()) continue;
      const bool is_fill = side == GState::e_fill;
      Enter(
          *pattern->GetSDFObj(), m_reader.GetPatternMatrix(&state, is_fill),
          [&] { m_reader.PatternBegin(&state, is_fill); }, search);
    }
  }

  // What is drawn again in the same place tells nothing new.
  template <class Begin, class Read>
  void Enter(Obj& stream, const Matrix2D& m, Begin begin, Read read) {
    const Obj* const content = stream.GetDirect();
    if (m_open.contains(content) ||
        !m_entered.emplace(content, m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v).second)
      return;
    FLX_CHECK(++m_stream_count <= s_max_streams, "The page draws too many forms");
    begin();
    m_open.insert(content);
    read();
    m_open.erase(content);
  }

  const TextMatcher& m_matcher;
  ElementReader m_reader;
  ContentHits m_hits;
  std::size_t m_stream_count = 0;
  std::set<const Obj*> m_open;
  std::set<std::tuple<const Obj*, double, double, double, double, double, double>> m_entered;
  // For each open sequence of marked content, whether its properties have a hit.
  std::vector<bool> m_is_told;
};

}  // namespace

ContentHits SearchPage(const Page& page, const TextMatcher& matcher) {
  ContentSearch search(matcher);
  search.GetReader().Begin(page);
  return search.Run();
}

bool IsInStream(Obj& stream, const Obj* page, const TextMatcher& matcher) {
  ContentSearch search(matcher);
  search.GetReader().Begin(&stream, page ? FindResources(*page) : nullptr);
  return search.Run().count > 0;
}

bool IsInProperties(const Obj* properties, const TextMatcher& matcher) {
  if (!properties || !properties->IsContainer() || properties->IsArray()) return false;
  for (const char* const key : {"ActualText", "Alt", "E", "T"}) {
    if (matcher.IsIn(SDF::GetText(properties->FindObj(key)).Units())) return true;
  }
  return false;
}

}  // namespace flx::PDF
