// Commands that write documents: save, pages and sign.
#include <cstdio>
#include <memory>

#include "Commands.h"
#include "PDF/Annots/Annot.h"
#include "PDF/Edit/UnusedResourceRemover.h"
#include "SDF/Date.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/DefaultSecurityHandler.h"
#include "SDF/Security/StdSignatureHandler.h"
#include "SDF/WrongPassword.h"

using flx::UString;
using flx::PDF::Field;
using flx::PDF::PDFDoc;
using flx::SDF::Obj;

namespace {

// The passwords of the user and of the owner, and the method.
std::vector<std::string> GetEncryption(const Arguments& arguments) {
  // The values of --encrypt are returned as they stand. The file gives just the two passwords, so
  // the method is added below, always aes-256, to make up the three entries that Encrypt reads.
  if (arguments.Has("--encrypt")) return arguments.options.at("--encrypt");
  // Other users of the machine can read the command line, but not this file.
  const std::string path = arguments.Get("--encrypt-password-file");
  std::vector<std::string> settings = ReadFirstLines(path, 2);
  for (const std::string& password : settings) CheckEncoding(password, "A password in " + path);
  if (settings.size() < 2)
    throw std::runtime_error(path +
                             " needs the user's password in its first line, and the owner's in its second");
  settings.emplace_back("aes-256");
  return settings;
}

// The revisions stand in the order of the choices: "aes-128" is the second and gives revision 4.
// Revision 6 takes its passwords in another encoding than the older ones, which the second
// argument of EncodePassword selects.
void Encrypt(PDFDoc& doc, const std::vector<std::string>& settings) {
  constexpr int revisions[] = {3, 4, 6};
  const int revision = revisions[FindChoice(settings[2], "The encryption", "rc4-128|aes-128|aes-256")];
  auto handler = std::make_unique<flx::SDF::DefaultSecurityHandler>(128, 2, "Standard");
  handler->SetRevision(revision);
  handler->SetUserPassword(EncodePassword(settings[0], revision == 6));
  handler->SetOwnerPassword(EncodePassword(settings[1], revision == 6));
  doc.SetSecurityHandler(std::move(handler));
}

// Takes the lowest number that is free: beside Signature1 and Signature3 it returns Signature2.
UString FindFreeFieldName(const PDFDoc& doc) {
  for (int i = 1;; ++i) {
    UString name("Signature" + std::to_string(i), UString::e_utf8);
    if (doc.GetFieldIterator(name) == doc.FieldEnd()) return name;
  }
}

// A new signature field on the first page, without any looks.
Field AddSignatureField(PDFDoc& doc) {
  // Some programs leave forms without a list of fields.
  Obj* const form = doc.GetSDFDoc().GetRoot()->FindObj("AcroForm");
  if (form && !form->FindObj("Fields")) form->PutArray("Fields");

  Field field = doc.FieldCreate(FindFreeFieldName(doc), Field::e_signature);
  // Field and widget share this one dictionary, so the entries below make the field an annotation
  // as well.
  Obj* const widget = field.GetSDFObj();
  widget->PutName("Type", "Annot");
  widget->PutName("Subtype", "Widget");
  // A rectangle without area: the field exists, but takes no room on the page.
  widget->PutRect("Rect", 0, 0, 0, 0);
  flx::PDF::Annot annotation(widget);
  annotation.SetFlag(flx::PDF::Annot::e_print, true);
  annotation.SetFlag(flx::PDF::Annot::e_locked, true);
  // PDF/A wants one in any case.
  const flx::PDF::Rect no_area;
  annotation.SetAppearance(flx::PDF::Annot::AddDefaultApp(doc.GetSDFDoc().CreateIndirectStream({}), no_area));
  // A widget also has to be in the annotation list of its page, besides being a field of the form.
  // Pages count from 1.
  doc.GetPage(1).AnnotPushBack(annotation);
  return field;
}

// Where the author wants signatures.
std::vector<Field> FindEmptySignatureFields(const PDFDoc& doc) {
  std::vector<Field> found;
  // A signature field that has a value is signed already, and is passed over.
  for (auto field = doc.GetFieldIterator(); field != doc.FieldEnd(); ++field)
    if (field->IsValid() && field->GetType() == Field::e_signature && !field->GetValue())
      found.push_back(*field);
  return found;
}

}  // namespace

