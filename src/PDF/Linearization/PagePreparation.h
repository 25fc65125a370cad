#pragma once
#include <vector>

namespace flx::SDF {
class DocWriter;
class Indirect;
}  // namespace flx::SDF

namespace flx::SDF::lindetail {

// The pages of the document in their order, each once.
std::vector<Indirect*> GetPages(DocWriter& writer);
// Gives the pages all that they inherit, so that a viewer can show one without its ancestors. The writer
// takes that back should the save fail.
void PreparePages(DocWriter& writer);

}  // namespace flx::SDF::lindetail
