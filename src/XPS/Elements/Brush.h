#pragma once
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "PDF/Base/Rect.h"
#include "XPS/Elements/Color.h"
#include "XPS/Elements/Matrix2D.h"
#include "XPS/Values.h"

namespace flx::xps {
class MarkupContext;
class VisualData;
class XPSXMLParser;

// Says how an area is painted. The type tells which of the classes below it is.
class Brush : public ResourceElement {
public:
  enum BrushType : int { e_image, e_linear_gradient, e_radial_gradient, e_solid_color, e_visual };

  virtual BrushType GetBrushType() const = 0;
  // Reads the parser's current element.
  virtual void parse(XPSXMLParser& reader, MarkupContext& context) = 0;

  std::string GetKey() const override { return m_key; }
  void SetKey(std::string key);
  bool HasKey() const { return !m_key.empty(); }
  // Tells shared brushes apart, also where one takes the address of another that is gone. 0 without a key.
  std::uint32_t GetID() const { return m_id; }
  double GetOpacity() const { return m_opacity; }
  void SetOpacity(double opacity) { m_opacity = opacity; }

protected:
  Brush() = default;
  // A copy has an ID of its own.
  Brush(const Brush& other);
  Brush& operator=(const Brush&) = delete;

  void WriteOpacity(Filters::FilterWriter& output) const;

private:
  std::string m_key;
  std::uint32_t m_id = 0;
  double m_opacity = 1;
};

// The current child of a property element as "Path.Fill"; null when there is none.
std::shared_ptr<const Brush> ParseBrushElement(XPSXMLParser& reader, MarkupContext& context);
// The parser's current element, without its key; null when it is no brush.
std::shared_ptr<Brush> ReadBrush(XPSXMLParser& reader, MarkupContext& context);

// One colour. Its alpha becomes the brush's opacity.
class SolidColorBrush final : public Brush {
public:
  SolidColorBrush() = default;
  explicit SolidColorBrush(Color color);

  const Color& GetColor() const { return m_color; }
  // Leaves the opacity alone.
  void SetColor(Color color) { m_color = std::move(color); }

  BrushType GetBrushType() const override { return e_solid_color; }
  ResourceType GetResourceType() const override { return e_solid_color_brush; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<SolidColorBrush>(*this); }
  void parse(XPSXMLParser& reader, MarkupContext& context) override;
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  void WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  bool CanWriteAsAttribute(const PackageWriterContext& /*context*/) const override { return true; }

private:
  Color m_color;
};

// Base of all others.
class TransformedBrush : public Brush {
public:
  const Matrix2D& GetTransformationMatrix() const { return m_transform; }
  // With a key it is written as a reference.
  void SetTransform(Matrix2D transform) { m_transform = std::move(transform); }
  void SetTransform(double a, double b, double c, double d, double e, double f) {
    m_transform = Matrix2D(Common::Matrix2D(a, b, c, d, e, f));
  }

protected:
  // False when it refers to a key that means no transform.
  bool ParseTransform(const XPSXMLParser& reader, const MarkupContext& context);
  // The child elements from here on, of which only the transform counts.
  void ParseTransformProperty(XPSXMLParser& reader, std::string_view property_name);
  void WriteTransform(PackageWriterContext& context, Filters::FilterWriter& output, bool may_refer) const;

private:
  Matrix2D m_transform;
};

// Shows the part of a picture that lies in the view box, in the view port and in the copies beside it.
class TileBrush : public TransformedBrush {
public:
  const PDF::Rect& GetViewBox() const { return m_view_box; }
  void SetViewBox(const PDF::Rect& box) { m_view_box = box; }
  const PDF::Rect& GetViewPort() const { return m_view_port; }
  void SetViewPort(const PDF::Rect& port) { m_view_port = port; }
  TileMode GetTileMode() const { return m_tile_mode; }
  void SetTileMode(TileMode mode) { m_tile_mode = mode; }

protected:
  void WriteBoxes(Filters::FilterWriter& output) const;

