/*
 * Connects the annotation classes that an app uses with the core's annotations. The methods of
 * AnnotImpl run on the core annotation through Call, with arguments and results converted between
 * the two sides. Wrap goes the other way: it chooses the class for a core annotation from a table
 * by type, which RegisterSubtype has to fill beforehand, and falls back on a plain annotation.
 * Border styles are records of their own, and appearance names are turned into the form that the
 * core expects.
 */
#include "PDF/Annots/Annot.h"

#include <algorithm>
#include <array>

#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/Date.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "LumoraWinRT/Base/RecordHolder.h"
#include "SDF/Values.h"

namespace folivex::Internal {

namespace {

using CoreBorderStyle = core::Annot::BorderStyle;

// Holds a record apart from the annotation. Changing it here has no effect on an annotation until
// it is passed to SetBorderStyle.
class AnnotBorderStyleImpl final : public RecordHolder<PDF::AnnotBorderStyle, CoreBorderStyle> {
public:
  using RecordHolder::RecordHolder;
  std::int32_t GetStyle() override {
    return Call([](const Core& border) { return static_cast<std::int32_t>(border.style); });
  }
  void SetStyle(std::int32_t style) override {
    Call([&](Core& border) {
      const auto new_style = static_cast<Core::Style>(style);
      // The dash pattern belongs to the style that it came with, so a new style drops it. Setting
      // the same style again keeps it, and a border that was read and written back doesn't lose
      // its dashes.
      if (border.style != new_style) border.dash.clear();
      border.style = new_style;
    });
  }
  double GetHorizontalCornerRadius() override { return GetMember(&Core::hr); }
  void SetHorizontalCornerRadius(double radius) override { SetMember(&Core::hr, radius); }
  double GetVerticalCornerRadius() override { return GetMember(&Core::vr); }
  void SetVerticalCornerRadius(double radius) override { SetMember(&Core::vr, radius); }
  double GetWidth() override { return GetMember(&Core::width); }
  void SetWidth(double width) override { SetMember(&Core::width, width); }
};

struct AnnotBorderStyleStatics final : PDF::AnnotBorderStyle::Statics {
  Ref<PDF::AnnotBorderStyle> New(std::int32_t style, double width, double horizontal_corner_radius,
                                 double vertical_corner_radius) override {
    return Guard([&] {
      // The order differs between the two sides: an app gives the width before the radii, the
      // core's record has it after them. As all three are doubles, the compiler wouldn't notice a
      // mix-up.
      return Make<AnnotBorderStyleImpl>(CoreBorderStyle{static_cast<CoreBorderStyle::Style>(style),
                                                        horizontal_corner_radius, vertical_corner_radius,
                                                        width});
    });
  }
};
Registration<AnnotBorderStyleStatics> annot_border_style_registration;

// The core takes a null pointer for no name.
struct AppearanceName {
  explicit AppearanceName(const String& name) : ascii(ToAscii(name)) {}
  // The pointer lasts only as long as this object. The callers below use a temporary, which lives
  // until the end of the full expression and so through the core's call.
  const char* Get() const { return ascii.empty() ? nullptr : ascii.c_str(); }
  std::string ascii;
};

using PlainAnnotImpl = SubtypeImpl<AnnotImpl, PDF::Annot>;

struct AnnotStatics final : PDF::Annot::Statics {
  // Gives a plain annotation whatever type the dictionary has; the table of subtypes is used only
  // by Wrap.
  Ref<PDF::Annot> New(const Ref<SDF::Obj>& annot_dict) override {
    return NewAnnot<PlainAnnotImpl>(annot_dict);
  }
  Ref<PDF::Annot> New(const Ref<PDF::Annot>& other) override {
    // Passes on the core annotation of the other object, so a special class becomes a plain view
    // of the same annotation.
    return Guard(other, [&] { return MakeAnnot<PlainAnnotImpl>(Use(Ref<PDF::IAnnot>(other))); });
  }
  Ref<PDF::Annot> Create(const Ref<SDF::SDFDoc>& doc, PDF::AnnotType type,
                         const Ref<PDF::Rect>& pos) override {
    return Guard(
        doc, [&] { return MakeAnnot<PlainAnnotImpl>(core::Annot::Create(Use(doc), Use(type), Use(pos))); });
  }
};
Registration<AnnotStatics> annot_registration;

// By type. Null for those without a class of their own.
constinit std::array<Ref<PDF::IAnnot> (*)(const core::Annot&), core::Annot::e_Unknown + 1> subtype_makers{};

}  // namespace

// Where the core has a fitting member, Call gets just its address. Lambdas are used below where
// arguments or results need extra work.
bool AnnotImpl::IsValid() { return Call(&Core::IsValid); }
Ref<SDF::Obj> AnnotImpl::GetSDFObj() { return Call(&Core::GetSDFObj); }
PDF::AnnotType AnnotImpl::GetType() { return Call(&Core::GetType); }
bool AnnotImpl::IsMarkup() { return Call(&Core::IsMarkup); }
Ref<PDF::Rect> AnnotImpl::GetRect() { return Call(&Core::GetRect); }
void AnnotImpl::SetRect(const Ref<PDF::Rect>& rect) { Call(&Core::SetRect, rect); }
void AnnotImpl::Resize(const Ref<PDF::Rect>& rect) { Call(&Core::Resize, rect); }
String AnnotImpl::GetContents() { return Call(&Core::GetContents); }
void AnnotImpl::SetContents(const String& contents) { Call(&Core::SetContents, contents); }

Ref<PDF::Page> AnnotImpl::GetPage() {
  return Call([](const Core& annot) {
    const core::Page page = annot.GetPage();
    // A page that isn't valid is replaced by an empty one, so an app doesn't get a page object
    // that it can't use.
    return page.IsValid() ? page : core::Page();
  });
}
void AnnotImpl::SetPage(const Ref<PDF::Page>& page) { Call(&Core::SetPage, page); }
Ref<SDF::Obj> AnnotImpl::GetUniqueID() { return Call(&Core::GetUniqueID); }
void AnnotImpl::SetUniqueID(const String& id) {
  Call([&](Core& annot) {
    const std::string ascii = ToAscii(id);
    // The identifier ends at the first null character. For "abcd" find gives npos and the minimum
    // is the size, 4; with a null after "ab" only 2 bytes are passed.
    annot.SetUniqueID(
        {reinterpret_cast<const std::uint8_t*>(ascii.data()), std::min(ascii.find('\0'), ascii.size())});
  });
}
Ref<PDF::Date> AnnotImpl::GetDate() { return Call(&Core::GetDate); }
void AnnotImpl::SetDate(const Ref<PDF::Date>& date) { Call(&Core::SetDate, date); }
bool AnnotImpl::GetFlag(PDF::AnnotFlag flag) { return Call(&Core::GetFlag, flag); }
void AnnotImpl::SetFlag(PDF::AnnotFlag flag, bool value) { Call(&Core::SetFlag, flag, value); }

// The result is made from a local copy of the border, so later changes to the annotation don't
// show in it, nor the reverse.
Ref<PDF::AnnotBorderStyle> AnnotImpl::GetBorderStyle() {
  return Call([](const Core& annot) {
    CoreBorderStyle border = annot.GetBorderStyle();
    // The core reads these only where nothing newer describes the border. An app gets back what it set.
    const flx::SDF::Obj* const array = flx::SDF::FindArray(annot.GetSDFObj(), "Border");
    // The array starts with the horizontal and the vertical radius: [3 2 1] gives 3 and 2. Entries
    // that aren't numbers count as 0. With fewer than two entries the core's radii stay, and the
    // width is the core's in either case.
    if (array && array->Size() >= 2) {
      border.hr = flx::SDF::AsNumber(array->GetAt(0)).value_or(0);
      border.vr = flx::SDF::AsNumber(array->GetAt(1)).value_or(0);
    }
    return Make<AnnotBorderStyleImpl>(border);
  });
}
void AnnotImpl::SetBorderStyle(const Ref<PDF::AnnotBorderStyle>& style) {
  Call([&](Core& annot) { annot.SetBorderStyle(AnnotBorderStyleImpl::Of(*style)); });
}

// Too many components are an error, but a negative number means none: -1 gives 0, 3 stays 3, and 5
// throws.
int AnnotImpl::CheckCompNum(std::int32_t comp_num) {
  if (comp_num > 4) throw Exception(E_INVALIDARG, "An annotation's colour has at most four components");
  return std::max(comp_num, 0);
}
Ref<PDF::ColorPt> AnnotImpl::GetColorAsRGB() { return Call(&Core::GetColorAsRGB); }
std::int32_t AnnotImpl::GetColorCompNum() { return Call(&Core::GetColorCompNum); }
void AnnotImpl::SetColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) {
  // The check runs before the core is called, so a wrong number leaves the annotation's colour as
  // it was.
  Call([&](Core& annot) { annot.SetColor(Use(color), CheckCompNum(comp_num)); });
}

