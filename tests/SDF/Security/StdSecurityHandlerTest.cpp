/*
 * Checks the password security of PDF documents: opening with either password, permissions,
 * changed settings and the dictionary that is written for them. Most tests rebuild the Encrypt
 * dictionary of a listed file, attach a handler to it and decipher a known title, which succeeds
 * only with the right key. A handler is first initialized from the dictionary and then asked for
 * e_doc_open, which tries its password; owner access and changes of settings build on that. Other
 * tests replace the password dialogue with counters or callbacks and trace which calls are made.
 */
#include "SDF/Security/StdSecurityHandler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/DocImpl.h"
#include "SDF/EncryptedFiles.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/Security/SecurityManager.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

const EncryptedFile& FindFile(const std::string& name) {
  for (const EncryptedFile& file : s_encrypted_files)
    if (file.name == name) return file;
  // A misspelled name ends the test with that name as the message, rather than letting it run on
  // another file.
  throw std::logic_error(name);
}

// The document's security as the other program wrote it.
Obj* PutEncryptDict(SDFDoc& doc, const EncryptedFile& file) {
  // The first ID string goes into the file key up to revision 4, so it has to be the one the
  // listed entries were made with.
  doc.GetTrailer()->PutArray("ID")->PushBackString(HexBytes("31415926535897932384626433832795"));
  Obj* dict = doc.CreateIndirectDict();
  doc.GetTrailer()->Put("Encrypt", dict);
  dict->PutName("Filter", "Standard");
  dict->PutNumber("R", file.revision);
  dict->PutNumber("P", file.permissions);
  dict->PutString("O", HexBytes(file.owner));
  dict->PutString("U", HexBytes(file.user));
  // A missing entry means true, so just the deviation is written.
  if (!file.encrypt_metadata) dict->PutBool("EncryptMetadata", false);
  if (file.revision >= 5) {
    dict->PutString("OE", HexBytes(file.owner_key));
    dict->PutString("UE", HexBytes(file.user_key));
    dict->PutString("Perms", HexBytes(file.permissions_record));
  }
  if (file.revision >= 4) {
    // RC4 adds nothing to a string.
    const bool is_rc4 = HexBytes(file.title).size() == 14;
    Obj* filter = dict->PutDict("CF")->PutDict("StdCF");
    filter->PutName("AuthEvent", "DocOpen");
    // Revision 4 allows both ciphers, and the title's size tells them apart: RC4 keeps the 14
    // characters, while AES needs a 16-byte IV and 16 bytes of padded text, 32 in all.
    filter->PutName("CFM", is_rc4 ? "V2" : file.revision == 4 ? "AESV2" : "AESV3");
    dict->PutName("StmF", "StdCF");
    dict->PutName("StrF", "StdCF");
  }
  return dict;
}

// Maps a revision to the algorithm version that goes with it: 2 to 1, 3 to 2, 4 to 4, and both 5
// and 6 to 5.
std::uint32_t Algorithm(const EncryptedFile& file) {
  return file.revision == 6 ? 5 : file.revision < 4 ? file.revision - 1 : file.revision;
}

// Initialize reads and checks the dictionary but doesn't judge the password. A wrong one shows
// when a permission is asked for, so callers get a handler in either case.
std::unique_ptr<StdSecurityHandler> Open(SDFDoc& doc, Obj* dict, const EncryptedFile& file,
                                         const char* password) {
  auto handler = std::make_unique<DefaultSecurityHandler>(file.KeyLength() * 8, Algorithm(file), "Standard",
                                                          TextBytes(password));
  handler->Initialize(doc, dict, nullptr);
  return handler;
}

std::string Title(SecurityHandler& handler, const EncryptedFile& file) {
  Bytes bytes = HexBytes(file.title);
  // The title belongs to object 2, generation 0. Up to revision 4 these numbers are part of the
  // key for the string, and others would give garbage.
  handler.DecryptString(bytes, 2, 0);
  return {bytes.begin(), bytes.end()};
}

// The message of the exception; empty when there is none.
template <class Function>
std::string Refusal(Function function) {
  try {
    function();
  } catch (const Common::Exception& exception) {
    return exception.GetMessage();
  }
  return "";
}

TEST(StdSecurityHandler, OpensWithEitherPassword) {
  for (const EncryptedFile& file : s_encrypted_files) {
    SDFDoc doc;
    Obj* dict = PutEncryptDict(doc, file);
    for (const bool is_owner : {false, true}) {
      const auto handler = Open(doc, dict, file, is_owner ? "owner" : file.user_password);
      // Owner access is refused before the document is open, even with the owner password. The
      // same question after e_doc_open gets the real answer.
      EXPECT_FALSE(handler->Authorize(SecurityHandler::e_owner_access)) << file.name;
      EXPECT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open)) << file.name;
      EXPECT_EQ(handler->Authorize(SecurityHandler::e_owner_access), is_owner) << file.name;
      EXPECT_EQ(Title(*handler, file), "A secret title") << file.name;
      EXPECT_TRUE(handler->HasDistinctOwnerPassword());
      EXPECT_EQ(handler->LeavesMetadataPlain(), !file.encrypt_metadata) << file.name;
      EXPECT_EQ(handler->UsesAESForStreams(), HexBytes(file.title).size() > 14) << file.name;
      EXPECT_FALSE(handler->IsChanged());
      // Nothing has been changed, so the handler returns the dictionary it was read from instead
      // of writing a new one.
      EXPECT_EQ(handler->FillEncryptDict(doc), dict);
    }
    EXPECT_FALSE(Open(doc, dict, file, "wrong")->GetPermission(SecurityHandler::e_doc_open)) << file.name;
  }
}

