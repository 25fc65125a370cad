#pragma once
#include <cstdint>
#include <span>
#include <string_view>

#include <folivex/Runtime/Object.h>

// What tests and benchmarks of the library share.
namespace folivex {

// The code that a call fails with, or S_OK.
template <class F>
HResult GetFailure(F call) {
  try {
    call();
    return S_OK;
  } catch (const Exception& failure) {
    return failure.GetHResult();
  }
}

// A document of two pages, whose cross-reference table the kit rebuilds.
inline std::span<const std::uint8_t> GetTwoPages() {
  static constexpr std::string_view file =
      "%PDF-1.7\n"
      "1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
      "2 0 obj <</Type /Pages /Count 2 /Kids [3 0 R 4 0 R]>> endobj\n"
      "3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 200 100]>> endobj\n"
      "4 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 100] /Rotate 90>> endobj\n"
      "trailer <</Root 1 0 R /Size 5>>\n";
  return {reinterpret_cast<const std::uint8_t*>(file.data()), file.size()};
}

}  // namespace folivex
