/*
 * Steps through XML elements and resolves markup compatibility before a client sees them. Where a
 * wrapper has to vanish, Advance() moves the target depth one level down and notes this in
 * m_wrappers, so that the children come out in the wrapper's place; when they run out, it moves
 * back up. ChildElements shifts the same target depth for clients, so the two must be undone in
 * nested order. Meanwhile the handlers track prefixes, collect text and enforce the limits.
 */
#include "XPS/XPSXMLParser.h"

#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "XPS/Namespaces.h"
#include "XPS/PackageAllowance.h"
#include "XPS/Values.h"

namespace flx::xps {
namespace {

constexpr int s_deepest_element = 1024;
// Far more than any part needs, and few enough to search.
constexpr std::size_t s_most_prefixes = 4096;
constexpr std::size_t s_most_names = 64;
constexpr std::size_t s_longest_text = 1'000'000;

XPSXMLParser::Namespace FindKind(std::string_view space) {
  using Parser = XPSXMLParser;
  if (space == xps_1_0.markup || space == open_xps.markup) return Parser::e_markup;
  if (space == xps_1_0.document_structure || space == open_xps.document_structure)
    return Parser::e_document_structure;
  if (space == xps_1_0.resource_key || space == open_xps.resource_key) return Parser::e_resource_key;
  if (space == s_content_types_namespace) return Parser::e_content_types;
  if (space == s_relationships_namespace) return Parser::e_relationships;
  if (space == s_core_properties_namespace) return Parser::e_core_properties;
  if (space == s_compatibility_namespace) return Parser::e_compatibility;
  return Parser::e_other;
}

}  // namespace

XPSXMLParser::XPSXMLParser(Filters::Filter& stream, std::string part_name, PackageAllowance* allowance)
    : XMLParser(stream, std::move(part_name)), mp_allowance(allowance) {}

bool XPSXMLParser::Advance() {
  for (;;) {
    if (!AdvanceBase()) {
      // The end of a level is passed on to the client only if no wrapper was entered for it.
      // Otherwise reading goes on with what follows the wrapper.
      if (!LeaveWrapper()) return false;
      continue;
    }
    const int depth = GetTargetDepth();
    // A new element at this depth means that earlier ones here or deeper have ended, and their
    // entries with them. An entry from depth 3 lasts through the children at depth 4 and goes with
    // the next element at depth 3.
    std::erase_if(m_process_content, [=](const ProcessContent& entry) { return entry.depth >= depth; });

    // Only direct children of an AlternateContent are branches. One that isn't selected is not
    // entered, so the loop moves on to its sibling.
    if (!m_wrappers.empty() && m_wrappers.back().depth == depth && m_wrappers.back().is_alternate_content) {
      if (SelectBranch()) Enter(false);
    } else if (IsElement(e_compatibility, "AlternateContent")) {
      Enter(true);
    } else {
      // Asked before the element's own ProcessContent is read, which thus applies to its
      // descendants but not to itself.
      const bool is_passed_through = IsPassedThrough();
      ReadProcessContent();
      if (!is_passed_through) return true;
      Enter(false);
    }
  }
}

bool XPSXMLParser::AdvanceBase() {
  try {
    if (!XMLParser::Advance()) return false;
  } catch (...) {
    m_is_broken = true;
    throw;
  }
  SplitName();
  return true;
}

void XPSXMLParser::Enter(bool is_alternate_content) {
  // The depth noted is that of the children: for a wrapper at depth 3 it is 4.
  const int depth = GetTargetDepth() + 1;
  m_wrappers.push_back({depth, is_alternate_content, false});
  SetTargetDepth(depth);
}

bool XPSXMLParser::LeaveWrapper() {
  // The depths differ while a client reads below the innermost wrapper. If that has depth 4 and
  // the client reads children at 5, their end is the client's and the wrapper stays.
  if (m_wrappers.empty() || m_wrappers.back().depth != GetTargetDepth()) return false;
  m_wrappers.pop_back();
  SetTargetDepth(GetTargetDepth() - 1);
  return true;
}

// For a child of an AlternateContent. An empty Choice leaves the choice to those after it.
bool XPSXMLParser::SelectBranch() {
  if (m_wrappers.back().is_branch_taken || IsEmptyElement()) return false;
  const bool is_selected = IsElement(e_compatibility, "Fallback") ||
                           (IsElement(e_compatibility, "Choice") && AreUnderstood(GetAttribute("Requires")));
  m_wrappers.back().is_branch_taken = is_selected;
  return is_selected;
}

bool XPSXMLParser::AreUnderstood(const char* prefixes) const {
  std::vector<std::string> names;
  if (prefixes) SplitOnSpaces(prefixes, names);
  // Without names, as when Requires is absent, the condition holds. A prefix that is unbound or
  // stands for an unknown namespace makes it fail, as do more than 64 names.
  return names.size() <= s_most_names &&
         std::all_of(names.begin(), names.end(), [&](const std::string& prefix) {
           const std::string* const space = FindNamespace(prefix);
           return space && FindKind(*space) != e_other;
         });
}

const std::string* XPSXMLParser::FindNamespace(std::string_view prefix) const {
  // Searched from the back, so that the innermost binding hides outer ones of the same prefix.
  const auto found = std::find_if(m_prefixes.rbegin(), m_prefixes.rend(),
                                  [=](const auto& binding) { return binding.first == prefix; });
  return found == m_prefixes.rend() ? nullptr : &found->second;
}

void XPSXMLParser::ReadProcessContent() {
  // An attribute gets a namespace only through a prefix, so the search is spared when none is
  // bound.
  if (m_prefixes.empty()) return;
  const char* const value = GetAttribute(s_compatibility_namespace, "ProcessContent");
  if (!value) return;
  std::vector<std::string> names;
  SplitOnSpaces(value, names);
  // The limit counts all entries in force. An attribute that would exceed it is ignored as a
  // whole: with 62 entries, three more names add nothing.
  if (names.size() + m_process_content.size() > s_most_names) return;
  for (const std::string& name : names) {
    const std::size_t colon = name.rfind(':');
    if (colon == std::string::npos) {
      m_process_content.push_back({GetTargetDepth(), name});
    } else if (const std::string* const space = FindNamespace(std::string_view(name).substr(0, colon))) {
      // Brought into the form of element names, the namespace, "@" and the local name. "p:*" ends
      // in the "@", which IsPassedThrough() compares as a beginning.
      const std::string local_name = name.substr(colon + 1);
      m_process_content.push_back({GetTargetDepth(), *space + "@" + (local_name == "*" ? "" : local_name)});
    }
  }
}

bool XPSXMLParser::IsPassedThrough() const {
  // Elements of known namespaces reach the client even if ProcessContent names them.
  if (m_process_content.empty() || m_namespace != e_other) return false;
  const std::string_view name = GetElementName();
  return std::any_of(m_process_content.begin(), m_process_content.end(), [=](const ProcessContent& entry) {
    return entry.name.back() == '@' ? name.substr(0, entry.name.size()) == entry.name : name == entry.name;
  });
}

void XPSXMLParser::SplitName() {
  const std::string_view name = GetElementName();
  // The last "@" separates, since a namespace may contain one but a local name can't.
  const std::size_t separator = name.rfind('@');
  const bool has_space = separator != std::string_view::npos;
  m_local_name = has_space ? name.substr(separator + 1) : name;
  const std::string_view space = has_space ? name.substr(0, separator) : std::string_view();
  // The kind is looked up only when the namespace changes. This holds from the start, as the
  // initial empty namespace goes with e_other.
  if (space == m_last_space) return;
  m_namespace = FindKind(space);
  m_last_space = space;
}

const char* XPSXMLParser::GetAttribute(std::string_view name) const {
  // Names and values alternate up to a null. The name asked for must not be empty, because its
  // first character is compared first.
  for (const char* const* attribute = GetAttributes(); *attribute; attribute += 2) {
    if (**attribute == name.front() && *attribute == name) return attribute[1];
  }
  return nullptr;
}

const char* XPSXMLParser::GetAttribute(std::string_view space, std::string_view name) const {
  for (const char* const* attribute = GetAttributes(); *attribute; attribute += 2) {
    if (**attribute != space.front()) continue;
    const std::string_view full_name = *attribute;
    // Compared piece by piece, which spares joining namespace and name for each lookup.
    if (full_name.size() == space.size() + 1 + name.size() && full_name[space.size()] == '@' &&
        full_name.substr(0, space.size()) == space && full_name.substr(space.size() + 1) == name)
      return attribute[1];
  }
  return nullptr;
}

const char* XPSXMLParser::GetKeyAttribute() const {
  const char* const key = GetAttribute(xps_1_0.resource_key, "Key");
  return key ? key : GetAttribute(open_xps.resource_key, "Key");
}

const char* XPSXMLParser::GetLanguageAttribute() const { return GetAttribute(s_xml_namespace, "lang"); }

std::string XPSXMLParser::ReadText() {
  std::string text;
  m_text = &text;
  // m_text points to a local string, so it must be cleared even when reading throws.
  const Common::ScopeExit stop([&] { m_text = nullptr; });
  for (ChildElements children(*this); children.Next();) {
  }
  constexpr const char* white_space = " \t\r\n";
  // In a text of white space alone nothing is found, and npos + 1 wraps to 0, which erases all of
  // it.
  text.erase(text.find_last_not_of(white_space) + 1);
  text.erase(0, text.find_first_not_of(white_space));
  return text;
}

void XPSXMLParser::StartElement(const char* name, const char** attributes) {
  FLX_CHECK(GetDepth() < s_deepest_element, "XML Parsing error");
  if (mp_allowance) {
    std::size_t text_size = 0;
    for (const char** attribute = attributes; *attribute; attribute += 2)
      text_size += std::strlen(attribute[1]);
    mp_allowance->SpendOnElement(text_size);
  }
  XMLParser::StartElement(name, attributes);
}

void XPSXMLParser::CharacterData(std::string_view text) {
  if (!m_text) return;
  if (m_text->size() + text.size() <= s_longest_text) {
    *m_text += text;
  } else {
    // The piece that doesn't fit is dropped whole, and clearing m_text drops those after it, so
    // the result is a beginning without gaps. The flag then stays set for later texts.
    m_text = nullptr;
    m_is_text_cut_off = true;
  }
}

void XPSXMLParser::StartNamespace(const char* prefix, const char* uri) {
  // A default namespace has no prefix and isn't kept. EndNamespace() skips it too, which keeps
  // additions and removals in balance.
  if (!prefix) return;
  FLX_CHECK(m_prefixes.size() < s_most_prefixes, "XML Parsing error");
  m_prefixes.emplace_back(prefix, uri ? uri : "");
}

void XPSXMLParser::EndNamespace(const char* prefix) {
  if (prefix) m_prefixes.pop_back();
}

// Packages may not have any, and entities could make a small part endless.
void XPSXMLParser::StartDocumentType() { FLX_CHECK(false, "XML Parsing error"); }

ChildElements::ChildElements(XPSXMLParser& reader)
    : m_reader(reader), m_outer_depth(reader.GetTargetDepth()), m_outer_wrappers(reader.m_wrappers.size()) {
  reader.SetTargetDepth(m_outer_depth + 1);
}

ChildElements::~ChildElements() {
  m_reader.SetTargetDepth(m_outer_depth);
  auto& wrappers = m_reader.m_wrappers;
  // A loop left early may have entered wrappers that it never left. If they stayed, a later end at
  // their depth would be taken for theirs.
  if (wrappers.size() > m_outer_wrappers) wrappers.erase(wrappers.begin() + m_outer_wrappers, wrappers.end());
}

}  // namespace flx::xps
