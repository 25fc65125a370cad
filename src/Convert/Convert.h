#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "PDF/PDFDoc.h"

// Files of other formats as PDF, and documents as XPS and web packages. Failures are exceptions; none harms a
// file that is there already.
namespace flx::PDF {
class ConversionMonitor;
class iDocumentConversion;

namespace Convert {
// Is told what a converter has to leave out, in UTF-8.
using Report = std::function<void(const std::string& message)>;
}  // namespace Convert

// Opens a PDF file, and converts any other into a new document.
PDFDoc GetPDFDocFromFilename(const UString& path, const Convert::Report& report = {});

namespace Convert {

// Appends what the file holds behind the pages of the document, by the file's extension: PDF, DOCX, EMF, XPS,
// OXPS and QDX, text and pictures. Pages that are done stay there when it fails.
void ToPdf(PDFDoc& doc, const UString& path, const Report& report = {});
// Writes the document as the path's extension asks: PDF, XPS, OXPS or QDX. The options are those of ToXps and
// ToQdx, and what these say of the document holds.
void Write(PDFDoc& doc, const UString& path, const SDF::Obj* options = nullptr, const Report& report = {});
// The first line of the document as a PDF file, for a save.
const char* ChooseHeader(const PDFDoc& doc);

// One page for each picture, as large as fits on Letter. Of a TIFF file every picture counts; the extension
// tells.
void ImageToPdf(const UString& extension, const UString& path, PDFDoc& doc);
// One page of Letter size, from an EMF or WMF file.
void MetafileToPdf(PDFDoc& doc, const UString& path, const Report& report = {});
// One page for each of the package.
void XpsToPdf(PDFDoc& doc, const UString& path, const Report& report = {});
void XpsToPdf(PDFDoc& doc, std::span<const std::uint8_t> package, const Report& report = {});

// A conversion that the caller runs page by page; see Convert/DocumentConversion.h. The document must outlive
// it. The options are a dictionary or null, and are read at once.
std::unique_ptr<iDocumentConversion> CreateDocxConversion(PDFDoc& doc, const UString& path,
                                                          const SDF::Obj* options = nullptr);
std::unique_ptr<iDocumentConversion> CreateDocxConversion(PDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                                                          const SDF::Obj* options = nullptr);

// Writes an XPS package. An XPS file is copied as it is; DOCX and text are refused. The options are a
// dictionary or null: URL_LINKS, RENDER, DPI, OPENXPS, THICKENLINES and OVERPRINT_MODE count.
void ToXps(const UString& path, const UString& output_path, const SDF::Obj* options = nullptr,
           const Report& report = {});
// With URL_LINKS, the document gets link annotations.
void ToXps(PDFDoc& doc, const UString& output_path, const SDF::Obj* options = nullptr,
           const Report& report = {});

// Writes a web package, or makes it while it is read.
//
// The conversion changes the document that it is given: images become smaller, pages pictures, and links are
// added. Convert a copy, or don't save afterwards. The caller holds the document's exclusive lock during each
// call and each read, and doesn't save in between. A password only deters.
void ToQdx(PDFDoc& doc, const UString& output_path, const SDF::Obj* options = nullptr,
           const Report& report = {});
void ToQdx(const UString& path, const UString& output_path, const SDF::Obj* options = nullptr,
           const Report& report = {});
// The document must outlive the filter, and so must what the report refers to.
std::unique_ptr<Filters::Filter> ToQdx(PDFDoc& doc, const SDF::Obj* options = nullptr,
                                       const Report& report = {});
std::unique_ptr<Filters::Filter> ToQdx(const UString& path, const SDF::Obj* options = nullptr,
                                       const Report& report = {});
// For callers that go on step by step; see Convert/ConversionMonitor.h.
std::unique_ptr<ConversionMonitor> StartQdxConversion(PDFDoc& doc, const SDF::Obj* options = nullptr);

}  // namespace Convert
}  // namespace flx::PDF
