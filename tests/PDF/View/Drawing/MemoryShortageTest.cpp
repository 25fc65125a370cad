/*
 * Replaces the global operator new with one that can fail on demand, then renders a page over and
 * over, each time letting one more allocation succeed. The callbacks in Passes arm the counter
 * when a pass begins and disarm it when the pass ends. The loop stops at the first pass that gets
 * through without a failure.
 */
#include <atomic>
#include <cstdlib>
#include <new>

#include "PDF/View/ShownDoc.h"

namespace {

// How many allocations still succeed before one fails; below 0 all do.
std::atomic<long> s_allocations_left = -1;

void* Allocate(std::size_t size) {
  // With 2 left, two allocations succeed and the third gets the old value 0 and fails. The counter
  // is then negative, so just one allocation fails per pass. While it is negative it isn't counted
  // down further.
  if (s_allocations_left.load(std::memory_order_relaxed) >= 0 && s_allocations_left.fetch_sub(1) == 0)
    return nullptr;
  // malloc may return null for a size of 0, which would look like a shortage.
  return std::malloc(size ? size : 1);
}

}  // namespace

// Of the whole test program.
[[gnu::noinline]] void* operator new(std::size_t size) {
  if (void* const memory = Allocate(size)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
  return Allocate(size);
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

namespace flx::PDF {
namespace {

// What a view reports of its passes.
struct Passes {
  explicit Passes(PDFViewImpl& view) {
    view.SetRenderBeginProc(
        [](void* self) { s_allocations_left = static_cast<Passes*>(self)->successes_before_failure; }, this);
    view.SetRenderFinishProc(
        [](void* self, bool cancelled) {
          auto& passes = *static_cast<Passes*>(self);
          // Disarms the counter and reads it in one step. A negative value means that the failing
          // allocation was reached.
          passes.has_failed = s_allocations_left.exchange(-1) < 0;
          passes.is_cancelled = cancelled;
          ++passes.count;
        },
        this);
    view.SetRenderErrorProc([](const char*, void* self) { ++static_cast<Passes*>(self)->errors; }, this);
  }

  long successes_before_failure = 0;
  bool has_failed = false, is_cancelled = false;
  int count = 0, errors = 0;
};

TEST(MemoryShortageThreads, NeverPassesForAFinishedPicture) {
  ShownDoc shown(1, [](int) { return "/Annots [<< /Subtype /Link /Rect [10 10 50 50] /Border [0 0 2] >>]"; });
  const Picture expected = shown.GetPicture();
  Passes passes(shown.view);
  int rounds = 0;
  do {
    {
      // So that its display list is built anew.
      const DocLock lock = shown.view.LockDoc();
      shown.doc.GetPage(1).GetSDFObj()->PutNumber("Round", rounds);
    }
    passes.errors = 0;
    shown.view.Update(true);
    const Picture picture = shown.GetPicture();
    ASSERT_EQ(passes.count, ++rounds);
    // A cancelled pass must have reported an error. One that reports neither must look exactly as
    // it does with enough memory.
    if (passes.is_cancelled) {
      EXPECT_GT(passes.errors, 0) << rounds;
    } else if (passes.errors == 0) {
      ASSERT_TRUE(LookAlike(picture, expected)) << rounds;
    }
    ++passes.successes_before_failure;
  } while (passes.has_failed);
  // Guards against a loop that ends early because the counter never took effect.
  EXPECT_GT(rounds, 10);
  EXPECT_FALSE(passes.is_cancelled);
}

}  // namespace
}  // namespace flx::PDF
