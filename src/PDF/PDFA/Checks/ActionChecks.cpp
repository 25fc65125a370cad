/*
 * Decides which actions, destinations and bookmark links a document may keep, reports the others,
 * and in a conversion erases them from their holder. CheckAction walks one chain with an
 * ActionChain, which judges each action through FindFault and stacks up what /Next leads to.
 * CheckAdditionalActions does this for the entries under /AA, and CheckOutline for the bookmarks
 * it meets. Nothing inside a chain is repaired: one fault costs the whole entry that leads to it.
 */
#include <unordered_set>

#include "PDF/Navigation/Action.h"
#include "PDF/Navigation/Destination.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/Pages/Page.h"
#include "SDF/Damage.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

bool IsPageTurn(std::string_view name) {
  return name == "NextPage" || name == "PrevPage" || name == "FirstPage" || name == "LastPage";
}

// Of the action itself, whatever follows it.
std::optional<ErrorCode> FindFault(const Action& action) {
  switch (action.GetType()) {
    case Action::e_GoTo: {
      const Destination dest = action.GetDest();
      if (dest.IsValid() && IMPL_FLX_PageIsValid(dest.GetPage())) return std::nullopt;
      return e_bad_destination;
    }
    case Action::e_Named:
      if (IsPageTurn(action.GetSDFObj()->Get(SDF::e_N).Value()->GetName())) return std::nullopt;
      return e_forbidden_named_action;
    case Action::e_GoToR:
    case Action::e_GoToE:
    case Action::e_Thread:
    case Action::e_URI:
    case Action::e_SubmitForm:
    case Action::e_RichMediaExecute:
      return std::nullopt;
    // Types without a case of their own are refused, so a newly added type is forbidden until it
    // is listed above.
    default:
      return e_forbidden_action;
  }
}

// An action, and those that /Next leads to.
class ActionChain {
public:
  explicit ActionChain(const PDFACheckContext& context) : m_context(context) {}

  bool MayStay(Obj* first) {
    m_pending = {first};
    // A conversion can stop at the first fault, since the whole chain goes then. A mere check
    // carries on with what is pending, to report more.
    while (!m_pending.empty() && (m_is_sound || !m_context.IsConverting())) {
      Obj* const action = m_pending.back();
      m_pending.pop_back();
      if (!SDF::SkipDamage([&] { Check(Action(action)); })) Refuse(e_corrupt_document, action);
    }
    return m_is_sound;
  }

private:
  void Check(const Action& action) {
    if (!action.IsValid()) {
      m_is_sound = false;
    } else if (const std::optional<ErrorCode> fault = FindFault(action)) {
      // What follows a faulty action isn't looked at.
      Refuse(*fault, action.GetSDFObj());
    } else if (Obj* const next = action.GetNext()) {
      CheckNextActions(*next);
    }
  }

  void CheckNextActions(Obj& next) {
    if (next.IsDict()) return Follow(next);
    if (!next.IsArray()) return Refuse(e_corrupt_document, &next);
    // Pushed from last to first, so that the stack gives them back in the order of the array.
    for (std::size_t i = next.Size(); i-- > 0;) Follow(*next.GetAt(i));
  }

  void Follow(Obj& action) {
    // An action reached twice is refused, be it through a circle or from two branches. This also
    // bounds the walk.
    if (m_visited.insert(&action).second)
      m_pending.push_back(&action);
    else
      Refuse(e_corrupt_document, &action);
  }

  void Refuse(ErrorCode id, const Obj* obj) {
    m_context.Report(id, obj);
    m_is_sound = false;
  }

  const PDFACheckContext& m_context;
  std::vector<Obj*> m_pending;
  std::unordered_set<const Obj*> m_visited;
  bool m_is_sound = true;
};

}  // namespace

void CheckAction(PDFACheckContext& context, Obj& holder, const SDF::Name& key) {
  Obj* const action = holder.FindObj(key);
  // The chain is walked before asking whether the run converts, because the walk makes the
  // reports.
  if (action && !ActionChain(context).MayStay(action) && context.IsConverting()) holder.Erase(key);
}

void CheckAdditionalActions(PDFACheckContext& context, Obj& holder) {
  const Obj* const actions = holder.FindObj(SDF::e_AA);
  if (!actions) return;
  bool may_stay = actions->IsDict();
  if (may_stay) {
    // The &= below doesn't cut the evaluation short, so entries after a bad one are still checked.
    // A single bad one costs the holder all of /AA.
    for (auto entry = actions->DictBegin(); entry != actions->DictEnd(); ++entry)
      may_stay &= ActionChain(context).MayStay(entry.Value());
  } else {
    context.Report(e_corrupt_document, actions);
  }
  if (!may_stay && context.IsConverting()) holder.Erase(SDF::e_AA);
}

void CheckOutline(PDFACheckContext& context) {
  struct Link {
    Obj* from;
    SDF::StdName key;
  };
  // A link is kept as holder and key rather than as the item, so that it can be erased later.
  std::vector<Link> links = {{SDF::FindDict(context.GetDoc().GetRoot(), SDF::e_Outlines), SDF::e_First}};
  std::unordered_set<const Obj*> visited;
  while (!links.empty()) {
    const Link link = links.back();
    links.pop_back();
    Obj* const item = SDF::FindDict(link.from, link.key);
    if (!item) continue;
    if (!visited.insert(item).second) {
      // Cutting the link that closes the circle keeps all bookmarks.
      if (context.Report(e_corrupt_document, item)) link.from->Erase(link.key);
      continue;
    }
    CheckAction(context, *item, SDF::e_A);
    CheckAction(context, *item, SDF::e_Dest);
    links.push_back({item, SDF::e_Next});
    // Pushed last and so taken first: the children of a bookmark come before its next sibling.
    links.push_back({item, SDF::e_First});
  }
}

}  // namespace flx::PDF::PDFA
