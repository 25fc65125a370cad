/*
 * Checks how long objects taken from a document stay usable. They keep the document alive when the
 * caller lets go of it, but fail with RO_E_CLOSED once it is closed, or once they are disposed or
 * erased themselves. A table gives, for each kind of object, a maker that builds it and returns a
 * call using it; two tests run through this table, one dropping the document between the two steps
 * and one closing it. The last test closes a document while three threads read from it.
 */
#include <atomic>
#include <functional>
#include <thread>

#include <folivex/FDF/FDFDoc.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/Action.h>
#include <folivex/PDF/Annot.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/Content/Element.h>
#include <folivex/PDF/Content/ElementReader.h>
#include <folivex/PDF/Content/Font.h>
#include <folivex/PDF/Content/Image.h>
#include <folivex/PDF/Destination.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/FileSpec.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/PDFDocInfo.h>
#include <folivex/PDF/PDFDocViewPrefs.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/PageLabel.h>
#include <folivex/PDF/Tools/Convert.h>
#include <folivex/PDF/Tools/TextExtractor.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/SDF/SecurityHandler.h>
#include <folivex/SDF/Trees.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex {
namespace {

using PDF::Page;
using PDF::PDFDoc;

using Lifetime = LibraryTest;
using LifetimeHostile = LibraryTest;
using LifetimeThreads = LibraryTest;

// Everything that points into a document: a maker, which gives a call that needs it.
const struct {
  // Printed when a check fails, as the loops over the table would not show which row it was.
  const char* name;
  // Making and using are separate steps so that a test can act on the document in between. The
  // returned call must capture the object and never the document: a captured document would stay
  // alive by itself, and ObjectsKeepTheirDocument would prove nothing.
  std::function<std::function<void()>(const Ref<PDFDoc>&)> make;
} makers[] = {
    {"Page", [](const Ref<PDFDoc>& doc) { return [page = doc->GetPage(1)] { page->GetIndex(); }; }},
    {"PageIterator",
     [](const Ref<PDFDoc>& doc) { return [position = doc->GetPageIterator()] { position->Current(); }; }},
    {"Annot",
     [](const Ref<PDFDoc>& doc) {
       // The page's own dictionary is wrapped as an annotation, which saves creating one. What
       // counts is that GetType has to reach into the document.
       return [annot = PDF::Annot::New(doc->GetPage(1)->GetSDFObj())] { annot->GetType(); };
     }},
    {"Action", [](const Ref<PDFDoc>& doc) { return [action = doc->GetOpenAction()] { action->IsValid(); }; }},
    {"Destination",
     [](const Ref<PDFDoc>& doc) {
       return [dest = PDF::Destination::CreateFit(doc->GetPage(1))] { dest->GetPage(); };
     }},
    {"FileSpec",
     [](const Ref<PDFDoc>& doc) {
       return [file = PDF::FileSpec::CreateURL(doc->GetSDFDoc(), "a")] { file->GetFilePath(); };
     }},
    {"Bookmark",
     [](const Ref<PDFDoc>& doc) { return [item = PDF::Bookmark::Create(doc, "a")] { item->GetTitle(); }; }},
    {"PageLabel",
     [](const Ref<PDFDoc>& doc) { return [label = doc->GetPageLabel(1)] { label->GetStart(); }; }},
    {"PDFDocInfo", [](const Ref<PDFDoc>& doc) { return [info = doc->GetDocInfo()] { info->GetTitle(); }; }},
    {"PDFDocViewPrefs",
     [](const Ref<PDFDoc>& doc) { return [prefs = doc->GetViewPrefs()] { prefs->GetPageMode(); }; }},
    {"Obj",
     [](const Ref<PDFDoc>& doc) {
       return [obj = doc->GetPage(1)->GetSDFObj()->FindObj("MediaBox")] { obj->IsArray(); };
     }},
    {"DictIterator",
     [](const Ref<PDFDoc>& doc) {
       // The page and its dictionary are temporaries here, so the iterator has to hold on to what
       // it walks through.
       return [entry = doc->GetPage(1)->GetSDFObj()->DictBegin()] { entry->Value(); };
     }},
    {"SDFDoc", [](const Ref<PDFDoc>& doc) { return [view = doc->GetSDFDoc()] { view->GetTrailer(); }; }},
    {"SecurityHandler",
     [](const Ref<PDFDoc>& doc) {
       // The handler is given to the document and read back, so that the captured one comes from
       // the document and not straight from New.
       doc->SetSecurityHandler(SDF::SecurityHandler::New());
       return [handler = doc->GetSecurityHandler()] { handler->IsChanged(); };
     }},
    {"GState",
     [](const Ref<PDFDoc>& doc) {
       // The single operator q, which saves the graphics state, is enough for Next to give an
       // element. The maker lets go of the reader and the element when it returns, so the state
       // has to work without their help.
       const Ref<SDF::Obj> content = doc->GetSDFDoc()->CreateIndirectStream(std::vector<std::uint8_t>{'q'});
       const Ref<PDF::ElementReader> reader = PDF::ElementReader::New();
       reader->Begin(content);
       return [state = reader->Next()->GetGState()] { state->GetFont(); };
     }},
    {"TextExtractorLine",
     [](const Ref<PDFDoc>& doc) {
       const Ref<PDF::TextExtractor> extractor = PDF::TextExtractor::New();
       extractor->Begin(doc->GetPage(1));
       return [line = extractor->GetFirstLine()] { line->GetNextLine(); };
     }},
    {"Field",
     [](const Ref<PDFDoc>& doc) {
       return [field = doc->FieldCreate("name", PDF::FieldType::e_text)] { field->GetName(); };
     }},
    {"FieldIterator",
     [](const Ref<PDFDoc>& doc) {
       // Without a field, Current would have nothing to give.
       doc->FieldCreate("name", PDF::FieldType::e_text);
       return [position = doc->GetFieldIterator()] { position->Current()->GetName(); };
     }},
    {"FDFDoc",
     [](const Ref<PDFDoc>& doc) {
       // There are two layers over the document here, an SDFDoc and the FDFDoc on top, and closing
       // the document has to reach through both.
       return [data = FDF::FDFDoc::New(SDF::SDFDoc::New(doc))] { data->GetFDF(); };
     }},
    {"web package",
     [](const Ref<PDFDoc>& doc) {
       // The conversion is asked for in the maker but read in the returned call, so closing in
       // between must make the reading fail.
       return [package = PDF::Convert::ToQdx(doc)] { Filters::FilterReader::New(package)->Get(); };
     }},
    {"ConversionMonitor",
     [](const Ref<PDFDoc>& doc) {
       // All the work is left to the returned call: Next is repeated until it gives false, and the
       // filter is read after that.
       return [monitor = PDF::Convert::ToQdxWithMonitor(doc, PDF::QDXOutputOptions::New())] {
         while (monitor->Next()) {
         }
         Filters::FilterReader::New(monitor->Filter())->Get();
       };
     }},
    {"NameTree",
     [](const Ref<PDFDoc>& doc) {
       return [tree = SDF::NameTree::Create(doc->GetSDFDoc(), "Dests")] { tree->GetIterator(); };
     }},
    {"NumberTreeIterator",
     [](const Ref<PDFDoc>& doc) {
       // The tree starts from an empty dictionary and gets one entry, so that its iterator has a
       // value to stand on.
       const Ref<SDF::NumberTree> tree = SDF::NumberTree::New(doc->GetSDFDoc()->CreateIndirectDict());
       tree->Put(1, doc->GetPage(1)->GetSDFObj());
       return [entry = tree->GetIterator()] { entry->Value(); };
     }},
    {"Font",
     [](const Ref<PDFDoc>& doc) {
       return [font = PDF::Font::CreateStandardType1Font(doc, PDF::StandardType1Font::e_symbol)] {
         font->GetWidth('a');
       };
     }},
    {"FontCharCodeIterator",
     [](const Ref<PDFDoc>& doc) {
       const auto font = PDF::Font::CreateStandardType1Font(doc, PDF::StandardType1Font::e_symbol, true);
       return [code = font->GetCharCodeIterator()] { code->Next(); };
     }},
    {"Image",
     [](const Ref<PDFDoc>& doc) {
       // A mask has one bit for a pixel and its rows are padded to whole bytes, so 1 by 1 pixels
       // need one byte.
       const std::vector<std::uint8_t> samples(1);
       return [mask = PDF::Image::CreateImageMask(doc->GetSDFDoc(), samples, 1, 1)] { mask->GetMask(); };
     }},
    {"Group",
     [](const Ref<PDFDoc>& doc) {
       return [group = PDF::OCG::Group::Create(doc, "a")] { group->IsValid(); };
     }},
    {"Context",
     [](const Ref<PDFDoc>& doc) {
       // The context is the sole thing captured, so it reaches the document by way of a
       // configuration that nobody else here holds.
       return [context = PDF::OCG::Context::New(PDF::OCG::Config::Create(doc, true))] {
         context->GetOCDrawMode();
       };
     }},
};

TEST_F(LifetimeHostile, ObjectsKeepTheirDocument) {
  for (const auto& maker : makers) {
    // The document is a temporary that is gone at the end of this line. Whatever the call needs is
    // then kept alive by the captured object alone.
    const auto use = maker.make(PDFDoc::New(GetTwoPages()));
    EXPECT_EQ(GetFailure(use), S_OK) << maker.name;
  }
}

TEST_F(LifetimeHostile, CloseEndsThemAll) {
  for (const auto& maker : makers) {
    const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
    const auto use = maker.make(doc);
    // The object was made while the document was open, so the failure below comes from closing and
    // not from making.
    doc->Close();
    EXPECT_EQ(GetFailure(use), RO_E_CLOSED) << maker.name;
    EXPECT_EQ(GetFailure([&] { doc->GetPageCount(); }), RO_E_CLOSED);
    // Closing again, and disposing after that, must be harmless.
    doc->Close();
    doc->Dispose();
  }
}

TEST_F(LifetimeHostile, DisposedObjectsFailAlone) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1), same_page = doc->GetPage(1);
  const Ref<SDF::Obj> obj = page->GetSDFObj();
  obj->Dispose();
  // Disposing twice is allowed.
  obj->Dispose();
  EXPECT_EQ(GetFailure([&] { obj->IsArray(); }), RO_E_CLOSED);
  // A disposed argument and a null one are told apart: RO_E_CLOSED for the first, E_POINTER for
  // the second.
  EXPECT_EQ(GetFailure([&] { Page::New(obj); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { Page::New(Ref<SDF::Obj>()); }), E_POINTER);
  // Dispose ends one object, not the page behind it. A page fetched earlier still works, and
  // GetSDFObj gives a usable object although the one it gave before was disposed.
  EXPECT_EQ(same_page->GetIndex(), 1);
  EXPECT_EQ(Page::New(page->GetSDFObj())->GetIndex(), 1);
}

