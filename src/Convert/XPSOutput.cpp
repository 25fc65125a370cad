// Documents as XPS packages.
#include "Common/Exception.h"
#include "Convert/Convert.h"
#include "Convert/Extensions.h"
#include "Convert/SDFOptions.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Forms/FormOperations.h"
#include "PDF/Text/Search/Linkifier.h"
#include "PDF2XPS/PDF2XPS.h"
#include "Platform/File.h"
#include "SDF/Values.h"
#include "XPS/PackageWriterContext.h"

namespace flx::PDF {
namespace {

// Goes into the exceptions as the place of failure, so they name the function that the app called
// and not a helper.
constexpr const char* s_function = "flx::PDF::Convert::ToXps";

// What an app may ask of the XPS converter.
struct XPSOutputOptions {
  // Starts from the defaults declared below and replaces those whose keys are there.
  explicit XPSOutputOptions(const SDF::Obj* dict) {
    const SDFOptionsBase options(dict);
    const auto read_bool = [&](const char* key, bool& value) {
      const KeyValuePair option = options.Get(key);
      if (option.m_val_type != KeyValuePair::kJsonNull) value = option.GetBool();
    };
    read_bool("URL_LINKS", finds_links);
    read_bool("RENDER", allows_rendering);
    read_bool("OPENXPS", is_open_xps);
    read_bool("THICKENLINES", thickens_lines);
    if (const KeyValuePair option = options.Get("DPI"); option.m_val_type != KeyValuePair::kJsonNull)
      dpi = option.GetUInt();
    // Applies to the default too, and keeps a DPI of 0 from reaching the converter.
    FLX_CHECK(dpi > 0 && dpi <= 10000, "The resolution is out of range");
    // Get reports a name as type null, so this one is looked up in the dictionary itself. Names
    // other than OFF and ON leave the mode at 2.
    const SDF::Obj* const mode = dict ? dict->FindObj("OVERPRINT_MODE") : nullptr;
    if (SDF::IsNamed(mode, "OFF")) overprint_mode = 0;
    if (SDF::IsNamed(mode, "ON")) overprint_mode = 1;
  }

  bool finds_links = false;
  bool allows_rendering = true;
  bool is_open_xps = false;
  bool thickens_lines = true;
  std::uint32_t dpi = 140;
  std::uint32_t overprint_mode = 2;
};

void WriteXPSPackage(PDFDoc& doc, std::unique_ptr<Filters::Filter> output, const XPSOutputOptions& options,
                     const Convert::Report& report) {
  PDF2XPS converter;
  xps::PackageWriterContext& context = converter.GetContext();
  context.m_is_open_xps = options.is_open_xps;
  context.m_settings.m_allows_rendering = options.allows_rendering;
  context.m_settings.m_dpi = options.dpi;
  context.m_settings.m_overprint_mode = options.overprint_mode;
  converter.SetThickenLines(options.thickens_lines);
  converter.SetReport(report);
  // The settings above are made before this call, which takes over the output and begins the
  // package.
  converter.BeginDocument(doc, std::move(output));
  for (PageIterator page = doc.GetPageIterator(); page != doc.PageEnd(); ++page)
    FLX_CHECK(converter.ProcessPage(*page), "A page draws too much to be converted");
  // Not reached when a page fails: the exception leaves the package unfinished, and the caller
  // must not put it in place of an old file.
  converter.FinishDocument();
}

PDFDoc OpenForXPS(const UString& path, const UString& extension, const Convert::Report& report) {
  using Convert::HasExtension;
  // Throws in any case, so the code after a call to it runs just for input that was accepted.
  const auto refuse = [](const char* condition, const char* message) {
    throw Common::Exception(condition, __LINE__, __FILE__, s_function, message);
  };
  if (HasExtension(extension, {".pdf"})) {
    PDFDoc doc(path);
    if (!doc.InitSecurityHandler())
      refuse("tmpPdfDoc->InitSecurityHandler()",
             "Unable to convert PDF file to XPS because it is secured with a password. You will need to "
             "open the file with its password and then call Convert::Xps(pdfdoc, filename)");
    // Done for a PDF that is opened here; a document that the app passes to ToXps itself goes
    // without this step.
    IMPL_FLX_PDFDocCheckNeedAppearances(doc.GetSDFDoc());
    return doc;
  }
  const bool is_metafile = HasExtension(extension, {".emf"});
  if (!is_metafile && !Convert::IsImageExtension(extension))
    refuse("false", "ToXps cannot convert this file format on this platform.");
  // Metafiles and images become pages of a new document first, so that a single converter serves
  // all kinds of input.
  PDFDoc doc;
  if (is_metafile)
    Convert::MetafileToPdf(doc, path, report);
  else
    Convert::ImageToPdf(extension, path, doc);
  return doc;
}

}  // namespace

void Convert::ToXps(const UString& path, const UString& output_path, const SDF::Obj* options,
                    const Report& report) {
  const UString extension = CheckInput(path, s_function);
  // These are packages already and are copied as they are; options and report play no part.
  if (HasExtension(extension, {".xps", ".qdx", ".oxps"})) {
    const std::string source = path.ConvertToUtf8(), target = output_path.ConvertToUtf8();
    // Source and target may be the same file under two paths, and then there is nothing to copy.
    if (!Platform::IsSameFile(source, target)) Platform::CopyFile(source, target);
    return;
  }
  PDFDoc doc = OpenForXPS(path, extension, report);
  ToXps(doc, output_path, options, report);
}

void Convert::ToXps(PDFDoc& doc, const UString& output_path, const SDF::Obj* options, const Report& report) {
  // Read before the document or the output is touched, so bad options leave both as they were.
  const XPSOutputOptions settings(options);
  // No reader opens a package without pages.
  FLX_CHECK(doc.GetPageIterator() != doc.PageEnd(), "The document has no pages");
  // Has to happen before the pages are converted, for the new links to be among what the converter
  // finds. They are created in the document that was passed in.
  if (settings.finds_links) Linkifier(doc).CreateLinkAnnots();
  // The old file stays whole until the new one is.
  const auto replacement = Platform::FileReplacement::CreateOrCopy(output_path.ConvertToUtf8());
  // Without a replacement the package is written straight to the output path.
  const UString path = replacement ? UString(replacement->GetPath(), UString::e_utf8) : output_path;
  WriteXPSPackage(doc, std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_write_mode, 65536),
                  settings, report);
  // The output was handed over and is destroyed by the time WriteXPSPackage has returned, so the
  // file is closed before it takes the old one's place. After an exception this line isn't
  // reached.
  if (replacement) FLX_CHECK(replacement->Commit(), "Error writing to the file");
}

}  // namespace flx::PDF
