#include "PDF/Image/Convert/Image2RGB.h"

namespace flx::PDF {

std::uint64_t Image2Gray::Process() {
  const std::uint64_t size = Image2RGB::Process();
  if (size % 3 != 0) return 0;
  for (std::uint64_t i = 0; i < size / 3; ++i) mp_buf_begin[i] = mp_buf_begin[3 * i];
  return size / 3;
}

}  // namespace flx::PDF
