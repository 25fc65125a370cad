/*
 * Stores the recording and the icon name of a sound annotation in its dictionary, and draws the
 * icon. The accessors keep no state of their own, so a refresh draws whatever name the dictionary
 * holds at that time.
 */
#include "PDF/Annots/Notes/Sound.h"

#include "PDF/Annots/Drawing/Icons.h"
#include "PDF/Annots/Entries.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Sound::Icon>() {
  using enum PDF::Annots::Sound::Icon;
  static constexpr EnumName names[] = {{e_Speaker, "Speaker"}, {e_Mic, "Mic"}, {e_Unknown, "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

Sound Sound::Create(SDF::SDFDoc& doc, const Rect& rect) {
  Sound sound(Annot::Create(doc, Annot::e_Sound, rect).GetSDFObj());
  sound.SetIcon(e_Speaker);
  return sound;
}

SDF::Obj* Sound::GetSoundStream() const { return ANNOT_DICT.FindObj(SDF::e_Sound); }
// Null removes the entry.
void Sound::SetSoundStream(SDF::Obj* sound) { PutOrErase(ANNOT_DICT, SDF::e_Sound, sound); }
Sound::Icon Sound::GetIcon() const {
  return SimpleEnumMapper<Icon>::GetType(GetNameOr(&ANNOT_DICT, SDF::e_Name, ""));
}
const char* Sound::GetIconName() const { return GetNameOr(&ANNOT_DICT, SDF::e_Name, nullptr); }
void Sound::SetIcon(Icon icon) { SetIcon(SimpleEnumMapper<Icon>::GetName(icon)); }
void Sound::SetIcon(const char* name) { ANNOT_DICT.PutName(SDF::e_Name, name); }
void Sound::RefreshAppearanceImpl() {
  // Only e_Mic gets the microphone, so custom names are drawn as a speaker too.
  WriteIconAppearance(*this, GetIcon() == e_Mic ? Icons::mic : Icons::speaker);
}

}  // namespace flx::PDF::Annots
