/*
 * Replaces the content of pages picked by the triggers with image slices and the text above them.
 * AnalysePage marks such pages, and TakePage flattens those marked before, so the order of these
 * calls matters. FlattenPage scans the page, lets a trial rendering classify its text if need be,
 * draws the slices and swaps the content. One rasterizer and one budget serve all pages in turn.
 * The optional page list receives a copy of the old page where the content was replaced, and
 * otherwise the page itself.
 */
#include "WebPackage/Flatten/PageFlattener.h"

#include <algorithm>
#include <array>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"
#include "WebPackage/Flatten/FlattenPageReader.h"
#include "WebPackage/Flatten/KeptContent.h"

namespace flx::PDF {
namespace {

// Of the longer side, if the whole page is analysed.
constexpr double s_analysis_pixels = 2500;

struct Limits {
  double clip_ratio, overlap_ratio, overlap_count;
};

// The threshold setting picks the row, so it has to lie between 0 and 4. Each limit grows from row
// to row.
constexpr std::array<Limits, 5> s_limits = {
    {{0, 0, 0}, {0.1, 0.02, 75}, {0.2, 0.1, 150}, {0.5, 0.3, 500}, {0.99, 0.99, 400'000'000}}};

FlattenTriggers AddOverprint(FlattenTriggers triggers, bool simulates_overprint) {
  triggers.overprint = simulates_overprint;
  return triggers;
}

void WriteSlices(const std::vector<PictureSlice>& slices, ContentFilter& output) {
  ElementBuilder builder;
  // A group around each image confines its matrix to it. The box is given by its corners, and the
  // image by corner and extent: x from 10 to 110 makes a width of 100.
  for (const PictureSlice& slice : slices) {
    output.Take(*builder.CreateGroupBegin());
    const Rect& box = slice.box;
    output.Take(*builder.CreateImage(slice.image, box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1));
    output.Keep();
    output.Take(*builder.CreateGroupEnd());
  }
}

// The old one, for whoever still has to read the text. It is no part of the page tree, so it needs all that
// it inherits.
Page CopyPage(SDF::SDFDoc& doc, const Page& page) {
  SDF::Obj* const copy = doc.AddObj(page.GetSDFObj()->Clone());
  // These are the attributes that PDF lets a page inherit. What the page defines itself takes
  // precedence and isn't replaced.
  for (const SDF::StdName key : {SDF::e_Resources, SDF::e_MediaBox, SDF::e_CropBox, SDF::e_Rotate}) {
    const SDF::Obj* const value = IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), key);
    if (value && !copy->FindObj(key)) copy->Put(key, value->Clone());
  }
  return Page(copy);
}

void ReportProc(const char* message, void* data) {
  // The data is the settings object that FlattenPage registers together with this callback.
  const auto& settings = *static_cast<const PageFlattener::Settings*>(data);
  if (settings.report) settings.report(message);
}

void AddDefaultGroup(SDF::Obj& page) {
  // A group that the page already has stays, whatever its colour space.
  if (SDF::FindDict(&page, SDF::e_Group)) return;
  SDF::Obj* const group = page.PutDict(SDF::e_Group);
  group->PutName(SDF::e_Type, "Group");
  group->PutName(SDF::e_S, "Transparency");
  group->PutName(SDF::e_CS, "DeviceRGB");
  group->PutBool(SDF::e_I, false);
  group->PutBool(SDF::e_K, false);
}

}  // namespace

// The trigger scan is built from m_simulates_overprint, which therefore has to be declared before
// it: members are initialised in the order of their declaration.
PageFlattener::PageFlattener(SDF::SDFDoc& doc, const Settings& settings)
    : m_doc(doc),
      m_settings(settings),
      m_simulates_overprint(RasterizerBase::SimulatesOverprint(settings.overprint, &doc)),
      m_trigger_scan(AddOverprint(settings.triggers, m_simulates_overprint)) {
  // Without optional content the context stays null, and that null is what the scans and the
  // rasterizer are given.
  if (IMPL_FLX_PDFDocHasOC(doc))
    mp_context = std::make_unique<OCG::Context>(OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(doc)));
  m_rasterizer.SetOCGContext(mp_context.get());
  m_rasterizer.SetAntiAliasing(true);
  m_rasterizer.SetImageSmoothing(true);
  // Only the page's content is replaced. Annotations remain on the page and would appear twice if
  // the picture showed them too.
  m_rasterizer.SetDrawAnnotations(false);
  m_rasterizer.SetOverprint(settings.overprint);
  const Limits& limits = s_limits[settings.threshold];
  m_rasterizer.SetFlattenerThresholds(limits.clip_ratio, limits.overlap_ratio, limits.overlap_count);
  m_rasterizer.SetTextFlatteningFlags(settings.triggers.patterns, settings.triggers.type3_fonts,
                                      settings.triggers.stroked_text);
}

