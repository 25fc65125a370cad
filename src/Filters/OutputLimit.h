#pragma once
#include <cstdint>
#include <memory>

#include "Filters/Filter.h"
#include "Filters/IFallible.h"

namespace flx::Filters {

// Passes on what a decoder delivers, and throws when that goes beyond a limit: behind a few decoders, two
// bytes can stand for more than anybody waits for. Those who read content keep what came before.
class OutputLimit final : public Filter, public IFallible {
public:
  OutputLimit(std::unique_ptr<Filter> decoder, std::uint64_t max_size)
      : Filter(std::move(decoder)), m_max_size(max_size) {}

  const char* GetName() const override { return "OutputLimit"; }
  std::uint8_t* Begin() override { return GetAttachedFilter()->Begin(); }
  std::uint64_t Size() override;
  void Consume(std::uint64_t size) override;
  std::uint64_t Count() const override { return GetAttachedFilter()->Count(); }
  std::uint64_t SetCount(std::uint64_t count) override { return GetAttachedFilter()->SetCount(count); }
  void Flush() override {}
  bool IsInputFilter() const override { return true; }
  std::uint64_t Process() override { return Size(); }
  bool HasFailed() const override { return m_is_exceeded; }

  void SetMaxSize(std::uint64_t max_size) { m_max_size = max_size; }

private:
  std::uint64_t m_max_size, m_passed = 0;
  bool m_is_exceeded = false;
};

}  // namespace flx::Filters