TEST_F(LifetimeHostile, ErasedObjectsFail) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<SDF::Obj> page = doc->GetPage(1)->GetSDFObj();
  // Both are fetched before the erasing. Entry 2 of the box is its right edge, 200 on the first
  // page.
  const Ref<SDF::Obj> box = page->FindObj("MediaBox"), width = box->GetAt(2);
  EXPECT_EQ(width->GetNumber(), 200);
  page->Erase("MediaBox");
  // Erasing the array also ends the number inside it, though that was never erased by itself.
  EXPECT_EQ(GetFailure([&] { box->GetAt(2); }), RO_E_CLOSED);
  EXPECT_EQ(GetFailure([&] { width->GetNumber(); }), RO_E_CLOSED);
  EXPECT_EQ(page->FindObj("MediaBox"), nullptr);

  // Putting a number under a key that is in use replaces the object there. The first one is gone,
  // and the second reads 2.
  const Ref<SDF::Obj> old_number = page->PutNumber("Number", 1);
  const Ref<SDF::Obj> new_number = page->PutNumber("Number", 2);
  EXPECT_EQ(GetFailure([&] { old_number->GetNumber(); }), RO_E_CLOSED);
  EXPECT_EQ(new_number->GetNumber(), 2);
}

TEST_F(LifetimeThreads, CloseNeedsNoLock) {
  // Where Close falls among the reads is up to chance, so many rounds are needed to hit different
  // moments.
  for (int round = 0; round < 200; ++round) {
    const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
    std::atomic<int> ready_count = 0;
    std::thread threads[3];
    for (std::thread& thread : threads) {
      thread = std::thread([&] {
        // The page is fetched before the thread reports itself ready, so Close can't come before
        // it. Each thread has its own page object, but all share the document.
        const Ref<Page> page = doc->GetPage(2);
        ++ready_count;
        HResult failure = S_OK;
        while (failure == S_OK) {
          // GetFailure turns the exception into a code, which ends the loop. An exception leaving
          // the thread would end the whole program.
          failure = GetFailure([&] {
            EXPECT_EQ(page->GetRotation(), PDF::PageRotate::e_90);
            EXPECT_EQ(page->GetSDFObj()->FindObj("MediaBox")->GetAt(2)->GetNumber(), 300);
          });
        }
        EXPECT_EQ(failure, RO_E_CLOSED);
      });
    }
    while (ready_count < 3) std::this_thread::yield();
    // By now all three threads have their page and are reading, or about to.
    doc->Close();
    // The threads use doc and ready_count by reference, so they must end before the round does.
    for (std::thread& thread : threads) thread.join();
  }
}

}  // namespace
}  // namespace folivex
