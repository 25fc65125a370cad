/*
 * Takes an image from its source or its stored levels to the slices that a renderer draws.
 * RenderSlices picks the way: a record with storage is filled first, or drawn and stored in one
 * pass. Complete levels go to the renderer as a single slice if they fit the plan, and everything
 * else runs through a LevelReader and windows of rows that move down the level. A cancelled read
 * can look just like data that end early, so the flag is checked again before a record is marked
 * complete.
 */
#include "PDF/Render/PDFAGG/Slices/ImagePipeline.h"

#include <cmath>
#include <cstring>
#include <functional>

#include "Common/Memory/LargeBuffer.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "PDF/Image/Draw/ILevelFile.h"
#include "PDF/Render/PDFAGG/Slices/ImageSliceMipFilter.h"
#include "PDF/Render/PDFAGG/Slices/ImageSliceRenderer.h"
#include "PDF/Render/PDFAGG/Slices/LevelReader.h"

namespace flx::PDF::parallel_pipeline {
namespace {

bool IsSet(const std::atomic<bool>* flag) { return flag && flag->load(std::memory_order_relaxed); }

IntBox GetWholeBox(const CachedImage& image) {
  return {0, 0, static_cast<int>(image.m_width), static_cast<int>(image.m_height)};
}

// A band of rows that moves down a level.
class LevelWindow {
public:
  LevelWindow(const IntBox& area, int channels, int max_rows, Common::LargeBufferPool& pool) {
    m_level.box = {area.x1, area.y1, area.x2, area.y1};
    // Rounds up to 16 bytes: 101 pixels of 3 channels take 304 and not 303.
    m_level.stride = (std::ptrdiff_t{area.Width()} * channels + 15) & ~15;
    m_level.data = mp_rows = pool.Acquire(m_level.stride * std::min(max_rows, area.Height())).data();
  }

  const SliceLevel& Get() const { return m_level; }
  int End() const { return m_level.box.y2; }
  // The caller must stay within max_rows and fill the row only afterwards, since this clears its
  // last 16 bytes.
  std::uint8_t* Append() {
    std::uint8_t* const row = mp_rows + (m_level.box.y2++ - m_level.box.y1) * m_level.stride;
    // The padding may go to a file, and the memory has held other images.
    std::memset(row + m_level.stride - 16, 0, 16);
    return row;
  }

  void DropRowsBefore(int y) {
    if (y <= m_level.box.y1) return;
    // The row is found through the old top, so box.y1 may change only after the move. The ranges
    // can overlap, hence memmove.
    std::memmove(mp_rows, m_level.Row(y), (End() - y) * m_level.stride);
    m_level.box.y1 = y;
  }

