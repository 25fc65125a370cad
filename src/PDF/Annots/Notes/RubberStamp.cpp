/*
 * Keeps a stamp's icon as a name in the annotation's dictionary and draws that name in capitals,
 * centred in a tinted box with rounded corners. The name is the source of everything that is
 * drawn: the getters read it, with Draft as the fallback, and RefreshAppearanceImpl derives text,
 * colours and minimum size from it. The rectangle is enlarged before the box is laid out, since
 * corner radius and font size depend on its height.
 */
#include "PDF/Annots/Notes/RubberStamp.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"

// A new icon needs an entry here as well as in the enum. GetColors draws it in red unless it is
// listed there too.
template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::RubberStamp::Icon>() {
  using enum PDF::Annots::RubberStamp::Icon;
  static constexpr EnumName names[] = {{e_Approved, "Approved"},
                                       {e_Experimental, "Experimental"},
                                       {e_NotApproved, "NotApproved"},
                                       {e_AsIs, "AsIs"},
                                       {e_Expired, "Expired"},
                                       {e_NotForPublicRelease, "NotForPublicRelease"},
                                       {e_Confidential, "Confidential"},
                                       {e_Final, "Final"},
                                       {e_Sold, "Sold"},
                                       {e_Departmental, "Departmental"},
                                       {e_ForComment, "ForComment"},
                                       {e_TopSecret, "TopSecret"},
                                       {e_ForPublicRelease, "ForPublicRelease"},
                                       {e_Draft, "Draft"},
                                       {e_Unknown, "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

namespace {

// The least height of a stamp, and the least width for each character of its text, spaces
// included.
constexpr double s_min_height = 15, s_min_letter_width = 5;

struct Colors {
  ColorPt text, ground;
};

// Green for approval and for names outside the standard set, blue for three neutral ones, red for
// the rest, Draft among them. Components run from 0 to 1, so a byte of 215 becomes about 0.84.
Colors GetColors(RubberStamp::Icon icon) {
  const auto from_bytes = [](double red, double green, double blue) {
    return ColorPt(red / 255, green / 255, blue / 255);
  };
  switch (icon) {
    using enum RubberStamp::Icon;
    case e_Approved:
    case e_ForComment:
    case e_ForPublicRelease:
    case e_Unknown:
      return {ColorPt(0.15, 0.5, 0), from_bytes(215, 240, 200)};
    case e_Experimental:
    case e_Sold:
    case e_Departmental:
      return {ColorPt(0, 0, 1), from_bytes(179, 217, 255)};
    default:
      return {ColorPt(1, 0, 0), from_bytes(255, 150, 180)};
  }
}

// A name is bytes without a stated encoding. UTF-8 is tried first because it can fail: bytes that
// don't form it throw, and are then read as WinAnsi.
UString DecodeName(const std::string& name) {
  try {
    return {name, UString::e_utf8};
  } catch (const Common::Exception&) {
    return {name, UString::e_winansi};
  }
}

// "AsIs" becomes "AS IS".
UString GetDisplayText(const UString& name) {
  std::u16string text;
  for (const char16_t unit : name.Units()) {
    // Each capital but a leading one starts a new word, so a custom name "TOP" is shown as "T O
    // P".
    if (unit >= u'A' && unit <= u'Z' && !text.empty()) text += u' ';
    // In Latin-1 too, a small letter lies 0x20 above its capital. The division sign sits among
    // those letters and would turn into a multiplication sign; ÿ is beyond the range because its
    // capital isn't 0x20 below it.
    const bool is_small = (unit >= u'a' && unit <= u'z') || (unit >= u'à' && unit <= u'þ' && unit != u'÷');
    text += is_small ? static_cast<char16_t>(unit - 0x20) : unit;
  }
  return UString(std::move(text));
}

void DrawCentered(Appearance& appearance, const TextEncoder& encoder, const UString& text, const Rect& box,
                  Page::Rotate rotation) {
  const UprightBox upright(box, rotation);
  // The search starts from 0.99 of the box's height. A size of 0 means that no text is drawn.
  const double size = ShrinkFontSize(encoder, text, 0.99 * (box.y2 - box.y1), upright);
  if (size == 0) return;
  const Rect block = MeasureTextBlock(encoder, size, text);
  // Half of the space that the text leaves goes on each side: a block 60 wide in a width of 100
  // starts at 20.
  appearance.DrawText(encoder, size, text,
                      upright.GetTextMatrix((upright.width - block.x2) / 2, (upright.height - block.y2) / 2));
}

}  // namespace

RubberStamp RubberStamp::Create(SDF::SDFDoc& doc, const Rect& rect, Icon icon) {
  RubberStamp stamp(Annot::Create(doc, e_Stamp, rect).GetSDFObj());
  stamp.SetIcon(icon);
  return stamp;
}

RubberStamp::Icon RubberStamp::GetIcon() const {
  return SimpleEnumMapper<Icon>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_Name, "Draft"));
}
const char* RubberStamp::GetIconName() const { return GetNameOr(&ANNOT_DICT, SDF::e_Name, "Draft"); }
void RubberStamp::SetIcon(Icon icon) { SetIcon(SimpleEnumMapper<Icon>::GetName(icon)); }
// Takes names outside the enum as well; they are shown as text in the colours of e_Unknown.
void RubberStamp::SetIcon(const char* name) { ANNOT_DICT.PutName(SDF::e_Name, name); }

void RubberStamp::RefreshAppearanceImpl() {
  // Pictures and handwritten signatures are stamps without a name.
  const bool is_standard = ANNOT_DICT.FindObj(SDF::e_Name) && GetIcon() != e_Unknown;
  // Without an appearance even these are drawn: a stamp without a name as a red DRAFT, one with an
  // unknown name as that name in green.
  if (!is_standard && GetAppearance()) return;

  const UString text = GetDisplayText(DecodeName(GetIconName()));
  Rect rect = GetRect();
  // The lower left corner stays, and the rectangle grows only to the right and upwards. "AS IS"
  // has 5 characters and needs a width of 25; a wider rectangle keeps its own.
  rect.x2 = std::max(rect.x2, rect.x1 + s_min_letter_width * static_cast<double>(text.Length()));
  rect.y2 = std::max(rect.y2, rect.y1 + s_min_height);
  const double radius = (rect.y2 - rect.y1) / 10, opacity = GetOpacity();
  const Colors colors = GetColors(GetIcon());
  Rect box = rect;
  // Leaves half a unit on each side for the outline, which straddles the edge of the box.
  box.Inflate(-0.5);

  Appearance appearance(*this);
  appearance.AddRect(box, radius, radius);
  appearance.PaintTinted(ColorPt(0, 0, 0), colors.ground, opacity);
  appearance.SetColor(GState::e_fill, colors.text);
  appearance.SetOpacity(opacity);
  DrawCentered(appearance, TextEncoder::ForStandardFont(GetDocOf(*this), Font::e_helvetica_bold_oblique),
               text, box, GetPageRotation());
  // Until here the enlarged rectangle is only a local copy; this passes it on to the appearance.
  appearance.Cover(rect);
  appearance.Install();
}

}  // namespace flx::PDF::Annots
