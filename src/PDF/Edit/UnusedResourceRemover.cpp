/*
 * Removes the names of XObjects and shadings that no content draws from resource dictionaries. It
 * reads the selected pages with all forms, patterns, soft masks and Type 3 glyphs they use, noting
 * which resources are offered under which names and which are met. Pages that aren't selected or
 * can't be read, and annotation appearances, aren't searched; what they reach is protected
 * instead. Erasing waits until the last page is read, since pages may share dictionaries.
 */
#include "PDF/Edit/UnusedResourceRemover.h"

#include <algorithm>
#include <set>
#include <unordered_map>
#include <unordered_set>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/DispCache/HybridReader.h"
#include "PDF/PDFDoc.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

namespace {

// The reader makes no element of the others, though the content may name them.
bool MakesElement(SDF::StdName category, const Obj& resource) {
  // A value refused here is never offered and so keeps its name. Otherwise it would look unused,
  // as reading never meets it.
  if (category == SDF::e_Shading) return resource.IsDict() || resource.IsStream();
  if (!resource.IsStream()) return false;
  const Obj* const subtype = resource.FindObj(SDF::e_Subtype);
  if (SDF::IsNamed(subtype, "Image")) return true;
  return (!subtype || SDF::IsNamed(subtype, "Form")) &&
         !SDF::IsNamed(resource.FindObj(SDF::e_Subtype2), "PS");
}

std::pair<int, int> GetCodeRange(const Obj& type3_font) {
  const auto first = SDF::AsNumber(type3_font.FindObj(SDF::e_FirstChar));
  const auto last = SDF::AsNumber(type3_font.FindObj(SDF::e_LastChar));
  // Without both limits every code is tried. Otherwise they are cut to what a byte holds: -5 and
  // 300 become 0 and 255. A first code above the last leaves an empty range.
  if (!first || !last) return {0, 255};
  return {std::max(Common::SaturatedInteger<int>(*first), 0),
          std::min(Common::SaturatedInteger<int>(*last), 255)};
}

// Whether content with these resources can draw anything that may be removed, or enter content that can.
bool MayLeadToOffers(const Obj* resources) {
  const auto has_any = [&](SDF::StdName category, const auto& matters) {
    const Obj* const names = FindResourceCategory(resources, category);
    if (!names) return false;
    for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry)
      if (matters(entry.Value())) return true;
    return false;
  };
  const auto always = [](const Obj*) { return true; };
  const auto has_glyphs = [](const Obj* font) { return SDF::FindDict(font, SDF::e_CharProcs); };
  // A state can bring in a soft mask's group, or a font that the /Font resources don't list.
  const auto has_content = [](const Obj* state) {
    return SDF::FindDict(state, SDF::e_SMask) || SDF::FindArray(state, SDF::e_Font);
  };
  return has_any(SDF::e_XObject, always) || has_any(SDF::e_Shading, always) ||
         has_any(SDF::e_Pattern, always) || has_any(SDF::e_Font, has_glyphs) ||
         has_any(SDF::e_ExtGState, has_content);
}

class UnusedResourceRemover {
public:
  // Null selects all pages.
  void ProcessPages(PDFDoc& doc, const std::vector<bool>* selection);
  void EraseUnused();

private:
  // Content with resources of its own, and all inside it that has none.
  struct Scope {
    const Obj* resources;
    // Names that it lacks are looked for further out, where each page may have something else.
    bool uses_outer_names = false;
  };
  // One entry that may be erased. `names` is the category's dictionary, not the whole resources:
  // /XObject << /Im1 7 0 R >> offers object 7 under "Im1".
  struct Offer {
    Obj* names;
    std::string name;
  };

  bool TryProcessPage(const Page& page);
  void CollectResources(const Obj* resources);
  void ProcessState(const GState& state, Scope& scope);
  void ProcessGlyphs(const Font& font, Scope& scope);
  void ProcessElements(Scope& scope);
  void MarkUsed(const Obj& resource, SDF::StdName category, Scope& scope);
  // Calls process(Scope&) for a form, pattern, mask group or Type 3 font, unless that could find nothing new.
  template <class Process>
  void Enter(const Obj& holder, Scope& outer, const Process& process);