void Save(const Arguments& arguments) {
  // Options that contradict each other are refused before the document is opened.
  if (arguments.Has("--encrypt") && arguments.Has("--encrypt-password-file"))
    throw WrongUsage{"The new passwords come from --encrypt or from --encrypt-password-file"};
  const bool encrypts = arguments.Has("--encrypt") || arguments.Has("--encrypt-password-file");
  if (encrypts && arguments.Has("--decrypt"))
    throw WrongUsage{"The output is encrypted or not: new passwords replace the old ones without --decrypt"};
  std::uint32_t flags = 0;
  if (arguments.Has("--incremental")) flags |= flx::SDF::SaveIncremental;
  if (arguments.Has("--linearize")) flags |= flx::SDF::SaveLinearized;
  if (arguments.Has("--remove-unused")) flags |= flx::SDF::SaveRemoveUnused;
  // Object streams are left out unless asked for, so this flag is set when its option is missing,
  // unlike those above.
  if (!arguments.Has("--object-streams")) flags |= flx::SDF::SaveNoObjectStreams;

  PDFDoc doc = Open(arguments.operands[0], arguments);
  // The new handler takes the place of the one the input may have had.
  if (encrypts) Encrypt(doc, GetEncryption(arguments));
  if (arguments.Has("--decrypt")) doc.SetSecurityHandler(nullptr);
  // A document without changes would be copied, whatever its form.
  if (!arguments.Has("--incremental")) doc.GetSDFDoc().GetTrailer()->SetModified(true);
  SaveTo(arguments.operands[1], doc, flags);
}

void CopyPages(const Arguments& arguments) {
  InputGuard guard(arguments.operands[0]);
  const PDFDoc source = Open(arguments.operands[0], arguments);
  PDFDoc doc;
  doc.InsertPages(1, source, ToPages(arguments.operands[2], source), flx::PDF::e_insert_none);
  // Pages often share their resources, and the pictures of the others must not travel along.
  flx::PDF::RemoveUnusedResources(doc);
  // The new document starts without protection, so it gets a copy of the source's handler, and the
  // source keeps its own.
  if (const auto* const security = source.GetSDFDoc().GetSecurityHandler()) {
    std::unique_ptr<flx::SDF::SecurityHandler> copy = security->Clone();
    // Null for handlers of other kinds, which are passed on without a remark.
    auto* const passwords = dynamic_cast<flx::SDF::StdSecurityHandler*>(copy.get());
    if (passwords && !passwords->KeepPasswords())
      std::fputs("Only the password that was given opens the new file\n", stderr);
    doc.SetSecurityHandler(std::move(copy));
  }
  guard.CheckOutput(arguments.operands[1]);
  const ArchiveWatch archive(arguments, source);
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);
  archive.Check(arguments.operands[1]);
  WarnOfLeftAttachments(arguments.operands[0], source);
  WarnOfLeftTags(arguments.operands[0], source);
}

// Signs in the empty signature field if there is exactly one, else in a new one on the first page.
// The key is read before the document, so a wrong key or password fails early.
void Sign(const Arguments& arguments) {
  std::string password;
  if (arguments.Has("--key-password-file")) password = ReadFirstLine(arguments.Get("--key-password-file"));
  const std::string& key = arguments.operands[2];
  CheckReadable(key);
  std::unique_ptr<flx::SDF::StdSignatureHandler> signer;
  try {
    signer = std::make_unique<flx::SDF::StdSignatureHandler>(ToPath(key), UString(password, UString::e_utf8));
  } catch (const flx::SDF::WrongPassword&) {
    throw std::runtime_error(key + (password.empty() ? " needs its password, from --key-password-file"
                                                     : ": The password of the key is wrong"));
  } catch (const flx::Common::Exception&) {
    throw std::runtime_error(key + " holds no key with its certificate, as a .p12 file does");
  }

  using Validity = flx::SDF::StdSignatureHandler::Validity;
  // Has to be asked now: the signer moves into the document below, and the pointer is empty
  // afterwards.
  const Validity validity = signer->GetCertificateValidity();
  PDFDoc doc = Open(arguments.operands[0], arguments);
  const std::uint64_t signer_id = doc.AddSignatureHandler(std::move(signer));
  const std::vector<Field> places = FindEmptySignatureFields(doc);
  // With several empty fields there is no telling which one is meant, so none of them is used.
  Field field = places.size() == 1 ? places[0] : AddSignatureField(doc);
  // Stays false for a field made here, so the remark below is kept for fields that were there
  // before.
  const bool is_blank = places.size() == 1 && flx::PDF::acroforms::IsBlank(field);
  // The document has signatures, and only updates leave them valid.
  doc.GetSDFDoc().GetRoot()->FindObj("AcroForm")->PutNumber("SigFlags", 3);
  Obj* const signature = field.UseSignatureHandler(signer_id);
  flx::PDF::Date now;
  now.SetCurrentTime();
  // The entry is created empty first, because Update gets an object to write the time into.
  now.Update(signature->PutString("M", ""));
  // Appends to the old content, so the bytes that earlier signatures cover stay unchanged.
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveIncremental);
  if (places.size() > 1)
    std::fprintf(stderr, "The %zu empty signature fields stay empty: the signature has one of its own\n",
                 places.size());
  if (is_blank)
    std::fputs("The document is signed, but its signature field shows nothing on the page\n", stderr);
  if (validity != Validity::now)
    std::fprintf(stderr, "The certificate of %s %s, so readers won't trust the signature\n", key.c_str(),
                 validity == Validity::expired ? "has expired" : "isn't valid yet");
  WarnOfForbiddenChange(doc, flx::PDF::acroforms::AllowedChanges::values);
}
