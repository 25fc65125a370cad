#pragma once

namespace flx::PDF::PDFA {
class PDFACheckContext;

// Checks the catalog's XMP packet, and that it agrees with the Info dictionary. A conversion that finds
// fault writes a new packet, and brings Info in line.
void CheckMetadata(PDFACheckContext& context);

}  // namespace flx::PDF::PDFA
