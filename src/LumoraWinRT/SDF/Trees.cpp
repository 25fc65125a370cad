/*
 * Gives apps the core's name trees and number trees through one set of templates, with a kind
 * struct for each that supplies the types and the way to read a key. A tree object holds a core
 * tree, and an iterator object holds a TreePosition made from that tree and a core iterator. The
 * position notes its key and the document's change count, and looks the key up again when the
 * count has moved on. Erasing at an iterator goes through that same position, so it too survives
 * changes elsewhere in the document.
 */
#include <optional>
#include <vector>

#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/Trees.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "SDF/CacheInvalidator.h"
#include "SDF/DocImpl.h"
#include "SDF/Document/NameTree.h"

namespace folivex::Internal {

namespace {

// What differs between the two kinds of tree.
struct NameKind {
  using Tree = SDF::NameTree;
  using Iterator = SDF::NameTreeIterator;
  using CoreTree = flx::SDF::NameTree;
  using CoreIterator = flx::SDF::NameTreeIterator;
  using Key = std::span<const std::uint8_t>;
  using KeptKey = std::vector<std::uint8_t>;

  // Copies the bytes, so the key can still be looked up after the object it was read from has
  // changed or gone.
  static std::optional<KeptKey> Read(const flx::SDF::Obj& key) {
    if (!key.IsString()) return std::nullopt;
    return KeptKey(key.GetBuffer(), key.GetBuffer() + key.Size());
  }
};
struct NumberKind {
  using Tree = SDF::NumberTree;
  using Iterator = SDF::NumberTreeIterator;
  using CoreTree = flx::SDF::NumberTree;
  using CoreIterator = flx::SDF::NumberTreeIterator;
  using Key = std::int32_t;
  using KeptKey = std::int32_t;

  // None for an object that isn't a number, and also when CheckedInteger has no value for the
  // number.
  static std::optional<KeptKey> Read(const flx::SDF::Obj& key) {
    return key.IsNumber() ? flx::Common::CheckedInteger<KeptKey>(key.GetNumber()) : std::nullopt;
  }
};

// An entry of a tree. The core's position is only good as long as nothing in the document changes.
template <class Kind>
class TreePosition {
public:
  using CoreIterator = typename Kind::CoreIterator;

  TreePosition(const typename Kind::CoreTree& tree, CoreIterator iterator)
      : m_tree(tree), m_iterator(std::move(iterator)) {
    // Noted at once, while the iterator is fresh: Get can find the entry again later only by this
    // key.
    NoteKey();
  }
  // Asks the stored iterator as it is. The key is looked up again in Get, not here.
  bool HasNext() const { return m_iterator.HasNext(); }
  flx::SDF::Obj* GetRoot() const { return m_tree.GetSDFObj(); }
  // The iterator, renewed if the document has changed since the key was noted: with 7 noted and
  // the count now at 9, the key is searched for again. An iterator at the end is returned as it
  // is, since it has no entry to find. The check fails when the entry is gone or its key couldn't
  // be read.
  CoreIterator& Get() {
    if (!HasNext() || m_change_count == GetChangeCount()) return m_iterator;
    CoreIterator found = m_key ? m_tree.Find(*m_key) : CoreIterator();
    FLX_CHECK(found.HasNext(), "NameTreeIterator is corrupt");
    m_iterator = std::move(found);
    m_change_count = GetChangeCount();
    return m_iterator;
  }
  // Does nothing at the end. Otherwise the order matters: Get renews the position before the core
  // steps on from it, and NoteKey then takes the new entry's key. Without that last step, the next
  // renewal would go back to the old entry.
  void Advance() {
    if (!HasNext()) return;
    Get().Next();
    NoteKey();
  }
  void Erase() {
    if (HasNext()) m_tree.Erase(Get());
  }

private:
  // Needs a root, so callers test HasNext first, which is false for the default iterator that an
  // invalid tree gets. Without a document the count is 0 each time, and Get keeps its iterator.
  std::uint64_t GetChangeCount() const {
    const flx::SDF::SDFDoc* const doc = GetRoot()->GetDoc();
    return doc ? doc->GetImpl().GetCacheInvalidator().GetChangeCount() : 0;
  }
  // Key and count are set together, as they must describe the same state of the document. At the
  // end the old key stays, but Get doesn't use it there.
  void NoteKey() {
    if (!HasNext()) return;
    m_key = Kind::Read(*m_iterator.Key());
    m_change_count = GetChangeCount();
  }

