#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {
class PDFDoc;
}

namespace flx::PDF::Print {

// How pages are put on sheets of paper.
struct SheetLayout {
  enum CellOrder : int { e_by_rows, e_by_rows_from_right, e_by_columns, e_by_columns_from_right };
  // The last one scales every page by the scale limit.
  enum Scaling : int { e_actual_size, e_fit, e_shrink_to_fit, e_fixed_scale };
  // Fields are part of the form, and always there.
  enum Annotations : int { e_without_annotations, e_with_annotations, e_with_comment_summary };

  // An empty box is US Letter. Decides whether the sheet is a landscape one.
  void SetPaperBox(const Rect& box);
  // Where pages may stand on a sheet, in the order in which they do. Throws unless there are 1 to 256 across
  // and down.
  std::vector<Rect> ComputeCells() const;

  std::uint32_t m_pages_across = 1;
  std::uint32_t m_pages_down = 1;
  CellOrder m_cell_order = e_by_rows;
  Rect m_paper_box = Rect(0, 0, 612, 792);
  // What the printer can print on; without it, the whole paper.
  std::optional<Rect> m_printable_area;
  bool m_is_landscape = false;

  Scaling m_scaling = e_actual_size;
  // Shrinking also enlarges up to this.
  double m_scale_limit = 1;
  // Otherwise pages stand in the upper left corners of their cells.
  bool m_centers = true;
  // Turns pages that are wider than high, when their cell isn't, and the other way round.
  bool m_rotates = false;
  bool m_has_borders = false;
  Annotations m_annotations = e_with_annotations;
  // By the layers of the source document; one that is missing is off. Null leaves them as they are.
  const std::map<const SDF::Obj*, bool>* mp_layer_visibility = nullptr;
  // Any thread may set the flag to stop between two pages. The output is incomplete then.
  const std::atomic<bool>* mp_cancel = nullptr;
};

// Appends sheets with these pages of the source document, counted from 1, and returns how many pages of
// comments come after them. Only annotations that are meant for print are shown. Save the output without
// unused objects: the copied pages stay in it, with all their annotations.
std::uint32_t ComposeSheets(const SheetLayout& layout, const PDFDoc& source,
                            const std::vector<std::uint32_t>& selected_pages, PDFDoc& output);

}  // namespace flx::PDF::Print
