#pragma once
#include <memory>
#include <string>

#include "PDF/Base/Rect.h"

namespace flx::Filters {
class FilterWriter;
}

namespace flx::xps {
class Element;
class MarkupContext;
class Package;
class PackageWriterContext;
class ResourceDictionary;
class XPSXMLParser;
struct PageContent;

// What a page says of itself. Lengths are in units of 1/96 inch.
class FixedPage {
public:
  FixedPage();
  FixedPage(double width, double height, std::string language);
  ~FixedPage();

  // Reads the parser's current element.
  void parse(const XPSXMLParser& reader);
  // The start tag and the resources. Whoever writes the page's elements closes it.
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const;

  ResourceDictionary& GetResourceDictionary() { return *mp_resources; }

  double m_width = 0;
  double m_height = 0;
  PDF::Rect m_content_box;
  PDF::Rect m_bleed_box;
  std::string m_language;
  std::string m_name;

private:
  std::unique_ptr<ResourceDictionary> mp_resources;
};

// Reads a page, element by element.
class FixedPageReader {
public:
  FixedPageReader(Package& package, const PageContent& page);
  ~FixedPageReader();

  const FixedPage& GetPage() const;
  // As those of ElementReader.
  Element* GetNext();
  Element* GetNextSkippingErrors();

private:
  struct Impl;
  std::unique_ptr<Impl> mp_impl;
};

}  // namespace flx::xps
