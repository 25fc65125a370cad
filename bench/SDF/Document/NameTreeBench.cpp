/*
 * Times number trees in two shapes: one flat array of 50,000 entries that is only searched, and a
 * tree that grows by 100,000 insertions and is then searched for every key.
 */
#include "SDF/Document/NameTree.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <random>
#include <vector>

#include "SDF/SDFDoc.h"

namespace {

using namespace flx::SDF;

// Links are resolved one by one. Some writers put all destinations into one node.
void LookUpInOneLeaf(benchmark::State& state) {
  constexpr int count = 50000;
  SDFDoc doc;
  Obj* const root = doc.CreateIndirectDict();
  Obj* const nums = root->PutArray(e_Nums);
  // The array alternates keys and values, with the keys ascending, as a number tree requires.
  for (int i = 0; i < count; ++i) {
    nums->PushBackNumber(i);
    nums->PushBackNumber(i);
  }
  const NumberTree tree(root);
  for (auto _ : state) {
    for (int i = 0; i < count; ++i) benchmark::DoNotOptimize(tree.Find(i).HasNext());
  }
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(LookUpInOneLeaf)->Unit(benchmark::kMillisecond);

void PutAndLookUp(benchmark::State& state) {
  std::vector<int> keys(100000);
  for (std::size_t i = 0; i < keys.size(); ++i) keys[i] = static_cast<int>(i);
  // The fixed seed gives the same shuffled order in each run, so results can be compared.
  std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
  for (auto _ : state) {
    SDFDoc doc;
    NumberTree tree(doc.CreateIndirectDict());
    // The tree starts empty in each iteration, so building it is part of the time.
    for (const int key : keys) tree.Put(key, new Number(key));
    for (const int key : keys) benchmark::DoNotOptimize(tree.Find(key).HasNext());
  }
  state.SetItemsProcessed(state.iterations() * static_cast<int>(keys.size()));
}
BENCHMARK(PutAndLookUp)->Unit(benchmark::kMillisecond);

}  // namespace
