#pragma once
#include <memory>

#include "PDF/Render/RasterizerBase.h"

namespace flx::PDF {
class RenderPage;

// The rasterizer that draws with the kit's own engine.
class BuiltInRasterizer final : public RasterizerBase {
public:
  BuiltInRasterizer();
  ~BuiltInRasterizer() override;

  int GetRasterizerType() const override { return 0; }
  void Render(IElementReader& reader, const RenderRequest& request) override;
  bool BeginRender(IElementReader& reader, const RenderRequest& request) override;
  bool RenderNext() override;
  void EndRender() override;
  void UpdateBuffer(bool composite) override;
  void Lock() override;
  void Unlock() override;
  void ReleaseResources() override;

  std::uint32_t GetZId(int x, int y) const override;
  std::span<const std::int8_t> GetZIdTable() const override;
  // How much of an element may be clipped, and how much of it covered, as a share and in pixels, before it
  // has to be flattened.
  void SetFlattenerThresholds(double clip_ratio, double overlap_ratio, double overlap_count);
  // Which kinds of text are always flattened.
  void SetTextFlatteningFlags(bool pattern_text, bool type3_text, bool stroked_text);

private:
  void DrawRectBorder(const Rect& rect, const RenderRequest& request, const ColorPt& color,
                      const RectBorder& border) override;
  void FillRect(const Rect& rect, const RenderRequest& request, const ColorPt& color) override;
  // With today's options.
  RenderPage& GetEngine();

  const std::unique_ptr<RenderPage> mp_engine;
};

}  // namespace flx::PDF
