/*
 * Checks that documents survive being saved: from each kind of source to each kind of target, in
 * place, onto the file they are read from, and through failures, locks and closing. The tables
 * sources and saves hold functions over a Places object, and the first test runs every pair of
 * them. PutNumber leaves marks in the dictionary of page 1 and GetNumbers reads them back, which
 * tells which saves reached a file. The remaining tests cover single rules, such as which file an
 * update goes to, who owns a filter and which thread may wait for a save.
 */
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <folivex/Filters/Filters.h>
#include <folivex/Lumora.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/SignatureHandler.h>
#include <folivex/Runtime/Storage.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex {
namespace {

using PDF::PDFDoc;

using SavesHostile = LibraryTest;

// Where documents of the tests come from and go to.
struct Places {
  // The file and the stream each exist twice, as source and as target, so a save that reaches the
  // wrong one shows in the numbers read back.
  flx::Scratch scratch;
  Ref<IRandomAccessStream> source = InMemoryRandomAccessStream::New(),
                           target = InMemoryRandomAccessStream::New();

  Places() {
    const std::span<const std::uint8_t> file = GetTwoPages();
    scratch.Write("source.pdf", {reinterpret_cast<const char*>(file.data()), file.size()});
    source->WriteAt(0, file);
    // Shorter documents must not leave this behind.
    target->WriteAt(0, std::vector<std::uint8_t>(100'000, 'x'));
    scratch.Write("target.pdf", std::string(100'000, 'x'));
  }
  Ref<StorageFile> GetFile(const char* name) const {
    return StorageFolder::New(scratch.Path("."))->GetFile(name);
  }
};

// Does not override the writing methods, so it stands for a source that cannot take a save in
// place.
struct ReadOnlyStream final : RandomAccessStream {
  explicit ReadOnlyStream(Ref<IRandomAccessStream> stream) : base(std::move(stream)) {}
  // As little at a time as streams may deliver.
  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    // Callers that ask for more than 100 bytes get a short read and have to ask again for the
    // rest.
    return base->ReadAt(offset, buffer.first(std::min<std::size_t>(buffer.size(), 100)));
  }
  std::uint64_t GetSize() override { return base->GetSize(); }
  Ref<IRandomAccessStream> base;
};

// The parameter type turns a reference to a concrete filter into one to IFilter before the
// overload of New is chosen.
Ref<PDFDoc> OpenFilter(const Ref<Filters::IFilter>& filter) { return PDFDoc::New(filter); }

// Takes a snapshot, so a document opened from it is independent of later writes to the stream. A
// single ReadAt has to fill the buffer, which rules out streams with short reads such as
// ReadOnlyStream.
Ref<Buffer> ReadAll(const Ref<IRandomAccessStream>& stream) {
  auto bytes = Make<Buffer>(stream->GetSize());
  stream->ReadAt(0, bytes->GetBytes());
  return bytes;
}

const struct Source {
  const char* name;
  std::function<Ref<PDFDoc>(Places&)> open;
  // Opens what a save in place left. Null when there is no such save.
  std::function<Ref<PDFDoc>(Places&)> open_again;
} sources[] = {
    {"bytes", [](Places&) { return PDFDoc::New(GetTwoPages()); }, nullptr},
    {"buffer", [](Places& places) { return PDFDoc::New(ReadAll(places.source)); }, nullptr},
    {"path", [](Places& places) { return PDFDoc::New(places.scratch.Path("source.pdf")); }, nullptr},
    {"input stream", [](Places& places) { return PDFDoc::New(places.source->GetInputStreamAt(0)); }, nullptr},
    {"read-only stream",
     [](Places& places) {
       const Ref<IRandomAccessStream> stream = Make<ReadOnlyStream>(places.source);
       // Opening must read from the start of the stream, wherever its position happens to be.
       stream->Seek(50);
       return PDFDoc::New(stream);
     },
     nullptr},
    {"stream", [](Places& places) { return PDFDoc::New(places.source); },
     [](Places& places) { return PDFDoc::New(ReadAll(places.source)); }},
    {"stream of a file",
     [](Places& places) {
       return PDFDoc::New(places.GetFile("source.pdf")->Open(FileAccessMode::e_read_write));
     },
     [](Places& places) { return PDFDoc::New(places.scratch.Path("source.pdf")); }},
    {"storage file", [](Places& places) { return PDFDoc::New(places.GetFile("source.pdf")); },
     [](Places& places) { return PDFDoc::New(places.scratch.Path("source.pdf")); }},
    {"filter",
     [](Places& places) { return OpenFilter(Filters::MappedFile::New(places.scratch.Path("source.pdf"))); },
     nullptr},
};

// A row pairs a way to save with a way to open the target afresh. The fresh document is read from
// the target alone and owes nothing to the one that was saved.
const struct Save {
  const char* name;
  std::function<void(Places&, PDFDoc&, std::uint32_t)> save;
  std::function<Ref<PDFDoc>(Places&)> open;
  // Whether the document reads from there afterwards.
  bool moves;
} saves[] = {
    {"to a path",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       doc.SaveAsync(places.scratch.Path("target.pdf"), flags)->Get();
     },
     [](Places& places) { return PDFDoc::New(places.scratch.Path("target.pdf")); }, true},
    {"to a stream",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) { doc.SaveAsync(places.target, flags)->Get(); },
     [](Places& places) { return PDFDoc::New(ReadAll(places.target)); }, true},
    {"to a storage file",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       doc.SaveAsync(places.GetFile("target.pdf"), flags)->Get();
     },
     [](Places& places) { return PDFDoc::New(places.scratch.Path("target.pdf")); }, true},
    {"to an output stream",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       doc.SaveAsync(places.target->GetOutputStreamAt(0), flags)->Get();
     },
     [](Places& places) { return PDFDoc::New(ReadAll(places.target)); }, false},
    {"to a filter",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       const Ref<Filters::IFilter> filter = Filters::RandomAccessStreamFilter::New(places.target);
       doc.SaveAsync(filter, flags)->Get();
     },
     [](Places& places) { return PDFDoc::New(ReadAll(places.target)); }, false},
    {"to a buffer",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       // WriteAt does not shorten the stream, so the old 100,000 bytes have to be dropped by hand
       // here. For the other rows that is up to the save itself.
       places.target->SetSize(0);
       places.target->WriteAt(0, doc.SaveToBufferAsync(flags)->Get()->GetBytes());
     },
     [](Places& places) { return PDFDoc::New(ReadAll(places.target)); }, false},
    {"a copy to a stream",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) { doc.SaveCopyAsync(places.target, flags)->Get(); },
     [](Places& places) { return PDFDoc::New(ReadAll(places.target)); }, false},
    {"a copy to a storage file",
     [](Places& places, PDFDoc& doc, std::uint32_t flags) {
       doc.SaveCopyAsync(places.GetFile("target.pdf"), flags)->Get();
     },
     [](Places& places) { return PDFDoc::New(places.scratch.Path("target.pdf")); }, false},
};

