#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "Common/Memory/SlabAllocator.h"

namespace flx::Filters {
class Filter;
}

namespace flx::OOXML {
class MemoryBudget;
namespace CT {
struct Document;
struct Relationship;
struct Styles;
struct tSchemaRoot;
}  // namespace CT

// A part of a package as a tree of schema elements. The elements and their texts live as long as the root.
class ParserRoot {
public:
  enum FileType : int {
    e_extended_props = 1,
    e_main_document,
    e_styles,
    e_numbering,
    e_relationships,
    e_theme,
    e_font_table,
    e_settings,
    e_header_footer
  };

  // Reads the whole part.
  ParserRoot(FileType type, std::string part_name, std::unique_ptr<Filters::Filter> source,
             MemoryBudget& budget);
  ParserRoot(const ParserRoot&) = delete;
  ParserRoot& operator=(const ParserRoot&) = delete;
  virtual ~ParserRoot();

  FileType GetFileType() const { return m_type; }
  // Within the package.
  const std::string& GetPartName() const { return m_part_name; }
  // The part's own outermost element is its only child. There is none when the part is of some other kind of
  // file.
  const CT::tSchemaRoot* GetRootElement() const { return mp_root_element; }

private:
  FileType m_type;
  std::string m_part_name;
  SlabAllocator m_storage;
  const CT::tSchemaRoot* mp_root_element;
};

using ExtendedPropsParserRoot = ParserRoot;
using NumberingParserRoot = ParserRoot;
using ThemeParserRoot = ParserRoot;
using FontTableParserRoot = ParserRoot;
using SettingsParserRoot = ParserRoot;
using HdrFtrParserRoot = ParserRoot;

class WordDoc final : public ParserRoot {
public:
  using ParserRoot::ParserRoot;
  // May be null.
  const CT::Document* GetDocumentElement() const;
};

class StylesParserRoot final : public ParserRoot {
public:
  using ParserRoot::ParserRoot;
  // May be null.
  const CT::Styles* GetStylesElement() const;
};

// The relationships of one part, or of the package.
class RelsParserRoot final : public ParserRoot {
public:
  RelsParserRoot(FileType type, std::string part_name, std::unique_ptr<Filters::Filter> source,
                 MemoryBudget& budget);

  // Null when there is none.
  const CT::Relationship* FindById(std::string_view id) const;
  // Empty when the target lies outside the package.
  static std::string ResolveTarget(std::string_view directory, const CT::Relationship& relationship);

  // The name of the first part of the package that is related in this way, or empty. The directory is that of
  // the part whose relationships these are.
  std::string FindTargetByType(std::string_view directory, std::string_view type_suffix) const;
  std::string FindTargetByTypeAndId(std::string_view directory, std::string_view type_suffix,
                                    std::string_view id) const;

private:
  std::vector<const CT::Relationship*> m_relationships;
  std::unordered_map<std::string_view, const CT::Relationship*> m_by_id;
};

}  // namespace flx::OOXML
