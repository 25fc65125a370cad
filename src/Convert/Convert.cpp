#include "Convert/Convert.h"

#include <algorithm>
#include <filesystem>

#include "Common/Exception.h"
#include "Convert/DocxConversion.h"
#include "Convert/Extensions.h"
#include "Convert/SDFOptions.h"
#include "Convert/Text2PDF.h"
#include "PDF/Forms/FormOperations.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {
namespace {

bool Exists(const UString& path) {
  std::error_code error;
  return std::filesystem::exists(path.ConvertToUtf8(), error);
}

void AppendPages(PDFDoc& doc, const UString& path) {
  const PDFDoc source(path);
  FLX_CHECK(!source.GetSDFDoc().GetImpl().IsLocked(),
            "The PDF file is encrypted. Open it with its password, and insert its pages.");
  if (const std::uint32_t count = source.GetPageCount())
    doc.InsertPages(doc.GetPageCount() + 1, source, PageSet(1, count), e_insert_none);
}

bool AppendText(PDFDoc& doc, const UString& path, const UString& extension, const Convert::Report& report) {
  SDFOptionsBase options;
  if (IsSourceCodeExtension(extension))
    options.PutBool("UseSourceCodeFormatting", true).PutNumber("FontSize", 9);
  return TextFileToPdf(doc, path, options.GetDict(), report);
}

}  // namespace

UString Convert::GetExtension(const UString& path) {
  const std::u16string& units = path.Units();
  const std::size_t dot = units.find_last_of(u"./");
  if (dot == units.npos || units[dot] == u'/') return {};
  return UString(units.substr(dot));
}

bool Convert::HasExtension(const UString& extension, std::initializer_list<const char*> extensions) {
  std::string lower = extension.ConvertToAscii();
  std::transform(lower.begin(), lower.end(), lower.begin(),
                 [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
  return std::find(extensions.begin(), extensions.end(), lower) != extensions.end();
}

bool Convert::IsImageExtension(const UString& extension) {
  return HasExtension(extension,
                      {".bmp", ".dib", ".rle", ".gif", ".jpe", ".jpg", ".jfif", ".jpeg", ".jpf", ".jpx",
                       ".jp2", ".j2k", ".j2c", ".jpc", ".png", ".tif", ".tiff", ".hdp",  ".wdp", ".jxr"});
}

bool Convert::IsInputExtension(const UString& extension) {
  return IsImageExtension(extension) || IsTextExtension(extension) ||
         DocxConversion::IsDocxExtension(extension) ||
         HasExtension(extension, {".pdf", ".emf", ".wmf", ".xps", ".oxps", ".qdx"});
}

bool Convert::IsOutputExtension(const UString& extension) {
  return HasExtension(extension, {".pdf", ".xps", ".oxps", ".qdx"});
}

UString Convert::CheckInput(const UString& path, const char* function) {
  const auto refuse = [&](const char* condition, const char* message) {
    throw Common::Exception(condition, __LINE__, __FILE__, function, message);
  };
  if (!Exists(path)) refuse("exists(complete_path)", "Input file does not exist.");
  UString extension = GetExtension(path);
  if (extension.IsEmpty())
    refuse("filetype.length()", "Input file is of unknown type because file extension is not specified.");
  return extension;
}

void Convert::ToPdf(PDFDoc& doc, const UString& path, const Report& report) {
  const UString extension = CheckInput(path, "flx::PDF::Convert::ToPdf");
  SDF::DocImpl& impl = doc.GetSDFDoc().GetImpl();
  // External streams are looked for beside the file, so a document that has a name keeps it.
  if (impl.GetFileName().IsEmpty()) impl.SetFileName(path);
  if (HasExtension(extension, {".pdf"})) return AppendPages(doc, path);
  if (IsImageExtension(extension)) return ImageToPdf(extension, path, doc);
  if (HasExtension(extension, {".emf"})) return MetafileToPdf(doc, path, report);
  if (HasExtension(extension, {".xps", ".oxps", ".qdx"})) return XpsToPdf(doc, path, report);
  if (DocxConversion::IsDocxExtension(extension)) return DocxConversion::ConvertFile(doc, path, report);
  if (IsTextExtension(extension)) {
    if (AppendText(doc, path, extension, report)) return;
    FLX_CHECK(false, "Error converting text content using Text2PDF module. "
              "The file isn't Unicode text: save it in the encoding UTF-8.");
  }
  FLX_CHECK(false, "ToPDF cannot convert this file format on this platform.");
}

const char* Convert::ChooseHeader(const PDFDoc& doc) {
  const bool is_pdf_2 = doc.GetSDFDoc().GetImpl().GetFileStructure().header.starts_with("%PDF-2.");
  return is_pdf_2 ? "%PDF-2.0" : "%PDF-1.7";
}

void Convert::Write(PDFDoc& doc, const UString& path, const SDF::Obj* options, const Report& report) {
  const UString extension = GetExtension(path);
  FLX_CHECK(IsOutputExtension(extension), "Documents can't be written in this format");
  if (HasExtension(extension, {".pdf"})) return doc.GetSDFDoc().Save(path, 0, nullptr, ChooseHeader(doc));
  if (HasExtension(extension, {".qdx"})) return ToQdx(doc, path, options, report);
  IMPL_FLX_PDFDocCheckNeedAppearances(doc.GetSDFDoc());
  if (HasExtension(extension, {".xps"})) return ToXps(doc, path, options, report);
  const SDF::Dict no_options;
  const SDF::OwnedValue open_options((options ? options->GetDirect() : &no_options)->Clone());
  open_options->PutBool("OPENXPS", true);
  ToXps(doc, path, open_options.get(), report);
}

PDFDoc GetPDFDocFromFilename(const UString& path, const Convert::Report& report) {
  FLX_CHECK_WITH_TEXT(Common::Exception, Exists(path), "boost::filesystem::exists(pth)",
                      "Error: the input file: " + path.ConvertToAscii() + " does not exist.\n");
  if (Convert::HasExtension(Convert::GetExtension(path), {".pdf"})) return PDFDoc(path);
  PDFDoc doc;
  Convert::ToPdf(doc, path, report);
  return doc;
}

}  // namespace flx::PDF