void PutNumber(PDFDoc& doc, const char* key, double value) {
  doc.GetPage(1)->GetSDFObj()->PutNumber(key, value);
}
// Gives one character for each key, with a dash where it is missing: "12-" means that First and
// Second were saved and Third was not. This works as long as the values have a single digit.
std::string GetNumbers(const Ref<PDFDoc>& doc) {
  std::string numbers;
  const Ref<SDF::Obj> page = doc->GetPage(1)->GetSDFObj();
  for (const char* const key : {"First", "Second", "Third"}) {
    const Ref<SDF::Obj> number = page->FindObj(key);
    numbers += number ? std::to_string(static_cast<int>(number->GetNumber())) : "-";
  }
  return numbers;
}

// Full saves into streams go through a file there.
struct TempFolder {
  explicit TempFolder(const std::string& path) { Lumora::SetTempPath(path); }
  // Goes back to the test directory and not to the path set before, so these objects should not be
  // nested.
  ~TempFolder() { Lumora::SetTempPath(testing::TempDir()); }
};

// A single save passes also when the document has lost track of its file.
TEST_F(SavesHostile, EachSourceTakesEachSaveAndOneInPlace) {
  for (const Source& source : sources) {
    for (const Save& save : saves) {
      for (const std::uint32_t flags : {0U, 1U}) {
        SCOPED_TRACE(std::string(source.name) + ", saved " + save.name + " with " + std::to_string(flags));
        // Locals go in reverse order: first doc lets go of its files, then TempFolder resets the
        // path, and the scratch folders go last.
        Places places;
        const flx::Scratch temp_files;
        const TempFolder folder(temp_files.Path(""));
        const Ref<PDFDoc> doc = source.open(places);
        PutNumber(*doc, "First", 1);
        save.save(places, *doc, flags);
        EXPECT_EQ(GetNumbers(save.open(places)), "1--");
        // A save to a place that the document does not move to is a copy, so the changes still
        // count as unsaved.
        EXPECT_EQ(doc->IsModified(), !save.moves);
        EXPECT_TRUE(temp_files.Names().empty());

        PutNumber(*doc, "Second", 2);
        // After a save that moved the document, an in-place save goes to the target. Otherwise it
        // goes to the source, or has to fail if the source cannot take one.
        const auto& open_again = save.moves ? save.open : source.open_again;
        EXPECT_EQ(GetFailure([&] { doc->SaveAsync()->Get(); }) == S_OK, open_again != nullptr);
        if (!open_again) continue;
        EXPECT_EQ(GetNumbers(open_again(places)), "12-");
        PutNumber(*doc, "Third", 3);
        doc->SaveAsync(0)->Get();
        EXPECT_EQ(GetNumbers(open_again(places)), "123");
        EXPECT_EQ(GetNumbers(doc), "123");
        // In-place saves must not reach a target that the document did not move to, so such a
        // target still holds the first number alone.
        EXPECT_EQ(GetNumbers(save.open(places)), save.moves ? "123" : "1--");
      }
    }
  }
}

