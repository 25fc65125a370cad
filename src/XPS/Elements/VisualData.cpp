/*
 * Holds the flat list of elements that a visual brush paints with, and keeps the nesting depth and
 * the key in step with it. Parsing clones what the element reader yields, and AddElement measures
 * each clone by the visuals behind its brushes, which already carry their own depth. That depth is
 * read once, so a visual has to be filled before an element that paints with it is added to
 * another.
 */
#include "XPS/Elements/VisualData.h"

#include <algorithm>

#include "Common/Exception.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/ElementReader.h"
#include "XPS/Elements/Glyphs.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/Elements/Path.h"
#include "XPS/Package.h"
#include "XPS/PackageAllowance.h"

namespace flx::xps {
namespace {

constexpr int s_deepest_visual = 32;

int GetBrushDepth(const Brush* brush) {
  if (!brush || brush->GetBrushType() != Brush::e_visual) return 0;
  const VisualData* const visual = static_cast<const VisualBrush*>(brush)->GetVisualData();
  return visual ? visual->GetDepth() : 0;
}

// Of the deepest visual that the element paints with.
int GetElementDepth(const Element& element) {
  const int mask_depth = GetBrushDepth(element.GetOpacityMask());
  switch (element.GetType()) {
    case Element::e_path: {
      const Path& path = static_cast<const Path&>(element);
      return std::max({mask_depth, GetBrushDepth(path.GetFill()), GetBrushDepth(path.GetStroke())});
    }
    case Element::e_glyphs:
      return std::max(mask_depth, GetBrushDepth(static_cast<const Glyphs&>(element).GetFill()));
    default:
      return mask_depth;
  }
}

}  // namespace

VisualData::VisualData() : m_id(NewID()) {}

// The copy is a visual of its own, so it takes a new ID. The depth needs no new measuring, as the
// clones stand for the same elements.
VisualData::VisualData(const VisualData& other)
    : ResourceElement(other), m_id(NewID()), m_depth(other.m_depth), m_key(other.m_key) {
  m_elements.reserve(other.m_elements.size());
  for (const auto& element : other.m_elements) m_elements.push_back(element->Clone());
}

VisualData::~VisualData() = default;

void VisualData::Clear() {
  m_elements.clear();
  // The key stays, and the next element to be added first takes it again.
  m_depth = 1;
}

void VisualData::parse(XPSXMLParser& reader, MarkupContext& context) {
  ElementReader elements(reader, context);
  while (const Element* const element = elements.GetNextSkippingErrors()) {
    context.GetPackage().GetAllowance().SpendOnKeptElement();
    AddElement(element->Clone());
  }
}

void VisualData::AddElement(std::unique_ptr<Element> element) {
  // A path filled with a visual of depth 3 gives 4, and an element without visual brushes gives 1.
  // Depth 32 still passes. The check stands before any change, so a refused element leaves the
  // list and the depth as they were.
  const int depth = GetElementDepth(*element) + 1;
  FLX_CHECK(depth <= s_deepest_visual, "Visuals are nested too deep.");
  m_depth = std::max(m_depth, depth);
  if (m_elements.empty() && !m_key.empty()) element->SetKey(m_key);
  m_elements.push_back(std::move(element));
}

void VisualData::AddCanvasEnd() { m_elements.push_back(std::make_unique<CanvasEnd>()); }
void VisualData::AddType3End() { m_elements.push_back(std::make_unique<Type3End>()); }

void VisualData::SetKey(std::string key) {
  if (!m_elements.empty()) m_elements.front()->SetKey(key);
  m_key = std::move(key);
}

void VisualData::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  for (const auto& element : m_elements) element->Write(context, output);
}

}  // namespace flx::xps
