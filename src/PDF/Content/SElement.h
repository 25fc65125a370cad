#pragma once
#include <cstddef>

namespace flx::SDF {
class Obj;
}

// The logical structure of a tagged document. All classes are handles that own nothing.
namespace flx::PDF::Struct {

// Marked content, or an object such as an annotation, that belongs to a structure element.
class ContentItem {
public:
  enum Type { e_MCR, e_MCID, e_OBJR, e_unknown };

  ContentItem(SDF::Obj* kid, SDF::Obj* parent) : mp_kid(kid), mp_parent(parent) {}

  Type ItemType() const;
  // Its own page, or that of the nearest element above that names one. Null when none does.
  SDF::Obj* FindPage() const;

private:
  SDF::Obj* mp_kid;
  SDF::Obj* mp_parent;
};

// An element of the document's logical structure, such as a paragraph or a table cell.
class SElement {
public:
  SElement() = default;
  explicit SElement(SDF::Obj* dict) : mp_dict(dict) {}

  bool IsValid() const { return mp_dict != nullptr; }
  SDF::Obj* GetSDFObj() const { return mp_dict; }
  // A dictionary whose /Type, if it has one, says so.
  bool IsStructElem() const;
  // Null when there is none.
  const char* GetStructType() const;

  std::size_t KidCount() const;
  // Null when there is no such kid.
  SDF::Obj* KidAt(std::size_t index) const;
  bool KidIsContentItem(std::size_t index) const;
  ContentItem GetAsContentItem(std::size_t index) const;

private:
  SDF::Obj* mp_dict = nullptr;
};

// What the catalog has under /StructTreeRoot.
class StructTreeRoot {
public:
  explicit StructTreeRoot(SDF::Obj* dict) : mp_dict(dict) {}

  std::size_t KidCount() const { return SElement(mp_dict).KidCount(); }
  SElement ElementAt(std::size_t index) const { return SElement(SElement(mp_dict).KidAt(index)); }
  // Null unless it is a dictionary.
  SDF::Obj* RoleMap() const;
  // What the role map says that the type stands for; null when it says nothing.
  const char* MapRole(const char* type) const;

private:
  SDF::Obj* mp_dict;
};

}  // namespace flx::PDF::Struct
