#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "XML/XMLParser.h"

namespace flx::xps {
class PackageAllowance;

// Reads the parts of a package. Its clients never see the wrappers of markup compatibility: in place of an
// AlternateContent comes what it selects, and in place of an unknown element named by ProcessContent its
// children. Read children through ChildElements.
class XPSXMLParser final : public XML::XMLParser {
public:
  enum Namespace {
    e_markup,  // of XPS 1.0 or OpenXPS, as the next two
    e_document_structure,
    e_resource_key,
    e_content_types,
    e_relationships,
    e_core_properties,
    e_compatibility,
    e_other  // also for names without a namespace
  };

  // The stream must outlive the parser, and so must the allowance of its package.
  XPSXMLParser(Filters::Filter& stream, std::string part_name, PackageAllowance* allowance = nullptr);

  bool Advance() override;
  // After an exception from Advance(), for good.
  bool IsBroken() const { return m_is_broken; }

  Namespace GetNamespace() const { return m_namespace; }
  std::string_view GetLocalName() const { return m_local_name; }
  bool IsElement(Namespace space, std::string_view local_name) const {
    return m_namespace == space && m_local_name == local_name;
  }

  // Null when the current element has no such attribute. Lasts until the next Advance().
  const char* GetAttribute(std::string_view name) const;
  const char* GetAttribute(std::string_view space, std::string_view name) const;
  const char* GetKeyAttribute() const;       // x:Key
  const char* GetLanguageAttribute() const;  // xml:lang

  // The text within the current element, up to a megabyte of it, without the white space around it.
  std::string ReadText();
  // Whether a text was longer than that.
  bool IsTextCutOff() const { return m_is_text_cut_off; }

protected:
  void StartElement(const char* name, const char** attributes) override;
  void CharacterData(std::string_view text) override;
  void StartNamespace(const char* prefix, const char* uri) override;
  void EndNamespace(const char* prefix) override;
  void StartDocumentType() override;

private:
  friend class ChildElements;

  // A level that was entered on the client's behalf.
  struct Wrapper {
    int depth;
    bool is_alternate_content;
    bool is_branch_taken;
  };
  // Elements that are passed through, in the element of this depth. Ends in "@" for a whole namespace.
  struct ProcessContent {
    int depth;
    std::string name;
  };

  void SplitName();
  bool AdvanceBase();
  bool LeaveWrapper();
  bool SelectBranch();
  bool AreUnderstood(const char* prefixes) const;
  const std::string* FindNamespace(std::string_view prefix) const;
  void ReadProcessContent();
  bool IsPassedThrough() const;
  void Enter(bool is_alternate_content);

  Namespace m_namespace = e_other;
  std::string_view m_local_name;
  std::string m_last_space;  // The namespace of the element before, which most share.
  std::vector<std::pair<std::string, std::string>> m_prefixes;
  std::vector<Wrapper> m_wrappers;
  std::vector<ProcessContent> m_process_content;
  std::string* m_text = nullptr;
  bool m_is_text_cut_off = false;
  bool m_is_broken = false;
  PackageAllowance* const mp_allowance;
};

// The children of the parser's current element:
//   for (ChildElements children(reader); children.Next();) ...
// However the reading ends, the parser is back at the element's own level afterwards, and the next Advance()
// leads to its next sibling.
class ChildElements {
public:
  explicit ChildElements(XPSXMLParser& reader);
  ChildElements(const ChildElements&) = delete;
  ChildElements& operator=(const ChildElements&) = delete;
  ~ChildElements();

  // The parser then stands on the next child; false when there are no more.
  bool Next() { return m_reader.Advance(); }

private:
  XPSXMLParser& m_reader;
  int m_outer_depth;
  std::size_t m_outer_wrappers;
};

}  // namespace flx::xps
