#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class NameTreeIterator;
class NumberTreeIterator;
class Obj;
class SDFDoc;

// A tree maps keys to objects in the order of the keys, and serves large documents better than a dictionary.
// The members of a tree without root find nothing, and Put fails.
template <class Tree, class Key, class Iterator>
class ITree : public virtual IClosable {
public:
  // Becomes another handle on the other one's tree.
  virtual void Assign(const Ref<Tree>& other) = 0;
  virtual bool IsValid() = 0;
  // The root. Null for a tree without one.
  virtual Ref<Obj> GetSDFObj() = 0;

  // Null when the key is missing.
  virtual Ref<Obj> GetValue(Key key) = 0;
  // At the first entry, or at that of the key; at the end when there is none.
  virtual Ref<Iterator> GetIterator() = 0;
  virtual Ref<Iterator> GetIterator(Key key) = 0;
  // Stores a reference to an indirect object, and a copy of any other. Replaces an older value.
  virtual void Put(Key key, const Ref<Obj>& value) = 0;
  virtual void Erase(Key key) = 0;
  // Leaves the iterator at the end.
  virtual void EraseAt(const Ref<Iterator>& position) = 0;
};

// Walks through a tree in the order of its keys. The tree may change meanwhile, but an iterator whose own
// entry was erased fails.
template <class Iterator>
class ITreeIterator : public virtual IClosable {
public:
  virtual void Next() = 0;
  // False at the end, and only there.
  virtual bool HasNext() = 0;
  // A string or a number. Fails at the end, as Value does.
  virtual Ref<Obj> Key() = 0;
  virtual Ref<Obj> Value() = 0;
  virtual void Assign(const Ref<Iterator>& other) = 0;
  // Whether the other is an iterator of the same kind, at the same entry.
  virtual bool Equals(const Ref<Object>& other) = 0;
};

class NameTreeIterator : public virtual ITreeIterator<NameTreeIterator> {};
class NumberTreeIterator : public virtual ITreeIterator<NumberTreeIterator> {};

// The keys are the bytes of strings, such as the names of destinations.
class NameTree : public virtual ITree<NameTree, std::span<const std::uint8_t>, NameTreeIterator> {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.SDF.NameTree";
    virtual Ref<NameTree> New(const Ref<Obj>& root) = 0;
    virtual Ref<NameTree> Create(const Ref<SDFDoc>& doc, const String& name) = 0;
    virtual Ref<NameTree> Find(const Ref<SDFDoc>& doc, const String& name) = 0;
  };
  static Ref<NameTree> New(const Ref<Obj>& root) { return Factory<Statics>().New(root); }
  // That of the document with this name, as in "Dests" or "EmbeddedFiles". Create makes it when it is
  // missing; what Find gives isn't valid then.
  static Ref<NameTree> Create(const Ref<SDFDoc>& doc, const String& name) {
    return Factory<Statics>().Create(doc, name);
  }
  static Ref<NameTree> Find(const Ref<SDFDoc>& doc, const String& name) {
    return Factory<Statics>().Find(doc, name);
  }
};

// The keys are numbers, such as those of the pages where page labels begin.
class NumberTree : public virtual ITree<NumberTree, std::int32_t, NumberTreeIterator> {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.SDF.NumberTree";
    virtual Ref<NumberTree> New(const Ref<Obj>& root) = 0;
  };
  static Ref<NumberTree> New(const Ref<Obj>& root) { return Factory<Statics>().New(root); }
};

}  // namespace folivex::SDF
