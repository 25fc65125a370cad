/*
 * Turns the elements that a PDF reader delivers into XPS markup, with a picture in place of what
 * markup can't show. Run works through one level until the reader has no more, and ProcessElement
 * picks a method by type. Forms and Type 3 glyphs go through ProcessNested, which enters a level
 * of the reader, calls ProcessElements again and leaves the level. The layer that is handed along
 * carries the clips and groups around an element; a Level saves and restores it as groups begin
 * and end.
 */
#include "PDF2XPS/Paint/ContentWriter.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/Filter.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "PDF2XPS/Paint/ContentState.h"
#include "PDF2XPS/Paint/Gradients.h"
#include "PDF2XPS/Paint/Outline.h"
#include "SDF/Values.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using PDF::Element;
using PDF::GState;

// A picture of both needs pixels of one size. JPEG data are copied, so nothing joins them.
bool KeepsMaskApart(const PDF::ImageBase& image, const PDF::Image& mask) {
  return PDF::IsStoredAsImageFile(image) || mask.GetImageWidth() != image.GetImageWidth() ||
         mask.GetImageHeight() != image.GetImageHeight();
}

// JPEG 2000 data can bring their own opacity, and others have been blended with a colour by it.
bool IsBoundToOpacity(const PDF::ImageBase& image, const SDF::Obj* object) {
  return (object && SDF::AsNumber(object->FindObj("SMaskInData")).value_or(0) != 0) ||
         SDF::FindArray(image.GetSoftMask(), "Matte");
}

// The largest distance between neighbouring samples.
double GetSampleSize(const Element& image) {
  // m_a and m_b are the image's width as a vector, m_c and m_d its height. A side with a single
  // sample has no neighbours and counts as 0: 1 by 10 samples, 300 wide and 50 high, give 5.
  const Matrix2D& ctm = image.GetCTM();
  const int width = image.GetImageWidth(), height = image.GetImageHeight();
  return std::max(width > 1 ? std::hypot(ctm.m_a, ctm.m_b) / width : 0,
                  height > 1 ? std::hypot(ctm.m_c, ctm.m_d) / height : 0);
}

}  // namespace

ContentWriter::ContentWriter(Conversion& conversion, PageRecord& page, PDF::IElementReader& reader,
                             ElementSink& sink, const Matrix2D& to_page, LayerPtr layer)
    : m_conversion(conversion),
      m_page(page),
      m_reader(reader),
      m_sink(sink),
      m_to_page(to_page),
      m_root(std::move(layer)) {}

ContentWriter::~ContentWriter() = default;

void ContentWriter::Run() {
  ProcessElements(m_root);
  // Glyphs wait in m_run for more of the same line; without this the last ones would never be
  // written.
  EndRun();
}

void ContentWriter::RunForm(const SDF::Obj* form) {
  // ProcessNested refuses content in this list, so a form that draws itself comes to an end.
  m_open_content.push_back(form);
  Run();
  m_open_content.pop_back();
}

void ContentWriter::Report(const std::string& message) const {
  if (m_conversion.report) m_conversion.report(message);
}

void ContentWriter::ProcessElements(LayerPtr layer) {
  // Nothing is saved at first: a group end too many inside a form can't restore a layer of its
  // caller.
  Level level{std::move(layer), {}, nullptr};
  const PDF::ContentErrorHandler on_error = [this](const Common::Exception& error) {
    Report("Error: " + error.GetMessage());
  };
  while (m_page.element_count <= m_page.most_elements) {
    Element* const element = PDF::NextSkippingErrors(m_reader, on_error);
    if (!element) return;
    // Charged while a form, an annotation or a glyph procedure is open, as a short file can draw
    // these again and again.
    if (!m_open_content.empty()) m_conversion.allowance.SpendOnElements(1);
    try {
      // A failure costs one element, and the loop goes on. Exhausted memory and a broken sink end
      // it, as the elements that follow would fare no better. The handler for memory stands first
      // because the first that matches wins.
      ProcessElement(*element, level);
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& error) {
      if (m_sink.IsBroken()) throw;
      Report("Error: " + error.GetMessage());
    }
  }
}