TEST(StdSecurityHandlerHostile, StringsWithBadPaddingKeepTheirText) {
  const EncryptedFile& file = FindFile("AES-128");
  SDFDoc doc;
  const auto handler = Open(doc, PutEncryptDict(doc, file), file, "user");
  ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
  Bytes bytes = HexBytes(file.title);
  // The IV's last byte changes the last one of the text, a 2.
  bytes[15] ^= 0x60;
  handler->DecryptString(bytes, 2, 0);
  // 0x02 ^ 0x60 is 0x62, or 98, and padding can't be longer than 16. Nothing is cut off, so the 14
  // characters are followed by both padding bytes, 2 and 0x62.
  EXPECT_EQ(bytes, TextBytes("A secret title\x02\x62"));
}

TEST(StdSecurityHandler, DocumentsReadTheirStrings) {
  std::vector<std::pair<EncryptedFile, int>> files;
  for (const EncryptedFile& file : s_encrypted_files) files.emplace_back(file, 128);
  // Some writers give the length in bytes.
  files.emplace_back(FindFile("RC4, 128 bits"), 16);
  for (const auto& [file, key_length] : files) {
    SDFDoc scratch;
    Obj* security = PutEncryptDict(scratch, file);
    // V isn't set by PutEncryptDict because Open passes it to the constructor; a document that
    // reads its own dictionary needs it.
    security->PutNumber("V", Algorithm(file));
    if (file.revision == 3) security->PutNumber("Length", key_length);
    // The place in the array gives the object number: 1 is the catalog, 2 the Info dictionary, 3
    // the security and 4 the page tree. Info must stay number 2, since the title was enciphered
    // for that object.
    const std::string objects[] = {"<</Type/Catalog/Pages 4 0 R>>",
                                   std::string("<</Title<") + file.title + ">>>",
                                   WriteText(*security->GetDirect()), "<</Type/Pages/Kids[]/Count 0>>"};
    std::string text = "%PDF-1.7\n", offsets = "0000000000 65535 f \n";
    for (int i = 0; i < 4; ++i) {
      const std::string offset = std::to_string(text.size());
      // An entry of the table is exactly 20 bytes long, so the offset is filled up with zeros to
      // ten digits. The first object follows the 9 bytes of the header line and gets 0000000009.
      offsets += std::string(10 - offset.size(), '0') + offset + " 00000 n \n";
      text += std::to_string(i + 1) + " 0 obj\n" + objects[i] + "\nendobj\n";
    }
    const std::size_t xref = text.size();
    text += "xref\n0 5\n" + offsets + "trailer\n<</Size 5/Root 1 0 R/Info 2 0 R/Encrypt 3 0 R/ID" +
            WriteText(*scratch.GetTrailer()->FindObj("ID")) + ">>\nstartxref\n" + std::to_string(xref) +
            "\n%%EOF";

    SDFDoc doc(TextBytes(text), true);
    // The empty password is tried on opening, so a document is locked just when its user password
    // isn't empty.
    EXPECT_EQ(doc.GetImpl().IsLocked(), *file.user_password != 0) << file.name;
    // An object that was loaded too early is deciphered when the password comes.
    const Obj* title = doc.GetTrailer()->FindObj("Info")->FindObj("Title");
    // A wrong password is refused even if the empty one has already opened the document, and the
    // refusal must not get in the way of the right password below.
    EXPECT_EQ(Refusal([&] { doc.GetImpl().InitStdSecurityHandler(TextBytes("wrong")); }),
              "Document authorization failed.");
    doc.GetImpl().InitStdSecurityHandler(TextBytes("owner"));
    EXPECT_FALSE(doc.GetImpl().IsLocked());
    // The pointer was taken before the password came, so the object must have been deciphered in
    // place.
    EXPECT_EQ(std::string(title->GetBuffer(), title->GetBuffer() + title->Size()), "A secret title")
        << file.name;
  }
}

