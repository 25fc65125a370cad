#pragma once
#include <atomic>
#include <cstdint>
#include <vector>

#include "SDF/Stream.h"

namespace flx::Filters {
class FilterReader;
}

namespace flx::SDF {
class DocImpl;
class SecurityHandler;

// The stream of a PDF file. Its encoded data lie in the document's input file, in its temporary file or in
// memory.
class FileStream final : public Stream {
public:
  // Data in the input file, from the offset on. The length is that of /Length, or found when needed.
  FileStream(std::unique_ptr<Dict> dict, std::uint64_t offset);
  ~FileStream() override;

  // Add a new stream to the document. The filters encode; without any the data are stored as they are.
  static Obj* CreateIndirectStream(DocImpl& doc, std::span<const std::uint8_t> bytes,
                                   std::unique_ptr<Filters::Filter> encoder);
  static Obj* CreateIndirectStream(DocImpl& doc, Filters::FilterReader& reader,
                                   std::unique_ptr<Filters::Filter> encoder);
  // The same with a dictionary made before; without an encoder its /Filter goes.
  static Obj* CreateIndirectStream(DocImpl& doc, Filters::FilterReader& reader,
                                   std::unique_ptr<Filters::Filter> encoder, std::unique_ptr<Dict> dict);

  // The indirect object that holds the stream: streams are never copied this way.
  Obj* Clone() const override;
  // Writes all but "endobj" and notes the new place in the save's record.
  void Write(Filters::FilterWriter& writer) const override;
  // The bytes that Write produces.
  std::uint64_t GetWrittenSize() const;

  bool IsNewStream() const override { return m_is_new; }
  std::uint64_t GetRawStreamLength() const override;
  std::unique_ptr<Filters::Filter> GetRawStream(bool decrypt) const override;
  using Stream::GetDecodedStream;
  std::unique_ptr<Filters::Filter> GetDecodedStream(bool leave_last) const override;
  void SetStreamData(std::span<const std::uint8_t> bytes, std::unique_ptr<Filters::Filter> encoder) override;

  // The data have moved: a save wrote them to the file that the document reads from now on.
  void SetSaved(std::uint64_t offset, std::uint64_t length, std::uint32_t obj_num, std::uint16_t gen_num);

private:
  struct NewData;
  void SetNewData(NewData data);
  // Looks for "endstream" from the reader's position, where the data start.
  static std::uint64_t CalcStmLength(Filters::FilterReader& reader);
  std::uint64_t WriteStream(Filters::FilterWriter& writer, bool write_data) const;

  std::uint64_t m_offset;
  // What the data were last enciphered with; 0 for those of the stream's own object.
  std::uint32_t m_obj_num = 0;
  std::uint16_t m_gen_num = 0;
  bool m_is_new = false;
  bool m_in_memory = false;
  // Found by looking for "endstream" when /Length was missing or wrong.
  mutable std::atomic<std::int64_t> m_found_length = -1;
  std::vector<std::uint8_t> m_data;
};

// One decoder over the input. The name is that of a filter, such as /FlateDecode. Parameters and stream may
// be null; inline images have no stream.
std::unique_ptr<Filters::Filter> StreamCreateDecodeFilter(const Obj* name, const Obj* params,
                                                          std::unique_ptr<Filters::Filter> input,
                                                          const Obj* stream);
// Undoes the /Predictor of the parameters, if there is one.
std::unique_ptr<Filters::Filter> StreamCreatePredictorFilter(const Obj& params,
                                                             std::unique_ptr<Filters::Filter> input);

}  // namespace flx::SDF
