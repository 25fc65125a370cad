#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {
class Destination;
class FileSpec;

enum class ActionType {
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

// What happens when a reader follows a link, opens a document and so on. A destination in place of an action
// counts as one that goes there.
class Action : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Action";
    virtual Ref<Action> New(const Ref<SDF::Obj>& action) = 0;
    virtual Ref<Action> CreateGoto(const Ref<Destination>& dest) = 0;
    virtual Ref<Action> CreateGoto(const String& key, const Ref<Destination>& dest) = 0;
    virtual Ref<Action> CreateGoto(std::span<const std::uint8_t> key, std::int32_t key_size,
                                   const Ref<Destination>& dest) = 0;
    virtual Ref<Action> CreateGotoRemote(const Ref<FileSpec>& file, std::int32_t page_num) = 0;
    virtual Ref<Action> CreateGotoRemote(const Ref<FileSpec>& file, std::int32_t page_num,
                                         bool new_window) = 0;
    virtual Ref<Action> CreateURI(const Ref<SDF::SDFDoc>& doc, const String& uri) = 0;
    virtual Ref<Action> CreateSubmitForm(const Ref<FileSpec>& url) = 0;
    virtual Ref<Action> CreateLaunch(const Ref<SDF::SDFDoc>& doc, const String& path) = 0;
    virtual Ref<Action> CreateImportData(const Ref<SDF::SDFDoc>& doc, const String& path) = 0;
    virtual Ref<Action> CreateResetForm(const Ref<SDF::SDFDoc>& doc) = 0;
    virtual Ref<Action> CreateJavaScript(const Ref<SDF::SDFDoc>& doc, const String& script) = 0;
  };
  static Ref<Action> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // With a key, the destination becomes one of the document's named ones, and the action goes there by name.
  static Ref<Action> CreateGoto(const auto&... args) { return Factory<Statics>().CreateGoto(args...); }
  // Into another document, where pages count from 0. Without the last argument, the viewer decides about a
  // new window.
  static Ref<Action> CreateGotoRemote(const auto&... args) {
    return Factory<Statics>().CreateGotoRemote(args...);
  }
  static Ref<Action> CreateURI(const Ref<SDF::SDFDoc>& doc, const String& uri) {
    return Factory<Statics>().CreateURI(doc, uri);
  }
  static Ref<Action> CreateSubmitForm(const Ref<FileSpec>& url) {
    return Factory<Statics>().CreateSubmitForm(url);
  }
  // Opens a document, or starts a program.
  static Ref<Action> CreateLaunch(const Ref<SDF::SDFDoc>& doc, const String& path) {
    return Factory<Statics>().CreateLaunch(doc, path);
  }
  // Fills the form with what an FDF file has.
  static Ref<Action> CreateImportData(const Ref<SDF::SDFDoc>& doc, const String& path) {
    return Factory<Statics>().CreateImportData(doc, path);
  }
  static Ref<Action> CreateResetForm(const Ref<SDF::SDFDoc>& doc) {
    return Factory<Statics>().CreateResetForm(doc);
  }
  static Ref<Action> CreateJavaScript(const Ref<SDF::SDFDoc>& doc, const String& script) {
    return Factory<Statics>().CreateJavaScript(doc, script);
  }

  // Becomes the other action, and changes neither.
  virtual void Assign(const Ref<Action>& other) = 0;
  virtual bool IsValid() = 0;
  virtual ActionType GetType() = 0;
  // Carries out what needs no viewer: hides or shows annotations, resets the form, or imports its data. Other
  // actions do nothing, so scripts never run.
  virtual void Execute() = 0;
  // The bits of actions that submit or reset a form, from 0. All are false until they are set.
  virtual bool GetFormActionFlag(std::int32_t flag) = 0;
  virtual void SetFormActionFlag(std::int32_t flag, bool value) = 0;
  // One that isn't valid when the action goes nowhere in this document.
  virtual Ref<Destination> GetDest() = 0;
  // The action that follows this one, an array of them, or null.
  virtual Ref<SDF::Obj> GetNext() = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
};

}  // namespace folivex::PDF
