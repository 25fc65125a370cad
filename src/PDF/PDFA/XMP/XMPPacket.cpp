/*
 * Turns the bytes of an XMP packet into a tree of XMPNode. The constructor of XMPPacket brings the
 * bytes to UTF-8, lets Parser build a tree of XMLElement, and translates the RDF in it into
 * properties under m_root. On its way Parser fills the packet's map of prefixes and its wrapper
 * flags; an XMLName refers to a declared namespace by a view of a key in that map. Exceeded limits
 * and RDF of an unexpected form end in an exception, while a document without rdf:RDF gives a
 * packet without properties.
 */
#include "PDF/PDFA/XMP/XMPPacket.h"

#include <algorithm>
#include <set>
#include <utility>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "XML/XMLParser.h"

namespace flx::PDF::PDFA {
namespace {

constexpr std::size_t s_max_bytes = std::size_t{64} << 20;
// FindRDF and ReadProperty recurse with the nesting of the elements, so this bounds the stack they
// use.
constexpr int s_max_depth = 256;
// Each element and attribute costs far more memory than its bytes, and repeats its namespace.
constexpr std::size_t s_max_names = 1'000'000;
constexpr std::size_t s_max_namespace_length = 2048;

constexpr std::string_view s_xml_namespace = "http://www.w3.org/XML/1998/namespace";

// --- Bytes

std::string ReadBytes(Filters::Filter& data) {
  Filters::FilterReader reader(data);
  std::string bytes;
  std::uint8_t block[4096];
  while (const std::size_t size = reader.Read(block)) {
    bytes.append(block, block + size);
    // Tested after each block, so a stream that unpacks to far more is given up at most 4096 bytes
    // past the limit.
    FLX_CHECK(bytes.size() <= s_max_bytes, "The XMP packet is too large");
  }
  return bytes;
}

std::string DecodeWideText(std::string_view bytes, std::size_t unit_size, bool is_big_endian) {
  std::u16string units;
  // Bytes that don't fill a last unit are dropped.
  for (; bytes.size() >= unit_size; bytes.remove_prefix(unit_size)) {
    char32_t code = 0;
    for (std::size_t i = 0; i < unit_size; ++i)
      code = code << 8 | static_cast<std::uint8_t>(bytes[is_big_endian ? i : unit_size - 1 - i]);
    FLX_CHECK(code <= 0x10FFFF, "Invalid character in XMP");
    // UTF-16 splits codes beyond 0xFFFF: 0x1F600 less 0x10000 is 0xF600, whose upper bits 0x3D
    // make 0xD83D, and the lower ten bits 0x200 make 0xDE00.
    if (code > 0xFFFF) units += static_cast<char16_t>(0xD800 + ((code - 0x10000) >> 10));
    units += static_cast<char16_t>(code > 0xFFFF ? 0xDC00 + (code & 0x3FF) : code);
  }
  // Has to go first, since the declaration is looked for at the very start.
  if (units.starts_with(u'\uFEFF')) units.erase(0, 1);
  // A declaration would name the encoding that the text no longer has.
  if (units.starts_with(u"<?xml ")) units.erase(0, units.find(u'>') + 1);
  return UString(std::move(units)).ConvertToUtf8();
}

// XML starts with a mark or with ASCII, so the first bytes tell the encoding.
std::string ToUtf8(std::string bytes) {
  if (bytes.size() < 4) return bytes;
  // The zeros tell the width and order: 00 3C is UTF-16 and 00 00 00 3C UTF-32, both big-endian;
  // 3C 00 3F 00 and 3C 00 00 00 are their little-endian forms. The marks follow the same rule,
  // with FF FE 00 00 as UTF-32. Other text is passed on as it is.
  if (bytes[0] == 0 || bytes.starts_with("\xFE\xFF"))
    return DecodeWideText(bytes, bytes[1] == 0 ? 4 : 2, true);
  if (bytes[1] == 0 || bytes.starts_with("\xFF\xFE"))
    return DecodeWideText(bytes, bytes[2] == 0 ? 4 : 2, false);
  return bytes;
}

// Some programs pad a packet with zeros, which XML doesn't allow.
void BlankZeroPadding(std::string& text) {
  const std::size_t last_end_tag = text.rfind("</");
  // Zeros before the last end tag stay, and so do all of them when there is no such tag.
  if (last_end_tag != std::string::npos) std::replace(text.begin() + last_end_tag, text.end(), '\0', ' ');
}

// --- XML

struct XMLName {
  std::string_view space;
  std::string local;

  bool IsRDF(std::string_view name) const { return local == name && space == s_rdf_namespace; }
};

struct XMLElement {
  XMLName name;
  std::vector<std::pair<XMLName, std::string>> attributes;
  // All that stands outside the children.
  std::string text;
  std::vector<XMLElement> children;

