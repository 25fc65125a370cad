#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "EMF2PDF/Bitmaps.h"
#include "EMF2PDF/DeviceContext.h"
#include "EMF2PDF/EMF2PDF.h"
#include "EMF2PDF/FormPath.h"
#include "EMF2PDF/GdiObjects.h"
#include "EMF2PDF/Painter.h"
#include "EMF2PDF/RecordReader.h"
#include "EMF2PDF/RecordType.h"
#include "EMF2PDF/TextOutput.h"

namespace flx::PDF::EMF {

// Finds out how the picture fits into the target, from its first record. Throws when that is no header.
Device ReadHeader(std::span<const std::uint8_t> data, const EMFConvertParams& params);

// Draws the records of one enhanced metafile into a form. A damaged record is skipped; the rest is drawn.
class Player {
public:
  Player(SDF::SDFDoc& doc, ElementWriter& writer, MetafileFonts& fonts, const Device& device,
         std::span<const std::uint8_t> data, EMFConvertParams& params);

  void Play();
  std::uint32_t GetSkippedCount() const { return m_skipped_count; }
  bool HasPainted() const { return m_painter.HasPainted(); }
  // Whether there are EMF+ drawings that the other records don't repeat.
  bool HasUnreadDrawings() const { return m_has_new_drawings && !(m_repeats_drawings && HasPainted()); }

private:
  struct Record {
    std::uint32_t type = 0;
    std::span<const std::uint8_t> bytes;
    std::size_t next = 0;
  };
  // Of pixels: where from, where to, and how.
  struct Transfer {
    std::uint32_t operation = 0;
    // In logical units: the top left, top right and bottom left corners.
    std::array<Common::Point, 3> target;
    Rect source;
    std::optional<DIB> dib;
    DIBImages::Options options;
    double opacity = 1;
  };
  enum class ArcKind : std::uint8_t { e_arc, e_arc_to, e_chord, e_pie };

  // None at the end of the data, or where they stop making sense.
  std::optional<Record> ReadRecord(std::size_t position) const;
  void PlayRecord(const Record& record);
  // These answer false when the record doesn't hold what it announces.
  bool Dispatch(std::uint32_t type, RecordReader& reader);
  bool PlayObjectRecord(std::uint32_t type, RecordReader& reader);
  bool PlayPathRecord(std::uint32_t type, RecordReader& reader);
  void ReadComment(RecordReader& reader);

  // State
  void Save();
  void Restore(std::int32_t level);
  bool ModifyWorld(RecordReader& reader);
  bool Select(std::uint32_t index);

  // Paths
  FormPath StartPath() const { return FormPath(m_dc.mapping.GetToForm()); }
  FormPath* GetBracket() { return m_bracket ? &*m_bracket : nullptr; }
  // Paints the figure, or adds it to the open path.
  bool Finish(const FormPath& figure, bool is_filled);
  bool LineTo(Common::Point point);
  bool FlushLines();
  void EndBracket();
  bool PaintSavedPath(bool with_pen, bool with_brush);
  bool PlayPoly(std::uint32_t type, RecordReader& reader, bool is_short);
  bool PlayPolyPoly(RecordReader& reader, bool is_closed, bool is_short);
  bool PlayPolyDraw(RecordReader& reader, bool is_short);
  bool PlayArc(RecordReader& reader, ArcKind kind);
  bool PlayAngleArc(RecordReader& reader);
  bool SetPixel(RecordReader& reader);

  // Regions
  bool ClipToRect(RecordReader& reader, RegionMode mode);
  bool ClipToPath(std::uint32_t mode);
  bool ClipToRegion(RecordReader& reader);
  // The rectangles of a region, in the units that the matrix takes.
  bool ReadRegion(RecordReader& reader, std::uint32_t size, const Common::Matrix2D& to_form, FormPath& path);
  bool PaintRegion(RecordReader& reader, std::uint32_t size, std::shared_ptr<const Brush> brush);
  bool FrameRegion(RecordReader& reader);

  // Bitmaps
  bool PlayBlt(std::uint32_t type, RecordReader& reader);
  bool PlayPlgBlt(RecordReader& reader);
  bool PlayDIBits(std::uint32_t type, RecordReader& reader);
  bool ReadDIBits(std::uint32_t type, RecordReader& reader, Transfer& transfer);
  bool CreatePatternBrush(std::uint32_t type, RecordReader& reader);
  bool Paint(const Transfer& transfer);
  bool PaintImage(const Transfer& transfer);
  bool FillTarget(const Transfer& transfer);
  // What some programs do to paint what is partly transparent. False when the record is no start of it.
  bool PaintMaskedPair(const Transfer& transfer);
  bool PaintThroughInversion(std::span<const std::uint8_t> record);

  SDF::SDFDoc& m_doc;
  EMFConvertParams& m_params;
  const std::span<const std::uint8_t> m_data;
  const Device& m_device;
  // What counts as everything that could be seen.
  const Rect m_target;
  ClipBudget m_budget;
  DIBImages m_images;
  Painter m_painter;
  TextOutput m_text;

  std::size_t m_next = 0;
  std::uint32_t m_skipped_count = 0;
  // EMF+ ones, and what their header says of the other records.
  bool m_has_new_drawings = false;
  bool m_repeats_drawings = false;
  // While a part of the picture is drawn as something else than it says.
  bool m_is_interpreting = false;

  GdiObjects m_objects;
  DeviceContext m_dc;
  std::vector<DeviceContext> m_saved;
  // Saves that went too deep to be kept.
  std::uint64_t m_lost_saves = 0;

  std::optional<FormPath> m_bracket;
  FormPath m_saved_path;
  // Lines with the same pen that aren't painted yet.
  FormPath m_lines;
};

}  // namespace flx::PDF::EMF
