/*
 * Checks the arithmetic behind tiled drawing, without a document or any rendering. TileGrid
 * numbers the tiles of a canvas row by row from 0, TileBudget derives the tile size and the counts
 * from the view and the memory, and the prefetch functions choose which tiles and spreads to draw
 * ahead. TileStore then tracks what was delivered under a grid's key and reports what it drops
 * through the remove callback, which the fixture writes down as text.
 */
#include "PDF/View/Tiles/TileGrid.h"

#include <climits>
#include <string>

#include <gtest/gtest.h>

#include "PDF/View/Tiles/TilePrefetch.h"
#include "PDF/View/Tiles/TileStore.h"

namespace flx::PDF {
namespace {

using Ids = std::vector<TileId>;

TEST(TileGrid, CutsTheCanvas) {
  EXPECT_EQ((TileGrid{1000, 3000, 500}.GetTileCount()), 12);
  // Two columns of 500 fit, so tile 5 is in column 1 of row 2.
  EXPECT_EQ((TileGrid{1000, 3000, 500}.GetTileRect(5)), (IntBox{500, 1000, 1000, 1500}));
  // Tiles at the right and bottom edges are cut to the canvas, here to 100 by 100.
  EXPECT_EQ((TileGrid{1100, 600, 500}.GetTileRect(5)), (IntBox{1000, 500, 1100, 600}));

  // Ids need more than 32 bits here: 2147484 tiles a side make over 4e12. A rectangle beyond the
  // canvas gives the nearest tile, the last one.
  const TileGrid largest = {INT_MAX, INT_MAX, 1000};
  const Ids corner = largest.GetTilesInRect(Rect(1e12, 1e12, 1e13, 1e13));
  EXPECT_EQ(corner, Ids{largest.GetTileCount() - 1});
  EXPECT_EQ(largest.GetCover(corner), (IntBox{2147483000, 2147483000, INT_MAX, INT_MAX}));
}

// Tiles 0 to 8 form three rows of three. A right edge at exactly 100 already takes in the next
// column, while 99 stays in the first row. Parts outside the canvas are moved to its nearest
// tiles.
TEST(TileGrid, FindsTheTilesUnderARectangle) {
  const struct {
    const char* name;
    Rect rect;
    Ids ids;
  } cases[] = {
      {"inside one", {110, 110, 190, 190}, {4}},
      {"across four", {150, 50, 250, 150}, {1, 2, 4, 5}},
      {"up to an edge", {0, 0, 100, 99}, {0, 1}},
      {"before the canvas", {-500, -500, -400, 150}, {0, 3}},
      {"beyond the canvas", {250, 150, 900, 900}, {5, 8}},
  };
  for (const auto& c : cases) EXPECT_EQ((TileGrid{300, 300, 100}.GetTilesInRect(c.rect)), c.ids) << c.name;
}

// The gap is what the box around the given tiles holds besides them, if that forms a rectangle.
// Tiles 2, 5, 6, 7 and 8 leave out 0, 1, 3 and 4, a square of 200; the two corners leave out seven
// tiles that form none.
TEST(TileGrid, FindsTheRectangleThatAJobCanSkip) {
  const struct {
    const char* name;
    Ids ids;
    std::optional<IntBox> gap;
  } cases[] = {
      {"a full row", {3, 4, 5}, std::nullopt},
      {"after a diagonal scroll", {2, 5, 6, 7, 8}, IntBox{0, 0, 200, 200}},
      {"a ring", {0, 1, 2, 3, 5, 6, 7, 8}, IntBox{100, 100, 200, 200}},
      {"two corners", {0, 8}, std::nullopt},
  };
  for (const auto& c : cases) EXPECT_EQ((TileGrid{300, 300, 100}.FindGap(c.ids)), c.gap) << c.name;
}

// Tiles are half as wide as the view, rounded up. A view of 1000 by 800 touches up to 3 by 3 tiles
// of 500. Each takes 1000000 bytes, so 96 MiB hold 100, but 8 MiB hold just 8, which is raised to
// the 9 of a view. Tiny tiles stop at 4096. Page by page, a view's 9 tiles are set aside from the
// 100, leaving 91, though never less than one view.
TEST(TileBudget, FollowsTheViewAndTheBytes) {
  const struct {
    int width, height;
    double mebibytes;
    int tile_size;
    std::int64_t per_view, budget, max_tiles, page_by_page;
  } cases[] = {
      {1000, 800, 8, 500, 9, 9, 14, 9},    {1000, 800, 96, 500, 9, 100, 105, 91},
      {801, 1000, 0, 401, 12, 12, 18, 12}, {100000, 100, 96, 50000, 6, 6, 10, 6},
      {2, 2, 96, 1, 9, 4096, 4101, 4087},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.width << 'x' << c.height << ", " << c.mebibytes);
    const TileBudget budget = TileBudget::Compute(c.width, c.height, c.mebibytes * 1024 * 1024);
    EXPECT_EQ(budget.tile_size, c.tile_size);
    EXPECT_EQ(budget.tiles_per_view, c.per_view);
    EXPECT_EQ(budget.max_tiles, c.max_tiles);
    EXPECT_EQ(budget.GetPrefetchCount(true), c.budget);
    EXPECT_EQ(budget.GetPrefetchCount(false), c.page_by_page);
  }
}

TEST(TilePrefetch, GrowsDownwardsAtTheTopOfANarrowCanvas) {
  // The view is as wide as the canvas and at its top, so it can grow only downwards. Nine tiles of
  // 500 by 500 fill a width of 1000 down to 2250, where the second cell ends.
  const PrefetchState state = ComputePrefetch({1000, 3000, 500}, Rect(0, 0, 1000, 800), 9);
  ASSERT_EQ(state.cells.size(), 2u);
  EXPECT_TRUE(state.cells[0].rect.IsEqual(Rect(0, 800, 1000, 1600)));
  EXPECT_TRUE(state.cells[1].rect.IsEqual(Rect(0, 1600, 1000, 2250)));
  EXPECT_EQ(state.cells[0].tiles, (Ids{4, 5, 6, 7}));
  EXPECT_EQ(state.cells[1].tiles, Ids{8});
  // The farthest tiles come first and the visible ones last.
  EXPECT_EQ(state.tiles, (Ids{8, 6, 7, 4, 5, 0, 1, 2, 3}));
}

TEST(TilePrefetch, StaysWithinTheCountAndTheCanvas) {
  const struct {
    const char* name;
    TileGrid grid;
    Rect visible;
    std::int64_t count;
    IntBox cover;
  } cases[] = {
      {"no more than is visible", {1000, 1000, 100}, {10, 10, 190, 190}, 4, {0, 0, 200, 200}},
      {"on every side", {900, 900, 100}, {401, 401, 499, 499}, 9, {300, 300, 600, 600}},
      {"along a flat canvas", {900, 100, 100}, {801, 0, 899, 100}, 4, {500, 0, 900, 100}},
      {"all of a small canvas", {300, 200, 100}, {0, 0, 150, 150}, 99, {0, 0, 300, 200}},
  };
  for (const auto& c : cases) {
    const PrefetchState state = ComputePrefetch(c.grid, c.visible, c.count);
    EXPECT_EQ(c.grid.GetCover(state.tiles), c.cover) << c.name;
    // The cover is just a box around the tiles, so the count is needed to show that none is
    // missing or extra.
    EXPECT_EQ(std::ssize(state.tiles), std::min(c.count, c.grid.GetTileCount())) << c.name;
  }
}

TEST(TilePrefetch, TakesTurnsBetweenLaterAndEarlierSpreads) {
  const TileBudget ample = {.tiles_per_view = 9, .max_tiles = 105};
  const TileBudget tight = {.tiles_per_view = 9, .max_tiles = 27};
  // Spreads go by their last page. From 4, the later 6 comes before the earlier 2; then 8 and 10
  // follow, as nothing is left before 2.
  EXPECT_EQ(GetSpreadsToPrefetch(4, 10, 2, ample), (std::vector{6, 2, 8, 10}));
  // 27 tiles are enough for three views of 9, the current spread and two more.
  EXPECT_EQ(GetSpreadsToPrefetch(4, 10, 2, tight), (std::vector{6, 2}));
  EXPECT_EQ(GetSpreadsToPrefetch(3, 3, 1, ample), (std::vector{2, 1}));
  EXPECT_TRUE(GetSpreadsToPrefetch(1, 1, 1, ample).empty());
}

// The store works on a canvas of four tiles, 0 to 3. The text and the callbacks are declared
// before the store, so they outlive it.
class TileStoreTest : public testing::Test {
protected:
  void Fill(int key, const Ids& ids) {
    store.SetGridIfChanged(key, canvas);
    for (const TileId id : ids) store.MarkDelivered(key, id, TileState::e_ready);
  }
  static void Note(void* text, int key, TileId id, int) {
    *static_cast<std::string*>(text) += std::to_string(key) + ':' + std::to_string(id) + ' ';
  }

