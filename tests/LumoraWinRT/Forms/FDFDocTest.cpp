/*
 * Sends form data through FDF and XFDF and checks what arrives, along with saving rules, edits to
 * annotations and the FDF field tree. MakeForm supplies documents with one known field, while
 * GetText and GetMessage turn saved bytes and thrown failures into strings that can be compared.
 * Objects are held in local references, because the LibraryTest fixture checks after the test body
 * that no object of the library is still alive. A reference kept in a static would therefore fail
 * the test that made it.
 */
#include <folivex/FDF/FDFDoc.h>

#include <filesystem>
#include <functional>
#include <string>

#include <folivex/Common/LumoraException.h>
#include <folivex/FDF/FDFField.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex::FDF {
namespace {

using PDF::FieldType;
using PDF::PDFDoc;

using FDFDocTest = LibraryTest;
using FDFFieldTest = LibraryTest;

// The length is passed along, so zero bytes inside the file don't cut the text short.
std::string GetText(const Ref<Buffer>& file) {
  return {reinterpret_cast<const char*>(file->GetBytes().data()), file->GetSize()};
}
// Gives an empty string when the call succeeds, so comparing with a message also proves that
// something was thrown. The text is looked up again from the error code through LumoraException
// and isn't taken from the caught exception.
std::string GetMessage(const std::function<void()>& call) {
  try {
    call();
    return {};
  } catch (const Exception& failure) {
    return Common::LumoraException::New(failure.GetHResult())->GetMessage().ToUtf8();
  }
}

// The field adds no annotation to the first page. FormsTravel depends on that when it expects
// exactly one annotation after a merge.
Ref<PDFDoc> MakeForm(const String& value) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  doc->FieldCreate("person.name", FieldType::e_text, value);
  return doc;
}

// The way of a form's data: out of one document, through a file, and into another.
TEST_F(FDFDocTest, FormsTravel) {
  // The name has a letter outside ASCII, so the calls that take a path are tested with one too.
  const std::filesystem::path path = std::filesystem::path(testing::TempDir()) / "FDFDocé";
  Ref<PDFDoc> doc = MakeForm("Zoë");
  doc->GetPage(1)->AnnotPushBack(
      PDF::Annot::Create(SDF::SDFDoc::New(doc), PDF::AnnotType::e_Square, PDF::Rect::New(10, 10, 50, 50)));
  // With e_both the result carries the field's value and the square. The source is closed right
  // after this, so the later saves show that the data stands on its own.
  const Ref<FDFDoc> data = doc->FDFExtract(PDF::FDFExtractMode::e_both);
  doc->Close();
  data->SetPDFFileName("Résumé.pdf");
  EXPECT_TRUE(data->IsModified());

  const Ref<Filters::MemoryFilter> fdf_filter = Filters::MemoryFilter::New(0, false);
  const Ref<Filters::MemoryFilter> xfdf_filter = Filters::MemoryFilter::New(0, false);
  data->SaveAsync(fdf_filter)->Get();
  data->SaveAsXFDFAsync(xfdf_filter)->Get();
  // Both filters were made for writing. They have to be switched to reading before they can serve
  // as sources for the copies below.
  fdf_filter->SetAsInputFilter();
  xfdf_filter->SetAsInputFilter();
  const Ref<Buffer> fdf = data->SaveToBufferAsync()->Get(), xfdf = data->SaveAsXFDFToBufferAsync()->Get();
  EXPECT_TRUE(GetText(fdf).starts_with("%FDF-1.2"));
  EXPECT_EQ(GetText(xfdf), data->SaveAsXFDF().ToUtf8());
  const std::string fdf_path = path.string() + ".fdf", xfdf_path = path.string() + ".xfdf";
  data->SaveAsync(fdf_path)->Get();
  data->SaveAsXFDFAsync(xfdf_path)->Get();

  // The same data read back from bytes, paths, filters, a buffer, a string and an SDFDoc. A
  // failure prints the position in this list, so 2 is the FDF filter and 8 the XFDF filter.
  const Ref<FDFDoc> copies[] = {
      FDFDoc::New(fdf->GetBytes()),
      FDFDoc::New(fdf_path),
      FDFDoc::New(fdf_filter),
      FDFDoc::New(SDF::SDFDoc::New(fdf)),
      FDFDoc::CreateFromXFDFAsync(xfdf)->Get(),
      FDFDoc::CreateFromXFDFAsync(xfdf->GetBytes())->Get(),
      FDFDoc::CreateFromXFDFAsync(data->SaveAsXFDF())->Get(),
      FDFDoc::CreateFromXFDFAsync(xfdf_path)->Get(),
      FDFDoc::CreateFromXFDFAsync(xfdf_filter)->Get(),
  };
  for (const Ref<FDFDoc>& copy : copies) {
    // Subtracting the addresses gives the position only because the loop variable is a reference
    // into the array. With a copy it would be meaningless.
    const auto index = &copy - copies;
    EXPECT_EQ(copy->GetPDFFileName(), "Résumé.pdf") << index;
    // A fresh form with an empty value for each copy, so "Zoë" can only have come from the merge.
    const Ref<PDFDoc> target = MakeForm("");
    target->FDFMerge(copy);
    EXPECT_EQ(target->GetField("person.name")->GetValueAsString(), "Zoë") << index;
    EXPECT_EQ(target->GetPage(1)->GetNumAnnots(), 1) << index;
  }
  // Making an FDFDoc from a filter takes the filter over, and the caller's reference then answers
  // as closed.
  EXPECT_EQ(GetFailure([&] { fdf_filter->GetType(); }), RO_E_CLOSED);
  std::filesystem::remove(fdf_path);
  std::filesystem::remove(xfdf_path);
}

