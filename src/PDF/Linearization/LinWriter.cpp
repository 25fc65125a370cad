/*
 * Works out the place of each part of a linearized file in memory, then writes the file front to
 * back. Write builds the object streams, measures the objects and lets Arrange settle the
 * positions; this order matters, because the later steps read m_made and m_lengths. SetAllOffsets
 * gives out positions in the order in which Write puts out the parts, so the two must change
 * together. Offsets in the save record count from the start of the output, while the positions
 * kept here count from the header.
 */
#include "PDF/Linearization/LinWriter.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Linearization/HintStream.h"
#include "SDF/DocImpl.h"
#include "SDF/Write/DocWriter.h"
#include "SDF/Write/XRefWriter.h"

namespace flx::SDF::lindetail {

namespace {

// Wider than any position in a file.
constexpr std::uint64_t s_widest_number = 1845000000000000000;

// What a function writes through the writer. Afterwards the writer goes on with its own output.
template <class Function>
std::vector<std::uint8_t> Collect(DocWriter& writer, Function write) {
  Filters::MemoryFilter memory(4096, false);
  // Functions such as WriteObjStream write to the writer they find in the DocWriter, so that one
  // is swapped for a writer over memory. The old one is put back once the bytes are flushed.
  const Filters::FilterWriter output = std::exchange(writer.GetWriter(), Filters::FilterWriter(memory));
  write(writer.GetWriter());
  writer.GetWriter().Flush();
  writer.GetWriter() = output;
  return {memory.GetData().begin(), memory.GetData().end()};
}

// The record counts from the start of the output, a table from the header: with the header at 100,
// an object at 350 is listed as 250. Free entries get 0.
void WriteXRefEntries(Filters::FilterWriter& writer, const SaveRecord& record, const ObjRange& objs,
                      std::uint64_t header_offset) {
  for (std::uint32_t i = objs.first; i < objs.GetEnd(); ++i) {
    const SaveRecord::Entry& entry = record.GetAt(i);
    const bool is_free = entry.type == Indirect::e_free;
    WriteXRefEntry(writer, is_free ? 0 : entry.offset - header_offset, entry.generation, is_free);
  }
}

std::string WriteSectionHead(const ObjRange& objs) {
  return "xref\r" + std::to_string(objs.first) + ' ' + std::to_string(objs.count) + '\r';
}

}  // namespace

// The hint stream gets an empty entry at once, because MakeLinearizationDict asks for its size
// before it is made. The later members read m_info and not the argument, which has been moved from
// by then.
LinWriter::LinWriter(DocWriter& writer, LinInfo info)
    : m_writer(writer),
      m_info(std::move(info)),
      m_main_objs{1, m_info.linearization_dict - 1},
      m_lengths(m_info.table_size),
      m_made({{m_info.hint_stream, {}}}) {}

void LinWriter::Write(const char* header) {
  m_header_offset = m_writer.GetWriter().Tell();
  m_writer.WriteHeader(header);
  BuildObjStms();
  MeasureObjs();
  Arrange();

  // Made a second time, now with the real numbers, so it comes out shorter than the one Arrange
  // measured. Spaces fill the gap up to the return before the cross-reference data.
  m_writer.GetWriter().WriteString(MakeLinearizationDict());
  WritePadding(m_first_xref_offset - 1, ' ');
  m_writer.GetWriter().WriteUChar('\r');
  m_writer.GetWriter().WriteBuffer(m_first_xref);
  WritePadding(m_document_offset, '\r');
  m_writer.StartSteps();
  WriteObjs(m_info.document);
  WriteObjs({m_info.hint_stream, 1});
  WriteObjs(m_info.page_sections[0]);
  WriteObjs(m_main_objs);
  m_writer.GetWriter().WriteBuffer(m_main_xref);
  m_writer.SetStart(m_header_offset + m_first_xref_offset, m_info.linearization_dict);
}

// --- The plan

void LinWriter::BuildObjStms() {
  ObjStreamBuilder builder;
  for (const ObjStmGroup& group : m_info.obj_streams) {
    for (const Indirect* const member : group.members) builder.Add(*member, *member->GetTarget());
    const ObjStream stream = builder.Build(group.obj_num, m_writer.GetRecord());
    m_made[group.obj_num] =
        Collect(m_writer, [&](Filters::FilterWriter&) { m_writer.WriteObjStream(stream); });
  }
}

void LinWriter::MeasureObjs() {
  // What has neither made bytes nor a source object keeps length 0, such as the linearization
  // dictionary and the cross-reference streams. Their offsets are set one by one instead.
  for (std::uint32_t i = 1; i < m_info.table_size; ++i) {
    if (const auto made = m_made.find(i); made != m_made.end())
      m_lengths[i] = made->second.size();
    else if (m_info.objs[i] && m_writer.GetRecord().GetAt(i).type != Indirect::e_compressed)
      m_lengths[i] = m_writer.MeasureIndirectObject(*m_info.objs[i]);
  }
}

std::uint64_t LinWriter::SetOffsets(const ObjRange& objs, std::uint64_t position) {
  for (std::uint32_t i = objs.first; i < objs.GetEnd(); ++i) {
    // With lengths 200, 0 and 50 from position 1000, the first object lies at 1000, the second is
    // passed over, the third lies at 1200, and 1250 is returned.
    if (m_lengths[i] == 0) continue;
    m_writer.GetRecord().SetFileStreamOffset(i, m_header_offset + position);
    position += m_lengths[i];
  }
  return position;
}

void LinWriter::Arrange() {
  // The dictionary comes first, so it gets room for any position.
  m_file_size = m_hint_offset = m_first_page_end = m_main_entries_offset = s_widest_number;
  const std::uint64_t start = m_writer.GetWriter().Tell();
  m_writer.GetRecord().SetFileStreamOffset(m_info.linearization_dict, start);
  // Four numbers take 19 digits each here. The hint stream is still empty, so its length takes one
  // digit; the real length later uses room that the shorter real positions leave. The 1 is for the
  // return before the cross-reference data.
  m_first_xref_offset = start - m_header_offset + MakeLinearizationDict().size() + 1;

  // Everything lies behind the first cross-reference data, whose size depends on where everything lies.
  std::uint64_t room = 0;
  SetAllOffsets(room);
  // Cross-reference data of 3200 bytes gets 3216 bytes of room as a table and 3416 as a stream.
  // Write fills what stays unused with returns.
  do {
    // A table grows with the position in its trailer only, compressed data anywhere.
    room = m_first_xref.size() + 16 + (m_info.first_xref_stream ? m_first_xref.size() / 16 : 0);
    // The content of the hint stream depends on its own position, so the end of the document
    // objects must be known first. SetAllOffsets arrives at the same position, as it adds the same
    // room.
    m_hint_offset = SetOffsets(m_info.document, m_first_xref_offset + room);
    m_made[m_info.hint_stream] = Collect(m_writer, [&](Filters::FilterWriter&) {
      WriteHintStream(m_writer, m_info, m_lengths, m_hint_offset);
    });
    SetAllOffsets(room);
  } while (m_first_xref.size() > room);
}

void LinWriter::SetAllOffsets(std::uint64_t first_xref_room) {
  SaveRecord& record = m_writer.GetRecord();
  m_document_offset = m_first_xref_offset + first_xref_room;
  m_hint_offset = SetOffsets(m_info.document, m_document_offset);
  record.SetFileStreamOffset(m_info.hint_stream, m_header_offset + m_hint_offset);
  const std::uint64_t first_page_offset = m_hint_offset + m_made[m_info.hint_stream].size();
  m_first_page_end = SetOffsets(m_info.page_sections[0], first_page_offset);
  m_main_xref_offset = SetOffsets(m_main_objs, m_first_page_end);
  if (m_info.main_xref_stream) {
    record.SetFileStreamOffset(m_info.main_xref_stream, m_header_offset + m_main_xref_offset);
    record.SetFileStreamOffset(m_info.first_xref_stream, m_header_offset + m_first_xref_offset);
  }
  // Both cross-reference parts read their offsets from the record, so they are made after the last
  // offset is set.
  m_main_xref = MakeMainXRef();
  m_file_size = m_main_xref_offset + m_main_xref.size();
  m_first_xref = MakeFirstXRef();
}

std::string LinWriter::MakeLinearizationDict() const {
  const auto entry = [](const char* key, std::uint64_t value) { return key + std::to_string(value); };
  return std::to_string(m_info.linearization_dict) + " 0 obj\r<<" + entry("/E ", m_first_page_end) +
         entry("/H [", m_hint_offset) + entry(" ", m_made.at(m_info.hint_stream).size()) + "]" +
         entry("/L ", m_file_size) + "/Linearized 1" + entry("/N ", m_info.page_sections.size()) +
         entry("/O ", m_info.page_sections[0].first) + entry("/T ", m_main_entries_offset - 1) +
         ">>\rendobj\r";
}

LinWriter::Bytes LinWriter::MakeFirstXRef() const {
  const ObjRange objs{m_info.linearization_dict, m_info.table_size - m_info.linearization_dict};
  const SaveRecord& record = m_writer.GetRecord();
  const Obj& trailer = *m_writer.GetDoc().GetTrailer();
  XRefSection section;
  section.header_offset = m_header_offset;
  // Nothing listed here lies behind the start of the main cross-reference data, so that position
  // also serves as the upper bound for the offsets.
  section.previous = section.max_offset = m_header_offset + m_main_xref_offset;
  section.obj_num = m_info.first_xref_stream;
  section.first = objs.first;
  section.last = objs.GetEnd() - 1;
  return Collect(m_writer, [&](Filters::FilterWriter& output) {
    if (m_info.first_xref_stream) {
      WriteXRefStream(output, record, trailer, section);
    } else {
      output.WriteString(WriteSectionHead(objs));
      WriteXRefEntries(output, record, objs, m_header_offset);
      WriteTrailer(output, record, trailer, section);
    }
    // Readers of the whole file start at its end.
    output.WriteString("startxref\r 0\r%%EOF\r");
  });
}

LinWriter::Bytes LinWriter::MakeMainXRef() {
  const ObjRange objs{0, m_info.linearization_dict};
  const SaveRecord& record = m_writer.GetRecord();
  const Obj& trailer = *m_writer.GetDoc().GetTrailer();
  return Collect(m_writer, [&](Filters::FilterWriter& output) {
    m_main_entries_offset = m_main_xref_offset;
    if (m_info.main_xref_stream) {
      XRefSection section;
      section.header_offset = m_header_offset;
      section.max_offset = m_header_offset + m_main_xref_offset;
      section.obj_num = m_info.main_xref_stream;
      section.last = objs.count - 1;
      WriteXRefStream(output, record, trailer, section);
    } else {
      const std::string head = WriteSectionHead(objs);
      // The dictionary's /T names the byte before the first entry. With the table at 5000 and a
      // head for 0 and 12, which is 10 bytes long, the entries start at 5010 and /T is 5009.
      m_main_entries_offset += head.size();
      output.WriteString(head);
      WriteXRefEntries(output, record, objs, m_header_offset);
      output.WriteString("trailer\r<</Size " + std::to_string(objs.count));
      if (const Obj* const ids = trailer.FindObj(e_ID)) {
        output.WriteString("\r/ID ");
        ids->Write(output);
      }
      output.WriteString(">>\r");
    }
    // A reader that starts at the end of the file is sent to the first-page data, which leads back
    // to this part as the previous section.
    output.WriteString("startxref\r" + std::to_string(m_first_xref_offset) + "\r%%EOF\r");
  });
}

// --- The file

void LinWriter::WriteObjs(const ObjRange& objs) {
  for (std::uint32_t i = objs.first; i < objs.GetEnd(); ++i) {
    m_writer.Step();
    const SaveRecord::Entry& entry = m_writer.GetRecord().GetAt(i);
    if (entry.type == Indirect::e_compressed) continue;
    // The dictionary, the hints and the cross-reference data are fixed by now, so an object even
    // one byte off would make them point to the wrong place.
    FLX_CHECK(m_writer.GetWriter().Tell() == entry.offset, "XRef Estimate error occurred");
    if (const auto made = m_made.find(i); made != m_made.end())
      m_writer.GetWriter().WriteBuffer(made->second);
    else
      m_writer.WriteIndirectObject(*m_info.objs[i]);
  }
}

void LinWriter::WritePadding(std::uint64_t end, std::uint8_t byte) {
  for (std::uint64_t i = m_writer.GetWriter().Tell() - m_header_offset; i < end; ++i)
    m_writer.GetWriter().WriteUChar(byte);
}

}  // namespace flx::SDF::lindetail
