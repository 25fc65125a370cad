/*
 * Writes elements as content for a page, a stream, an appearance or a glyph procedure. Each Begin
 * resets the writer, chooses the resources that will hold the names, and starts the tracked
 * graphics state; End stores the collected data in the target and resets again. In between, an
 * element first has its changes of state written, then its operators, with the objects it refers
 * to replaced by resource names. Until End, the output is kept in memory. That mp_resources is set
 * marks the writer as begun.
 */
#include "PDF/Content/Write/ElementWriterImpl.h"

#include <optional>
#include <string>

#include "Common/Exception.h"
#include "Common/Geometry/Geometry.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Write/PageContents.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Pages/Page.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

// --- Targets

void ElementWriterImpl::Begin(const Page& page, ElementWriter::ContentPlacement placement,
                              bool page_coordinates, bool compress, Obj* resources) {
  Reset();
  m_page = page.GetSDFObj();
  FLX_CHECK(m_page, "");
  FLX_CHECK(m_page->GetDoc(), "The page is not valid");
  const Common::Matrix2D to_page =
      page_coordinates ? IMPL_FLX_PageGetDefaultMatrixForBox(m_page, false, Page::e_crop, Page::e_0).Inverse()
                       : Common::Matrix2D();
  m_save_guard = SDF::SaveGuard(m_page->GetDoc());
  m_placement = placement;
  m_compress = compress;
  // Reads m_page and m_placement, which must be set by now.
  ChoosePageResources(resources);
  m_state.Begin(false, nullptr);
  // EndPage writes the matching "Q", so that the state set here doesn't reach other content of the
  // page. Replaced content has no neighbours and needs neither.
  if (placement != ElementWriter::e_replace) m_output.WriteOperator(" q");
  if (!to_page.IsIdentity()) m_output.WriteOperator(to_page, "cm");
}

// Unless the content is replaced without given resources, the page gets its dictionary here
// already, not at End.
void ElementWriterImpl::ChoosePageResources(Obj* given) {
  if (!given && m_placement == ElementWriter::e_replace) {
    // The page still keeps its old dictionary; EndPage puts this one in its place.
    Obj* const resources = m_page->GetDoc()->CreateIndirectDict();
    m_namer.Begin(*m_page->GetDoc(), *resources, m_page);
    mp_resources = resources;
    return;
  }
  Obj* resources = given ? given : FindResources(*m_page);
  // Putting the page's own dictionary again would replace it by a copy.
  if (given ? given != m_page->FindObj(SDF::e_Resources) : !resources)
    resources =
        SDF::PutValue(*m_page, SDF::e_Resources, given ? given : m_page->GetDoc()->CreateIndirectDict());
  // Names must go into the dictionary that PutValue returned, which may be a copy of the given
  // one.
  m_namer.Begin(*m_page->GetDoc(), *resources, nullptr);
  mp_resources = resources;
}

void ElementWriterImpl::Begin(SDF::SDFDoc& doc, Obj* stream, bool compress) {
  Reset();
  BeginStream(doc, stream, *doc.CreateIndirectDict(), compress);
}

void ElementWriterImpl::BeginAppearance(SDF::SDFDoc& doc, Obj* stream) {
  Reset();
  // Owned by the writer until EndStream hands it to the stream. If the writer is dropped or begins
  // again before that, it is freed.
  mp_direct_resources = std::make_unique<SDF::Dict>();
  BeginStream(doc, stream, *mp_direct_resources, true);
}

// The names go into the font's dictionary, which EndStream then enters as the /Resources of the
// procedure.
void ElementWriterImpl::BeginGlyph(Obj& procedure, Obj& font_resources) {
  Reset();
  BeginStream(*procedure.GetDoc(), &procedure, font_resources, true);
}

void ElementWriterImpl::BeginStream(SDF::SDFDoc& doc, Obj* stream, Obj& resources, bool compress) {
  mp_doc = &doc;
  m_save_guard = SDF::SaveGuard(&doc);
  mp_existing_stream = stream;
  m_compress = compress;
  m_namer.Begin(doc, resources, stream);
  m_state.Begin(true, stream);
  // Only now has it begun.
  mp_resources = &resources;
}

Obj* ElementWriterImpl::End() {
  FLX_CHECK(mp_resources, "The writer has not begun");
  m_save_guard.Check();
  Obj* const stream = m_page ? EndPage() : EndStream();
  Reset();
  return stream;
}

