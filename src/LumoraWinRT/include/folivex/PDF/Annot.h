#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {
class ColorPt;
class Date;
class Page;
class Rect;

enum class AnnotType {
  e_Text,
  e_Link,
  e_FreeText,
  e_Line,
  e_Square,
  e_Circle,
  e_Polygon,
  e_Polyline,
  e_Highlight,
  e_Underline,
  e_Squiggly,
  e_StrikeOut,
  e_Stamp,
  e_Caret,
  e_Ink,
  e_Popup,
  e_FileAttachment,
  e_Sound,
  e_Movie,
  e_Widget,
  e_Screen,
  e_PrinterMark,
  e_TrapNet,
  e_Watermark,
  e_3D,
  e_Redact,
  e_Projection,
  e_RichMedia,
  e_Unknown
};
enum class AnnotFlag {
  e_invisible,
  e_hidden,
  e_print,
  e_no_zoom,
  e_no_rotate,
  e_no_view,
  e_read_only,
  e_locked,
  e_toggle_no_view,
  e_locked_contents
};
// What the pointer does: nothing, rest on the annotation, or press it.
enum class AnnotState { e_normal, e_rollover, e_down };

// How an annotation's border is drawn. It changes nothing until an annotation gets it.
class AnnotBorderStyle : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.AnnotBorderStyle";
    virtual Ref<AnnotBorderStyle> New(std::int32_t style, double width, double horizontal_corner_radius = 0,
                                      double vertical_corner_radius = 0) = 0;
  };
  static Ref<AnnotBorderStyle> New(const auto&... args) { return Factory<Statics>().New(args...); }

  // 0 solid, 1 dashed, 2 beveled, 3 inset, 4 underline. A border that was read from an annotation keeps its
  // dashes until it gets another style.
  virtual std::int32_t GetStyle() = 0;
  virtual void SetStyle(std::int32_t style) = 0;
  virtual double GetHorizontalCornerRadius() = 0;
  virtual void SetHorizontalCornerRadius(double radius) = 0;
  virtual double GetVerticalCornerRadius() = 0;
  virtual void SetVerticalCornerRadius(double radius) = 0;
  virtual double GetWidth() = 0;
  virtual void SetWidth(double width) = 0;
};

// What all annotations have in common: comments, links, form fields and the like.
//
// Setters leave the annotation's picture as it is: call RefreshAppearance after them.
class IAnnot : public virtual IClosable {
public:
  // All but GetSDFObj, Resize and RefreshAppearance fail for an annotation that isn't.
  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  virtual AnnotType GetType() = 0;
  virtual bool IsMarkup() = 0;

  virtual Ref<Rect> GetRect() = 0;
  virtual void SetRect(const Ref<Rect>& rect) = 0;
  // SetRect that takes the annotation's points along.
  virtual void Resize(const Ref<Rect>& rect) = 0;
  virtual String GetContents() = 0;
  virtual void SetContents(const String& contents) = 0;
  // Null for the many annotations that don't name their page.
  virtual Ref<Page> GetPage() = 0;
  // Doesn't put the annotation on the page. Page::AnnotPushBack does both.
  virtual void SetPage(const Ref<Page>& page) = 0;
  // A string or null.
  virtual Ref<SDF::Obj> GetUniqueID() = 0;
  virtual void SetUniqueID(const String& id) = 0;
  // Of the last change.
  virtual Ref<Date> GetDate() = 0;
  virtual void SetDate(const Ref<Date>& date) = 0;
  virtual bool GetFlag(AnnotFlag flag) = 0;
  virtual void SetFlag(AnnotFlag flag, bool value) = 0;

  virtual Ref<AnnotBorderStyle> GetBorderStyle() = 0;
  virtual void SetBorderStyle(const Ref<AnnotBorderStyle>& style) = 0;
  // All three are the same.
  virtual Ref<ColorPt> GetColorAsRGB() = 0;
  virtual Ref<ColorPt> GetColorAsRGB2() = 0;
  virtual Ref<ColorPt> GetColorAsRGB3() = 0;
  // 1 for gray, 3 for RGB, 4 for CMYK, 0 for no colour.
  virtual std::int32_t GetColorCompNum() = 0;
  virtual void SetColor(const Ref<ColorPt>& color, std::int32_t comp_num = 3) = 0;

  // The number under which the document's logical structure knows the annotation; 0 also when it doesn't.
  virtual std::int32_t GetStructParent() = 0;
  virtual void SetStructParent(std::int32_t key) = 0;
  // Null when there is none, which also takes the old one away when it is set.
  virtual Ref<SDF::Obj> GetOptionalContent() = 0;
  virtual void SetOptionalContent(const Ref<SDF::Obj>& content) = 0;

  // The pictures of the annotation. Check boxes and the like have one for each of their named states.
  //
  // Without a name, that of the active state. Null when there is none.
  virtual Ref<SDF::Obj> GetAppearance(AnnotState state = AnnotState::e_normal, const String& name = {}) = 0;
  virtual void SetAppearance(const Ref<SDF::Obj>& appearance, AnnotState state = AnnotState::e_normal,
                             const String& name = {}) = 0;
  // Without a name, all of that state.
  virtual void RemoveAppearance(AnnotState state = AnnotState::e_normal, const String& name = {}) = 0;
  // Draws the normal one anew from the other properties.
  virtual void RefreshAppearance() = 0;
  // Makes the picture part of the page, and takes the annotation off it.
  virtual void Flatten(const Ref<Page>& page) = 0;
};

// An annotation of any type.
class Annot : public virtual IAnnot {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annot";
    virtual Ref<Annot> New(const Ref<SDF::Obj>& annot_dict) = 0;
    virtual Ref<Annot> New(const Ref<Annot>& other) = 0;
    virtual Ref<Annot> Create(const Ref<SDF::SDFDoc>& doc, AnnotType type, const Ref<Rect>& pos) = 0;
  };
  // Another object for the same annotation.
  static Ref<Annot> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // A new annotation, on no page yet.
  static Ref<Annot> Create(const Ref<SDF::SDFDoc>& doc, AnnotType type, const Ref<Rect>& pos) {
    return Factory<Statics>().Create(doc, type, pos);
  }
};

// The constructors that the classes of single subtypes have in common.
template <class Subtype>
struct AnnotStatics : IActivationFactory {
  // For the dictionary of an annotation, whose subtype isn't looked at.
  virtual Ref<Subtype> New(const Ref<SDF::Obj>& annot_dict) = 0;
  // A new annotation, on no page yet.
  virtual Ref<Subtype> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos) = 0;
};

}  // namespace folivex::PDF
