#pragma once
#include <atomic>
#include <exception>
#include <memory>

namespace flx::Filters {
class Filter;
}
namespace flx::SDF {
class Obj;
}
namespace flx::webpackage {
class WebPackageStream;
struct WebOptions;
}  // namespace flx::webpackage

namespace flx::PDF {
class PDFDoc;

// Prepares a web package step by step, for callers that show how far it is:
//
//   auto monitor = Convert::StartQdxConversion(doc);
//   while (monitor->Step()) Show(monitor->GetProgress());
//   std::unique_ptr<Filters::Filter> package = monitor->Filter();
//
// The pages are written as the package is read. What ToQdx says of the document holds until then.
class ConversionMonitor {
public:
  ConversionMonitor(PDFDoc& doc, const SDF::Obj* options);
  ~ConversionMonitor();

  // False once the package can be read. After a failure, every further step throws it again.
  bool Step();
  bool Ready() const { return m_ready; }
  // In percent. It goes on while the package is read.
  int GetProgress() const { return mp_progress ? mp_progress->load() : 0; }
  // Once, and not before the monitor is ready.
  std::unique_ptr<Filters::Filter> Filter();

private:
  PDFDoc& m_doc;
  const std::unique_ptr<const webpackage::WebOptions> mp_options;
  // Null before the first step, and once it was given out.
  std::unique_ptr<webpackage::WebPackageStream> mp_stream;
  std::shared_ptr<const std::atomic<int>> mp_progress;
  bool m_ready = false;
  std::exception_ptr m_failure;
};

}  // namespace flx::PDF
