#pragma once
#include <map>
#include <memory>
#include <tuple>
#include <utility>

#include "EMF2PDF/DeviceContext.h"
#include "EMF2PDF/FormPath.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::EMF {

// How a colour meets what is there already.
struct Mix {
  ColorPt color;
  GState::BlendMode blend_mode = GState::e_bl_normal;
  bool is_painted = true;
};
// By the binary raster operation of the state. PDF has only a few of them.
Mix MixColor(const ColorPt& color, std::uint32_t rop2);

// Writes into the form, within the clip of the state that it is given.
class Painter {
public:
  Painter(SDF::SDFDoc& doc, ElementWriter& writer, const Device& device, ClipBudget& budget)
      : m_doc(doc), m_writer(writer), m_device(device), m_budget(budget) {}

  SDF::SDFDoc& GetDoc() { return m_doc; }
  const Device& GetDevice() const { return m_device; }
  ElementBuilder& GetBuilder() { return m_builder; }

  // Takes care of the clip. False when nothing can be seen, and nothing may be written then.
  bool Start(const DeviceContext& dc);
  // Whether Start has allowed anything so far.
  bool HasPainted() const { return m_has_painted; }
  // An element that Start allowed.
  void Write(Element* element) { m_writer.WriteElement(element); }
  // The same. The matrix places the unit square; a stencil is painted with the brush.
  void WriteImage(const DeviceContext& dc, const Image& image, const Common::Matrix2D& matrix,
                  GState::BlendMode blend_mode, double opacity);

  // These answer false, and paint nothing, for a path with unusable points.
  bool Paint(const DeviceContext& dc, const FormPath& path, bool with_pen, bool with_brush);
  bool Fill(const DeviceContext& dc, const FormPath& path, const Mix& mix, double opacity = 1);
  bool Stroke(const DeviceContext& dc, const FormPath& path, const Mix& mix, double width);
  // Whatever the state's operation is.
  bool FillWithBrush(const DeviceContext& dc, const FormPath& path, GState::BlendMode blend_mode);

private:
  using PatternKey = std::tuple<const Brush*, double, double, std::uint64_t>;

  // These set the element's colours and lines, and answer whether that paints anything.
  bool ApplyBrush(const DeviceContext& dc, Element& element, std::uint32_t rop2);
  bool ApplyPen(const DeviceContext& dc, Element& element);
  std::vector<double> GetDashes(const DeviceContext& dc, double width) const;
  const PatternColor& FindPattern(const DeviceContext& dc);

  SDF::SDFDoc& m_doc;
  ElementWriter& m_writer;
  const Device& m_device;
  ClipBudget& m_budget;
  ElementBuilder m_builder;
  // What is in force in the form. Both are "none" while no group is open.
  ClipRegion m_clip, m_meta_region;
  bool m_has_painted = false;
  // With the brush, so that no other takes its address.
  std::map<PatternKey, std::pair<std::shared_ptr<const Brush>, PatternColor>> m_patterns;
  ColorSpace m_uncolored_space;
};

}  // namespace flx::PDF::EMF
