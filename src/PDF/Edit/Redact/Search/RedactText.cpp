/*
 * Removes the hits of several patterns from a whole document, then searches it again, and gives up
 * with an error if hits are left after the last round. A search fills one TextHits from the pages,
 * the breaks between them and the objects of the document, and the next removal takes its places
 * and objects from there. Matchers are told apart by their addresses, so they must stay where they
 * are from the first search to the end. Hits are counted in the first search alone, changed
 * annotations over all rounds.
 */
#include <algorithm>
#include <set>

#include "Common/Exception.h"
#include "FDF/AnnotUpdate.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Edit/Redact/DrawnObjects.h"
#include "PDF/Edit/Redact/RedactHits.h"
#include "PDF/Edit/Redact/RedactValues.h"
#include "PDF/Edit/Redact/Search/ContentSearch.h"
#include "PDF/Edit/Redact/Search/ObjectSearch.h"
#include "PDF/Edit/Redact/Search/PageBreak.h"
#include "PDF/Edit/Redact/Search/StructureTexts.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/PDFDoc.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

struct TextHits {
  // The count is apart from the places because a hit over a page break has places on two pages but
  // counts once: FindHits adds its second part with a count of 0.
  void Add(int page_number, std::size_t count, std::span<const Rect> places,
           std::span<const QuadPoint> letter_places = {}) {
    if (in_pages == 0 && count > 0) page = page_number;
    in_pages += count;
    for (const Rect& place : places) regions.push_back({page_number, place});
    for (const QuadPoint& place : letter_places) letters.push_back({page_number, place});
  }
  // Regions don't matter here: a page that only has to be rewritten has one without any hit, and
  // RedactTexts asks for those itself.
  bool IsEmpty() const { return in_pages == 0 && objects.IsEmpty(); }
  // Goes by the center of a place: one from (10, 0) to (20, 10) counts if a region of the same
  // page contains (15, 5).
  bool HasAny(int page_number, std::span<const Rect> places) const {
    return std::any_of(places.begin(), places.end(), [&](const Rect& place) {
      const double x = (place.x1 + place.x2) / 2, y = (place.y1 + place.y2) / 2;
      return std::any_of(regions.begin(), regions.end(), [&](const Redactor::Redaction& region) {
        return region.m_page_num == page_number && region.m_bbox.Contains(x, y);
      });
    });
  }

  std::size_t in_pages = 0;
  // The texts that pages have.
  std::set<const LetterMatcher*> found_in_pages;
  std::vector<Redactor::Redaction> regions;
  std::vector<LetterHit> letters;
  // The first page with a hit, for the user.
  int page = 0;
  std::vector<int> picture_pages;
  // What the pages draw.
  StreamSet drawn;
  ObjectHits objects;
};

ContentHits SearchPageOrNameIt(const Page& page, int number, const StructureTexts& structure,
                               LetterMatchers matchers, StreamSet& drawn) {
  try {
    return SearchPage(page, structure, matchers, drawn);
  } catch (const Common::BadAllocException&) {
    // Must stand before the general handler, so that a lack of memory isn't reported as a fault of
    // the page.
    throw;
  } catch (const Common::Exception& e) {
    FLX_CHECK(false, "Page " + std::to_string(number) + " can't be searched: " + e.GetMessage());
  }
}

// Those that were removed before tell what a page break divided: what stands beside their gaps goes on
// nowhere.
TextHits FindHits(const PDFDoc& doc, LetterMatchers matchers, const TextHits* removed = nullptr) {
  TextHits hits;
  const StructureTexts structure(doc);
  // The last page with a text.
  SearchedText last_text;
  int last_number = 0;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    const int number = static_cast<int>(page.GetPageNumber());
    ContentHits found = SearchPageOrNameIt(*page, number, structure, matchers, hits.drawn);
    hits.Add(number, found.count, found.regions, found.letters);
    hits.found_in_pages.merge(found.found);
    // The empty rectangle covers nothing, but carries the page number to RedactHits where there is
    // no region to do so.
    if ((found.count > 0 || found.must_rewrite) && found.regions.empty())
      hits.regions.push_back({number, Rect()});
    if (found.is_picture) hits.picture_pages.push_back(number);
    // Leaves last_text as it is, so that a hit may go on from page 3 to page 5 if page 4 has no
    // text.
    if (found.text.in_layout.units.empty()) continue;
    for (const LetterMatcher& matcher : last_text.text ? matchers : LetterMatchers()) {
      // Looks up the known characters of both pages by the address of the matcher, so both must
      // have been searched with the same matchers.
      const DividedHits divided = FindOverPageBreak(last_text, found.text, matcher);
      // After a removal, a divided hit counts only if one of its first parts lies where the round
      // before removed something on that page.
      if (removed && !removed->HasAny(last_number, divided.first_parts)) continue;
      hits.Add(last_number, divided.count, divided.first_parts);
      hits.Add(number, 0, divided.second_parts);
      if (divided.count > 0) hits.found_in_pages.insert(&matcher);
    }
    last_text = std::move(found.text);
    last_number = number;
  }
  // Has to follow the loop, which gathers in hits.drawn what the pages draw.
  hits.objects = SearchObjects(doc, matchers, hits.drawn);
  return hits;
}

