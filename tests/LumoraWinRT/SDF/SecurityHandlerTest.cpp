/*
 * Encrypts documents, saves them to memory and reopens them to see what a password opens and which
 * permissions come back. A handler is set up first, handed to a document with SetSecurityHandler,
 * and takes effect in the file with the next save. From then on it is tied to that document:
 * changes through it still count, but once it is replaced or the document is closed, its calls
 * fail with RO_E_CLOSED. Passwords are also checked across the text encodings that the handler
 * revisions use.
 */
#include <folivex/SDF/SecurityHandler.h>

#include <functional>

#include <folivex/Common/Boxes.h>
#include <folivex/Common/LumoraException.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/Bookmark.h>
#include <folivex/PDF/Field.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/PDFDocInfo.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/PDFDraw.h>
#include <folivex/PDF/Tools/PDFRasterizer.h>
#include <folivex/PDF/Tools/TextExtractor.h>
#include <folivex/PDF/Tools/TextSearch.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/LibraryTest.h"

namespace folivex {
namespace {

using PDF::PDFDoc;
using SDF::Permission;
using SDF::SecurityHandler;

using SecurityHandlers = LibraryTest;
using SecurityHandlersHostile = LibraryTest;

// Where they succeeded, the app would take the pages for blank ones.
TEST_F(SecurityHandlers, LockedPagesAreNeitherReadNorDrawn) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<SecurityHandler> handler = SecurityHandler::New(256, 5);
  handler->SetUserPassword("secret");
  doc->SetSecurityHandler(handler);
  // Reopened without a password, so the pages can be counted on to be locked in the cases below.
  const Ref<PDFDoc> locked = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  // Room for 10 rows of 40 bytes, that is 10 pixels of 4 bytes each, as Rasterize is told below.
  const auto bytes = Common::ByteArrayRef::New(std::vector<std::uint8_t>(400));
  const struct {
    const char* name;
    // Some cases work on the page passed in, others ignore it and go through the locked document
    // itself.
    std::function<void(const Ref<PDF::Page>&)> use;
  } cases[] = {
      {"text", [](const auto& page) { PDF::TextExtractor::New()->Begin(page); }},
      {"search",
       [&](const auto&) {
         PDF::TextSearch::New()->Begin(locked, "x", PDF::TextSearchModes::WholeWord, 0, 0);
       }},
      {"title", [&](const auto&) { locked->GetDocInfo()->GetTitle(); }},
      {"outline", [&](const auto&) { locked->GetFirstBookmark(); }},
      {"field", [&](const auto&) { locked->GetField("name"); }},
      {"bitmap", [](const auto& page) { PDF::PDFDraw::New()->GetBitmapAsync(page)->Get(); }},
      {"picture", [](const auto& page) { PDF::PDFDraw::New()->Export(page, "/dev/null"); }},
      {"pixels",
       [&](const auto& page) {
         PDF::PDFRasterizer::New()->Rasterize(page, bytes, 10, 10, 40, 4, false, Common::Matrix2D::New(),
                                              nullptr);
       }},
  };
  for (const auto& c : cases) {
    try {
      c.use(locked->GetPage(1));
      // Reached if the call didn't throw, which is the failure looked for here.
      ADD_FAILURE() << c.name;
    } catch (const Exception& failure) {
      EXPECT_EQ(failure.GetSentence(), "The document needs a password") << c.name;
    }
  }
  // The same calls on the same document now have to work, which shows that the lock alone stopped
  // them before.
  ASSERT_TRUE(locked->InitStdSecurityHandler("secret"));
  for (const auto& c : cases) EXPECT_NO_THROW(c.use(locked->GetPage(1))) << c.name;
}

TEST_F(SecurityHandlers, ProtectDocuments) {
  // The key length is in bits. The revision isn't passed to the handler but is expected from it:
  // algorithm 5 with 256 bits has to give revision 6.
  const struct {
    std::int32_t key_length, algorithm, revision;
    bool is_aes;
  } cases[] = {{40, 1, 3, false}, {128, 2, 3, false}, {128, 4, 4, true}, {256, 5, 6, true}};
  for (const auto& c : cases) {
    const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
    doc->GetPage(1)->GetSDFObj()->PutText("Text", "Größe");
    EXPECT_EQ(doc->GetSecurityHandler(), nullptr);
    const Ref<SecurityHandler> handler = SecurityHandler::New(c.key_length, c.algorithm);
    // Given in bits but read in bytes: 128 becomes 16.
    EXPECT_EQ(handler->GetKeyLength(), c.key_length / 8);
    // The Cyrillic letter has no place in PDFDocEncoding, which passwords of the older revisions
    // use, yet the password has to open the file with each algorithm.
    handler->SetUserPassword("Größe Ж");
    handler->SetOwnerPassword("é");
    handler->SetPermission(Permission::e_print, false);
    doc->SetSecurityHandler(handler);
    // The object stays good for the document's handler.
    handler->SetPermission(Permission::e_annotate, false);
    const Ref<Buffer> file = doc->SaveToBufferAsync(0)->Get();

    // The first is the user's password, the second the owner's. Each gets a freshly opened
    // document, since a successful password would leave nothing to try.
    for (const char* const password : {"Größe Ж", "é"}) {
      const Ref<PDFDoc> saved = PDFDoc::New(file);
      EXPECT_FALSE(saved->GetSDFDoc()->InitSecurityHandler());
      // A password that differs just by its accent doesn't count as the same.
      EXPECT_FALSE(saved->InitStdSecurityHandler("e"));
      ASSERT_TRUE(saved->InitStdSecurityHandler(password)) << c.algorithm;
      EXPECT_EQ(saved->GetPage(1)->GetSDFObj()->FindObj("Text")->GetAsPDFText(), "Größe");
      const Ref<SecurityHandler> read = saved->GetSecurityHandler();
      // Owner access is expected for the password that doesn't begin with 'G', which is "é".
      EXPECT_EQ(read->GetPermission(Permission::e_owner_access), password[0] != 'G');
      // The permissions are read as the file states them, so they stay withdrawn for the owner
      // too. The one for annotations was withdrawn after the handler had been set and still
      // reached the file.
      EXPECT_FALSE(read->GetPermission(Permission::e_print));
      EXPECT_FALSE(read->GetPermission(Permission::e_annotate));
      EXPECT_TRUE(read->GetPermission(Permission::e_assemble));
      EXPECT_EQ(read->GetRevisionNumber(), c.revision);
      EXPECT_EQ(read->GetEncryptionAlgorithm(), c.algorithm);
      EXPECT_EQ(read->IsAES(), c.is_aes);
      EXPECT_EQ(read->IsRC4(), !c.is_aes);
      EXPECT_TRUE(read->IsOwnerPasswordRequired());
      // Opening and reading a document doesn't count as a change of its handler.
      EXPECT_FALSE(read->IsChanged());
    }
  }
}

TEST_F(SecurityHandlers, KeepTextsWhenTheirEncodingChanges) {
  const Ref<SecurityHandler> handler = SecurityHandler::New();
  EXPECT_FALSE(handler->IsChanged());
  EXPECT_FALSE(handler->IsUserPasswordRequired());
  EXPECT_TRUE(handler->GetPermission(Permission::e_print));
  // Whether a document may be opened follows from the password and can't be set, and an unknown
  // permission is ignored. Neither marks the handler as changed.
  handler->SetPermission(Permission::e_doc_open, false);
  handler->SetPermission(static_cast<Permission>(1000), true);
  EXPECT_FALSE(handler->Authorize(static_cast<Permission>(-1)));
  EXPECT_FALSE(handler->IsChanged());
  // Chosen to be mixed up: in a single-byte encoding these two characters are C3 A9, the same
  // bytes as "é" in UTF-8. If the change to revision 6 kept the bytes and not the text, the user's
  // password would turn into the owner's.
  handler->SetUserPassword("Ã©");
  handler->SetOwnerPassword("é");
  handler->SetRevisionNumber(6);
  EXPECT_EQ(handler->GetUserPassword(), "Ã©");
  EXPECT_EQ(handler->GetOwnerPassword(), "é");
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  doc->SetSecurityHandler(handler);
  const Ref<PDFDoc> saved = PDFDoc::New(doc->SaveToBufferAsync(0)->Get());
  // The owner's password "é" as raw UTF-8 bytes, which is how revision 6 encodes it.
  const std::uint8_t utf8[] = {0xC3, 0xA9};
  EXPECT_TRUE(saved->InitStdSecurityHandler(utf8));

  // By hand, on the Encrypt dictionary.
  const Ref<SDF::SDFDoc> objects = saved->GetSDFDoc();
  const Ref<SecurityHandler> reader = SecurityHandler::New(256, 5);
  reader->Initialize(objects, objects->GetTrailer()->FindObj("Encrypt"), 0);
  // A wrong password isn't reported here. It shows in the permission to open the document, and
  // another one can be tried on the same handler.
  reader->InitPassword("wrong");
  EXPECT_FALSE(reader->GetPermission(Permission::e_doc_open));
  reader->InitPassword("Ã©");
  EXPECT_TRUE(reader->GetPermission(Permission::e_doc_open));
}

TEST_F(SecurityHandlersHostile, NeverPartTheKeyFromItsFile) {
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages()), other = PDFDoc::New(GetTwoPages());
  const Ref<SecurityHandler> handler = SecurityHandler::New(128, 4);
  // Without a password there is nothing to encrypt with, so there is no dictionary.
  EXPECT_EQ(handler->FillEncryptDict(doc->GetSDFDoc()), nullptr);
  handler->SetUserPassword("a");
  // Kept as functions, because the first has to be refused both before and after the handler gets
  // its document, the others after it.
  const std::function<void()> refused[] = {
      [&] { handler->FillEncryptDict(other->GetSDFDoc()); },
      [&] { handler->SetChanged(false); },
      [&] { handler->Initialize(doc->GetSDFDoc(), doc->GetPage(1)->GetSDFObj(), 0); },
  };
  EXPECT_EQ(GetFailure(refused[0]), E_INVALIDARG);
  doc->SetSecurityHandler(handler);
  for (const auto& call : refused) EXPECT_EQ(GetFailure(call), E_INVALIDARG);
  // For its own document the same call works.
  EXPECT_TRUE(handler->FillEncryptDict(doc->GetSDFDoc())->IsDict());

