/*
 * Turns a flat list of colour boxes and bitmaps into pixels, and finds the area that must be
 * painted again. SceneBuilder rounds boxes to device pixels and collects the visible ones back to
 * front; GetDamage compares two such lists. PaintScene goes through the list from front to back,
 * row by row: an ItemReader for each item delivers source pixels, and RowPainter puts them beneath
 * what the row holds, until its blocks are opaque. Items point into the bitmaps' memory, which
 * must stay in place until they are painted.
 */
#include "Platform/Xaml/Compositor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "Platform/Xaml/Image.h"

namespace folivex::Xaml {

namespace {

// Pixels lie in vectors of bytes and in buffers of others.
using Pixel [[gnu::may_alias]] = std::uint32_t;

// The unit in which covered pixels are skipped.
constexpr int s_block = 32;

// Halves go up below zero too, so -2.5 becomes -2 and a box keeps its size when it moves by whole
// pixels. The clamp is needed because casting a number beyond int's range is undefined.
int RoundToPixel(double place) {
  constexpr double limit = 1 << 30;
  return static_cast<int>(std::floor(std::clamp(place, -limit, limit) + 0.5));
}

std::uint8_t ToByte(double opacity) {
  return static_cast<std::uint8_t>(std::lround(std::clamp(opacity, 0.0, 1.0) * 255));
}

// The rounded quotient without a division, for products of two bytes: 128 * 255 gives 128 again.
std::uint32_t DivideBy255(std::uint32_t value) { return (value + 128 + ((value + 128) >> 8)) >> 8; }

}  // namespace

// Boxes that don't meet give reversed edges, as 0 to 10 and 20 to 30 give 20 to 10. Ask IsEmpty
// before using the size.
PixelRect Intersect(const PixelRect& left, const PixelRect& right) {
  return {std::max(left.left, right.left), std::max(left.top, right.top), std::min(left.right, right.right),
          std::min(left.bottom, right.bottom)};
}

PixelRect Unite(const PixelRect& left, const PixelRect& right) {
  if (left.IsEmpty()) return right;
  if (right.IsEmpty()) return left;
  return {std::min(left.left, right.left), std::min(left.top, right.top), std::max(left.right, right.right),
          std::max(left.bottom, right.bottom)};
}

SceneSpace SceneSpace::Enter(const Placement& placement, bool is_rounded) const {
  SceneSpace inner = *this;
  // The placement is in the outer space's units, so this must come before the child's factor
  // changes the scale: with x 10 and scale 2, a place of 5 lies at 20.
  inner.x += placement.x * scale;
  inner.y += placement.y * scale;
  if (is_rounded) {
    inner.x = std::floor(inner.x + 0.5);
    inner.y = std::floor(inner.y + 0.5);
  }
  inner.scale *= placement.factor;
  inner.is_zoomed |= placement.factor != 1;
  return inner;
}

PixelRect SceneSpace::ToPixels(const Rect& box) const {
  return {RoundToPixel(x + box.x * scale), RoundToPixel(y + box.y * scale),
          RoundToPixel(x + (box.x + box.width) * scale), RoundToPixel(y + (box.y + box.height) * scale)};
}

void SceneSpace::ClipTo(const Rect& box) { clip = Intersect(clip, ToPixels(box)); }

// False when nothing of the item would show, and the callers then drop it. The box stays whole
// beside its visible part because a bitmap's scale depends on it.
bool SceneBuilder::Place(SceneItem& item, const SceneSpace& space, const Rect& box) {
  item.box = space.ToPixels(box);
  item.visible = Intersect(item.box, space.clip);
  item.opacity = ToByte(space.opacity);
  return !item.visible.IsEmpty() && item.opacity > 0;
}

void SceneBuilder::AddFill(const SceneSpace& space, const Rect& box, const Color& color) {
  SceneItem item;
  if (!Place(item, space, box)) return;
  const std::uint32_t alpha = DivideBy255(color.a * item.opacity);
  if (alpha == 0) return;
  // Opaque red at half opacity, 128 of 255, becomes 0x80800000.
  item.color = alpha << 24 | DivideBy255(color.r * alpha) << 16 | DivideBy255(color.g * alpha) << 8 |
               DivideBy255(color.b * alpha);
  // The colour contains the opacity by now. One fixed value here lets fills that look alike
  // compare equal in GetDamage.
  item.opacity = 255;
  // Colours have no other edges than those to be seen.
  item.box = item.visible;
  m_items.push_back(item);
}

void SceneBuilder::AddBitmap(const SceneSpace& space, const Rect& box, WriteableBitmapImpl& bitmap,
                             int turns) {
  SceneItem item;
  const std::span<std::uint8_t> bytes = bitmap.GetPixels();
  if (bytes.empty() || !Place(item, space, box)) return;
  const int width = bitmap.GetPixelWidth(), height = bitmap.GetPixelHeight();
  const std::ptrdiff_t last_column = width - 1, last_row = std::ptrdiff_t{width} * (height - 1);
  // Other steps through the same memory turn a bitmap without moving its pixels. For 3 by 2 pixels
  // and one turn clockwise, the walk begins at offset 3, the lower left pixel; the right neighbour
  // is 3 back and the lower one 1 ahead.
  const struct {
    std::ptrdiff_t first, step_x, step_y;
  } views[] = {
      {0, 1, width}, {last_row, -width, 1}, {last_row + last_column, -1, -width}, {last_column, width, -1}};
  // The mask also takes turns to the other side and beyond a full one: -1 becomes 3.
  const auto& view = views[turns & 3];
  item.first_pixel = reinterpret_cast<const std::uint32_t*>(bytes.data()) + view.first;
  item.step_x = view.step_x;
  item.step_y = view.step_y;
  item.width = turns & 1 ? height : width;
  item.height = turns & 1 ? width : height;
  // Makes a bitmap with another version count as changed though its address and box are the same.
  item.version = bitmap.GetVersion();
  item.is_smooth = !space.is_zoomed;
  m_items.push_back(item);
}

// Takes off what both lists share at their start and end. Lists of equal length are then compared
// in pairs; otherwise all that remains counts. From A B C to A X B C only X is left, so only its
// box is damaged. Equal lists give an empty box.
PixelRect GetDamage(std::span<const SceneItem> old_items, std::span<const SceneItem> items) {
  while (!old_items.empty() && !items.empty() && old_items.front() == items.front()) {
    old_items = old_items.subspan(1);
    items = items.subspan(1);
  }
  while (!old_items.empty() && !items.empty() && old_items.back() == items.back()) {
    old_items = old_items.first(old_items.size() - 1);
    items = items.first(items.size() - 1);
  }
  PixelRect damage;
  const bool is_paired = old_items.size() == items.size();
  for (std::size_t i = 0; i < items.size(); ++i) {
    if (is_paired && items[i] == old_items[i]) continue;
    damage = Unite(damage, items[i].visible);
    // The old place counts as well, or a moved item would leave its picture behind.
    if (is_paired) damage = Unite(damage, old_items[i].visible);
  }
  if (!is_paired)
    for (const SceneItem& item : old_items) damage = Unite(damage, item.visible);
  return damage;
}

namespace {

// Gives the pixels of an item in pieces of a row.
class ItemReader {
public:
  // A box within a pixel of the bitmap's size is copied, not scaled: rounding its edges can
  // already make that difference, and resampling would blur the picture.
  explicit ItemReader(const SceneItem& item)
      : m_item(item),
        m_is_copied(item.first_pixel && std::abs(item.box.GetWidth() - item.width) <= 1 &&
                    std::abs(item.box.GetHeight() - item.height) <= 1) {
    if (item.first_pixel && !m_is_copied) {
      // Fixed point: 200 bitmap pixels in a box of 100 give 2 << 32. The divisors aren't 0, since
      // PaintScene makes readers only for items with a visible part.
      m_scale_x = (std::uint64_t(item.width) << 32) / item.box.GetWidth();
      m_scale_y = (std::uint64_t(item.height) << 32) / item.box.GetHeight();
    } else if (!item.first_pixel) {
      // A fill's block is written once and handed out for every piece.
      std::fill_n(m_piece, s_block, item.color);
    }
  }
  const SceneItem& GetItem() const { return m_item; }

