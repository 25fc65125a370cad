/*
 * Writes laid-out lines, glyphs and pictures as the content of PDF pages. FlowToPDFStream passes
 * its calls on to FlowToPDFStreamImpl, whose path and text writers share one builder, one element
 * writer and one set of page content. Whatever waits in one of them must therefore be written
 * before the other goes on: drawing ends the text, glyphs flush the path, and a picture does both.
 * Content belongs between BeginPage and EndPage, which completes the fonts and appends the page.
 * Fonts and pictures are kept across pages until BeginDoc.
 */
#include "Layout/ToPDF/FlowToPDFStream.h"

#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "EMF2PDF/EMF2PDF.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/ToPDF/FlowPathWriter.h"
#include "Layout/ToPDF/FlowTextWriter.h"
#include "Layout/ToPDF/FlowToPDFFontFactory.h"
#include "PDF/Base/Rect.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriterImpl.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/ImageEncoding.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {

class FlowToPDFStreamImpl {
public:
  FlowToPDFStreamImpl(PDFDoc& doc, Layout::RunInfo* run_info)
      : m_doc(doc), mp_run_info(run_info), fonts(doc.GetSDFDoc(), run_info) {}

  // Drops everything that refers to objects in the document. The page count and the known losses
  // stay, because BeginPage also comes here in the middle of a run: page numbers in messages go
  // on, and no loss is told twice.
  void BeginDoc() {
    fonts.Reset();
    m_images.clear();
    m_metafiles.clear();
  }
  void BeginPage(std::int32_t width, std::int32_t height);
  void EndPage();
  void AddImage(const Layout::ImageRecord& image);
  // What comes next belongs to a path.
  FlowPathWriter& GetPath() {
    text.EndText();
    return path;
  }

private:
  void BeginClip(Common::Point top_left, Common::Point right, Common::Point up);
  Image FindImage(std::span<const std::uint8_t> data);
  Image ImportImage(std::span<const std::uint8_t> data);
  // A form as large as the picture; null when it can't be read.
  SDF::Obj* FindMetafile(std::span<const std::uint8_t> data, Common::Point size);
  SDF::Obj* ImportMetafile(std::span<const std::uint8_t> data, Common::Point size);
  void Warn(const std::string& message, std::uint32_t line);

  PDFDoc& m_doc;
  Layout::RunInfo* const mp_run_info;
  Page m_page;
  // Counts the pages begun, for messages only.
  std::uint32_t m_page_count = 0;
  // By address and length. One that can't be read has no object.
  std::map<std::pair<const void*, std::size_t>, Image> m_images;
  // By address, length and size on the page, since the lines of a larger picture aren't wider.
  std::map<std::tuple<const void*, std::size_t, double, double>, SDF::Obj*> m_metafiles;
  // What the pictures lack, as far as the run has heard of it.
  std::set<std::string> m_losses;
  // These two, the fonts and the pen are declared before path and text, which are constructed with
  // them. Members are made in the order of their declaration.
  ElementBuilder m_builder;
  ElementWriterImpl m_writer;

public:
  FlowToPDFFontFactory fonts;
  FlowPen pen;
  FlowPathWriter path{m_builder, m_writer, pen};
  FlowTextWriter text{m_builder, m_writer, fonts};
};

void FlowToPDFStreamImpl::BeginPage(std::int32_t width, std::int32_t height) {
  // The document may have been saved since the last page, and its objects moved.
  if (!fonts.AreUsable()) BeginDoc();
  // A page that failed may have left a path, an open text object and a count. They are dropped,
  // not written, since they would end up on the new page.
  path.DropPath();
  text.DropText();
  text.TakeFailedCount();
  m_page = m_doc.PageCreate(Rect(0, 0, Layout::ToPoints(width), Layout::ToPoints(height)));
  m_writer.Begin(m_page, ElementWriter::e_replace, false, true, nullptr);
  m_builder.Reset();
  // Only the height is given, so the pen's other members return to their initial values.
  pen = {.page_height = height};
  ++m_page_count;
}

