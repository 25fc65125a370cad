/*
 * Tracks nested marked-content sequences and finds a container's entry in the document's parent
 * tree. Push works out the properties and the inherited MCID at once, so the getters need only the
 * innermost sequence, and older ones can be dropped without changing its answers.
 */
#include "PDF/Content/MarkedContent.h"

#include <utility>

#include "Common/Exception.h"
#include "SDF/Document/NameTree.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// At this depth the older 2048 go in one step, so the cost of shifting the rest comes up rarely.
// Later calls of Pop beyond what remains do nothing.
constexpr std::size_t s_max_open_sequences = 4096;

}  // namespace

void MarkedContentStack::Push(SDF::OwnedValue tag, SDF::OwnedValue own_properties,
                              SDF::Obj* resource_properties) {
  SDF::Obj* properties = resource_properties ? resource_properties : own_properties.get();
  if (properties && !properties->IsDict()) properties = nullptr;
  const SDF::Obj* const own_mcid = properties ? properties->FindObj(SDF::e_MCID) : nullptr;
  // A sequence without a number of its own takes the enclosing one: inside MCID 3 it reports 3 as
  // well. This has to be read before the new sequence is pushed.
  const std::int32_t mcid = own_mcid && own_mcid->IsNumber() ? SDF::GetInteger(own_mcid) : GetMCID();
  // So deep a nest comes from a writer that never closes its sequences, and the oldest won't be asked for.
  if (m_sequences.size() == s_max_open_sequences)
    m_sequences.erase(m_sequences.begin(), m_sequences.begin() + s_max_open_sequences / 2);
  // `properties` may point into `own_properties`, which is stored beside it to keep the object
  // alive.
  m_sequences.push_back({std::move(tag), std::move(own_properties), properties, mcid});
}

void MarkedContentStack::Pop() {
  if (!m_sequences.empty()) m_sequences.pop_back();
}

SDF::Obj* FindStructParents(const SDF::Obj& container) {
  try {
    const SDF::SDFDoc* const doc = container.GetDoc();
    const SDF::Obj* key = container.FindObj(SDF::e_StructParents);
    // /StructParents has precedence when a container holds both keys.
    if (!key) key = container.FindObj(SDF::e_StructParent);
    if (!doc || !key) return nullptr;
    const SDF::Obj* const catalog = doc->GetTrailer()->FindObj(SDF::e_Root);
    const SDF::Obj* const root = catalog ? catalog->FindObj(SDF::e_StructTreeRoot) : nullptr;
    SDF::Obj* const tree = root && root->IsDict() ? root->FindObj(SDF::e_ParentTree) : nullptr;
    if (!tree) return nullptr;
    const SDF::NumberTreeIterator entry = SDF::NumberTree(tree).Find(SDF::GetInteger(key));
    // A key that isn't in the tree and a value that is no container both give null.
    return entry.HasNext() && entry.Value()->IsContainer() ? entry.Value() : nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

}  // namespace flx::PDF