  HybridReader m_reader;
  // All objects here are direct ones.
  std::unordered_map<const Obj*, std::vector<Offer>> m_offers;
  // Shared dictionaries are collected once, or their names would be offered, and later erased,
  // twice.
  std::unordered_set<const Obj*> m_collected_categories;
  std::unordered_set<const Obj*> m_used;
  // Dictionaries that this walk reaches keep all their names.
  ResourceWalk m_protected;

  // Holders whose content found every name in resources of its own. They mean the same wherever
  // they are used, so one reading is enough for the whole run.
  std::unordered_set<const Obj*> m_self_contained_holders;
  // The others, with the resources around them, since the resources of the pages last changed.
  std::set<std::pair<const Obj*, const Obj*>> m_entered;
  const Obj* mp_page_resources = nullptr;
};

void UnusedResourceRemover::ProcessPages(PDFDoc& doc, const std::vector<bool>* selection) {
  m_protected.AddCatalog(doc.GetSDFDoc());
  for (PageIterator page = doc.GetPageIterator(), end = doc.PageEnd(); page != end; ++page) {
    // Page numbers start at 1. Pages beyond the end of the selection count as not selected: with
    // two entries, page 3 has index 2 and is protected.
    const std::size_t index = page.GetPageNumber() - 1;
    const bool is_selected = !selection || (index < selection->size() && (*selection)[index]);
    if (!is_selected || !TryProcessPage(*page)) m_protected.AddResources(FindResources(*page->GetSDFObj()));
    // Done for selected pages too, because reading a page's content doesn't enter its annotations.
    m_protected.AddAppearances(*page->GetSDFObj());
  }
}

// False when reading failed part way. Uses noted until then only keep more, and the offers are
// blocked because the caller protects the page's resources.
bool UnusedResourceRemover::TryProcessPage(const Page& page) {
  try {
    Scope scope{page.GetResourceDict()->GetDirect()};
    if (!MayLeadToOffers(scope.resources)) return true;
    // Content that looks for names further out may find others on this page, so it has to be read
    // again. Pages in a row with the same resources share the results.
    if (std::exchange(mp_page_resources, scope.resources) != scope.resources) m_entered.clear();
    // Must come before the reading, since MarkUsed looks for this scope's offers.
    CollectResources(scope.resources);
    m_reader.Begin(page);
    ProcessElements(scope);
    return true;
  } catch (const Common::Exception&) {
    return false;
  }
}

void UnusedResourceRemover::CollectResources(const Obj* resources) {
  for (const SDF::StdName category : {SDF::e_Shading, SDF::e_XObject}) {
    Obj* const names = FindResourceCategory(resources, category);
    if (!names || !m_collected_categories.insert(names->GetDirect()).second) continue;
    for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry) {
      if (MakesElement(category, *entry.Value()))
        m_offers[entry.Value()->GetDirect()].push_back({names->GetDirect(), entry.Key().GetName()});
    }
  }
}

// Reads the level that was just begun, and ends it.
void UnusedResourceRemover::ProcessElements(Scope& scope) {
  // Each Begin call on the reader is matched by the End below. Nested content is read to its end
  // while its element is current, and then this loop goes on where it was.
  while (const Element* const element = m_reader.Next()) {
    const GState& state = *element->GetGState();
    ProcessState(state, scope);
    const Element::Type type = element->GetType();
    if (type == Element::e_text && state.GetFont().GetType() == Font::e_Type3) {
      Enter(*state.GetFont().GetSDFObj(), scope,
            [&](Scope& inner) { ProcessGlyphs(state.GetFont(), inner); });
    }
    const Obj* const xobject = element->GetXObject();
    if (xobject) MarkUsed(*xobject, type == Element::e_shading ? SDF::e_Shading : SDF::e_XObject, scope);
    if (type == Element::e_form) {
      Enter(*xobject, scope, [&](Scope& inner) {
        m_reader.FormBegin();
        ProcessElements(inner);
      });
    }
  }
  m_reader.End();
}

