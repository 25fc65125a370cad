/*
 * Prepares the pages of a document and feeds them to the converter one by one. The constructor
 * collects the pages and sets up the flattener and the optimizer. PrepareNext then runs until it
 * returns false, Begin opens the output, and WritePage converts each page before MakeText is asked
 * for its text. The font usage inside the optimizer links the two stages: it is filled during
 * preparation and handed to the converter in Begin.
 */
#include "WebPackage/DocumentPages.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "FDF/FDFDoc.h"
#include "FDF/FormData.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/PDFDoc.h"
#include "WebPackage/Flatten/PageFlattener.h"
#include "WebPackage/FontInfoPart.h"
#include "WebPackage/WebOptions.h"
#include "XPS/PackageWriterContext.h"

namespace flx::webpackage {
namespace {

// A negative option means no limit.
std::uint64_t GetMaxPixels(const WebOptions& options) {
  return options.max_image_pixels < 0 ? UINT64_MAX : static_cast<std::uint64_t>(options.max_image_pixels);
}

PDF::PageFlattener::Settings GetFlattenerSettings(const WebOptions& options) {
  const bool is_simple = options.flatten_content == WebOptions::e_flatten_simple;
  PDF::PageFlattener::Settings settings;
  settings.triggers = {.patterns = is_simple,
                       .paths = is_simple,
                       .images = is_simple,
                       .type3_fonts = is_simple,
                       .blend_modes = is_simple || options.is_compatible,
                       .dpi = static_cast<double>(options.dpi),
                       .max_image_pixels = GetMaxPixels(options)};
  // This cast and the one for overprint carry the number over unchanged, so the values of both
  // enums must stay in step.
  settings.threshold = static_cast<PDF::PageFlattener::Threshold>(options.flatten_threshold);
  settings.prefers_jpeg = options.prefers_jpeg;
  // A negative quality keeps the default of the settings.
  if (options.jpeg_quality >= 0) settings.jpeg_quality = options.jpeg_quality;
  settings.copies_drawn_text = !options.is_compatible;
  settings.overprint = static_cast<PDF::RasterizerBase::OverprintMode>(options.overprint_mode);
  settings.report = options.report;
  return settings;
}

void BeginOptimizer(PDF::Optimizer& optimizer, PDF::PDFDoc& doc, const WebOptions& options) {
  const double dpi = options.dpi;
  PDF::Optimizer::ImageSettings images;
  // For 150 dpi, this gives a limit of 225 and a target of 150. The mono images below get 450 and
  // 300.
  images.m_max_dpi = std::ceil(1.5 * dpi);
  images.m_resample_dpi = dpi;
  images.m_max_pixels = GetMaxPixels(options);
  if (options.prefers_jpeg) {
    images.m_compression_mode = images.e_jpeg;
    images.m_force_recompression = true;
    if (options.jpeg_quality != -1)
      images.m_quality = static_cast<std::uint32_t>(std::clamp(options.jpeg_quality / 10, 1, 10));
  }
  PDF::Optimizer::MonoImageSettings mono;
  mono.m_max_dpi = 3 * dpi;
  mono.m_resample_dpi = 2 * dpi;
  mono.m_max_pixels = GetMaxPixels(options);
  mono.m_compression_mode = mono.e_none;
  mono.m_force_changes = true;
  optimizer.m_rewrite_content = false;
  optimizer.m_process_annotations = options.annotation_output == WebOptions::e_annotations_flattened;
  optimizer.Begin(doc, images, images, mono);
}

// Lists the codes of a document whose images need no look.
class FontWalker : PDF::ContentWalker {
public:
  explicit FontWalker(PDF::FontUsage& fonts) : m_fonts(fonts) {}

  void Read(const PDF::Page& page) {
    PDF::ElementReader reader;
    reader.Begin(page);
    Walk(reader, page.GetBox(PDF::Page::e_crop), s_max_form_elements);
    reader.End();
  }

private:
  // What remains gets fonts of its own.
  static constexpr std::uint64_t s_max_form_elements = 1'000'000;

  void Visit(const PDF::Element& element) override {
    if (element.GetType() == PDF::Element::e_text) m_fonts.Record(element);
  }

