#pragma once
#include "BitmapCache/CachedBitmap.h"

namespace flx::Common {

// The compressed form is a tag of four bytes and one bare LZ4 block.
class LZ4Compressor final : public BitmapCompressor {
public:
  void Compress(CachedBitmap& bitmap) const override;
  bool Decompress(CachedBitmap& bitmap) const override;
};

}  // namespace flx::Common
