#include "PDF/Annots/Notes/FileAttachment.h"

#include "PDF/Annots/Drawing/Icons.h"
#include "PDF/Annots/Entries.h"

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::FileAttachment::Icon>() {
  using enum PDF::Annots::FileAttachment::Icon;
  static constexpr EnumName names[] = {{e_Graph, "Graph"},
                                       {e_PushPin, "PushPin"},
                                       {e_Paperclip, "Paperclip"},
                                       {e_Tag, "Tag"},
                                       {e_Unknown, "Unknown"}};
  return names;
}

namespace flx::PDF::Annots {

FileAttachment FileAttachment::Create(SDF::SDFDoc& doc, const Rect& rect, const UString& path,
                                      const char* icon_name) {
  // First, so that a file that can't be read leaves nothing behind.
  const FileSpec file = FileSpec::Create(doc, path, true);
  FileAttachment attachment(Annot::Create(doc, e_FileAttachment, rect).GetSDFObj());
  attachment.SetIconName(icon_name);
  attachment.SetFileSpec(file);
  attachment.SetContents(path);
  return attachment;
}

FileSpec FileAttachment::GetFileSpec() const { return FileSpec(ANNOT_DICT.FindObj(SDF::e_FS)); }

void FileAttachment::SetFileSpec(const FileSpec& file) {
  SDF::Obj& annot = ANNOT_DICT;
  if (SDF::Exists(file.GetSDFObj())) SDF::PutValue(annot, SDF::e_FS, file.GetSDFObj());
}

bool FileAttachment::Export(const UString& path) const {
  SDF::Obj* const file = ANNOT_DICT.FindObj(SDF::e_FS);
  return file && FileSpec(file).Export(path);
}

FileAttachment::Icon FileAttachment::GetIcon() const {
  return SimpleEnumMapper<Icon>::GetType(GetIconName());
}
const char* FileAttachment::GetIconName() const { return GetNameOr(&ANNOT_DICT, SDF::e_Name, "PushPin"); }
void FileAttachment::SetIcon(Icon icon) { SetIconName(SimpleEnumMapper<Icon>::GetName(icon)); }
void FileAttachment::SetIconName(const char* name) { ANNOT_DICT.PutName(SDF::e_Name, name); }

void FileAttachment::RefreshAppearanceImpl() {
  static constexpr const IconArt* art[] = {&Icons::graph, &Icons::push_pin, &Icons::paperclip, &Icons::tag,
                                           &Icons::push_pin};
  WriteIconAppearance(*this, *art[GetIcon()]);
}

}  // namespace flx::PDF::Annots
