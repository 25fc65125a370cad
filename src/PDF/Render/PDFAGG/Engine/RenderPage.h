#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>

#include "Common/Geometry/Geometry.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Coverage/KeptOutline.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Engine/Painter.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/Render/PDFAGG/RenderOptions.h"
#include "PDF/Render/PDFAGG/RenderRequest.h"
#include "PDF/Render/PDFAGG/Spans/ShadingColorCache.h"

namespace flx::PDF {
class Element;
class FlattenTracker;
class FormXObj;
class GroupBuffers;
class ImageRenderer;
class PathHinter;
struct ShadingPaint;
class TileCache;
struct SoftMaskCache;

// The engine: draws the elements that a reader delivers. It runs one job at a time, on one thread; only
// UpdateOutput, Lock and Unlock may come from another.
//
// Groups, soft masks and pattern cells are drawn by a child engine into a buffer of their own. Each engine
// keeps one child, so that all scratch memory is there again for the next use.
class RenderPage {
public:
  RenderPage();
  ~RenderPage();

  // Between jobs.
  void SetOptions(const RenderOptions& options);
  void ClearCaches();

  // --- Jobs (RenderOutput.cpp)

  // Draws all that the reader's innermost level still holds. What is damaged is reported and costs only
  // itself; it throws when memory runs out, and for any failure while flattening. The job is ended either
  // way.
  void Render(IElementReader& reader, const RenderRequest& request);
  // The same in steps. False when there is nothing to draw; the job needs no EndRender then.
  bool BeginRender(IElementReader& reader, const RenderRequest& request);
  // One element; false after the last.
  bool RenderNext();
  void EndRender();

  // Shows in the output what a composited job has drawn so far. False when that changed nothing.
  bool UpdateOutput(bool composite);
  // Keeps UpdateOutput and the end of a job from writing to the output.
  void Lock();
  void Unlock();

  // Of the last job; null unless it was flattening.
  const FlattenTracker* GetFlattenTracker() const { return mp_flatten_tracker.get(); }
  // The id of the last element that the job met, from 0.
  std::int32_t GetLastZId() const { return m_z_id; }

  // --- Decorations of annotations, each a direct job without a reader (RenderPath.cpp)

  // The colours are red, green, blue and opacity.
  void DrawRectBorder(const Rect& rect, const RenderRequest& request, const ColorPt& color,
                      const RectBorder& border);
  // Multiplies.
  void FillRect(const Rect& rect, const RenderRequest& request, const ColorPt& color);

private:
  using Quad = std::array<Common::Point, 4>;
  class ClipScope;
  class ContentScope;
  class DirectJob;
  struct Output;
  struct Offscreen;
  struct Shared;
  struct Tiling;

  explicit RenderPage(RenderPage& parent);

  // --- Elements (RenderPage.cpp)
  // `device` maps the space of the elements' CTM to the surface. `nested` content, such as a glyph's, gets no
  // z-ids of its own.

  // The next element of the reader's level that isn't damaged; null at the end, and once cancelled.
  Element* NextElement(bool nested);
  void ProcessElements(const Common::Matrix2D& device, bool nested);
  // Reports what goes wrong with the element. Returns the time it took, as allowances count, without that for
  // nested content.
  double ProcessElement(Element& element, const Common::Matrix2D& device, bool nested);
  void DispatchElement(Element& element, const Common::Matrix2D& device, bool nested);
  void ProcessPath(Element& path, const Common::Matrix2D& device, bool nested);
  void ProcessImage(Element& image, const Common::Matrix2D& device);
  void ProcessShading(Element& element, const Common::Matrix2D& device);
  void ProcessForm(Element& element, const Common::Matrix2D& device, bool nested);
  void SkipClippedLevel(const Common::Matrix2D& device, bool nested);
  void SkipForm(const Element& form);
  // The box is normalised.
  bool IsCulled(const Rect& device_box) const;
  // PreparePaint for an element that is neither hidden nor culled; false for the others.
  bool PrepareElement(const Element& element, const std::optional<Rect>& box, const Common::Matrix2D& device);

