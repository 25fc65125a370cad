/*
 * Turns objects into compressed object streams while the reachable ones are being found. OnFound
 * loads an object and has it written into the builder at once, so its target may be released
 * afterwards, while the Indirect must live until Build. A full builder, NewGroup or Flush ends the
 * current stream, and the record then learns which stream holds each member.
 */
#include "SDF/Write/ObjStreams.h"

#include <cstring>

#include "SDF/Indirect.h"
#include "SDF/SaveRecord.h"
#include "SDF/Values.h"
#include "SDF/Write/ObjLoader.h"

namespace flx::SDF {

namespace {

bool NameStartsWith(const Obj& dict, StdName key, const char* start) {
  const Obj* const value = FindUnloaded(dict, key);
  return value && !value->IsIndirect() && value->IsName() &&
         std::strncmp(value->GetName(), start, std::strlen(start)) == 0;
}

bool IsSignatureWidget(const Obj& obj) {
  return obj.IsDict() && NameStartsWith(obj, e_FT, "Sig") && NameStartsWith(obj, e_Subtype, "Widget");
}

}  // namespace

bool CanBePacked(const Obj& target) { return !target.IsStream() && !IsSignatureWidget(target); }

ObjStreamBuilder::ObjStreamBuilder()
    : m_body(16384, false),
      m_writer(m_body),
      m_encoder(std::make_unique<Filters::MemoryFilter>(4096, false)) {}

void ObjStreamBuilder::Add(const Indirect& obj, const Obj& target) {
  // Other kinds end by themselves.
  const bool is_bare = target.IsNumber() || target.IsNull() || target.IsBool() || target.IsName();
  if (is_bare && m_ends_bare) m_writer.WriteUChar(' ');
  m_ends_bare = is_bare;
  // The offset is taken after the separating space. Null as object 12 and true as object 15 give
  // the header "12 0 15 5 " and the body "null true".
  m_header += std::to_string(obj.GetObjNum()) + ' ' + std::to_string(m_writer.Tell()) + ' ';
  target.Write(m_writer);
  m_members.push_back(&obj);
}

ObjStream ObjStreamBuilder::Build(std::uint32_t obj_num, SaveRecord& record) {
  m_writer.ConsumeWindow();
  // Must come before the members and the header are cleared. In the example of Add, the first
  // object starts at 10, the length of the header with its last space.
  ObjStream stream{obj_num, m_members.size(), m_header.size(), Compress()};
  // The index has to match the order of the pairs in the header.
  for (std::uint32_t i = 0; i < m_members.size(); ++i)
    record.AddObj(*m_members[i], Indirect::e_compressed, obj_num, i);
  m_members.clear();
  m_header.clear();
  m_body.ResetBuffer();
  m_writer = Filters::FilterWriter(m_body);
  m_ends_bare = false;
  return stream;
}

std::vector<std::uint8_t> ObjStreamBuilder::Compress() {
  auto& output = static_cast<Filters::MemoryFilter&>(*m_encoder.GetAttachedFilter());
  output.ResetBuffer();
  m_encoder.Restart();
  Filters::FilterWriter writer(m_encoder);
  writer.WriteString(m_header);
  writer.WriteBuffer(m_body.GetData());
  writer.FlushAll();
  // A copy, since the next call reuses the buffer.
  return {output.GetData().begin(), output.GetData().end()};
}

void ObjStreamGroups::Add(const Indirect& obj, const Obj& target) {
  if (m_builder.GetCount() == ObjStreamBuilder::s_max_count) NewGroup();
  m_builder.Add(obj, target);
}

void ObjStreamGroups::NewGroup() {
  // An empty builder takes no number from the record, so that no empty stream arises.
  if (m_builder.GetCount() > 0) m_streams.push_back(m_builder.Build(m_record.AddFileStream(), m_record));
}

std::vector<ObjStream> ObjStreamGroups::Flush() {
  NewGroup();
  return std::move(m_streams);
}

void ObjStreamVisitor::OnFound(Indirect& obj) {
  const Obj* const target = m_loader.Load(obj);
  if (target && obj.GetGenNum() == 0 && CanBePacked(*target)) m_groups.Add(obj, *target);
}

}  // namespace flx::SDF