  bool HasText() const { return text.find_first_not_of(" \t\r\n") != std::string::npos; }
  const std::string* FindAttribute(std::string_view space, std::string_view local) const {
    for (const auto& [key, value] : attributes) {
      if (key.local == local && key.space == space) return &value;
    }
    return nullptr;
  }
};

// --- RDF

using Form = XMPNode::Form;

XMPNode ReadProperty(const XMLElement& element);

// The others belong to the syntax.
bool IsFieldName(const XMLName& name) {
  // Lets rdf:value through because ReadStructure looks for it among the fields. Names like
  // rdf:about or xml:lang, and those without a namespace, are no fields.
  return name.IsRDF("value") ||
         (!name.space.empty() && name.space != s_rdf_namespace && name.space != s_xml_namespace);
}

XMPNode MakeNode(const XMLName& name, const std::string& text = {}) {
  XMPNode node;
  node.space = name.space;
  node.name = name.local;
  node.text = text;
  return node;
}

void AddFields(const XMLElement& element, XMPNode& structure) {
  FLX_CHECK(!element.HasText(), "Invalid RDF in XMP");
  structure.form = Form::structure;
  for (const auto& [name, value] : element.attributes) {
    // Attributes are a short form of simple fields. Those that are no fields are skipped, whereas
    // a child element of such a name throws, rdf:type aside.
    if (IsFieldName(name)) structure.children.push_back(MakeNode(name, value));
  }
  for (const XMLElement& child : element.children) {
    FLX_CHECK(IsFieldName(child.name) || child.name.IsRDF("type"), "Invalid RDF in XMP");
    structure.children.push_back(ReadProperty(child));
  }
}

void RefuseDuplicateFields(const XMPNode& structure) {
  std::set<std::pair<std::string_view, std::string_view>> names;
  for (const XMPNode& field : structure.children)
    FLX_CHECK(names.emplace(field.name, field.space).second, "Duplicate property in XMP");
}

// A structure with the field "rdf:value" stands for that value, which its other fields qualify.
void ReadStructure(const XMLElement& element, XMPNode& node) {
  AddFields(element, node);
  RefuseDuplicateFields(node);
  const XMPNode* const field = node.Find(s_rdf_namespace, "value");
  if (!field) return;
  // Moved out before its parts go into node, since assigning node.children destroys the list it
  // stood in. With a plain rdf:value of "5" and a field "unit", node ends as the text "5" with
  // has_qualifiers set, and the unit is gone.
  XMPNode value = std::move(node.children[field - node.children.data()]);
  node.form = value.form;
  node.has_qualifiers = true;
  node.text = std::move(value.text);
  node.language = std::move(value.language);
  node.children = std::move(value.children);
}

// What a property holds as its one child: an array, or the description of a structure.
void ReadResource(const XMLElement& element, XMPNode& node) {
  constexpr std::pair<std::string_view, Form> arrays[] = {
      {"Bag", Form::bag}, {"Seq", Form::sequence}, {"Alt", Form::alternatives}};
  for (const auto& [name, form] : arrays) {
    if (element.name.IsRDF(name)) node.form = form;
  }
  if (!node.IsArray()) return ReadStructure(element, node);
  FLX_CHECK(!element.HasText(), "Invalid RDF in XMP");
  for (const XMLElement& item : element.children) {
    FLX_CHECK(item.name.IsRDF("li"), "Invalid RDF in XMP");
    node.children.push_back(ReadProperty(item));
  }
}

XMPNode ReadProperty(const XMLElement& element) {
  XMPNode node = MakeNode(element.name);
  const auto is_field = [](const auto& attribute) { return IsFieldName(attribute.first); };
  // Comes first, because with parseType the children are the fields themselves, not one array or
  // description around them. Other kinds, such as "Literal", throw.
  if (const std::string* const type = element.FindAttribute(s_rdf_namespace, "parseType")) {
    FLX_CHECK(*type == "Resource", "Invalid RDF in XMP");
    ReadStructure(element, node);
  } else if (!element.children.empty()) {
    FLX_CHECK(element.children.size() == 1 && !element.HasText(), "Invalid RDF in XMP");
    ReadResource(element.children[0], node);
  } else if (const std::string* const address = element.FindAttribute(s_rdf_namespace, "resource")) {
    node.text = *address;
  } else if (std::any_of(element.attributes.begin(), element.attributes.end(), is_field)) {
    // The short form: no children, and the fields of the structure as attributes.
    ReadStructure(element, node);
  } else {
    node.text = element.text;
  }
  // Comes last, so that the property's own language replaces one that ReadStructure took from
  // rdf:value.
  if (const std::string* const language = element.FindAttribute(s_xml_namespace, "lang")) {
    node.language = *language;
    node.has_qualifiers = true;
  }
  return node;
}

// At any depth, since "x:xmpmeta" around it is optional.
const XMLElement* FindRDF(const XMLElement& element) {
  if (element.name.IsRDF("RDF")) return &element;
  for (const XMLElement& child : element.children) {
    if (const XMLElement* const found = FindRDF(child)) return found;
  }
  return nullptr;
}

}  // namespace

// Makes a tree of the elements, and tells the packet what else it sees.
class XMPPacket::Parser final : public XML::XMLParser {
public:
  Parser(Filters::Filter& text, XMPPacket& packet) : XMLParser(text), m_packet(packet) {}

