#pragma once
#include <optional>
#include <string>
#include <vector>

#include "FDF/FDFFieldCreator.h"
#include "FDF/XFDF/XFDFCommands.h"
#include "FDF/XFDF/XFDFRecord.h"
#include "FDF/XFDF/XFDFRichText.h"
#include "XML/XMLParser.h"

namespace flx::FDF {
class FDFDoc;

// Fills a new FDF document from XFDF. Elements count by their local names, wherever they stand; only values
// must be within "fields".
class XFDFReader final : private XML::XMLParser {
public:
  XFDFReader(Filters::Filter& input, FDFDoc& doc);

  // Returns the commands of the file. Their annotations are in the document like all others.
  std::vector<XFDFCommand> Read();

private:
  struct OpenField {
    std::size_t parent_name_length;
    // Null until it has a value.
    SDF::Obj* dict = nullptr;
  };

  void StartElement(const char* full_name, const char** attributes) override;
  void EndElement(const char* full_name) override;
  void CharacterData(std::string_view text) override { m_text += text; }

  void StartOutsideRichText(std::string_view name, const char* const* attributes);
  void EndOutsideRichText(std::string_view name);
  void EndInRichText(std::string_view name);
  void SetSection(std::string_view name, bool is_open);
  void ReadFileName(const char* href);
  void StartField(const char* name);
  void EndField();
  void AddValue();
  void EndAnnot();

  FDFDoc& m_doc;
  FDFFieldCreator m_fields;
  std::vector<XFDFCommand> m_commands;

  // Since the last tag.
  std::string m_text;
  std::string m_field_name;
  std::vector<OpenField> m_open_fields;
  std::vector<XFDFRecord> m_open_annots;
  std::optional<RichTextBuilder> m_rich_text;
  bool m_in_fields = false, m_in_add = false, m_in_modify = false, m_in_delete = false;
  bool m_has_met_file = false;
};

}  // namespace flx::FDF
