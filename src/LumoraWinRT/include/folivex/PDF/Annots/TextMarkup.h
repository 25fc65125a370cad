#pragma once
#include <cstdint>

#include <folivex/PDF/Annots/Markup.h>

namespace folivex::PDF {
class QuadPoint;
}

namespace folivex::PDF::Annots {

// What marks runs of text, each with a quadrilateral.
class ITextMarkup : public virtual IMarkup {
public:
  // Without any, the rectangle stands for one.
  virtual std::int32_t GetQuadPointCount() = 0;
  // The corners run around it, in whichever order the file has them.
  virtual Ref<QuadPoint> GetQuadPoint(std::int32_t index) = 0;
  // Stores the corners as given. The index may lie beyond the last one. The rectangle grows to hold them.
  virtual void SetQuadPoint(std::int32_t index, const Ref<QuadPoint>& quad) = 0;
};

// For an annotation that is any of the four below.
class TextMarkup : public virtual ITextMarkup {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annots.TextMarkup";
    virtual Ref<TextMarkup> New(const Ref<SDF::Obj>& annot_dict) = 0;
  };
  static Ref<TextMarkup> New(const auto&... args) { return Factory<Statics>().New(args...); }
};

// Text on a coloured ground. A new annotation of any of the four marks its whole rectangle.
class Highlight : public virtual ITextMarkup {
public:
  struct Statics : AnnotStatics<Highlight> {
    static constexpr auto s_name = "folivex.PDF.Annots.Highlight";
  };
  static Ref<Highlight> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Highlight> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// Underlined text. New ones are red; the next two are black until they get a colour.
class Underline : public virtual ITextMarkup {
public:
  struct Statics : AnnotStatics<Underline> {
    static constexpr auto s_name = "folivex.PDF.Annots.Underline";
  };
  static Ref<Underline> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Underline> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// Text with a wavy line under it.
class Squiggly : public virtual ITextMarkup {
public:
  struct Statics : AnnotStatics<Squiggly> {
    static constexpr auto s_name = "folivex.PDF.Annots.Squiggly";
  };
  static Ref<Squiggly> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Squiggly> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// Text that is struck out.
class StrikeOut : public virtual ITextMarkup {
public:
  struct Statics : AnnotStatics<StrikeOut> {
    static constexpr auto s_name = "folivex.PDF.Annots.StrikeOut";
  };
  static Ref<StrikeOut> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<StrikeOut> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// How the text in place of redacted content is aligned.
enum class RedactionQuadForm { e_LeftJustified, e_Centered, e_RightJustified, e_None };

// Marks content that is to be removed, and says what to show in its place. It removes nothing itself: that
// takes the Redactor.
class Redaction : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Redaction> {
    static constexpr auto s_name = "folivex.PDF.Annots.Redaction";
  };
  static Ref<Redaction> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Redaction> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // As those of text markup, but with the corners as stored.
  virtual std::int32_t GetQuadPointCount() = 0;
  virtual Ref<QuadPoint> GetQuadPoint(std::int32_t index) = 0;
  virtual void SetQuadPoint(std::int32_t index, const Ref<QuadPoint>& quad) = 0;
  // A form XObject to show in place of the content. Null when there is none, which also takes the old one
  // away when it is set.
  virtual Ref<SDF::Obj> GetAppFormXO() = 0;
  virtual void SetAppFormXO(const Ref<SDF::Obj>& form) = 0;
  // Or else a text, which can be repeated to fill the place.
  virtual String GetOverlayText() = 0;
  virtual void SetOverlayText(const String& text) = 0;
  virtual bool GetUseRepeat() = 0;
  virtual void SetUseRepeat(bool repeat = false) = 0;
  // Operators for colours and font, as in "0 g /Helv 12 Tf".
  virtual String GetOverlayTextAppearance() = 0;
  virtual void SetOverlayTextAppearance(const String& appearance) = 0;
  virtual RedactionQuadForm GetQuadForm() = 0;
  virtual void SetQuadForm(RedactionQuadForm alignment = RedactionQuadForm::e_LeftJustified) = 0;
};

}  // namespace folivex::PDF::Annots
