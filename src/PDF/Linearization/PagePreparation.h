#pragma once

namespace flx::SDF {
class DocWriter;
}

namespace flx::SDF::lindetail {

// Makes each of the writer's pages an object of its own, with all that it inherits, so that a viewer can show
// one without the others. The writer takes that back should the save fail.
void PreparePages(DocWriter& writer);

}  // namespace flx::SDF::lindetail
