/*
 * Turns XObjects, shadings and inline images into the builder's current element, and answers for
 * the current image. Each Init method stores its source first and calls SetReady last, with the
 * type; the image getters then choose the source by m_element_type. XObjects and shadings share
 * mp_xobject, while an inline image has a member of its own.
 */
#include <utility>

#include "Common/Exception.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

Element::Type GuessXObjectType(SDF::Obj& xobject, bool repair) {
  // Either entry is enough to make an image; an object with neither counts as a form.
  const bool is_image = xobject.FindObj(SDF::e_BitsPerComponent) || xobject.FindObj(SDF::e_ImageMask);
  const SDF::SDFDoc* const doc = xobject.GetDoc();
  // Mere readers share the document with other threads, and must leave it unchanged.
  if (repair || (doc && doc->GetImpl().GetPDFALevel() != 0))
    xobject.PutName(SDF::e_Subtype, is_image ? SDF::e_Image : SDF::e_Form);
  return is_image ? Element::e_image : Element::e_form;
}

Element::Type GetXObjectType(SDF::Obj& xobject, bool repair) {
  Element::Type type = Element::e_null;
  if (const SDF::Obj* const subtype = xobject.FindObj(SDF::e_Subtype)) {
    // A subtype with any other name leaves the type null, and so gives no element.
    const std::string_view name = subtype->GetName();
    if (name == "Image") type = Element::e_image;
    if (name == "Form") type = Element::e_form;
  } else {
    type = GuessXObjectType(xobject, repair);
  }
  const bool is_postscript = type == Element::e_form && SDF::IsNamed(xobject.FindObj(SDF::e_Subtype2), "PS");
  return is_postscript ? Element::e_null : type;
}

}  // namespace

// True means that the object gives no element: the members keep what they held, and SetReady is
// not called.
bool ElementBuilderImpl::InitXObjectElement(SDF::Obj* xobject, bool repair) {
  FLX_CHECK(xobject, "Bad xobj");
  const Type type = GetXObjectType(*xobject, repair);
  if (type == e_null) return true;
  mp_xobject = xobject;
  m_image = Image(xobject);
  m_form = FormXObj(xobject);
  SetReady(type);
  return false;
}

void ElementBuilderImpl::InitShadingElement(SDF::Obj* shading) {
  FLX_CHECK(shading, "Bad xobj");
  mp_xobject = shading;
  SetReady(e_shading);
}

Shading ElementBuilderImpl::GetShading() const { return ResolveShading(Shading(mp_xobject)); }

void ElementBuilderImpl::InitInlineImage(InlineImageInfo info, Filters::FilterReader& samples) {
  m_inline_image.Read(std::move(info), samples);
  SetReady(e_inline_image);
}

const ImageBase& ElementBuilderImpl::GetImage() const {
  if (m_element_type == e_inline_image) return m_inline_image;
  FLX_CHECK(m_element_type == e_image, "Not an image");
  return m_image;
}

ColorSpace ElementBuilderImpl::GetImageColorSpace() const {
  if (const ColorSpace space = GetImage().GetImageColorSpace()) return ResolveColorSpace(space);
  FLX_CHECK(false, "Bad cs");
}

std::int32_t ElementBuilderImpl::GetImageRenderingIntent() const {
  // The type is tested first, since mp_xobject need not belong to an inline image. An inline image
  // answers for itself, even when the graphics state has another intent.
  const bool is_inherited = m_element_type == e_image && !mp_xobject->FindObj(SDF::e_Intent);
  return is_inherited ? GetState().GetRenderingIntent() : GetImage().GetImageRenderingIntent();
}

}  // namespace flx::PDF