TEST(StdSecurityHandler, CloneStandsAlone) {
  for (const EncryptedFile& file : s_encrypted_files) {
    SDFDoc doc;
    auto handler = Open(doc, PutEncryptDict(doc, file), file, file.user_password);
    ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
    const auto clone = handler->Clone();
    // The original is destroyed before the copy is used, which brings out any state that the two
    // still share.
    handler.reset();
    auto& copy = dynamic_cast<StdSecurityHandler&>(*clone);
    EXPECT_EQ(Title(copy, file), "A secret title") << file.name;
    // A clone counts as changed because no dictionary has been written for it yet.
    EXPECT_TRUE(copy.IsChanged());
    // This is the setting for what will be written, which stays true, whereas LeavesMetadataPlain
    // tells how the opened file treats its metadata.
    EXPECT_TRUE(copy.GetEncryptMetadata());
    EXPECT_EQ(copy.LeavesMetadataPlain(), !file.encrypt_metadata) << file.name;
    // The copy must be able to check another password against the entries it took over, and still
    // have the right key afterwards. The 5 is the length of the password.
    copy.SetBothPasswords(TextBytes("owner").data(), 5);
    EXPECT_TRUE(copy.GetPermission(SecurityHandler::e_doc_open)) << file.name;
    EXPECT_EQ(Title(copy, file), "A secret title") << file.name;
  }
}

TEST(StdSecurityHandler, WrongPasswordLeavesTheKeyAndTheOwner) {
  for (const EncryptedFile& file : s_encrypted_files) {
    SDFDoc doc;
    const auto handler = Open(doc, PutEncryptDict(doc, file), file, "owner");
    // The document has to be opened first, so that there is a key and an owner status to lose.
    ASSERT_TRUE(handler->Authorize(SecurityHandler::e_doc_open));
    handler->SetBothPasswords(TextBytes("wrong").data(), 5);
    EXPECT_FALSE(handler->Authorize(SecurityHandler::e_doc_open)) << file.name;
    EXPECT_EQ(Title(*handler, file), "A secret title") << file.name;
    EXPECT_TRUE(handler->Authorize(SecurityHandler::e_owner_access)) << file.name;
  }
}

TEST(StdSecurityHandler, PermissionsFollowTheirBits) {
  StdSecurityHandler handler(128, 2, "Standard");
  // A handler that doesn't come from a file belongs to whoever makes it, so owner access is
  // granted at once.
  EXPECT_TRUE(handler.Authorize(SecurityHandler::e_owner_access));
  const std::pair<SecurityHandler::Permission, int> bits[] = {{SecurityHandler::e_modify_contents, 4},
                                                              {SecurityHandler::e_print, 3},
                                                              {SecurityHandler::e_print_faithful, 12},
                                                              {SecurityHandler::e_copy_extract, 5},
                                                              {SecurityHandler::e_annotate, 6},
                                                              {SecurityHandler::e_fill_forms, 9},
                                                              {SecurityHandler::e_extract_accessibility, 10},
                                                              {SecurityHandler::e_assemble, 11}};
  for (const auto& [permission, bit] : bits) {
    EXPECT_TRUE(handler.GetPermission(permission));
    handler.SetPermission(permission, false);
    EXPECT_FALSE(handler.GetPermission(permission));
    SDFDoc doc;
    // Bits 9 to 12 have a meaning from revision 3 on, so the revision is fixed before the value is
    // read.
    handler.SetRevision(3);
    // With everything allowed P is -4, because the two lowest bits are 0. Taking away bit n
    // subtracts 1 << (n - 1): for e_print, bit 3, that is -4 - 4 = -8.
    EXPECT_EQ(handler.FillEncryptDict(doc)->FindObj("P")->GetNumber(), -4 - (1 << (bit - 1))) << permission;
    // Restoring the permission lets the next round see the effect of a single bit.
    handler.SetPermission(permission, true);
  }
  // Numbers that stand for no permission are refused, even to an owner.
  for (int other : {0, 11, -1})
    EXPECT_FALSE(handler.Authorize(static_cast<SecurityHandler::Permission>(other)));
}

// A reader without password could otherwise grant itself everything with a text editor.
TEST(StdSecurityHandlerHostile, EditedPermissionsAreNotBelieved) {
  const EncryptedFile& file = FindFile("AES-256, plain metadata");
  SDFDoc doc;
  Obj* dict = PutEncryptDict(doc, file);
  // P now claims that everything is allowed. The Perms record is enciphered with the file key and
  // still has the real permissions, so printing is granted but faithful printing isn't.
  dict->PutNumber("P", -4);
  const auto handler = Open(doc, dict, file, "user");
  ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
  EXPECT_TRUE(handler->Authorize(SecurityHandler::e_print));
  EXPECT_FALSE(handler->Authorize(SecurityHandler::e_print_faithful));
}

TEST(StdSecurityHandler, ReadsUnsignedPermissions) {
  const EncryptedFile& file = FindFile("AES-128");
  SDFDoc doc;
  Obj* dict = PutEncryptDict(doc, file);
  // This is 2^32 - 4, which has the same 32 bits as -4. P goes into the file key, so the password
  // works only if the number is read as those bits.
  dict->PutNumber("P", 4294967292.0);
  EXPECT_TRUE(Open(doc, dict, file, "user")->GetPermission(SecurityHandler::e_doc_open));
}

