/*
 * Converts amounts of inks by running them through the tint function and letting the alternate
 * colour space convert the result. A Tinter does the first step and holds the buffers, so a row of
 * pixels shares one while a single colour makes its own. Apart from that, the inks are matched by
 * name with cyan, magenta, yellow and black, once and on demand, to give maps in both directions.
 */
#include "PDF/Color/TintedSpace.h"

#include <algorithm>

#include "PDF/Base/ColorPt.h"
#include "PDF/Function/FunctionImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

// Turns colours into those of the alternate. Files may give a function that takes or returns more numbers
// than the colour spaces have components, so it gets room for all, once for each row.
class TintedSpace::Tinter {
public:
  explicit Tinter(const TintedSpace& space)
      : m_function(space.m_function.Impl()),
        m_alternate(space.m_alternate.Get()),
        m_component_num(space.GetComponentNum()) {
    // m_in stays empty when the tints can go to the function directly, which spares a copy for
    // each pixel.
    if (m_function.GetInputCardinality() > m_component_num) m_in.resize(m_function.GetInputCardinality());
    // The larger of the two counts: the function must not write past the end, nor the alternate
    // read past it.
    m_out.SetColorantNum(std::max(m_alternate.GetComponentNum(), m_function.GetOutputCardinality()));
  }
  const ColorSpace& GetAlternate() const { return m_alternate; }
  // The result is a buffer of the Tinter and holds only until the next call.
  const ColorPt& Apply(const ColorPt& tints) {
    const double* in = tints.Data();
    // Callers may give fewer components than there are inks.
    const int given = std::min(tints.Count(), m_component_num);
    if (given < m_component_num && m_in.empty()) m_in.resize(m_component_num);
    if (!m_in.empty()) {
      // The rest is no ink: with three inks and the tints {0.5, 0.2}, the function gets {0.5, 0.2,
      // 0}.
      std::fill(std::copy_n(in, given, m_in.begin()), m_in.end(), 0);
      in = m_in.data();
    }
    m_function.Eval(in, m_out.Data());
    return m_out;
  }

private:
  const FunctionImpl& m_function;
  // A reference is enough, since RelatedSpace keeps replaced spaces. A row also stays with the
  // alternate it began with if another thread exchanges it.
  const ColorSpace& m_alternate;
  int m_component_num;
  std::vector<double> m_in;
  ColorPt m_out;
};

TintedSpace::TintedSpace(SDF::Obj* obj)
    : ColorSpaceImpl(obj), m_function(obj->GetAt(3)), m_alternate(ColorSpace(obj->GetAt(2))) {}

void TintedSpace::InitColor(ColorPt& color) const {
  // The colour must have room for the inks before they are filled in.
  color.SetColorantNum(GetComponentNum());
  std::fill_n(color.Data(), GetComponentNum(), 1.0);
}

void TintedSpace::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  Tinter tinter(*this);
  tinter.GetAlternate().Convert2Gray(tinter.Apply(in), out);
}

void TintedSpace::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  Tinter tinter(*this);
  tinter.GetAlternate().Convert2RGB(tinter.Apply(in), out);
}

void TintedSpace::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  Tinter tinter(*this);
  tinter.GetAlternate().Convert2CMYK(tinter.Apply(in), out);
}

void TintedSpace::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  // Made outside the loop over the pixels, so its buffers are allocated once. It is local to the
  // call, so threads don't share them.
  Tinter tinter(*this);
  ConvertPixels(pixels, out, 3, [&tinter](const ColorPt& in, ColorPt& rgb) {
    tinter.GetAlternate().Convert2RGB(tinter.Apply(in), rgb);
  });
}

void TintedSpace::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  Tinter tinter(*this);
  ConvertPixels(pixels, out, 4, [&tinter](const ColorPt& in, ColorPt& cmyk) {
    tinter.GetAlternate().Convert2CMYK(tinter.Apply(in), cmyk);
  });
}

void TintedSpace::BuildChannelMaps() const {
  const std::vector<std::string> names = GetColorantNames();
  // -1 marks an ink that is none of the four. For Magenta, Gold and Black, m_channels ends as {1,
  // -1, 3} and m_cmyk_indices as {0, 1, 0, 3}.
  m_channels.assign(names.size(), -1);
  static constexpr const char* process_colorants[] = {"Cyan", "Magenta", "Yellow", "Black"};
  for (int channel = 0; channel < 4; ++channel) {
    // If a name occurs twice, the first one counts and the other keeps its -1.
    const auto found = std::find(names.begin(), names.end(), process_colorants[channel]);
    if (found == names.end()) continue;
    const auto position = found - names.begin();
    // Counted from 1, because 0 means that the ink is absent.
    m_cmyk_indices[channel] = static_cast<std::int32_t>(position + 1);
    m_channels[static_cast<std::size_t>(position)] = channel;
    ++m_process_count;
  }
}

const std::int32_t* TintedSpace::GetCmykChannelMap() const {
  std::call_once(m_maps_built, [this] { BuildChannelMaps(); });
  return m_process_count > 0 ? m_cmyk_indices : nullptr;
}

const std::int32_t* TintedSpace::GetChannelCmykMap() const {
  // The call also builds the maps if need be, so it must come before m_channels is read.
  return GetCmykChannelMap() ? m_channels.data() : nullptr;
}

}  // namespace flx::PDF::Color
