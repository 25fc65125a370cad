/*
 * Checks how resources built from SDF objects are shared, kept idle, evicted and ended. A handle
 * is created from an object and a factory; within a document a registry holds what was built, so
 * later handles reuse it, while elsewhere the handles alone own it. The test resource counts
 * factory runs and live instances in static counters. The fixture clears the first before each
 * test and expects the second to be zero afterwards, so a leak fails the test that caused it.
 */
#include "SDF/SharedResource.h"

#include <algorithm>
#include <atomic>
#include <functional>
#include <thread>

#include <gtest/gtest.h>

#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::SDF {
namespace {

class Resource final : public SharedResource {
public:
  explicit Resource(Obj& obj) : m_obj(obj) { ++s_alive; }
  ~Resource() override { --s_alive; }
  Obj* GetSDFObj() const override { return &m_obj; }

  // Passes itself on as the factory for the base, so a chain of Base entries is built by
  // recursion, and each level adds to s_built.
  static std::unique_ptr<SharedResource> Create(Obj& obj) {
    ++s_built;
    auto resource = std::make_unique<Resource>(obj);
    // As colour spaces have a base.
    if (Obj* const base = obj.FindObj("Base")) resource->m_base = SharedResourcePtr(*base, Create);
    return resource;
  }

  // Atomic because ThreadsShareThem can build and destroy resources on several threads at once.
  static inline std::atomic<int> s_alive, s_built;
  SharedResourcePtr m_base;

private:
  Obj& m_obj;
};

class SharedResources : public testing::Test {
protected:
  SharedResources() { Resource::s_built = 0; }
  ~SharedResources() override { EXPECT_EQ(Resource::s_alive, 0); }