  // Sets the blend mode and the soft mask of the element's state, for a paint within `device_box`. False when
  // the mask failed: nothing may be painted then. Call it before the rasterizer holds the shape.
  bool PreparePaint(const GState& gs, const Common::Matrix2D& device, const IntBox& device_box);
  void SetBlendMode(GState::BlendMode mode);

  void PushClip();
  void PopClip();
  // Narrows the clip to the rectangle, snapped to pixels. False when nothing stays visible.
  bool ClipToRect(const Rect& rect, const Common::Matrix2D& to_device);

  bool IsCancelled() const { return mp_cancel && mp_cancel->load(std::memory_order_relaxed); }
  void ReportError(const char* text) const;
  // For a handler: reports the exception, or throws it on when it must end the job.
  void ReportOrRethrow(const Common::Exception& error) const;
  void IncrementZId();

  // --- Setting up a surface (RenderOutput.cpp)

  bool SetOutputBuffer(const RenderRequest& request);
  bool SetPageClip(const RenderRequest& request);
  Surface OpenOutput(const RenderRequest& request);
  void ResetJobState();
  bool ReuseOutput(const RenderRequest& request);
  bool ConvertOutput(bool composite, bool is_final);
  std::unique_lock<std::mutex> LockOutput();
  // Throws when the offscreen buffers of all engines together would be too large.
  std::uint8_t* ReserveOffscreen(SurfaceBuffer& buffer, std::uint64_t num_bytes);
  Surface MakeOffscreen(SurfaceBuffer& buffer, const IntBox& box, int pix_bytes);
  void ReleaseOffscreenMemory();
  void ClearUnlessCancelled(const Surface& surface, const IntBox& box) const;
  // Draws the level that the reader has just entered with the child engine, and leaves that level.
  void DrawOffscreen(const Offscreen& target, const Common::Matrix2D& device, const Rect* area);

  // --- Paths (RenderPath.cpp)

  // Fills, strokes and clips as the element says; with `suppress_paint` it only clips.
  void DrawPath(const Common::Matrix2D& device, Element& element, bool suppress_paint);
  void HintUnseenPath(const Element& path, const Rect& device_box, const Common::Matrix2D& device);

  struct PathPaint {
    PathView path;
    Common::Matrix2D to_device;
    bool fills = false, strokes = false;
    FillRule rule = FillRule::e_non_zero;
    bool clips = false;  // so it is hinted as a clip
    bool hints = false, is_glyph = false;
  };
  void PaintPath(const PathPaint& paint, const GState& gs, const Common::Matrix2D& device);
  void PaintFill(const PathPaint& paint, const GState& gs, const Common::Matrix2D& device);
  void PaintWithKnockout(const PathPaint& paint, const GState& gs, const Common::Matrix2D& device);
  void RasterizeStroke(const PathPaint& paint, const GState& gs, Rasterizer& target);
  void PaintShape(ICoverage& shape, const GState& gs, GState::Side side, const Common::Matrix2D& device);
  // Sets opacity and overprint, and returns the colour for FillPath. Not for a pattern.
  const SpanColor& PrepareSolidPaint(const GState& gs, GState::Side side);
  void FillPath(ICoverage& shape, const SpanColor& color);
  void FillDecoration(const ColorPt& color, BlendCode blend_mode);
  void ClipToPath(PathView path, const Common::Matrix2D& to_device, FillRule rule, bool hints);
  // An element of which the clip hides much has to be flattened.
  bool IsFlattenCandidate() const;
  void CheckClipCoverage(const PathPaint& paint, const GState& gs);
  void MarkIfClipped(ICoverage& shape, ICoverage& clip);

  Outliner m_outliner;
  Rasterizer m_stroke_ras;
  Combination m_fill_less_stroke;

  // --- Text (RenderText.cpp)

  // One text element. It has not been culled, has had no PreparePaint, and may be hidden by optional content.
  void DrawText(const Common::Matrix2D& device, Element& element, bool nested);
  // At the end of a text object: clips to the glyphs that were collected for that, if there was clipping
  // text.
  void EndText();