TEST_F(SavesHostile, CopiesOntoTheSourceAreSaves) {
  Places places, others;
  // Also through the objects, which know nothing of the stream.
  const Ref<PDFDoc> doc = PDFDoc::New(others.source);
  PutNumber(*doc, "First", 1);
  // CloneStream gives a different object over the same bytes, so comparing references would not
  // reveal that the target is the source.
  const Ref<Filters::IFilter> filter = Filters::RandomAccessStreamFilter::New(others.source->CloneStream());
  doc->GetSDFDoc()->SaveAsync(filter, 0, "%PDF-1.5")->Get();
  EXPECT_EQ(GetNumbers(PDFDoc::New(ReadAll(others.source))), "1--");
  EXPECT_FALSE(doc->IsModified());
  // Page 2 is read for the first time after its file was replaced. Offsets remembered from the old
  // bytes would lead to the wrong place.
  EXPECT_EQ(doc->GetPage(2)->GetRotation(), PDF::PageRotate::e_90);

  const Ref<PDFDoc> from_stream = PDFDoc::New(places.source, "name.pdf");
  EXPECT_EQ(from_stream->GetFileName(), String("name.pdf"));
  PutNumber(*from_stream, "First", 1);
  from_stream->SaveCopyAsync(places.source->CloneStream(), 0)->Get();
  EXPECT_EQ(GetNumbers(PDFDoc::New(ReadAll(places.source))), "1--");
  EXPECT_EQ(from_stream->GetPage(2)->GetRotation(), PDF::PageRotate::e_90);

  const Ref<PDFDoc> from_path = PDFDoc::New(places.scratch.Path("source.pdf"));
  PutNumber(*from_path, "First", 1);
  // Here the document was opened by path and the target is a stream, so what they have in common
  // is the file underneath.
  from_path->SaveCopyAsync(places.GetFile("source.pdf")->Open(FileAccessMode::e_read_write), 0)->Get();
  EXPECT_EQ(from_path->GetPage(2)->GetRotation(), PDF::PageRotate::e_90);
  EXPECT_EQ(GetNumbers(PDFDoc::New(places.scratch.Path("source.pdf"))), "1--");
}

