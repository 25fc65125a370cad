/*
 * Collects errors by id, each with object numbers and a mark that says whether it was reported
 * since the last ClearRecent. Clearing takes off only the marks, while the errors stay. The mutex
 * guards the records.
 */
#include "PDF/PDFA/PDFAComplianceImpl.h"

#include <algorithm>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF::PDFA {

void PDFAComplianceImpl::AddError(std::int32_t id) { AddError(id, nullptr); }

void PDFAComplianceImpl::AddError(std::int32_t id, const SDF::Obj* obj) {
  const std::lock_guard lock(m_mutex);
  ErrorRecord& record = _err[id];
  // A negative limit becomes a huge unsigned number, so -1 means no limit. With 10, the first ten
  // distinct numbers stay and later ones are dropped, even smaller ones.
  if (obj && record._refs.size() < static_cast<std::uint64_t>(_max_refs))
    record._refs.insert(obj->GetObjNum());
  record._recent = true;
}

bool PDFAComplianceImpl::IsRecent(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  const auto found = _err.find(id);
  return found != _err.end() && found->second._recent;
}

bool PDFAComplianceImpl::AnyRecent() const {
  const std::lock_guard lock(m_mutex);
  return std::any_of(_err.begin(), _err.end(), [](const auto& entry) { return entry.second._recent; });
}

void PDFAComplianceImpl::ClearRecent() {
  const std::lock_guard lock(m_mutex);
  for (auto& entry : _err) entry.second._recent = false;
}

bool PDFAComplianceImpl::HasError(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  return _err.contains(id);
}

std::set<std::uint64_t> PDFAComplianceImpl::GetRefs(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  const auto itr = _err.find(id);
  FLX_CHECK(itr != _err.end(), "Bad error id");
  // Returned as a copy, since the lock ends here.
  return itr->second._refs;
}

}  // namespace flx::PDF::PDFA
