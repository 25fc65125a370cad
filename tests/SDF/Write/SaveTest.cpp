/*
 * Saves documents in many ways and opens the results again to see that nothing was lost. Most
 * tests make or parse a small document, change it through SetValues or single objects, save it
 * with some flags and compare GetValues of the reopened bytes. After a successful save the
 * document reads from what it wrote, so repeated saves of one document build on each other.
 * Several tests also demand that the reopened file needed no repair, because a repair could hide
 * wrong cross-reference data.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <thread>

#include <sys/stat.h>
#include <unistd.h>

#include "Common/Exception.h"
#include "Common/MessageOf.h"
#include "Common/Text/UString.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/IO/StdFile.h"
#include "PDF/Linearization/SDFLinarDoc.h"
#include "PDF/Lumora.h"
#include "PDF/PDFDoc.h"
#include "Platform/ProtectedFolder.h"
#include "Platform/Scratch.h"
#include "SDF/DocImpl.h"
#include "SDF/FailingCalls.h"
#include "SDF/Indirect.h"
#include "SDF/PDFFile.h"
#include "SDF/Read/ObjParser.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/Security/PasswordKeys.h"
#include "SDF/Write/DocWriter.h"
#include "SDF/Write/Reachability.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

constexpr const char* header = "%PDF-1.7";

// Only a view, so the text has to live as long as the span is used.
std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
std::string Text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
UString Path(const std::string& path) { return UString(path, UString::e_utf8); }

// Owns the filter, which is closed when this returns.
std::string ReadAll(std::unique_ptr<Filters::Filter> filter) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*filter).ReadAll(bytes);
  return Text(bytes);
}

// Without and with object streams, and as an update.
constexpr std::uint32_t s_full_and_incremental[] = {SaveNoObjectStreams, 0, SaveIncremental};

// Saves to memory. This changes the document too: it no longer counts as modified, and the next
// update follows the bytes returned here.
std::string Save(SDFDoc& doc, std::uint32_t flags = 0) { return Text(doc.Save(flags, nullptr, header)); }

// The values that tests change: a title, a number in an object of its own, and a stream, all in the catalog.
struct Values {
  std::string title, number, data;
  bool operator==(const Values&) const = default;
};
// GoogleTest finds this by its name when a comparison fails. It cuts the data to 40 characters,
// since the tests use hundreds of thousands.
void PrintTo(const Values& values, std::ostream* out) {
  *out << values.title << ", " << values.number << ", " << values.data.substr(0, 40) << " ("
       << values.data.size() << ")";
}

// Title and data must be there. The number may be absent and is then "none", the same word that
// SetValues takes for it.
Values GetValues(const SDFDoc& doc) {
  const Obj& root = *doc.GetRoot();
  const Obj* const number = root.FindObj("Number");
  return {Text({root.FindObj(e_Title)->GetBuffer(), root.FindObj(e_Title)->Size()}),
          number ? WriteText(*number->GetDirect()) : "none",
          ReadAll(root.FindObj("Data")->GetDecodedStream())};
}

// Callers often pass a string that is gone after the statement, so this passes true. The tests
// that pass false keep the bytes alive themselves.
std::unique_ptr<SDFDoc> Open(std::string_view file, std::string_view password = {}) {
  auto doc = std::make_unique<SDFDoc>(Bytes(file), true);
  if (!password.empty()) doc->GetImpl().InitStdSecurityHandler(Bytes(password));
  return doc;
}

const Values s_old_values{"old title", "1", std::string(200000, 'o')};
// Differs from the old values in each way that matters: the title has parentheses, which a PDF
// string must escape, the number goes away and leaves a free object, and the data is longer.
const Values s_new_values{"new (title)", "none", std::string(300000, 'n')};

// The number has to be "none" or an integer. A number that exists is freed and made anew, so both
// the free list and the new objects are put to use, while a stream that exists gets its data
// replaced in place.
void SetValues(SDFDoc& doc, const Values& values) {
  Obj& root = *doc.GetRoot();
  root.PutString(e_Title, values.title);
  if (Obj* const number = root.FindObj("Number")) {
    // The entry goes before the object, so that the catalog doesn't refer to a freed number. The
    // pointer stays valid, as the document owns the object and not the dictionary.
    root.Erase("Number");
    doc.GetImpl().FreeObj(static_cast<Indirect*>(number));
  }
  if (values.number != "none") root.Put("Number", doc.CreateIndirectNumber(std::stoi(values.number)));
  if (Obj* const data = root.FindObj("Data"))
    data->SetStreamData(Bytes(values.data), nullptr);
  else
    root.Put("Data", doc.CreateIndirectStream(Bytes(values.data)));
}

std::unique_ptr<SDFDoc> MakeDoc() {
  std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
  SetValues(*doc, s_old_values);
  return doc;
}

// The user password is "u" and the owner password "o", which the tests give to Open.
void SetPassword(SDFDoc& doc, int revision) {
  auto handler = std::make_unique<DefaultSecurityHandler>(128, 2, "Standard");
  handler->SetRevision(revision);
  handler->SetUserPassword({'u'});
  handler->SetOwnerPassword({'o'});
  doc.SetSecurityHandler(std::move(handler));
}

// Gives each test a temporary folder of its own. Tests without this fixture have other suite
// names, since GoogleTest doesn't let TEST and TEST_F share one.
class Saving : public testing::Test {
protected:
  Saving() { Lumora::SetTempPath(Path(m_temp_folder.Path(""))); }
  ~Saving() override { Lumora::SetTempPath(UString()); }

private:
  const Scratch m_temp_folder;
};

// Expects a document without pages, because it sets the count to 1. The resources stand in the
// page tree node, from which the page inherits them.
void AddPage(SDFDoc& doc) {
  Obj* const pages = doc.GetRoot()->FindObj(e_Pages);
  Obj* const page = pages->FindObj(e_Kids)->PushBack(doc.CreateIndirectDict());
  pages->PutNumber(e_Count, 1);
  pages->PutDict(e_Resources)->PutDict(e_Font);
  page->PutName(e_Type, e_Page);
  page->Put(e_Parent, pages);
}

// A save that fails at any point leaves the file and the document as they were, and the next one succeeds.
TEST_F(Saving, FailsWithoutLoss) {
  const struct {
    const char* name;
    std::uint32_t flags;
    bool over_source;
    int revision;
  } cases[] = {
      {"full, over the source", SaveNoObjectStreams, true, 0},
      {"full, over another file", SaveRemoveUnused, false, 0},
      {"update in place", SaveIncremental, true, 0},
      {"update of a copy", SaveIncremental, false, 0},
      {"encrypted", 0, true, 6},
      {"linearized", SaveLinearized, true, 0},
      {"linearized and encrypted", SaveLinearized | SaveNoObjectStreams, false, 6},
  };
  // For each case the save runs again and again, first with its first system call failing, then
  // with its second, and so on. The loop ends with the first run in which the failure came too
  // late to happen.
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    bool all_calls_worked = false;
    int n = 0;
    while (!all_calls_worked) {
      SCOPED_TRACE(++n);
      // Stops a save that would never get past the failures.
      ASSERT_LT(n, 1000);
      // Folder, source and document are made anew for each run, so that no failure builds on an
      // earlier one.
      const Scratch scratch;
      const std::unique_ptr<SDFDoc> source = MakeDoc();
      AddPage(*source);
      const std::string source_path = scratch.Write("source.pdf", Save(*source));
      const std::string target = c.over_source ? "source.pdf" : "target.pdf";
      // Another file has contents of its own, which a failed save must leave alone.
      if (!c.over_source) scratch.Write(target, "somebody's file");
      const std::string old_target = scratch.Read(target);
      // Compared after the save, which shows whether a temporary file was left in the folder.
      const std::vector<std::string> old_names = scratch.Names();

      SDFLinarDoc doc(Path(source_path));
      SetValues(doc, s_new_values);
      if (c.revision) SetPassword(doc, c.revision);
      bool has_saved = true;
      {
        // The block ends the failures before the checks, which need working calls themselves.
        const FailingCall failing_call(n);
        try {
          doc.Save(Path(scratch.Path(target)), c.flags, nullptr, header);
        } catch (const Common::Exception&) {
          has_saved = false;
        }
        // A save may succeed although a call failed, so the loop goes by the call and not by the
        // exception.
        all_calls_worked = !failing_call.HasFailed();
      }
      // Without a failed call there is no excuse for an exception.
      ASSERT_TRUE(has_saved || !all_calls_worked);
      if (!has_saved) {
        EXPECT_TRUE(doc.IsModified());
        ASSERT_EQ(GetValues(doc), s_new_values);
        ASSERT_EQ(scratch.Read(target), old_target);
        // The same document is saved once more, so the failed attempt must not have left it half
        // converted.
        doc.Save(Path(scratch.Path(target)), c.flags, nullptr, header);
      }
      EXPECT_FALSE(doc.IsModified());
      EXPECT_EQ(scratch.Names(), old_names);
      ASSERT_EQ(GetValues(doc), s_new_values);
      // With revision 0 no password was set, and the empty one makes Open skip the security
      // handler.
      ASSERT_EQ(GetValues(*Open(scratch.Read(target), c.revision ? "u" : "")), s_new_values);
      // The document reads from the new file now.
      ASSERT_EQ(Save(doc), scratch.Read(target));
    }
    // To open, write, sync and read the file takes at least that many calls.
    EXPECT_GE(n, 8);
  }
}

TEST_F(Saving, ReplacesNoVersionThatTheDocumentDoesNotKnow) {
  const Scratch scratch;
  const UString path = Path(scratch.Write("source.pdf", Save(*MakeDoc())));
  // Both documents read the same version of the file.
  SDFDoc first(path), second(path);
  const Values second_values{"other title", "2", "other data"};
  SetValues(first, s_new_values);
  first.Save(path, SaveIncremental, nullptr, header);
  // The second document still sees the version it opened, though the path now leads to another
  // one.
  EXPECT_EQ(GetValues(second), s_old_values);
  SetValues(second, second_values);
  // Neither a full save nor an update may replace the version of the first document, which the
  // second has never read.
  for (const std::uint32_t flags : s_full_and_incremental) {
    EXPECT_THAT(MessageOf([&] { second.Save(path, flags, nullptr, header); }),
                testing::HasSubstr("Another program has changed the file"));
  }
  EXPECT_EQ(GetValues(*Open(scratch.Read("source.pdf"))), s_new_values);
  // Under another name there is nothing to lose, so even the update works, on top of the old
  // version.
  second.Save(Path(scratch.Path("other.pdf")), SaveIncremental, nullptr, header);
  EXPECT_EQ(GetValues(*Open(scratch.Read("other.pdf"))), second_values);
  // The first document wrote the current version itself and may replace it again.
  first.Save(path, 0, nullptr, header);
  EXPECT_EQ(GetValues(first), s_new_values);
}

// Looks at the target after each object.
struct Witness final : ProgressMonitor {
  explicit Witness(const Scratch& folder) : scratch(folder) {}
  void SetRange(std::size_t, std::size_t) override {}
  void Start(int) override {}
  // Opens the target in the middle of the save, as another program would after a crash at this
  // point. Even with half an update at its end it must open as the old version and without repair.
  void Step() override {
    const std::string file = scratch.Read("source.pdf");
    const std::unique_ptr<SDFDoc> doc = Open(file);
    // The operator &= keeps a single failure, whatever the later steps find.
    is_always_old &= GetValues(*doc) == s_old_values && !doc->GetImpl().GetFileStructure().repaired;
    largest_size = std::max(largest_size, file.size());
  }
  const Scratch& scratch;
  bool is_always_old = true;
  std::size_t largest_size = 0;
};

// Whenever a program or the power fails.
TEST_F(Saving, KeepsTheOldVersionUntilTheNewOneIsComplete) {
  for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{SaveIncremental}}) {
    const Scratch scratch;
    const std::string old_file = Save(*MakeDoc());
    SDFDoc doc(Path(scratch.Write("source.pdf", old_file)));
    SetValues(doc, s_new_values);
    // Nothing refers to these five streams. They add 300000 bytes each, so there are steps at
    // which an update has already made the file longer.
    for (int i = 0; i < 5; ++i) doc.CreateIndirectStream(Bytes(s_new_values.data));
    Witness witness(scratch);
    doc.Save(Path(scratch.Path("source.pdf")), flags, &witness, header);
    EXPECT_TRUE(witness.is_always_old);
    // An update is written into the file itself.
    EXPECT_EQ(witness.largest_size > old_file.size(), flags == SaveIncremental);
    EXPECT_EQ(GetValues(*Open(scratch.Read("source.pdf"))), s_new_values);
  }
}

TEST_F(Saving, RefusesFilesThatOtherProgramsWroteAnew) {
  const std::string source = Save(*MakeDoc());
  // One replacement is shorter than the source and one longer. Without their first byte they
  // differ from it right from the start.
  for (const std::string& other : {std::string("short"), source + source}) {
    for (const std::uint32_t flags : s_full_and_incremental) {
      const Scratch scratch;
      SDFDoc doc(Path(scratch.Write("source.pdf", source)));
      doc.GetRoot()->PutBool("New", true);
      scratch.Write("source.pdf", other.substr(1));
      // MessageOf returns this text if nothing was thrown, so the test demands some exception
      // without naming it.
      EXPECT_NE(MessageOf([&] { doc.Save(Path(scratch.Path("source.pdf")), flags, nullptr, header); }),
                "no exception");
      EXPECT_EQ(scratch.Read("source.pdf"), other.substr(1));
    }
  }
}

// A file without identifier, with the password "u". The security entries lack /Filter, /R, /P, /O and /U.
std::string MakeEncryptedFile(const std::string& security, std::uint32_t revision) {
  PasswordEntries entries;
  entries.revision = revision;
  FileKey key;
  const ByteVector password = {'u'};
  // The owner entry comes first, since the user entry and the file key are computed from it. Both
  // use a key of 16 bytes, whatever /Length the caller writes into the file.
  ComputeOwnerEntry(password, revision, 16, PadPassword(password).data(), entries.owner.data());
  ComputeUserEntry(password, entries, 16, entries.user.data(), key);
  // In the revisions up to 4 these entries have 32 bytes.
  const auto text = [](std::span<const std::uint8_t> entry) { return WriteText(Str(entry.first(32))); };
  return PDFFile()
      .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
      .Add(2, "<< /Type /Pages /Kids [] /Count 0 >>")
      .Add(3, "<< /Filter /Standard /R " + std::to_string(revision) + " /P -4 /O " + text(entries.owner) +
                  " /U " + text(entries.user) + security + " >>")
      .AddXRef("/Root 1 0 R /Encrypt 3 0 R")
      .Text();
}

TEST_F(Saving, KeepsThePasswordOfAFileWithoutID) {
  const std::unique_ptr<SDFDoc> doc = Open(MakeEncryptedFile("/V 2 /Length 128", 3), "u");
  // The changes force a full save, which adds an identifier. In these revisions the identifier
  // goes into the file key, so the password works afterwards only if key and identifier still fit
  // together.
  SetValues(*doc, s_old_values);
  EXPECT_EQ(GetValues(*Open(Save(*doc), "u")), s_old_values);
}

TEST_F(Saving, CorrectsTheKeyLengthOfAnEncryptedFile) {
  const char* const filter = "/V 4 /StmF /F /StrF /F /CF << /F << /CFM /AESV2 >> >>";
  // The files use a key of 128 bits, but state it as 16, as if in bytes, or not at all. The last
  // one is right and must stay so.
  for (const std::string& security :
       {std::string("/V 2 /Length 16"), std::string(filter), filter + std::string("/Length 16"),
        filter + std::string("/Length 128")}) {
    // The fourth character is the digit after /V, so "/V 2" goes with revision 3 and "/V 4" with
    // revision 4.
    const std::unique_ptr<SDFDoc> doc = Open(MakeEncryptedFile(security, security[3] == '2' ? 3 : 4), "u");
    SetValues(*doc, s_old_values);
    const std::unique_ptr<SDFDoc> saved = Open(Save(*doc), "u");
    EXPECT_EQ(saved->GetTrailer()->FindObj(e_Encrypt)->FindObj(e_Length)->GetNumber(), 128) << security;
    EXPECT_EQ(GetValues(*saved), s_old_values) << security;
  }
}

TEST_F(Saving, KeepsTheOldBytesInAnUpdate) {
  std::string file = Save(*MakeDoc(), SaveNoObjectStreams);
  // New, old and new again: the number is freed, created and freed, each time in an update on top
  // of the last one.
  for (const Values& values : {s_new_values, s_old_values, s_new_values}) {
    const std::unique_ptr<SDFDoc> doc = Open(file);
    SetValues(*doc, values);
    const std::string updated = Save(*doc, SaveIncremental);
    // The update starts with a line break after the old bytes, which stay as they are.
    ASSERT_EQ(updated.substr(0, file.size() + 1), file + '\n');
    ASSERT_EQ(GetValues(*Open(updated)), values);
    EXPECT_FALSE(Open(updated)->GetImpl().GetFileStructure().repaired);
    // Nothing has changed since, so a second update adds nothing to the first.
    ASSERT_EQ(Save(*doc, SaveIncremental), updated);
    file = updated;
  }
}

TEST_F(Saving, ChangesTheEncryption) {
  for (const int revision : {2, 3, 4, 6}) {
    for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{SaveNoObjectStreams}}) {
      SCOPED_TRACE(std::to_string(revision) + " " + std::to_string(flags));
      const std::unique_ptr<SDFDoc> doc = MakeDoc();
      SetPassword(*doc, revision);
      const std::string encrypted = Save(*doc, flags);
      // The data is stored without a filter, so a run of its letter would show up if it weren't
      // enciphered.
      EXPECT_EQ(encrypted.find(s_old_values.title), std::string::npos);
      EXPECT_EQ(encrypted.find("oooo"), std::string::npos);

      // Without the password there is only one thing to do with it.
      const std::unique_ptr<SDFDoc> locked = Open(encrypted);
      // An unchanged document is copied byte for byte, which needs no key.
      EXPECT_EQ(Save(*locked), encrypted);
      // Any change means that objects must be written anew, and these can't be enciphered without
      // the password.
      locked->GetTrailer()->PutNull(e_Info);
      EXPECT_NE(MessageOf([&] { Save(*locked); }).find("Document authorization failed."), std::string::npos);

      // An update is enciphered like the rest.
      const std::unique_ptr<SDFDoc> opened = Open(encrypted, "u");
      EXPECT_EQ(GetValues(*opened), s_old_values);
      SetValues(*opened, s_new_values);
      const std::string updated = Save(*opened, SaveIncremental);
      ASSERT_EQ(updated.substr(0, encrypted.size()), encrypted);
      EXPECT_EQ(updated.find("nnnn"), std::string::npos);
      // The owner password opens the update as well, though it was made with the user password.
      EXPECT_EQ(GetValues(*Open(updated, "o")), s_new_values);

      // The old text must not stay behind.
      opened->SetSecurityHandler(nullptr);
      // An update only adds bytes, so it can't remove enciphered ones. With SaveAppendOnly this
      // has to fail, while SaveIncremental alone turns into a full save below.
      EXPECT_NE(MessageOf([&] { Save(*opened, SaveIncremental | SaveAppendOnly); }), "no exception");
      const std::string plain = Save(*opened, SaveIncremental);
      EXPECT_EQ(plain.find("/Encrypt"), std::string::npos);
      // The dictionary of the former handler must be gone too, and not just the reference to it.
      EXPECT_EQ(plain.find("/Standard"), std::string::npos);
      EXPECT_EQ(GetValues(*Open(plain)), s_new_values);
    }
  }
}

// Some documents open without a password, which only their attachments need.
TEST_F(Saving, KeepsAttachmentsThatNeedAPassword) {
  const std::unique_ptr<SDFDoc> source = MakeDoc();
  SetPassword(*source, 6);
  std::string file = Save(*source, SaveNoObjectStreams);
  // Old and new text have the same length, 8 and 11 characters, so the offsets in the
  // cross-reference data stay right.
  for (const auto& [old_text, new_text] : {std::pair("/DocOpen", "/EFOpen "), {"/StmF/StdCF", "/StmF/Plain"}})
    file.replace(file.find(old_text), std::string_view(old_text).size(), new_text);

  const std::unique_ptr<SDFDoc> doc = Open(file);
  ASSERT_FALSE(doc->GetImpl().IsLocked());
  doc->GetRoot()->PutBool("New", true);
  try {
    Save(*doc);
    ADD_FAILURE() << "The attachments would be lost";
  } catch (const Common::Exception& error) {
    EXPECT_THAT(error.GetCause(), testing::HasSubstr("The attachments need a password"));
  }
  // An update leaves the attachments where they are and so doesn't have to read them.
  EXPECT_EQ(Save(*doc, SaveIncremental).substr(0, file.size()), file);
  const std::unique_ptr<SDFDoc> opened = Open(file, "u");
  opened->GetRoot()->PutBool("New", true);
  EXPECT_EQ(MessageOf([&] { Save(*opened); }), "no exception");
}

TEST_F(Saving, EnciphersOnlyAttachmentsWhereNothingElseIs) {
  for (const int revision : {4, 6}) {
    const std::unique_ptr<SDFDoc> source = MakeDoc();
    // The type makes this stream an attachment, to which the /EFF entry applies.
    source->GetRoot()->FindObj("Data")->PutName(e_Type, "EmbeddedFile");
    SetPassword(*source, revision);
    std::string file = Save(*source, SaveNoObjectStreams);
    // Each pair has 11 characters on both sides, so no offset moves. From now on only the
    // attachments go through StdCF.
    for (const auto& [old_text, new_text] :
         {std::pair("/StmF/StdCF", "/EFF /StdCF"), {"/StrF/StdCF", "/StrF/Plain"}})
      file.replace(file.find(old_text), std::string_view(old_text).size(), new_text);

    const std::unique_ptr<SDFDoc> stranger = Open(file);
    EXPECT_FALSE(stranger->GetImpl().IsLocked());
    // GetValues reads the data, which is the attachment here.
    EXPECT_NE(MessageOf([&] { GetValues(*stranger); }).find("authorization failed"), std::string::npos);
    const std::unique_ptr<SDFDoc> owner = Open(file, "o");
    // Only the data is compared, since the title was enciphered while /StrF still named StdCF.
    EXPECT_EQ(GetValues(*owner).data, s_old_values.data);
    owner->GetRoot()->PutBool("New", true);
    const std::string saved = Save(*owner, SaveNoObjectStreams);
    // The full save writes the attachment anew and must encipher it again, though plain streams
    // stand beside it.
    EXPECT_EQ(saved.find("oooo"), std::string::npos);
    EXPECT_EQ(GetValues(*Open(saved, "u")).data, s_old_values.data);
  }
}

// --- The form of the file

TEST_F(Saving, WritesPlainSyntax) {
  const PDFFile source = PDFFile()
                             .Add(1, "<< /Type /Catalog /A 2 0 R /Old 3 0 R >>")
                             .Add(2, "(ab)")
                             .Add(3, "[1 2.50]")
                             .AddXRef("/Root 1 0 R /ID [(i) (i)]");
  const auto doc = std::make_unique<SDFDoc>(source.Bytes(), false);
  doc->GetObj(2)->SetString(Bytes("a)"));
  // The entry goes together with its object, so nothing refers to number 3 when it is freed.
  doc->GetRoot()->Erase("Old");
  doc->GetImpl().FreeObj(doc->GetImpl().GetObj(3));
  // The first line has 9 bytes and the second 7, so object 1 starts at 16. It takes 41 bytes,
  // which puts object 2 at 57, as the table below says.
  const std::string start =
      "%PDF-1.7\r%\xE2\xE3\xCF\xD3\r\n"
      "1 0 obj\r<</A 2 0 R/Type/Catalog>>\rendobj\r"
      "2 0 obj\r(a\\))\rendobj\r";
  // Entry 0 leads to the free number 3 and that one back to 0. The size stays 4, because the free
  // number still has its line in the table.
  EXPECT_EQ(Save(*doc, SaveNoObjectStreams),
            start +
                "xref\r0 4\r0000000003 65535 f\r\n0000000016 00000 n\r\n0000000057 00000 n\r\n"
                "0000000000 00000 f\r\ntrailer\r<</ID[(i) (i)]/Root 1 0 R/Size 4>>\rstartxref\r" +
                std::to_string(start.size()) + "\r%%EOF\n");

  // Formats without cross-reference data still have a trailer.
  doc->GetObj(2)->SetString(Bytes("\x01"));
  // Without a table there is no startxref either. In hexadecimal form the identifier "i" becomes
  // 69.
  const std::string fdf = Save(*doc, SaveNoObjectStreams | SaveOmitXRef | SaveHexStrings);
  EXPECT_TRUE(fdf.ends_with("<01>\rendobj\rtrailer\r<</ID[<69> <69>]/Root 1 0 R/Size 4>>\r%%EOF\n")) << fdf;
}

TEST_F(Saving, ListsOnlyChangesInAnUpdate) {
  PDFFile source;
  source.Add(1, "<< /Type /Catalog >>");
  for (int i = 2; i < 10; ++i) source.Add(i, std::to_string(i));
  source.AddXRef("/Root 1 0 R /ID [(i) (i)]");
  const auto doc = std::make_unique<SDFDoc>(source.Bytes(), false);
  // Two neighbours and a single number, so the table gets the sections "5 2" and "9 1".
  for (const int i : {5, 6, 9}) doc->GetObj(i)->SetNumber(10 * i);
  const std::string objs = "\n\n5 0 obj\r50\rendobj\r6 0 obj\r60\rendobj\r9 0 obj\r90\rendobj\r";
  const std::size_t size = source.Size();
  // Searched with the line that follows it, because "startxref" ends with the same letters.
  const std::string old_xref = std::to_string(source.Text().rfind("xref\n0 1"));
  char lines[3][32];
  // Each object takes 18 bytes: 8 for its first line, 3 for the number and 7 for the end. The
  // first one starts after the two line breaks, at size + 2.
  for (int i = 0; i < 3; ++i)
    std::snprintf(lines[i], sizeof lines[i], "%010zu 00000 n\r\n",
                  size + 2 + 18 * static_cast<std::size_t>(i));
  // Only the update comes back, yet its offsets count from the start of the whole file.
  EXPECT_EQ(Save(*doc, SaveIncremental | SaveAppendOnly),
            objs + "xref\r5 2\r" + lines[0] + lines[1] + "9 1\r" + lines[2] +
                "trailer\r<</ID[(i) (i)]/Prev " + old_xref + "/Root 1 0 R/Size 10>>\rstartxref\r" +
                std::to_string(size + objs.size()) + "\r%%EOF\n");
}

// What MeasureIndirectObject says must match what WriteIndirectObject writes, to the byte.
// Revision 0 stands for no encryption here, while AES in revision 6 makes strings and streams
// longer than their plain form.
TEST_F(Saving, MeasuresWhatItWrites) {
  for (const int revision : {0, 3, 6}) {
    const std::unique_ptr<SDFDoc> doc = MakeDoc();
    if (revision) SetPassword(*doc, revision);
    DocImpl& impl = doc->GetImpl();
    DocWriter writer(impl, 0, nullptr);
    Filters::MemoryFilter output(100, false);
    writer.GetWriter() = Filters::FilterWriter(output);
    for (std::uint32_t i = 1; i < impl.GetXRefTable().Size(); ++i) {
      // Measured before the object is written, and without moving the writer, whose position is
      // taken afterwards.
      const std::uint64_t size = writer.MeasureIndirectObject(*impl.GetObj(i));
      const std::uint64_t start = writer.GetWriter().Tell();
      writer.WriteIndirectObject(*impl.GetObj(i));
      EXPECT_EQ(writer.GetWriter().Tell() - start, size) << i << " " << revision;
    }
  }
}

// How many objects each object stream of the file holds, and the numbers of its members.
std::map<std::uint64_t, std::set<std::uint32_t>> GetPackedObjs(const SDFDoc& doc) {
  std::map<std::uint64_t, std::set<std::uint32_t>> streams;
  // For a compressed entry the offset is the number of the object stream that holds it, which
  // makes it the key of the map.
  const XRefTable& table = doc.GetImpl().GetXRefTable();
  for (std::uint32_t i = 1; i < table.Size(); ++i)
    if (const Indirect* const entry = table.Find(i); entry && entry->GetField1() == Indirect::e_compressed)
      streams[entry->GetOffset()].insert(i);
  return streams;
}

TEST_F(Saving, PacksObjectsThatBelongTogether) {
  const std::unique_ptr<SDFDoc> doc = PDF::IMPL_FLX_PDFDocCreate();
  Obj* const pages = doc->GetRoot()->FindObj(e_Pages);
  Obj* const page = doc->CreateIndirectDict();
  pages->FindObj(e_Kids)->PushBack(page);
  pages->PutNumber(e_Count, 1);
  page->PutName(e_Type, e_Page);
  page->Put(e_Contents, doc->CreateIndirectStream(Bytes("q Q")));
  Obj* const annots = page->PutArray(e_Annots);
  Obj* const signature_field = annots->PushBack(doc->CreateIndirectDict());
  signature_field->PutName(e_Subtype, e_Widget);
  signature_field->PutName(e_FT, "Sig");
  for (int i = 0; i < 250; ++i) annots->PushBack(doc->CreateIndirectNumber(i));
  // The signature field is at index 0, so this is the first of the 250 numbers. They were created
  // in a row, and the number of value i is first + i.
  const std::uint32_t first = annots->GetAt(1)->GetObjNum();

  std::string file;
  for (int save = 0; save < 3; ++save) {
    // A change in each round, without which the save would only copy the file.
    doc->GetRoot()->PutNumber("Save", save);
    file = Save(*doc);
    const std::unique_ptr<SDFDoc> opened = Open(file);
    const auto streams = GetPackedObjs(*opened);
    // The page tree has a stream of its own. Page, contents and signature field stand in the file itself.
    std::vector<std::size_t> sizes;
    sizes.reserve(streams.size());
    for (const auto& [stream, members] : streams) sizes.push_back(members.size());
    std::ranges::sort(sizes);
    // The 250 numbers fill two streams with 100 members each and leave 50 for a third.
    EXPECT_EQ(sizes, (std::vector<std::size_t>{1, 50, 100, 100}));
    for (std::uint32_t i = 0; i < 250; ++i) {
      const Obj* const obj = opened->GetObj(first + i);
      ASSERT_TRUE(obj->IsNumber() && obj->GetNumber() == i);
      ASSERT_EQ(static_cast<const Indirect*>(obj)->GetField1(), Indirect::e_compressed);
    }
    // The document reads the same file, and each save uses the numbers of the last one's streams.
    EXPECT_EQ(GetPackedObjs(*doc), streams);
    // After the 250 numbers come the four object streams and one cross-reference stream. The size
    // is the same in each round, so no save has taken new numbers for them.
    EXPECT_EQ(doc->GetImpl().GetXRefTable().Size(), first + 250u + 4 + 1);
  }

  // A changed member moves out of its stream, under its old name.
  const std::string name = std::to_string(first + 70) + " 0 obj";
  // Once the document that wrote the file and once a fresh one. Only the second is released from
  // its owner and deleted at the end of the loop.
  for (SDFDoc* const edited : {doc.get(), Open(file).release()}) {
    edited->GetObj(first + 70)->SetNumber(7);
    const std::string updated = Save(*edited, SaveIncremental);
    // The search starts at the end of the old file, so it finds the object in the update only.
    EXPECT_NE(updated.find(name + "\r7\r", file.size()), std::string::npos);
    const std::unique_ptr<SDFDoc> opened = Open(updated);
    EXPECT_EQ(opened->GetObj(first + 70)->GetNumber(), 7);
    // The neighbour in the same stream keeps its old value and can still be read.
    EXPECT_EQ(opened->GetObj(first + 71)->GetNumber(), 71);
    if (edited != doc.get()) delete edited;
  }
}

TEST_F(Saving, FindsObjectsWithHighNumbersInSmallFiles) {
  // The numbers are above 65535 and don't fit into two bytes.
  PDFFile source;
  source.Add(70000, "<< /Type /Catalog /Pages 70001 0 R /A 70002 0 R >>")
      .Add(70001, "<< /Type /Pages /Kids [] /Count 0 /A 70002 0 R >>")
      .Add(70002, "(found)")
      .AddXRef("/Root 70000 0 R");
  const std::unique_ptr<SDFDoc> doc = Open(source.Text());
  doc->GetRoot()->PutNull("B");
  const std::string file = Save(*doc);
  // A plain table with 20 bytes for each of the 70003 numbers would take 1.4 million bytes, so the
  // save must leave out the numbers that don't exist.
  EXPECT_LT(file.size(), 2000u);
  const std::unique_ptr<SDFDoc> opened = Open(file);
  EXPECT_FALSE(opened->GetImpl().GetFileStructure().repaired);
  EXPECT_EQ(WriteText(*opened->GetRoot()->FindObj("A")->GetDirect()), "(found)");
}

// --- Unused and free objects

TEST_F(Saving, RemovesWhatNothingRefersTo) {
  // Removal works in updates too, where the objects are marked as free and their bytes stay
  // behind.
  for (const std::uint32_t flags : s_full_and_incremental) {
    SCOPED_TRACE(flags);
    const std::unique_ptr<SDFDoc> doc = Open(PDFFile()
                                                 .Add(1, "<< /Type /Catalog /Pages 2 0 R /Gone 7 0 R >>")
                                                 .Add(2, "<< /Type /Pages /Kids [] /Count 0 >>")
                                                 .Add(3, "<< /Title (info) >>")
                                                 .Add(4, "<< /Unused 5 0 R >>")
                                                 .Add(5, "(unused)")
                                                 .Add(7, "(gone)")
                                                 .AddXRef("/Root 1 0 R /Info 3 0 R")
                                                 .Text());
    // The catalog still refers to number 7, which therefore can't be given to another object.
    doc->GetImpl().FreeObj(doc->GetImpl().GetObj(7));
    // Only this process needs these, and the next save must not take them away.
    const Obj* const font = doc->GetImpl().GetDefaultFontObj();
    doc->GetImpl().GetTempPageObj();
    const std::string file = Save(*doc, flags | SaveRemoveUnused);
    // The document in memory and the file must agree on what is free.
    for (const SDFDoc* const saved : {doc.get(), Open(file).release()}) {
      // Object 4 refers to 5, but nothing leads to 4, so both go.
      for (const int i : {4, 5}) EXPECT_TRUE(saved->GetObj(i)->IsFree());
      EXPECT_EQ(WriteText(*saved->GetTrailer()->FindObj(e_Info)->GetDirect()), "<</Title(info)>>");
      // The reference stays, so its object does too.
      EXPECT_TRUE(saved->GetObj(7)->IsNull() && !saved->GetObj(7)->IsFree());
      if (saved != doc.get()) delete saved;
    }
    // This page is made again or still there, but in either case complete.
    EXPECT_TRUE(doc->GetImpl().GetTempPageObj()->FindObj(e_MediaBox));
    // New objects take free numbers first. If the save had freed the number of the font, one of
    // these would now stand in its place.
    for (int i = 0; i < 9; ++i) doc->CreateIndirectNull();
    EXPECT_EQ(doc->GetImpl().GetDefaultFontObj(), font);
    EXPECT_TRUE(font->FindObj(e_BaseFont));
  }
}

// The free list, which must lead from each free entry to the next and back to 0.
std::vector<std::uint64_t> GetFreeList(const SDFDoc& doc) {
  const XRefTable& table = doc.GetImpl().GetXRefTable();
  std::vector<std::uint64_t> list;
  // Ends at 0, to which the last free entry has to lead.
  for (std::uint64_t next = table.Find(0)->GetOffset(); next != 0; next = table.Find(next)->GetOffset()) {
    // A list longer than the table runs in a circle. The result {0} matches no correct list, since
    // 0 itself is never added.
    if (list.size() > table.Size() || !table.Find(next) || !table.Find(next)->IsFree()) return {0};
    list.push_back(next);
  }
  // The order in the file doesn't matter, so the lists are sorted for the comparison.
  std::ranges::sort(list);
  return list;
}

TEST_F(Saving, KeepsTheFreeListOverManySaves) {
  for (const std::uint32_t flags : s_full_and_incremental) {
    SCOPED_TRACE(flags);
    const std::unique_ptr<SDFDoc> doc = MakeDoc();
    Obj* const list = doc->GetRoot()->PutArray("List");
    // Gives the document a file first, so that the updates of the first round have something to
    // follow.
    Save(*doc, SaveNoObjectStreams);
    int next_value = 0;
    for (int round = 0; round < 12; ++round) {
      SCOPED_TRACE(round);
      // Each round adds 3 or 4 objects and removes 2 to 4. Over twelve rounds 42 are added and 36
      // removed, so 6 remain and numbers are freed and used again all the time.
      for (int i = 0; i < 3 + round % 2; ++i) list->PushBack(doc->CreateIndirectNumber(next_value++));
      for (int i = 0; i < 2 + round % 3 && list->Size() > 0; ++i) {
        // The steps of 5 spread the removals over the list, so the free numbers don't come in
        // order.
        const std::size_t index = static_cast<std::size_t>(round * 5 + i) % list->Size();
        auto* const removed = static_cast<Indirect*>(list->GetAt(index));
        // The reference goes first, otherwise the array would still point to a freed number.
        list->EraseAt(index);
        doc->GetImpl().FreeObj(removed);
      }
      const std::unique_ptr<SDFDoc> opened = Open(Save(*doc, flags));
      ASSERT_FALSE(opened->GetImpl().GetFileStructure().repaired);
      ASSERT_TRUE(opened->GetRoot()->FindObj("List")->IsValueEqual(list));
      std::vector<std::uint64_t> free_numbers;
      for (std::uint32_t i = 1; i < opened->GetImpl().GetXRefTable().Size(); ++i)
        if (opened->GetObj(i)->IsFree()) free_numbers.push_back(i);
      // Each free entry of the table must be on the list, and nothing else may be on it.
      ASSERT_EQ(GetFreeList(*opened), free_numbers);
      ASSERT_EQ(GetFreeList(*doc), free_numbers);
    }
  }
}

// --- Damaged files

TEST(SavingHostile, SavesWhatIsLeft) {
  // Object 4 is broken, but shares its stream with object 6, which has to be saved all the same.
  const std::string whole = PDFFile()
                                .Add(1, "<< /Type /Catalog /Pages 2 0 R /A 3 0 R /B 4 0 R /C 6 0 R >>")
                                .Add(2, "<< /Type /Pages /Kids [] /Count 0 >>")
                                .AddObjStream(5, {{4, "<< /Bad "}, {6, "(good)"}})
                                .AddStream(3, "", "data")
                                .AddXRefStream(7, "/Root 1 0 R")
                                .Text();
  const struct {
    const char* name;
    std::string file;
    const char *a, *c;
  } cases[] = {
      {"broken member of an object stream", whole, "data", "(good)"},
      {"bytes before the header", "junk\n" + whole, "data", "(good)"},
      {"lost cross-reference data", whole.substr(0, whole.rfind("startxref")), "data", "(good)"},
  };
  for (const auto& c : cases) {
    for (const std::uint32_t flags : s_full_and_incremental) {
      SCOPED_TRACE(c.name + std::to_string(flags));
      const std::unique_ptr<SDFDoc> doc = Open(c.file);
      // Makes the document differ from its file, so that the save writes objects.
      doc->GetRoot()->PutNumber("New", 1);
      const std::string file = Save(*doc, flags);
      // An update keeps the old file as it is, with the junk before the header if there is any.
      EXPECT_EQ(flags == SaveIncremental, file.starts_with(c.file));
      // The second save follows without a change. It comes after a full save in some rounds and
      // after an update in others, and must give a sound file as well.
      for (const std::string& saved : {file, Save(*doc, SaveIncremental)}) {
        const std::unique_ptr<SDFDoc> opened = Open(saved);
        // The save has to bring cross-reference data that works, even where the source itself
        // needed a repair.
        EXPECT_FALSE(opened->GetImpl().GetFileStructure().repaired);
        EXPECT_EQ(ReadAll(opened->GetRoot()->FindObj("A")->GetDecodedStream()), c.a);
        EXPECT_EQ(WriteText(*opened->GetRoot()->FindObj("C")->GetDirect()), c.c);
        EXPECT_EQ(opened->GetRoot()->FindObj("New")->GetNumber(), 1);
      }
    }
  }
}

TEST(SavingHostile, RepairsTheFreeList) {
  // Entry 0 leads to 4, which leads to a number far beyond the table, and entry 3 leads to itself.
  // A save that followed this list would get lost or run in a circle.
  const std::string file =
      "%PDF-1.4\n1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
      "2 0 obj << /Type /Pages /Kids [] /Count 0 >> endobj\n"
      "xref\n0 5\n0000000004 65535 f \n0000000009 00000 n \n0000000058 00000 n \n"
      "0000000003 00000 f \n9999999999 65535 f \ntrailer << /Root 1 0 R /Size 5 >>\nstartxref\n110\n%%EOF\n";
  for (const std::uint32_t flags : s_full_and_incremental) {
    const std::unique_ptr<SDFDoc> doc = Open(file);
    ASSERT_FALSE(doc->GetImpl().GetFileStructure().repaired);
    // Each round creates an object, which may take one of the badly linked numbers.
    for (int i = 0; i < 4; ++i) {
      doc->GetRoot()->PutArray("New")->PushBack(doc->CreateIndirectNumber(i));
      const std::unique_ptr<SDFDoc> opened = Open(Save(*doc, flags));
      EXPECT_FALSE(opened->GetImpl().GetFileStructure().repaired);
      EXPECT_EQ(opened->GetRoot()->FindObj("New")->GetAt(0)->GetNumber(), i);
    }
  }
}

TEST(SavingHostile, FollowsLongChains) {
  const std::unique_ptr<SDFDoc> doc = MakeDoc();
  Obj* last = doc->GetRoot();
  // A chain of 200000 dictionaries, each the /Next of the one before. Code that called itself for
  // each link would run out of stack, both in the cleaner and in the search for unused objects.
  for (int i = 0; i < 200000; ++i) last = last->Put(e_Next, doc->CreateIndirectDict()).Value();
  doc->GetRoot()->Put(e_Outlines, doc->GetRoot()->FindObj(e_Next));
  DirtCleaner cleaner;
  doc->GetRoot()->Accept(cleaner);
  const std::size_t size = doc->GetImpl().GetXRefTable().Size();
  // Everything in the chain is in use, so nothing may be removed, and the streams of the save come
  // on top.
  EXPECT_GT(Open(Save(*doc, SaveRemoveUnused))->GetImpl().GetXRefTable().Size(), size);
}

TEST(SavingHostile, RefusesToLoseEverything) {
  const std::string file =
      PDFFile().AddObjStream(2, {{1, "<< /Type /Catalog >>"}}).AddXRefStream(3, "/Root 1 0 R").Text();
  const std::unique_ptr<SDFDoc> doc = Open(file);
  // Object 2 is the stream that holds the catalog, which can't be unpacked with an unknown filter.
  doc->GetObj(2)->PutName(e_Filter, "Unknown");
  EXPECT_NE(MessageOf([&] { Save(*doc, SaveNoObjectStreams); }), "no exception");

  const std::unique_ptr<SDFDoc> without_pages = MakeDoc();
  // The catalog still refers to the page tree, which is now a free object.
  without_pages->GetImpl().FreeObj(static_cast<Indirect*>(without_pages->GetRoot()->FindObj(e_Pages)));
  EXPECT_NE(MessageOf([&] { Save(*without_pages); }), "no exception");

  // Object streams don't come along, whoever refers to them.
  const std::unique_ptr<SDFDoc> with_odd_pages = Open(PDFFile()
                                                          .Add(1, "<< /Type /Catalog /Pages 2 0 R >>")
                                                          .AddObjStream(2, {{3, "null"}})
                                                          .AddXRef("/Root 1 0 R")
                                                          .Text());
  // An unchanged document would be copied as it is, without a look at its pages.
  with_odd_pages->GetRoot()->SetModified(true);
  EXPECT_NE(MessageOf([&] { Save(*with_odd_pages); }).find("The page tree can't be read"), std::string::npos);

  const std::unique_ptr<SDFDoc> with_odd_catalog =
      Open("%PDF-1.4\n1 0 obj<<>>endobj 2 0 obj<</Pages 1 0 R>>stream\nwithout end\ntrailer<</Root 2 0 R>>");
  EXPECT_NE(MessageOf([&] { Save(*with_odd_catalog); }).find("The page tree can't be read"),
            std::string::npos);

  // A file that was cut off, which a viewer still shows a part of.
  for (const char* const rest : {"", "4 0 obj<</Type/Catalog>>endobj\n",
                                 "4 0 obj<</Type/Catalog/Pages<</Kids[5 0 R]/Count 1>>>>endobj\n"}) {
    const std::unique_ptr<SDFDoc> cut_off =
        Open(std::string("%PDF-1.4\n3 0 obj<</Type/Page>>endobj\n") + rest);
    EXPECT_THAT(MessageOf([&] { Save(*cut_off); }), testing::HasSubstr("The page tree can't be read"))
        << rest;
    // The first attempt was refused without a change by the user, and this one must be refused
    // with a change as well.
    cut_off->GetObj(3)->SetModified(true);
    EXPECT_THAT(MessageOf([&] { Save(*cut_off); }), testing::HasSubstr("The page tree can't be read"))
        << rest;
  }
}

// --- Progress

struct Counter final : ProgressMonitor {
  void SetRange(std::size_t first, std::size_t last) override { size = last - first; }
  // The size of a step is set once and added with each Step, so done uses the same unit as the
  // range.
  void Start(int step) override { step_size = static_cast<std::size_t>(step); }
  void Step() override { done += step_size; }
  std::size_t size = 0, step_size = 0, done = 0;
};

TEST_F(Saving, ReportsItsProgress) {
  Counter counter;
  MakeDoc()->Save(0, &counter, header);
  EXPECT_GT(counter.size, 4u);
  // Exactly full at the end: neither a step too few nor one too many.
  EXPECT_EQ(counter.done, counter.size);
}

// --- What doesn't count as a change

TEST_F(Saving, WritesNewObjectsThatDoNotCountAsChanges) {
  // Without object streams, so that an unwanted rewrite would show as other bytes.
  const std::string source = Save(*MakeDoc(), SaveNoObjectStreams);
  const std::unique_ptr<SDFDoc> doc = Open(source);
  Obj* const root = doc->GetRoot();
  // An appearance that the kit makes, which refers to an object that the user changed.
  Obj* const appearance = doc->CreateIndirectDict();
  appearance->Put("Font", doc->CreateIndirectName("F"));
  appearance->Put("Number", root->FindObj("Number"));
  DirtCleaner cleaner;
  // Removes the marks of change from the dictionary and what it refers to.
  appearance->Accept(cleaner);
  // The dictionary, the name and the number, which belongs to the catalog but is reached from
  // here.
  EXPECT_EQ(cleaner.GetVisited().size(), 3u);
  EXPECT_FALSE(doc->IsModified());
  // The new objects are left out, since nothing counts as changed.
  EXPECT_EQ(Save(*doc), source);

  // A true change, whose mark the second cleaner removes again because the dictionary refers to
  // this number.
  root->FindObj("Number")->SetNumber(5);
  root->Put("Shown", appearance);
  DirtCleaner second_cleaner;
  appearance->Accept(second_cleaner);
  // The update must still hold the 5 and the new objects, although their marks are gone. The
  // catalog has changed and refers to them.
  const std::unique_ptr<SDFDoc> opened = Open(Save(*doc, SaveIncremental));
  EXPECT_EQ(opened->GetRoot()->FindObj("Number")->GetNumber(), 5);
  EXPECT_EQ(WriteText(*opened->GetRoot()->FindObj("Shown")->FindObj("Font")->GetDirect()), "/F");
}

// Only this process can use them.
TEST_F(Saving, LeavesOutWorkingEntries) {
  // Object 4 is referred to by the private dictionary and also by the page tree, so it must
  // outlast the private entry.
  const std::string file = PDFFile()
                               .Add(1, "<< /Type /Catalog /Pages 2 0 R /__lumora_private 3 0 R >>")
                               .Add(2, "<< /Type /Pages /Kids [] /Count 0 /A 4 0 R >>")
                               .Add(3, "<< /Font (none) /_Subst [4 0 R] >>")
                               .Add(4, "(kept)")
                               .AddXRef("/Root 1 0 R")
                               .Text();
  for (const std::uint32_t flags : s_full_and_incremental) {
    const std::unique_ptr<SDFDoc> doc = Open(file);
    doc->GetRoot()->PutBool("New", true);
    const std::unique_ptr<SDFDoc> saved = Open(Save(*doc, flags));
    EXPECT_FALSE(saved->GetRoot()->FindObj("__lumora_private"));
    EXPECT_EQ(WriteText(*saved->GetObj(4)->GetDirect()), "(kept)");
  }
}

// --- Outputs

// Takes bytes in one direction only.
class OneWayFilter final : public Filters::BufFilter {
public:
  // Keeps a reference, so the string has to outlive the filter.
  explicit OneWayFilter(std::string& text) : BufFilter(nullptr, 100, false), m_text(text) {}
  const char* GetName() const override { return "OneWay"; }
  // Passes on what is in the buffer, which is then free as a whole.
  std::uint64_t Process() override {
    Flush();
    return BufSize();
  }
  void Flush() override {
    m_text.append(mp_buf_begin, mp_position);
    // Without this the next flush would append the same bytes again.
    ResetBuffer();
  }

private:
  std::string& m_text;
};

TEST_F(Saving, WritesToAnyOutput) {
  const Scratch scratch;
  const std::string source = Save(*MakeDoc());
  for (const std::uint32_t flags : {std::uint32_t{0}, std::uint32_t{SaveIncremental}}) {
    SCOPED_TRACE(flags);
    // Each kind of output gets a document of its own, which must be unmodified after the save and
    // show the new values, even where its output can't be read back.
    const auto save = [&](const std::function<void(SDFDoc&)>& write) {
      const std::unique_ptr<SDFDoc> doc = Open(source);
      SetValues(*doc, s_new_values);
      write(*doc);
      EXPECT_FALSE(doc->IsModified());
      EXPECT_EQ(GetValues(*doc), s_new_values);
    };
    std::string in_memory, one_way, through_memory;
    // Runs first, because the other results are compared with the size of this one.
    save([&](SDFDoc& doc) { in_memory = Save(doc, flags); });
    save([&](SDFDoc& doc) { doc.Save(std::make_unique<OneWayFilter>(one_way), flags, nullptr, header); });
    save([&](SDFDoc& doc) {
      OneWayFilter output(through_memory);
      doc.Save(output, flags, nullptr, header);
    });
    save([&](SDFDoc& doc) {
      doc.Save(std::make_unique<Filters::StdFile>(Path(scratch.Path("file")), Filters::StdFile::e_write_mode),
               flags, nullptr, header);
    });
    save([&](SDFDoc& doc) {
      auto output = std::make_unique<Filters::MemoryFilter>(100, false);
      // This reference is used after the filter was handed over, so it relies on the document
      // keeping the filter.
      const Filters::MemoryFilter& memory = *output;
      doc.Save(std::move(output), flags, nullptr, header);
      EXPECT_EQ(memory.GetData().size(), in_memory.size());
    });
    for (const std::string& file : {one_way, through_memory, scratch.Read("file")}) {
      EXPECT_EQ(file.size(), in_memory.size());
      EXPECT_EQ(GetValues(*Open(file)), s_new_values);
    }
  }
}

TEST_F(Saving, WritesThroughAFilterOverItsSource) {
  for (const std::uint32_t flags : s_full_and_incremental) {
    const Scratch scratch;
    const std::string source = Save(*MakeDoc());
    const UString path = Path(scratch.Write("source.pdf", source));
    SDFDoc doc(path);
    SetValues(doc, s_new_values);
    // The filter writes into the very file that the document reads from, so the save may not
    // destroy what it still needs.
    auto output = std::make_unique<Filters::StdFile>(path, Filters::StdFile::e_update_mode);
    // For an update the caller puts the filter at the end and asks for the added bytes only. A
    // full save starts at the beginning.
    if (flags == SaveIncremental) output->Seek(0, Filters::Filter::e_end);
    doc.Save(std::move(output), flags == SaveIncremental ? flags | SaveAppendOnly : flags, nullptr, header);
    const std::string file = scratch.Read("source.pdf");
    EXPECT_EQ(file.starts_with(source), flags == SaveIncremental);
    EXPECT_EQ(GetValues(*Open(file)), s_new_values);
    EXPECT_EQ(GetValues(doc), s_new_values);
  }
}

TEST_F(Saving, DeliversUpdatesAlone) {
  const Scratch scratch;
  // Must outlive from_memory, which is given a view of it.
  std::string file = Save(*MakeDoc());
  const UString path = Path(scratch.Write("source.pdf", file));
  SDFDoc from_file(path), from_memory(Bytes(file), false);
  for (SDFDoc* const doc : {&from_file, &from_memory}) {
    // Starts again with the original file, since each document has had its own series of updates.
    std::string whole = file;
    for (const char* const title : {"First", "Second", "Third"}) {
      Values values = s_new_values;
      values.title = title;
      SetValues(*doc, values);
      std::string update;
      OneWayFilter output(update);
      doc->Save(output, SaveIncremental | SaveAppendOnly, nullptr, header);
      // The caller appends the update itself. Each one counts its offsets from the start of
      // everything before it, so leaving one out would break those that follow.
      whole += update;
      EXPECT_FALSE(doc->IsModified());
      EXPECT_EQ(GetValues(*doc), values);
      EXPECT_EQ(GetValues(*Open(whole)), values);
    }
    // What the document reads from has all of them.
    EXPECT_EQ(Save(*doc), whole);
  }
}

TEST_F(Saving, CopiesLeaveTheDocumentAlone) {
  const std::string source = Save(*MakeDoc());
  for (const std::uint32_t flags :
       {std::uint32_t{0}, std::uint32_t{SaveIncremental}, SaveIncremental | SaveAppendOnly}) {
    SCOPED_TRACE(flags);
    const std::unique_ptr<SDFDoc> doc = Open(source);
    SetValues(*doc, s_new_values);
    Filters::MemoryFilter output(100, false);
    // Unlike Save, this leaves the document modified and reading from its old source.
    doc->GetImpl().SaveCopy(output, flags, nullptr, header);
    // With SaveAppendOnly the output has only the update, which makes a file together with the
    // source.
    const std::string copy = (flags & SaveAppendOnly ? source : "") + Text(output.GetData());
    EXPECT_EQ(GetValues(*Open(copy)), s_new_values);
    EXPECT_TRUE(doc->IsModified());
    // The update still follows the original bytes and not those of the copy.
    EXPECT_EQ(Save(*doc, SaveIncremental).substr(0, source.size()), source);
    EXPECT_EQ(GetValues(*Open(Save(*doc))), s_new_values);
  }
}

TEST_F(Saving, WritesInPlaceWhereItMust) {
  const Scratch scratch, temp_folder;
  // Both folder and file are opened to everybody, so that only the protected folder stands in the
  // way.
  std::filesystem::permissions(temp_folder.Path(""), std::filesystem::perms(0777));
  Lumora::SetTempPath(Path(temp_folder.Path("")));
  for (const Values& values : {s_new_values, s_old_values}) {
    for (const std::uint32_t flags : s_full_and_incremental) {
      const std::string path = scratch.Write("source.pdf", Save(*MakeDoc()));
      std::filesystem::permissions(path, std::filesystem::perms(0666));
      // Takes effect after the file was written and ends with each round, so that the next one can
      // write its source again.
      const ProtectedFolder folder(scratch.Path(""));
      SDFDoc doc{Path(path)};
      SetValues(doc, values);
      // No new file can be put in place of the old one here, so the bytes have to go into the file
      // that exists.
      doc.Save(Path(path), flags, nullptr, header);
      EXPECT_EQ(GetValues(*Open(scratch.Read("source.pdf"))), values);
      EXPECT_EQ(GetValues(doc), values);
      // Shows that the folder really takes no new files. Otherwise the saves above could have
      // worked by replacement.
      EXPECT_NE(MessageOf([&] { doc.Save(Path(scratch.Path("new.pdf")), flags, nullptr, header); }),
                "no exception");
    }
  }
  // The temporary copies are gone after successful saves.
  EXPECT_EQ(temp_folder.Names().size(), 0u);
}

TEST_F(Saving, KeepsTheNewVersionThatCannotBeCopied) {
  const Scratch scratch;
  std::filesystem::permissions(scratch.Path(""), std::filesystem::perms(0755));
  const Scratch temp_folder;
  std::filesystem::permissions(temp_folder.Path(""), std::filesystem::perms(0777));
  Lumora::SetTempPath(Path(temp_folder.Path("")));
  const std::string old_path = scratch.Write("old.pdf", "old");
  std::filesystem::permissions(old_path, std::filesystem::perms(0666));
  const ProtectedFolder folder(scratch.Path(""));
  std::string path;
  // Lets a later call fail in each round until the failure hits the copy into the old file. The
  // message then names the file in which the new version was kept.
  for (int n = 1; path.empty(); ++n) {
    ASSERT_LT(n, 1000);
    // Reads from memory, so the file at old_path is only a target.
    SDFDoc doc(Bytes(Save(*MakeDoc())), true);
    SetValues(doc, s_new_values);
    const FailingCall failing_call(n);
    const std::string message =
        MessageOf([&] { doc.Save(Path(old_path), SaveRemoveUnused, nullptr, header); });
    // The path is what follows the last tab of the message.
    if (message.find("FlxSaved-") != std::string::npos) path = message.substr(message.rfind('\t') + 1);
    // Whatever failed, the document keeps its values.
    EXPECT_EQ(GetValues(doc), s_new_values);
  }
  // By now the kept file may be the only whole version on disk, so it must open by itself.
  SDFDoc kept(Path(path));
  EXPECT_EQ(GetValues(kept), s_new_values);
}

// There, the document is written as it comes.
TEST_F(Saving, WritesToDevicesAndPipes) {
  SDFDoc doc(Bytes(Save(*MakeDoc())), true);
  SetValues(doc, s_new_values);
  // Each write to this device fails. The document has to survive that, as it is saved once more
  // below.
  EXPECT_NE(MessageOf([&] { doc.Save(Path("/dev/full"), 0, nullptr, header); }), "no exception");
  const Scratch scratch;
  const std::string pipe = scratch.Path("pipe");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  std::string received;
  // The reader starts before the save, because opening a pipe for writing waits until somebody
  // opens it for reading.
  std::thread reader([&] { received = scratch.Read("pipe"); });
  // The pipe has no old contents, so even an update delivers the whole file.
  doc.Save(Path(pipe), SaveIncremental, nullptr, header);
  // Before this, the other thread may still be writing to the string.
  reader.join();
  EXPECT_EQ(GetValues(*Open(received)), s_new_values);
  EXPECT_EQ(GetValues(doc), s_new_values);
}

TEST(Save, KeepsTheDigitsOfTheFile) {
  const std::string numbers = "[-122.33207081 0.000000123456789 595.275590551181 0.1 1234567.5]";
  const auto doc = Open(PDFFile().Add(1, "<</Pages<<>>/N" + numbers + ">>").AddXRef().Text());
  Obj& array = *doc->GetRoot()->FindObj(e_N);
  // A copy keeps the digits as well. OwnedValue frees it after the comparison.
  EXPECT_EQ(WriteText(*OwnedValue(array.Clone())), numbers);
  // A number that the program sets has no digits in a file and gets six: 1.23456789 becomes
  // 1.23457. The others keep theirs, even 1234567.5, which has more.
  array.GetAt(2)->SetNumber(1.23456789);
  EXPECT_EQ(WriteText(*Open(Save(*doc))->GetRoot()->FindObj(e_N)),
            "[-122.33207081 0.000000123456789 1.23457 0.1 1234567.5]");
}

TEST(Save, ReferencesToNothingStayNull) {
  PDFFile file;
  // None of the three references has an object: 3 is free, and 5 and 6 lie beyond the table.
  file.Add(1, "<< /Pages << >> /Holder 2 0 R >>").Add(2, "[3 0 R 5 0 R 6 0 R]").Add(4, "0");
  // Number 3 is on the free list, and the table ends before 5.
  file.AddTable("0 5\n" + PDFFile::Line(3, 65535, 'f') + PDFFile::Line(file.OffsetOf(1), 0, 'n') +
                    PDFFile::Line(file.OffsetOf(2), 0, 'n') + PDFFile::Line(0, 1, 'f') +
                    PDFFile::Line(file.OffsetOf(4), 0, 'n'),
                "/Size 5 /Root 1 0 R /Info 3 0 R");
  for (const std::uint32_t flags : s_full_and_incremental) {
    const auto doc = Open(file.Text());
    // As many new objects as there are dead references. If one got the number 3, 5 or 6 while the
    // reference was still there, the array would suddenly show it.
    for (const char* const key : {"A", "B", "C"}) doc->GetRoot()->Put(key, doc->CreateIndirectName(key));
    const auto saved = Open(Save(*doc, flags));
    for (const SDFDoc* const checked : {doc.get(), saved.get()}) {
      // The document in memory must agree with the file, so both are checked.
      EXPECT_EQ(WriteText(*checked->GetObj(2)->GetDirect()), "[null null null]") << flags;
      EXPECT_FALSE(checked->GetTrailer()->FindObj(e_Info)) << flags;
      EXPECT_STREQ(checked->GetRoot()->FindObj("A")->GetName(), "A") << flags;
    }
  }
}

TEST(Save, FindsTheEndOfStreamsWhoseLengthIsWrong) {
  // A length that is too short or too long gives way to the place of endstream. In the last two
  // cases 3 is right: the spaces after it are no data, and the misspelt word can't be found.
  const std::pair<const char*, const char*> cases[] = {
      {"<< /Length 3 >>stream\nabcdef\nendstream", "abcdef"},
      {"<< /Length 30 >>stream\nabcdef\nendstream", "abcdef"},
      {"<< /Length 3 >>stream\nabc  \nendstream", "abc"},
      {"<< /Length 3 >>stream\nabc\nendstrm", "abc"},
  };
  for (const auto& [stream, data] : cases) {
    PDFFile file;
    const auto doc =
        Open(file.Add(1, "<< /Pages << >> >>").Add(2, stream).AddStream(3, "", "other").AddXRef().Text());
    // Reads from the saved file, so the right data must have been written with a length that fits.
    EXPECT_EQ(ReadAll(Open(Save(*doc, SaveNoObjectStreams))->GetObj(2)->GetDecodedStream()), data) << stream;
  }
}

TEST(Save, UpdateWithoutChangesAddsNothing) {
  // Any other save would add an identifier and take the rights away.
  const std::string file = PDFFile().Add(1, "<< /Pages << >> /Perms << /UR3 1 >> >>").AddXRef().Text();
  // Byte for byte the same, as there is nothing to add.
  EXPECT_EQ(Save(*Open(file), SaveIncremental), file);
  // Only the update is asked for, and that is empty.
  EXPECT_EQ(Save(*Open(file), SaveIncremental | SaveAppendOnly), "");
}

// A null header is an error, unlike an empty one, which has a meaning of its own.
TEST(Save, RefusesANullHeader) { EXPECT_THROW(SDFDoc().Save(0, nullptr, nullptr), Common::Exception); }

TEST(Save, AnEmptyHeaderIsThatOfTheDocument) {
  // The header ends at the first carriage return.
  const auto get_header = [](std::span<const std::uint8_t> file) {
    return std::string(file.begin(), std::find(file.begin(), file.end(), '\r'));
  };
  EXPECT_EQ(get_header(SDFDoc().Save(0, nullptr, "")), "%PDF-1.7");
  SDFDoc doc;
  // The document takes over the version it was saved with, and the empty header of the last save
  // gives it back.
  EXPECT_EQ(get_header(doc.Save(0, nullptr, "%PDF-1.4")), "%PDF-1.4");
  // Without a change the last save would only copy the file and prove nothing about the header.
  doc.CreateIndirectDict();
  EXPECT_EQ(get_header(doc.Save(0, nullptr, "")), "%PDF-1.4");
}

TEST(SaveHostile, ObjectsWithoutEndCostLittle) {
  // A string with two open parentheses and a stream without end. The parser finds no end inside
  // the object in either case.
  for (const char* const start : {"((x", "<<>>stream\nx"}) {
    PDFFile file;
    file.Add(1, "<< /Pages << >> >>");
    // Makes 2998 objects. If each were written with all that follows it, the result would be about
    // 1500 times as large as the file, far above the limit of 60.
    for (int i = 2; i < 3000; ++i) file.Add(i, start);
    // Each would hold all that follow it.
    file.AddText(std::string(6000, ')') + "\nendstream\nendobj\n").AddXRef();
    EXPECT_LT(Save(*Open(file.Text()), SaveNoObjectStreams).size(), 60 * file.Size()) << start;
  }
}

TEST(SaveHostile, ObjectStreamsThatSwellAreDamaged) {
  // In runs of 128 spaces, whose codes are packed once more.
  SDFDoc packer;
  // The code 5 copies the next six bytes: number and offset of the only member, and its value 1.
  // The literal is split because the compiler would read the digit 2 as part of the escape.
  std::string runs =
      "\x05"
      "2 0 1 ";
  // The code 0x81 is 129 and repeats the next byte 257 - 129 = 128 times. All runs together unpack
  // to 25.6 million spaces.
  for (int i = 0; i < 200000; ++i) runs += "\x81 ";
  const Obj* const packed =
      packer.CreateIndirectStream(Bytes(runs), std::make_unique<Filters::FlateEncode>(nullptr));
  PDFFile file;
  file.Add(1, "<< /Pages << >> >>");
  // Unpacked by Flate first and by run length second, the reverse of how it was made. The member
  // starts at 4, right after its number and offset.
  file.AddStream(3, "/Type /ObjStm /N 1 /First 4 /Filter [/Fl /RL]", ReadAll(packed->GetRawStream(false)));
  // Object 2 is entry 0 of the stream with number 3.
  file.AddXRefStream(4, "/Size 4 /Root 1 0 R",
                     {{0, 0, 0}, {1, file.OffsetOf(1), 0}, {2, 3, 0}, {1, file.OffsetOf(3), 0}});
  EXPECT_EQ(MessageOf([&] {
              const auto doc = Open(file.Text());
              // Asks the parser itself, so that its exception reaches the test.
              doc->GetImpl().GetObjParser()->GetObj(*doc->GetImpl().GetObj(2));
            }),
            "Bad obj stream");
}

}  // namespace
}  // namespace flx::SDF
