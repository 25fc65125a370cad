#pragma once
#include <functional>
#include <string_view>

#include "SDF/PDFAErrors.h"

namespace flx::PDF::PDFA {
class XMPPacket;

// Checks that the packet describes the schemas, properties and value types that it uses and that PDF/A
// doesn't know. Throws when the list of the descriptions is no array.
void CheckExtensionSchemas(const XMPPacket& packet, const std::function<void(ErrorCode)>& report);

// By its start, as in "Bag Text" or "Closed Choice of Integer".
bool IsPredefinedValueType(std::string_view type);

}  // namespace flx::PDF::PDFA
