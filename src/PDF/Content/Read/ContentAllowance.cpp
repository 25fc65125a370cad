/*
 * Limits the work spent on content by an allowance that grows with the stored size of the streams.
 * Restart begins a page, Enter grants a stream's room and charges for entering it, and Spend only
 * raises a flag, which stays up until the next Restart.
 */
#include "PDF/Content/Read/ContentAllowance.h"

#include <algorithm>

#include "SDF/Obj.h"
#include "SDF/StdName.h"

namespace flx::PDF {

namespace {

// A stream of 20,000 bytes adds 2,000,000 to the room, and each entry costs 60.
constexpr double s_least_room = 1'000'000, s_room_for_byte = 100, s_time_to_enter = 60;

// Of a stream, or of the content of a page.
std::uint64_t GetStoredSize(const SDF::Obj& container) {
  if (container.IsStream()) return container.GetRawStreamLength();
  const SDF::Obj* const contents = container.IsDict() ? container.FindObj(SDF::e_Contents) : nullptr;
  if (!contents) return 0;
  if (contents->IsStream()) return contents->GetRawStreamLength();
  std::uint64_t size = 0;
  for (std::size_t i = 0; contents->IsArray() && i < contents->Size(); ++i) {
    const SDF::Obj* const part = contents->GetAt(i);
    if (part->IsStream()) size += part->GetRawStreamLength();
  }
  return size;
}

}  // namespace

void ContentAllowance::Restart(const SDF::Obj* page) {
  // After a page that ran out, the next starts with a quarter: 8 million, then 2 million, then the
  // least of 1 million.
  if (m_is_used_up) m_usual_room = std::max(m_usual_room / 4, s_least_room);
  m_room = m_usual_room;
  m_spent = 0;
  m_is_used_up = false;
  m_seen.clear();
  // Otherwise restarting with the container seen last would add no room for it.
  mp_last = nullptr;
  AddRoomFor(page);
}

void ContentAllowance::AddRoomFor(const SDF::Obj* container) {
  if (container == mp_last) return;
  mp_last = container;
  // Goes by the direct object, so a stream entered many times adds room once but pays at each
  // entry.
  if (container && m_seen.insert(container->GetDirect()).second)
    m_room += s_room_for_byte * static_cast<double>(GetStoredSize(*container->GetDirect()));
}

void ContentAllowance::Enter(const SDF::Obj* stream) {
  AddRoomFor(stream);
  Spend(s_time_to_enter);
}

void ContentAllowance::Spend(double time) {
  m_spent += time;
  m_is_used_up |= m_spent > m_room;
}

}  // namespace flx::PDF
