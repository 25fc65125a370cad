#pragma once
#include <folivex/PDF/Annots/Markup.h>

namespace folivex::PDF::Annots {

enum class SoundIcon { e_Speaker, e_Mic, e_Unknown };

// An icon that stands for a recording. New ones have a speaker.
class Sound : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Sound> {
    static constexpr auto s_name = "folivex.PDF.Annots.Sound";
  };
  static Ref<Sound> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Sound> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // Null when there is none, which also takes the old one away when it is set.
  virtual Ref<SDF::Obj> GetSoundStream() = 0;
  virtual void SetSoundStream(const Ref<SDF::Obj>& sound) = 0;
  virtual SoundIcon GetIcon() = 0;
  virtual void SetIcon(SoundIcon icon) = 0;
  virtual void SetIcon(const String& name) = 0;
  virtual String GetIconName() = 0;
};

// The place of a film, in the form from before screen annotations.
class Movie : public virtual IAnnot {
public:
  struct Statics : AnnotStatics<Movie> {
    static constexpr auto s_name = "folivex.PDF.Annots.Movie";
  };
  static Ref<Movie> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Movie> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  virtual String GetTitle() = 0;
  virtual void SetTitle(const String& title) = 0;
  // When the annotation is activated.
  virtual bool IsToBePlayed() = 0;
  virtual void SetToBePlayed(bool play) = 0;
};

}  // namespace folivex::PDF::Annots
