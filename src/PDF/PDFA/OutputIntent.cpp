/*
 * Checks the document's output intents and supplies a default one. The outcome is the component
 * count in the context, where 0 means no usable intent. CheckOutputIntents fills it from the
 * profiles; when converting, it drops the intents that can't stay, and the whole entry when the
 * result is spoiled or the count is still 0. AddDefaultOutputIntent acts only on a count of 0, so
 * it has to come after the check.
 */
#include "CMS/BuiltInProfiles.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/PDFA/PDFACheckContext.h"
#include "SDF/Damage.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

std::vector<std::uint8_t> Compress(std::span<const std::uint8_t> bytes) {
  Filters::FlateEncode encoder(std::make_unique<Filters::MemoryFilter>(bytes.size(), false));
  Filters::FilterWriter writer(encoder);
  writer.WriteBuffer(bytes);
  // Without the flush, the end of the compressed data could still sit in the encoder.
  writer.FlushAll();
  const auto compressed = static_cast<Filters::MemoryFilter*>(encoder.GetAttachedFilter())->GetData();
  // Copied, because the memory filter belongs to the encoder, which goes away here.
  return {compressed.begin(), compressed.end()};
}

// Any count but 4 gets the sRGB profile. Each profile is compressed once, on first use, and the
// static vector keeps the returned span valid.
std::span<const std::uint8_t> GetCompressedProfile(int component_num) {
  if (component_num == 4) {
    static const auto cmyk = Compress(CMS::GetBuiltInCMYKProfile());
    return cmyk;
  }
  static const auto rgb = Compress(CMS::GetBuiltInSRGBProfile());
  return rgb;
}

}  // namespace

void PDFACheckContext::CheckOutputIntents() {
  Obj& catalog = *m_doc.GetRoot();
  Obj* const intents = catalog.FindObj("OutputIntents");
  if (!intents) return;
  // From here on the recent errors are those of the intents, some of which their colour spaces report.
  m_sink.ClearRecent();
  if (!intents->IsArray()) Report(e_corrupt_document, intents);

  const Obj* first_profile = nullptr;
  for (std::size_t i = 0; intents->IsArray() && i < intents->Size();) {
    Obj& intent = *intents->GetAt(i);
    bool may_stay = false;
    if (!SDF::SkipDamage([&] { may_stay = CheckOutputIntent(intent); })) Report(e_corrupt_document, &intent);
    // Erasing moves the next intent to this index, so `i` stays: when the first of three goes, the
    // second is looked at as index 0. When validating, an intent gets here only through damage and
    // is stepped over.
    if (!may_stay) {
      if (IsConverting())
        intents->EraseAt(i);
      else
        ++i;
      continue;
    }
    const Obj* const profile = intent.FindObj("DestOutputProfile");
    if (!first_profile) first_profile = profile;
    if (profile != first_profile) Report(e_intent_profiles_differ, intents);
    ++i;
  }

  const bool is_spoiled = m_sink.IsRecent(e_intent_profiles_differ) || m_sink.IsRecent(e_bad_icc_profile) ||
                          m_sink.IsRecent(e_icc_component_count);
  if (IsConverting() && (is_spoiled || m_output_intent_components == 0)) {
    // Otherwise AddDefaultOutputIntent would take the erased intent for a usable one and add
    // nothing.
    m_output_intent_components = 0;
    catalog.Erase("OutputIntents");
  }
}

// False for an intent that a conversion drops, whatever becomes of the others.
bool PDFACheckContext::CheckOutputIntent(Obj& intent) {
  if (intent.FindObj("DestOutputProfileRef") && Report(e_dest_output_profile_ref, &intent)) return false;
  const bool is_for_pdfa = std::string_view(intent.Get(SDF::e_S).Value()->GetName()) == "GTS_PDFA1";
  if (!intent.FindObj("OutputConditionIdentifier") && Report(e_corrupt_document, &intent)) return false;
  Obj* const profile = intent.FindObj("DestOutputProfile");
  // Such an intent may stay, but it leaves the component count alone.
  if (!is_for_pdfa || !profile) return true;
  if (profile->IsStream())
    m_output_intent_components = ColorSpace(profile).GetComponentNum();
  else
    Report(e_bad_icc_profile, profile);
  return true;
}

void PDFACheckContext::AddDefaultOutputIntent() {
  if (m_output_intent_components != 0) return;
  Obj* const profile = CreateProfile(3);
  Obj* const intent = m_doc.GetRoot()->PutArray("OutputIntents")->PushBackDict();
  intent->Put("DestOutputProfile", profile);
  intent->PutName(SDF::e_Type, "OutputIntent");
  intent->PutName(SDF::e_S, "GTS_PDFA1");
  intent->PutString("OutputConditionIdentifier", "sRGB IEC61966-2.1");
  // Makes a further call return at once, so no second intent is added.
  m_output_intent_components = 3;
}

Obj* PDFACheckContext::CreateProfile(int component_num) const {
  Obj* const profile = m_doc.CreateIndirectStream(GetCompressedProfile(component_num));
  // The bytes are compressed already, so the stream has to name the filter itself.
  profile->PutName(SDF::e_Filter, SDF::e_FlateDecode);
  profile->PutNumber(SDF::e_N, component_num);
  return profile;
}

}  // namespace flx::PDF::PDFA
