#include "SDF/SaveRecord.h"

#include "SDF/FileStream.h"
#include "SDF/Indirect.h"

namespace flx::SDF {

void SaveRecord::AddObj(Indirect* obj, std::uint8_t type, std::uint64_t offset, std::uint32_t generation) {
  m_objs.push_back({obj, offset, generation, type});
}

void SaveRecord::AddStream(FileStream* stream, std::uint64_t data_offset, std::uint64_t length,
                           std::uint32_t obj_num, std::uint16_t gen_num) {
  m_streams.push_back({stream, data_offset, length, obj_num, gen_num});
}

void SaveRecord::Apply() {
  for (const WrittenStream& written : m_streams)
    written.stream->SetSaved(written.data_offset, written.length, written.obj_num, written.gen_num);
  // Last, since new lengths flag their streams as modified.
  for (const WrittenObj& written : m_objs) {
    written.obj->SetField1(static_cast<Indirect::EntryType>(written.type));
    written.obj->SetOffset(written.offset);
    written.obj->SetField3(written.generation);
    written.obj->SetModified(false);
  }
}

}  // namespace flx::SDF
