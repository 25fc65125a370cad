/*
 * Drives a conversion as a state machine, so that a caller can stop between steps. StartInitPDF or
 * StartInitXPS picks the page source and builds Impl, which connects it to a ZIP archive or a
 * folder. InitPDFStep prepares images and writes the first parts; ProcessNext then writes each
 * page followed by its resources, and after them the remaining texts, thumbnails and closing
 * parts. ConvertTo runs all of this in one call. Page source, resource map and sink share one
 * writer context, which belongs to the source.
 */
#include "WebPackage/WebConverter.h"

#include <algorithm>
#include <optional>

#include "Common/Exception.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/PDFDoc.h"
#include "PDF/Text/Search/Linkifier.h"
#include "PDF2XPS/Package/PartSink.h"
#include "Platform/File.h"
#include "SDF/SecurityHandler.h"
#include "WebPackage/DocumentPages.h"
#include "WebPackage/ResourceMap.h"
#include "WebPackage/SourcePages.h"
#include "WebPackage/Thumbnails.h"
#include "WebPackage/WebOptions.h"
#include "ZIP/ZIPEncode.h"

namespace flx::webpackage {
namespace {

constexpr const char* s_annotations_part = "Annots.xfdf";

void SetUpContext(xps::PackageWriterContext& context, const WebOptions& options) {
  // Comes first, as it would otherwise undo the settings below.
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
}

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
    // The map has to forget what the dropped attempt used, or the page's relationships could name
    // it. The context is held by reference, so this is the number of the page being written now.
    m_resources.ReleasePage(m_context.m_page_number);
  }

private:
  const std::unique_ptr<pdf2xps::PartSink> mp_sink;
  ResourceMap& m_resources;
  const xps::PackageWriterContext& m_context;
};

}  // namespace

struct WebConverter::Impl {
  // The order matters: Prepare and GetPercent compare phases with < and >.
  enum Phase { e_images, e_first_parts, e_pages, e_resources, e_texts, e_thumbnails, e_last_parts, e_done };

  explicit Impl(const WebOptions& settings) : options(settings), thumbnails(options) {}

  void Start(std::unique_ptr<PageSource> pages, std::unique_ptr<Filters::Filter> file);
  bool Prepare();
  bool ProcessNext();
  int GetPercent() const;
  void WritePage();
  void WriteRelationships();
  void WriteText(std::uint32_t page_number);
  void WriteThumbnail();
  void FinishPackage();
  void WritePart(const std::string& name, const std::string& text) {
    sink->PartBegin(name).WriteString(text);
    sink->PartEnd();
  }
  xps::PackageWriterContext& GetContext() const { return source->GetContext(); }
  std::string GetThumbnailName(std::uint32_t page_number) const {
    return GetContext().m_thumbnails_folder + std::to_string(page_number) +
           (options.prefers_jpeg ? ".jpg" : ".png");
  }

  // A copy of the caller's options. It is declared first because the page source and the
  // thumbnails are given references to it, so it must be built before them and destroyed after
  // them.
  const WebOptions options;
  std::unique_ptr<PageSource> source;
  std::unique_ptr<ResourceMap> resources;
  std::optional<DocumentParts> parts;
  Thumbnails thumbnails;
  // Null for loose files. It owns the output.
  std::unique_ptr<Filters::zipencode::ZIPEncode> archive;
  // Points to the file that the archive owns, and is needed once more to set the final length.
  Filters::Filter* output = nullptr;
  // Declared after the archive and the resource map, so that it is destroyed before what it refers
  // to.
  std::unique_ptr<WebPartSink> sink;

  Phase phase = e_images;
  std::uint32_t page_count = 0;
  std::uint32_t written_pages = 0, written_texts = 0, written_thumbnails = 0;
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
  // Has to happen before the page source is created, so that the new links are there when the
  // pages are converted.
  if (options.finds_links) PDF::Linkifier(doc).CreateLinkAnnots();
  mp_impl = std::make_unique<Impl>(options);
  // Passes the copy inside Impl rather than the caller's options, which may be gone by the time of
  // the later steps.
  mp_impl->Start(std::make_unique<DocumentPages>(doc, mp_impl->options), std::move(output));
  return true;
}

