/*
 * Puts the core's file specifications behind the WinRT interface. Calls on an object go through
 * the holder's Call, and creation goes through Guard. Two ways lead from a core specification to
 * an object: Wrap answers null for one without an SDF object, while MakeFileSpec makes an object
 * in either case.
 */
#include "PDF/Base/FileSpec.h"

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "Filters/Filter.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "SDF/SDFDoc.h"

namespace folivex::Internal {

namespace {

class FileSpecImpl final : public Holder<PDF::FileSpec, core::FileSpec> {
public:
  using Holder::Holder;
  void Assign(const Ref<PDF::FileSpec>& other) override { CopyFrom(other); }
  bool IsValid() override { return Call(&Core::IsValid); }
  bool Export(const String& save_as) override { return Call(&Core::Export, save_as); }
  Ref<Filters::IFilter> GetFileData() override {
    return Call([](const Core& file) { return file.GetEmbeddedData(); });
  }
  String GetFilePath() override { return Call(&Core::GetFilePath); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  void SetDesc(const String& desc) override {
    Call([&](Core& file) {
      // A specification over nothing has no dictionary to write to, so the call then does nothing.
      if (file.GetSDFObj()) file.SetDesc(Use(desc));
    });
  }
};

struct FileSpecStatics final : PDF::FileSpec::Statics {
  Ref<PDF::FileSpec> New(const Ref<SDF::Obj>& file_spec) override {
    return Guard(file_spec, [&] { return core::FileSpec(Use(file_spec)); });
  }
  Ref<PDF::FileSpec> Create(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed) override {
    return Guard(doc, [&] {
      return NamingFile(path, [&] { return core::FileSpec::Create(Use(doc), Use(path), embed); });
    });
  }
  Ref<PDF::FileSpec> CreateURL(const Ref<SDF::SDFDoc>& doc, const String& url) override {
    // The result of ToUri lives until the end of the full expression, so the pointer stays valid
    // throughout CreateURL.
    return Guard(doc, [&] { return core::FileSpec::CreateURL(Use(doc), ToUri(url).c_str()); });
  }
};
Registration<FileSpecStatics> file_spec_registration;

}  // namespace

const core::FileSpec& Use(const Ref<PDF::FileSpec>& file) { return FileSpecImpl::Of(*file); }
Ref<PDF::FileSpec> Wrap(const core::FileSpec& file) {
  // MakeFileSpec is for members that must not answer null; this one lets null stand for no
  // specification.
  return file.GetSDFObj() ? MakeFileSpec(file) : nullptr;
}
Ref<PDF::FileSpec> MakeFileSpec(const core::FileSpec& file) {
  return Make<FileSpecImpl>(file, file.GetSDFObj());
}

}  // namespace folivex::Internal
