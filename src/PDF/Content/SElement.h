#pragma once

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::Struct {

// An element of the document's logical structure, such as a paragraph or a table cell.
class SElement {
public:
  SElement() = default;
  explicit SElement(SDF::Obj* dict) : mp_dict(dict) {}

  bool IsValid() const { return mp_dict != nullptr; }
  SDF::Obj* GetSDFObj() const { return mp_dict; }

private:
  SDF::Obj* mp_dict = nullptr;
};

}  // namespace flx::PDF::Struct