  TileCanvas canvas = {{200, 200, 100}};
  std::string removed;
  TileCallbacks callbacks = {.remove = Note, .data = &removed};
  TileStore store{callbacks};
};

TEST_F(TileStoreTest, EvictsTheLeastRecentlyUsed) {
  Fill(0, {0, 1, 2, 3});
  // Tile 7 isn't in the grid and is ignored. The order of use becomes 2, 3, 1, 0, and evicting
  // down to one tile leaves 0.
  store.Touch(0, Ids{1, 7, 0});
  store.EvictTiles(1);
  EXPECT_EQ(removed, "0:2 0:3 0:1 ");
  EXPECT_EQ(store.GetHeldTiles(0), Ids{0});
}

TEST_F(TileStoreTest, EvictsFarSpreadsWhole) {
  for (const int key : {2, 3, 4, 5, 6}) Fill(key, {0, 1});
  // Five spreads hold ten tiles. Dropping 2 and 6, the farthest from 4, leaves six, within the
  // limit of 7. A spread goes in one removal with id -1.
  EXPECT_TRUE(store.EvictFarSpreads(4, 5, 7));
  EXPECT_EQ(removed, "2:-1 6:-1 ");
  // Spreads 4 and 5 are kept even at a limit of 0, so the result is false with four tiles left.
  EXPECT_FALSE(store.EvictFarSpreads(4, 5, 0));
  EXPECT_EQ(removed, "2:-1 6:-1 3:-1 ");
  EXPECT_EQ(store.HeldTileCount(), 4);
}

TEST_F(TileStoreTest, IsCompleteOnlyWithEveryTileReady) {
  // The repeated tile counts once, and the stale tile 3 is held but still counts as missing.
  Fill(1, {0, 1, 2, 2});
  store.MarkDelivered(1, 3, TileState::e_stale);
  EXPECT_FALSE(store.IsComplete(1));
  EXPECT_EQ(store.FindMissing(1, {2, 3}), Ids{3});
  Fill(1, {3});
  EXPECT_TRUE(store.IsComplete(1));
  // Invalidated tiles stay held until they are replaced, so the count remains 4.
  store.InvalidateGrid(1);
  EXPECT_FALSE(store.IsComplete(1));
  EXPECT_EQ(store.HeldTileCount(), 4);
}

TEST_F(TileStoreTest, DropsTheTilesOfAnotherCanvas) {
  Fill(1, {0, 1});
  // The grid has the same tiles, but even a slight change of zoom makes it another canvas.
  canvas.zoom = 1.001;
  Fill(1, {2});
  EXPECT_EQ(removed, "1:-1 ");
  EXPECT_EQ(store.GetHeldTiles(1), Ids{2});
}

}  // namespace
}  // namespace flx::PDF
