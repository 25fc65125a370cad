#pragma once
#include <cstdint>
#include <span>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Buffer.h>
#include <folivex/Runtime/String.h>

namespace folivex::Filters {
class IFilter;
}
namespace folivex::PDF {
enum class FieldType;
}
namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::FDF {
class FDFField;
class FDFFieldIterator;

// The values of a form's fields, and annotations, apart from the document that they belong to. They come from
// PDFDoc::FDFExtract and go to PDFDoc::FDFMerge; in between they travel as FDF, or as XML in the form of
// XFDF:
//   doc->FDFExtract()->SaveAsXFDFAsync("values.xfdf")->Get();
//   other_doc->FDFMerge(FDFDoc::CreateFromXFDFAsync("values.xfdf")->Get());
class FDFDoc : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.FDF.FDFDoc";
    virtual Ref<FDFDoc> New() = 0;
    virtual Ref<FDFDoc> New(const String& path) = 0;
    virtual Ref<FDFDoc> New(std::span<const std::uint8_t> file) = 0;
    virtual Ref<FDFDoc> New(const Ref<Filters::IFilter>& filter) = 0;
    virtual Ref<FDFDoc> New(const Ref<SDF::SDFDoc>& doc) = 0;
    virtual Ref<IAsyncOperation<Ref<FDFDoc>>> CreateFromXFDFAsync(const Ref<Buffer>& xfdf) = 0;
    virtual Ref<IAsyncOperation<Ref<FDFDoc>>> CreateFromXFDFAsync(std::span<const std::uint8_t> xfdf) = 0;
    virtual Ref<IAsyncOperation<Ref<FDFDoc>>> CreateFromXFDFAsync(const String& path_or_xfdf) = 0;
    virtual Ref<IAsyncOperation<Ref<FDFDoc>>> CreateFromXFDFAsync(const Ref<Filters::IFilter>& filter) = 0;
  };
  // An empty document, or one from an FDF file, the bytes of one, which are copied, or a filter for input,
  // which then belongs to the document. An SDFDoc that an app opened and the FDFDoc of it are one document:
  // who closes one closes both.
  static Ref<FDFDoc> New(const auto&... args) { return Factory<Statics>().New(args...); }
  // A string is the XFDF itself when it starts with "<" or holds "<?xml" or "<xfdf", and otherwise the path
  // of a file. So data from outside belong in bytes or a filter: as a string they could name any file.
  static Ref<IAsyncOperation<Ref<FDFDoc>>> CreateFromXFDFAsync(const auto& source) {
    return Factory<Statics>().CreateFromXFDFAsync(source);
  }

  // From now on all calls fail with RO_E_CLOSED, here and on everything that came from the document. Calls
  // that are running finish, also saves. Never fails.
  virtual void Close() = 0;
  virtual bool IsModified() = 0;

  // Saving goes on in another thread, which holds the document's lock. A filter is written from its start,
  // and then cut to the new length.
  virtual Ref<IAsyncOperation<Ref<Buffer>>> SaveToBufferAsync() = 0;
  virtual Ref<IAsyncAction> SaveAsync(const String& path) = 0;
  virtual Ref<IAsyncAction> SaveAsync(const Ref<Filters::IFilter>& filter) = 0;
  // The same as XFDF, in UTF-8. A filter is written at its position.
  virtual Ref<IAsyncOperation<Ref<Buffer>>> SaveAsXFDFToBufferAsync() = 0;
  virtual Ref<IAsyncAction> SaveAsXFDFAsync(const String& path) = 0;
  virtual Ref<IAsyncAction> SaveAsXFDFAsync(const Ref<Filters::IFilter>& filter) = 0;
  virtual String SaveAsXFDF() = 0;

  virtual Ref<SDF::Obj> GetTrailer() = 0;
  virtual Ref<SDF::Obj> GetRoot() = 0;
  // The dictionary that holds everything, or null.
  virtual Ref<SDF::Obj> GetFDF() = 0;
  virtual Ref<SDF::SDFDoc> GetSDFDoc() = 0;
  // Of the document that the data belong to; empty when they don't say.
  virtual String GetPDFFileName() = 0;
  virtual void SetPDFFileName(const String& name) = 0;
  // The identifier of that document: an array of two strings, or null.
  virtual Ref<SDF::Obj> GetID() = 0;
  virtual void SetID(const Ref<SDF::Obj>& id) = 0;

  // At the first field, or at that of exactly this full name; at the end when there is none.
  virtual Ref<FDFFieldIterator> GetFieldIterator() = 0;
  virtual Ref<FDFFieldIterator> GetFieldIterator(const String& field_name) = 0;
  // Null when there is none.
  virtual Ref<FDFField> GetField(const String& field_name) = 0;
  // Always adds a field, with all levels of its dotted name. To change a value, use GetField. The type says
  // how a text is stored; push buttons and signatures get none.
  virtual Ref<FDFField> FieldCreate(const String& field_name, PDF::FieldType type,
                                    const String& value = {}) = 0;
  // Stores a reference to an indirect object, and a copy of any other. Null for no value.
  virtual Ref<FDFField> FieldCreate(const String& field_name, PDF::FieldType type,
                                    const Ref<SDF::Obj>& value) = 0;

  // Carries out the commands of an XFDF file, which add, change and delete annotations, and gives new values
  // to fields that exist. The string is a path or the XFDF itself, as above. With a user, annotations of
  // others stay as they are.
  virtual void MergeAnnots(const String& command_file, const String& permitted_user = {}) = 0;
};

}  // namespace folivex::FDF
