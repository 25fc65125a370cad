#pragma once
#include "Common/Geometry/Matrix2D.h"
#include "XPS/Elements/ResourceElement.h"

namespace flx::xps {
class XPSXMLParser;

// A transform. Its key makes it a reference to the dictionary that also holds it.
class Matrix2D final : public ResourceElement, public Common::Matrix2D {
public:
  Matrix2D() = default;
  explicit Matrix2D(const Common::Matrix2D& matrix) : Common::Matrix2D(matrix) {}
  // Reads a MatrixTransform element; any other leaves the identity.
  explicit Matrix2D(const XPSXMLParser& reader) { parse(reader); }
  void parse(const XPSXMLParser& reader);
  // Applies what the parser's current element holds, a property as "Path.RenderTransform", before the rest.
  void ParseProperty(XPSXMLParser& reader);

  ResourceType GetResourceType() const override { return e_matrix; }
  std::string GetKey() const override { return m_key; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<Matrix2D>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  void WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const override;

  std::string m_key;
};

}  // namespace flx::xps