  // At most a block. Valid until the next call.
  const Pixel* Read(int x, int y, int count) {
    if (!m_item.first_pixel) return m_piece;
    if (m_is_copied) {
      Copy(x, y, count);
    } else if (m_item.is_smooth) {
      Interpolate(x, y, count);
    } else {
      TakeNearest(x, y, count);
    }
    if (m_item.opacity == 255) return mp_source;
    Fade(count);
    return m_piece;
  }

private:
  // Rows past the end repeat the last one, for boxes a pixel too high and for the lower neighbour
  // in MixRows.
  const Pixel* GetRow(std::int64_t row) const {
    return m_item.first_pixel + std::min<std::int64_t>(row, m_item.height - 1) * m_item.step_y;
  }

  void Copy(int x, int y, int count) {
    const Pixel* row = GetRow(y - m_item.box.top);
    const int first = x - m_item.box.left;
    // Only pixels that are neighbours in memory can be handed out without a copy.
    if (m_item.step_x == 1 && first + count <= m_item.width) {
      mp_source = row + first;
      return;
    }
    // A box that is a pixel larger repeats the last one.
    for (int i = 0; i < count; ++i) m_piece[i] = row[std::min(first + i, m_item.width - 1) * m_item.step_x];
    mp_source = m_piece;
  }

