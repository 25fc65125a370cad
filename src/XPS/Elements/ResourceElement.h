#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace flx::Filters {
class FilterWriter;
}

namespace flx::xps {
class PackageWriterContext;

// Whatever a resource dictionary can hold under a key. Given inline, it has no key.
class ResourceElement {
public:
  enum ResourceType : int {
    e_image_brush = 0,
    e_linear_gradient_brush = 1,
    e_radial_gradient_brush = 2,
    e_visual_brush = 3,
    e_solid_color_brush = 4,
    e_matrix = 5,
    e_path_geometry = 6,
    e_visual = 7
  };

  virtual ~ResourceElement() = default;

  virtual ResourceType GetResourceType() const = 0;
  virtual std::string GetKey() const = 0;
  virtual std::unique_ptr<ResourceElement> Clone() const = 0;
  // As an element of its own.
  virtual void Write(PackageWriterContext& context, Filters::FilterWriter& output) const = 0;
  // As an entry of a dictionary.
  virtual void WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const;
  // The quoted value of an attribute: a reference to the key.
  virtual void WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const;
  // What can't be an attribute is written as a property element.
  virtual bool CanWriteAsAttribute(const PackageWriterContext& context) const;

protected:
  ResourceElement() = default;
  ResourceElement(const ResourceElement&) = default;
  ResourceElement& operator=(const ResourceElement&) = default;

  // Above 0, and differs from all before.
  static std::uint32_t NewID();
  static void WriteReference(Filters::FilterWriter& output, std::string_view key);
};

}  // namespace flx::xps