// The content must be finished before the writer ends, and the fonts are updated after the last
// code of the page. The page is appended last, so an exception in an earlier step keeps it out of
// the document.
void FlowToPDFStreamImpl::EndPage() {
  // Taking the count also resets it for the next page. A count of 3 on the second page reads "3
  // characters on page 2 are in no installed font".
  if (const std::uint32_t failed_count = text.TakeFailedCount(); failed_count > 0) {
    const bool is_one = failed_count == 1;
    Warn(std::to_string(failed_count) + (is_one ? " character on page " : " characters on page ") +
             std::to_string(m_page_count) + (is_one ? " is" : " are") + " in no installed font",
         741);
  }
  text.EndText();
  path.FlushPath();
  m_writer.End();
  fonts.UpdateFonts();
  m_doc.PagePushBack(std::exchange(m_page, Page()));
}

void FlowToPDFStreamImpl::AddImage(const Layout::ImageRecord& image) {
  // A side of 0 would also be a divisor when a form is scaled below.
  if (image.data.empty() || image.width == 0 || image.height == 0) return;
  // What came before the picture is written first and so lies beneath it.
  text.EndText();
  path.FlushPath();
  // Measures until the method returns, on whichever way. Without a run there is nothing to add the
  // time to.
  std::optional<Layout::TimedWork> timed_work;
  if (mp_run_info) timed_work.emplace(mp_run_info->GetTimeStats(), Layout::TimeCategory::LayoutImage);
  const Layout::PerSide<double>& crop = image.crop;
  // The crop is in shares of the whole picture: 0.1 at the left and 0.3 at the right leave 0.6. If
  // the visible part is 120 wide, the whole picture is 200 wide.
  const double shown_width = 1 - crop.left - crop.right, shown_height = 1 - crop.up - crop.down;
  // A crop that leaves nothing is ignored, and the picture is shown whole.
  const bool is_cropped = crop != Layout::PerSide<double>() && shown_width > 0 && shown_height > 0;
  // Of the whole picture.
  const Common::Point size = {std::fabs(image.width) / (is_cropped ? shown_width : 1),
                              std::fabs(image.height) / (is_cropped ? shown_height : 1)};
  const bool is_metafile = EMF::EMF2PDF::IsMetafile(image.data);
  SDF::Obj* const xobject = is_metafile ? FindMetafile(image.data, size) : FindImage(image.data).GetSDFObj();
  // The import has already warned. Later uses find the stored null and are left out without a
  // message.
  if (!xobject) return;
  // The sides of the picture as y grows upwards. Its top left corner is at the pen.
  const double cosine = std::cos(image.rotation), sine = std::sin(image.rotation);
  // Since y grows upwards, a positive angle turns clockwise: after a quarter turn "right" points
  // down the page and "up" points to the right.
  Common::Point right = {image.width * cosine, -image.width * sine};
  Common::Point up = {image.height * sine, image.height * cosine};
  Common::Point corner = pen.GetPoint();
  if (is_cropped) {
    // Needs the sides of the visible part, so it comes before they are enlarged to those of the
    // whole picture.
    BeginClip(corner, right, up);
    right = {right.x / shown_width, right.y / shown_width};
    up = {up.x / shown_height, up.y / shown_height};
    // Uses the enlarged sides: with a width of 200 and a left crop of 0.1 the corner moves 20 to
    // the left, and the visible part begins at the pen.
    corner = {corner.x - right.x * crop.left + up.x * crop.up,
              corner.y - right.y * crop.left + up.y * crop.up};
  }
  // The origin of the unit square is its lower left corner, which lies one "up" below the top left
  // corner.
  Common::Matrix2D matrix(right.x, right.y, up.x, up.y, corner.x - up.x, corner.y - up.y);
  // An image is a unit square, but a form has its size already.
  if (is_metafile) matrix *= Common::Matrix2D(1 / size.x, 0, 0, 1 / size.y, 0, 0);
  Element* const element = m_builder.CreateImage(Image(xobject), matrix);
  // In PDF the opacity for fills also applies to images.
  element->GetGState()->SetFillOpacity(image.opacity);
  m_writer.WritePlacedElement(element);
  // Without this the clip would hold for everything that follows on the page.
  if (is_cropped) m_writer.WriteElement(m_builder.CreateGroupEnd());
}