TEST(StdSecurityHandler, SomeDocumentsOpenWithoutPassword) {
  const EncryptedFile& file = FindFile("AES-128");
  // Each edit leaves the strings and streams without a cipher, or asks for a password just for
  // attachments. A wrong password then opens the document, but must not give owner access.
  const struct {
    const char* name;
    void (*edit)(Obj& dict);
    // What the right password does to the title.
    bool deciphers;
  } cases[] = {
      {"no crypt filters", [](Obj& dict) { dict.Erase("CF"); }, false},
      {"a filter without cipher",
       [](Obj& dict) { dict.FindObj("CF")->FindObj("StdCF")->PutName("CFM", "None"); }, false},
      {"an unknown cipher", [](Obj& dict) { dict.FindObj("CF")->FindObj("StdCF")->PutName("CFM", "X"); },
       false},
      {"only Identity", [](Obj& dict) { dict.FindObj("CF")->Rename("StdCF", "Identity"); }, false},
      {"password for attachments only",
       [](Obj& dict) { dict.FindObj("CF")->FindObj("StdCF")->PutName("AuthEvent", "EFOpen"); }, true},
      {"only attachments are encrypted",
       [](Obj& dict) {
         for (const StdName key : {e_StmF, e_StrF}) dict.PutName(key, e_Identity);
       },
       false},
  };
  for (const auto& c : cases) {
    SDFDoc doc;
    Obj* dict = PutEncryptDict(doc, file);
    c.edit(*dict);
    const auto stranger = Open(doc, dict, file, "wrong"), owner = Open(doc, dict, file, "owner");
    EXPECT_TRUE(stranger->GetPermission(SecurityHandler::e_doc_open)) << c.name;
    EXPECT_FALSE(stranger->Authorize(SecurityHandler::e_owner_access)) << c.name;
    EXPECT_TRUE(owner->GetPermission(SecurityHandler::e_doc_open)) << c.name;
    EXPECT_TRUE(owner->Authorize(SecurityHandler::e_owner_access)) << c.name;
    EXPECT_EQ(Title(*owner, file) == "A secret title", c.deciphers) << c.name;
    if (c.deciphers) {
      // The cipher for attachments is still guarded by the password: the stranger may open the
      // document but can't get the handler for that filter.
      EXPECT_THROW(stranger->FindCryptHandler("StdCF"), Common::Exception);
      EXPECT_NE(owner->FindCryptHandler("StdCF"), nullptr);
      continue;
    }
    // Where strings aren't deciphered, they must not be enciphered either, or the document
    // couldn't read back what it writes.
    Bytes bytes = HexBytes(file.title);
    owner->EncryptString(bytes, 2, 0);
    EXPECT_EQ(bytes, HexBytes(file.title)) << c.name;
  }
}

