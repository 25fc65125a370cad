#pragma once
#include <memory>

namespace flx::xps {
class Element;
class MarkupContext;
class ResourceDictionary;
class XPSXMLParser;

// Reads what a page or a visual draws, element by element. What can't be drawn is passed over, and so is a
// Canvas without anything to draw.
class ElementReader {
public:
  // Reads the children of the parser's current element, a page. Its resources go into the dictionary at once.
  ElementReader(XPSXMLParser& parser, MarkupContext& context, ResourceDictionary& page_resources);
  // Reads only the parser's current element and what it holds.
  ElementReader(XPSXMLParser& parser, MarkupContext& context);
  ~ElementReader();

  // Null at the end. An element lasts until the next call, a Canvas until its CanvasEnd was returned. After
  // an exception the next call goes on behind the element that caused it, unless the part itself is damaged.
  Element* GetNext();
  // Tells the package's callback of each element that it leaves out. Throws only when the part is damaged.
  Element* GetNextSkippingErrors();

private:
  struct Impl;
  std::unique_ptr<Impl> mp_impl;
};

}  // namespace flx::xps
