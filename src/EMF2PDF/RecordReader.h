/*
 * Decodes the little-endian fields of one record from a span that it doesn't own. The typed
 * readers share one private read, which moves the position and, when the bytes run out, sets a
 * flag that stays set; a caller can thus read a group of fields and ask for soundness once. Blocks
 * of bytes come from the current position or from an offset in the record, and another reader can
 * be laid over such a block from position 0.
 */
#pragma once
#include <algorithm>
#include <bit>
#include <cstdint>
#include <span>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"

namespace flx::PDF::EMF {

// Reads the fields of one record in turn. What lies beyond its end reads as 0, and the record is unsound
// then: ask before anything is made of it.
class RecordReader {
public:
  RecordReader() = default;
  // Starts behind the type and the size.
  explicit RecordReader(std::span<const std::uint8_t> record, std::size_t position = 8)
      : m_record(record), m_position(position) {}

  bool IsSound() const { return m_is_sound; }
  // Not checked here: a skip past the end shows up at the next read.
  void Skip(std::size_t count) { m_position += count; }
  // The minimum keeps the unsigned difference from wrapping after a skip past the end.
  std::size_t GetSizeLeft() const { return m_record.size() - std::min(m_position, m_record.size()); }

  std::uint8_t ReadByte() { return static_cast<std::uint8_t>(Read(1)); }
  std::uint16_t ReadUInt16() { return static_cast<std::uint16_t>(Read(2)); }
  std::int16_t ReadInt16() { return static_cast<std::int16_t>(Read(2)); }
  std::uint32_t ReadUInt32() { return Read(4); }
  std::int32_t ReadInt32() { return static_cast<std::int32_t>(Read(4)); }
  double ReadFloat() { return std::bit_cast<float>(Read(4)); }

  Common::Point ReadPoint() {
    const double x = ReadInt32();
    return {x, static_cast<double>(ReadInt32())};
  }
  Common::Point ReadShortPoint() {
    const double x = ReadInt16();
    return {x, static_cast<double>(ReadInt16())};
  }
  // Left, top, right, bottom, in any order.
  Rect ReadRect() {
    const Common::Point one = ReadPoint(), other = ReadPoint();
    return {one.x, one.y, other.x, other.y};
  }
  ColorPt ReadColor() {
    // Red is the lowest byte: 0x000000FF gives (1, 0, 0). The top byte is ignored.
    const std::uint32_t color = ReadUInt32();
    return ColorPt((color & 0xFF) / 255.0, (color >> 8 & 0xFF) / 255.0, (color >> 16 & 0xFF) / 255.0);
  }
  Common::Matrix2D ReadMatrix() {
    double values[6];
    for (double& value : values) value = ReadFloat();
    return {values[0], values[1], values[2], values[3], values[4], values[5]};
  }

  // Counted from the start of the record.
  std::span<const std::uint8_t> GetBytes(std::uint64_t offset, std::uint64_t size) {
    // Subtracting can't overflow, as the sum of two large values could.
    if (offset <= m_record.size() && size <= m_record.size() - offset) return m_record.subspan(offset, size);
    m_is_sound = false;
    return {};
  }
  std::span<const std::uint8_t> ReadBytes(std::uint64_t size) {
    const std::span<const std::uint8_t> bytes = GetBytes(m_position, size);
    // After a failure the block is empty, so the position stays.
    m_position += bytes.size();
    return bytes;
  }

private:
  std::uint32_t Read(std::size_t size) {
    if (m_position > m_record.size() || size > m_record.size() - m_position) {
      m_is_sound = false;
      return 0;
    }
    std::uint32_t value = 0;
    // The lowest byte comes first: 34 12 gives 0x1234.
    for (std::size_t i = 0; i < size; ++i) value |= std::uint32_t{m_record[m_position + i]} << 8 * i;
    m_position += size;
    return value;
  }

  std::span<const std::uint8_t> m_record;
  std::size_t m_position = 0;
  bool m_is_sound = true;
};

}  // namespace flx::PDF::EMF
