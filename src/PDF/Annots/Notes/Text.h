#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {

// A sticky note: an icon that stands for the contents.
class Text : public Markup {
public:
  enum Icon : std::uint32_t {
    e_Comment,
    e_Key,
    e_Help,
    e_NewParagraph,
    e_Paragraph,
    e_Insert,
    e_Note,
    e_Unknown
  };

  explicit Text(SDF::Obj* obj = nullptr) : Markup(obj) {}
  static Text Create(SDF::SDFDoc& doc, const Rect& rect, const UString& contents = UString());

  bool IsOpen() const;
  void SetOpen(bool is_open);
  // An unknown one is drawn as e_Note.
  Icon GetIcon() const;
  const char* GetIconName() const;
  void SetIcon(Icon icon);
  void SetIcon(const char* name);
  // Of the review of another annotation. An empty state is set as the default one of the model.
  UString GetState() const;
  void SetState(const UString& state);
  UString GetStateModel() const;
  void SetStateModel(const UString& model);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