std::int32_t AnnotImpl::GetStructParent() { return Call(&Core::GetStructParent); }
void AnnotImpl::SetStructParent(std::int32_t key) { Call(&Core::SetStructParent, key); }
Ref<SDF::Obj> AnnotImpl::GetOptionalContent() { return Call(&Core::GetOptionalContent); }
void AnnotImpl::SetOptionalContent(const Ref<SDF::Obj>& content) {
  SetObjAs(&Core::SetOptionalContent, content);
}

// An empty name reaches the core as null, which means that no name was given. Setting and removing
// an appearance follow the same rule, so all three find the same entry.
Ref<SDF::Obj> AnnotImpl::GetAppearance(PDF::AnnotState state, const String& name) {
  return Call([&](const Core& annot) { return annot.GetAppearance(Use(state), AppearanceName(name).Get()); });
}
void AnnotImpl::SetAppearance(const Ref<SDF::Obj>& appearance, PDF::AnnotState state, const String& name) {
  Call([&](Core& annot) { annot.SetAppearance(Use(appearance), Use(state), AppearanceName(name).Get()); });
}
void AnnotImpl::RemoveAppearance(PDF::AnnotState state, const String& name) {
  Call([&](Core& annot) { annot.RemoveAppearance(Use(state), AppearanceName(name).Get()); });
}
void AnnotImpl::RefreshAppearance() {
  Call([](Core& annot) { annot.RefreshAppearance(); });
}
void AnnotImpl::Flatten(const Ref<PDF::Page>& page) { Call(&Core::Flatten, page); }