TEST_F(FDFDocTest, RefusesWhatItCannotUse) {
  const Ref<FDFDoc> doc = FDFDoc::New();
  const Ref<Filters::IFilter> input = Filters::MemoryFilter::New(4, true);
  const Ref<Filters::IFilter> output = Filters::MemoryFilter::New(0, false);
  // The flag in MemoryFilter::New decides the direction: true makes a filter to read from, which
  // can't be a destination, and false one to write to.
  EXPECT_EQ(GetMessage([&] { doc->SaveAsync(input)->Get(); }),
            "Failed saving FDF: Destination filter does not have write permissions.");
  EXPECT_EQ(GetMessage([&] { doc->SaveAsXFDFAsync(input)->Get(); }),
            "Failed saving XFDF: Destination filter does not have write permissions.");
  EXPECT_EQ(GetMessage([&] { FDFDoc::CreateFromXFDFAsync(output)->Get(); }),
            "Failed opening XFDF: Destination filter does not have read permissions.");
  // The filter still answers after the refused call, unlike one that was taken over in
  // FormsTravel.
  EXPECT_EQ(output->GetType(), 2);
  // The SDFDoc already belongs to doc, and a second FDFDoc over it is refused.
  EXPECT_EQ(GetMessage([&] { FDFDoc::New(doc->GetSDFDoc()); }), "Doc is owned by another FDFDoc");
}

