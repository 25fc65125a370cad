#pragma once
#include <folivex/PDF/Tools/ConversionOptions.h>

#include "SDF/Obj.h"

namespace folivex::Internal {

// The dictionary that the core's converters read, as it is now. Null for null.
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::WordToPDFOptions>& options);
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::XPSOutputOptions>& options);
flx::SDF::OwnedValue CopyOptions(const Ref<PDF::QDXOutputOptions>& options);

}  // namespace folivex::Internal