  void TakeNearest(int x, int y, int count) {
    const Pixel* row = GetRow((m_scale_y * (y - m_item.box.top) + m_scale_y / 2) >> 32);
    // Half a step leads to the middle of each target pixel: 4 pixels shrunk to 2 take columns 1
    // and 3. As the scale is rounded down, the last place stays inside the bitmap.
    std::uint64_t place = m_scale_x * (x - m_item.box.left) + m_scale_x / 2;
    for (int i = 0; i < count; ++i, place += m_scale_x)
      m_piece[i] = row[static_cast<std::ptrdiff_t>(place >> 32) * m_item.step_x];
    mp_source = m_piece;
  }

  // Two channels at a time.
  static std::uint32_t Mix(std::uint32_t first, std::uint32_t second, std::uint32_t share) {
    // The mask leaves eight free bits above each channel, and the shares add up to 256, so no
    // product reaches its neighbour. From 0 to 200 with a share of 64 gives 50.
    constexpr std::uint32_t mask = 0x00FF00FF;
    const std::uint32_t rest = 256 - share;
    const std::uint32_t even = ((first & mask) * rest + (second & mask) * share) >> 8 & mask;
    const std::uint32_t odd = ((first >> 8 & mask) * rest + (second >> 8 & mask) * share) & ~mask;
    return even | odd;
  }

  // In units of 2 to the power of -32, from the middle of the first pixel to that of the last.
  static std::int64_t Locate(std::uint64_t scale, int offset, int length) {
    // Half a pixel goes off because pixel k has its middle at k + 0.5. Two pixels stretched to
    // four are read at 0, 0.25, 0.75 and 1, the outer two after clamping.
    const auto place = static_cast<std::int64_t>(scale * offset + scale / 2) - (std::int64_t{1} << 31);
    return std::clamp<std::int64_t>(place, 0, std::int64_t{length - 1} << 32);
  }
  // The upper eight bits of the fraction: a place of 1.25 gives 64.
  static std::uint32_t GetShare(std::int64_t place) { return static_cast<std::uint32_t>(place >> 24) & 0xFF; }

  // All pieces of a row lie between the same two rows of the bitmap.
  void MixRows(int y) {
    const std::int64_t place = Locate(m_scale_y, y - m_item.box.top, m_item.height);
    const std::uint32_t share = GetShare(place);
    const Pixel* upper = GetRow(place >> 32);
    const Pixel* lower = GetRow((place >> 32) + 1);
    // One more, for the neighbour of the last.
    m_mixed_row.resize(m_item.width + 1);
    std::uint32_t* mixed = m_mixed_row.data();
    if (m_item.step_x == 1) {
      for (int i = 0; i < m_item.width; ++i) mixed[i] = Mix(upper[i], lower[i], share);
    } else {
      for (int i = 0; i < m_item.width; ++i)
        mixed[i] = Mix(upper[i * m_item.step_x], lower[i * m_item.step_x], share);
    }
    mixed[m_item.width] = mixed[m_item.width - 1];
    m_mixed_y = y;
  }

  void Interpolate(int x, int y, int count) {
    // The row is mixed once and serves all its pieces. The test for empty is needed at first, when
    // m_mixed_y holds 0, which may be a real row.
    if (m_mixed_row.empty() || m_mixed_y != y) MixRows(y);
    const std::uint32_t* mixed = m_mixed_row.data();
    for (int i = 0; i < count; ++i) {
      const std::int64_t place = Locate(m_scale_x, x + i - m_item.box.left, m_item.width);
      const std::uint32_t* pixel = mixed + (place >> 32);
      m_piece[i] = Mix(pixel[0], pixel[1], GetShare(place));
    }
    mp_source = m_piece;
  }

  // Source and target may be the same block, as each byte depends on itself alone. A bitmap's own
  // memory is only read. Premultiplied colours must fade along with their alpha.
  void Fade(int count) {
    const auto* source = reinterpret_cast<const std::uint8_t*>(mp_source);
    auto* target = reinterpret_cast<std::uint8_t*>(m_piece);
    for (int i = 0; i < count * 4; ++i)
      target[i] = static_cast<std::uint8_t>(DivideBy255(source[i] * std::uint32_t(m_item.opacity)));
  }

