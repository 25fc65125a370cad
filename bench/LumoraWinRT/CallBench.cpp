/*
 * Measures single calls on folivex objects: one that returns a plain value, one that returns an
 * object, one that takes an object and one that fails. Each benchmark fetches its page or object
 * from a two-page document before the loop, so only the call itself is timed.
 */
#include <benchmark/benchmark.h>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/TestCalls.h"

namespace folivex {
namespace {

void BM_Call(benchmark::State& state) {
  const Ref<SDF::Obj> obj = PDF::PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  for (auto _ : state) benchmark::DoNotOptimize(obj->IsArray());
}
BENCHMARK(BM_Call);

void BM_CallThatReturnsAnObject(benchmark::State& state) {
  const Ref<PDF::Page> page = PDF::PDFDoc::New(GetTwoPages())->GetPage(1);
  for (auto _ : state) benchmark::DoNotOptimize(page->GetSDFObj());
}
BENCHMARK(BM_CallThatReturnsAnObject);

void BM_CallWithAnObject(benchmark::State& state) {
  const Ref<SDF::Obj> obj = PDF::PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  for (auto _ : state) benchmark::DoNotOptimize(PDF::Page::New(obj));
}
BENCHMARK(BM_CallWithAnObject);

void BM_Failure(benchmark::State& state) {
  const Ref<SDF::Obj> obj = PDF::PDFDoc::New(GetTwoPages())->GetPage(1)->GetSDFObj();
  // A page is a dictionary and no number, so this call fails in each round.
  for (auto _ : state) benchmark::DoNotOptimize(GetFailure([&] { obj->GetNumber(); }));
}
BENCHMARK(BM_Failure);

}  // namespace
}  // namespace folivex