// How often the text stands there. One alone in the structure of the document tells what a page says.
std::size_t CountHits(const ObjectHits& hits, bool is_in_pages) {
  // A text that is on a page and in 3 entries, but in no annotation, adds 0 here; were it on no
  // page, it would add 3.
  if (is_in_pages || !hits.annotations.empty()) return hits.annotations.size();
  return hits.entries.size() + hits.unseen.size();
}

std::vector<std::string> NameUnread(const TextHits& hits) {
  std::vector<std::string> names;
  const std::size_t page_count = hits.picture_pages.size();
  if (page_count == 1) names.push_back("the picture on page " + std::to_string(hits.picture_pages[0]));
  if (page_count > 1) names.push_back("the pictures on " + std::to_string(page_count) + " pages");
  const std::set<std::string>& attachments = hits.objects.unread_attachments;
  if (attachments.size() == 1) names.push_back("the attachment " + *attachments.begin());
  if (attachments.size() > 1) names.push_back(std::to_string(attachments.size()) + " attachments");
  return names;
}

// The object itself stays, so that references to it still lead somewhere.
void EmptyContent(SDF::Obj& content) {
  for (const char* const key : {"Contents", "Resources", "Thumb", "PieceInfo", "Metadata"})
    content.Erase(key);
  if (content.IsStream()) content.SetStreamData({}, nullptr);
}

// Every page that had the names from above has resources of its own by now.
void RemoveInheritedNames(const PDFDoc& doc, LetterMatchers matchers) {
  // Shared by all pages: a node met before ends the climb, since those above it were looked at
  // then too. This also ends a chain that runs in a circle.
  std::set<const SDF::Obj*> known;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    ParentChain chain(page->GetSDFObj());
    for (chain.MoveUp(); chain.GetNode() && known.insert(chain.GetNode()->GetDirect()).second; chain.MoveUp())
      if (IsInResourceNames(SDF::FindDict(chain.GetNode(), "Resources"), matchers))
        chain.GetNode()->Erase("Resources");
  }
}

// The annotations and fields of all rounds, as GetIdentity gives them.
struct ChangedAnnotations {
  // One annotation can be in both wholes and removed, if a part of it was first kept and it had to
  // go later.
  std::set<SDF::Obj*> parts, wholes, removed;
};

// Returns those that are to go whole: they say nothing else, or still have the text after a first try.
std::set<SDF::Obj*> RedactAnnotationValues(PDFDoc& doc, const ObjectHits& hits, LetterMatchers matchers,
                                           ChangedAnnotations& changed) {
  std::set<SDF::Obj*> removed;
  std::vector<HolderHit> kept;
  for (const HolderHit& hit : hits.holders) {
    // Fails to insert a holder that an earlier round, or an earlier hit of this one, has tried
    // already; its whole is then removed.
    const bool is_first = changed.parts.insert(GetIdentity(hit.holder)).second;
    hit.must_go || !is_first ? static_cast<void>(removed.insert(hit.whole)) : kept.push_back(hit);
    (removed.contains(hit.whole) ? changed.removed : changed.wholes).insert(GetIdentity(hit.whole));
  }
  RedactValues(kept, matchers, doc);
  return removed;
}

