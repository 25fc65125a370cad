/*
 * Prints several pages on one sheet. ComposeSheets imports the selected pages into the output,
 * which gives it copies that it may change: it removes annotations, adds the comment summary and
 * sets the layers. Then SheetWriter turns each copy into a form and draws it in the next cell that
 * ComputeCells laid out. The changes have to come before the drawing, because a form is made from
 * its page once and then used again.
 */
#include "Convert/Print/Sheets.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "Common/Exception.h"
#include "Convert/Print/CommentSummary.h"
#include "Filters/FilterReader.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Content/Write/PageContents.h"
#include "PDF/OCG/Config.h"
#include "PDF/OCG/Group.h"
#include "PDF/PDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::Print {
namespace {

using SDF::Obj;

constexpr std::uint32_t s_most_pages_in_line = 256;

// The corners of a box can come in either order, so sizes are taken without their sign.
double GetWidth(const Rect& box) { return std::fabs(box.x2 - box.x1); }
double GetHeight(const Rect& box) { return std::fabs(box.y2 - box.y1); }

// Those that are only for the screen, and on demand all but the fields.
void RemoveAnnotations(const Page& page, bool keeps_only_fields) {
  Obj* const annots = SDF::FindArray(page.GetSDFObj(), SDF::e_Annots);
  // Goes backwards, so that erasing an entry doesn't move those still to be visited.
  for (std::size_t i = annots ? annots->Size() : 0; i > 0; --i) {
    const Annot annot(annots->GetAt(i - 1));
    if (!annot.IsValid()) continue;
    // A field without the print flag goes too, even when the fields are to be kept.
    if (!annot.GetFlag(Annot::e_print) || (keeps_only_fields && annot.GetType() != Annot::e_Widget))
      annots->EraseAt(i - 1);
  }
}

std::size_t CountLayers(const PDFDoc& doc) {
  const Obj* const layers = IMPL_FLX_PDFDocGetOCGs(doc.GetSDFDoc());
  return layers && layers->IsArray() ? layers->Size() : 0;
}

// The import appended copies of all layers of the source to those that the output had.
void SetLayerVisibility(const std::map<const Obj*, bool>& visibility, const PDFDoc& source,
                        const PDFDoc& output, std::size_t old_layer_count) {
  const std::size_t count = CountLayers(source);
  Obj* const config = IMPL_FLX_PDFDocGetOCGConfig(output.GetSDFDoc());
  // Layers are paired by index below, which holds only if the import added exactly as many as the
  // source has. With 2 old layers and 3 from the source, there must be 5, and the source's first
  // is at index 2. Otherwise visibility stays as it is.
  if (count == 0 || !config || CountLayers(output) != old_layer_count + count) return;
  std::unordered_set<const Obj*> visible_layers;
  for (const auto& [layer, is_visible] : visibility) {
    if (layer && is_visible) visible_layers.insert(OCG::GetGroupIdentity(*layer));
  }
  const Obj& source_layers = *IMPL_FLX_PDFDocGetOCGs(source.GetSDFDoc());
  const Obj& layers = *IMPL_FLX_PDFDocGetOCGs(output.GetSDFDoc());
  for (std::size_t i = 0; i < count; ++i) {
    // A layer that the map doesn't name is hidden, just like one that it names as not visible.
    const bool is_visible = visible_layers.count(OCG::GetGroupIdentity(*source_layers.GetAt(i))) > 0;
    OCG::Group(layers.GetAt(old_layer_count + i)).SetInitialState(OCG::Config(config), is_visible);
  }
}

// Replaces the content by what can be decoded of it.
void KeepReadableContent(Obj& page) {
  std::vector<std::uint8_t> content;
  for (const Obj* const stream : GetPageContentStreams(page)) {
    std::vector<std::uint8_t> bytes;
    try {
      const std::unique_ptr<Filters::Filter> data = stream->GetDecodedStream();
      Filters::FilterReader(*data).ReadAll(bytes);
    } catch (const Common::BadAllocException&) {
      // Running out of memory says nothing about the data, so it must not pass for damage and cut
      // the content short.
      throw;
    } catch (const Common::Exception&) {  // The bytes before the damage are there.
    }
    content.insert(content.end(), bytes.begin(), bytes.end());
    // Keeps the last token of one stream apart from the first of the next.
    content.push_back('\n');
  }
  page.Put(SDF::e_Contents, page.GetDoc()->CreateIndirectStream(content));
}

// Paper shows as much of a damaged page as a screen does.
Obj* CreatePageForm(const Page& page, ElementBuilder& builder) {
  try {
    return builder.CreateForm(page)->GetXObject();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    // This changes the page itself, so only copies may come here. If the second attempt fails too,
    // its exception reaches the caller.
    KeepReadableContent(*page.GetSDFObj());
    return builder.CreateForm(page)->GetXObject();
  }
}

// Puts copied pages on sheets, one after the other.
class SheetWriter {
public:
  // The layout is kept by reference and must outlive the writer. The cells are computed here, so a
  // wrong number of pages throws before any sheet exists.
  SheetWriter(const SheetLayout& layout, PDFDoc& output)
      : m_layout(layout), m_output(output), m_cells(layout.ComputeCells()) {}

