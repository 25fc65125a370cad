#pragma once
#include "SDF/PDFAErrors.h"

namespace flx::PDF::PDFA {

// "Bad id" for a number that names no error.
const char* GetErrorMessage(std::int32_t id);

}  // namespace flx::PDF::PDFA
