#pragma once
#include <cstdint>

#include <folivex/PDF/Annot.h>

namespace folivex::PDF::Annots {

// The window that shows the contents of a comment, its parent.
class Popup : public virtual IAnnot {
public:
  struct Statics : AnnotStatics<Popup> {
    static constexpr auto s_name = "folivex.PDF.Annots.Popup";
  };
  static Ref<Popup> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Popup> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // An annotation that isn't valid when there is none.
  virtual Ref<IAnnot> GetParent() = 0;
  virtual void SetParent(const Ref<IAnnot>& parent) = 0;
  virtual bool IsOpen() = 0;
  virtual void SetOpen(bool open) = 0;
};

enum class BorderEffect { e_none, e_cloudy };

// What all comments have in common: notes, shapes, highlights and the like.
//
// A reply to a comment is a note that names it:
//   const auto reply = Text::Create(doc->GetSDFDoc(), comment->GetRect(), "I agree");
//   reply->GetSDFObj()->Put("IRT", comment->GetSDFObj());
//   page->AnnotPushBack(reply);
class IMarkup : public virtual IAnnot {
public:
  // The author.
  virtual String GetTitle() = 0;
  virtual void SetTitle(const String& title) = 0;
  virtual String GetSubject() = 0;
  virtual void SetSubject(const String& subject) = 0;
  virtual Ref<Date> GetCreationDates() = 0;
  virtual void SetCreationDates(const Ref<Date>& date) = 0;
  // One that isn't valid when there is none, which also takes the old one away when it is set.
  virtual Ref<Popup> GetPopup() = 0;
  virtual void SetPopup(const Ref<Popup>& popup) = 0;

  // From 0 to 1.
  virtual double GetOpacity() = 0;
  virtual void SetOpacity(double opacity) = 0;
  virtual BorderEffect GetBorderEffect() = 0;
  virtual double GetBorderEffectIntensity() = 0;
  virtual void SetBorderEffectIntensity(double intensity) = 0;
  virtual Ref<ColorPt> GetInteriorColor() = 0;
  // 1 for gray, 3 for RGB, 4 for CMYK, 0 for no colour.
  virtual std::int32_t GetInteriorColorCompNum() = 0;
  virtual void SetInteriorColor(const Ref<ColorPt>& color, std::int32_t comp_num) = 0;

  // That of the shape itself, which lies in the annotation's rectangle. That one grows with it.
  virtual Ref<Rect> GetInnerRect() = 0;
  virtual void SetInnerRect(const Ref<Rect>& inner) = 0;
  // How far the two are apart at the left, bottom, right and top.
  virtual Ref<Rect> GetRectDifferences() = 0;
  virtual void SetRectDifferences(const Ref<Rect>& differences) = 0;
};

}  // namespace folivex::PDF::Annots