void WebConverter::StartInitXPS(xps::Package& package, std::unique_ptr<Filters::Filter> output,
                                const WebOptions& options) {
  WebOptions settings = options;
  // SourcePages has no images to prepare. With this set, GetPercent gives the image phase no
  // weight.
  settings.is_prepared = true;
  mp_impl = std::make_unique<Impl>(settings);
  mp_impl->Start(std::make_unique<SourcePages>(package, mp_impl->options), std::move(output));
}

void WebConverter::Impl::Start(std::unique_ptr<PageSource> pages, std::unique_ptr<Filters::Filter> file) {
  source = std::move(pages);
  page_count = source->GetPageCount();
  // The settings must be in the context before anything is written through it.
  SetUpContext(GetContext(), options);
  resources = std::make_unique<ResourceMap>(GetContext());
  std::unique_ptr<pdf2xps::PartSink> part_sink;
  if (file) {
    // Taken before the move, after which `file` is empty.
    output = file.get();
    archive = std::make_unique<Filters::zipencode::ZIPEncode>(std::move(file));
    archive->SetPassword(options.password);
    part_sink = std::make_unique<pdf2xps::ZipPartSink>(*archive);
  } else {
    part_sink = std::make_unique<pdf2xps::FolderPartSink>(options.folder);
  }
  sink = std::make_unique<WebPartSink>(std::move(part_sink), *resources, GetContext());
}

bool WebConverter::InitPDFStep() {
  const bool is_prepared = mp_impl->Prepare();
  *mp_progress = mp_impl->GetPercent();
  return is_prepared;
}

bool WebConverter::Impl::Prepare() {
  if (phase == e_images) {
    // One unit of work per call. The call that finds nothing left only changes the phase, and the
    // next one writes the first parts.
    if (!source->PrepareNext()) phase = e_first_parts;
  } else if (phase == e_first_parts) {
    parts.emplace(source->Begin(*sink));
    parts->WriteFixedDocument(*sink, options);
    // Without pages there is nothing for the page, text and thumbnail phases to do, so they are
    // skipped.
    phase = page_count > 0 ? e_pages : e_last_parts;
  }
  return phase > e_first_parts;
}

// The images take a fifth of the time, and the thumbnails about a third.
int WebConverter::Impl::GetPercent() const {
  // A document without pages is reported as complete as soon as its first parts are written.
  if (phase == e_done || (page_count == 0 && phase > e_first_parts)) return 100;
  const double image_weight = options.is_prepared ? 0 : 0.2;
  // Images and thumbnails together make up half: 0.2 and 0.3, or 0 and 0.5 for a prepared
  // document. Without thumbnails, the pages take all that the images leave.
  const double thumbnail_weight = options.has_thumbnails ? 0.5 - image_weight : 0;
  const double count = std::max(page_count, 1U);
  const double images = phase > e_images ? 1 : source->GetPreparedShare();
  const double share = image_weight * images + thumbnail_weight * written_thumbnails / count +
                       (1 - image_weight - thumbnail_weight) * written_pages / count;
  // With thumbnails to come, images done and 4 of 10 pages written, the share is 0.2 + 0.5 * 0.4,
  // which gives 40. The tiny addend keeps rounding errors from turning that into 39. The cap
  // leaves 100 to the finished package.
  return std::min(static_cast<int>(100 * share + 1e-6), 99);
}

// --- The package

bool WebConverter::ProcessNext() {
  const bool has_more = mp_impl->ProcessNext();
  *mp_progress = mp_impl->GetPercent();
  return has_more;
}

