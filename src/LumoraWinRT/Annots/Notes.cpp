#include <folivex/PDF/Annots/Notes.h>
#include <folivex/PDF/ColorPt.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Annots/Notes/FileAttachment.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Notes/RubberStamp.h"
#include "PDF/Annots/Notes/Text.h"
#include "PDF/Annots/Notes/Watermark.h"
#include "PDF/Annots/TextMarkup/Caret.h"

namespace folivex::Internal {

namespace {

using CoreCaret = core::Annots::Caret;
using CoreFileAttachment = core::Annots::FileAttachment;
using CoreFreeText = core::Annots::FreeText;
using CoreRubberStamp = core::Annots::RubberStamp;
using CoreText = core::Annots::Text;
using PDF::Annots::FileAttachmentIcon;
using PDF::Annots::FreeTextIntentName;
using PDF::Annots::LineEndingStyle;
using PDF::Annots::RubberStampIcon;
using PDF::Annots::TextIcon;

class TextImpl final : public MarkupImpl, public virtual PDF::Annots::Text {
public:
  using MarkupImpl::MarkupImpl;
  bool IsOpen() override { return CallAs(&CoreText::IsOpen); }
  void SetOpen(bool open) override { CallAs(&CoreText::SetOpen, open); }
  TextIcon GetIcon() override { return CallAs(&CoreText::GetIcon); }
  String GetIconName() override { return GetNameAs(&CoreText::GetIconName); }
  void SetIcon(TextIcon icon) override { SetEnumAs<CoreText::Icon>(&CoreText::SetIcon, icon); }
  void SetIconName(const String& name) override { SetNameAs(&CoreText::SetIcon, name); }
  String GetState() override { return CallAs(&CoreText::GetState); }
  void SetState(const String& state) override { CallAs(&CoreText::SetState, state); }
  String GetStateModel() override { return CallAs(&CoreText::GetStateModel); }
  void SetStateModel(const String& model) override { CallAs(&CoreText::SetStateModel, model); }
};

struct TextStatics final : SubtypeStatics<TextImpl, PDF::Annots::Text, CoreText> {
  using SubtypeStatics::Create;
  Ref<PDF::Annots::Text> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos,
                                const String& contents) override {
    return Guard(doc,
                 [&] { return MakeAnnot<TextImpl>(CoreText::Create(Use(doc), Use(pos), Use(contents))); });
  }
};
SubtypeRegistration<TextStatics> text_registration(core::Annot::e_Text);

// What is read as text can be set again, also where a font's name has characters beyond ASCII.
std::string ToOperators(const String& text) {
  std::string operators;
  for (const char16_t unit : text.Units()) {
    const int byte = flx::Uni::ToPDFDocEncodingByte(unit);
    if (byte <= 0) return ToAscii(text);
    operators += static_cast<char>(byte);
  }
  return operators;
}

class FreeTextImpl final : public MarkupImpl, public virtual PDF::Annots::FreeText {
public:
  using MarkupImpl::MarkupImpl;
  String GetDefaultAppearance() override { return CallAs(&CoreFreeText::GetDefaultAppearance); }
  void SetDefaultAppearance(const String& operators) override {
    Call([&](const Core& annot) {
      CoreFreeText(annot.GetSDFObj()).SetDefaultAppearance(ToOperators(operators));
    });
  }
  std::int32_t GetQuaddingFormat() override { return CallAs(&CoreFreeText::GetQuaddingFormat); }
  void SetQuaddingFormat(std::int32_t quadding) override {
    CallAs(&CoreFreeText::SetQuaddingFormat, quadding);
  }

  void GetCalloutLinePoints(const Ref<PDF::Point>& p1, const Ref<PDF::Point>& p2,
                            const Ref<PDF::Point>& p3) override {
    Call([&](const Core& annot) {
      core::Point points[] = {Use(p1), Use(p2), Use(p3)};
      CoreFreeText(annot.GetSDFObj()).GetCalloutLinePoints(points[0], points[1], points[2]);
      const core::Point* point = points;
      for (const Ref<PDF::Point>& target : {p1, p2, p3}) {
        target->SetX(point->x);
        target->SetY(point++->y);
      }
    });
  }
  void SetCalloutLinePoints(const Ref<PDF::Point>& p1, const Ref<PDF::Point>& p2,
                            const Ref<PDF::Point>& p3) override {
    Call([&](const Core& annot) {
      CoreFreeText(annot.GetSDFObj()).SetCalloutLinePoints(Use(p1), Use(p2), Use(p3));
    });
  }
  void SetCalloutLinePoints(const Ref<PDF::Point>& p1, const Ref<PDF::Point>& p2) override {
    Call([&](const Core& annot) { CoreFreeText(annot.GetSDFObj()).SetCalloutLinePoints(Use(p1), Use(p2)); });
  }
  FreeTextIntentName GetIntentName() override { return CallAs(&CoreFreeText::GetIntentName); }
  void SetIntentName(FreeTextIntentName intent) override { CallAs(&CoreFreeText::SetIntentName, intent); }
  LineEndingStyle GetEndingStyle() override { return CallAs(&CoreFreeText::GetEndingStyle); }
  void SetEndingStyle(LineEndingStyle style) override {
    SetEnumAs<core::Annots::Line::EndingStyle>(&CoreFreeText::SetEndingStyle, style);
  }
  void SetEndingStyle(const String& name) override { SetNameAs(&CoreFreeText::SetEndingStyle, name); }

