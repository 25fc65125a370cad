#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "SDF/Read/MendingParser.h"

namespace flx::SDF {

// Finds the objects of a file without its table, token by token. Only what follows an object's header is
// parsed as an object, exactly as it will be when somebody loads it: one that can't be loaded must not hide
// an older copy. Changes nothing in the document.
class FileScan : public MendingParser {
public:
  static constexpr std::uint64_t s_not_found = ~std::uint64_t{0};
  struct FoundObj {
    // Of the object's header.
    std::uint64_t offset = s_not_found;
    std::uint32_t obj_num = 0;
    std::uint16_t gen_num = 0;
    bool is_obj_stream = false;
  };
  // A dictionary after "trailer", or that of a cross-reference stream.
  struct TrailerPlace {
    std::uint64_t dict_offset;
    // 0 when it is no stream.
    std::uint64_t data_offset;
    FoundObj obj;
  };

  explicit FileScan(DocImpl& doc);

  // From the present position to the end of the file, or of this section of it.
  void Scan(bool only_section = false);
  // The last copy of each object so far, by its number.
  const std::vector<FoundObj>& GetObjs() const { return m_objs; }
  static bool IsKnown(const FoundObj& obj) { return obj.offset != s_not_found; }
  const std::vector<TrailerPlace>& GetTrailers() const { return m_trailers; }

protected:
  // The body of this object comes next.
  virtual void BeginObj(const FoundObj&) {}
  // Null, as the objects aren't kept.
  OwnedValue MakeReference(std::uint32_t obj_num, double generation) override;

  std::uint64_t m_obj_num_limit = 0;

private:
  void ReadObj(FoundObj obj);
  // False when it is too damaged.
  bool RecordBody(const FoundObj& obj);
  void ReadStream(FoundObj obj, std::uint64_t dict_offset);
  void SkipStreamData(const Obj& dict);
  std::uint64_t FindStreamEnd(std::uint64_t start);
  void Record(const FoundObj& obj);

  std::unique_ptr<Filters::Filter> m_stream_owner;
  std::uint64_t m_file_size = 0;
  std::vector<FoundObj> m_objs;
  std::vector<TrailerPlace> m_trailers;
  // False once a search for the end of a stream met the end of the file.
  bool m_has_stream_end = true;
  // The same for that of an attached PDF file.
  bool m_has_attachment_end = true;
  // Bytes read in vain, because an object turned out to be damaged.
  std::uint64_t m_wasted_size = 0;
};

}  // namespace flx::SDF
