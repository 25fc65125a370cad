#pragma once
#include <memory>

namespace flx::SDF {
class Obj;
}

// For those who copy a part of a document: the dictionaries that would take all the rest along.
namespace flx::PDF {

bool IsCatalog(const SDF::Obj& dict);
bool IsInStructureTree(const SDF::Obj& dict);
bool IsInPageTree(const SDF::Obj& dict);
// A field or a widget.
bool IsInForm(const SDF::Obj& dict);
// Actions know fields by their names too. Null for what is no field, and where the container can't hold a
// name in its place.
std::unique_ptr<SDF::Obj> MakeFieldNameFor(const SDF::Obj& container, const SDF::Obj& field);

}  // namespace flx::PDF
