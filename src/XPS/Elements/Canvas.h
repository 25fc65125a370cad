#pragma once
#include "XPS/Elements/Element.h"

namespace flx::xps {
class ChildElements;
class ResourceDictionary;

// Opens a group of elements. Its dictionary serves all of them.
class Canvas final : public Element {
public:
  Canvas();
  Canvas(const Canvas& other);
  Canvas& operator=(Canvas&& other) noexcept;
  ~Canvas() override;
  void Clear() { *this = Canvas(); }

  // Reads the parser's current element up to its first child that can be drawn, on which the parser then
  // stands. False when there is none. The canvas's dictionary must be in scope already.
  bool parse(XPSXMLParser& reader, ChildElements& children, MarkupContext& context);

  ElementType GetType() const override { return e_canvas; }
  std::unique_ptr<Element> Clone() const override { return std::make_unique<Canvas>(*this); }
  // Leaves the element open.
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

  ResourceDictionary& GetResourceDictionary() { return *mp_resources; }
  const ResourceDictionary& GetResourceDictionary() const { return *mp_resources; }

private:
  std::unique_ptr<ResourceDictionary> mp_resources;
  std::string m_edge_mode;
  std::string m_automation_name;
  std::string m_automation_help;
};

}  // namespace flx::xps
