/*
 * Brings the object table of a document in line with what a save has written. Streams first learn
 * where their data now lie, then the table gets the size of the record, and its changed entries
 * take over type, offset and generation.
 */
#include <memory>

#include "SDF/DocImpl.h"
#include "SDF/Read/FileStream.h"
#include "SDF/SaveRecord.h"

namespace flx::SDF {

void SaveRecord::Apply(DocImpl& doc) const {
  XRefTable& table = doc.GetXRefTable();
  for (const WrittenStream& written : m_streams) {
    Obj* const target = table.Find(written.obj_num)->GetTarget();
    if (target && target->IsStream())
      static_cast<FileStream*>(target)->SetSaved(written.data_offset, written.length, written.obj_num,
                                                 written.gen_num);
  }
  table.Resize(m_entries.size());
  // From the end, since freeing an object changes entry 0. After the streams, whose new lengths flag them.
  for (std::size_t i = m_entries.size(); i-- > 0;) {
    const Entry& written = m_entries[i];
    // Unchanged entries keep their old place and flags.
    if (!written.is_changed) continue;
    // One high number makes millions of free ones.
    if (!table.FindMade(i) && written.type == Indirect::e_free) {
      // Such an entry is only listed, without an Indirect being made.
      table.List(i, written.type, written.offset, written.generation);
      continue;
    }
    XRefSlot& entry = table.GetAt(i);
    if (!entry)
      entry =
          std::make_unique<Indirect>(doc, nullptr, 0, static_cast<std::uint32_t>(i), 0, written.type, false);
    if (written.type == Indirect::e_free && !entry->IsFree()) doc.FreeObj(entry.Get());
    // The file now holds null for this object, see DocWriter::WriteDefinition, so loaded content
    // must not linger.
    if (written.is_replaced) entry->Unload();
    entry->SetField1(written.type);
    entry->SetOffset(written.offset);
    entry->SetField3(written.generation);
    entry->SetModified(false);
    entry->SetNew(false);
    entry->SetDanglingRef(0);
  }
}

}  // namespace flx::SDF