void ContentWriter::ProcessElement(Element& element, Level& level) {
  if (element.GetType() != Element::e_text) m_text_mask_layer = nullptr;
  switch (element.GetType()) {
    case Element::e_path:
      return ProcessPath(element, level);
    case Element::e_text:
      return ProcessText(element, level);
    case Element::e_text_end:
      // A text clip takes effect when its text object ends. Moving it out leaves none behind for
      // the next one.
      if (const auto clip = std::move(level.text_clip))
        level.layer = AddClip(level.layer, {clip->outline.operators, clip->outline.points}, {}, true);
      return;
    case Element::e_image:
    case Element::e_inline_image:
      if (IsVisible(element, level.layer)) ProcessImage(element, level.layer);
      return;
    case Element::e_shading:
      if (IsVisible(element, level.layer)) ProcessShading(element, level.layer);
      return;
    case Element::e_form:
      if (element.IsOCVisible()) ProcessForm(element, level.layer);
      return;
    case Element::e_group_begin:
      level.saved.push_back(level.layer);
      return;
    case Element::e_group_end:
      if (level.saved.empty()) return;
      level.layer = std::move(level.saved.back());
      level.saved.pop_back();
      return;
    default:
      return;
  }
}

bool ContentWriter::IsVisible(const Element& element, const LayerPtr& layer) const {
  if (!element.IsOCVisible() || !HasArea(layer->box)) return false;
  PDF::Rect box;
  // What has no box counts as visible. A shading isn't asked for one, as it fills whatever the
  // clip leaves.
  if (element.GetType() == Element::e_shading || !element.GetBBox(box)) return true;
  box.Normalize();
  return box.Meets(layer->box);
}

// --- Images, shadings and forms

// Null for an image that is missing, as has been reported.
std::shared_ptr<xps::ImageBrush> ContentWriter::MakeImageBrush(const PDF::ImageBase& image,
                                                               const SDF::Obj* object,
                                                               ImageParts::Variant variant,
                                                               const RGB& color) {
  ImageParts& images = m_conversion.images;
  const bool is_stencil = variant == ImageParts::e_stencil;
  if (is_stencil && m_conversion.pictures.IsUsedUp()) return nullptr;
  // More parts pending after Add means that this one is new; otherwise nothing is spent. A new
  // stencil of 800 by 600 samples costs 60000.
  const std::size_t count = images.CountPending();
  const ImageParts::Entry part = images.Add(image, object, variant, color);
  // A stencil becomes another part in each colour. Its pixels are bits.
  if (is_stencil && images.CountPending() > count)
    m_conversion.pictures.Spend(double(part.width) * part.height / 8);
  if (part.part_name.empty()) return nullptr;
  m_page.part_names.insert(part.part_name);
  return pdf2xps::MakeBrush({part.part_name, {0, 0, 1, 1}, part.width, part.height});
}

// Told once. Inline images can't lack any: their data end where that many are read.
bool ContentWriter::LacksSamples(const PDF::ImageBase& image, const SDF::Obj* object) {
  if (!object || PDF::IsStoredAsImageFile(image)) return false;
  // The map belongs to the conversion, so an image drawn on many pages is decoded for this once.
  const auto [known, is_new] = m_conversion.damaged_images.try_emplace(object);
  if (!is_new) return known->second;
  // Rows are filled up to whole bytes: 10 samples of one bit take (10 + 7) / 8 = 2. Starting with
  // 64 bits keeps the product from overflowing an int.
  const std::uint64_t row_size =
      (std::uint64_t{1} * image.GetImageWidth() * image.GetComponentNum() * image.GetBitsPerComponent() + 7) /
      8;
  const std::unique_ptr<Filters::Filter> samples = image.GetImageData();
  // Stops once enough has come, and min keeps the unsigned number from passing below zero. Of 100
  // rows of 30 bytes, 2970 bytes leave 30 missing, one row, which is accepted; 2969 leave 31,
  // which is not.
  std::uint64_t missing = row_size * image.GetImageHeight();
  for (std::uint64_t size = samples->Size(); size > 0 && missing > 0; size = samples->Size()) {
    missing -= std::min(size, missing);
    samples->Consume(size);
  }
  // Many images end a byte or two early, which nobody sees.
  known->second = missing > row_size;
  if (known->second) Report("Error: A part of an image is missing");
  return known->second;
}

