#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// Its icon's name in capitals, in a tinted box; or a picture of the app's own.
class RubberStamp : public Markup {
public:
  enum Icon : std::uint32_t {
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

  explicit RubberStamp(SDF::Obj* obj = nullptr) : Markup(obj) {}
  static RubberStamp Create(SDF::SDFDoc& doc, const Rect& rect, Icon icon = e_Draft);

  // Draft when it has none.
  Icon GetIcon() const;
  const char* GetIconName() const;
  void SetIcon(Icon icon);
  void SetIcon(const char* name);

  // An appearance stays unless the stamp names a standard icon. The rectangle grows to make the text legible.
  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