// The writer is ahead of the reader there, and passes its data on in pieces.
TEST_F(SavesHostile, OutputStreamsMayLeadToTheSource) {
  const Places places;
  const std::string path = places.scratch.Path("source.pdf");
  std::vector<std::uint8_t> data(300'000);
  // The pattern repeats every 251 bytes, which does not divide the usual block sizes: the byte at
  // 4096 is 80, not 0. A block that is lost, repeated or misplaced therefore changes the data.
  for (std::size_t i = 0; i < data.size(); ++i) data[i] = static_cast<std::uint8_t>(i % 251);
  const auto read_data = [](PDFDoc& doc) {
    const Ref<Filters::IFilter> filter = doc.GetRoot()->FindObj("Data")->GetDecodedStream();
    // The limit is well above the 300,000 bytes stored, so surplus data would show up in the
    // comparison as well.
    const Ref<Buffer> bytes = Filters::FilterReader::New(filter)->ReadBuffer(1'000'000);
    return std::vector<std::uint8_t>(bytes->GetBytes().begin(), bytes->GetBytes().end());
  };
  const Ref<PDFDoc> original = PDFDoc::New(GetTwoPages());
  original->GetRoot()->Put("Data", original->CreateIndirectStream(data));
  original->SaveAsync(path, 0)->Get();
  for (const bool through_filter : {false, true}) {
    const Ref<PDFDoc> doc = PDFDoc::New(path);
    // The first round adds 1000 characters, and the second puts a single one in their place in the
    // file just written. Objects thus get other offsets than in the file that is still being read.
    doc->GetRoot()->PutString("Before", std::string(through_filter ? 1 : 1000, 'x'));
    const Ref<IOutputStream> stream =
        places.GetFile("source.pdf")->Open(FileAccessMode::e_read_write)->GetOutputStreamAt(0);
    const Ref<Filters::IFilter> filter = Filters::OutputStreamFilter::New(stream);
    (through_filter ? doc->SaveAsync(filter, 0) : doc->SaveAsync(stream, 0))->Get();
    // The open document must read the large stream correctly after its own file was overwritten,
    // and a fresh one must find the same data.
    EXPECT_EQ(read_data(*doc), data);
    EXPECT_EQ(read_data(*PDFDoc::New(path)), data);
  }
}

// Fails to write once it is told to.
struct FullStream final : RandomAccessStream {
  explicit FullStream(Ref<IRandomAccessStream> stream) : base(std::move(stream)) {}
  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override {
    return base->ReadAt(offset, buffer);
  }
  void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    // Half of the bytes arrive before the failure, as on a disk that fills up during a write, so
    // the stream is left with a partial update to undo.
    if (is_full) {
      base->WriteAt(offset, bytes.first(bytes.size() / 2));
      throw Exception(0x80070070, "The disk is full");
    }
    base->WriteAt(offset, bytes);
  }
  // Still true when the stream is full, so the failure comes in the middle of a save and not from
  // a check at its start. SetSize goes on working as well, which allows the stream to be cut back.
  bool CanWrite() override { return true; }
  std::uint64_t GetSize() override { return base->GetSize(); }
  void SetSize(std::uint64_t size) override { base->SetSize(size); }
  Ref<IRandomAccessStream> base;
  bool is_full = false;
};

TEST_F(SavesHostile, FailuresLoseNothing) {
  Places places;
  const flx::Scratch temp_files;
  const TempFolder folder(temp_files.Path(""));
  const auto stream = Make<FullStream>(places.source);
  const Ref<PDFDoc> doc = PDFDoc::New(Ref<IRandomAccessStream>(stream));
  PutNumber(*doc, "First", 1);
  const std::uint64_t old_size = stream->GetSize();
  stream->is_full = true;
  // The failed update has to remove what it appended: the size is as before, the file opens
  // without the new number, and the document still counts as modified.
  EXPECT_NE(GetFailure([&] { doc->SaveAsync()->Get(); }), S_OK);
  EXPECT_EQ(stream->GetSize(), old_size);
  EXPECT_EQ(GetNumbers(PDFDoc::New(ReadAll(places.source))), "---");
  EXPECT_TRUE(doc->IsModified());

  // With flags 0 the stream is rewritten from a temporary file. When that fails halfway the stream
  // is damaged, so the temporary file must stay and the document must remain readable.
  EXPECT_NE(GetFailure([&] { doc->SaveAsync(0)->Get(); }), S_OK);
  EXPECT_EQ(GetNumbers(doc), "1--");
  ASSERT_EQ(temp_files.Names().size(), 1U) << "The only good version";
  EXPECT_EQ(GetNumbers(PDFDoc::New(temp_files.Path(temp_files.Names()[0]))), "1--");
  stream->is_full = false;
  PutNumber(*doc, "Second", 2);
  // Once writing works again, the same document can repair the stream, and both numbers arrive.
  doc->SaveAsync()->Get();
  EXPECT_EQ(GetNumbers(PDFDoc::New(ReadAll(places.source))), "12-");
}

