/*
 * Looks for properties in an XMP packet whose namespaces PDF/A doesn't predefine, and compares
 * them with the descriptions that the packet itself carries. SchemaCheck::Run first groups these
 * properties by namespace and stops there if it finds none. Otherwise control goes down the
 * container: from each schema in use to its properties, and with the custom value types collected
 * there on to the type descriptions and their fields. Findings go to the callback as they turn up.
 * The maps and sets hold views and pointers into the packet, which must therefore stay unchanged
 * meanwhile.
 */
#include "PDF/PDFA/XMP/ExtensionSchemas.h"

#include <strings.h>

#include <algorithm>
#include <map>
#include <set>
#include <span>

#include "PDF/PDFA/XMP/XMPPacket.h"

namespace flx::PDF::PDFA {
namespace {

constexpr std::string_view s_extension_namespace = "http://www.aiim.org/pdfa/ns/extension/";
constexpr std::string_view s_schema_namespace = "http://www.aiim.org/pdfa/ns/schema#";
constexpr std::string_view s_property_namespace = "http://www.aiim.org/pdfa/ns/property#";
constexpr std::string_view s_type_namespace = "http://www.aiim.org/pdfa/ns/type#";
constexpr std::string_view s_field_namespace = "http://www.aiim.org/pdfa/ns/field#";

// Each stands for all namespaces that start with it: the first for those of rights, media management, jobs,
// paged text, graphics and the common structures as well.
constexpr std::string_view s_predefined_namespaces[] = {
    s_xmp_namespace,
    s_pdf_namespace,
    "http://ns.adobe.com/photoshop/1.0/",
    "http://ns.adobe.com/album/1.0/",
    "http://ns.adobe.com/exif/1.0/",
    "http://ns.adobe.com/tiff/1.0/",
    "http://ns.adobe.com/png/1.0/",
    "http://ns.adobe.com/swf/1.0/",
    "http://ns.adobe.com/jpeg/1.0/",
    "http://ns.adobe.com/jp2k/1.0/",
    "http://ns.adobe.com/camera-raw-settings/1.0/",
    "http://ns.adobe.com/xmp/1.0/DynamicMedia/",
    "http://ns.adobe.com/asf/1.0/",
    "http://ns.adobe.com/xmp/wav/1.0/",
    "http://ns.adobe.com/xmp/note/",
    "http://ns.adobe.com/StockPhoto/1.0/",
    "http://ns.adobe.com/creatorAtom/1.0/",
    "http://ns.adobe.com/xmp/Identifier/qual/1.0/",
    s_dc_namespace,
    s_pdfaid_namespace,
    s_schema_namespace,
    s_property_namespace,
    s_type_namespace,
    s_field_namespace,
    s_extension_namespace,
};

// Matched against the start of a type, with case: "Seq" covers "Seq Text", while "seq Text" is
// unknown.
constexpr std::string_view s_predefined_types[] = {
    "Alt",           "Bag",        "Seq",       "Boolean",    "Choice",         "Colorant",
    "Date",          "Dimensions", "Font",      "Integer",    "Lang Alt",       "Locale",
    "MIMEType",      "ProperName", "Real",      "Text",       "Thumbnail",      "URI",
    "URL",           "XPath",      "AgentName", "Part",       "RenditionClass", "ResourceEvent",
    "ResourceRef",   "Version",    "Job",       "CFAPattern", "DeviceSettings", "Flash",
    "GPSCoordinate", "OECF/SFR",   "Rational"};

constexpr struct {
  std::string_view space, prefix;
  ErrorCode error;
} s_required_prefixes[] = {
    {s_extension_namespace, "pdfaExtension", e_extension_prefix},
    {s_schema_namespace, "pdfaSchema", e_schema_prefix},
    {s_property_namespace, "pdfaProperty", e_property_prefix},
    {s_type_namespace, "pdfaType", e_type_prefix},
    {s_field_namespace, "pdfaField", e_field_prefix},
};

// A field that a description must have, in this form.
struct Field {
  std::string_view space, name;
  ErrorCode when_absent, when_misshapen;
  XMPNode::Form form = XMPNode::Form::simple;
};

// Must be a sequence: Require turns down a bag, and alternatives too, which CheckFields would let
// pass for its own list.
constexpr Field s_properties{s_schema_namespace, "property", e_no_properties, e_properties_type,
                             XMPNode::Form::sequence};
constexpr Field s_value_types{s_schema_namespace, "valueType", e_no_value_types, e_value_types_type,
                              XMPNode::Form::sequence};
constexpr Field s_property_name{s_property_namespace, "name", e_no_property_name, e_property_name_type};
constexpr Field s_property_type{s_property_namespace, "valueType", e_no_property_value_type,
                                e_no_property_value_type};
constexpr Field s_type_name{s_type_namespace, "type", e_no_type_name, e_type_name_type};
constexpr Field s_type_description{s_type_namespace, "description", e_no_type_description,
                                   e_no_type_description};
constexpr Field s_field_name{s_field_namespace, "name", e_no_field_name, e_field_name_type};
constexpr Field s_field_description{s_field_namespace, "description", e_no_field_description,
                                    e_field_description_type};
constexpr Field s_field_type{s_field_namespace, "valueType", e_no_field_value_type, e_field_value_type_type};

bool StartsWithAny(std::string_view text, std::span<const std::string_view> starts) {
  return std::any_of(starts.begin(), starts.end(),
                     [&](std::string_view start) { return text.starts_with(start); });
}

// The type of the values to choose from; any other type as it is.
std::string_view StripChoice(std::string_view type) {
  // The words are tried once each, in this order: "Closed Choice of Integer" loses "Closed ", then
  // "Choice of ", and leaves "Integer". The size test keeps strncasecmp within the view, which
  // needn't end in a zero.
  for (const std::string_view word : {"Open ", "Closed ", "Choice of "}) {
    if (type.size() >= word.size() && strncasecmp(type.data(), word.data(), word.size()) == 0)
      type.remove_prefix(word.size());
  }
  return type;
}

// An array with an order; alternatives have one too.
bool IsOrdered(const XMPNode& node) { return node.IsArray() && node.form != XMPNode::Form::bag; }

class SchemaCheck {
public:
  SchemaCheck(const XMPPacket& packet, const std::function<void(ErrorCode)>& report)
      : m_packet(packet), m_report(report) {}

