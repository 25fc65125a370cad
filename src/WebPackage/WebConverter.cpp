#include "WebPackage/WebConverter.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Common/Exception.h"
#include "FDF/FDFDoc.h"
#include "FDF/FormData.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Edit/Optimize/Optimizer.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/Linkifier.h"
#include "PDF2XPS/PDF2XPS.h"
#include "PDF2XPS/Package/PartSink.h"
#include "Platform/File.h"
#include "SDF/SecurityHandler.h"
#include "WebPackage/DocumentParts.h"
#include "WebPackage/Flatten/PageFlattener.h"
#include "WebPackage/FontInfoPart.h"
#include "WebPackage/ResourceMap.h"
#include "WebPackage/TextData.h"
#include "WebPackage/Thumbnails.h"
#include "WebPackage/WebOptions.h"
#include "ZIP/ZIPEncode.h"

namespace flx::webpackage {
namespace {

constexpr const char* s_annotations_part = "Annots.xfdf";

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
  settings.threshold = static_cast<PDF::PageFlattener::Threshold>(options.flatten_threshold);
  settings.prefers_jpeg = options.prefers_jpeg;
  if (options.jpeg_quality >= 0) settings.jpeg_quality = options.jpeg_quality;
  settings.copies_drawn_text = !options.is_compatible;
  settings.overprint = static_cast<PDF::RasterizerBase::OverprintMode>(options.overprint_mode);
  return settings;
}

void BeginOptimizer(PDF::Optimizer& optimizer, PDF::PDFDoc& doc, const WebOptions& options) {
  const double dpi = options.dpi;
  PDF::Optimizer::ImageSettings images;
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

// Knows when a page starts anew.
class WebPartSink final : public pdf2xps::PartSink {
public:
  WebPartSink(std::unique_ptr<pdf2xps::PartSink> sink, ResourceMap& resources,
              const xps::PackageWriterContext& context)
      : mp_sink(std::move(sink)), m_resources(resources), m_context(context) {}

  Filters::FilterWriter& PartBegin(const std::string& name) override { return mp_sink->PartBegin(name); }
  void PartEnd() override { mp_sink->PartEnd(); }
  void DiscardPart() override {
    mp_sink->DiscardPart();
    m_resources.ReleasePage(m_context.m_page_number);
  }

private:
  const std::unique_ptr<pdf2xps::PartSink> mp_sink;
  ResourceMap& m_resources;
  const xps::PackageWriterContext& m_context;
};

}  // namespace

struct WebConverter::Impl {
  enum Phase { e_images, e_first_parts, e_pages, e_resources, e_texts, e_thumbnails, e_last_parts, e_done };

  Impl(PDF::PDFDoc& document, const WebOptions& settings)
      : doc(document), options(settings), thumbnails(options) {
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) pages.push_back(*page);
    page_count = static_cast<std::uint32_t>(pages.size());
  }

  void StartOutput(std::unique_ptr<Filters::Filter> output);
  void SetUpContext();
  void PreparePage();
  bool TryOptimizer(const std::function<bool()>& step);
  bool ProcessNext();
  int GetPercent() const;
  void WritePage();
  void WriteRelationships();
  void WriteText(std::uint32_t page_number, const std::function<std::string()>& make_part);
  void WriteAnnotations();
  std::string MakeAnnotations();
  void WriteThumbnail();
  void FinishPackage();
  const PDF::Page& GetPage(std::uint32_t number) const { return pages[number - 1]; }
  std::string GetThumbnailName(std::uint32_t page_number) {
    return converter.GetContext().m_thumbnails_folder + std::to_string(page_number) +
           (options.prefers_jpeg ? ".jpg" : ".png");
  }

  PDF::PDFDoc& doc;
  const WebOptions options;
  PDF::Optimizer optimizer;
  bool has_optimizer = false;
  std::unique_ptr<PDF::PageFlattener> flattener;

  PDF2XPS converter;
  ResourceMap resources{converter.GetContext()};
  TextData text;
  // With the text that they had before they were flattened. Only for the older format.
  std::vector<PDF::Page> old_pages;
  std::optional<DocumentParts> parts;
  Thumbnails thumbnails;
  // Null for loose files. It owns the output.
  std::unique_ptr<Filters::zipencode::ZIPEncode> archive;
  Filters::Filter* output = nullptr;
  std::unique_ptr<WebPartSink> sink;

  Phase phase = e_images;
  // Those that are there. A damaged page tree may count others.
  std::vector<PDF::Page> pages;
  std::uint32_t page_count = 0;
  std::uint32_t prepared_pages = 0, written_pages = 0, written_texts = 0, written_thumbnails = 0;
};

WebConverter::WebConverter() = default;
WebConverter::~WebConverter() = default;

// --- The start

