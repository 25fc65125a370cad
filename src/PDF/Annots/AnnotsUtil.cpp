/*
 * Fits appearances to rectangles, answers questions about an annotation's colour, border and
 * document, and copies an annotation into another document so that it can be drawn there.
 * CreateTempAnnot drives the copying: ShallowCopier takes the plain entries, then CopyValue,
 * CopyFieldAttributes and CopyFont add texts, inherited field attributes and the font. The order
 * matters, since the form's defaults go in only where the copy still lacks an entry, and the font
 * is looked up by the /DA that the copy has by then.
 */
#include "PDF/Annots/AnnotsUtil.h"

#include <algorithm>
#include <map>
#include <string>

#include "Common/Exception.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Read/DAParser.h"
#include "PDF/Forms/Field.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Annots {

using SDF::Obj;

namespace {

// Copies the values that describe an annotation, and nothing that leads on to the rest of the document.
class ShallowCopier {
public:
  explicit ShallowCopier(SDF::SDFDoc& target) : m_target(target) {}

  void CopyEntry(const SDF::Name& key, const Obj* value, Obj& dict, int depth = 0) {
    if (IsLeftOut(key)) return;
    if (Obj* const copy = Copy(value, depth)) dict.Put(key, copy);
  }
  void CopyEntries(const Obj& source, Obj& dict, int depth = 0) {
    for (auto entry = source.DictBegin(); entry != source.DictEnd(); ++entry)
      CopyEntry(entry.Key(), entry.Value(), dict, depth);
  }

private:
  // The annotation's own entries count as depth 0, so containers at depths 0, 1 and 2 are copied
  // and one at depth 3 is dropped. Plain values at depth 3 still come along, because Copy tests
  // the depth for containers only.
  static constexpr int s_max_depth = 3;

  static bool IsLeftOut(const SDF::Name& key) {
    // Some of these are dealt with elsewhere: CopyValue takes RC, RV, V and DV, CopyFont builds
    // DR, and CreateTempAnnot writes a new P. The list applies to nested dictionaries too.
    constexpr std::string_view keys[] = {"AA", "AP",     "DR",    "DV", "Dest", "IRT", "Kids",
                                         "P",  "Parent", "Popup", "RC", "RV",   "V"};
    return std::count(std::begin(keys), std::end(keys), key.GetName()) > 0;
  }

  // Null for what is left out. Containers are shared, so that a few that list each other often stay few.
  Obj* Copy(const Obj* value, int depth) {
    if (!SDF::Exists(value) || value->IsStream()) return nullptr;
    const Obj& source = *value->GetDirect();
    if (!source.IsContainer()) return source.Clone();
    if (depth == s_max_depth || IsPageOrAnnot(source)) return nullptr;
    // The slot is filled before the contents are copied, so a container that leads back to itself
    // finds its own copy instead of recursing. The reference stays valid while deeper calls add
    // entries, because std::map doesn't move its nodes.
    Obj*& copy = m_copies[&source];
    if (copy) return copy;
    copy = source.IsDict() ? m_target.CreateIndirectDict() : m_target.CreateIndirectArray();
    if (source.IsDict()) CopyEntries(source, *copy, depth + 1);
    for (std::size_t i = 0; source.IsArray() && i < source.Size(); ++i) {
      Obj* const element = Copy(source.GetAt(i), depth + 1);
      // A null keeps the place of an element that is left out, so that later ones keep their
      // indices.
      element ? copy->PushBack(element) : copy->PushBackNull();
    }
    return copy;
  }

  static bool IsPageOrAnnot(const Obj& obj) {
    const Obj* const type = obj.IsDict() ? obj.FindObj(SDF::e_Type) : nullptr;
    return SDF::IsNamed(type, "Page") || SDF::IsNamed(type, "Annot");
  }

