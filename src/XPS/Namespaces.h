/*
 * Gives the names of both format versions in one common shape. Writers take a whole set through
 * GetVocabulary, while readers pass the same field of both sets to a filter and so accept either.
 * Names that don't depend on the version stand below as single constants.
 */
#pragma once
#include <string_view>

// What the two versions of the format call things. Readers take either in any package.
namespace flx::xps {

// Both tables fill these fields by position, and all are of one type. A field that is moved here
// has to be moved in both tables, or the names are swapped without an error from the compiler.
struct Vocabulary {
  std::string_view markup;
  std::string_view resource_key;
  std::string_view document_structure;  // The namespace and the relationship.
  std::string_view fixed_representation;
  std::string_view required_resource;
  std::string_view restricted_font;
};

inline constexpr Vocabulary xps_1_0 = {
    "http://schemas.microsoft.com/xps/2005/06",
    "http://schemas.microsoft.com/xps/2005/06/resourcedictionary-key",
    "http://schemas.microsoft.com/xps/2005/06/documentstructure",
    "http://schemas.microsoft.com/xps/2005/06/fixedrepresentation",
    "http://schemas.microsoft.com/xps/2005/06/required-resource",
    "http://schemas.microsoft.com/xps/2005/06/restricted-font",
};

inline constexpr Vocabulary open_xps = {
    "http://schemas.openxps.org/oxps/v1.0",
    "http://schemas.openxps.org/oxps/v1.0/resourcedictionary-key",
    "http://schemas.openxps.org/oxps/v1.0/documentstructure",
    "http://schemas.openxps.org/oxps/v1.0/fixedrepresentation",
    "http://schemas.openxps.org/oxps/v1.0/required-resource",
    "http://schemas.openxps.org/oxps/v1.0/restricted-font",
};

// The reference is to a constant that lives as long as the program, so it can be kept.
inline const Vocabulary& GetVocabulary(bool is_open_xps) { return is_open_xps ? open_xps : xps_1_0; }

// XML binds the prefix xml to this name without a declaration.
inline constexpr std::string_view s_xml_namespace = "http://www.w3.org/XML/1998/namespace";
// The attributes Ignorable and ProcessContent belong to this namespace.
inline constexpr std::string_view s_compatibility_namespace =
    "http://schemas.openxmlformats.org/markup-compatibility/2006";
inline constexpr std::string_view s_content_types_namespace =
    "http://schemas.openxmlformats.org/package/2006/content-types";
inline constexpr std::string_view s_relationships_namespace =
    "http://schemas.openxmlformats.org/package/2006/relationships";
inline constexpr std::string_view s_core_properties_namespace =
    "http://schemas.openxmlformats.org/package/2006/metadata/core-properties";
inline constexpr std::string_view s_core_properties_relationship =
    "http://schemas.openxmlformats.org/package/2006/relationships/metadata/core-properties";

// Our own additions to web packages, of versions 1.3 and 1.4.
inline constexpr std::string_view s_compatible_web_namespace = "urn:lumora:web-package:1.3";
inline constexpr std::string_view s_web_namespace = "urn:lumora:web-package:1.4";

}  // namespace flx::xps
