/*
 * Walks a range of pages, loads the text of one at a time, and gives out one hit per Run. Begin
 * checks the range, builds the ModeMatcher and moves to the first page; Run calls FindOnPage until
 * the page is exhausted, and then TurnPage. Between calls it keeps the current page, the position
 * of the last hit and two flags, so the pattern or the mode can change midway. Positions are
 * indices of the shown text, which stay valid when the form of the search text changes. LoadPage
 * must make the matcher forget its hits, as they belong to one page.
 */
#include "PDF/Text/Search/TextSearch.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Text/Uni.h"
#include "FontSupport/Bidi.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/Text/Search/SearchedPage.h"
#include "PDF/Text/Search/TextMatcher.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

namespace {

// A damaged file may claim billions of pages, and the search would try each.
std::uint32_t CountPages(const PDFDoc& doc) {
  // Each page is an object of the file, so a count below the size of the object table is taken as
  // it is. Otherwise the pages are counted one by one.
  if (doc.GetPageCount() < doc.GetSDFDoc().GetImpl().GetXRefTable().Size()) return doc.GetPageCount();
  std::uint32_t count = 0;
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page) ++count;
  return count;
}

// What is looked for, prepared for a mode.
class ModeMatcher {
public:
  ModeMatcher(const std::u16string& pattern, std::uint32_t mode)
      : m_source(pattern), m_mode(mode & s_modes), m_matcher(ToSearchText(pattern, mode), GetRules(mode)) {
    // Some programs write Hebrew and Arabic as they are typed, but from left to right.
    const bool is_from_right = std::any_of(pattern.begin(), pattern.end(), Common::IsRightToLeftChar);
    // An expression has no mirrored form, as its syntax wouldn't survive the reversal.
    if (is_from_right && !(mode & TextSearch::RegularExpression))
      m_mirrored_matcher.emplace(ToSearchText(FontSupport::ToVisualOrder(pattern, true), mode),
                                 GetRules(mode));
  }

  bool IsValid() const { return m_matcher.IsValid(); }
  const std::u16string& GetSource() const { return m_source; }
  bool Serves(const std::u16string& pattern, std::uint32_t mode) const {
    return pattern == m_source && (mode & s_modes) == m_mode;
  }
  void ForgetPage() { m_page_matches.reset(); }

  // The first hit that begins at the index of the page's text or later; or, searching up, the last that ends
  // there or earlier.
  std::optional<TextRange> Find(SearchedPage& page, std::size_t shown_index, bool up) {
    // The form comes from the pattern and not from the mode, since a pattern of hyphens alone
    // keeps them.
    const SearchText& pattern = m_matcher.GetPattern();
    const SearchText& text = page.GetSearchText(pattern.form);
    const std::size_t index = text.FromShown(shown_index);
    const std::optional<TextRange> hit = up ? FindLast(text, index) : FindFirst(text, index);
    if (!hit) return std::nullopt;
    // Hyphens at its ends belong to it only when they were asked for.
    const std::size_t before = hit->begin > 0 ? text.to_shown[hit->begin - 1] + 1 : 0;
    const std::size_t after = hit->end < text.units.size() ? text.to_shown[hit->end] : page.GetText().size();
    // `gaps.front()` is set when the pattern began with a hyphen. For "-5" in "a -5", the unit "5"
    // comes from 3 and the blank before it from 1, so the hit starts at 2. For "5" it starts at 3.
    return page.Widen({pattern.gaps.front() ? before : text.to_shown[hit->begin],
                       pattern.gaps.back() ? after : text.to_shown[hit->end - 1] + 1});
  }

private:
  static constexpr std::uint32_t s_modes =
      TextSearch::RegularExpression | TextSearch::CaseSensitive | TextSearch::WholeWord;

  static SearchText ToSearchText(const std::u16string& pattern, std::uint32_t mode) {
    const bool is_expression = mode & TextSearch::RegularExpression;
    // An expression isn't put in lower case, as that would turn "\S" into "\s". It gets the case
    // rule when it is compiled.
    const SearchText::Form form{is_expression, !is_expression && !(mode & TextSearch::CaseSensitive)};
    SearchText text(pattern, {}, form);
    // Hyphens alone are looked for as they are.
    return text.units.empty() ? SearchText(pattern, {}, {true, form.is_lower_case}) : text;
  }

  static TextMatcher::Rules GetRules(std::uint32_t mode) {
    return {.is_expression = (mode & TextSearch::RegularExpression) != 0,
            .is_case_sensitive = (mode & TextSearch::CaseSensitive) != 0,
            .takes_whole_words = (mode & TextSearch::WholeWord) != 0};
  }

  // Gives the earlier of the two hits, and the one as typed when both begin at the same place.
  std::optional<TextRange> FindFirst(const SearchText& text, std::size_t start) const {
    const std::optional<TextRange> hit = m_matcher.Find(text, start);
    const std::optional<TextRange> mirrored =
        m_mirrored_matcher ? m_mirrored_matcher->Find(text, start) : std::nullopt;
    return !hit || (mirrored && mirrored->begin < hit->begin) ? mirrored : hit;
  }

