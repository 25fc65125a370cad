/*
 * Works out from the first bytes of a download which handler fits it, and later feeds a PDF
 * handler the file's hint streams. CreateHandler tells a package from a PDF file, and passes the
 * first object of a PDF file to Init, which decides whether it is linearized. ReadHintStreams
 * visits the places that Init stored, so it must come second. Both share the position of one input
 * stream, and therefore seek before they parse.
 */
#include "PDF/Download/LinearParser.h"

#include <algorithm>
#include <atomic>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Download/LinearDownloader.h"
#include "PDF/Download/PDFLinearHandler.h"
#include "SDF/Read/FileStream.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/SecurityHandler.h"
#include "SDF/Values.h"

namespace flx::PDF::Download {

using Filters::Filter;
using SDF::Obj;

namespace {

constexpr const char* s_bad_stream = "Bad hint stream";
// Limits the output of a decoder, and also the decoded data of both hint streams together.
constexpr std::size_t s_max_hint_bytes = 64 << 20;
constexpr std::size_t s_max_filters = 8;

std::atomic<PackageHandlerFactory> s_package_factory = nullptr;

// Applies the filters in the order of the array: with [/ASCIIHexDecode /FlateDecode] the first
// wraps the source and the second wraps the first. Without a Filter entry the count is 0 and the
// source comes back as it was.
std::unique_ptr<Filter> AddDecoders(std::unique_ptr<Filter> chain, const Obj& dict) {
  SDF::CheckStructureFilters(dict);
  const Obj* const filters = dict.FindObj(SDF::e_Filter);
  const Obj* const params = dict.FindObj(SDF::e_DecodeParms);
  const std::size_t count = !filters ? 0 : filters->IsArray() ? filters->Size() : 1;
  FLX_CHECK(count <= s_max_filters, s_bad_stream);
  for (std::size_t i = 0; i < count; ++i) {
    const auto pick = [&](const Obj* obj) { return obj && obj->IsArray() ? obj->GetAt(i) : obj; };
    chain = SDF::StreamCreateDecodeFilter(pick(filters), pick(params), std::move(chain), nullptr,
                                          s_max_hint_bytes);
  }
  return chain;
}

// The check includes what data held before, so a second hint stream gets only what the first left
// of the limit.
void AppendAll(Filter& source, std::vector<std::uint8_t>& data) {
  while (const std::uint64_t size = source.Size()) {
    FLX_CHECK(data.size() + size <= s_max_hint_bytes, s_bad_stream);
    data.insert(data.end(), source.Begin(), source.Begin() + size);
    source.Consume(size);
  }
}

}  // namespace

void SetPackageHandlerFactory(PackageHandlerFactory factory) { s_package_factory = factory; }

// There is no document to resolve a reference in. A dictionary with an entry like /Length 12 0 R
// therefore throws, and the file counts as not linearized.
bool LinearParser::ContainerOperator(std::string_view keyword) {
  if (keyword == "R") FLX_CHECK(false, "Cannot process indirect references.");
  return false;
}

bool LinearParser::StartsWith(std::string_view text) {
  std::vector<std::uint8_t> start(text.size());
  m_stream.Seek(0, Filter::e_begin);
  m_stream.Read(start);
  return std::ranges::equal(start, text);
}

bool LinearParser::ReadUpTo(std::string_view keyword) {
  ClearStack();
  while (GetObj()) {
  }
  return GetToken() == keyword;
}

// For "12 0 obj" the stack holds 12 and 0, which become obj_num and gen_num. More or fewer objects
// before the keyword give none.
std::optional<LinearParser::ObjectId> LinearParser::ReadObjectHeader() {
  if (!ReadUpTo("obj") || GetStackSize() != 2) return std::nullopt;
  return ObjectId{Common::SaturatedInteger<std::uint32_t>(GetStackAt(0)->GetNumber()),
                  Common::SaturatedInteger<std::uint16_t>(GetStackAt(1)->GetNumber())};
}

std::unique_ptr<LinearHandler> LinearParser::CreateHandler(std::uint64_t file_length) {
  const bool is_package = StartsWith("PK\3\4");
  if (const PackageHandlerFactory factory = s_package_factory; is_package && factory)
    return factory(m_downloader);
  // A package may well hold a PDF file near its start.
  if (is_package) RefuseHeader();

  auto handler = std::make_unique<PDFLinearHandler>(m_downloader);
  try {
    m_stream.Seek(0, Filter::e_begin);
    SkipHeader();
  } catch (const Common::Exception&) {
    // With a damaged version it is repaired like a file on disk. What is no PDF at all isn't downloaded.
    if (StartsWith("%PDF")) return handler;
    throw;
  }
  // With bytes before the header, all offsets in the file are off.
  if (m_stream.Tell() > std::string_view("%PDF-1.7").size()) return handler;
  try {
    if (ReadObjectHeader() && ReadUpTo("endobj") && GetStackSize() > 0)
      handler->Init(*TakeStack(), file_length);
  } catch (const Common::Exception&) {
    // A halted download throws here too, but says nothing about the layout, so it must reach the
    // caller. Mere damage leaves the handler not linearized.
    if (m_downloader.GetContext().IsHalted()) throw;
  }
  return handler;
}

void LinearParser::ReadHintStreams(PDFLinearHandler& handler, SDF::SecurityHandler* security) {
  if (!handler.IsLinearized()) return;
  try {
    std::vector<std::uint8_t> data;
    const std::vector<ByteRange>& places = handler.GetParams().hint_streams;
    // The tables are read from both streams joined: if the first decodes to 5000 bytes, the second
    // begins at offset 5000. So the primary stream must be read first, and only its dictionary is
    // kept.
    const SDF::OwnedValue dict = GetHintStream(places[0].offset, security, data);
    if (places.size() > 1) GetHintStream(places[1].offset, security, data);
    handler.ReadHintTables(*dict, data);
  } catch (const Common::Exception&) {
    handler.Invalidate();
    if (m_downloader.GetContext().IsHalted()) throw;
  }
}

SDF::OwnedValue LinearParser::GetHintStream(std::uint64_t offset, SDF::SecurityHandler* security,
                                            std::vector<std::uint8_t>& data) {
  m_stream.Seek(static_cast<std::int64_t>(offset), Filter::e_begin);
  const std::optional<ObjectId> id = ReadObjectHeader();
  FLX_CHECK(id && ReadUpTo("stream"), s_bad_stream);
  SkipStreamEOL();
  FLX_CHECK(m_operand_stack.size() == 1, "Stream expects a dictionary as an argument");
  SDF::OwnedValue dict = TakeStack();
  FLX_CHECK(dict && dict->IsDict(), "Stream expects a dictionary as an argument");

  const std::uint64_t start = m_stream.Tell();
  const auto length =
      Common::SaturatedInteger<std::uint64_t>(SDF::AsNumber(dict->FindObj(SDF::e_Length)).value_or(0));
  // Compares with what is left after start, so that no sum can overflow: in a file of 10000 bytes
  // with start at 600, a length of up to 9400 passes. A missing Length counts as 0.
  FLX_CHECK(length <= m_downloader.GetContext().GetStore().GetLength() - start, s_bad_stream);
  std::unique_ptr<Filter> source = m_downloader.CreateInputIterator();
  source->Seek(static_cast<std::int64_t>(start), Filter::e_begin);
  source->SetStreamLength(length);
  // Encryption was applied after the filters when the file was written, so it has to be undone
  // before them.
  if (security) source = security->CreateDecryptFilter(std::move(source), id->obj_num, id->gen_num);
  AppendAll(*AddDecoders(std::move(source), *dict), data);
  return dict;
}

}  // namespace flx::PDF::Download
