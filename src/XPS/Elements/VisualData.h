#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "XPS/Elements/ResourceElement.h"

namespace flx::xps {
class Element;
class MarkupContext;
class XPSXMLParser;

// The drawing of a VisualBrush: a flat sequence of elements, as on a page.
class VisualData final : public ResourceElement {
public:
  VisualData();
  // Clones the elements.
  VisualData(const VisualData& other);
  VisualData& operator=(const VisualData&) = delete;
  ~VisualData() override;

  // Reads the parser's current element and what it holds. An element that can't be read is left out, and told
  // to the package's callback.
  void parse(XPSXMLParser& reader, MarkupContext& context);

  const std::vector<std::unique_ptr<Element>>& GetElements() const { return m_elements; }
  // Throws when visuals that draw each other are nested too deep.
  void AddElement(std::unique_ptr<Element> element);
  void AddCanvasEnd();
  void AddType3End();
  void Clear();

  // The key stands on the first element.
  std::string GetKey() const override { return m_key; }
  void SetKey(std::string key);
  // Tells visuals apart, also where one takes the address of another that is gone.
  std::uint32_t GetID() const { return m_id; }
  // 1 more than that of the deepest visual that this one uses.
  int GetDepth() const { return m_depth; }

  ResourceType GetResourceType() const override { return e_visual; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<VisualData>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;

private:
  std::uint32_t m_id;
  int m_depth = 1;
  std::string m_key;
  std::vector<std::unique_ptr<Element>> m_elements;
};

}  // namespace flx::xps