void ContentWriter::ProcessImage(Element& image, const LayerPtr& layer) {
  const GState& state = *image.GetGState();
  const int width = image.GetImageWidth(), height = image.GetImageHeight();
  const double opacity = Common::Clip(state.GetFillOpacity(), 0, 1);
  if (width <= 0 || height <= 0 || opacity == 0 || GetDeterminant(image.GetCTM()) == 0) return;
  const bool is_stencil = image.IsImageMask();
  if (IsUnseen(is_stencil ? state.GetFillColorSpace() : image.GetImageColorSpace())) return;
  CheckBlending(image, layer);
  const bool is_inline = image.GetType() == Element::e_inline_image;
  const SDF::Obj* const object = is_inline ? nullptr : image.GetXObject();
  // A stencil part has one colour, so a pattern seen through it needs a picture.
  if ((is_stencil && IsPatternSpace(state.GetFillColorSpace())) || IsBoundToOpacity(image, object))
    return PaintPicture(image, layer);
  // The renderer leaves out what is missing, where a file of the image would have to be black.
  if (LacksSamples(image, object)) return PaintPicture(image, layer);
  // XPS viewers smooth all images, which makes rainbows of the fields of a chart.
  constexpr double large_sample = 4;
  const double sample = GetSampleSize(image) * GetPixelsPerUnit();
  // The fineness gives each sample a whole number of pixels, so the fields stay equal: 4.5 pixels
  // times 5 / 4.5 make 5. Images that ask for interpolation may be smoothed and stay images.
  if (sample >= large_sample && !image.IsImageInterpolate() && !m_conversion.pictures.IsUsedUp())
    return PaintPicture(image, layer, std::ceil(sample) / sample);

  // A soft mask wins over a mask. An array names colours to leave out and has no samples of its
  // own, so it is never kept apart.
  SDF::Obj* const mask = image.GetSoftMask() ? image.GetSoftMask() : image.GetMask();
  const bool has_mask = !is_stencil && mask && (mask->IsStream() || mask->IsArray());
  const bool keeps_apart = has_mask && mask->IsStream() && KeepsMaskApart(image, PDF::Image(mask));
  const RGB color = is_stencil ? ToRGB(state.GetFillColorSpace(), state.GetFillColor()) : s_black;
  const ImageParts::Variant variant = is_stencil                 ? ImageParts::e_stencil
                                      : has_mask && !keeps_apart ? ImageParts::e_with_masks
                                                                 : ImageParts::e_opaque;
  const auto brush = MakeImageBrush(image, object, variant, color);
  if (!brush) return;
  brush->SetOpacity(opacity);
  xps::Path path;
  path.SetFill(brush);
  // As a brush of its own, the mask needn't have the image's size. If it can't be made, the image
  // is left out too, since it would show what the mask hides.
  if (keeps_apart) {
    const PDF::Image mask_image(mask);
    const auto mask_brush = MakeImageBrush(
        mask_image, mask, mask_image.IsImageMask() ? ImageParts::e_stencil : ImageParts::e_as_alpha, s_black);
    if (!mask_brush) return;
    path.SetOpacityMask(mask_brush);
  }
  path.SetPathData(MakeGeometry({0, 0, 1, 1}));
  path.SetBlendMode(std::string(GetBlendName(state)));
  // The first row is the highest.
  path.SetRenderTransform(xps::Matrix2D(image.GetCTM() * Matrix2D(1, 0, 0, -1, 0, 1)));
  // An image's own soft mask takes the place of the state's.
  if (const LayerPtr target = image.GetSoftMask() ? layer : PrepareLayer(image, layer)) Write(path, target);
}

