#pragma once
#include <cstdint>
#include <vector>

namespace flx::SDF {
class Indirect;
class Obj;
class XRefTable;

// Loads the objects of a document while it is saved, and deletes them again: nobody else knows them, and a
// large document needs little memory so. Objects that were loaded before stay.
class ObjLoader {
public:
  explicit ObjLoader(XRefTable& table);
  ObjLoader(const ObjLoader&) = delete;
  ObjLoader& operator=(const ObjLoader&) = delete;
  // Deletes all that it loaded.
  ~ObjLoader();

  // The direct object. Null for one that can't be found or understood: by the PDF standard it counts as a
  // null object. Throws when the file can't be read.
  Obj* Load(const Indirect& obj) const;
  // Deletes the direct object unless others may hold it. True when it is gone.
  bool Release(Indirect& obj) const;
  // Release does nothing from now on. For a save that goes through the objects several times, and meanwhile
  // gives them other numbers.
  void KeepAll() { m_keeps_all = true; }
  // Code that goes on after damaged data may have gone on after a failed read as well. Throws if one failed
  // on this thread since the loader was made.
  void CheckReads() const;

private:
  XRefTable& m_table;
  std::vector<bool> m_kept;
  bool m_keeps_all = false;
  const std::uint64_t m_failed_reads;
};

}  // namespace flx::SDF