  XMLElement ReadDocument() {
    // No element has this depth, so the parser stops at none.
    SetTargetDepth(-1);
    Advance();
    // The first entry is the document itself, around the root element. Moving it out leaves the
    // parser spent, so this can be called once.
    return std::move(m_open.front());
  }

private:
  void StartElement(const char* name, const char** attributes) override {
    XMLParser::StartElement(name, attributes);
    FLX_CHECK(GetDepth() <= s_max_depth, "The XMP packet is nested too deeply");
    XMLElement& element = m_open.emplace_back();
    element.name = SplitName(name);
    for (; *attributes; attributes += 2)
      element.attributes.emplace_back(SplitName(attributes[0]), attributes[1]);
  }

  void EndElement(const char* name) override {
    XMLParser::EndElement(name);
    // The parent is there even for the root element, because m_open starts with an entry for the
    // document.
    m_open[m_open.size() - 2].children.push_back(std::move(m_open.back()));
    m_open.pop_back();
  }

  // Appends, since a text can come in several pieces, for one when child elements split it.
  void CharacterData(std::string_view text) override { m_open.back().text += text; }

  void StartNamespace(const char* prefix, const char* uri) override {
    if (!uri) return;
    FLX_CHECK(std::string_view(uri).size() <= s_max_namespace_length, "The XMP packet is too large");
    CountName();
    // A namespace that is declared again keeps its first prefix, and that is what FindPrefix
    // answers. A default namespace gets an empty one.
    m_packet.m_prefixes.emplace(uri, prefix ? prefix : "");
  }

  void ProcessingInstruction(std::string_view target, std::string_view data) override {
    if (target != "xpacket") return;
    m_packet.m_has_wrapper = true;
    if (data.find("bytes") != data.npos || data.find("encoding") != data.npos)
      m_packet.m_has_deprecated_wrapper_attribute = true;
  }

  void StartDocumentType() override { FLX_CHECK(false, "XMP allows no document type declaration"); }

  void CountName() { FLX_CHECK(++m_name_count <= s_max_names, "The XMP packet is too large"); }

  XMLName SplitName(std::string_view name) {
    CountName();
    // The parser joins namespace and name with '@'. The last one separates them, since a namespace
    // may hold an '@' but an XML name can't: "a@b@title" gives "a@b" and "title".
    const std::size_t separator = name.rfind('@');
    if (separator == name.npos) return {{}, std::string(name)};
    // Only the namespace of XML itself needs no declaration.
    const auto declared = m_packet.m_prefixes.find(name.substr(0, separator));
    // A view of the map's key, not of the argument, which needn't outlast the call.
    return {declared != m_packet.m_prefixes.end() ? declared->first : s_xml_namespace,
            std::string(name.substr(separator + 1))};
  }

  XMPPacket& m_packet;
  // The document, and the elements that haven't ended.
  std::vector<XMLElement> m_open = std::vector<XMLElement>(1);
  std::size_t m_name_count = 0;
};

XMPPacket::XMPPacket(Filters::Filter& data) {
  std::string text = ToUtf8(ReadBytes(data));
  BlankZeroPadding(text);
  Filters::ExtBufInputFilter input({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  const XMLElement document = Parser(input, *this).ReadDocument();

  const XMLElement* const rdf = FindRDF(document);
  if (!rdf) return;
  for (const XMLElement& description : rdf->children) {
    FLX_CHECK(description.name.IsRDF("Description"), "Invalid RDF in XMP");
    AddFields(description, m_root);
  }
  // Waits for all descriptions, as they share m_root: a property given in two of them is a
  // duplicate too.
  RefuseDuplicateFields(m_root);
}

const std::string* XMPPacket::FindPrefix(std::string_view space) const {
  const auto found = m_prefixes.find(space);
  return found != m_prefixes.end() ? &found->second : nullptr;
}

bool XMPNode::IsAltText() const {
  // True for alternatives without items as well, so callers must be ready to find none.
  return form == Form::alternatives &&
         std::all_of(children.begin(), children.end(), [](const XMPNode& item) { return item.language; });
}

const XMPNode* XMPNode::Find(std::string_view field_space, std::string_view field_name) const {
  for (const XMPNode& field : children) {
    if (field.name == field_name && field.space == field_space) return &field;
  }
  return nullptr;
}

const std::vector<XMPNode>& XMPNode::GetItems() const {
  FLX_CHECK(IsArray(), "The XMP property is not an array");
  return children;
}

}  // namespace flx::PDF::PDFA