  // Adds the rows that the finer level has both halves of, and at its end the rest.
  void Follow(const SliceLevel& finer, int channels, bool is_at_end) {
    // If the coarse rows end at 3 and the finer ones at 9, rows 6 and 7 make coarse row 3, while
    // row 8 waits for row 9. At the level's end, row 8 is halved with itself. The 64 bits keep the
    // doubled row number from overflowing.
    for (std::int64_t y = 2 * std::int64_t{End()}; y + (is_at_end ? 0 : 1) < finer.box.y2; y += 2) {
      const auto upper = static_cast<int>(y), lower = std::min(upper + 1, finer.box.y2 - 1);
      HalveRows(finer.Row(upper), finer.Row(lower), finer.box.Width(), channels, Append());
    }
  }

private:
  SliceLevel m_level;
  std::uint8_t* mp_rows;
};

// What lies below the rows that are there stays unpainted.
double FindBottom(int valid_rows, const SlicePlan& plan) {
  // Turns rows of the image into rows of the level: 100 valid rows at a reduction of 2 end at 25.
  // If no row is missing there is no lower limit, so the image's edge is not cut off.
  return valid_rows >= plan.source.y2 ? SliceScratch::s_unbounded : std::ldexp(valid_rows, -plan.reduction.y);
}

// False unless the record holds the plan's levels just as the renderer reads them.
bool RenderStoredLevels(const CachedImage& image, const SlicePlan& plan, ImageSliceRenderer& renderer) {
  if (plan.reduction.x != plan.reduction.y) return false;
  SliceScratch slice;
  for (int i = 0; i < (plan.HasCoarserLevel() ? 2 : 1); ++i) {
    const CachedImage::LevelView view = image.GetLevel(plan.reduction.x + i, 0, image.m_valid_rows, {});
    // Nothing has been drawn yet, so the caller can still take the way through a LevelReader.
    if (!view.data || view.depth != 8) return false;
    slice.levels[i] = {{0, 0, static_cast<int>(view.width), static_cast<int>(view.row_count)},
                       view.data,
                       static_cast<std::ptrdiff_t>(view.stride)};
  }
  slice.bottom = FindBottom(static_cast<int>(image.m_valid_rows), plan);
  renderer.RenderSlice(slice);
  return true;
}

// Gets the rows that are new in each slice, with their offset in the level.
using RowsFunction = std::function<void(std::uint64_t offset, std::span<const std::uint8_t> rows)>;

void RenderThroughWindows(LevelReader& reader, int channels, const SlicePlan& plan,
                          ImageSliceRenderer& renderer, Common::LargeBufferPool& pool,
                          const RowsFunction& on_rows = nullptr) {
  constexpr int overlap = 2 * SlicePlan::s_margin;
  const IntBox area = plan.reduction.Apply(plan.source);
  const int max_rows = plan.rows_per_slice + overlap;
  LevelWindow window(area, channels, max_rows, pool);
  std::optional<LevelWindow> coarser;
  // Half the rows and two more, because a window can start on an odd row: rows 7 to 15 need coarse
  // rows 3 to 7, which are five where half of nine gives four.
  if (plan.HasCoarserLevel()) coarser.emplace(Reduction{1, 1}.Apply(area), channels, max_rows / 2 + 2, pool);

  SliceScratch slice;
  for (bool is_at_end = false; !is_at_end; slice.top = slice.bottom) {
    const int first_new = window.End();
    for (int i = 0; i < plan.rows_per_slice && !is_at_end; ++i) {
      const std::uint8_t* const row = reader.Next();
      if (row) std::memcpy(window.Append(), row, reader.GetRowSize());
      // Missing data and the last row of the area both end the loop. Even if no row was new, one
      // last slice follows for the rows that were kept back.
      is_at_end = !row || window.End() == area.y2;
    }
    if (window.Get().box.IsEmpty()) return;
    const SliceLevel& level = slice.levels[0] = window.Get();
    if (on_rows) on_rows(first_new * level.stride, {level.Row(first_new), level.Row(window.End())});
    if (coarser) {
      coarser->Follow(window.Get(), channels, is_at_end);
      slice.levels[1] = coarser->Get();
    }
    // Sampling near the bottom needs rows below it, so the last margin waits for the next slice.
    // Were the margin 4, a window that ends at 64 would be painted to 60 and kept from 56, which
    // leaves 4 rows above the next slice's top.
    slice.bottom = is_at_end ? FindBottom(reader.GetValidRows(), plan) : window.End() - SlicePlan::s_margin;
    renderer.RenderSlice(slice);
    window.DropRowsBefore(window.End() - overlap);
    if (coarser) coarser->DropRowsBefore(window.Get().box.y1 / 2);
  }
}

// Returns how many rows there were.
std::uint32_t CopyRows(LevelReader& reader, std::uint8_t* rows, std::uint64_t stride, std::uint32_t count) {
  for (std::uint32_t y = 0; y < count; ++y) {
    const std::uint8_t* const row = reader.Next();
    if (!row) return y;
    std::memcpy(rows + y * stride, row, reader.GetRowSize());
  }
  return count;
}

bool StoreRows(LevelReader& reader, const CachedImage& image, const CachedImage::LevelView& view) {
  if (!image.mp_level_file) {
    CopyRows(reader, view.data, view.stride, view.row_count);
    return true;
  }
  const auto band_rows = static_cast<std::uint32_t>(
      std::min<std::uint64_t>(ILevelFile::s_band_size / view.stride + 1, view.row_count));
  std::vector<std::uint8_t> band(band_rows * view.stride);
  const std::uint64_t start = image.GetMipLevelsSize(view.level, 0);
  for (std::uint32_t y = 0; y < view.row_count; y += band_rows) {
    const std::uint32_t count =
        CopyRows(reader, band.data(), view.stride, std::min(band_rows, view.row_count - y));
    if (!image.mp_level_file->Write(start + y * view.stride, {band.data(), count * view.stride}))
      return false;
    // A short band means that the data ended. What there was is written, and that counts as
    // success.
    if (count < band_rows) break;
  }
  return true;
}

void NoteFirstLevel(CachedImage& image, const LevelReader& reader) {
  image.m_valid_rows = reader.GetValidRows();
  image.SetErrorMessage(reader.GetError());
}

void SetComplete(CachedImage& image) {
  // The renderer still needs the colour space.
  const ColorSpace space = image.m_cs;
  image.ReleaseSources();
  image.m_cs = space;
}

// Whether the rows that the plan reads are just those that the record's file is to hold.
bool ReadsWholeFile(const CachedImage& image, const SlicePlan& plan) {
  const auto level = static_cast<int>(image.m_first_level);
  // The drawing's window must cover the file's one level from its first row and in full width,
  // because RenderAndStore uses offsets in the window as offsets in the file.
  return image.mp_level_file && image.m_last_level == image.m_first_level && plan.reduction.x == level &&
         plan.reduction.y == level && plan.source == GetWholeBox(image) &&
         image.GetLevel(level, 0, 0, {}).depth == 8;
}

// One pass over the pixels serves the drawing and the file.
void RenderAndStore(CachedImage& image, const SlicePlan& plan, ImageSliceRenderer& renderer,
                    Common::LargeBufferPool& pool, const std::atomic<bool>* cancel) {
  LevelReader reader(image, {plan.source, plan.reduction}, cancel);
  bool is_stored = true;
  RenderThroughWindows(reader, static_cast<int>(image.m_channels), plan, renderer, pool,
                       [&](std::uint64_t offset, std::span<const std::uint8_t> rows) {
                         // After a failed write nothing more is written, but the drawing goes on.
                         is_stored = is_stored && image.mp_level_file->Write(offset, rows);
                       });
  NoteFirstLevel(image, reader);
  if (is_stored && !IsSet(cancel)) SetComplete(image);
}

}  // namespace

bool CanServe(const CachedImage& image, const SlicePlan& plan) {
  return image.HasStorage() && static_cast<int>(image.m_first_level) <= plan.reduction.Level();
}

void StoreLevels(CachedImage& image, const std::atomic<bool>* cancel) {
  const auto first = static_cast<int>(image.m_first_level);
  LevelReader::Request request{GetWholeBox(image)};
  for (int level = first; level <= static_cast<int>(image.m_last_level); ++level) {
    const CachedImage::LevelView view = image.GetLevel(level, 0, image.m_height, {});
    request.reduction = {level, level};
    request.keeps_bits = view.depth == 1;
    LevelReader reader(image, request, cancel);
    if (!StoreRows(reader, image, view)) return;
    // Damage in the image itself shows at the first level, where it is noted and the rows before
    // it are kept. An error at a later level concerns rows that were already stored, so the record
    // stays incomplete.
    if (IsSet(cancel) || (level > first && !reader.GetError().empty())) return;
    if (level == first) NoteFirstLevel(image, reader);
    // The next level is made from the one just stored, so the image is decoded only once.
    request.stored_level = level;
  }
  SetComplete(image);
}

void RenderSlices(CachedImage& image, const SlicePlan& plan, ImageSliceRenderer& renderer,
                  Common::LargeBufferPool& pool, const std::atomic<bool>* cancel) {
  if (image.HasStorage() && !image.HasFlag(CachedImage::e_complete)) {
    if (ReadsWholeFile(image, plan)) return RenderAndStore(image, plan, renderer, pool, cancel);
    StoreLevels(image, cancel);
    if (IsSet(cancel)) return;
  }
  // Also reached when the levels could not be stored. The request then names no stored level, and
  // the image is decoded from its source.
  LevelReader::Request request{plan.source, plan.reduction};
  if (image.HasFlag(CachedImage::e_complete)) {
    if (RenderStoredLevels(image, plan, renderer)) return;
    // With stored levels up to 3, a plan for level 5 starts from level 3 and the reader does the
    // rest.
    request.stored_level = std::min(plan.reduction.Level(), static_cast<int>(image.m_last_level));
  }
  LevelReader reader(image, request, cancel);
  RenderThroughWindows(reader, static_cast<int>(image.m_channels), plan, renderer, pool);
  if (!image.HasFlag(CachedImage::e_complete)) image.m_valid_rows = reader.GetValidRows();
  if (reader.GetError().empty()) return;
  image.SetErrorMessage(reader.GetError());
  // Levels that were lost are decoded again for the next drawing.
  image.m_flags &= ~CachedImage::e_complete;
}

}  // namespace flx::PDF::parallel_pipeline
