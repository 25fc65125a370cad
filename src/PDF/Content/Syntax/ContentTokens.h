#pragma once
#include <functional>
#include <string_view>

namespace flx::SDF {
class Name;
class Obj;
}  // namespace flx::SDF

// Looks at the words of a content stream without carrying anything out, and so without resources. What is
// damaged is passed over, as are the samples of inline images.
namespace flx::PDF {

void ForEachKeyword(const SDF::Obj& stream, const std::function<void(std::string_view)>& visit);
// Not those inside arrays and dictionaries: no resource is named there.
void ForEachName(const SDF::Obj& stream, const std::function<void(const SDF::Name&)>& visit);

}  // namespace flx::PDF
