#pragma once
#include <cstdint>
#include <vector>

namespace flx::SDF {
class FileStream;
class Indirect;

// What a save will change in the document. The writers add to it and change nothing themselves; Apply comes
// after everything is flushed and the document reads from the new file. A failed save drops the record, and
// the document stays as it was.
class SaveRecord {
public:
  // A written object. The fields are those of its cross-reference entry: type, offset or object stream, and
  // generation or index.
  void AddObj(Indirect* obj, std::uint8_t type, std::uint64_t offset, std::uint32_t generation);
  // The data of a written stream. The numbers are those that they were enciphered with.
  void AddStream(FileStream* stream, std::uint64_t data_offset, std::uint64_t length, std::uint32_t obj_num,
                 std::uint16_t gen_num);
  // Sets the new values and clears the modified flags of the written objects. Needs the exclusive lock.
  void Apply();

private:
  struct WrittenObj {
    Indirect* obj;
    std::uint64_t offset;
    std::uint32_t generation;
    std::uint8_t type;
  };
  struct WrittenStream {
    FileStream* stream;
    std::uint64_t data_offset;
    std::uint64_t length;
    std::uint32_t obj_num;
    std::uint16_t gen_num;
  };

  std::vector<WrittenObj> m_objs;
  std::vector<WrittenStream> m_streams;
};

}  // namespace flx::SDF