PageFlattener::~PageFlattener() = default;

bool PageFlattener::AnalysePage(const Page& page) {
  try {
    if (!m_trigger_scan.IsFlattened(page, mp_context.get())) return false;
  } catch (const Common::Exception&) {
    // A page that can't be scanned isn't marked, so TakePage passes it on unchanged.
    return false;
  }
  // The object number identifies the page, so TakePage recognises it through another Page object
  // as well.
  m_marked_pages.insert(page.GetSDFObj()->GetObjNum());
  return true;
}

bool PageFlattener::TakePage(const Page& page) {
  if (m_marked_pages.contains(page.GetSDFObj()->GetObjNum())) {
    try {
      if (FlattenPage(page)) return true;
    } catch (const Common::Exception&) {
      // It is shown as it is.
    }
  }
  if (m_settings.page_list) m_settings.page_list->push_back(page);
  return false;
}

bool PageFlattener::FlattenPage(const Page& page) {
  Rect page_box = page.GetBox(Page::e_crop);
  // Analyse divides by the width and height of this box, and corners in reverse order would make
  // them negative.
  page_box.Normalize();
  ElementNumbers numbers;
  const FlattenTriggers& triggers = m_settings.triggers;
  // This has to be the first walk with these numbers, for it settles where each form's content
  // ends. The reader and KeptContentWriter below use the same object to find their flags.
  PreScanResult scan =
      PreScan(page, page_box, mp_context.get(), numbers, m_budget,
              {triggers.patterns, triggers.type3_fonts, triggers.stroked_text}, m_simulates_overprint);
  if (scan.needs_analysis) Analyse(page, page_box, numbers.GetTotal(), scan);

  // Not before: the analysis would say it too.
  m_rasterizer.SetErrorCallback(ReportProc, const_cast<Settings*>(&m_settings));
  // The rasterizer outlives this page, so the callback is removed on every way out, exceptions
  // included.
  const Common::ScopeExit end([this] { m_rasterizer.SetErrorCallback(nullptr, nullptr); });
  FlattenPageReader reader(numbers, scan.flags);
  std::vector<PictureSlice> slices = DrawSlices(page, page_box, reader, m_rasterizer,
                                                {.dpi = triggers.dpi,
                                                 .max_image_pixels = triggers.max_image_pixels,
                                                 .prefers_jpeg = m_settings.prefers_jpeg,
                                                 .jpeg_quality = m_settings.jpeg_quality});
  // Nothing has been changed yet, so TakePage can list the page as it is.
  if (slices.empty()) return false;
  try {
    ReplaceContent(page, slices, numbers, scan);
  } catch (...) {
    // The slices are freed whatever was thrown. The exception then goes on to TakePage, which
    // falls back to the page itself if it is a Common::Exception.
    FreeSlices(slices);
    throw;
  }
  return true;
}

