/*
 * Pairs the comments of an FDF document with those that a document has, in two rounds. PageMoves
 * first compares across all pages, learns from unique matches where the old pages are now, and
 * gives each new annotation its page if there is one. FindKnown then pairs within the pages, so it
 * has to run after that. Both go through s_ways_to_know from the surest way down and let AreSame
 * veto a match. Pairs are kept as pointers into the vectors, which must not grow afterwards.
 */
#include "FDF/AnnotMatch.h"

#include <algorithm>
#include <deque>
#include <unordered_map>
#include <utility>

#include "FDF/AnnotCloner.h"
#include "PDF/Annots/Annot.h"
#include "SDF/Indirect.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::FDF {

using SDF::Obj;

// The index holds only as long as nothing is inserted or removed in front of it in the list.
Obj& KnownAnnot::GetObj() const { return *list->GetAt(index); }
Obj& KnownAnnot::GetIndirectObj() const { return *SDF::MakeElementIndirect(*list, index); }

std::vector<KnownAnnot> ListAnnots(const std::vector<Obj*>& pages) {
  std::vector<KnownAnnot> annots;
  for (std::size_t page = 0; page < pages.size(); ++page) {
    Obj* const list = SDF::FindArray(pages[page], SDF::e_Annots);
    for (std::size_t i = 0; list && i < list->Size(); ++i) {
      Obj* const annot = list->GetAt(i);
      if (PDF::Annot(annot).IsValid() && !IsWidget(*annot))
        annots.push_back({list, i, page, AnnotTraits(*annot)});
    }
  }
  return annots;
}

// --- Pages

namespace {

// Null stands for what several have.
template <class Annots>
auto ListUnique(Annots& annots, const SharedMarks& way) {
  std::unordered_map<std::u16string, decltype(annots.data())> found;
  for (auto& annot : annots) {
    const auto description = way.Describe(annot.traits);
    // The second with a description turns the entry into null, and a third finds it taken and
    // leaves it so.
    if (description && !found.try_emplace(*description, &annot).second) found[*description] = nullptr;
  }
  return found;
}

}  // namespace

PageMoves::PageMoves(std::vector<NewAnnot>& annots, const std::vector<KnownAnnot>& known,
                     std::size_t page_count)
    : m_page_count(page_count) {
  // How many comments tell that they have moved by as many pages.
  std::map<std::size_t, int> counts;
  for (const SharedMarks& way : s_ways_to_know) {
    const auto originals = ListUnique(known, way);
    std::vector<std::pair<NewAnnot*, std::size_t>> found;
    for (const auto& [description, copy] : ListUnique(annots, way)) {
      const auto entry = originals.find(description);
      const KnownAnnot* const original = entry == originals.end() ? nullptr : entry->second;
      if (!copy || !copy->old_page || copy->page || !original || !AreSame(original->traits, copy->traits))
        continue;
      found.emplace_back(copy, original->page);
      // The difference is unsigned and wraps for a move to the front. That does no harm, as equal
      // moves still give equal keys and the sum in use wraps back.
      ++counts[original->page - *copy->old_page];
    }
    // Pages are given only when the whole way has been counted, so the order of the hash map has
    // no influence. Two texts "ok" that both moved by 2 pages confirm each other.
    for (const auto& [copy, page] : found) {
      if (way.is_sure || counts[page - *copy->old_page] > 1) copy->page = page;
    }
  }
  for (const NewAnnot& annot : annots) {
    if (!annot.page) continue;
    // A page on which one has stayed is where it was.
    std::size_t& page = m_pages.try_emplace(*annot.old_page, *annot.page).first->second;
    if (*annot.page == *annot.old_page) page = *annot.page;
  }
  m_keep_order = std::is_sorted(m_pages.begin(), m_pages.end(),
                                [](const auto& a, const auto& b) { return a.second < b.second; });
  // Only now, since Find needs the finished m_pages and m_keep_order.
  for (NewAnnot& annot : annots) {
    if (!annot.page && annot.old_page) annot.page = Find(*annot.old_page);
  }
}

// Takes over the shift of the nearest page with a known move, and of the earlier one at equal
// distance. With 2 to 3 and 8 to 10, page 5 lies three from both and becomes 6, while page 7
// becomes 9.
std::optional<std::size_t> PageMoves::Find(std::size_t old_page) const {
  std::size_t page = old_page;
  if (!m_pages.empty()) {
    auto nearest = m_pages.lower_bound(old_page);
    if (nearest == m_pages.end() ||
        (nearest != m_pages.begin() && nearest->first - old_page >= old_page - std::prev(nearest)->first))
      --nearest;
    // Whoever changes the order of some pages leaves the others. Those in front of all that are gone stay
    // too.
    const bool moves = nearest->first == old_page || m_keep_order;
    // Guards the unsigned subtraction: with only 3 to 1 known, page 0 would land below zero and
    // stays 0 instead.
    if (moves && old_page + nearest->second >= nearest->first)
      page = old_page + nearest->second - nearest->first;
  }
  return page < m_page_count ? std::optional(page) : std::nullopt;
}

// --- Comments

void FindKnown(std::vector<NewAnnot>& annots, std::vector<KnownAnnot>& known) {
  for (const SharedMarks& way : s_ways_to_know) {
    std::map<std::pair<std::size_t, std::u16string>, std::deque<NewAnnot*>> groups;
    for (NewAnnot& annot : annots) {
      const auto description = way.Describe(annot.traits);
      if (description && annot.page && !annot.known) groups[{*annot.page, *description}].push_back(&annot);
    }
    // Each original takes the first copy in its group that AreSame accepts. Both are then out of
    // the running, this one by is_found and the copy by its known pointer, so weaker ways see only
    // what is left over.
    for (KnownAnnot& original : known) {
      const auto description =
          groups.empty() || original.is_found ? std::nullopt : way.Describe(original.traits);
      const auto group = description ? groups.find({original.page, *description}) : groups.end();
      if (group == groups.end()) continue;
      // Honest files have few of a kind.
      std::deque<NewAnnot*>& copies = group->second;
      const auto end =
          copies.begin() + static_cast<std::ptrdiff_t>(std::min<std::size_t>(copies.size(), 100));
      const auto copy = std::find_if(copies.begin(), end, [&](const NewAnnot* annot) {
        return AreSame(original.traits, annot->traits);
      });
      if (copy == end) continue;
      original.is_found = true;
      (*copy)->known = &original;
      copies.erase(copy);
    }
  }
}

}  // namespace flx::FDF
