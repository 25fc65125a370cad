/*
 * Holds the encoded data of a stream in the input file, the temporary file or memory, and reads,
 * decodes, replaces and writes them. New data run through Store first, and only then does SetData
 * switch place, offset, length and /Filter together. For reading, OpenSource opens the place,
 * GetRawStream narrows it to the stream's bytes and deciphers them, and GetDecodedStream puts one
 * decoder per filter on top. The length of data in the input file is settled on first use, from
 * /Length or by a search for the end. Write measures before it writes, since /Length stands ahead
 * of the data.
 */
#include "SDF/Read/FileStream.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/FlatePacking.h"
#include "Filters/CountFilter.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MappedFile.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/OutputLimit.h"
#include "SDF/DocImpl.h"
#include "SDF/Indirect.h"
#include "SDF/Read/DecodedSize.h"
#include "SDF/Read/ImageColors.h"
#include "SDF/Read/OverlapGuard.h"
#include "SDF/Read/StreamEnd.h"
#include "SDF/SaveRecord.h"
#include "SDF/Security/Protection.h"
#include "SDF/Security/StdSecurityHandler.h"
#include "SDF/TempFile.h"
#include "SDF/Values.h"

namespace flx::SDF {

using Filters::Filter;

namespace {

constexpr std::size_t s_max_filters = 64;
constexpr int s_usual_level = 6;
// In bytes. For a /Length below this, FindLength loads the block at the start of the data before
// it looks at their end.
constexpr std::uint64_t s_short_length = 4000;
constexpr std::string_view s_end_keyword = "\nendstream";

// Decoding may need other objects, whose streams may need this one again.
class NestingGuard {
public:
  NestingGuard() {
    // Tested before counting: when a constructor throws, the destructor doesn't run, so an
    // increment made earlier would never be taken back. Sixteen levels pass and the seventeenth
    // throws.
    FLX_CHECK(s_depth < 16, "Streams need each other to be decoded");
    ++s_depth;
  }
  ~NestingGuard() { --s_depth; }
  NestingGuard(const NestingGuard&) = delete;
  NestingGuard& operator=(const NestingGuard&) = delete;

private:
  // One counter for each thread, so that streams decoded side by side don't add up to a false
  // depth.
  static thread_local int s_depth;
};
thread_local int NestingGuard::s_depth = 0;

bool HasName(const Obj* obj, StdName name) {
  return obj && obj->IsName() && std::strcmp(obj->GetName(), StdNameTable::GetText(name)) == 0;
}

std::size_t CountFilters(const Obj* filters) {
  if (!filters) return 0;
  return filters->IsArray() ? filters->Size() : 1;
}

const Obj* GetFilterName(const Obj* filters, std::size_t index) {
  return filters->IsArray() ? filters->GetAt(index) : filters;
}

// The parameters of one filter. With a single filter some writers leave out the array in one place only.
const Obj* GetParams(const Obj* filters, const Obj* params, std::size_t index) {
  // A lone dictionary belongs to a lone filter, whether or not that filter stands in an array.
  // With two filters nothing tells which one it is for, so neither gets it.
  if (!params || !params->IsArray()) return CountFilters(filters) == 1 ? params : nullptr;
  return index < params->Size() ? params->GetAt(index) : nullptr;
}

// Reads the source to its end without copying: each round takes the size of the block at hand and
// consumes it. Afterwards the source is used up.
std::uint64_t CountBytes(Filter& source) {
  std::uint64_t total = 0;
  for (std::uint64_t size = source.Size(); size > 0; size = source.Size()) {
    total += size;
    source.Consume(size);
  }
  return total;
}

bool HasPredictor(const Obj* params) {
  if (!params) return false;
  if (params->IsDict()) return params->FindObj(e_Predictor);
  for (std::size_t i = 0; params->IsArray() && i < params->Size(); ++i)
    if (params->GetAt(i)->IsDict() && params->GetAt(i)->FindObj(e_Predictor)) return true;
  return false;
}

// Keeps the bytes as long as they are read: the stream may get new data or be saved meanwhile.
class DataFilter final : public Filters::ExtBufInputFilter {
public:
  // The base class is set up before m_data, so the bytes are looked up while the pointer still
  // holds them, and moving it afterwards does no harm.
  explicit DataFilter(std::shared_ptr<const std::vector<std::uint8_t>> data)
      : ExtBufInputFilter(*data), m_data(std::move(data)) {}

private:
  std::shared_ptr<const std::vector<std::uint8_t>> m_data;
};

// Null when there is no folder for temporary files, or no room: the memory may have some.
std::unique_ptr<Filter> OpenTempFile(DocImpl& doc) {
  if (!doc.GetTempFile().HasFolder()) return nullptr;
  try {
    return doc.GetTempFile().OpenStdFile();
  } catch (const Common::Exception&) {
    return nullptr;
  }
}

// Of the samples of an image, which may all be white. 0 for other streams.
std::uint64_t GetImageSize(const Obj& stream, std::uint64_t length) {
  const auto get = [&](StdName key, double otherwise) {
    const Obj* const value = stream.FindObj(key);
    return value && value->IsNumber() ? value->GetNumber() : otherwise;
  };
  const double width = get(e_Width, 0), height = get(e_Height, 0);
  if (!(width > 0 && height > 0)) return 0;
  const std::optional<ImageColors> colors = FindImageColors(stream);
  // Missing entries are taken at their largest, 16 bits and four components, as the result is an
  // upper limit and too small a one would cut off the image.
  const double bits = get(e_BitsPerComponent, 16) * (colors ? colors->component_count : 4);
  // The added byte covers rows that don't fill their last one. A page of 2480 by 3508 pixels with
  // one component of 1 bit gives (310 + 1) * 3508 = 1090988 bytes.
  const std::uint64_t size = Common::SaturatedInteger<std::uint64_t>((width * bits / 8 + 1) * height);
  constexpr std::uint64_t largest = std::uint64_t{2} << 30;
  // The sizes come from the file and may be absurd, so they count only up to 2 GiB, or up to what
  // the length allows at the highest ratio if that is more.
  return std::min(size, std::max(largest, GetDecodedSizeLimit(length, s_most_decoded_for_byte)));
}

// Data that are whole in memory are sooner packed at once, with the same result for readers. Empty when the
// encoder has to do it.
Filters::PackedBytes PackAtOnce(std::span<const std::uint8_t> bytes, const Filter* encoder) {
  const auto* const flate = dynamic_cast<const Filters::FlateEncode*>(encoder);
  // Only a single plain Flate encoder can be replaced this way. With another filter attached the
  // packed bytes would be just the first step of the encoding.
  if (!flate || flate->IsRaw() || flate->GetAttachedFilter()) return {};
  return Filters::PackFlate(bytes, flate->GetLevel() < 0 ? s_usual_level : flate->GetLevel());
}

OverlapGuard& GetOverlapGuard(const Obj& stream) { return stream.GetDoc()->GetImpl().GetOverlapGuard(); }

}  // namespace

FileStream::FileStream(std::unique_ptr<Dict> dict, std::uint64_t offset, std::uint32_t obj_num,
                       std::uint16_t gen_num)
    : Stream(std::move(dict)), m_offset(offset), m_obj_num(obj_num), m_gen_num(gen_num) {}

FileStream::~FileStream() = default;

// Gives the indirect object that holds the stream instead of a copy, so a "clone" shares the data
// and the dictionary. A stream that no indirect object holds can't be cloned.
Obj* FileStream::Clone() const {
  FLX_CHECK(GetOwner(), "Stm -> NULL doc");
  return GetOwner();
}

// --- New data

Obj* FileStream::CreateIndirectStream(DocImpl& doc, std::span<const std::uint8_t> bytes,
                                      std::unique_ptr<Filter> encoder) {
  const Filters::PackedBytes packed = PackAtOnce(bytes, encoder.get());
  // The source only refers to the bytes, so the packed ones have to live until the helper has
  // stored them.
  Filters::ExtBufInputFilter source(packed.data ? packed.View() : bytes);
  Filters::FilterReader reader(source);
  Obj* const stream = CreateIndirectStream(doc, reader, packed.data ? nullptr : std::move(encoder));
  // Has to come after the data: the helper got no encoder for packed bytes, and SetData then
  // erases /Filter.
  if (packed.data) stream->PutName(e_Filter, "FlateDecode");
  return stream;
}

Obj* FileStream::CreateIndirectStream(DocImpl& doc, Filters::FilterReader& reader,
                                      std::unique_ptr<Filter> encoder) {
  return CreateIndirectHelper(&doc, reader, std::move(encoder), std::make_unique<Dict>(), nullptr);
}

void FileStream::SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filter> encoder) {
  const Filters::PackedBytes packed = PackAtOnce(bytes, encoder.get());
  Filters::ExtBufInputFilter source(packed.data ? packed.View() : bytes);
  Filters::FilterReader reader(source);
  Obj* const holder = GetOwner() ? static_cast<Obj*>(GetOwner()) : this;
  CreateIndirectHelper(nullptr, reader, packed.data ? nullptr : std::move(encoder), nullptr, holder);
  // Set last for the same reason as in CreateIndirectStream: storing without an encoder removes
  // the entry.
  if (packed.data) PutName(e_Filter, "FlateDecode");
}