// Readers begin at the end of a file, where the old one would go on.
TEST_F(FDFDocTest, LeavesNothingOfALongerFile) {
  const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New();
  const std::string old(100'000, 'x');
  stream->WriteAt(0, {reinterpret_cast<const std::uint8_t*>(old.data()), old.size()});
  const Ref<Filters::RandomAccessStreamFilter> filter = Filters::RandomAccessStreamFilter::New(stream);
  // Moves the position away before saving, since a filter may come from a caller who has already
  // used it.
  Filters::FilterWriter::New(filter)->Seek(50, 0);
  const Ref<FDFDoc> doc = FDFDoc::New();
  doc->SaveAsync(filter)->Get();
  // An empty FDF takes a few hundred bytes. Had the old content stayed behind it, the size would
  // still be 100000.
  EXPECT_LT(stream->GetSize(), 1000u);
  EXPECT_NE(FDFDoc::New(Filters::InputStreamFilter::New(stream->GetInputStreamAt(0)))->GetFDF(), nullptr);

  // Makes the stream long again, so that the XFDF save has something to cut off as well.
  stream->SetSize(100'000);
  doc->SaveAsXFDFAsync(Filters::RandomAccessStreamFilter::New(stream))->Get();
  EXPECT_EQ(stream->GetSize(), doc->SaveAsXFDF().ToUtf8().size());
}

// It goes on reading from there.
TEST_F(FDFDocTest, SavesOverItsOwnFile) {
  const flx::Scratch scratch;
  const std::vector<std::uint8_t> data(1000, 'x');
  const Ref<FDFDoc> original = FDFDoc::New();
  // The stream hangs below the FDF dictionary, where the loop below looks for it in the saved
  // file.
  original->GetFDF()->Put("Data", original->GetSDFDoc()->CreateIndirectStream(data));
  original->SaveAsync(scratch.Path("data.fdf"))->Get();

  const Ref<FDFDoc> doc = FDFDoc::New(scratch.Path("data.fdf"));
  const Ref<StorageFile> file = StorageFolder::New(scratch.Path("."))->GetFile("data.fdf");
  const Ref<Filters::RandomAccessStreamFilter> filter =
      Filters::RandomAccessStreamFilter::New(file->Open(FileAccessMode::e_read_write));
  // The second round saves over a file that the first round has just written, so doc must still be
  // able to deliver its stream after its source was replaced.
  for (const char* const name : {"a.pdf", "b.pdf"}) {
    doc->SetPDFFileName(name);
    doc->SaveAsync(filter)->Get();
    const Ref<FDFDoc> saved = FDFDoc::New(scratch.Path("data.fdf"));
    EXPECT_EQ(saved->GetPDFFileName(), name);
    const Ref<Filters::IFilter> bytes = saved->GetFDF()->FindObj("Data")->GetDecodedStream();
    // Asks for 2000 bytes where 1000 are expected, so that surplus data would show up too.
    EXPECT_EQ(GetText(Filters::FilterReader::New(bytes)->ReadBuffer(2000)), std::string(1000, 'x'));
  }
}

TEST_F(FDFDocTest, KeepsIdAndCommands) {
  const Ref<FDFDoc> doc = FDFDoc::New();
  EXPECT_EQ(doc->GetID(), nullptr);
  EXPECT_EQ(doc->GetPDFFileName(), "");
  // The root serves as an ID merely because it is an object at hand. Equal object numbers show
  // that the ID refers to it and isn't a copy.
  doc->SetID(doc->GetRoot());
  EXPECT_EQ(doc->GetID()->GetObjNum(), doc->GetRoot()->GetObjNum());
  EXPECT_TRUE(doc->GetFDF()->FindObj("ID"));
  EXPECT_TRUE(doc->GetTrailer()->FindObj("Root")->IsEqual(doc->GetRoot()));
  doc->MergeAnnots("<xfdf><add><square page='0' rect='1,1,9,9' name='a' title='Ada'/></add></xfdf>");
  EXPECT_EQ(doc->GetFDF()->FindObj("Annots")->Size(), 1u);
  const String remove = "<xfdf><delete><id page='0'>a</id></delete></xfdf>";
  // The second argument names the user, and a delete command works only on annotations with that
  // title. Bob leaves Ada's square alone, then Ada removes it and an empty array stays.
  doc->MergeAnnots(remove, "Bob");
  EXPECT_EQ(doc->GetFDF()->FindObj("Annots")->Size(), 1u);
  doc->MergeAnnots(remove, "Ada");
  EXPECT_EQ(doc->GetFDF()->FindObj("Annots")->Size(), 0u);
}

TEST_F(FDFFieldTest, KnowsItsPlace) {
  const Ref<FDFDoc> doc = FDFDoc::New();
  EXPECT_FALSE(doc->GetFieldIterator()->HasNext());
  EXPECT_EQ(doc->GetField("a"), nullptr);
  doc->FieldCreate("a.b", FieldType::e_text, "text");
  // Creates only the leaf "c", as "a" exists since "a.b". The text given for a check box is stored
  // as a name, not as a string.
  const Ref<FDFField> name = doc->FieldCreate("a.c", FieldType::e_check, "On");
  doc->FieldCreate("d", FieldType::e_text, doc->GetRoot());
  EXPECT_TRUE(name->GetValue()->IsName());
  EXPECT_EQ(name->GetName(), "a.c");
  EXPECT_EQ(name->FindAttribute("Kids"), nullptr);

  std::string names;
  const Ref<FDFFieldIterator> position = doc->GetFieldIterator();
  for (; position->HasNext(); position->Next()) {
    const Ref<FDFField> field = position->Current();
    names += field->GetName().ToUtf8() + ' ' + field->GetPartialName().ToUtf8() + ' ';
  }
  // Only fields at the ends of the tree are listed, so "a" itself is missing.
  EXPECT_EQ(names, "a.b b a.c c d d ");
  // Past the end, Current still returns a field, but one without an object. Next throws there.
  EXPECT_EQ(position->Current()->GetSDFObj(), nullptr);
  EXPECT_EQ(GetMessage([&] { position->Next(); }), "Invalid increment operation");
  EXPECT_TRUE(doc->GetFieldIterator("a.c")->Equals(doc->GetFieldIterator("a.c")));
  EXPECT_FALSE(doc->GetFieldIterator("a.c")->Equals(doc));
  // "a" has children and isn't a stop of the iterator, so looking for it gives the end.
  EXPECT_FALSE(doc->GetFieldIterator("a")->HasNext());

  const Ref<FDFField> text = doc->GetField("a.b");
  // From here on name stands for "a.b", so the value set through it is read back through text.
  // That value is the T entry of "d", the string "d".
  name->Assign(text);
  name->SetValue(doc->GetField("d")->GetSDFObj()->FindObj("T"));
  EXPECT_EQ(text->GetValue()->GetAsPDFText(), "d");
  // Objects of another document are refused, both as a value and as the root of the field tree.
  const Ref<SDF::Obj> foreign = FDFDoc::New()->GetRoot();
  EXPECT_NE(GetFailure([&] { name->SetValue(foreign); }), S_OK);
  EXPECT_NE(GetFailure([&] { FDFField::New(text->GetSDFObj(), foreign); }), S_OK);
  EXPECT_EQ(FDFField::New(text->GetSDFObj(), doc->GetFDF()->FindObj("Fields"))->GetName(), "a.b");
}

TEST_F(FDFFieldTest, OutlivesItsTreeHostile) {
  const Ref<FDFDoc> doc = FDFDoc::New();
  const Ref<FDFField> created = doc->FieldCreate("a.b", FieldType::e_text, "text");
  const Ref<FDFFieldIterator> position = doc->GetFieldIterator();
  const Ref<FDFField> listed = position->Current();
  // Cuts the tree away below fields and an iterator that still point into it. Whether the names
  // can still be read is left open, so the results of GetFailure are dropped.
  doc->GetFDF()->Erase("Fields");
  for (const Ref<FDFField>& field : {created, listed}) {
    GetFailure([&] { field->GetName(); });
    GetFailure([&] { field->GetPartialName(); });
  }
  EXPECT_FALSE(position->HasNext());
  position->Current();
  doc->Close();
  // Closing twice is allowed, and fields answer with RO_E_CLOSED afterwards.
  doc->Close();
  EXPECT_EQ(GetFailure([&] { created->GetName(); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex::FDF