  // Expressions only run forwards, and so both directions find the same hits.
  std::optional<TextRange> FindLast(const SearchText& text, std::size_t end) {
    if (!m_page_matches) {
      m_page_matches.emplace();
      for (auto hit = FindFirst(text, 0); hit; hit = FindFirst(text, hit->end))
        m_page_matches->push_back(*hit);
    }
    // Hits don't overlap, so their ends ascend. With hits at 2 to 5 and 8 to 11, an `end` of 8
    // gives the first, and an `end` of 2 then gives none.
    const auto after = std::partition_point(m_page_matches->begin(), m_page_matches->end(),
                                            [end](const TextRange& hit) { return hit.end <= end; });
    if (after == m_page_matches->begin()) return std::nullopt;
    return after[-1];
  }

  std::u16string m_source;
  std::uint32_t m_mode;
  TextMatcher m_matcher;
  std::optional<TextMatcher> m_mirrored_matcher;
  std::optional<std::vector<TextRange>> m_page_matches;
};

}  // namespace

class TextSearchImpl {
public:
  bool IsUp() const { return mode & TextSearch::SearchUp; }
  bool IsCancelled() const { return own_cancel || (cancel && *cancel); }

  bool Prepare(const std::u16string& pattern) {
    if (pattern.empty()) return false;
    // A matcher that still serves is kept, with its compiled expression and the hits it has
    // gathered for the page.
    if (!matcher || !matcher->Serves(pattern, mode)) matcher.emplace(pattern, mode);
    return matcher->IsValid();
  }

  void MoveTo(int page_number) {
    current = page_number;
    page.reset();
    is_exhausted = is_page_stopped = false;
  }

  // False at the end of the range.
  bool TurnPage() {
    if (current != (IsUp() ? first : last)) {
      MoveTo(current + (IsUp() ? -1 : 1));
    } else if (wraps) {
      MoveTo(IsUp() ? last : first);
    } else {
      // With `current` beyond `last`, the next Run ends before it searches.
      if (!IsUp()) MoveTo(last + 1);
      return false;
    }
    return true;
  }

  std::optional<TextRange> FindOnPage() {
    // It stays so when the matcher throws.
    is_exhausted = true;
    if (!page) LoadPage();
    // Goes on from the side of the last hit that faces the direction: after a hit at 10 to 13, a
    // search up ends at 10 and one down starts at 13.
    const std::optional<TextRange> hit =
        matcher->Find(*page, IsUp() ? m_position.begin : m_position.end, IsUp());
    // Without a hit the position moves to the far end, so that a change of direction covers the
    // whole page.
    const std::size_t far_end = IsUp() ? 0 : page->GetText().size();
    m_position = hit.value_or(TextRange{far_end, far_end});
    is_exhausted = !hit;
    return hit;
  }

  void Describe(const TextRange& hit, UString& result, UString& context, Highlights& highlights) {
    const auto text_of = [this](const TextRange& range) {
      return UString(page->GetText().data() + range.begin, range.end - range.begin);
    };
    result = text_of(hit);
    if (mode & TextSearch::Context)
      context = text_of(page->FindContext(hit, mode & TextSearch::CollectHighlights));
    if (mode & TextSearch::CollectHighlights) page->AddHighlights(hit, right_to_left, highlights);
  }

  // Null until a search has begun.
  const PDFDoc* doc = nullptr;
  std::uint32_t mode = TextSearch::CaseSensitive | TextSearch::WholeWord;
  std::optional<ModeMatcher> matcher;
  bool wraps = false, right_to_left = false;
  std::atomic<bool> own_cancel = false;
  const std::atomic<bool>* cancel = nullptr;

  // Page numbers; `current` is beyond `last` when all is done.
  int first = 0, last = 0, current = 0, wrap_start = 0;
  bool is_exhausted = false, is_page_stopped = false;
  std::optional<SearchedPage> page;

private:
  void LoadPage() {
    // Stays null when the page is missing or its extraction throws, which makes an empty page.
    std::shared_ptr<const TextExtractorData> text;
    try {
      m_extractor.SetRightToLeft(right_to_left);
      // Damaged documents can have fewer pages than they say. One that isn't there has no text.
      const PageIterator found = doc->GetPageIterator(current);
      if (found != doc->PageEnd()) {
        m_extractor.Begin(*found, nullptr, TextExtractor::e_logical_order, cancel ? cancel : &own_cancel);
        text = m_extractor.GetData();
      }
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception&) {
      // Such a page counts as empty. They take long, and a small file can have thousands.
      constexpr int most_overfull_pages = 2;
      // The first two such pages are passed over; the third lets the exception out.
      if (++m_overfull_page_count > most_overfull_pages) throw;
    }
    page.emplace(std::move(text), current);
    matcher->ForgetPage();
    const std::size_t near_end = IsUp() ? page->GetText().size() : 0;
    m_position = {near_end, near_end};
  }