Obj* FileStream::CreateIndirectHelper(DocImpl* doc, Filters::FilterReader& reader,
                                      std::unique_ptr<Filter> encoder, std::unique_ptr<Dict> dict,
                                      Obj* obj_to_update) {
  // Two uses in one: with an object to update, its own document is used and the parameters doc and
  // dict are ignored; without one both are needed and a new stream is added.
  if (obj_to_update) {
    FLX_CHECK(obj_to_update->IsStream() && obj_to_update->IsIndirect (), "Wrong object type");
    Obj* const stm_obj = obj_to_update->GetDirect();
    FileStream* const fstm_obj = dynamic_cast<FileStream*>(stm_obj);
    FLX_CHECK(fstm_obj && stm_obj, "Wrong object type");
    fstm_obj->SetData(obj_to_update->GetDoc()->GetImpl(), reader, std::move(encoder));
    return obj_to_update;
  }
  auto stream = std::make_unique<FileStream>(std::move(dict), 0, 0, 0);
  // Has to be set before SetData, which takes Place::input_file as the sign that /DecodeParms
  // describes older data.
  stream->m_place = Place::memory;
  stream->SetData(*doc, reader, std::move(encoder));
  Obj* const added = doc->AddObj(stream.get());
  // Given up only after AddObj has returned. If that throws, the stream is still freed here.
  static_cast<void>(stream.release());
  return added;
}

