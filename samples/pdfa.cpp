// The command pdfa: checks a file against a level of PDF/A, or converts it to one.
#include <algorithm>
#include <cstdio>
#include <initializer_list>
#include <stdexcept>

#include "Commands.h"
#include "PDF/PDFA/PDFACompliance.h"
#include "SDF/PDFAErrors.h"
#include "SDF/TempFile.h"
#include "SDF/WrongPassword.h"

using flx::PDF::PDFA::Conformance;
using flx::PDF::PDFA::PDFACompliance;

namespace {

// The index from FindChoice is added to the first level, so the list must name the levels in the
// order of the enumerators of Conformance: "2b" has index 3 and becomes e_Level1A + 3.
Conformance ToLevel(const std::string& text) {
  return static_cast<Conformance>(flx::PDF::PDFA::e_Level1A +
                                  FindChoice(text, "The level", "1a|1b|2a|2b|2u|3a|3b|3u"));
}

// An empty password is passed on as null, with no second try. Another is tried as it stands, then
// in the older encoding. If that fails too, the second WrongPassword goes on to Check, which
// explains it.
PDFACompliance CheckWithPassword(const std::string& path, const std::string& password, Conformance level,
                                 bool convert) {
  if (password.empty()) return {convert, ToPath(path), nullptr, level};
  try {
    return {convert, ToPath(path), password.c_str(), level};
  } catch (const flx::SDF::WrongPassword&) {
    // Older encryption takes another encoding.
    const std::vector<std::uint8_t> bytes = EncodePassword(password, false);
    // The string that c_str() points into lives until the return value is built, and no longer.
    return {convert, ToPath(path), std::string(bytes.begin(), bytes.end()).c_str(), level};
  }
}

// Turns the library's exceptions into messages for the user. WrongPassword has a handler of its
// own, ahead of the one for Exception, so that a lock is explained with the help of the password.
PDFACompliance Check(const Arguments& arguments, Conformance level, bool convert) {
  const std::string& path = arguments.operands[0];
  CheckReadable(path);
  const std::string password = GetPassword(arguments);
  try {
    return CheckWithPassword(path, password, level, convert);
  } catch (const flx::SDF::WrongPassword&) {
    throw std::runtime_error(ExplainLock(path, password));
  } catch (const flx::Common::Exception& failure) {
    throw std::runtime_error(ExplainFailure(path, failure.GetCause()));
  }
}

// False when there are none.
bool PrintErrors(const PDFACompliance& result) {
  // Each error is one line of three columns with tabs between them: its id, its message and the
  // numbers it refers to.
  for (int i = 0; i < result.ErrorCount(); ++i) {
    const int id = result.ErrorAt(i);
    std::printf("%d\t%s\t", id, PDFACompliance::MessageFor(id));
    // References are asked for by the error's id, not by its position i. Without any, the third
    // column stays empty.
    for (int j = 0; j < result.RefCount(id); ++j) std::printf(j == 0 ? "%u" : " %u", result.RefAt(id, j));
    std::putchar('\n');
  }
  return result.ErrorCount() > 0;
}

bool HasError(const PDFACompliance& result, std::initializer_list<int> ids) {
  for (int i = 0; i < result.ErrorCount(); ++i)
    if (std::find(ids.begin(), ids.end(), result.ErrorAt(i)) != ids.end()) return true;
  return false;
}

}  // namespace

// Without --convert the file is only checked, and FaultsFound tells the caller of errors. With it,
// the result goes to a temporary file, is checked there, and is copied to the output only if no
// error is left.
void CheckPDFA(const Arguments& arguments) {
  const Conformance level = ToLevel(arguments.operands[1]);
  if (!arguments.Has("--convert")) {
    if (PrintErrors(Check(arguments, level, false))) throw FaultsFound();
    return;
  }
  // A conversion doesn't say what it couldn't repair, and claims the level in any case. So check its result.
  flx::SDF::TempFile converted;
  // So that nobody else may read what is saved there, nor finds it after a crash.
  converted.OpenTempFile();
  InputGuard guard(arguments.operands[0]);
  TellLosses(arguments);
  PDFACompliance conversion = Check(arguments, level, true);
  conversion.Save(converted.CreateName());
  if (PrintErrors(PDFACompliance(false, converted.CreateName(), nullptr, level)))
    throw std::runtime_error("These errors can't be repaired, so nothing was written");
  const std::string output = arguments.Get("--convert");
  guard.CheckOutput(output);
  CopyTo(output, converted.CreateName().ConvertToUtf8());
  const flx::PDF::PDFDoc result(converted.CreateName());
  if (IsSigned(result)) WarnOfLostSignatures();
  if (arguments.operands[1][1] == 'a' && !HasTags(result))
    std::fprintf(stderr, "The document has no tags for screen readers, so %s only claims to have them\n",
                 output.c_str());
  using namespace flx::PDF::PDFA;
  // From here on, conversion is asked for what the input had, since the result itself has just
  // passed without errors.
  if (HasError(conversion, {e_annot_hidden, e_annot_no_view}))
    std::fprintf(stderr, "Annotations that were hidden can be seen in %s\n", output.c_str());
  if (HasError(conversion,
               {e_gstate_soft_mask, e_image_soft_mask, e_blend_mode, e_stroke_alpha, e_fill_alpha}))
    std::fprintf(stderr, "What was transparent is opaque in %s, and may hide what lies below\n",
                 output.c_str());
  if (HasError(conversion, {e_unknown_annot, e_sound_annot, e_movie_annot, e_3d_annot, e_screen_annot,
                            e_file_attachment_annot, e_redact_annot, e_caret_annot, e_watermark_annot,
                            e_polygon_annot, e_polyline_annot}))
    std::fprintf(stderr, "Annotations of kinds that PDF/A-%c forbids were left out\n",
                 arguments.operands[1][0]);
  if (conversion.HadHiddenLayers())
    std::fputs("PDF/A-1 has no layers, so what hidden layers held was left out\n", stderr);
  if (HasError(conversion, {e_encrypted})) WarnOfOpenOutput(output);
  if (HasError(conversion, {e_embedded_files_key, e_embedded_file}))
    WarnOfLeftAttachments(arguments.operands[0]);
}
