#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "Filters/Cancellable.h"
#include "Filters/Filter.h"
#include "Filters/IFallible.h"

namespace flx::Filters {

// Decodes a page of ITU-T T.88 data as one block: rows of bytes in which black is 0.
class JBIG2Decode : public BufFilter, public Cancellable, public IFallible {
public:
  // JBIG2Globals holds segments that pages share; it may be null. The size is the image's.
  JBIG2Decode(std::unique_ptr<Filter> attached, std::unique_ptr<Filter> JBIG2Globals, std::uint32_t width,
              std::uint32_t height);
  ~JBIG2Decode() override;

  const char* GetName() const override { return "JBIG2Decode"; }
  void Flush() override {}
  std::uint64_t Process() override;
  bool HasFailed() const override { return m_has_failed; }

private:
  bool DecodePage(std::span<const std::uint8_t> data);

  std::unique_ptr<Filter> m_globals;
  bool m_decoded = false, m_has_failed = false;
  std::uint32_t m_width;
  std::uint32_t m_height;
};

}  // namespace flx::Filters
