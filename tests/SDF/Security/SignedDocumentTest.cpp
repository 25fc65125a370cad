/*
 * Signs documents while saving them and checks the signatures from the outside, as a reader of the
 * file would. A signature dictionary is bound to a handler, the save fills in its ByteRange and
 * Contents, and IsSigned cuts the covered bytes out of the file and validates them. Later saves
 * either append to the file, which must keep earlier signatures valid, or write it anew, which
 * needs fresh ones.
 */
#include <gtest/gtest.h>

#include "PDF/Base/Rect.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/Security/StdSignatureHandler.h"
#include "SDF/SignatureRegistry.h"
#include "SDF/TestKeys.h"
#include "SDF/WriteText.h"

namespace flx::SDF {
namespace {

// The parameter says whether the document is encrypted, so each test runs once with and once
// without a security handler.
class SignedDocument : public testing::TestWithParam<bool> {
protected:
  SignedDocument() : m_doc(PDF::IMPL_FLX_PDFDocCreate()) {
    m_handler_id =
        m_doc->AddSignatureHandler(std::make_unique<StdSignatureHandler>(m_key.MakePKCS12(""), UString()));
    if (!GetParam()) return;
    auto security = std::make_unique<DefaultSecurityHandler>(128, 2, "Standard");
    security->SetRevision(3);
    // There is no user password, so IsSigned can open the encrypted files without giving one.
    security->SetOwnerPassword({'o'});
    m_doc->SetSecurityHandler(std::move(security));
  }

  // Just prepares the dictionary and assigns the handler; the signature itself is made by the next
  // save.
  void AddSignature(const Name& name) {
    Obj* const dict = m_doc->CreateIndirectDict();
    dict->PutString("Reason", std::string_view("Testing"));
    m_doc->GetRoot()->Put(name, dict);
    // What the page tree refers to goes into object streams, but for signatures.
    m_doc->GetRoot()->FindObj(e_Pages)->Put(name, dict);
    m_doc->GetImpl().GetSignatureRegistry().AssignHandler(dict, m_handler_id);
  }
  static std::string Save(SDFDoc& doc, std::uint32_t flags) {
    const std::span<const std::uint8_t> file = doc.Save(flags, nullptr, "%PDF-1.7");
    return {file.begin(), file.end()};
  }
  // Whether a reader of the file finds a signature that holds.
  static bool IsSigned(const std::string& file, const Name& name) {
    const SDFDoc doc(AsBytes(file), true);
    const Obj& dict = *doc.GetRoot()->FindObj(name);
    const Obj& ranges = *dict.FindObj(e_ByteRange);
    std::string data;
    // ByteRange lists pairs of offset and length. With 0 100 300 50, the signed data is bytes 0 to
    // 99 followed by 300 to 349, and the gap between them is for Contents.
    for (std::size_t i = 0; i < ranges.Size(); i += 2)
      data += file.substr(static_cast<std::size_t>(ranges.GetAt(i)->GetNumber()),
                          static_cast<std::size_t>(ranges.GetAt(i + 1)->GetNumber()));
    const Obj& contents = *dict.FindObj(e_Contents);
    // Reason shows that ordinary strings of the dictionary can still be read when the document is
    // encrypted.
    return WriteText(*dict.FindObj("Reason")) == "(Testing)" &&
           IsValid({contents.GetBuffer(), contents.Size()}, AsBytes(data));
  }

  const TestKey m_key{"Signer"};
  const std::unique_ptr<SDFDoc> m_doc;
  SignatureHandlerId m_handler_id;
};
INSTANTIATE_TEST_SUITE_P(, SignedDocument, testing::Bool(),
                         [](const auto& info) { return info.param ? "Encrypted" : "Plain"; });

TEST_P(SignedDocument, LaterSignaturesLeaveTheFirstOneValid) {
  AddSignature("First");
  const std::string first = Save(*m_doc, 0);
  EXPECT_TRUE(IsSigned(first, "First"));

  AddSignature("Second");
  const std::string second = Save(*m_doc, SaveIncremental);
  EXPECT_TRUE(second.starts_with(first));
  EXPECT_TRUE(IsSigned(second, "First"));
  EXPECT_TRUE(IsSigned(second, "Second"));

  // A new file needs new signatures.
  m_doc->GetRoot()->PutBool("Changed", true);
  // Flags of 0 write the whole file, so the covered bytes change and both dictionaries must be
  // signed again by their assigned handler.
  const std::string anew = Save(*m_doc, 0);
  EXPECT_TRUE(IsSigned(anew, "First"));
  EXPECT_TRUE(IsSigned(anew, "Second"));
}

TEST_P(SignedDocument, SignsLinearizedFiles) {
  Obj* const page = PDF::IMPL_FLX_PDFDocPageCreate(*m_doc, PDF::Rect(0, 0, 9, 9));
  PDF::IMPL_FLX_PDFDocPagePushBack(*m_doc, page);
  AddSignature("First");
  // On the first page, where its length matters to what follows.
  page->Put("Signature", m_doc->GetRoot()->FindObj("First"));
  const std::string first = Save(*m_doc, SaveLinearized);
  EXPECT_TRUE(IsSigned(first, "First"));
  AddSignature("Second");
  const std::string second = Save(*m_doc, SaveIncremental);
  EXPECT_TRUE(second.starts_with(first));
  EXPECT_TRUE(IsSigned(second, "First"));
  EXPECT_TRUE(IsSigned(second, "Second"));
}

TEST_P(SignedDocument, SignaturesSurviveChangesNearThem) {
  AddSignature("First");
  SDFDoc doc(AsBytes(Save(*m_doc, 0)), true);
  // The reopened document is given no signature handler and can't sign again. The changed
  // dictionary has to carry the old ByteRange and Contents over, while the bytes they cover stay
  // at the front of the file.
  doc.GetRoot()->FindObj("First")->PutBool("Seen", true);
  EXPECT_TRUE(IsSigned(Save(doc, SaveIncremental), "First"));
}

}  // namespace
}  // namespace flx::SDF