void Remove(PDFDoc& doc, const TextHits& hits, const Redactor::Appearance& appearance,
            LetterMatchers matchers, ChangedAnnotations& changed) {
  for (const auto& [dict, key] : hits.objects.entries) dict->Erase(key);
  for (SDF::Obj* const content : hits.objects.unseen) EmptyContent(*content);
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    // Programs keep whole documents in one page's data.
    page->GetSDFObj()->Erase("PieceInfo");
    // Who guesses the text of an old comment could make sure of it there.
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      if (const Annot annot(page->GetAnnot(i)); annot.IsValid()) annot.GetSDFObj()->Erase(FDF::s_replaced);
    }
  }
  // It repeats what the pages say.
  if (SDF::Obj* const form = acroforms::GetAcroForm(doc.GetSDFDoc())) form->Erase("XFA");
  // Must come before RedactHits, which takes the annotations that are to go whole.
  const std::set<SDF::Obj*> removed = RedactAnnotationValues(doc, hits.objects, matchers, changed);
  RedactHits(doc, hits.regions, hits.letters, appearance, std::vector(removed.begin(), removed.end()),
             hits.objects.appearances, matchers);
  RemoveInheritedNames(doc, matchers);
}

[[noreturn]] void Refuse(const TextHits& left) {
  // The first place that still has a hit names the error: pages, then annotations, then the
  // structure. The last check always fails, so that nothing returns from here.
  if (left.in_pages > 0) FLX_CHECK(false, "A hit on page " + std::to_string(left.page) + " can't be removed");
  FLX_CHECK(left.objects.annotations.empty(), "A hit in an annotation or a field can't be removed");
  FLX_CHECK(false, "A hit in the structure of the document can't be removed");
}

}  // namespace

Redactor::TextResult Redactor::RedactTexts(PDFDoc& doc, std::span<const UString> patterns,
                                           const TextOptions& options) {
  // What stands around a gap can make new hits.
  constexpr int max_rounds = 5;
  std::vector<UString> texts;
  // Runs parallel to texts, without duplicates, so that one index serves both. It must not grow
  // once a search has kept addresses of its elements.
  std::vector<LetterMatcher> matchers;
  for (const UString& pattern : patterns) {
    if (std::find(texts.begin(), texts.end(), pattern) != texts.end()) continue;
    texts.push_back(pattern);
    matchers.emplace_back(pattern, options.m_is_expression);
  }
  TextHits hits = FindHits(doc, matchers);
  // The same annotation or bookmark may have several texts.
  const auto find_in_objects = [&](const LetterMatcher& matcher) {
    // With a single matcher the search of all is already its own. As hits is captured by
    // reference, a call after the rounds sees the last search.
    return matchers.size() == 1 ? hits.objects : SearchObjects(doc, {&matcher, 1}, hits.drawn);
  };
  TextResult result{hits.in_pages};
  result.m_unread = NameUnread(hits);
  std::set<const LetterMatcher*> found = hits.found_in_pages;
  for (const LetterMatcher& matcher : matchers) {
    if (hits.objects.IsEmpty()) break;
    const std::size_t count = CountHits(find_in_objects(matcher), found.contains(&matcher));
    result.m_hit_count += count;
    if (count > 0) found.insert(&matcher);
  }
  ChangedAnnotations changed;
  // Regions without a hit are worth one round only. A page that asks to be rewritten each time
  // would otherwise run into the limit and be refused.
  for (int round = 0; !hits.IsEmpty() || (round == 0 && !hits.regions.empty()); ++round) {
    if (round == max_rounds) Refuse(hits);
    Remove(doc, hits, options.m_appearance, matchers, changed);
    // The old hits are read until the new search is complete, and only then replaced.
    hits = FindHits(doc, matchers, &hits);
    // One may only be there once others are gone.
    found.merge(hits.found_in_pages);
  }
  // Keeps an annotation that was changed first and removed later from being counted twice.
  for (SDF::Obj* const removed : changed.removed) changed.wholes.erase(removed);
  result.m_changed_annotation_count = changed.wholes.size();
  result.m_removed_annotation_count = changed.removed.size();
  for (std::size_t i = 0; i < texts.size(); ++i) {
    std::set<std::string> others;
    // Spares a search for each text when the last one found no other places at all.
    if (!hits.objects.others.empty()) others = find_in_objects(matchers[i]).others;
    for (const std::string& place : others) result.m_others[place].push_back(texts[i]);
    if (others.empty() && !found.contains(&matchers[i])) result.m_missing.push_back(texts[i]);
  }
  return result;
}

}  // namespace flx::PDF