// Where Store has put the encoded data. The bytes are set for Place::memory only, with offset 0;
// for the temporary file the offset is that of the first byte behind the keyword.
struct FileStream::StoredData {
  Place place;
  std::uint64_t offset;
  std::uint64_t length;
  std::shared_ptr<const std::vector<std::uint8_t>> bytes;
};

FileStream::StoredData FileStream::Store(DocImpl& doc, Filters::FilterReader& reader,
                                         std::unique_ptr<Filter> encoder) {
  // What is stored here isn't enciphered, so the data of a protected document are kept in memory
  // and don't reach the disk.
  const bool may_use_disk = doc.IsDiskCachingEnabled() && !IsProtected(doc);
  std::unique_ptr<Filter> new_store = may_use_disk ? OpenTempFile(doc) : nullptr;
  const bool on_disk = new_store != nullptr;
  if (!on_disk && !encoder) {
    auto bytes = std::make_shared<std::vector<std::uint8_t>>();
    reader.ReadAll(*bytes);
    bytes->shrink_to_fit();
    return {Place::memory, 0, bytes->size(), bytes};
  }
  if (!on_disk) new_store = std::make_unique<Filters::MemoryFilter>(1024, false);
  // Stays valid when new_store is moved below, since the filter chain then owns the same object
  // until this function returns.
  Filter& store = *new_store;
  Filters::FilterWriter store_writer(store);
  if (on_disk) {
    // New data go behind everything written before, so the offsets of other streams in the
    // temporary file remain right.
    store_writer.Seek(0, Filter::e_end);
    store_writer.WriteString("stream\r");
    // Without the flush the keyword could still wait in the writer, and the position taken next
    // would be too low.
    store_writer.Flush();
  }
  StoredData data{on_disk ? Place::temp_file : Place::memory, store.Tell(), 0, nullptr};

  // Data enter at the first encoder and leave at the last one attached, so the store has to hang
  // at the far end of the chain. Without encoders the store is the whole chain.
  Filter* last = encoder.get();
  while (last && last->GetAttachedFilter()) last = last->GetAttachedFilter();
  if (last)
    last->AttachFilter(std::move(new_store));
  else
    encoder = std::move(new_store);
  Filters::FilterWriter writer(*encoder);
  writer.WriteFilter(reader);
  // Encoders hold back bytes until they are told that the data end. The length can be taken only
  // after the whole chain is flushed.
  writer.FlushAll();
  data.length = store.Tell() - data.offset;
  if (on_disk) {
    store_writer.WriteString("\rendstream\r");
    store_writer.Flush();
  } else {
    const std::span<const std::uint8_t> bytes = static_cast<Filters::MemoryFilter&>(store).GetData();
    // Copied, because the memory filter goes away with the encoder chain at the end of this
    // function.
    data.bytes = std::make_shared<std::vector<std::uint8_t>>(bytes.begin(), bytes.end());
  }
  return data;
}

