#pragma once
#include <cstddef>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class Filter;
}

namespace flx::PDF::PDFA {

inline constexpr std::string_view s_rdf_namespace = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
inline constexpr std::string_view s_dc_namespace = "http://purl.org/dc/elements/1.1/";
inline constexpr std::string_view s_xmp_namespace = "http://ns.adobe.com/xap/1.0/";
inline constexpr std::string_view s_pdf_namespace = "http://ns.adobe.com/pdf/1.3/";
inline constexpr std::string_view s_pdfaid_namespace = "http://www.aiim.org/pdfa/ns/id/";

// A property, a field of a structure, or an item of an array. Texts are in UTF-8.
struct XMPNode {
  enum class Form { simple, structure, bag, sequence, alternatives };

  // The namespace, which lasts as long as the packet.
  std::string_view space;
  std::string name;
  Form form = Form::simple;
  bool has_qualifiers = false;
  // Of a simple value.
  std::string text;
  std::optional<std::string> language;
  // The fields or items.
  std::vector<XMPNode> children;

  bool IsSimple() const { return form == Form::simple; }
  bool IsArray() const { return !IsSimple() && form != Form::structure; }
  // Alternatives that differ by language.
  bool IsAltText() const;
  // Null when there is no such field.
  const XMPNode* Find(std::string_view field_space, std::string_view field_name) const;
  // Throws unless it is an array.
  const std::vector<XMPNode>& GetItems() const;
};

// The properties of an XMP packet, in the forms that it gives them: nothing is mended, and no alias is moved.
class XMPPacket {
public:
  // Reads UTF-8, UTF-16 and UTF-32. Throws for what isn't XMP, or is beyond reason in size or depth.
  explicit XMPPacket(Filters::Filter& data);
  XMPPacket(const XMPPacket&) = delete;
  XMPPacket& operator=(const XMPPacket&) = delete;

  const std::vector<XMPNode>& GetProperties() const { return m_root.children; }
  // Null when there is no such property.
  const XMPNode* Find(std::string_view space, std::string_view name) const {
    return m_root.Find(space, name);
  }
  // The first that the packet binds to the namespace; null when it binds none.
  const std::string* FindPrefix(std::string_view space) const;

  // Whether there is an "xpacket" instruction, and whether one has the attribute "bytes" or "encoding".
  bool HasWrapper() const { return m_has_wrapper; }
  bool HasDeprecatedWrapperAttribute() const { return m_has_deprecated_wrapper_attribute; }

private:
  class Parser;

  // By namespace.
  std::map<std::string, std::string, std::less<>> m_prefixes;
  XMPNode m_root;
  bool m_has_wrapper = false;
  bool m_has_deprecated_wrapper_attribute = false;
};

}  // namespace flx::PDF::PDFA
