#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// Leptonica's classifier.
struct JbClasser;

namespace flx::Filters {

// Codes scanned pages as symbols that they share (ITU-T T.88), in the form that PDF embeds. It is lossy:
// marks that look alike become one symbol, and so a 6 may become an 8.
class JBIG2Encoder {
public:
  // The size is that of the largest page. Marks count as alike from this correlation on, of 0.4 to 0.98.
  JBIG2Encoder(int max_width, int max_height, float threshold);

  // Rows of bytes in which black is 0. Rows that are missing are white.
  void AddPage(std::span<const std::uint8_t> rows, int width, int height);

  struct Result {
    // For /JBIG2Globals.
    std::vector<std::uint8_t> globals;
    std::vector<std::vector<std::uint8_t>> pages;
  };
  Result Encode() const;

private:
  struct ClasserDeleter {
    void operator()(JbClasser* classer) const;
  };
  struct Page {
    int width, height;
    // Its marks, among all that the classifier has seen.
    int first_mark, end_mark;
  };

  std::unique_ptr<JbClasser, ClasserDeleter> mp_classer;
  std::vector<Page> m_pages;
};

// Codes one page without loss. Rows as above.
std::vector<std::uint8_t> EncodeLosslessJBIG2(std::span<const std::uint8_t> rows, int width, int height);

}  // namespace flx::Filters
