#pragma once
#include <memory>

#include "PDF/Image/Convert/ImageConverter.h"

namespace flx::PDF {

// Delivers colours without alpha: by a table, in rows, or one by one where a row can't say what they are.
class OpaqueConverter : public ImageConverter {
protected:
  OpaqueConverter(const char* class_name, ImageSource source, PixelColor target, bool allow_short_decode);

  std::uint64_t FillBuffer() override;

private:
  void MakeDecodeTable();

  PixelColor m_target;
  // As many pixels as the buffer has room for.
  std::vector<std::uint8_t> m_input;
  // What /Decode makes of each byte of each component; empty when that is the byte itself.
  std::vector<std::uint8_t> m_decode_table;
  std::unique_ptr<PixelConverter> m_pixel_converter;
};

}  // namespace flx::PDF
