#include "Layout/Fonts/StandardFontProvider.h"

#include <array>
#include <mutex>

#include "Filters/FilterReader.h"
#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "PDF/Font/FontImpl.h"
#include "PDF/Font/Substitutes/StandardFonts.h"
#include "SDF/Obj.h"

namespace flx::Layout {

namespace {

FT::FontData ReadProgram(PDF::Font::StandardType1Font type) {
  const PDF::FontImpl* const font = PDF::Fnt::StdFontSingleton::GetFont(type);
  FLX_CHECK(font, "unable to find base14 font");
  const SDF::Obj* const program = font->GetEmbeddedFont();
  FLX_CHECK(program, "Cannot find font object");
  const std::unique_ptr<Filters::Filter> data = program->GetDecodedStream();
  FLX_CHECK(data, "invalid font data");
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*data).ReadAll(bytes);
  return std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
}

}  // namespace

FT::FontData GetStandardFontProgram(PDF::Font::StandardType1Font type) {
  static std::mutex mutex;
  static std::array<FT::FontData, PDF::Font::e_null> programs;
  const std::lock_guard lock(mutex);
  FT::FontData& program = programs.at(type);
  if (!program) program = ReadProgram(type);
  return program;
}

PDF::Font::StandardType1Font FindSimilarStandardFont(const FontSupport::FontRequest& request) {
  const std::string_view family = request.GetRequestName();
  int type = FontSupport::IsSerifFamily(family)        ? PDF::Font::e_times_roman
             : FontSupport::IsFixedWidthFamily(family) ? PDF::Font::e_courier
                                                       : PDF::Font::e_helvetica;
  if (request.HasStyle(FontSupport::FontRequest::e_bold)) type += 1;
  if (request.HasStyle(FontSupport::FontRequest::e_italic)) type += 2;
  return static_cast<PDF::Font::StandardType1Font>(type);
}

FT::FreeTypeFace* StandardFontProvider::FindFont(const FontSupport::FontRequest& request,
                                                 std::uint32_t char_size, std::uint32_t resolution) {
  // The programs last as long as the process.
  return m_library.GetFaceFromMemory(*GetStandardFontProgram(FindSimilarStandardFont(request)), char_size,
                                     resolution);
}

}  // namespace flx::Layout
