#pragma once
#include <cstddef>
#include <exception>
#include <memory>
#include <string_view>

struct XML_ParserStruct;

namespace flx::Filters {
class Filter;
}

namespace flx::XML {

// Reports everything in an XML file as it comes, faster than XMLParser: names are as they are written, with
// their prefixes, and nothing is kept. What the callbacks throw comes out of ParseImpl().
class XMLCallbackParser {
public:
  explicit XMLCallbackParser(std::unique_ptr<Filters::Filter> source);
  XMLCallbackParser(const XMLCallbackParser&) = delete;
  XMLCallbackParser& operator=(const XMLCallbackParser&) = delete;
  virtual ~XMLCallbackParser();

  // Reads the whole file. Call it once.
  void ParseImpl();

protected:
  // Names and values in turn, ended by a null name. All texts last only for the call.
  virtual void StartElement(const char* name, const char* const* attributes) = 0;
  virtual void EndElement(const char* name) = 0;
  // A text may come in several pieces.
  virtual void CharacterData(std::string_view text) = 0;
  // The file declares a text that its own references can repeat without limit.
  virtual void InternalEntity(const char* /*name*/) {}
  // Comes before the contents of each block.
  virtual void BlockRead(std::size_t /*size*/) {}

private:
  struct Handlers;
  struct ParserDeleter {
    void operator()(XML_ParserStruct* parser) const;
  };

  std::unique_ptr<Filters::Filter> mp_source;
  std::unique_ptr<XML_ParserStruct, ParserDeleter> m_parser;
  std::exception_ptr m_failure;
  // Read since the last event.
  std::size_t m_unfinished_size = 0;
};

}  // namespace flx::XML