void FileStream::SetData(DocImpl& doc, Filters::FilterReader& reader, std::unique_ptr<Filter> encoder) {
  std::vector<std::string> filter_names;
  bool has_predictor = false;
  for (const Filter* filter = encoder.get(); filter; filter = filter->GetAttachedFilter()) {
    // To PDF a predictor isn't a filter but a parameter of one, which the caller sets.
    if (std::strcmp(filter->GetName(), "PNGPredictorEncode") == 0) {
      has_predictor = true;
      continue;
    }
    const std::string name = filter->GetDecodeName();
    // What a filter of another kind keeps for itself, such as one for memory, would be lost.
    FLX_CHECK(HasStreamDecoder(name), "No reader could decode the data of this filter: " + name);
    // The chain runs in the order of encoding, but /Filter lists the order of decoding, so each
    // name goes in front. Flate followed by ASCII85 becomes [ASCII85Decode FlateDecode].
    filter_names.insert(filter_names.begin(), name);
  }
  StoredData data = Store(doc, reader, std::move(encoder));

  // Everything is encoded: from here on the stream changes as a whole.
  const bool comes_from_file = m_place == Place::input_file;
  m_place = data.place;
  m_offset = data.offset;
  m_length = static_cast<std::int64_t>(data.length);
  m_data = std::move(data.bytes);
  RenewDataSerial();
  SetLength(data.length);
  SetFilters(filter_names);
  // It belonged to the old data.
  if (comes_from_file && !has_predictor && HasPredictor(FindObj(e_DecodeParms))) Erase(e_DecodeParms);
  SetModified(true);
}

void FileStream::SetFilters(const std::vector<std::string>& names) {
  // An entry left from older data would make readers decode bytes that aren't encoded.
  if (names.empty()) return Erase(e_Filter);
  if (names.size() == 1) {
    PutName(e_Filter, names[0]);
    return;
  }
  Obj* const filters = PutArray(e_Filter);
  for (const std::string& name : names) filters->PushBackName(name);
}

// A /Length that is a reference may serve other streams too, so it is replaced and not changed.
void FileStream::SetLength(std::uint64_t length) {
  const double number = static_cast<double>(length);
  // Nothing is loaded here: the document may be moving to another file.
  const Obj* const present = FindUnloaded(*this, e_Length);
  // Only a direct number with the right value is left alone; a reference, even to the right
  // number, is replaced.
  const bool is_right =
      present && !present->IsIndirect() && present->IsNumber() && present->GetNumber() == number;
  if (!is_right) PutNumber(e_Length, number);
}

