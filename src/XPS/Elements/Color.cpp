/*
 * Turns colour text such as "#80FF0000", "sc#1,0,0" or "ContextColor" with a profile into alpha
 * and components from 0 to 1, and writes them back in the same notation. parse() picks a reader by
 * the prefix; the kind that it stores decides later how WriteColor() prints the colour and how
 * ConvertToRGB() converts it. Profile colours go through the package's ColorProfiles, which keeps
 * an opened profile and its transform for later calls.
 */
#include "XPS/Elements/Color.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <vector>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/ColorProfiles.h"
#include "XPS/Package.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/URI.h"
#include "XPS/Values.h"

namespace flx::xps {
namespace {

constexpr std::string_view s_scrgb_prefix = "sc#";
constexpr std::string_view s_context_prefix = "ContextColor ";
// No profile has more.
constexpr std::size_t s_most_components = 15;

// Stops at the limit even when more numbers follow, so a caller that must notice a surplus asks
// for one more than it accepts.
std::vector<double> ReadNumbers(std::string_view text, std::size_t most) {
  std::vector<double> numbers;
  NumberScanner scanner(text);
  for (double number = 0; numbers.size() < most && scanner.FindNumber(number);) numbers.push_back(number);
  return numbers;
}

// The sRGB curve: a straight line near black, a power above it. A linear 0.5 gives about 0.735,
// while 0 and 1 stay as they are.
double ToSRGB(double linear) {
  return linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
}

std::uint8_t ToHexByte(double value) { return Common::SaturatedInteger<std::uint8_t>(value * 255.5); }

}  // namespace

// Leaves the kind at sRGB and the count at three. The values are not clipped here.
Color Color::ColorFromRGB(double alpha, double red, double green, double blue) {
  Color color;
  color.m_alpha = alpha;
  color.m_components = PDF::ColorPt(red, green, blue);
  return color;
}

bool Color::parse(std::string_view text, std::string_view part_name) {
  *this = Color();
  bool is_known = true;
  if (text.starts_with('#')) {
    is_known = ParseHex(text.substr(1));
  } else if (text.starts_with(s_scrgb_prefix)) {
    // Five are asked for so that a fifth can be refused. Four are alpha and three components;
    // fewer than four are components only, and those not given stay 1.
    std::vector<double> numbers = ReadNumbers(text.substr(s_scrgb_prefix.size()), 5);
    if (numbers.size() > 4) FLX_CHECK(false, "Color string: wrong pattern");
    m_kind = e_scrgb;
    if (numbers.size() == 4) {
      m_alpha = numbers.front();
      numbers.erase(numbers.begin());
    }
    std::copy(numbers.begin(), numbers.end(), m_components.Data());
  } else if (text.starts_with(s_context_prefix)) {
    ParseContextColor(text.substr(s_context_prefix.size()), part_name);
  } else {
    is_known = false;
  }
  // The bounds hold for all kinds, so scRGB values outside 0 to 1 are cut as well.
  m_alpha = Common::Clip(m_alpha, 0, 1);
  for (int i = 0; i < m_component_count; ++i) m_components[i] = Common::Clip(m_components[i], 0, 1);
  return is_known;
}

bool Color::ParseHex(std::string_view digits) {
  std::uint32_t argb = 0;
  const char* const end = digits.data() + digits.size();
  // Reaching the end matters: in "12G456" the scan stops at the G, and the text is refused instead
  // of being read as 0x12.
  if ((digits.size() != 6 && digits.size() != 8) || std::from_chars(digits.data(), end, argb, 16).ptr != end)
    return false;
  // "80FF0000" gives an alpha of 128 / 255 and a red of 1. With six digits the alpha stays 1.
  const auto part = [=](int shift) { return (argb >> shift & 0xFF) / 255.0; };
  if (digits.size() == 8) m_alpha = part(24);
  m_components = PDF::ColorPt(part(16), part(8), part(0));
  return true;
}

// The profile's name, then alpha and the components.
void Color::ParseContextColor(std::string_view text, std::string_view part_name) {
  const std::size_t start = std::min(text.find_first_not_of(' '), text.size());
  const std::size_t end = std::min(text.find(' ', start), text.size());
  const std::vector<double> numbers = ReadNumbers(text.substr(end), 1 + s_most_components);
  m_kind = e_icc;
  m_profile = ResolvePartName(part_name, text.substr(start, end - start));
  // The first number is alpha, so "1,0.2,0.4,0.6,0.8" has four components. Without numbers the
  // count is 0, which WriteColor() prints as an empty value.
  m_component_count = std::max(static_cast<int>(numbers.size()) - 1, 0);
  m_components = PDF::ColorPt();
  if (numbers.empty()) return;
  m_alpha = numbers.front();
  // Must come before the copy, which writes straight into the storage and doesn't enlarge it.
  if (m_component_count > m_components.Count()) m_components.SetColorantNum(m_component_count);
  std::copy(numbers.begin() + 1, numbers.end(), m_components.Data());
}

void Color::WriteColor(PackageWriterContext& context, Filters::FilterWriter& output, double opacity) const {
  const double alpha = m_alpha * opacity;
  output.WriteUChar('"');
  if (m_component_count == 0) {
    // An empty value is no colour.
  } else if (m_kind == e_srgb) {
    const std::uint8_t bytes[] = {ToHexByte(alpha), ToHexByte(m_components[0]), ToHexByte(m_components[1]),
                                  ToHexByte(m_components[2])};
    output.WriteUChar('#');
    // Skips the alpha byte when it is 255: opaque red is "#FF0000", fully transparent red
    // "#00FF0000".
    output.WriteHex(std::span(bytes).subspan(bytes[0] == 255 ? 1 : 0));
  } else {
    const bool is_icc = m_kind == e_icc;
    if (is_icc) {
      output.WriteString(s_context_prefix);
      WriteEscaped(output, context.GetResourcePartName(m_profile, PackageWriterContext::e_icc_profile));
      output.WriteUChar(' ');
    } else {
      output.WriteString(s_scrgb_prefix);
    }
    // A profile colour needs its alpha even when opaque, since ParseContextColor() takes the first
    // number for it. In scRGB three numbers already mean opaque.
    const bool has_alpha = is_icc || Common::DefinitelyLessThan(alpha, 1);
    if (has_alpha) WriteNumber(output, alpha, s_color_decimals);
    for (int i = 0; i < m_component_count; ++i) {
      if (has_alpha || i > 0) output.WriteUChar(',');
      WriteNumber(output, m_components[i], s_color_decimals);
    }
  }
  output.WriteUChar('"');
}

bool Color::IsEqual(const Color& other) const {
  // The counts are compared first, so that the component comparison reads as many values on both
  // sides.
  return m_component_count == other.m_component_count && m_kind == other.m_kind &&
         m_profile == other.m_profile && Common::AlmostEqual(m_alpha, other.m_alpha) &&
         std::equal(m_components.Data(), m_components.Data() + m_component_count, other.m_components.Data(),
                    Common::AlmostEqual);
}

Color Color::ConvertToRGB(Package* package) const {
  if (m_kind == e_srgb) return *this;
  if (m_kind == e_scrgb)
    return ColorFromRGB(m_alpha, ToSRGB(m_components[0]), ToSRGB(m_components[1]), ToSRGB(m_components[2]));

  const ColorProfiles::Profile* profile = package ? package->GetColorProfiles().Find(m_profile) : nullptr;
  if (!profile) {
    auto icc_stream = package ? package->GetPart(m_profile) : nullptr;
    // Also stops a call without a package, whose stream is null too, before the package is used
    // below.
    FLX_CHECK(icc_stream.get(), "ICC profile: " + m_profile + " was not found.");
    ColorProfiles& profiles = package->GetColorProfiles();
    auto hInProfile = profiles.GetEngine().CreateProfile(std::move(icc_stream), 0);
    FLX_CHECK(hInProfile!=0, "Failed to open input icc profile");
    const CMS::ColorProfile* const hOutProfile = profiles.GetSRGBProfile();
    FLX_CHECK(hOutProfile!=0, "Failed to open default icc profile");
    auto hTransform = profiles.GetEngine().CreateTransform(hInProfile.get(), hOutProfile);
    FLX_CHECK(hTransform!=0, "Color transformation failed");
    // Stored only when the transform exists. After a failure nothing is kept, and the next call
    // tries again.
    profile = &profiles.Add(m_profile, {std::move(hInProfile), std::move(hTransform)});
  }

  // Sized for the larger of the two counts and filled with 0: a four-component profile given three
  // values gets 0 for the fourth.
  std::vector<double> components(std::max(profile->profile->GetComponentNum(), m_component_count));
  std::copy_n(m_components.Data(), m_component_count, components.begin());
  double rgb[3] = {};
  profile->to_srgb->Transform(components.data(), rgb);
  return ColorFromRGB(m_alpha, rgb[0], rgb[1], rgb[2]);
}

}  // namespace flx::xps
