#pragma once
#include <exception>
#include <memory>

#include "Filters/Filter.h"
#include "WebPackage/WebConverter.h"
#include "WebPackage/WebOptions.h"

namespace flx::webpackage {

// A web package that is made while it is read: each refill runs the conversion a step further, so no more
// than that is in memory. What WebConverter says of the document holds during each read. It can't seek.
class WebPackageStream final : public Filters::BufFilter {
public:
  // The document must outlive the stream, or becomes its own. Prepares the whole document. There are no bytes
  // if it stays locked.
  WebPackageStream(PDF::PDFDoc& doc, const WebOptions& options);
  WebPackageStream(std::unique_ptr<PDF::PDFDoc> doc, const WebOptions& options);
  // For callers that prepare step by step: Step until it answers false, then read.
  struct Unprepared {};
  WebPackageStream(PDF::PDFDoc& doc, const WebOptions& options, Unprepared);
  ~WebPackageStream() override;

  bool Step();
  const WebConverter& GetConverter() const { return m_converter; }

  const char* GetName() const override { return "WebPackageStream"; }
  std::uint64_t Process() override;
  void Flush() override {}

private:
  class StepBuffer;
  void Start(PDF::PDFDoc& doc);

  // Destroyed after the converter.
  std::unique_ptr<PDF::PDFDoc> mp_own_doc;
  const WebOptions m_options;
  WebConverter m_converter;
  // The converter owns it. Null when there is nothing to read.
  StepBuffer* mp_step = nullptr;
  bool m_is_prepared = false, m_is_finished = false, m_is_being_read = false;
  // After it, no byte could be right.
  std::exception_ptr m_failure;
};

}  // namespace flx::webpackage
