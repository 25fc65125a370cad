/*
 * Builds the transform to a target at its first use and keeps the outcome, even if that is null.
 */
#include "PDF/Color/ProfiledSpace.h"

#include "CMS/CMSBase.h"

namespace flx::PDF::Color {

ProfiledSpace::~ProfiledSpace() = default;

const CMS::ColorTransform* ProfiledSpace::GetTransform(Target target) const {
  LazyTransform& lazy = m_transforms[target];
  std::call_once(lazy.is_tried, [&] {
    CMS::CMSBase* const engine = CMS::g_cms_engine;
    if (!engine) return;
    // The targets have separate flags, so threads wanting different ones can get here together.
    // The lock makes them take turns in LoadProfile, which may fill a shared profile.
    const std::lock_guard lock(m_mutex);
    const CMS::ColorProfile* const source = LoadProfile(*engine);
    const CMS::ColorProfile* const destination = target == e_gray  ? engine->GetGrayProfile()
                                                 : target == e_rgb ? engine->GetRGBProfile()
                                                                   : engine->GetCMYKProfile();
    if (source && destination) lazy.transform = engine->CreateTransform(source, destination);
  });
  return lazy.transform.get();
}

}  // namespace flx::PDF::Color