// Leaves m_placement and m_compress as they are: Begin for a page sets both, BeginStream sets
// m_compress, and EndStream doesn't read the placement.
void ElementWriterImpl::Reset() {
  m_page = mp_existing_stream = mp_resources = nullptr;
  mp_doc = nullptr;
  mp_direct_resources.reset();
  m_output.Clear();
  m_namer.Clear();
  m_state.Clear();
  m_used_codes.Clear();
}

Obj* ElementWriterImpl::EndPage() {
  if (m_placement == ElementWriter::e_replace) {
    m_namer.SetSource(nullptr);
    // Has to come before the page's /Resources are exchanged below.
    ForEachAppearance(*m_page, [&](Obj& stream) { m_namer.MakeSelfContained(stream); });
    Obj* const stream = ReplacePageContent(*m_page, m_output.GetData(), CreateEncoder());
    // Given resources were entered at Begin; only the new dictionary of ChoosePageResources is
    // still to be put.
    if (m_page->FindObj(SDF::e_Resources) != mp_resources)
      SDF::PutValue(*m_page, SDF::e_Resources, mp_resources);
    return stream;
  }
  // The matrix and the clip of an open group would hold for the content that follows.
  while (m_state.GetSavedCount() > 0) m_state.Restore();
  // Closes the "q" from Begin, which is the innermost one now that the groups are closed. The
  // blanks keep it apart from the content on both sides.
  m_output.GetWriter().WriteString(" Q ");
  const auto add = m_placement == ElementWriter::e_behind ? AddPageContentBehind : AddPageContentOver;
  return add(*m_page, m_output.GetData(), CreateEncoder());
}

Obj* ElementWriterImpl::EndStream() {
  // Forms have thousands of appearances that are too short to gain from it.
  constexpr std::size_t least_compressed_size = 200;
  // Applies only to BeginAppearance. GetData writes the waiting strings first, so they count in
  // the size.
  if (mp_direct_resources && m_output.GetData().size() < least_compressed_size) m_compress = false;
  Obj* stream = mp_existing_stream;
  if (stream) {
    stream->SetStreamData(m_output.GetData(), CreateEncoder());
  } else {
    stream = mp_doc->CreateIndirectStream(m_output.GetData(), CreateEncoder());
  }
  // With release() the stream takes over the direct dictionary, and the following Reset has
  // nothing to free.
  stream->Put(SDF::e_Resources, mp_direct_resources ? mp_direct_resources.release() : mp_resources);
  return stream;
}

std::unique_ptr<Filters::Filter> ElementWriterImpl::CreateEncoder() const {
  // Without an encoder the data is stored as it is.
  return m_compress ? std::make_unique<Filters::FlateEncode>(nullptr) : nullptr;
}

// --- Elements

void ElementWriterImpl::StartElement(const Element* element) {
  FLX_CHECK(mp_resources, "The writer has not begun");
  m_save_guard.Check();
  FLX_CHECK(element, "Bad element");
  // Set anew for each element, because elements in a row may come from different containers.
  m_namer.SetSource(element->GetContainerObj());
}

void ElementWriterImpl::WriteElement(Element* element) {
  StartElement(element);
  // "Q" would discard the state at once.
  if (element->GetType() != Element::e_group_end) m_state.WriteChanges(*element);
  WriteOperators(*element);
}

void ElementWriterImpl::WritePlacedElement(Element* element) {
  // WriteElement does this again, but a bad element or a writer that hasn't begun must fail before
  // the state is saved.
  StartElement(element);
  m_state.Save();
  try {
    WriteElement(element);
  } catch (...) {
    // Callers that pass over the element must not go on in its state.
    m_state.Restore();
    throw;
  }
  m_state.Restore();
}

void ElementWriterImpl::WriteGStateChanges(Element* element) {
  StartElement(element);
  m_state.WriteChanges(*element);
  // The transform is now part of the written state. If the element were written afterwards with
  // it, it would apply twice.
  element->GetGState()->SetTransform({});
}