TEST(StdSecurityHandler, SavedSecurityOpensAgain) {
  const struct {
    int key_bits;
    // Algorithm version 5 is written as revision 6, which the last case expects although it names
    // 3. Only revision 2 is passed to the handler; in the other cases the algorithm version
    // decides what is written.
    std::uint32_t algorithm_version, revision, written_revision;
    const char *user_password, *owner_password;
  } cases[] = {
      {40, 1, 2, 2, "user", "owner"}, {40, 1, 3, 3, "user", "owner"},  {128, 2, 3, 3, "", "owner"},
      {64, 2, 3, 3, "user", ""},      {128, 4, 4, 4, "user", "owner"}, {256, 5, 6, 6, "user", "owner"},
      {256, 5, 3, 6, "", "owner"},
  };
  for (const auto& c : cases) {
    for (const bool encrypt_metadata : {true, false}) {
      SCOPED_TRACE(testing::Message() << "V " << c.algorithm_version << ", R " << c.revision);
      SDFDoc doc;
      DefaultSecurityHandler writer(c.key_bits, c.algorithm_version, "Standard");
      // Nothing has been set on this handler yet, so there is no security to write and the result
      // is null.
      EXPECT_EQ(writer.FillEncryptDict(doc), nullptr);
      if (c.revision == 2) {
        writer.SetRevision(2);
        // Asking for revision 2 also brings the algorithm version down to 1.
        EXPECT_EQ(writer.GetAlgorithmVersion(), 1u);
      }
      writer.SetUserPassword(TextBytes(c.user_password));
      writer.SetOwnerPassword(TextBytes(c.owner_password));
      writer.SetPermission(SecurityHandler::e_print, false);
      writer.SetEncryptMetadata(encrypt_metadata);
      Obj* dict = writer.FillEncryptDict(doc);
      EXPECT_EQ(doc.GetTrailer()->FindObj("Encrypt")->GetDirect(), dict->GetDirect());
      const Obj* ids = doc.GetTrailer()->FindObj("ID");
      ASSERT_EQ(ids->Size(), 2u);
      // Both halves of the ID are alike in a file that has not been updated since it was made.
      EXPECT_TRUE(ids->GetAt(0)->IsValueEqual(ids->GetAt(1)));
      EXPECT_EQ(dict->FindObj("R")->GetNumber(), c.written_revision);

      Bytes text = TextBytes("text");
      // Object number 70000 doesn't fit into 16 bits. If the key used just the low 16, it would be
      // the key for object 4464.
      writer.EncryptString(text, 70000, 3);
      EXPECT_NE(text, TextBytes("text"));
      auto data = std::make_unique<Filters::MemoryFilter>(3000, true);
      std::fill_n(data->Begin(), 3000, 'x');
      Bytes stream;
      const auto enciphered = writer.CreateEncryptFilter(std::move(data), 70000, 3);
      Filters::FilterReader(*enciphered).ReadAll(stream);

      const Obj* length = dict->FindObj("Length");
      // When no owner password is given the user password takes its place. The loop then runs
      // twice with the same password, and owner access is expected both times.
      const std::string owner_password = *c.owner_password ? c.owner_password : c.user_password;
      for (const std::string& password : {std::string(c.user_password), owner_password}) {
        // Without a Length entry the key has 40 bits, the default of the format.
        const auto handler = SecurityManager::Instance().GetSecurityHandler(
            "Standard", length ? static_cast<int>(length->GetNumber()) : 40, c.algorithm_version);
        auto& reader = dynamic_cast<StdSecurityHandler&>(*handler);
        reader.SetBothPasswords(TextBytes(password).data(), password.size());
        reader.Initialize(doc, dict, nullptr);
        ASSERT_TRUE(reader.GetPermission(SecurityHandler::e_doc_open)) << password;
        EXPECT_EQ(reader.Authorize(SecurityHandler::e_owner_access), password == owner_password);
        // Printing was taken away when the dictionary was written, and Authorize reports that bit
        // as it stands, even after the owner password.
        EXPECT_FALSE(reader.Authorize(SecurityHandler::e_print));
        EXPECT_TRUE(reader.Authorize(SecurityHandler::e_annotate));
        // Leaving the metadata plain is possible from revision 4 on; with the older ones the
        // setting has no effect.
        EXPECT_EQ(reader.LeavesMetadataPlain(), !encrypt_metadata && c.written_revision >= 4);
        Bytes deciphered = text;
        reader.DecryptString(deciphered, 70000, 3);
        EXPECT_EQ(deciphered, TextBytes("text"));
        auto source = std::make_unique<Filters::MemoryFilter>(stream.size(), true);
        std::copy(stream.begin(), stream.end(), source->Begin());
        const auto filter = reader.CreateDecryptFilter(std::move(source), 70000, 3);
        Filters::FilterReader(*filter).ReadAll(deciphered);
        EXPECT_EQ(deciphered, Bytes(3000, 'x'));
      }
    }
  }
}

TEST(StdSecurityHandler, BothPasswordsOpenCopiesForOtherDocuments) {
  for (const EncryptedFile& file : s_encrypted_files) {
    for (const char* const given : {file.user_password, "owner"}) {
      SCOPED_TRACE(testing::Message() << file.name << " with " << given);
      SDFDoc source, target;
      const auto opened = Open(source, PutEncryptDict(source, file), file, given);
      ASSERT_TRUE(opened->GetPermission(SecurityHandler::e_doc_open));
      const std::unique_ptr<SecurityHandler> copy = opened->Clone();
      // Asks before the new dictionary is written whether both passwords will go on working.
      // Revision 5 is the exception.
      EXPECT_EQ(dynamic_cast<StdSecurityHandler&>(*copy).KeepPasswords(), file.revision != 5);
      Obj* const dict = copy->FillEncryptDict(target);
      // The text is enciphered after FillEncryptDict, so that it uses the key that the target's
      // dictionary leads to.
      Bytes text = TextBytes("text");
      copy->EncryptString(text, 2, 0);

      for (const char* const password : {file.user_password, "owner"}) {
        DefaultSecurityHandler reader(copy->GetKeyByteLength() * 8, copy->GetAlgorithmVersion(), "Standard",
                                      TextBytes(password));
        reader.Initialize(target, dict, nullptr);
        // With revision 5 the copy opens with the password that was given, while the other one is
        // lost.
        const bool is_lost = file.revision == 5 && password != given;
        EXPECT_EQ(reader.GetPermission(SecurityHandler::e_doc_open), !is_lost) << password;
        if (is_lost) continue;
        EXPECT_EQ(reader.Authorize(SecurityHandler::e_owner_access), password == std::string("owner"));
        Bytes deciphered = text;
        reader.DecryptString(deciphered, 2, 0);
        EXPECT_EQ(deciphered, TextBytes("text"));
      }
    }
  }
}

