#pragma once
#include "SDF/SDFDoc.h"

namespace flx::SDF {

// A document that can be saved linearized: laid out so that a viewer shows the first page while the rest is
// still on its way. Every PDF document is one.
class SDFLinarDoc final : public SDFDoc {
public:
  using SDFDoc::SDFDoc;
};

}  // namespace flx::SDF
