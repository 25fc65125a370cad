// The order of a run, and the rules for the trailer and the catalog.
#include <cstring>

#include "Common/Exception.h"
#include "PDF/Linearization/SDFLinarDoc.h"
#include "PDF/PDFA/Checks/Checks.h"
#include "PDF/PDFA/HiddenLayers.h"
#include "PDF/PDFA/XMP/XMPMetadata.h"
#include "PDF/Pages/RepairRoot.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/Values.h"
#include "SDF/WrongPassword.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

constexpr std::size_t s_max_object_count = 8'388'607;

// Null and empty passwords differ: null leaves a document that isn't locked alone, while "" goes
// to the standard handler as a password of zero bytes. A wrong password becomes false; other
// exceptions pass on to the caller.
bool Unlock(SDF::DocImpl& doc, const char* password) {
  try {
    if (!password) return !doc.IsLocked() || doc.InitSecurityHandler(nullptr, false);
    return doc.InitStdSecurityHandler(
        {reinterpret_cast<const std::uint8_t*>(password), std::strlen(password)});
  } catch (const SDF::WrongPassword&) {
    return false;
  }
}

// Like all checks here that return something: false when there was an error.
bool CheckEncryption(PDFACheckContext& context) {
  if (!context.GetDoc().GetTrailer()->FindObj(SDF::e_Encrypt)) return true;
  // The repair depends on what Report returns, but the result is false either way, since the error
  // was there. CheckFileID and CheckOptionalContent do the same.
  if (context.Report(e_encrypted)) context.GetDoc().SetSecurityHandler(nullptr);
  return false;
}

// The array must stand directly in the trailer; an indirect one is turned down whatever it holds.
// Size() counts elements for the array but bytes for its parts, so two empty strings fail too.
bool IsFileID(const Obj* id) {
  if (!id || id->IsIndirect() || !id->IsArray() || id->Size() != 2) return false;
  const auto is_filled = [](const Obj* part) { return part->IsString() && part->Size() > 0; };
  return is_filled(id->GetAt(0)) && is_filled(id->GetAt(1));
}

bool CheckFileID(PDFACheckContext& context) {
  Obj& trailer = *context.GetDoc().GetTrailer();
  if (IsFileID(trailer.FindObj(SDF::e_ID))) return true;
  if (context.Report(e_no_file_id)) {
    std::uint8_t bytes[16];
    context.GetDoc().GenerateFileID(bytes);
    Obj* const id = trailer.PutArray(SDF::e_ID);
    // Both halves get the same 16 bytes, as PDF has it for a file that was just created.
    id->PushBackString(bytes);
    id->PushBackString(bytes);
  }
  return false;
}

// An entry that isn't a dictionary counts as a digest, so a malformed list is refused. Without a
// list the loop doesn't run and the answer is false.
bool HasDigestReference(const Obj* signature) {
  const Obj* const references = SDF::FindArray(signature, "Reference");
  for (std::size_t i = 0; references && i < references->Size(); ++i) {
    const Obj& reference = *references->GetAt(i);
    if (!reference.IsDict()) return true;
    for (const char* const key : {"DigestLocation", "DigestMethod", "DigestValue"}) {
      if (reference.FindObj(key)) return true;
    }
  }
  return false;
}

bool ArePermissionsAllowed(const Obj& permissions) {
  if (!permissions.IsDict()) return false;
  const Obj* const certification = permissions.FindObj("DocMDP");
  // Comparing counts finds foreign keys without naming them: with DocMDP and UR3 both numbers are
  // 2, but with DocMDP and one other key the dictionary has 2 entries and just 1 is allowed.
  const std::size_t allowed_count = (certification ? 1 : 0) + (permissions.FindObj("UR3") ? 1 : 0);
  return permissions.Size() == allowed_count && !HasDigestReference(certification);
}

void CheckPermissions(PDFACheckContext& context) {
  Obj& catalog = *context.GetDoc().GetRoot();
  const Obj* const permissions = catalog.FindObj("Perms");
  // Part 1 accepts no permissions at all, so their content matters from part 2 on.
  if (!permissions || (!context.IsPart1() && ArePermissionsAllowed(*permissions))) return;
  if (context.Report(e_bad_permissions, permissions)) catalog.Erase("Perms");
}

bool CheckNames(PDFACheckContext& context) {
  Obj* const names = SDF::FindDict(context.GetDoc().GetRoot(), SDF::e_Names);
  if (!names) return true;
  bool is_sound = true;
  const auto forbid = [&](const char* key, ErrorCode id) {
    // Keeps a run that ends at its first error from reporting a second one out of the same
    // dictionary.
    if (!is_sound && context.StopsAtFirstError()) return;
    if (context.ForbidKey(*names, key, id)) is_sound = false;
  };
  if (context.IsPart1()) forbid("EmbeddedFiles", e_embedded_files_key);
  forbid("JavaScript", e_javascript);
  forbid("AlternatePresentations", e_alternate_presentations);
  return is_sound;
}