TEST(StdSecurityHandler, RefusesRevisionsThatNobodyCouldOpen) {
  // Revision 5 is among the refused ones: files may have it, but it isn't written.
  for (const std::uint32_t revision : {0, 1, 5, 7}) {
    SDFDoc doc;
    StdSecurityHandler handler(128, 2, "Standard");
    handler.SetRevision(revision);
    EXPECT_EQ(Refusal([&] { handler.FillEncryptDict(doc); }), "Invalid revision number") << revision;
    // The refusal must come before the trailer is touched, or the document would be left with a
    // useless Encrypt dictionary.
    EXPECT_FALSE(doc.GetTrailer()->FindObj("Encrypt"));
  }
}

// Whoever opened the document with the owner password must not lock its users out by changing a permission.
TEST(StdSecurityHandler, NewSettingsKeepTheUserPassword) {
  for (const char* name : {"RC4, 128 bits", "AES-128", "AES-128, no user password"}) {
    const EncryptedFile& file = FindFile(name);
    SDFDoc doc;
    const auto handler = Open(doc, PutEncryptDict(doc, file), file, "owner");
    ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
    // Nobody has told the handler this password. Up to revision 4 it can be recovered from the O
    // entry with the owner password.
    EXPECT_EQ(handler->GetUserPassword(), TextBytes(file.user_password));
    handler->SetPermission(SecurityHandler::e_print, false);
    Obj* dict = handler->FillEncryptDict(doc);
    // Both passwords must open the new dictionary, so the recovered user password and the given
    // owner password both went into it.
    for (const char* password : {file.user_password, "owner"})
      EXPECT_TRUE(Open(doc, dict, file, password)->GetPermission(SecurityHandler::e_doc_open)) << name;
  }
}

// A password that nobody has told must be neither lost nor replaced by the one that opened the file.
TEST(StdSecurityHandler, NewSettingsNeedBothPasswords) {
  const std::string needs_owner = "New security settings need the owner password.",
                    needs_user = "New security settings need the user password.";
  const struct {
    const char *file, *password;
    std::string refusal;
  } cases[] = {{"AES-128", "user", needs_owner},
               {"AES-128", "owner", ""},
               {"AES-256, plain metadata", "user", needs_owner},
               {"AES-256, plain metadata", "owner", needs_user}};
  for (const auto& c : cases) {
    const EncryptedFile& file = FindFile(c.file);
    SDFDoc doc;
    Obj* const dict = PutEncryptDict(doc, file);
    const auto handler = Open(doc, dict, file, c.password);
    ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
    handler->SetPermission(SecurityHandler::e_print, false);
    EXPECT_EQ(Refusal([&] { handler->FillEncryptDict(doc); }), c.refusal) << c.file << ", " << c.password;
    if (c.refusal.empty()) continue;
    // A refused change leaves the trailer with the dictionary that still fits the file.
    EXPECT_EQ(doc.GetTrailer()->FindObj("Encrypt"), dict);
    handler->SetOwnerPassword(TextBytes("owner"));
    handler->SetUserPassword(TextBytes("user"));
    Obj* const changed = handler->FillEncryptDict(doc);
    for (const char* password : {"user", "owner"})
      EXPECT_TRUE(Open(doc, changed, file, password)->GetPermission(SecurityHandler::e_doc_open)) << c.file;
  }
}

// Whatever is done to its handler, a saved document opens with the password of its Encrypt dictionary.
TEST(StdSecurityHandler, NeverPartsTheKeyFromItsFile) {
  SDFDoc doc, other;
  // Both documents get a handler of their own, so that the test can later offer one document's
  // handler to the other.
  for (SDFDoc* const each : {&doc, &other}) {
    auto handler = std::make_unique<StdSecurityHandler>(128, 4, "Standard");
    handler->SetUserPassword(TextBytes("user"));
    each->SetSecurityHandler(std::move(handler));
  }
  auto& handler = dynamic_cast<StdSecurityHandler&>(*doc.GetSecurityHandler());
  const auto expect_to_open = [&] {
    SDFDoc saved(doc.Save(0, nullptr, "%PDF-1.7"), false);
    EXPECT_TRUE(saved.GetImpl().InitStdSecurityHandler(TextBytes("user")));
    // The Producer string is enciphered in the file, so reading the same text back proves that the
    // dictionary and the key belong together.
    const auto get_producer = [](const SDFDoc& from) {
      return WriteText(*from.GetTrailer()->FindObj("Info")->FindObj("Producer"));
    };
    EXPECT_EQ(get_producer(saved), get_producer(doc));
  };
  // Claims that nothing has changed although no Encrypt dictionary has been written so far. The
  // save must write one all the same.
  handler.SetChanged(false);
  expect_to_open();
  EXPECT_FALSE(handler.IsChanged());
  handler.SetRevision(3);
  // Hides the new revision from the next save. The file must still open, whichever revision it is
  // written with.
  handler.SetChanged(false);
  expect_to_open();
  // Filling in another document's dictionary could change the key while this document still relies
  // on it, so the handler refuses.
  EXPECT_EQ(Refusal([&] { handler.FillEncryptDict(other); }), "The document has another security handler");
  EXPECT_EQ(Refusal([&] { handler.Initialize(doc, doc.GetTrailer()->FindObj("Encrypt"), nullptr); }),
            "The document is open already");
  // The two refused calls must have left the handler as it was.
  expect_to_open();
  // Without the dictionary a reader would have no way to derive the key, so the save has to fail
  // rather than write enciphered data.
  doc.GetTrailer()->Erase("Encrypt");
  EXPECT_THAT(Refusal([&] { doc.Save(0, nullptr, "%PDF-1.7"); }),
              testing::HasSubstr("The Encrypt dictionary isn't that of the security handler"));
}

