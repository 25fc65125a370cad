/*
 * Gives callers a small interface over one processed document. Both constructors hand a file, from
 * disk or from memory, to OpenAndProcess and keep the document it returns. The error queries then
 * read the sink inside that document, and Save writes the document as the run has left it.
 */
#include "PDF/PDFA/PDFACompliance.h"

#include <algorithm>

#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/PDFA/ErrorTable.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF::PDFA {
namespace {

std::unique_ptr<Filters::Filter> CopyToMemory(std::span<const std::uint8_t> file) {
  auto copy = std::make_unique<Filters::MemoryFilter>(file.size(), true);
  std::copy(file.begin(), file.end(), copy->Begin());
  return copy;
}

const PDFAComplianceImpl& GetSink(const SDF::SDFDoc& doc) { return doc.GetImpl().GetPDFAErrors(); }

}  // namespace

PDFACompliance::PDFACompliance(bool convert, const UString& path, const char* password,
                               Conformance conformance, std::int32_t max_refs, bool first_stop)
    : mp_doc(OpenAndProcess(std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_read_mode), password,
                            {conformance, convert, first_stop}, max_refs)) {}

PDFACompliance::PDFACompliance(bool convert, std::span<const std::uint8_t> file, const char* password,
                               Conformance conformance, std::int32_t max_refs, bool first_stop)
    : mp_doc(OpenAndProcess(CopyToMemory(file), password, {conformance, convert, first_stop}, max_refs)) {}

// SDFDoc is only declared in the header, and the unique_ptr needs the whole type to delete it.
PDFACompliance::~PDFACompliance() = default;

std::int32_t PDFACompliance::ErrorCount() const {
  return static_cast<std::int32_t>(GetSink(*mp_doc).ErrorCount());
}

std::int32_t PDFACompliance::ErrorAt(std::int32_t index) const {
  return GetSink(*mp_doc).ErrorAt(static_cast<std::size_t>(index));
}

std::int32_t PDFACompliance::RefCount(std::int32_t id) const {
  return static_cast<std::int32_t>(GetSink(*mp_doc).GetRefs(id).size());
}

std::uint32_t PDFACompliance::RefAt(std::int32_t id, std::int32_t index) const {
  const std::vector<std::uint64_t>& refs = GetSink(*mp_doc).GetRefs(id);
  // A negative index turns into a huge one here: -1 becomes the largest size_t, fails the test
  // below and gives 0.
  const auto position = static_cast<std::size_t>(index);
  return position < refs.size() ? static_cast<std::uint32_t>(refs[position]) : 0;
}

const char* PDFACompliance::MessageFor(std::int32_t id) { return GetErrorMessage(id); }

bool PDFACompliance::HadHiddenLayers() const { return GetSink(*mp_doc).HadHiddenLayers(); }

void PDFACompliance::Save(const UString& path, bool linearize) {
  // Object streams came with PDF 1.5, so they don't fit the 1.4 header that is passed below for
  // every level. Removal of unused objects is asked for only when the file isn't linearized.
  const std::uint32_t flags =
      SDF::SaveNoObjectStreams | (linearize ? SDF::SaveLinearized : SDF::SaveRemoveUnused);
  mp_doc->Save(path, flags, nullptr, "%PDF-1.4");
}

}  // namespace flx::PDF::PDFA
