#include "PDF/Annots/Flatten.h"

#include <span>
#include <vector>

#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "SDF/Ownership.h"
#include "SDF/Values.h"

namespace flx::PDF::Annots {

using SDF::Obj;

namespace {

bool HasArea(const Rect& rect) { return rect.x1 < rect.x2 && rect.y1 < rect.y2; }

bool HasPoints(const Obj& annot) {
  const auto has = [&](const char* key) { return SDF::FindArray(&annot, key) != nullptr; };
  return has("L") || has("Vertices") || has("InkList") || has("QuadPoints");
}

bool IsEverShown(const Annot& annot) {
  if (annot.GetFlag(Annot::e_hidden)) return false;
  if (annot.GetFlag(Annot::e_no_view) && !annot.GetFlag(Annot::e_print)) return false;
  // A refresh lets the rectangle grow around the points.
  return HasArea(annot.GetRect()) || HasPoints(*annot.GetSDFObj());
}

Obj* FindOrMakeAppearance(Annot& annot, const Page& page) {
  // Without a subtype, nobody knows what to draw.
  const bool can_be_drawn = annot.GetSDFObj()->FindObj(SDF::e_Subtype) && annot.GetType() != Annot::e_Popup;
  const Obj* const appearance = annot.GetAppearance();
  // Some files have the name of a state there.
  if ((!appearance || !appearance->IsStream()) && can_be_drawn) {
    // Text must stand upright on this page.
    if (SDF::GetReference(page.GetSDFObj())) annot.SetPage(page);
    annot.RefreshAppearance();
  }
  return annot.GetAppearance();
}

void WriteForm(const PlacedAppearance& placed, ElementBuilder& builder, ElementWriter& writer) {
  Element* const form = builder.CreateForm(placed.form);
  form->GetGState()->SetTransform(placed.matrix);
  writer.WritePlacedElement(form);
}

void WriteInLayer(const PlacedAppearance& placed, ElementBuilder& builder, ElementWriter& writer) {
  ElementBuilderImpl& mark = builder.GetImpl();
  mark.FinishElement();
  mark.BeginMarkedContent(SDF::OwnedValue(SDF::Name(SDF::e_OC).Clone()), nullptr, placed.optional_content);
  writer.WriteElement(&mark);
  WriteForm(placed, builder, writer);
  mark.FinishElement();
  mark.EndMarkedContent();
  writer.WriteElement(&mark);
}

void WriteOverPage(const Page& page, std::span<const PlacedAppearance> appearances) {
  if (appearances.empty()) return;
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(page, ElementWriter::e_over, /*page_coordinates=*/false);
  for (const PlacedAppearance& placed : appearances)
    placed.optional_content ? WriteInLayer(placed, builder, writer) : WriteForm(placed, builder, writer);
  writer.End();
}

}  // namespace

std::optional<PlacedAppearance> PlaceAppearance(Annot annot, const Page& page) {
  Obj* const form = annot.IsValid() && IsEverShown(annot) ? FindOrMakeAppearance(annot, page) : nullptr;
  if (!form || !form->IsStream()) return std::nullopt;
  const Rect rect = annot.GetRect();
  const std::optional<Common::Matrix2D> matrix = GetAppearancePlacement(*form, rect);
  if (!matrix || !HasArea(rect)) return std::nullopt;
  if (!SDF::IsNamed(form->FindObj(SDF::e_Subtype), "Form")) form->PutName(SDF::e_Subtype, SDF::e_Form);
  // Or nothing would keep the drawing inside the rectangle.
  if (!form->FindObj(SDF::e_BBox)) PutRect(*form, SDF::e_BBox, rect);
  return PlacedAppearance{form, *matrix, SDF::FindDict(annot.GetSDFObj(), SDF::e_OC)};
}

void FlattenAnnotations(const Page& page, const std::function<bool(const Annot&)>& is_chosen) {
  Obj* const annots = SDF::FindArray(page.GetSDFObj(), SDF::e_Annots);
  if (!annots) return;
  std::vector<std::size_t> chosen;
  std::vector<PlacedAppearance> appearances;
  for (std::size_t i = 0; i < annots->Size(); ++i) {
    const Annot annot(annots->GetAt(i));
    if (annot.IsValid() && !is_chosen(annot)) continue;
    chosen.push_back(i);
    if (const std::optional<PlacedAppearance> placed = PlaceAppearance(annot, page))
      appearances.push_back(*placed);
  }
  WriteOverPage(page, appearances);
  // Other pages may share the array.
  if (chosen.size() == annots->Size()) return page.GetSDFObj()->Erase(SDF::e_Annots);
  for (auto index = chosen.rbegin(); index != chosen.rend(); ++index) annots->EraseAt(*index);
}

void FlattenAnnotation(const Page& page, Annot& annot) {
  Obj* const annots = SDF::FindArray(page.GetSDFObj(), SDF::e_Annots);
  for (std::size_t i = 0; annots && i < annots->Size(); ++i) {
    if (!annots->GetAt(i)->IsEqual(annot.GetSDFObj())) continue;
    if (const std::optional<PlacedAppearance> placed = PlaceAppearance(annot, page))
      WriteOverPage(page, {&*placed, 1});
    if (!annots->GetAt(i)->IsIndirect()) annot = Annot();
    return annots->EraseAt(i);
  }
}

}  // namespace flx::PDF::Annots
