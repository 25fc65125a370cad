#pragma once
#include <atomic>
#include <cstdint>
#include <memory>

#include "Common/Text/UString.h"
#include "PDF/Text/Search/Highlights.h"

namespace flx::PDF {
class TextSearchImpl;

// Finds a text or a regular expression on the pages of a document, one hit at a time:
//
//   TextSearch search;
//   search.Begin(doc, UString(u"example"), TextSearch::WholeWord);
//   while (search.Run(page, hit, context, highlights) == TextSearch::Found) Use(page, hit);
//
// What a user types matches what is printed: any quotes, line breaks for spaces, and words that a hyphen
// breaks at the end of a line. For one thread at a time, but for Cancel.
class TextSearch {
public:
  // They combine with |.
  enum Mode : std::uint32_t {
    // In the grammar of ECMAScript. It sees all hyphens.
    RegularExpression = 1,
    CaseSensitive = 2,
    WholeWord = 4,
    // From the end to the start.
    SearchUp = 8,
    // Run also returns at the end of each page.
    PageStop = 16,
    // Run says where the hit is, and gives the words around it.
    CollectHighlights = 32,
    Context = 64
  };
  enum ResultCode : int { Done, Page, Found, Cancelled };

  TextSearch();
  ~TextSearch();

  // Without page numbers, all pages. False for a bad pattern or range. The document must last for the search.
  bool Begin(const PDFDoc& doc, const UString& pattern, std::uint32_t mode, int start_page = 0,
             int end_page = 0);
  // The hit is given as it stands on the page. Throws when an expression would take too long on a page; the
  // next call goes on with the page after it.
  ResultCode Run(int& page, UString& result, UString& context, Highlights& highlights);

  // These count from the last hit on.
  bool SetPattern(const UString& pattern);
  std::uint32_t GetMode() const;
  void SetMode(std::uint32_t mode);
  // The current page is searched anew.
  void SetRightToLeft(bool right_to_left);
  // The search goes on at the other end of the range, and ends once its first page has no more hits.
  void SetWrap(bool wraps);

  // -1 before Begin, 0 after the last page.
  int GetCurrentPage() const;
  // The search starts there. A page outside the range is ignored.
  void SetCurrentPage(int page_number);

  // Makes a Run on another thread return. Begin again afterwards.
  void Cancel();
  // A flag of the caller's that does the same, and that the search never clears. May be null.
  void SetCancelFlag(const std::atomic<bool>* cancel);

private:
  std::unique_ptr<TextSearchImpl> mp_impl;
};

}  // namespace flx::PDF
