#pragma once
#include <map>
#include <utility>

#include "LumoraWinRT/View/Engine/BitmapPool.h"
#include "LumoraWinRT/View/Tree/FlipItems.h"
#include "LumoraWinRT/View/Tree/TallWindow.h"
#include "Platform/Xaml/Image.h"

namespace folivex::Internal {

// The drawn pages: an image for each tile. The engine keeps books on those that are live, and never sends one
// twice unasked, so they go only when it says so or is told. Retired ones stay in sight until a sweep, when
// others have taken their place.
class TileLayer {
public:
  TileLayer(const ViewContext& context, BitmapPool& pool, FlipItems& items, const ContentTree& tree,
            const TallWindow& window);

  // Takes the place of an earlier one of the same key and id.
  void Place(flx::PDF::Tile tile);
  // What the engine has removed: single tiles only retire. Calls nobody back.
  void Remove(int key, flx::PDF::TileId id);
  void RemoveAll() { Remove(flx::PDF::s_all_grids, flx::PDF::s_all_tiles); }

  // --- TileRetirement.cpp

  // After the window of a tall document has moved. Those of other viewers stay where they are.
  void ShiftBy(double vertical);
  // All live tiles of the spread, or in the continuous modes simply all.
  void Retire(int key);
  // Magnifies the retired ones about the canvas's corner, moves them, and brings them to the front.
  void RescaleRetired(double factor, double dx, double dy);
  void Sweep();

private:
  using TileName = std::pair<int, flx::PDF::TileId>;
  struct Entry {
    Ref<Xaml::ImageImpl> image;
    Ref<Xaml::CanvasImpl> layer;
  };
  using Entries = std::map<TileName, Entry>;

  void Drop(const Entry& entry);
  void RetireEntry(Entries::iterator place);

  const ViewContext& m_context;
  BitmapPool& m_pool;
  FlipItems& m_items;
  const ContentTree& m_tree;
  const TallWindow& m_window;
  Entries m_live, m_retired;
};

}  // namespace folivex::Internal
