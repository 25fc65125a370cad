#pragma once
#include <set>
#include <string>

#include "SDF/Obj.h"

namespace flx::PDF::stamper {

// Where a stamp puts its names.
inline constexpr SDF::StdName s_stamp_categories[] = {SDF::e_XObject, SDF::e_ExtGState};

// Gives the page resources in which those categories can change without any other page noticing.
SDF::Obj& MakeResourcesOwn(SDF::Obj& page);

// All names in the page's content streams, and so those of the resources that it uses.
std::set<std::string> CollectContentNames(const SDF::Obj& page);

}  // namespace flx::PDF::stamper
