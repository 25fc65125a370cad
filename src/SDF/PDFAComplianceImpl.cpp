#include "SDF/PDFAComplianceImpl.h"

#include <algorithm>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF::PDFA {

void PDFAComplianceImpl::AddError(std::int32_t id) { AddError(id, nullptr); }

void PDFAComplianceImpl::AddError(std::int32_t id, const SDF::Obj* obj) {
  const std::lock_guard lock(m_mutex);
  ErrorRecord& record = m_errors[id];
  if (obj && record.refs.size() < m_max_refs) record.refs.insert(obj->GetObjNum());
  record.is_recent = true;
}

bool PDFAComplianceImpl::IsRecent(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_errors.find(id);
  return found != m_errors.end() && found->second.is_recent;
}

bool PDFAComplianceImpl::AnyRecent() const {
  const std::lock_guard lock(m_mutex);
  return std::any_of(m_errors.begin(), m_errors.end(),
                     [](const auto& entry) { return entry.second.is_recent; });
}

void PDFAComplianceImpl::ClearRecent() {
  const std::lock_guard lock(m_mutex);
  for (auto& entry : m_errors) entry.second.is_recent = false;
}

bool PDFAComplianceImpl::HasError(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  return m_errors.contains(id);
}

std::set<std::uint64_t> PDFAComplianceImpl::GetRefs(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  const auto& _err = m_errors;
  const auto itr = _err.find(id);
  FLX_CHECK(itr != _err.end(), "Bad error id");
  return itr->second.refs;
}

}  // namespace flx::PDF::PDFA