  void Run() {
    bool has_container = false;
    for (const XMPNode& property : m_packet.GetProperties()) {
      // Any property of the extension namespace counts as a container here; whether it is the
      // right one, "schemas", CheckContainer finds out.
      has_container |= property.space == s_extension_namespace;
      if (!StartsWithAny(property.space, s_predefined_namespaces))
        m_used_schemas[property.space][property.name] = &property;
    }
    // With nothing to describe, the container isn't looked at, nor are the prefixes.
    if (m_used_schemas.empty()) return;
    if (!has_container) return m_report(e_schema_not_described);
    CheckPrefixes();
    CheckContainer();
  }

private:
  using Names = std::set<std::string_view>;
  using PropertiesByName = std::map<std::string_view, const XMPNode*>;
  // A value type that isn't predefined, and whether the last property of that type holds more than a text.
  using CustomTypes = std::map<std::string_view, bool>;

  // Null, after a report, unless the description has the field in its form.
  const XMPNode* Require(const XMPNode& description, const Field& field) const {
    const XMPNode* const node = description.Find(field.space, field.name);
    if (node && node->form == field.form) return node;
    m_report(node ? field.when_misshapen : field.when_absent);
    return nullptr;
  }

  void CheckPrefixes() const {
    for (const auto& required : s_required_prefixes) {
      const std::string* const prefix = m_packet.FindPrefix(required.space);
      // Null means that the packet doesn't declare the namespace, and then no prefix is asked for.
      if (prefix && *prefix != required.prefix) m_report(required.error);
    }
  }

  void CheckContainer() const {
    const XMPNode* const schemas = m_packet.Find(s_extension_namespace, "schemas");
    if (!schemas) return m_report(e_no_schemas);
    // A sequence or alternatives are reported but still read. For a simple value, as for a
    // structure, GetItems throws below.
    if (schemas->IsSimple() || IsOrdered(*schemas)) m_report(e_schemas_type);
    Names described;
    for (const XMPNode& schema : schemas->GetItems()) {
      const XMPNode* const space = schema.Find(s_schema_namespace, "namespaceURI");
      // Ends the whole check: later schemas aren't read, and the sizes at the end aren't compared.
      if (!space) return m_report(e_schema_not_valid);
      const auto used = m_used_schemas.find(space->text);
      if (used == m_used_schemas.end()) continue;
      // The key of the map goes in, not the text of the description, so described is a subset of
      // the schemas in use and comparing sizes is enough. A schema described twice counts once:
      // with two in use that gives 1 < 2, and a report.
      described.insert(used->first);
      CheckValueTypes(schema, CheckProperties(schema, used->second));
    }
    if (described.size() < m_used_schemas.size()) m_report(e_schema_not_described);
  }