// Called with the place of the data in a saved file. The object and generation number are kept as
// they were written there, because deciphering depends on them even if the object is numbered anew
// later. Readers opened earlier on data in memory still share the old bytes.
void FileStream::SetSaved(std::uint64_t offset, std::uint64_t length, std::uint32_t obj_num,
                          std::uint16_t gen_num) {
  m_place = Place::input_file;
  m_offset = offset;
  m_obj_num = obj_num;
  m_gen_num = gen_num;
  m_data = nullptr;
  m_length = static_cast<std::int64_t>(length);
  SetLength(length);
}

void FileStream::MoveToMemory() {
  if (m_place != Place::temp_file) return;
  auto bytes = std::make_shared<std::vector<std::uint8_t>>();
  const std::unique_ptr<Filter> source = GetRawStream(false);
  Filters::FilterReader reader(*source);
  reader.ReadAll(*bytes);
  // Checked before any member changes, so a short read leaves the stream pointing to the temporary
  // file.
  FLX_CHECK(bytes->size() == GetRawStreamLength(), "Unexpected end of stream");
  m_place = Place::memory;
  m_offset = 0;
  m_data = std::move(bytes);
}

// --- Reading

std::unique_ptr<Filter> FileStream::OpenSource() const {
  // Data in memory can be opened without a document, the other places can't. For those the source
  // is the whole file, and the caller has to seek and set the length.
  if (m_place == Place::memory) return std::make_unique<DataFilter>(m_data);
  DocImpl& doc = GetDoc()->GetImpl();
  if (m_place == Place::temp_file) return doc.GetTempFile().OpenMappedFile();
  std::unique_ptr<Filter> source = doc.CreateInputIterator();
  FLX_CHECK(source, "The document has no file to read from");
  return source;
}

std::uint64_t FileStream::GetRawStreamLength() const {
  // A negative length means that it isn't known yet; opening the raw stream finds it and stores
  // it.
  if (m_length < 0) GetRawStream(false);
  return static_cast<std::uint64_t>(m_length.load());
}

std::unique_ptr<Filter> FileStream::GetRawStream(bool decrypt) const {
  // The source holds exactly the stream's bytes and they aren't enciphered, so there is nothing to
  // seek, limit or decipher.
  if (m_place == Place::memory) return OpenSource();
  const SDFDoc* const d = GetDoc();
  FLX_CHECK(d, "Stm -> NULL doc");
  std::unique_ptr<Filter> source = OpenSource();
  // Has to happen before GetRawStreamLength is called below, which would otherwise come back here
  // without end.
  if (m_length < 0) m_length = static_cast<std::int64_t>(FindLength(*source));
  source->Seek(static_cast<std::int64_t>(m_offset), Filter::e_begin);
  source->SetStreamLength(GetRawStreamLength());
  // Only bytes from the input file can be enciphered. The handler is the one the file was opened
  // with, not the one for saving, and the numbers are those the object has in that file.
  const bool is_enciphered = decrypt && m_place == Place::input_file;
  SecurityHandler* const cipher = is_enciphered ? FindCipher(d->GetImpl().GetFileSecurityHandler()) : nullptr;
  return cipher ? cipher->CreateDecryptFilter(std::move(source), m_obj_num, m_gen_num) : std::move(source);
}

std::optional<std::uint64_t> FileStream::GetLengthEntry() const {
  // The number may be out of reach in a damaged file, or lie in the very stream that needs it.
  try {
    const Obj* const length = FindObj(e_Length);
    // A negative /Length counts as missing.
    if (length && length->IsNumber() && length->GetNumber() >= 0)
      return Common::SaturatedInteger<std::uint64_t>(length->GetNumber());
  } catch (const Common::Exception&) {
  }
  return std::nullopt;
}

