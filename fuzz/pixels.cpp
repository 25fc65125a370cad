// Converts the pixels of an image object to all colours: the first line of the input is its dictionary.
#include "CMS/CMSBase.h"
#include "PDF/Image/Convert/Image2CMYK.h"
#include "PDF/Image/Convert/Image2CMYKA.h"
#include "PDF/Image/Convert/Image2DeviceN.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/Image/Image.h"
#include "StreamInput.h"

namespace {

template <class Converter>
void Convert(const flx::PDF::Image& image) {
  try {
    Converter converter{flx::PDF::ImageSource(image)};
    flx::ReadAll(converter);
  } catch (const flx::Common::Exception&) {
    // The other converters may still like the image.
  }
}

// A null in the colour space stands for the image: its data may be a profile, a function or a palette too.
void CloseCircles(flx::SDF::Obj* space, flx::SDF::Obj* image) {
  for (std::size_t i = 0; space && space->IsArray() && i < space->Size(); ++i) {
    CloseCircles(space->GetAt(i), image);
    if (!space->GetAt(i)->IsNull()) continue;
    space->EraseAt(i);
    space->Insert(i, image);
  }
}

void SwitchColorManagement(bool on) {
  using flx::CMS::CMSBase;
  static CMSBase* const engine = [] {
    CMSBase::Install(CMSBase::Create());
    return flx::CMS::g_cms_engine.load();
  }();
  flx::CMS::g_cms_engine = on ? engine : nullptr;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  SwitchColorManagement(size % 2 == 1);
  try {
    flx::SDF::SDFDoc doc;
    flx::SDF::Obj* const stream = flx::MakeStream(doc, {input, size});
    if (!stream) return 0;
    CloseCircles(stream->FindObj("ColorSpace"), stream);
    const flx::PDF::Image image(stream);
    Convert<flx::PDF::Image2RGB>(image);
    Convert<flx::PDF::Image2RGBA>(image);
    Convert<flx::PDF::Image2CMYK>(image);
    Convert<flx::PDF::Image2CMYKA>(image);
    Convert<flx::PDF::Image2DeviceN>(image);
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
