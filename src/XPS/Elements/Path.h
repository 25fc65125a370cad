/*
 * Holds a shape's geometry, its two brushes and the settings of its stroke, to be filled in by
 * parse or by the setters and turned back into markup by Write. Geometry and brushes are shared
 * and constant, so a path may refer to the same object as others do and is changed by giving it
 * another, not by editing the one it has. The setters check nothing and store what they get.
 */
#pragma once
#include <vector>

#include "XPS/Elements/Element.h"
#include "XPS/Values.h"

namespace flx::xps {

enum LineJoin : int { e_miter_join, e_bevel_join, e_round_join };

// A shape that is filled, stroked or both.
class Path final : public Element {
public:
  Path() = default;
  // Assigning a new path also resets what the base class holds, and covers members added later.
  void Clear() { *this = Path(); }
  // Reads the parser's current element.
  void parse(XPSXMLParser& reader, MarkupContext& context);

  ElementType GetType() const override { return e_path; }
  // The copy has its own dashes and settings but points to the same geometry and brushes.
  std::unique_ptr<Element> Clone() const override { return std::make_unique<Path>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

  // Null when there is none, as the brushes.
  const PathGeometry* GetPathData() const { return m_ret_abbr_geometry_path.get(); }
  void SetPathData(std::shared_ptr<const PathGeometry> data) { m_ret_abbr_geometry_path = std::move(data); }
  const Brush* GetFill() const { return m_path_fill.get(); }
  void SetFill(std::shared_ptr<const Brush> fill) { m_path_fill = std::move(fill); }
  const Brush* GetStroke() const { return m_path_stroke.get(); }
  void SetStroke(std::shared_ptr<const Brush> stroke) { m_path_stroke = std::move(stroke); }

  double GetStrokeThickness() const { return m_stroke_thickness; }
  void SetStrokeThickness(double thickness) { m_stroke_thickness = thickness; }
  LineCap GetStrokeStartLineCap() const { return m_start_cap; }
  void SetStrokeStartLineCap(LineCap cap) { m_start_cap = cap; }
  LineCap GetStrokeEndLineCap() const { return m_end_cap; }
  void SetStrokeEndLineCap(LineCap cap) { m_end_cap = cap; }
  LineJoin GetStrokeLineJoin() const { return m_line_join; }
  void SetStrokeLineJoin(LineJoin join) { m_line_join = join; }
  double GetStrokeMiterLimit() const { return m_miter_limit; }
  void SetStrokeMiterLimit(double limit) { m_miter_limit = limit; }
  // Lengths of dashes and gaps, as the offset in multiples of the thickness.
  const std::vector<double>& GetStrokeDashArray() const { return m_dashes; }
  void SetStrokeDashArray(std::vector<double> dashes) { m_dashes = std::move(dashes); }
  double GetStrokeDashOffset() const { return m_dash_offset; }
  void SetStrokeDashOffset(double offset) { m_dash_offset = offset; }
  LineCap GetStrokeDashCap() const { return m_dash_cap; }
  void SetStrokeDashCap(LineCap cap) { m_dash_cap = cap; }

private:
  // Expects the name without its leading "Stroke", as in "Thickness".
  void ParseStrokeAttribute(std::string_view name, const char* value);
  void ParseProperties(XPSXMLParser& reader, MarkupContext& context);
  void WriteStrokeAttributes(Filters::FilterWriter& output) const;
  void WriteDashAttributes(Filters::FilterWriter& output) const;

  std::shared_ptr<const PathGeometry> m_ret_abbr_geometry_path;
  std::shared_ptr<const Brush> m_path_fill;
  std::shared_ptr<const Brush> m_path_stroke;
  // Empty means a solid line; the offset and the dash cap are then not written.
  std::vector<double> m_dashes;
  double m_dash_offset = 0;
  // Must stay equal to s_default_miter_limit in Path.cpp: Write leaves out that value, and a
  // reader gets this one in its place.
  double m_miter_limit = 10;
  // Write relies on this 1 in the same way.
  double m_stroke_thickness = 1;
  LineCap m_dash_cap = e_flat_cap;
  LineCap m_end_cap = e_flat_cap;
  LineCap m_start_cap = e_flat_cap;
  LineJoin m_line_join = e_miter_join;
  std::string m_automation_name;
  std::string m_automation_help;
};

}  // namespace flx::xps
