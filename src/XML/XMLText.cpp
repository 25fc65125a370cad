/*
 * Passes a file through Expat only to get its markup back in UTF-8, joined from the pieces that
 * the default handler receives. A file that Expat can't parse gives no text, while a failure in
 * the handler or a piece that is too long throws.
 */
#include "XML/XMLText.h"

#include <expat.h>

#include <memory>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "XML/ExpatCall.h"

namespace flx::XML {
namespace {

struct Markup {
  std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser;
  std::string text;
  std::exception_ptr failure;
  // Read since the last piece of text.
  std::size_t unfinished_size = 0;
};

// Without handlers of their own, all parts of the file come here unchanged.
void Append(void* data, const char* text, int length) {
  auto& markup = *static_cast<Markup*>(data);
  markup.unfinished_size = 0;
  RunInExpat(markup.parser.get(), markup.failure,
             [&] { markup.text.append(text, static_cast<std::size_t>(length)); });
}

}  // namespace

std::optional<std::string> ReadMarkup(Filters::Filter& file) {
  constexpr int block_size = 8192;

  Markup markup = {{XML_ParserCreate(nullptr), XML_ParserFree}, {}, {}, 0};
  XML_Parser parser = markup.parser.get();
  FLX_CHECK(parser, "XML parser create");
  XML_SetUserData(parser, &markup);
  // Unlike XML_SetDefaultHandlerExpand, this leaves references to internal entities as they are
  // written.
  XML_SetDefaultHandler(parser, Append);
  Filters::FilterReader reader(file);
  std::size_t size;
  do {
    void* const buffer = XML_GetBuffer(parser, block_size);
    FLX_CHECK(buffer, "could not allocate buffer to hold XML data");
    size = reader.Read({static_cast<std::uint8_t*>(buffer), block_size});
    CheckUnfinishedSize(markup.unfinished_size += size);
    const XML_Status status = XML_ParseBuffer(parser, static_cast<int>(size), size == 0);
    // A stored exception also stops Expat with an error, and must not pass for a damaged file.
    if (markup.failure) std::rethrow_exception(markup.failure);
    if (status == XML_STATUS_ERROR) return std::nullopt;
  } while (size > 0);
  // A member isn't moved by itself on return; the text would be copied.
  return std::move(markup.text);
}

}  // namespace flx::XML
