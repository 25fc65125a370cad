#pragma once
#include <string>

#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Annots/Markup.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/Annots/Annot.h"

// For the annotation classes, which build on each other as their interfaces do.
namespace folivex::Internal {

class AnnotImpl : public Holder<PDF::IAnnot, core::Annot> {
public:
  using Holder::Holder;

  bool IsValid() override;
  Ref<SDF::Obj> GetSDFObj() override;
  PDF::AnnotType GetType() override;
  bool IsMarkup() override;
  Ref<PDF::Rect> GetRect() override;
  void SetRect(const Ref<PDF::Rect>& rect) override;
  void Resize(const Ref<PDF::Rect>& rect) override;
  String GetContents() override;
  void SetContents(const String& contents) override;
  Ref<PDF::Page> GetPage() override;
  void SetPage(const Ref<PDF::Page>& page) override;
  Ref<SDF::Obj> GetUniqueID() override;
  void SetUniqueID(const String& id) override;
  Ref<PDF::Date> GetDate() override;
  void SetDate(const Ref<PDF::Date>& date) override;
  bool GetFlag(PDF::AnnotFlag flag) override;
  void SetFlag(PDF::AnnotFlag flag, bool value) override;
  Ref<PDF::AnnotBorderStyle> GetBorderStyle() override;
  void SetBorderStyle(const Ref<PDF::AnnotBorderStyle>& style) override;
  Ref<PDF::ColorPt> GetColorAsRGB() override;
  Ref<PDF::ColorPt> GetColorAsRGB2() override { return GetColorAsRGB(); }
  Ref<PDF::ColorPt> GetColorAsRGB3() override { return GetColorAsRGB(); }
  std::int32_t GetColorCompNum() override;
  void SetColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override;
  std::int32_t GetStructParent() override;
  void SetStructParent(std::int32_t key) override;
  Ref<SDF::Obj> GetOptionalContent() override;
  void SetOptionalContent(const Ref<SDF::Obj>& content) override;
  Ref<SDF::Obj> GetAppearance(PDF::AnnotState state, const String& name) override;
  void SetAppearance(const Ref<SDF::Obj>& appearance, PDF::AnnotState state, const String& name) override;
  void RemoveAppearance(PDF::AnnotState state, const String& name) override;
  void RefreshAppearance() override;
  void Flatten(const Ref<PDF::Page>& page) override;

protected:
  // Calls a member of the core's class for a subtype, on the same annotation.
  template <class Class, class Member, class... Args>
  auto CallAs(Member Class::*member, const Args&... args) {
    return Call([&](const Core& annot) { return (Class(annot.GetSDFObj()).*member)(Use(args)...); });
  }
  // The same for a setter that shares its name with another one: SetEnumAs<Text::Icon>(&Text::SetIcon, icon).
  template <class Enum, class Class, class Value>
  void SetEnumAs(void (Class::*setter)(Enum), Value value) {
    CallAs(setter, value);
  }
  // The same for names. Each of their bytes is a character.
  template <class Class>
  String GetNameAs(const char* (Class::*getter)() const) {
    return Call([&](const Core& annot) {
      const char* const name = (Class(annot.GetSDFObj()).*getter)();
      return flx::UString(name ? name : "", -1, flx::UString::e_bytes);
    });
  }
  template <class Class>
  void SetNameAs(void (Class::*setter)(const char*), const String& name) {
    Call([&](const Core& annot) { (Class(annot.GetSDFObj()).*setter)(ToAscii(name).c_str()); });
  }
  // For objects. Null erases what was there.
  template <class Class>
  void SetObjAs(void (Class::*setter)(flx::SDF::Obj*), const Ref<SDF::Obj>& obj) {
    Call([&](const Core& annot) { (Class(annot.GetSDFObj()).*setter)(UseOrNull(obj)); });
  }
  // For colours, which are gray, RGB or CMYK.
  template <class Class>
  void SetColorAs(void (Class::*setter)(const core::ColorPt&, int), const Ref<PDF::ColorPt>& color,
                  std::int32_t comp_num) {
    Call([&](const Core& annot) { (Class(annot.GetSDFObj()).*setter)(Use(color), CheckCompNum(comp_num)); });
  }
  // Fails when there can't be that many components.
  static int CheckCompNum(std::int32_t comp_num);
};

class MarkupImpl : public AnnotImpl, public virtual PDF::Annots::IMarkup {
public:
  using AnnotImpl::AnnotImpl;

  String GetTitle() override;
  void SetTitle(const String& title) override;
  String GetSubject() override;
  void SetSubject(const String& subject) override;
  Ref<PDF::Date> GetCreationDates() override;
  void SetCreationDates(const Ref<PDF::Date>& date) override;
  Ref<PDF::Annots::Popup> GetPopup() override;
  void SetPopup(const Ref<PDF::Annots::Popup>& popup) override;
  double GetOpacity() override;
  void SetOpacity(double opacity) override;
  PDF::Annots::BorderEffect GetBorderEffect() override;
  double GetBorderEffectIntensity() override;
  void SetBorderEffectIntensity(double intensity) override;
  Ref<PDF::ColorPt> GetInteriorColor() override;
  std::int32_t GetInteriorColorCompNum() override;
  void SetInteriorColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override;
  Ref<PDF::Rect> GetInnerRect() override;
  void SetInnerRect(const Ref<PDF::Rect>& inner) override;
  Ref<PDF::Rect> GetRectDifferences() override;
  void SetRectDifferences(const Ref<PDF::Rect>& differences) override;
};

// The class for a subtype that adds nothing to what it is derived from.
template <class Base, class Subtype>
class SubtypeImpl final : public Base, public virtual Subtype {
public:
  using Base::Base;
};

// Also for an annotation over nothing. In a guard.
template <class Impl>
Ref<Impl> MakeAnnot(const core::Annot& annot) {
  return Make<Impl>(annot, annot.GetSDFObj());
}
Ref<PDF::IAnnot> MakePlainAnnot(const core::Annot& annot);
Ref<PDF::Annots::Popup> MakePopup(const core::Annot& annot);

// What the constructors of all annotation classes do. The subtype isn't looked at.
template <class Impl>
Ref<Impl> NewAnnot(const Ref<SDF::Obj>& annot_dict) {
  return Guard(annot_dict, [&] { return MakeAnnot<Impl>(core::Annot(Use(annot_dict))); });
}

// What they do in the classes for subtypes. CoreClass is the core's.
template <class Impl, class Subtype, class CoreClass>
struct SubtypeStatics : Subtype::Statics {
  using Subtype::Statics::Create;
  Ref<Subtype> New(const Ref<SDF::Obj>& annot_dict) override { return NewAnnot<Impl>(annot_dict); }
  Ref<Subtype> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos) override {
    return Guard(doc, [&] { return MakeAnnot<Impl>(CoreClass::Create(Use(doc), Use(pos))); });
  }
  static Ref<PDF::IAnnot> Make(const core::Annot& annot) { return MakeAnnot<Impl>(annot); }
};

// Makes such a class known, like a Registration, and the one whose objects pages return for the subtype.
void RegisterSubtype(core::Annot::Type type, Ref<PDF::IAnnot> (*maker)(const core::Annot& annot));
template <class Statics>
class SubtypeRegistration {
public:
  explicit SubtypeRegistration(core::Annot::Type type) { RegisterSubtype(type, Statics::Make); }

private:
  Registration<Statics> m_registration;
};

}  // namespace folivex::Internal
