// The members of SDFDoc that give the built-in CMaps and fonts.
#include <mutex>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "SDF/SDFDoc.h"
#include "SDF/SharedResource.h"

// The file that MakeResourceDoc.cpp wrote. The system loads only those of its pages that are read.
asm(".pushsection .rodata.flx_resources, \"a\"\n"
    ".hidden flx_resources_begin, flx_resources_end\n"
    "flx_resources_begin: .incbin \"" FLX_RESOURCE_FILE
    "\"\n"
    "flx_resources_end:\n"
    ".popsection");
extern "C" const std::uint8_t flx_resources_begin[], flx_resources_end[];

namespace flx::SDF {

namespace {

// Never destroyed, since static objects may use it until the process ends.
SDFDoc* s_resource_doc = nullptr;

}  // namespace

SDFDoc* SDFDoc::GetResourceDoc() {
  const std::lock_guard lock(GetResourceMutex());
  if (!s_resource_doc) CreateResourceDoc();
  return s_resource_doc;
}

void SDFDoc::CreateResourceDoc() {
  // The bytes never change, and the standard fonts point into the document that was opened from them.
  if (s_resource_doc) return;
  try {
    const std::span file(flx_resources_begin, flx_resources_end);
    s_resource_doc = new SDFDoc(std::make_unique<Filters::ExtBufInputFilter>(file), false);
  } catch (const Common::Exception&) {
    // Callers see null, and the next one tries again.
  }
}

}  // namespace flx::SDF