TEST_F(SavesHostile, RefuseWhatCannotWork) {
  Places places;
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<IRandomAccessStream> reader = Make<ReadOnlyStream>(places.source);
  // There is no Get here, so the refusal has to come from the call itself, before an operation is
  // returned. The shift compares just the upper half of the code, whatever the lower 16 bits are.
  EXPECT_EQ(GetFailure([&] { doc->SaveAsync(reader, 0); }) >> 16, 0xA0BCU);
  EXPECT_EQ(GetFailure([&] { doc->SaveCopyAsync(reader, 0); }) >> 16, 0xA0BCU);
  EXPECT_EQ(GetFailure([&] { doc->SaveCopyAsync(Ref<IRandomAccessStream>(), 0); }), E_POINTER);
  const Ref<Filters::IFilter> input = Filters::MemoryFilter::New(4, true);
  EXPECT_EQ(GetFailure([&] { doc->SaveAsync(input, 0); }) >> 16, 0xA0BCU);
  const Ref<Filters::IFilter> output = Filters::MemoryFilter::New(4, false);
  EXPECT_EQ(GetFailure([&] { PDFDoc::New(output); }) >> 16, 0xA0BCU);
  // A failed open must not take the filter from its caller.
  EXPECT_EQ(output->GetType(), 2) << "It is still there";
  EXPECT_NE(GetFailure([&] { PDFDoc::New(std::span<const std::uint8_t>()); }), S_OK);
  EXPECT_EQ(GetFailure([&] { PDFDoc::New(places.GetFile("none.pdf")); }), 0x80070002U);

  const Ref<Filters::IFilter> file = Filters::MappedFile::New(places.scratch.Path("source.pdf"));
  const Ref<PDFDoc> owner = PDFDoc::New(file);
  // A successful open takes the filter over, so the old reference counts as closed and cannot open
  // a second document.
  EXPECT_EQ(GetFailure([&] { file->GetType(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { PDFDoc::New(file); }), RO_E_CLOSED);

  // A save that was started finishes.
  const Ref<IAsyncOperation<Ref<Buffer>>> save = owner->SaveToBufferAsync(0);
  // The operation holds what it needs, so closing the document right after the start does not cut
  // it short.
  owner->Close();
  EXPECT_EQ(PDFDoc::New(save->Get())->GetPageCount(), 2U);
}

TEST_F(SavesHostile, BothClassesShareADocument) {
  const Ref<SDF::SDFDoc> objects = SDF::SDFDoc::New(GetTwoPages());
  // Both wrappers stand for one document: a change made through doc marks objects as modified, and
  // closing objects also closes doc and the page taken from it.
  const Ref<PDFDoc> doc = PDFDoc::New(objects);
  PutNumber(*doc, "First", 1);
  EXPECT_TRUE(objects->IsModified());
  const Ref<PDF::Page> page = doc->GetPage(2);
  objects->Close();
  EXPECT_EQ(GetFailure([&] { doc->GetPageCount(); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { page->GetIndex(); }), RO_E_CLOSED);
}

// An update for the wrong file would ruin that.
TEST_F(SavesHostile, NoticeWhenOthersSave) {
  Places places;
  const Ref<PDFDoc> doc = PDFDoc::New(places.source);
  PutNumber(*doc, "First", 1);
  // This save goes through the object layer and moves the document to the path. The update that
  // follows must be appended there, since its offsets would not fit the old stream, which stays
  // untouched.
  doc->GetSDFDoc()->SaveAsync(places.scratch.Path("target.pdf"), 0, "")->Get();
  PutNumber(*doc, "Second", 2);
  doc->SaveAsync()->Get();
  EXPECT_EQ(GetNumbers(PDFDoc::New(places.scratch.Path("target.pdf"))), "12-");
  EXPECT_EQ(GetNumbers(PDFDoc::New(ReadAll(places.source))), "---");
}

TEST_F(SavesHostile, LevelsOutliveTheDocument) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  EXPECT_TRUE(doc->CanLock());
  EXPECT_NE(GetFailure([&] { doc->Unlock(); }), S_OK);
  doc->LockRead();
  // A thread that holds a read lock cannot raise it to a write lock. Waiting would mean waiting
  // for itself, so the call fails.
  EXPECT_NE(GetFailure([&] { doc->Lock(); }), S_OK);
  doc->UnlockRead();
  doc->Lock();
  doc->LockRead();
  // The write level is released before the read level taken inside it. The read level still keeps
  // another thread from writing, so TryLock fails there.
  doc->Unlock();
  std::thread([&] { EXPECT_FALSE(doc->TryLock()); }).join();
  doc->UnlockRead();
  EXPECT_TRUE(doc->TryLock(-5));

  // Either order of the two threads gives the same result: a Lock that already waits ends with
  // RO_E_CLOSED, and so does one that starts after Close.
  std::thread waiting([&] { EXPECT_EQ(GetFailure([&] { doc->Lock(); }), RO_E_CLOSED); });
  doc->Close();
  // The level taken by TryLock can still be released after Close. A second Unlock has nothing left
  // to release and reports the closed document.
  doc->Unlock();
  waiting.join();
  EXPECT_EQ(GetFailure([&] { doc->Unlock(); }), RO_E_CLOSED);
}

TEST_F(SavesHostile, FailWhereTheyWouldWaitForEver) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  for (const bool writes : {false, true}) {
    writes ? doc->Lock() : doc->LockRead();
    // The save needs the lock that this thread holds, and this thread would be blocked in Get, so
    // E_FAIL takes the place of a deadlock.
    EXPECT_EQ(GetFailure([&] { doc->SaveToBufferAsync(0)->Get(); }), E_FAIL);
    // Another thread can wait until the lock is free.
    const auto save = doc->SaveToBufferAsync(0);
    std::thread waiting([&] { EXPECT_EQ(GetFailure([&] { save->Get(); }), S_OK); });
    writes ? doc->Unlock() : doc->UnlockRead();
    waiting.join();
  }
}

// A stub to be stored and found again by its id; its signature is a fixed value that does not
// depend on the data.
struct TestHandler final : PDF::ISignatureHandler {
  String GetName() override { return "Test"; }
  void AppendData(std::span<const std::uint8_t>) override {}
  bool Reset() override { return true; }
  std::vector<std::uint8_t> CreateSignature() override { return {1, 2, 3}; }
};

TEST_F(SavesHostile, DocumentsKeepSignatureHandlers) {
  const Ref<PDFDoc> doc = PDFDoc::New();
  const Ref<PDF::ISignatureHandler> handler = Make<TestHandler>();
  const std::uint64_t id = doc->AddSignatureHandler(handler);
  EXPECT_EQ(doc->GetSignatureHandler(id), handler);
  // An unknown id is ignored, so this comes first to show that it neither fails nor stops the real
  // id from working.
  doc->RemoveSignatureHandler(id + 1);
  doc->RemoveSignatureHandler(id);
  EXPECT_EQ(doc->GetSignatureHandler(id), nullptr);
  // After the removal the reference held here is the last one, so the document has let go of the
  // handler.
  EXPECT_EQ(handler.use_count(), 1);
  EXPECT_EQ(GetFailure([&] { doc->AddSignatureHandler(nullptr); }), E_POINTER);
  EXPECT_NE(GetFailure([&] { doc->AddStdSignatureHandler("/no/such/key.p12", "password"); }), S_OK);
}

}  // namespace
}  // namespace folivex
