#include <folivex/PDF/Annots/Media.h>
#include <folivex/PDF/Rect.h>

#include "LumoraWinRT/Annots/AnnotImpl.h"
#include "PDF/Annots/Interactive/Movie.h"
#include "PDF/Annots/Notes/Sound.h"

namespace folivex::Internal {

namespace {

using CoreMovie = core::Annots::Movie;
using CoreSound = core::Annots::Sound;
using PDF::Annots::SoundIcon;

class SoundImpl final : public MarkupImpl, public virtual PDF::Annots::Sound {
public:
  using MarkupImpl::MarkupImpl;
  Ref<SDF::Obj> GetSoundStream() override { return CallAs(&CoreSound::GetSoundStream); }
  void SetSoundStream(const Ref<SDF::Obj>& sound) override { SetObjAs(&CoreSound::SetSoundStream, sound); }
  SoundIcon GetIcon() override { return CallAs(&CoreSound::GetIcon); }
  void SetIcon(SoundIcon icon) override { SetEnumAs<CoreSound::Icon>(&CoreSound::SetIcon, icon); }
  void SetIcon(const String& name) override { SetNameAs(&CoreSound::SetIcon, name); }
  String GetIconName() override { return GetNameAs(&CoreSound::GetIconName); }
};
SubtypeRegistration<SubtypeStatics<SoundImpl, PDF::Annots::Sound, CoreSound>> sound_registration(
    core::Annot::e_Sound);

class MovieImpl final : public AnnotImpl, public virtual PDF::Annots::Movie {
public:
  using AnnotImpl::AnnotImpl;
  String GetTitle() override { return CallAs(&CoreMovie::GetTitle); }
  void SetTitle(const String& title) override { CallAs(&CoreMovie::SetTitle, title); }
  bool IsToBePlayed() override { return CallAs(&CoreMovie::IsToBePlayed); }
  void SetToBePlayed(bool play) override { CallAs(&CoreMovie::SetToBePlayed, play); }
};
SubtypeRegistration<SubtypeStatics<MovieImpl, PDF::Annots::Movie, CoreMovie>> movie_registration(
    core::Annot::e_Movie);

}  // namespace

}  // namespace folivex::Internal