void ElementWriterImpl::WriteOperators(const Element& element) {
  switch (element.GetType()) {
    case Element::e_null:
      // A null element has no operator, but ends the line of collected strings.
      return m_output.FlushText();
    case Element::e_path:
      return WritePath(element);
    case Element::e_text_begin:
      return m_output.WriteOperator("BT");
    case Element::e_text:
      return WriteTextRun(element);
    case Element::e_text_new_line:
      return WriteNewLine(element);
    case Element::e_text_end:
      return m_output.WriteOperator("ET");
    case Element::e_image:
      return WriteXObject(element, SDF::e_XObject, "Im", "Do");
    case Element::e_inline_image:
      return WriteInlineImage(element);
    case Element::e_shading:
      return WriteXObject(element, SDF::e_Shading, "Sh", "sh");
    case Element::e_form:
      return WriteXObject(element, SDF::e_XObject, "Fm", "Do");
    case Element::e_group_begin:
      return m_state.Save();
    case Element::e_group_end:
      return m_state.Restore();
    case Element::e_marked_content_begin:
      return WriteMarkedContent(element.GetMCTag(), element.GetMCPropertyDict(), false);
    case Element::e_marked_content_end:
      return m_output.WriteOperator("EMC");
    case Element::e_marked_content_point:
      return WriteMarkedContent(element.GetMCTag(), element.GetMCPropertyDict(), true);
  }
}

void ElementWriterImpl::WritePath(const Element& element) {
  const PathView path = element.GetPath();
  // Before anything is written: half a path would become part of the next one.
  std::size_t data_itr = 0;
  // Adds up what the segments need before the first is written. A move and a cubic curve need 2 +
  // 6 = 8 numbers; with only 7, the curve fails here.
  const std::size_t data_end = path.points.size();
  for (const std::uint8_t type : path.types) {
    if (type == e_moveto || type == e_lineto) FLX_CHECK(data_itr+2<=data_end, "Corrupted path data.");
    if (type == e_conicto || type == e_rect) FLX_CHECK(data_itr+4<=data_end, "Corrupted path data.");
    if (type == e_cubicto) FLX_CHECK(data_itr+6<=data_end, "Corrupted path data.");
    if (type <= e_closepath) data_itr += GetCoordinateCount(static_cast<PathSegmentType>(type));
  }
  WriteSegments(path);

  // The clipping operator has to stand between the path and the operator that paints it; the clip
  // then holds from the next element on. A path that only clips is ended by "n".
  if (element.IsClippingPath()) m_output.WriteOperator(element.IsClipWindingFill() ? "W" : "W*");
  if (!element.IsFilled()) return m_output.WriteOperator(element.IsStroked() ? "S" : "n");
  if (element.IsStroked()) return m_output.WriteOperator(element.IsWindingFill() ? "B" : "B*");
  m_output.WriteOperator(element.IsWindingFill() ? "f" : "f*");
}

void ElementWriterImpl::WriteSegments(PathView path) {
  Common::Point start, current;
  WalkPath(path, [&](PathSegmentType type, const double* p) {
    const std::size_t count = GetCoordinateCount(type);
    if (type == e_conicto) {
      // Content has no quadratic curves, but each equals a cubic one.
      const auto control = [](double end, double middle) { return end + (middle - end) * 2 / 3; };
      // Both control points lie two thirds of the way from their end point to the quadratic one.
      // From 0 over 3 to 6, they are at 2 and 4.
      m_output.WriteOperands({{control(current.x, p[0]), control(current.y, p[1]), control(p[2], p[0]),
                               control(p[3], p[1]), p[2], p[3]}});
    } else {
      m_output.WriteOperands({p, count});
    }
    // Indexed by the segment type, so the order must follow that enum. Both kinds of curve end up
    // as "c".
    constexpr std::string_view keywords[] = {"", "m", "l", "c", "c", " re", "h"};
    m_output.WriteOperator(keywords[type]);

    if (type == e_moveto || type == e_rect) start = {p[0], p[1]};
    // Closing a path leads back to the start of its subpath, and a rectangle ends at its first
    // corner. The next quadratic curve is computed from this point.
    current = type == e_rect || type == e_closepath ? start : Common::Point{p[count - 2], p[count - 1]};
  });
}

void ElementWriterImpl::WriteTextRun(const Element& element) {
  const std::span<const std::uint8_t> codes = element.GetTextBytes();
  if (const Font& font = element.GetGState()->GetFont()) m_used_codes.Record(font, codes);
  // Only collects the codes. The operator is written when something other than text follows.
  m_output.ShowText(codes, element.GetPosAdjustment());
}

void ElementWriterImpl::WriteNewLine(const Element& element) {
  double dx = 0, dy = 0;
  element.GetNewTextLineOffset(dx, dy);
  // "T*" moves down by the leading in force: with a leading of 12, it stands for the offset (0,
  // -12). That is right only if the leading is known to be set in this content.
  if (dx == 0 && -dy == element.GetGState()->GetLeading() && m_state.IsKnown(GState::e_leading))
    return m_output.WriteOperator("T*");
  m_output.WriteOperator({dx, dy}, "Td");
}

