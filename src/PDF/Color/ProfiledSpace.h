#pragma once
#include <memory>
#include <mutex>

#include "PDF/Color/ColorSpaceImpl.h"

namespace flx::CMS {
class CMSBase;
class ColorProfile;
class ColorTransform;
}  // namespace flx::CMS

namespace flx::PDF::Color {

// A colour space with an ICC profile of its own, for use while colour management is on.
class ProfiledSpace : public ColorSpaceImpl {
public:
  ~ProfiledSpace() override;

protected:
  enum Target { e_gray, e_rgb, e_cmyk };

  using ColorSpaceImpl::ColorSpaceImpl;
  // Null when there is none. The first call decides that for good, so colours don't change in mid-document.
  const CMS::ColorTransform* GetTransform(Target target) const;
  // The profile, or null. Never called by two threads at once.
  virtual const CMS::ColorProfile* LoadProfile(CMS::CMSBase& engine) const = 0;

private:
  struct LazyTransform {
    std::once_flag is_tried;
    std::unique_ptr<CMS::ColorTransform> transform;
  };
  mutable std::mutex m_mutex;
  mutable LazyTransform m_transforms[3];
};

}  // namespace flx::PDF::Color
