#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// An icon that stands for a recording.
class Sound : public Markup {
public:
  enum Icon : std::uint32_t { e_Speaker, e_Mic, e_Unknown };

  explicit Sound(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // With a speaker, and without a recording.
  static Sound Create(SDF::SDFDoc& doc, const Rect& rect);

  SDF::Obj* GetSoundStream() const;
  void SetSoundStream(SDF::Obj* sound);
  // An unknown one, and none, are drawn as e_Speaker.
  Icon GetIcon() const;
  // Null when there is none.
  const char* GetIconName() const;
  void SetIcon(Icon icon);
  void SetIcon(const char* name);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
