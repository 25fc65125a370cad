// Documents as web packages.
#include <utility>

#include "Common/Exception.h"
#include "Convert/ConversionMonitor.h"
#include "Convert/Convert.h"
#include "WebPackage/WebConverter.h"
#include "WebPackage/WebPackageStream.h"

namespace flx::PDF {

using webpackage::WebOptions;
using webpackage::WebPackageStream;

namespace {

// An app can unlock its own document, but not one that is opened here.
PDFDoc OpenForWeb(const UString& path, const Convert::Report& report) {
  PDFDoc doc = GetPDFDocFromFilename(path, report);
  // Checked before a converter sees the document, so the user gets a message that says what to do.
  FLX_CHECK(doc.InitSecurityHandler(),
            "The PDF file is secured with a password. Open it with its password, and convert the document");
  return doc;
}

WebOptions ReadOptions(const SDF::Obj* dict, const Convert::Report& report) {
  WebOptions options(dict);
  options.report = report;
  return options;
}

}  // namespace

void Convert::ToQdx(PDFDoc& doc, const UString& output_path, const SDF::Obj* options, const Report& report) {
  webpackage::WebConverter::Convert(doc, output_path, ReadOptions(options, report));
}

void Convert::ToQdx(const UString& path, const UString& output_path, const SDF::Obj* options,
                    const Report& report) {
  PDFDoc doc = OpenForWeb(path, report);
  ToQdx(doc, output_path, options, report);
}

std::unique_ptr<Filters::Filter> Convert::ToQdx(PDFDoc& doc, const SDF::Obj* options, const Report& report) {
  return std::make_unique<WebPackageStream>(doc, ReadOptions(options, report));
}

std::unique_ptr<Filters::Filter> Convert::ToQdx(const UString& path, const SDF::Obj* options,
                                                const Report& report) {
  // Read before the file is opened, so bad options fail first.
  const WebOptions settings = ReadOptions(options, report);
  // The stream is handed the document itself, as it is read after this function has returned and
  // nothing else would keep the document alive.
  return std::make_unique<WebPackageStream>(std::make_unique<PDFDoc>(OpenForWeb(path, report)), settings);
}

std::unique_ptr<ConversionMonitor> Convert::StartQdxConversion(PDFDoc& doc, const SDF::Obj* options) {
  return std::make_unique<ConversionMonitor>(doc, options);
}

ConversionMonitor::ConversionMonitor(PDFDoc& doc, const SDF::Obj* options)
    : m_doc(doc), mp_options(std::make_unique<WebOptions>(options)) {}

ConversionMonitor::~ConversionMonitor() = default;

// Returns true while there is more to do. The first call just sets up the stream and its progress,
// and later ones each advance the conversion by a step.
bool ConversionMonitor::Step() {
  // A failed conversion isn't resumed: each further call throws the same exception again.
  if (m_failure) std::rethrow_exception(m_failure);
  // Has to come before the test of mp_stream. Filter leaves that null, and a later Step would
  // otherwise begin the conversion anew.
  if (m_ready) return false;
  try {
    if (!mp_stream) {
      mp_stream = std::make_unique<WebPackageStream>(m_doc, *mp_options, WebPackageStream::Unprepared());
      mp_progress = mp_stream->GetConverter().GetProgress();
      return true;
    }
    m_ready = !mp_stream->Step();
  } catch (...) {
    // Kept for the next call, and thrown on to the caller of this one.
    m_failure = std::current_exception();
    throw;
  }
  return !m_ready;
}

std::unique_ptr<Filters::Filter> ConversionMonitor::Filter() {
  FLX_CHECK(m_ready, "Filter not ready, don't call this method until Ready() returns true.");
  FLX_CHECK(mp_stream, "The package was given out already");
  // Leaves mp_stream null, which is how the check above notices a second call.
  return std::move(mp_stream);
}

}  // namespace flx::PDF
