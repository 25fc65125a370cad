#pragma once
#include <optional>
#include <string>
#include <unordered_map>

#include "PDF/Base/Rect.h"

namespace flx::PDF {
class Action;
class Bookmark;
class Destination;
class PDFDoc;
class Page;
}  // namespace flx::PDF
namespace flx::xps {
class CoreProperties;
class DocumentStructure;
}  // namespace flx::xps

namespace flx::pdf2xps {

inline constexpr double s_units_per_point = 96.0 / 72;

// What is shown of a page. It has an area, whatever the document says.
PDF::Rect GetPageBox(const PDF::Page& page);
// From the space of a page to that of its XPS page.
Common::Matrix2D GetPageMatrix(const PDF::Page& page);

// Where the links and the outline of a document lead.
class LinkTargets {
public:
  explicit LinkTargets(const PDF::PDFDoc& doc) : m_doc(doc) {}

  struct Target {
    // What links name it by: a part of the package, or an address.
    std::string uri, fragment;
    // 0 for an address.
    int page_number = 0;
    // On the XPS page. A coordinate that the destination leaves open is 0.
    double x = 0, y = 0;
  };
  // None for an action that goes nowhere in this document, and to no address.
  std::optional<Target> Resolve(const PDF::Action& action);
  // Entries that lead nowhere have the target of the one before.
  void AddOutline(xps::DocumentStructure& structure);

private:
  std::optional<Target> ResolveDestination(const PDF::Destination& destination);

  const PDF::PDFDoc& m_doc;
  std::unordered_map<const SDF::Obj*, int> m_page_numbers;
};

// Whether the document has an outline with entries.
bool HasOutline(const PDF::PDFDoc& doc);
// From the Info dictionary. What can't be read stays empty.
void ReadCoreProperties(const PDF::PDFDoc& doc, xps::CoreProperties& properties);

}  // namespace flx::pdf2xps