std::uint64_t FileStream::FindLength(Filter& source) const {
  source.Seek(0, Filter::e_end);
  const std::uint64_t source_size = source.Tell();
  // An offset behind the end of the file leaves 0 bytes, where the plain difference would wrap to
  // a huge number.
  const std::uint64_t available = source_size > m_offset ? source_size - m_offset : 0;
  const std::optional<std::uint64_t> entry = GetLengthEntry();
  const bool fits = entry && *entry <= available;
  Filters::FilterReader reader(source);
  // Most streams are short: one block of the file then holds both their data and the keyword behind them.
  if (fits && *entry < s_short_length) {
    reader.Seek(static_cast<std::int64_t>(m_offset), Filter::e_begin);
    reader.Peek();
  }
  // The entry is taken at once when the end of the data is found where it says. Otherwise the
  // keyword is searched for from the start of the data.
  if (fits && IsEndOfData(reader, m_offset + *entry)) return *entry;
  try {
    const std::uint64_t length = SearchLength(reader);
    // The search wins when the entry is missing, too large for the file, 0, or reaches past the
    // end found: for 100 against 90 the result is 90. If the end found lies further on,
    // AreMoreData decides whether the bytes between belong to the data.
    if (!fits || *entry == 0 || length <= *entry) return length;
    return AreMoreData(reader, m_offset + *entry, m_offset + length) ? length : *entry;
  } catch (const Common::Exception&) {
    // A file that was cut off still holds the beginning of the data.
    if (!entry || *entry > GetOverlapGuard(*this).GetReadLimit()) throw;
    // With a /Length of 500 and 300 bytes left in the file, the stream gets 300.
    return std::min(*entry, available);
  }
}

std::uint64_t FileStream::SearchLength(Filters::FilterReader& reader) const {
  OverlapGuard& guard = GetOverlapGuard(*this);
  reader.Seek(static_cast<std::int64_t>(m_offset), Filter::e_begin);
  // Runs on leaving the function even if the search throws, so a search in vain is noted with the
  // range it read as well.
  const Common::ScopeExit note([&] { guard.Add(GetObjNum(), m_offset, reader.Tell()); });
  return CalcStmLength(reader, guard.GetReadLimit());
}

StreamEnding FileStream::GetEnding() const {
  if (IsNewStream()) return StreamEnding::sound;
  const std::optional<std::uint64_t> length = GetLengthEntry();
  const std::unique_ptr<Filter> source = OpenSource();
  Filters::FilterReader reader(*source);
  const std::uint64_t file_size = reader.TotalFilterSize();
  // The offset is compared first, as the subtraction behind it would wrap for one beyond the end
  // of the file.
  if (!length || m_offset > file_size || *length > file_size - m_offset) return StreamEnding::no_line_end;
  return ReadStreamEnding(reader, m_offset + *length);
}

std::uint64_t FileStream::CalcStmLength(Filters::FilterReader& reader, std::uint64_t limit) {
  const std::optional<std::uint64_t> length = FindDataLength(reader, limit);
  FLX_CHECK_WITH_TEXT(Common::Exception, length, "byte != EOF", "Unexpected end of stream");
  return *length;
}

// Finds what enciphers this stream under the given handler; null means that its data are plain.
// The order matters: cross-reference streams are plain, then a Crypt filter of the stream's own
// decides, then the rule for attachments, then the one for metadata, and only then the handler
// itself. Reading passes the handler of the file, writing the one for saving.
SecurityHandler* FileStream::FindCipher(SecurityHandler* handler) const {
  if (!handler || HasName(FindObj(e_Type), e_XRef)) return nullptr;
  const auto* const std_handler = dynamic_cast<const StdSecurityHandler*>(handler);
  const Obj* const filters = FindObj(e_Filter);
  for (std::size_t i = 0; i < CountFilters(filters); ++i) {
    if (!HasName(GetFilterName(filters, i), e_Crypt)) continue;
    const Obj* const params = GetParams(filters, FindObj(e_DecodeParms), i);
    const Obj* const name = params && params->IsDict() ? params->FindObj(e_Name) : nullptr;
    // A Crypt filter without a name stands for Identity, which leaves the data as they are.
    if (!name || HasName(name, e_Identity)) return nullptr;
    return std_handler && name->IsName() ? std_handler->FindCryptHandler(name->GetName()) : handler;
  }
  if (std_handler && !std_handler->GetAttachmentFilter().empty() && IsNamed(FindObj(e_Type), "EmbeddedFile"))
    return std_handler->FindCryptHandler(std_handler->GetAttachmentFilter());
  const bool is_plain =
      std_handler && std_handler->LeavesMetadataPlain() && HasName(FindObj(e_Type), e_Metadata);
  return is_plain ? nullptr : handler;
}

