/*
 * Brings the annotations of an FDF document into a PDF, and updates those that the PDF has already
 * instead of adding them again. The constructor lists both sides and finds the page of each new
 * one. Run then matches them, decides which say something new, copies those in one import, stores
 * them in their pages and finally links answers and draws missing appearances. The state of each
 * annotation travels in its NewAnnot, whose result is the object that stands for it in the PDF.
 * Each step relies on what the earlier ones wrote there.
 */
#include "FDF/AnnotMerger.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "FDF/AnnotCloner.h"
#include "FDF/AnnotMatch.h"
#include "FDF/AnnotUpdate.h"
#include "FDF/AnnotValues.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Annots/AnnotsUtil.h"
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
  // A pop-up without /Parent is accepted. One that names another comment isn't, even if this
  // comment refers to it.
  Obj* const popup = SDF::FindDict(&annot, SDF::e_Popup);
  if (!popup || !IsPopup(*popup)) return nullptr;
  const Obj* const parent = SDF::FindDict(popup, SDF::e_Parent);
  return !parent || parent->GetDirect() == annot.GetDirect() ? popup : nullptr;
}

// --- Those of the FDF document

// Pop-ups follow their comments. Only those without one are annotations of their own.
class NewAnnots {
public:
  // Pop-ups wait until all comments are listed, because one may stand in front of its comment. A
  // comment's own /Popup goes first, and only then does a pop-up's /Parent count. An object that
  // is listed twice is taken once.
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
      // When two comments claim the same pop-up, the first in the list keeps it.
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
    // Null is never a key, as Add takes only real objects, so looking for it finds nothing.
    const auto found = m_indices.find(obj ? obj->GetDirect() : nullptr);
    return found == m_indices.end() ? nullptr : &m_annots[found->second];
  }

private:
  void Add(Obj& annot) {
    // Keeps indices, not pointers, since the vector moves its elements as it grows. The index is
    // read before the push, which makes it that of the new element.
    m_indices.emplace(annot.GetDirect(), m_annots.size());
    // A missing or negative /Page leaves old_page empty, so no page can be found for the
    // annotation.
    const double page = SDF::AsNumber(annot.FindObj(SDF::e_Page)).value_or(-1);
    m_annots.push_back(
        {&annot, AnnotTraits(annot),
         page < 0 ? std::nullopt : std::optional(Common::SaturatedInteger<std::uint32_t>(page))});
  }

  std::vector<NewAnnot> m_annots;
  std::vector<Obj*> m_others;
  std::unordered_map<const Obj*, std::size_t> m_indices;
};

// --- Both together

// The first part of PDF/A has no transparency, and an area without it would hide the page.
void MakeOpaque(Obj& annot) {
  const Annot::Type type = Annot(&annot).GetType();
  // The opacity has to be read before /CA goes, as it decides how far a highlight is lightened and
  // whether the picture still fits. A square with 0.5 loses its picture and its filling, a stamp
  // with 0.5 keeps both, and so does a square with 1.
  const double opacity = SDF::AsNumber(annot.FindObj(SDF::e_CA)).value_or(1);
  annot.Erase(SDF::e_CA);
  if (type == Annot::e_Highlight) PDF::Annots::LightenColor(Annot(&annot), opacity);
  // Nobody else can draw the picture of a stamp.
  if (type != Annot::e_Highlight && (opacity == 1 || type == Annot::e_Stamp)) return;
  annot.Erase(SDF::e_AP);
  annot.Erase("IC");
}

// Browsers draw other kinds themselves.
bool NeedsAppearance(const Annot& annot) {
  constexpr Annot::Type kinds[] = {Annot::e_FreeText, Annot::e_Line,  Annot::e_Polygon,
                                   Annot::e_Polyline, Annot::e_Stamp, Annot::e_Caret};
  return std::find(std::begin(kinds), std::end(kinds), annot.GetType()) != std::end(kinds);
}

class AnnotMerger {
public:
  AnnotMerger(SDF::SDFDoc& doc, const Obj& listed)
      : m_doc(doc),
        m_pages(ListPages(doc)),
        m_known(ListAnnots(m_pages)),
        m_new(listed),
        m_moves(m_new.Get(), m_known, m_pages.size()) {}

