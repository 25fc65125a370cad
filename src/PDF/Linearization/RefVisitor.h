#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "SDF/Visitor.h"

namespace flx::SDF {
class ObjLoader;
}

namespace flx::SDF::lindetail {

// The direct object. What is free or can't be read becomes a null object until the loader goes.
Obj& Load(const ObjLoader& loader, Indirect& obj);
// The value behind the key, through references. Null for none; damaged ones and null objects count as none.
const Obj* FindValue(const ObjLoader& loader, const Obj& dict, const Name& key);
bool HasName(const ObjLoader& loader, const Obj& dict, const Name& key, const char* name);
// Each page is a section of its own, whoever refers to it.
bool IsPage(const ObjLoader& loader, const Obj& target);

// Goes from object to object along the references, and meets each once in a walk. Hand it to Accept of the
// first objects, then call Finish.
class RefVisitor : public ObjVisitor {
public:
  RefVisitor(const ObjLoader& loader, std::size_t table_size) : m_loader(loader), m_walks(table_size) {}

  void VisitArray(Array* array) override;
  void VisitDict(Dict* dict) override;
  void VisitStream(Stream* stream) override;
  void VisitIndirect(Indirect* ref) override;
  void Finish();
  // From now on all objects can be met again.
  void StartWalk() { ++m_walk; }

protected:
  // False when the walk should go no further from there.
  virtual bool OnFound(Indirect& obj, const Obj& target) = 0;
  // Entries without a value say nothing, so readers take no notice of what they refer to.
  virtual bool FollowsNull() const { return false; }
  void VisitValue(Obj& value);

  const ObjLoader& m_loader;

private:
  // The last walk that met the object.
  std::vector<std::uint32_t> m_walks;
  std::uint32_t m_walk = 1;
  std::vector<Indirect*> m_waiting;
};

}  // namespace flx::SDF::lindetail
