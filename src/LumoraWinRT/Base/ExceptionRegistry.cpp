/*
 * Translates exceptions into those that apps get, and remembers the core's failures for later
 * questions. RethrowTranslated sorts the exception in flight; a failure of the core is put into
 * the registry, and its slot number becomes part of the result code. FindCoreException takes that
 * code apart again. One mutex guards the table and the slots.
 */
#include "LumoraWinRT/Base/ExceptionRegistry.h"

#include <deque>
#include <exception>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>

#include <folivex/Runtime/String.h>

#include "Common/Exception.h"
#include "LumoraWinRT/Base/Frame.h"

namespace folivex::Internal {

namespace {

// The low 16 bits are free for the slot number: slot 5 gives 0xA0BC0005.
constexpr HResult s_core_failure = 0xA0BC0000;

class ExceptionRegistry {
public:
  // Slots are reused in a ring: the first 65536 different failures fill slots 0 to 65535, and the
  // next one replaces slot 0. A known failure keeps its slot and doesn't move up.
  std::uint16_t Add(const flx::Common::Exception& failure) {
    const std::string key = MakeKey(failure);
    const std::lock_guard lock(m_mutex);
    if (const auto known = m_indices.find(key); known != m_indices.end()) return known->second;
    constexpr std::size_t slot_count = 1 << 16;
    const auto index = static_cast<std::uint16_t>(m_next % slot_count);
    if (m_next >= slot_count) {
      // The code of the oldest failure means this one from now on.
      m_indices.erase(std::string(m_slots[index].key));
      // The key viewed a string that has just been erased. Clearing it now leaves no dangling view
      // if emplace throws below.
      m_slots[index] = {};
    } else {
      m_slots.emplace_back();
    }
    // Advanced before emplace, which may throw, so that the count stays in step with the slots
    // already added.
    ++m_next;
    const auto entry = m_indices.emplace(key, index).first;
    m_slots[index] = {entry->first, failure};
    return index;
  }

  // Returns a copy, because another thread may reuse the slot once the lock is released.
  std::optional<flx::Common::Exception> Find(std::uint16_t index) {
    const std::lock_guard lock(m_mutex);
    return index < m_slots.size() ? std::optional(m_slots[index].failure) : std::nullopt;
  }

private:
  struct Slot {
    // Into the table of indices, whose entries don't move.
    std::string_view key;
    flx::Common::Exception failure;
  };

  // Includes place and message, so the same condition with another message counts as another
  // failure.
  static std::string MakeKey(const flx::Common::Exception& failure) {
    return failure.GetCondition() + '|' + std::to_string(failure.GetCode()) + '|' + failure.GetSourceFile() +
           '|' + failure.GetFunction() + '|' + std::to_string(failure.GetLine()) + '|' + failure.GetMessage();
  }

  std::mutex m_mutex;
  std::size_t m_next = 0;
  std::unordered_map<std::string, std::uint16_t> m_indices;
  std::deque<Slot> m_slots;
};

ExceptionRegistry& GetRegistry() {
  // Never destroyed: threads may still fail while the process ends.
  static auto* const registry = new ExceptionRegistry;
  return *registry;
}

// Messages may quote any bytes of a file.
std::string MakeValid(const std::string& text) { return String(text).ToUtf8(); }

}  // namespace

HResult RegisterCoreException(const flx::Common::Exception& failure) {
  return s_core_failure | GetRegistry().Add(failure);
}

// Gives nothing for codes of other origin, or for a slot not yet filled.
std::optional<flx::Common::Exception> FindCoreException(HResult result) {
  if ((result & 0xFFFF0000) != s_core_failure) return std::nullopt;
  return GetRegistry().Find(static_cast<std::uint16_t>(result));
}

// Call it only inside a catch handler: a bare throw with no exception in flight ends the process.
// Exceptions already made for apps pass unchanged, so nested guards don't translate twice.
void RethrowTranslated() {
  try {
    throw;
  } catch (const Exception&) {
    throw;
  } catch (const flx::Common::Exception& failure) {
    throw Exception(RegisterCoreException(failure), MakeValid(failure.ToString()),
                    MakeValid(failure.GetCause()));
  } catch (const std::exception& failure) {
    throw Exception(E_FAIL, MakeValid(failure.what()));
  } catch (...) {
    throw Exception(E_FAIL, "Unknown Error!");
  }
}

}  // namespace folivex::Internal
