#pragma once
#include <cstdint>
#include <span>

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {

// Called once before other pages are inserted in front of this one: all others keep their labels.
void MakeRoomInPageLabels(SDF::SDFDoc& doc, std::uint32_t page_number, std::int32_t new_page_count);
// The same before pages are removed. Their numbers are in order.
void RemoveFromPageLabels(SDF::SDFDoc& doc, std::span<const std::uint32_t> page_numbers);

}  // namespace flx::PDF