  void DrawType3Text(const Common::Matrix2D& device, Element& text);
  bool IsClippedType3Glyph(const Common::Matrix2D& device, const Element& text, const CharData& character);
  bool PaintType3Outline(const Common::Matrix2D& device, const GState& gs, const CharData& character,
                         const Common::Matrix2D& placement);
  void AddToTextClip(const Common::Matrix2D& device, const Element& text);
  void ClassifyText(const GState& gs);
  void PaintGlyphs(const Common::Matrix2D& device, const Element& text);
  void FillKeptOutline(const KeptOutline& outline, const Common::Matrix2D& to_device, const SpanColor& color);
  bool SuitsKeptOutline(const Rect& device_box) const;
  void PaintGlyphAsPath(const Common::Matrix2D& device, const Element& text, const CharData& character,
                        PathView outline);

  PlacedOutline m_placed_glyph;
  GlyphOutline m_glyph_path;
  struct TextObject {
    bool is_open = false;
    // In device space. There from the first clipping text on, also when that has no outlines.
    std::optional<GlyphOutline> clip;
  };
  TextObject m_text;

  // --- Images (RenderImage.cpp)

  // From the unit square to whole pixels. The hinter remembers the edges.
  Common::Matrix2D PlaceImage(const Common::Matrix2D& device, const Element& element);
  // After PreparePaint. With edge strips it is called for each strip, with the clip narrowed to it.
  void DrawImage(const Common::Matrix2D& device, Element& element);

  // --- Shadings (RenderShading.cpp)

  // Paints the shape, or the whole clip when there is none. The constant alpha has been set. The background
  // is a colour of the shading's space, and may be null.
  void RenderShading(const Shading& shading, const Common::Matrix2D& to_device, const ColorPt* background,
                     const Overprint& overprint, ICoverage* shape);
  void RenderMeshes(const ShadingPaint& paint, ICoverage& coverage, const IntBox& box);

  Rasterizer m_shading_outline;
  ShadingColorCache m_shading_colors;

  // --- Patterns (RenderPattern.cpp)

  // Paints the shape with the pattern of that side. The constant alpha has been set.
  void FillWithPattern(const GState& gs, GState::Side side, const Common::Matrix2D& device, ICoverage& shape);
  Surface GetTile(const Tiling& tiling, int width, int height, const Common::Matrix2D& to_tile);
  void GenerateTilingPattern(const Tiling& tiling, const Common::Matrix2D& to_pixels, const Surface& bitmap,
                             const IntBox& box);

  // --- Transparency (RenderGroup.cpp, RenderSoftMask.cpp)

  void DrawTransparencyGroup(Element& element, bool isolated, bool knockout, const Common::Matrix2D& device);
  void CompositeGroup(GroupBuffers& buffers, const GState& gs, const Common::Matrix2D& device);
  // Makes the state's mask that of the next paint, right at least within the box.
  void RenderSoftMask(const GState& gs, const Common::Matrix2D& device, const IntBox& needed);
  SoftMaskBitmap DrawSoftMask(const SoftMask& mask, const Common::Matrix2D& to_device, IntBox box,
                              SurfaceBuffer& memory);

  RenderOptions m_options;
  IElementReader* mp_reader = nullptr;
  const std::atomic<bool>* mp_cancel = nullptr;

  PixFmt m_pixfmt;
  ClipStack m_clip_stack;
  Rasterizer m_ras;
  Painter m_painter{m_pixfmt, m_clip_stack};
  // The root engine's, shared with its children.
  PathHinter* mp_hinter;

  // The root engine has these; its children only point to what they share.
  std::unique_ptr<Output> mp_output;
  std::unique_ptr<Shared> mp_own_shared;
  Shared* mp_shared;
  std::unique_ptr<RenderPage> mp_child;
  // For one group, or the cells of one pattern fill; what is nested in them uses the child's.
  SurfaceBuffer m_offscreen_memory{SurfaceBuffer::e_filled_sparsely};
  SurfaceBuffer m_pattern_memory{SurfaceBuffer::e_filled_whole};
  std::unique_ptr<SoftMaskCache> mp_soft_masks;
  std::unique_ptr<TileCache> mp_tiles;
  std::unique_ptr<ImageRenderer> mp_images;

  // Set while flattening, in the root engine only.
  std::unique_ptr<FlattenTracker> mp_flatten_tracker;
  std::int32_t m_z_id = -1;
  // The page on the device, whatever of it the output shows.
  Rect m_z_page_box;
};

}  // namespace flx::PDF