  // All are stored before the first is finished, because an answer may precede its comment in the
  // list and needs the result of that. Late answers come after both loops, when all new comments
  // are in place. Copies that were merged into known annotations are freed last, since Store still
  // reads them.
  std::vector<Obj*> Run() {
    std::vector<Obj*> homeless;
    for (const NewAnnot& annot : m_new.Get()) {
      // The pages were given when m_moves was constructed. A pop-up of its own without a page is
      // dropped without being reported.
      if (!annot.page && !IsPopup(*annot.obj)) homeless.push_back(annot.obj);
    }
    FindKnown(m_new.Get(), m_known);
    FindNews();
    Copy();
    for (NewAnnot& annot : m_new.Get()) {
      if (annot.page) Store(annot);
    }
    for (NewAnnot& annot : m_new.Get()) {
      if (annot.page) Finish(annot);
    }
    for (const KnownAnnot& annot : m_known) FindLateAnswered(annot);
    for (const NewAnnot& annot : m_new.Get()) {
      // What it said is in the known one now.
      if (annot.known && annot.is_news)
        m_doc.GetImpl().FreeObj(static_cast<SDF::Indirect*>(m_copies.at(annot.obj->GetDirect())));
    }
    return homeless;
  }

private:
  // Annotations that the document doesn't have keep the defaults and count as news. An older
  // version never does, whatever it says. A known comment that has its own pop-up keeps that one.
  void FindNews() {
    for (NewAnnot& annot : m_new.Get()) {
      if (!annot.known) continue;
      Obj& known = annot.known->GetObj();
      const Age age = CompareAge(known, *annot.obj);
      annot.is_later = age == Age::e_later;
      annot.is_news = age != Age::e_older && HasNews(known, *annot.obj);
      if (FindOwnPopup(known)) annot.popup = nullptr;
    }
  }

