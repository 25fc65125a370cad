#pragma once
#include <atomic>
#include <mutex>
#include <set>
#include <vector>

#include "SDF/CacheInvalidator.h"
#include "SDF/StdName.h"

namespace flx::SDF {
class DocImpl;

// Ties a result to the object that it was derived from, its root, and to all that the root refers to. The
// kinds differ in which objects don't matter to their results.
//
// Make it before the result is derived. It has to go before its document does.
class CacheIdentifier {
public:
  using ObjSet = std::set<const Obj*>;

  virtual ~CacheIdentifier();
  CacheIdentifier(const CacheIdentifier&) = delete;
  CacheIdentifier& operator=(const CacheIdentifier&) = delete;

  // Null once the object is gone.
  Indirect* GetRoot() const { return mp_root; }
  // Whether the result is out of date. Once it is, it stays so.
  bool IsInvalidated();
  // The indirect objects that the result depends on. Found on the first call, and the same from then on.
  const ObjSet& GetDependencies();

protected:
  // The root must be an indirect object.
  explicit CacheIdentifier(Obj* root);
  // Whether the change is one of the catalog, but not of its /OCProperties.
  bool IsOutsideLayers(const CacheInvalidator::Change& change) const;

private:
  friend class CacheInvalidator;
  friend class DependencyVisitor;
  virtual bool IsChangeIgnored(const CacheInvalidator::Change&) const { return false; }
  // Adds the objects that a walk over the dependencies must not enter from the given one.
  virtual void AddExclusions(Obj*, ObjSet&) const {}
  // The entries that matter and that the root may take from its parents.
  virtual std::vector<StdName> GetInheritedKeys() const { return {}; }
  // Whether it matters which optional content is on.
  virtual bool DependsOnLayers() const { return false; }

  DocImpl* mp_doc;
  std::atomic<Indirect*> mp_root;
  // The catalog's /OCProperties at first. Only its address matters: it may be gone.
  const Obj* const mp_layers;
  std::mutex m_dependencies_mutex;
  ObjSet m_dependencies;
};

// The thumbnail of a page. Annotations don't matter, but layers do.
class ThumbCacheIdentifier : public CacheIdentifier {
public:
  explicit ThumbCacheIdentifier(Obj* page) : CacheIdentifier(page) {}

protected:
  bool IsChangeIgnored(const CacheInvalidator::Change& change) const override;
  void AddExclusions(Obj* obj, ObjSet& exclusions) const override;
  std::vector<StdName> GetInheritedKeys() const override;
  bool DependsOnLayers() const override { return true; }
};

// The display list of a page, which is made before the page is turned and layers are hidden.
class DispCacheIdentifier final : public ThumbCacheIdentifier {
public:
  explicit DispCacheIdentifier(Obj* page) : ThumbCacheIdentifier(page) {}

private:
  bool IsChangeIgnored(const CacheInvalidator::Change& change) const override;
  void AddExclusions(Obj* obj, ObjSet& exclusions) const override;
  std::vector<StdName> GetInheritedKeys() const override;
  bool DependsOnLayers() const override { return false; }
};

// The order of pages, given the root of the page tree.
class SkipPagesCacheIdentifier final : public CacheIdentifier {
public:
  explicit SkipPagesCacheIdentifier(Obj* page_tree_root) : CacheIdentifier(page_tree_root) {}

private:
  void AddExclusions(Obj* obj, ObjSet& exclusions) const override;
};

// The state of the optional content, given the catalog.
class OCGCacheIdentifier final : public CacheIdentifier {
public:
  explicit OCGCacheIdentifier(Obj* catalog) : CacheIdentifier(catalog) {}

private:
  bool IsChangeIgnored(const CacheInvalidator::Change& change) const override;
  void AddExclusions(Obj* obj, ObjSet& exclusions) const override;
};

}  // namespace flx::SDF
