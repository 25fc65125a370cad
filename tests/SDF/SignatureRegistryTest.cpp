/*
 * Runs the steps of a save by hand against a real document and compares the resulting bytes. A
 * handler is added to the document and dictionaries are assigned to it by id. Save then calls
 * BeginSave, WriteSignatureDict, WriteByteRanges and WriteSignatures in that order, since the
 * ranges depend on the final size and the signatures cover the ranges. The tests call CommitSave
 * themselves, so they can also look at the state between a save and its success. FakeHandler
 * records the bytes it was given, which shows exactly what a signature covers.
 */
#include "SDF/SignatureRegistry.h"

#include <algorithm>
#include <optional>

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/FilterReader.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "SDF/Dict.h"
#include "SDF/DocImpl.h"
#include "SDF/SignatureHandler.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// Its signatures are one byte, repeated. It remembers what it was given.
class FakeHandler final : public SignatureHandler {
public:
  FakeHandler(std::uint8_t byte, std::size_t size) : m_byte(byte), m_size(size) {}
  UString GetName() const override { return UString(u"Fake"); }
  bool AppendData(std::span<const std::uint8_t> data) override {
    m_data.append(data.begin(), data.end());
    return true;
  }
  bool Reset() override {
    m_data.clear();
    return true;
  }
  std::vector<std::uint8_t> CreateSignature() override {
    // Up to 8 bytes count as the sample and anything longer as the file, for which m_final_size
    // may set another size.
    return std::vector<std::uint8_t>(m_data.size() > 8 ? m_final_size.value_or(m_size) : m_size, m_byte);
  }

  std::string m_data;
  // When the signature over a file has another size than the one over a sample.
  std::optional<std::size_t> m_final_size;

private:
  const std::uint8_t m_byte;
  const std::size_t m_size;
};

class SignatureRegistryTest : public testing::Test {
protected:
  FakeHandler& AddHandler(std::uint8_t byte, std::size_t size = 3) {
    auto handler = std::make_unique<FakeHandler>(byte, size);
    // Taken before the move, and valid for as long as the document keeps the handler.
    FakeHandler& added = *handler;
    m_doc.AddSignatureHandler(std::move(handler));
    return added;
  }
  static SignatureHandlerId Id(const FakeHandler& handler) {
    // The id is the address of the SignatureHandler base, so the pointer is converted to that type
    // before it becomes a number.
    return reinterpret_cast<SignatureHandlerId>(static_cast<const SignatureHandler*>(&handler));
  }
  Obj* AddSignature(const FakeHandler& handler) {
    Obj* const dict = m_doc.CreateIndirectDict();
    dict->PutName(e_Type, "Sig");
    dict->PutArray(e_ByteRange);
    // These four digits don't set the space in the file: for a handler with signatures of 3 bytes
    // the registry writes 134 digits.
    dict->PutString(e_Contents, "0000");
    m_registry.AssignHandler(dict, Id(handler));
    return dict;
  }

  // Writes the objects as an update of what was saved before, or anew.
  std::string Save(const std::vector<Obj*>& objs, bool incremental = false) {
    Filters::MemoryFilter file(64, false);
    Filters::FilterWriter writer(file);
    m_registry.BeginSave(incremental);
    writer.WriteString("HEAD ");
    for (Obj* const obj : objs) {
      // The registry writes nothing for a dictionary that it doesn't sign, so a word marks the
      // place.
      if (!m_registry.WriteSignatureDict(writer, static_cast<Indirect&>(*obj))) writer.WriteString("plain ");
    }
    writer.WriteString(" TAIL");
    writer.Flush();
    m_registry.WriteByteRanges(writer);
    // The signatures are made from a copy in which the ranges are already filled in, while the
    // writer goes on changing the original.
    Filters::MemoryFilter view(file.GetData().size(), true);
    std::ranges::copy(file.GetData(), view.Begin());
    Filters::FilterReader reader(view);
    m_registry.WriteSignatures(reader, writer);
    return {file.GetData().begin(), file.GetData().end()};
  }

  SDFDoc m_doc;
  // Refers into m_doc and so has to be declared after it.
  SignatureRegistry& m_registry = m_doc.GetImpl().GetSignatureRegistry();
};

std::string Repeat(std::string_view text, std::size_t count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

}  // namespace

TEST_F(SignatureRegistryTest, SignsAllButTheSignature) {
  FakeHandler& handler = AddHandler(0xAB);
  Obj* const dict = AddSignature(handler);
  ASSERT_EQ(dict->GetObjNum(), 2u);
  const std::string before = WriteText(*dict->GetDirect());

  const std::string file = Save({dict});
  // The head has 81 bytes. The contents take 136, two brackets and 2 * 67 digits, so the second
  // range starts at 217 and covers the 25 bytes of the tail. The 32 spaces fill the rest of the
  // room kept for the ranges.
  const std::string head = "HEAD 2 0 obj\r<</ByteRange [0 81 217 25]" + Repeat(" ", 32) + "/Contents ";
  const std::string tail = "/Type /Sig>>\rendobj\r TAIL";
  EXPECT_EQ(file, head + "<ABABAB" + Repeat("00", 64) + ">" + tail);
  EXPECT_EQ(handler.m_data, head + tail);

  EXPECT_EQ(WriteText(*dict->GetDirect()), before) << "the save may still fail";
  m_registry.CommitSave();
  EXPECT_EQ(WriteText(*dict->FindObj(e_ByteRange)), "[0 81 217 25]");
  // The 3 bytes of the sample and 64 to spare, with the zeros after the signature included.
  EXPECT_EQ(dict->FindObj(e_Contents)->Size(), 67u);
  EXPECT_FALSE(dict->IsModified());
}