// Until the end of the group.
void FlowToPDFStreamImpl::BeginClip(Common::Point top_left, Common::Point right, Common::Point up) {
  // A clip can only be narrowed, not taken back, except by ending the group that it was set in.
  m_writer.WriteElement(m_builder.CreateGroupBegin());
  m_builder.PathBegin();
  m_builder.MoveTo(top_left.x, top_left.y);
  m_builder.LineTo(top_left.x + right.x, top_left.y + right.y);
  m_builder.LineTo(top_left.x + right.x - up.x, top_left.y + right.y - up.y);
  m_builder.LineTo(top_left.x - up.x, top_left.y - up.y);
  m_builder.ClosePath();
  Element* const clip = m_builder.PathEnd();
  // The path only limits what is shown; it is neither filled nor stroked itself.
  clip->SetPathClip(true);
  clip->SetPathFill(false);
  clip->SetPathStroke(false);
  m_writer.WriteElement(clip);
}

// Bytes aren't compared, only their address and length. A picture that can't be read is stored as
// an empty image, so it is neither tried nor reported again.
Image FlowToPDFStreamImpl::FindImage(std::span<const std::uint8_t> data) {
  const std::pair key(static_cast<const void*>(data.data()), data.size());
  if (const auto known = m_images.find(key); known != m_images.end()) return known->second;
  // The right side is evaluated first, so an import that throws leaves no entry behind.
  return m_images[key] = ImportImage(data);
}

Image FlowToPDFStreamImpl::ImportImage(std::span<const std::uint8_t> data) {
  const SDF::Array hints = MakeQuickFlateHints();
  try {
    return Image::Create(m_doc.GetSDFDoc(), data, &hints);
  } catch (const Common::BadAllocException&) {
    // Lack of memory mustn't pass for a bad picture, so it goes on to the caller.
    throw;
  } catch (const Common::Exception& e) {
    Warn("A picture can't be read and is left out: " + e.GetMessage(), __LINE__);
    return Image();
  }
}

// The sizes must match exactly; the same metafile at two sizes is converted twice.
SDF::Obj* FlowToPDFStreamImpl::FindMetafile(std::span<const std::uint8_t> data, Common::Point size) {
  const std::tuple key(static_cast<const void*>(data.data()), data.size(), size.x, size.y);
  if (const auto known = m_metafiles.find(key); known != m_metafiles.end()) return known->second;
  return m_metafiles[key] = ImportMetafile(data, size);
}

SDF::Obj* FlowToPDFStreamImpl::ImportMetafile(std::span<const std::uint8_t> data, Common::Point size) {
  EMF::EMFConvertParams params;
  // The form is as large as the whole picture on the page, which is why AddImage divides its
  // matrix by that size.
  params.m_target = Rect(0, 0, size.x, size.y);
  // The layout has already fixed both sides, so the picture has to fill them even if that distorts
  // it.
  params.m_keep_aspect = false;
  try {
    EMF::EMF2PDF converter(m_doc.GetSDFDoc());
    SDF::Obj* const form = converter.Convert(m_page, data, params);
    // Many pictures may lack the same font.
    for (const std::string& loss : converter.DescribeLosses()) {
      if (m_losses.insert(loss).second) Warn("A picture isn't complete: " + loss, __LINE__);
    }
    return form;
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& e) {
    Warn("A picture can't be read and is left out: " + e.GetMessage(), __LINE__);
    return nullptr;
  }
}

