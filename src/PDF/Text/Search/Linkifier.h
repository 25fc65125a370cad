#pragma once
#include <atomic>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Text/Search/TextSearch.h"

namespace flx::PDF {

// Finds web and e-mail addresses in the text of pages. For one thread at a time.
class Linkifier {
public:
  // An address that runs over several lines has one for each.
  struct LinkInfo {
    Rect rect;
    // In UTF-8, as it stands on the page.
    std::string uri;
    bool found = false;
  };

  Linkifier() = default;
  // Searches all pages at once.
  explicit Linkifier(const PDFDoc& doc);
  // For another document.
  void Reset();
  // Any thread may set the flag. May be null.
  void SetStopFlag(const std::atomic<bool>* stop);

  // Searches each page only once. False when it was stopped; a later call starts that page again.
  bool LinkifyPage(const PDFDoc* doc, int page_number);
  // On a page that has been searched.
  LinkInfo GetLinkAt(const SDF::Obj* page, int x, int y) const;
  // Adds a link to the document of the constructor for each address that has none yet.
  void CreateLinkAnnots() const;

  // For callers that keep the links themselves. None when it was stopped.
  std::optional<std::vector<LinkInfo>> FindPageLinks(const PDFDoc& doc, int page_number);
  static LinkInfo FindLinkAt(const std::vector<LinkInfo>& links, int x, int y);

private:
  const PDFDoc* mp_doc = nullptr;
  // By the direct objects of the pages.
  std::map<const SDF::Obj*, std::vector<LinkInfo>> m_links;
  std::set<int> m_processed;
  const std::atomic<bool>* mp_stop = nullptr;
  TextSearch m_search;
};

}  // namespace flx::PDF