  typename Kind::CoreTree m_tree;
  CoreIterator m_iterator;
  // None when the key of a damaged tree is of another kind.
  std::optional<typename Kind::KeptKey> m_key;
  // The document's count when m_iterator was last known to be good.
  std::uint64_t m_change_count = 0;
};

template <class Kind>
class TreeIteratorImpl final : public Holder<typename Kind::Iterator, TreePosition<Kind>> {
  using Base = Holder<typename Kind::Iterator, TreePosition<Kind>>;
  using Position = TreePosition<Kind>;

public:
  using Base::Base;
  void Next() override { this->Call(&Position::Advance); }
  bool HasNext() override { return this->Call(&Position::HasNext); }
  Ref<SDF::Obj> Key() override {
    return this->Call([](Position& position) { return position.Get().Key(); });
  }
  Ref<SDF::Obj> Value() override {
    return this->Call([](Position& position) { return position.Get().Value(); });
  }
  void Assign(const Ref<typename Kind::Iterator>& other) override { this->CopyFrom(other); }
  // False for null, for an object of another class and for an iterator of the other kind of tree.
  // Both positions go through Get, so they are compared in the document's present state, and a
  // lost entry makes the call fail instead of giving false.
  bool Equals(const Ref<Object>& other) override {
    return this->Call([&](Position& position) {
      const auto* const iterator = dynamic_cast<const TreeIteratorImpl*>(other.get());
      return iterator && position.Get() == Base::Of(*iterator).Get();
    });
  }
};

// Lookups and Erase treat a tree without a root as an empty one, while Put refuses it, having
// nowhere to store the entry.
template <class Kind>
class TreeImpl final : public Holder<typename Kind::Tree, typename Kind::CoreTree> {
  using Base = Holder<typename Kind::Tree, typename Kind::CoreTree>;
  using CoreTree = typename Kind::CoreTree;
  using CoreIterator = typename Kind::CoreIterator;
  using Key = typename Kind::Key;
  using Iterator = TreeIteratorImpl<Kind>;

public:
  explicit TreeImpl(const CoreTree& tree) : Base(tree, tree.GetSDFObj()) {}
  void Assign(const Ref<typename Kind::Tree>& other) override { this->CopyFrom(other); }
  bool IsValid() override { return this->Call(&CoreTree::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return this->Call(&CoreTree::GetSDFObj); }

  Ref<SDF::Obj> GetValue(Key key) override {
    return this->Call([=](const CoreTree& tree) {
      const CoreIterator found = Find(tree, key);
      return found.HasNext() ? found.Value() : nullptr;
    });
  }
  Ref<typename Kind::Iterator> GetIterator() override {
    return this->Call([](const CoreTree& tree) {
      return MakeIterator(tree, tree.IsValid() ? tree.GetIterator() : CoreIterator());
    });
  }
  // HasNext on the result tells whether the key was found, just as GetValue tests it.
  Ref<typename Kind::Iterator> GetIterator(Key key) override {
    return this->Call([=](const CoreTree& tree) { return MakeIterator(tree, Find(tree, key)); });
  }
  void Put(Key key, const Ref<SDF::Obj>& value) override {
    this->Call([&](CoreTree& tree) {
      // Must come before MakeStoredValue, which is given the root by reference.
      if (!tree.IsValid()) throw Exception(E_INVALIDARG, "The tree has no root");
      flx::SDF::OwnedValue stored = MakeStoredValue(*tree.GetSDFObj(), Use(value));
      try {
        // The tree gets the bare pointer while stored still owns the object, so a failure before
        // the tree has taken it frees it.
        tree.Put(key, stored.get());
      } catch (...) {
        // The tree has it when only the rest failed.
        if (stored->GetOwner()) stored.release();
        throw;
      }
      // The tree owns the value from here on, and freeing it here as well would leave the tree
      // with a dangling pointer.
      stored.release();
    });
  }
  void Erase(Key key) override {
    this->Call([=](CoreTree& tree) {
      CoreIterator found = Find(tree, key);
      if (found.HasNext()) tree.Erase(found);
    });
  }
  // An iterator at its end is let through without effect, before its tree is compared. The roots
  // are compared and not the tree objects, so an iterator from another object over the same root
  // will do.
  void EraseAt(const Ref<typename Kind::Iterator>& position) override {
    this->Call([&](const CoreTree& tree) {
      TreePosition<Kind>& entry = Iterator::Of(*position);
      if (!entry.HasNext()) return;
      if (!entry.GetRoot()->IsEqual(tree.GetSDFObj()))
        throw Exception(E_INVALIDARG, "The iterator belongs to another tree");
      entry.Erase();
    });
  }

private:
  // Keeps an invalid tree away from the core's search. The default iterator stands for "not
  // found".
  static CoreIterator Find(const CoreTree& tree, Key key) {
    return tree.IsValid() ? tree.Find(key) : CoreIterator();
  }
  static Ref<Iterator> MakeIterator(const CoreTree& tree, CoreIterator position) {
    return Make<Iterator>(TreePosition<Kind>(tree, std::move(position)), tree.GetSDFObj());
  }
};

using NameTreeImpl = TreeImpl<NameKind>;
using NumberTreeImpl = TreeImpl<NumberKind>;

// New and Find put a tree around the root they get without testing it here, so it is IsValid that
// tells whether there is a tree to work with.
struct NameTreeStatics final : SDF::NameTree::Statics {
  Ref<SDF::NameTree> New(const Ref<SDF::Obj>& root) override {
    return Guard(root, [&] { return flx::SDF::NameTree(Use(root)); });
  }
  Ref<SDF::NameTree> Create(const Ref<SDF::SDFDoc>& doc, const String& name) override {
    return Guard(doc, [&] { return flx::SDF::NameTree::Create(Use(doc), ToAscii(name)); });
  }
  Ref<SDF::NameTree> Find(const Ref<SDF::SDFDoc>& doc, const String& name) override {
    return Guard(doc,
                 [&] { return flx::SDF::NameTree(flx::SDF::NameTree::FindTree(Use(doc), ToAscii(name))); });
  }
};
Registration<NameTreeStatics> name_tree_registration;
// Has no statics, since an app gets its iterators from a tree.
Registration name_tree_iterator_registration("folivex.SDF.NameTreeIterator");

struct NumberTreeStatics final : SDF::NumberTree::Statics {
  Ref<SDF::NumberTree> New(const Ref<SDF::Obj>& root) override {
    return Guard(root, [&] { return flx::SDF::NumberTree(Use(root)); });
  }
};
Registration<NumberTreeStatics> number_tree_registration;
Registration number_tree_iterator_registration("folivex.SDF.NumberTreeIterator");

}  // namespace

// Refers to the core tree inside the app's object and not to a copy, so the result must not
// outlive that object.
const flx::SDF::NameTree& Use(const Ref<SDF::NameTree>& tree) { return NameTreeImpl::Of(*tree); }
Ref<SDF::NameTree> Wrap(const flx::SDF::NameTree& tree) { return Make<NameTreeImpl>(tree); }
const flx::SDF::NumberTree& Use(const Ref<SDF::NumberTree>& tree) { return NumberTreeImpl::Of(*tree); }
Ref<SDF::NumberTree> Wrap(const flx::SDF::NumberTree& tree) { return Make<NumberTreeImpl>(tree); }

}  // namespace folivex::Internal
