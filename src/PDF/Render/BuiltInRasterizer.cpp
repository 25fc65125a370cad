/*
 * Passes drawing requests on to an engine that this class owns, and keeps the options that the
 * engine works with. Calls that start work go through GetEngine, which hands the options over
 * first. The steps of a drawing already begun go straight to the engine, so BeginRender has to
 * come before RenderNext and EndRender. The ids and classes of elements come from the engine's
 * flatten tracker, when it has one.
 */
#include "PDF/Render/BuiltInRasterizer.h"

#include "PDF/Render/PDFAGG/Engine/RenderPage.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"

namespace flx::PDF {

BuiltInRasterizer::BuiltInRasterizer() : mp_engine(std::make_unique<RenderPage>()) {}
// Defined here, where RenderPage is complete: the header only declares it, and unique_ptr needs
// the whole type to delete it.
BuiltInRasterizer::~BuiltInRasterizer() = default;

RenderPage& BuiltInRasterizer::GetEngine() {
  mp_engine->SetOptions(m_options);
  return *mp_engine;
}

void BuiltInRasterizer::Render(IElementReader& reader, const RenderRequest& request) {
  GetEngine().Render(reader, request);
}

bool BuiltInRasterizer::BeginRender(IElementReader& reader, const RenderRequest& request) {
  return GetEngine().BeginRender(reader, request);
}

// Without GetEngine, so options changed between two steps wait for the next call that starts work.
bool BuiltInRasterizer::RenderNext() { return mp_engine->RenderNext(); }
void BuiltInRasterizer::EndRender() { mp_engine->EndRender(); }
void BuiltInRasterizer::UpdateBuffer(bool composite) { mp_engine->UpdateOutput(composite); }
void BuiltInRasterizer::Lock() { mp_engine->Lock(); }
void BuiltInRasterizer::Unlock() { mp_engine->Unlock(); }
void BuiltInRasterizer::ReleaseResources() { mp_engine->ClearCaches(); }

void BuiltInRasterizer::DrawRectBorder(const Rect& rect, const RenderRequest& request, const ColorPt& color,
                                       const RectBorder& border) {
  GetEngine().DrawRectBorder(rect, request, color, border);
}

void BuiltInRasterizer::FillRect(const Rect& rect, const RenderRequest& request, const ColorPt& color) {
  GetEngine().FillRect(rect, request, color);
}

std::uint32_t BuiltInRasterizer::GetZId(int x, int y) const {
  const FlattenTracker* const tracker = mp_engine->GetFlattenTracker();
  return tracker ? tracker->GetElementId(x, y) : RasterizerBase::GetZId(x, y);
}

std::span<const std::int8_t> BuiltInRasterizer::GetZIdTable() const {
  const FlattenTracker* const tracker = mp_engine->GetFlattenTracker();
  if (!tracker) return {};
  // The table is indexed from 0, so a last id of 4 gives five classes, up to the tracker's
  // capacity.
  return tracker->GetClasses().first(std::min(mp_engine->GetLastZId() + 1, FlattenTracker::s_max_elements));
}

void BuiltInRasterizer::SetFlattenerThresholds(double clip_ratio, double overlap_ratio,
                                               double overlap_count) {
  m_options.flatten_clip_ratio = clip_ratio;
  m_options.flatten_overlap_ratio = overlap_ratio;
  m_options.flatten_overlap_count = overlap_count;
}

void BuiltInRasterizer::SetTextFlatteningFlags(bool pattern_text, bool type3_text, bool stroked_text) {
  m_options.flatten_pattern_text = pattern_text;
  m_options.flatten_type3_text = type3_text;
  m_options.flatten_stroked_text = stroked_text;
}

}  // namespace flx::PDF