TEST(StdSecurityHandler, NewPasswordsCountForTheNextSave) {
  const EncryptedFile& file = FindFile("AES-128");
  SDFDoc doc;
  const auto handler = Open(doc, PutEncryptDict(doc, file), file, "owner");
  ASSERT_TRUE(handler->GetPermission(SecurityHandler::e_doc_open));
  handler->SetOwnerPassword(TextBytes("new"));
  EXPECT_TRUE(handler->IsChanged());
  handler->SetPermission(SecurityHandler::e_print, false);
  // Setting an owner password that the present file doesn't know must not close the document, and
  // permissions can still be asked for.
  EXPECT_FALSE(handler->GetPermission(SecurityHandler::e_print));
  EXPECT_EQ(handler->GetOwnerPassword(), TextBytes("new"));
  Obj* const dict = handler->FillEncryptDict(doc);
  // The new dictionary takes the new password in place of the one that opened the file, so the old
  // one no longer works as either password.
  EXPECT_FALSE(Open(doc, dict, file, "owner")->GetPermission(SecurityHandler::e_doc_open));
  EXPECT_TRUE(Open(doc, dict, file, "new")->GetPermission(SecurityHandler::e_doc_open));
}

TEST(StdSecurityHandler, ChecksTheKeyLength) {
  const std::string v1 = "The encryption algorithm V=1 supports only 40 bits keys.",
                    v2 = "Invalid key length for V=2 encryption.",
                    aes = "Invalid key length for AES encryption.";
  const struct {
    int key_bits;
    std::uint32_t algorithm_version;
    std::string refusal;
  } cases[] = {{40, 1, ""},    {128, 1, v1}, {32, 2, v2},   {40, 2, ""},  {128, 2, ""},  {136, 2, v2},
               {80000, 3, v2}, {128, 3, ""}, {256, 4, aes}, {128, 4, ""}, {128, 5, aes}, {256, 5, ""}};
  for (const auto& c : cases) {
    EXPECT_EQ(Refusal([&] { StdSecurityHandler(c.key_bits, c.algorithm_version, "Standard"); }), c.refusal)
        << c.key_bits << " bits, V " << c.algorithm_version;
  }
  // The constructor accepts 0 for both numbers, so the key length must be checked again before a
  // key is derived.
  StdSecurityHandler handler(0, 0, "Standard");
  EXPECT_EQ(Refusal([&] { handler.Authorize(SecurityHandler::e_doc_open); }), "Invalid key length");
}

TEST(StdSecurityHandlerHostile, RefusesBrokenDictionaries) {
  const EncryptedFile& file = FindFile("AES-256, plain metadata");
  const struct {
    const char* message;
    void (*edit)(Obj& dict);
  } cases[] = {
      {"Invalid revision number", [](Obj& dict) { dict.PutNumber("R", 1); }},
      {"Invalid revision number", [](Obj& dict) { dict.PutNumber("R", 7); }},
      {"Invalid revision number", [](Obj& dict) { dict.PutNumber("R", -1e300); }},
      {"Invalid OE size", [](Obj& dict) { dict.PutString("OE", "short"); }},
      {"Invalid UE size", [](Obj& dict) { dict.PutString("UE", ""); }},
      {"Invalid Perms size", [](Obj& dict) { dict.PutString("Perms", Bytes(17)); }},
      {"", [](Obj& dict) { dict.PutNumber("R", 6.9); }},
      {"", [](Obj& dict) { dict.PutString("O", ""); }},
  };
  for (const auto& c : cases) {
    SDFDoc doc;
    Obj* dict = PutEncryptDict(doc, file);
    c.edit(*dict);
    // Open does no more than initialize the handler, so these refusals come before any password is
    // tried.
    EXPECT_EQ(Refusal([&] { Open(doc, dict, file, "user"); }), c.message);
  }
  for (const char* key : {"R", "O", "U", "P", "OE", "UE", "Perms"}) {
    SDFDoc doc;
    Obj* dict = PutEncryptDict(doc, file);
    dict->Erase(key);
    EXPECT_NE(Refusal([&] { Open(doc, dict, file, "user"); }), "") << key;
  }
}