  PDF::FontUsage& m_fonts;
};

}  // namespace

DocumentPages::DocumentPages(PDF::PDFDoc& doc, const WebOptions& options) : m_doc(doc), m_options(options) {
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) m_pages.push_back(*page);
  m_watches = std::vector<SDF::ObjWatch>(m_pages.size());
  for (std::size_t i = 0; i < m_pages.size(); ++i) m_watches[i].Watch(m_pages[i].GetSDFObj());
  if (options.flatten_content != WebOptions::e_flatten_off) {
    PDF::PageFlattener::Settings settings = GetFlattenerSettings(options);
    // The flattener gets the address of m_old_pages, and WritePage then adds nothing to that list
    // itself.
    if (options.is_compatible) settings.page_list = &m_old_pages;
    mp_flattener = std::make_unique<PDF::PageFlattener>(doc.GetSDFDoc(), settings);
  }
  // For a document already prepared, m_has_optimizer stays false, so TryOptimizer skips its steps.
  // Only the optimizer's font usage is filled then, by FontWalker.
  if (!options.is_prepared) {
    m_has_optimizer = true;
    TryOptimizer([&] {
      BeginOptimizer(m_optimizer, doc, options);
      return true;
    });
  }
}

DocumentPages::~DocumentPages() = default;

// Numbers count from 1 and aren't checked here, so callers must stay between 1 and GetPageCount().
PDF::Page& DocumentPages::FindPage(std::uint32_t number) {
  FLX_CHECK(!m_watches[number - 1].IsGone(), "The page was deleted before it was converted");
  return m_pages[number - 1];
}

// What can't be optimised is written as it is. After a failure, the images stay as they are.
bool DocumentPages::TryOptimizer(const std::function<bool()>& step) {
  try {
    if (m_has_optimizer) return step();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    m_has_optimizer = false;
  }
  return false;
}

// One step for each call, so that the caller can show progress. With 3 pages, the first three
// calls analyse pages 1 to 3, and each later one handles an image until none is left or the
// optimizer has failed.
bool DocumentPages::PrepareNext() {
  if (m_prepared_count == m_pages.size())
    return TryOptimizer([this] { return m_optimizer.ProcessNextImage(); });
  const PDF::Page& page = FindPage(++m_prepared_count);
  const bool is_flattened = mp_flattener && mp_flattener->AnalysePage(page);
  if (m_options.is_prepared) FontWalker(m_optimizer.m_fonts).Read(page);
  TryOptimizer([&] {
    m_optimizer.ProcessPage(page, !is_flattened);
    return true;
  });
  // True even if the optimizer failed, because the remaining pages still have to be analysed.
  return true;
}

// Pages and images count half each. With 5 of 10 pages prepared and no image done, the share is
// (0.5 + 0) / 2 = 0.25. The lower bound of 1 avoids a division by zero for a document without
// pages.
double DocumentPages::GetPreparedShare() const {
  const double count = std::max<double>(static_cast<double>(m_pages.size()), 1);
  return (m_prepared_count / count + m_optimizer.GetImageProgress()) / 2;
}

DocumentParts DocumentPages::Begin(pdf2xps::PartSink& sink) {
  m_converter.SetThickenLines(m_options.thickens_lines);
  m_converter.SetPrintMode(m_options.is_print_mode);
  m_converter.SetReport(m_options.report);
  m_converter.SetFontUsage(&m_optimizer.m_fonts);
  if (!m_options.is_compatible) m_converter.SetTextListener(&m_text);
  m_converter.BeginDocument(m_doc, sink);
  return DocumentParts(m_doc, GetContext());
}

void DocumentPages::WritePage(std::uint32_t number) {
  PDF::Page& page = FindPage(number);
  // Comes before the conversion and works on the entry in m_pages itself, so ProcessPage sees what
  // the flattener made of it.
  if (mp_flattener) mp_flattener->TakePage(page);
  if (!m_options.is_compatible) {
    m_text.BeginPage(page);
  } else if (!mp_flattener) {
    // MakeText finds these by position, so pages must be written in order, starting with 1.
    m_old_pages.push_back(page);
  }
  FLX_CHECK(m_converter.ProcessPage(page), "A page draws too much to be converted");
}

std::string DocumentPages::MakeText(std::uint32_t page_number) {
  // Called only for its check that the page still exists. In the newer format, MakePart takes no
  // number and gives the text gathered since the last BeginPage, so this must follow WritePage for
  // the same page.
  FindPage(page_number);
  return m_options.is_compatible ? MakeCompatibleTextPart(m_old_pages.at(page_number - 1))
                                 : m_text.MakePart();
}

std::string DocumentPages::MakeAnnotations() {
  const bool has_all = m_options.annotation_output == WebOptions::e_internal;
  try {
    return m_doc.FDFExtract(has_all ? PDF::e_both : PDF::e_links_only).SaveAsXFDF();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (m_options.report) m_options.report("Annotation Error: " + error.GetMessage());
    // After a failure, the part comes from an empty FDF document, so the package goes on without
    // annotations.
    return FDF::FDFDoc().SaveAsXFDF();
  }
}

std::string DocumentPages::MakeFontInfo() { return MakeFontInfoPart(m_converter.GetFonts()); }

}  // namespace flx::webpackage