// What the state has inherited was seen on the level above.
void UnusedResourceRemover::ProcessState(const GState& state, Scope& scope) {
  if (state.GetSoftMask() && state.IsSet(GState::e_soft_mask)) {
    Enter(*state.GetSoftMask()->GetGroupForm(), scope, [&](Scope& inner) {
      m_reader.SoftMaskBegin(false);
      ProcessElements(inner);
    });
  }
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    // A pattern may remain in the state after the colour space has changed. It is painted with
    // only while the space is a pattern space.
    if (!state.GetPattern(side).IsTiling() || !state.IsSet(GState::ColorAttribute(side)) ||
        state.GetColorSpace(side).GetType() != ColorSpace::e_pattern)
      continue;
    Enter(*state.GetPattern(side).GetSDFObj(), scope, [&](Scope& inner) {
      m_reader.PatternBegin(&state, side == GState::e_fill, true);
      ProcessElements(inner);
    });
  }
}

// All of them, since text that is added later may show any.
void UnusedResourceRemover::ProcessGlyphs(const Font& font, Scope& scope) {
  const auto [first, last] = GetCodeRange(*font.GetSDFObj());
  // The counter is an int because a byte would wrap from 255 to 0 and never pass the last code.
  for (int code = first; code <= last; ++code) {
    const auto byte = static_cast<std::uint8_t>(code);
    if (!font.GetType3GlyphStream(byte)) continue;
    const CharData glyph{.char_code = byte, .char_data = &byte, .bytes = 1};
    m_reader.Type3FontBegin(&glyph);
    ProcessElements(scope);
  }
}

// Content without resources of its own is read in the outer scope, once for each set of resources
// around it. Content with its own is read until it proves self-contained. If the pair of holder
// and outer resources isn't new, the holder either needed outer names before or is still being
// read, so it counts as needing them. That also ends recursion: a form that draws itself is
// entered from the page, then from its own resources, and the third time the pair is known.
template <class Process>
void UnusedResourceRemover::Enter(const Obj& holder, Scope& outer, const Process& process) {
  if (m_self_contained_holders.contains(holder.GetDirect())) return;
  const bool is_new = m_entered.emplace(holder.GetDirect(), outer.resources).second;
  const Obj* const own = FindResources(holder);
  if (!own) {
    if (is_new) process(outer);
    return;
  }
  Scope scope{own->GetDirect(), !is_new};
  CollectResources(own);
  if (is_new) process(scope);
  if (!scope.uses_outer_names) m_self_contained_holders.insert(holder.GetDirect());
  // A name missing inside may be missing in the outer scope as well, so the outer one can't count
  // as self-contained either.
  outer.uses_outer_names |= scope.uses_outer_names;
}

void UnusedResourceRemover::MarkUsed(const Obj& resource, SDF::StdName category, Scope& scope) {
  m_used.insert(resource.GetDirect());
  const Obj* const names = FindResourceCategory(scope.resources, category);
  // This may add an empty list for a resource that wasn't offered. EraseUnused skips it, as the
  // resource is in m_used.
  const std::vector<Offer>& offers = m_offers[resource.GetDirect()];
  // From the back, where the latest scope's offer is.
  scope.uses_outer_names |= !names || std::none_of(offers.rbegin(), offers.rend(), [&](const Offer& offer) {
    return offer.names == names->GetDirect();
  });
}

void UnusedResourceRemover::EraseUnused() {
  for (const auto& [resource, offers] : m_offers) {
    // Use counts per resource, not per name: an image listed by two pages but drawn on one keeps
    // its name in both.
    if (m_used.contains(resource)) continue;
    for (const Offer& offer : offers) {
      if (m_protected.Reaches(*offer.names)) continue;
      // Erasing would destroy a direct object, and in a hostile file other offers lie inside it.
      SDF::MakeValueIndirect(*offer.names, offer.name);
      offer.names->Erase(offer.name);
    }
  }
}

void Remove(PDFDoc& doc, const std::vector<bool>* selection) {
  UnusedResourceRemover remover;
  remover.ProcessPages(doc, selection);
  remover.EraseUnused();
}

}  // namespace

void RemoveUnusedResources(PDFDoc& doc) { Remove(doc, nullptr); }
void RemoveUnusedResources(PDFDoc& doc, const std::vector<bool>& selection) { Remove(doc, &selection); }

}  // namespace flx::PDF
