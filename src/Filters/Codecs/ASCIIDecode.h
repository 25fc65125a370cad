#pragma once
#include <memory>

#include "Filters/CodecFilter.h"

// Decoders of binary data written as text. Whatever isn't such text ends the data.
namespace flx::Filters {

class ASCII85Decode final : public CodecFilter<FilterReader> {
public:
  explicit ASCII85Decode(std::unique_ptr<Filter> attached);

  const char* GetName() const override { return "ASCII85Decode"; }
  std::uint64_t Process() override;

private:
  int GetCharacter();

  bool m_finished = false;
};

class ASCIIHexDecode final : public CodecFilter<FilterReader> {
public:
  explicit ASCIIHexDecode(std::unique_ptr<Filter> attached);

  const char* GetName() const override { return "ASCIIHexDecode"; }
  std::uint64_t Process() override;

private:
  int GetDigit();

  bool m_finished = false;
};

}  // namespace flx::Filters
