/*
 * Collects error reports in a map from error id to a sorted list of object numbers and a recent
 * flag, under one mutex that each method here takes. AddError creates or refreshes a record, the
 * ClearRecent methods only lower flags, and RemoveError drops the record with its numbers.
 */
#include "SDF/PDFAComplianceImpl.h"

#include <algorithm>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF::PDFA {

void PDFAComplianceImpl::SetMaxRefs(std::int32_t max_refs) {
  const std::lock_guard lock(m_mutex);
  m_max_refs = max_refs < 0 ? SIZE_MAX : static_cast<std::size_t>(max_refs);
  // The lists are sorted, so cutting them drops the highest numbers. A larger limit later doesn't
  // bring them back.
  for (auto& [id, record] : m_errors) record.refs.resize(std::min(record.refs.size(), m_max_refs));
}

void PDFAComplianceImpl::AddError(ErrorCode id, const SDF::Obj* obj) {
  const std::lock_guard lock(m_mutex);
  // The record is made even when there is no object to note, so HasError is true from the first
  // report on.
  ErrorRecord& record = m_errors[id];
  record.is_recent = true;
  // A full list takes no more, whatever the number: with a limit of 2 and reports for 9, 7 and 3,
  // it keeps 7 and 9.
  if (!obj || !obj->GetDoc() || record.refs.size() >= m_max_refs) return;
  const std::uint64_t number = obj->GetObjNum();
  const auto place = std::lower_bound(record.refs.begin(), record.refs.end(), number);
  // An object reported twice for the same error is listed once.
  if (place == record.refs.end() || *place != number) record.refs.insert(place, number);
}

void PDFAComplianceImpl::RemoveError(std::int32_t id) {
  const std::lock_guard lock(m_mutex);
  m_errors.erase(id);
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

void PDFAComplianceImpl::ClearRecent(std::int32_t id) {
  const std::lock_guard lock(m_mutex);
  if (const auto found = m_errors.find(id); found != m_errors.end()) found->second.is_recent = false;
}

bool PDFAComplianceImpl::HasError(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  return m_errors.contains(id);
}

std::size_t PDFAComplianceImpl::ErrorCount() const {
  const std::lock_guard lock(m_mutex);
  return m_errors.size();
}

std::int32_t PDFAComplianceImpl::ErrorAt(std::size_t index) const {
  const std::lock_guard lock(m_mutex);
  FLX_CHECK(index < m_errors.size(), "Bad error index");
  // Steps through the map from its beginning, so the cost grows with the index.
  return std::next(m_errors.begin(), static_cast<std::ptrdiff_t>(index))->first;
}

const std::vector<std::uint64_t>& PDFAComplianceImpl::GetRefs(std::int32_t id) const {
  const std::lock_guard lock(m_mutex);
  const auto& _err = m_errors;
  const auto itr = _err.find(id);
  FLX_CHECK(itr != _err.end(), "Bad error id");
  return itr->second.refs;
}

}  // namespace flx::PDF::PDFA
