#pragma once
#include <cstdint>
#include <initializer_list>
#include <span>
#include <vector>

#include "EMF2PDF/RecordReader.h"

namespace flx::PDF::EMF {

// Rewrites a metafile of the older, 16-bit kind as an enhanced one. Coordinates stay what they are: the
// window is shown in a viewport of its own size.
class WMF2EMF {
public:
  // Reads the header. The data must outlive the object.
  explicit WMF2EMF(std::span<const std::uint8_t> data);

  bool IsWMF() const { return m_is_wmf; }
  // Leaves out records that are damaged.
  std::vector<std::uint8_t> Convert();

private:
  struct Window {
    Common::Point origin, extent;
  };

  // These answer false when the record doesn't hold what it announces.
  bool ConvertRecord(std::uint16_t function, RecordReader& reader);
  bool ConvertWindow(std::uint16_t function, RecordReader& reader);
  bool ConvertShape(std::uint16_t function, RecordReader& reader);
  bool ConvertPoints(std::uint32_t type, RecordReader& reader);
  bool ConvertPolygons(RecordReader& reader);
  bool ConvertText(RecordReader& reader);
  bool ConvertExtendedText(RecordReader& reader);
  bool ConvertTransfer(std::uint16_t function, RecordReader& reader);
  // An object takes the lowest free slot, whether anything can be made of it or not.
  void ConvertObject(std::uint16_t function, RecordReader& reader);
  void DeleteObject(std::uint32_t slot);

  // Appends a record.
  void Write(std::uint32_t type, std::initializer_list<std::int64_t> fields,
             std::span<const std::uint8_t> bytes = {});
  void WriteText(Common::Point reference, std::span<const std::uint8_t> text, std::uint32_t options,
                 const Rect& rect, std::span<const std::uint8_t> advances);
  void WriteArcDirection();
  void Patch(std::size_t position, std::int64_t value);
  void CompleteHeader();

  // Says that something is drawn there: the first time settles the size, and a picture that says nothing of
  // its size is as large as what it draws.
  void Cover(const Rect& box);

  std::span<const std::uint8_t> m_data;
  bool m_is_wmf = false;
  std::size_t m_first_record = 0;
  // All zero without a placeable header.
  Rect m_box;

  std::vector<std::uint8_t> m_output;
  std::uint32_t m_record_count = 0;
  std::vector<bool> m_used_slots;
  Window m_window;
  std::vector<Window> m_saved_windows;
  // What the picture shows. Without extent until that is settled.
  Window m_view;
  Common::Point m_position;
  std::int32_t m_font_height = 0;
  bool m_has_bounds = false;
  Rect m_bounds;
};

}  // namespace flx::PDF::EMF