  // Returns the value types that need a description of their own, for CheckValueTypes. Without a
  // list of properties the result is empty, which makes CheckValueTypes return at once instead of
  // adding errors that follow from the first.
  CustomTypes CheckProperties(const XMPNode& schema, const PropertiesByName& used) const {
    const XMPNode* const properties = Require(schema, s_properties);
    if (!properties) return {};
    CustomTypes custom_types;
    Names described;
    for (const XMPNode& description : properties->children) {
      const XMPNode* const name = Require(description, s_property_name);
      // Require answers null for an absent name and a misshapen one alike. An absent one ends the
      // work on this entry; with a misshapen one the value type is still checked.
      if (!description.Find(s_property_name.space, s_property_name.name)) continue;
      const XMPNode* const type = Require(description, s_property_type);
      const auto found = name ? used.find(name->text) : used.end();
      if (found == used.end()) continue;
      described.insert(found->first);
      // Stored without the choice, so that "Closed Choice of Foo" meets a type description named
      // "Foo".
      if (type && !IsPredefinedValueType(type->text))
        custom_types[StripChoice(type->text)] =
            !found->second->children.empty() || found->second->has_qualifiers;
    }
    if (described.size() < used.size()) m_report(e_property_not_described);
    return custom_types;
  }

  void CheckValueTypes(const XMPNode& schema, const CustomTypes& used) const {
    if (used.empty()) return;
    const XMPNode* const types = Require(schema, s_value_types);
    // Comes on top of the error from Require, so a missing list gives two.
    if (!types) return m_report(e_value_type_not_described);
    Names described, field_types;
    for (const XMPNode& description : types->children) {
      const XMPNode* const name = Require(description, s_type_name);
      Require(description, s_type_description);
      if (!description.Find(s_type_namespace, "namespaceURI")) m_report(e_no_type_namespace);
      // Comes before the test of the name, so that the field types of a nameless type are
      // collected too.
      const bool has_fields = CheckFields(description, field_types);
      if (!name) continue;
      described.insert(name->text);
      const auto use = used.find(name->text);
      // Plain text in the packet calls for a type without fields, and children or qualifiers for
      // one with them. Types that no property uses aren't compared.
      if (use != used.end() && use->second != has_fields) m_report(e_property_against_its_type);
    }
    if (!std::all_of(used.begin(), used.end(),
                     [&](const auto& use) { return described.contains(use.first); }))
      m_report(e_value_type_not_described);
    // Done after the loop, since a field may name a type described further down. std::includes
    // needs both ranges sorted, which sets are.
    if (!std::includes(described.begin(), described.end(), field_types.begin(), field_types.end()))
      m_report(e_field_type_not_described);
  }

  // False when the type has no fields.
  bool CheckFields(const XMPNode& type_description, Names& custom_types) const {
    const XMPNode* const fields = type_description.Find(s_type_namespace, "field");
    if (fields && !IsOrdered(*fields)) m_report(e_fields_type);
    // Having no list of fields is fine and means false; one that is a bag or no array was reported
    // above and is then treated the same.
    if (!fields || !IsOrdered(*fields)) return false;
    for (const XMPNode& description : fields->children) {
      Require(description, s_field_name);
      Require(description, s_field_description);
      const XMPNode* const type = Require(description, s_field_type);
      if (type && !IsPredefinedValueType(type->text)) custom_types.insert(StripChoice(type->text));
    }
    return true;
  }

  // References to the arguments of CheckExtensionSchemas, whose temporary SchemaCheck lives no
  // longer than they do.
  const XMPPacket& m_packet;
  const std::function<void(ErrorCode)>& m_report;
  // Those that aren't predefined, by namespace.
  std::map<std::string_view, PropertiesByName> m_used_schemas;
};

}  // namespace

void CheckExtensionSchemas(const XMPPacket& packet, const std::function<void(ErrorCode)>& report) {
  SchemaCheck(packet, report).Run();
}

bool IsPredefinedValueType(std::string_view type) {
  return StartsWithAny(StripChoice(type), s_predefined_types);
}

}  // namespace flx::PDF::PDFA
