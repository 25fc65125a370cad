/*
 * Collects links and named places while pages are converted, then makes PDF link annotations, and
 * bookmarks from the outline. AddPage and BeginPage set the page that the following elements
 * belong to; Open, AddArea and Close then work as a stack, since elements nest. Close files a
 * record as a target, as a link or as both. Resolve looks the targets up and empties the list of
 * links, so the elements that links lead to have to be closed before it is called.
 */
#include "XPS2PDF/Links.h"

#include <algorithm>
#include <cmath>

#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Bookmark.h"
#include "PDF/Navigation/Destination.h"
#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "XPS/DocumentStructure.h"
#include "XPS/Elements/Element.h"
#include "XPS/FixedDocumentSequence.h"
#include "XPS/Package.h"
#include "XPS/URI.h"

namespace flx::XPSImport {
namespace {

constexpr double s_points_per_unit = 0.75;
constexpr std::size_t s_deepest_bookmark = 64;

// Changes ASCII letters only, whatever the locale is. Both the keys of m_documents and the names
// looked up there pass through here.
std::string ToLowerName(std::string name) {
  for (char& c : name) {
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return name;
}

// A URI has ASCII characters only.
std::string EscapeURI(const std::string& uri) {
  constexpr char digits[] = "0123456789ABCDEF";
  std::string escaped;
  for (const char c : uri) {
    if (c > ' ' && c < 0x7F) {
      escaped += c;
    } else {
      // The byte must be unsigned, or the shift could give a negative index. 0xC3 gives 12 and 3,
      // thus %C3. A percent sign is kept, so escapes that are there already aren't escaped twice.
      const auto byte = static_cast<unsigned char>(c);
      escaped += {'%', digits[byte >> 4], digits[byte & 15]};
    }
  }
  return escaped;
}

SDF::Obj* CreateGoto(SDF::Obj* destination) {
  return PDF::Action::CreateGoto(PDF::Destination(destination)).GetSDFObj();
}

void AddLinkAnnotation(SDF::SDFDoc& doc, const PDF::Page& page, const PDF::Rect& box, SDF::Obj* action) {
  SDF::Obj* const annotation = doc.CreateIndirectDict();
  annotation->PutName("Type", "Annot");
  annotation->PutName("Subtype", "Link");
  annotation->PutRect("Rect", box.x1, box.y1, box.x2, box.y2);
  SDF::PutValue(*annotation, "A", action);
  // Without a Border entry a viewer would draw a frame one unit wide.
  SDF::Obj* const border = annotation->PutArray("Border");
  for (int i = 0; i < 3; ++i) border->PushBackNumber(0);
  SDF::Obj* const style = annotation->PutDict("BS");
  style->PutName("Type", "Border");
  style->PutNumber("W", 0);
  style->PutName("S", "U");
  PDF::IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), page.GetNumAnnots(), annotation);
}

}  // namespace

void Links::BeginPage(const PDF::Page& page, const std::string& part_name, xps::Package& package) {
  m_page = page;
  m_part_name = part_name;
  m_document = FindDocument(part_name, package);
  m_open.clear();
}

const std::string& Links::FindDocument(const std::string& part_name, xps::Package& package) {
  // Filled on the first call. The first entry for a name stays, so a page that two documents share
  // counts as one of the earlier document.
  if (m_documents.empty()) {
    for (const xps::FixedDocument& document : package.GetSequence().GetDocuments()) {
      const std::string name = ToLowerName(document.GetPartName());
      m_documents.emplace(name, name);
      for (const xps::PageContent& page : document.GetPages())
        m_documents.emplace(ToLowerName(page.source), name);
    }
  }
  static const std::string none;
  const auto found = m_documents.find(ToLowerName(part_name));
  return found == m_documents.end() ? none : found->second;
}

bool Links::Open(const xps::Element& element) {
  const std::string &uri = element.GetNavigateUri(), &fragment = element.GetNavigateUriFragment();
  if (uri.empty() && fragment.empty() && element.GetName().empty()) return false;
  // The number keeps the order of opening. An outer link 0 closes after its inner link 1, and
  // Resolve sorts them back, so that the inner annotation is added later.
  m_open.push_back(
      {m_count++, {m_page, false, {}}, uri, fragment, element.GetName(), m_part_name, m_document});
  return true;
}

void Links::AddArea(const PDF::Rect& box) {
  for (Record& record : m_open) {
    if (record.area.is_known) {
      record.area.box.Unite(box);
    } else {
      record.area.box = box;
    }
    record.area.is_known = true;
  }
}