// --- Writing

// The standard ciphers keep the length or work in blocks of 16 bytes, each needing only the one before. So
// the end of the data tells how long they become.
std::uint64_t FileStream::MeasurePlainData() const {
  const std::uint64_t length = GetRawStreamLength();
  const SDFDoc* const doc = GetDoc();
  if (m_place != Place::input_file || !doc) return length;
  SecurityHandler* const handler = doc->GetImpl().GetFileSecurityHandler();
  SecurityHandler* const cipher = FindCipher(handler);
  if (!cipher) return length;
  // Nothing is known about the ciphers of other handlers, so all the data are deciphered and
  // counted.
  if (!dynamic_cast<StdSecurityHandler*>(handler)) return CountBytes(*GetRawStream(true));
  // Leaves at least the last two whole blocks: one to decipher the other, whose padding tells the
  // length. For 96 bytes, 64 are skipped and 32 deciphered; their first block yields no output,
  // just as the first block of the whole data wouldn't, so the sum is right.
  const std::uint64_t skipped = length < 48 ? 0 : (length / 16 - 2) * 16;
  std::unique_ptr<Filter> source = OpenSource();
  source->Seek(static_cast<std::int64_t>(m_offset + skipped), Filter::e_begin);
  source->SetStreamLength(length - skipped);
  return skipped + CountBytes(*cipher->CreateDecryptFilter(std::move(source), m_obj_num, m_gen_num));
}

std::uint64_t FileStream::MeasureWrittenData(SecurityHandler* handler) const {
  const std::uint64_t length = MeasurePlainData();
  SecurityHandler* const cipher = FindCipher(handler);
  if (!cipher) return length;
  if (!dynamic_cast<StdSecurityHandler*>(handler))
    return CountBytes(*cipher->CreateEncryptFilter(GetRawStream(true), GetObjNum(), GetGenNum()));
  // The cipher's output depends in size only on the length, so a few zero bytes stand in for the
  // data. Of 100 bytes, 96 are counted as they are and 4 enciphered: a block cipher makes 32 of
  // them, start block and padding included, 128 in all, and a stream cipher 4, which gives 100.
  const std::vector<std::uint8_t> rest(length % 16);
  auto source = std::make_unique<Filters::ExtBufInputFilter>(rest);
  return length - rest.size() +
         CountBytes(*cipher->CreateEncryptFilter(std::move(source), GetObjNum(), GetGenNum()));
}

void FileStream::WriteHead(Filters::FilterWriter& writer, std::uint64_t length) const {
  // Writes the measured length instead of the present entry, as enciphering can change the size.
  GetDict().WriteWith(writer, e_Length, Number(static_cast<double>(length)));
  writer.WriteString("\rstream\n");
}

// Has to add up the same parts as Write: the head with the same /Length, the data and the keyword.
// The data are measured, not written, so the counter sees only the rest.
std::uint64_t FileStream::GetWrittenSize() const {
  const SDFDoc* const doc = GetDoc();
  const std::uint64_t length = MeasureWrittenData(doc ? doc->GetImpl().GetSecurityHandler() : nullptr);
  Filters::CountFilter counter;
  Filters::FilterWriter writer(counter);
  WriteHead(writer, length);
  writer.WriteString(s_end_keyword);
  return writer.Count() + length;
}

