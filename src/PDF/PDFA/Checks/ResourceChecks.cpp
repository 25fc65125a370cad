/*
 * Finds what PDF/A forbids in image, form and resource dictionaries, and repairs it in a
 * conversion. The two free functions report faults in one drawn object and return whether it uses
 * transparency. ResourceCheck works around the reading of content: Check numbers the fonts and
 * judges halftones beforehand, and Repair afterwards turns flaw bits into changes to graphics
 * states and XObjects. Both steps share m_repaired, keyed by the direct dictionary, so a
 * dictionary reached by several routes is handled once for each flaw.
 */
#include "PDF/PDFA/Checks/ResourceChecks.h"

#include "Filters/Filter.h"
#include "PDF/Color/RenderingIntent.h"
#include "PDF/Content/Syntax/ContentResources.h"
#include "PDF/Image/Image.h"
#include "SDF/DocImpl.h"
#include "SDF/Ownership.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
namespace {

using SDF::IsNamed;
using SDF::Obj;

// Of the resources of a category, those that are dictionaries or streams.
template <class Visit>
void ForEachResource(const Obj& resources, SDF::StdName category, Visit visit) {
  const Obj* const names = FindResourceCategory(&resources, category);
  if (!names) return;
  for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry) {
    Obj* const resource = entry.Value();
    if (SDF::Exists(resource) && (resource->IsDict() || resource->IsStream())) visit(*resource);
  }
}

// Only a font with a number of its own can be exchanged for an embedded one.
void MakeFontsIndirect(Obj& resources) {
  if (Obj* const fonts = FindResourceCategory(&resources, SDF::e_Font)) {
    for (auto entry = fonts->DictBegin(); entry != fonts->DictEnd(); ++entry) {
      if (!entry.Value()->IsIndirect() && entry.Value()->IsDict())
        SDF::MakeValueIndirect(*fonts, entry.Key());
    }
  }
  ForEachResource(resources, SDF::e_ExtGState, [](Obj& state) {
    Obj* const font = SDF::FindArray(&state, SDF::e_Font);
    // In a graphics state the Font entry is an array of font and size, so the font is element 0.
    if (font && font->Size() > 0 && font->GetAt(0)->IsDict()) SDF::MakeElementIndirect(*font, 0);
  });
}

// Wherever it is drawn.
void BlankUnsupportedXObject(Obj& xobject) {
  const Obj* const subtype = xobject.FindObj(SDF::e_Subtype);
  const bool is_unknown =
      subtype && subtype->IsName() && !IsNamed(subtype, "Image") && !IsNamed(subtype, "Form");
  // A direct XObject has no number to swap, so it stays as it is. A missing Subtype doesn't count
  // as unknown, and an Image or Form is replaced only when its Subtype2 is PS.
  if (!xobject.IsIndirect() || (!is_unknown && !IsNamed(xobject.FindObj(SDF::e_Subtype2), "PS"))) return;
  SDF::SDFDoc& doc = *xobject.GetDoc();
  Obj* const blank = doc.CreateIndirectStream(std::span<const std::uint8_t>(), nullptr);
  blank->PutName(SDF::e_Subtype, SDF::e_Form);
  blank->PutRect(SDF::e_BBox, 0, 0, 0, 0);
  // Exchanging the numbers makes existing references lead to the empty form, so no resource
  // dictionary has to be edited.
  doc.GetImpl().Swap(xobject.GetObjNum(), blank->GetObjNum());
}

}  // namespace

bool CheckImageXObject(const PDFACheckContext& context, Obj& image) {
  // Interpolate is a fault only when it is true; the next two keys are forbidden whatever they
  // hold.
  if (Image(&image).IsImageInterpolate()) context.ForbidKey(image, SDF::e_Interpolate, e_image_interpolate);
  context.ForbidKey(image, "Alternates", e_image_alternates);
  context.ForbidKey(image, "OPI", e_image_opi);
  // Nobody has checked that packet.
  if (context.IsConverting()) image.Erase("Metadata");
  Obj* const soft_mask = image.FindObj(SDF::e_SMask);
  if (soft_mask && context.IsPart1() && context.Report(e_image_soft_mask, &image)) {
    if (soft_mask->IsStream()) Image(&image).ConvertSoftMaskToMask(soft_mask);
    image.Erase(SDF::e_SMask);
  }
  // Still true when the mask was erased above, since the pointer was taken before that.
  return soft_mask != nullptr;
}

