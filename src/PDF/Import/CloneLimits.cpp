/*
 * Recognises dictionaries of the page tree, the form, the catalog and the structure tree by the
 * entries they have, as their types are often missing. PageCloner stops at what these tests find.
 * MakeFieldNameFor offers a name to put where a reference to a field was.
 */
#include "PDF/Import/CloneLimits.h"

#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Pages/PageTree.h"
#include "SDF/Values.h"

namespace flx::PDF {

using SDF::Obj;

// Many files leave out /Type.
bool IsInPageTree(const Obj& dict) {
  // If there is a type, it alone decides, and the guesses below are not tried.
  if (const Obj* const type = dict.FindObj(SDF::e_Type))
    return SDF::IsNamed(type, "Page") || SDF::IsNamed(type, "Pages");
  // Fields have /Kids as well, so /Count is asked for too.
  if (dict.FindObj(SDF::e_Kids)) return dict.FindObj(SDF::e_Count) != nullptr;
  // A leaf without a type counts only if its parent looks like a node of the tree.
  const Obj* const parent = IsPageLeaf(dict) ? dict.FindObj(SDF::e_Parent) : nullptr;
  return parent && parent->IsDict() && parent->FindObj(SDF::e_Kids) && parent->FindObj(SDF::e_Count);
}

bool IsInForm(const Obj& dict) {
  if (SDF::IsNamed(dict.FindObj(SDF::e_Subtype), "Widget")) return true;
  // The value of a signature field may have the type of the field.
  const bool is_signature =
      dict.FindObj("ByteRange") || (dict.FindObj(SDF::e_Contents) && dict.FindObj(SDF::e_Filter));
  if (is_signature) return false;
  if (dict.FindObj(SDF::e_FT)) return true;
  // A field may leave its type to its kids, so a name together with kids is enough.
  if (dict.FindObj(SDF::e_T) && dict.FindObj(SDF::e_Kids)) return true;
  Obj* node = const_cast<Obj*>(&dict);
  // The other way round, a kid may have its type from a field above it.
  return dict.FindObj(SDF::e_Parent) && acroforms::FindInheritableAttribute(node, SDF::e_FT);
}

bool IsCatalog(const Obj& dict) {
  const Obj* const pages = SDF::FindDict(&dict, SDF::e_Pages);
  return pages && IsInPageTree(*pages);
}

// Each element leads to all others, with their texts.
bool IsInStructureTree(const Obj& dict) {
  const Obj* const type = dict.FindObj(SDF::e_Type);
  if (SDF::IsNamed(type, "StructElem") || SDF::IsNamed(type, "StructTreeRoot")) return true;
  // Actions have a name in /S too, so the parent element in /P has to be there as well.
  const Obj* const role = dict.FindObj(SDF::e_S);
  return role && role->IsName() && SDF::FindDict(&dict, SDF::e_P);
}

std::unique_ptr<Obj> MakeFieldNameFor(const Obj& container, const Obj& field) {
  if (!field.IsDict() || !IsInForm(field)) return nullptr;
  // Names can stand for fields in arrays, such as the /Fields of a reset action, and directly in
  // the /T of a Hide action. There a field "form.total" becomes the string "form.total"; anywhere
  // else the result is null.
  const bool is_target = container.IsArray() || (SDF::IsNamed(container.FindObj(SDF::e_S), "Hide") &&
                                                 field.IsEqual(container.FindObj(SDF::e_T)));
  const UString name = is_target ? Field(const_cast<Obj*>(&field)).GetName() : UString();
  return name.IsEmpty() ? nullptr : std::make_unique<SDF::Str>(name);
}

}  // namespace flx::PDF
