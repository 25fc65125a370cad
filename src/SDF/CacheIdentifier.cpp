/*
 * Decides which changes make a cached result outdated. An identifier registers with the
 * invalidator of its document when it is made; later checks put each recorded change through
 * IsChangeIgnored before looking for its object among the dependencies. DependencyVisitor finds
 * those by following references from the root, steered by the exclusions, inherited keys and
 * layers of each kind. Ignored changes and exclusions complement each other: the former concern
 * single entries of an object that counts, the latter keep whole objects out of the walk.
 */
#include "SDF/CacheIdentifier.h"

#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"
#include "SDF/Visitor.h"

namespace flx::SDF {

namespace {

bool HasType(const Obj* obj, StdName type) {
  return (obj->IsDict() || obj->IsStream()) && IsNamed(obj->FindObj(e_Type), StdNameTable::GetText(type));
}

// Whether the change put a new value under the key of an object of that type, or changed the direct value
// there.
bool IsEntry(const CacheInvalidator::Change& change, StdName type, StdName key) {
  // Compares addresses after the change, so the child must be the value that lies under the key
  // now. Something nested deeper in that value doesn't match, and neither does a change without a
  // child.
  const auto [container, child] = change;
  return child && container->IsLoaded() && container->IsDict() && HasType(container, type) &&
         container->FindObj(key) == child;
}

Indirect& RequireIndirect(Obj* root) {
  FLX_CHECK(root && root->IsIndirect(), "The root of a cached result must be an indirect object");
  return static_cast<Indirect&>(*root);
}

Obj* FindLayers(const DocImpl& doc) {
  try {
    const Obj* const catalog = doc.GetTrailer() ? doc.GetTrailer()->FindObj(e_Root) : nullptr;
    return catalog && catalog->IsDict() ? catalog->FindObj(e_OCProperties) : nullptr;
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

}  // namespace

// Collects what an identifier depends on. References wait in a list, for chains of them may be as long as the
// document.
class DependencyVisitor final : public ContainerVisitor {
public:
  explicit DependencyVisitor(const CacheIdentifier& identifier) : m_identifier(identifier) {}

  CacheIdentifier::ObjSet Collect(Indirect* root) {
    // Has to come first: only while there are no dependencies does VisitIndirect let an excluded
    // object pass.
    VisitIndirect(root);
    AddInherited(root);
    if (m_identifier.DependsOnLayers()) AddLayers();
    while (!m_waiting.empty()) {
      Indirect* const next = m_waiting.back();
      m_waiting.pop_back();
      try {
        if (!next->IsNull()) next->Resolve()->Accept(*this);
      } catch (const Common::Exception&) {
        // A damaged object leads nowhere.
      }
    }
    return std::move(m_dependencies);
  }

  void VisitObj(Obj*) override {}
  void VisitContainer(Obj*) override {}
  void VisitIndirect(Indirect* ref) override {
    // The object itself is walked later, from the waiting list, so its exclusions are in place
    // before its references are met.
    m_identifier.AddExclusions(ref, m_exclusions);
    // The root counts even when others of its kind are excluded.
    if (!m_dependencies.empty() && (m_dependencies.contains(ref) || m_exclusions.contains(ref))) return;
    m_dependencies.insert(ref);
    m_waiting.push_back(ref);
  }

private:
  // The nodes above a page count, but of what they refer to only that which the page inherits.
  void AddInherited(Obj* page) {
    std::vector<StdName> missing = m_identifier.GetInheritedKeys();
    if (missing.empty()) return;
    try {
      CacheIdentifier::ObjSet nodes;
      // The set of nodes ends the climb when /Parent entries form a circle.
      for (Obj* node = page; node && node->IsDict() && nodes.insert(node).second;
           node = node->FindObj(e_Parent)) {
        // Entered without being put on the waiting list, so that /Kids and other entries of the
        // node aren't followed. When the walk meets the node again through /Parent, it is already
        // known and is passed over.
        if (node->IsIndirect()) m_dependencies.insert(node);
        // The nearest value wins. If the page has a /MediaBox of its own and its parent has
        // /MediaBox and /Resources, the first key is dropped at the page, and only /Resources is
        // taken from the parent.
        std::erase_if(missing, [&](StdName key) {
          Obj* const value = node->FindObj(key);
          if (value) value->Accept(*this);
          return value != nullptr;
        });
      }
    } catch (const Common::Exception&) {
      // Nothing is inherited through a damaged node.
    }
  }

  void AddLayers() {
    Obj* const layers = FindLayers(*m_identifier.mp_doc);
    // The catalog counts because its /OCProperties may be exchanged, but it isn't walked: that
    // would draw in the rest of the document.
    m_dependencies.insert(m_identifier.mp_doc->GetTrailer()->FindObj(e_Root));
    if (layers) layers->Accept(*this);
  }

  const CacheIdentifier& m_identifier;
  CacheIdentifier::ObjSet m_dependencies;
  CacheIdentifier::ObjSet m_exclusions;
  std::vector<Indirect*> m_waiting;
};

CacheIdentifier::CacheIdentifier(Obj* root)
    : mp_doc(&RequireIndirect(root).GetDocImpl()),
      mp_root(static_cast<Indirect*>(root)),
      mp_layers(FindLayers(*mp_doc)) {
  // Changes count from here on, as registering notes the number of the latest one.
  mp_doc->GetCacheInvalidator().Register(*this);
}

CacheIdentifier::~CacheIdentifier() {
  // Without a root, the invalidator has already dropped this identifier from its registry.
  if (mp_root) mp_doc->GetCacheInvalidator().Unregister(*this);
}

bool CacheIdentifier::IsInvalidated() {
  if (!mp_root) return true;
  // The check may look into objects of the document. This lock is taken before the invalidator's
  // mutex, which has to stay the innermost.
  struct ReadLock {
    explicit ReadLock(DocImpl& doc) : m_doc(doc) { m_doc.LockRead(); }
    ~ReadLock() { m_doc.UnlockRead(); }
    DocImpl& m_doc;
  } const lock(*mp_doc);
  return mp_doc->GetCacheInvalidator().IsInvalidated(*this);
}

const CacheIdentifier::ObjSet& CacheIdentifier::GetDependencies() {
  const std::lock_guard lock(m_dependencies_mutex);
  // Read once, since another thread may set it to null between the test and the use.
  Indirect* const root = mp_root;
  // An empty set means that none was collected yet, for Collect puts in at least the root.
  if (m_dependencies.empty() && root) m_dependencies = DependencyVisitor(*this).Collect(root);
  return m_dependencies;
}

bool CacheIdentifier::IsOutsideLayers(const CacheInvalidator::Change& change) const {
  const auto [container, child] = change;
  try {
    if (!child || container != mp_doc->GetTrailer()->FindObj(e_Root)) return false;
    Obj* const layers = FindLayers(*mp_doc);
    // A different address means that the entry was added, removed or exchanged since the
    // identifier was made.
    if (layers != mp_layers || layers == child) return false;
    // Changes inside an indirect dictionary are noted for that one.
    if (!layers || layers->IsIndirect()) return true;
    // A direct dictionary is part of the catalog, so the changed child may lie at any depth in it.
    FindDirectObjVisitor search(child);
    layers->Accept(search);
    return !search.IsFound();
  } catch (const Common::Exception&) {
    return false;
  }
}

bool ThumbCacheIdentifier::IsChangeIgnored(const CacheInvalidator::Change& change) const {
  try {
    // The nodes above the page are dependencies. Without these exceptions, adding a page anywhere
    // below them would outdate the result through /Kids and /Count.
    return IsEntry(change, e_Page, e_Annots) || IsEntry(change, e_Pages, e_Kids) ||
           IsEntry(change, e_Pages, e_Count) || IsOutsideLayers(change);
  } catch (const Common::Exception&) {
    return false;
  }
}

void ThumbCacheIdentifier::AddExclusions(Obj* obj, ObjSet& exclusions) const {
  try {
    if (!HasType(obj, e_Page) && !HasType(obj, e_Pages)) return;
    exclusions.insert(obj);
    const Obj* const annots = obj->FindObj(e_Annots);
    if (!annots || !annots->IsArray()) return;
    exclusions.insert(annots);
    // An indirect array is stopped at its own reference. A direct one is walked as part of the
    // page, so its elements must be excluded one by one.
    for (std::size_t i = 0; i < annots->Size(); ++i) exclusions.insert(annots->GetAt(i));
  } catch (const Common::Exception&) {
    // What can't be read has nothing to exclude.
  }
}

std::vector<StdName> ThumbCacheIdentifier::GetInheritedKeys() const {
  return {e_Resources, e_MediaBox, e_CropBox, e_Rotate};
}

std::vector<StdName> DispCacheIdentifier::GetInheritedKeys() const {
  return {e_Resources, e_MediaBox, e_CropBox};
}

bool DispCacheIdentifier::IsChangeIgnored(const CacheInvalidator::Change& change) const {
  try {
    return ThumbCacheIdentifier::IsChangeIgnored(change) || IsEntry(change, e_Page, e_Rotate) ||
           IsEntry(change, e_Pages, e_Rotate);
  } catch (const Common::Exception&) {
    return false;
  }
}

void DispCacheIdentifier::AddExclusions(Obj* obj, ObjSet& exclusions) const {
  ThumbCacheIdentifier::AddExclusions(obj, exclusions);
  try {
    if (!HasType(obj, e_Page) && !HasType(obj, e_Pages)) return;
    // Matters when the value is an indirect object: a change inside it is noted for that object,
    // not for the page, and IsChangeIgnored wouldn't recognize it.
    if (const Obj* const rotate = obj->FindObj(e_Rotate)) exclusions.insert(rotate);
  } catch (const Common::Exception&) {
    // As above.
  }
}

void SkipPagesCacheIdentifier::AddExclusions(Obj* obj, ObjSet& exclusions) const {
  try {
    // Intermediate nodes stay in the walk, so a change to their /Kids counts, while what lies
    // inside a page doesn't.
    if (HasType(obj, e_Page)) exclusions.insert(obj);
  } catch (const Common::Exception&) {
    // As above.
  }
}

bool OCGCacheIdentifier::IsChangeIgnored(const CacheInvalidator::Change& change) const {
  return IsOutsideLayers(change);
}

void OCGCacheIdentifier::AddExclusions(Obj* obj, ObjSet& exclusions) const {
  try {
    if (HasType(obj, e_Page)) exclusions.insert(obj);
    if (!HasType(obj, e_Catalog)) return;
    // The root is the catalog itself, so the walk would follow all of its entries. The visitor
    // gets the exclusions to fill from every entry but /OCProperties.
    ExcludeVisitor visitor(exclusions);
    for (DictIterator entry = obj->DictBegin(); entry != obj->DictEnd(); ++entry)
      if (entry.Key().Compare(e_OCProperties) != 0) entry.Value()->Accept(visitor);
  } catch (const Common::Exception&) {
    // As above.
  }
}

}  // namespace flx::SDF
