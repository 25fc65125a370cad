#pragma once
#include <memory>

#include "Filters/Cancellable.h"
#include "Filters/Filter.h"
#include "Filters/Raster/IRasterDecoder.h"

namespace flx::Filters {

// Decodes a JPEG image row by row. Throws when the data are no such image; where they end early, the missing
// part of the picture is gray.
class DCTDecode final : public BufFilter, public IRasterDecoder, public Cancellable {
public:
  // The transform tells whether an image without an Adobe marker holds YCbCr or YCCK (1) or RGB or CMYK (0);
  // negative when unknown. What is delivered is gray, RGB or CMYK.
  // A height, if it is known, serves for an image whose header has none that can be used.
  explicit DCTDecode(std::unique_ptr<Filter> attached, int color_transform = -1, int height = 0);
  ~DCTDecode() override;

  const char* GetName() const override { return "DCTDecode"; }
  std::uint64_t Process() override;
  void Flush() override {}
  Layout GetLayout() override;
  int Reduce(int halvings) override;

private:
  struct Decoder;

  void ReadHeader();
  void Initialize();
  template <class Call>
  void Run(const char* function, Call&& call);

  std::unique_ptr<Decoder> mp_decoder;
  int m_color_transform;
  int m_height;
  bool m_has_header = false;
  bool m_initialized = false;
  bool m_finished = false;
};

}  // namespace flx::Filters