  TextExtractor m_extractor;
  int m_overfull_page_count = 0;
  // The last hit, or an end of the page. The search goes on from either side of it.
  TextRange m_position;
};

TextSearch::TextSearch() : mp_impl(std::make_unique<TextSearchImpl>()) {}
// Defined here because unique_ptr needs the complete TextSearchImpl to delete it.
TextSearch::~TextSearch() = default;

bool TextSearch::Begin(const PDFDoc& doc, const UString& pattern, std::uint32_t mode, int start_page,
                       int end_page) {
  TextSearchImpl& search = *mp_impl;
  // Comes first, so that a failure below leaves no document and Run refuses to search.
  search.doc = nullptr;
  search.mode = mode;
  doc.GetSDFDoc().GetImpl().RequireUnlocked();
  // One less than the largest int, since TurnPage goes to `last + 1`.
  const std::int64_t page_count = std::min<std::int64_t>(CountPages(doc), INT32_MAX - 1);
  // Both numbers must be missing: a start of 3 with an end of 0 is a bad range. So is a document
  // without pages, which gives 1 to 0.
  const bool takes_all = start_page <= 0 && end_page <= 0;
  search.first = takes_all ? 1 : start_page;
  search.last = takes_all ? static_cast<int>(page_count) : end_page;
  if (search.first < 1 || search.first > search.last || search.last > page_count || !SetPattern(pattern))
    return false;
  search.doc = &doc;
  search.wrap_start = search.IsUp() ? search.last : search.first;
  search.MoveTo(search.wrap_start);
  return true;
}

TextSearch::ResultCode TextSearch::Run(int& page, UString& result, UString& context, Highlights& highlights) {
  TextSearchImpl& search = *mp_impl;
  search.own_cancel = false;
  page = 0;
  result = context = UString();
  highlights.Clear();
  if (!search.doc) FLX_CHECK(false, "The instance hasn't been initialized yet.");
  if (!search.matcher->IsValid()) FLX_CHECK(false, "No regular expression is available.");

  for (bool has_turned = false; !search.IsCancelled();) {
    // A search also begins at `wrap_start`, so that page is the end only after a turn. Begun at
    // page 3 of 1 to 5, a wrapping search takes 3, 4, 5, 1 and 2, and is done on coming back to 3.
    if (search.current > search.last || (search.wraps && has_turned && search.current == search.wrap_start))
      return Done;
    if (search.is_exhausted) {
      // The first pass returns Page and sets the flag, by which the next Run knows to turn the
      // page.
      if (search.mode & PageStop && !std::exchange(search.is_page_stopped, true)) {
        page = search.current;
        return Page;
      }
      if (!search.TurnPage()) return Done;
      has_turned = true;
    }
    search.is_page_stopped = false;
    const std::optional<TextRange> hit = search.FindOnPage();
    if (!hit || search.IsCancelled()) continue;
    page = search.current;
    search.Describe(*hit, result, context, highlights);
    return Found;
  }
  return Cancelled;
}

bool TextSearch::SetPattern(const UString& pattern) { return mp_impl->Prepare(pattern.Units()); }
std::uint32_t TextSearch::GetMode() const { return mp_impl->mode; }

void TextSearch::SetMode(std::uint32_t mode) {
  TextSearchImpl& search = *mp_impl;
  // When the bit for the direction changes, an exhausted page may have hits again on the other
  // side of the position.
  if ((std::exchange(search.mode, mode) ^ mode) & SearchUp) search.is_exhausted = false;
  // The copy is needed: Prepare may destroy the matcher that owns this string before it builds the
  // new one from it.
  if (search.matcher) search.Prepare(std::u16string(search.matcher->GetSource()));
}

void TextSearch::SetRightToLeft(bool right_to_left) {
  if (std::exchange(mp_impl->right_to_left, right_to_left) != right_to_left)
    mp_impl->MoveTo(mp_impl->current);
}

void TextSearch::SetWrap(bool wraps) { mp_impl->wraps = wraps; }

int TextSearch::GetCurrentPage() const {
  if (!mp_impl->doc) return -1;
  return mp_impl->current > mp_impl->last ? 0 : mp_impl->current;
}

void TextSearch::SetCurrentPage(int page_number) {
  TextSearchImpl& search = *mp_impl;
  if (!search.doc || page_number < search.first || page_number > search.last) return;
  // On the same page the position stays, and only the start of the wrapping changes.
  if (page_number != search.current) search.MoveTo(page_number);
  search.wrap_start = page_number;
}

// Touches nothing but an atomic, which is what lets another thread call it during a Run.
void TextSearch::Cancel() { mp_impl->own_cancel = true; }
// Only the pointer is kept, so the flag must outlast its use here.
void TextSearch::SetCancelFlag(const std::atomic<bool>* cancel) { mp_impl->cancel = cancel; }

}  // namespace flx::PDF