  const SceneItem& m_item;
  const bool m_is_copied;
  // Pixels of the bitmap for each of the box, in units of 2 to the power of -32.
  std::uint64_t m_scale_x = 0, m_scale_y = 0;
  const Pixel* mp_source = nullptr;
  Pixel m_piece[s_block];
  std::vector<std::uint32_t> m_mixed_row;
  int m_mixed_y = 0;
};

// Where something lies above, only the rest of it lets the source through.
void BlendUnder(Pixel* target, const Pixel* source, int count) {
  auto* bytes = reinterpret_cast<std::uint8_t*>(target);
  const auto* added = reinterpret_cast<const std::uint8_t*>(source);
  for (int i = 0; i < count; ++i) {
    // Taken before the bytes change, as alpha is one of them. Over an alpha of 128, a source
    // channel of 200 adds 100.
    const std::uint32_t rest = 255 - (target[i] >> 24);
    for (int k = 0; k < 4; ++k) {
      const std::uint32_t sum = bytes[4 * i + k] + DivideBy255(added[4 * i + k] * rest);
      // Bitmaps of apps may hold colours that are stronger than their alpha.
      bytes[4 * i + k] = static_cast<std::uint8_t>(std::min(sum, 255U));
    }
  }
}

bool IsOpaque(const Pixel* pixels, int count) {
  // An alpha below 255 lacks some bit, which the AND then clears for good.
  std::uint32_t all = 0xFF000000;
  for (int i = 0; i < count; ++i) all &= pixels[i];
  return all == 0xFF000000;
}

// Paints rows in blocks counted from the damage's left edge, the last of which may be shorter. A
// state for each block tells whether a source can be copied, must be blended under, or can't show
// any more.
class RowPainter {
public:
  RowPainter(const PixelRect& damage, const PixelBuffer& buffer)
      : m_damage(damage), m_buffer(buffer), m_states((damage.GetWidth() + s_block - 1) / s_block) {}

  // Readers from front to back.
  void Paint(int y, std::span<ItemReader* const> readers) {
    mp_row = reinterpret_cast<Pixel*>(m_buffer.row0 + std::ptrdiff_t{y} * m_buffer.stride);
    std::fill_n(mp_row + m_damage.left, m_damage.GetWidth(), 0);
    std::fill(m_states.begin(), m_states.end(), State::e_empty);
    m_open_count = m_states.size();
    for (ItemReader* reader : readers) {
      const PixelRect& box = reader->GetItem().visible;
      if (y < box.top || y >= box.bottom) continue;
      AddItem(*reader, y, std::max(box.left, m_damage.left), std::min(box.right, m_damage.right));
      // Every block is opaque, so nothing further back can show in this row.
      if (m_open_count == 0) return;
    }
  }

private:
  enum class State : std::uint8_t { e_empty, e_begun, e_opaque };

  void AddItem(ItemReader& reader, int y, int left, int right) {
    for (int i = (left - m_damage.left) / s_block; m_damage.left + i * s_block < right; ++i) {
      if (m_states[i] == State::e_opaque) continue;
      const int block_left = m_damage.left + i * s_block;
      const int block_right = std::min(block_left + s_block, m_damage.right);
      const int start = std::max(left, block_left), end = std::min(right, block_right);
      const Pixel* source = reader.Read(start, y, end - start);
      // An empty block is all zero, so copying equals blending, even where the item covers just a
      // part of it.
      if (m_states[i] == State::e_empty) {
        std::memcpy(mp_row + start, source, (end - start) * sizeof(Pixel));
      } else {
        BlendUnder(mp_row + start, source, end - start);
      }
      m_states[i] = State::e_begun;
      // Tests the whole block, not just the new piece, since several items may close it together.
      if (!IsOpaque(mp_row + block_left, block_right - block_left)) continue;
      m_states[i] = State::e_opaque;
      --m_open_count;
    }
  }

  const PixelRect m_damage;
  const PixelBuffer& m_buffer;
  std::vector<State> m_states;
  std::size_t m_open_count = 0;
  Pixel* mp_row = nullptr;
};

}  // namespace

// Only the part of the damage inside the buffer is painted, and items that don't touch it get no
// reader.
void PaintScene(std::span<const SceneItem> items, const PixelRect& damage, const PixelBuffer& buffer) {
  const PixelRect area = Intersect(damage, {0, 0, buffer.width, buffer.height});
  if (area.IsEmpty()) return;
  std::vector<ItemReader> readers;
  readers.reserve(items.size());
  for (auto item = items.rbegin(); item != items.rend(); ++item)
    if (!Intersect(item->visible, area).IsEmpty()) readers.emplace_back(*item);

  RowPainter painter(area, buffer);
  std::vector<ItemReader*> band_readers;
  // Items are picked for 32 rows at a time, so that each row needn't go through all of them.
  constexpr int band_height = 32;
  for (int top = area.top; top < area.bottom; top += band_height) {
    const int bottom = std::min(top + band_height, area.bottom);
    band_readers.clear();
    for (ItemReader& reader : readers)
      if (reader.GetItem().visible.top < bottom && reader.GetItem().visible.bottom > top)
        band_readers.push_back(&reader);
    for (int y = top; y < bottom; ++y) painter.Paint(y, band_readers);
  }
}

}  // namespace folivex::Xaml
