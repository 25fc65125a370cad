#pragma once
#include <cstdint>
#include <list>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Memory/ZeroedArray.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// The tiles that an engine has drawn in this job: a hatch fills thousands of shapes.
class TileCache {
public:
  // All that a tile's pixels depend on.
  struct Key {
    bool operator==(const Key& other) const;

    const SDF::Obj* pattern = nullptr;
    int width = 0, height = 0, pix_bytes = 0;
    // Of an uncoloured pattern.
    ColorSpace space;
    ColorPt color;
    // A form's pattern inherits the state that the form is drawn in. The form's place tells its uses apart.
    Common::Matrix2D form_space;
  };
  struct Tile {
    explicit Tile(const Key& tile_key);
    Surface GetSurface();

    Key key;
    std::uint64_t size;
    ZeroedArray<std::uint8_t> pixels;
  };

  Tile* Find(const Key& key);
  // Older tiles make room; this one stays, however large.
  Tile& Add(Tile tile);

private:
  // The one used last comes first.
  std::list<Tile> m_tiles;
  std::uint64_t m_bytes = 0;
};

}  // namespace flx::PDF
