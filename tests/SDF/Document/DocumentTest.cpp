/*
 * Runs SDFDoc and its DocImpl on small documents built in memory, from opening and repairing to
 * encryption and the table of indirect objects. A test usually chains calls on PDFFile into the
 * text of a file, opens that text as bytes or through a filter, and compares what WriteText makes
 * of single objects with a literal. Expected errors pass through GetFailure, which turns them into
 * one string. Tests share constants and helpers but no document, so each can alter its own freely.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <string>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/DocImpl.h"
#include "SDF/EncryptedFiles.h"
#include "SDF/Indirect.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

using testing::EndsWith;

// Names object 1 as the catalog, so a file that gets this trailer has to add its catalog under
// that number, as MakeFile does.
constexpr const char* s_trailer = "/Root 1 0 R";

// The span borrows the characters, so the text has to outlive it.
std::span<const std::uint8_t> Bytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The condition and the message, as applications see them.
std::string GetFailure(const std::function<void()>& call) {
  // Catches nothing but Common::Exception; another type, such as the std::logic_error of
  // ForwardFilter below, leaves the helper and fails the test.
  try {
    call();
  } catch (const Common::Exception& e) {
    return e.GetCondition() + ": " + e.GetMessage();
  }
  return "none";
}

std::unique_ptr<Filters::Filter> MakeInput(std::string_view text) {
  // The second argument makes this an input filter. With false the document refuses it, see
  // RefusesWhatIsNoInput.
  auto input = std::make_unique<Filters::MemoryFilter>(text.size(), true);
  std::copy(text.begin(), text.end(), input->Begin());
  return input;
}

// The file is left without a cross-reference table, so that callers can still append objects or
// broken text. /Kids already names objects 3 and 4, which stay missing unless the caller adds
// them, as MakePages does.
PDFFile MakeFile(std::string_view catalog = "<</Type/Catalog/Pages 2 0 R>>") {
  return PDFFile().Add(1, catalog).Add(2, "<</Type/Pages/Kids[3 0 R 4 0 R]/Count 2>>");
}
// /A repeats the object number, so the written text shows which page a lookup really reached.
PDFFile MakePages() { return MakeFile().Add(3, "<</Type/Page/A(3)>>").Add(4, "<</Type/Page/A(4)>>"); }

std::string GetText(const SDFDoc& doc, std::uint32_t obj_num) {
  return WriteText(*doc.GetObj(obj_num)->GetDirect());
}

// --- Opening

TEST(DocumentHostile, RepairsFilesThatDoNotLeadToTheirCatalog) {
  // A table that startxref does lead to, since this text is appended exactly at MakeFile().Size().
  // Its single entry, however, places object 1 at offset 12, where the catalog does not begin.
  const std::string bad_offset = "xref\n1 1\n0000000012 00000 n \ntrailer <</Root 1 0 R>>\nstartxref\n" +
                                 std::to_string(MakeFile().Size()) + "\n%%EOF";
  std::string without_place = MakePages().AddXRef(s_trailer).Text();
  // Overwrites just the ten digits of the offset in the entry of object 3. The entry is still
  // marked 'n' and keeps its length, so nothing behind it moves.
  without_place.replace(without_place.find(PDFFile::Line(MakePages().OffsetOf(3), 0, 'n')), 10, 10, '0');
  const struct {
    const char* name;
    PDFFile file;
    bool check_pages;
    bool repaired;
  } cases[] = {
      {"sound", MakePages().AddXRef(s_trailer), true, false},
      {"a page without a place in the table", PDFFile(without_place), false, true},
      {"startxref", MakeFile().AddXRef(s_trailer).AddText("startxref\n12\n%%EOF"), false, true},
      {"catalog elsewhere", MakeFile().AddText(bad_offset), false, true},
      {"unreadable catalog", MakeFile("<</Pages 2 0 R/Type>>").AddXRef(s_trailer), false, true},
      {"no pages", MakeFile("<</Type/Catalog>>").AddXRef(s_trailer), true, true},
      {"no pages, unchecked", MakeFile("<</Type/Catalog>>").AddXRef(s_trailer), false, false},
      {"no header", PDFFile("").AddText(MakeFile().Text().substr(9)).AddText("trailer <</Root 1 0 R>>"),
       false, true},
  };
  // The two files without /Pages are identical and differ in check_pages alone: the missing page
  // tree leads to a repair when it is checked and goes unnoticed otherwise. The last case cuts off
  // the nine characters of the header line and has a trailer but no table.
  for (const auto& c : cases) {
    const SDFDoc doc(MakeInput(c.file.Text()), c.check_pages, 1);
    DocImpl& impl = doc.GetImpl();
    EXPECT_EQ(impl.GetFileStructure().repaired, c.repaired) << c.name;
    // A repaired document no longer has a table in the file to point back to, so the offset is 0,
    // and it counts as modified from the start.
    EXPECT_EQ(impl.GetXRefTable().GetLastXRefOffset() == 0, c.repaired) << c.name;
    EXPECT_EQ(impl.IsModified(), c.repaired) << c.name;
    // Tests one direction only: a repair must record error 11, while a file that needed none is
    // not examined for it.
    EXPECT_TRUE(!c.repaired || impl.GetPDFAErrors().HasError(11)) << c.name;
    EXPECT_TRUE(doc.GetRoot()->IsDict()) << c.name;
  }
}

// Somebody put a line in with a text editor.
TEST(DocumentHostile, FindsObjectsThatMoved) {
  PDFFile sound = MakePages();
  std::string file = sound.AddXRef(s_trailer).Text();
  // The new line is 12 characters long, so the table is now 12 too low for objects 2, 3 and 4 and
  // still right for object 1.
  file.insert(sound.OffsetOf(2), "% two pages\n");
  // The 0 belongs to the search because "xref\n" alone would also match the end of "startxref\n",
  // which comes later and is followed by an offset.
  const std::size_t table = file.rfind("xref\n0");
  // The table itself moved too, so startxref is written anew. That leaves the object offsets as
  // the sole error, which must be overcome without a repair.
  file.replace(file.rfind("startxref"), std::string::npos, "startxref\n" + std::to_string(table) + "\n%%EOF");
  const SDFDoc doc(Bytes(file), true);
  EXPECT_FALSE(doc.GetImpl().GetFileStructure().repaired);
  // /A comes before /Type although MakePages writes them the other way round: WriteText puts keys
  // in order.
  for (const int obj_num : {3, 4})
    EXPECT_EQ(GetText(doc, obj_num), "<</A(" + std::to_string(obj_num) + ")/Type/Page>>");
}

TEST(Document, RefusesWhatIsNoInput) {
  // The condition of this error is the literal false, hence the odd beginning of the expected
  // text.
  EXPECT_EQ(GetFailure([] { SDFDoc(Bytes("Dear reader, this is a letter."), false); }),
            "false: Header not found");
  EXPECT_EQ(GetFailure([] { SDFDoc(std::make_unique<Filters::MemoryFilter>(100, false), false); }),
            "stream->IsInputFilter(): The filter must be of the input type");
}

TEST(Document, ReadsInputThatOnlyMovesForward) {
  // Seek throws instead of doing nothing, so that a seek during opening or reading shows up as a
  // failure rather than as wrong data.
  class ForwardFilter final : public Filters::MemoryFilter {
  public:
    explicit ForwardFilter(const std::string& text) : MemoryFilter(text.size(), true) {
      std::copy(text.begin(), text.end(), Begin());
    }
    bool CanSeek() const override { return false; }
    void Seek(std::int64_t, SeekOrigin) override { throw std::logic_error("seek"); }
  };
  // With 50000 bytes of content, the stream and the table behind it lie far from the start of the
  // input.
  const std::string data(50000, 'x');
  const std::string file = MakeFile().AddStream(3, "", data).AddXRef(s_trailer).Text();
  const SDFDoc doc(std::make_unique<ForwardFilter>(file), true);
  std::vector<std::uint8_t> bytes;
  const auto stream = doc.GetObj(3)->GetDecodedStream();
  Filters::FilterReader(*stream).ReadAll(bytes);
  EXPECT_EQ(std::string(bytes.begin(), bytes.end()), data);
  // The size has to be right even though it can't be found by seeking to the end.
  EXPECT_EQ(doc.GetImpl().GetFileSize(), file.size());
}

TEST(Document, StartsWithAnInfoDictionary) {
  const SDFDoc doc;
  // Object 0 is the head of the list of free entries, even in a document that has no other free
  // entry.
  const Indirect& head = *doc.GetImpl().GetObj(0);
  EXPECT_TRUE(head.IsFree());
  EXPECT_EQ(head.GetGenNum(), 65535);
  EXPECT_EQ(WriteText(*doc.GetTrailer()), "<</Info 1 0 R>>");
  const Obj& info = *doc.GetObj(1);
  // Compares the end alone, which leaves the start of the producer open. The doubled backslash is
  // the escape that WriteText writes for a newline in the string.
  EXPECT_THAT(WriteText(*info.FindObj(e_Producer)), EndsWith("V6.54369\\n)"));
  EXPECT_TRUE(info.FindObj(e_ModDate)->IsValueEqual(info.FindObj(e_CreationDate)));
  EXPECT_EQ(GetFailure([&] { doc.GetRoot(); }), "root: Doc root not found");
  // Adding null creates an entry without an object. Asking for its type tries to load it, which
  // fails because a new document has no file to load from.
  EXPECT_EQ(GetFailure([&] { doc.GetImpl().AddObj(nullptr)->GetType(); }),
            "m_obj_parser.get() != NULL: Document is not attached to a file");
}

TEST(Document, KnowsWhetherItIsLinearized) {
  PDFFile file;
  // /L must equal the size of the file and /H starts with the offset of the hint stream. Both are
  // known only once the file is complete, so markers of six characters hold their places.
  file.Add(7, "<</Linearized 1/E 1/N 1/O 1/T 1/H[##hint 9]/L ##size>>");
  file.AddStream(8, "/S 5", "hints").Add(1, "<</Type/Catalog>>").AddXRef(s_trailer);
  for (const int difference : {0, 1}) {
    std::string text = file.Text();
    // Adding 1000000 and dropping the first digit pads with zeros: 123 becomes 1000123 and then
    // 000123. Six digits replace six characters, so the offsets in the table stay valid.
    text.replace(text.find("##hint"), 6, std::to_string(1000000 + file.OffsetOf(8)).replace(0, 1, ""));
    text.replace(text.find("##size"), 6,
                 std::to_string(1000000 + file.Size() + difference).replace(0, 1, ""));
    const SDFDoc doc(Bytes(text), true);
    // If /L is wrong by a single byte, the document is not linearized, and the hint stream isn't
    // reported either.
    EXPECT_EQ(doc.GetImpl().IsLinearized(), difference == 0 ? doc.GetObj(7) : nullptr);
    EXPECT_EQ(doc.GetImpl().GetHintStream(), difference == 0 ? doc.GetObj(8) : nullptr);
  }
}

// --- Encryption

TEST(Document, TellsHowItIsEncrypted) {
  const struct {
    const char* encrypt;
    int version;
    int key_length;
  } cases[] = {
      {"<</Filter/Standard/V 1>>", 1, 40},  {"<</Filter/Standard/V 2/Length 128>>", 2, 128},
      {"<</Filter/Standard>>", 0, 40},      {"<</Filter/Standard/V 4>>", 4, 128},
      {"<</Filter/Standard/V 5>>", 5, 256},
  };
  // Without /Length the key length follows from /V: 40 bits for 1 or a missing /V, 128 for 4 and
  // 256 for 5. Opening succeeds without a password, but the document stays locked.
  for (const auto& c : cases) {
    const SDFDoc doc(MakeFile().AddXRef(std::string(s_trailer) + "/Encrypt" + c.encrypt).Bytes(), true);
    const auto info = doc.GetImpl().GetDocSecHdlrInfo();
    ASSERT_TRUE(info) << c.encrypt;
    EXPECT_EQ(info->filter, "Standard");
    EXPECT_EQ(info->version, c.version) << c.encrypt;
    EXPECT_EQ(info->key_length, c.key_length) << c.encrypt;
    EXPECT_TRUE(doc.GetImpl().IsLocked()) << c.encrypt;
  }
  const SDFDoc plain(MakeFile().AddXRef(s_trailer).Bytes(), true);
  EXPECT_FALSE(plain.GetImpl().GetDocSecHdlrInfo());
  // A document without encryption accepts whatever password it is given.
  EXPECT_TRUE(plain.GetImpl().InitStdSecurityHandler(Bytes("any")));
  EXPECT_FALSE(plain.GetImpl().IsLocked());
}

TEST(Document, OpensWithEncryptionThatItDoesNotKnow) {
  const struct {
    const char* encrypt;
    const char* failure;
  } cases[] = {
      {"17", "out_encrypt_dict->IsDict(): Encrypt must be a dict."},
      {"<</Filter/Other/V 2>>",
       "filter == \"Standard\": Not a standard security handler. The custom filter needs to be registered."},
  };
  for (const auto& c : cases) {
    // The space keeps the number apart from the key, which would otherwise read /Encrypt17.
    // Opening must not judge the entry; the failure comes when a handler is asked for.
    const SDFDoc doc(MakeFile().AddXRef(std::string(s_trailer) + "/Encrypt " + c.encrypt).Bytes(), true);
    EXPECT_EQ(GetFailure([&] { doc.GetImpl().InitStdSecurityHandler({}); }), c.failure);
    EXPECT_TRUE(doc.GetImpl().IsLocked());
  }
}

// The object stream holds everything but what leads to it.
TEST(DocumentHostile, ReadsEncryptedObjectStreamsOnceThePasswordComes) {
  const EncryptedFile& security = s_encrypted_files[1];
  const std::string entries = std::string(s_trailer) + "/ID[<31415926535897932384626433832795>()]" +
                              "/Encrypt<</Filter/Standard/V 2/Length 128/R 3/P " +
                              std::to_string(security.permissions) + "/O<" + security.owner + ">/U<" +
                              security.user + ">>>";
  PDFFile file;
  // Object 2 stays outside the object stream. The eight zeros in /S leave room for the four bytes
  // that are enciphered further down.
  file.Add(2, "<</Type/Pages/Kids[]/Count 0/A 5 0 R/S<00000000>>>");
  file.AddObjStream(3, {{1, "<</Type/Catalog/Pages 2 0 R>>"}, {5, "(plain)"}}).AddXRefStream(6, entries);
  // The file is still plain text here. This document is opened just to obtain a handler that holds
  // the key, with which the test then enciphers the text.
  const SDFDoc key_doc(file.Bytes(), true);
  ASSERT_TRUE(key_doc.GetImpl().InitStdSecurityHandler(Bytes(security.user_password)));
  std::string text = file.Text();
  // The 7 skips "stream\n" itself, so begin is the first byte of the data.
  const std::size_t begin = text.find("stream\n", file.OffsetOf(3)) + 7;
  const std::size_t size = text.find("\nendstream", begin) - begin;
  // The key depends on the object as well, so 3 and 0 have to be the number and generation of the
  // object stream.
  const auto enciphered =
      key_doc.GetSecurityHandler()->CreateEncryptFilter(MakeInput(text.substr(begin, size)), 3, 0);
  // This cipher keeps the length.
  Filters::FilterReader(*enciphered).Read({reinterpret_cast<std::uint8_t*>(text.data()) + begin, size});

  std::vector<std::uint8_t> string = {'t', 'e', 'x', 't'};
  key_doc.GetSecurityHandler()->EncryptString(string, 2, 0);
  // Finds the string and not stream data, because object 2 lies before the stream. The 1 steps
  // over the opening bracket.
  std::size_t digits = text.find("<00000000>") + 1;
  for (const std::uint8_t byte : string) {
    // Two hexadecimal digits for each byte, the upper half first: 0x4F gives "4F". The four bytes
    // replace the eight zeros exactly.
    text[digits++] = "0123456789ABCDEF"[byte >> 4];
    text[digits++] = "0123456789ABCDEF"[byte & 15];
  }

  for (const bool damaged : {false, true}) {
    // A later startxref overrides the earlier one, and offset 1 leads to no table. The repair
    // shows up as a modification only after the password has been accepted.
    if (damaged) text += "startxref\n1\n%%EOF";
    const SDFDoc doc(Bytes(text), true);
    DocImpl& impl = doc.GetImpl();
    EXPECT_TRUE(impl.IsLocked());
    EXPECT_FALSE(impl.IsModified());
    // Loaded before its reference can be followed.
    const Obj* const pages = doc.GetObj(2)->GetDirect();
    // A wrong password must leave the document as it was, so that another attempt on the same
    // object can succeed.
    EXPECT_EQ(GetFailure([&] { impl.InitStdSecurityHandler(Bytes("wrong")); }),
              "sec_hdlr->GetPermission(SecurityHandler::e_doc_open): Document authorization failed.");
    EXPECT_TRUE(impl.IsLocked());
    impl.InitStdSecurityHandler(Bytes(security.user_password));
    EXPECT_EQ(impl.GetFileStructure().repaired, damaged);
    EXPECT_EQ(impl.IsModified(), damaged);
    EXPECT_EQ(WriteText(*doc.GetRoot()->GetDirect()), "<</Pages 2 0 R/Type/Catalog>>");
    EXPECT_EQ(WriteText(*pages->FindObj(e_A)->GetDirect()), "(plain)");
    // The dictionary was fetched while the document was locked, yet its string must read as
    // deciphered afterwards.
    EXPECT_EQ(WriteText(*pages->FindObj(e_S)), "(text)");
  }
}

TEST(Document, ChangesOfEncryptionAreModifications) {
  const SDFDoc doc(MakePages().AddXRef(s_trailer).Bytes(), true);
  DocImpl& impl = doc.GetImpl();
  EXPECT_FALSE(impl.IsModified());
  // Setting or removing a handler marks the document as modified until CommitSecurityHandler
  // adopts the change.
  impl.SetSecurityHandler(std::make_unique<DefaultSecurityHandler>(128, 2, "Standard"));
  EXPECT_TRUE(impl.IsModified());
  impl.CommitSecurityHandler();
  EXPECT_FALSE(impl.IsModified());
  impl.SetSecurityHandler(nullptr);
  EXPECT_TRUE(impl.IsModified());
  impl.CommitSecurityHandler();
  EXPECT_FALSE(impl.IsModified());
}

// --- The table of objects

TEST(Document, ReusesFreedNumbers) {
  const SDFDoc doc(MakePages().AddXRef(s_trailer).Bytes(), true);
  DocImpl& impl = doc.GetImpl();
  // The offset of a free entry holds the number of the next free one, and 0 ends the list.
  const auto get_next_free = [&](std::uint32_t obj_num) { return impl.GetObj(obj_num)->GetOffset(); };
  impl.FreeObj(impl.GetObj(3));
  impl.FreeObj(impl.GetObj(4));
  // Neither of these changes anything.
  impl.FreeObj(impl.GetObj(4));
  impl.FreeObj(impl.GetObj(0));
  // The entry freed last comes first: freeing 3 and then 4 gives the chain 0, 4, 3, 0.
  EXPECT_EQ(get_next_free(0), 4u);
  EXPECT_EQ(get_next_free(4), 3u);
  EXPECT_EQ(get_next_free(3), 0u);
  EXPECT_EQ(GetFailure([&] { impl.GetObj(3)->GetNumber(); }),
            "obj.IsFree() == false: Attempt to load a free object");

  // Freed numbers are handed out from the head of the list with the generation raised from 0 to 1.
  // Once the list is empty, the table grows by 5 with generation 0.
  const std::pair<std::uint32_t, std::uint16_t> expected[] = {{4, 1}, {3, 1}, {5, 0}};
  for (const auto& [obj_num, gen_num] : expected) {
    const Obj* const added = impl.AddObj(new Number(7));
    EXPECT_EQ(added->GetObjNum(), obj_num);
    EXPECT_EQ(added->GetGenNum(), gen_num);
    EXPECT_TRUE(added->IsModified());
    EXPECT_EQ(GetText(doc, obj_num), "7");
  }
  // A number beyond the table yields the head entry rather than null.
  EXPECT_EQ(impl.GetObj(99), impl.GetObj(0));
  // An object that is already indirect in this document is returned as it is and gets no second
  // number.
  EXPECT_EQ(impl.AddObj(impl.GetObj(5)), impl.GetObj(5));
  const SDFDoc other;
  EXPECT_EQ(GetFailure([&] { impl.AddObj(other.GetObj(1)); }),
            "d == NULL: The object belongs to a different document");
}

TEST(Document, ExchangesObjects) {
  PDFFile file = MakePages().AddObjStream(5, {{6, "(6)"}, {7, "(7)"}});
  file.Add(8, "(8)").AddXRefStream(9, s_trailer);
  // Covers two plain objects, two from the same object stream, one of each in both orders, and an
  // object with itself.
  const std::pair<std::uint32_t, std::uint32_t> pairs[] = {{3, 4}, {6, 7}, {7, 8}, {8, 3}, {3, 3}};
  for (const auto& [first, second] : pairs) {
    // Used as two bits: 1 loads the first object beforehand, 2 the second. An exchange has to work
    // whether the objects are in memory or still in the file.
    for (const int loaded : {0, 1, 2, 3}) {
      const SDFDoc doc(file.Bytes(), true);
      const SDFDoc untouched(file.Bytes(), true);
      if (loaded & 1) doc.GetObj(first)->GetType();
      if (loaded & 2) doc.GetObj(second)->GetType();
      doc.GetImpl().Swap(first, second);
      EXPECT_EQ(GetText(doc, first), GetText(untouched, second)) << first << " " << second << " " << loaded;
      EXPECT_EQ(GetText(doc, second), GetText(untouched, first)) << first << " " << second << " " << loaded;
      // Swap exchanges contents; the numbers stay with their entries.
      EXPECT_EQ(doc.GetObj(first)->GetObjNum(), first);
    }
  }
  const SDFDoc doc(file.Bytes(), true);
  EXPECT_THAT(GetFailure([&] { doc.GetImpl().Swap(3, 99); }), EndsWith(": Swap operation failed."));

  // Now the entries change places: whoever refers to one still means the same object.
  const Obj* const third = doc.GetObj(3);
  doc.GetImpl().SwapXRefEntries(3, 8);
  EXPECT_EQ(third->GetObjNum(), 8u);
  EXPECT_EQ(doc.GetObj(8), third);
  // Nobody edited the array. It reads 8 instead of 3 because a reference is written with the
  // current number of its object.
  EXPECT_EQ(WriteText(*doc.GetObj(2)->FindObj(e_Kids)), "[8 0 R 4 0 R]");
}

TEST(Document, NumbersPages) {
  const SDFDoc doc(MakePages().Add(5, "<</Type/Page>>").AddXRef(s_trailer).Bytes(), true);
  DocImpl& impl = doc.GetImpl();
  const auto get_numbers = [&] {
    std::vector<int> numbers;
    for (const int obj_num : {5, 4, 3, 4}) numbers.push_back(impl.GetPageNum(*doc.GetObj(obj_num)));
    numbers.push_back(impl.GetPageNum(*doc.GetObj(3)->GetDirect()));
    return numbers;
  };
  // Pages count from 1, and 0 means that the page is not in the tree, as with object 5. The last
  // value asks with the dictionary itself instead of its entry.
  EXPECT_EQ(get_numbers(), (std::vector{0, 2, 1, 2, 1}));
  Obj& pages = *doc.GetObj(2);
  pages.FindObj(e_Kids)->Insert(0, doc.GetObj(5));
  pages.PutNumber(e_Count, 3);
  // Object 5 is now first, so the others move up by one. Numbers found before the change must not
  // be reused.
  EXPECT_EQ(get_numbers(), (std::vector{1, 3, 2, 3, 2}));
}

TEST(Document, SharesObjectsThatFilesLack) {
  const SDFDoc doc(MakePages().AddXRef(s_trailer).Bytes(), true);
  DocImpl& impl = doc.GetImpl();
  Indirect* const font = impl.GetDefaultFontObj();
  Indirect* const page = impl.GetTempPageObj();
  EXPECT_EQ(WriteText(*font->GetDirect()),
            "<</BaseFont/Helvetica/Encoding/WinAnsiEncoding/Subtype/Type1/Type/Font>>");
  EXPECT_EQ(WriteText(*page->GetDirect()),
            "<</MediaBox[0 0 612 792]/Resources<</ProcSet[/PDF /Text /ImageB /ImageC /ImageI]>>/Type/Page>>");
  // Creating these helper objects on demand must not make an untouched document look changed.
  EXPECT_FALSE(impl.IsModified());
  impl.Lock();
  impl.Unlock();
  EXPECT_EQ(impl.GetDefaultFontObj(), font);
  EXPECT_EQ(impl.GetObj(font->GetObjNum()), font);
  // Saving may drop what nobody refers to.
  impl.FreeObj(page);
  EXPECT_TRUE(impl.GetTempPageObj()->IsDict());
}

}  // namespace
}  // namespace flx::SDF
