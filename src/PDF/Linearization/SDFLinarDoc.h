#pragma once
#include "SDF/SDFDoc.h"

namespace flx::SDF {
namespace lindetail {
struct LinInfo;
}

// A document that can be saved linearized: laid out so that a viewer shows the first page while the rest is
// still on its way. Every PDF document is one.
class SDFLinarDoc final : public SDFDoc {
public:
  using SDFDoc::SDFDoc;

  using SDFDoc::Save;
  std::span<const std::uint8_t> Save(std::uint32_t flags, ProgressMonitor* progress,
                                     const char* header) override;
  void Save(const UString& path, std::uint32_t flags, ProgressMonitor* progress, const char* header) override;

  // Gives the pages what they need to stand alone. Throws when there are none.
  bool LinO(DocWriter& writer) override;
  void WriteLinearized(DocWriter& writer, const char* header) override;

private:
  // Decides on the place and the number of each object.
  static lindetail::LinInfo LinearizeObjects(DocWriter& writer);
};

}  // namespace flx::SDF