  // The same again changes nothing, another document gets a copy.
  doc->SetSecurityHandler(handler);
  other->SetSecurityHandler(handler);
  // The other document has a copy, so its new password doesn't reach the first handler.
  other->GetSecurityHandler()->SetUserPassword("b");
  EXPECT_EQ(handler->GetUserPassword(), "a");
  EXPECT_EQ(SecurityHandler::New(handler)->GetUserPassword(), "a");

  // A new handler cuts the old one off from the document, and null below does the same without a
  // successor.
  doc->SetSecurityHandler(SecurityHandler::New());
  EXPECT_EQ(GetFailure([&] { handler->GetUserPassword(); }), RO_E_CLOSED);
  const Ref<SecurityHandler> last = doc->GetSecurityHandler();
  doc->SetSecurityHandler(nullptr);
  EXPECT_EQ(GetFailure([&] { last->IsChanged(); }), RO_E_CLOSED);
  const Ref<SecurityHandler> others = other->GetSecurityHandler();
  // Closing the document ends its handler as well.
  other->Close();
  EXPECT_EQ(GetFailure([&] { others->IsChanged(); }), RO_E_CLOSED);
  // The combination is refused on creation, before a document is involved.
  EXPECT_EQ(Common::LumoraException::New(GetFailure([] { SecurityHandler::New(128, 1); }))->GetMessage(),
            "The encryption algorithm V=1 supports only 40 bits keys.");
}

}  // namespace
}  // namespace folivex