bool CheckOptionalContent(PDFACheckContext& context) {
  Obj& catalog = *context.GetDoc().GetRoot();
  if (context.IsPart1()) {
    // PDF keeps the visibility of layers under OCProperties, so hidden ones have to go before that
    // key is dealt with.
    if (context.IsConverting() && RemoveHiddenLayers(context.GetDoc())) context.GetSink().NoteHiddenLayers();
    return !context.ForbidKey(catalog, SDF::e_OCProperties, e_optional_content);
  }
  Obj* const properties = catalog.FindObj(SDF::e_OCProperties);
  if (!properties) return true;
  // An entry without the list of groups is dropped whole; one that just lacks its default
  // configuration gets a new one below.
  if (!properties->IsDict() || !properties->FindObj(SDF::e_OCGs)) {
    if (context.Report(e_invalid_structure, properties)) catalog.Erase(SDF::e_OCProperties);
    return false;
  }
  Obj* const config = SDF::FindDict(properties, SDF::e_D);
  if (!config) {
    if (context.Report(e_invalid_structure, properties))
      properties->PutDict(SDF::e_D)->PutString(SDF::e_Name, "Auto");
    return false;
  }
  const Obj* const name = config->FindObj(SDF::e_Name);
  if (!name || !name->IsString()) config->PutString(SDF::e_Name, "Auto");
  return true;
}

bool CheckRequirements(PDFACheckContext& context) {
  return !context.ForbidKey(*context.GetDoc().GetRoot(), "Requirements", e_requirements);
}

void Process(PDFACheckContext& context) {
  SDF::DocImpl& doc = context.GetDoc().GetImpl();
  const auto run = [&](void (*check)(PDFACheckContext&)) { context.Guard(nullptr, [&] { check(context); }); };
  const auto stops_at = [&](bool (*check)(PDFACheckContext&)) {
    // Starts as false, so that a check that doesn't reach its end counts as failed.
    bool is_sound = false;
    context.Guard(nullptr, [&] { is_sound = check(context); });
    return !is_sound && context.StopsAtFirstError();
  };

  if (stops_at(CheckEncryption) || stops_at(CheckFileID)) return;
  // Updates are meant to change the identifier.
  if (!doc.IsLinearized()) context.GetSink().RemoveError(e_file_ids_differ);
  if (doc.GetXRefTable().Size() > s_max_object_count) context.Report(e_too_many_objects);
  // First, since a conversion clears away the objects that can't be loaded here.
  run(CheckObjects);
  if (GetLetter(context.GetLevel()) == 'A') run(CheckStructure);
  run(CheckPermissions);
  if (stops_at(CheckNames) || stops_at(CheckOptionalContent) || stops_at(CheckRequirements)) return;
  // A version in the catalog can override the one in the header, so a conversion removes it.
  if (context.IsConverting()) doc.GetRoot()->Erase(SDF::e_Version);
  run(CheckMetadata);
  context.GetSink().ClearRecent();
  run(CheckDocument);
  // PDF/A-1 builds on PDF 1.4, which has no cross-reference streams; the flag is cleared for the
  // later parts as well.
  if (context.IsConverting()) doc.GetFileStructure().uses_xref_streams = false;
}

}  // namespace

// Throws for a bad level or password before any check has run; later findings go to the context's
// sink, and the document is returned with or without them. The limit on references is set before
// Process, which does the reporting.
std::unique_ptr<SDF::SDFDoc> OpenAndProcess(std::unique_ptr<Filters::Filter> file, const char* password,
                                            const PDFACheckContext::Options& options, std::int32_t max_refs) {
  FLX_CHECK(options.level >= e_Level1A && options.level <= e_Level3U, "Bad PDF/A level");
  // Only a file whose table was rebuilt can lack a catalog, and that has been reported.
  auto doc =
      IMPL_FLX_PDFDocRepairRoot(std::make_unique<SDF::SDFLinarDoc>(std::move(file), true, options.level));
  const bool security_ok = Unlock(doc->GetImpl(), password);
  FLX_CHECK_AS(SDF::WrongPassword, security_ok, "Document is password protected");
  PDFACheckContext context(*doc, options);
  context.GetSink().SetMaxRefs(max_refs);
  Process(context);
  return doc;
}

}  // namespace flx::PDF::PDFA