void ContentWriter::ProcessShading(Element& element, const LayerPtr& layer) {
  const GState& state = *element.GetGState();
  const double opacity = Common::Clip(state.GetFillOpacity(), 0, 1);
  if (opacity == 0) return;
  CheckBlending(element, layer);
  const PDF::Shading shading = element.GetShading();
  const auto brush = MakeGradientBrush(shading, element.GetCTM(), opacity, false);
  if (!brush) return PaintPicture(element, layer);
  // The shading's box is in its own space, so the element's matrix goes with it. A rectangle takes
  // a corner and a size, not two corners.
  LayerPtr clipped = layer;
  if (shading.HasBBox()) {
    const PDF::Rect box = shading.GetBBox();
    const double points[] = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
    const std::uint8_t type = PDF::e_rect;
    clipped = AddClip(layer, {{&type, 1}, points}, element.GetCTM(), true);
    if (!HasArea(clipped->box)) return;
  }
  xps::Path path;
  // A shading has no outline, so the box of the layer serves as its path.
  path.SetPathData(MakeGeometry(clipped->box));
  path.SetFill(brush);
  path.SetBlendMode(std::string(GetBlendName(state)));
  if (const LayerPtr target = PrepareLayer(element, clipped)) Write(path, target);
}

template <class Begin>
void ContentWriter::ProcessNested(const SDF::Obj* content, const LayerPtr& layer, Begin&& begin) {
  if (std::find(m_open_content.begin(), m_open_content.end(), content) != m_open_content.end()) return;
  if (m_conversion.allowance.IsUsedUp()) return;
  m_conversion.allowance.Enter(content);
  // Comes before the guard: should it throw, no level has been entered, and End would close the
  // caller's.
  begin();
  m_open_content.push_back(content);
  // Runs after an exception too, so the caller's loop goes on with the reader back at its own
  // level.
  const Common::ScopeExit end([this] {
    m_open_content.pop_back();
    m_reader.End();
  });
  ProcessElements(layer);
}

void ContentWriter::ProcessForm(Element& element, const LayerPtr& layer) {
  const PDF::FormXObj& form = *element.GetFormXObj();
  LayerPtr inner = layer;
  PDF::Rect box;
  if (form.GetBBox(box)) {
    const double points[] = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
    const std::uint8_t type = PDF::e_rect;
    // The form hasn't been entered yet, so the element's matrix still lacks the form's own.
    inner = AddClip(layer, {{&type, 1}, points}, element.GetCTM() * form.GetMatrix(), true);
  }
  if (!HasArea(inner->box)) return;
  bool is_isolated = false, is_knockout = false;
  if (!form.IsTransparencyGroup(is_isolated, is_knockout))
    return ProcessNested(element.GetXObject(), inner, [this] { m_reader.FormBegin(); });

  CheckBlending(element, inner);
  // In a knockout group each element replaces those before it, which the layers don't do. The
  // content is written all the same.
  if (is_knockout) AddToOverlay(inner->box);
  const double opacity = Common::Clip(element.GetGState()->GetFillOpacity(), 0, 1);
  std::shared_ptr<const xps::Brush> mask;
  if (opacity == 0 || !FindMask(element, inner->box, mask)) return;
  const std::string_view blend_mode = GetBlendName(*element.GetGState());
  // A group that changes nothing adds no layer. Otherwise opacity and mask apply to the whole, so
  // that overlapping elements don't show through each other.
  if (opacity < 1 || mask || !blend_mode.empty())
    inner = AddGroup(inner, opacity, std::move(mask), blend_mode);
  ProcessNested(element.GetXObject(), inner, [this] { m_reader.GroupFormBegin(); });
}

void ContentWriter::ProcessType3Text(Element& text, const LayerPtr& layer) {
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    // A code without a procedure leaves no mark, and the glyphs after it are still painted.
    const SDF::Obj* const procedure = text.GetGState()->GetFont().GetType3GlyphStream(it->char_code);
    if (procedure) ProcessNested(procedure, layer, [&] { m_reader.Type3FontBegin(&*it); });
  }
}

}  // namespace flx::pdf2xps
