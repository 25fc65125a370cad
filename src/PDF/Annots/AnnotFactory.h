#pragma once
#include <memory>

#include "PDF/Annots/Annot.h"

// Handles of the class that knows a subtype; plain ones for subtypes without a class.
namespace flx::PDF::Annots {

std::unique_ptr<Annot> CreateAnnotByType(Annot::Type type, SDF::Obj* dict);
std::unique_ptr<Annot> CreateAnnotByName(const char* subtype, SDF::Obj* dict);

}  // namespace flx::PDF::Annots