// Needs an open element. The name is filed before the record is moved away, and a later element
// with the same name in the same document replaces the earlier one.
void Links::Close() {
  Record record = std::move(m_open.back());
  m_open.pop_back();
  if (!record.name.empty())
    m_targets.insert_or_assign({record.document, record.name},
                               Area{m_lasting_page, record.area.is_known, record.area.box});
  if (!record.uri.empty() || !record.fragment.empty()) m_links.push_back(std::move(record));
}

void Links::Resolve(SDF::SDFDoc& doc, xps::Package& package) {
  std::sort(m_links.begin(), m_links.end(),
            [](const Record& a, const Record& b) { return a.number < b.number; });
  for (const Record& link : m_links) {
    // Nothing was drawn for this link, so there is no place to click on.
    if (!link.area.is_known) continue;
    if (SDF::Obj* const action = CreateAction(link, doc, package))
      AddLinkAnnotation(doc, link.area.page, link.area.box, action);
  }
  m_links.clear();
}

SDF::Obj* Links::CreateAction(const Record& link, SDF::SDFDoc& doc, xps::Package& package) {
  if (xps::HasScheme(link.uri)) {
    const std::string uri = link.fragment.empty() ? link.uri : link.uri + '#' + link.fragment;
    return PDF::IMPL_FLX_ActionCreateURI(doc, EscapeURI(uri));
  }
  // A fragment alone stays within the link's own document; other URIs are relative to the part
  // that holds the link.
  const std::string part_name =
      link.uri.empty() ? link.document : xps::ResolvePartName(link.part_name, link.uri);
  const int page_number = package.FindLinkTarget(part_name, link.fragment);
  std::string document = FindDocument(part_name, package);
  const std::vector<xps::PageContent>& pages = package.GetPageContents();
  // The part may be in no document's list. The document of the page that was found then serves,
  // and page numbers count from 1.
  if (document.empty() && page_number > 0) document = FindDocument(pages[page_number - 1].source, package);
  const auto target = m_targets.find({document, link.fragment});
  // A named element is more exact than its page and goes first. With a known area the view starts
  // at the box's upper edge, else the whole page is shown.
  if (!link.fragment.empty() && target != m_targets.end()) {
    const Area& area = target->second;
    return CreateGoto(area.is_known ? PDF::IMPL_FLX_DestinationCreateFitBH(area.page.GetSDFObj(), area.box.y2)
                                    : PDF::IMPL_FLX_DestinationCreateFit(area.page.GetSDFObj()));
  }
  const auto page = m_pages.find(page_number);
  return page == m_pages.end() ? nullptr
                               : CreateGoto(PDF::IMPL_FLX_DestinationCreateFit(page->second.GetSDFObj()));
}

void Links::ConvertOutline(SDF::SDFDoc& doc, xps::Package& package) const {
  const xps::DocumentStructure* const outline = package.GetOutline();
  if (!outline) return;
  struct Parent {
    int level;
    PDF::Bookmark item;
  };
  // The chain of entries above the current one. Levels 1, 2, 2, 1 give a root, two children of it
  // and a second root. At 64 entries the last is popped too, so deeper entries become siblings at
  // that depth.
  std::vector<Parent> parents;
  for (const xps::OutlineEntry& entry : outline->m_entries) {
    PDF::Bookmark item = PDF::Bookmark::Create(doc, UString(entry.description, UString::e_utf8));
    if (const auto page = m_pages.find(entry.page_number); page != m_pages.end()) {
      // The outline measures down from the top, PDF up from the bottom. On a page 792 points high,
      // a y of 100 units is 75 points down and gives 717. The zoom of 0 leaves the viewer's zoom
      // as it is.
      const PDF::Rect box = page->second.GetBox(PDF::Page::e_crop);
      item.SetAction(CreateGoto(PDF::IMPL_FLX_DestinationCreateXYZ(
          page->second.GetSDFObj(), s_points_per_unit * entry.target_rect.x1,
          std::fabs(box.y2 - box.y1) - s_points_per_unit * entry.target_rect.y1, 0)));
    }
    while (!parents.empty() && (parents.back().level >= entry.level || parents.size() >= s_deepest_bookmark))
      parents.pop_back();
    if (parents.empty()) {
      PDF::IMPL_FLX_PDFDocAddRootBookmark(doc, item.GetSDFObj());
    } else {
      parents.back().item.AddChild(item);
    }
    parents.push_back({entry.level, item});
  }
}

}  // namespace flx::XPSImport
