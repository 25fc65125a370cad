#pragma once
#include "PDF/Annots/Markup.h"
#include "PDF/Base/FileSpec.h"

namespace flx::PDF::Annots {

// An icon that stands for an embedded file.
class FileAttachment : public Markup {
public:
  enum Icon : std::uint32_t { e_Graph, e_PushPin, e_Paperclip, e_Tag, e_Unknown };

  explicit FileAttachment(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // Embeds the file. Its path is also the contents.
  static FileAttachment Create(SDF::SDFDoc& doc, const Rect& rect, const UString& path,
                               const char* icon_name = "PushPin");

  FileSpec GetFileSpec() const;
  // Ignores a handle on nothing.
  void SetFileSpec(const FileSpec& file);
  // As FileSpec::Export. False also when there is no file.
  bool Export(const UString& path = UString()) const;
  // An unknown one is drawn as e_PushPin.
  Icon GetIcon() const;
  const char* GetIconName() const;
  void SetIcon(Icon icon);
  void SetIconName(const char* name);

  void RefreshAppearanceImpl() override;
};

}  // namespace flx::PDF::Annots
