/*
 * Lets the image tests import a file held in memory, read back its decoded samples or its error
 * message, and build binary files number by number.
 */
#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Image/Image.h"

namespace flx::Img {

using Filters::ByteVector;

inline std::unique_ptr<Image> Import(ByteVector file) {
  return Image::Create(Filters::Source(std::move(file), 64));
}

inline ByteVector Samples(const Image& image) { return Filters::ReadAll(*image.GetImageData()); }

// What the import throws; empty when it works.
inline std::string ImportError(ByteVector file) {
  try {
    // The image is dropped, so a null result for an unknown format also gives an empty message.
    Import(std::move(file));
    return {};
  } catch (const Common::Exception& e) {
    return e.GetMessage();
  }
}

inline void Append(ByteVector& bytes, std::string_view text) {
  bytes.insert(bytes.end(), text.begin(), text.end());
}

// Numbers of 2 or 4 bytes.
inline void AppendLittle(ByteVector& bytes, std::uint32_t number, int size) {
  // Lowest byte first: 0x1234 in 2 bytes is 34 12, and 12 34 in AppendBig.
  for (int i = 0; i < size; ++i) bytes.push_back(static_cast<std::uint8_t>(number >> (8 * i)));
}
inline void AppendBig(ByteVector& bytes, std::uint32_t number, int size) {
  for (int i = size; i-- > 0;) bytes.push_back(static_cast<std::uint8_t>(number >> (8 * i)));
}

}  // namespace flx::Img