  void Add(const Page& page) {
    // A sheet is begun only when a page arrives for it, so no empty one follows a full one.
    if (m_cell == 0) {
      m_sheet = m_output.PageCreate(m_layout.m_paper_box);
      m_writer.Begin(m_sheet);
    }
    const Rect& cell = m_cells[m_cell++];
    const PlacedPage& placed = FindForm(page, cell);
    // A page without an area has no form. It still uses up its cell, which stays blank.
    if (placed.form) Place(placed, cell);
    if (m_cell == m_cells.size()) Finish();
  }

  void Finish() {
    // Cell 0 means that no sheet is open. So the call after the last page does nothing when that
    // page has just filled its sheet.
    if (m_cell == 0) return;
    m_cell = 0;
    m_writer.End();
    m_output.PagePushBack(m_sheet);
  }

private:
  struct PlacedPage {
    Obj* form = nullptr;
    double width = 0, height = 0;
  };

  // Copies of a page that was selected twice are one object.
  const PlacedPage& FindForm(const Page& page, const Rect& cell) {
    // The entry is made empty and filled below. References to entries of an unordered_map survive
    // later insertions, so the caller can go on using the one returned.
    const auto [found, is_new] = m_forms.try_emplace(page.GetSDFObj());
    if (!is_new) return found->second;
    // Turning comes before measuring and before the form is made, as both depend on the page's
    // rotation.
    if (m_layout.m_rotates) Rotate(page, cell);
    const double width = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop);
    const double height = IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_crop);
    if (width > 0 && height > 0) found->second = {CreatePageForm(page, m_builder), width, height};
    return found->second;
  }

  // All cells have one size, so a page is turned alike in each.
  static void Rotate(const Page& page, const Rect& cell) {
    const double page_excess = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop) -
                               IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_crop);
    const double cell_excess = GetWidth(cell) - GetHeight(cell);
    // The signs differ when one is upright and the other wide. A page of 612 x 792 has -180 and a
    // cell of 612 x 396 has 216, so the page is turned. A square page or cell gives 0 and no turn.
    if (page_excess * cell_excess >= 0) return;
    const int turn = cell_excess > 0 ? Page::e_90 : Page::e_270;
    page.SetRotation(static_cast<Page::Rotate>((page.GetRotation() + turn) % 4));
  }

  double GetScale(const PlacedPage& page, const Rect& cell) const {
    // The smaller ratio lets both sides fit. A page of 612 x 792 in a cell of 396 x 306 has 0.647
    // and 0.386, so it gets 0.386.
    const double fit = std::min(GetWidth(cell) / page.width, GetHeight(cell) / page.height);
    switch (m_layout.m_scaling) {
      case SheetLayout::e_fit:
        return fit;
      case SheetLayout::e_shrink_to_fit:
        // Here the limit is an upper bound: with 1, large pages shrink and small ones keep their
        // size. For e_fixed_scale the same field is the scale itself, and the page may reach
        // beyond its cell.
        return std::min(fit, m_layout.m_scale_limit);
      case SheetLayout::e_fixed_scale:
        return m_layout.m_scale_limit;
      default:
        return 1;
    }
  }

  void Place(const PlacedPage& page, const Rect& cell) {
    const double scale = GetScale(page, cell);
    const double width = page.width * scale, height = page.height * scale;
    const double x = cell.x1 + (m_layout.m_centers ? (GetWidth(cell) - width) / 2 : 0);
    // y grows upwards, so a page that isn't centred gets all spare height below it and stands at
    // the top left. With 106 to spare, y is 106 above the cell's lower edge, or 53 when centred.
    const double y = cell.y1 + (GetHeight(cell) - height) / (m_layout.m_centers ? 2 : 1);
    Element* const form = m_builder.CreateForm(page.form);
    form->GetGState()->SetTransform(scale, 0, 0, scale, x, y);
    m_writer.WritePlacedElement(form);
    if (!m_layout.m_has_borders) return;
    // Half a point inwards on each side, so that a line of the default width 1 ends at the page's
    // edge and doesn't reach into the next cell.
    Element* const border = m_builder.CreateRect(x + 0.5, y + 0.5, width - 1, height - 1);
    border->SetPathStroke(true);
    border->SetPathFill(false);
    m_writer.WritePlacedElement(border);
  }

  const SheetLayout& m_layout;
  PDFDoc& m_output;
  const std::vector<Rect> m_cells;
  std::size_t m_cell = 0;
  Page m_sheet;
  ElementBuilder m_builder;
  ElementWriter m_writer;
  std::unordered_map<const Obj*, PlacedPage> m_forms;
};

}  // namespace

