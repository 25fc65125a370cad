#pragma once
#include <cstdint>
#include <memory>
#include <string>

#include "FDF/FDFFieldIterator.h"
#include "PDF/Forms/Field.h"
#include "SDF/SDFDoc.h"

namespace flx::FDF {

// The values of a form's fields, and annotations, apart from the document that they belong to. They come from
// PDFDoc::FDFExtract and go to PDFDoc::FDFMerge; in between they travel as FDF, or as XML in the form of
// XFDF.
//
//   doc.FDFExtract(PDF::e_forms_only).SaveAsXFDF(UString(u"values.xfdf"));
//   other_doc.FDFMerge(FDFDoc::CreateFromXFDF(UString(u"values.xfdf")));
class FDFDoc {
public:
  // To save the SDF document with.
  static constexpr const char* s_header = "%FDF-1.2";
  static constexpr std::uint32_t s_save_flags = SDF::SaveRemoveUnused | SDF::SaveNoObjectStreams;

  FDFDoc();
  explicit FDFDoc(std::unique_ptr<Filters::Filter> input);
  explicit FDFDoc(std::unique_ptr<SDF::SDFDoc> doc);
  // Works on a document that outlives this one.
  explicit FDFDoc(SDF::SDFDoc& doc) : mp_doc(&doc) {}

  SDF::SDFDoc& GetSDFDoc() const { return *mp_doc; }
  // The dictionary that holds everything. When it is missing the first throws, and the second gives null.
  SDF::Obj* GetFDF() const;
  SDF::Obj* FindFDF() const;
  // Of the document that the data belong to; empty when they don't say.
  UString GetPDFFileName() const;
  void SetPDFFileName(const UString& name);

  // --- Fields

  FDFFieldIterator GetFieldIterator() const;
  // On the first field of exactly this full name, or at the end.
  FDFFieldIterator GetFieldIterator(const UString& name) const;
  static FDFFieldIterator GetFieldIteratorEnd() { return FDFFieldIterator(); }
  // Always a new field, also when one has this name. Of the levels above it, those that exist and have no
  // value are used. Throws for a name of more than 256 parts.
  FDFField FieldCreate(const UString& name);
  // The type says how the value is stored. An empty one isn't, nor that of a push button or signature.
  FDFField FieldCreate(const UString& name, PDF::Field::Type type, const UString& value);

  // --- XFDF
  //
  // A string is the XFDF itself when it starts with "<" or holds "<?xml" or "<xfdf", and otherwise the path
  // of a file. So data from outside belong in a filter: as a string they could name any file.

  static FDFDoc CreateFromXFDF(const UString& text_or_path);
  static FDFDoc CreateFromXFDF(std::unique_ptr<Filters::Filter> input);
  // Gives new values to fields that exist, and carries out the commands "add", "modify" and "delete". With an
  // author, these pass over annotations that have another title. Nothing changes when it throws.
  void MergeXFDF(const UString& text_or_path, const UString& author = UString());
  void MergeXFDF(Filters::Filter& input, const UString& author = UString());

  // In UTF-8.
  std::string SaveAsXFDF() const;
  // A file that exists stays as it is unless the new one is complete.
  void SaveAsXFDF(const UString& path) const;
  // Without their data, attached files are only described.
  void SaveAsXFDF(Filters::Filter& output, bool include_file_data) const;

private:
  // Null when the document belongs to somebody else.
  std::unique_ptr<SDF::SDFDoc> mp_own_doc;
  SDF::SDFDoc* mp_doc;
};

}  // namespace flx::FDF