bool CheckFormXObject(const PDFACheckContext& context, Obj& form) {
  context.ForbidKey(form, "OPI", e_xobject_opi);
  if (form.FindObj("PS")) context.Report(e_postscript_xobject, &form);
  context.ForbidKey(form, "Ref", e_reference_xobject);
  const Obj* const group = SDF::FindDict(&form, SDF::e_Group);
  const bool is_group = group && IsNamed(group->FindObj(SDF::e_S), "Transparency");
  if (is_group && context.IsPart1()) context.ForbidKey(form, SDF::e_Group, e_transparency_group);
  return is_group;
}

void ResourceCheck::Check(Obj& resources) {
  // The entry starts with no repaired flaws, and Repair later adds its bits to it.
  if (!m_repaired.emplace(resources.GetDirect(), 0).second) return;
  if (m_context.IsConverting()) MakeFontsIndirect(resources);
  if (!m_context.IsPart1())
    ForEachResource(resources, SDF::e_ExtGState, [&](Obj& state) { CheckHalftone(state); });
}

void ResourceCheck::CheckHalftone(Obj& state) const {
  m_context.ForbidKey(state, "HTP", e_halftone_phase);
  const Obj* const halftone = SDF::FindDict(&state, "HT");
  if (!halftone) return;
  const Obj* const type = halftone->FindObj("HalftoneType");
  // A missing type is bad, and so is a number such as 6, while 1 and 5 pass.
  const bool has_bad_type = !type || (type->IsNumber() && type->GetNumber() != 1 && type->GetNumber() != 5);
  const bool has_name = halftone->FindObj("HalftoneName") != nullptr;
  if (has_bad_type) m_context.Report(e_halftone_type, halftone);
  if (has_name) m_context.Report(e_halftone_name, halftone);
  if ((has_bad_type || has_name) && m_context.IsConverting()) m_context.EraseLater(state, "HT");
}

void ResourceCheck::Repair(Obj& resources, const ContentUse& use, std::uint32_t flaws) {
  m_context.AddDefaultColorSpaces(use, resources);
  const PDFAComplianceImpl& sink = m_context.GetSink();
  // These errors are read from the sink, so e_postscript is added even when the caller's flaws
  // lack it.
  if (sink.HasError(e_unsupported_xobject) || sink.HasError(e_postscript_xobject)) flaws |= e_postscript;
  std::uint32_t& repaired = m_repaired[resources.GetDirect()];
  // Only flaws new to this dictionary remain. If 5 (transfer and blending) was repaired and 6
  // (soft mask and blending) comes in, 2 is left to do and 7 is recorded.
  flaws &= ~repaired;
  repaired |= flaws;
  if (flaws & e_postscript) ForEachResource(resources, SDF::e_XObject, BlankUnsupportedXObject);
  // e_postscript concerns XObjects, so on its own it needs no pass over the graphics states.
  if (flaws & ~e_postscript)
    ForEachResource(resources, SDF::e_ExtGState, [&](Obj& state) { RepairGraphicsState(state, flaws); });
}

void ResourceCheck::RepairGraphicsState(Obj& state, std::uint32_t flaws) const {
  if (flaws & e_transfer) {
    m_context.EraseLater(state, "TR");
    m_context.EraseLater(state, "TR2");
  }
  if (flaws & e_soft_mask) m_context.EraseLater(state, SDF::e_SMask);
  if (flaws & e_blending) state.PutName("BM", "Normal");
  if (flaws & e_stroke_opacity) state.PutNumber("CA", 1);
  if (flaws & e_fill_opacity) state.PutNumber("ca", 1);
  if (flaws & e_overprint) state.PutNumber("OPM", 0);
}

}  // namespace flx::PDF::PDFA