void SheetLayout::SetPaperBox(const Rect& box) {
  // Only a box without width and height counts as unset and becomes Letter.
  m_paper_box = GetWidth(box) == 0 && GetHeight(box) == 0 ? Rect(0, 0, 612, 792) : box;
  m_is_landscape = GetWidth(m_paper_box) > GetHeight(m_paper_box);
}

std::vector<Rect> SheetLayout::ComputeCells() const {
  // Also keeps the divisions below from meeting a zero.
  FLX_CHECK(std::min(m_pages_across, m_pages_down) >= 1 &&
                std::max(m_pages_across, m_pages_down) <= s_most_pages_in_line,
            "A sheet has 1 to 256 pages in each direction.");
  // Without a printable area the cells fill the whole paper, starting at 0, 0 wherever the paper
  // box lies.
  Rect area = m_printable_area.value_or(Rect(0, 0, GetWidth(m_paper_box), GetHeight(m_paper_box)));
  area.Normalize();
  const double width = GetWidth(area) / m_pages_across, height = GetHeight(area) / m_pages_down;
  const bool is_by_columns = m_cell_order == e_by_columns || m_cell_order == e_by_columns_from_right;
  const bool is_from_right = m_cell_order == e_by_rows_from_right || m_cell_order == e_by_columns_from_right;
  std::vector<Rect> cells;
  for (std::uint32_t i = 0; i < m_pages_across * m_pages_down; ++i) {
    // With 2 across and 3 down, page 4, counted from 0, is in column 1 and row 1 by columns, but
    // in column 0 and row 2 by rows.
    std::uint32_t column = is_by_columns ? i / m_pages_down : i % m_pages_across;
    const std::uint32_t row = is_by_columns ? i % m_pages_down : i / m_pages_across;
    if (is_from_right) column = m_pages_across - 1 - column;
    // Row 0 is the top one, while y grows upwards, so the rows are counted from the other end.
    const double x = area.x1 + column * width, y = area.y1 + (m_pages_down - 1 - row) * height;
    cells.emplace_back(x, y, x + width, y + height);
  }
  return cells;
}

std::uint32_t ComposeSheets(const SheetLayout& layout, const PDFDoc& source,
                            const std::vector<std::uint32_t>& selected_pages, PDFDoc& output) {
  SheetLayout sheet = layout;
  const double width = GetWidth(layout.m_paper_box), height = GetHeight(layout.m_paper_box);
  // The sides change places only when they contradict the orientation asked for: 612 x 792 becomes
  // 792 x 612 for landscape. A square is left alone.
  if (layout.m_is_landscape ? height > width : width > height) sheet.m_paper_box = Rect(0, 0, height, width);
  // Made before the test for an empty selection and before the import, so a wrong layout throws in
  // either case and leaves the output as it was.
  SheetWriter writer(sheet, output);
  if (selected_pages.empty()) return 0;

  // Has to be counted before the import, which adds the source's layers behind these.
  const std::size_t old_layer_count = CountLayers(output);
  std::vector<Page> pages = output.ImportPages(GetSelectedPages(source, selected_pages));
  for (const Page& page : pages)
    RemoveAnnotations(page, layout.m_annotations == SheetLayout::e_without_annotations);
  if (layout.m_annotations == SheetLayout::e_with_comment_summary)
    AppendCommentSummary(source, selected_pages, pages, output);
  if (layout.mp_layer_visibility)
    SetLayerVisibility(*layout.mp_layer_visibility, source, output, old_layer_count);
  for (const Page& page : pages) {
    // Asked before each page. After a cancellation the sheet already begun is still finished
    // below, with the pages it has.
    if (layout.mp_cancel && *layout.mp_cancel) break;
    writer.Add(page);
  }
  writer.Finish();
  // The pages that the summary added, which is 0 without one. A cancellation doesn't change the
  // number.
  return static_cast<std::uint32_t>(pages.size() - selected_pages.size());
}

}  // namespace flx::PDF::Print
