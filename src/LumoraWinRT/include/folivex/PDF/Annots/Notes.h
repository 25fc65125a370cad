#pragma once
#include <cstdint>

#include <folivex/PDF/Annots/Shapes.h>

namespace folivex::PDF {
class FileSpec;
}

namespace folivex::PDF::Annots {

enum class TextIcon { e_Comment, e_Key, e_Help, e_NewParagraph, e_Paragraph, e_Insert, e_Note, e_Unknown };

// A sticky note: an icon that stands for the contents.
class Text : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Text> {
    static constexpr auto s_name = "folivex.PDF.Annots.Text";
    using AnnotStatics::Create;
    virtual Ref<Text> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos, const String& contents) = 0;
  };
  static Ref<Text> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Text> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // Whether its pop-up shows at first.
  virtual bool IsOpen() = 0;
  virtual void SetOpen(bool open) = 0;
  // An app may have icons of its own, which have names but no number.
  virtual TextIcon GetIcon() = 0;
  virtual String GetIconName() = 0;
  virtual void SetIcon(TextIcon icon) = 0;
  virtual void SetIconName(const String& name) = 0;
  // A note can hold a reviewer's opinion of another annotation. Its model, "Marked" or "Review", tells which
  // states there are. Setting an empty state sets the first one of the model.
  virtual String GetState() = 0;
  virtual void SetState(const String& state) = 0;
  virtual String GetStateModel() = 0;
  virtual void SetStateModel(const String& model) = 0;
};

enum class FreeTextIntentName { e_FreeText, e_FreeTextCallout, e_FreeTextTypeWriter, e_Unknown };

// Text that stands on the page itself, perhaps with a line that points at something.
class FreeText : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<FreeText> {
    static constexpr auto s_name = "folivex.PDF.Annots.FreeText";
  };
  static Ref<FreeText> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<FreeText> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // Operators for colours and font, as in "0 g /Helv 12 Tf".
  virtual String GetDefaultAppearance() = 0;
  virtual void SetDefaultAppearance(const String& operators) = 0;
  // 0 for left, 1 for centred, 2 for right.
  virtual std::int32_t GetQuaddingFormat() = 0;
  virtual void SetQuaddingFormat(std::int32_t quadding) = 0;

  // The line runs from what is pointed at, perhaps around a knee, to the text. Without a line, the points
  // stay as they are; without a knee, the last two are the same. Setting one sets the intent too, and lets
  // the rectangle grow.
  virtual void GetCalloutLinePoints(const Ref<Point>& p1, const Ref<Point>& p2, const Ref<Point>& p3) = 0;
  virtual void SetCalloutLinePoints(const Ref<Point>& p1, const Ref<Point>& p2, const Ref<Point>& p3) = 0;
  virtual void SetCalloutLinePoints(const Ref<Point>& p1, const Ref<Point>& p2) = 0;
  virtual FreeTextIntentName GetIntentName() = 0;
  virtual void SetIntentName(FreeTextIntentName intent = FreeTextIntentName::e_FreeText) = 0;
  // That of the line, at the first point.
  virtual LineEndingStyle GetEndingStyle() = 0;
  virtual void SetEndingStyle(LineEndingStyle style) = 0;
  virtual void SetEndingStyle(const String& name) = 0;

  // Each is 1 for gray, 3 for RGB, 4 for CMYK, 0 for no colour of its own. The line colour also takes the
  // place of all RGB colours in the default appearance.
  virtual void SetTextColor(const Ref<ColorPt>& color, std::int32_t comp_num) = 0;
  virtual Ref<ColorPt> GetTextColor() = 0;
  virtual std::int32_t GetTextColorCompNum() = 0;
  virtual void SetLineColor(const Ref<ColorPt>& color, std::int32_t comp_num) = 0;
  virtual Ref<ColorPt> GetLineColor() = 0;
  virtual std::int32_t GetLineColorCompNum() = 0;
  // The one in the default appearance. 0 lets the text fit the box.
  virtual void SetFontSize(double size) = 0;
  virtual double GetFontSize() = 0;
};

enum class RubberStampIcon {
  e_Approved,
  e_Experimental,
  e_NotApproved,
  e_AsIs,
  e_Expired,
  e_NotForPublicRelease,
  e_Confidential,
  e_Final,
  e_Sold,
  e_Departmental,
  e_ForComment,
  e_TopSecret,
  e_ForPublicRelease,
  e_Draft,
  e_Unknown
};

// Its icon's name in capitals, in a tinted box; or a picture of the app's own.
class RubberStamp : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<RubberStamp> {
    static constexpr auto s_name = "folivex.PDF.Annots.RubberStamp";
    using AnnotStatics::Create;
    // Without an icon, the stamp says "DRAFT".
    virtual Ref<RubberStamp> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos,
                                    RubberStampIcon icon) = 0;
  };
  static Ref<RubberStamp> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<RubberStamp> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  virtual RubberStampIcon GetIcon() = 0;
  virtual void SetIcon(RubberStampIcon icon = RubberStampIcon::e_Draft) = 0;
  virtual void SetIcon(const String& name) = 0;
  virtual String GetIconName() = 0;
};

// Marks where text is to be inserted.
class Caret : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Caret> {
    static constexpr auto s_name = "folivex.PDF.Annots.Caret";
  };
  static Ref<Caret> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Caret> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // "P" for a paragraph sign beside the caret, else "None".
  virtual String GetSymbol() = 0;
  virtual void SetSymbol(const String& symbol) = 0;
};

enum class FileAttachmentIcon { e_Graph, e_PushPin, e_Paperclip, e_Tag, e_Unknown };

// An icon that stands for an embedded file.
class FileAttachment : public virtual IMarkup {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Annots.FileAttachment";
    virtual Ref<FileAttachment> New(const Ref<SDF::Obj>& annot_dict) = 0;
    virtual Ref<FileAttachment> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Rect>& pos, const String& path,
                                       const String& icon_name = "PushPin") = 0;
  };
  static Ref<FileAttachment> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // Embeds the file. The document keeps its whole path, also as the contents, and so tells its readers the
  // folders of this computer. This leaves only the name:
  //   const auto clip = FileAttachment::Create(doc->GetSDFDoc(), rect, "/home/ann/offers/offer.xlsx");
  //   clip->SetContents("offer.xlsx");
  //   for (const char* const key : {"F", "UF"})
  //     clip->GetFileSpec()->GetSDFObj()->PutText(key, "offer.xlsx");
  static Ref<FileAttachment> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // Writes the file to the path. Without a path it goes to the current folder under its own name, unless
  // there is such a file already. False when nothing was written.
  virtual bool Export(const String& path = {}) = 0;
  // One that isn't valid when there is none.
  virtual Ref<FileSpec> GetFileSpec() = 0;
  virtual void SetFileSpec(const Ref<FileSpec>& file) = 0;
  virtual FileAttachmentIcon GetIcon() = 0;
  virtual void SetIcon(FileAttachmentIcon icon = FileAttachmentIcon::e_PushPin) = 0;
  virtual String GetIconName() = 0;
  virtual void SetIconName(const String& name) = 0;
};

// Graphics that are printed at a fixed size and place, whatever the paper.
class Watermark : public virtual IAnnot {
public:
  struct Statics : AnnotStatics<Watermark> {
    static constexpr auto s_name = "folivex.PDF.Annots.Watermark";
  };
  static Ref<Watermark> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Watermark> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

}  // namespace folivex::PDF::Annots