const core::Annot& Use(const Ref<PDF::IAnnot>& annot) { return AnnotImpl::Of(*annot); }
Ref<PDF::IAnnot> Wrap(const core::Annot& annot) {
  // Without an object there is no annotation to show, and the app gets null.
  if (!annot.GetSDFObj()) return nullptr;
  // Pages list things that are no annotations.
  if (!annot.IsValid()) return MakePlainAnnot(annot);
  // Only valid annotations come this far, so their type can serve as an index. The table has a
  // place for each value up to e_Unknown.
  const auto make = subtype_makers[annot.GetType()];
  return make ? make(annot) : MakePlainAnnot(annot);
}
// The table is initialised at compile time, so registrations may run during static initialisation
// in any order. A second one for the same type replaces the first. The type isn't checked and must
// not lie beyond e_Unknown.
void RegisterSubtype(core::Annot::Type type, Ref<PDF::IAnnot> (*maker)(const core::Annot& annot)) {
  subtype_makers[type] = maker;
}
// Doesn't look at the table or at validity, which lets Wrap use it for entries that are no
// annotations as well as for types without a class.
Ref<PDF::IAnnot> MakePlainAnnot(const core::Annot& annot) { return MakeAnnot<PlainAnnotImpl>(annot); }

}  // namespace folivex::Internal
