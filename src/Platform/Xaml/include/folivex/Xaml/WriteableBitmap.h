#pragma once
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include <folivex/Runtime/Activation.h>

namespace folivex::Xaml {

// Pixels of blue, green, red and alpha, premultiplied, in rows without padding. It may be made and filled on
// any thread; once an Image shows it, it belongs to the UI thread.
class WriteableBitmap : public virtual Object {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Xaml.WriteableBitmap";
    virtual Ref<WriteableBitmap> New(int width, int height) = 0;
    virtual Ref<WriteableBitmap> New(int width, int height, std::vector<std::uint8_t> pixels) = 0;
  };
  // Transparent.
  static Ref<WriteableBitmap> New(int width, int height) { return Factory<Statics>().New(width, height); }
  // Takes width * height * 4 bytes over, without a copy.
  static Ref<WriteableBitmap> New(int width, int height, std::vector<std::uint8_t> pixels) {
    return Factory<Statics>().New(width, height, std::move(pixels));
  }

  virtual int GetPixelWidth() = 0;
  virtual int GetPixelHeight() = 0;
  // Call Invalidate after writing to them.
  virtual std::span<std::uint8_t> GetPixels() = 0;
  // Moves the bytes out. Until others are set, the bitmap is transparent and has no pixels.
  virtual std::vector<std::uint8_t> TakePixels() = 0;
  virtual void SetPixels(std::vector<std::uint8_t> pixels) = 0;
  // Shows what was written.
  virtual void Invalidate() = 0;
};

}  // namespace folivex::Xaml
