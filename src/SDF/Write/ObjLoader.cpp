/*
 * Notes at the start which objects are loaded, so that Release and the destructor unload only
 * others. Load turns damage into null, but a count of failed reads that has changed since the
 * start makes it throw. Release looks up m_kept by object number, so KeepAll must come before
 * objects get other numbers.
 */
#include "SDF/Write/ObjLoader.h"

#include "Common/Exception.h"
#include "Filters/IO/BlockInputFilter.h"
#include "SDF/XRefTable.h"

namespace flx::SDF {

ObjLoader::ObjLoader(XRefTable& table)
    : m_table(table), m_kept(table.Size()), m_failed_reads(Filters::BlockInputFilter::CountFailedReads()) {
  for (std::size_t i = 0; i < m_kept.size(); ++i) {
    const Indirect* const entry = table.FindMade(i);
    m_kept[i] = entry && entry->IsLoaded();
  }
}

ObjLoader::~ObjLoader() {
  // By position, since the objects may have other numbers now.
  for (std::size_t i = 1; i < m_kept.size() && i < m_table.Size(); ++i)
    if (Indirect* const entry = m_kept[i] ? nullptr : m_table.FindMade(i); entry && entry->IsLoaded())
      entry->Unload();
}

Obj* ObjLoader::Load(const Indirect& obj) const {
  if (Obj* const target = obj.GetTarget()) return target;
  if (obj.IsFree()) return nullptr;
  try {
    return obj.Resolve();
  } catch (const Common::BadAllocException&) {
    // Lack of memory says nothing about the object, so it must not pass for a null one.
    throw;
  } catch (const Common::Exception&) {
    CheckReads();
    return nullptr;
  }
}

bool ObjLoader::Release(Indirect& obj) const {
  if (m_keeps_all) return false;
  const std::uint32_t obj_num = obj.GetObjNum();
  // Numbers beyond m_kept were added after the loader was made; those objects stay.
  if (obj_num >= m_kept.size() || m_kept[obj_num] || !obj.IsLoaded()) return false;
  obj.Unload();
  return true;
}

void ObjLoader::CheckReads() const {
  FLX_CHECK(Filters::BlockInputFilter::CountFailedReads() == m_failed_reads,
            "Error reading from the file");
}

}  // namespace flx::SDF