// Draws the text and what lies around it, to see what is hidden and what is mixed.
void PageFlattener::Analyse(const Page& page, const Rect& page_box, int element_count, PreScanResult& scan) {
  // Without a box to analyse, a single unit drawn as a single pixel is enough, since only the
  // classes are wanted and not the picture.
  const Rect area =
      scan.analysis_box.value_or(Rect(page_box.x1, page_box.y1, page_box.x1 + 1, page_box.y1 + 1));
  const double width = area.x2 - area.x1, height = area.y2 - area.y1;
  // The resolution is that of the whole page at 2500 pixels. On a page of 600 by 800, a box of 300
  // by 200 covers 0.5 and 0.25 of the sides, so its longer side gets 1250 pixels. The scale is
  // then about 4.17, and the bitmap about 1250 by 833.
  const double pixels = scan.analysis_box ? std::max(width / (page_box.x2 - page_box.x1),
                                                     height / (page_box.y2 - page_box.y1)) *
                                                s_analysis_pixels
                                          : 1;
  const double scale = pixels / std::max(width, height);
  // A very narrow box would otherwise round down to a bitmap without columns or rows.
  const int columns = std::max(static_cast<int>(width * scale), 1),
            rows = std::max(static_cast<int>(height * scale), 1);
  // Four bytes for each pixel. The std::size_t comes first so that the whole product is computed
  // in that type and can't overflow an int.
  std::vector<std::uint8_t> buffer(std::size_t{4} * columns * rows);
  m_rasterizer.SetDrawsParts(false);
  m_rasterizer.SetFlattening(true);
  ElementReader reader;
  m_rasterizer.Rasterize(reader, page,
                         {.buffer = buffer.data(),
                          .width = columns,
                          .height = rows,
                          .device_matrix = {scale, 0, 0, scale, -area.x1 * scale, -area.y1 * scale},
                          .skips_annotations = true,
                          .is_blank = true});
  // Switched off before a failure is rethrown, because the same rasterizer goes on to draw slices
  // and other pages.
  m_rasterizer.SetFlattening(false);
  m_rasterizer.RethrowFailure();

  const std::span<const std::int8_t> classes = m_rasterizer.GetZIdTable();
  // The classes are matched to the flags by index alone, so a different count would give elements
  // the classes of others.
  FLX_CHECK(static_cast<int>(classes.size()) == element_count, "The page's elements have lost their numbers");
  for (std::size_t i = 0; i < scan.flags.size(); ++i) {
    std::int8_t& flag = scan.flags[i];
    // Only text that the scan wanted to keep is judged anew. What is already drawn or omitted
    // stays so.
    if (flag == FlattenFlag::e_kept) flag = classes[i];
  }
}

bool PageFlattener::UsesCMYKBlending(const Page& page) const {
  const SDF::Obj* const group = SDF::FindDict(page.GetSDFObj(), SDF::e_Group);
  SDF::Obj* const space = group ? group->FindObj(SDF::e_CS) : nullptr;
  // An RGB group rules CMYK out even if overprint is simulated, and a CMYK group settles it the
  // other way. With any other space, or no group at all, the simulation decides.
  const ColorSpace::Type type = space ? ColorSpace(space).GetType() : ColorSpace::e_null;
  if (type == ColorSpace::e_device_rgb) return false;
  return type == ColorSpace::e_device_cmyk || m_simulates_overprint;
}

// The page changes only once all is written.
void PageFlattener::ReplaceContent(const Page& page, const std::vector<PictureSlice>& slices,
                                   ElementNumbers& numbers, const PreScanResult& scan) {
  ContentFilter output(page);
  // The slices go first, so that the text written after them lies on top.
  WriteSlices(slices, output);
  KeptContentWriter(output, numbers, m_budget, scan.flags,
                    {.copies_drawn_text = m_settings.copies_drawn_text,
                     .copies_type3_text = !m_settings.triggers.type3_fonts,
                     .blends_in_cmyk = UsesCMYKBlending(page)})
      .Write(page, mp_context.get());
  // The copy has to be made before End changes the page. It is listed only after End has
  // succeeded, so that a failure there doesn't list the page twice.
  const Page old_page = m_settings.page_list ? CopyPage(m_doc, page) : Page();
  output.End();
  if (m_settings.page_list) m_settings.page_list->push_back(old_page);
  // All colours are those of the screen now.
  SDF::Obj* const resources = SDF::FindDict(page.GetSDFObj(), SDF::e_Resources);
  // PDF would read device RGB colours through this entry if it stayed, and so change those just
  // written.
  if (SDF::Obj* const spaces = SDF::FindDict(resources, SDF::e_ColorSpace)) spaces->Erase(SDF::e_DefaultRGB);
  AddDefaultGroup(*page.GetSDFObj());
}

}  // namespace flx::PDF
