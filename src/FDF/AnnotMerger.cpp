#include "FDF/AnnotMerger.h"

#include <algorithm>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "FDF/AnnotCloner.h"
#include "FDF/AnnotIdentity.h"
#include "FDF/AnnotUpdate.h"
#include "PDF/Annots/Annot.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::FDF {

using PDF::Annot;
using SDF::Obj;

namespace {

bool IsPopup(const Obj& annot) { return SDF::IsNamed(annot.FindObj(SDF::e_Subtype), "Popup"); }

// Damaged files have one pop-up for several comments.
Obj* FindOwnPopup(const Obj& annot) {
  Obj* const popup = SDF::FindDict(&annot, SDF::e_Popup);
  if (!popup || !IsPopup(*popup)) return nullptr;
  const Obj* const parent = SDF::FindDict(popup, SDF::e_Parent);
  return !parent || parent->GetDirect() == annot.GetDirect() ? popup : nullptr;
}

// --- The document's annotations

struct KnownAnnot {
  Obj& GetObj() const { return *list->GetAt(index); }
  // Few need to be indirect objects.
  Obj& GetIndirectObj() const { return *SDF::MakeElementIndirect(*list, index); }

  Obj* list;
  std::size_t index, page;
  bool is_taken = false;
};

class KnownAnnots {
public:
  explicit KnownAnnots(const std::vector<Obj*>& pages) : m_pages(pages.size()) {
    for (std::size_t page = 0; page < pages.size(); ++page) {
      Obj* const list = SDF::FindArray(pages[page], SDF::e_Annots);
      for (std::size_t i = 0; list && i < list->Size(); ++i) {
        Obj* const annot = list->GetAt(i);
        if (!Annot(annot).IsValid() || IsWidget(*annot)) continue;
        KnownAnnot& known = *m_pages[page].annots.emplace_back(new KnownAnnot{list, i, page});
        const std::vector<std::u16string> identities = GetAnnotIdentities(*annot);
        for (const std::u16string& identity : identities) m_by_identity[identity].push_back(&known);
        m_pages[page].by_identity[identities.front()].push_back(&known);
      }
    }
  }

  // In the order of their pages.
  const std::vector<KnownAnnot*>& Find(const std::u16string& identity) const {
    static const std::vector<KnownAnnot*> none;
    const auto found = m_by_identity.find(identity);
    return found == m_by_identity.end() ? none : found->second;
  }

  // The one of which the other is a copy. Each is found only once, should two of the copies be alike.
  KnownAnnot* Take(std::size_t page_index, Obj& copy) {
    Page& page = m_pages[page_index];
    const bool has_name = !GetAnnotName(copy).empty();
    const auto is_same = [&](const Obj& annot) {
      return !AreDifferentAnnots(annot, copy) && (has_name || HaveSameAuthor(annot, copy));
    };
    if (KnownAnnot* const known = Take(page.by_identity, GetAnnotIdentities(copy).front(), is_same))
      return known;
    Describe(page);
    return Take(page.by_description, DescribeAnnot(copy), [&](const Obj& annot) {
      return is_same(annot) && HaveSameAuthor(annot, copy) && MayBeRenamed(annot, copy);
    });
  }

  // One that has no name and was changed, when those that are alike are taken.
  KnownAnnot* TakeChanged(std::size_t page_index, Obj& copy) {
    Page& page = m_pages[page_index];
    Describe(page);
    for (const std::u16string& origin : DescribeOrigin(copy)) {
      KnownAnnot* const known = Take(page.by_origin, origin, [&](const Obj& annot) {
        return HaveSameAuthor(annot, copy) && MayBeRenamed(annot, copy);
      });
      if (known) return known;
    }
    return nullptr;
  }

private:
  using Index = std::unordered_map<std::u16string, std::vector<KnownAnnot*>>;

  struct Page {
    std::vector<std::unique_ptr<KnownAnnot>> annots;
    Index by_identity, by_description, by_origin;
    bool is_described = false;
  };

  static void Describe(Page& page) {
    if (std::exchange(page.is_described, true)) return;
    for (const auto& known : page.annots) {
      page.by_description[DescribeAnnot(known->GetObj())].push_back(known.get());
      for (const std::u16string& origin : DescribeOrigin(known->GetObj()))
        page.by_origin[origin].push_back(known.get());
    }
  }

  // Some programs give names to the comments of others when they save them.
  static bool MayBeRenamed(const Obj& annot, const Obj& copy) {
    return GetAnnotName(annot).empty() || GetAnnotName(copy).empty();
  }

