/*
 * Turns Expat's callbacks into a loop that the client drives. Advance() feeds blocks until a
 * handler suspends Expat, and the next call resumes it in the middle of the block. StartElement()
 * suspends at an element of the watched depth, EndElement() when the parent of that depth closes,
 * and m_level_ended tells Advance() which of them it was.
 */
#include "XML/XMLParser.h"

#include <expat.h>

#include <cstdint>
#include <cstring>
#include <utility>

#include "Common/Exception.h"
#include "XML/ExpatCall.h"

namespace flx::XML {

struct XMLParser::Handlers {
  template <class Action>
  static void Run(void* data, Action action) {
    auto& parser = *static_cast<XMLParser*>(data);
    parser.m_unfinished_size = 0;
    RunInExpat(parser.m_parser.get(), parser.m_failure, [&] { action(parser); });
  }

  static void Start(void* data, const char* name, const char** attributes) {
    Run(data, [=](XMLParser& parser) { parser.StartElement(name, attributes); });
  }
  static void End(void* data, const char* name) {
    Run(data, [=](XMLParser& parser) { parser.EndElement(name); });
  }
  static void Text(void* data, const char* text, int length) {
    Run(data, [=](XMLParser& parser) { parser.CharacterData({text, static_cast<std::size_t>(length)}); });
  }
  static void NamespaceStart(void* data, const char* prefix, const char* uri) {
    Run(data, [=](XMLParser& parser) { parser.StartNamespace(prefix, uri); });
  }
  static void NamespaceEnd(void* data, const char* prefix) {
    Run(data, [=](XMLParser& parser) { parser.EndNamespace(prefix); });
  }
  static void Instruction(void* data, const char* target, const char* text) {
    Run(data, [=](XMLParser& parser) { parser.ProcessingInstruction(target, text); });
  }
  static void DocumentType(void* data, const char*, const char*, const char*, int) {
    Run(data, [](XMLParser& parser) { parser.StartDocumentType(); });
  }
};

void XMLParser::ParserDeleter::operator()(XML_ParserStruct* parser) const { XML_ParserFree(parser); }

XMLParser::XMLParser(Filters::FilterReader* reader)
    : m_reader(reader), m_parser(XML_ParserCreateNS(nullptr, '@')) {
  FLX_CHECK(m_parser, "XML parser create");
  XML_SetUserData(m_parser.get(), this);
  XML_SetElementHandler(m_parser.get(), Handlers::Start, Handlers::End);
  XML_SetCharacterDataHandler(m_parser.get(), Handlers::Text);
  XML_SetNamespaceDeclHandler(m_parser.get(), Handlers::NamespaceStart, Handlers::NamespaceEnd);
  XML_SetProcessingInstructionHandler(m_parser.get(), Handlers::Instruction);
  XML_SetStartDoctypeDeclHandler(m_parser.get(), Handlers::DocumentType);
}

XMLParser::XMLParser(Filters::Filter& filter, std::string part_name) : XMLParser(nullptr) {
  // The delegated constructor got no reader. The pointer to the member stays right because a
  // parser can't be copied.
  m_own_reader = Filters::FilterReader(filter);
  m_reader = &m_own_reader;
  m_part_name = std::move(part_name);
}

XMLParser::~XMLParser() = default;

bool XMLParser::Advance() {
  constexpr int block_size = 4000;

  m_level_ended = false;
  m_elem_unread = false;
  // The end of an empty tag was already reported along with its start, so no further event would
  // end its level. If the client stopped at an empty element of depth 1 and raised the target to
  // 2, the answer is false at once, without parsing on into the next sibling. If the target wasn't
  // raised, parsing just goes on.
  if (std::exchange(m_elem_closed, false) && m_target_depth > m_elem_depth) {
    m_level_ended = true;
    return false;
  }

  XML_ParsingStatus state;
  XML_GetParsingStatus(m_parser.get(), &state);
  XML_Status status = XML_STATUS_OK;
  // The rest of the last block is still inside Expat, which gives out no new buffer while it is
  // suspended.
  if (state.parsing == XML_SUSPENDED) status = XML_ResumeParser(m_parser.get());
  for (;;) {
    if (m_failure) std::rethrow_exception(m_failure);
    if (status == XML_STATUS_ERROR) FLX_CHECK(false, "XML Parsing error");
    XML_GetParsingStatus(m_parser.get(), &state);
    // StartElement() left m_level_ended false, and EndElement() set it.
    if (state.parsing == XML_SUSPENDED) return !m_level_ended;
    // Calls after the end of the file come here again and read nothing.
    if (state.parsing == XML_FINISHED) {
      m_level_ended = true;
      return false;
    }
    void* buffer = XML_GetBuffer(m_parser.get(), block_size);
    FLX_CHECK(buffer, "could not allocate buffer to hold XML data");
    const std::size_t size = m_reader->Read({static_cast<std::uint8_t*>(buffer), block_size});
    CheckUnfinishedSize(m_unfinished_size += size);
    status = XML_ParseBuffer(m_parser.get(), static_cast<int>(size), size == 0);
  }
}

void XMLParser::StartElement(const char* name, const char** attributes) {
  // m_depth is still the depth of this element, 0 for the root. With a target of 1 the parser
  // stops at the root's children and passes over everything deeper.
  if (m_depth == m_target_depth) {
    KeepElement(name, attributes);
    m_elem_depth = m_depth;
    m_elem_unread = true;
    // XML_TRUE makes the stop one that can be resumed.
    XML_StopParser(m_parser.get(), XML_TRUE);
  }
  ++m_depth;
}

void XMLParser::EndElement(const char* /*name*/) {
  --m_depth;
  // Now m_depth is the depth of the element that closes. If Expat is already stopped at it, it was
  // an empty tag, and Advance() must hear of that later. Otherwise, with a target of 2, the end of
  // an element at depth 1 ends the level, while the end of one at depth 2 doesn't.
  if (m_elem_unread) {
    m_elem_closed = true;
  } else if (m_depth < m_target_depth) {
    m_level_ended = true;
    XML_StopParser(m_parser.get(), XML_TRUE);
  }
}

void XMLParser::CharacterData(std::string_view /*text*/) {}
void XMLParser::StartNamespace(const char* /*prefix*/, const char* /*uri*/) {}
void XMLParser::EndNamespace(const char* /*prefix*/) {}
void XMLParser::ProcessingInstruction(std::string_view /*target*/, std::string_view /*data*/) {}
void XMLParser::StartDocumentType() {}

// Expat may reuse its own copies as soon as the handler returns.
void XMLParser::KeepElement(const char* name, const char** attributes) {
  m_elem_texts.assign(name, std::strlen(name) + 1);
  m_elem_ends.clear();
  for (; *attributes; ++attributes) {
    // Offsets are kept at first, since the string may move while it grows. For an element a with
    // the attribute x="1" they are 2 and 4, counting the null after each text.
    m_elem_ends.push_back(m_elem_texts.size());
    m_elem_texts.append(*attributes, std::strlen(*attributes) + 1);
  }
  m_elem_name = m_elem_texts.c_str();
  m_elem_attrs.clear();
  for (const std::size_t end : m_elem_ends) m_elem_attrs.push_back(m_elem_name + end);
  m_elem_attrs.push_back(nullptr);
}

}  // namespace flx::XML