  SDF::SDFDoc& m_target;
  std::map<const Obj*, Obj*> m_copies;
};

// A signature's value leads to the whole document, so only texts are copied.
void CopyValue(const SDF::Name& key, const Obj* value, Obj& copy) {
  const auto is_text = [](const Obj* obj) { return obj->IsString() || obj->IsName(); };
  if (!value) return;
  if (is_text(value)) {
    copy.PutClone(key, value->GetDirect());
  } else if (value->IsStream()) {
    copy.Put(key, copy.GetDoc()->ImportObj(value, true));
  } else if (value->IsArray()) {
    Obj* const texts = copy.PutArray(key);
    for (std::size_t i = 0; i < value->Size(); ++i) {
      if (is_text(value->GetAt(i))) texts->PushBack(value->GetAt(i)->GetDirect()->Clone());
    }
  }
}

void CopyFieldAttributes(const Field& field, const Obj* form, ShallowCopier& copier, Obj& copy) {
  for (const SDF::Name key : {"FT", "Ff", "DA", "Q", "MaxLen", "Opt", "TI", "I"})
    copier.CopyEntry(key, field.FindInheritedAttribute(key), copy);
  for (const SDF::Name key : {SDF::e_V, SDF::e_DV}) CopyValue(key, field.FindInheritedAttribute(key), copy);
  // The form's defaults fill in only for what the field and its parents lack, so this loop has to
  // follow the first one.
  for (const SDF::Name key : {SDF::e_DA, SDF::e_Q}) {
    if (form && !copy.FindObj(key)) copier.CopyEntry(key, form->FindObj(key), copy);
  }
}

std::string GetFontName(const Obj& da) {
  DAParser parser;
  ElementBuilderImpl element;
  parser.ParseLeniently(element, da, nullptr, nullptr);
  return parser.GetFontName();
}

// All fields of a form tend to have one font, which is copied once.
void CopyFont(const Field& field, const Obj* form, Obj& copy) {
  const Obj* const da = copy.FindObj(SDF::e_DA);
  const std::string name = da && da->IsString() ? GetFontName(*da) : "";
  const auto find_in = [&](const Obj* resources) {
    return SDF::FindDict(SDF::FindDict(resources, SDF::e_Font), name);
  };
  const Obj* font = find_in(field.FindInheritedAttribute(SDF::e_DR));
  if (!font) font = find_in(SDF::FindDict(form, SDF::e_DR));
  if (!font) return;

  SDF::SDFDoc& doc = *copy.GetDoc();
  // The key comes from the address of the source font, so copies that use the same font object
  // share one import, while fonts of equal name from different resources stay apart.
  const std::string key = "Copy of " + std::to_string(reinterpret_cast<std::uintptr_t>(font->GetDirect()));
  if (!doc.GetPrivateFont(key.c_str())) {
    Obj* const imported = doc.ImportObj(font, true);
    doc.PutPrivateFont(key.c_str(), imported->IsIndirect() ? imported : doc.AddObj(imported));
  }
  copy.PutDict(SDF::e_DR)->PutDict(SDF::e_Font)->Put(name, doc.GetPrivateFont(key.c_str()));
}

}  // namespace

// From (10, 10, 30, 20) to (100, 50, 140, 55) the scales are 2 and 0.5, and the shifts 100 - 10 *
// 2 = 80 and 50 - 10 * 0.5 = 45. The corner (30, 20) then lands on (140, 55).
Common::Matrix2D GetResizeMatrix(const Rect& from, const Rect& to) {
  const auto scale = [](double old_extent, double extent) {
    return old_extent == 0 ? 1 : extent / old_extent;
  };
  const double sx = scale(from.x2 - from.x1, to.x2 - to.x1), sy = scale(from.y2 - from.y1, to.y2 - to.y1);
  return {sx, 0, 0, sy, to.x1 - from.x1 * sx, to.y1 - from.y1 * sy};
}

std::optional<Common::Matrix2D> GetAppearancePlacement(const Obj& appearance, const Rect& rect) {
  Obj* const bbox = appearance.FindObj(SDF::e_BBox);
  const Rect box =
      Normalized(bbox ? Rect(bbox) : rect).Transform(ReadMatrixFromArray(appearance.FindObj(SDF::e_Matrix)));
  if (box.x1 == box.x2 || box.y1 == box.y2) return std::nullopt;
  return GetResizeMatrix(box, rect);
}