  template <class Condition>
  static KnownAnnot* Take(Index& index, const std::u16string& key, const Condition& condition) {
    const auto found = index.find(key);
    if (found == index.end()) return nullptr;
    // Honest files have few of a kind. Those that are taken go, so that the others come up.
    std::vector<KnownAnnot*>& alike = found->second;
    constexpr std::size_t most = 100;
    for (std::size_t i = 0; i < std::min(alike.size(), most);) {
      KnownAnnot* const known = alike[i];
      const bool is_found = !known->is_taken && condition(known->GetObj());
      if (!is_found && !known->is_taken) {
        ++i;
        continue;
      }
      alike.erase(alike.begin() + static_cast<std::ptrdiff_t>(i));
      known->is_taken = true;
      if (is_found) return known;
    }
    return nullptr;
  }

  std::vector<Page> m_pages;
  Index m_by_identity;
};

// --- Those of the FDF document

struct NewAnnot {
  Obj* obj;
  // The index that it names, and that of the page that it is for.
  std::optional<std::size_t> old_page, page = {};
  Obj* popup = nullptr;
  KnownAnnot* known = nullptr;
  // Whether it says more than the known one, and whether it has a later date.
  bool is_news = true, is_later = false;
  bool looks_other = true;
  // What stands for it in the document.
  Obj* result = nullptr;
};

// Pop-ups follow their comments. Only those without one are annotations of their own.
class NewAnnots {
public:
  explicit NewAnnots(const Obj& listed) {
    std::vector<Obj*> popups;
    std::unordered_set<const Obj*> seen;
    for (std::size_t i = 0; i < listed.Size(); ++i) {
      Obj* const annot = listed.GetAt(i);
      if (!Annot(annot).IsValid() || !seen.insert(annot->GetDirect()).second) continue;
      if (IsWidget(*annot)) {
        m_others.push_back(annot);
      } else {
        IsPopup(*annot) ? popups.push_back(annot) : Add(*annot);
      }
    }
    std::unordered_set<const Obj*> owned;
    for (NewAnnot& annot : m_annots) {
      annot.popup = FindOwnPopup(*annot.obj);
      if (annot.popup && !owned.insert(annot.popup->GetDirect()).second) annot.popup = nullptr;
    }
    for (Obj* const popup : popups) {
      if (owned.contains(popup->GetDirect())) continue;
      NewAnnot* const parent = Find(SDF::FindDict(popup, SDF::e_Parent));
      if (!parent) {
        Add(*popup);
      } else if (!parent->popup) {
        parent->popup = popup;
      } else {
        m_others.push_back(popup);
      }
    }
  }

  std::vector<NewAnnot>& Get() { return m_annots; }
  // Widgets, and pop-ups of comments that have another.
  const std::vector<Obj*>& GetOthers() const { return m_others; }
  // Takes null.
  NewAnnot* Find(const Obj* obj) {
    const auto found = m_indices.find(obj ? obj->GetDirect() : nullptr);
    return found == m_indices.end() ? nullptr : &m_annots[found->second];
  }

private:
  void Add(Obj& annot) {
    m_indices.emplace(annot.GetDirect(), m_annots.size());
    const double page = SDF::AsNumber(annot.FindObj(SDF::e_Page)).value_or(-1);
    m_annots.push_back(
        {&annot, page < 0 ? std::nullopt : std::optional(Common::SaturatedInteger<std::size_t>(page))});
  }

  std::vector<NewAnnot> m_annots;
  std::vector<Obj*> m_others;
  std::unordered_map<const Obj*, std::size_t> m_indices;
};

// Where the pages went since the data were taken from the document, as when it got a cover. The comments that
// both have tell that, and the pages around theirs have moved along.
class PageMoves {
public:
  PageMoves(std::vector<NewAnnot>& annots, const KnownAnnots& known) {
    std::unordered_map<std::u16string, std::vector<NewAnnot*>> by_identity;
    for (NewAnnot& annot : annots) {
      if (!annot.old_page) continue;
      for (const std::u16string& identity : GetAnnotIdentities(*annot.obj))
        by_identity[identity].push_back(&annot);
    }
    std::map<std::size_t, std::map<std::size_t, int>> counts;
    for (auto& [identity, copies] : by_identity) {
      // Copied pages have the same names, in the same order.
      const std::vector<KnownAnnot*>& originals = known.Find(identity);
      if (originals.size() != copies.size()) continue;
      std::stable_sort(copies.begin(), copies.end(),
                       [](const NewAnnot* a, const NewAnnot* b) { return *a->old_page < *b->old_page; });
      for (std::size_t i = 0; i < copies.size(); ++i) {
        const std::size_t old_page = *copies[i]->old_page, page = originals[i]->page;
        Obj &original = originals[i]->GetObj(), &copy = *copies[i]->obj;
        if (page == old_page ? AreDifferentAnnots(original, copy) : !IsMovedAnnot(original, copy)) continue;
        copies[i]->page = page;
        ++counts[old_page][page];
      }
    }
    for (const auto& [old_page, pages] : counts) {
      m_pages[old_page] = std::max_element(pages.begin(), pages.end(), [](const auto& a, const auto& b) {
                            return a.second < b.second;
                          })->first;
    }
  }

