#pragma once
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <set>

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::PDFA {

// The violations of PDF/A found in a document, each with the numbers of the objects concerned.
// Safe to call from any thread.
class PDFAComplianceImpl {
public:
  void AddError(std::int32_t id);
  // The object may be null; otherwise it must be an indirect one or lie in one.
  void AddError(std::int32_t id, const SDF::Obj* obj);

  // Whether the error was reported since the last ClearRecent.
  bool IsRecent(std::int32_t id) const;
  bool AnyRecent() const;
  void ClearRecent();
  bool HasError(std::int32_t id) const;
  // Throws when the error was never reported.
  std::set<std::uint64_t> GetRefs(std::int32_t id) const;

private:
  struct ErrorRecord {
    std::set<std::uint64_t> refs;
    bool is_recent = false;
  };

  mutable std::mutex m_mutex;
  std::size_t m_max_refs = 10;
  std::map<std::int32_t, ErrorRecord> m_errors;
};

}  // namespace flx::PDF::PDFA
