// The plain properties of all kinds of annotations. The keys and values are those of the standard's tables.
#include <type_traits>

#include <gtest/gtest.h>

#include "PDF/Annots/Interactive/Link.h"
#include "PDF/Annots/Interactive/Movie.h"
#include "PDF/Annots/Interactive/Screen.h"
#include "PDF/Annots/Interactive/Widget.h"
#include "PDF/Annots/Notes/FileAttachment.h"
#include "PDF/Annots/Notes/FreeText.h"
#include "PDF/Annots/Notes/Sound.h"
#include "PDF/Annots/Notes/Text.h"
#include "PDF/Annots/Popup.h"
#include "PDF/Annots/Shapes/PolyLine.h"
#include "PDF/Annots/TextMarkup/Redaction.h"
#include "SDF/SDFDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF::Annots {
namespace {

// Each Check works on a dictionary of its own in the shared document, so entries of one property
// can't show up in the next. It takes a getter and a setter of the same handle type. The value's
// type is deduced from the getter alone, as std::type_identity_t keeps the argument out of it;
// that lets a plain 3 or 0.5 convert to what the property needs.
class AnnotEntries : public testing::Test {
protected:
  // Setting the value, which isn't the default, writes just these entries, and it is read back from them.
  template <class Handle, class Value, class Argument>
  void Check(Value (Handle::*get)() const, void (Handle::*set)(Argument), std::type_identity_t<Value> value,
             const std::string& entries) {
    SDF::Obj* const dict = m_doc.CreateIndirectDict();
    // The handle is made on a dictionary with a subtype, though one that belongs to no kind of
    // annotation. The properties under test must therefore work without looking at it.
    dict->PutName(SDF::e_Subtype, "Any");
    Handle annot(dict);
    // Reads the property while its entry is missing. If the value equalled the default, a setter
    // that writes nothing could pass the next check.
    EXPECT_FALSE((annot.*get)() == value) << entries;
    (annot.*set)(value);
    EXPECT_TRUE((annot.*get)() == value) << entries;
    // Removed so that the text below holds nothing but what the setter wrote.
    dict->Erase(SDF::e_Subtype);
    // The whole dictionary is compared, so an additional entry fails as much as a wrong one.
    EXPECT_EQ(SDF::WriteText(*dict->GetDirect()), "<<" + entries + ">>");
  }