TEST_F(SignatureRegistryTest, SignaturesOfOneSaveLeaveOutEachOther) {
  FakeHandler& handler = AddHandler(0xAB);
  Obj* const first = AddSignature(handler);
  Obj* const second = AddSignature(handler);
  const std::string file = Save({first, second});
  m_registry.CommitSave();

  const Obj* const ranges = first->FindObj(e_ByteRange);
  EXPECT_TRUE(ranges->IsValueEqual(second->FindObj(e_ByteRange)));
  ASSERT_EQ(ranges->Size(), 6u);
  std::string covered;
  for (std::size_t i = 0; i < 6; i += 2)
    covered += file.substr(static_cast<std::size_t>(ranges->GetAt(i)->GetNumber()),
                           static_cast<std::size_t>(ranges->GetAt(i + 1)->GetNumber()));
  // Each signature leaves out 136 bytes, brackets included, as a single one does.
  EXPECT_EQ(covered.size(), file.size() - 2 * 136);
  EXPECT_EQ(covered.find("AB"), std::string::npos);
  // Both signatures cover the same bytes. Without a reset between them the handler would hold
  // these twice.
  EXPECT_EQ(handler.m_data, covered);
}

TEST_F(SignatureRegistryTest, KnowsWhatToSign) {
  FakeHandler& handler = AddHandler(1);
  Obj* const done = AddSignature(handler);
  Save({done});
  EXPECT_TRUE(m_registry.HasPending()) << "until the save succeeded";
  m_registry.CommitSave();
  Obj* const added = AddSignature(handler);
  Obj* const other = m_doc.CreateIndirectDict();
  // Gives a letter for each dictionary, y if the save would sign it. BeginSave comes first because
  // the kind of save decides: an update signs new and changed dictionaries, a full save also those
  // that were signed before.
  const auto pending = [&](bool incremental) {
    m_registry.BeginSave(incremental);
    std::string result;
    for (Obj* const obj : {done, added, other})
      result += m_registry.IsPending(static_cast<Indirect&>(*obj)) ? 'y' : 'n';
    return result + (m_registry.HasPending() ? "" : " none");
  };
  EXPECT_EQ(pending(true), "nyn");
  EXPECT_EQ(pending(false), "yyn");
  done->PutText("Reason", UString(u"changed"));
  EXPECT_EQ(pending(true), "yyn");

  // What isn't written leaves no gap in what the others cover.
  Save({added}, true);
  m_registry.CommitSave();
  // Four numbers are two ranges around one gap, although done was pending as well.
  EXPECT_EQ(added->FindObj(e_ByteRange)->Size(), 4u);

  m_registry.RemoveSignatureDict(added);
  EXPECT_EQ(pending(false), "ynn");
  // The new target replaces the dictionary, and the assignment ends with the old one.
  static_cast<Indirect*>(done)->SetTarget(new Dict, true);
  EXPECT_EQ(pending(false), "nnn none") << "another object may get the old one's address";
}

TEST_F(SignatureRegistryTest, RemovingAHandlerDropsItsSignatures) {
  FakeHandler& handler = AddHandler(1);
  const SignatureHandlerId id = Id(handler);
  Obj* const dict = AddSignature(handler);
  m_registry.RemoveSignatureHandler(id);
  // The handler is gone by now, and a second removal must do no harm.
  m_registry.RemoveSignatureHandler(id);
  EXPECT_EQ(m_registry.GetSignatureHandler(id), nullptr);
  EXPECT_EQ(Save({dict}), "HEAD plain  TAIL");
  EXPECT_FALSE(m_registry.HasPending());
  m_registry.AssignHandler(dict, 12345);
  EXPECT_EQ(Save({dict}), "HEAD plain  TAIL") << "unknown handler";
}

TEST_F(SignatureRegistryTest, RefusesSignaturesThatDoNotFit) {
  const struct {
    // 67 bytes fill the space exactly, 3 from the sample plus 64, and 68 are one too many.
    std::size_t size;
    const char* message;
  } cases[] = {{67, nullptr},
               {68, "The signature is too long for field \"Form.Sig\""},
               {0, "The signature handler made no signature for field \"Form.Sig\""}};
  FakeHandler& handler = AddHandler(1);
  Obj* const dict = AddSignature(handler);
  Obj* const form = m_doc.CreateIndirectDict();
  form->PutString(e_T, "Form");
  Obj* const field = m_doc.CreateIndirectDict();
  field->PutString(e_T, "Sig");
  // The message names the field whose /V is the signature, with the name of its parent in front.
  field->Put(e_Parent, form);
  field->Put(e_V, dict);
  for (const auto& c : cases) {
    // Only the signature over the file changes its size, so the space stays that for a sample of 3
    // bytes.
    handler.m_final_size = c.size;
    try {
      Save({dict});
      EXPECT_EQ(c.message, nullptr);
    } catch (const Common::Exception& e) {
      EXPECT_STREQ(e.what(), c.message);
    }
  }
}

}  // namespace flx::SDF
