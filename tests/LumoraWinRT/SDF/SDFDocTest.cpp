/*
 * Saves, views, swaps and locks low-level documents, mostly built from the two-page file in
 * memory. The first tests change objects through the catalog, save into memory, to a path and into
 * a filter, then reopen the results to see what arrived. Object handles share the state of the
 * document or set they come from, so closing that makes them fail with RO_E_CLOSED. The lock tests
 * run the other party in threads of their own, because lock levels belong to the thread that took
 * them.
 */
#include <folivex/SDF/SDFDoc.h>

#include <filesystem>
#include <string>
#include <thread>

#include <folivex/Common/LumoraException.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex {
namespace {

using SDF::Obj;
using SDF::SDFDoc;

using SDFDocs = LibraryTest;
using SDFDocThreads = LibraryTest;

// The string gets its own copy with the explicit size, so zero bytes in a file don't cut it short.
std::string GetText(const Ref<Buffer>& file) {
  return {reinterpret_cast<const char*>(file->GetBytes().data()), file->GetSize()};
}

TEST_F(SDFDocs, KeepChangesThroughAllSaves) {
  const std::filesystem::path path = std::filesystem::path(testing::TempDir()) / "SDFDocé.pdf";
  const std::uint8_t data[] = {'d', 'a', 't', 'a'};
  // Opened from bytes, the document has no file name until it is saved to a path.
  const Ref<SDFDoc> doc = SDFDoc::New(GetTwoPages());
  const Ref<Obj> catalog = doc->GetTrailer()->FindObj("Root");
  EXPECT_EQ(doc->GetFileName(), "");
  catalog->Put("Text", doc->CreateIndirectString("é"));
  catalog->Put("Stream", doc->CreateIndirectStream(data));
  catalog->Put("Name", doc->CreateIndirectName("é"));
  // Put returns the object now under the key, so PutBool writes into the new dictionary and not
  // into the catalog.
  catalog->Put("Dict", doc->CreateIndirectDict())->PutBool("A", true);
  EXPECT_TRUE(doc->IsModified());

  // A save into memory leaves nothing out of the next one.
  const Ref<Buffer> first = doc->SaveAsync(0, "")->Get();
  // With an empty header argument, this first save starts with %PDF-1.7.
  EXPECT_TRUE(GetText(first).starts_with("%PDF-1.7"));
  EXPECT_TRUE(doc->IsModified());
  EXPECT_EQ(doc->GetFileName(), "");
  // Unlike the save into memory, a save to a path clears the modified flag and gives the document
  // its name and the header asked for.
  doc->SaveAsync(path.string(), 0, "%PDF-1.6")->Get();
  EXPECT_FALSE(doc->IsModified());
  EXPECT_EQ(doc->GetFileName(), path.string());
  EXPECT_EQ(doc->GetHeader(), "%PDF-1.6");
  // Added after the first save, so that the reopened files can be told apart: the one in memory
  // must lack it, the two later ones must have it.
  catalog->PutNumber("Later", 1);
  doc->SaveAsync(path.string(), 1, "")->Get();

  const Ref<Filters::MemoryFilter> output = Filters::MemoryFilter::New(0, false);
  doc->SaveAsync(output, 0, "")->Get();
  output->SetAsInputFilter();
  // A filter turned to input takes no more output. The call itself throws, before there is an
  // operation to wait for.
  EXPECT_NE(GetFailure([&] { doc->SaveAsync(output, 0, ""); }), S_OK);

  for (const Ref<SDFDoc>& saved : {SDFDoc::New(first), SDFDoc::New(path.string()), SDFDoc::New(output)}) {
    const Ref<Obj> root = saved->GetTrailer()->FindObj("Root");
    EXPECT_EQ(root->FindObj("Text")->GetAsPDFText(), "é");
    EXPECT_EQ(root->FindObj("Stream")->GetRawStreamLength(), 4u);
    // The name was given as "é" and comes back as the six characters \U00E9, since a document's
    // names keep other letters than ASCII in escaped form.
    EXPECT_EQ(root->FindObj("Name")->GetName(), "\\U00E9");
    EXPECT_TRUE(root->FindObj("Dict")->FindObj("A")->GetBool());
    // Both sides are true for the first save and false for the later ones. So this also checks
    // that an empty header doesn't bring the document back from %PDF-1.6 to %PDF-1.7.
    EXPECT_EQ(root->FindObj("Later") == nullptr, saved->GetHeader() == "%PDF-1.7");
    EXPECT_FALSE(saved->IsLinearized());
    EXPECT_EQ(saved->GetLinearizationDict(), nullptr);
    EXPECT_EQ(saved->GetHintStream(), nullptr);
    EXPECT_FALSE(saved->IsEncrypted());
    // Without encryption there is no password to ask for, so this succeeds at once.
    EXPECT_TRUE(saved->InitSecurityHandler());
  }
  std::filesystem::remove(path);
}

TEST_F(SDFDocs, ShareObjectsWithTheirDocument) {
  const Ref<PDF::PDFDoc> doc = PDF::PDFDoc::New(GetTwoPages());
  const Ref<Obj> page = doc->GetPage(1)->GetSDFObj();
  const Ref<SDFDoc> view = SDFDoc::New(doc);
  EXPECT_TRUE(view->GetObj(page->GetObjNum())->IsEqual(page));
  // The file has objects up to 4. A number far beyond them gives a free object, not null.
  EXPECT_TRUE(view->GetObj(1000)->IsFree());
  const Ref<Obj> trailer = page->GetDoc()->GetTrailer();
  EXPECT_TRUE(trailer->IsEqual(view->GetTrailer()));
  // Closing the view ends the view alone: the PDFDoc still counts its pages, and a second Close
  // does nothing.
  view->Close();
  EXPECT_EQ(GetFailure([&] { view->GetTrailer(); }), RO_E_CLOSED);
  EXPECT_EQ(doc->GetPageCount(), 2u);
  view->Close();

  const Ref<SDF::ObjSet> set = SDF::ObjSet::New();
  const Ref<Obj> options = set->CreateIndirectDict();
  options->Put("Text", set->CreateIndirectString("é"));
  options->Put("Name", set->CreateIndirectName("é"));
  // Objects of a set belong to no document and can't be put into one directly. They have to be
  // imported first.
  EXPECT_NE(GetFailure([&] { page->Put("Options", options); }), S_OK);
  const Ref<SDFDoc> owner = SDFDoc::New();
  EXPECT_EQ(owner->GetHeader(), "");
  // The copy takes the text and the name along, which are indirect objects of the set, so it
  // outlives the set's disposal.
  const Ref<Obj> imported = owner->ImportObj(options, true);
  set->Dispose();
  EXPECT_EQ(GetFailure([&] { options->Size(); }), RO_E_CLOSED);
  EXPECT_EQ(imported->FindObj("Text")->GetAsPDFText(), "é");
  // In a set the name isn't escaped: the two UTF-8 bytes of "é", C3 and A9, are read back as one
  // character each.
  EXPECT_EQ(imported->FindObj("Name")->GetName(), "Ã©");

  // A handle stands for its number, not for the contents. After the swap the handle of the
  // dictionary shows the text.
  owner->Swap(imported->GetObjNum(), imported->FindObj("Text")->GetObjNum());
  EXPECT_EQ(imported->GetAsPDFText(), "é");
  EXPECT_TRUE(GetText(owner->SaveAsync(0, "")->Get()).starts_with("%PDF-1.7"));
  owner->Close();
  EXPECT_EQ(GetFailure([&] { imported->GetType(); }), RO_E_CLOSED);
}

// Objects are found in them by their numbers.
TEST_F(SDFDocs, KeepTheNumbersOfObjectStreams) {
  // The two-page file has no object streams. Saving it once writes them, and the saved bytes are
  // opened here.
  const Ref<SDFDoc> doc = SDFDoc::New(SDFDoc::New(GetTwoPages())->SaveAsync(0, "")->Get());
  int stream_count = 0;
  // Number 0 is the head of the free list in a PDF, so the search starts at 1.
  for (std::uint32_t number = 1; number < doc->GetXRefSize(); ++number) {
    const Ref<Obj> obj = doc->GetObj(number);
    const Ref<Obj> type = obj && obj->IsStream() ? obj->FindObj("Type") : nullptr;
    if (!type || type->GetName() != "ObjStm") continue;
    ++stream_count;
    EXPECT_NE(GetFailure([&] { doc->Swap(number, doc->GetTrailer()->FindObj("Root")->GetObjNum()); }), S_OK);
  }
  // Without this the test would also pass if the loop had met no object stream.
  EXPECT_GT(stream_count, 0);
}

TEST_F(SDFDocThreads, LockLevelsOutliveClose) {
  const Ref<SDFDoc> doc = SDFDoc::New(GetTwoPages());
  const auto get_message = [](const auto& call) {
    return Common::LumoraException::New(GetFailure(call))->GetMessage();
  };
  // Tries the lock from a fresh thread, which gives it back itself, as no other thread could. The
  // join comes before the result is read.
  const auto try_elsewhere = [&](std::int32_t milliseconds) {
    bool is_locked = false;
    std::thread([&] {
      is_locked = doc->TimedLock(milliseconds);
      if (is_locked) doc->Unlock();
    }).join();
    return is_locked;
  };
  EXPECT_EQ(get_message([&] { doc->Unlock(); }), "This thread does not have an exclusive lock.");
  EXPECT_EQ(get_message([&] { doc->UnlockRead(); }), "This thread does not have a read lock.");
  doc->LockRead();
  // A thread that holds just a read lock can't move up to the exclusive one: the try throws
  // instead of returning false.
  EXPECT_NE(GetFailure([&] { doc->TryLock(); }), S_OK);
  EXPECT_FALSE(try_elsewhere(10));
  doc->UnlockRead();
  EXPECT_TRUE(try_elsewhere(-1));

  // Three levels are taken here, two exclusive and one for reading. They are given back one by one
  // after Close, and others get their turn after the last.
  doc->Lock();
  EXPECT_TRUE(doc->TryLock());
  doc->LockRead();
  const Ref<IAsyncOperation<Ref<Buffer>>> save = doc->SaveAsync(0, "");
  HResult failure = S_OK;
  std::thread waiting([&] { failure = GetFailure([&] { doc->Lock(); }); });
  // The other thread may come before or after this: both ways it gets no lock of a closed document.
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  doc->Close();
  EXPECT_EQ(GetFailure([&] { doc->Lock(); }), RO_E_CLOSED);
  doc->Unlock();
  doc->UnlockRead();
  // One exclusive level is still held, so the save that was asked for before Close is still
  // waiting. The next Unlock lets it run, and it delivers its bytes although the document is
  // closed.
  EXPECT_EQ(save->GetStatus(), AsyncStatus::e_started);
  doc->Unlock();
  waiting.join();
  EXPECT_EQ(failure, RO_E_CLOSED);
  EXPECT_GT(save->Get()->GetSize(), 0u);
  // No level is left to give back, so the closed document answers like one, not with the message
  // about the missing lock.
  EXPECT_EQ(GetFailure([&] { doc->Unlock(); }), RO_E_CLOSED);
}

// A failure may keep them from it.
TEST_F(SDFDocThreads, ThreadsThatEndLeaveNothingLocked) {
  // Not const, since the last thread takes this reference over.
  Ref<SDFDoc> doc = SDFDoc::New(GetTwoPages());
  std::thread([&] {
    doc->Lock();
    doc->LockRead();
  }).join();
  const auto fail = [&] {
    doc->LockRead();
    throw Exception(E_INVALIDARG, "Halfway");
  };
  EXPECT_EQ(GetFailure([&] { RunAsync(fail)->Get(); }), E_INVALIDARG);
  // The worker of the failed call may need a moment to give up its read level, hence the long
  // wait. An ASSERT, because Unlock makes no sense without the lock.
  ASSERT_TRUE(doc->TimedLock(20000));
  doc->Unlock();
  // The document may go with the thread.
  std::thread([last = std::move(doc)] { last->Lock(); }).join();
}

// Else nobody else would ever get the lock.
TEST_F(SDFDocThreads, ClosedViewsReleaseTheirLevels) {
  const Ref<PDF::PDFDoc> doc = PDF::PDFDoc::New(GetTwoPages());
  const Ref<SDFDoc> view = doc->GetSDFDoc();
  view->Lock();
  view->Close();
  // The level taken before Close can still be given back through the closed view. A second Unlock
  // finds nothing and fails.
  view->Unlock();
  std::thread([&] {
    // In a lambda the ASSERT leaves just the lambda, so a failed try skips the Unlock below.
    ASSERT_TRUE(doc->TryLock());
    doc->Unlock();
  }).join();
  EXPECT_EQ(GetFailure([&] { view->Unlock(); }), RO_E_CLOSED);
}

}  // namespace
}  // namespace folivex
