#pragma once
#include <cstddef>
#include <map>
#include <memory>
#include <mutex>

namespace flx::SDF {
class Container;
class Obj;

// What is built from a PDF object at some cost, and shared by all who use that object: colour spaces, fonts,
// shadings, functions.
class SharedResource {
public:
  virtual ~SharedResource() = default;
  // What the resource was built from. Never null.
  virtual Obj* GetSDFObj() const = 0;
};

// Held while a resource is looked up or built, and by the start-up of the kit. It is never destroyed, since
// static objects release handles when the process ends. Taken before the mutexes of a document, never after.
std::recursive_mutex& GetResourceMutex();

// A handle on a shared resource. The public classes for colour spaces, fonts and so on are such handles.
// Copying and releasing one is cheap on any thread.
//
// A document keeps the resources of its objects and takes them with it, or when it reads from another file
// after a save: handles are empty from then on.
class SharedResourcePtr {
public:
  SharedResourcePtr() = default;
  // Shares the resource that the object's document has, or the one that `create` builds from it. Empty when
  // the object is needed to build itself, or when too many builds are nested.
  SharedResourcePtr(Obj& obj, std::unique_ptr<SharedResource> (*create)(Obj&));
  // Takes a new resource over and registers it with the document of its object, if it has one.
  explicit SharedResourcePtr(std::unique_ptr<SharedResource> impl);
  // For resources that live as long as the process.
  static SharedResourcePtr MakeUnmanaged(SharedResource& impl);
  // For a variant of what the document has for the object. It belongs to its handles alone.
  static SharedResourcePtr MakeUnregistered(std::unique_ptr<SharedResource> impl);

  SharedResource* Get() const { return m_holder ? m_holder->impl : nullptr; }
  explicit operator bool() const { return Get() != nullptr; }
  // What users have worked out about the resource, or else what `make` gives. The document keeps that longer
  // than an idle resource, for as long as its object. Not for an empty handle.
  std::shared_ptr<void> GetNotes(std::shared_ptr<void> (*make)()) const;

private:
  friend class SharedResourceRegistry;
  struct Holder {
    explicit Holder(std::unique_ptr<SharedResource> resource)
        : impl(resource.get()), owned(std::move(resource)) {}
    explicit Holder(SharedResource& resource) : impl(&resource) {}
    SharedResource* impl;
    std::unique_ptr<SharedResource> owned;
  };
  explicit SharedResourcePtr(std::shared_ptr<Holder> holder) : m_holder(std::move(holder)) {}

  std::shared_ptr<Holder> m_holder;
};

// The shared resources of one document, by the direct object that each was built from. Callers hold the
// resource mutex.
class SharedResourceRegistry {
public:
  SharedResourceRegistry() = default;
  ~SharedResourceRegistry() { Clear(); }

  // Empty when there is none.
  SharedResourcePtr Find(const Obj& obj);
  // Of the resources that nobody uses, the one longest out of use may have to go.
  SharedResourcePtr Register(std::unique_ptr<SharedResource> impl);
  // Null at first. Once there are very many, those that nobody uses go.
  std::shared_ptr<void>& GetNotes(const Container& obj);
  // Takes the resources away from all their handles. Nobody may be using them.
  void Clear();
  // The object goes away, and its address may soon be another's.
  void Forget(const Obj& obj);
  std::size_t Size() const { return m_entries.size(); }

private:
  struct Entry {
    SharedResourcePtr handle;
    // Falls with each registration while no other handle exists; 1 again when found.
    int usage = 1;
  };
  static void Detach(SharedResourcePtr& handle);
  void EvictIdle();
  void DropIdleNotes();
  // Objects report their end only while something is kept for them.
  void UpdateMark(const Obj* obj) const;

  std::map<const Obj*, Entry> m_entries;
  std::map<const Obj*, std::shared_ptr<void>> m_notes;
};

}  // namespace flx::SDF
