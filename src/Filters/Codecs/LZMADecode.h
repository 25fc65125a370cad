#pragma once
#include <memory>

#include "Filters/Filter.h"

namespace flx::Filters {

// Decodes LZMA data that start with their five property bytes and have no size field. They may end with or
// without an end marker. Damaged data throw.
class LZMADecode final : public BufFilter {
public:
  explicit LZMADecode(std::unique_ptr<Filter> attached);
  ~LZMADecode() override;

  const char* GetName() const override { return "LZMADecode"; }
  std::uint64_t Process() override;
  void Flush() override {}

private:
  struct Decoder;

  std::unique_ptr<Decoder> mp_decoder;  // Null until the first bytes are read.
  bool m_finished = false;
};

}  // namespace flx::Filters
