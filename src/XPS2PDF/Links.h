#pragma once
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Pages/Page.h"

namespace flx::SDF {
class SDFDoc;
}
namespace flx::xps {
class Element;
class Package;
}  // namespace flx::xps

namespace flx::XPSImport {

// The links of a package, and what they and the outline lead to.
class Links {
public:
  // The first page for a number stays.
  void AddPage(int page_number, const PDF::Page& page) {
    m_lasting_page = m_pages.emplace(page_number, page).first->second;
  }

  // The elements of the page that was added last follow. Links are put on this one.
  void BeginPage(const PDF::Page& page, const std::string& part_name, xps::Package& package);
  // False when the element is no link and has no name. Else it is open until Close.
  bool Open(const xps::Element& element);
  bool IsOpen() const { return !m_open.empty(); }
  // How many elements were opened so far.
  std::size_t GetCount() const { return m_count; }
  // Something that belongs to all open elements. The box is in the page's space.
  void AddArea(const PDF::Rect& box);
  void Close();

  // Makes annotations of the links that have been closed since the last call.
  void Resolve(SDF::SDFDoc& doc, xps::Package& package);
  void ConvertOutline(SDF::SDFDoc& doc, xps::Package& package) const;

private:
  struct Area {
    PDF::Page page;
    bool is_known = false;
    PDF::Rect box;
  };
  struct Record {
    std::size_t number = 0;
    Area area;
    std::string uri, fragment, name;
    std::string part_name, document;
  };

  const std::string& FindDocument(const std::string& part_name, xps::Package& package);
  // Null when the link leads nowhere.
  SDF::Obj* CreateAction(const Record& link, SDF::SDFDoc& doc, xps::Package& package);

  std::map<int, PDF::Page> m_pages;
  PDF::Page m_page;
  // What leads to that page.
  PDF::Page m_lasting_page;
  std::string m_part_name, m_document;
  std::vector<Record> m_open, m_links;
  std::size_t m_count = 0;
  // By the document and the name: the documents of a package may use the same names.
  std::map<std::pair<std::string, std::string>, Area> m_targets;
  // The document that each page and document part belongs to. All names are in lower case.
  std::map<std::string, std::string> m_documents;
};

}  // namespace flx::XPSImport
