/*
 * Feeds a filter through Expat block by block and turns Expat's C callbacks into virtual calls.
 * Each handler finds its object through the user data pointer and runs the callback so that an
 * exception is stored rather than thrown. ParseImpl() throws it again once Expat has returned.
 */
#include "XML/XMLCallbackParser.h"

#include <expat.h>

#include <cstdint>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "XML/ExpatCall.h"

namespace flx::XML {

struct XMLCallbackParser::Handlers {
  template <class Action>
  static void Run(void* data, Action action) {
    auto& parser = *static_cast<XMLCallbackParser*>(data);
    // An event shows that Expat got on, so the count starts again with the next block.
    parser.m_unfinished_size = 0;
    RunInExpat(parser.m_parser.get(), parser.m_failure, [&] { action(parser); });
  }

  static void Start(void* data, const char* name, const char** attributes) {
    Run(data, [=](XMLCallbackParser& parser) { parser.StartElement(name, attributes); });
  }
  static void End(void* data, const char* name) {
    Run(data, [=](XMLCallbackParser& parser) { parser.EndElement(name); });
  }
  static void Text(void* data, const char* text, int length) {
    Run(data, [=](XMLCallbackParser& parser) {
      parser.CharacterData({text, static_cast<std::size_t>(length)});
    });
  }
  // Only internal entities have a value.
  static void Entity(void* data, const char* name, int, const char* value, int, const char*, const char*,
                     const char*, const char*) {
    if (value) Run(data, [=](XMLCallbackParser& parser) { parser.InternalEntity(name); });
  }
};

void XMLCallbackParser::ParserDeleter::operator()(XML_ParserStruct* parser) const { XML_ParserFree(parser); }

XMLCallbackParser::XMLCallbackParser(std::unique_ptr<Filters::Filter> source)
    : mp_source(std::move(source)), m_parser(XML_ParserCreate(nullptr)) {
  FLX_CHECK(m_parser, "XML parser create");
  XML_SetUserData(m_parser.get(), this);
  XML_SetElementHandler(m_parser.get(), Handlers::Start, Handlers::End);
  XML_SetCharacterDataHandler(m_parser.get(), Handlers::Text);
  XML_SetEntityDeclHandler(m_parser.get(), Handlers::Entity);
}

XMLCallbackParser::~XMLCallbackParser() = default;

void XMLCallbackParser::ParseImpl() {
  constexpr int block_size = 8192;

  Filters::FilterReader reader(*mp_source);
  std::size_t size;
  do {
    void* buffer = XML_GetBuffer(m_parser.get(), block_size);
    FLX_CHECK(buffer, "could not allocate buffer to hold XML data");
    size = reader.Read({static_cast<std::uint8_t*>(buffer), block_size});
    // This runs outside Expat, so an exception from it leaves ParseImpl() directly.
    BlockRead(size);
    // Without any event, 8192 full blocks make exactly 64 MiB and still pass; the next byte read
    // throws.
    CheckUnfinishedSize(m_unfinished_size += size);
    // The empty read at the end is passed on as the final block. Only then can Expat report
    // elements that were never closed.
    const XML_Status status = XML_ParseBuffer(m_parser.get(), static_cast<int>(size), size == 0);
    // Stopping the parser also gives an error status, so the stored exception must be looked at
    // first or its message would be lost.
    if (m_failure) std::rethrow_exception(m_failure);
    if (status == XML_STATUS_ERROR) FLX_CHECK(false, "XML Parsing error");
  } while (size > 0);
}

}  // namespace flx::XML