bool WebConverter::StartInitPDF(PDF::PDFDoc& doc, std::unique_ptr<Filters::Filter> output,
                                const WebOptions& options) {
  // A document that was opened with its password has a handler that knows.
  SDF::SecurityHandler* const handler = doc.GetSDFDoc().GetSecurityHandler();
  if (handler ? handler->GetPermission(SDF::SecurityHandler::e_doc_open) : doc.InitSecurityHandler()) {
    PDF::IMPL_FLX_PDFDocCheckNeedAppearances(doc.GetSDFDoc());
  } else {
    const auto& m_pass_proc = options.unlock;
    FLX_CHECK(m_pass_proc, "Error: PDF file is encrypted.");
    if (!m_pass_proc(doc)) return false;
  }
  if (options.finds_links) PDF::Linkifier(doc).CreateLinkAnnots();
  mp_impl = std::make_unique<Impl>(doc, options);
  if (options.flatten_content != WebOptions::e_flatten_off) {
    PDF::PageFlattener::Settings settings = GetFlattenerSettings(options);
    if (options.is_compatible) settings.page_list = &mp_impl->old_pages;
    mp_impl->flattener = std::make_unique<PDF::PageFlattener>(doc.GetSDFDoc(), settings);
  }
  if (!options.is_prepared) {
    mp_impl->has_optimizer = true;
    mp_impl->TryOptimizer([&] {
      BeginOptimizer(mp_impl->optimizer, doc, options);
      return true;
    });
  }
  mp_impl->StartOutput(std::move(output));
  return true;
}

void WebConverter::Impl::StartOutput(std::unique_ptr<Filters::Filter> file) {
  SetUpContext();
  std::unique_ptr<pdf2xps::PartSink> part_sink;
  if (file) {
    output = file.get();
    archive = std::make_unique<Filters::zipencode::ZIPEncode>(std::move(file));
    archive->SetPassword(options.password);
    part_sink = std::make_unique<pdf2xps::ZipPartSink>(*archive);
  } else {
    part_sink = std::make_unique<pdf2xps::FolderPartSink>(options.folder);
  }
  sink = std::make_unique<WebPartSink>(std::move(part_sink), resources, converter.GetContext());
}

void WebConverter::Impl::SetUpContext() {
  xps::PackageWriterContext& context = converter.GetContext();
  context.Reset();
  context.m_has_structure_folder = context.m_has_private_markup = !options.is_compatible;
  context.SetLayout(false);
  xps::PackageSettings& settings = context.m_settings;
  settings.m_allows_rendering = options.allows_rendering;
  settings.m_is_prepared = options.is_prepared;
  settings.m_dpi = static_cast<std::uint32_t>(options.dpi);
  settings.m_element_limit = options.element_limit;
  settings.m_renders_masks = options.renders_masks;
  settings.m_prefers_jpeg = options.prefers_jpeg;
  settings.m_jpeg_quality = options.jpeg_quality;
  settings.m_removes_rotated_text = options.removes_rotated_text;
  settings.m_has_external_parts = options.has_external_parts;
  settings.m_output_folder = options.folder;
  settings.m_max_image_pixels = options.max_image_pixels;
  settings.m_annotation_output = options.annotation_output;
  settings.m_overprint_mode = options.overprint_mode;
  converter.SetThickenLines(options.thickens_lines);
  converter.SetPrintMode(options.is_print_mode);
  converter.SetReport(options.report);
}

// --- Preparation

// What can't be optimised is written as it is. After a failure, the images stay as they are.
bool WebConverter::Impl::TryOptimizer(const std::function<bool()>& step) {
  try {
    if (has_optimizer) return step();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    has_optimizer = false;
  }
  return false;
}

void WebConverter::Impl::PreparePage() {
  const PDF::Page page = GetPage(++prepared_pages);
  const bool is_flattened = flattener && flattener->AnalysePage(page);
  if (options.is_prepared) FontWalker(optimizer.m_fonts).Read(page);
  TryOptimizer([&] {
    optimizer.ProcessPage(page, !is_flattened);
    return true;
  });
}

bool WebConverter::InitPDFStep() {
  Impl& impl = *mp_impl;
  if (impl.phase == Impl::e_images) {
    if (impl.prepared_pages < impl.page_count) {
      impl.PreparePage();
    } else if (!impl.TryOptimizer([&] { return impl.optimizer.ProcessNextImage(); })) {
      impl.phase = Impl::e_first_parts;
    }
  } else if (impl.phase == Impl::e_first_parts) {
    impl.converter.SetFontUsage(&impl.optimizer.m_fonts);
    if (!impl.options.is_compatible) impl.converter.SetTextListener(&impl.text);
    impl.converter.BeginDocument(impl.doc, *impl.sink);
    impl.parts.emplace(impl.doc, impl.converter.GetContext());
    impl.parts->WriteFixedDocument(*impl.sink, impl.options);
    impl.phase = impl.page_count > 0 ? Impl::e_pages : Impl::e_last_parts;
  }
  *mp_progress = impl.GetPercent();
  return impl.phase > Impl::e_first_parts;
}

// The images take a fifth of the time, and the thumbnails about a third.
int WebConverter::Impl::GetPercent() const {
  if (phase == e_done || (page_count == 0 && phase > e_first_parts)) return 100;
  const double image_weight = options.is_prepared ? 0 : 0.2;
  const double thumbnail_weight = options.has_thumbnails ? 0.5 - image_weight : 0;
  const double count = std::max(page_count, 1U);
  const double images = phase > e_images ? 1 : (prepared_pages / count + optimizer.GetImageProgress()) / 2;
  const double share = image_weight * images + thumbnail_weight * written_thumbnails / count +
                       (1 - image_weight - thumbnail_weight) * written_pages / count;
  return std::min(static_cast<int>(100 * share + 1e-6), 99);
}