  void SetTextColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override {
    SetColorAs(&CoreFreeText::SetTextColor, color, comp_num);
  }
  Ref<PDF::ColorPt> GetTextColor() override { return GetColor(&CoreFreeText::GetTextColor); }
  std::int32_t GetTextColorCompNum() override { return CountComponents(&CoreFreeText::GetTextColor); }
  void SetLineColor(const Ref<PDF::ColorPt>& color, std::int32_t comp_num) override {
    SetColorAs(&CoreFreeText::SetLineColor, color, comp_num);
  }
  Ref<PDF::ColorPt> GetLineColor() override { return GetColor(&CoreFreeText::GetLineColor); }
  std::int32_t GetLineColorCompNum() override { return CountComponents(&CoreFreeText::GetLineColor); }
  void SetFontSize(double size) override { CallAs(&CoreFreeText::SetFontSize, size); }
  double GetFontSize() override { return CallAs(&CoreFreeText::GetFontSize); }

private:
  using ColorGetter = void (CoreFreeText::*)(core::ColorPt& color, int& comp_num) const;

  Ref<PDF::ColorPt> GetColor(ColorGetter getter) {
    return Call([&](const Core& annot) {
      core::ColorPt color;
      int comp_num = 0;
      (CoreFreeText(annot.GetSDFObj()).*getter)(color, comp_num);
      return color;
    });
  }
  std::int32_t CountComponents(ColorGetter getter) {
    return Call([&](const Core& annot) {
      core::ColorPt color;
      int comp_num = 0;
      (CoreFreeText(annot.GetSDFObj()).*getter)(color, comp_num);
      return comp_num;
    });
  }
};
SubtypeRegistration<SubtypeStatics<FreeTextImpl, PDF::Annots::FreeText, CoreFreeText>> free_text_registration(
    core::Annot::e_FreeText);

class RubberStampImpl final : public MarkupImpl, public virtual PDF::Annots::RubberStamp {
public:
  using MarkupImpl::MarkupImpl;
  RubberStampIcon GetIcon() override { return CallAs(&CoreRubberStamp::GetIcon); }
  void SetIcon(RubberStampIcon icon) override {
    SetEnumAs<CoreRubberStamp::Icon>(&CoreRubberStamp::SetIcon, icon);
  }
  void SetIcon(const String& name) override { SetNameAs(&CoreRubberStamp::SetIcon, name); }
  String GetIconName() override { return GetNameAs(&CoreRubberStamp::GetIconName); }
};

struct RubberStampStatics final : SubtypeStatics<RubberStampImpl, PDF::Annots::RubberStamp, CoreRubberStamp> {
  using SubtypeStatics::Create;
  Ref<PDF::Annots::RubberStamp> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos,
                                       RubberStampIcon icon) override {
    return Guard(doc, [&] {
      return MakeAnnot<RubberStampImpl>(CoreRubberStamp::Create(Use(doc), Use(pos), Use(icon)));
    });
  }
};
SubtypeRegistration<RubberStampStatics> rubber_stamp_registration(core::Annot::e_Stamp);

class CaretImpl final : public MarkupImpl, public virtual PDF::Annots::Caret {
public:
  using MarkupImpl::MarkupImpl;
  String GetSymbol() override { return GetNameAs(&CoreCaret::GetSymbol); }
  void SetSymbol(const String& symbol) override { SetNameAs(&CoreCaret::SetSymbol, symbol); }
};
SubtypeRegistration<SubtypeStatics<CaretImpl, PDF::Annots::Caret, CoreCaret>> caret_registration(
    core::Annot::e_Caret);

class FileAttachmentImpl final : public MarkupImpl, public virtual PDF::Annots::FileAttachment {
public:
  using MarkupImpl::MarkupImpl;
  bool Export(const String& path) override { return CallAs(&CoreFileAttachment::Export, path); }
  Ref<PDF::FileSpec> GetFileSpec() override {
    return Call(
        [](const Core& annot) { return MakeFileSpec(CoreFileAttachment(annot.GetSDFObj()).GetFileSpec()); });
  }
  void SetFileSpec(const Ref<PDF::FileSpec>& file) override {
    CallAs(&CoreFileAttachment::SetFileSpec, file);
  }
  FileAttachmentIcon GetIcon() override { return CallAs(&CoreFileAttachment::GetIcon); }
  void SetIcon(FileAttachmentIcon icon) override { CallAs(&CoreFileAttachment::SetIcon, icon); }
  String GetIconName() override { return GetNameAs(&CoreFileAttachment::GetIconName); }
  void SetIconName(const String& name) override { SetNameAs(&CoreFileAttachment::SetIconName, name); }
};

struct FileAttachmentStatics final : PDF::Annots::FileAttachment::Statics {
  Ref<PDF::Annots::FileAttachment> New(const Ref<SDF::Obj>& annot_dict) override {
    return NewAnnot<FileAttachmentImpl>(annot_dict);
  }
  Ref<PDF::Annots::FileAttachment> Create(const Ref<SDF::SDFDoc>& doc, const Ref<PDF::Rect>& pos,
                                          const String& path, const String& icon_name) override {
    return Guard(doc, [&] {
      return MakeAnnot<FileAttachmentImpl>(
          CoreFileAttachment::Create(Use(doc), Use(pos), Use(path), ToAscii(icon_name).c_str()));
    });
  }
  static Ref<PDF::IAnnot> Make(const core::Annot& annot) { return MakeAnnot<FileAttachmentImpl>(annot); }
};
SubtypeRegistration<FileAttachmentStatics> file_attachment_registration(core::Annot::e_FileAttachment);

using WatermarkImpl = SubtypeImpl<AnnotImpl, PDF::Annots::Watermark>;
SubtypeRegistration<SubtypeStatics<WatermarkImpl, PDF::Annots::Watermark, core::Annots::Watermark>>
    watermark_registration(core::Annot::e_Watermark);

}  // namespace

}  // namespace folivex::Internal
