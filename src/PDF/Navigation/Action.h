#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "Common/Text/UString.h"

namespace flx::SDF {
class Obj;
class SDFDoc;
}  // namespace flx::SDF

namespace flx::PDF {
class Destination;
class FileSpec;
namespace OCG {
class Context;
}

// What happens when a reader follows a link, opens a document and so on. A handle that owns nothing. A
// destination in place of an action counts as one that goes there.
class Action {
public:
  enum Type : std::uint32_t {
    e_GoTo,
    e_GoToR,
    e_GoToE,
    e_Launch,
    e_Thread,
    e_URI,
    e_Sound,
    e_Movie,
    e_Hide,
    e_Named,
    e_SubmitForm,
    e_ResetForm,
    e_ImportData,
    e_JavaScript,
    e_SetOCGState,
    e_Rendition,
    e_Trans,
    e_GoTo3DView,
    e_RichMediaExecute,
    e_Unknown
  };

  explicit Action(SDF::Obj* obj = nullptr) : mp_obj(obj) {}
  static Action CreateGoto(const Destination& dest);
  static Action CreateSubmitForm(const FileSpec& url);
  static Action CreateResetForm(SDF::SDFDoc& doc);
  // Opens a document, or starts a program.
  static Action CreateLaunch(SDF::SDFDoc& doc, const UString& path);
  // Fills the form with what an FDF file has.
  static Action CreateImportData(SDF::SDFDoc& doc, const UString& path);
  static Action CreateJavaScript(SDF::SDFDoc& doc, const UString& script);

  bool IsValid() const;
  SDF::Obj* GetSDFObj() const { return mp_obj; }
  Type GetType() const;
  Destination GetDest() const;
  SDF::Obj* GetNext() const;
  void Execute(OCG::Context* context = nullptr) const;
  // The bits of actions that submit or reset a form. Only the lowest five bits of the number count.
  bool GetFormActionFlag(std::uint32_t flag) const;
  void SetFormActionFlag(std::uint32_t flag, bool value);

private:
  SDF::Obj* mp_obj;
};

bool IMPL_FLX_ActionIsValid(const SDF::Obj* mp_obj);
// Throws for null.
Action::Type IMPL_FLX_ActionGetType(const SDF::Obj* mp_obj);
// Null when the action goes nowhere in this document.
SDF::Obj* IMPL_FLX_ActionGetDest(SDF::Obj* mp_obj);
// An action or an array of them, or null.
SDF::Obj* IMPL_FLX_ActionGetNext(const SDF::Obj* mp_obj);

// Carries out what needs no viewer: hides or shows annotations, resets the form, imports its data from an FDF
// file, and changes the states of optional content in the context, if there is one. Other actions do nothing.
void IMPL_FLX_ActionExecute(SDF::Obj* mp_obj, OCG::Context* context = nullptr);

// Makes the destination one of the document's named ones, and an action that goes there by name.
SDF::Obj* IMPL_FLX_ActionCreateGoto(std::span<const std::uint8_t> key, SDF::Obj* dest);
// Into another document, where pages count from 0. Without the last argument, the viewer decides about a new
// window.
SDF::Obj* IMPL_FLX_ActionCreateGotoRemote(SDF::Obj* file_spec, std::int32_t page_number,
                                          std::optional<bool> new_window = std::nullopt);
SDF::Obj* IMPL_FLX_ActionCreateURI(SDF::SDFDoc& doc, const std::string& uri);

}  // namespace flx::PDF
