#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "Filters/Codecs/Flate.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/Write/Reachability.h"

namespace flx::SDF {

// Objects packed and compressed together, ready to be enciphered and written.
struct ObjStream {
  std::uint32_t obj_num = 0;
  std::size_t count = 0;
  // Where the first object starts in the unpacked data.
  std::size_t first = 0;
  std::vector<std::uint8_t> data;
};

// Streams stand in the file itself, and so do signature fields, where readers look for them.
bool CanBePacked(const Obj& target);

// Packs objects into one object stream after the other.
class ObjStreamBuilder {
public:
  // More would make readers unpack too much for a single object.
  static constexpr std::size_t s_max_count = 100;

  ObjStreamBuilder();
  std::size_t GetCount() const { return m_members.size(); }
  // The target must not be a stream, and the object's generation must be 0.
  void Add(const Indirect& obj, const Obj& target);
  // Enters the objects into the record as members of the stream with this number, and is empty again.
  ObjStream Build(std::uint32_t obj_num, SaveRecord& record);

private:
  std::vector<std::uint8_t> Compress();

  std::vector<const Indirect*> m_members;
  std::string m_header;
  Filters::MemoryFilter m_body;
  Filters::FilterWriter m_writer;
  Filters::FlateEncode m_encoder;
  bool m_ends_bare = false;
};

// All object streams of a save.
class ObjStreamGroups {
public:
  explicit ObjStreamGroups(SaveRecord& record) : m_record(record) {}
  void Add(const Indirect& obj, const Obj& target);
  // Objects added from now on share no stream with the earlier ones.
  void NewGroup();
  std::vector<ObjStream> Flush();

private:
  SaveRecord& m_record;
  std::vector<ObjStream> m_streams;
  ObjStreamBuilder m_builder;
};

// Packs the objects that it finds, in this order. Streams and signature fields stay outside.
class ObjStreamVisitor final : public MarkReferencedVst {
public:
  ObjStreamVisitor(const ObjLoader& loader, SaveRecord& record)
      : MarkReferencedVst(loader, record), m_groups(record) {}
  ObjStreamGroups& GetGroups() { return m_groups; }

protected:
  void OnFound(Indirect& obj) override;

private:
  ObjStreamGroups m_groups;
};

}  // namespace flx::SDF