  // May lie past the end of the document.
  std::optional<std::size_t> Find(std::size_t old_page) const {
    if (m_pages.empty()) return old_page;
    auto nearest = m_pages.lower_bound(old_page);
    if (nearest == m_pages.end() ||
        (nearest != m_pages.begin() && nearest->first - old_page >= old_page - std::prev(nearest)->first))
      --nearest;
    const auto& [from, to] = *nearest;
    return old_page + to < from ? std::nullopt : std::optional(old_page + to - from);
  }

private:
  std::map<std::size_t, std::size_t> m_pages;
};

// --- Both together

// Browsers draw other kinds themselves.
bool NeedsAppearance(const Annot& annot) {
  constexpr Annot::Type kinds[] = {Annot::e_FreeText, Annot::e_Line,  Annot::e_Polygon,
                                   Annot::e_Polyline, Annot::e_Stamp, Annot::e_Caret};
  return std::find(std::begin(kinds), std::end(kinds), annot.GetType()) != std::end(kinds);
}

class AnnotMerger {
public:
  AnnotMerger(SDF::SDFDoc& doc, const Obj& listed)
      : m_doc(doc), m_pages(ListPages(doc)), m_known(m_pages), m_new(listed), m_moves(m_new.Get(), m_known) {}

  std::vector<Obj*> Run() {
    std::vector<Obj*> homeless;
    for (NewAnnot& annot : m_new.Get()) {
      if (!annot.page && annot.old_page) annot.page = m_moves.Find(*annot.old_page);
      if (annot.page && *annot.page >= m_pages.size()) annot.page.reset();
      if (!annot.page && !IsPopup(*annot.obj)) homeless.push_back(annot.obj);
    }
    FindKnown();
    Copy();
    for (NewAnnot& annot : m_new.Get()) {
      if (annot.page) Store(annot);
    }
    for (NewAnnot& annot : m_new.Get()) {
      if (annot.page) Finish(annot);
    }
    for (const NewAnnot& annot : m_new.Get()) {
      // What it said is in the known one now.
      if (annot.known && annot.is_news)
        m_doc.GetImpl().FreeObj(static_cast<SDF::Indirect*>(m_copies.at(annot.obj->GetDirect())));
    }
    return homeless;
  }

private:
  void FindKnown() {
    const auto get_time = [](const Obj& annot) { return ReadTime(annot.FindObj(SDF::e_M)); };
    std::vector<NewAnnot>& annots = m_new.Get();
    const bool has_times = std::any_of(annots.begin(), annots.end(),
                                       [&](const NewAnnot& annot) { return get_time(*annot.obj); });
    for (NewAnnot& annot : annots) {
      if (annot.page) annot.known = m_known.Take(*annot.page, *annot.obj);
    }
    for (NewAnnot& annot : annots) {
      if (annot.page && !annot.known) annot.known = m_known.TakeChanged(*annot.page, *annot.obj);
      if (!annot.known) continue;
      Obj& known = annot.known->GetObj();
      const auto old_time = get_time(known), time = get_time(*annot.obj);
      // Where others have dates, one without is as it was made.
      const bool is_older = old_time && (time ? *time < *old_time : has_times);
      annot.is_later = old_time && time && *time > *old_time;
      annot.is_news = !is_older && HasNews(known, *annot.obj);
      if (FindOwnPopup(known)) annot.popup = nullptr;
    }
  }

  void Copy() {
    AnnotCloner cloner(m_doc, [this](const Obj& number) {
      const double index = SDF::AsNumber(&number).value_or(0) - 1;
      const auto page = index < 0 ? std::nullopt : m_moves.Find(Common::SaturatedInteger<std::size_t>(index));
      return SDF::OwnedValue(page && *page < m_pages.size() ? SDF::GetReference(m_pages[*page]) : nullptr);
    });
    for (const Obj* const other : m_new.GetOthers()) cloner.LeaveOut(*other);
    std::vector<Obj*> wanted;
    for (NewAnnot& annot : m_new.Get()) {
      Obj* const popup = SDF::FindDict(annot.obj, SDF::e_Popup);
      if (annot.page && annot.is_news) {
        wanted.push_back(annot.obj);
      } else {
        cloner.LeaveOut(*annot.obj);
      }
      if (annot.page && annot.popup) {
        wanted.push_back(annot.popup);
      } else if (popup) {
        cloner.LeaveOut(*popup);
      }
    }
    const std::vector<Obj*> copies = cloner.Copy(wanted);
    for (std::size_t i = 0; i < wanted.size(); ++i) m_copies.emplace(wanted[i]->GetDirect(), copies[i]);
  }