  PDF::Rect m_view_box;
  PDF::Rect m_view_port;
  TileMode m_tile_mode = e_no_tile;
};

class ImageBrush final : public TileBrush {
public:
  // Part names.
  const std::string& GetImageSource() const { return m_image_source; }
  void SetImageSource(std::string part_name) { m_image_source = std::move(part_name); }
  // The image's colour profile; empty when it has none.
  const std::string& GetICCSource() const { return m_icc_source; }
  void SetICCSource(std::string part_name) { m_icc_source = std::move(part_name); }

  BrushType GetBrushType() const override { return e_image; }
  ResourceType GetResourceType() const override { return e_image_brush; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<ImageBrush>(*this); }
  void parse(XPSXMLParser& reader, MarkupContext& context) override;
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  void WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  bool CanWriteAsAttribute(const PackageWriterContext& context) const override;

private:
  std::string m_image_source = "/";
  std::string m_icc_source;
};

// The picture is a drawing. Without one the brush paints nothing.
class VisualBrush final : public TileBrush {
public:
  const VisualData* GetVisualData() const { return m_visual.get(); }
  // With a key it is written as a reference.
  void SetVisualData(std::shared_ptr<const VisualData> visual);
  // Refers to a drawing that a dictionary holds.
  void SetVisualKey(std::string key) { m_visual_key = std::move(key); }

  BrushType GetBrushType() const override { return e_visual; }
  ResourceType GetResourceType() const override { return e_visual_brush; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<VisualBrush>(*this); }
  void parse(XPSXMLParser& reader, MarkupContext& context) override;
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

private:
  std::shared_ptr<const VisualData> m_visual;
  std::string m_visual_key;
};

struct GradientStop {
  Color color;
  double offset = 0;
};

class GradientBrush : public TransformedBrush {
public:
  const std::vector<GradientStop>& GetGradientStops() const { return m_stops; }
  void SetGradientStops(std::vector<GradientStop> stops) { m_stops = std::move(stops); }
  SpreadMethod GetSpreadType() const { return m_spread; }
  void SetSpreadType(SpreadMethod spread) { m_spread = spread; }

  // Where the gradient starts, and where a linear one ends. A radial one ends at an ellipse, whose centre
  // this is.
  const Point& GetGradientOrigin() const { return m_origin; }
  void SetGradientOrigin(const Point& origin) { m_origin = origin; }
  const Point& GetGradientEnd() const { return m_end; }
  void SetGradientEnd(const Point& end) { m_end = end; }

protected:
  void ParseGradientAttributes(const XPSXMLParser& reader);
  // The parser's current element. Leaves out incomplete stops, and is false when there was one.
  bool ParseStops(XPSXMLParser& reader, const MarkupContext& context);
  void WriteAttributes(PackageWriterContext& context, Filters::FilterWriter& output) const;
  void WriteStops(PackageWriterContext& context, Filters::FilterWriter& output) const;

  Point m_origin;
  Point m_end;

private:
  std::string m_interpolation_mode = "SRgbLinearInterpolation";
  SpreadMethod m_spread = e_pad;
  std::vector<GradientStop> m_stops;
};

class LinearGradientBrush final : public GradientBrush {
public:
  BrushType GetBrushType() const override { return e_linear_gradient; }
  ResourceType GetResourceType() const override { return e_linear_gradient_brush; }
  std::unique_ptr<ResourceElement> Clone() const override {
    return std::make_unique<LinearGradientBrush>(*this);
  }
  void parse(XPSXMLParser& reader, MarkupContext& context) override;
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
};

class RadialGradientBrush final : public GradientBrush {
public:
  double GetRadialXRadius() const { return m_x_radius; }
  void SetRadialXRadius(double radius) { m_x_radius = radius; }
  double GetRadialYRadius() const { return m_y_radius; }
  void SetRadialYRadius(double radius) { m_y_radius = radius; }

  BrushType GetBrushType() const override { return e_radial_gradient; }
  ResourceType GetResourceType() const override { return e_radial_gradient_brush; }
  std::unique_ptr<ResourceElement> Clone() const override {
    return std::make_unique<RadialGradientBrush>(*this);
  }
  void parse(XPSXMLParser& reader, MarkupContext& context) override;
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

private:
  double m_x_radius = 0;
  double m_y_radius = 0;
};

}  // namespace flx::xps