  // Declared first, as the objects below are created in it while the fixture is initialized.
  SDF::SDFDoc m_doc;
  const UString m_text{u"a"};
  SDF::Obj* const mp_stream = m_doc.CreateIndirectStream(std::span<const std::uint8_t>());
  SDF::Obj* const mp_dict = m_doc.CreateIndirectDict();
  // Starts with a space because a number after a name needs one: "/RO" and this make "/RO 1 0 R"
  // if the stream is object 1.
  const std::string m_stream_ref = " " + std::to_string(mp_stream->GetObjNum()) + " 0 R";
  const std::string m_dict_ref = " " + std::to_string(mp_dict->GetObjNum()) + " 0 R";
};

TEST_F(AnnotEntries, OfMarkup) {
  Check(&Annot::GetStructParent, &Annot::SetStructParent, 3, "/StructParent 3");
  // The getter must return the very object that was set, and the text shows a reference, so the
  // dictionary is neither copied nor written in place.
  Check(&Annot::GetOptionalContent, &Annot::SetOptionalContent, mp_dict, "/OC" + m_dict_ref);
  Check(&Markup::GetTitle, &Markup::SetTitle, m_text, "/T(a)");
  Check(&Markup::GetSubject, &Markup::SetSubject, m_text, "/Subj(a)");
  Check(&Markup::GetOpacity, &Markup::SetOpacity, 0.5, "/CA 0.5");
  // The setter has to make the inner dictionary itself, and puts nothing but the intensity into
  // it.
  Check(&Markup::GetBorderEffectIntensity, &Markup::SetBorderEffectIntensity, 2, "/BE<</I 2>>");
  Check(&Popup::IsOpen, &Popup::SetOpen, true, "/Open true");
  Check(&Text::IsOpen, &Text::SetOpen, true, "/Open true");
  Check(&Text::GetStateModel, &Text::SetStateModel, m_text, "/StateModel(a)");
  Check(&FileAttachment::GetIcon, &FileAttachment::SetIcon, FileAttachment::e_Tag, "/Name/Tag");
  Check(&FreeText::GetQuaddingFormat, &FreeText::SetQuaddingFormat, 2, "/Q 2");
  Check(&FreeText::GetIntentName, &FreeText::SetIntentName, FreeText::e_FreeTextCallout,
        "/IT/FreeTextCallout");
}

TEST_F(AnnotEntries, OfLines) {
  // Both ends share one array, so setting one has to fill in /None for the other to keep each
  // style in its place.
  Check(&Line::GetStartStyle, &Line::SetStartStyle, Line::e_r_open_arrow, "/LE[/ROpenArrow /None]");
  Check(&Line::GetEndStyle, &Line::SetEndStyle, Line::e_slash, "/LE[/None /Slash]");
  Check(&Line::GetIntentType, &Line::SetIntentType, Line::IntentType::e_line_dimension, "/IT/LineDimension");
  // Negative on purpose: the sign tells on which side of the line the leaders lie, so it must
  // survive.
  Check(&Line::GetLeaderLineLength, &Line::SetLeaderLineLength, -4, "/LL -4");
  Check(&Line::GetLeaderLineExtensionLength, &Line::SetLeaderLineExtensionLength, 4, "/LLE 4");
  Check(&Line::GetLeaderLineOffset, &Line::SetLeaderLineOffset, 4, "/LLO 4");
  Check(&Line::GetShowCaption, &Line::SetShowCaption, true, "/Cap true");
  Check(&Line::GetCaptionPosition, &Line::SetCaptionPosition, Line::e_top, "/CP/Top");
  // The two offsets share an array as well, and the one that isn't set becomes 0.
  Check(&Line::GetTextHOffset, &Line::SetTextHOffset, 4, "/CO[4 0]");
  Check(&Line::GetTextVOffset, &Line::SetTextVOffset, 4, "/CO[0 4]");
  Check(&PolyLine::GetIntentName, &PolyLine::SetIntentName, PolyLine::IntentName::e_polyline_dimension,
        "/IT/PolyLineDimension");
}

TEST_F(AnnotEntries, OfRedactions) {
  Check(&Redaction::GetAppFormXO, &Redaction::SetAppFormXO, mp_stream, "/RO" + m_stream_ref);
  Check(&Redaction::GetOverlayText, &Redaction::SetOverlayText, m_text, "/OverlayText(a)");
  Check(&Redaction::GetOverlayTextAppearance, &Redaction::SetOverlayTextAppearance, m_text, "/DA(a)");
  Check(&Redaction::GetUseRepeat, &Redaction::SetUseRepeat, true, "/Repeat true");
  // Alignment is stored as a number, not a name: 2 stands for right, as in the /Q of free text.
  Check(&Redaction::GetQuadForm, &Redaction::SetQuadForm, Redaction::e_RightJustified, "/Q 2");
}

TEST_F(AnnotEntries, OfLinksAndMedia) {
  // The modes are stored as single letters, here and for widgets.
  Check(&Link::GetHighlightingMode, &Link::SetHighlightingMode, Link::e_push, "/H/P");
  Check(&Movie::GetTitle, &Movie::SetTitle, m_text, "/T(a)");
  Check(&Movie::IsToBePlayed, &Movie::SetToBePlayed, true, "/A true");
  Check(&Screen::GetTitle, &Screen::SetTitle, m_text, "/T(a)");
  Check(&Screen::GetTriggerAction, &Screen::SetTriggerAction, mp_dict, "/AA" + m_dict_ref);
  Check(&Sound::GetSoundStream, &Sound::SetSoundStream, mp_stream, "/Sound" + m_stream_ref);
}

// From the captions on, the properties live in the inner /MK dictionary, which each setter must
// create when it is missing. The normal, rollover and down states have separate keys: /CA, /RC and
// /AC for captions, /I, /RI and /IX for icons.
TEST_F(AnnotEntries, OfWidgets) {
  Check(&Widget::GetHighlightingMode, &Widget::SetHighlightingMode, Widget::e_toggle, "/H/T");
  Check(&Widget::GetTriggerAction, &Widget::SetTriggerAction, mp_dict, "/AA" + m_dict_ref);
  Check(&Widget::GetNormalCaption, &Widget::SetNormalCaption, m_text, "/MK<</CA(a)>>");
  Check(&Widget::GetRolloverCaption, &Widget::SetRolloverCaption, m_text, "/MK<</RC(a)>>");
  Check(&Widget::GetDownCaption, &Widget::SetDownCaption, m_text, "/MK<</AC(a)>>");
  Check(&Widget::GetNormalIcon, &Widget::SetNormalIcon, mp_stream, "/MK<</I" + m_stream_ref + ">>");
  Check(&Widget::GetRolloverIcon, &Widget::SetRolloverIcon, mp_stream, "/MK<</RI" + m_stream_ref + ">>");
  Check(&Widget::GetDownIcon, &Widget::SetDownIcon, mp_stream, "/MK<</IX" + m_stream_ref + ">>");
  Check(&Widget::GetTextPosition, &Widget::SetTextPosition, 2, "/MK<</TP 2>>");
  Check(&Widget::GetRotation, &Widget::SetRotation, 90, "/MK<</R 90>>");
  // The way an icon is fitted lies one level deeper, so from an empty annotation the setter has to
  // make both /MK and the /IF inside it.
  Check(&Widget::GetIconScaleCondition, &Widget::SetIconScaleCondition, Widget::e_when_bigger,
        "/MK<</IF<</SW/B>>>>");
  Check(&Widget::GetIconScaleType, &Widget::SetIconScaleType, Widget::e_anamorphic, "/MK<</IF<</S/A>>>>");
  // Each leftover is one half of a pair. Setting one to 1 must leave the other at its default of
  // 0.5, the middle, rather than at 0.
  Check(&Widget::GetIconHorizontalLeftover, &Widget::SetIconHorizontalLeftover, 1, "/MK<</IF<</A[1 0.5]>>>>");
  Check(&Widget::GetIconVerticalLeftover, &Widget::SetIconVerticalLeftover, 1, "/MK<</IF<</A[0.5 1]>>>>");
  Check(&Widget::GetIconFitToBounds, &Widget::SetIconFitToBounds, true, "/MK<</IF<</FB true>>>>");
}

}  // namespace
}  // namespace flx::PDF::Annots
