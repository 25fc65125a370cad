#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <vector>

#include "SDF/PDFAErrors.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::PDFA {

// The violations of PDF/A found in a document, each with the numbers of the objects concerned.
// Safe to call from any thread.
class PDFAComplianceImpl {
public:
  // How many object numbers are kept for each error, also for those reported so far. Negative for all.
  void SetMaxRefs(std::int32_t max_refs);

  // A direct object is recorded by the number of the one that holds it, if any does.
  void AddError(ErrorCode id, const SDF::Obj* obj = nullptr);
  void RemoveError(std::int32_t id);

  // Whether the error was reported since the last ClearRecent.
  bool IsRecent(std::int32_t id) const;
  bool AnyRecent() const;
  void ClearRecent();
  void ClearRecent(std::int32_t id);
  bool HasError(std::int32_t id) const;

  // Errors and object numbers stand in ascending order.
  std::size_t ErrorCount() const;
  std::int32_t ErrorAt(std::size_t index) const;
  // Good until the next report. Throws when the error was never reported.
  const std::vector<std::uint64_t>& GetRefs(std::int32_t id) const;

  // A conversion has taken out what was hidden, since it takes out the layers.
  void NoteHiddenLayers() { m_had_hidden_layers = true; }
  bool HadHiddenLayers() const { return m_had_hidden_layers; }

private:
  struct ErrorRecord {
    // Sorted.
    std::vector<std::uint64_t> refs;
    bool is_recent = false;
  };

  mutable std::mutex m_mutex;
  std::size_t m_max_refs = 10;
  std::map<std::int32_t, ErrorRecord> m_errors;
  std::atomic<bool> m_had_hidden_layers = false;
};

}  // namespace flx::PDF::PDFA
