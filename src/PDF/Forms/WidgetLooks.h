#pragma once
#include "PDF/Pages/Page.h"

// What the drawing of all kinds of widgets needs.
namespace flx::PDF::acroforms {

// The quarter turns of /MK /R, which run counter-clockwise. Upright for an angle that is no multiple of 90
// degrees.
Page::Rotate GetMKRotation(const SDF::Obj& widget);
// Puts copies in the place of /AP and its dictionary of normal states, where other widgets could share them.
void UnshareAppearances(SDF::Obj& widget);

}  // namespace flx::PDF::acroforms
