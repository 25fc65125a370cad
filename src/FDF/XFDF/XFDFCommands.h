#pragma once
#include <span>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
}

namespace flx::FDF {
class FDFDoc;

// What an XFDF file asks to be done to the annotations of an FDF document.
struct XFDFCommand {
  enum Kind { e_add, e_modify, e_delete };

  Kind kind;
  // The new annotation, or else the /NM of the one to delete.
  SDF::Obj* annot;
  UString id = {};
};

// See FDFDoc::MergeXFDF. `changes` holds the new values, and the annotations of the commands.
void ApplyXFDF(FDFDoc& doc, const FDFDoc& changes, std::span<const XFDFCommand> commands,
               const UString& author);

}  // namespace flx::FDF
