/*
 * Loads Little CMS at run time, on the first call of LCMS(), and offers its functions as members
 * of one shared object. Code that calls the library goes through that object, including the
 * deleters that let unique_ptr own profiles and transforms.
 */
#pragma once
#define CMS_NO_REGISTER_KEYWORD
#include <lcms2.h>

#include "Platform/SharedLibrary.h"

namespace flx::CMS {

// Most documents have no colour profile, and most work on the others needs none.
struct LittleCMSLibrary {
  // It must not print what is wrong with a profile.
  LittleCMSLibrary() {
    // Runs after all members are initialised, so this name is the loaded function, found in the
    // class before the one that lcms2.h declares.
    cmsSetLogErrorHandler([](cmsContext, cmsUInt32Number, const char*) {});
  }

  // Must stay the first member: members are initialised in the order of declaration, and the
  // functions below are looked up in it.
  Platform::SharedLibrary library{"liblcms2.so.2"};
  FLX_LIBRARY_FUNCTION(library, cmsBuildGamma);
  FLX_LIBRARY_FUNCTION(library, cmsChannelsOf);
  FLX_LIBRARY_FUNCTION(library, cmsCloseProfile);
  FLX_LIBRARY_FUNCTION(library, cmsCreateGrayProfile);
  FLX_LIBRARY_FUNCTION(library, cmsCreateLab2Profile);
  FLX_LIBRARY_FUNCTION(library, cmsCreateTransform);
  FLX_LIBRARY_FUNCTION(library, cmsCreate_sRGBProfile);
  FLX_LIBRARY_FUNCTION(library, cmsD50_XYZ);
  FLX_LIBRARY_FUNCTION(library, cmsDeleteTransform);
  FLX_LIBRARY_FUNCTION(library, cmsDoTransform);
  FLX_LIBRARY_FUNCTION(library, cmsFormatterForColorspaceOfProfile);
  FLX_LIBRARY_FUNCTION(library, cmsFreeToneCurve);
  FLX_LIBRARY_FUNCTION(library, cmsGetColorSpace);
  FLX_LIBRARY_FUNCTION(library, cmsGetDeviceClass);
  FLX_LIBRARY_FUNCTION(library, cmsGetEncodedICCversion);
  FLX_LIBRARY_FUNCTION(library, cmsOpenProfileFromMem);
  FLX_LIBRARY_FUNCTION(library, cmsSetLogErrorHandler);
  FLX_LIBRARY_FUNCTION(library, cmsXYZ2xyY);
};

inline const LittleCMSLibrary& LCMS() {
  // Initialised once even when several threads arrive together. If loading throws, the next call
  // tries again.
  static const LittleCMSLibrary lcms;
  return lcms;
}

struct ProfileCloser {
  void operator()(cmsHPROFILE profile) const { LCMS().cmsCloseProfile(profile); }
};
struct TransformDeleter {
  void operator()(cmsHTRANSFORM transform) const { LCMS().cmsDeleteTransform(transform); }
};

}  // namespace flx::CMS