  void Store(NewAnnot& annot) {
    Obj& page = *m_pages[*annot.page];
    Obj* const copy = annot.is_news ? m_copies.at(annot.obj->GetDirect()) : nullptr;
    annot.result = annot.known ? &annot.known->GetIndirectObj() : copy;
    if (annot.known) annot.looks_other = copy && UpdateAnnot(*annot.result, *copy, annot.is_later);
    if (annot.popup) {
      Obj& popup = *m_copies.at(annot.popup->GetDirect());
      popup.Put(SDF::e_Parent, annot.result);
      annot.result->Put(SDF::e_Popup, &popup);
      Insert(page, popup);
    } else if (!annot.known) {
      annot.result->Erase(SDF::e_Popup);
    }
    if (!annot.known) Insert(page, *annot.result);
  }

  static void Insert(Obj& page, Obj& annot) {
    annot.Erase(SDF::e_Page);
    annot.Erase("StructParent");
    if (!SDF::FindArray(&page, SDF::e_Annots)) page.Erase(SDF::e_Annots);
    PDF::Page(&page).AnnotPushBack(Annot(&annot));
  }

  void Finish(NewAnnot& annot) {
    Obj& result = *annot.result;
    const Obj* const old_answered = SDF::FindDict(&result, "IRT");
    Obj* const answered = FindAnswered(annot);
    if (answered && answered != &result && (annot.is_news || !old_answered)) {
      if (!answered->IsEqual(old_answered)) result.Put("IRT", answered);
    } else if (!old_answered) {
      result.Erase("IRT");
    }
    if (annot.looks_other || NeedsAppearance(Annot(&result))) DrawIfMissing(Annot(&result), *annot.page);
  }

  void DrawIfMissing(Annot annot, std::size_t page) {
    if (!annot.IsMarkup() || annot.GetFlag(Annot::e_hidden) || annot.GetAppearance()) return;
    // Annotations can share a few numbers that stand for megabytes of waves.
    constexpr std::uint64_t most_bytes = 100 << 20;
    if (m_drawn_bytes > most_bytes) return;
    try {
      // Text must stand upright on this page.
      if (Obj* const reference = SDF::GetReference(m_pages[page])) annot.SetPage(PDF::Page(reference));
      annot.RefreshAppearance();
      const Obj* const looks = annot.GetAppearance();
      if (looks && looks->IsStream()) m_drawn_bytes += looks->GetRawStreamLength();
    } catch (const Common::Exception&) {
      // Other programs may draw what is damaged.
    }
  }

  // In FDF a reply may have the name of the annotation that it answers, which needn't come along.
  Obj* FindAnswered(const NewAnnot& annot) {
    const Obj* const answered = annot.obj->FindObj("IRT");
    if (!answered || !answered->IsString()) {
      const NewAnnot* const other = m_new.Find(answered);
      return other ? other->result : nullptr;
    }
    const std::u16string name = SDF::GetText(answered).Units();
    if (name.empty()) return nullptr;
    if (m_results.empty()) {
      for (const NewAnnot& other : m_new.Get()) {
        if (other.result) m_results.emplace(GetAnnotName(*other.obj), other.result);
      }
    }
    if (const auto found = m_results.find(name); found != m_results.end()) return found->second;
    const std::vector<KnownAnnot*>& known = m_known.Find(name);
    const auto near =
        std::find_if(known.begin(), known.end(), [&](auto* other) { return other->page == *annot.page; });
    if (near != known.end()) return &(*near)->GetIndirectObj();
    return known.size() == 1 ? &known.front()->GetIndirectObj() : nullptr;
  }

  SDF::SDFDoc& m_doc;
  const std::vector<Obj*> m_pages;
  KnownAnnots m_known;
  NewAnnots m_new;
  const PageMoves m_moves;
  std::unordered_map<const Obj*, Obj*> m_copies;
  // By the names that they have in the FDF document.
  std::unordered_map<std::u16string, Obj*> m_results;
  std::uint64_t m_drawn_bytes = 0;
};

}  // namespace

std::vector<Obj*> MergeAnnots(SDF::SDFDoc& doc, const Obj& annots) { return AnnotMerger(doc, annots).Run(); }

}  // namespace flx::FDF
