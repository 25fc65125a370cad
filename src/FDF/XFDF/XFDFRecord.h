#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "SDF/Obj.h"

namespace flx::FDF {
class RichTextBuilder;

// An annotation of an FDF document while its XFDF element is read.
class XFDFRecord {
public:
  // Attributes are names and values in turn, up to a null name.
  XFDFRecord(SDF::SDFDoc& doc, const char* subtype, const char* const* attributes);

  // Unknown children are passed over.
  void StartChild(std::string_view name, const char* const* attributes);
  void EndChild(std::string_view name, std::string_view text);
  void SetRichText(const RichTextBuilder& text);
  // The annotation, an indirect object. So is its pop-up.
  SDF::Obj* Finish();

private:
  // What is known of the file of a file attachment.
  struct AttachedFile {
    SDF::OwnedValue stream_entries;
    // Whether the data are still encoded as /Filter says.
    bool is_raw = false;
    bool is_hex = false;
    SDF::Obj* stream = nullptr;
  };

  void StartPopup(const char* const* attributes);
  void StartData(const char* const* attributes);
  void EndData(std::string_view text);
  void EmbedFile();

  SDF::Obj* mp_annot;
  std::optional<AttachedFile> m_file;
};

// The value of an attribute; null when the element has none of that name.
const char* FindAttribute(const char* const* attributes, std::string_view name);

}  // namespace flx::FDF
