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

constexpr std::size_t s_max_streams = 1'000'000;

class ContentSearch {
public:
  explicit ContentSearch(const LetterMatcher& matcher) : m_matcher(matcher) {}

  ElementReader& GetReader() { return m_reader; }

  // The reader has begun.
  ContentHits Run() {
    SearchSheet();
    return std::move(m_hits);
  }

private:
  // Of marked content.
  struct Sequence {
    // The properties have a hit.
    bool is_told;
    // With an /ActualText, where that began.
    SearchedSheet* sheet;
  };

  void SearchSheet() {
    SearchedSheet sheet;
    ReadLevel(sheet);
    sheet.Search(m_matcher, m_hits);
  }

  void ReadLevel(SearchedSheet& sheet) {
    const std::size_t outer_depth = m_open_sequences.size();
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
    while (m_open_sequences.size() > outer_depth) EndSequence();
    m_reader.End();
  }

  void Process(const Element& element, SearchedSheet& sheet) {
    switch (element.GetType()) {
      case Element::e_marked_content_begin:
        return BeginSequence(element.GetMCPropertyDict(), sheet);
      case Element::e_marked_content_end:
        if (!m_open_sequences.empty()) EndSequence();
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
    const auto is_told = [](const Sequence& sequence) { return sequence.is_told; };
    if (Rect box;
        std::any_of(m_open_sequences.begin(), m_open_sequences.end(), is_told) && element.GetBBox(box))
      m_hits.regions.push_back(box);
    if (element.GetType() != Element::e_text) sheet.AddGraphics(element);
    SearchPaints(element);
    if (element.GetType() == Element::e_form)
      Enter(
          *element.GetXObject(), element.GetCTM(), [&] { m_reader.FormBegin(); }, [&] { ReadLevel(sheet); });
  }

  void BeginSequence(const Obj* properties, SearchedSheet& sheet) {
    const bool is_told = IsInProperties(properties, m_matcher);
    m_hits.count += is_told;
    const Obj* const actual_text =
        properties && properties->IsDict() ? properties->FindObj("ActualText") : nullptr;
    if (actual_text) sheet.BeginActualText(SDF::GetText(actual_text));
    m_open_sequences.push_back({is_told, actual_text ? &sheet : nullptr});
  }

  void EndSequence() {
    if (SearchedSheet* const sheet = m_open_sequences.back().sheet) sheet->EndActualText();
    m_open_sequences.pop_back();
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

  const LetterMatcher& m_matcher;
  ElementReader m_reader;
  ContentHits m_hits;
  std::size_t m_stream_count = 0;
  std::set<const Obj*> m_open;
  std::set<std::tuple<const Obj*, double, double, double, double, double, double>> m_entered;
  std::vector<Sequence> m_open_sequences;
};

}  // namespace

ContentHits SearchPage(const Page& page, const LetterMatcher& matcher) {
  ContentSearch search(matcher);
  search.GetReader().Begin(page);
  return search.Run();
}

bool IsInStream(Obj& stream, const Obj* page, const LetterMatcher& matcher) {
  ContentSearch search(matcher);
  search.GetReader().Begin(&stream, page ? FindResources(*page) : nullptr);
  return search.Run().count > 0;
}

bool IsInProperties(const Obj* properties, const LetterMatcher& matcher) {
  if (!properties || !properties->IsContainer() || properties->IsArray()) return false;
  for (const char* const key : {"ActualText", "Alt", "E", "T"}) {
    if (matcher.IsIn(SDF::GetText(properties->FindObj(key)).Units())) return true;
  }
  return false;
}

}  // namespace flx::PDF