SDF::SDFDoc& GetDocOf(const Annot& annot) {
  SDF::SDFDoc* const doc = annot.IsValid() ? annot.GetSDFObj()->GetDoc() : nullptr;
  FLX_CHECK(doc, "Operation on invalid object");
  return *doc;
}

int GetPDFAPart(const SDF::SDFDoc& doc) {
  constexpr std::size_t most_bytes = 1 << 20;
  const UString metadata = acroforms::GetValueText(doc.GetRoot()->FindObj("Metadata"), most_bytes);
  // An attribute or an element.
  const std::size_t part = metadata.Units().find(u"pdfaid:part");
  // If the name is missing, this search starts at npos and finds nothing, which gives 0.
  const std::size_t digit = metadata.Units().find_first_of(u"123456789", part);
  return digit == std::u16string::npos ? 0 : metadata.Units()[digit] - u'0';
}

void LightenColor(Annot annot, double opacity) {
  if (annot.GetColorCompNum() == 0) return;
  ColorPt color = annot.GetColorAsRGB();
  // Blends with white: at opacity 0.5 a component of 0.2 becomes 1 - 0.5 * 0.8 = 0.6, and 1 stays
  // 1.
  for (int i = 0; i < 3; ++i) color[i] = 1 - opacity * (1 - color[i]);
  annot.SetColor(color, 3);
}

bool ShowsLinkBorder(const Annot& link) {
  // An empty /C array means transparent, while a missing /C doesn't.
  const bool is_transparent = SDF::FindArray(link.GetSDFObj(), SDF::e_C) && link.GetColorCompNum() == 0;
  const double width = link.GetBorderStyle().width;
  const Rect rect = link.GetRect();
  // In a rectangle of 100 by 12 a width of 6 still shows, but 7 doesn't.
  return !is_transparent && width > 0 && 2 * width <= std::min(rect.x2 - rect.x1, rect.y2 - rect.y1);
}

std::vector<double> GetDrawnDashes(const Annot& annot) {
  Annot::BorderStyle style = annot.GetBorderStyle();
  // Files leave dashes in the style of a solid border; SetBorderStyle repeats its own in /Border.
  const Obj* const border = SDF::FindArray(annot.GetSDFObj(), SDF::e_Border);
  const bool is_dashed = style.style == Annot::BorderStyle::e_dashed ||
                         (border && border->Size() > 3 && border->GetAt(3)->IsArray());
  if (!is_dashed || style.dash.empty()) return {};
  const auto [least, most] = std::minmax_element(style.dash.begin(), style.dash.end());
  // With no negative length, a largest one of 0 means that all are 0. Such patterns count as
  // solid.
  if (*least < 0 || *most == 0) return {};
  return std::move(style.dash);
}

Annot CreateTempAnnot(SDF::SDFDoc* tmpdoc, const Annot& annot, const Page& page) {
  FLX_CHECK(tmpdoc, "Unable to create temprorary annotation, missing temproary doc target.");
  const Annot::Type type = annot.GetType();
  const Obj& source = *annot.GetSDFObj();
  Obj& copy = *tmpdoc->CreateIndirectDict();
  ShallowCopier copier(*tmpdoc);
  copier.CopyEntries(source, copy);
  for (const SDF::Name key : {"RC", "RV"}) CopyValue(key, source.FindObj(key), copy);

  // Made from the source, because the copy has no /Parent from which attributes could be
  // inherited.
  const Field field(annot.GetSDFObj());
  const Obj* const form =
      source.GetDoc() ? SDF::FindDict(source.GetDoc()->GetRoot(), SDF::e_AcroForm) : nullptr;
  if (type == Annot::e_Widget) CopyFieldAttributes(field, form, copier, copy);
  CopyFont(field, form, copy);

  // A page dictionary with just a type and a rotation. The rotation is counted in quarter turns,
  // so 1 becomes 90 degrees.
  Obj* const upright = copy.PutDict(SDF::e_P);
  upright->PutName(SDF::e_Type, SDF::e_Page);
  upright->PutNumber(SDF::e_Rotate, 90 * (page.GetSDFObj() ? page.GetRotation() : annot.GetPageRotation()));
  return Annot(&copy);
}

}  // namespace flx::PDF::Annots
