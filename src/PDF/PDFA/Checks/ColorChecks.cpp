/*
 * Judges colour spaces by the output intent of the run, and gives resources default spaces for
 * device colours that the intent doesn't cover. CheckColorSpace notes in a ContentUse which device
 * families are painted with, and AddDefaultColorSpaces goes by these notes, so it has to come
 * after the content has been read. Both walk the same table of families. The default spaces are
 * made when first needed and kept by the context, so that resources share them.
 */
#include "PDF/Annots/Entries.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/PDFA/Checks/SpotColorCheck.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "PDF/Pages/Page.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

// Ties a device family to its flag in ContentUse, to its key among the colour spaces and to the
// method that supplies the default.
constexpr struct DeviceFamily {
  ColorSpace::Type type;
  int component_num;
  bool ContentUse::*is_used;
  const char* default_key;
  Obj* (PDFACheckContext::*get_default)();
} s_device_families[] = {
    {ColorSpace::e_device_cmyk, 4, &ContentUse::cmyk, "DefaultCMYK", &PDFACheckContext::GetDefaultCMYK},
    {ColorSpace::e_device_rgb, 3, &ContentUse::rgb, "DefaultRGB", &PDFACheckContext::GetDefaultRGB},
    {ColorSpace::e_device_gray, 1, &ContentUse::gray, "DefaultGray", &PDFACheckContext::GetDefaultGray},
};

}  // namespace

// Looks through indexed spaces only. A spot colour with a CMYK alternate gives false.
bool IsDeviceCMYKBased(const ColorSpace& space) {
  if (!space) return false;
  if (space.GetType() == ColorSpace::e_indexed) return IsDeviceCMYKBased(space.GetBaseColorSpace());
  return space.GetType() == ColorSpace::e_device_cmyk;
}

// Any intent gives gray a meaning.
bool PDFACheckContext::CoversDeviceColor(int component_num) const {
  // An intent with 3 components covers RGB and gray but not CMYK. With 0 nothing is covered.
  return component_num == 1 ? m_output_intent_components != 0 : m_output_intent_components == component_num;
}

void PDFACheckContext::CheckColorSpace(const ColorSpace& space, ContentUse& use, const Obj* user) {
  if (!space) return;
  const ColorSpace::Type type = space.GetType();
  const bool is_spot = type == ColorSpace::e_separation || type == ColorSpace::e_device_n;
  if (is_spot && !IsPart1()) use |= mp_spot_colors->Check(space);
  // Spot colours are judged by their alternate and indexed ones by their base, as these give the
  // numbers their meaning.
  const ColorSpace judged = is_spot                         ? space.GetAlternateColorSpace()
                            : type == ColorSpace::e_indexed ? space.GetBaseColorSpace()
                                                            : space;
  if (judged.GetType() == ColorSpace::e_icc) {
    const Obj* const array = judged.GetSDFObj();
    if (array->IsArray() && !array->GetAt(1)->IsStream()) Report(e_bad_icc_profile, array->GetAt(1));
    return;
  }
  for (const DeviceFamily& family : s_device_families) {
    if (family.type != judged.GetType()) continue;
    // Noted before the intent is asked, so the flag tells what is used and not what is wrong.
    use.*family.is_used = true;
    if (CoversDeviceColor(family.component_num)) return;
    // The fault of an alternate lies in the definition of the space, otherwise it lies with the
    // content that paints.
    if (is_spot)
      Report(e_device_color_as_alternate, space.GetSDFObj());
    else
      Report(m_output_intent_components == 0 ? e_device_color_without_intent : e_device_color_against_intent,
             user);
  }
}

Obj* PDFACheckContext::GetResources(Obj& owner, Obj& resource_owner, const Page& page) const {
  // The owner's own resources win over those of the second holder, and both over what the page has
  // or inherits.
  for (const Obj* const holder : {&owner, &resource_owner}) {
    if (Obj* const resources = SDF::FindDict(holder, SDF::e_Resources)) return resources;
  }
  Obj* const inherited = IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), SDF::e_Resources);
  if (inherited && inherited->IsDict()) return inherited;
  if (!Report(e_invalid_structure, page.GetSDFObj())) return nullptr;
  // If the owner is the page itself, the next line replaces this dictionary, and the one returned
  // is the one in use.
  page.GetSDFObj()->PutDict(SDF::e_Resources);
  return owner.PutDict(SDF::e_Resources);
}

void PDFACheckContext::AddDefaultColorSpaces(const ContentUse& use, Obj& resources) {
  for (const DeviceFamily& family : s_device_families) {
    if (!(use.*family.is_used) || CoversDeviceColor(family.component_num)) continue;
    Obj& spaces = Annots::FindOrPutDict(resources, SDF::e_ColorSpace);
    // A default that the file brings along is kept.
    if (!spaces.FindObj(family.default_key)) spaces.Put(family.default_key, (this->*family.get_default)());
  }
}

Obj* PDFACheckContext::GetDefaultGray() {
  if (mp_default_gray) return mp_default_gray;
  Obj* const space = m_doc.CreateIndirectArray();
  space->PushBackName("CalGray");
  Obj* const params = space->PushBackDict();
  Obj* const white_point = params->PutArray(SDF::e_WhitePoint);
  for (const double value : {0.9505, 1.0, 1.089}) white_point->PushBackNumber(value);
  params->PutNumber(SDF::e_Gamma, 2.0);
  return mp_default_gray = space;
}

Obj* PDFACheckContext::GetDefaultRGB() {
  if (!mp_default_rgb) mp_default_rgb = CreateICCSpace(3);
  return mp_default_rgb;
}

Obj* PDFACheckContext::GetDefaultCMYK() {
  if (!mp_default_cmyk) mp_default_cmyk = CreateICCSpace(4);
  return mp_default_cmyk;
}

// Makes a new array and profile at each call. The getters above keep the result.
Obj* PDFACheckContext::CreateICCSpace(int component_num) const {
  Obj* const space = m_doc.CreateIndirectArray();
  space->PushBackName(SDF::e_ICCBased);
  space->PushBack(CreateProfile(component_num));
  return space;
}

}  // namespace flx::PDF::PDFA