// Stands in for a user at a password dialogue. Authorize succeeds when the number of requests so
// far equals m_right_attempt, so 0 means at once and 3 after the third request. With m_answers
// false the user cancels the dialogue.
class AskingHandler : public StdSecurityHandler {
public:
  AskingHandler(int right_attempt, bool answers)
      : StdSecurityHandler(128, 2, "Standard"), m_right_attempt(right_attempt), m_answers(answers) {}
  bool Authorize(Permission) override { return m_requests == m_right_attempt; }
  bool RequestAuthorization(Permission) override { return ++m_requests, m_answers; }
  void OnAuthorizeFailure() override { ++m_failures; }

  int m_right_attempt;
  bool m_answers;
  int m_requests = 0, m_failures = 0;
};

TEST(SecurityHandler, AsksThreeTimes) {
  const struct {
    int right_attempt;
    bool answers, granted;
    // With the right password at attempt 3, the first two requests end in a failure and the third
    // in success: 3 requests, 2 failures. At attempt 4 it is too late, as asking stops after
    // three. A cancelled request ends the matter at once and isn't counted as a failure.
    int requests, failures;
  } cases[] = {{0, true, true, 0, 0}, {3, true, true, 3, 2}, {4, true, false, 3, 3}, {1, false, false, 1, 0}};
  for (const auto& c : cases) {
    AskingHandler handler(c.right_attempt, c.answers);
    EXPECT_EQ(handler.GetPermission(SecurityHandler::e_doc_open), c.granted);
    EXPECT_EQ(handler.m_requests, c.requests);
    EXPECT_EQ(handler.m_failures, c.failures);
  }
}

TEST(SecurityManager, KnowsTheRegisteredHandlers) {
  SecurityManager& manager = SecurityManager::Instance();
  EXPECT_EQ(Refusal([&] { manager.GetSecurityHandler("Missing", 40, 1); }),
            "Requested security handler was not found.");
  // The name is registered twice, and the later entry must win. The manager is shared by the whole
  // program, so "Mine" stays registered after this test.
  manager.RegisterSecurityHandler("Mine", {"", CreateDefaultSecurityHandler});
  manager.RegisterSecurityHandler(
      "Mine", {"", [](const char*, int, std::uint32_t) -> std::unique_ptr<SecurityHandler> {
                 return std::make_unique<AskingHandler>(0, false);
               }});
  EXPECT_TRUE(dynamic_cast<AskingHandler*>(manager.GetSecurityHandler("Mine", 40, 1).get()));
}

// /Length means nothing with these algorithms, and many files have none or a wrong one.
TEST(SecurityManager, AlgorithmDecidesTheKeyLength) {
  // All handlers are requested with 72 bits. Algorithms 1, 4 and 5 ignore that and take 5, 16 and
  // 32 bytes, while 2 follows it: 72 / 8 = 9.
  for (const auto& [algorithm, length] : {std::pair{1, 5}, {4, 16}, {5, 32}, {2, 9}})
    EXPECT_EQ(SecurityManager::Instance().GetSecurityHandler("Standard", 72, algorithm)->GetKeyByteLength(),
              length);
}

TEST(DefaultSecurityHandler, LetsTheAppAnswer) {
  std::string calls;
  SecurityCallbacks callbacks;
  callbacks.data = &calls;
  const auto note = [](void* data, const char* call) { *static_cast<std::string*>(data) += call; };
  // The static copy can be used in the lambdas below without capturing it. A lambda that captures
  // nothing converts to a plain function pointer.
  static const auto log = note;
  callbacks.release = [](void* data) { log(data, "release "); };
  callbacks.authorize = [](void* data, SecurityHandler::Permission) {
    return log(data, "authorize "), false;
  };
  callbacks.on_authorize_failure = [](void* data) { log(data, "failure "); };
  callbacks.request_authorization = [](void* data, SecurityHandler::Permission) {
    // The length of the log decides when to give up. The first request brings it to 18 characters,
    // so asking goes on; a failed attempt and the second request bring it to 44, and the answer is
    // no.
    return log(data, "request "), static_cast<std::string*>(data)->size() < 40;
  };
  callbacks.request_security_edit = [](void* data, SDFDoc&) { return log(data, "edit "), true; };
  callbacks.fill_encrypt_dict = [](void* data, SDFDoc&) -> Obj* { return log(data, "fill "), nullptr; };
  {
    // The block destroys the handler before the log is compared, because release is called at its
    // end.
    SDFDoc doc;
    DefaultSecurityHandler handler(40, 1, "Standard", {}, callbacks);
    EXPECT_FALSE(handler.GetPermission(SecurityHandler::e_doc_open));
    EXPECT_TRUE(handler.RequestSecurityEdit(doc));
    EXPECT_FALSE(handler.FillEncryptDict(doc));
  }
  // No failure follows the second request, since declining isn't a wrong password.
  EXPECT_EQ(calls, "authorize request authorize failure request edit fill release ");
}

}  // namespace
}  // namespace flx::SDF
