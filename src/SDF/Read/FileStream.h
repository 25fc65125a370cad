#pragma once
#include <atomic>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "SDF/Stream.h"

namespace flx::Filters {
class FilterReader;
}

namespace flx::SDF {
class DocImpl;
class SecurityHandler;
enum class StreamEnding;

// The stream of a PDF file. Its encoded data lie in the document's input file, in its temporary file or in
// memory.
class FileStream final : public Stream {
public:
  // Data in the input file, from the offset on. The numbers are those in the object's header, which the data
  // are enciphered with.
  FileStream(std::unique_ptr<Dict> dict, std::uint64_t offset, std::uint32_t obj_num, std::uint16_t gen_num);
  ~FileStream() override;

  // Add a new stream to the document and return its indirect object. The filters encode; without any the
  // data are stored as they are.
  static Obj* CreateIndirectStream(DocImpl& doc, std::span<const std::uint8_t> bytes,
                                   std::unique_ptr<Filters::Filter> encoder);
  static Obj* CreateIndirectStream(DocImpl& doc, Filters::FilterReader& reader,
                                   std::unique_ptr<Filters::Filter> encoder);
  // Makes a new stream with the dictionary, or gives an existing one new data; then the document isn't
  // needed. Nothing changes unless all data could be encoded.
  static Obj* CreateIndirectHelper(DocImpl* doc, Filters::FilterReader& reader,
                                   std::unique_ptr<Filters::Filter> encoder, std::unique_ptr<Dict> dict,
                                   Obj* obj_to_update);

  // The indirect object that holds the stream: streams are never copied this way.
  Obj* Clone() const override;
  // Writes all but "endobj", enciphered for the save under way, and notes the new place in its record.
  void Write(Filters::FilterWriter& writer) const override;
  // The bytes that Write produces.
  std::uint64_t GetWrittenSize() const;

  bool IsNewStream() const override { return m_place != Place::input_file; }
  std::uint64_t GetRawStreamLength() const override;
  std::unique_ptr<Filters::Filter> GetRawStream(bool decrypt) const override;
  using Stream::GetDecodedStream;
  std::unique_ptr<Filters::Filter> GetDecodedStream(bool leave_last) const override;
  void SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filters::Filter> encoder) override;

  // The data have moved: a save wrote them to the file that the document reads from now on.
  void SetSaved(std::uint64_t offset, std::uint64_t length, std::uint32_t obj_num, std::uint16_t gen_num);

  // Takes the data out of the temporary file, if they are there.
  void MoveToMemory();

  // What follows the data in the input file, when /Length is taken at its word. Reads none of the data; new
  // streams are sound.
  StreamEnding GetEnding() const;

  // How many bytes of data begin at the reader's position, by a search for "endstream". Throws when there is
  // none within the limit.
  static std::uint64_t CalcStmLength(Filters::FilterReader& reader, std::uint64_t limit = UINT64_MAX);

private:
  enum class Place { input_file, temp_file, memory };
  struct StoredData;

  static StoredData Store(DocImpl& doc, Filters::FilterReader& reader,
                          std::unique_ptr<Filters::Filter> encoder);
  void SetData(DocImpl& doc, Filters::FilterReader& reader, std::unique_ptr<Filters::Filter> encoder);
  void SetFilters(const std::vector<std::string>& names);
  void SetLength(std::uint64_t length);

  std::unique_ptr<Filters::Filter> OpenSource() const;
  // What /Length says, if it says anything.
  std::optional<std::uint64_t> GetLengthEntry() const;
  std::uint64_t FindLength(Filters::Filter& source) const;
  std::uint64_t SearchLength(Filters::FilterReader& reader) const;
  // The cipher that a handler uses for this stream; null when the data are plain.
  SecurityHandler* FindCipher(SecurityHandler* handler) const;
  std::uint64_t MeasurePlainData() const;
  std::uint64_t MeasureWrittenData(SecurityHandler* handler) const;
  void WriteHead(Filters::FilterWriter& writer, std::uint64_t length) const;

  Place m_place = Place::input_file;
  // Of the first encoded byte.
  std::uint64_t m_offset;
  std::uint32_t m_obj_num;
  std::uint16_t m_gen_num;
  std::shared_ptr<const std::vector<std::uint8_t>> m_data;
  // Of the encoded data; -1 until somebody asks. Several readers may find it at once.
  mutable std::atomic<std::int64_t> m_length = -1;
};

// For data that may well have become a thousand times smaller, such as attachments. The reader must be able
// to take it all.
std::unique_ptr<Filters::Filter> DecodeCompactStream(const Obj& stream);

// One decoder over the input. The name is that of a filter, such as /FlateDecode. Parameters and stream may
// be null; inline images have no stream. One that repeats bytes throws when it delivers more than the limit.
std::unique_ptr<Filters::Filter> StreamCreateDecodeFilter(const Obj* name, const Obj* params,
                                                          std::unique_ptr<Filters::Filter> input,
                                                          const Obj* stream, std::uint64_t max_size);
// Whether it makes one for such a name.
bool HasStreamDecoder(std::string_view filter_name);
// Undoes the /Predictor of the parameters, if there is one.
std::unique_ptr<Filters::Filter> StreamCreatePredictorFilter(const Obj& params,
                                                             std::unique_ptr<Filters::Filter> input);

}  // namespace flx::SDF
