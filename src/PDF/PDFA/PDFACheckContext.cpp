/*
 * Holds the reporting side of the context that the checks share. Errors go to a sink that belongs
 * to the document, so they outlast the context. Report's result tells the caller whether to
 * repair, and ForbidKey builds on it.
 */
#include "PDF/PDFA/PDFACheckContext.h"

#include "Common/Exception.h"
#include "PDF/PDFA/Checks/SpotColorCheck.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

ContentUse& ContentUse::operator|=(const ContentUse& other) {
  gray |= other.gray;
  rgb |= other.rgb;
  cmyk |= other.cmyk;
  transparency |= other.transparency;
  return *this;
}

PDFACheckContext::PDFACheckContext(SDF::SDFDoc& doc, const Options& options)
    : m_doc(doc),
      m_sink(doc.GetImpl().GetPDFAErrors()),
      m_options(options),
      mp_spot_colors(std::make_unique<SpotColorCheck>(*this)) {}

// Defined here, where SpotColorCheck is a complete type, as the unique_ptr needs it.
PDFACheckContext::~PDFACheckContext() = default;

bool PDFACheckContext::Report(ErrorCode id, const Obj* obj) const {
  m_sink.AddError(id, obj);
  return IsConverting();
}

bool PDFACheckContext::ForbidKey(Obj& dict, const SDF::Name& key, ErrorCode id) const {
  if (!dict.FindObj(key)) return false;
  if (Report(id, &dict)) dict.Erase(key);
  return true;
}

void PDFACheckContext::Guard(const Obj* obj, const std::function<void()>& check) const {
  try {
    check();
  } catch (const Common::Exception&) {
    if (IsConverting()) throw;
    Report(e_corrupt_document, obj);
  }
}

void PDFACheckContext::EraseLater(Obj& dict, const SDF::Name& key) {
  // The key is copied but the dictionary is kept by address, so it must live until
  // ApplyPendingKeyRemovals runs.
  m_pending_key_removals.emplace_back(&dict, key.GetName());
}

void PDFACheckContext::ApplyPendingKeyRemovals() {
  for (const auto& [dict, key] : m_pending_key_removals) dict->Erase(key);
  m_pending_key_removals.clear();
}

}  // namespace flx::PDF::PDFA