void FileStream::Write(Filters::FilterWriter& writer) const {
  const SDFDoc* const doc = GetDoc();
  SecurityHandler* const handler = doc ? doc->GetImpl().GetSecurityHandler() : nullptr;
  // Has to come before the head, which holds the number. Measuring opens sources of its own and
  // doesn't use up the one read below.
  const std::uint64_t length = MeasureWrittenData(handler);
  WriteHead(writer, length);
  const std::uint64_t offset = writer.Tell();

  // Deciphered with the handler of the file and enciphered again with the present one, under the
  // present object number. The filters of the stream stay untouched, so nothing is decoded or
  // packed anew.
  std::unique_ptr<Filter> source = GetRawStream(true);
  if (SecurityHandler* const cipher = FindCipher(handler))
    source = cipher->CreateEncryptFilter(std::move(source), GetObjNum(), GetGenNum());
  Filters::FilterReader reader(*source);
  writer.WriteFilter(reader);
  // The head is already out with the measured length, so a source that yields more or fewer bytes
  // must stop the writing.
  FLX_CHECK(writer.Tell() - offset == length, "Unexpected end of stream");
  writer.WriteString(s_end_keyword);

  // The record gets the range of the data alone, without head and keyword.
  if (SaveRecord* const record = doc ? doc->GetImpl().GetSaveRecord() : nullptr)
    record->AddStream(offset, length, GetObjNum(), GetGenNum());
}

// --- Decoding

std::unique_ptr<Filter> FileStream::GetDecodedStream(bool leave_last) const {
  const NestingGuard guard;
  std::unique_ptr<Filter> chain = GetRawStream(true);
  const Obj* const filters = FindObj(e_Filter);
  const Obj* const params = FindObj(e_DecodeParms);
  std::size_t count = CountFilters(filters);
  FLX_CHECK(count <= s_max_filters, "Unknown filter");
  // The caller gets the input of the last filter: for [ASCII85Decode DCTDecode] that is the JPEG
  // data.
  if (leave_last && count > 0) --count;
  const std::uint64_t length = GetRawStreamLength();
  // Most streams can't get anywhere near their limit.
  const bool is_short = count == 1 && length <= s_always_decoded / s_most_decoded_for_byte;
  // One filter makes at most 2800 bytes of one, so up to 8987 bytes can't exceed the 25165824 that
  // are always allowed and need no limit. For 10000 bytes the limit is 25165824 + 30 * 10000 =
  // 25465824.
  const std::uint64_t max_size = is_short ? UINT64_MAX : GetDecodedSizeLimit(length);
  for (std::size_t i = 0; i < count; ++i)
    chain = StreamCreateDecodeFilter(GetFilterName(filters, i), GetParams(filters, params, i),
                                     std::move(chain), this, max_size);
  // Only the last filter delivers the samples of an image, so only its limit may rise to their
  // size; those before it keep the usual one. With leave_last the end of the chain isn't the
  // samples, and nothing is raised.
  if (auto* const limit = leave_last ? nullptr : dynamic_cast<Filters::OutputLimit*>(chain.get()))
    limit->SetMaxSize(std::max(max_size, GetImageSize(*this, length)));
  return chain;
}

// For streams that may rightly unfold further than usual. The chain is built with the usual
// limits, then each OutputLimit in it is raised to 2800 bytes for each raw byte, beyond the amount
// that is always allowed.
std::unique_ptr<Filter> DecodeCompactStream(const Obj& stream) {
  std::unique_ptr<Filter> chain = stream.GetDecodedStream();
  const std::uint64_t max_size = GetDecodedSizeLimit(stream.GetRawStreamLength(), s_most_decoded_for_byte);
  for (Filter* filter = chain.get(); filter; filter = filter->GetAttachedFilter())
    if (auto* const limit = dynamic_cast<Filters::OutputLimit*>(filter)) limit->SetMaxSize(max_size);
  return chain;
}

// --- For documents

Obj* SDFDoc::CreateIndirectStream(std::span<const std::uint8_t> data,
                                  std::unique_ptr<Filters::Filter> encoders) {
  return FileStream::CreateIndirectStream(*mp_doc, data, std::move(encoders));
}

}  // namespace flx::SDF
