#pragma once
#include <memory>
#include <string>
#include <string_view>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "PDF/Image/ImageSource.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {

using Filters::ByteVector;

// An image whose parts are given as PDF text; the empty ones are missing. It reads its samples in windows of
// three bytes.
struct SmallImage {
  const char* name;
  int width, height, bits;
  std::string_view color_space;
  ByteVector data;
  std::string_view decode{}, mask{};
  bool is_mask = false;

  // Valid as long as the document.
  ImageSource Open(SmallDoc& doc) const {
    const auto get = [&](int obj_num, std::string_view text) {
      return text.empty() ? nullptr : doc.GetObj(obj_num);
    };
    if (!color_space.empty()) doc.Add(2, color_space);
    if (!decode.empty()) doc.Add(3, decode);
    if (!mask.empty()) doc.Add(4, mask);
    // One colorant in full is what the function says, none is white.
    doc.AddStream(5, "/FunctionType 4 /Domain [0 1] /Range [0 1 0 1 0 1]",
                  "{dup 0.5 mul 1 exch sub exch 1 exch sub dup}");
    doc.AddStream(6, "/FunctionType 4 /Domain [0 1 0 1 0 1 0 1 0 1] /Range [0 1 0 1 0 1]", "{pop pop}");
    return {width,
            height,
            bits,
            is_mask,
            ColorSpace(get(2, color_space)),
            get(3, decode),
            Filters::Source(data, 3),
            get(4, mask)};
  }
};

// What the converter delivers for the image, or the message that it throws.
template <class Converter, class... Arguments>
ByteVector Convert(const SmallImage& image, Arguments... arguments) {
  SmallDoc doc;
  Converter converter(image.Open(doc), arguments...);
  return Filters::ReadAll(converter);
}

template <class Converter>
std::string ConvertError(const SmallImage& image) {
  try {
    Convert<Converter>(image);
    return {};
  } catch (const Common::Exception& e) {
    return e.GetFunction() + ": " + e.GetMessage();
  }
}

}  // namespace flx::PDF
