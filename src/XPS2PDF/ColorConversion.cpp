/*
 * Gives XPS colours a PDF colour space with components, and copies the properties of a package
 * into the document's information. Convert tries a four-component ICC colour against its own
 * profile and falls back to sRGB when that profile isn't one for CMYK. The sRGB space and the
 * profile spaces are made at first need and kept in the object, so later colours share them.
 */
#include "XPS2PDF/ColorConversion.h"

#include <string_view>
#include <vector>

#include "CMS/BuiltInProfiles.h"
#include "Common/Exception.h"
#include "Common/Text/UString.h"
#include "Filters/Filter.h"
#include "PDF/PDFA/XMP/XMPDateTime.h"
#include "PDF/PDFDocInfo.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "XPS/CoreProperties.h"
#include "XPS/Elements/Color.h"
#include "XPS/Package.h"

namespace flx::XPSImport {

PaintColor ColorConversion::Convert(const xps::Color& color, xps::Package& package) {
  if (color.m_kind == xps::Color::e_icc && color.m_component_count == 4) {
    if (const PDF::ColorSpace* const space = FindCMYKSpace(color.m_profile, package))
      return {*space, color.m_components};
  }
  return {GetSRGB(), color.ConvertToRGB(&package).m_components};
}

const PDF::ColorSpace& ColorConversion::GetSRGB() {
  if (!m_srgb) m_srgb = PDF::ColorSpace::CreateICC(m_doc, CMS::GetBuiltInSRGBProfile());
  return m_srgb;
}

const PDF::ColorSpace* ColorConversion::FindCMYKSpace(const std::string& profile_name,
                                                      xps::Package& package) {
  auto found = m_spaces.find(profile_name);
  if (found == m_spaces.end()) {
    constexpr std::size_t header_size = 128, space_offset = 16;
    const auto icc_stream = package.GetPart(profile_name);
    // Thrown before anything enters m_spaces, so a colour that names a missing part fails each
    // time it is converted.
    FLX_CHECK(icc_stream.get(), "ICC profile: " + profile_name + " was not found.");
    std::vector<std::uint8_t> profile;
    package.ReadPart(profile_name, profile);
    PDF::ColorSpace space;
    // An ICC header names its colour space in the four bytes from offset 16. The size test comes
    // first, so that those bytes exist.
    if (profile.size() > header_size &&
        std::string_view(reinterpret_cast<const char*>(&profile[space_offset]), 4) == "CMYK")
      space = PDF::ColorSpace::CreateICC(m_doc, profile);
    // An empty space is kept too, so a profile of another kind is read only once. Entries of a map
    // stay where they are, so returned pointers outlive later insertions.
    found = m_spaces.emplace(profile_name, space).first;
  }
  return found->second ? &found->second : nullptr;
}

void ConvertCoreProperties(const xps::CoreProperties& properties, SDF::SDFDoc& doc,
                           const std::function<void(const Common::Exception& error)>& report) {
  PDF::PDFDocInfo info(doc.GetTrailer());
  const auto put_text = [&](void (PDF::PDFDocInfo::*set)(const UString&), const std::string& value) {
    // With an empty value, what the information already holds stays.
    if (!value.empty()) (info.*set)(UString(value, UString::e_utf8));
  };
  put_text(&PDF::PDFDocInfo::SetAuthor, properties.m_creator);
  put_text(&PDF::PDFDocInfo::SetKeywords, properties.GetKeywords());
  put_text(&PDF::PDFDocInfo::SetSubject, properties.GetSubject());
  put_text(&PDF::PDFDocInfo::SetTitle, properties.GetTitle());

  const auto put_date = [&](void (PDF::PDFDocInfo::*set)(const PDF::Date&), const std::string& value) {
    if (value.empty()) return;
    try {
      (info.*set)(PDF::PDFA::ConvertXMPToDate(PDF::PDFA::ParseXMPDate(value)));
    } catch (const Common::Exception&) {
      // Programs write all kinds of dates, and a document does without.
      if (report)
        report(Common::Exception("date", __LINE__, __FILE__, "flx::XPSImport::ConvertCoreProperties",
                                 "A date of the package can't be read"));
    }
  };
  put_date(&PDF::PDFDocInfo::SetCreationDate, properties.GetCreated());
  put_date(&PDF::PDFDocInfo::SetModDate, properties.GetModified());
}

}  // namespace flx::XPSImport
