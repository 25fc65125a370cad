#pragma once
#include <exception>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Filters/FilterReader.h"

struct XML_ParserStruct;

namespace flx::XML {

// Walks the elements of an XML file. Advance() stops at each element at the depth that the client watches:
// raise that depth by one to read the children of the current element, and lower it when Advance() returned
// false.
//
// With namespaces a name is the namespace, "@" and the local name.
class XMLParser {
public:
  // The reader and the filter stay with the caller and must outlive the parser.
  explicit XMLParser(Filters::FilterReader* reader);
  // The name of the file within its package is for the client's use.
  explicit XMLParser(Filters::Filter& filter, std::string part_name = {});
  XMLParser(const XMLParser&) = delete;
  XMLParser& operator=(const XMLParser&) = delete;
  virtual ~XMLParser();

  // True at the next element of the watched depth; false when their parent or the file has ended. After an
  // exception the parser is of no more use.
  virtual bool Advance();

  // The current element. Its texts last until the next call of Advance().
  const char* GetElementName() const { return m_elem_name; }
  // Names and values in turn, ended by a null name.
  const char* const* GetAttributes() const { return m_elem_attrs.data(); }
  int GetElementDepth() const { return m_elem_depth; }
  // Whether the current element was written as an empty tag. Ask before the next call of Advance().
  bool IsEmptyElement() const { return m_elem_depth == m_depth; }

  // The number of open elements.
  int GetDepth() const { return m_depth; }
  int GetTargetDepth() const { return m_target_depth; }
  void SetTargetDepth(int depth) { m_target_depth = depth; }
  bool IsLevelEnded() const { return m_level_ended; }
  const std::string& GetPartName() const { return m_part_name; }

protected:
  // Called for everything in the file, while Advance() runs. What they throw comes out of Advance(). An
  // override of the first two calls the base first.
  virtual void StartElement(const char* name, const char** attributes);
  virtual void EndElement(const char* name);
  // A text may come in several pieces.
  virtual void CharacterData(std::string_view text);
  // The prefix is null for the default namespace.
  virtual void StartNamespace(const char* prefix, const char* uri);
  virtual void EndNamespace(const char* prefix);
  virtual void ProcessingInstruction(std::string_view target, std::string_view data);
  // Comes before any entity that it declares.
  virtual void StartDocumentType();

private:
  struct Handlers;
  struct ParserDeleter {
    void operator()(XML_ParserStruct* parser) const;
  };

  void KeepElement(const char* name, const char** attributes);

  Filters::FilterReader m_own_reader;
  Filters::FilterReader* m_reader;
  bool m_level_ended = false;
  int m_depth = 0;
  int m_elem_depth = 0;
  int m_target_depth = 0;
  const char* m_elem_name = nullptr;
  std::vector<const char*> m_elem_attrs{nullptr};
  // Holds the name and attributes, and where the text before each attribute ends.
  std::string m_elem_texts;
  std::vector<std::size_t> m_elem_ends;
  // The file stops at this element; the end of an empty one is reported before it does.
  bool m_elem_unread = false;
  bool m_elem_closed = false;
  std::string m_part_name;
  std::exception_ptr m_failure;
  // Read since the last event.
  std::size_t m_unfinished_size = 0;
  std::unique_ptr<XML_ParserStruct, ParserDeleter> m_parser;
};

}  // namespace flx::XML
