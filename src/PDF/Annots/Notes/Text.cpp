/*
 * Keeps a sticky note's icon, open flag and review state as entries of the annotation's
 * dictionary, and draws the icon. The accessors go straight to the dictionary, and a refresh picks
 * the art by the icon that GetIcon finds there.
 */
#include "PDF/Annots/Notes/Text.h"

#include "PDF/Annots/Drawing/Icons.h"
#include "PDF/Annots/Entries.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Text::Icon>() {
  using enum PDF::Annots::Text::Icon;
  static constexpr EnumName names[] = {
      {e_Comment, "Comment"},     {e_Key, "Key"},       {e_Help, "Help"}, {e_NewParagraph, "NewParagraph"},
      {e_Paragraph, "Paragraph"}, {e_Insert, "Insert"}, {e_Note, "Note"}, {e_Unknown, "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

Text Text::Create(SDF::SDFDoc& doc, const Rect& rect, const UString& contents) {
  Text note(Annot::Create(doc, e_Text, rect).GetSDFObj());
  // Empty contents leave the entry out instead of storing an empty string.
  if (contents.Length() > 0) note.SetContents(contents);
  // The two flags keep the icon at its size and upright when the page is zoomed or rotated.
  note.SetFlag(e_no_zoom, true);
  note.SetFlag(e_no_rotate, true);
  return note;
}

bool Text::IsOpen() const { return GetBoolOr(&ANNOT_DICT, SDF::e_Open, false); }
void Text::SetOpen(bool is_open) { ANNOT_DICT.PutBool(SDF::e_Open, is_open); }
Text::Icon Text::GetIcon() const {
  return SimpleEnumMapper<Icon>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_Name, "Note"));
}
const char* Text::GetIconName() const { return GetNameOr(&ANNOT_DICT, SDF::e_Name, "Note"); }
void Text::SetIcon(Icon icon) { SetIcon(SimpleEnumMapper<Icon>::GetName(icon)); }
void Text::SetIcon(const char* name) { ANNOT_DICT.PutName(SDF::e_Name, name); }
UString Text::GetState() const { return SDF::GetText(ANNOT_DICT.FindObj("State")); }

void Text::SetState(const UString& state) {
  SDF::Obj& annot = ANNOT_DICT;
  const UString marked(u"Marked"), none(u"None");
  // An empty state becomes "Marked" under the model "Marked" and "None" under any other, or none.
  // The model therefore has to be set before an empty state is.
  annot.PutText("State", state.Length() > 0 ? state : GetStateModel() == marked ? marked : none);
}

UString Text::GetStateModel() const { return SDF::GetText(ANNOT_DICT.FindObj("StateModel")); }
void Text::SetStateModel(const UString& model) { ANNOT_DICT.PutText("StateModel", model); }

void Text::RefreshAppearanceImpl() {
  // Indexed by the value of Icon, so the order must be that of the enum. The note comes twice
  // because e_Unknown, the last value, needs an element as well.
  static constexpr const IconArt* art[] = {&Icons::comment,       &Icons::key,       &Icons::help,
                                           &Icons::new_paragraph, &Icons::paragraph, &Icons::insert,
                                           &Icons::note,          &Icons::note};
  WriteIconAppearance(*this, *art[GetIcon()], GetPageRotation());
}

}  // namespace flx::PDF::Annots
