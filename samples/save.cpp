// Commands that write documents: save.
#include <memory>

#include "Commands.h"
#include "SDF/DefaultSecurityHandler.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

using flx::PDF::PDFDoc;

namespace {

std::vector<std::uint8_t> ToBytes(const std::string& text) { return {text.begin(), text.end()}; }

void Encrypt(PDFDoc& doc, const std::vector<std::string>& settings) {
  const std::string& method = settings[2];
  const int revision = method == "rc4-128" ? 3 : method == "aes-128" ? 4 : method == "aes-256" ? 6 : 0;
  if (revision == 0) throw WrongUsage();
  auto handler = std::make_unique<flx::SDF::DefaultSecurityHandler>(128, 2, "Standard");
  handler->SetRevision(revision);
  handler->SetUserPassword(ToBytes(settings[0]));
  handler->SetOwnerPassword(ToBytes(settings[1]));
  doc.SetSecurityHandler(std::move(handler));
}

}  // namespace

void Save(const Arguments& arguments) {
  std::uint32_t flags = 0;
  if (arguments.Has("--incremental")) flags |= flx::SDF::e_incremental;
  if (arguments.Has("--linearize")) flags |= flx::SDF::e_linearized;
  if (arguments.Has("--remove-unused")) flags |= flx::SDF::e_remove_unused;
  if (!arguments.Has("--object-streams")) flags |= flx::SDF::e_no_object_streams;

  PDFDoc doc = Open(arguments.operands[0], arguments);
  if (arguments.Has("--encrypt")) Encrypt(doc, arguments.options.at("--encrypt"));
  if (arguments.Has("--decrypt")) doc.SetSecurityHandler(nullptr);
  // A document without changes would be copied, whatever its form.
  if (!arguments.Has("--incremental")) doc.GetSDFDoc().GetTrailer()->SetModified(true);
  SaveTo(arguments.operands[1], doc, flags);
}
