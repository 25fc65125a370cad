#include "Layout/Floats/FloatManager.h"

#include <algorithm>

#include "Layout/Engine/MutableElement.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Stream/ContentBufferSink.h"

namespace flx::Layout {

FloatManager::FloatManager(PaginationContextCore& core) : m_core(core) {}

FloatManager::~FloatManager() = default;

void FloatManager::StartPage(Point page_size) {
  m_core.SetPageSize(page_size);
  for (std::vector<Drawing>& layer : m_layers) layer.clear();
}

void FloatManager::PlaceWithFloats(iMutableElement& element, const PaginationCtx& request,
                                   const PerSide<std::int32_t>& page_margins, ResultBox& result) {
  SetRefPositions(request, page_margins);
  ResultBox text = result.OpenChild();
  element.PlaceContent(request, text);
  for (const Direction d : {eRightDir, eDownDir}) {
    text.PlaceAt(d, request.position[d] + BeginOffset(d, request.room, text.GetShape()));
  }

  result.Flags() = text.Flags();
  result.SetPlaced(text.Prev(), text.Next());
  if (text.HasOverstackNext()) result.SetOverstackNext(*text.TakeOverstackNext());
  result.GetShape() = text.GetShape();

  FlushLayer(eBehindText, result.Block());
  result.AddChild(text);
  FlushLayer(eInFrontOfText, result.Block());
}

void FloatManager::SetRefPositions(const PaginationCtx& request, const PerSide<std::int32_t>& page_margins) {
  const Point page = m_core.GetPageSize();
  const auto& [left, top, right, bottom] = page_margins;
  const Rect left_margin = {0, 0, left, page.y};
  const Rect right_margin = {page.x - right, 0, right, page.y};
  const bool is_odd = m_core.GetDisplayedPageNum() % 2 != 0;
  m_core.SetRefPosition(InternalRefPos::ePage, {0, 0, page.x, page.y});
  m_core.SetRefPosition(InternalRefPos::eColumn, {request.position.x, request.position.y,
                                                  request.room.Width(), request.room.Height()});
  m_core.SetRefPosition(InternalRefPos::eContent, {left, top, page.x - left - right, page.y - top - bottom});
  m_core.SetRefPosition(InternalRefPos::eLeftMargin, left_margin);
  m_core.SetRefPosition(InternalRefPos::eRightMargin, right_margin);
  m_core.SetRefPosition(InternalRefPos::eTopMargin, {0, 0, page.x, top});
  m_core.SetRefPosition(InternalRefPos::eBottomMargin, {0, page.y - bottom, page.x, bottom});
  m_core.SetRefPosition(InternalRefPos::eInnerMargin, is_odd ? left_margin : right_margin);
  m_core.SetRefPosition(InternalRefPos::eOuterMargin, is_odd ? right_margin : left_margin);
}

// Nothing obstructs text yet.
Point FloatManager::RegisterFloat(std::uint32_t, std::span<const StreamUnit>, Point position,
                                  const PerSide<std::int32_t>&, const PerAxis<bool>&) {
  return position;
}

iContentHandler& FloatManager::GetSink(Layer layer, std::int32_t z_order, std::uint32_t) {
  std::vector<Drawing>& drawings = m_layers[layer - eBehindText];
  if (z_order == 0 && !drawings.empty()) z_order = drawings.back().z_order;
  drawings.push_back({z_order, std::make_unique<ContentBufferSink>()});
  return *drawings.back().content;
}

void FloatManager::FlushLayer(Layer layer, iContentHandler& handler) {
  std::vector<Drawing>& drawings = m_layers[layer - eBehindText];
  std::stable_sort(drawings.begin(), drawings.end(),
                   [](const Drawing& a, const Drawing& b) { return a.z_order < b.z_order; });
  for (const Drawing& drawing : drawings) handler.AddElements(drawing.content->GetStream());
  drawings.clear();
}

bool FloatManager::HasFloat(std::uint32_t) const { return false; }

bool FloatManager::HasFloatRasterIntersection(const Rect&) const { return false; }

std::vector<FloatManager::Span> FloatManager::GetFreeSpans(const Rect& rect) const {
  return {{rect.x, rect.width}};
}

}  // namespace flx::Layout
