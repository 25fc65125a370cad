#pragma once
#include <span>

#include "PDF/Edit/Redact/Search/ObjectSearch.h"

namespace flx::PDF {

// Puts a mark in the place of each hit in the values of annotations and fields. Names stay different from
// each other, and the same name becomes the same everywhere.
void RedactValues(std::span<const HolderHit> holders, LetterMatchers sought, PDFDoc& doc);

}  // namespace flx::PDF
