#pragma once
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {
class IFilter;
}
namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {

// A file that a document refers to or carries along.
//
// Whoever wrote the document chose the name, so never open or write a file because it has that path.
class FileSpec : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.FileSpec";
    virtual Ref<FileSpec> New(const Ref<SDF::Obj>& file_spec) = 0;
    virtual Ref<FileSpec> Create(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed) = 0;
    virtual Ref<FileSpec> CreateURL(const Ref<SDF::SDFDoc>& doc, const String& url) = 0;
  };
  static Ref<FileSpec> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // Stores the whole path and, when embedding, the file's contents. So whoever gets the document learns the
  // folders of this computer. This leaves only the name:
  //   const auto file = FileSpec::Create(doc->GetSDFDoc(), "/home/ann/offers/offer.xlsx");
  //   for (const char* const key : {"F", "UF"}) file->GetSDFObj()->PutText(key, "offer.xlsx");
  static Ref<FileSpec> Create(const Ref<SDF::SDFDoc>& doc, const String& path, bool embed = true) {
    return Factory<Statics>().Create(doc, path, embed);
  }
  static Ref<FileSpec> CreateURL(const Ref<SDF::SDFDoc>& doc, const String& url) {
    return Factory<Statics>().CreateURL(doc, url);
  }

  // Becomes the other one, and changes neither.
  virtual void Assign(const Ref<FileSpec>& other) = 0;
  virtual bool IsValid() = 0;
  // Writes the embedded file to the path. Without a path it goes to the current folder under its own name,
  // unless there is such a file already. False when nothing was written.
  virtual bool Export(const String& save_as = {}) = 0;
  // The contents of the embedded file, or null when there is none.
  virtual Ref<Filters::IFilter> GetFileData() = 0;
  virtual String GetFilePath() = 0;
  // Null when there is none.
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // A description for readers.
  virtual void SetDesc(const String& desc) = 0;
};

}  // namespace folivex::PDF