void ElementWriterImpl::WriteXObject(const Element& element, SDF::StdName category, const char* prefix,
                                     const char* keyword) {
  Obj* const xobject = element.GetXObject();
  FLX_CHECK(xobject, "Bad xobj");
  m_output.WriteOperator(m_namer.GetResourceName(category, prefix, *xobject), keyword);
}

void ElementWriterImpl::WriteInlineImage(const Element& element) {
  const std::int32_t height = element.GetImageHeight();
  // Rows are padded to whole bytes: 10 pixels of one component with 1 bit take (10 + 7) / 8 = 2
  // bytes. The product is taken in 64 bits, as it may exceed 32.
  const std::int64_t row_size =
      (std::int64_t{element.GetImageWidth()} * element.GetComponentNum() * element.GetBitsPerComponent() +
       7) /
      8;
  // Counts the complete rows in the data. A row size of 0 counts as complete, which avoids the
  // division.
  const std::int64_t rows = row_size > 0 ? element.GetImageDataSize() / row_size : height;
  if (rows >= height) return WriteInlineImageRows(element, height);
  if (rows == 0) return;
  // Readers would take what follows for the missing samples. So the image ends with its last row, in its
  // place.
  const double part = static_cast<double>(rows) / height;
  m_output.WriteOperator("q");
  // The top of an image lies at y = 1. With 3 of 4 rows the matrix scales the height by 0.75 and
  // shifts it up by 0.25, so the rows stay where they were.
  m_output.WriteOperator(Common::Matrix2D(1, 0, 0, part, 0, 1 - part), "cm");
  WriteInlineImageRows(element, static_cast<std::int32_t>(rows));
  m_output.WriteOperator("Q");
}

void ElementWriterImpl::WriteInlineImageRows(const Element& element, std::int32_t rows) {
  const ColorSpace space = element.IsImageMask() ? ColorSpace() : element.GetImageColorSpace();
  const Obj* space_obj = space.GetSDFObj();
  // Declared outside the condition because space_obj points into it until the entry is written.
  std::optional<SDF::Name> space_name;
  if (space && (!space_obj || space_obj->GetDoc()))
    space_obj = &space_name.emplace(m_namer.GetColorSpaceName(space));
  const std::unique_ptr<Filters::Filter> samples = element.GetImageData();

  Filters::FilterWriter& writer = m_output.GetWriter();
  const auto write_entry = [&](std::string_view key, const Obj& value) {
    writer.WriteString(key);
    value.Write(writer);
    writer.WriteUChar('\r');
  };
  // The height is that of the rows being written, which may be less than the element's.
  writer.WriteString("BI\r/W " + std::to_string(element.GetImageWidth()) + "/H " + std::to_string(rows) +
                     "/BPC " + std::to_string(element.GetBitsPerComponent()));
  if (space_obj) write_entry("/CS ", *space_obj);
  if (const Obj* const decode = element.GetDecodeArray()) write_entry("/D ", *decode);
  if (element.IsImageMask()) writer.WriteLine("/IM true");
  if (m_may_interpolate && element.IsImageInterpolate()) writer.WriteLine("/I true");
  const auto intent = static_cast<RenderingIntent>(element.GetImageRenderingIntent());
  // An intent outside the known range gets no entry.
  if (intent >= 0 && intent < e_unknown_intent)
    write_entry("/Intent ", SDF::Name(GetRenderingIntentName(intent)));
  // Behind a carriage return, some readers would take a first sample of 10 for the rest of the line end.
  writer.WriteString("ID ");
  Filters::FilterReader reader(*samples);
  writer.WriteFilter(reader);
  writer.WriteString("\rEI\r");
}

void ElementWriterImpl::WriteMarkedContent(const Obj* tag, Obj* properties, bool is_point) {
  // Stands in for a missing tag, since the operators need one as their first operand.
  const SDF::Name no_tag("null");
  if (!tag) tag = &no_tag;
  if (!properties) return m_output.WriteOperator(*tag, is_point ? "MP" : "BMC");
  std::optional<SDF::Name> name;
  // Properties that belong to a document are referred to by a resource name; others are written
  // out in place.
  if (properties->GetDoc())
    properties = &name.emplace(m_namer.GetResourceName(SDF::e_Properties, "Pr", *properties));
  m_output.WriteOperand(*tag);
  m_output.WriteOperator(*properties, is_point ? "DP" : "BDC");
}

}  // namespace flx::PDF