// Does one small step per call and answers true while there may be more, even if the call only
// changed the phase.
bool WebConverter::Impl::ProcessNext() {
  switch (phase) {
    case e_pages:
      WritePage();
      phase = e_resources;
      return true;
    case e_resources:
      // Stays in this phase until the source has no more resources for the pages so far, so a
      // page's fonts and images arrive before the next page.
      if (source->WriteNextResource()) return true;
      // Written once, right after the first page and its resources, so a viewer needn't wait for
      // the whole package.
      if (written_pages == 1) WritePart(s_annotations_part, source->MakeAnnotations());
      phase = written_pages < page_count ? e_pages : e_texts;
      return true;
    case e_texts:
      // In the compatible format, the texts follow after all pages; otherwise WritePage has
      // already written them one by one.
      if (options.is_compatible && written_texts < page_count) {
        WriteText(++written_texts);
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
    // Also reached when InitPDFStep hasn't answered true yet: nothing is written, and the answer
    // is false.
    default:
      return false;
  }
}

void WebConverter::Impl::WritePage() {
  source->WritePage(++written_pages);
  // Must follow the conversion of the same page, whose glyph numbers the text refers to.
  if (!options.is_compatible) WriteText(written_pages);
  WriteRelationships();
}

void WebConverter::Impl::WriteText(std::uint32_t page_number) {
  // Remains in place if the text can't be made, so every page still gets its part. The text is
  // complete before WritePart opens the part, so a failure leaves nothing half written.
  std::string part = TextData::MakeEmptyPart();
  try {
    part = source->MakeText(page_number);
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception& error) {
    if (options.report) options.report("Text Error: " + error.GetMessage());
  }
  WritePart(GetContext().m_text_folder + std::to_string(page_number) + ".xml", part);
}

void WebConverter::Impl::WriteRelationships() {
  // Announces a thumbnail that is only written in a later phase. Both places use GetThumbnailName,
  // so that the names agree.
  if (options.has_thumbnails) resources->OnPart(GetThumbnailName(written_pages), written_pages);
  Filters::FilterWriter& writer =
      sink->PartBegin(GetContext().m_pages_folder + "_rels/" + std::to_string(written_pages) + ".xaml.rels");
  // Comes after the page, as only then is it known which resources its markup refers to.
  resources->WriteRelationships(writer, written_pages);
  sink->PartEnd();
}

void WebConverter::Impl::WriteThumbnail() {
  const PDF::Page page = source->GetPage(++written_thumbnails);
  thumbnails.Write(page, sink->PartBegin(GetThumbnailName(written_thumbnails)));
  sink->PartEnd();
}

void WebConverter::Impl::FinishPackage() {
  // Waits until all pages are written, since any of them may still add fonts.
  if (!options.is_compatible) WritePart(GetContext().m_structure_folder + "font.xml", source->MakeFontInfo());
  parts->WritePackageParts(*sink);
  // Loose files are complete already; only an archive needs closing.
  if (!archive) return;
  const std::uint64_t length = archive->FinishArchive();
  // Sets the file to the length of the archive, so that nothing longer remains behind it.
  if (length > 0) output->SetStreamLength(length);
}

// --- In one call

void WebConverter::ConvertTo(const UString& path, const WebOptions& options, const Start& start) {
  options.Check(false);
  WebOptions settings = options;
  std::unique_ptr<Platform::FileReplacement> replacement;
  std::unique_ptr<Filters::Filter> file;
  if (options.has_external_parts) {
    // Part names are appended to this, hence the slash at the end.
    settings.folder = path.ConvertToUtf8() + "/";
  } else {
    replacement = Platform::FileReplacement::CreateOrCopy(path.ConvertToUtf8());
    // Writes to the replacement's own path if there is one, and otherwise straight to the target.
    const UString new_path = replacement ? UString(replacement->GetPath(), UString::e_utf8) : path;
    file = std::make_unique<Filters::StdFile>(new_path, Filters::StdFile::e_write_mode, 65536);
  }
  {
    // The converter owns the output. Leaving this scope destroys it and closes the file, which has
    // to happen before the commit below.
    WebConverter converter;
    // Returning here skips the commit, so the target isn't replaced.
    if (!start(converter, std::move(file), settings)) return;
    while (!converter.InitPDFStep()) {
    }
    while (converter.ProcessNext()) {
    }
  }
  if (replacement) FLX_CHECK(replacement->Commit(), "Error writing to the file");
}

void WebConverter::Convert(PDF::PDFDoc& doc, const UString& path, const WebOptions& options) {
  ConvertTo(path, options, [&](WebConverter& converter, auto file, const WebOptions& settings) {
    return converter.StartInitPDF(doc, std::move(file), settings);
  });
}

void WebConverter::Convert(xps::Package& package, const UString& path, const WebOptions& options) {
  ConvertTo(path, options, [&](WebConverter& converter, auto file, const WebOptions& settings) {
    converter.StartInitXPS(package, std::move(file), settings);
    return true;
  });
}

}  // namespace flx::webpackage
