/*
 * Wraps the SDF document that holds FDF data, and moves that data to and from XFDF. Reading goes
 * through XFDFReader, which fills an FDFDoc and returns commands: CreateFromXFDF hands out the
 * filled document, while MergeXFDF uses it as a set of changes for ApplyXFDF. The forms of
 * SaveAsXFDF all end in WriteXFDF. Most work starts from the /FDF dictionary of the catalog, which
 * a document read from a file may lack.
 */
#include "FDF/FDFDoc.h"

#include "Common/Bytes.h"
#include "Common/Exception.h"
#include "FDF/FDFFieldCreator.h"
#include "FDF/XFDF/XFDFCommands.h"
#include "FDF/XFDF/XFDFExport.h"
#include "FDF/XFDF/XFDFReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "Filters/IO/WholeFile.h"
#include "PDF/Base/FileSpec.h"
#include "SDF/Values.h"

namespace flx::FDF {

using PDF::Field;
using SDF::Obj;

namespace {

// The function gets a filter over the text itself, or over the file, which its failures then name.
template <class Read>
auto ReadTextOrPath(const UString& text_or_path, Read read) {
  // The filter over text only views this string, so `read` has to be done with it before it
  // returns.
  const std::string utf8 = text_or_path.ConvertToUtf8();
  // The two searches catch XML that doesn't start with its bracket, for instance after a byte
  // order mark or a blank line. Anything else is a path.
  if (utf8.starts_with('<') || utf8.find("<?xml") != utf8.npos || utf8.find("<xfdf") != utf8.npos)
    return read(std::make_unique<Filters::ExtBufInputFilter>(Common::AsBytes(utf8)));
  try {
    return read(std::make_unique<Filters::StdFile>(text_or_path, Filters::StdFile::e_read_mode));
  } catch (const Common::Exception& failure) {
    FLX_CHECK(false, (utf8.empty() ? "The path is empty" : utf8) + ": " + failure.GetMessage());
  }
}

}  // namespace

FDFDoc::FDFDoc() : FDFDoc(std::make_unique<SDF::SDFDoc>()) {
  Obj& trailer = *mp_doc->GetTrailer();
  // The Info dictionary becomes the catalog. Freed, its number would come back with a generation other than
  // 0, which FDF doesn't allow.
  Obj* const catalog = trailer.FindObj(SDF::e_Info);
  while (catalog->Size() > 0) catalog->Erase(catalog->DictBegin());
  trailer.Erase(SDF::e_Info);
  trailer.Put(SDF::e_Root, catalog);
  catalog->PutDict(SDF::e_FDF);
}

// An FDF catalog needs no page tree, so the pages aren't checked.
FDFDoc::FDFDoc(std::unique_ptr<Filters::Filter> input)
    : FDFDoc(std::make_unique<SDF::SDFDoc>(std::move(input), /*check_pages=*/false)) {}

// `mp_doc` is taken from `mp_own_doc` and not from the parameter, which is empty after the move.
// So `mp_own_doc` has to be declared first in the class.
FDFDoc::FDFDoc(std::unique_ptr<SDF::SDFDoc> doc) : mp_own_doc(std::move(doc)), mp_doc(mp_own_doc.get()) {
  FLX_CHECK(mp_doc, "The document can't be NULL");
}

// This is for callers that count on an /FDF dictionary. The others use FindFDF and test for null.
Obj* FDFDoc::GetFDF() const { return mp_doc->GetRoot()->Get(SDF::e_FDF).Value(); }
Obj* FDFDoc::FindFDF() const { return SDF::FindDict(mp_doc->GetRoot(), SDF::e_FDF); }

UString FDFDoc::GetPDFFileName() const {
  const Obj* const fdf = FindFDF();
  Obj* const file = fdf ? fdf->FindObj(SDF::e_F) : nullptr;
  return file ? PDF::FileSpec(file).GetFilePath() : UString();
}

void FDFDoc::SetPDFFileName(const UString& name) { GetFDF()->PutText(SDF::e_F, name); }

// --- Fields

FDFFieldIterator FDFDoc::GetFieldIterator() const {
  return FDFFieldIterator(SDF::FindArray(FindFDF(), SDF::e_Fields));
}

// The first field of that name wins. When there is none, the loop stops at a field without an
// object, so callers test GetSDFObj.
FDFFieldIterator FDFDoc::GetFieldIterator(const UString& name) const {
  FDFFieldIterator field = GetFieldIterator();
  while (field->GetSDFObj() && field.GetCurrentName() != name) ++field;
  return field;
}

FDFField FDFDoc::FieldCreate(const UString& name) {
  Obj* const fdf = FindFDF();
  // Without an /FDF dictionary nothing is created, and the field that comes back is empty.
  return fdf ? FDFFieldCreator(*fdf).Create(name) : FDFField();
}

FDFField FDFDoc::FieldCreate(const UString& name, Field::Type type, const UString& value) {
  const FDFField field = FieldCreate(name);
  Obj* const dict = field.GetSDFObj();
  // An empty value leaves the field without a /V.
  if (!dict || value.IsEmpty()) return field;
  FLX_CHECK(!name.IsEmpty(), "A field needs a name");
  if (type == Field::e_text || type == Field::e_choice) dict->PutText(SDF::e_V, value);
  // The state of a check box or radio button is a name in PDF, not a string. Types other than
  // these four get no value.
  if (type == Field::e_check || type == Field::e_radio) {
    const SDF::Str text(value);
    dict->PutName(SDF::e_V, SDF::Name(Common::AsText({text.GetBuffer(), text.Size()})));
  }
  return field;
}

// --- XFDF

FDFDoc FDFDoc::CreateFromXFDF(const UString& text_or_path) {
  return ReadTextOrPath(
      text_or_path, [](std::unique_ptr<Filters::Filter> input) { return CreateFromXFDF(std::move(input)); });
}

FDFDoc FDFDoc::CreateFromXFDF(std::unique_ptr<Filters::Filter> input) {
  FLX_CHECK(input, "The filter can't be NULL");
  FDFDoc doc;
  // The commands that Read returns are dropped here, as a new document has nothing to apply them
  // to.
  XFDFReader(*input, doc).Read();
  return doc;
}

void FDFDoc::MergeXFDF(const UString& text_or_path, const UString& author) {
  ReadTextOrPath(text_or_path,
                 [&](const std::unique_ptr<Filters::Filter>& input) { MergeXFDF(*input, author); });
}

void FDFDoc::MergeXFDF(Filters::Filter& input, const UString& author) {
  // The input is read to its end into a document of its own, so a failure in reading leaves this
  // one as it was.
  FDFDoc changes;
  const std::vector<XFDFCommand> commands = XFDFReader(input, changes).Read();
  // Without an /FDF dictionary there is nothing to merge into, and the changes are dropped.
  if (FindFDF()) ApplyXFDF(*this, changes, commands, author);
}

std::string FDFDoc::SaveAsXFDF() const {
  Filters::MemoryFilter output(4096, false);
  SaveAsXFDF(output, true);
  return std::string(Common::AsText(output.GetData()));
}

void FDFDoc::SaveAsXFDF(const UString& path) const {
  Filters::WriteWholeFile(path, [this](Filters::FilterWriter& output) { WriteXFDF(output, *this, true); });
}

void FDFDoc::SaveAsXFDF(Filters::Filter& output, bool include_file_data) const {
  Filters::FilterWriter writer(output);
  WriteXFDF(writer, *this, include_file_data);
  // The writer may still hold the last bytes, and the caller expects them in `output` on return.
  writer.FlushAll();
}

}  // namespace flx::FDF