  SharedResourcePtr Get(Obj* obj) { return SharedResourcePtr(*obj, Resource::Create); }
  std::vector<Obj*> MakeObjs(int count, SDFDoc& doc) {
    std::vector<Obj*> objs;
    for (int i = 0; i < count; ++i) objs.push_back(doc.CreateIndirectDict());
    return objs;
  }
};

TEST_F(SharedResources, OneIsBuiltForEachObject) {
  SDFDoc doc;
  Obj* const obj = doc.CreateIndirectDict();
  SharedResourcePtr first = Get(obj);
  SharedResourcePtr second = Get(obj->GetDirect());
  EXPECT_EQ(first.Get(), second.Get());
  first = second = SharedResourcePtr();
  EXPECT_TRUE(Get(obj));
  EXPECT_EQ(Resource::s_built, 1) << "idle ones are kept";
  EXPECT_EQ(doc.GetImpl().GetSharedResources().Size(), 1u);
}

TEST_F(SharedResources, IdleOnesMakeRoom) {
  SDFDoc doc;
  SharedResourceRegistry& registry = doc.GetImpl().GetSharedResources();
  std::vector<Obj*> objs = MakeObjs(23, doc);
  // Of equal ones the lowest address goes first.
  std::sort(objs.begin(), objs.end(),
            [](Obj* a, Obj* b) { return std::less<>()(a->GetDirect(), b->GetDirect()); });
  // Each handle is a temporary, so all 21 resources are idle and may be evicted. The 22nd pushes
  // out objs[0]; the lookup of objs[1] then counts as use, so the 23rd pushes out objs[2] instead.
  for (int i = 0; i < 21; ++i) Get(objs[i]);
  EXPECT_EQ(Resource::s_alive, 21);
  Get(objs[21]);
  EXPECT_EQ(registry.Size(), 21u);
  EXPECT_FALSE(registry.Find(*objs[0]));
  EXPECT_TRUE(registry.Find(*objs[1])) << "and being found counts as use";
  Get(objs[22]);
  EXPECT_TRUE(registry.Find(*objs[1]));
  EXPECT_FALSE(registry.Find(*objs[2]));
}

TEST_F(SharedResources, HeldOnesStay) {
  SDFDoc doc;
  std::vector<SharedResourcePtr> handles;
  for (Obj* const obj : MakeObjs(31, doc)) handles.push_back(Get(obj));
  EXPECT_EQ(Resource::s_alive, 31);
  EXPECT_EQ(doc.GetImpl().GetSharedResources().Size(), 31u);
}

TEST_F(SharedResources, EndWithTheirObject) {
  // Declared outside the block so that they outlive the document and must turn empty instead of
  // dangling.
  SharedResourcePtr of_freed, of_replaced, of_closed;
  {
    SDFDoc doc;
    const std::vector<Obj*> objs = MakeObjs(3, doc);
    of_freed = Get(objs[0]);
    of_replaced = Get(objs[1]->PutDict(e_CS));
    of_closed = Get(objs[2]);
    doc.GetImpl().FreeObj(static_cast<Indirect*>(objs[0]));
    objs[1]->PutDict(e_CS);
    EXPECT_FALSE(of_freed);
    EXPECT_FALSE(of_replaced);
    EXPECT_TRUE(of_closed);
  }
  EXPECT_FALSE(of_closed);
  const SharedResourcePtr copy = of_closed;
  EXPECT_FALSE(copy);
}

TEST_F(SharedResources, OutsideDocumentsTheHandlesOwnThem) {
  const std::unique_ptr<Obj> obj = std::make_unique<Dict>();
  SharedResourcePtr first = Get(obj.get());
  SharedResourcePtr second = first;
  first = SharedResourcePtr();
  EXPECT_TRUE(second);
  EXPECT_EQ(Resource::s_alive, 1);
}

TEST_F(SharedResources, UnmanagedOnesAreNeverDeleted) {
  Dict obj;
  Resource resource(obj);
  SharedResourcePtr handle = SharedResourcePtr::MakeUnmanaged(resource);
  SharedResourcePtr copy = handle;
  handle = copy = SharedResourcePtr();
  EXPECT_EQ(Resource::s_alive, 1);
}

TEST_F(SharedResources, HandlesCanBeReplacedByWhatTheyHold) {
  const auto base = std::make_unique<Dict>();
  auto obj = std::make_unique<Dict>();
  auto resource = std::make_unique<Resource>(*obj);
  resource->m_base = Get(base.get());
  SharedResource* const expected = resource->m_base.Get();
  SharedResourcePtr handle(std::move(resource));
  // The source lies inside the resource that handle keeps alive, so the assignment must take hold
  // of the base before letting go of the old resource, which destroys the source.
  handle = static_cast<Resource*>(handle.Get())->m_base;
  EXPECT_EQ(handle.Get(), expected);
  const SharedResourcePtr& same = handle;
  handle = same;
  EXPECT_EQ(handle.Get(), expected);
}

TEST_F(SharedResources, NestingEnds) {
  SDFDoc doc;
  Obj* const obj = doc.CreateIndirectDict();
  obj->Put("Base", obj);
  const SharedResourcePtr circular = Get(obj);
  ASSERT_TRUE(circular);
  // Building obj's resource asks for obj again as its own base; that inner request must yield an
  // empty handle instead of recursing forever.
  EXPECT_FALSE(static_cast<Resource*>(circular.Get())->m_base);

  Resource::s_built = 0;
  const std::vector<Obj*> objs = MakeObjs(1000, doc);
  for (std::size_t i = 0; i + 1 < objs.size(); ++i) objs[i]->Put("Base", objs[i + 1]);
  EXPECT_TRUE(Get(objs[0]));
  // Building stops after 64 nested levels, objs[0] to objs[63], and the outermost handle is still
  // valid.
  EXPECT_EQ(Resource::s_built, 64);
}

// Run under the thread sanitizer.
TEST_F(SharedResources, ThreadsShareThem) {
  SDFDoc doc;
  const std::vector<Obj*> objs = MakeObjs(40, doc);
  std::vector<std::thread> threads;
  for (std::size_t t = 0; t < 8; ++t) {
    threads.emplace_back([&, t] {
      SharedResourcePtr held;
      for (std::size_t i = 0; i < 5000; ++i) {
        const SharedResourcePtr handle = Get(objs[(i * (t + 1)) % objs.size()]);
        // Taken at i = 0, so held is set before its first use below, and then kept for seven
        // rounds while other threads make and drop handles.
        if (i % 7 == 0) held = handle;
        ASSERT_EQ(held.Get()->GetSDFObj()->GetDoc(), &doc);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_LE(doc.GetImpl().GetSharedResources().Size(), 40u);
}

}  // namespace
}  // namespace flx::SDF
