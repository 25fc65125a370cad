/*
 * Saves documents in full, as incremental updates and with encryption, then reads the bytes back
 * and compares them with what went in. Three values in the catalog are set, changed and read
 * again, so that lost or stale data shows as a plain inequality. The first test makes one call
 * after another fail and repeats the whole save each time. The other two build updates on files
 * they have just saved, and check that earlier bytes stay in place or, once encryption is removed,
 * that they don't.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "Common/Exception.h"
#include "Common/UString.h"
#include "Filters/FilterReader.h"
#include "PDF/PDFDoc.h"
#include "Platform/Scratch.h"
#include "SDF/DefaultSecurityHandler.h"
#include "SDF/DocImpl.h"
#include "SDF/FailingCalls.h"
#include "SDF/Indirect.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

constexpr const char* header = "%PDF-1.7";

std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}
std::string Text(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
UString Path(const std::string& path) { return UString(path, UString::e_utf8); }

std::string ReadAll(std::unique_ptr<Filters::Filter> filter) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*filter).ReadAll(bytes);
  return Text(bytes);
}

std::string Save(SDFDoc& doc, std::uint32_t flags = e_save_full) {
  return Text(doc.Save(flags, nullptr, header));
}

// Gives back a fixed text when nothing is thrown, so a test can also demand any refusal at all by
// comparing with that text.
std::string GetMessage(const std::function<void()>& call) {
  try {
    call();
  } catch (const Common::Exception& e) {
    return e.GetMessage();
  }
  return "no exception";
}

// The values that tests change: a title, a number in an object of its own, and a stream, all in the catalog.
struct Values {
  std::string title, number, data;
  bool operator==(const Values&) const = default;
};
// GoogleTest finds this function by its name and argument type. The data is cut to 40 characters,
// as a failure would otherwise print tens of thousands.
void PrintTo(const Values& values, std::ostream* out) {
  *out << values.title << ", " << values.number << ", " << values.data.substr(0, 40) << " ("
       << values.data.size() << ")";
}

// Title and Data must be in the catalog. A missing Number is reported as "none", the same word
// that SetValues takes as an order to leave it out.
Values GetValues(const SDFDoc& doc) {
  const Obj& root = *doc.GetRoot();
  const Obj* const number = root.FindObj("Number");
  return {Text({root.FindObj(e_Title)->GetBuffer(), root.FindObj(e_Title)->Size()}),
          number ? WriteText(*number->GetDirect()) : "none",
          ReadAll(root.FindObj("Data")->GetDecodedStream())};
}

// An empty password means that none is tried, so an encrypted document that needs one stays
// locked.
std::unique_ptr<SDFDoc> Open(std::string_view file, std::string_view password = {}) {
  auto doc = std::make_unique<SDFDoc>(Bytes(file), true);
  if (!password.empty()) doc->GetImpl().InitStdSecurityHandler(Bytes(password));
  return doc;
}

// Going from the old values to the new ones deletes an object, enlarges a stream and brings
// parentheses into a string, where PDF gives them a meaning. The runs of one letter can be
// searched for in a saved file.
const Values old_values{"old title", "1", std::string(30000, 'o')};
const Values new_values{"new (title)", "none", std::string(50000, 'n')};

void SetValues(SDFDoc& doc, const Values& values) {
  Obj& root = *doc.GetRoot();
  root.PutString(e_Title, values.title);
  if (Obj* const number = root.FindObj("Number")) {
    // The entry goes before the object is freed, so the catalog doesn't refer to a freed object.
    // The cast relies on Number having been put there as an indirect object, as is done below.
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
  SetValues(*doc, old_values);
  return doc;
}

void SetPassword(SDFDoc& doc, int revision) {
  auto handler = std::make_unique<DefaultSecurityHandler>(128, 2, "Standard");
  // All revisions start from the same constructor arguments, so the tests rely on this call to
  // bring the handler in line with the revision.
  handler->SetRevision(revision);
  handler->SetUserPassword({'u'});
  handler->SetOwnerPassword({'o'});
  doc.SetSecurityHandler(std::move(handler));
}

// A save that fails at any point leaves the file and the document as they were, and the next one succeeds.
TEST(Save, FailsWithoutLoss) {
  const struct {
    const char* name;
    std::uint32_t flags;
    bool over_source;
    // With 0 no password is set; any other value also makes the test reopen the result with the
    // user password.
    int revision;
  } cases[] = {
      {"full, over the source", e_no_object_streams, true, 0},
      {"full, over another file", e_remove_unused, false, 0},
      {"update in place", e_incremental, true, 0},
      {"update of a copy", e_incremental, false, 0},
      {"encrypted", e_save_full, true, 6},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    bool all_calls_worked = false;
    // Round n makes the nth call fail. If a save made 12 such calls, rounds 1 to 12 would each
    // break one, and round 13 would find none broken and end the loop.
    for (int n = 1; !all_calls_worked; ++n) {
      SCOPED_TRACE(n);
      ASSERT_LT(n, 1000);
      const Scratch scratch;
      const std::string source_path = scratch.Write("source.pdf", Save(*MakeDoc()));
      const std::string target = c.over_source ? "source.pdf" : "target.pdf";
      // The target exists beforehand with foreign content, so a failed save must keep that
      // content, and the list of names must be the same after a successful one.
      if (!c.over_source) scratch.Write(target, "somebody's file");
      const std::string old_target = scratch.Read(target);
      const std::vector<std::string> old_names = scratch.Names();

      SDFDoc doc(Path(source_path));
      SetValues(doc, new_values);
      if (c.revision) SetPassword(doc, c.revision);
      bool has_saved = true;
      {
        // The block ends the failing before the second save below, which has to succeed. HasFailed
        // must be asked while the object still lives.
        const FailingCall failing_call(n);
        try {
          doc.Save(Path(scratch.Path(target)), c.flags, nullptr, header);
        } catch (const Common::Exception&) {
          has_saved = false;
        }
        all_calls_worked = !failing_call.HasFailed();
      }
      // A save may survive a failed call, but it must not throw when no call has failed.
      ASSERT_TRUE(has_saved || !all_calls_worked);
      if (!has_saved) {
        EXPECT_TRUE(doc.IsModified());
        ASSERT_EQ(GetValues(doc), new_values);
        ASSERT_EQ(scratch.Read(target), old_target);
        doc.Save(Path(scratch.Path(target)), c.flags, nullptr, header);
      }
      EXPECT_FALSE(doc.IsModified());
      // A temporary file left by either attempt would show up here.
      EXPECT_EQ(scratch.Names(), old_names);
      ASSERT_EQ(GetValues(doc), new_values);
      ASSERT_EQ(GetValues(*Open(scratch.Read(target), c.revision ? "u" : "")), new_values);
      // The document reads from the new file now.
      ASSERT_EQ(Save(doc), scratch.Read(target));
    }
  }
}

TEST(Save, KeepsTheOldBytesInAnUpdate) {
  std::string file = Save(*MakeDoc(), e_no_object_streams);
  // The number is deleted, created and deleted again, and the third update lies behind two earlier
  // ones.
  for (const Values& values : {new_values, old_values, new_values}) {
    const std::unique_ptr<SDFDoc> doc = Open(file);
    SetValues(*doc, values);
    const std::string updated = Save(*doc, e_incremental);
    // The update begins after one added line end, which accounts for the extra byte.
    ASSERT_EQ(updated.substr(0, file.size() + 1), file + '\n');
    ASSERT_EQ(GetValues(*Open(updated)), values);
    EXPECT_FALSE(Open(updated)->GetImpl().GetFileStructure().repaired);
    // Nothing new: only a line end.
    ASSERT_EQ(Save(*doc, e_incremental), updated + '\n');
    file = updated;
  }
}

TEST(Save, ChangesTheEncryption) {
  for (const int revision : {2, 3, 4, 6}) {
    for (const std::uint32_t flags : {std::uint32_t{e_save_full}, std::uint32_t{e_no_object_streams}}) {
      SCOPED_TRACE(std::to_string(revision) + " " + std::to_string(flags));
      const std::unique_ptr<SDFDoc> doc = MakeDoc();
      SetPassword(*doc, revision);
      const std::string encrypted = Save(*doc, flags);
      EXPECT_EQ(encrypted.find(old_values.title), std::string::npos);
      EXPECT_EQ(encrypted.find("oooo"), std::string::npos);

      // Without the password there is only one thing to do with it.
      const std::unique_ptr<SDFDoc> locked = Open(encrypted);
      EXPECT_EQ(Save(*locked), encrypted);
      // One change in the trailer is enough: the file can no longer be handed back byte for byte,
      // and writing it anew needs the key.
      locked->GetTrailer()->PutNull(e_Info);
      EXPECT_NE(GetMessage([&] { Save(*locked); }).find("Document authorization failed."), std::string::npos);

      // An update is enciphered like the rest.
      const std::unique_ptr<SDFDoc> opened = Open(encrypted, "u");
      EXPECT_EQ(GetValues(*opened), old_values);
      SetValues(*opened, new_values);
      const std::string updated = Save(*opened, e_incremental);
      ASSERT_EQ(updated.substr(0, encrypted.size()), encrypted);
      EXPECT_EQ(updated.find("nnnn"), std::string::npos);
      EXPECT_EQ(GetValues(*Open(updated, "o")), new_values);

      // The old text must not stay behind.
      opened->SetSecurityHandler(nullptr);
      EXPECT_NE(GetMessage([&] { Save(*opened, e_incremental | e_append_only); }), "no exception");
      // Without e_append_only the incremental flag is no obstacle: the result has no /Encrypt
      // left, so it can't begin with the encrypted bytes as an update would.
      const std::string plain = Save(*opened, e_incremental);
      EXPECT_EQ(plain.find("/Encrypt"), std::string::npos);
      EXPECT_EQ(plain.find("/Standard"), std::string::npos);
      EXPECT_EQ(GetValues(*Open(plain)), new_values);
    }
  }
}

}  // namespace
}  // namespace flx::SDF