  // Everything goes through a single cloner, so that annotations which refer to each other refer
  // to each other's copies. The cloner must hear of all that stays behind before Copy starts, or a
  // reference could pull it in.
  void Copy() {
    AnnotCloner cloner(m_doc, [this](const Obj& number) {
      const double index = SDF::AsNumber(&number).value_or(0) - 1;
      const auto page =
          index < 0 ? std::nullopt : m_moves.Find(Common::SaturatedInteger<std::uint32_t>(index));
      return SDF::OwnedValue(page ? SDF::GetReference(m_pages[*page]) : nullptr);
    });
    for (const Obj* const other : m_new.GetOthers()) cloner.LeaveOut(*other);
    std::vector<Obj*> wanted;
    for (NewAnnot& annot : m_new.Get()) {
      // This is the pop-up that the comment names, which may differ from annot.popup when that was
      // refused or found by its /Parent. It is left out where none is wanted. A pop-up can be
      // wanted even if its comment brings no news, as the known comment may have none.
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
    for (std::size_t i = 0; i < wanted.size(); ++i) {
      // Happens before Store, so that known annotations are updated from the opaque version too.
      if (m_pdfa_part == 1) MakeOpaque(*copies[i]);
      m_copies.emplace(wanted[i]->GetDirect(), copies[i]);
    }
  }

  // A known annotation stays the object that it is and takes over what the copy says; a new one is
  // the copy itself. With neither news nor a pop-up a known one isn't changed here, and
  // looks_other becomes false.
  void Store(NewAnnot& annot) {
    Obj& page = *m_pages[*annot.page];
    Obj* const copy = annot.is_news ? m_copies.at(annot.obj->GetDirect()) : nullptr;
    annot.result = annot.known ? &annot.known->GetIndirectObj() : copy;
    if (annot.known) annot.looks_other = copy && UpdateAnnot(*annot.result, *copy, annot.is_later);
    if (annot.popup) {
      Obj& popup = *m_copies.at(annot.popup->GetDirect());
      // Both directions are set anew, since the pop-up may now belong to a known comment instead
      // of the copy that came with it.
      popup.Put(SDF::e_Parent, annot.result);
      annot.result->Put(SDF::e_Popup, &popup);
      Insert(page, popup);
    } else if (!annot.known) {
      annot.result->Erase(SDF::e_Popup);
    }
    if (!annot.known) Insert(page, *annot.result);
  }

  void Insert(Obj& page, Obj& annot) const {
    // /Page is an entry of FDF only. /StructParent is a key into the structure tree of the
    // document that it came from and would point to something else here.
    annot.Erase(SDF::e_Page);
    annot.Erase("StructParent");
    // In PDF/A every annotation has flags, and is printed.
    if (m_pdfa_part > 0 && !annot.FindObj("F")) Annot(&annot).SetFlag(Annot::e_print, true);
    // Anything under /Annots that isn't an array goes first, so that the list starts afresh.
    if (!SDF::FindArray(&page, SDF::e_Annots)) page.Erase(SDF::e_Annots);
    PDF::Page(&page).AnnotPushBack(Annot(&annot));
  }

  // Sets what the annotation answers. A link is replaced only if there is news, and one that leads
  // to a dictionary stays when nothing better is found. Otherwise /IRT is erased, and a name that
  // it held is kept under s_awaited, where FindLateAnswered looks for it once the comment arrives.
  void Finish(NewAnnot& annot) {
    Obj& result = *annot.result;
    const Obj* const old_answered = SDF::FindDict(&result, "IRT");
    Obj* const answered = FindAnswered(annot);
    // An annotation must not answer itself, which a name shared by both could bring about.
    if (answered && answered != &result && (annot.is_news || !old_answered)) {
      if (!answered->IsEqual(old_answered)) result.Put("IRT", answered);
    } else if (!old_answered) {
      result.Erase("IRT");
      const Obj* const name = annot.obj->FindObj("IRT");
      if (name && name->IsString()) result.PutText(s_awaited, SDF::GetText(name));
    }
    if (annot.looks_other || NeedsAppearance(Annot(&result))) DrawIfMissing(Annot(&result), *annot.page);
  }

  void DrawIfMissing(Annot annot, std::size_t page) {
    if (!annot.IsMarkup() || annot.GetFlag(Annot::e_hidden) || annot.GetAppearance()) return;
    // Viewers let the text show through.
    if (m_pdfa_part == 1 && annot.GetType() == Annot::e_Highlight) return;
    // Annotations can share a few numbers that stand for megabytes of waves.
    constexpr std::uint64_t most_bytes = 100 << 20;
    // Checked before drawing, so the one that crosses the limit of 104,857,600 bytes is still
    // finished and the next ones go without. The sum is for the whole merge.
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
    // An object is looked up among the new annotations, and gives null if it isn't there or has no
    // page, as only Store sets a result. A string is a name and is looked up on the page of the
    // answer.
    const Obj* const answered = annot.obj->FindObj("IRT");
    if (!answered || !answered->IsString()) {
      const NewAnnot* const other = m_new.Find(answered);
      return other ? other->result : nullptr;
    }
    return FindByName(SDF::GetText(answered).Units(), *annot.page, *annot.obj);
  }

  // What an answer that came earlier is for may have come now.
  void FindLateAnswered(const KnownAnnot& answer) {
    // Only annotations that were left waiting have this entry. It stays until the comment is
    // found, so a later merge can try again.
    const Obj* const name = answer.GetObj().FindObj(s_awaited);
    Obj* const answered =
        name ? FindByName(SDF::GetText(name).Units(), answer.page, answer.GetObj()) : nullptr;
    if (!answered) return;
    answer.GetObj().Erase(s_awaited);
    answer.GetObj().Put("IRT", answered);
  }

  // Two reviewers may use the same names, as counts are. But answers stand where their comment is.
  Obj* FindByName(const std::u16string& name, std::size_t page, Obj& answer) {
    if (name.empty()) return nullptr;
    // Built at the first call, which has to come after Store, since annotations without a result
    // are passed over. Known ones are entered without a result and become indirect objects only
    // when chosen.
    if (m_by_name.empty()) {
      for (const NewAnnot& annot : m_new.Get()) {
        if (annot.result)
          m_by_name[{*annot.page, annot.traits.name}].push_back({GetOwnBox(*annot.obj), annot.result});
      }
      for (const KnownAnnot& known : m_known)
        m_by_name[{known.page, known.traits.name}].push_back({GetOwnBox(known.GetObj()), nullptr, &known});
    }
    const PDF::Rect box = GetOwnBox(answer);
    // The names in the data are the surer ones.
    const auto rate = [&](const Named& annot) {
      // Pairs compare their first part first, and false is less than true, so one from the data
      // wins at any distance. Among equals the corner decides: for an answer at (110, 690), a
      // comment at (100, 700) is 20 away and one at (100, 300) is 400.
      return std::pair(annot.known != nullptr,
                       std::fabs(annot.box.x1 - box.x1) + std::fabs(annot.box.y1 - box.y1));
    };
    const std::vector<Named>& named = m_by_name[{page, name}];
    if (named.empty()) return nullptr;
    // Honest files have few of a name on a page.
    const auto end = named.begin() + static_cast<std::ptrdiff_t>(std::min<std::size_t>(named.size(), 100));
    const auto nearest = std::min_element(named.begin(), end,
                                          [&](const Named& a, const Named& b) { return rate(a) < rate(b); });
    return nearest->known ? &nearest->known->GetIndirectObj() : nearest->result;
  }

  // Either result or known is set, never both.
  struct Named {
    PDF::Rect box;
    Obj* result;
    const KnownAnnot* known = nullptr;
  };

  // The order of these members matters, as each is made from those above it: m_known needs the
  // pages, and m_moves needs m_known and m_new, to whose annotations it gives their pages.
  SDF::SDFDoc& m_doc;
  const int m_pdfa_part = PDF::Annots::GetPDFAPart(m_doc);
  const std::vector<Obj*> m_pages;
  std::vector<KnownAnnot> m_known;
  NewAnnots m_new;
  const PageMoves m_moves;
  // From the direct object in the FDF document to its copy in this one. It holds only what was
  // wanted, so at() relies on the same conditions as Copy.
  std::unordered_map<const Obj*, Obj*> m_copies;
  // By their pages, and the names that they have in the FDF document or in this one.
  std::map<std::pair<std::size_t, std::u16string>, std::vector<Named>> m_by_name;
  std::uint64_t m_drawn_bytes = 0;
};

}  // namespace

// Returns the annotations of the FDF document for which no page was found; they are not in the
// PDF.
std::vector<Obj*> MergeAnnots(SDF::SDFDoc& doc, const Obj& annots) { return AnnotMerger(doc, annots).Run(); }

}  // namespace flx::FDF
