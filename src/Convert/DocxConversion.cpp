#include "Convert/DocxConversion.h"

#include <filesystem>
#include <optional>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "Convert/Extensions.h"
#include "Convert/SDFOptions.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/StdFile.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/SimplePagination.h"
#include "Layout/Fonts/ChunkedFileContainer.h"
#include "Layout/Fonts/PackedFontLibrary.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/ToPDF/FlowToPDFStream.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/Package/DOCXFile.h"
#include "PDF/Lumora.h"
#include "PDF/PDFDoc.h"

namespace flx::PDF {
namespace fs = std::filesystem;

namespace {

UString FromUtf8(const std::string& text) { return UString(text, UString::e_utf8); }

std::string ReadPath(const SDFOptionsBase& options, const char* key) {
  const KeyValuePair option = options.Get(key);
  return option.m_val_type == KeyValuePair::kJsonNull ? std::string() : std::string(option.GetString());
}

bool IsFile(const fs::path& path) {
  std::error_code error;
  return fs::is_regular_file(path, error);
}

fs::path ResourceFolder() {
  const fs::path path = Lumora::GetResourcesPath().ConvertToUtf8();
  return path.has_extension() ? path.parent_path() : path;
}

}  // namespace

DocxConversionOptions::DocxConversionOptions(const SDFOptionsBase& options)
    : layout_resources_plugin_path(ReadPath(options, "LayoutResourcesPluginPath")),
      resource_doc_path(ReadPath(options, "ResourceDocPath")),
      smart_substitution_plugin_path(ReadPath(options, "SmartSubstitutionPluginPath")) {}

// Each member points only to those before it.
struct DocxConversion::Work {
  std::vector<std::uint8_t> substitution_data, layout_resources, resource_doc;
  std::unique_ptr<Layout::ChunkedFileContainer> mp_substitution_container;
  FT::FreeTypeLibrary library;
  std::unique_ptr<Layout::PluginFontProvider> mp_font_provider;
  std::unique_ptr<OOXML::DocxFile> mp_resource_package;
  std::unique_ptr<OOXML::DocxFile> mp_package;
  std::unique_ptr<OOXML::Word2FlowConverter> mp_converter;
  std::unique_ptr<FlowToPDFStream> mp_writer;
  std::unique_ptr<Layout::SimplePagination> mp_pagination;
};

DocxConversion::DocxConversion(PDFDoc& doc, std::unique_ptr<Filters::Filter> input,
                               const DocxConversionOptions& options)
    : m_doc(doc), m_options(options), m_input_filter(std::move(input)) {}

DocxConversion::~DocxConversion() = default;

bool DocxConversion::IsDocxExtension(const UString& extension) {
  return Convert::HasExtension(extension, {".docx", ".docm", ".dotx", ".dotm"});
}

void DocxConversion::ConvertFile(PDFDoc& doc, const UString& path, const Convert::Report& report) {
  const auto conversion = Convert::CreateDocxConversion(doc, path);
  while (conversion->GetState() == e_in_progress) conversion->Step();
  for (std::uint32_t i = 0; report && i < conversion->GetMessageCount(); ++i)
    report(conversion->GetMessage(i).ConvertToUtf8());
  conversion->Convert();  // Throws if it has failed.
}

iDocumentConversion::State DocxConversion::TryConvert() {
  m_run_info.GetSink().AddNote("info", "TryConvert");
  while (m_state == e_in_progress && !m_run_info.IsCancelled()) Step();
  if (m_state == e_failed)
    m_run_info.GetSink().AddMessage(m_error_text, 0, __LINE__, __FILE__, Layout::eError);
  return m_state;
}

iDocumentConversion::State DocxConversion::Convert() {
  if (TryConvert() == e_failed)
    throw Common::Exception("", __LINE__, __FILE__, "PDF::DocxConversion::Convert()",
                            m_error_text.ConvertToUtf8().c_str());
  return m_state;
}

void DocxConversion::Step() {
  if (m_state != e_in_progress) return;
  try {
    InitIfNeeded();
    if (mp_work->mp_pagination->PaginateNextPage()) ++m_page_count;
    if (!mp_work->mp_pagination->IsFinished()) return;
    m_state = e_finished;
    m_run_info.NextStage();
    mp_work.reset();
  } catch (const OOXML::OOXMLException& e) {
    Fail("Unexpected OOXML error during conversion: " + e.GetMessage());
  } catch (const Layout::LayoutAssertException& e) {
    Fail("Unexpected OOXML error during conversion: " + e.GetMessage());
  } catch (const std::exception& e) {
    Fail(std::string("docx conversion failed: ") + e.what());
  }
}

void DocxConversion::Fail(const std::string& message) {
  m_state = e_failed;
  m_error_text = FromUtf8(message);
  mp_work.reset();
}

void DocxConversion::InitIfNeeded() {
  if (mp_work) return;
  FLX_CHECK(m_input_filter.get(), "Error while initializing document pagination: no input data!");
  m_run_info.AddStage(0.2, "Initializing");
  m_run_info.AddStage(0.8, "Paginating");
  m_run_info.GetSink().AddNote("info", "Initializing");

  mp_work = std::make_unique<Work>();
  Work& work = *mp_work;
  work.substitution_data =
      LoadResource(m_options.smart_substitution_plugin_path, "folivex_smart_substitution.plugin");
  if (!work.substitution_data.empty()) {
    work.mp_substitution_container = std::make_unique<Layout::ChunkedFileContainer>(work.substitution_data);
    work.mp_font_provider =
        std::make_unique<Layout::PluginFontProvider>(*work.mp_substitution_container, work.library);
  }
  work.layout_resources =
      LoadResource(m_options.layout_resources_plugin_path, "folivex_layout_resources.plugin");
  work.resource_doc = LoadResource(m_options.resource_doc_path, "folivex_convert_resources.docx");
  if (!work.resource_doc.empty())
    work.mp_resource_package =
        std::make_unique<OOXML::DocxFile>(std::make_unique<Filters::ExtBufInputFilter>(work.resource_doc));
  m_run_info.AdvanceProgress(0.2);

  work.mp_package = std::make_unique<OOXML::DocxFile>(std::move(m_input_filter));
  work.mp_converter = std::make_unique<OOXML::Word2FlowConverter>(*work.mp_package, m_run_info,
                                                                  work.mp_resource_package.get());
  m_run_info.AdvanceProgress(0.3);

  work.mp_converter->SetDefaultPageShape();
  while (work.mp_converter->BuildNextItem()) {
  }
  m_run_info.AdvanceProgress(0.5);

  work.mp_writer = std::make_unique<FlowToPDFStream>(m_doc, &m_run_info);
  if (work.mp_font_provider) work.mp_writer->AddFontProvider(*work.mp_font_provider);
  Layout::SimpleFlowDocument& document = work.mp_converter->GetFlowDocument();
  document.SetFontContainer(work.mp_substitution_container.get());
  document.SetFontResourceData(work.layout_resources);
  work.mp_pagination =
      document.CreatePagination(work.mp_converter->GetPaginationDescription(), *work.mp_writer, m_run_info);
  m_run_info.NextStage();
}

std::vector<std::uint8_t> DocxConversion::LoadResource(const std::string& path, const char* default_name) {
  std::vector<fs::path> places;
  if (!path.empty()) {
    std::error_code error;
    const fs::path file = fs::is_directory(path, error) ? fs::path(path) / default_name : fs::path(path);
    if (IsFile(file)) {
      places.push_back(file);
    } else {
      m_run_info.GetSink().AddMessage("Unable to load resource data from " + path, 0, __LINE__, __FILE__);
    }
  }
  places.emplace_back(default_name);
  places.push_back(ResourceFolder() / default_name);

  std::vector<std::uint8_t> bytes;
  for (const fs::path& place : places)
    if (bytes.empty() && IsFile(place)) Filters::StdFile::FileIntoBuffer(place.string(), bytes);
  return bytes;
}

UString DocxConversion::GetProgressText() const {
  if (m_run_info.IsCancelled()) return FromUtf8("Cancelled");
  switch (m_state) {
    case e_finished:
      return FromUtf8("Done");
    case e_failed:
      return FromUtf8("Conversion failed");
    case e_in_progress:
      break;
  }
  return FromUtf8(mp_work ? "Converting page " + std::to_string(m_page_count + 1) : "Initializing");
}

std::uint32_t DocxConversion::GetMessageCount() const {
  return static_cast<std::uint32_t>(m_run_info.GetSink().GetMessageCount());
}

UString DocxConversion::GetMessage(std::uint32_t index) {
  Layout::RunInfoSink& sink = m_run_info.GetSink();
  if (index < sink.GetMessageCount()) return FromUtf8(sink.GetMessageText(index));
  if (index != s_report || m_state == e_in_progress || std::exchange(m_is_report_given, true)) return {};
  m_run_info.WriteTimeStats();
  return FromUtf8(std::string(sink.GetOutput()));
}

std::unique_ptr<iDocumentConversion> Convert::CreateDocxConversion(PDFDoc& doc, const UString& path,
                                                                   const SDF::Obj* options) {
  return CreateDocxConversion(doc, std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode),
                              options);
}

std::unique_ptr<iDocumentConversion> Convert::CreateDocxConversion(PDFDoc& doc,
                                                                   std::unique_ptr<Filters::Filter> file,
                                                                   const SDF::Obj* options) {
  FLX_CHECK_WITH_TEXT(Common::Exception, !options || options->IsDict(), "in_dict->IsDict()",
                      "options object must be an sdf Dict");
  return std::make_unique<DocxConversion>(doc, std::move(file),
                                          DocxConversionOptions(SDFOptionsBase(options)));
}

}  // namespace flx::PDF