// --- The package

bool WebConverter::ProcessNext() {
  const bool has_more = mp_impl->ProcessNext();
  *mp_progress = mp_impl->GetPercent();
  return has_more;
}

bool WebConverter::Impl::ProcessNext() {
  switch (phase) {
    case e_pages:
      WritePage();
      phase = e_resources;
      return true;
    case e_resources:
      if (converter.WriteNextResource()) return true;
      if (written_pages == 1) WriteAnnotations();
      if (written_pages < page_count) {
        phase = e_pages;
      } else {
        phase = e_texts;
      }
      return true;
    case e_texts:
      if (written_texts < old_pages.size()) {
        const PDF::Page& page = old_pages[written_texts++];
        WriteText(written_texts, [&] { return MakeCompatibleTextPart(page); });
      } else {
        phase = options.has_thumbnails ? e_thumbnails : e_last_parts;
      }
      return true;
    case e_thumbnails:
      WriteThumbnail();
      if (written_thumbnails == page_count) phase = e_last_parts;
      return true;
    case e_last_parts:
      FinishPackage();
      phase = e_done;
      return false;
    default:
      return false;
  }
}

void WebConverter::Impl::WritePage() {
  const PDF::Page page = GetPage(++written_pages);
  if (flattener) flattener->TakePage(page);
  if (options.is_compatible) {
    converter.ProcessPage(page);
    if (!flattener) old_pages.push_back(page);
  } else {
    text.BeginPage(page);
    converter.ProcessPage(page);
    WriteText(written_pages, [this] { return text.MakePart(); });
  }
  WriteRelationships();
}

void WebConverter::Impl::WriteText(std::uint32_t page_number, const std::function<std::string()>& make_part) {
  std::string part = TextData::MakeEmptyPart();
  try {
    part = make_part();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (options.report) options.report("Text Error: " + error.GetMessage());
  }
  const std::string name = converter.GetContext().m_text_folder + std::to_string(page_number) + ".xml";
  sink->PartBegin(name).WriteString(part);
  sink->PartEnd();
}

void WebConverter::Impl::WriteRelationships() {
  if (options.has_thumbnails) resources.OnPart(GetThumbnailName(written_pages), written_pages);
  Filters::FilterWriter& writer = sink->PartBegin(converter.GetContext().m_pages_folder + "_rels/" +
                                                  std::to_string(written_pages) + ".xaml.rels");
  resources.WriteRelationships(writer, written_pages);
  sink->PartEnd();
}

std::string WebConverter::Impl::MakeAnnotations() {
  const bool has_all = options.annotation_output == WebOptions::e_internal;
  try {
    return doc.FDFExtract(has_all ? PDF::e_both : PDF::e_links_only).SaveAsXFDF();
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (options.report) options.report("Annotation Error: " + error.GetMessage());
    return FDF::FDFDoc().SaveAsXFDF();
  }
}

void WebConverter::Impl::WriteAnnotations() {
  const std::string annotations = MakeAnnotations();
  sink->PartBegin(s_annotations_part).WriteString(annotations);
  sink->PartEnd();
}

void WebConverter::Impl::WriteThumbnail() {
  const std::uint32_t number = ++written_thumbnails;
  thumbnails.Write(GetPage(number), sink->PartBegin(GetThumbnailName(number)));
  sink->PartEnd();
}

void WebConverter::Impl::FinishPackage() {
  if (!options.is_compatible) {
    const std::string fonts = MakeFontInfoPart(converter.GetFonts());
    sink->PartBegin(converter.GetContext().m_structure_folder + "font.xml").WriteString(fonts);
    sink->PartEnd();
  }
  parts->WritePackageParts(*sink);
  if (!archive) return;
  const std::uint64_t length = archive->FinishArchive();
  if (length > 0) output->SetStreamLength(length);
}

void WebConverter::Convert(PDF::PDFDoc& doc, const UString& path, const WebOptions& options) {
  options.Check(false);
  WebOptions settings = options;
  std::unique_ptr<Platform::FileReplacement> replacement;
  std::unique_ptr<Filters::Filter> file;
  if (options.has_external_parts) {
    settings.folder = path.ConvertToUtf8() + "/";
  } else {
    replacement = Platform::FileReplacement::Create(path.ConvertToUtf8());
    const UString new_path = replacement ? UString(replacement->GetPath(), UString::e_utf8) : path;
    file = std::make_unique<Filters::StdFile>(new_path, Filters::StdFile::e_write_mode, 65536);
  }
  {
    WebConverter converter;
    if (!converter.StartInitPDF(doc, std::move(file), settings)) return;
    while (!converter.InitPDFStep()) {
    }
    while (converter.ProcessNext()) {
    }
  }
  if (replacement) FLX_CHECK(replacement->Commit(), "Error writing to the file");
}

}  // namespace flx::webpackage
