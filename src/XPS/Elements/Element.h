#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "XPS/Elements/Matrix2D.h"

namespace flx::xps {
class Brush;
class MarkupContext;
class PathGeometry;

// What can be drawn on a page. A page is a flat sequence: a Canvas opens a group, and a CanvasEnd closes it.
// Brushes and geometries are shared with the dictionaries that hold them, and never change.
class Element {
public:
  enum ElementType : int { e_canvas = 0, e_end = 1, e_glyphs = 2, e_path = 3 };

  virtual ~Element() = default;

  virtual ElementType GetType() const = 0;
  virtual std::unique_ptr<Element> Clone() const = 0;
  virtual void Write(PackageWriterContext& context, Filters::FilterWriter& output) const = 0;

  // A link: what stands before its first "#", and after it.
  const std::string& GetNavigateUri() const { return m_navigate_uri; }
  const std::string& GetNavigateUriFragment() const { return m_navigate_uri_fragment; }
  void SetNavigateUri(std::string uri, std::string fragment);

  const std::string& GetKey() const { return m_key; }
  void SetKey(std::string key) { m_key = std::move(key); }
  const std::string& GetName() const { return m_name; }
  void SetName(std::string name) { m_name = std::move(name); }
  const std::string& GetLanguage() const { return m_language; }

  double GetOpacity() const { return m_opacity; }
  void SetOpacity(double opacity) { m_opacity = opacity; }
  // Only web packages have blend modes.
  void SetBlendMode(std::string blend_mode) { m_blend_mode = std::move(blend_mode); }

  const Matrix2D& GetRenderTransform() const { return m_transform; }
  void SetRenderTransform(Matrix2D transform) { m_transform = std::move(transform); }
  void SetRenderTransform(double a, double b, double c, double d, double e, double f) {
    m_transform = Matrix2D(Common::Matrix2D(a, b, c, d, e, f));
  }
  // Null when there is none, as the brushes.
  const PathGeometry* GetClip() const { return m_ret_abbr_geometry_clip.get(); }
  void SetClip(std::shared_ptr<const PathGeometry> clip) { m_ret_abbr_geometry_clip = std::move(clip); }
  const Brush* GetOpacityMask() const { return m_opacity_mask.get(); }
  void SetOpacityMask(std::shared_ptr<const Brush> mask) { m_opacity_mask = std::move(mask); }

protected:
  Element() = default;
  Element(const Element&) = default;
  Element(Element&&) = default;
  Element& operator=(const Element&) = default;
  Element& operator=(Element&&) = default;

  // Names and values in turn. The part is the one that they stand in.
  void ParseAttributes(const char* const* attributes, const std::string& part_name,
                       const MarkupContext& context);
  // Reads the parser's current element if it is one of "Path.Clip", "Path.OpacityMask" and the like.
  bool ParseProperty(std::string_view element_name, XPSXMLParser& reader, MarkupContext& context);
  void WriteAttributes(PackageWriterContext& context, Filters::FilterWriter& output) const;
  // Whether there are some, and the elements themselves.
  bool HasProperties(const PackageWriterContext& context) const {
    return HasClipProperty(context) || HasMaskProperty(context);
  }
  void WriteProperties(std::string_view element_name, PackageWriterContext& context,
                       Filters::FilterWriter& output) const;

  // The value of an attribute. Null when its key means nothing of this kind.
  static std::shared_ptr<const Brush> ReadBrush(const char* value, const std::string& part_name,
                                                const MarkupContext& context);
  static std::shared_ptr<const PathGeometry> ReadGeometry(const char* value, const MarkupContext& context);
  // The first child of the parser's current element; null when there is none.
  static std::shared_ptr<const PathGeometry> ReadGeometryProperty(XPSXMLParser& reader,
                                                                  MarkupContext& context);
  static void WriteProperty(const ResourceElement& value, std::string_view name,
                            PackageWriterContext& context, Filters::FilterWriter& output);

private:
  bool HasClipProperty(const PackageWriterContext& context) const;
  bool HasMaskProperty(const PackageWriterContext& context) const;

  std::string m_navigate_uri;
  std::string m_navigate_uri_fragment;
  std::string m_language;
  std::string m_key;
  std::string m_name;
  std::string m_blend_mode;
  double m_opacity = 1;
  Matrix2D m_transform;
  std::shared_ptr<const PathGeometry> m_ret_abbr_geometry_clip;
  std::shared_ptr<const Brush> m_opacity_mask;
};

// Closes the innermost open Canvas.
class CanvasEnd final : public Element {
public:
  ElementType GetType() const override { return e_end; }
  std::unique_ptr<Element> Clone() const override { return std::make_unique<CanvasEnd>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
};

// Closes custom glyphs.
class Type3End final : public Element {
public:
  ElementType GetType() const override { return e_end; }
  std::unique_ptr<Element> Clone() const override { return std::make_unique<Type3End>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
};

}  // namespace flx::xps