// Without a run the message is lost, and writing goes on.
void FlowToPDFStreamImpl::Warn(const std::string& message, std::uint32_t line) {
  if (mp_run_info) mp_run_info->GetSink().AddMessage(message, 0, line, "FlowToPDFStream");
}

FlowToPDFStream::FlowToPDFStream(PDFDoc& doc, Layout::RunInfo* run_info)
    : mp_impl(std::make_unique<FlowToPDFStreamImpl>(doc, run_info)) {}
// Defined here because the unique_ptr can only delete the implementation where its class is
// complete.
FlowToPDFStream::~FlowToPDFStream() = default;

void FlowToPDFStream::AddFontProvider(FontSupport::iFontProvider& provider) {
  mp_impl->fonts.AddFontProvider(provider);
}

// The setters go straight to the path and don't end the text. Only calls that add a line or curve
// go through GetPath.
void FlowToPDFStream::SetLineWidth(std::int32_t width) { mp_impl->path.SetLineWidth(width); }
void FlowToPDFStream::SetStrokeColor(std::uint32_t color) { mp_impl->path.SetStrokeColor(color); }
void FlowToPDFStream::SetFillColor(std::uint32_t color) { mp_impl->path.SetFillColor(color); }
void FlowToPDFStream::SetCapStyle(std::uint32_t cap) { mp_impl->path.SetLineCap(cap); }
void FlowToPDFStream::SetLineCap(std::uint32_t cap) { mp_impl->path.SetLineCap(cap); }
void FlowToPDFStream::SetLineJoin(std::uint32_t join) { mp_impl->path.SetLineJoin(join); }
void FlowToPDFStream::SetMiterLimit(double limit) { mp_impl->path.SetMiterLimit(limit); }
void FlowToPDFStream::SetDashArray(std::span<const std::int32_t> dashes) {
  mp_impl->path.SetDashArray(dashes);
}

void FlowToPDFStream::LineBy(std::int32_t dx, std::int32_t dy) { mp_impl->GetPath().LineBy({dx, dy}); }
void FlowToPDFStream::CubicBy(Layout::Point control1, Layout::Point control2, Layout::Point end) {
  mp_impl->GetPath().CubicBy(control1, control2, end);
}
void FlowToPDFStream::QuadraticBy(Layout::Point control, Layout::Point end) {
  mp_impl->GetPath().QuadraticBy(control, end);
}
void FlowToPDFStream::ArcBy(const Layout::Arc& arc) { mp_impl->GetPath().ArcBy(arc); }
void FlowToPDFStream::ClosePath() { mp_impl->path.ClosePath(); }
// Doesn't end the text, so moves between glyphs needn't split a text object.
void FlowToPDFStream::MoveBy(std::int32_t dx, std::int32_t dy) { mp_impl->path.MoveBy({dx, dy}); }

void FlowToPDFStream::SetTextStyle(const Layout::SimpleTextStyle* style) {
  mp_impl->text.SetTextStyle(style);
}
void FlowToPDFStream::SetFontFace(FT::FreeTypeFace* face) { mp_impl->text.SetFontFace(face); }
// The waiting path is written first, to keep the order of painting and to keep path operators out
// of the text object.
void FlowToPDFStream::AddGlyphs(std::span<const ShapedGlyph> glyphs) {
  mp_impl->path.FlushPath();
  mp_impl->text.AddGlyphs(glyphs, mp_impl->pen);
}

void FlowToPDFStream::AddImage(const Layout::ImageRecord& image) { mp_impl->AddImage(image); }
void FlowToPDFStream::BeginPage(std::int32_t width, std::int32_t height) {
  mp_impl->BeginPage(width, height);
}
void FlowToPDFStream::EndPage() { mp_impl->EndPage(); }
void FlowToPDFStream::BeginDoc() { mp_impl->BeginDoc(); }

}  // namespace flx::PDF
