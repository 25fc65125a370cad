/*
 * Finds web and mail addresses on pages with one regular expression and makes link annotations of
 * them. LinkifyPage searches through FindPageLinks and keeps the hits under the page's direct
 * object, where GetLinkAt and CreateLinkAnnots look them up. All pages share one search object, so
 * two searches can't run at once. Annotations are made only for a document given to the
 * constructor, and Reset forgets it.
 */
#include "PDF/Text/Search/Linkifier.h"

#include <algorithm>

#include <strings.h>

#include "Common/Exception.h"
#include "PDF/Annots/Interactive/Link.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// A web address ends neither in punctuation nor in a parenthesis that it hasn't opened.
constexpr char16_t s_pattern[] =
    uR"~(((?:(?:https?|ftp|file)://|www\.|ftp\.))~"
    uR"~((?:\([-a-zA-Z0-9+&@#/%=~_|$?!:,.]*\)|[-a-zA-Z0-9+&@#/%=~_|$?!:,.])*)~"
    uR"~((?:\([-a-zA-Z0-9+&@#/%=~_|$?!:,.]*\)|[a-zA-Z0-9+&@#/%=~_|$])))~"
    uR"~(|([a-z0-9!#$%&'*+/=?^_`{|}~-]+(?:\.[a-z0-9!#$%&'*+/=?^_`{|}~-]+)*)~"
    uR"~(@(?:[a-z0-9](?:[a-z0-9-]*[a-z0-9])?\.)+[a-z0-9](?:[a-z0-9-]*[a-z0-9])?))~";

// Without one, a viewer takes the address for a file beside the document.
std::string WithScheme(const std::string& address) {
  const auto starts_with = [&](std::string_view start) {
    return strncasecmp(address.c_str(), start.data(), start.size()) == 0;
  };
  if (starts_with("www.")) return "http://" + address;
  if (starts_with("ftp.")) return "ftp://" + address;
  return address.find("://") == address.npos ? "mailto:" + address : address;
}

void AddLinks(SDF::SDFDoc& doc, const Page& page, const std::vector<Linkifier::LinkInfo>& addresses) {
  std::vector<Rect> linked;
  for (std::size_t i = 0; i < page.GetNumAnnots(); ++i) {
    const Annot annot(page.GetAnnot(i));
    if (annot.IsValid() && annot.GetType() == Annot::e_Link) linked.push_back(annot.GetRect());
  }
  for (const Linkifier::LinkInfo& address : addresses) {
    // A link that covers only part of the address doesn't count.
    if (std::any_of(linked.begin(), linked.end(),
                    [&](const Rect& rect) { return rect.ContainsRect(address.rect); }))
      continue;
    const Action action(IMPL_FLX_ActionCreateURI(doc, WithScheme(address.uri)));
    Annots::Link link = Annots::Link::Create(doc, address.rect, action);
    link.SetBorderStyle({.width = 0});
    IMPL_FLX_PageAnnotInsert(page.GetSDFObj(), 0, link.GetSDFObj());
    // Counts as linked from now on, so a second hit within the same rectangle adds nothing.
    linked.push_back(address.rect);
  }
}

}  // namespace

Linkifier::Linkifier(const PDFDoc& doc) : mp_doc(&doc) {
  int page_number = 0;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    try {
      LinkifyPage(&doc, ++page_number);
    } catch (const Common::BadAllocException&) {
      // Lack of memory isn't the fault of one page, so it ends the whole search.
      throw;
    } catch (const Common::Exception&) {
      // A text that the expression can't cope with costs only the links of its page.
    }
  }
}

// Pages are remembered by number alone, so page 1 of the next document would pass as searched if
// m_processed stayed. The stop flag goes too and has to be set again.
void Linkifier::Reset() {
  mp_doc = nullptr;
  m_links.clear();
  m_processed.clear();
  SetStopFlag(nullptr);
}

void Linkifier::SetStopFlag(const std::atomic<bool>* stop) {
  mp_stop = stop;
  m_search.SetCancelFlag(stop);
}

bool Linkifier::LinkifyPage(const PDFDoc* doc, int page_number) {
  if ((mp_stop && *mp_stop) || !doc || m_processed.count(page_number)) return true;
  const SDF::Obj* const page = doc->GetPage(page_number).GetSDFObj()->GetDirect();
  std::optional<std::vector<LinkInfo>> links = FindPageLinks(*doc, page_number);
  if (!links) return false;
  if (!links->empty()) m_links[page] = std::move(*links);
  // Comes last: a page whose search is stopped or throws stays unmarked, and a later call searches
  // it again.
  m_processed.insert(page_number);
  return true;
}

std::optional<std::vector<Linkifier::LinkInfo>> Linkifier::FindPageLinks(const PDFDoc& doc, int page_number) {
  m_search.Begin(doc, UString(s_pattern), TextSearch::RegularExpression | TextSearch::CollectHighlights,
                 page_number, page_number);
  std::vector<LinkInfo> links;
  UString address, context;
  Highlights hit;
  TextSearch::ResultCode code;
  for (int hit_page = 0; (code = m_search.Run(hit_page, address, context, hit)) == TextSearch::Found;) {
    for (hit.Begin(doc); hit.HasCurrent(); hit.Next()) {
      // Each quad gets an entry with the whole address: one broken over two lines gives two
      // rectangles that lead to the same place.
      for (const QuadPoint& quad : hit.GetCurrentQuads())
        links.push_back({GetQuadBBox(quad), address.ConvertToUtf8(), true});
    }
  }
  // Hits found before the stop are dropped, so that no caller takes half a page for all of it.
  if (code == TextSearch::Cancelled) return std::nullopt;
  return links;
}

Linkifier::LinkInfo Linkifier::GetLinkAt(const SDF::Obj* page, int x, int y) const {
  const auto links = m_links.find(page ? page->GetDirect() : nullptr);
  return links == m_links.end() ? LinkInfo() : FindLinkAt(links->second, x, y);
}

Linkifier::LinkInfo Linkifier::FindLinkAt(const std::vector<LinkInfo>& links, int x, int y) {
  const auto link = std::find_if(links.begin(), links.end(),
                                 [&](const LinkInfo& info) { return info.rect.Contains(x, y); });
  return link == links.end() ? LinkInfo() : *link;
}

// Const only for the Linkifier itself: the document gets new annotations.
void Linkifier::CreateLinkAnnots() const {
  if (!mp_doc) return;
  for (auto page = mp_doc->GetPageIterator(); page != mp_doc->PageEnd(); ++page) {
    const auto links = m_links.find(page->GetSDFObj()->GetDirect());
    if (links != m_links.end()) AddLinks(mp_doc->GetSDFDoc(), *page, links->second);
  }
}

}  // namespace flx::PDF
